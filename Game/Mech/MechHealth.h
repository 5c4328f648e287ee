#pragma once

#include "Mech/FighterIds.h"
#include "Mech/MechClass.h"

#include <array>
#include <cstdint>
#include <string_view>

enum class DamageType : std::int32_t { Ballistic, Energy, Explosive, Impact };

/// How a kind of damage treats armour and structure.
struct DamageFactors {
    float Armour = 1;
    float Structure = 1;
    float ExtraHeat = 0;
    bool Splash = false; ///< Also reaches the neighbouring sections.
};
const DamageFactors& FactorsOf(DamageType type);

/// What one application of damage did.
struct DamageResult {
    float ArmourTaken = 0;
    float StructureTaken = 0;
    float ExtraHeat = 0;
    bool SectionDestroyed = false;
    bool MechDestroyed = false;
    bool PilotKilled = false; ///< Through the open hatch.
    float ShieldAbsorbed = 0; ///< What the target's shields took.
    float ShieldShare = 0;    ///< The same as a share of the hit.
};

/// The damage state of one mech: armour on three facings and structure per section.
class MechHealth {
public:
    /// Full health for a class. The section that holds the class's cockpit becomes the kill section.
    void Reset(const MechClass& mechClass);

    /// Armour absorbs first; what it doesn't stop eats the structure and carries inward.
    DamageResult ApplyDamage(int section, int facing, float amount, DamageType type);
    /// Structure damage from a section inward. Returns what was taken and notes destruction in the result.
    float CarryDamage(int section, float amount, DamageResult& result);
    /// The same for damage that ignores armour.
    DamageResult DamageStructure(int section, float amount);

    bool IsDestroyed() const;
    /// The share of its top speed that the mech's legs still allow.
    float SpeedCap() const { return Structure[MechSection::Legs] <= 0 ? 1.0f / 3 : 1.0f; }

    /// Gives every section a new rear armour share; the damaged fraction stays.
    void RescaleArmour(float rearShare);
    float RearShare() const;

    std::array<std::array<float, MechFacing::Count>, MechSection::Count> Armour{};
    std::array<std::array<float, MechFacing::Count>, MechSection::Count> MaxArmour{};
    std::array<float, MechSection::Count> Structure{};
    std::array<float, MechSection::Count> MaxStructure{};
    int KillSection = MechSection::Head; ///< Its loss destroys the mech, besides the centre torso's.
    bool Destroyed = false;              ///< Destroyed otherwise: the pilot is dead.

    bool operator==(const MechHealth&) const = default;

private:
    void HitSection(int section, int facing, float amount, const DamageFactors& factors, DamageResult& result);
};

/// "Center torso"; anything but a section is "None".
std::string_view SectionName(int section);
/// "front", "side" or "rear".
std::string_view FacingName(int facing);
/// The facing that a hit travelling along the direction strikes on a mech whose torso points at the heading.
int FacingFromBearing(float directionX, float directionZ, float headingDegrees);
