/*
 * Offers the game's demo fights as benchmark tests and plays them in fixed steps. LoadTest
 * prepares a copy of the player's options, resets the step count and starts the scene; UpdateTest
 * turns elapsed time into demo steps; End drops the copy, after which GetOptions returns the
 * player's own again.
 */
#include "App/BenchmarkScenes.h"

#include "Menus/Lobby.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::BenchmarkTest;
using Engine::RenderOptions;

namespace {

struct Scene {
    const char *Id, *Label, *Description, *Map;
    int Enemies;
    float DemoTime; ///< Each begins with the shot of the script that shows most of it.
};

// The ladder has to stay last, because ListTests attaches the steps to the last test.
constexpr Scene kScenes[] = {
    {"range", "Proving ground", "One mech at work on the open range: what the game costs at rest.", "ProvingGround", 0,
     33},
    {"battle", "Battle", "Three enemies at once: pilots, shots, smoke and wrecks below the lighthouse.", "LanternHill",
     3, 33},
    {"rain", "Rain at the docks", "A fight in heavy rain, over wet ground that mirrors the lamps.", "AnchorageRain", 2,
     33},
    {"ladder", "Feature ladder", "The proving ground again, bare at first: each step adds one part of the picture.",
     "ProvingGround", 0, 33},
};

/// A part of the picture that the ladder adds.
struct Feature {
    const char* Name;
    void (*Set)(RenderOptions& options, bool on);
};

// The order is the order of the ladder, and the names become its steps. The first entry changes
// nothing: the picture is bare because the others are off.
constexpr Feature kLadder[] = {
    {"Bare picture", [](RenderOptions&, bool) {}},
    {"Sun shadows", [](RenderOptions& options, bool on) { options.ShadowMaps = options.RaytracedShadows = on; }},
    {"Lamp shadows", [](RenderOptions& options, bool on) { options.LocalShadowLights = on ? 16 : 0; }},
    {"Ambient occlusion", [](RenderOptions& options, bool on) { options.Ssao = options.AmbientOcclusion = on; }},
    {"Reflections",
     [](RenderOptions& options, bool on) {
         options.Ssr = options.ReflectionProbes = options.RaytracedReflections = options.GlossyReflections = on;
     }},
    {"Indirect light",
     [](RenderOptions& options, bool on) { options.IrradianceProbes = options.GlobalIllumination = on; }},
    {"Picture effects", [](RenderOptions& options, bool on) { options.Taa = options.Bloom = options.MotionBlur = on; }},
};

/// The player's picture, without what would hide the cost of a scene.
RenderOptions MeasuredOptions(RenderOptions options) {
    // Dynamic resolution would trade sharpness for speed and vsync would cap the frame rate;
    // either would level out the differences to be measured.
    options.DynamicResolution = options.Vsync = false;
    return options;
}

} // namespace

std::vector<BenchmarkTest> BenchmarkScenes::ListTests() {
    std::vector<BenchmarkTest> tests;
    for (const Scene& scene : kScenes) tests.push_back({scene.Id, scene.Label, scene.Description});
    for (const Feature& feature : kLadder) tests.back().Steps.emplace_back(feature.Name);
    return tests;
}

void BenchmarkScenes::LoadTest(const BenchmarkTest& test, int step) {
    // Expects an id that ListTests gave out.
    const Scene& scene = *std::ranges::find(kScenes, test.Id, &Scene::Id);
    m_Options = MeasuredOptions(m_Stage.Options);
    // A negative step leaves the player's features alone. Step 2 switches the first three entries
    // on and all later ones off, so no step depends on the one before.
    for (int feature = 0; step >= 0 && feature < static_cast<int>(std::size(kLadder)); ++feature)
        kLadder[feature].Set(*m_Options, feature <= step);
    m_StepsPlayed = 0;
    m_Stage.Load(scene.Map, scene.Enemies, scene.DemoTime);
}

void BenchmarkScenes::UpdateTest(const BenchmarkTest&, int, float time, float frameTime) {
    // Counts the whole demo steps due by the end of this frame from the total time, so rounding
    // doesn't add up. With steps of 0.02 s, a time of 0.09 s and a frame of 0.02 s, 5.5 becomes 5;
    // if 4 were played, one more follows.
    const int due = static_cast<int>((time + frameTime) / Lobby::kDemoStep);
    m_Stage.Play(std::max(due - m_StepsPlayed, 0));
    // The count doesn't fall, so a smaller time can't play steps twice.
    m_StepsPlayed = std::max(due, m_StepsPlayed);
}

void BenchmarkScenes::End(bool quits) {
    m_Options.reset();
    if (!quits) m_Stage.Leave();
}

std::string BenchmarkScenes::DescribeSettings() {
    // Describes the player's settings as measured, without the ladder's changes.
    return fmt::format("{} preset; {}", m_Stage.DescribePreset(),
                       DescribeRenderOptions(MeasuredOptions(m_Stage.Options)));
}
