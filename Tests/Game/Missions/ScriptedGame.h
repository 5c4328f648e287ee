#pragma once

#include "Combat/Targeting.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/Paths.h"
#include "Input/InputSystem.h"
#include "Missions/Sortie.h"
#include "Missions/SquadLeader.h"

#include <functional>
#include <utility>

/// The whole game in play without a window, hundreds of times as fast as on a screen. The options choose map, mech,
/// enemies and course as the command line would; a script holds the sticks.
///
///     ScriptedGame game{options};
///     game.Play(600, [&] { return game.Round.Course.JustFinished; });
struct ScriptedGame {
    explicit ScriptedGame(GameOptions options) : Options(std::move(options)), Round(Options, Settings) {
        Input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"));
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
    bool Play(float seconds, const std::function<bool()>& isDone = {}) {
        for (const float end = Clock + seconds; Clock < end;) {
            Step();
            if (isDone && isDone()) return true;
        }
        return false;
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
                            .Input = Input,
                            .Out = Said};
        Player& you = Round.You;
        GiveOrders(step, you, Round.Wingmen, Round.Field);
        MechInput drive = you.Controls.ReadDrive(step, you.Mech);
        you.ApplyControlRequests(Said);
        Round.CoursePilot.DriveCoursePilot(step, Round.Course, Round.Units.Manager, you.Mech, Round.Field, drive);
        if (Drive) Drive(drive);
        Round.Mission.KeepMission(step, true);
        Round.Move(step, drive);
        Round.Fight(step, PilotEye(you.Mech.Controller.State()));
        you.LookAround(step, Round.Field);
        Round.UpdateProvingGround(step);
    }

    static constexpr float kStep = 1.0f / 60;
    GameOptions Options;
    GameSettings Settings;
    Engine::InputSystem Input;
    Sortie Round;
    Feedback Said;                         ///< In the last step.
    std::function<void(MechInput&)> Drive; ///< Has the last word at the sticks.
    float Clock = 0;
};
