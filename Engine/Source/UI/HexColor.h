#pragma once

#include "UI/Color.h"

#include <optional>
#include <string_view>

namespace Engine::UI {

/// "#rgb", "#rrggbb" or "#rrggbbaa", in either case.
std::optional<Color> ParseHexColor(std::string_view text);

} // namespace Engine::UI
