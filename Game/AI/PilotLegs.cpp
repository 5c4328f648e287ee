#include "AI/PilotLegs.h"

#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kAsideSeconds = 8;
constexpr float kLookAhead = 15; ///< For what he could walk into when he cuts a corner.
constexpr float kAtCorner = 1.5f;
constexpr float kRoomSeconds = 5;  ///< Between two tries to make room for a teammate.
constexpr float kRoundSeconds = 3; ///< After he found no way round a target.
/// What blocks the way; the hitboxes about his own body don't.
constexpr std::uint32_t kBodies = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps | 1u << Engine::kLayerPlayer;

/// Whether the body fits along the first metres of a straight way.
bool IsWayFree(const PilotFrame& now, const XMFLOAT3& to) {
    const MechClass& body = now.Self.Mech.Class;
    const XMFLOAT3 chest = Above(now.Here(), 0.4f * body.Height);
    const float heading = BearingTo(now.Here(), to);
    const float ahead = std::min(kLookAhead, GroundDistance(now.Here(), to));
    return std::ranges::all_of(std::array{0.0f, -1.0f, 1.0f}, [&](float side) {
        const XMFLOAT3 from = Offset(chest, heading, 0, side * body.Radius());
        return LineClear(now.World.Collision, from, Offset(from, heading, ahead, 0), 0);
    });
}

MechNavmesh* MeshOf(const PilotWorld& world) {
    return world.Navmesh && world.Navmesh->IsBuilt() ? world.Navmesh : nullptr;
}

} // namespace

// ---- Where to ------------------------------------------------------------------------------------------------------

void PilotLegs::Stop() {
    Active = BackingOff = WalksBackward = m_Circles = m_Strict = false;
    m_Route.clear();
}

void PilotLegs::BackOff() {
    Stop();
    BackingOff = true;
}

void PilotLegs::Start() {
    Active = true;
    m_WalkedFor = m_StuckFor = 0;
    m_StuckCount = 0;
}

bool PilotLegs::PlanPath(const PilotFrame& now) {
    m_RepathTimer = 3;
    m_StartsOffMesh = false;
    m_Next = 0;
    m_Route.assign(1, Goal);
    MechNavmesh* mesh = MeshOf(now.World);
    if (!mesh) return true;
    // A path needs both ends on the mesh; the mech may stand closer to a wall than the mesh goes.
    const auto from = mesh->NearestPoint(now.Here());
    const auto to = m_GoalMoves ? mesh->NearestPoint(Goal) : mesh->NearestGoal(Goal);
    if (!from || !to || !mesh->GetNavigation().FindPath(*from, *to, m_Route)) return false;
    // One that stands against a wall is off the mesh: first back onto it, or it would push straight into the wall. One
    // that has only cut a corner walks on.
    const auto ahead = std::ranges::find_if(
        m_Route, [&](const XMFLOAT3& point) { return GroundDistance(now.Here(), point) > kAtCorner; });
    m_StartsOffMesh = GroundDistance(*from, now.Here()) > 0.5f && (ahead == m_Route.end() || !IsWayFree(now, *ahead));
    if (m_StartsOffMesh) m_Route.insert(m_Route.begin(), *from);
    return true;
}

void PilotLegs::GoTo(const PilotFrame& now, const XMFLOAT3& goal, bool strict, bool moves) {
    Stop();
    Start();
    Goal = {goal.x, 0, goal.z};
    m_Strict = strict;
    m_GoalMoves = moves;
    Active = PlanPath(now);
    Unreachable = !Active;
    m_End = Active ? m_Route.back() : now.Here();
}

void PilotLegs::Approach(const PilotFrame& now, const XMFLOAT3& place, float radius, bool moves) {
    const float change = GroundDistance(Goal, place);
    // Where a house stands on the place he stops before it, and has no reason to set off again.
    const auto isThere = [&] {
        return GroundDistance(now.Here(), place) <= radius ||
               (change < 1 && GroundDistance(now.Here(), m_End) <= radius);
    };
    if (Active ? change > radius : !isThere()) GoTo(now, place, false, moves);
}

