/*
 * Compares pushes of the stick in both Kyrell schemes, tries the modern buttons and the speed
 * caps, and then tests the Classic profile. Drive gives the speed of each frame for one held
 * input, and most of the diagonal checks set such a record against the one for W alone. The Kyrell
 * checks use rigs that own their models, while ClassicMech drives through the model still held by
 * the scene, so Classic must stay selected while one is in use. scene.Walk starts at 0 and has to
 * be set before these checks run.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>

// What both Kyrell schemes share: no way of pushing the stick is faster than straight ahead, and Classic comes back as
// it was.

namespace {

constexpr float kDriveSeconds = 6, kReleaseSeconds = 3;

/// A drive from a standstill and to a stop again.
struct StickDrive {
    std::vector<float> Speeds; ///< m/s in each frame while the stick is held.
    float Rise = 0, Fall = 0;  ///< The most of a frame.

    // Speeds must not be empty. Drive fills it, as kDriveSeconds is above 0.
    float Speed() const { return Speeds.back(); }
    /// Frames until the mech is nearly as fast as that.
    int FramesTo(float speed) const {
        // Nearly means 95%. If the speed isn't reached, find_if gives the end and the result is
        // the number of frames held.
        const auto reached = std::ranges::find_if(Speeds, [&](float now) { return now >= 0.95f * speed; });
        return static_cast<int>(reached - Speeds.begin());
    }
};

// Holds the input for 6 s, then lets go for 3 s. Rise and Fall cover both parts, so braking shows
// in Fall, while Speeds stops at the release and its last entry is the speed the drive settled at.
StickDrive Drive(KyrellScene& scene, const char* profile, const PlayerInput& held, bool circle = false) {
    KyrellRig rig(scene, profile);
    // Changes the tuning of this rig's own model, so later drives start from the profile's value
    // again.
    if (circle) rig.Model->Tuning().DiagonalMode = 1;
    StickDrive drive;
    float last = 0;
    const auto step = [&](const PlayerInput& input) {
        rig.Step(input);
        const float speed = rig.CombinedSpeed();
        drive.Rise = std::max(drive.Rise, speed - last);
        drive.Fall = std::max(drive.Fall, last - speed);
        last = speed;
    };
    for (float time = 0; time < kDriveSeconds; time += kPlayStep) {
        step(held);
        drive.Speeds.push_back(last);
    }
    for (float time = 0; time < kReleaseSeconds; time += kPlayStep) step({});
    return drive;
}

/// Not above it, but for the last digits.
bool IsAtMost(float value, float limit) {
    return value <= limit + 0.0001f;
}

void CheckSchemeDiagonals(Checker& checker, KyrellScene& scene, const char* name, const char* profile) {
    const StickDrive straight = Drive(scene, profile, {.Keys = "W"}), diagonal = Drive(scene, profile, {.Keys = "W D"}),
                     round = Drive(scene, profile, {.LeftX = 0.71f, .LeftY = 0.71f}),
                     square = Drive(scene, profile, {.LeftX = 1, .LeftY = 1});
    // Select makes the profile current again, as the rigs above took their models away. Its result
    // is used unchecked, so the profile must be a Kyrell one that loads.
    const float strafe = scene.Select(profile)->Tuning().StrafeShare;
    // At 45 degrees the forward part is walk x 0.707 and the sideways part is that times the
    // strafe share. Together they give walk x sqrt((share^2 + 1) / 2): a share of 0.6 would make
    // it about 82% of the walk.
    const float ellipse = scene.Walk * std::sqrt((strafe * strafe + 1) / 2);
    CheckReport(checker,
                fmt::format("{}: W + D walks at {:.2f} m/s, the pad's diagonal at {:.2f} (0.71, 0.71) and {:.2f} (raw "
                            "1, 1): never above W's {:.2f} (the ellipse: {:.2f}, {:.0f}%)",
                            name, diagonal.Speed(), round.Speed(), square.Speed(), straight.Speed(), ellipse,
                            ellipse / scene.Walk * 100),
                IsAtMost(diagonal.Speed(), straight.Speed()) && IsAtMost(round.Speed(), straight.Speed()) &&
                    IsAtMost(square.Speed(), straight.Speed()) && IsWithinShare(diagonal.Speed(), ellipse, 0.03f));
    CheckReport(checker, fmt::format("{}: the keyboard's diagonal and the pad's are the same speed (within 2%)", name),
                IsWithinShare(round.Speed(), diagonal.Speed(), 0.02f) &&
                    IsWithinShare(square.Speed(), diagonal.Speed(), 0.02f));
    CheckReport(checker,
                fmt::format("{}: W + D speeds up ({:.3f} m/s a frame at most) and brakes ({:.3f}) no faster than W "
                            "({:.3f}, {:.3f})",
                            name, diagonal.Rise, diagonal.Fall, straight.Rise, straight.Fall),
                IsAtMost(diagonal.Rise, straight.Rise) && IsAtMost(diagonal.Fall, straight.Fall));
    // Here equal is given IsAtMost in place of ==, so it compares frame by frame that the diagonal
    // is not above the straight speed. The diagonal has to come first. Both lists must be of one
    // length, which they are, as both drives hold for the same time.
    CheckReport(checker,
                fmt::format("{}: from a standstill, W + D is never ahead of W's speed at the same moment", name),
                std::ranges::equal(diagonal.Speeds, straight.Speeds, IsAtMost));

    const float run = Drive(scene, profile, {.Keys = "W Shift"}).Speed(),
                runDiagonal = Drive(scene, profile, {.Keys = "W D Shift"}).Speed(),
                runPad = Drive(scene, profile,
                               {.LeftX = 0.71f, .LeftY = 0.71f, .PadButtons = PadBit(Engine::PadLeftShoulder)})
                             .Speed();
    // The diagonals may exceed the straight run by 2%, and the run itself must be within 2% of the
    // top speed, so that a run that is too slow doesn't lower the bar unnoticed.
    CheckReport(checker,
                fmt::format("{}: running, W + D ({:.2f} m/s) and the pad's diagonal ({:.2f}) stay under the straight "
                            "run ({:.2f})",
                            name, runDiagonal, runPad, run),
                runDiagonal <= 1.02f * run && runPad <= 1.02f * run && IsWithinShare(run, scene.TopSpeed(), 0.02f));

    KyrellRig zigzag(scene, profile), ahead(scene, profile);
    // 40 legs of 0.5 s make the same 20 s as the straight drive. Left and right alternate, and
    // only the distance along +Z is compared.
    for (int leg = 0; leg < 40; ++leg) zigzag.Run(0.5f, {.Keys = leg % 2 == 0 ? "W A" : "W D"});
    ahead.Run(20, {.Keys = "W"});
    const float crooked = zigzag.Mech.State().Position.z, direct = ahead.Mech.State().Position.z;
    CheckReport(checker,
                fmt::format("{}: a 20 s zig-zag of W + A / W + D covers {:.1f} m along +Z, less than W alone ({:.1f} "
                            "m)",
                            name, crooked, direct),
                crooked < direct);

    // In circle mode the diagonal is meant to reach the full walk, so the ellipse no longer
    // applies. What remains to check is that it gets there in no fewer frames than W does.
    const StickDrive circle = Drive(scene, profile, {.Keys = "W D"}, true),
                     circleStraight = Drive(scene, profile, {.Keys = "W"}, true);
    const int frames = circle.FramesTo(scene.Walk), straightFrames = circleStraight.FramesTo(scene.Walk);
    CheckReport(checker,
                fmt::format("{}: diagonalMode 1 (circle): W + D walks at {:.2f} m/s (the walk {:.2f}), 0 -> walk in {} "
                            "frames (W: {})",
                            name, circle.Speed(), scene.Walk, frames, straightFrames),
                IsWithinShare(circle.Speed(), scene.Walk, 0.02f) && frames >= straightFrames);
}

void CheckPushes(Checker& checker, KyrellScene& scene) {
    KyrellRig modern(scene, kModernProfile);
    // The push right starts 0.2 s after the push forward, so it is soon enough for a double push
    // and only the direction rules it out.
    modern.Run(0.1f, {.Keys = "W"});
    modern.Run(0.1f);
    modern.Run(0.1f, {.Keys = "D"});
    // Must be read before the next push, which is the one that should start a boost.
    const bool walks = modern.Action() == KyrellAction::Free;
    modern.Run(0.1f);
    // The second push right starts 0.2 s after the first one did. One frame is enough, as the
    // model goes into the ignition at once.
    modern.Step({.Keys = "D"});
    CheckReport(checker,
                "Modern: a push forward then one to the right is no boost (they must go the same way); the next push "
                "right within 0.3 s boosts right",
                walks && modern.Action() == KyrellAction::BoostIgnition && modern.Model->Moves().Boost.Side > 0.99f);

    KyrellRig faithful(scene, kFaithfulProfile);
    const KyrellTuning& tuning = faithful.Model->Tuning();
    faithful.Run(0.1f, {.Keys = "D"});
    faithful.Run(0.1f);
    faithful.Run(0.1f, {.Keys = "D"});
    const bool strafes = faithful.Action() == KyrellAction::Free && faithful.Mech.State().LateralSpeed > 0;
    // Space is pressed for a single frame with D still down. The run after it lasts for the
    // balance and the hop plus two frames, so the hop is over when the position is read.
    faithful.Step({.Keys = "D Space"});
    faithful.Run(tuning.BalanceSeconds + tuning.HopSeconds + 2 * kPlayStep, {.Keys = "D"});
    CheckReport(checker,
                fmt::format("Faithful: D pushed twice just strafes, and Space with D still backsteps ({:.1f} m back; "
                            "no side boost)",
                            -faithful.Mech.State().Position.z),
                strafes && -faithful.Mech.State().Position.z > 0.9f * tuning.HopDistance &&
                    std::abs(faithful.Mech.State().Position.x) < 0.3f);
}

void CheckModernButtons(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    // A reference, so it shows the mech as it is after each later step.
    const MechState& mech = rig.Mech.State();
    // One frame down and then a second without it: the crouch has to last after the key is up,
    // which a crouch that needs holding would fail.
    rig.Step({.Keys = "Ctrl"});
    rig.Run(1);
    const bool crouched = mech.IsCrouched() && mech.CrouchAmount > 0.99f;
    rig.Step({.Keys = "Ctrl"});
    rig.Run(1);
    CheckReport(checker, "Modern: Ctrl toggles the crouch",
                crouched && !mech.IsCrouched() && mech.CrouchAmount < 0.01f);

    // Turns the sight away first. Without the lead of over 10 degrees, a centered sight at the end
    // would prove nothing.
    rig.Run(0.5f, {.RightX = 1});
    const float lead = rig.SightLead();
    rig.Step({.Keys = "C"});
    rig.Run(0.1f);
    CheckReport(checker, "Modern: C centers the torso (the sight back over the legs)",
                lead > 10 && std::abs(rig.SightLead()) < 1.5f);

    // Set on the running model, so the check also shows that a tuning changed in play takes effect
    // within the next frames.
    rig.Model->Tuning().ShoulderSide = -1;
    rig.Run(0.1f);
    CheckReport(checker, "Modern: shoulderSide -1 asks for the camera over the left shoulder",
                rig.Model->Requests().ShoulderSide == -1);

    // A new rig, since the first one has its sight and its tuning changed by now.
    KyrellRig walk(scene, kModernProfile);
    walk.Run(3, {.Keys = "W"});
    CheckReport(checker, "Modern: W walks as in Faithful (the same drive)",
                IsWithinShare(walk.Mech.State().Speed, scene.Walk, 0.03f));
}

void CheckSpeedCaps(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    // The crouch goes in before the drive, as the cap can only be tested on a mech that is down.
    // Shift and the diagonal then ask for as much speed as the keys can.
    rig.Step({.Keys = "Ctrl"});
    rig.Run(8, {.Keys = "W D Shift"});
    const float cap = scene.TopSpeed() * scene.Mech.CrouchSpeedCap;
    CheckReport(checker,
                fmt::format("Modern: crouched, W + D + Shift moves at {:.2f} m/s, within the crouch cap ({:.2f})",
                            rig.CombinedSpeed(), cap),
                rig.Mech.State().IsCrouched() && rig.CombinedSpeed() <= 1.01f * cap);

    MechController mech = PlaceMech(scene.Mech);
    const float top = scene.TopSpeed();
    // Goes straight to the controller, past the model and its own limits on the stick. Top speed
    // on both axes adds up to 1.41 times the top, so the clamp has something to cut.
    const MechInput both{.SpeedMode = true, .RequestedSpeed = top, .RequestedLateral = top};
    for (int frame = 0; frame < 600; ++frame) mech.Update(kPlayStep, both, {}, kOpenGround);
    const float moved = std::hypot(mech.State().Speed, mech.State().LateralSpeed);
    CheckReport(checker,
                fmt::format("The controller clamps a direct drive's combined speed: (top, top) asked, {:.2f} m/s moved "
                            "(top {:.2f})",
                            moved, top),
                moved > 0.9f * top && moved <= 1.001f * top);
}

/// A mech on the Classic controls.
class ClassicMech {
public:
    explicit ClassicMech(KyrellScene& scene) : Mech(PlaceMech(scene.Mech)), m_Scene(scene) {
        // Uses the scene's current model without taking it. Mechs made one after another therefore
        // share that model, and Apply only sets up the new mech.
        scene.Profiles.Model->Apply(Mech);
    }

    // A smaller step than the rig's: no reactor, camera or obstacles, and no heat is passed to the
    // model. The input is returned so that a check can see whether the model asked for a direct
    // drive.
    MechInput Step(const PlayerInput& held, bool withShield = false) {
        m_Player.Play(held);
        const ControlFrame frame{.Input = &m_Scene.Input,
                                 .Dt = kPlayStep,
                                 .AimEnabled = true,
                                 .Mech = &Mech,
                                 .ShieldCanBash = withShield,
                                 .ShieldLeadAngle = 90};
        ControlModel& model = *m_Scene.Profiles.Model;
        model.Update(frame);
        const MechInput input = model.MakeInput(frame);
        Mech.Update(kPlayStep, input, {}, kOpenGround);
        return input;
    }

    /// The top speed from full throttle with the keys held.
    float TopSpeed(const char* keys) {
        // Starts from full throttle, so the keys don't have to step it up first.
        Mech.SetThrottle(1);
        float top = 0;
        for (float time = 0; time < 12; time += kPlayStep) {
            Step({.Keys = keys});
            // Keeps the highest speed of the 12 s and not the last one, so a brief gain early in a
            // turn would show as well.
            top = std::max(top, std::hypot(Mech.State().Speed, Mech.State().LateralSpeed));
        }
        return top;
    }

    MechController Mech;

private:
    // Must stay declared before m_Player, whose initializer reads it.
    KyrellScene& m_Scene;
    ScriptedPlayer m_Player{m_Scene.Input, "Kyrell"};
};

} // namespace

void CheckStickRules(Checker& checker, KyrellScene& scene) {
    CheckPushes(checker, scene);
    CheckModernButtons(checker, scene);
}

void CheckDiagonals(Checker& checker, KyrellScene& scene) {
    CheckSchemeDiagonals(checker, scene, "Faithful", kFaithfulProfile);
    CheckSchemeDiagonals(checker, scene, "Modern", kModernProfile);
    CheckSpeedCaps(checker, scene);
}

void CheckClassicReturn(Checker& checker, KyrellScene& scene) {
    scene.Select("Classic");
    // Includes that there is a model, because the steps below use it without asking again.
    const bool selected = scene.Profiles.Current == scene.Profiles.Find("Classic") && scene.Profiles.Model;
    CheckReport(checker, "Classic selects again after the Kyrell profiles", selected);
    if (!selected) return;

    MechController mech = PlaceMech(scene.Mech);
    // Spoils the handling first, so that the check can pass only if Apply really puts it back and
    // doesn't merely leave a new mech as it was.
    mech.SetHandling({.TorsoLocked = true, .TurnScale = 1.5f});
    scene.Profiles.Model->Apply(mech);
    CheckReport(checker, "Classic's Apply puts the feel back to the built-in defaults (torso free, turn 1x)",
                HasClassicFeel(mech.State()));
    // The two expected actions need a binding on the pad. For the other two, an action that
    // doesn't exist counts as unbound too.
    CheckReport(checker, "Classic's keys are back: brace, full stop and the throttle's W (no Run action bound)",
                HasBinding(scene.Input, "Brace", true) && HasBinding(scene.Input, "FullStop", true) &&
                    HasNoBinding(scene.Input, "Run") && HasNoBinding(scene.Input, "Vernier"));

    {
        ClassicMech tapped(scene);
        // A single frame with W, so the throttle can have moved by one step only, from 0 to 1/3.
        const MechInput input = tapped.Step({.Keys = "W"});
        CheckReport(checker, "Classic: a tap of W steps the throttle to 1/3 (no direct drive)",
                    !input.SpeedMode && IsNear(tapped.Mech.State().Throttle, 1 / 3.0f, 0.0001f));
    }
    {
        ClassicMech shielded(scene);
        // The shield is reported as able to bash, so the missing request comes from the controls
        // and not from the lack of a shield.
        shielded.Step({.PadButtons = PadBit(Engine::PadRightShoulder)}, true);
        CheckReport(checker, "Classic: no shield bash (Melee with a shield that can bash asks for none)",
                    !scene.Profiles.Model->Requests().BashArmed);
    }
    // Each drive has a mech of its own, so the second doesn't start with the speed of the first.
    // The straight one must reach 90% of the top speed, or the comparison would mean little.
    const float straight = ClassicMech(scene).TopSpeed("W"), turning = ClassicMech(scene).TopSpeed("W D");
    CheckReport(checker,
                fmt::format("Classic: from Full, W + D held tops out at {:.2f} m/s, no faster than W held ({:.2f}): a "
                            "turning walk, no diagonal gain",
                            turning, straight),
                straight > 0.9f * scene.TopSpeed() && turning <= 1.001f * straight);
}
