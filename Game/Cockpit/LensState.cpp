/*
 * Simulates the water, frost and mud on a camera's glass, one time step after another. Step lets
 * the weather add drops, ice and splats, moves and ages them, and last drives the clearing that
 * takes them away. The stages share one random state, so their order is part of the result and
 * moving one changes the replay. Heat that FinishClearing spends gathers in a member until Step
 * hands it out and empties it, so it is charged once. LensSet::Rebuild makes the lenses of a unit,
 * with seeds taken from its name.
 */
#include "Cockpit/LensState.h"

#include "Cockpit/LensMath.h"
#include "Mech/CockpitDef.h"

#include "Core/NameTable.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator*;

// A lens replays from its seed, so every Random() below belongs to its place: one draw more, fewer or earlier changes
// all that follows. Draws stand in statements of their own, never two among the arguments of one call.

namespace {

constexpr float kLargestDrop = 0.06f;

/// The chance per second that a resting drop starts to run in the wind of the walk.
float ShedRate(float speed, float threshold) {
    // At speed 0.8 over a threshold of 0.5 the rate is 0.3 * 1.5 / 0.5 + 0.2 = 1.1 per second. The
    // floor of 0.05 keeps a threshold near 1 from blowing up the rate.
    return speed > threshold ? (speed - threshold) * 1.5f / std::max(0.05f, 1 - threshold) + 0.2f : 0;
}

} // namespace

// A seed of zero becomes 1, because a xorshift generator never leaves a state of zero.
LensState::LensState(const LensKit& kit, std::uint32_t seed)
    : Kit(kit), ChargesLeft(kit.Charges), m_Random(seed ? seed : 1) {
    // Ice grows from the edges inward, with a ragged front.
    std::array<float, kFrostCells> keys;
    for (int k = 0; k < kFrostCells; ++k) {
        const float v = (static_cast<float>(k / kFrostColumns) + 0.5f) / kFrostRows;
        const float u = (static_cast<float>(k % kFrostColumns) + 0.5f) / kFrostColumns;
        // Hashes the state without stepping it, so the ragged front uses up no draw.
        const float raggedness = UnitFloat(MixBits(m_Random * 7919 + static_cast<std::uint32_t>(k)));
        // The key is the distance to the nearest edge in picture heights, which is why the
        // sideways one is scaled by the aspect.
        keys[static_cast<std::size_t>(k)] =
            std::min(std::min(v, 1 - v), std::min(u, 1 - u) * kLensAspect) + 0.12f * raggedness;
    }
    std::array<std::size_t, kFrostCells> order;
    std::iota(order.begin(), order.end(), std::size_t{0});
    // Falling back on the index makes the order total, so equal keys sort the same way with any
    // std::sort.
    std::sort(order.begin(), order.end(),
              [&](std::size_t a, std::size_t b) { return keys[a] != keys[b] ? keys[a] < keys[b] : a < b; });
    // Thresholds are spread evenly by rank: the first cell gets 0 and rank 288 of 576 gets 0.5, so
    // half the cells lie below a level of 0.5.
    for (std::size_t rank = 0; rank < order.size(); ++rank)
        m_FrostThresholds[order[rank]] = static_cast<float>(rank) / kFrostCells;
}

float LensState::Random() {
    m_Random ^= m_Random << 13;
    m_Random ^= m_Random >> 17;
    m_Random ^= m_Random << 5;
    return UnitFloat(m_Random);
}

float LensState::Step(const LensInputs& given, const LensWeather& weather) {
    LensInputs inputs = given;
    inputs.Dt = std::max(0.0f, given.Dt);

    Fog = inputs.Weather.Fog;
    CondenseMist(inputs, weather);
    if (inputs.Weather.Rain > 0) AddRain(inputs, weather);
    Freeze(inputs, weather);
    SplashMud(inputs, weather);
    MoveDrops(inputs, weather);
    AgeMud(inputs.Dt);

    CooldownLeft = std::max(0.0f, CooldownLeft - inputs.Dt);
    // Runs before ClearByItself, so a clearing that starts there gets its first time in the next
    // step.
    if (IsClearing()) {
        ClearingElapsed += inputs.Dt;
        if (ClearingDuration <= ClearingElapsed) FinishClearing();
    }
    ClearByItself(inputs, weather);
    return std::exchange(m_HeatSpent, 0.0f);
}

