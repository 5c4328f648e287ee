/*
 * Checks how hits turn into lost armour, structure and sections, and where a shot lands on a mech.
 * CheckDamage runs four groups in turn: the facing struck, damage to one section, the effects of
 * losing a section, and rays cast at the section boxes. The groups share no state, and most
 * expected values are worked out from the class's own armour and structure, so they follow its
 * tuning. RunDamageChecks adds the weapon, muzzle and heat checks on the same class and returns
 * the number of failures.
 */
#include "Checks/ClassChecks.h"

#include "Checks/ClassFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

using DirectX::XMFLOAT3;
using namespace MechSection;

namespace {

constexpr float kSlack = 0.01f; ///< Points of armour and structure.

float FrontArmour(const MechHealth& health, int section) {
    return health.Armour[section][MechFacing::Front];
}

MechHealth Healthy(const MechClass& mechClass) {
    MechHealth health;
    health.Reset(mechClass);
    return health;
}

/// The facing that a hit from a bearing strikes on a mech that looks along +z.
int FacingFrom(float bearing) {
    // A shot from a bearing travels the opposite way, hence the -1: one from 0 degrees, straight
    // ahead, moves along -z.
    const GroundVector way = ForwardOf(bearing) * -1;
    return FacingFromBearing(way.X, way.Z, 0);
}

// The limits are at 60 and 120 degrees. The bearings lie a degree to either side of them, so
// rounding at the limit itself can't decide the result.
void CheckFacings(Checker& checker) {
    const auto all = [](std::initializer_list<float> bearings, int facing) {
        return std::ranges::all_of(bearings, [&](float bearing) { return FacingFrom(bearing) == facing; });
    };
    CheckReport(checker, "facing: 0, 59 and -59 degrees are front", all({0, 59, -59}, MechFacing::Front));
    CheckReport(checker, "facing: 61, 90 and 119 degrees are side", all({61, 90, 119}, MechFacing::Side));
    CheckReport(checker, "facing: 121 and 180 degrees are rear", all({121, 180}, MechFacing::Rear));
}

// ---- Armour and structure ------------------------------------------------------------------------------------------

void CheckArmour(Checker& checker, const MechClass& mechClass) {
    MechHealth health = Healthy(mechClass);
    const float armour = mechClass.CenterTorsoArmor, structure = mechClass.CenterTorsoStructure;
    // This is a reference into health, so it shows each later hit and each Reset without being
    // read again.
    const std::array<float, 3>& facings = health.Armour[CenterTorso];
    CheckNear(checker, "center torso side armor (70%)", facings[MechFacing::Side], 0.7f * armour, "");
    CheckNear(checker, "center torso rear armor (40%)", facings[MechFacing::Rear], 0.4f * armour, "");

    const auto hit = [&](float amount, DamageType type) {
        return health.ApplyDamage(CenterTorso, MechFacing::Front, amount, type);
    };
    // A copy, unlike facings, so it keeps the value from before the hits for the comparison
    // further down.
    const float rear = facings[MechFacing::Rear];
    // Leaves exactly 60 points on the front, which the next hit of 100 uses up to send 40 into the
    // structure. The class needs more than 60 points of armour here for this to be a hit at all.
    hit(armour - 60, DamageType::Ballistic);
    CheckReport(checker, "armor takes the hit first",
                IsNear(facings[0], 60, kSlack) && health.Structure[CenterTorso] == structure);
    hit(100, DamageType::Ballistic);
    CheckReport(checker, "then structure (100 on 60 armor: 40 through)",
                IsNear(facings[0], 0, kSlack) && IsNear(health.Structure[CenterTorso], structure - 40, kSlack));
    CheckReport(checker, "other facings keep their armor", facings[MechFacing::Rear] == rear);

    health.Reset(mechClass);
    // 100 points of energy take 80 from the armour. The class must have at least that much on the
    // front, or the rest would go through and the sum would no longer hold.
    const DamageResult burn = hit(100, DamageType::Energy);
    CheckReport(checker, "energy: 80% against armor, 5 heat to the target",
                IsNear(facings[0], armour - 80, kSlack) && IsNear(burn.ExtraHeat, 5, kSlack));
    health.Reset(mechClass);
    // Dividing by 0.8 gives the raw damage that just uses up the armour. The 50 raw points left
    // over then do 50 x 1.2 = 60 to the structure.
    hit(armour / 0.8f + 50, DamageType::Energy);
    CheckReport(checker, "energy: 120% against structure (50 through does 60)",
                IsNear(health.Structure[CenterTorso], structure - 60, kSlack));

    health.Reset(mechClass);
    // 100 x 0.7 takes 70 from the struck section, and the side torso next to it loses 21, three
    // tenths of that. The arm must keep all its armour, which shows that the splash goes no
    // further than the neighbour.
    hit(100, DamageType::Explosive);
    CheckReport(checker, "explosive: 70% against armor, and splash on the neighbours",
                IsNear(facings[0], armour - 70, kSlack) &&
                    IsNear(FrontArmour(health, LeftTorso), mechClass.SideTorsoArmor - 21, kSlack) &&
                    FrontArmour(health, LeftArm) == mechClass.ArmArmor);
}

// ---- Lost sections -------------------------------------------------------------------------------------------------

/// Whether a weapon in the section is lost with it.
bool LosesWeapon(const MechClass& mechClass, const MechHealth& health, int section) {
    MechController mech = PlaceMech(mechClass);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount({}, section, 1)});
    // The update is handed the health, and the mount's flag is read only after it. The trigger is
    // held, so the result also requires that an order to fire brings no shot.
    weapons.Update(kCheckStep, mech, &health, {.Group1 = true}, {0, 8, 200}, {});
    return weapons.Mounts[0].Destroyed && weapons.ShotsThisFrame == 0;
}

