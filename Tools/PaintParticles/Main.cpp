// Paints the flip-book sheets of the particle effects, and what is stencilled on armour: PaintParticles
// Assets/Effects/Textures

#include "Core/JobSystem.h"
#include "Core/ParallelFor.h"

#include "Platform/Pictures/Picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace {

constexpr int kFrameSize = 128;
constexpr int kSteps = 40; // Along each ray through the volume.

struct Vector {
    float X = 0, Y = 0, Z = 0;
};

// low may lie above high, which turns the step round: Smooth(1, 0.8f, 0.9f) is 0.5, and from 1
// upwards it is 0. The two must differ, or it divides by zero.
float Smooth(float low, float high, float value) {
    const float t = std::clamp((value - low) / (high - low), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// ---- Noise ----

std::uint32_t Hash(int x, int y, int z) {
    std::uint32_t h = static_cast<std::uint32_t>(x) * 0x9E3779B1u ^ static_cast<std::uint32_t>(y) * 0x85EBCA77u ^
                      static_cast<std::uint32_t>(z) * 0xC2B2AE3Du;
    // Shifts bind tighter than ^: the upper bits are folded into the lower ones, which Noise reads
    // in groups of ten.
    h = (h ^ h >> 15) * 0x2C1B3C6Du;
    h = (h ^ h >> 12) * 0x297A2D39u;
    return h ^ h >> 15;
}

/// Gradient noise, about -1..1, that repeats every `period` units of y.
float Noise(const Vector& p, int period) {
    const float floorX = std::floor(p.X), floorY = std::floor(p.Y), floorZ = std::floor(p.Z);
    const float x = p.X - floorX, y = p.Y - floorY, z = p.Z - floorZ;
    const auto corner = [&](int dx, int dy, int dz) {
        // % keeps the sign of its left side, so a period is added before the second one: row -1
        // with a period of 4 becomes 3. The period must be above 0.
        const int row = ((static_cast<int>(floorY) + dy) % period + period) % period;
        const std::uint32_t h = Hash(static_cast<int>(floorX) + dx, row, static_cast<int>(floorZ) + dz);
        // Ten bits give 0 to 1023 and so -1 to 1; three such groups make up the corner's gradient.
        const auto part = [h](int shift) { return static_cast<float>(h >> shift & 1023) / 511.5f - 1; };
        return part(0) * (x - static_cast<float>(dx)) + part(10) * (y - static_cast<float>(dy)) +
               part(20) * (z - static_cast<float>(dz));
    };
    // Flat at 0 and 1, so neighbouring cells join without visible creases.
    const auto fade = [](float t) { return t * t * t * (t * (t * 6 - 15) + 10); };
    const float u = fade(x), v = fade(y), w = fade(z);
    const auto mix = [](float a, float b, float t) { return a + (b - a) * t; };
    const auto row = [&](int dy, int dz) { return mix(corner(0, dy, dz), corner(1, dy, dz), u); };
    return mix(mix(row(0, 0), row(1, 0), v), mix(row(0, 1), row(1, 1), v), w);
}

// Adds up octaves, each twice as fine and half as strong; the weights of 4 sum to 0.9375. The
// period has to double along with p.Y, or the finer octaves would no longer repeat where the first
// one does.
float Turbulence(Vector p, int octaves, int period) {
    float sum = 0, strength = 0.5f;
    for (int i = 0; i < octaves; ++i) {
        sum += strength * Noise(p, period);
        p = {p.X * 2 + 17.3f, p.Y * 2, p.Z * 2 + 5.1f};
        period *= 2;
        strength *= 0.5f;
    }
    return sum;
}

// ---- What is painted ----

/// The colour as it is shown; sums of light must be encoded for that.
struct Pixel {
    float Red = 0, Green = 0, Blue = 0, Alpha = 0;
};

/// A tongue of fire, seen from the side. Frames follow each other in a ring: the noise rises by whole periods.
Pixel PaintFire(float x, float y, float time) {
    constexpr int kPeriod = 4;
    const float height = (y + 1) / 2;
    float heat = 0, thickness = 0;
    for (int i = 0; i < kSteps; ++i) {
        const float z = (static_cast<float>(i) + 0.5f) / kSteps * 2 - 1;
        // The higher, the more the fire sways and tears.
        const Vector rising{x * 1.6f, y * 1.3f - time * kPeriod, z * 1.6f};
        const float sway = 0.55f * height;
        // rising.Y goes in unscaled, here and in tear, because the period is counted in it: from
        // time 0 to 1 it moves by 4, exactly one kPeriod. x and z may be scaled freely.
        const float px = x + sway * Noise({rising.X * 0.8f, rising.Y, 3.7f}, kPeriod);
        const float pz = z + sway * Noise({9.1f, rising.Y, rising.Z * 0.8f}, kPeriod);
        // Widest at about 0.3 of the height and nearly closed at the tip, hence the floor of 0.01
        // in the division below.
        const float width = 0.72f * std::sin(3.14159f * std::pow(std::clamp(height * 0.97f + 0.02f, 0.0f, 1.0f), 0.6f));
        const float distance = std::sqrt(px * px + pz * pz) / std::max(width, 0.01f);
        const float tear = Turbulence({rising.X * 1.5f, rising.Y, rising.Z * 1.5f}, 4, kPeriod);
        const float density = Smooth(0, 0.55f, 1 - distance + tear * (0.5f + 1.6f * height));
        // Squaring favours the dense core over the fringe, and the factor cools the fire from 1.25
        // at the foot to 0.25 at the tip.
        heat += density * density * (1.25f - height);
        thickness += density;
    }
    heat *= 4.2f / kSteps;
    thickness *= 3.6f / kSteps;
    // Alpha fades to 0 at the frame's border, so that filtering doesn't pull in the neighbouring
    // frame.
    const float edge = Smooth(1, 0.8f, std::max(std::fabs(x), std::fabs(y)));
    // Glowing soot: red where it is thin, yellow and white where it is thick.
    return {std::min(1.0f, 0.55f + 0.9f * heat), std::min(1.0f, 0.1f + 0.62f * heat),
            std::min(1.0f, 0.02f + 0.3f * heat * heat), (1 - std::exp(-1.6f * thickness)) * edge};
}

// Used by smoke and blast alike. The result lies between 0 and 1; as age goes from 0 to 1, its
// upper limit sinks to 0.3 while the radius grows from 0.58 to 0.78.
float SmokeDensity(const Vector& p, float age) {
    constexpr int kNoPeriod = 1 << 20;
    const float radius = 0.58f + 0.2f * std::sqrt(age);
    const Vector drift{p.X * 1.45f + 41.3f, p.Y * 1.45f - age * 0.6f + 40.2f, p.Z * 1.45f + age * 0.5f + 40};
    // Folded noise: round billows with creases between them.
    float billows = 0, strength = 1.05f;
    for (int octave = 0, scale = 1; octave < 4; ++octave, scale *= 2, strength *= 0.48f) {
        const float s = static_cast<float>(scale);
        billows += strength * std::fabs(Noise({drift.X * s, drift.Y * s, drift.Z * s}, kNoPeriod));
    }
    const float distance = std::sqrt(p.X * p.X + p.Y * p.Y + p.Z * p.Z) / radius;
    return Smooth(0, 0.6f, 1 - distance + 1.25f * billows - 0.3f - 0.2f * age) * (1 - 0.7f * age);
}

/// A puff of smoke that swells, is lit from above and thins out with its age.
Pixel PaintSmoke(float x, float y, float age) {
    // Walks from the front of the volume to its back. `through` is the share of light that still
    // gets past the smoke so far; at 0.01 the rest could hardly be seen, and the ray ends.
    float through = 1, light = 0;
    for (int i = 0; i < kSteps && through > 0.01f; ++i) {
        const Vector p{x, y, (static_cast<float>(i) + 0.5f) / kSteps * 2 - 1};
        const float density = SmokeDensity(p, age);
        if (density <= 0) continue;
        float shade = 0;
        for (int step = 1; step <= 4; ++step) {
            const float reach = 0.09f * static_cast<float>(step);
            shade += SmokeDensity({p.X + 0.35f * reach, p.Y + 0.85f * reach, p.Z - 0.4f * reach}, age);
        }
        // Light dies away exponentially, so the total barely depends on kSteps. At density 1 a
        // step stops about 0.2 of what arrives.
        const float stopped = 1 - std::exp(-density * 9.0f / kSteps);
        light += through * stopped * (0.42f + 0.58f * std::exp(-0.75f * shade));
        through *= 1 - stopped;
    }
    const float alpha = 1 - through;
    // light is weighted by coverage, so dividing by alpha gives the smoke's own brightness. An
    // empty pixel would be 0 / 0 and gets 0.7 instead. The power encodes it for display: 0.5
    // becomes 0.73.
    const float grey = std::pow(alpha > 0.001f ? std::min(1.0f, light / alpha) : 0.7f, 1 / 2.2f);
    return {grey, grey, grey, alpha * Smooth(1, 0.8f, std::max(std::fabs(x), std::fabs(y)))};
}

/// How much fire a puff still holds at a point, 1 to 0: it cools from the outside, in patches.
float BlastHeat(const Vector& p, float age) {
    constexpr int kNoPeriod = 1 << 20;
    const Vector patch{p.X * 2.4f + 13, p.Y * 2.4f - age * 1.5f + 60, p.Z * 2.4f + 27};
    const float depth = 1 - std::sqrt(p.X * p.X + p.Y * p.Y + p.Z * p.Z);
    // At age 0.5 and without the patches, the centre still has 0.4, while a point at distance 1 is
    // already cold.
    return std::clamp(0.95f - 2.1f * age + 0.5f * depth + 1.3f * Turbulence(patch, 4, kNoPeriod), 0.0f, 1.0f);
}

/// A ball of burning fuel that rolls up into black smoke. It glows more than smoke could: effects make the young frames
/// shine.
Pixel PaintBlast(float x, float y, float age) {
    // Scales the place that is sampled, so a larger value shows a smaller puff: 1.25 at birth,
    // down towards 0.8.
    const float swelling = 1.25f - 0.45f * std::sqrt(age); // A puff of smoke is born smaller.
    float through = 1, red = 0, green = 0, blue = 0;
    for (int i = 0; i < kSteps && through > 0.01f; ++i) {
        const Vector p{x * swelling, y * swelling, ((static_cast<float>(i) + 0.5f) / kSteps * 2 - 1) * swelling};
        // With half the age the smoke keeps at least 0.65 of its density, where PaintSmoke goes
        // down towards 0.3.
        const float density = SmokeDensity(p, 0.5f * age);
        if (density <= 0) continue;
        float shade = 0;
        for (int step = 1; step <= 3; ++step) {
            const float reach = 0.1f * static_cast<float>(step);
            shade += SmokeDensity({p.X + 0.35f * reach, p.Y + 0.85f * reach, p.Z - 0.4f * reach}, 0.5f * age);
        }
        const float stopped = (1 - std::exp(-density * 18.0f / kSteps)) * through;
        const float heat = BlastHeat(p, age),
                    soot = (0.008f + 0.1f * age * age * age) * (0.1f + 0.9f * std::exp(-1.5f * shade));
        // The higher powers let green and blue die first as the fire cools: heat 0.5 adds 0.25 to
        // red, 0.0775 to green and 0.008 to blue.
        red += stopped * (soot + heat * heat);
        green += stopped * (soot + 0.62f * heat * heat * heat);
        blue += stopped * (soot + 0.26f * std::pow(heat, 5.0f));
        through -= stopped;
    }
    const float alpha = 1 - through;
    const auto shown = [alpha](float light) {
        return std::pow(std::min(1.0f, light / std::max(alpha, 0.001f)), 1 / 2.2f);
    };
    return {shown(red), shown(green), shown(blue), alpha * Smooth(1, 0.85f, std::max(std::fabs(x), std::fabs(y)))};
}

/// The burst of burning gas at a muzzle, or where a shot strikes steel; each frame is another one.
Pixel PaintFlash(float x, float y, float time) {
    constexpr int kNoPeriod = 1 << 20;
    // away keeps the divisions by the radius finite at the centre. The four frames get the seeds
    // 7, 17, 27 and 37, whole cells apart in the noise, so they look unrelated.
    const float radius = std::sqrt(x * x + y * y), away = std::max(radius, 0.001f), seed = time * 40 + 7;
    // Depends on the direction alone, so the value holds along a whole ray from the centre.
    const float ray = Turbulence({x / away * 2.3f + 50, y / away * 2.3f + 50, seed}, 3, kNoPeriod);
    const float torn = Turbulence({x * 3 + 20, y * 3 + 20, seed}, 3, kNoPeriod);
    const float reach = std::clamp(0.5f + 1.5f * ray, 0.2f, 0.98f);
    const float core = 0.7f * Smooth(0.42f, 0, radius);
    const float heat = std::max(core, Smooth(0, 1, 1 - radius / reach + 0.35f * torn * radius));
    return {1, std::min(1.0f, 0.42f + 0.75f * heat), std::min(1.0f, 0.1f + 0.95f * heat * heat),
            std::min(1.0f, 1.5f * heat) * Smooth(1, 0.85f, radius)};
}

/// Burnt ground, with rays of soot.
Pixel PaintScorch(float x, float y, float /*time*/) {
    constexpr int kNoPeriod = 1 << 20;
    const float radius = std::sqrt(x * x + y * y), away = std::max(radius, 0.001f);
    const float ray = Turbulence({x / away * 3 + 30, y / away * 3 + 30, 2.5f}, 3, kNoPeriod);
    const float spots = Turbulence({x * 5 + 90, y * 5 + 90, 8.5f}, 4, kNoPeriod);
    // Full soot near the centre, none beyond an outer edge that ray moves in and out around 0.95.
    const float soot = Smooth(0.95f + 0.6f * ray, 0.1f, radius + 0.25f * spots);
    const float earth = 0.16f + 0.16f * Smooth(0.05f, 0.3f, spots + 0.4f * radius);
    return {1.1f * earth, earth, 0.85f * earth, 0.9f * soot * Smooth(1, 0.8f, radius)};
}

// ---- What is stencilled on armour ----

/// Worn white paint where the distance to a shape is below 0.
Pixel Stencil(float x, float y, float distance) {
    constexpr int kNoPeriod = 1 << 20;
    const float worn = Turbulence({x * 4 + 70, y * 4 + 70, 1.5f}, 4, kNoPeriod);
    // The edge fades over 0.03, about two pixels of a frame that is 128 wide and spans 2. Where
    // worn passes 0.3 the paint is gone; this depends on the place alone, so all stencils are
    // chipped alike.
    return {0.84f, 0.82f, 0.75f, 0.94f * Smooth(0.015f, -0.015f, distance) * Smooth(0.3f, 0.2f, worn)};
}

// Negative inside; width and height are half the box, measured from its middle. In the shapes
// below, min joins two distances and max keeps what they share.
float BoxDistance(float x, float y, float width, float height) {
    return std::max(std::fabs(x) - width, std::fabs(y) - height);
}

/// A digit of bars, as on a clock, with cut corners and the bridges of a stencil.
Pixel PaintDigit(int digit, float x, float y) {
    // From the top clockwise, then the middle.
    constexpr int kBars[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
    constexpr float kWide = 0.5f, kHigh = 0.86f, kThick = 0.13f;
    constexpr float kX = kWide - kThick, kY = kHigh - kThick;
    constexpr Vector kMiddles[] = {{0, kY},        {kX, kY / 2},  {kX, -kY / 2}, {0, -kY},
                                   {-kX, -kY / 2}, {-kX, kY / 2}, {0, 0}};
    float distance = 1;
    for (int bar = 0; bar < 7; ++bar) {
        // digit must be 0 to 9 to stay within the table; bit n switches on bar n.
        if (!(kBars[digit] >> bar & 1)) continue;
        const bool level = bar % 3 == 0;
        distance = std::min(distance, BoxDistance(x - kMiddles[bar].X, y - kMiddles[bar].Y, level ? kWide : kThick,
                                                  level ? kThick : kY / 2 + kThick));
    }
    // Cuts where |x| + |y| passes 1.2. The 0.7, about 1 / sqrt(2), turns the sum into a distance
    // across the slanted edge.
    const float corner = (std::fabs(x) + std::fabs(y) - kWide - kHigh + 0.16f) * 0.7f;
    // The last term clears a strip 0.07 wide down the middle: the bridges in the level bars.
    return Stencil(x, y, std::max({distance, corner, 0.035f - std::fabs(x)}));
}

/// A shield with a line across.
Pixel PaintGreyline(float x, float y, float /*time*/) {
    const float shield = std::max({std::fabs(x) - 0.7f, y - 0.84f, 0.75f * std::fabs(x) - 0.66f * y - 0.56f});
    const float line = std::fabs(y - 0.16f) - 0.13f;
    // The term with 0.07 is below 0 only where shield lies between -0.14 and 0, which leaves a rim
    // along the inside. The outer max keeps the line from sticking out of the shield.
    return Stencil(x, y, std::max(shield, std::min(std::fabs(shield + 0.07f) - 0.07f, line)));
}

/// A prism with one side in the light.
Pixel PaintCorvane(float x, float y, float /*time*/) {
    const float triangle = std::max(0.9f * std::fabs(x) + 0.44f * y - 0.36f, -y - 0.76f);
    // The filled side: the part of the triangle to the right of a slightly slanted line.
    const float facet = std::max(triangle, 0.1f - x - 0.14f * y);
    return Stencil(x, y, std::min(std::fabs(triangle + 0.06f) - 0.06f, facet));
}

/// A bell buoy on its wave.
Pixel PaintAuthority(float x, float y, float /*time*/) {
    const float bell = std::max({std::fabs(x) - 0.3f + 0.28f * y, y - 0.5f, -y - 0.22f});
    const float top = std::sqrt(x * x + (y - 0.66f) * (y - 0.66f)) - 0.13f;
    const float wave = std::max(std::fabs(y + 0.5f - 0.08f * std::sin(9 * x)) - 0.09f, std::fabs(x) - 0.8f);
    return Stencil(x, y, std::min({bell, top, wave}));
}

// ---- Sheets ----

using Painter = std::function<Pixel(float x, float y, float time)>;

bool PaintSheet(const std::filesystem::path& file, int columns, int rows, const Painter& paint) {
    const int width = columns * kFrameSize, height = rows * kFrameSize;
    std::vector<std::uint8_t> pixels(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * 4);
    // paint may run on several threads at once, so a painter must not change shared state. The
    // jobs write separate rows, so the buffer needs no lock.
    Engine::ParallelFor("Paint", height, 4, [&](int first, int end) {
        for (int row = first; row < end; ++row) {
            for (int column = 0; column < width; ++column) {
                const auto place = [](int pixel) {
                    return (static_cast<float>(pixel % kFrameSize) + 0.5f) / kFrameSize * 2 - 1;
                };
                // Left to right, then down: in a sheet of 8x4, row 130 and column 300 lie in frame
                // 10, time 10 / 32. The last frame stops short of 1, so the ring of fire doesn't
                // show its first frame twice.
                const int frame = row / kFrameSize * columns + column / kFrameSize;
                const Pixel pixel =
                    paint(place(column), -place(row), static_cast<float>(frame) / static_cast<float>(columns * rows));
                std::uint8_t* target = &pixels[(static_cast<std::size_t>(row) * static_cast<std::size_t>(width) +
                                                static_cast<std::size_t>(column)) *
                                               4];
                // Painters may return more than 1; without the clamp that would not fit into a
                // byte.
                for (const float value : {pixel.Red, pixel.Green, pixel.Blue, pixel.Alpha})
                    *target++ = static_cast<std::uint8_t>(std::lround(std::clamp(value, 0.0f, 1.0f) * 255));
            }
        }
    });

    const auto columnCount = static_cast<std::uint32_t>(width), rowCount = static_cast<std::uint32_t>(height);
    std::string error;
    if (Platform::SavePng(file, {columnCount, rowCount, pixels.data(), std::size_t{4} * columnCount}, &error))
        return true;
    std::fprintf(stderr, "%s: %s\n", file.c_str(), error.c_str());
    return false;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "PaintParticles <folder>\n");
        return 2;
    }
    const std::filesystem::path folder = argv[1];
    Engine::JobSystem::Start(-1);
    // && stops this group at the first failure, while &= below still evaluates its right side:
    // digits and emblems are tried even then, and Stop is reached either way.
    bool ok = PaintSheet(folder / "fire_8x4.png", 8, 4, PaintFire) &&
              PaintSheet(folder / "smoke_4x4.png", 4, 4, PaintSmoke) &&
              PaintSheet(folder / "blast_4x4.png", 4, 4, PaintBlast) &&
              PaintSheet(folder / "flash_2x2.png", 2, 2, PaintFlash);
    for (int digit = 0; digit < 10; ++digit)
        ok &= PaintSheet(folder / ("number_" + std::to_string(digit) + ".png"), 1, 1,
                         [digit](float x, float y, float) { return PaintDigit(digit, x, y); });
    ok &= PaintSheet(folder / "scorch.png", 1, 1, PaintScorch) &&
          PaintSheet(folder / "emblem_greyline.png", 1, 1, PaintGreyline) &&
          PaintSheet(folder / "emblem_corvane.png", 1, 1, PaintCorvane) &&
          PaintSheet(folder / "emblem_authority.png", 1, 1, PaintAuthority);
    Engine::JobSystem::Stop();
    return ok ? 0 : 1;
}
