#pragma once

#include "Mech/WeaponDef.h"

#include <string>
#include <string_view>

// How the hangar speaks of weapons and sections.

/// "Centre torso", of a MechSection.
std::string_view SectionLabel(int section);
/// All that counts in a line: "Shell · 120 damage · 14 heat/shot · ..."
std::string DescribeWeapon(const WeaponDef& weapon);
/// "1 slot", "2 slots"
std::string CountOf(int count, std::string_view noun);