void CheckLostSections(Checker& checker, const MechClass& mechClass) {
    const float torsoStructure = mechClass.SideTorsoStructure;
    MechHealth armless = Healthy(mechClass);
    // The arm takes its armour and structure plus 60 more. The 60 must come off the side torso's
    // structure while that torso's armour stays whole.
    const DamageResult arm = armless.ApplyDamage(
        LeftArm, MechFacing::Front, mechClass.ArmArmor + mechClass.ArmStructure + 60, DamageType::Ballistic);
    CheckReport(checker, "a destroyed arm loses its weapon",
                arm.SectionDestroyed && armless.Structure[LeftArm] <= 0 && LosesWeapon(mechClass, armless, LeftArm));
    CheckReport(checker, "damage past an arm goes into its side torso's structure",
                IsNear(armless.Structure[LeftTorso], torsoStructure - 60, kSlack) &&
                    FrontArmour(armless, LeftTorso) == mechClass.SideTorsoArmor);

    ReactorMech mech(mechClass);
    // Read before the damage, as the later rate is compared with 0.8 of this one.
    const float cooling = CoolingRate(mech);
    // Rear armour is 40% of the front's, so this amount takes the torso's structure just to zero
    // with nothing left to pass on. The mech must survive it.
    mech.Health.ApplyDamage(RightTorso, MechFacing::Rear, 0.4f * mechClass.SideTorsoArmor + torsoStructure,
                            DamageType::Ballistic);
    CheckReport(checker, "a destroyed side torso: shoulder weapon lost, 20% less dissipation",
                mech.Health.Structure[RightTorso] <= 0 && LosesWeapon(mechClass, mech.Health, RightTorso) &&
                    IsNear(CoolingRate(mech), 0.8f * cooling) && !mech.Health.IsDestroyed());

    MechHealth legless = Healthy(mechClass);
    legless.ApplyDamage(Legs, MechFacing::Front, mechClass.LegsArmor + mechClass.LegsStructure, DamageType::Ballistic);
    CheckReport(checker, "destroyed legs cap the speed at 1/3",
                legless.SpeedCap() == 1 / 3.0f && !legless.IsDestroyed());
    MechController limping = AtTopSpeed(mechClass);
    // The controller learns of the damage through this call, so it has to come before the drive.
    // The 20 s then give the mech time to slow from full speed to the cap.
    limping.FeelDamage(legless);
    DriveFor(limping, 20);
    CheckNear(checker, "top speed with destroyed legs", limping.State().Speed * kKmh, mechClass.TopSpeedKmh / 3,
              "km/h");

    MechHealth headless = Healthy(mechClass);
    const DamageResult head = headless.ApplyDamage(
        Head, MechFacing::Front, mechClass.HeadArmor + mechClass.HeadStructure, DamageType::Ballistic);
    CheckReport(checker, "a destroyed head destroys the mech", head.MechDestroyed && headless.IsDestroyed());
    MechController wreck = AtTopSpeed(mechClass);
    wreck.FeelDamage(headless);
    // Full throttle and a full turn are ordered all the while, so a speed and a leg heading of
    // exactly zero show that the orders are ignored and not merely absent.
    DriveFor(wreck, 20, {.ThrottleAxis = 1, .TurnAxis = 1});
    CheckReport(checker, "a destroyed mech stops and takes no orders",
                wreck.State().Speed == 0 && wreck.State().LegHeading == 0);
}

