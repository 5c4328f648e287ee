/*
 * Lets a mech's claw seize a mech or a loose prop, carry it, crush it, and throw or drop it.
 * TryGrab picks the target through FindTarget and starts the hold time; Update then has to run
 * each frame, and finds the held thing again by its id in the list it is given. HoldPoint sets it
 * at arm's length, and a mech nearer when a wall is in the way. A hold ends through Forget, which
 * records the event and starts the cooldown; Release first clears the flag on a held mech.
 */
#include "Mech/ClawGrab.h"

#include "Mech/BodyGeometry.h"
#include "Mech/DataFile.h"
#include "Mech/GameLog.h"
#include "Mech/MechController.h"
#include "Mech/Melee.h"

#include "Core/Paths.h"
#include "Physics/CollisionWorld.h"
#include "Physics/PhysicsWorld.h"
#include "Physics/VectorMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::PhysicsWorld;
using Engine::operator-;

namespace {

// LoadGrabDef walks this table, so a new number in GrabDef is read from the weapon file only once
// it has a row here.
constexpr struct {
    const char* Key;
    float GrabDef::*Member;
} kGrabKeys[] = {
    {"grabReach", &GrabDef::GrabReach},
    {"grabArc", &GrabDef::GrabArc},
    {"grabMaxMass", &GrabDef::GrabMaxMass},
    {"holdSeconds", &GrabDef::HoldSeconds},
    {"holdReferenceMass", &GrabDef::HoldReferenceMass},
    {"maxHoldSeconds", &GrabDef::MaxHoldSeconds},
    {"struggleRate", &GrabDef::StruggleRate},
    {"crushDamage", &GrabDef::CrushDamage},
    {"crushTickSeconds", &GrabDef::CrushTickSeconds},
    {"throwMeters", &GrabDef::ThrowMeters},
    {"throwReferenceMass", &GrabDef::ThrowReferenceMass},
    {"propThrowSpeed", &GrabDef::PropThrowSpeed},
    {"liftMeters", &GrabDef::LiftMeters},
    {"grabCooldown", &GrabDef::GrabCooldown},
};

constexpr float kMaxPropSpeed = 30; // m/s with which a prop is pulled to the claw

// Null when the id has left the list. The pointer leads into the caller's span and lasts no longer
// than that.
const GrabTarget* FindById(std::span<const GrabTarget> targets, int id) {
    const auto target = std::ranges::find(targets, id, &GrabTarget::Id);
    return target == targets.end() ? nullptr : &*target;
}

// A null world, a negative index and one past the end count as no body. Throw and Update ask this
// before they move a prop.
bool HasBody(const PhysicsWorld* physics, const GrabTarget& target) {
    return physics && target.Body >= 0 && static_cast<std::size_t>(target.Body) < physics->Bodies().size();
}

// Expects an index that HasBody has passed. The body is woken so that a prop at rest moves again.
void MoveProp(PhysicsWorld& physics, int body, const XMFLOAT3& velocity, const XMFLOAT3& spin) {
    physics.WakeBody(static_cast<std::uint32_t>(body));
    physics.SetBodyVelocity(static_cast<std::uint32_t>(body), velocity, spin);
}

constexpr std::uint32_t kLevelMask = 1u << Engine::kLayerWorld;

XMFLOAT3 MiddleOf(const MechState& mech) {
    return {mech.Position.x, mech.Position.y + 0.5f * mech.CurrentHeight(), mech.Position.z};
}

/// How far ahead of the grabber it holds something.
float ArmLength(const MechState& grabber, const GrabTarget& target) {
    return grabber.Class.Radius() + target.Radius + 0.5f;
}

/// Whether there is room to hold a mech at the point: the arm gives by a metre. Let go any nearer, the mech would be
/// pushed out of the grabber and through the wall.
bool HasRoom(const MechState& grabber, const GrabTarget& target, const XMFLOAT3& hold) {
    // With radii of 3 and 2 the arm is 5.5 m long, so a point less than 4.5 m out is refused.
    // Height plays no part.
    return std::hypot(hold.x - grabber.Position.x, hold.z - grabber.Position.z) >= ArmLength(grabber, target) - 1;
}

} // namespace

