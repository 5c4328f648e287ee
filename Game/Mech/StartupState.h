#pragma once

#include "Mech/StartupStyle.h"

#include <cstdint>

enum class StartupPhase : std::int32_t { Running, PoweringDown, Dark, Starting };

/// What a press of the restart button did.
enum class RestartPress : std::int32_t { NotStarting, OnTime, Mistimed };

/// The reactor's cycle of one mech: running, powering down after a trip, dark, starting stage by stage.
class StartupState {
public:
    /// Begins the startup; only from the dark. False when nothing began.
    bool BeginStartup(bool shortStartup);
    /// Completes the current stage.
    void AdvanceStage();
    RestartPress PressRestart();
    /// The reactor trips: every system goes down.
    void Trip();
    /// Into the dark with no time in it. A held dark waits for BeginStartup.
    void GoDark(bool held);
    /// Straight to running, with stage and timers cleared.
    void GoRunning();
    /// Advances phase and stages; the heat decides whether a dark mech may restart.
    void Step(float dt, float heat);

    /// The systems that are up, as MechSystem bits.
    int SystemsUp() const;
    const StartupStage* Stage(int index) const;
    float StageDuration(int index) const;
    /// 0..1 of the current stage; 1 when running.
    float StageProgress() const;
    /// The first stage that brings up any of the systems, or -1.
    int StageUnlocking(int systems) const;
    float SystemProgress(int systems) const;
    float TotalSeconds() const;
    float SecondsLeft() const;
    /// The restart window within the current stage, in stage seconds.
    float WindowStart() const;
    float WindowEnd() const;
    bool InWindow() const { return WindowStart() <= StageTimer && StageTimer <= WindowEnd(); }

    // Levels 0..1 for lights, screens and the sensor picture.
    float PowerDownProgress() const;
    float DisplayLevel() const;
    float ReactorLevel() const;
    float DarkLevel() const;
    float SensorLevel() const;

    /// The style in use: the standard one when none is set.
    const StartupStyle& CurrentStyle() const;

    StartupPhase Phase = StartupPhase::Running;
    float PhaseTimer = 0;
    int CurrentStage = 0;
    float StageTimer = 0;
    float StagePenalty = 0; ///< Seconds added by mistimed presses.
    bool HoldDark = false;  ///< No automatic restart.
    bool ShortStartup = false;
    int OnTimePresses = 0;
    int EarlyPresses = 0;
    int CompletedStartups = 0;
    int Trips = 0;
    const StartupStyle* Style = nullptr; ///< Not owned; null is the standard style.

    // From the class.
    float PowerDownSeconds = 1.5f;
    float MinDarkSeconds = 3;
    float RestartHeat = 50;
    float DarkCoolingFactor = 1.5f;
    float StartupTimeScale = 1;

private:
    void Enter(StartupPhase phase);
};
