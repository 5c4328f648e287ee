/*
 * Checks weapon heat from the files up to the heat model: what a shot costs, how a held burst
 * grows hotter, what a magazine does to the Cyclops, and how MechHeat books heat by source and
 * time. The first part compares the files' figures by weapon class. The next two fire a GunStand,
 * which couples a weapon to a mech's heat, in steps of kCheckStep, and the book checks feed a
 * MechHeat directly. The book and needle checks run only if both the Cyclops and the Warden are
 * found; otherwise one failure is reported in their place.
 */
#include "Checks/Checker.h"
#include "Checks/CombatChecks.h"
#include "Checks/GunFixtures.h"

#include "Core/Paths.h"
#include "Core/VirtualFileSystem.h"
#include "Mech/Loadout.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>

namespace {

// ---- The weapon files ----------------------------------------------------------------------------------------------

enum WeaponClass { SmallArms, Automatic, Medium, Explosive, Thrown, Melee, Shield, kWeaponClasses };

/// The heats of a class of weapons. An empty class keeps a range that no order can fit wrongly.
struct ClassHeat {
    // The first value added sets both ends, since Low starts at the largest float and High at 0;
    // adding 4 and then 2 leaves 2 to 4. This relies on heats that aren't negative.
    struct Range {
        void Add(float value) {
            Low = std::min(Low, value);
            High = std::max(High, value);
        }
        float Low = std::numeric_limits<float>::max(), High = 0;
    };
    Range Shot, Second;
    int Count = 0;
};

std::vector<WeaponDef> LoadWeaponFiles() {
    std::vector<WeaponDef> weapons;
    // One known weapon file serves to find the folder. If it isn't found, the list stays empty,
    // and the caller's minimum of 15 weapons fails.
    const std::filesystem::path folder = Engine::FindAssetPath("Weapons/Cannon.json").parent_path();
    if (folder.empty()) return weapons;
    for (const std::filesystem::path& file : Engine::ListFiles(folder)) {
        // Files in other folders, such as subfolders, are passed over: the loader gets the bare
        // stem, which wouldn't tell them apart from a file here.
        if (file.parent_path() != folder || file.extension() != ".json") continue;
        if (const std::optional<WeaponDef> weapon = LoadWeaponDef(file.stem().string())) weapons.push_back(*weapon);
    }
    return weapons;
}

void CheckWeapon(Checker& checker, const WeaponDef& weapon) {
    if (weapon.Is(WeaponKind::Shield)) {
        CheckReport(checker, fmt::format("{} (shield): no heat", weapon.Name), weapon.HeatPerShot == 0);
        return;
    }
    // Long enough to show the ceiling of the growth in the report; the machine gun, for one, has
    // to reach its own within 5 s.
    constexpr float kLongBurst = 1000;
    const std::string growth = weapon.SustainedHeatGrowth > 0
                                   ? fmt::format(", up to x{:.3g} in a burst", weapon.SustainedHeatFactor(kLongBurst))
                                   : "";
    CheckReport(checker,
                fmt::format("{} ({}): {:.3g} heat a shot, {:.3g} heat/s firing{}", weapon.Name,
                            WeaponClassName(ClassifyWeapon(weapon)), weapon.HeatPerShot, weapon.HeatPerSecond(),
                            growth),
                weapon.HeatPerShot > 0);
}

void CheckWeaponHeat(Checker& checker, std::span<const MechClass> classes) {
    // The classes are compared by the ends of their ranges: the hottest of the cooler class must
    // lie below the coolest of the hotter one, so the ranges can't overlap.
    const std::vector<WeaponDef> weapons = LoadWeaponFiles();
    CheckReport(checker, fmt::format("{} weapon files load", weapons.size()), weapons.size() >= 15);
    const MechClass* medium = FindClass(classes, "Medium");
    // Without a Medium class the rate falls back to 6, so the comparison with the automatic
    // weapons can still be made.
    const float shed = medium ? medium->HeatDissipationRest : 6;

    std::array<ClassHeat, kWeaponClasses> heats;
    for (const WeaponDef& weapon : weapons) {
        // The class's number is an index with no bounds test, so the classes that ClassifyWeapon
        // returns must match the enum above in order and number.
        ClassHeat& heat = heats[static_cast<std::size_t>(ClassifyWeapon(weapon))];
        heat.Shot.Add(weapon.HeatPerShot);
        heat.Second.Add(weapon.HeatPerSecond());
        ++heat.Count;
        CheckWeapon(checker, weapon);
    }

    // The names follow the enum's order, and their number must equal kWeaponClasses, or this line
    // no longer compiles.
    const auto& [small, automatic, middle, explosive, thrown, melee, shield] = heats;
    // The range ends before Melee, so the five classes ahead of it must have weapons, while melee
    // and shields may have none.
    CheckReport(
        checker,
        fmt::format("every class has weapons: {} small arms, {} automatic, {} medium, {} explosive, {} thrown",
                    small.Count, automatic.Count, middle.Count, explosive.Count, thrown.Count),
        std::all_of(heats.begin(), heats.begin() + Melee, [](const ClassHeat& heat) { return heat.Count > 0; }));
    CheckReport(checker,
                fmt::format("order, firing: small arms {:.3g}-{:.3g} heat/s < automatic {:.3g}-{:.3g} heat/s",
                            small.Second.Low, small.Second.High, automatic.Second.Low, automatic.Second.High),
                small.Second.Low > 0 && small.Second.High < automatic.Second.Low);
    // An automatic weapon must make more heat than a mech at rest sheds, or holding the trigger
    // would never warm it.
    CheckReport(checker,
                fmt::format("every automatic weapon held outheats a standing medium ({:.3g} heat/s at the least, "
                            "against {:.3g} shed)",
                            automatic.Second.Low, shed),
                shed < automatic.Second.Low);
    CheckReport(checker,
                fmt::format("order, a shot: automatic up to {:.3g} < medium {:.3g}-{:.3g} < explosive from {:.3g}",
                            automatic.Shot.High, middle.Shot.Low, middle.Shot.High, explosive.Shot.Low),
                automatic.Shot.High < middle.Shot.Low && middle.Shot.High < explosive.Shot.Low);
    // The order above ranks small arms below automatic weapons by heat per second, not by heat per
    // shot, so either may have the hottest single round.
    const float hottestRound = std::max(automatic.Shot.High, small.Shot.High);
    CheckReport(checker,
                fmt::format("a thrown grenade ({:.3g}-{:.3g} a throw) is hotter than any small or automatic round "
                            "({:.3g})",
                            thrown.Shot.Low, thrown.Shot.High, hottestRound),
                hottestRound < thrown.Shot.Low);
}

// ---- Sustained fire ------------------------------------------------------------------------------------------------

/// The heats of the first and the last round of a burst.
struct BurstHeat {
    // Both stay 0 if no round is fired.
    float First = 0, Last = 0;
};

/// Fires, or waits, with a mech that is cooled all the time.
BurstHeat RunCooled(GunStand& stand, float seconds, bool trigger) {
    BurstHeat burst;
    for (float time = 0; time < seconds; time += kCheckStep) {
        // Cleared before the step, so that the value read after it belongs to this step alone.
        stand.Weapons.HeatGenerated = 0;
        if (stand.Step(trigger) > 0) {
            burst.Last = stand.Weapons.HeatGenerated;
            // Zero means "no round yet", which holds because a round of the gun under test makes
            // some heat.
            if (burst.First == 0) burst.First = burst.Last;
        }
        // The heat goes back to zero after each step, so a long burst can't overheat the mech, and
        // what changes from round to round is the weapon's own growth.
        stand.Heat.Heat = 0;
    }
    return burst;
}

void CheckSustainedFire(Checker& checker, std::span<const MechClass> classes) {
    const std::optional<WeaponDef> gun = LoadWeaponDef("MachineGun");
    const MechClass* cyclops = FindClass(classes, "Cyclops");
    if (!gun || !cyclops) {
        CheckReport(checker, "the machine gun and the Cyclops load", false);
        return;
    }
    const auto factor = [&](float seconds) { return gun->SustainedHeatFactor(seconds); };
    const float most = gun->SustainedHeatMax;
    // The factor is 1 at the start and 1.25 after 2.5 s. From 5 s on it stays at SustainedHeatMax,
    // which is why 5 s and 9 s are compared with the same value.
    CheckReport(checker,
                fmt::format("sustained fire: x{:.2f} at the start of a burst, x{:.2f} after 2.5 s, x{:.2f} after 5 s, "
                            "x{:.2f} after 9 s",
                            factor(0), factor(2.5f), factor(5), factor(9)),
                gun->SustainedHeatGrowth > 0 && factor(0) == 1 && IsNear(factor(2.5f), 1.25f, 0.0001f) &&
                    IsNear(factor(5), most, 0.0001f) && IsNear(factor(9), most, 0.0001f));
    // Just the growth is cleared and the maximum stays, so this shows that a maximum alone doesn't
    // heat a burst.
    WeaponDef steady = *gun;
    steady.SustainedHeatGrowth = 0;
    CheckReport(checker, "a weapon without growth: x1 however long it fires",
                std::ranges::all_of(std::array{0.0f, 5.0f, 1000.0f},
                                    [&](float seconds) { return steady.SustainedHeatFactor(seconds) == 1; }));

    WeaponDef endless = *gun;
    // With both at 0 the gun has no magazine to empty, so no reload breaks the 6 s burst.
    endless.Ammo = endless.Magazine = 0;
    GunStand stand(*cyclops, endless);
    // The five runs share one stand because the length of the burst carries over from run to run.
    // A pause of 0.3 s must keep it, so the next round is still above 1.4 times the cold heat; a
    // pause of 0.6 s must end it, and the next round costs the cold heat again.
    const BurstHeat held = RunCooled(stand, 6, true);
    RunCooled(stand, 0.3f, false);
    const float soon = RunCooled(stand, 0.2f, true).First;
    RunCooled(stand, 0.6f, false);
    const float later = RunCooled(stand, 0.2f, true).First;
    const float cold = gun->HeatPerShot;
    CheckReport(checker,
                fmt::format("held 6 s: the first round {:.2f} heat, the last {:.2f} (x{:.2f}); after a 0.3 s pause "
                            "{:.2f} (the burst goes on), after 0.6 s {:.2f} (cold again)",
                            held.First, held.Last, held.First > 0 ? held.Last / held.First : 0, soon, later),
                IsNear(held.First, cold) && IsNear(held.Last, cold * most) && soon > 1.4f * cold &&
                    IsNear(later, cold));
}

// ---- The Cyclops's kit ---------------------------------------------------------------------------------------------

struct Firing {
    int Rounds = 0;
    float Heat = 0; ///< After the last one.
};

/// Empties a magazine from cold. The mech cools as if it moved at a share of its top speed.
Firing FireMagazine(const MechClass& mechClass, const WeaponDef& gun, float speedShare) {
    GunStand stand(mechClass, gun);
    Firing firing;
    // The loop ends with the magazine or after 30 s. The callers compare the rounds with the
    // magazine's size, so a gun that ran out of time is noticed.
    for (float time = 0; time < 30 && firing.Rounds < gun.Magazine; time += kCheckStep) {
        // The mech cools ahead of the shot within a step, and the heat is noted on firing steps
        // alone, so the result is the heat straight after the last round.
        stand.Heat.StepShutdown(kCheckStep, speedShare, 1, false);
        const int shots = stand.Step(true);
        firing.Rounds += shots;
        if (shots > 0) firing.Heat = stand.Heat.Heat;
    }
    return firing;
}

void CheckKyrellKit(Checker& checker, std::span<const MechClass> classes) {
    const MechClass* cyclops = FindClass(classes, "Cyclops");
    const std::optional<WeaponDef> gun = LoadWeaponDef("MachineGun"), bazooka = LoadWeaponDef("Bazooka");
    if (!cyclops || !gun || !bazooka) {
        CheckReport(checker, "the Cyclops, its machine gun and bazooka load", false);
        return;
    }
    // The two runs differ only in the speed share, 0 against 1. Walking must end hotter, which
    // means that a moving mech sheds less heat.
    const Firing standing = FireMagazine(*cyclops, *gun, 0), walking = FireMagazine(*cyclops, *gun, 1);
    CheckReport(checker,
                fmt::format("Cyclops machine gun: one {}-round drum standing from cold ends at {:.1f} heat (20-30), "
                            "walking flat out at {:.1f}",
                            standing.Rounds, standing.Heat, walking.Heat),
                standing.Rounds == gun->Magazine && standing.Heat >= 20 && standing.Heat <= 30 &&
                    walking.Heat > standing.Heat);
    const Firing rockets = FireMagazine(*cyclops, *bazooka, 0);
    // The condition also holds the result below 80, an upper limit that the report's text doesn't
    // mention.
    CheckReport(checker,
                fmt::format("Cyclops bazooka: one {}-round magazine standing from cold ends at {:.1f} heat (60 or "
                            "more: the warning band)",
                            rockets.Rounds, rockets.Heat),
                rockets.Rounds == bazooka->Magazine && rockets.Heat >= 60 && rockets.Heat < 80);

    const std::optional<std::vector<WeaponMount>> kit = LoadLoadout("Cyclops", "kyrell");
    if (!kit) return;
    std::string list;
    for (const WeaponMount& mount : *kit) list += fmt::format(" {} {:.3g}", mount.Def.Name, mount.Def.HeatPerShot);
    // The test for an empty kit is needed because all_of is true for an empty list.
    CheckReport(checker, fmt::format("the Kyrell kit: every weapon but the shield makes heat:{}", list),
                !kit->empty() && std::ranges::all_of(*kit, [](const WeaponMount& mount) {
                    return mount.Def.Is(WeaponKind::Shield) || mount.Def.HeatPerShot > 0;
                }));
}

// ---- The books -----------------------------------------------------------------------------------------------------

float RecentOf(const MechHeat& heat, int source) {
    // A source's recent heat is kept in slots of time, and their sum is what the 5 s readout
    // shows.
    const auto& slots = heat.Recent[static_cast<std::size_t>(source)];
    return std::accumulate(slots.begin(), slots.end(), 0.0f);
}
float AllRecent(const MechHeat& heat) {
    float sum = 0;
    for (int source = 0; source < HeatSource::Count; ++source) sum += RecentOf(heat, source);
    return sum;
}
void Cool(MechHeat& heat, float seconds, bool overrideHeld = false) {
    for (float time = 0; time < seconds; time += kCheckStep) heat.StepShutdown(kCheckStep, 0, 1, overrideHeld);
}

void CheckBooks(Checker& checker, const MechClass& cyclops, const MechClass& warden) {
    using namespace HeatSource;
    // One MechHeat goes through the first steps in order: later figures, such as the weapons' 15,
    // include the 10 booked here.
    MechHeat heat;
    heat.Reset(cyclops);
    heat.AddHeat(10, Weapons);
    heat.AddHeat(4, Hop);
    heat.AddHeat(5, Hits);
    // Sixty additions of 0.05 make 3, as a boost does when it heats a little per step. The four
    // sources come to 22, which equals the heat because nothing has cooled yet.
    for (int i = 0; i < 60; ++i) heat.AddHeat(0.05f, Boost);
    const float total = std::accumulate(heat.SourceTotals.begin(), heat.SourceTotals.end(), 0.0f);
    CheckReport(checker,
                fmt::format("by source: weapons {:.2f}, hop {:.2f}, hits {:.2f}, boost {:.2f}; they add up to the heat "
                            "({:.2f} = {:.2f})",
                            RecentOf(heat, Weapons), RecentOf(heat, Hop), RecentOf(heat, Hits), RecentOf(heat, Boost),
                            total, heat.Heat),
                IsNear(RecentOf(heat, Weapons), 10) && IsNear(RecentOf(heat, Hop), 4) &&
                    IsNear(RecentOf(heat, Hits), 5) && IsNear(RecentOf(heat, Boost), 3) && IsNear(total, heat.Heat) &&
                    IsNear(AllRecent(heat), total));

    // Noted before the flush, since flushing a cold mech would prove nothing about how it is
    // booked.
    const bool wasWarm = heat.Heat > 0;
    heat.FlushCoolant();
    // Setting the heat directly bypasses the books, so the weapons still stand at 10. Of the next
    // 20 only 5 fit below 100, which makes 15.
    heat.Heat = 95;
    heat.AddHeat(20, Weapons);
    CheckReport(checker,
                fmt::format("a flush counts under no source; at 95 a 20-heat shot counts the 5 that fit (weapons "
                            "{:.2f} in all)",
                            heat.SourceTotal(Weapons)),
                wasWarm && IsNear(heat.SourceTotal(Weapons), 15));

    // Somewhat more than 5 s, which leaves time for the last slot that got heat to drop out of the
    // readout.
    constexpr float kLater = 5.6f;
    Cool(heat, kLater, true);
    CheckReport(checker,
                fmt::format("{:.1f} s on, the last 5 s readout is empty ({:.2f}) and the totals stay (weapons {:.2f})",
                            kLater, AllRecent(heat), heat.SourceTotal(Weapons)),
                AllRecent(heat) == 0 && IsNear(heat.SourceTotal(Weapons), 15));

    heat = {};
    heat.Reset(cyclops);
    heat.AddHeat(10, Weapons);
    // After both waits the first shot is 6 s old and out of the window, and the second is 3 s old
    // and still in it, so 6 is left of the 16.
    Cool(heat, 3);
    heat.AddHeat(6, Weapons);
    Cool(heat, 3);
    CheckReport(checker,
                fmt::format("10 heat, then 6 more 3 s later: 3 s after that, the last 5 s shows {:.1f}",
                            RecentOf(heat, Weapons)),
                IsNear(RecentOf(heat, Weapons), 6));

    // Heat is booked on a scale where 100 is the mech's capacity: 8 becomes 8 * 100 / capacity, so
    // a capacity of 160 would give 5.
    heat.Reset(warden);
    heat.AddHeat(8, Boost);
    CheckReport(checker,
                fmt::format("the {}'s {:.0f} heat capacity: 8 boost heat counts as {:.1f}", warden.Name,
                            warden.HeatCapacity, RecentOf(heat, Boost)),
                IsNear(RecentOf(heat, Boost), 800 / warden.HeatCapacity));
}

void CheckNeedle(Checker& checker, const MechClass& cyclops) {
    const std::optional<WeaponDef> bazooka = LoadWeaponDef("Bazooka"), gun = LoadWeaponDef("MachineGun");
    // Nothing is reported here because CheckKyrellKit, which runs earlier, already reports a
    // failure if one of these two doesn't load.
    if (!bazooka || !gun) return;
    GunStand heavy(cyclops, *bazooka), light(cyclops, *gun);
    heavy.Step(true);
    light.Step(true);
    // Copied before the cooling, which must bring the flash down to 0 within 0.4 s. The light gun
    // isn't cooled, so its 0 means that a round gives no jolt at all.
    const float jolt = heavy.Heat.FireFlash;
    Cool(heavy.Heat, 0.4f);
    CheckReport(checker,
                fmt::format("the needle's jolt: a bazooka shot {:.2f} (settled 0.35 later: {:.2f}), a machine-gun "
                            "round {:.2f}",
                            jolt, heavy.Heat.FireFlash, light.Heat.FireFlash),
                jolt >= 0.99f && heavy.Heat.FireFlash == 0 && light.Heat.FireFlash == 0);
}

} // namespace

int RunHeatChecks(const CheckRun& run) {
    Checker checker{"Heat"};
    CheckWeaponHeat(checker, run.Classes);
    CheckSustainedFire(checker, run.Classes);
    CheckKyrellKit(checker, run.Classes);

    const MechClass *cyclops = FindClass(run.Classes, "Cyclops"), *warden = FindClass(run.Classes, "Warden");
    if (cyclops && warden) {
        CheckBooks(checker, *cyclops, *warden);
        CheckNeedle(checker, *cyclops);
    } else {
        CheckReport(checker, "the Cyclops and the Warden load", false);
    }
    return checker.Failures;
}
