/*
 * Turns a loadout file into the weapon mounts of a mech. LoadLoadout picks the variant's file or
 * else the class's, parses it and passes each usable entry to AddMount, which loads the weapon's
 * own definition. A file that can't be parsed or has no list gives no loadout at all, while a bad
 * entry costs only itself. The Cyclops and Bulwark loadouts take the same path; the default one is
 * built in code.
 */
#include "Mech/Loadout.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Paths.h"

#include <fmt/format.h>

#include <cmath>

using Engine::JsonValue;

namespace {

constexpr struct {
    std::string_view Name;
    int Section;
} kMountNames[] = {
    {"Head", MechSection::Head},           {"CenterTorso", MechSection::CenterTorso},
    {"LeftTorso", MechSection::LeftTorso}, {"RightTorso", MechSection::RightTorso},
    {"LeftArm", MechSection::LeftArm},     {"RightArm", MechSection::RightArm},
};

// The match is exact, case included: "RightArm" is found, "rightarm" is not. The table has no row
// for the legs, so a file can't mount a weapon there.
std::optional<int> ParseMountName(std::string_view name) {
    for (const auto& mount : kMountNames)
        if (mount.Name == name) return mount.Section;
    return std::nullopt;
}

// Makes a failed load an empty list, so its callers can't tell a missing file from one without
// mounts.
std::vector<WeaponMount> LoadoutOrNone(std::string_view className) {
    return LoadLoadout(className).value_or(std::vector<WeaponMount>{});
}

} // namespace

void AddMount(std::vector<WeaponMount>& mounts, std::string_view weapon, int section, int group) {
    // The definition loads before the vector grows, so a failure leaves the mounts as they were.
    std::optional<WeaponDef> def = LoadWeaponDef(weapon);
    if (!def) return;
    WeaponMount& mount = mounts.emplace_back();
    mount.Def = std::move(*def);
    mount.Slot = section;
    mount.Group = group;
}

std::filesystem::path LoadoutPath(std::string_view className, std::string_view variant) {
    return Engine::FindAssetPath(variant.empty() ? fmt::format("Loadouts/{}.json", className)
                                                 : fmt::format("Loadouts/{}.{}.json", className, variant));
}

bool LoadoutExists(std::string_view className, std::string_view variant) {
    return !LoadoutPath(className, variant).empty();
}

std::optional<std::vector<WeaponMount>> LoadLoadout(std::string_view className, std::string_view variant) {
    std::filesystem::path file = variant.empty() ? std::filesystem::path() : LoadoutPath(className, variant);
    // The fallback asks only whether a path was found for the variant. A variant file that is
    // there but can't be parsed gives nothing, not the class's own loadout.
    const bool fromVariant = !file.empty();
    if (!fromVariant) file = LoadoutPath(className);
    if (file.empty()) return std::nullopt;

    const std::string path = Engine::ToUtf8(file);
    const auto fail = [&path](std::string_view reason) {
        ErrorGame("Loadout {}: {}", path, reason);
        return std::nullopt;
    };
    const std::optional<std::string> text = Engine::ReadFile(file);
    if (!text) return fail("can't be read");
    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    if (!root) return fail(error);
    const JsonValue* list = root->Find("mounts");
    if (!list || !list->IsArray()) return fail("no \"mounts\" list");

    std::vector<WeaponMount> mounts;
    for (const JsonValue& element : list->AsArray()) {
        const JsonValue* weapon = element.Find("weapon");
        const JsonValue* mount = element.Find("mount");
        const std::optional<int> section = mount ? ParseMountName(mount->AsString()) : std::nullopt;
        if (!weapon || !section) {
            // Called for its message alone: the returned nullopt is dropped and the loop goes on.
            fail("a mount needs a \"weapon\" and a \"mount\" (RightArm, LeftArm, Head, ...)");
            continue;
        }
        const JsonValue* group = element.Find("group");
        // A group of 1.6 becomes 2, and an entry without a group goes to group 1.
        AddMount(mounts, weapon->AsString(), *section,
                 group ? Engine::SaturateToInt(std::round(group->AsNumber())) : 1);
    }

    if (fromVariant)
        LogGame("Loadout for the {} ({}): {} mounts", className, variant, mounts.size());
    else
        LogGame("Loadout for the {}: {} mounts", className, mounts.size());
    return mounts;
}

std::vector<WeaponMount> DefaultLoadout() {
    std::vector<WeaponMount> mounts;
    AddMount(mounts, "Cannon", MechSection::RightArm, 1);
    AddMount(mounts, "Laser", MechSection::LeftArm, 2);
    return mounts;
}

std::vector<WeaponMount> CyclopsLoadout() {
    return LoadoutOrNone("Cyclops");
}
std::vector<WeaponMount> BulwarkLoadout() {
    return LoadoutOrNone("Bulwark");
}
