#pragma once

#include "UI/DrawList.h"

#include "Platform/Math/DirectXMath.h"

#include <string_view>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI

/// Shows what has just happened, centred below `top` and no wider than `width`, in pixels. Gives the place that it
/// took.
Engine::UI::Rect DrawStatusLine(std::string_view text, const DirectX::XMFLOAT2& top, float width,
                                Engine::UI::PaintContext& context, Engine::UI::TextCache& texts);
