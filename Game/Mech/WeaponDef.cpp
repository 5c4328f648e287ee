/*
 * Reads weapon definitions from JSON and derives figures that depend on several of their fields.
 * Loading starts from a default WeaponDef and lets a table of keys and member pointers overwrite
 * what the file holds. What a kind means is kept apart in one switch, which the header's helpers
 * and the heat estimate go through.
 */
#include "Mech/WeaponDef.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"

#include "Core/Paths.h"

#include <fmt/format.h>

#include <variant>

using Engine::JsonValue;

namespace {

struct WeaponField {
    const char* Key;
    // The type held here picks the JSON reader. Another type needs its own branch in
    // ParseWeaponDef(), whose last one takes whatever is left for a bool and would throw
    // std::bad_variant_access.
    std::variant<float WeaponDef::*, int WeaponDef::*, bool WeaponDef::*, WeaponKind WeaponDef::*> Member;
};

// A member without a row keeps its default whatever the file says. The name is a string, which the
// variant can't hold, so it is read separately.
constexpr WeaponField kFields[] = {
    {"kind", &WeaponDef::Kind},
    {"damageType", &WeaponDef::DamageType},
    {"damage", &WeaponDef::Damage},
    {"cooldownSeconds", &WeaponDef::CooldownSeconds},
    {"range", &WeaponDef::Range},
    {"heatPerShot", &WeaponDef::HeatPerShot},
    {"ammo", &WeaponDef::Ammo},
    {"beamSeconds", &WeaponDef::BeamSeconds},
    {"shellSpeed", &WeaponDef::ShellSpeed},
    {"gravity", &WeaponDef::Gravity},
    {"baseSpread", &WeaponDef::BaseSpread},
    {"recoilDegrees", &WeaponDef::RecoilDegrees},
    {"recoilSeconds", &WeaponDef::RecoilSeconds},
    {"magazine", &WeaponDef::Magazine},
    {"reloadSeconds", &WeaponDef::ReloadSeconds},
    {"manualReloadSeconds", &WeaponDef::ManualReloadSeconds},
    {"lastReloadSeconds", &WeaponDef::LastReloadSeconds},
    {"bracedSpread", &WeaponDef::BracedSpread},
    {"blastRadius", &WeaponDef::BlastRadius},
    {"blastDamage", &WeaponDef::BlastDamage},
    {"thrown", &WeaponDef::Thrown},
    {"ownMagazines", &WeaponDef::OwnMagazines},
    {"spinUpSeconds", &WeaponDef::SpinUpSeconds},
    {"spinDownSeconds", &WeaponDef::SpinDownSeconds},
    {"spinHeat", &WeaponDef::SpinHeat},
    {"sustainedHeatGrowth", &WeaponDef::SustainedHeatGrowth},
    {"sustainedHeatMax", &WeaponDef::SustainedHeatMax},
    {"mass", &WeaponDef::Mass},
    {"slots", &WeaponDef::Slots},
    {"reach", &WeaponDef::Reach},
    {"arc", &WeaponDef::Arc},
    {"windUpSeconds", &WeaponDef::WindUpSeconds},
    {"strikeSeconds", &WeaponDef::StrikeSeconds},
    {"recoverySeconds", &WeaponDef::RecoverySeconds},
    {"hitHeat", &WeaponDef::HitHeat},
    {"knockback", &WeaponDef::Knockback},
    {"showBlade", &WeaponDef::ShowBlade},
    {"shieldArmor", &WeaponDef::ShieldArmor},
    {"blockArc", &WeaponDef::BlockArc},
    {"blockOffset", &WeaponDef::BlockOffset},
    {"passive", &WeaponDef::Passive},
    {"raiseSeconds", &WeaponDef::RaiseSeconds},
    {"coversLegs", &WeaponDef::CoversLegs},
    {"sideOnly", &WeaponDef::SideOnly},
    {"bashDamage", &WeaponDef::BashDamage},
    {"bashRefSpeed", &WeaponDef::BashRefSpeed},
    {"bashMinSpeed", &WeaponDef::BashMinSpeed},
    {"bashKnockback", &WeaponDef::BashKnockback},
    {"bashStaggerSeconds", &WeaponDef::BashStaggerSeconds},
    {"bashRecoverySeconds", &WeaponDef::BashRecoverySeconds},
    {"bashMissRecovery", &WeaponDef::BashMissRecovery},
    {"bashHeat", &WeaponDef::BashHeat},
    {"bashSelfShieldShare", &WeaponDef::BashSelfShieldShare},
    {"hitStagger", &WeaponDef::HitStagger},
};

// The number starts as the present kind, so an absent key changes nothing. It isn't held to the
// named kinds: 9 stays 9 and gets the empty traits.
void ParseKind(const JsonValue& object, const char* key, WeaponKind& kind) {
    int number = static_cast<int>(kind);
    Engine::JsonGetInt(object, key, number);
    kind = static_cast<WeaponKind>(number);
}

} // namespace

