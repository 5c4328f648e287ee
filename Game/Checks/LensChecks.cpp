/*
 * Runs simulated camera lenses through weather, heat, walking and blasts, and compares the
 * resulting mist, frost and mud with the tuning numbers. RunLensChecks owns one LensRun, whose
 * Numbers, Checks and MudLens are shared by the groups of checks. Most scenarios make a lens from
 * a kit name and a seed, then copy it so that the branches differ in one input only. The order of
 * the groups matters: CheckMud leaves its mud on MudLens, and CheckWipes starts from it.
 */
#include "Checks/LensFixtures.h"
#include "Checks/ScreenChecks.h"

#include "Core/Paths.h"
#include "Mech/MechMath.h"

#include <algorithm>
#include <bit>
#include <cmath>

using DirectX::XMFLOAT3;

namespace {

/// Everything of a lens that is seen, after a walk through the weather with a blast on the way.
std::uint64_t Digest(const LensRun& run, LensState lens, const WeatherPreset& weather) {
    LensInputs inputs = LensRun::Inputs(weather);
    inputs.Speed = 0.5f;
    inputs.TurnRate = 20;
    for (int i = 0; i < 300; ++i) lens.Step(inputs, run.Numbers);
    run.Blast(lens, weather, {0, 0, 15}, 8);
    for (int i = 0; i < 180; ++i) lens.Step(inputs, run.Numbers);

    std::uint64_t digest = 0xcbf29ce484222325;
    const auto fold = [&](std::initializer_list<float> values) {
        // Xor followed by multiply makes the result depend on order, so the same drops in another
        // sequence give another digest. The bit cast also tells 0 from -0, which == would treat as
        // equal.
        for (const float value : values) digest = (digest ^ std::bit_cast<std::uint32_t>(value)) * 0x100000001b3;
    };
    for (const LensDrop& drop : lens.Drops) fold({drop.X, drop.Y, drop.Radius, drop.Trail});
    for (const MudSplat& splat : lens.Mud) fold({splat.X, splat.Y, splat.Radius, splat.Opacity, splat.Smear});
    fold({lens.FrostLevel, lens.ClearingElapsed, lens.CooldownLeft});
    return digest;
}

// Rain drops are left out, so the count shows only beads that were set running by shedding.
long RunningBeads(const LensState& lens) {
    return std::count_if(lens.Drops.begin(), lens.Drops.end(),
                         [](const LensDrop& drop) { return drop.Running && !drop.Rain; });
}

// Turns a distance and bearing into a ground-level point around the origin, so the mud checks can
// place a blast by reach and angle.
XMFLOAT3 BlastPoint(float distance, float bearingDegrees) {
    const GroundVector way = ForwardOf(bearingDegrees);
    return {way.X * distance, 0, way.Z * distance};
}

} // namespace

void LensRun::CheckWeather() {
    bool all = true;
    for (const char* name : {"clear", "mist", "rain", "snow", "fog"}) all = all && MakeWeatherPreset(name);
    CheckReport(Checks, "the five weather presets resolve (clear, mist, rain, snow, fog) and an unknown one doesn't",
                all && !MakeWeatherPreset("hail"));
    CheckReport(Checks, "clear weather is clear (the map's haze as it was: the captures and the golden unchanged)",
                WeatherPreset{}.IsClear() && MakeWeatherPreset("clear")->IsClear());
    const WeatherPreset map = LoadWeatherPreset(Engine::FindAssetPath("Scenes/ProvingGroundRain.scene.json"));
    CheckReport(Checks,
                fmt::format("ProvingGroundRain.scene.json's weather block is rain ({:.2f}, {:.0f} C)", map.Rain,
                            map.Temperature),
                map.Rain >= 0.6f && map.Temperature > 0);
    CheckReport(Checks, "the proving ground itself has no weather block (clear)",
                LoadWeatherPreset(Engine::FindAssetPath("Scenes/ProvingGround.scene.json")).IsClear());

    // A non-empty Source shows that the numbers came from a file. The five sampled members must
    // then equal those in Numbers exactly, without a tolerance.
    const LensWeather& file = LoadLensWeather();
    bool same = !file.Source.empty();
    for (const auto member : {&LensWeather::MistMaxCoverage, &LensWeather::CentralCap, &LensWeather::WipeCooldown,
                              &LensWeather::FrostMeltHeat, &LensWeather::MudRadiusBase})
        same = same && file.*member == Numbers.*member;
    CheckReport(Checks, "Assets/Cockpits/LensWeather.json was found and has the design's numbers", same);

    // Each digest gets a freshly made lens, so the seed is the sole difference between the runs:
    // 42 twice must agree, and 43 must not.
    const std::uint64_t first = Digest(*this, Make("Cyclops", 42), HeavyRain);
    CheckReport(Checks, "deterministic: two runs of the same lens and inputs give the same state; another seed another",
                first == Digest(*this, Make("Cyclops", 42), HeavyRain) &&
                    first != Digest(*this, Make("Cyclops", 43), HeavyRain));
}