bool PilotLegs::GoRound(const PilotFrame& now, const PilotFoe& foe, float side) {
    const EnemyPilotTuning& tuning = now.Tuning;
    const XMFLOAT3 centre = foe.Place();
    const float front = foe.Target->LegHeading;
    const float radius = Limit(GroundDistance(centre, now.Here()), tuning.FlankMinRange, tuning.FlankMaxRange);
    float angle = std::abs(Wrap180(BearingTo(centre, now.Here()) - front));
    const float behind = std::min(tuning.FlankDegrees, 180.0f);
    if (m_RoundWait > 0 || angle >= behind - 1) return false;

    MechNavmesh* mesh = MeshOf(now.World);
    std::vector<XMFLOAT3> route, leg;
    XMFLOAT3 from = now.Here();
    const auto addLeg = [&](float bearing) {
        const auto point = now.World.Snap(Offset(centre, bearing, radius, 0), 30);
        if (!point) return false;
        leg.assign(1, *point);
        if (mesh) {
            const auto start = mesh->NearestPoint(from);
            bool partial = false;
            if (!start || !mesh->GetNavigation().FindPath(*start, *point, leg, &partial) || partial) return false;
        }
        route.insert(route.end(), leg.begin(), leg.end());
        from = *point;
        return true;
    };
    while (angle < behind - 1) {
        angle = std::min(angle + 30, behind);
        if (!addLeg(front + side * angle) && !addLeg(front + side * (angle + 10)) &&
            !addLeg(front + side * (angle - 10))) {
            m_RoundWait = kRoundSeconds;
            return false;
        }
    }
    Stop();
    Start();
    m_Route = std::move(route);
    Goal = m_Route.back();
    m_Next = 0;
    m_Circles = true;
    return true;
}

std::optional<float> PilotLegs::MakeRoom(const PilotFrame& now) {
    if (!now.World.Squad || Active || m_RoomWait > 0) return std::nullopt;
    const std::span<const XMFLOAT3> mates = now.World.Squad->Mates;
    const XMFLOAT3& here = now.Here();
    const float spacing = now.World.Squad->Spacing;
    const auto crowds = [&](const XMFLOAT3& mate) {
        const float distance = GroundDistance(mate, here);
        return distance < spacing && distance > 0.001f;
    };
    const auto mate = std::ranges::find_if(mates, crowds);
    if (mate == mates.end()) return std::nullopt;
    m_RoomWait = kRoomSeconds;

    const auto room = [&](const XMFLOAT3& point) {
        float nearest = spacing;
        for (const XMFLOAT3& other : mates) nearest = std::min(nearest, GroundDistance(other, point));
        return nearest;
    };
    std::optional<XMFLOAT3> best;
    float most = room(here) + 1;
    for (const float turn : {0.0f, 50.0f, -50.0f, 100.0f, -100.0f}) {
        const auto point = now.World.Snap(Offset(*mate, BearingTo(*mate, here) + turn, spacing + 3, 0), 10);
        if (!point || room(*point) <= most) continue;
        best = point;
        most = room(*point);
    }
    if (!best) return std::nullopt;
    const float distance = GroundDistance(*mate, here);
    GoTo(now, *best);
    return distance;
}

// ---- Each frame ----------------------------------------------------------------------------------------------------

bool PilotLegs::Walk(const PilotFrame& now, const PilotFoe& foe, float slackDegrees, PilotOrders& orders) {
    m_RoomWait = std::max(0.0f, m_RoomWait - now.Dt);
    m_RoundWait = std::max(0.0f, m_RoundWait - now.Dt);
    const MechState& mech = now.Self.Mech;
    // A crouched or braced mech gets up before it walks: the pilot's stance sees to it.
    const bool mayWalk = mech.Stance == MechStance::Free && !mech.IsCrouched() && mech.CrouchAmount <= 0;
    if (BackingOff && mech.BumpTimer > 0) BackingOff = false;
    if (Active) return Follow(now, foe, mayWalk, orders);

    const float error = Wrap180(BearingTo(mech.Position, foe.Place()) - mech.LegHeading);
    if (BackingOff || (foe.Known && std::abs(error) > slackDegrees)) orders.Drive.TurnAxis = Limit(error / 15, -1, 1);
    if (BackingOff && mayWalk && std::abs(error) <= 30 &&
        GroundDistance(mech.Position, foe.Place()) < now.Tuning.EngageRange)
        orders.Throttle = -1;
    return true;
}

