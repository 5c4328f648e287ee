#pragma once

#include "Missions/BriefingMap.h"
#include "Missions/MissionStart.h"
#include "Missions/MissionState.h"
#include "Missions/RouteFollower.h"
#include "Missions/SightingLog.h"
#include "World/GameStep.h"

#include <functional>
#include <span>

class Battlefield;
class CourseRun;
class EnemyMech;
class Opponents;
class Player;
class Sides;
class Units;
class Wingmen;
struct GameOptions;
struct GameSettings;

/// A mission under the Kyrell controls: its plan, its start in the dark cockpit, the routes of both teams, its end. The
/// briefing map is shown by the application, which asks here what to show and tells what the player did with it.
///
///     missions.KeepMission(step);          // starts the map's mission, or ends one that can't go on
///     missions.UpdateMission(step);        // once everybody has moved
///     if (const auto mode = missions.TakeMapRequest()) ... // open the map
class MissionRun {
public:
    /// The rooms that a mission plays with.
    struct Rooms {
        const GameOptions& Options;
        const GameSettings& Settings;
        Battlefield& Field;
        Player& You;
        ::Sides& Sides;
        Opponents& Enemies;
        ::Wingmen& Wingmen;
        ::Units& Units;
        CourseRun& Course;
    };
    explicit MissionRun(const Rooms& rooms) : m_Rooms(rooms) {}

    /// Each map brings one mission when the controls have a mission layer and the game is played.
    void KeepMission(const GameStep& step);
    void StartMission(Feedback& out);
    /// The player's launch. A held button asks for the short startup.
    void LaunchMission(bool shortStartup, Feedback& out);
    void EndMission();
    /// The next step starts the map's mission again.
    void Restart() {
        EndMission();
        m_Played = false;
    }

    void UpdateMission(const GameStep& step);
    /// Releases the teams that wait for the letter at which the player's team holds.
    void LaunchBattleCode(Feedback& out);
    /// The course's end is the end of its mission.
    void FinishCourse(bool passed);
    /// Whether the plan could be written. What a campaign or a course put into it stays out of the file.
    bool SavePlan();

    /// In force now, 0..1: the mission's, the command line's or the map's.
    float HalvorneDensity() const;
    bool IsActive() const { return State.IsActive(); }
    /// Whether the pilot can move, or fire, already.
    bool AllowsDrive() const;
    bool AllowsFire() const;
    /// The briefing in words, as the cockpit shows it on three screens.
    struct BriefingText {
        std::vector<std::string> Orders, Conditions, Squad;
    };
    BriefingText WriteBriefing() const;

    /// The map that the mission wants to be shown now; asked once.
    std::optional<BriefingMode> TakeMapRequest() { return std::exchange(m_MapRequest, std::nullopt); }
    bool TakeEnd() { return std::exchange(m_JustEnded, false); }

    /// Puts a campaign's mission into the plan; empty for free play.
    std::function<void(MissionPlan&)> FillPlan;
    std::string StoryMission;     ///< Its id; empty for free play.
    bool WingmenHoldFire = false; ///< They set out that way; the player may free their guns.

    MissionPlan Plan;
    MissionState State;
    MissionStart Start;
    RouteFollower Route, EnemyRoute;
    SightingLog Sightings;
    KyrellBriefingTuning Tuning; ///< Of the running mission.

private:
    const KyrellTuning* KyrellNumbers() const;
    void LoadPlan(const std::string& map);
    void ResetRoutes();
    bool HasEnemies() const;
    float MissionMinutes() const;
    bool HasArrived(const WingmanOrders& leg, std::span<const EnemyMech* const> team, const LeaderState& leader) const;
    void UpdateRoute(Feedback& out);
    void UpdateEnemyRoute();
    void LetEnemiesSense();
    void CountKills();
    MissionFrame MakeFrame(float dt) const;

    Rooms m_Rooms;
    bool m_Played = false;             ///< The map's mission was.
    std::string m_LastStarted;         ///< A map or a campaign's mission, whose long startup the pilot has seen.
    KyrellSensorTuning m_SensorTuning; ///< As the enemies know it: the player may change his controls at any time.
    bool m_JustEnded = false;
    bool m_RouteGiven = false; ///< The wingmen know of their first leg.
    int m_RoutePoint = -1;     ///< The last that they reached.
    std::optional<BriefingMode> m_MapRequest;

    bool m_Filled = false; ///< By a campaign or a course.
    MissionPlan m_Own;     ///< What the plan's file keeps meanwhile. Without a route when the plan still has it.
    bool m_BringsHalvorne = false; ///< The mission: then the file keeps its own, whatever the player makes of it.
};
