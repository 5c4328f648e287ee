/*
 * Keeps the table of ground surfaces and turns a surface, a mech class, a slope and the rain into
 * the factors that change a mech's movement. The table fills itself at the first question, with
 * the built-in list and then the changes and additions from a JSON file. Positions in it serve as
 * ids, so loading changes entries in place or appends them. For the factors, the mech's load
 * weights the surface first and the slope then works on that result. Loading again replaces the
 * entries, so references into the table must not be kept across it.
 */
#include "World/GroundSurfaces.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Mech/MechClass.h"

#include <algorithm>
#include <cmath>

namespace {

// Ties a JSON key to the member it fills, so that one loop reads the numbers. A numeric member
// without a row here can't be set from the file.
struct SurfaceNumber {
    const char* Key;
    float GroundSurface::*Member;
};
constexpr SurfaceNumber kNumbers[] = {
    {"speed", &GroundSurface::Speed},     {"accel", &GroundSurface::Accel}, {"traction", &GroundSurface::Traction},
    {"turn", &GroundSurface::Turn},       {"noise", &GroundSurface::Noise}, {"cooling", &GroundSurface::Cooling},
    {"landing", &GroundSurface::Landing}, {"sink", &GroundSurface::Sink},   {"stumble", &GroundSurface::Stumble},
    {"wet", &GroundSurface::Wet},
};

std::vector<GroundSurface>& Table() {
    static std::vector<GroundSurface> s_Surfaces;
    return s_Surfaces;
}

// The first match wins. It takes the list as an argument and can return any fallback, which lets
// LoadSurfaces pass the list's size to mean "not there yet".
int FindIn(const std::vector<GroundSurface>& surfaces, std::string_view name, int fallback) {
    const auto found = std::find_if(surfaces.begin(), surfaces.end(), [&](const GroundSurface& surface) {
        return Engine::EqualsIgnoringCase(surface.Name, name);
    });
    return found == surfaces.end() ? fallback : static_cast<int>(found - surfaces.begin());
}

void ReadSurface(const Engine::JsonValue& object, GroundSurface& surface) {
    Engine::GetJsonString(object, "name", surface.Name);
    Engine::GetJsonString(object, "label", surface.Label);
    for (const SurfaceNumber& number : kNumbers) Engine::GetJsonFloat(object, number.Key, surface.*number.Member);
    Engine::GetJsonString(object, "footstep", surface.Footstep);
    Engine::GetJsonString(object, "dust", surface.Dust);
}

/// Steeper than 20 degrees the loss grows from the class's usual share towards its largest.
float UphillLoss(const MechClass& mechClass, float slope) {
    const float base = std::max(0.0f, mechClass.SlopeUphill);
    // Up to 20 degrees the loss is proportional: a base of 0.2 costs 0.1 at 10 degrees. A class
    // whose MaxSlope is 20 or less stays on this line, which also keeps the division below away
    // from zero.
    if (slope <= 20 || mechClass.MaxSlope <= 20) return base * slope / 20;
    const float steepness = std::min(1.0f, (slope - 20) / (mechClass.MaxSlope - 20));
    // With a base of 0.2, a largest loss of 0.6 and a MaxSlope of 40, 30 degrees is halfway and
    // costs 0.4. A largest loss below the base counts as the base.
    return base + steepness * (std::max(base, mechClass.SlopeUphillMax) - base);
}

void ClimbSlope(GroundFactors& factors, const MechClass& mechClass, float slope) {
    // Poor traction raises the loss, up to double at none. A loss of 0.2 at traction 0.5 becomes
    // 1.5 * 0.2 = 0.3. The cap of 0.9 leaves at least a tenth of the speed.
    const float grip = 2 - std::clamp(factors.Traction, 0.0f, 1.0f);
    const float loss = std::min(0.9f, grip * std::clamp(UphillLoss(mechClass, slope), 0.0f, 0.9f));
    factors.Speed *= 1 - loss;
    factors.Acceleration *= 1 - loss;
    // Climbing heats from 10 degrees on and reaches its full rate at MaxSlope.
    factors.ClimbHeat = std::max(0.0f, mechClass.SlopeClimbHeat) *
                        std::clamp((slope - 10) / std::max(1.0f, mechClass.MaxSlope - 10), 0.0f, 1.0f);
}

void DescendSlope(GroundFactors& factors, const GroundSurface& surface, const MechClass& mechClass, float slope) {
    // The slope is negative here; steep is its size, held to what the class can climb.
    const float steep = std::min(std::max(1.0f, mechClass.MaxSlope), -slope);
    factors.Speed *= 1 + std::max(0.0f, mechClass.SlopeDownhill) * std::min(1.0f, steep / 20);
    // The speed gain stops growing at 20 degrees, but the slip goes on to its cap of 0.6. A grip
    // loss of 0.3 at 20 degrees leaves 0.7 of the traction and 0.85 of the turning.
    const float slip = std::clamp(std::max(0.0f, mechClass.SlopeDownhillGrip) * steep / 20, 0.0f, 0.6f);
    factors.Traction *= 1 - slip;
    factors.Turn *= 1 - slip / 2;
    // This looks at the surface's own traction, without load, rain or slip. Traction 0.5 at 25
    // degrees with a MaxSlope of 35 adds 0.5 * 0.1 * 0.5 = 0.025.
    if (steep > 15 && surface.Traction < 0.9f)
        factors.StumbleChance += std::clamp((steep - 15) / std::max(1.0f, mechClass.MaxSlope - 15), 0.0f, 1.0f) * 0.1f *
                                 (1 - surface.Traction);
}

} // namespace

