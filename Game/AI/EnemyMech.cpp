/*
 * Runs one computer-steered mech, and finds places for mechs to appear. Setup stores class,
 * loadout and start, from which Rebuild makes body, weapons, claw and pilot anew. In Update the
 * pilot's Think turns the mech's state into Orders, which then drive power, heat, movement and
 * weapons in that order. UpdateClaw acts on the Orders and foe that Update left, and Draw shows
 * the result. These three do nothing while the mech isn't Alive.
 */
#include "AI/EnemyMech.h"

#include "AI/PilotMath.h"
#include "Combat/PlayerLoadout.h"
#include "Mech/BodyGeometry.h"
#include "Mech/WorldCast.h"
#include "Physics/PhysicsWorld.h"
#include "World/MechDraws.h"

#include <chrono>

using DirectX::XMFLOAT3;

namespace {

constexpr float kSightRange = 1500;

double MillisecondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

void EnemyMech::Setup(const MechClass& mechClass, std::vector<WeaponMount> loadout, const XMFLOAT3& position,
                      float heading, const EnemyPilotTuning& tuning, const XMFLOAT3& briefed) {
    Class = mechClass;
    Loadout = std::move(loadout);
    Start = position;
    StartHeading = heading;
    // The tuning has to be in place before Rebuild, which reads from it whether the pilot gets a
    // cockpit.
    Pilot.Tuning = tuning;
    Weapons.Reseed(Seed + 1900);
    Alive = true;
    Rebuild(briefed);
}

// Starts over from the stored Class, Loadout, Start and StartHeading, so it can be called again
// after Setup without giving them anew.
void EnemyMech::Rebuild(const XMFLOAT3& briefed) {
    Controller.Reset(Class, Start, StartHeading);
    Health.Reset(Class);
    Heat.Reset(Class);
    Power.Reset(Class);
    // These point into this very object and hold only as long as it stays at its address.
    Weapons.Heat = &Heat;
    Weapons.Power = &Power;
    Weapons.SetMounts(Loadout);

    ArmClaw(Claw, Class, Loadout);

    Pilot.Brief(Seed, briefed);
    Orders = {};
    AwareFor = 0;
    Eye = {};
    EyeTarget.reset();
    Cockpit = Pilot.Tuning.Seated ? std::make_unique<ClassCockpit>(Controller.State(), Health, Seed + 1900) : nullptr;
    Cameras = {};
    // Boxes must fit the new pose before the first Update, for whoever reads them until then.
    Controller.State().SectionBoxes(Boxes);
}

void EnemyMech::Update(float dt, const PilotWorld& world, Engine::ColliderId collider, std::span<const Aabb> obstacles,
                       float halfExtent, const ShotWorld& shots) {
    if (!Alive) return;
    const auto start = std::chrono::steady_clock::now();
    if (Cockpit) {
        Cockpit->Update(dt, Controller, Health, Orders.OpenHatch);
        Cameras = Cockpit->Report(Controller.State());
    }
    // Only the first of a squad grabs; the others strike with what they have.
    const ClawGrab* claw = Id == kFirstEnemyId ? &Claw : nullptr;
    // The pilot judges by the body as the last frame left it, since movement comes further down;
    // only the cockpit is already up to date.
    Orders = Pilot.Think(dt,
                         {Controller.State(), Health, Heat, Weapons, Power, claw, collider, Cockpit.get(),
                          Controller.Walker().IsDriving()},
                         world);
    // Includes the cockpit's update, as the clock started before it.
    PilotMs = MillisecondsSince(start);

    if (Orders.Power) Power.Request(*Orders.Power);
    if (Orders.FlushCoolant) Heat.FlushCoolant();
    Power.Update(Controller, Heat, dt);
    Heat.Update(Controller, Health, dt, Orders.Override);
    if (Health.IsDestroyed()) Controller.PowerDown(); // nothing holds a wreck up
    // A mech that is powered down or destroyed keeps its throttle untouched, whatever the pilot
    // orders.
    if (Controller.State().Stance != MechStance::PoweredDown && !Controller.State().Destroyed)
        Controller.SetThrottle(Orders.Throttle);
    Controller.Update(dt, Orders.Drive, obstacles, halfExtent);
    // Taken again after the movement, because the shots below carry these boxes as the mech's own.
    Controller.State().SectionBoxes(Boxes);

    // A copy, so that the mech's own id and boxes don't end up in the world that the caller shares
    // out.
    ShotWorld own = shots;
    own.OwnId = Id;
    own.OwnBoxes = Boxes;

    // The muzzles converge where the sight line meets something.
    const XMFLOAT3 eye = Above(Controller.State().Position, kMechEye * Controller.State().CurrentHeight());
    const float pitch = Controller.State().AimPitch * kRadiansPerDegree;
    const GroundVector ahead = ForwardOf(Controller.State().SightHeading) * std::cos(pitch);
    // Positive pitch looks down. Scaling the ground part by the cosine keeps the direction at
    // length 1, so distances along it are metres.
    const XMFLOAT3 direction{ahead.X, -std::sin(pitch), ahead.Z};
    float distance = kSightRange;
    // With nothing hit, a sight line that slopes down ends at height 0: from 8 m up at 30 degrees,
    // 8 / 0.5 = 16 m. The small limit keeps a level line from dividing by zero; that one runs the
    // full sight range.
    if (const auto hit = CastRay(eye, direction, kSightRange, own.Collision, own.Targets, Id))
        distance = hit->Distance;
    else if (direction.y < -0.0001f)
        distance = std::min(distance, eye.y / -direction.y);
    AimPoint = {eye.x + direction.x * distance, eye.y + direction.y * distance, eye.z + direction.z * distance};

    // Has to come before Weapons.Update, so that shields and the claw's hand follow this frame's
    // orders and grip.
    for (WeaponMount& mount : Weapons.Mounts) {
        if (mount.Def.Is(WeaponKind::Shield)) mount.RaiseHeld = Orders.ClosingIn;
        if (mount.Def.Is(WeaponKind::Melee)) mount.HandFull = Claw.IsHolding() && mount.Slot == Claw.BodyPoint;
    }
    WeaponTriggers triggers = Orders.Triggers;
    // While the claw holds somebody no melee trigger gets through, not even for a blade on another
    // mount.
    triggers.Melee &= !Claw.IsHolding();
    Weapons.Update(dt, Controller, &Health, triggers, AimPoint, own);

    if (!Controller.State().Destroyed && !Health.IsDestroyed()) {
        EyeTarget.reset();
        std::optional<float> look;
        // A foe in sight comes first, looked at 0.6 of his height up; otherwise the eye turns to
        // where the legs are going.
        if (Pilot.Foe.Seen && Pilot.Foe.Target)
            EyeTarget = Above(Pilot.Foe.Target->Position, 0.6f * Pilot.Foe.Target->Height);
        else if (Pilot.Legs.Active)
            look = BearingTo(Controller.State().Position, Pilot.Legs.Goal);
        TrackEye(Eye, dt, Controller.State().TorsoHeading, eye, EyeTarget, look);
    } else {
        // A wreck's eye keeps its yaw and loses everything else, so it doesn't snap round.
        Eye = {.Yaw = Eye.Yaw};
    }
    UpdateMs = MillisecondsSince(start);
}

// Grabs, drops or throws by the last Orders, then lets the claw itself run on in each case. A
// swing of the melee weapon on the claw's own body point counts as busy, which prevents a grab
// and, like a ruined body point, ends a hold.
void EnemyMech::UpdateClaw(float dt, std::span<const GrabTarget> targets, Engine::PhysicsWorld* physics,
                           const HitHandler& onHit) {
    if (!Alive || !Claw.HasClaw) return;
    bool busy = false;
    for (const WeaponMount& mount : Weapons.Mounts)
        busy |= mount.Slot == Claw.BodyPoint && mount.Def.Is(WeaponKind::Melee) && mount.Phase != SwingPhase::Idle;
    const bool broken = Health.Structure[Claw.BodyPoint] <= 0 || busy;
    if (!Claw.IsHolding()) {
        // His foe, not whoever stands nearer.
        const auto foe = std::ranges::find(targets, Pilot.Foe.Id, &GrabTarget::Id);
        // The list handed over holds the foe alone, so nobody else can be caught.
        if (Orders.Grab && !broken && foe != targets.end()) {
            const GrabResult result = Claw.TryGrab(Controller.State(), {&*foe, 1}, busy);
            // Somebody too heavy, or whom a wall leaves no room to hold, is the blade's.
            if (result != GrabResult::Grabbed) Claw.Cooldown = Claw.Grab.GrabCooldown;
        }
    } else if (broken || Health.IsDestroyed()) {
        // Tested ahead of LetGo: a claw that can no longer hold drops its catch even when a throw
        // was ordered.
        Claw.Drop(targets, physics);
    } else if (Orders.LetGo) {
        Claw.Throw(Controller.State(), targets, physics);
    }
    Claw.Update(dt, Controller.State(), targets, physics, onHit);
}

// False when he can't fight, is of another faction or stands outside the alarm's radius, which is
// measured from its Point. What he turns on is the shooter at From, and the range given to Hear is
// 50 m more than his distance to there.
bool EnemyMech::HearAlarm(const Sides::Alarm& alarm) {
    const XMFLOAT3& place = Controller.State().Position;
    if (!CanFight() || Pilot.Faction != alarm.Faction || GroundDistance(place, alarm.Point) > alarm.Radius)
        return false;
    Pilot.TurnOn(alarm.ShooterId, alarm.From);
    Hear("provoked", alarm.From, GroundDistance(place, alarm.From) + 50, alarm.ShooterId);
    return true;
}

void EnemyMech::Draw(Engine::SceneView& view, const DirectX::XMFLOAT4* paint) const {
    if (!Alive) return;
    AppendMechDraws(view, {.Mech = Controller.State(),
                           .Health = Health,
                           .Heat = Heat,
                           .Weapons = Weapons,
                           .Eye = Eye,
                           .ClawClose = Claw.ClawClose,
                           .Paint = paint,
                           .Number = Id,
                           .Faction = Pilot.Faction});
}

// Wrecks and mechs held by another don't stand in anybody's way.
void EnemyMech::AppendBounds(std::vector<Aabb>& boxes) const {
    if (Alive && !Controller.State().Destroyed && !Controller.State().Held)
        boxes.push_back(ObstacleBox(Controller.State()));
}

// Looks for a spot behind a building as seen from the reference, near the wanted bearing and
// distance, and faces it back towards the reference. Live, unmoving boxes of enough height are
// tried, and the one whose centre is nearest to the wanted distance wins. For 200 m, centres from
// 100 to 320 m count.
SpawnPoint FindSpawnPoint(const Engine::CollisionWorld& world, MechNavmesh* navmesh, const XMFLOAT3& reference,
                          float bearing, float distance, float leastHeight, std::span<const XMFLOAT3> avoid) {
    // Without a navmesh each point is taken as it is.
    const auto snap = [&](const XMFLOAT3& point, float reach) -> std::optional<XMFLOAT3> {
        return navmesh ? navmesh->Snap(point, reach) : point;
    };
    const float clearance = (navmesh && navmesh->IsBuilt() ? navmesh->GetNavigation().Settings.AgentRadius : 4) + 1;
    std::optional<XMFLOAT3> best;
    float bestOff = 1e9f;
    for (const Engine::ColliderDesc& collider : world.Colliders()) {
        if (!collider.IsLive() || collider.Moving || collider.Shape.Kind != Engine::ShapeKind::Box) continue;
        const Aabb box = collider.Shape.WorldBounds(collider.GetPose());
        const XMFLOAT3 centre{(box.Min.x + box.Max.x) / 2, 0, (box.Min.z + box.Max.z) / 2};
        const float d = GroundDistance(reference, centre), off = std::abs(d - distance);
        const float heading = BearingTo(reference, centre);
        if (box.Max.y < leastHeight || d < 0.5f * distance || d > 1.6f * distance || off >= bestOff) continue;
        if (std::abs(Wrap180(heading - bearing)) > 70) continue;

        const GroundVector along = ForwardOf(heading);
        const float halfX = (box.Max.x - box.Min.x) / 2, halfZ = (box.Max.z - box.Min.z) / 2;
        // How far the box reaches from its centre along the line of sight, plus room for the mech.
        // With half sizes 10 and 6, a clearance of 5 and a line along x, depth is 15 and width 6.
        const float depth = std::abs(along.X) * halfX + std::abs(along.Z) * halfZ + clearance;
        const float width = std::abs(along.Z) * halfX + std::abs(along.X) * halfZ;
        // Straight behind the middle first, then towards the edges and a little past them; the
        // first that fits is taken.
        for (const float side : {0.0f, 0.5f, -0.5f, 1.0f, -1.0f, 1.3f, -1.3f}) {
            const auto point = snap(Offset(centre, heading, depth, side * width), 3);
            if (!point) continue;
            if (std::ranges::any_of(avoid, [&](const XMFLOAT3& p) { return GroundDistance(p, *point) < 10; })) continue;
            best = point;
            // Set only once a point was found, so a building without room behind it doesn't shut
            // out one that is farther off the distance.
            bestOff = off;
            break;
        }
    }
    if (!best) {
        // The last resort is open ground at the exact bearing and distance, moved onto the navmesh
        // if that is within reach. The places to avoid aren't looked at here.
        best = Offset(reference, bearing, distance, 0);
        best->y = 0;
        best = snap(*best, 40).value_or(*best);
    }
    return {*best, BearingTo(*best, reference)};
}
