#pragma once

#include "Missions/MissionStartMode.h"

#include <cstdint>
#include <optional>

class StartupState;

struct MissionStartOptions {
    int Style = 0;           ///< Of the startup: 0 full, 1 short, 2 off.
    bool DarkCockpit = true; ///< Every system is down until the launch.
    bool BriefingOnMain = true;
    bool AutoLaunch = false;
    float AutoLaunchSeconds = 0;
    bool CockpitView = true; ///< The view moves into the cockpit.
};

/// Why a mission starts, for its options.
struct MissionStartPolicy {
    int Style = 0;              ///< As the settings have it.
    bool BriefingWanted = true; ///< The control profile's own switch.
    bool Again = false;         ///< A retry: the pilot has seen the long sequence.
    bool Unattended = false;
    bool AskedForBriefing = false, AskedForStartup = false; ///< Unattended runs show only what they ask for.
};
MissionStartOptions MakeMissionStartOptions(const MissionStartPolicy& policy);

enum class MissionStartPhase : std::int32_t { Idle, Waiting, StartingUp };

/// The first seconds of a mission: the cockpit is dark and shows the briefing, then the launch wakes the mech.
///
///     start.Begin(options, heat.Startup);
///     if (start.Step(dt, heat.Startup)) Launch(); // waited long enough
class MissionStart {
public:
    void Begin(const MissionStartOptions& options, StartupState& startup);
    /// Ends the wait. False when there is none.
    bool Launch(StartupState& startup, bool shortStartup);
    /// True once the mission should launch by itself.
    bool Step(float dt, const StartupState& startup);
    /// Ends the sequence; a mech that was held dark runs.
    void Stop(StartupState& startup);

    /// How far the briefing has left the main screen: 0 while it is up. Nothing when it isn't shown there.
    std::optional<float> BriefingFade(const StartupState& startup) const;
    /// Whether the pilot can do what these systems are for, such as MechSystem::Actuators.
    bool Allows(int systems, const StartupState& startup) const;

    MissionStartPhase Phase = MissionStartPhase::Idle;
    MissionStartOptions Options;
    float Elapsed = 0; ///< Since the mission began, or since its launch.
};