// The first entry, all defaults, is the plain ground that unknown indices and names fall back to,
// so it has to stay first.
std::vector<GroundSurface> StandardSurfaces() {
    return {
        {},
        {.Name = "dirt",
         .Label = "DIRT",
         .Speed = 0.95f,
         .Accel = 0.95f,
         .Traction = 0.9f,
         .Noise = 0.8f,
         .Landing = 0.9f,
         .Sink = 0.2f,
         .Wet = 0.15f,
         .Footstep = "FootstepDirt"},
        {.Name = "sand",
         .Label = "SAND",
         .Speed = 0.8f,
         .Accel = 0.7f,
         .Traction = 0.75f,
         .Turn = 0.9f,
         .Noise = 0.7f,
         .Landing = 0.8f,
         .Sink = 0.6f,
         .Wet = 0.05f,
         .Footstep = "FootstepSand",
         .Dust = "Footstep Sand"},
        {.Name = "mud",
         .Label = "MUD",
         .Speed = 0.65f,
         .Accel = 0.5f,
         .Traction = 0.5f,
         .Turn = 0.8f,
         .Noise = 0.9f,
         .Cooling = 0.5f,
         .Landing = 1.3f,
         .Sink = 1,
         .Wet = 0.15f,
         .Footstep = "FootstepMud",
         .Dust = "Footstep Mud"},
        {.Name = "water",
         .Label = "WATER",
         .Speed = 0.75f,
         .Accel = 0.7f,
         .Traction = 0.7f,
         .Turn = 0.9f,
         .Noise = 1.2f,
         .Cooling = 3,
         .Landing = 0.9f,
         .Sink = 0.4f,
         .Footstep = "FootstepWater",
         .Dust = "Footstep Splash"},
        {.Name = "snow",
         .Label = "SNOW",
         .Speed = 0.85f,
         .Accel = 0.6f,
         .Traction = 0.35f,
         .Turn = 0.9f,
         .Noise = 0.6f,
         .Cooling = 1,
         .Sink = 0.3f,
         .Footstep = "FootstepSand",
         .Dust = "Footstep Snow"},
        {.Name = "rubble",
         .Label = "DEBRIS",
         .Speed = 0.85f,
         .Accel = 0.85f,
         .Traction = 0.8f,
         .Turn = 0.85f,
         .Noise = 1.4f,
         .Landing = 1.2f,
         .Sink = 0.3f,
         .Stumble = 0.08f,
         .Footstep = "FootstepRubble",
         .Dust = "Footstep Rubble"},
    };
}

const std::vector<GroundSurface>& Surfaces() {
    // An empty table means not loaded yet. Loading starts from the built-in list, so this happens
    // once even when the file is absent or broken.
    if (Table().empty()) LoadSurfaces();
    return Table();
}

