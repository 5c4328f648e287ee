#pragma once

#include "Missions/MissionPlan.h"
#include "Missions/MissionScore.h"

enum class MissionPhase : std::int32_t { None, Briefing, Running, Debrief };
/// "none", "briefing", "running" or "debrief"
std::string_view MissionPhaseName(MissionPhase phase);

enum class MissionEnd : std::int32_t { None, Complete, TimeUp, MechDestroyed };
/// "MISSION COMPLETE", "TIME UP" or "MECH DESTROYED"
std::string_view MissionEndText(MissionEnd reason);

struct ObjectiveProgress {
    std::string Kind; ///< A MissionGoal, or another that is never reached.
    std::string Text;
    bool Done = false, Failed = false;
};

/// What a mission learns of each step.
struct MissionFrame {
    float Dt = 0;
    int EnemiesAlive = 0, EnemiesTotal = 0;
    bool PlayerDestroyed = false;
    bool Detected = false; ///< Some enemy pilot knows of the player.
};

/// One mission from its briefing to its debrief: clock, objectives, score, and when and why it ends.
///
///     mission.Start(plan, tuning, true);
///     mission.Launch();
///     mission.Update(frame); // every step; three seconds after the end the state turns to the debrief
struct MissionState {
    void Start(const MissionPlan& plan, const KyrellBriefingTuning& tuning, bool withBriefing);
    /// Ends the briefing. False when there is none.
    bool Launch();
    void Update(const MissionFrame& frame);
    /// Settles the objectives. Only the first reason counts.
    void End(MissionEnd reason);
    void Clear() { *this = {}; }

    bool IsActive() const { return State != MissionPhase::None; }
    /// Kills and hits count only now.
    bool IsScoring() const { return State == MissionPhase::Running && EndReason == MissionEnd::None; }
    /// A kill of something that is no enemy walker. The first of a name sets the points of all.
    void RecordKill(std::string_view name, int points);

    /// "OBJECTIVE  Destroy the enemy mechs (2 of 3 left)"
    std::string ObjectiveLine() const;
    std::vector<std::string> DebriefLines(const KyrellBriefingTuning& tuning) const;

    MissionPhase State = MissionPhase::None;
    MissionEnd EndReason = MissionEnd::None;
    MissionPlan Plan;
    std::vector<ObjectiveProgress> Progress;
    MissionTally Tally;
    float TimeLeft = 0, Elapsed = 0;
    float EndDelay = 0; ///< Until the debrief.
    int EnemiesAlive = 0, EnemiesMax = 0;
    bool CoursePassed = false; ///< Set before a course ends its mission.
};
