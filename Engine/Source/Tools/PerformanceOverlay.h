#pragma once

#include "Renderer/FrameStatistics.h"
#include "Renderer/Renderer.h"
#include "Tools/FrameStats.h"
#include "Tools/OverlaySettings.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Engine {

/// What a program's own moving parts cost, for programs that have such.
struct GameplayFigures {
    struct Row {
        std::string Name;
        std::uint32_t Count = 0, Off = 0; ///< How many there are, and how many of them were switched off.
        float Milliseconds = 0;
        std::string Detail;
        float DetailValue = 0;
    };

    std::size_t Behaviours = 0, Disabled = 0;
    float FrameMs = 0, MaxMs = 0;
    std::string Status;
    std::uint32_t Reloads = 0;
    float LastReloadMs = 0;
    std::vector<Row> Rows; ///< The first eight are shown.
};

/// How a program's network goes, for programs that have one.
struct NetworkFigures {
    bool Connected = false;
    std::string Role, Peer;
    std::uint32_t Players = 0;
    float PingMs = 0, Loss = 0; ///< The loss is a fraction.
    float InKbits = 0, OutKbits = 0;
    std::uint32_t SnapshotBytes = 0; ///< 0 for who only receives.
    std::uint32_t Objects = 0, WaitingObjects = 0;
    float BehindMs = 0;
    std::uint32_t Corrections = 0;
    float LastCorrectionCm = 0;
    std::string Simulating; ///< A bad network that is being tried out; may be empty.
};

/// What the overlay shows beside the frame's times.
struct OverlayInfo {
    FrameStatistics Frame;
    MemoryStatistics Memory;
    VideoMemory Video;
    bool Vsync = false;
    float FrameRateCap = 0;              ///< 0: none.
    float LeftInset = 0, RightInset = 0; ///< Pixels at the sides that the overlay keeps clear.
    std::optional<GameplayFigures> Gameplay;
    std::optional<NetworkFigures> Network;
};

/// A small window in a corner of the screen with the frame rate, where the time goes, and what the renderer does. Draw
/// it in the look of ThemedWindows.
void DrawPerformanceOverlay(const FrameStats& stats, const OverlaySettings& settings, const OverlayInfo& info);
/// Pixels that it takes from its side of the screen.
float PerformanceOverlayWidth();

} // namespace Engine
