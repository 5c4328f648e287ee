#pragma once

#include "Controls/GameSettings.h"
#include "Mech/WeaponMount.h"

#include <span>
#include <string>
#include <string_view>

// What the hangar remembers of a class's weapons and armour. The fire groups belong to one loadout of the class: its
// variant is that of the control profile, empty for the class's own.

/// "Cyclops", or "Cyclops.kyrell".
std::string HangarGroupsKey(std::string_view className, std::string_view variant);
/// Gives the mounts their saved groups; shields keep theirs. False, and nothing changed, when none are saved for just
/// these mounts.
bool ApplyGroups(const HangarState& state, std::string_view className, std::string_view variant,
                 std::span<WeaponMount> mounts);
void StoreGroups(HangarState& state, std::string_view className, std::string_view variant,
                 std::span<const WeaponMount> mounts);

/// Percent of a section's armour that is on its front; the rest is on its back.
int ArmourFrontShare(const HangarState& state, const std::string& className, const std::string& section);
inline constexpr int kMinFrontShare = 20, kMaxFrontShare = 80, kUsualFrontShare = 60;