std::optional<GrabDef> LoadGrabDef(std::string_view weaponName) {
    std::string error = "not found";
    const auto root = ReadJsonObject(Engine::FindAssetPath(fmt::format("Weapons/{}.json", weaponName)), error);
    // This one key marks a weapon file as a claw's; a file that lacks it is reported as having no
    // grab fields, even if other grab keys are there.
    if (root && root->Find("grabReach")) {
        GrabDef grab;
        for (const auto& row : kGrabKeys) Engine::GetJsonFloat(*root, row.Key, grab.*row.Member);
        return grab;
    }
    if (root) error = "no grab fields";
    ErrorGame("Grab: Assets/Weapons/{}.json: {}", weaponName, error);
    return std::nullopt;
}

void ClawGrab::Arm(const std::optional<GrabDef>& grab, const WeaponDef& weapon) {
    // Comes before the new claw is fitted. The cooldown and the event that this sets are cleared
    // again below, so a change of claw leaves neither behind.
    if (IsHolding()) Release(GrabEvent::LetGo, HeldMech);
    Grab = grab.value_or(GrabDef{});
    HasClaw = grab.has_value();
    BodyPoint = MechSection::LeftArm;
    Weapon = weapon;
    // Crush hits go out with this copy of the weapon, so they carry its name and numbers but no
    // heat or knockback.
    Weapon.HitHeat = Weapon.Knockback = 0;
    Cooldown = ClawClose = 0;
    LastEvent = GrabEvent::None;
}

// Keeps two winners, the nearest thing light enough and the nearest too heavy, and compares them
// at the end.
const GrabTarget* ClawGrab::FindTarget(const MechState& grabber, std::span<const GrabTarget> targets,
                                       const GrabTarget** tooHeavy) const {
    if (tooHeavy) *tooHeavy = nullptr;
    if (!HasClaw) return nullptr;

    const GroundVector forward = ForwardOf(grabber.TorsoHeading);
    // Half the arc as a cosine, to be set against a dot product: an arc of 90 gives cos 45, about
    // 0.71, and a smaller value lies outside.
    const float narrowest = std::cos(Grab.GrabArc * 0.5f * kRadiansPerDegree);
    const GrabTarget* nearest = nullptr;
    const GrabTarget* heavy = nullptr;
    float nearestGap = 0, heavyGap = 0;
    for (const GrabTarget& target : targets) {
        if (target.Kind == GrabKind::Mech &&
            (!target.Mech || target.Mech->State().Held || target.Mech->State().Airborne))
            continue;
        const GroundVector offset{target.Position.x - grabber.Position.x, target.Position.z - grabber.Position.z};
        const float distance = offset.Length();
        // Reach counts to the surface: a target 11 m away with a radius of 3 has a gap of 8 and is
        // within a reach of 9.
        const float gap = distance - target.Radius;
        // Almost on top of the grabber there is no direction to speak of, and the division would
        // blow up, so the arc isn't asked.
        if (gap > Grab.GrabReach || (distance > 0.1f && offset.Dot(forward) / distance < narrowest)) continue;

        const bool isHeavy = target.Mass > Grab.GrabMaxMass;
        // References, so the one comparison below updates whichever winner the target competes
        // with.
        const GrabTarget*& best = isHeavy ? heavy : nearest;
        float& bestGap = isHeavy ? heavyGap : nearestGap;
        // The wall test casts into the level, so it runs only for a target that would win. A
        // walled-off one never becomes best and can't hide one behind it.
        if ((best && gap >= bestGap) || IsWalledOff(grabber, target)) continue;
        best = &target;
        bestGap = gap;
    }
    // A heavy thing at 4 m is named when the light one is at 6 m, but not the other way round. The
    // light one is returned in both cases.
    if (tooHeavy && heavy && (!nearest || heavyGap < nearestGap)) *tooHeavy = heavy;
    return nearest;
}