/// Out of the way of what he pushes against, mostly another mech that wants to pass: a new path alone would lead him
/// straight into it again.
void PilotLegs::StepAside(const PilotFrame& now) {
    const XMFLOAT3& here = now.Here();
    const MechClass& body = now.Self.Mech.Class;
    const float ahead = BearingTo(here, m_Route[m_Next]), step = 2 * body.Radius() + 3;
    for (const float turn : {100.0f, -100.0f, 140.0f, -140.0f, 180.0f}) {
        const auto onMesh = now.World.Snap(Offset(here, ahead + turn, step, 0), 2);
        if (!onMesh) continue;
        const XMFLOAT3 chest = Above(here, 0.4f * body.Height);
        const XMFLOAT3 way = Above(*onMesh, 0.4f * body.Height) - chest;
        if (now.World.Collision && now.World.Collision->RayCast(chest, way, step + body.Radius(),
                                                                {.LayerMask = kBodies, .Ignore = now.Self.Collider}))
            continue;
        m_Route.insert(m_Route.begin() + static_cast<std::ptrdiff_t>(m_Next), *onMesh);
        m_StartsOffMesh = true;
        m_RepathTimer = kAsideSeconds; // turning there takes longer than the next new path would wait
        return;
    }
}

bool PilotLegs::Follow(const PilotFrame& now, const PilotFoe& foe, bool mayWalk, PilotOrders& orders) {
    const MechState& mech = now.Self.Mech;
    const XMFLOAT3& here = mech.Position;
    m_WalkedFor += now.Dt;
    // A slow mech takes its time to get away from a wall. A new path would begin with another way off it.
    const auto leavesWall = [&] { return m_StartsOffMesh && m_Next == 0; };
    if (!leavesWall()) m_RepathTimer -= now.Dt;

    // Stuck: a new path once, then he gives the goal up.
    m_StuckFor = mech.BumpTimer > 0 ? m_StuckFor + now.Dt : 0;
    const bool isStuck = m_StuckFor > 1.5f;
    bool gaveUp = false;
    if (isStuck) {
        m_StuckFor = 0;
        m_RepathTimer = 0;
        gaveUp = ++m_StuckCount >= 2 || m_Circles;
    }
    if (gaveUp || (m_RepathTimer <= 0 && !m_Circles && !PlanPath(now))) {
        Stop();
        Unreachable = true;
        return !gaveUp;
    }
    if (isStuck) StepAside(now);

    const auto passes = [&] { return leavesWall() ? 0.7f : WalksBackward ? 4.0f : 6.0f; };
    while (m_Next + 1 < m_Route.size()) {
        // Near a corner he turns to what comes next, unless he would cut it so short that he walks into it.
        const float left = GroundDistance(here, m_Route[m_Next]);
        if (left >= passes() || (left > kAtCorner && !IsWayFree(now, m_Route[m_Next + 1]))) break;
        ++m_Next;
    }
    const XMFLOAT3& waypoint = m_Route[m_Next];
    const bool last = m_Next + 1 >= m_Route.size();
    const float distance = GroundDistance(here, waypoint);
    // Standing still near the end will do, but not for a mech that has yet to set off.
    const bool settled = m_WalkedFor > 2 && !m_Strict && std::abs(mech.Speed) < 0.3f;
    if (last && distance < (settled ? 4 : 1)) {
        Stop();
        return true;
    }

    // Away from the threat he walks backward, so that he can shoot and his rear stays hidden.
    const EnemyPilotTuning& tuning = now.Tuning;
    const float heading = BearingTo(here, waypoint);
    const float cone = tuning.FrontConeDegrees + mech.Class.TorsoTwistRange - (WalksBackward ? 15 : 0);
    const float toThreat = BearingTo(here, foe.Place());
    WalksBackward = tuning.KeepFront && foe.Known && std::abs(Wrap180(heading - toThreat)) > cone;
    const float error = Wrap180(heading + (WalksBackward ? 180 : 0) - mech.LegHeading);
    orders.Drive.TurnAxis = Limit(error / 15, -1, 1);

    const float braking = mech.TopSpeed() / std::max(0.05f, mech.Class.BrakeFraction * mech.Class.AccelerationSeconds);
    const float stopping = mech.Speed * mech.Speed / (2 * braking);
    // Beside what he stood against he turns first: on a slant he would only push it again.
    const float slant = leavesWall() ? 20 : 50;
    float throttle = std::abs(error) > slant ? 0.0f : std::abs(error) > 20 ? 1 / 3.0f : 1.0f;
    if (last && distance < stopping + 1) throttle = distance < stopping ? 0.0f : std::min(throttle, 1 / 3.0f);
    throttle = std::min(throttle, Pace);
    if (mayWalk) orders.Throttle = WalksBackward ? -throttle : throttle;
    return true;
}
