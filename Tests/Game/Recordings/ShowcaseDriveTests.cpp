/*
 * A whole showcase film is played without a picture, to check that the mech does at each moment
 * what the caption of that moment claims. ScriptedFilm joins a scripted game, the input system and
 * the ShowcaseDrive: the drive writes raw input, the bindings turn it into actions, the profile's
 * control model turns those into mech input, and the round takes its step. The tests move it
 * forward with At and look at the mech, the hits and the greatest height so far. The last test
 * checks by itself how PressAction works a binding.
 */
#include "Recordings/Showcase.h"

#include "Controls/ChaseCamera.h"
#include "Core/Paths.h"
#include "Game/Missions/ScriptedGame.h"

#include <gtest/gtest.h>

namespace {

/// The game as a showcase film shows it.
struct ScriptedFilm {
    // The order counts: the switch of profile works on the bindings loaded before it, and the
    // drive is set up from the profile that is current after it.
    explicit ScriptedFilm(std::string_view profile) : Game({.MapName = "ProvingGround"}) {
        Keys.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"));
        Keys.SetActiveMap("Playing");
        Game.Round.Start(Game.Said);
        Player& you = Game.Round.You;
        you.SwitchControlProfile(you.Controls.Profiles.Find(profile), Keys, false, Game.Round.Field);
        you.Rearm(Game.Round.Field);
        Drive.Setup(*you.Controls.Profiles.CurrentProfile(), Keys);
    }

    /// Plays the script to a moment of the film.
    const MechState& At(float time) {
        // Time only runs forward. A moment already passed plays nothing and gives the present
        // state. The result refers to the live mech, so the next call changes what an earlier one
        // returned.
        Player& you = Game.Round.You;
        for (; Time() < time; ++m_Frame) {
            Engine::InputState state;
            // Input is made first, for the frame about to be played, and aims by where the mech
            // stood after the last one.
            Drive.MakeInput(state, Time(), FilmSound::kFrameTime, AimAtNearestDummy(Mech(), Game.Round.Range));
            Keys.Update(state);
            Feedback out;
            const GameStep step{.Dt = FilmSound::kFrameTime,
                                .Clock = Time(),
                                .Playing = true,
                                .Missions = false,
                                .MouseAims = true,
                                .Input = Keys,
                                .Out = out};
            const MechInput drive = you.Controls.ReadModel(step, you.Mech);
            you.ApplyControlRequests(out);
            // The camera moves after the mech, so the step gets its position from the frame
            // before.
            Game.Round.Step(step, drive, {m_Camera.Position});
            m_Camera.Update(step.Dt, Mech(), &Game.Round.Field.World.Collision, 0);
            // The height never goes down again, so a jump is still seen after the landing.
            Highest = std::max(Highest, Mech().Position.y);
        }
        return Mech();
    }
    const MechState& Mech() const { return Game.Round.You.Mech.Controller.State(); }
    // Counted from whole frames rather than summed up, so rounding errors don't pile up over the
    // film.
    float Time() const { return static_cast<float>(m_Frame) / FilmSound::kFramesPerSecond; }
    std::size_t Hits() const { return Game.Round.Range.Record.Log.Lines.size(); }

    ScriptedGame Game;
    Engine::InputSystem Keys;
    ShowcaseDrive Drive;
    float Highest = 0; ///< Metres above the ground, so far.

private:
    ChaseCamera m_Camera;
    int m_Frame = 0;
};

float Speed(const MechState& mech) {
    // A length has no sign, so it can't tell forwards from backwards.
    return mech.Velocity().Length();
}

} // namespace

// What the captions say must be what the film shows, whatever is tuned.

TEST(ShowcaseDrive, ClassicDoesWhatItsCaptionsSay) {
    ScriptedFilm film("Classic");
    ASSERT_EQ(film.Drive.Script, ShowcaseScript::Classic);
    // The throttle climbs by thirds, and each moment is chosen after the mech has had time to
    // follow.
    EXPECT_NEAR(film.At(2.2f).Throttle, 1.0f / 3, 0.01f);
    EXPECT_NEAR(film.At(3.4f).Throttle, 2.0f / 3, 0.01f);
    EXPECT_EQ(film.At(6.2f).Throttle, 1);
    // The legs turn by themselves first, then the torso does, and by 12.9 seconds the two point
    // the same way again.
    EXPECT_GT(film.At(8.4f).LegHeading, 20);
    EXPECT_NEAR(film.Mech().TorsoHeading, 0, 1) << "the torso keeps its heading";
    EXPECT_GT(film.At(10.4f).TorsoHeading, 80);
    EXPECT_NEAR(film.At(12.9f).TorsoHeading, film.Mech().LegHeading, 1);
    EXPECT_TRUE(film.At(17.7f).IsCrouched());
    EXPECT_NEAR(Speed(film.At(19.7f)), 0, 0.01f);
    EXPECT_EQ(film.At(20.95f).Stance, MechStance::Braced);
    // Nothing may be hit before the last part, so the hits counted at 24 seconds come from the
    // shooting at the end.
    EXPECT_EQ(film.Hits(), 0u);
    film.At(24);
    EXPECT_GT(film.Hits(), 0u);
}

