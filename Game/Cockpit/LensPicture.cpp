/*
 * Measures how much of the picture drops, mud and frost cover, and turns the lens state into
 * renderer layers and flat shapes for the draw list. Places are shares of the picture's width and
 * height, while radii are shares of its height. The cover of the middle leads to a scale that
 * keeps it under the weather's cap, and BuildLayers applies that scale to whatever touches the
 * middle. The progress of a clearing sets the wiper's angle and how much of the view is blocked.
 * The lens state itself is only read.
 */
#include "Cockpit/LensMath.h"
#include "Cockpit/LensState.h"

#include "Mech/MechMath.h"

#include <algorithm>
#include <bit>
#include <cmath>

using Engine::Color;

// What a lens hides of the picture, and how it is handed to the renderer.

namespace {

constexpr float kCentreLow = 0.35f, kCentreHigh = 0.65f; // the middle of the picture, across and down

/// The part of a round spot's box that lies in the middle of the picture, as a share of the box.
float ShareInCentre(float x, float y, float radius) {
    // The radius is a share of the height, so it is divided by the aspect to compare with x. The
    // lower limit keeps a spot of radius 0 from dividing by zero.
    const float halfWidth = std::max(1e-6f, radius / kLensAspect), halfHeight = std::max(1e-6f, radius);
    const auto overlap = [](float centre, float half) {
        // For a centre at 0.35 and a half of 0.1, the box runs from 0.25 to 0.45, and 0.1 of its
        // 0.2 lies inside: 0.5.
        return std::max(0.0f, std::min(kCentreHigh, centre + half) - std::max(kCentreLow, centre - half)) / (2 * half);
    };
    return overlap(x, halfWidth) * overlap(y, halfHeight);
}

struct CellCentre {
    float X, Y;
};
CellCentre CentreOf(int column, int row, int columns, int rows) {
    return {(static_cast<float>(column) + 0.5f) / static_cast<float>(columns),
            (static_cast<float>(row) + 0.5f) / static_cast<float>(rows)};
}

} // namespace

// Areas are simply added, so drops that overlap count twice.
float LensState::DropCover(bool rain) const {
    float cover = 0;
    for (const LensDrop& drop : Drops)
        if (drop.Rain == rain) cover += GlassArea(drop.Radius);
    return cover;
}

float LensState::MudCover() const {
    float cover = 0;
    for (const MudSplat& splat : Mud) cover += GlassArea(splat.Radius) * splat.Opacity;
    return cover;
}

// Each cell has its own threshold and goes from clear to full within 0.03 above it: level 0.5 with
// threshold 0.485 gives 0.5. Column and row must lie in the frost grid, as the index is not
// checked.
float LensState::FrostAt(int column, int row) const {
    const float threshold = m_FrostThresholds[static_cast<std::size_t>(row * kFrostColumns + column)];
    return std::clamp((FrostLevel - threshold) / 0.03f, 0.0f, 1.0f);
}

float LensState::FrostCover() const {
    float cover = 0;
    for (int row = 0; row < kFrostRows; ++row)
        for (int column = 0; column < kFrostColumns; ++column) cover += FrostAt(column, row);
    return cover / kFrostCells;
}

// Frost counts only with full effects, as BuildLayers hands it over only then. A cell counts whole
// or not at all, by where its centre lies.
float LensState::CentralCover(LensEffects effects) const {
    if (effects == LensEffects::Off) return 0;
    float cover = 0;
    for (const LensDrop& drop : Drops) cover += ShareInCentre(drop.X, drop.Y, drop.Radius) * GlassArea(drop.Radius);
    for (const MudSplat& splat : Mud)
        cover += ShareInCentre(splat.X, splat.Y, splat.Radius) * GlassArea(splat.Radius) * splat.Opacity;
    if (effects == LensEffects::Full && FrostLevel > 0)
        for (int row = 0; row < kFrostRows; ++row)
            for (int column = 0; column < kFrostColumns; ++column) {
                const auto [x, y] = CentreOf(column, row, kFrostColumns, kFrostRows);
                if (x >= kCentreLow && x <= kCentreHigh && y >= kCentreLow && y <= kCentreHigh)
                    cover += FrostAt(column, row) / kFrostCells;
            }
    constexpr float kSide = kCentreHigh - kCentreLow;
    // Expressed as a share of the middle, whose area is 0.09: a cover of 0.018 gives 0.2. Half
    // effects halve it, in step with the layers' strength.
    return std::min(1.0f, cover / (kSide * kSide)) * (effects == LensEffects::Half ? 0.5f : 1.0f);
}

