#pragma once

#include "Settings/RenderOptions.h"

#include <span>
#include <variant>

namespace Engine {

/// One option: the single place that knows its names, its range and when a change of it is worth a line in the log.
struct RenderOptionField {
    using Member = std::variant<bool RenderOptions::*, int RenderOptions::*, float RenderOptions::*,
                                std::string RenderOptions::*, UpscalerQuality RenderOptions::*>;

    const char* Key;   ///< In files; null for what is never saved.
    const char* Label; ///< In the log; null for what is never told.
    /// On the command line; null for what has none or a rule of its own. "--no-bloom" turns off, "--dof" turns on,
    /// "--ssr-steps=" takes a value; for a switch that is "full".
    const char* Argument;
    Member Value;
    double Minimum = 0, Maximum = 0; ///< Equal: any value, or a rule of its own.
    bool Slider = false;             ///< Changes in many small steps: logged when it rests.
};

/// In the order of the record.
std::span<const RenderOptionField> RenderOptionFields();

/// Holds every option within its range.
void ClampRenderOptions(RenderOptions& options);

} // namespace Engine
