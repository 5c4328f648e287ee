#pragma once

#include "Controls/GameOptions.h"

#include <span>
#include <string>
#include <string_view>

/// Reads the process's arguments. Values that make no sense are reported and left at their defaults.
GameOptions ParseGameCommandLine();
GameOptions ParseGameCommandLine(std::span<const std::string> arguments);

/// Every option of the game, so that the engine doesn't warn of them.
std::span<const std::string_view> GameOptionNames();
/// A line of help for each.
std::string DescribeGameOptions();