// With a cover of 0.4 and a cap of 0.1 the scale is 0.25. The test for a cover above 0 prevents a
// division by zero even if the cap is negative.
float LensState::CentralScale(const LensWeather& weather, LensEffects effects) const {
    const float cover = CentralCover(effects);
    return cover > 0 && cover > weather.CentralCap ? weather.CentralCap / cover : 1;
}

// -1 means that no clearing runs, so callers check IsClearing first. A clearing without duration
// counts as finished.
float LensState::ClearingProgress() const {
    if (!IsClearing()) return -1;
    return ClearingDuration > 0 ? std::clamp(ClearingElapsed / ClearingDuration, 0.0f, 1.0f) : 1;
}

float LensState::ClearingBlock() const {
    if (!IsClearing()) return 0;
    if (Kit.Kind == LensKind::Purge) return 1;
    const float t = ClearingProgress();
    // The shutter closes over the first fifth, stays shut and opens over the last: 0.5 at t = 0.1,
    // 1 from 0.2 to 0.8.
    return Kit.Kind == LensKind::Shutter ? std::clamp(5 * std::min(t, 1 - t), 0.0f, 1.0f) : 0;
}

// Rebuilds the layers from nothing. The emptied lists are moved through the reset, so their memory
// is reused while the other fields return to their defaults.
void LensState::BuildLayers(const LensWeather& weather, const LensTarget& target, Engine::LensLayers& layers) const {
    layers.Drops.clear();
    layers.Splats.clear();
    layers.Frost.clear();
    layers = {.Strength = target.Effects == LensEffects::Full   ? 1.0f
                          : target.Effects == LensEffects::Half ? 0.5f
                                                                : 0.0f,
              .Drops = std::move(layers.Drops),
              .Splats = std::move(layers.Splats),
              .Frost = std::move(layers.Frost)};
    if (target.Effects == LensEffects::Off) return;
    layers.PictureLeft = target.X;
    layers.PictureTop = target.Y;
    layers.PictureRight = target.X + target.Width;
    layers.PictureBottom = target.Y + target.Height;

    const float scale = target.CapCentre ? CentralScale(weather, target.Effects) : 1;
    // What touches the middle at all is faded as a whole; the rest keeps its opacity.
    const auto fade = [&](float x, float y, float radius) { return ShareInCentre(x, y, radius) > 0 ? scale : 1; };

    // On a screen of the cockpit nothing may reach over its edge: what lies there is drawn smaller.
    const bool whole = target.IsWhole();
    // The target's width measured in its own heights, so that distances across compare with radii:
    // width 0.25, height 0.5 and aspect 2 give 1.
    const float width = target.Width * target.Aspect / std::max(0.001f, target.Height);
    const auto roomAt = [&](float x, float y) {
        return whole ? 1e9f : std::max(0.0f, std::min({x * width, (1 - x) * width, y, 1 - y}));
    };
    const auto place = [&](auto& item, float x, float y) {
        item.X = (whole ? x : std::clamp(x, 0.0f, 1.0f)) * target.Width + target.X;
        item.Y = (whole ? y : std::clamp(y, 0.0f, 1.0f)) * target.Height + target.Y;
    };

    layers.Drops.reserve(Drops.size());
    for (const LensDrop& drop : Drops) {
        // The room is the distance to the nearest edge. A drop on the edge gets radius 0 but still
        // takes its place in the list.
        const float room = roomAt(drop.X, drop.Y);
        Engine::LensDrop& item = layers.Drops.emplace_back();
        place(item, drop.X, drop.Y);
        item.Radius = std::min(room, drop.Radius) * target.Height;
        item.VelocityX = drop.VelocityX * target.Width;
        item.VelocityY = drop.VelocityY * target.Height;
        item.Trail = std::min(room, drop.Trail) * target.Height;
        item.Opacity = fade(drop.X, drop.Y, drop.Radius);
        item.Running = drop.Running;
        item.Variant = drop.Rain;
    }
    for (const MudSplat& splat : Mud) {
        // Leaves 2.2 radii to the nearest edge: a room of 0.11 allows a radius of 0.05.
        const float radius = std::min(roomAt(splat.X, splat.Y) / 2.2f, splat.Radius);
        Engine::LensSplat& item = layers.Splats.emplace_back();
        place(item, splat.X, splat.Y);
        item.Size = radius * target.Height;
        // On a cockpit screen the drip ends at the lower edge: at y 0.8 with radius 0.05, at most
        // 0.15 is left.
        item.Drip = (whole ? splat.Smear : std::min(splat.Smear, std::max(0.0f, 1 - splat.Y - radius))) * target.Height;
        item.Opacity = fade(splat.X, splat.Y, splat.Radius) * std::clamp(splat.Opacity, 0.0f, 1.0f);
        item.Smeared = splat.Wiped;
        // Carries the seed's bits unchanged in a float field, where a conversion could round large
        // seeds. The float's numeric value means nothing.
        item.Shape = std::bit_cast<float>(splat.Seed);
    }
    if (target.Fog) layers.Fog = std::clamp(Fog, 0.0f, 1.0f);
    if (target.Effects != LensEffects::Full || !(FrostLevel > 0)) return;

    // The grid covers the target, so a screen in it needs a finer one.
    const auto cells = [&](int count, float share) {
        // Ten cells over a target a quarter as wide as the picture become 40; 64 is the most.
        return whole ? count
                     : static_cast<int>(
                           std::clamp(std::ceil(static_cast<float>(count) / std::max(0.001f, share)), 1.0f, 64.0f));
    };
    const int columns = cells(kFrostColumns, target.Width), rows = cells(kFrostRows, target.Height);
    layers.FrostColumns = static_cast<std::uint32_t>(columns);
    layers.FrostRows = static_cast<std::uint32_t>(rows);
    layers.Frost.assign(static_cast<std::size_t>(columns * rows), 0);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            const auto [x, y] = CentreOf(column, row, columns, rows);
            const float u = (x - target.X) / target.Width, v = (y - target.Y) / target.Height;
            // Cells outside the target stay 0. Keeping u and v below 1 also keeps the lens column
            // and row inside the frost grid.
            if (!(u >= 0 && u < 1 && v >= 0 && v < 1)) continue;
            const int lensColumn = static_cast<int>(u * kFrostColumns), lensRow = static_cast<int>(v * kFrostRows);
            const auto [cellX, cellY] = CentreOf(lensColumn, lensRow, kFrostColumns, kFrostRows);
            // The fade is taken at the lens cell's centre, so fine cells that share a lens cell
            // get the same value.
            layers.Frost[static_cast<std::size_t>(row * columns + column)] =
                FrostAt(lensColumn, lensRow) * fade(cellX, cellY, 1.0f / 36);
        }
}

