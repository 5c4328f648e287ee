#pragma once

#include <string>
#include <string_view>

// Things on a map name their faction in square brackets: "Tank 2 [Authority]".

/// The faction's id, or nothing.
std::string FactionTagOf(std::string_view name);
/// The name without the tag: "Tank 2".
std::string StripFactionTag(std::string_view name);
