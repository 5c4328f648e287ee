#pragma once

#include "Mech/WeaponMount.h"

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

/// Assets/Loadouts/<class>.<variant>.json, without a variant <class>.json; empty when there is none.
std::filesystem::path LoadoutPath(std::string_view className, std::string_view variant = {});
bool LoadoutExists(std::string_view className, std::string_view variant = {});

/// The mounts of a class's loadout file, of its variant when there is one. Nothing without a readable file.
std::optional<std::vector<WeaponMount>> LoadLoadout(std::string_view className, std::string_view variant = {});

/// Adds a weapon when its file loads; the loader reports when it doesn't.
void AddMount(std::vector<WeaponMount>& mounts, std::string_view weapon, int section, int group);

/// What a mech carries when nothing else chooses: a cannon in the right arm, a laser in the left.
std::vector<WeaponMount> DefaultLoadout();
std::vector<WeaponMount> CyclopsLoadout();
std::vector<WeaponMount> BulwarkLoadout();