// Draws the fog tint, the wiper arm and the blocking cover, not the drops themselves, and returns
// how many shapes it added. It leaves before PushClip when there is nothing to draw, so the clips
// stay paired.
int DrawLensDrops(Engine::UI::DrawList& list, const Engine::UI::Rect& rect, const LensState& lens,
                  const LensWeather& weather, LensEffects effects, bool mainScreen) {
    if (effects == LensEffects::Off || !(rect.Width > 0 && rect.Height > 0)) return 0;
    int shapes = 0;
    list.PushClip(rect);
    const float tint = lens.Fog * weather.FogContrast * (effects == LensEffects::Half ? 0.5f : 1.0f);
    if (mainScreen && tint > 0.002f) {
        list.FillRect(rect, Color{0.7f, 0.73f, 0.76f, tint});
        ++shapes;
    }
    if (lens.IsClearing() && lens.Kit.WiperArm) {
        // The arm goes over and back in one clearing: from -80 degrees to 80 at half progress,
        // then back again. At a quarter it stands upright.
        const float progress = lens.ClearingProgress(), sweep = progress < 0.5f ? 2 * progress : 2 - 2 * progress;
        const float angle = (160 * sweep - 80) * kRadiansPerDegree, length = 1.1f * rect.Height;
        // The pivot is just below the rectangle and the arm is longer than its height, so the clip
        // is what cuts both ends.
        const float x = rect.CentreX(), y = rect.Bottom() + 0.02f * rect.Height;
        list.AddLine(x, y, x + length * std::sin(angle), y - length * std::cos(angle),
                     std::max(3.0f, 0.012f * rect.Height), Color{0.05f, 0.05f, 0.05f, 0.9f});
        ++shapes;
    }
    // Filled last, so it also covers the tint and the wiper.
    if (const float block = lens.ClearingBlock(); mainScreen && block > 0) {
        list.FillRect(rect, Color{0, 0, 0, block});
        ++shapes;
    }
    list.PopClip();
    return shapes;
}
