#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace Engine {

/// A water drop on a camera's lens. Positions are 0..1 over the picture, y downward; lengths in picture heights.
struct LensDrop {
    float X = 0, Y = 0;
    float Radius = 0;
    float VelocityX = 0, VelocityY = 0; ///< Only the direction counts.
    float Trail = 0;                    ///< Length of the wet trail behind a running drop.
    float Opacity = 0;
    bool Running = false;
    bool Variant = false; ///< A bead: the drop's second look.
};

/// Mud on the lens, or what a wiper left of it.
struct LensSplat {
    float X = 0, Y = 0;
    float Size = 0;
    float Opacity = 0;
    float Drip = 0; ///< How far it has run down.
    bool Smeared = false;
    float Shape = 0; ///< Chooses the outline.
};

struct LensBuildStats {
    static constexpr std::uint32_t kMostTileEntries = 16384;

    std::uint32_t Drops = 0, Splats = 0;
    std::uint32_t TileEntries = 0, DroppedTileEntries = 0;
    std::uint32_t Words = 0;
};

/// What fouls one camera's lens this frame, and the faults of its picture.
struct LensLayers {
    float Strength = 1; ///< Of drops, splats, frost and fog; 0 turns them off.
    std::vector<LensDrop> Drops;
    std::vector<LensSplat> Splats;
    std::uint32_t FrostColumns = 0, FrostRows = 0;
    std::vector<float> Frost; ///< Cover of each cell 0..1, row by row.
    float Fog = 0;
    /// Where the camera's picture stands in the target; drops bend nothing from outside it into view.
    float PictureLeft = 0, PictureTop = 0, PictureRight = 1, PictureBottom = 1;
    float GlassDistance = 0; ///< Metres. What is nearer stands before the lens and stays clean; 0: nothing does.

    float EffectA = 0;            ///< Static.
    bool EffectSwitchA = false;   ///< No signal.
    float EffectB = 0;            ///< Dazzle.
    float EffectC = 0;            ///< Whiteout.
    bool EffectSwitchB = false;   ///< Monochrome.
    float EffectD = 0;            ///< Darkening.
    float EffectValue = 0;        ///< Clock of the effects, seconds.
    std::uint32_t EffectWord = 0; ///< Seed of the effects.

    /// Whether anything would be drawn.
    bool HasAny() const;
    /// Packs the record for the shader; false when there is nothing to draw at this quality (0..3).
    bool BuildItems(std::uint32_t quality, std::uint32_t width, std::uint32_t height, float exposure,
                    std::vector<std::uint32_t>& words, LensBuildStats* stats = nullptr) const;
};

/// 0 for a value that isn't finite, else the value within 0..1.
float SaturateFinite(float value);

/// "off", "low", "medium", "high" in any case, or a digit 0 to 3.
std::optional<std::uint32_t> ParseLensQuality(std::string_view text);

} // namespace Engine
