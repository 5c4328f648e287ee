/*
 * Puts a weapon's definition into one line of text for the hangar: the word for its kind, then
 * what counts for a gun, a blade or a shield, then mass and slots. DescribeWeapon joins the
 * pieces, and each helper returns one that begins with its own separator, so a piece can be left
 * out without leaving a gap. Nothing is kept between calls.
 */
#include "Menus/HangarTexts.h"

#include <fmt/format.h>

namespace {

std::string DescribeGun(const WeaponDef& weapon) {
    // The note on long bursts appears only where heat grows under sustained fire; its figure is
    // what SustainedHeatFactor gives for 1000.
    std::string text = fmt::format(" · {:.0f} damage · {:.3g} heat/shot · {:.3g} heat/s firing{} · {:.0f} m",
                                   weapon.Damage, weapon.HeatPerShot, weapon.HeatPerSecond(),
                                   weapon.SustainedHeatGrowth > 0 ? fmt::format(" (up to x{:.3g} in a long burst)",
                                                                                weapon.SustainedHeatFactor(1000))
                                                                  : "",
                                   weapon.Range);
    // Without a magazine the reload time is left out too. 20 rounds and 4 seconds read " · 20
    // rounds in 4s".
    if (weapon.Magazine > 0) {
        text += fmt::format(" · {} rounds", weapon.Magazine);
        if (weapon.ReloadSeconds > 0) text += fmt::format(" in {:.3g}s", weapon.ReloadSeconds);
    }
    if (weapon.BlastRadius > 0) text += fmt::format(" · {:.0f} m blast", weapon.BlastRadius);
    return text;
}

std::string DescribeBlade(const WeaponDef& weapon) {
    std::string text = fmt::format(" · {:.0f} damage · {:.1f} m reach · {:.3g} heat/swing", weapon.Damage, weapon.Reach,
                                   weapon.HeatPerShot);
    if (weapon.HitHeat > 0) text += fmt::format(" · {:.0f} heat into the target", weapon.HitHeat);
    return text;
}

} // namespace

std::string_view SectionLabel(int section) {
    constexpr std::string_view kLabels[] = {"Head",     "Centre torso", "Left torso", "Right torso",
                                            "Left arm", "Right arm",    "Legs"};
    // The labels stand in the order of the section numbers. A number outside 0 to 6 gives "?"
    // instead of a read past the table.
    return section >= 0 && section < 7 ? kLabels[section] : "?";
}

std::string CountOf(int count, std::string_view noun) {
    // Only 1 is singular, so 0 gives "0 slots". The noun must take a plain "s".
    return fmt::format("{} {}{}", count, noun, count == 1 ? "" : "s");
}

std::string DescribeWeapon(const WeaponDef& weapon) {
    std::string text(TraitsOf(weapon.Kind).Word);
    // These tests don't exclude each other: a weapon that passes two of them gets both parts.
    if (weapon.IsGun()) text += DescribeGun(weapon);
    if (weapon.Is(WeaponKind::Melee)) text += DescribeBlade(weapon);
    if (weapon.Is(WeaponKind::Shield))
        text += fmt::format(" · {:.0f} armour pool · {:.0f}° arc · {}", weapon.ShieldArmor, weapon.BlockArc,
                            weapon.Passive ? "always up" : "raised with a key");
    return text + fmt::format(" · {:.3g} t · {}", weapon.Mass, CountOf(weapon.Slots, "slot"));
}
