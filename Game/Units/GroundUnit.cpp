/*
 * Runs what the kinds of ground unit have in common: health, gun, hits and the order of a frame.
 * Update steps the gun, hands over to the derived class's Act or ActAsWreck and ends with
 * PlaceBoxes, so the hit boxes follow whatever the unit just did. For fighting, a derived class
 * has Aim, HasShot and Fire. ApplyHit sets flags that the next Update clears, so they must be read
 * before it.
 */
#include "Units/GroundUnit.h"

#include "Units/UnitSight.h"

#include "Core/NameTable.h"
#include "Mech/MechMath.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr std::string_view kKindWords[kUnitKinds] = {"turret", "tank", "light vehicle"};

} // namespace

std::string_view UnitKindWord(UnitKind kind) {
    const auto index = static_cast<std::size_t>(kind);
    // A number outside the table, a negative one included, is too large an index here and gets the
    // last word.
    return index < std::size(kKindWords) ? kKindWords[index] : "unit";
}

std::optional<UnitKind> ParseUnitKind(std::string_view word) {
    if (Engine::EqualsIgnoringCase(word, "vehicle")) return UnitKind::LightVehicle;
    return Engine::FindName<UnitKind>(kKindWords, word);
}

float TurnToward(float& angle, float target, float rate, float dt) {
    // From 170 toward -170 the difference of -340 wraps to 20. At a rate of 40 and 0.1 s the step
    // is 4, so the angle becomes 174 and 16 are left.
    const float step = Limit(Wrap180(target - angle), -rate * dt, rate * dt);
    angle = Wrap180(angle + step);
    return Wrap180(target - angle);
}

// ---- Life ----------------------------------------------------------------------------------------------------------

GroundUnit::GroundUnit(const UnitDesign& design, int id, UnitSpawn spawn, const WeaponDef& weapon, int seed)
    : Design(design), Id(id), Spawn(std::move(spawn)) {
    Weapon.Arm(weapon, seed);
    // Named with its class because a derived Reset can't run yet: in a constructor, virtual calls
    // stay at this level.
    GroundUnit::Reset();
}

void GroundUnit::Reset() {
    Position = {Spawn.Position.x, 0, Spawn.Position.z};
    Yaw = Weapon.Yaw = Spawn.Yaw;
    Weapon.Pitch = 0;
    MechClass body; // a mech's own name, for its health asks where the pilot sits
    // Head, torso, arms and legs get the same numbers, as the unit has one armour and one
    // structure.
    body.HeadArmor = body.CenterTorsoArmor = body.SideTorsoArmor = body.ArmArmor = body.LegsArmor = Design.Armour;
    body.HeadStructure = body.CenterTorsoStructure = body.SideTorsoStructure = body.ArmStructure = body.LegsStructure =
        Design.Structure;
    body.SideArmorShare = Design.SideShare;
    body.RearArmorShare = Design.RearShare;
    Health.Reset(body);
    Weapon.Reload();
    State = "idle";
    TargetId = -1;
    HitsTaken = 0;
    SinceDestroyed = 0;
    Destroyed = false;
}

void GroundUnit::Update(const UnitFrame& frame) {
    HitThisFrame = DestroyedThisFrame = false;
    if (Destroyed) SinceDestroyed += frame.Dt;
    // A copy, so that this unit's own id and boxes can be filled in. The gun steps before the unit
    // acts, and for a wreck too.
    ShotWorld shots = frame.Shots;
    shots.OwnId = Id;
    shots.OwnBoxes = HitBoxes();
    Weapon.Step(frame.Dt, shots);

    if (Destroyed)
        ActAsWreck(frame);
    else
        Act(frame);
    PlaceBoxes();
}

DamageResult GroundUnit::ApplyHit(const Hit& hit, float amount, DamageType type) {
    // A wreck leaves here, so the change to destroyed below happens once until the next Reset.
    if (Destroyed) return {};
    const DamageResult result = Health.ApplyDamage(hit.Section, hit.Facing, amount, type);
    ++HitsTaken;
    HitThisFrame = true;
    if (Health.IsDestroyed()) {
        Destroyed = DestroyedThisFrame = true;
        State = "destroyed";
        TargetId = -1;
    }
    return result;
}

