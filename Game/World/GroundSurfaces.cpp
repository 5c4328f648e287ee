#include "World/GroundSurfaces.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Mech/MechClass.h"

#include <algorithm>
#include <cmath>

namespace {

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
    if (slope <= 20 || mechClass.MaxSlope <= 20) return base * slope / 20;
    const float steepness = std::min(1.0f, (slope - 20) / (mechClass.MaxSlope - 20));
    return base + steepness * (std::max(base, mechClass.SlopeUphillMax) - base);
}

void ClimbSlope(GroundFactors& factors, const MechClass& mechClass, float slope) {
    const float grip = 2 - std::clamp(factors.Traction, 0.0f, 1.0f);
    const float loss = std::min(0.9f, grip * std::clamp(UphillLoss(mechClass, slope), 0.0f, 0.9f));
    factors.Speed *= 1 - loss;
    factors.Acceleration *= 1 - loss;
    factors.ClimbHeat = std::max(0.0f, mechClass.SlopeClimbHeat) *
                        std::clamp((slope - 10) / std::max(1.0f, mechClass.MaxSlope - 10), 0.0f, 1.0f);
}

void DescendSlope(GroundFactors& factors, const GroundSurface& surface, const MechClass& mechClass, float slope) {
    const float steep = std::min(std::max(1.0f, mechClass.MaxSlope), -slope);
    factors.Speed *= 1 + std::max(0.0f, mechClass.SlopeDownhill) * std::min(1.0f, steep / 20);
    const float slip = std::clamp(std::max(0.0f, mechClass.SlopeDownhillGrip) * steep / 20, 0.0f, 0.6f);
    factors.Traction *= 1 - slip;
    factors.Turn *= 1 - slip / 2;
    if (steep > 15 && surface.Traction < 0.9f)
        factors.StumbleChance += std::clamp((steep - 15) / std::max(1.0f, mechClass.MaxSlope - 15), 0.0f, 1.0f) * 0.1f *
                                 (1 - surface.Traction);
}

} // namespace

std::vector<GroundSurface> StandardSurfaces() {
    return {
        {},
        {"dirt", "DIRT", 0.95f, 0.95f, 0.9f, 1, 0.8f, 0, 0.9f, 0.2f, 0, 0.15f, "FootstepDirt", "Footstep Dust"},
        {"sand", "SAND", 0.8f, 0.7f, 0.75f, 0.9f, 0.7f, 0, 0.8f, 0.6f, 0, 0.05f, "FootstepSand", "Footstep Sand"},
        {"mud", "MUD", 0.65f, 0.5f, 0.5f, 0.8f, 0.9f, 0.5f, 1.3f, 1, 0, 0.15f, "FootstepMud", "Footstep Mud"},
        {"water", "WATER", 0.75f, 0.7f, 0.7f, 0.9f, 1.2f, 3, 0.9f, 0.4f, 0, 0, "FootstepWater", "Footstep Splash"},
        {"snow", "SNOW", 0.85f, 0.6f, 0.35f, 0.9f, 0.6f, 1, 1, 0.3f, 0, 0, "FootstepSand", "Footstep Snow"},
        {"rubble", "DEBRIS", 0.85f, 0.85f, 0.8f, 0.85f, 1.4f, 0, 1.2f, 0.3f, 0.08f, 0, "FootstepRubble",
         "Footstep Rubble"},
    };
}

const std::vector<GroundSurface>& Surfaces() {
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
    using enum Engine::LogLevel;
    std::vector<GroundSurface>& surfaces = Table();
    surfaces = StandardSurfaces();

    const std::filesystem::path path = Engine::FindAssetPath("World/Surfaces.json");
    if (path.empty())
        return Engine::Log(Info, Engine::LogCategory::Game,
                           "No Assets/World/Surfaces.json: the ground surfaces are the design's");

    std::string error;
    const std::optional<Engine::JsonValue> root =
        Engine::JsonValue::Parse(Engine::ReadFile(path).value_or(std::string()), &error);
    const Engine::JsonValue* list = root ? root->Find("surfaces") : nullptr;
    if (!list || !list->IsArray())
        return Engine::Log(Error, Engine::LogCategory::Game, "{} has no \"surfaces\" list{}", Engine::ToUtf8(path),
                           root ? std::string() : ": " + error);

    for (const Engine::JsonValue& entry : list->AsArray()) {
        const Engine::JsonValue* name = entry.Find("name");
        if (!name || !name->IsString()) continue;
        const int index = FindIn(surfaces, name->AsString(), static_cast<int>(surfaces.size()));
        if (index == static_cast<int>(surfaces.size())) surfaces.emplace_back();
        ReadSurface(entry, surfaces[static_cast<std::size_t>(index)]);
    }
}

float WeightedSurfaceFactor(float factor, float sink, const MechClass& mechClass) {
    if (factor == 1 || sink <= 0) return factor;
    const float load = std::max(0.05f, mechClass.GroundPressure) * mechClass.Mass / 75;
    return std::max(0.05f, 1 - std::pow(std::max(0.01f, load), sink) * (1 - factor));
}

GroundFactors SurfaceFactors(const GroundSurface& surface, const MechClass& mechClass, float slope, float rain) {
    const auto weighted = [&](float factor) { return WeightedSurfaceFactor(factor, surface.Sink, mechClass); };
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
    if (slope > 0) ClimbSlope(factors, mechClass, slope);
    if (slope < 0) DescendSlope(factors, surface, mechClass, slope);
    return factors;
}