void LensState::Settle(float seconds, const WeatherPreset& preset, const LensWeather& weather, int maxDrops) {
    const LensInputs inputs{.Dt = 1.0f / 30, .Weather = preset, .Forward = {0, 0, 1}, .MaxDrops = maxDrops};
    const int steps = static_cast<int>(std::clamp(seconds, 0.0f, 600.0f) * 30);
    for (int i = 0; i < steps; ++i) Step(inputs, weather);
    // An automatic kit may have cleared during the loop, so play starts with no clearing, no
    // cooldown and a count of zero.
    ClearingElapsed = -1;
    CooldownLeft = 0;
    Clearings = 0;
}

void LensState::Clean() {
    Drops.clear();
    Mud.clear();
    FrostLevel = Fog = 0;
    ClearingElapsed = -1;
}

bool LensState::StartClearing(const LensWeather& weather) {
    if (IsClearing() || CooldownLeft > 0) return false;
    ClearingDuration = Kit.Kind == LensKind::Purge ? Kit.PurgeSeconds : weather.WipeSeconds;
    // A negative cooldown in the kit stands for the weather's own. It counts from the start of the
    // clearing: with 3 seconds and a clearing of 1, the lens waits 2 more afterwards.
    CooldownLeft = Kit.Cooldown >= 0 ? Kit.Cooldown : weather.WipeCooldown;
    ClearingElapsed = 0;
    m_AutoTimer = 0;
    ++Clearings;
    return true;
}

void LensState::CondenseMist(const LensInputs& inputs, const LensWeather& weather) {
    const WeatherPreset& air = inputs.Weather;
    // Humidity counts from 0.6 up, so 0.8 gives 0.5. Fog can raise that, and freezing air cuts it
    // to 0.3 of itself.
    float damp = std::max(std::clamp((air.Humidity - 0.6f) / 0.4f, 0.0f, 1.0f), air.Fog);
    if (air.Temperature <= 0) damp *= 0.3f;
    if (!(damp > 0) || MistCover() >= weather.MistMaxCoverage * damp) return;

    const float still = 1 - 0.6f * std::clamp(inputs.Speed, 0.0f, 1.0f);
    // Mist is owed as area: at rest in fully damp air MistMaxCoverage falls due over
    // MistBuildSeconds, and at top speed at 0.4 of that pace.
    m_MistDue += still * weather.MistMaxCoverage / std::max(1.0f, weather.MistBuildSeconds) * damp * inputs.Dt;
    for (int i = 0; i < 64; ++i) {
        // The radius is drawn before the due is checked, so the draw is spent even when the drop
        // can't be paid for. What is owed waits for later steps.
        const float radius = 0.0015f + 0.006f * Random(), area = GlassArea(radius);
        if (m_MistDue < area) break;
        m_MistDue -= area;
        AddDrop(radius, false, inputs.MaxDrops);
    }
}

