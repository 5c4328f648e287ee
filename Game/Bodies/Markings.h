#pragma once

#include "Mech/WeaponMount.h"

#include <filesystem>
#include <span>
#include <string_view>
#include <vector>

namespace Engine {
struct Decal;
}
struct MechState;
class MechHealth;

/// Stencils a mech's number, and its faction's emblem where there is a picture of it, on armour and shields.
void AppendMarkings(std::vector<Engine::Decal>& decals, const MechState& mech, const MechHealth* health,
                    std::span<const WeaponMount> weapons, int number, std::string_view faction);
/// Looks for the emblem again, now that its file has changed. False when it wasn't missing.
bool RetryMissingEmblem(const std::filesystem::path& file);
