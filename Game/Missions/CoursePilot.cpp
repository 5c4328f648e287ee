/*
 * Steers the player's mech from gate to gate in scripted runs. In each step DriveCoursePilot takes
 * the next gate from the course's triggers, lets PathProbe pick a heading clear of map obstacles
 * and units, and writes turn, speed and crouch into the input. KillTargets is separate and strikes
 * a station's targets once, shortly after it starts. Both do nothing unless the step is scripted
 * and the course pilot option asks for them.
 */
#include "Missions/CoursePilot.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Missions/CourseRun.h"
#include "Player/PlayerMech.h"
#include "Units/UnitManager.h"
#include "World/Battlefield.h"

namespace {

constexpr float kLookAhead = 30, kStride = 2;         // metres
constexpr float kClearance = 6;                       // from walls
constexpr float kOverheadHeight = 4;                  // what hangs higher is no wall
constexpr float kOverheadMargin = 4;                  // where he ducks before and after it
constexpr float kSearchStep = 10, kSearchLimit = 120; // degrees off the bearing
constexpr float kKillAfter = 2;                       // seconds into a station

DirectX::XMFLOAT3 Ahead(const DirectX::XMFLOAT3& from, float heading, float distance) {
    const GroundVector way = ForwardOf(heading) * distance;
    return {from.x + way.X, from.y, from.z + way.Z};
}

// Looks at the ground plan only; heights are the callers' business. With a margin of 6, a box from
// x 0 to 10 reaches from -6 to 16.
bool IsOver(const Aabb& box, const DirectX::XMFLOAT3& point, float margin) {
    return point.x >= box.Min.x - margin && point.x <= box.Max.x + margin && point.z >= box.Min.z - margin &&
           point.z <= box.Max.z + margin;
}

/// Finds the way past the obstacles of the map.
struct PathProbe {
    bool IsFree(float heading) const {
        // Looks no farther than the gate, so a wall behind it doesn't turn him away. At 10 m the
        // samples lie at 4, 6, 8 and 10; nearer than 4 m there are none and every heading counts
        // as free.
        const float reach = std::min(Distance, kLookAhead);
        for (float h = 4; h <= reach; h += kStride) {
            const DirectX::XMFLOAT3 point = Ahead(From, heading, h);
            // A box is in the way only if it is too tall to step over and also starts below the
            // overhead height.
            for (const Aabb& box : Boxes)
                if (box.Max.y > StepOver && box.Min.y < kOverheadHeight && IsOver(box, point, kClearance)) return false;
        }
        return true;
    }
    /// The free heading nearest to the bearing; the bearing itself when there is none.
    float Choose(float bearing) const {
        if (IsFree(bearing)) return bearing;
        // Widens the search to both sides in turn: for a bearing of 90 it tries 100, 80, 110, 70
        // and so on up to 120 degrees off. At equal turns the positive side wins.
        for (float turn = kSearchStep; turn <= kSearchLimit; turn += kSearchStep)
            for (const float side : {turn, -turn})
                if (IsFree(bearing + side)) return bearing + side;
        return bearing;
    }
    /// Whether something hangs so low over the way that the mech has to duck.
    bool IsLow(float heading, float height) const {
        // Starts at his feet, because he has to stay down until he is out from under it. IsFree
        // treats undersides below 4 m as walls; here they count from 4 m up to half a metre above
        // the mech's height.
        for (float h = 0; h <= kLookAhead; h += kStride)
            for (const Aabb& box : Boxes)
                if (box.Min.y >= kOverheadHeight && box.Min.y <= height + 0.5f &&
                    IsOver(box, Ahead(From, heading, h), kOverheadMargin))
                    return true;
        return false;
    }

    // DriveCoursePilot fills these by position, so their order matters. Boxes is a copy, and the
    // units can be added to it without touching the map's list.
    DirectX::XMFLOAT3 From;
    float Distance = 0, StepOver = 0;
    std::vector<Aabb> Boxes;
};

} // namespace

