#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

// How a pilot gets somewhere.

namespace {

constexpr float kAsideSeconds = 8;
/// What blocks the way; the hitboxes about his own body don't.
constexpr std::uint32_t kBodies = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps | 1u << Engine::kLayerPlayer;

} // namespace

void EnemyPilot::EndRoute() {
    RouteActive = FlankRoute = BackingOff = WalksBackward = false;
    Route.clear();
}

bool EnemyPilot::PlanPath(const PilotSelf& self, const PilotWorld& world) {
    m_RepathTimer = 3;
    m_StartsOffMesh = false;
    RouteIndex = 0;
    Route.assign(1, RouteGoal);
    if (!world.Navmesh || !world.Navmesh->IsBuilt()) return true;
    // A path needs both ends on the mesh; the mech may stand closer to a wall than the mesh goes.
    const auto from = world.Navmesh->NearestPoint(self.Mech.Position), to = world.Navmesh->NearestPoint(RouteGoal);
    if (!from || !to || !world.Navmesh->GetNavigation().FindPath(*from, *to, Route)) return false;
    // One that stands against a wall is off the mesh: first back onto it, or it would push straight into the wall.
    m_StartsOffMesh = GroundDistance(*from, self.Mech.Position) > 0.5f;
    if (m_StartsOffMesh) Route.insert(Route.begin(), *from);
    return true;
}

void EnemyPilot::RouteTo(const PilotSelf& self, const PilotWorld& world, const XMFLOAT3& goal) {
    EndRoute();
    CoverUnreachable = false;
    RouteGoal = {goal.x, 0, goal.z};
    m_RouteFor = m_StuckFor = 0;
    m_StuckCount = 0;
    RouteActive = PlanPath(self, world);
    if (!RouteActive) CoverUnreachable = true;
}

/// Round the target on a circle, in steps of thirty degrees, until it can't turn its guns that far.
bool EnemyPilot::PlanFlankRoute(const PilotSelf& self, const PilotWorld& world) {
    const XMFLOAT3 centre = ThreatPosition();
    const float radius = Limit(GroundDistance(centre, self.Mech.Position), Tuning.FlankMinRange, Tuning.FlankMaxRange);
    float angle = std::abs(Wrap180(BearingTo(centre, self.Mech.Position) - Target->LegHeading));
    if (angle >= Tuning.FlankDegrees - 1) return false;

    MechNavmesh* navmesh = world.Navmesh && world.Navmesh->IsBuilt() ? world.Navmesh : nullptr;
    std::vector<XMFLOAT3> route, leg;
    XMFLOAT3 from = self.Mech.Position;
    const auto addLeg = [&](float bearing) {
        XMFLOAT3 point = Offset(centre, bearing, radius, 0);
        leg.assign(1, point);
        if (navmesh) {
            if (navmesh->GetNavigation().Mesh.FindNearestPoly(point, {30, 2, 30}, &point) == Engine::kNoNavPoly)
                return false;
            const auto a = navmesh->NearestPoint(from), b = navmesh->NearestPoint(point);
            bool partial = false;
            if (!a || !b || !navmesh->GetNavigation().FindPath(*a, *b, leg, &partial) || partial) return false;
        }
        route.insert(route.end(), leg.begin(), leg.end());
        from = point;
        return true;
    };
    while (angle < Tuning.FlankDegrees - 1) {
        angle = std::min(angle + 30, Tuning.FlankDegrees);
        if (!addLeg(Target->LegHeading + m_FlankSide * angle) &&
            !addLeg(Target->LegHeading + m_FlankSide * (angle + 10)) &&
            !addLeg(Target->LegHeading + m_FlankSide * (angle - 10)))
            return false;
    }
    EndRoute();
    Route = std::move(route);
    RouteGoal = Route.back();
    RouteIndex = 0;
    RouteActive = FlankRoute = true;
    InCover = false;
    m_RouteFor = m_StuckFor = 0;
    m_StuckCount = 0;
    return true;
}

void EnemyPilot::Move(float dt, const PilotSelf& self, const PilotWorld& world, PilotOrders& orders) {
    const MechController& mech = self.Mech;
    const float toThreat = BearingTo(mech.Position, ThreatPosition());
    const auto turnBy = [&](float error) { orders.Drive.TurnAxis = Limit(error / 15, -1, 1); };
    // A crouched or braced mech gets up before it walks: ChooseStance sees to it.
    const bool mayWalk = mech.Stance == MechStance::Free && !mech.IsCrouched() && mech.CrouchAmount <= 0;

    if (BackingOff && mech.BumpTimer > 0) BackingOff = false;
    if (BackingOff) {
        const float error = Wrap180(toThreat - mech.LegHeading);
        turnBy(error);
        if (mayWalk && std::abs(error) <= 30 && GroundDistance(mech.Position, ThreatPosition()) < Tuning.EngageRange)
            orders.Throttle = -1;
        return;
    }
    if (RouteActive) {
        FollowRoute(dt, self, world, mayWalk, orders);
        return;
    }
    const float error = Wrap180(toThreat - mech.LegHeading);
    const bool holdsCover = Tuning.Stance && InCover && State == PilotState::Engage && TargetSeen;
    const float limit = holdsCover ? mech.Class.TorsoTwistRange / 2 + 10 : 60;
    if (TargetKnown && std::abs(error) > limit) turnBy(error);
}

