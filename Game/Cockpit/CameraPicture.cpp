/*
 * Turns a record of camera faults into either translucent rectangles over a screen's picture or
 * values in a lens's effect layers. Both paths ask DropoutActive, so a blackout falls at the same
 * clock time in each. The drawing path first works out strength, flash and edge band, then paints
 * base, tears, speckles, green tint and flash in that order, since later fills blend over earlier
 * ones. Nothing is kept between calls: movement comes from Clock and the scatter of the speckles
 * from Seed, both given in the record.
 */
#include "Cockpit/CameraPicture.h"

#include "Cockpit/LensMath.h"
#include "Mech/CockpitDef.h"

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr float kDropoutSeconds = 0.12f, kDropoutDarkness = 0.85f;

/// 0 to below 1, from the lower 24 bits.
float Scatter(std::uint32_t n) {
    // 24 bits fit a float exactly, so the largest result is 1 - 2^-24 and never rounds up to 1.
    return static_cast<float>(MixBits(n) & 0xFFFFFF) * 0x1p-24f;
}

/// Draws one picture's faults and counts its rectangles.
struct StaticPainter {
    Engine::UI::DrawList& List;
    const Rect& Picture;
    const CameraScreenEffect& Effect;
    float Strength; ///< Of the static, 0..1.
    float Band;     ///< Width of the edge that the static keeps to; 0 covers the picture.
    int Count = 0;

    void Fill(const Rect& rect, const Color& color) {
        List.FillRect(rect, color);
        ++Count;
    }
    void FillBand(const Color& color);
    void DrawBase();
    void DrawTears();
    void DrawSpeckles();
    void DrawMonochrome();
};

// The side strips lie between the top and bottom ones, so no corner is filled twice and a
// translucent colour stays even.
void StaticPainter::FillBand(const Color& color) {
    const float inner = Picture.Height - 2 * Band;
    Fill({Picture.X, Picture.Y, Picture.Width, Band}, color);
    Fill({Picture.X, Picture.Bottom() - Band, Picture.Width, Band}, color);
    Fill({Picture.X, Picture.Y + Band, Band, inner}, color);
    Fill({Picture.Right() - Band, Picture.Y + Band, Band, inner}, color);
}

void StaticPainter::DrawBase() {
    if (Effect.NoSignal) {
        if (Band > 0) return FillBand({0.02f, 0.02f, 0.025f, 0.75f});
        return Fill(Picture, {0.02f, 0.02f, 0.025f, 1});
    }
    // With an edge band neither the grey veil nor the dropout is drawn, so the static leaves the
    // middle clear.
    if (!(Strength > 0) || Band > 0) return;
    Fill(Picture, {0.45f, 0.47f, 0.48f, 0.12f + 0.3f * Strength});
    if (Effect.DropoutActive()) Fill(Picture, {0.03f, 0.03f, 0.035f, kDropoutDarkness});
}

void StaticPainter::DrawTears() {
    const int tears = Effect.NoSignal ? 5 : 2 + static_cast<int>(4 * Strength);
    const Color color{0.8f, 0.82f, 0.85f, (Effect.NoSignal ? 0.1f : 0.08f) + 0.14f * Strength};
    for (std::uint32_t k = 0; k < static_cast<std::uint32_t>(tears); ++k) {
        const float fall = (0.07f + 0.05f * Scatter(7 + 31 * k)) * Effect.Clock;
        // Each tear falls 0.07 to 0.12 picture heights a second from a start of its own, and fmod
        // brings it back to the top.
        const float top = Picture.Y + std::fmod((fall + Scatter(97 * k)) * Picture.Height, Picture.Height);
        const float height = (0.01f + 0.035f * Scatter(3 + 13 * k)) * Picture.Height;
        const float width = Band > 0 ? Band : Picture.Width;
        Fill({Picture.X, top, width, height}, color);
        if (Band > 0) Fill({Picture.Right() - Band, top, Band, height}, color);
    }
}