void CoursePilot::DriveCoursePilot(const GameStep& step, const CourseRun& course, const UnitManager& units,
                                   PlayerMech& mech, const Battlefield& battlefield, MechInput& input) {
    const CourseRunnerState state = course.Runner.State;
    if (m_Options.CoursePilot.empty() || !step.Scripted || state == CourseRunnerState::Idle ||
        state == CourseRunnerState::Finished)
        return;
    const int gate = course.Triggers.FindGate(course.Triggers.NextGate());
    if (gate < 0) return;

    const MechState& body = mech.Controller.State();
    const DirectX::XMFLOAT3& goal = course.Triggers.Zones()[static_cast<std::size_t>(gate)].Position;
    const GroundVector way{goal.x - body.Position.x, goal.z - body.Position.z};
    // X comes before Z, so 0 degrees points along +Z and 90 along +X.
    const float bearing = std::atan2(way.X, way.Z) * kDegreesPerRadian;
    PathProbe probe{body.Position, way.Length(), mech.Class().StepOverHeight, battlefield.World.Obstacles};
    units.AppendObstacles(probe.Boxes);
    const float heading = probe.Choose(bearing);

    // Brings the difference into -180 to 180, so he turns the short way: heading 350 with the legs
    // at 10 gives -20, not 340.
    const float off = std::remainder(heading - body.LegHeading, 360.0f);
    const bool fullWay = std::abs(off) <= 60;
    // Full turn from 12 degrees on and less below that, so he doesn't swing past the heading: 6
    // degrees off gives 0.5.
    input.TurnAxis = std::clamp(off / 12, -1.0f, 1.0f);
    const float throttle = fullWay ? 1.0f : 0.33333334f;
    if (body.Throttle != throttle) mech.Controller.SetThrottle(throttle);
    if (input.SpeedMode) {
        // From km/h to metres per second: 72 km/h is 20 m/s, or 6.6 while he is more than 60
        // degrees off.
        input.RequestedSpeed = mech.Class().TopSpeedKmh / 3.6f * (fullWay ? 1.0f : 0.33f);
        input.RequestedLateral = 0;
    }
    // The input is a toggle, so it is set only while the wish and the stance differ. It looks
    // along the legs, where he is walking now, not along the chosen heading.
    input.CrouchToggle = probe.IsLow(body.LegHeading, mech.Class().Height) != body.IsCrouched();

    m_LogTimer -= step.Dt;
    if (m_LogTimer > 0) return;
    m_LogTimer = 5;
    LogGame(
        "Course pilot: at ({:.0f}, {:.0f}) {:.1f} km/h, gate {} {:.0f} m, heading {:.0f} (to the gate {:.0f}), legs "
        "{:.0f}{}{}",
        body.Position.x, body.Position.z, body.Speed * 3.6f, course.Triggers.NextGate(), probe.Distance, heading,
        bearing, body.LegHeading, input.SpeedMode ? ", direct" : "", body.IsCrouched() ? ", crouched" : "");
}

void CoursePilot::KillTargets(const GameStep& step, const CourseRun& course) {
    const CourseRunner& runner = course.Runner;
    if (m_Options.CoursePilot != "kill" || !step.Scripted || runner.State != CourseRunnerState::Running) return;
    if (std::ranges::count(runner.Events, CourseEvent::Type::StationStarted, &CourseEvent::Kind) > 0) m_KillTimer = 0;
    // Fires only in the step that crosses the two seconds: with steps of 0.5 that is the one from
    // 1.5 to 2. Later steps start at or past the mark, so a station is struck once.
    const float before = m_KillTimer;
    m_KillTimer += step.Dt;
    if (before >= kKillAfter || m_KillTimer < kKillAfter) return;

    std::vector<std::string> names;
    // Objectives name their own units and the spawn groups add theirs. A name may turn up twice;
    // DestroyTargets goes through the targets, not the names, so nobody is struck twice.
    for (const ObjectiveState& state : runner.Tracker.States())
        names.insert(names.end(), state.Objective.Units.begin(), state.Objective.Units.end());
    for (const CourseSpawnGroup& group : runner.CurrentStation()->Spawns) names.push_back(group.Name);
    LogGame("Course pilot: {} targets destroyed (--course-pilot=kill)", course.DestroyTargets(names, step.Out));
}