void LensRun::CheckMist() {
    LensState misty = Make("Medium", 7);
    RunFor(misty, Mist, 60);
    // The lower bound below is 0.8 of this target, so cover after a minute has to lie between 0.8
    // x 0.75 = 60% of MistMaxCoverage and that maximum plus one point.
    const float cover = misty.MistCover(), target = 0.75f * Numbers.MistMaxCoverage;
    CheckReport(Checks,
                fmt::format("mist beads up standing: {:.0f}% after 60 s (target {:.0f}%, never over the most {:.0f}%)",
                            100 * cover, 100 * target, 100 * Numbers.MistMaxCoverage),
                cover >= 0.8f * target && cover <= Numbers.MistMaxCoverage + 0.01f);

    LensInputs walking = Inputs(Mist);
    // Both copies start with the same beads, so the difference in running beads comes from speed
    // alone. The original stays unstepped for the drying check further down.
    LensState slow = misty, fast = misty;
    // The label's 24% is this product for a shed fraction of 0.3 (0.8 x 0.3); the text is fixed
    // and doesn't follow the tuning.
    walking.Speed = 0.8f * Numbers.ShedSpeedFraction;
    RunFor(slow, walking, 3);
    walking.Speed = 0.7f;
    RunFor(fast, walking, 3);
    CheckReport(Checks,
                fmt::format("mist sheds above {:.0f}% of top speed: {} beads running at 70%, {} at 24%",
                            100 * Numbers.ShedSpeedFraction, RunningBeads(fast), RunningBeads(slow)),
                RunningBeads(fast) > 20 && RunningBeads(fast) > 4 * RunningBeads(slow));

    walking.TurnRate = 60;
    for (int i = 0; i < 30; ++i) fast.Step(walking, Numbers);
    float sideways = 0;
    // The sum is tested rather than each bead, so a few may drift right as long as the net
    // movement is to the left.
    for (const LensDrop& drop : fast.Drops) sideways += drop.Running ? drop.VelocityX : 0;
    CheckReport(Checks, "running beads slide sideways with the torso's twist (turning right throws them left)",
                sideways < 0);

    LensInputs hot = Inputs(Mist);
    hot.Heat = 90;
    LensState drying = misty;
    RunFor(drying, hot, 6);
    CheckReport(Checks, fmt::format("heat dries the beads: {:.0f}% after 6 s at 90 heat", 100 * drying.MistCover()),
                drying.MistCover() < 0.5f * cover);

    LensState coated = Make("Paragon", 7);
    RunFor(coated, Mist, 60);
    // Starting from new inputs drops the turn rate of 60 left by the sideways check, which would
    // otherwise act on this lens too.
    walking = Inputs(Mist);
    walking.Speed = 0.8f * Numbers.ShedSpeedFraction;
    RunFor(coated, walking, 3);
    CheckReport(Checks,
                fmt::format("the Paragon's coating sheds at half the speed: {} running at 24% of top speed",
                            RunningBeads(coated)),
                RunningBeads(coated) > 20);
}