// Without a level nothing is walled off. A mech needs a clear line and also room at its hold
// point, since a wall just behind it can leave the line free and still press it into the grabber.
bool ClawGrab::IsWalledOff(const MechState& grabber, const GrabTarget& target) const {
    if (!Level) return false;
    const XMFLOAT3 from = MiddleOf(grabber);
    const XMFLOAT3 line = (target.Mech ? MiddleOf(target.Mech->State()) : target.Position) - from;
    // The colliders of the target itself would stop the ray short of its middle, so those of its
    // owner are passed over. Without an owner each collider counts.
    const auto isOther = [&](Engine::ColliderId, const Engine::ColliderDesc& collider) {
        return !target.Owner || collider.Owner != target.Owner;
    };
    return Level->RayCast(from, line, Engine::Length(line), {.LayerMask = kLevelMask, .Accept = isOther}) ||
           (target.Mech && !HasRoom(grabber, target, HoldPoint(grabber, target)));
}

GrabResult ClawGrab::TryGrab(const MechState& grabber, std::span<const GrabTarget> targets, bool busy) {
    if (!HasClaw) return GrabResult::NoClaw;
    if (IsHolding() || Cooldown > 0 || busy || grabber.Stance == MechStance::PoweredDown || grabber.Destroyed ||
        grabber.Airborne)
        return GrabResult::NotReady;
    const GrabTarget* tooHeavy = nullptr;
    const GrabTarget* target = FindTarget(grabber, targets, &tooHeavy);
    // Refuses even if a lighter thing was found further off: the claw goes for what is nearest.
    if (tooHeavy) return GrabResult::TooHeavy;
    if (!target) return GrabResult::NothingInReach;

    HeldId = target->Id;
    HeldKind = target->Kind;
    HeldMech = target->Kind == GrabKind::Mech ? target->Mech : nullptr;
    HeldMass = target->Mass;
    // The hold time falls with the square of the mass. With the default numbers 55 t is held for 8
    // s and 100 t for 0.55 * 0.55 * 8 = 2.4 s; 27.5 t would give 32 s and is cut to 12. The floor
    // keeps a mass of 0 from dividing by zero.
    const float lightness = Grab.HoldReferenceMass / std::max(0.01f, target->Mass);
    HoldLeft = HoldTotal = std::min(Grab.MaxHoldSeconds, Grab.HoldSeconds * lightness * lightness);
    HeldSeconds = Struggle = CrushClock = CrushTotal = 0;
    if (HeldMech) {
        // Update takes a mech without this flag as lost, so it has to be set as the hold begins.
        HeldMech->SetHeld(true);
        HeldMech->CarryTo(HoldPoint(grabber, *target));
    }
    return GrabResult::Grabbed;
}

XMFLOAT3 ClawGrab::HoldPoint(const MechState& grabber, const GrabTarget& target) const {
    XMFLOAT3 point =
        PlaceOnBody(grabber, grabber.TorsoHeading, SideOfBodyPoint(BodyPoint), 0, ArmLength(grabber, target));
    // A prop hangs at the height of the claw itself; a mech is placed by its feet, lifted a little
    // off the ground.
    if (target.Kind == GrabKind::Prop)
        point.y = ::BodyPoint(grabber, BodyPoint).y;
    else
        point.y += HasClaw ? Grab.LiftMeters : 0;
    // Props go without the wall cast below; the physics moves them by velocity.
    if (!Level || !target.Mech) return point;

    // As far out as the body goes from the grabber, over what it could step over.
    const MechState& mech = target.Mech->State();
    const float low = mech.Class.StepOverHeight, high = mech.CurrentHeight();
    const XMFLOAT3& from = grabber.Position;
    const XMFLOAT3 way{point.x - from.x, 0, point.z - from.z};
    const float length = Engine::Length(way);
    // The capsule spans from the step-over height to the top. With 2, 12 and a radius of 3 its
    // middle is 7 m up and its half length 5 - 3 = 2; a body wider than tall becomes a ball.
    const auto body =
        Engine::CollisionShape::MakeCapsule(target.Radius, std::max(0.0f, 0.5f * (high - low) - target.Radius));
    const Engine::Pose start{{from.x, from.y + 0.5f * (high + low), from.z}};
    // The cast starts at the grabber, not at the target, so it finds the first wall along the arm.
    // A hit 4 m along a way of 6 puts the point at two thirds of it, with its height unchanged.
    if (const auto wall = Level->ShapeCast(body, start, way, length, {.LayerMask = kLevelMask})) {
        point.x = from.x + way.x * (wall->Distance / length);
        point.z = from.z + way.z * (wall->Distance / length);
    }
    return point;
}

