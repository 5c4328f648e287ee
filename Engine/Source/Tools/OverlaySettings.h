#pragma once

#include "Core/Json.h"

namespace Engine {

/// What the performance overlay shows, and where: the "overlay" section of the settings.
struct OverlaySettings {
    bool Visible = false;
    bool ShowSummary = true, ShowFrameGraph = true, ShowGpuPasses = true, ShowCpuSections = true;
    bool ShowCounters = true, ShowMemory = true, ShowGameplay = true, ShowNetwork = true;
    int Corner = 1; ///< 0 top left, 1 top right, 2 bottom left, 3 bottom right.
    float Opacity = 0.75f;
    int HistorySeconds = 5; ///< 2, 5 or 10.
};

void ReadOverlaySettings(const JsonValue& object, OverlaySettings& settings);
JsonValue WriteOverlaySettings(const OverlaySettings& settings);

} // namespace Engine