// ---- Where a shot strikes ------------------------------------------------------------------------------------------

/// A shot at a section box of the target, from 100 m away at a bearing.
std::optional<Hit> ShootAt(const TargetMech& target, int section, float bearing,
                           const Engine::CollisionWorld* world = nullptr) {
    // The section must be one that has a box on the target, since the search result is used
    // directly.
    const auto box = std::ranges::find(target.Target.SectionBoxes(), section, &SectionBox::Section);
    const GroundVector out = ForwardOf(bearing);
    // The shot starts 100 m out from the box and flies level back towards it. Its range of 200
    // reaches well past the target, so a miss isn't for lack of distance. The center torso is
    // aimed at a fixed height instead of at its box's middle.
    const XMFLOAT3 from{box->Centre.x + 100 * out.X, section == CenterTorso ? 8.3f : box->Centre.y,
                        box->Centre.z + 100 * out.Z};
    return CastRay(from, {-out.X, 0, -out.Z}, 200, world, {&target.Target, 1});
}

void CheckHitTest(Checker& checker, const MechClass& mechClass) {
    const TargetMech target(mechClass, {}, 0), turned(mechClass, {}, 90);
    // All three must match, target, section and facing, so a shot that strikes another section on
    // its way in fails the check.
    const auto strikes = [](const TargetMech& mech, int section, float bearing, int facing) {
        const std::optional<Hit> hit = ShootAt(mech, section, bearing);
        return hit && hit->TargetId == mech.Target.Id && hit->Section == section && hit->Facing == facing;
    };
    using namespace MechFacing;
    CheckReport(checker, "hit test: center torso from the front", strikes(target, CenterTorso, 0, Front));
    CheckReport(checker, "hit test: center torso from behind (rear)", strikes(target, CenterTorso, 180, Rear));
    CheckReport(checker, "hit test: right arm from the right (side)", strikes(target, RightArm, 90, Side));
    CheckReport(checker, "hit test: head from the front", strikes(target, Head, 0, Front));
    CheckReport(checker, "hit test: legs from the front", strikes(target, Legs, 0, Front));

    // The cover's near face is at z = 71 and the shot starts at z = 100, so it must stop after 29
    // m. At 15 m the box is taller than the shot's 8.3 m. A hit on the world carries the target id
    // -1.
    const Aabb cover{{-5, 0, 69}, {5, 15, 71}};
    Engine::CollisionWorld world;
    BuildBoxColliders(world, {&cover, 1});
    const std::optional<Hit> stopped = ShootAt(target, CenterTorso, 0, &world);
    CheckReport(checker, "hit test: cover in the way takes the shot",
                stopped && stopped->TargetId == -1 && IsNear(stopped->Distance, 29, kSlack));
    // Turned to 90, the mech looks along +X, which puts its left arm towards +Z. A shot from
    // bearing 90 therefore meets its front, and one from bearing 0 meets the side of that arm.
    CheckReport(checker, "hit test, turned 90: center torso front from +X, left arm side from +Z",
                strikes(turned, CenterTorso, 90, Front) && strikes(turned, LeftArm, 0, Side));
}

} // namespace

void CheckDamage(Checker& checker, const MechClass& mechClass) {
    CheckFacings(checker);
    CheckArmour(checker, mechClass);
    CheckLostSections(checker, mechClass);
    CheckHitTest(checker, mechClass);
}

int RunDamageChecks(const CheckRun& run) {
    const MechClass mechClass = run.MediumAs("Damage");
    Checker checker{mechClass.Name};
    CheckDamage(checker, mechClass);
    CheckWeapons(checker, mechClass);
    CheckMuzzleAndSpread(checker, mechClass);
    CheckOverheating(checker, mechClass);
    return checker.Failures;
}
