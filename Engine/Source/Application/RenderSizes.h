#pragma once

#include "View/SceneView.h"

#include <optional>
#include <string_view>

namespace Engine {

/// "1280x720", each side from 16 to 16384.
std::optional<RenderSize> ParseRenderSize(std::string_view text);

} // namespace Engine