/// Out of the way of what he pushes against, mostly another mech that wants to pass: a new path alone would lead him
/// straight into it again.
void EnemyPilot::StepAside(const PilotSelf& self, const PilotWorld& world) {
    const XMFLOAT3& here = self.Mech.Position;
    const float ahead = BearingTo(here, Route[RouteIndex]), step = 2 * self.Mech.Class.Radius() + 3;
    for (const float turn : {100.0f, -100.0f, 140.0f, -140.0f, 180.0f}) {
        const XMFLOAT3 point = Offset(here, ahead + turn, step, 0);
        const auto onMesh = world.Navmesh && world.Navmesh->IsBuilt() ? world.Navmesh->NearestPoint(point) : point;
        if (!onMesh || GroundDistance(*onMesh, point) > 2) continue;
        const XMFLOAT3 chest = Above(here, 0.4f * self.Mech.Class.Height);
        const XMFLOAT3 way = Above(*onMesh, 0.4f * self.Mech.Class.Height) - chest;
        if (world.Collision && world.Collision->RayCast(chest, way, step + self.Mech.Class.Radius(),
                                                        {.LayerMask = kBodies, .Ignore = self.Collider}))
            continue;
        Route.insert(Route.begin() + static_cast<std::ptrdiff_t>(RouteIndex), *onMesh);
        m_StartsOffMesh = true;
        m_RepathTimer = kAsideSeconds; // turning there takes longer than the next new path would wait
        return;
    }
}

void EnemyPilot::FollowRoute(float dt, const PilotSelf& self, const PilotWorld& world, bool mayWalk,
                             PilotOrders& orders) {
    const MechController& mech = self.Mech;
    const XMFLOAT3& here = mech.Position;
    m_RouteFor += dt;
    m_RepathTimer -= dt;

    // Stuck: a new path once, then he gives the goal up.
    m_StuckFor = mech.BumpTimer > 0 ? m_StuckFor + dt : 0;
    const bool isStuck = m_StuckFor > 1.5f;
    bool gaveUp = false;
    if (isStuck) {
        m_StuckFor = 0;
        m_RepathTimer = 0;
        gaveUp = ++m_StuckCount >= 2 || FlankRoute;
        if (gaveUp && State == PilotState::SeekCover) {
            m_FailedCover = RouteGoal;
            m_FailedCoverFor = 20;
        }
    }
    if (gaveUp || (m_RepathTimer <= 0 && !FlankRoute && !PlanPath(self, world))) {
        EndRoute();
        CoverUnreachable = true;
        return;
    }
    if (isStuck) StepAside(self, world);

    const auto passes = [&] { return m_StartsOffMesh && RouteIndex == 0 ? 0.7f : WalksBackward ? 4.0f : 6.0f; };
    while (RouteIndex + 1 < Route.size() && GroundDistance(here, Route[RouteIndex]) < passes()) ++RouteIndex;
    const XMFLOAT3& waypoint = Route[RouteIndex];
    const bool last = RouteIndex + 1 >= Route.size();
    const float distance = GroundDistance(here, waypoint);
    // Standing still near the end will do, but not for a mech that has yet to set off, or for one that wants to strike.
    const bool settled = m_RouteFor > 2 && State != PilotState::CloseIn && std::abs(mech.Speed) < 0.3f;
    if (last && distance < (settled ? 4 : 1)) {
        EndRoute();
        return;
    }

    // Away from the threat he walks backward, so that he can shoot and his rear stays hidden.
    const float heading = BearingTo(here, waypoint);
    const float cone = Tuning.FrontConeDegrees + mech.Class.TorsoTwistRange - (WalksBackward ? 15 : 0);
    const float toThreat = BearingTo(here, ThreatPosition());
    WalksBackward = Tuning.KeepFront && TargetKnown && std::abs(Wrap180(heading - toThreat)) > cone;
    const float error = Wrap180(heading + (WalksBackward ? 180 : 0) - mech.LegHeading);
    orders.Drive.TurnAxis = Limit(error / 15, -1, 1);

    const float braking = mech.TopSpeed() / std::max(0.05f, mech.Class.BrakeFraction * mech.Class.AccelerationSeconds);
    const float stopping = mech.Speed * mech.Speed / (2 * braking);
    float throttle = std::abs(error) > 50 ? 0.0f : std::abs(error) > 20 ? 1 / 3.0f : 1.0f;
    if (last && distance < stopping + 1) throttle = distance < stopping ? 0.0f : std::min(throttle, 1 / 3.0f);
    if (MovingToPost) throttle = std::min(throttle, m_PostSpeed);
    if (mayWalk) orders.Throttle = WalksBackward ? -throttle : throttle;
}
