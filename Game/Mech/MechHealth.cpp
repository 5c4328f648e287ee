/*
 * Keeps the armour and structure of a mech's sections and works out what a hit does to them.
 * ApplyDamage spends a hit on the armour of the facing that it struck; what gets through goes to
 * the structure and from there inward, section by section, until it is used up or there is nowhere
 * further to go. DamageResult collects the sums along the way. Reset fills all the points from a
 * MechClass, and the tables are indexed by section, facing or damage type, so their order has to
 * match those numbers.
 */
#include "Mech/MechHealth.h"

#include "Mech/CockpitDef.h"
#include "Mech/MechMath.h"

#include <cmath>
#include <span>

namespace {

constexpr DamageFactors kFactors[] = {
    {1.0f, 1.0f, 0, false},
    {0.8f, 1.2f, 5, false},
    {0.7f, 1.0f, 0, true},
    {1.0f, 1.0f, 0, false},
};

constexpr std::string_view kSectionNames[] = {"Head",     "Center torso", "Left torso", "Right torso",
                                              "Left arm", "Right arm",    "Legs"};
constexpr std::string_view kFacingNames[] = {"front", "side", "rear"};

using namespace MechSection;

/// Where structure damage carries on to.
constexpr int kInward[] = {None, None, CenterTorso, CenterTorso, LeftTorso, RightTorso, CenterTorso};

constexpr int kHeadNeighbours[] = {CenterTorso};
constexpr int kCenterNeighbours[] = {Head, LeftTorso, RightTorso, Legs};
constexpr int kLeftTorsoNeighbours[] = {CenterTorso, LeftArm};
constexpr int kRightTorsoNeighbours[] = {CenterTorso, RightArm};
constexpr int kLeftArmNeighbours[] = {LeftTorso};
constexpr int kRightArmNeighbours[] = {RightTorso};
constexpr int kLegsNeighbours[] = {CenterTorso};
// Every link stands in both lists, so an explosion spreads the same way from either side.
constexpr std::span<const int> kNeighbours[] = {
    kHeadNeighbours,    kCenterNeighbours,   kLeftTorsoNeighbours, kRightTorsoNeighbours,
    kLeftArmNeighbours, kRightArmNeighbours, kLegsNeighbours,
};

/// The share of an explosion that reaches the neighbouring sections.
constexpr float kSplashShare = 0.3f;

// None has to fail this test: it is what ends the way inward in CarryDamage.
bool IsSection(int section) {
    return section >= 0 && section < Count;
}

} // namespace

const DamageFactors& FactorsOf(DamageType type) {
    const auto index = static_cast<std::size_t>(type);
    // A type outside the table gets the factors of the first row.
    return kFactors[index < std::size(kFactors) ? index : 0];
}

void MechHealth::Reset(const MechClass& mechClass) {
    const float points[Count][2] = {
        {mechClass.HeadArmor, mechClass.HeadStructure},
        {mechClass.CenterTorsoArmor, mechClass.CenterTorsoStructure},
        {mechClass.SideTorsoArmor, mechClass.SideTorsoStructure},
        {mechClass.SideTorsoArmor, mechClass.SideTorsoStructure},
        {mechClass.ArmArmor, mechClass.ArmStructure},
        {mechClass.ArmArmor, mechClass.ArmStructure},
        {mechClass.LegsArmor, mechClass.LegsStructure},
    };
    for (int section = 0; section < Count; ++section) {
        const float armour = points[section][0];
        // Front, side, rear. With 300 points and shares of 0.55 and 0.2 that makes 300, 165 and
        // 60.
        MaxArmour[section] = {armour, armour * mechClass.SideArmorShare, armour * mechClass.RearArmorShare};
        MaxStructure[section] = points[section][1];
    }
    Armour = MaxArmour;
    Structure = MaxStructure;
    // The section with the cockpit; losing it destroys the mech just as losing the centre torso
    // does.
    KillSection = CockpitFor(mechClass.Name).Section;
    Destroyed = false;
}

DamageResult MechHealth::ApplyDamage(int section, int facing, float amount, DamageType type) {
    DamageResult result;
    // Also turns away NaN. The result is then empty.
    if (!IsSection(section) || !(amount > 0)) return result;
    if (facing < 0 || facing >= MechFacing::Count) facing = MechFacing::Front;

    const DamageFactors& factors = FactorsOf(type);
    result.ExtraHeat = factors.ExtraHeat;
    HitSection(section, facing, amount, factors, result);
    // The splash comes on top of the hit and isn't taken from it: 50 points strike the section in
    // full, and each neighbour gets another 15 on the same facing.
    if (factors.Splash)
        for (const int neighbour : kNeighbours[section])
            HitSection(neighbour, facing, amount * kSplashShare, factors, result);
    result.MechDestroyed = IsDestroyed();
    return result;
}