/// Ends the hold without touching what was held.
void ClawGrab::Forget(GrabEvent event) {
    LastEvent = event;
    // Taken before the id is cleared, so the event still says what it happened to.
    LastEventId = HeldId;
    HeldId = -1;
    HeldMech = nullptr;
    Struggle = 0;
    Cooldown = HasClaw ? Grab.GrabCooldown : 0;
}

// The mech may be null, for a prop or for a mech that the caller no longer finds in its list; then
// only the claw's own state ends.
void ClawGrab::Release(GrabEvent event, MechController* mech) {
    if (mech && mech->State().Held) mech->SetHeld(false);
    Forget(event);
}

void ClawGrab::Drop(std::span<const GrabTarget> targets, PhysicsWorld* physics) {
    if (!IsHolding()) return;
    const GrabTarget* target = FindById(targets, HeldId);
    // Stops the prop, which would otherwise fly on with the speed it was last pulled at.
    if (target && HeldKind == GrabKind::Prop && HasBody(physics, *target))
        physics->SetBodyVelocity(static_cast<std::uint32_t>(target->Body), {}, {});
    // HeldMech is handed over only if the list still names it, so a mech that has left the world
    // isn't touched.
    Release(GrabEvent::Dropped, target && target->Mech == HeldMech ? HeldMech : nullptr);
}

float ClawGrab::Throw(const MechState& grabber, std::span<const GrabTarget> targets, PhysicsWorld* physics) {
    if (!IsHolding() || !HasClaw) return 0;
    const GrabTarget* target = FindById(targets, HeldId);
    if (!target) {
        Forget(GrabEvent::LetGo);
        return 0;
    }
    const GroundVector forward = ForwardOf(grabber.TorsoHeading);
    if (target->Kind == GrabKind::Mech) {
        // Lighter mechs go further, within limits. By default 100 t flies 0.55 * 14 = 7.7 m, and
        // 20 t would have a factor of 2.75, cut to 2, for 28 m.
        const float amount =
            Limit(Grab.ThrowReferenceMass / std::max(0.01f, target->Mass), 0.25f, 2) * Grab.ThrowMeters;
        // Let go before the push, so that it acts on a mech that is no longer held.
        Release(GrabEvent::Thrown, target->Mech == HeldMech ? HeldMech : nullptr);
        if (target->Mech) target->Mech->Push(amount, forward.X, forward.Z);
        return amount;
    }

    // Props fly off at 30 degrees, tumbling forward.
    const float speed = Grab.PropThrowSpeed;
    if (HasBody(physics, *target)) {
        const float radians = 30.0f * kRadiansPerDegree;
        // At 22 m/s this is about 19 along the ground, with 11 left for the climb. The spin axis
        // is level and square to the throw.
        const float level = speed * std::cos(radians);
        MoveProp(*physics, target->Body, {forward.X * level, speed * std::sin(radians), forward.Z * level},
                 {2.0f * forward.Z, 0, -2.0f * forward.X});
    }
    Forget(GrabEvent::Thrown);
    return speed;
}

