#pragma once

#include "Gameplay/Hitboxes.h"

namespace Engine {

struct ShotDef;

/// What one hit did to one zone.
struct DamageReport {
    Entity Target;
    std::int32_t Zone = -1;
    HitArc Facing = HitArc::Front;
    std::uint8_t DamageType = 0;
    float Damage = 0; ///< As offered to the zone.
    float ArmourTaken = 0;
    float StructureTaken = 0;
    float LeftOver = 0;   ///< What neither layer absorbed.
    float ArmourLeft = 0; ///< On the struck side.
    float StructureLeft = 0;
    bool ArmourBroken = false;       ///< By this hit.
    bool StructureDestroyed = false; ///< By this hit.
    bool Splash = false;
    float Angle = 0; ///< Degrees from the target's forward to the source, positive to its right.
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Direction{0, 0, 1};
    Entity Source;
    const ShotDef* Shot = nullptr;
};

/// Current armour of three sides and the structure of one zone.
struct ZoneValues {
    std::array<float, 3> Armour{}; ///< By facing.
    float Structure = 0;

    bool operator==(const ZoneValues&) const = default;
};

/// The damage that one model has taken, zone by zone.
class ZoneDamageState {
public:
    /// Every zone starts at its maxima.
    void Init(const HitboxSetDef& def);
    /// Holds each value within 0 and the zone's maximum. False when there is no such zone.
    bool Set(std::int32_t zone, const ZoneValues& values);
    /// Takes the damage off the struck side's armour, then off the structure.
    DamageReport ApplyDamage(std::int32_t zone, float damage, std::uint8_t damageType, HitArc facing);

    const HitboxSetDef* Def = nullptr;
    std::int32_t Generation = 0;
    std::vector<ZoneValues> Values;
};

} // namespace Engine
