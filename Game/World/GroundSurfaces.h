#pragma once

#include "Mech/GroundFactors.h"

#include <string>
#include <string_view>
#include <vector>

struct MechClass;

/// One kind of ground: what it does to a mech that walks on it, and how the steps sound and look.
struct GroundSurface {
    std::string Name = "hard";
    std::string Label = "CONCRETE"; ///< For the player.
    float Speed = 1, Accel = 1, Traction = 1, Turn = 1;
    float Noise = 1;   ///< Of the footsteps' loudness.
    float Cooling = 0; ///< Heat per second shed on top of the mech's own.
    float Landing = 1; ///< Of the recovery after a landing.
    float Sink = 0;    ///< 0..1; also how strongly the mech's load counts.
    float Stumble = 0; ///< Chance per running footstep.
    float Wet = 0;     ///< Share of the traction that rain takes away.
    std::string Footstep = "MechFootstep";
    std::string Dust = "Footstep Dust";

    bool operator==(const GroundSurface&) const = default;
};

/// The table of surfaces. Maps, zones and footsteps carry an index into it; 0 is plain ground.
const std::vector<GroundSurface>& Surfaces();
/// The surface of an index, plain ground outside the table.
const GroundSurface& SurfaceAt(int index);
/// The index of a name in any letter case, or the fallback.
int FindSurface(std::string_view name, int fallback);

/// Reads the table anew: the design's, changed by Assets/World/Surfaces.json.
void LoadSurfaces();
std::vector<GroundSurface> StandardSurfaces();

/// What a surface does to a class at a slope (degrees, positive uphill) in the rain (0..1).
GroundFactors SurfaceFactors(const GroundSurface& surface, const MechClass& mechClass, float slope, float rain);
/// A factor of a surface as it counts for a class: light mechs and wide feet lose less on soft ground.
float WeightedSurfaceFactor(float factor, float sink, const MechClass& mechClass);