void ClawGrab::Update(float dt, const MechState& grabber, std::span<const GrabTarget> targets, PhysicsWorld* physics,
                      const HitHandler& onHit) {
    // The cooldown and the closing of the claw run on with nothing held. The claw takes a quarter
    // of a second to open or shut.
    Cooldown = std::max(0.0f, Cooldown - dt);
    ClawClose = Limit(ClawClose + (IsHolding() ? 4.0f : -4.0f) * dt, 0, 1);
    if (!IsHolding() || !HasClaw) return;

    // Gone from the world, or taken out of the claw by someone else.
    const GrabTarget* target = FindById(targets, HeldId);
    // The id alone isn't enough for a mech: the list must give the same controller, and that one
    // must still be flagged as held.
    const bool lost = !target || (HeldKind == GrabKind::Mech
                                      ? !target->Mech || target->Mech != HeldMech || !target->Mech->State().Held
                                      : !HasBody(physics, *target));
    if (lost) {
        // Forget and not Release, because the mech may be gone and its pointer stale, or its flag
        // may be someone else's by now.
        Forget(GrabEvent::LetGo);
        return;
    }
    if (grabber.Stance == MechStance::PoweredDown || grabber.Destroyed) {
        Release(GrabEvent::LetGo, HeldMech);
        return;
    }

    HeldSeconds += dt;
    Struggle = HeldMech ? HeldMech->State().Struggle : 0;
    // Struggling eats up the hold: a Struggle of 1 at a rate of 1.5 takes 2.5 s off for each
    // second, so 8 s last 3.2.
    HoldLeft -= (Struggle * Grab.StruggleRate + 1.0f) * dt;

    const XMFLOAT3 hold = HoldPoint(grabber, *target);
    if (HeldMech) {
        // A turn towards a wall can take away the room after the grab. The mech is let go where it
        // was, before it is carried to the cramped point.
        if (!HasRoom(grabber, *target, hold)) return Release(GrabEvent::LetGo, HeldMech);
        HeldMech->CarryTo(hold);
        if (!target->Destroyed && Grab.CrushDamage > 0) Crush(dt, grabber, *target, hold, onHit);
    } else {
        // The lost test above has made sure of the physics world and of the index.
        const XMFLOAT3& at = physics->Bodies()[static_cast<std::size_t>(target->Body)].Position;
        // The speed that would close the gap within this frame. Frames shorter than 1/60 s count
        // as that long, so a dt of 0 doesn't divide by zero.
        const float rate = 1.0f / std::max(1.0f / 60.0f, dt);
        XMFLOAT3 velocity{(hold.x - at.x) * rate, (hold.y - at.y) * rate, (hold.z - at.z) * rate};
        const float speed = std::hypot(velocity.x, velocity.y, velocity.z);
        // A prop 3 m off at 60 frames a second would need 180 m/s; scaled by 30 / 180 it comes 0.5
        // m nearer and keeps its direction.
        if (speed > kMaxPropSpeed) {
            const float scale = kMaxPropSpeed / speed;
            velocity = {velocity.x * scale, velocity.y * scale, velocity.z * scale};
        }
        MoveProp(*physics, target->Body, velocity, {});
    }
    // Asked last, so the frame in which the time runs out still carries and crushes.
    if (HoldLeft <= 0) Release(GrabEvent::BrokeFree, HeldMech);
}

// Deals the damage in ticks of fixed size, so the total doesn't hang on the frame rate.
void ClawGrab::Crush(float dt, const MechState& grabber, const GrabTarget& target, const XMFLOAT3& hold,
                     const HitHandler& onHit) {
    const GroundVector forward = ForwardOf(grabber.TorsoHeading);
    Hit hit;
    hit.TargetId = target.Id;
    hit.Section = MechSection::CenterTorso;
    hit.Facing = FacingFromBearing(forward.X, forward.Z, target.Mech->State().TorsoHeading);
    hit.Point = {hold.x, hold.y + 0.6f * target.Mech->State().CurrentHeight(), hold.z};
    hit.Normal = {-forward.X, 0, -forward.Z};
    hit.Direction = {forward.X, 0, forward.Z};

    // The floor also keeps the loop below finite, which a tick of 0 would never leave.
    const float tick = std::max(0.05f, Grab.CrushTickSeconds);
    const float damage = tick * Grab.CrushDamage;
    CrushClock += dt;
    // With a tick of 0.5 s and 30 a second, a clock of 1.2 gives two hits of 15 and keeps 0.2. The
    // small margin catches a sum of frames that rounds to just under a tick. The hold is asked
    // each time because the hit handler may end it.
    while (CrushClock >= tick - 0.00001f && IsHolding()) {
        CrushClock -= tick;
        CrushTotal += damage;
        if (onHit) onHit(hit, damage, DamageType::Impact, Weapon);
    }
}