float GroundUnit::StructureFraction() const {
    const float whole = Health.MaxStructure[MechSection::CenterTorso];
    return whole > 0 ? Limit(Health.Structure[MechSection::CenterTorso] / whole, 0, 1) : 0;
}

std::string GroundUnit::Describe() const {
    return fmt::format(
        "{} '{}' ({}) at ({:.0f}, {:.0f}) facing {:.0f}: {}{}, structure {:.0f}%, {} shots, {} hits taken",
        UnitKindWord(Design.Kind), Spawn.Name, Faction.empty() ? "no faction" : Faction, Position.x, Position.z, Yaw,
        State, TargetId >= 0 ? fmt::format(" (target {})", TargetId) : "", 100 * StructureFraction(), Weapon.TotalShots,
        HitsTaken);
}

// ---- Body ----------------------------------------------------------------------------------------------------------

Aabb GroundUnit::Bounds() const {
    const GroundVector forward = ForwardOf(Yaw);
    // The box grows to hold the turned body: with forward along X it reaches HalfLength in x and
    // HalfWidth in z, and between the axes it takes a part of both.
    const float x = std::abs(forward.Z) * Design.HalfWidth + std::abs(forward.X) * Design.HalfLength;
    const float z = std::abs(forward.X) * Design.HalfWidth + std::abs(forward.Z) * Design.HalfLength;
    return {{Position.x - x, 0, Position.z - z}, {Position.x + x, Design.Height, Position.z + z}};
}

XMFLOAT3 GroundUnit::Center() const {
    return {Position.x, Design.Height / 2, Position.z};
}

// ---- Gun -----------------------------------------------------------------------------------------------------------

XMFLOAT3 GroundUnit::Muzzle() const {
    return XMFLOAT3{Position.x, Design.GunHeight, Position.z} + Weapon.Direction() * Design.Barrel;
}

bool GroundUnit::Aim(const UnitFrame& frame, const UnitContact& target) {
    const XMFLOAT3 wanted = Weapon.AimDirection(Muzzle(), target.AimPoint, target.Velocity);
    const float bearing = BearingTo({}, wanted);
    // The inner limit keeps rounding from handing asin a value past 1, which would give NaN. The
    // outer one holds the pitch to the design's range, and the tolerance below is measured against
    // that held pitch.
    const float pitch =
        Limit(std::asin(Limit(wanted.y, -1, 1)) * kDegreesPerRadian, Design.LowestPitch, Design.HighestPitch);
    TurnGun(bearing, Design.GunTurnRate, frame.Dt);
    Weapon.Pitch = MoveToward(Weapon.Pitch, pitch, Design.GunTipRate * frame.Dt);
    return std::abs(Wrap180(bearing - Weapon.Yaw)) <= Design.AimTolerance &&
           std::abs(pitch - Weapon.Pitch) <= Design.AimTolerance;
}

bool GroundUnit::HasShot(const UnitFrame& frame, const UnitContact& target) const {
    const XMFLOAT3 muzzle = Muzzle(), way = target.AimPoint - muzzle;
    if (!Weapon.IsReady() || GroundDistance(Position, target.Position) > Weapon.Def.Range ||
        !LineClear(frame.Collision, muzzle, target.AimPoint, kSightMargin))
        return false;
    // LineClear has dealt with the walls; this ray finds the first hit target on the way, leaving
    // out the unit itself.
    const std::optional<Hit> first =
        CastRay(muzzle, Engine::NormalizeOr(way, {0, 0, 1}), Engine::Length(way), nullptr, frame.Shots.Targets, Id);
    if (!first) return true;
    // Something that isn't among the contacts doesn't hold the shot back; a contact does unless it
    // is hostile.
    const auto struck = std::ranges::find(frame.Contacts, first->TargetId, &UnitContact::Id);
    return struck == frame.Contacts.end() || IsHostile(*this, *struck, frame);
}
