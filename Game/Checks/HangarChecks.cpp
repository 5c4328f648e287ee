/*
 * Checks the hangar's data and the loadouts of each class, then runs the checks of the hangar's
 * state, bay and motions. One Checker goes through them all and adds up the failures. Its count is
 * the return value, so 0 means that everything passed.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Controls/GameSettings.h"
#include "Core/Log.h"
#include "Mech/Loadout.h"
#include "Menus/HangarData.h"

#include <algorithm>
#include <cmath>

namespace {

void CheckData(Checker& checker, const HangarData& data, std::span<const MechClass> classes) {
    CheckReport(checker, "Assets/Hangar data loads (Paint, Skills, Chassis, Armoury, Pilot)", data.Loaded);
    const std::size_t schemes = data.Schemes.size(), lines = data.Lines.size();
    CheckReport(checker, fmt::format("4-6 paint schemes with ids ({})", schemes),
                schemes >= 4 && schemes <= 6 && std::ranges::none_of(data.Schemes, [](const PaintScheme& scheme) {
                    return scheme.Id.empty() || scheme.Name.empty();
                }));

    const PaintScheme *stock = data.FindScheme("stock"), *olive = data.FindScheme("olive");
    // A scheme built in code gives the colour that 'olive' from the data must match. The channels
    // are compared within 0.0001, since a value read from text may differ in its last digits.
    const Engine::Color usual = PaintScheme().Hull;
    const auto isUsual = [&](const Engine::Color& hull) {
        return std::abs(hull.R - usual.R) < 0.0001f && std::abs(hull.G - usual.G) < 0.0001f &&
               std::abs(hull.B - usual.B) < 0.0001f;
    };
    // The pointers are tested before they are used, so a scheme that is absent fails the check and
    // does not crash it.
    CheckReport(checker,
                "the default scheme 'stock' is the unit's own coat (no hull colour), 'olive' the player's olive",
                stock && stock->KeepsOwnCoat && !data.SchemeHullColour("stock") && olive && !olive->KeepsOwnCoat &&
                    isUsual(olive->Hull) && HangarState().Paint == "stock");
    CheckReport(checker, fmt::format("3 skill lines, each with nodes ({})", lines),
                lines == 3 &&
                    std::ranges::all_of(data.Lines, [](const SkillLine& line) { return line.Nodes.size() >= 3; }));
    // Rules are found by class name, so renaming a class without its rule fails here.
    CheckReport(checker, "a chassis rule for every class", std::ranges::all_of(classes, [&](const MechClass& each) {
                    return data.FindChassisRule(each.Name) != nullptr;
                }));
    CheckReport(checker, fmt::format("the armoury lists weapons with a mass ({})", data.Armoury.size()),
                !data.Armoury.empty() && std::ranges::all_of(data.Armoury, [](const WeaponDef& weapon) {
                    return weapon.Mass > 0 && weapon.Slots >= 1;
                }));
    CheckReport(checker, "pilot defaults: a callsign and presets",
                !data.DefaultCallsign.empty() && data.Callsigns.size() >= 3 && data.XpPerLevel >= 1);
}

// Adds up the mass and slots of the mounts and holds them against the class. Mounts of 12 t and 8
// t with 3 and 2 slots come to 20 t and 5 slots, which just fits a class with exactly those
// limits. The mass may go over by 0.001 t for rounding, while slots are whole numbers and get no
// slack. An empty loadout fails.
void CheckFit(Checker& checker, const MechClass& mechClass, std::span<const WeaponMount> mounts, std::string_view tag) {
    float mass = 0;
    int slots = 0;
    bool weighed = true;
    for (const WeaponMount& mount : mounts) {
        mass += mount.Def.Mass;
        slots += mount.Def.Slots;
        // A weapon without a mass would make the loadout look lighter than it is, so a single one
        // fails the whole fit.
        weighed &= mount.Def.Mass > 0;
    }
    CheckReport(checker,
                fmt::format("{}{} loadout fits: {:.3g} / {:.0f} t, {} / {} slots, {} mounts", mechClass.Name,
                            tag.empty() ? "" : fmt::format(" ({})", tag), mass, mechClass.Tonnage, slots,
                            mechClass.Slots, mounts.size()),
                !mounts.empty() && mass <= mechClass.Tonnage + 0.001f && slots <= mechClass.Slots && weighed);
}

void CheckLoadouts(Checker& checker, const MechClass& mechClass) {
    CheckReport(checker,
                fmt::format("{}: tonnage {:.0f} t and {} slots", mechClass.Name, mechClass.Tonnage, mechClass.Slots),
                mechClass.Tonnage > 0 && mechClass.Slots > 0);
    // A class for which no loadout is loaded is checked with the default one, and the report is
    // tagged to show it.
    if (const auto mounts = LoadLoadout(mechClass.Name))
        CheckFit(checker, mechClass, *mounts, "");
    else
        CheckFit(checker, mechClass, DefaultLoadout(), "prototype");
    // This variant is optional, so a class without it gets no report.
    if (!LoadoutExists(mechClass.Name, "kyrell")) return;
    if (const auto mounts = LoadLoadout(mechClass.Name, "kyrell")) CheckFit(checker, mechClass, *mounts, "kyrell");
}

} // namespace

int RunHangarChecks(const CheckRun& run) {
    Checker checker{"Hangar"};
    CheckData(checker, LoadHangarData(), run.Classes);
    for (const MechClass& mechClass : run.Classes) CheckLoadouts(checker, mechClass);
    CheckHangarState(checker, run.Classes);
    CheckHangarBay(checker, run.Classes);
    CheckHangarMotions(checker, run.Classes);
    if (checker.Failures == 0)
        Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "Hangar: every check passed");
    return checker.Failures;
}
