#pragma once

#include "Tools/FrameStats.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace Engine {

/// The height of a graph in milliseconds: a round number with room over nearly all values, so that a single long frame
/// doesn't flatten the rest.
float GraphScale(std::vector<float> values, float minimum);

/// The history as lines: whole frames, the processor and the GPU.
void DrawFrameGraph(const FrameStats& stats, float height);

/// One part of a stacked graph; parts without a name are grey.
struct GraphSegment {
    std::string Name;
    float AverageMs = 0; ///< For the legend.
};
/// The history as stacked parts, with a legend below. `valueOf` gives a sample's time for a part.
void DrawStackedGraph(const FrameStats& stats, float height, std::span<const GraphSegment> segments,
                      const std::function<float(const FrameSample&, std::size_t)>& valueOf);

} // namespace Engine
