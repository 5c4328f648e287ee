/*
 * Tracks how much armour and structure each zone of one model has left and works out what a hit
 * takes from them. Init has to come first, since it fills the values from the definition and keeps
 * a pointer to it for later limits and factors. ApplyDamage then runs a hit through the struck
 * side's armour and passes the rest to the structure.
 */
#include "Gameplay/ZoneDamage.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

float Limit(float value, float maximum) {
    // NaN and infinity both become 0, so an infinite value doesn't end up at the maximum.
    return std::isfinite(value) ? std::clamp(value, 0.0f, maximum) : 0.0f;
}

/// Takes damage off a layer and leaves what got through. Returns what the layer lost.
float Absorb(float& layer, float& damage, float factor, bool& broken) {
    // The negated comparisons also turn NaN away. With a factor of 0 the layer loses nothing and
    // the damage passes on whole.
    if (!(layer > 0) || !(damage > 0) || !(factor > 0)) return 0;
    const float wanted = factor * damage;
    if (layer > wanted) {
        layer -= wanted;
        damage = 0;
        return wanted;
    }
    const float taken = layer;
    // Converts the loss back to unscaled damage, so the next layer can apply its own factor. With
    // layer 40, damage 30 and factor 2, 60 is wanted, 40 is taken and 30 - 40 / 2 = 10 goes on.
    damage -= layer / factor;
    layer = 0;
    broken = true;
    return taken;
}

} // namespace

void ZoneDamageState::Init(const HitboxSetDef& def) {
    Def = &def;
    Generation = def.Generation;
    Values.clear();
    for (const HitboxZoneDef& zone : def.Zones)
        Values.push_back({{zone.MaxFront, zone.MaxSide, zone.MaxRear}, zone.MaxStructure});
}

bool ZoneDamageState::Set(std::int32_t zone, const ZoneValues& values) {
    const auto index = static_cast<std::size_t>(zone);
    if (!Def || zone < 0 || index >= Values.size() || index >= Def->Zones.size()) return false;
    const HitboxZoneDef& limits = Def->Zones[index];
    Values[index] = {{Limit(values.Armour[0], limits.MaxFront), Limit(values.Armour[1], limits.MaxSide),
                      Limit(values.Armour[2], limits.MaxRear)},
                     Limit(values.Structure, limits.MaxStructure)};
    return true;
}

DamageReport ZoneDamageState::ApplyDamage(std::int32_t zone, float damage, std::uint8_t damageType, HitArc facing) {
    DamageReport report{.Zone = zone, .Facing = facing, .DamageType = damageType, .Damage = damage};
    if (!Def || zone < 0 || static_cast<std::size_t>(zone) >= Values.size() || !(damage > 0)) return report;

    ZoneValues& values = Values[static_cast<std::size_t>(zone)];
    float& armour = values.Armour[static_cast<std::size_t>(facing)];
    // A damage type beyond the table uses the factors of entry 0.
    const DamageFactors& factors = Def->Factors[damageType < Def->Factors.size() ? damageType : 0];
    // A zone without structure is gone, and its armour with it.
    if (values.Structure > 0) {
        report.ArmourTaken = Absorb(armour, damage, factors.Armour, report.ArmourBroken);
        report.StructureTaken = Absorb(values.Structure, damage, factors.Structure, report.StructureDestroyed);
    }
    // Rounding in the division can leave the remainder slightly below zero.
    report.LeftOver = std::max(0.0f, damage);
    report.ArmourLeft = armour;
    report.StructureLeft = values.Structure;
    return report;
}

} // namespace Engine