const GroundSurface& SurfaceAt(int index) {
    const std::vector<GroundSurface>& surfaces = Surfaces();
    const bool known = index >= 0 && index < static_cast<int>(surfaces.size());
    return surfaces[known ? static_cast<std::size_t>(index) : 0];
}

int FindSurface(std::string_view name, int fallback) {
    return FindIn(Surfaces(), name, fallback);
}

void LoadSurfaces() {
    std::vector<GroundSurface>& surfaces = Table();
    // The built-in list goes in before the file is looked at, so each early return below leaves a
    // usable table.
    surfaces = StandardSurfaces();

    const std::filesystem::path path = Engine::FindAssetPath("World/Surfaces.json");
    if (path.empty()) return LogGame("No Assets/World/Surfaces.json: the ground surfaces are the design's");

    std::string error;
    const std::optional<Engine::JsonValue> root =
        Engine::JsonValue::Parse(Engine::ReadFile(path).value_or(std::string()), &error);
    const Engine::JsonValue* list = root ? root->Find("surfaces") : nullptr;
    // A file that doesn't parse and one without the list both end here; only the first has an
    // error text to add.
    if (!list || !list->IsArray())
        return ErrorGame("{} has no \"surfaces\" list{}", Engine::ToUtf8(path), root ? std::string() : ": " + error);

    for (const Engine::JsonValue& entry : list->AsArray()) {
        const Engine::JsonValue* name = entry.Find("name");
        if (!name || !name->IsString()) continue;
        // A known name in any letter case changes that surface and keeps its index; a new name
        // starts from the defaults at the end. A name listed twice works on the same entry both
        // times.
        const int index = FindIn(surfaces, name->AsString(), static_cast<int>(surfaces.size()));
        if (index == static_cast<int>(surfaces.size())) surfaces.emplace_back();
        ReadSurface(entry, surfaces[static_cast<std::size_t>(index)]);
    }
}

// The distance from 1 is scaled by load to the power of sink. For a factor of 0.65 and a sink of
// 1, a load of 0.5 gives 0.825 and a load of 2 gives 0.3. Factors above 1 move away from 1 in the
// same way: 1.3 at a load of 2 becomes 1.6. With no sink the load doesn't matter.
float WeightedSurfaceFactor(float factor, float sink, const MechClass& mechClass) {
    if (factor == 1 || sink <= 0) return factor;
    const float load = std::max(0.05f, mechClass.GroundPressure) * mechClass.Mass / 75;
    return std::max(0.05f, 1 - std::pow(std::max(0.01f, load), sink) * (1 - factor));
}

GroundFactors SurfaceFactors(const GroundSurface& surface, const MechClass& mechClass, float slope, float rain) {
    const auto weighted = [&](float factor) { return WeightedSurfaceFactor(factor, surface.Sink, mechClass); };
    // Full rain on a surface with Wet 0.15 leaves 0.85 of its traction, so 0.5 becomes 0.425
    // before the load is counted.
    const float dry = 1 - std::clamp(surface.Wet, 0.0f, 1.0f) * std::clamp(rain, 0.0f, 1.0f);

    GroundFactors factors;
    factors.Surface = static_cast<std::uint8_t>(FindSurface(surface.Name, 0));
    factors.Speed = weighted(surface.Speed);
    factors.Acceleration = weighted(surface.Accel);
    factors.Traction = weighted(dry * surface.Traction);
    factors.Turn = weighted(surface.Turn);
    factors.Landing = weighted(surface.Landing);
    factors.Noise = surface.Noise;
    factors.Cooling = surface.Cooling;
    factors.StumbleChance = surface.Stumble;
    factors.Sink = std::max(0.0f, surface.Sink) * 0.3f;
    factors.Slope = slope;
    // The slope comes last because climbing reads the weighted, rain-reduced traction and both
    // directions multiply what is set above. Level ground changes nothing.
    if (slope > 0) ClimbSlope(factors, mechClass, slope);
    if (slope < 0) DescendSlope(factors, surface, mechClass, slope);
    return factors;
}