void MechHealth::HitSection(int section, int facing, float amount, const DamageFactors& factors, DamageResult& result) {
    // A destroyed section has no armour left to stop anything.
    const float onArmour = amount * factors.Armour;
    float& armour = Armour[section][facing];
    const float stopped = Structure[section] > 0 ? std::min(onArmour, armour) : 0;
    armour -= stopped;
    result.ArmourTaken += stopped;

    // Back to plain points before the structure factor applies. With factors 0.8 and 1.2, a hit of
    // 50 brings 40 against the armour; 20 points of armour stop half, the other 20 are 25 plain
    // points, and the structure takes 30.
    const float through = (onArmour - stopped) / factors.Armour;
    if (through > 0) result.StructureTaken += CarryDamage(section, through * factors.Structure, result);
}

// Returns the structure lost in all sections together. If 25 points reach an arm with 10 left, the
// arm is destroyed and 15 go on to the side torso. Armour further in doesn't stop them, sections
// already destroyed are passed through, and what remains after the last section is lost.
float MechHealth::CarryDamage(int section, float amount, DamageResult& result) {
    float total = 0;
    while (amount > 0 && IsSection(section)) {
        float& structure = Structure[section];
        if (structure > 0) {
            const float taken = std::min(amount, structure);
            structure -= taken;
            amount -= taken;
            total += taken;
            if (structure <= 0) {
                structure = 0;
                result.SectionDestroyed = true;
            }
        }
        section = kInward[section];
    }
    result.MechDestroyed = IsDestroyed();
    return total;
}

// Goes past the armour and applies no factors of a damage type.
DamageResult MechHealth::DamageStructure(int section, float amount) {
    DamageResult result;
    if (amount > 0) result.StructureTaken = CarryDamage(section, amount, result);
    return result;
}

bool MechHealth::IsDestroyed() const {
    // When KillSection names no section, the centre torso alone decides, along with the flag.
    return Destroyed || Structure[CenterTorso] <= 0 || (IsSection(KillSection) && Structure[KillSection] <= 0);
}

// Sets the rear maximum to a share of the front and keeps the proportion that is left. With 300 in
// front and 30 of 60 at the rear, a share of 0.3 gives 45 of 90. The front isn't reduced in
// return.
void MechHealth::RescaleArmour(float rearShare) {
    rearShare = std::max(0.0f, rearShare);
    for (int section = 0; section < Count; ++section) {
        float& rear = Armour[section][MechFacing::Rear];
        float& rearMax = MaxArmour[section][MechFacing::Rear];
        const float newMax = rearShare * MaxArmour[section][MechFacing::Front];
        if (std::abs(newMax - rearMax) <= 0.0001f) continue;
        // With no rear armour before, there is no proportion to keep, so the new plate starts
        // full.
        rear = rearMax > 0 ? newMax * rear / rearMax : newMax;
        rearMax = newMax;
    }
}

float MechHealth::RearShare() const {
    // Reset and RescaleArmour each use one share for all sections, so the centre torso can speak
    // for them.
    const auto& center = MaxArmour[CenterTorso];
    return center[MechFacing::Front] > 0 ? center[MechFacing::Rear] / center[MechFacing::Front] : 0;
}

std::string_view SectionName(int section) {
    return IsSection(section) ? kSectionNames[section] : "None";
}

std::string_view FacingName(int facing) {
    return facing >= 0 && facing < MechFacing::Count ? kFacingNames[facing] : std::string_view{};
}

// The direction is the one the shot flies in, so it is reversed to point at where it came from. A
// shot flying along the mech's heading gives 180 degrees, the rear. Front and rear cover 120
// degrees each, and either side 60.
int FacingFromBearing(float directionX, float directionZ, float headingDegrees) {
    const float length = std::sqrt(directionX * directionX + directionZ * directionZ);
    if (length < 0.000001f) return MechFacing::Front;
    const GroundVector forward = ForwardOf(headingDegrees);
    // Rounding can push the quotient just past 1, where acos would give NaN.
    const float cosine = Limit((-directionX * forward.X - directionZ * forward.Z) / length, -1, 1);
    const float angle = std::acos(cosine) * kDegreesPerRadian;
    return angle <= 60 ? MechFacing::Front : angle >= 120 ? MechFacing::Rear : MechFacing::Side;
}