void StaticPainter::DrawSpeckles() {
    const float width = Picture.Width, height = Picture.Height;
    // The share of the picture that the band covers, so that a band gets fewer speckles: 200 by
    // 100 with a band of 7 gives 2 * 7 * 300 / 20000 = 0.21. The count raises that to 0.25, hence
    // 55 speckles at full strength instead of 220.
    const float area =
        Band > 0 ? std::clamp(2 * Band * (width + height) / std::max(1.0f, width * height), 0.0f, 1.0f) : 1;
    const int count = static_cast<int>(std::max(0.25f, area) * Strength * 220);
    const float size = std::max(1.5f, 0.006f * std::min(width, height));
    for (std::uint32_t i = 0; i < static_cast<std::uint32_t>(count); ++i) {
        // Clock plays no part here, so the speckles stay put until Seed changes.
        const std::uint32_t seed = Effect.Seed * 7919 - i * 2048144777u;
        float x = Scatter(seed) * width, y = Scatter(seed ^ 2654435769u) * height;
        if (Band > 0 && x > Band && y > Band && x < width - Band && y < height - Band) {
            // Out of the picture's middle, into the band of the nearest edge.
            const float depth = Band * Scatter(seed + 1), nearest = std::min({x, width - x, y, height - y});
            // The equality tests work because nearest is a copy of one of these four values.
            if (nearest == x)
                x = depth;
            else if (nearest == width - x)
                x = width - depth;
            else if (nearest == y)
                y = depth;
            else
                y = height - depth;
        }
        const float grey = 0.5f + 0.5f * Scatter(seed + 5);
        Fill({Picture.X + x, Picture.Y + y, (1 + 3 * Scatter(seed + 9)) * size, size},
             {grey, grey, grey, 0.35f + 0.45f * Strength});
    }
}

void StaticPainter::DrawMonochrome() {
    Fill(Picture, {0.1f, 0.55f, 0.2f, 0.28f});
    const float pitch = std::max(4.0f, Picture.Height / 90);
    for (float y = 0; y < Picture.Height; y += pitch)
        Fill({Picture.X, Picture.Y + y, Picture.Width, 0.4f * pitch}, {0, 0.05f, 0, 0.18f});
}

} // namespace

bool CameraScreenEffect::DropoutActive() const {
    if (NoSignal || !(DamageStatic > 0)) return false;
    // The floor of 0.2 s keeps each interval longer than the 0.12 s dropout at its start; limits
    // given in reverse collapse to the larger one.
    const float shortest = std::max(0.2f, FlickerMinSeconds), longest = std::max(shortest, FlickerMaxSeconds);
    float time = std::max(0.0f, Clock);
    std::uint32_t n = 17;
    // Walks the intervals from clock 0 on every call, so the same clock gives the same answer
    // without stored state. With limits of 2 and 4, a clock of 0.1 lies in the first dropout and
    // 0.5 does not. The cap bounds the work; past 4096 intervals there are no dropouts.
    for (int i = 0; i < 4096; ++i, n += 2654435761u) {
        const float interval = shortest + Scatter(n) * (longest - shortest);
        if (time < interval) return time < kDropoutSeconds;
        time -= interval;
    }
    return false;
}

float CameraScreenEffect::ApplyToLens(Engine::LensLayers& layers) const {
    layers.EffectA = std::clamp(std::max(DamageStatic, ExtraStatic), 0.0f, 1.0f);
    layers.EffectSwitchA = NoSignal;
    layers.EffectB = std::clamp(Dazzle, 0.0f, 1.0f);
    layers.EffectC = std::clamp(Whiteout, 0.0f, 1.0f);
    layers.EffectSwitchB = Monochrome && !NoSignal;
    layers.EffectValue = Clock;
    layers.EffectWord = Seed;
    if (!DropoutActive()) return 0;
    // The larger value wins, so darkness already in the layer is not lessened.
    layers.EffectD = std::max(layers.EffectD, kDropoutDarkness);
    return kDropoutDarkness;
}

CameraScreenEffect SwitchedCameraEffect(const CockpitCamera& camera, float density) {
    if (camera.Direct) return {};
    // Particle static reaches 0.6 at most, and as ExtraStatic it causes no dropouts. Noise of 0.5
    // at density 1 gives 0.3.
    return {.ExtraStatic = 0.6f * std::clamp(camera.HalvorneNoise * density, 0.0f, 1.0f),
            .Monochrome = camera.Color == CameraColor::MonoGreen};
}

int DrawCameraStatic(Engine::UI::DrawList& list, const Rect& picture, const CameraScreenEffect& effect) {
    const float strength =
        effect.NoSignal ? 1 : std::clamp(std::max(effect.DamageStatic, effect.ExtraStatic), 0.0f, 1.0f);
    const float flash = std::clamp(std::max(effect.Dazzle, effect.Whiteout), 0.0f, 1.0f);
    // The negated tests make a NaN size draw nothing as well.
    if (!(picture.Width > 0 && picture.Height > 0) || !(strength > 0 || effect.Monochrome || flash > 0)) return 0;

    const float band = effect.EdgeBand ? 0.07f * std::min(picture.Width, picture.Height) : 0;
    StaticPainter painter{list, picture, effect, strength, band};
    painter.DrawBase();
    if (strength > 0) {
        painter.DrawTears();
        painter.DrawSpeckles();
    }
    if (effect.Monochrome && !effect.NoSignal && !effect.EdgeBand) painter.DrawMonochrome();
    // Unlike the tint, the flash covers the whole picture even when the static keeps to the edge.
    if (flash > 0) painter.Fill(picture, {1, 0.98f, 0.92f, 0.95f * flash});
    return painter.Count;
}
