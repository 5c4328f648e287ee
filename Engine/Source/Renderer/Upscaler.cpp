/*
 * Decides which upscaler a frame gets and where the built-in temporal one moves the camera.
 * SelectUpscaler looks up entries by Id, falls back to a built-in one when the requested one can't
 * serve, and gathers the reasons as text. It keeps no state, so equal arguments give equal
 * choices.
 */
#include "Renderer/Upscaler.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace Engine {

namespace {

/// The digits of a number mirrored behind the point: 0..1, evenly spread for successive numbers.
float RadicalInverse(std::uint32_t value, std::uint32_t base) {
    // Number 6 in base 2 is 110, mirrored 0.011, which makes 0.375.
    float result = 0, digit = 1 / static_cast<float>(base);
    for (; value; value /= base, digit /= static_cast<float>(base)) result += static_cast<float>(value % base) * digit;
    return result;
}

} // namespace

std::vector<UpscalerEntry> BuiltInUpscalers() {
    UpscalerEntry temporal, spatial;
    temporal.Id = "temporal";
    temporal.DisplayName = "Temporal (built-in)";
    temporal.Temporal = temporal.AntiAliasesAtNative = temporal.ReservedFlag = true;
    spatial.Id = "spatial";
    spatial.DisplayName = "Spatial (built-in)";
    return {temporal, spatial};
}

UpscalerChoice SelectUpscaler(std::span<const UpscalerEntry> entries, const std::string& requested, bool taa,
                              bool upscaling, float scale) {
    const auto find = [&](const std::string& id) {
        const auto found = std::find_if(entries.begin(), entries.end(), [&](const auto& e) { return e.Id == id; });
        // A missing Id gives the number of entries, which the tests below take as "not found".
        return static_cast<std::uint32_t>(found - entries.begin());
    };
    const auto count = static_cast<std::uint32_t>(entries.size());
    const std::uint32_t temporal = find("temporal"), spatial = find("spatial"), wanted = find(requested);
    const std::uint32_t first = wanted < count ? wanted : temporal;
    UpscalerChoice choice{false, count, {}};
    const auto addReason = [&choice](std::string reason) {
        choice.Reason += (choice.Reason.empty() ? "" : ", ") + reason;
    };
    if (wanted == count && !requested.empty()) addReason(fmt::format("'{}' isn't loaded", requested));

    if (!upscaling) {
        // At native size only anti-aliasing is left to do, so without TAA the index stays at count
        // and nothing is used.
        if (taa) choice.Index = first < count && entries[first].AntiAliasesAtNative ? first : temporal;
    } else if (first < count) {
        const UpscalerEntry& entry = entries[first];
        choice.Index = first;
        if (entry.Temporal && !taa) {
            if (first != temporal) addReason(fmt::format("'{}' needs TAA", entry.Id));
            choice.Index = spatial;
        } else if (scale < entry.MinScale - 0.001f || scale > entry.MaxScale + 0.001f) {
            addReason(fmt::format("'{}' handles {:.0f}-{:.0f}%, not {:.0f}%", entry.Id, 100 * entry.MinScale,
                                  100 * entry.MaxScale, 100 * scale));
            choice.Index = taa ? temporal : spatial;
        }
    }
    choice.InUse = choice.Index < count;
    return choice;
}

DirectX::XMFLOAT2 TemporalJitter(std::uint32_t frame, float outputOverRender) {
    // A ratio of 1.5 gives 8 * 2.25 = 18 frames; 1 gives 8, and 2 reaches the limit of 32.
    const float phases = std::ceil(8 * outputOverRender * outputOverRender);
    const auto count = static_cast<std::uint32_t>(std::clamp(phases, 8.0f, 32.0f));
    // Counting starts at 1, since 0 would put both offsets at -0.5.
    const std::uint32_t index = frame % count + 1;
    return {RadicalInverse(index, 2) - 0.5f, RadicalInverse(index, 3) - 0.5f};
}

} // namespace Engine
