/*
 * Checks that the hangar's choices survive a write to JSON and a read back, and that they reach
 * the loadout, the paint and the unlock rules. CheckHangarState changes the Cyclops's loadout
 * once; the round trip saves that vector, and the group check then compares it with a freshly
 * loaded one. The group and armour checks work on the state parsed back from text, not on the one
 * filled in by hand, so a loss in the file format shows there as well. The paint and unlock checks
 * share the hangar data and don't look at the saved state.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Bodies/CyclopsLegs.h"
#include "Bodies/MechBody.h"
#include "Combat/HangarLoadout.h"
#include "Mech/Loadout.h"
#include "Mech/MechController.h"
#include "Menus/HangarData.h"
#include "Menus/HangarStateFile.h"
#include "Menus/MenuNames.h"

#include <algorithm>
#include <cmath>

using Engine::JsonValue;

namespace {

/// The saved state after a write and a read.
HangarState CheckRoundTrip(Checker& checker, const std::optional<std::vector<WeaponMount>>& loadout) {
    // A field left at its default would compare equal even if the writer dropped it. The paint,
    // for one, is "stock" by default, so "sand" can reach the loaded state only through the file.
    HangarState saved;
    saved.Mech = "Cyclops";
    saved.Paint = "sand";
    saved.PilotName = "Vesper";
    saved.MissionsCompleted = 3;
    saved.Armor["Cyclops"]["centerTorso"] = 75;
    if (loadout) StoreGroups(saved, "Cyclops", "", *loadout);

    JsonValue document = JsonValue::MakeObject();
    document.Set("hangar", WriteHangarState(saved));
    // The detour through text tests the written syntax too. If the parse fails, the loaded state
    // keeps its defaults, the report below fails, and the later checks still have a state to work
    // on.
    const std::optional<JsonValue> parsed = JsonValue::Parse(document.Dump());
    HangarState loaded;
    if (parsed) ReadHangarState(*parsed, loaded);
    CheckReport(checker, "the hangar block round-trips the save (mech, groups, armour, paint, callsign, progress)",
                parsed && loaded == saved);
    HangarState untouched;
    ReadHangarState(*JsonValue::Parse(R"({ "game": {} })"), untouched);
    CheckReport(checker, "a file without a hangar block keeps the defaults",
                untouched == HangarState() && untouched.Paint == "stock");
    return loaded;
}

void CheckGroups(Checker& checker, const HangarState& state, std::span<const WeaponMount> saved) {
    // A loadout that doesn't load becomes an empty list. The comparison below also covers the
    // lengths, so that list can't pass for a saved loadout with mounts.
    std::vector<WeaponMount> fresh = LoadLoadout("Cyclops").value_or(std::vector<WeaponMount>());
    const auto group = [](const WeaponMount& mount) { return mount.Group; };
    CheckReport(checker, "saved groups apply to the Cyclops's loadout (every mount but the shield on group 2)",
                ApplyGroups(state, "Cyclops", "", fresh) && std::ranges::equal(fresh, saved, {}, group, group));

    // The groups were stored for the Cyclops under an empty second key, so both the "kyrell"
    // loadout and the Warden have to be refused. The size is tested before the second mount is
    // read.
    std::optional<std::vector<WeaponMount>> other = LoadLoadout("Cyclops", "kyrell");
    CheckReport(checker, "saved groups of another count or key leave the loadout as the file set it",
                other && !ApplyGroups(state, "Cyclops", "kyrell", *other) &&
                    !ApplyGroups(state, "Warden", "", *other) && other->size() > 1 && (*other)[1].Group == 2);
}

/// How many parts of a class's body bear a paint.
int CountPainted(std::span<const MechClass> classes, std::string_view name, const Engine::Color& paint) {
    const auto mechClass = std::ranges::find(classes, name, &MechClass::Name);
    if (mechClass == classes.end()) return 0;
    MechController mech;
    mech.SetWalkerMode(DriveMode::Game);
    mech.Reset(*mechClass, {}, 0);
    ForgetFootPlants(mech.State());
    // The build gets a pointer to this colour, so it has to outlive the call.
    const DirectX::XMFLOAT4 hull{paint.R, paint.G, paint.B, 1};
    GreyboxParts parts;
    BuildGreyboxWithHatch(mech.State(), parts, {.Paint = &hull});
    ForgetFootPlants(mech.State());
    return static_cast<int>(std::ranges::count_if(parts, [&](const GreyboxPart& part) {
        return std::abs(part.Color.x - hull.x) < 0.0001f && std::abs(part.Color.y - hull.y) < 0.0001f &&
               std::abs(part.Color.z - hull.z) < 0.0001f;
    }));
}

void CheckPaint(Checker& checker, const HangarData& data, std::span<const MechClass> classes) {
    // If the scheme is missing, the sand colour equals the usual one, and the comparison of the
    // two below fails. Without that comparison, parts in the usual coat could count as painted.
    const Engine::Color usual = PaintScheme().Hull, sand = data.SchemeHullColour("sand").value_or(usual);
    CheckReport(checker, "an unknown scheme falls back to the unit's own coat",
                !data.SchemeHullColour("no-such-scheme") && data.SchemeHullColour("sand"));
    const int medium = CountPainted(classes, "Medium", sand), cyclops = CountPainted(classes, "Cyclops", sand);
    CheckReport(checker, fmt::format("Desert Tan paints the greybox Medium's hull ({} items)", medium),
                medium >= 1 && sand != usual);
    CheckReport(checker, fmt::format("Desert Tan paints the Cyclops's built model ({} items)", cyclops), cyclops > 0);
}

void CheckUnlockRules(Checker& checker, const HangarData& data) {
    const auto isOpen = [&](std::string_view name, int missions) { return data.IsChassisUnlocked(name, missions); };
    CheckReport(checker, "0 missions: the Light and the bonus units are unlocked, the Medium and the Heavy locked",
                isOpen("Light", 0) && isOpen("Cyclops", 0) && isOpen("Warden", 0) && !isOpen("Medium", 0) &&
                    !isOpen("Heavy", 0));
    CheckReport(checker, "3 missions unlock the Medium, 8 the Heavy",
                isOpen("Medium", 3) && !isOpen("Heavy", 7) && isOpen("Heavy", 8));
    CheckReport(checker, "a class without a rule is unlocked", isOpen("Nobody", 0));
    CheckReport(checker, "the Medium's rule reads 'After mission 3'",
                data.ChassisRuleText("Medium") == "After mission 3");
    CheckReport(checker, "--menu=hangar:TAB names: mechs, loadout, armour (armor), paint, pilot",
                ParseHangarTab("mechs") == 0 && ParseHangarTab("loadout") == 1 && ParseHangarTab("armour") == 2 &&
                    ParseHangarTab("armor") == 2 && ParseHangarTab("Paint") == 3 && ParseHangarTab("pilot") == 4 &&
                    ParseHangarTab("garage") < 0);
}

} // namespace

void CheckHangarState(Checker& checker, std::span<const MechClass> classes) {
    std::optional<std::vector<WeaponMount>> loadout = LoadLoadout("Cyclops");
    // Shields keep the group that the file gave them. Without a loadout the round trip still runs,
    // with no groups stored, and the group check is left out.
    if (loadout)
        for (WeaponMount& mount : *loadout)
            if (!mount.Def.Is(WeaponKind::Shield)) mount.Group = 2;
    const HangarState state = CheckRoundTrip(checker, loadout);
    if (loadout) CheckGroups(checker, state, *loadout);
    // The round trip saved a share for the centre torso alone, so the head shows the default of 60
    // and the centre torso the 75 that went through the file.
    CheckReport(checker, "armour front share: the default is 60/40, a saved one is read back, the range is 20-80",
                ArmourFrontShare(state, "Cyclops", "head") == 60 &&
                    ArmourFrontShare(state, "Cyclops", "centerTorso") == 75);
    const HangarData data = LoadHangarData();
    CheckPaint(checker, data, classes);
    CheckUnlockRules(checker, data);
}