void LensState::AddRain(const LensInputs& inputs, const LensWeather& weather) {
    const float rain = inputs.Weather.Rain;
    const bool heavy = rain * weather.RainCoverageHeavy > RainCover();
    // Running drops may go an eighth over the limit, 288 for 256, so that rain still falls on
    // glass full of resting beads.
    const std::size_t most = static_cast<std::size_t>(std::max(0, inputs.MaxDrops + inputs.MaxDrops / 8));
    // At rain 1 and 30 steps a second 0.4 of a drop falls due per step, and the fraction carries
    // over.
    for (m_RainDue += 12 * rain * inputs.Dt; m_RainDue >= 1; --m_RainDue) {
        LensDrop drop{.Trail = 0.03f, .Running = true, .Rain = true};
        drop.X = Random();
        drop.Y = 0.9f * Random();
        drop.Radius = 0.003f + 0.005f * Random();
        drop.VelocityY = 0.7f + 0.6f * Random();
        if (Drops.size() < most) Drops.push_back(drop);
        for (int i = 0; heavy && i < 3; ++i) {
            // The product of two draws favours small beads: radii reach from 0.006 to 0.03 but
            // average about 0.012.
            const float first = Random(), second = Random();
            AddDrop(0.006f + 0.024f * first * second, true, inputs.MaxDrops);
        }
    }

    for (MudSplat& splat : Mud) splat.Opacity -= rain * weather.RainWashPerSecond * inputs.Dt;
    std::erase_if(Mud, [](const MudSplat& splat) { return !(splat.Opacity > 0.03f); });
}

void LensState::AddDrop(float radius, bool rain, int maxDrops) {
    const float place = Random();
    if (Drops.size() < static_cast<std::size_t>(std::max(0, maxDrops))) {
        Drops.push_back({.X = place, .Y = Random(), .Radius = radius, .Rain = rain});
        return;
    }
    // The glass is full: the water joins a drop that is there.
    if (Drops.empty()) return;
    // The draw that would have been the place picks the drop instead, 0.5 of 256 giving index 128.
    // The modulo catches a product that rounds up to the size.
    LensDrop& drop = Drops[static_cast<std::size_t>(place * static_cast<float>(Drops.size())) % Drops.size()];
    if (drop.Running) return;
    // Fewer drops may grow larger: up to 0.03 at 256 drops, 0.06 at 64.
    const float most = std::min(kLargestDrop, 0.03f * std::sqrt(256 / static_cast<float>(std::max(16, maxDrops))));
    // Areas add up, so radii 0.003 and 0.004 make 0.005. The outer max keeps a drop already over
    // the limit from shrinking.
    drop.Radius = std::max(drop.Radius, std::min(std::sqrt(drop.Radius * drop.Radius + radius * radius), most));
    drop.Rain |= rain;
}

void LensState::Freeze(const LensInputs& inputs, const LensWeather& weather) {
    const WeatherPreset& air = inputs.Weather;
    if (air.Temperature <= 0) {
        const float growth = weather.FrostMax / std::max(1.0f, weather.FrostGrowSeconds) * (air.Snow + 1);
        FrostLevel = std::min(weather.FrostMax, FrostLevel + growth * inputs.Dt);
    } else {
        FrostLevel -= (air.Temperature / 10 + 1) * 0.01f * inputs.Dt;
    }
    // Heat also melts in the cold, against the growth above: 10 over FrostMeltHeat takes
    // FrostMeltPerTenHeat a second, times the kit's scale.
    if (inputs.Heat > weather.FrostMeltHeat)
        FrostLevel -=
            (inputs.Heat - weather.FrostMeltHeat) * weather.FrostMeltPerTenHeat / 10 * Kit.MeltScale * inputs.Dt;
    FrostLevel = std::max(0.0f, FrostLevel);
}