void LensRun::CheckFrost() {
    const float seconds = Numbers.FrostGrowSeconds, growth = Numbers.FrostMax / seconds;
    // The factor 3 is the number of ten-heat steps above the melting point: (80 - 50) / 10, with
    // FrostMeltHeat at the 50 named in the label below.
    const float melt = 3 * Numbers.FrostMeltPerTenHeat; // at 80 heat
    // Later names in this declaration copy the first, so all four lenses share a seed and start
    // without having been stepped.
    LensState icy = Make("Cyclops", 9), warm = icy, snowed = icy, cold = icy;
    RunFor(icy, Cold, seconds);
    RunFor(warm, Clear, seconds);
    CheckReport(Checks,
                fmt::format("frost grows at -5 C to {:.0f}% over {:.0f} s (most {:.0f}%), none at 15 C",
                            100 * icy.FrostCover(), seconds, 100 * Numbers.FrostMax),
                icy.FrostCover() > 0.85f * Numbers.FrostMax && icy.FrostCover() <= Numbers.FrostMax + 0.01f &&
                    warm.FrostCover() == 0);
    // Cell (16, 9) is the middle of the 32 x 18 frost grid that CheckLayers expects for the whole
    // view.
    CheckReport(Checks, "frost creeps in from the edges (the corner iced, the middle clear)",
                icy.FrostAt(0, 0) > 0.9f && icy.FrostAt(16, 9) == 0);
    // Stopping at 40% of the growth time leaves room below the maximum. Run for the full time,
    // both could reach the cap and the difference in speed would vanish.
    RunFor(snowed, Snow, 0.4f * seconds);
    RunFor(cold, Cold, 0.4f * seconds);
    CheckReport(Checks, "it grows faster in snow", snowed.FrostLevel > 1.4f * cold.FrostLevel);

    LensInputs heated = Inputs(Cold);
    LensState lukewarm = icy, hot = icy;
    // Heat exactly at the threshold must not melt anything yet.
    heated.Heat = Numbers.FrostMeltHeat;
    RunFor(lukewarm, heated, 2);
    heated.Heat = 80;
    RunFor(hot, heated, 2);
    // The air is still cold while the heat works, so growth is subtracted from melt; the 2 is the
    // seconds run.
    const float lost = icy.FrostLevel - hot.FrostLevel, expected = (melt - growth) * 2;
    CheckReport(Checks,
                fmt::format("heat melts it above {:.0f}: at 80 heat {:.1f}% gone in 2 s (expected {:.1f}%), at 50 none",
                            Numbers.FrostMeltHeat, 100 * lost, 100 * expected),
                lukewarm.FrostLevel >= icy.FrostLevel - 0.0001f && std::abs(lost - expected) < 0.005f);

    LensState paragon = Make("Paragon", 9);
    RunFor(paragon, Cold, seconds);
    const float before = paragon.FrostLevel;
    // The inputs still carry 80 heat from above. Only the melt is doubled, not the growth, hence 2
    // * melt - growth for one second.
    RunFor(paragon, heated, 1);
    CheckReport(Checks, "the Paragon's heaters melt it twice as fast",
                std::abs(before - paragon.FrostLevel - (2 * melt - growth)) < 0.005f);

    LensState light = Make("Light", 9);
    RunFor(light, Cold, 30);
    light.StartClearing(Numbers);
    const float heat = RunFor(light, Cold, 0.5f);
    CheckReport(Checks, fmt::format("the Light's de-icer clears the frost with its wipe, for {:.0f} heat", heat),
                light.FrostLevel < 0.01f && heat > 0);
}

void LensRun::CheckMud() {
    // This mud has to stay on MudLens, because CheckWipes measures and wipes it.
    const float thrown = Blast(MudLens, Clear, {0, 0, 15}, 8);
    CheckReport(Checks,
                fmt::format("a bazooka round 15 m ahead throws mud on the lens: {:.0f}% in {} splats (20-60%)",
                            100 * thrown, MudLens.Mud.size()),
                thrown >= 0.2f && thrown <= Numbers.MudMaxCoverage + 0.001f && MudLens.Mud.size() >= 3 &&
                    MudLens.Mud.size() <= 12);

    // The 8 is the blast strength used in the hits below, and the two must change together.
    const float reach = Numbers.MudRadiusPerBlast * 8 + Numbers.MudRadiusBase, cone = Numbers.MudFacingDegrees;
    // A new lens for each blast keeps mud from an earlier hit from being counted for a later one.
    const auto isHit = [&](const XMFLOAT3& point, float strength) {
        LensState lens = Make("Cyclops", 11);
        Blast(lens, Clear, point, strength);
        return !lens.Mud.empty();
    };
    // Each miss breaks one condition: one metre past the reach, directly behind, or 5 degrees
    // outside the cone. The hit at 20 m shows that this distance is within reach, so its neighbour
    // misses by angle alone. With strength 0 the reach shrinks to MudRadiusBase.
    CheckReport(Checks,
                fmt::format("mud only within the reach ({:.0f} m for an 8 m blast) and {:.0f} deg of the lens's axis: "
                            "none past it, behind or outside the cone",
                            reach, cone),
                !isHit(BlastPoint(reach + 1, 0), 8) && !isHit(BlastPoint(15, 180), 8) &&
                    !isHit(BlastPoint(20, cone + 5), 8) && isHit(BlastPoint(20, cone - 25), 8) &&
                    !isHit(BlastPoint(Numbers.MudRadiusBase + 1, 0), 0));
}

int RunLensChecks(const CheckRun&) {
    LensRun run;
    run.CheckWeather();
    run.CheckMist();
    run.CheckFrost();
    run.CheckMud();
    run.CheckWipes();
    run.CheckKits();
    run.CheckLayers();
    return run.Checks.Failures;
}