WeaponTraits TraitsOf(WeaponKind kind) {
    switch (kind) {
    case WeaponKind::Beam:
        return {.Use = WeaponUse::Gun, .Word = "Beam", .FireSound = "LaserFire", .Burns = true};
    case WeaponKind::Shell:
        return {.Use = WeaponUse::Gun, .Word = "Shell"};
    case WeaponKind::Melee:
        return {.Use = WeaponUse::Blade, .Word = "Melee"};
    case WeaponKind::Shield:
        return {.Use = WeaponUse::Shield, .Word = "Shield"};
    }
    // Only numbers outside the enum get here; WeaponUse::None keeps them out of IsGun() and gives
    // them no heat.
    return {};
}

void ParseWeaponDef(const JsonValue& object, WeaponDef& weapon) {
    Engine::GetJsonString(object, "name", weapon.Name);
    for (const WeaponField& field : kFields) {
        // get_if gives a pointer to the member pointer, hence two stars: one fetches it, the other
        // applies it to the weapon.
        if (const auto* number = std::get_if<float WeaponDef::*>(&field.Member))
            Engine::GetJsonFloat(object, field.Key, weapon.**number);
        else if (const auto* count = std::get_if<int WeaponDef::*>(&field.Member))
            Engine::JsonGetInt(object, field.Key, weapon.**count);
        else if (const auto* kind = std::get_if<WeaponKind WeaponDef::*>(&field.Member))
            ParseKind(object, field.Key, weapon.**kind);
        else
            Engine::JsonGetBool(object, field.Key, weapon.*std::get<bool WeaponDef::*>(field.Member));
    }
}

std::optional<WeaponDef> LoadWeaponDef(std::string_view name) {
    std::string error = "not found";
    if (const auto root = ReadJsonObject(Engine::FindAssetPath(fmt::format("Weapons/{}.json", name)), error)) {
        WeaponDef weapon;
        ParseWeaponDef(*root, weapon);
        return weapon;
    }
    ErrorGame("Weapon Assets/Weapons/{}.json: {}", name, error);
    return std::nullopt;
}

float WeaponDef::HeatPerSecond() const {
    // Keeps a cooldown of 0 from dividing by zero.
    constexpr float kShortest = 0.001f;
    switch (Use()) {
    case WeaponUse::Gun:
        // SpinHeat counts as a rate and is added whole: 10 heat every 4 s and a SpinHeat of 1 make
        // 3.5.
        return HeatPerShot / std::max(CooldownSeconds, kShortest) + SpinHeat;
    case WeaponUse::Blade:
        // The slower of cooldown and full swing sets the pace: phases of 0.3 + 0.25 + 0.5 = 1.05 s
        // outlast a cooldown of 0.5 s, so 10 heat make about 9.5 per second.
        return HeatPerShot / std::max({CooldownSeconds, WindUpSeconds + StrikeSeconds + RecoverySeconds, kShortest});
    case WeaponUse::Shield:
    case WeaponUse::None:
        break;
    }
    return 0;
}

// Grows in a straight line up to a ceiling: with a growth of 0.1 and a maximum of 1.5, 3 s give
// 1.3, and 5 s or more give 1.5.
float WeaponDef::SustainedHeatFactor(float seconds) const {
    if (!(SustainedHeatGrowth > 0)) return 1;
    // A maximum below 1 is raised to 1, or the upper bound would lie under the lower one.
    return Limit(1.0f + SustainedHeatGrowth * std::max(seconds, 0.0f), 1, std::max(1.0f, SustainedHeatMax));
}
