#pragma once

#include "Combat/Targeting.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/Paths.h"
#include "Input/InputSystem.h"
#include "Missions/Sortie.h"

#include <functional>
#include <sstream>
#include <utility>

/// Hands that hold keys and mouse buttons, such as "W Shift Mouse.Left".
inline Engine::InputState Hands(const std::string& keys) {
    Engine::InputState hands;
    std::istringstream words(keys);
    for (std::string word; words >> word;) {
        const std::optional<Engine::InputBinding> control = Engine::ParseBindingText(word);
        if (!control) throw std::invalid_argument("no control named " + word);
        if (control->Type == Engine::BindingType::MouseButton)
            hands.MouseDown[static_cast<std::size_t>(control->Code)] = 1;
        else
            hands.KeyDown[static_cast<std::size_t>(control->Code)] = 1;
    }
    return hands;
}

/// The whole game in play without a window, hundreds of times as fast as on a screen. The options choose map, mech,
/// enemies and course as the command line would; a script holds the sticks.
///
///     ScriptedGame game{options};
///     game.Play(600, [&] { return game.Round.Course.JustFinished; });
struct ScriptedGame {
    explicit ScriptedGame(GameOptions options) : Options(std::move(options)), Round(Options, Settings) {
        Input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"));
        Input.SetActiveMap("Playing");
        Round.LoadMap(Options.MapName);
        Player& you = Round.You;
        you.Mech.LoadClasses();
        you.Mech.PlaceAtSpawn(Round.Field.World);
        you.Controls.Load();
        you.SwitchControlProfile(you.Controls.ChooseProfile(), Input, true, Round.Field);
        Round.Range.ResetTargetRange(you, Round.Field);
        Round.Prepare(Said);
    }

    /// Plays until the condition holds after a step; false when it never did.
    bool Play(float seconds, const std::function<bool()>& isDone = {}, const std::function<void()>& before = {}) {
        for (const float end = Clock + seconds; Clock < end;) {
            if (before) before();
            Step();
            if (isDone && isDone()) return true;
        }
        return false;
    }
    /// The same with hands at the controls, which let go in the end.
    bool Play(Engine::InputState hands, float seconds, const std::function<bool()>& isDone = {}) {
        hands.FrameTime = kStep;
        hands.KeyPressed = hands.KeyDown;
        hands.MousePressed = hands.MouseDown;
        const bool done = Play(seconds, isDone, [&] {
            Input.Update(hands);
            hands.KeyPressed = {};
            hands.MousePressed = {};
        });
        for (int time = 0; time < 2; ++time) Input.Update({.FrameTime = kStep});
        return done;
    }
    /// Holds an action's key, or lets go of it.
    void Hold(std::string_view name, bool down = true) {
        Engine::InputAction* action = Input.FindAction(name);
        if (!action) return;
        action->Active = true;
        action->Pressed = down && !action->Down;
        action->Released = !down && action->Down;
        action->Down = down;
    }
    void Step() {
        Said = {};
        const GameStep step{.Dt = kStep,
                            .Clock = Clock += kStep,
                            .Playing = true,
                            .Scripted = true,
                            .MouseAims = true,
                            .MouseFires = true,
                            .ZoomLevel = ZoomLevel,
                            .Input = Input,
                            .Out = Said};
        const MechState& mech = Round.You.Mech.Controller.State();
        MechInput drive = Round.ReadDrive(step);
        if (Drive) Drive(drive);
        Round.Step(step, drive, {PilotEye(mech), true});
        const GroundVector ahead = ForwardOf(mech.TorsoHeading);
        Round.FollowView(kStep, PilotEye(mech), {ahead.X, 0, ahead.Z});
    }

    static constexpr float kStep = 1.0f / 60;
    GameOptions Options;
    GameSettings Settings;
    Engine::InputSystem Input;
    Sortie Round;
    Feedback Said;                         ///< In the last step.
    std::function<void(MechInput&)> Drive; ///< Has the last word at the sticks.
    int ZoomLevel = 0;
    float Clock = 0;
};
