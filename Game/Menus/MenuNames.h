#pragma once

#include "Controls/GameOptions.h"

#include <optional>
#include <string_view>

// The names by which files and the command line call the pages of the menus.

/// The options page of a name in any letter case, such as "audio"; -1 when there is none.
int ParseOptionsTab(std::string_view name);
std::string_view OptionsTabName(int tab);
/// The hangar page of a name in any letter case, such as "loadout"; -1 when there is none.
int ParseHangarTab(std::string_view name);
std::string_view HangarTabName(int tab);
/// 0 "xbox", 1 "playstation", 2 "generic", in any letter case.
std::optional<int> ParsePadStyle(std::string_view text);

/// Within the turntable's limits.
HangarView ClampHangarView(HangarView view);