void LensState::SplashMud(const LensInputs& inputs, const LensWeather& weather) {
    if (Engine::Length(inputs.Forward) < 1e-5f) return;
    const XMFLOAT3 forward = Engine::Normalize(inputs.Forward);
    // The floor keeps a camera that looks straight up or down from dividing by zero.
    const float level = std::max(1e-5f, std::hypot(forward.x, forward.z));
    const GroundVector side{forward.z / level, -forward.x / level};
    const float cone = std::cos(weather.MudFacingDegrees * kRadiansPerDegree);

    // Gives where across the picture mud from a point lands, and its distance; nothing from outside the reach or cone.
    struct Source {
        float Distance, Centre;
    };
    // Reach is measured along the ground, the cone in three dimensions. A point dead ahead lands
    // at 0.5, one 45 degrees to the right at about 0.75.
    const auto find = [&](const XMFLOAT3& point, float reach) -> std::optional<Source> {
        const XMFLOAT3 way = point - inputs.Position;
        const float distance = std::hypot(way.x, way.z), length = Engine::Length(way);
        if (distance > reach || length < 0.001f || Engine::Dot(forward, way) / length < cone) return std::nullopt;
        return Source{distance, side.Dot({way.x, way.z}) / std::max(0.001f, distance) * 0.35f + 0.5f};
    };

    for (const LensBlast& blast : inputs.Blasts) {
        const float reach =
            (std::max(0.0f, blast.Strength) * weather.MudRadiusPerBlast + weather.MudRadiusBase) * Kit.MudScale;
        // Strength 4 gives 0.5, while weaker blasts keep at least 0.3 and those from 8 up give
        // all.
        const float share = blast.Strength > 0 ? std::clamp(blast.Strength * 0.125f, 0.3f, 1.0f) : 0.15f;
        if (const std::optional<Source> source = find(blast.Position, reach))
            AddMud((1 - source->Distance / reach) * weather.MudMaxCoverage * share, source->Centre, 0.55f, weather);
    }
    if (!Kit.Low) return;
    for (const XMFLOAT3& footfall : inputs.Footfalls)
        if (const std::optional<Source> source = find(footfall, weather.FootstepMudRange))
            AddMud((1 - source->Distance / weather.FootstepMudRange) * 0.012f + 0.004f, source->Centre, 0.3f, weather);
}

void LensState::AddMud(float amount, float centre, float spread, const LensWeather& weather) {
    amount = std::min(weather.MudMaxCoverage - MudCover(), amount);
    if (!(amount > 0.0005f)) return;
    // Between 3 and 12 splats: a third of MudMaxCoverage gives 6.
    const long splats = std::lround(std::clamp(amount / std::max(0.01f, weather.MudMaxCoverage), 0.0f, 1.0f) * 9) + 3;
    const float share = amount / static_cast<float>(splats);
    for (long i = 0; i < splats; ++i) {
        MudSplat splat;
        const float size = Random() + 0.5f;
        splat.X = std::clamp(centre + (Random() - 0.5f) * spread, 0.0f, 1.0f);
        splat.Y = 0.4f + 0.55f * Random();
        // The picture has an area of kLensAspect in squared heights, so a share of it becomes a
        // radius through the area of a circle. Sizes average 1, which keeps the sum near the
        // amount.
        splat.Radius = std::sqrt(size * share * kLensAspect / DirectX::XM_PI);
        splat.Opacity = 0.85f + 0.15f * Random();
        splat.Seed = m_Random;
        Mud.push_back(splat);
    }
}

void LensState::MoveDrops(const LensInputs& inputs, const LensWeather& weather) {
    const float dt = inputs.Dt, speed = std::clamp(inputs.Speed, 0.0f, 1.0f);
    const float shed = ShedRate(speed, Kit.ShedScale * weather.ShedSpeedFraction);
    const WeatherPreset& air = inputs.Weather;
    float drying = air.Humidity < 0.6f && air.Rain <= 0 && air.Fog <= 0 ? 0.0004f : 0;
    if (inputs.Heat > weather.FrostMeltHeat) drying += (inputs.Heat - weather.FrostMeltHeat) * 0.0002f;
    const float drift = -0.004f * inputs.TurnRate;

    for (LensDrop& drop : Drops) {
        // The order of these tests is part of the replay: a running drop draws nothing, and the
        // second draw is made only for a large drop whose first one failed.
        if (!drop.Running && (shed * dt > Random() || (drop.Radius > 0.028f && 0.05f * dt > Random()))) {
            drop.Running = true;
            drop.Radius = std::min(kLargestDrop, 1.25f * drop.Radius);
        }
        if (drop.Running) {
            const float fall = (drop.Rain ? 0.9f : 0.15f) + 4 * drop.Radius + 0.3f * speed;
            // Capping the factor at 1 keeps a long step from overshooting the target speed.
            drop.VelocityY += (fall - drop.VelocityY) * std::min(1.0f, 4 * dt);
            drop.VelocityX += (drift - drop.VelocityX) * std::min(1.0f, 3 * dt);
            drop.X += drop.VelocityX * dt / kLensAspect;
            drop.Y += drop.VelocityY * dt;
            drop.Trail =
                std::min(drop.Rain ? 0.08f : 0.15f, drop.Trail + std::hypot(drop.VelocityX, drop.VelocityY) * dt);
        }
        drop.Radius -= drying * dt;
    }
    std::erase_if(Drops, [](const LensDrop& drop) {
        return drop.Radius < 0.001f || drop.Y - drop.Radius > 1.02f || drop.X < -0.05f || drop.X > 1.05f;
    });
}

