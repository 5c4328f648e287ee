/*
 * Saves and restores a loadout's fire groups under a key of class and variant, and looks up how a
 * section's armour is split.
 */
#include "Combat/HangarLoadout.h"

#include "Combat/PlayerLoadout.h"

std::string HangarGroupsKey(std::string_view className, std::string_view variant) {
    std::string key(className);
    if (!variant.empty()) key.append(".").append(variant);
    return key;
}

bool ApplyGroups(const HangarState& state, std::string_view className, std::string_view variant,
                 std::span<WeaponMount> mounts) {
    const auto saved = state.Groups.find(HangarGroupsKey(className, variant));
    return saved != state.Groups.end() && ApplySavedGroups(mounts, saved->second);
}

void StoreGroups(HangarState& state, std::string_view className, std::string_view variant,
                 std::span<const WeaponMount> mounts) {
    // Creates the entry when there is none, else it is replaced whole. The groups stand in mount
    // order, with nothing that names their mount.
    std::vector<int>& groups = state.Groups[HangarGroupsKey(className, variant)];
    groups.clear();
    for (const WeaponMount& mount : mounts) groups.push_back(mount.Group);
}

int ArmourFrontShare(const HangarState& state, const std::string& className, const std::string& section) {
    // A class or a section without an entry gets the usual share, and the lookup adds nothing to
    // the state.
    const auto sections = state.Armor.find(className);
    if (sections == state.Armor.end()) return kUsualFrontShare;
    const auto share = sections->second.find(section);
    return share == sections->second.end() ? kUsualFrontShare : share->second;
}