TEST(ShowcaseDrive, KyrellDoesWhatItsCaptionsSay) {
    ScriptedFilm film("KF-Faithful");
    ASSERT_EQ(film.Drive.Script, ShowcaseScript::Kyrell);
    // The walk is the measure for the rest: the next moment must be slower, the run at least 1.8
    // times as fast.
    const float walk = Speed(film.At(2.5f));
    EXPECT_LT(Speed(film.At(5)), walk);
    EXPECT_GT(film.At(12.5f).LegHeading, 45) << "the body follows the sight";
    EXPECT_GT(Speed(film.At(15.5f)), 1.8f * walk);
    // This one is a copy, as the next call of At moves the same mech on. The position after it may
    // stay a reference, since nothing is played before it is used.
    const DirectX::XMFLOAT3 before = film.At(17.5f).Position;
    const DirectX::XMFLOAT3& after = film.At(19).Position;
    // A negative product with the forward direction means that the way on the ground went
    // backwards.
    EXPECT_LT(ForwardOf(film.Mech().LegHeading).Dot({after.x - before.x, after.z - before.z}), -4) << "the hop back";
    // The reference follows the live mount while the number below keeps its value, so the two
    // differ once a shot is gone.
    const int& loaded = film.Game.Round.You.Mech.Weapons.Mounts.front().Loaded;
    const int full = loaded;
    film.At(24);
    EXPECT_GE(film.Game.Round.You.Targeting.Lock.TargetId, 0);
    EXPECT_LT(loaded, full) << "a shot";
}

TEST(ShowcaseDrive, KyrellModernDoesWhatItsCaptionsSay) {
    ScriptedFilm film("KF-Modern");
    ASSERT_EQ(film.Drive.Script, ShowcaseScript::KyrellModern);
    EXPECT_GT(Speed(film.At(9)), 12) << "boosting";
    EXPECT_GT(Speed(film.At(9.9f)), 6) << "still running";
    EXPECT_EQ(film.At(13.5f).Position.y, 0);
    film.At(15.3f);
    // Both limits are on the highest point so far, so they hold only if no earlier trick went
    // above 2.5 metres. The big jump comes later.
    EXPECT_GT(film.Highest, 1);
    EXPECT_LT(film.Highest, 2.5f) << "a tap hops a car's height";
    film.At(18.3f);
    EXPECT_GT(film.Highest, 9);
    EXPECT_EQ(film.At(20.3f).Position.y, 0) << "landed before the next trick";
    film.At(24);
    EXPECT_GT(film.Hits(), 0u);
}

TEST(ShowcaseDrive, WorksTheControlsOfTheProfile) {
    Engine::InputSystem keys;
    std::string error;
    ASSERT_TRUE(keys.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"), &error)) << error;
    // The action only lends its place: its bindings are replaced for each case.
    Engine::InputAction& action = *keys.FindAction("FireGroup1");
    const auto bind = [&action](std::initializer_list<const char*> texts) {
        action.Bindings.clear();
        for (const char* text : texts) action.Bindings.push_back(*Engine::ParseBindingText(text));
    };
    Engine::InputState state;
    bind({"Ctrl+S", "Pad.RightTrigger", "Pad.A"});
    // The value is negative and a key comes first in the list, yet the pad's trigger is pushed all
    // the way forward. Only one binding is worked, so button A stays up.
    PressAction(action, -1, 0, state);
    EXPECT_EQ(state.Pad.Axes[Engine::PadRightTrigger], 1) << "the pad's first control, however it is pushed";
    EXPECT_EQ(state.Pad.Buttons, 0u);
    EXPECT_FALSE(state.KeyDown['S']);

    bind({"Ctrl+S", "Mouse.Left"});
    // Without a pad binding the first one is taken together with its modifier: 17 is the key code
    // of Ctrl.
    PressAction(action, 1, 0, state);
    EXPECT_TRUE(state.KeyDown['S'] && state.KeyDown[17]);
    EXPECT_FALSE(state.MouseDown[0]);

    // A direction's keys each take their share.
    bind({"W", "D"});
    action.Bindings[0].Part = Engine::BindingPart::Up;
    action.Bindings[1].Part = Engine::BindingPart::Right;
    // The push is 1 to the right and 0 up, so the key for the right goes down and the one for up
    // stays as it was.
    PressAction(action, 1, 0, state);
    EXPECT_TRUE(state.KeyDown['D'] && !state.KeyDown['W']);
}