void LensState::AgeMud(float dt) {
    for (MudSplat& splat : Mud) {
        splat.Age += dt;
        // A splat of radius 0.02 stops at a smear of 0.05, after 2.5 seconds.
        if (!splat.Wiped && splat.Age < 8) splat.Smear = std::min(2.5f * splat.Radius, splat.Smear + 0.02f * dt);
    }
}

void LensState::ClearByItself(const LensInputs& inputs, const LensWeather& weather) {
    m_AutoTimer += inputs.Dt;
    const float rain = inputs.Weather.Rain;
    // A refused start leaves the timer as it is, so the lens tries again each step until the
    // cooldown ends. The timer also runs in dry weather, so the first rain after a long dry spell
    // is wiped at once.
    const bool due = (Kit.Automatic == LensAutoMode::HeavyRain && rain >= 0.6f && MistCover() + RainCover() > 0.15f) ||
                     (Kit.Automatic == LensAutoMode::Rain && rain > 0 && m_AutoTimer >= Kit.AutoPeriod);
    if (due) StartClearing(weather);
}

void LensState::FinishClearing() {
    ClearingElapsed = -1;
    Drops.clear();
    // A coating sheds the drops and some ice at the price of heat, but leaves the mud.
    if (Kit.Kind == LensKind::Coating) {
        FrostLevel = std::max(0.0f, FrostLevel - 0.2f);
        m_HeatSpent += 3;
        return;
    }

    // A washer without charges falls through to the wiper's two passes, and one with charges
    // spends them only on mud.
    if (Kit.Kind == LensKind::Purge || (Kit.Kind == LensKind::Washer && ChargesLeft > 0)) {
        if (Kit.Kind == LensKind::Washer && !Mud.empty()) --ChargesLeft;
        Mud.clear();
    } else {
        // The first pass leaves a streak, the second takes it.
        std::erase_if(Mud, [](const MudSplat& splat) { return splat.Wiped; });
        // The old streaks must be gone before this loop marks the rest, or a single pass would
        // take everything.
        for (MudSplat& splat : Mud) {
            splat.Wiped = true;
            splat.Smear = 0;
            splat.Opacity *= 0.3f;
        }
    }
    if (Kit.DeIcer && FrostLevel > 0.02f) {
        FrostLevel = 0;
        m_HeatSpent += Kit.DeIcerHeat;
    }
}

void LensSet::Rebuild(std::string_view unit, const CockpitDef& cockpit, const LensWeather& weather) {
    Unit = unit;
    Lenses.clear();
    std::uint32_t hash = 2166136261;
    // FNV-1a over the lower-case name, so the case of its letters doesn't change the seeds.
    for (const char c : unit) hash = (hash ^ static_cast<unsigned char>(Engine::LowerAscii(c))) * 16777619;
    for (const LensKit& kit : LensKitsFor(unit, cockpit, weather))
        Lenses.emplace_back(kit, MixBits(static_cast<std::uint32_t>(Lenses.size()) + hash) | 1);
}
