#pragma once

#include "Renderer/RendererSettings.h"
#include "Settings/RenderOptions.h"

namespace Engine {

class Renderer;

/// The player's options in the renderer's terms, over its current settings. The peak brightness is the display's, in
/// nits; 0 when it doesn't tell.
RendererSettings ToRendererSettings(const RenderOptions& options, const RendererSettings& current, float displayPeak);

/// Each frame: logs what changed and hands the options to the renderer.
void ApplyToRenderer(const RenderOptions& options, Renderer& renderer);

} // namespace Engine
