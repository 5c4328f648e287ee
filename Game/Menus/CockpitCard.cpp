/*
 * Tells how well a cockpit's cameras cover the surroundings, as a line of text and as two coloured
 * discs. CameraCoverage asks for the colour of 360 directions once, in its constructor, and Draw
 * then paints the stored colours without needing the cockpit. Both loops must map a slice number
 * to the same angle, or the colours would land in the wrong places.
 */
#include "Menus/CockpitCard.h"

#include "Mech/CameraHealth.h"
#include "Mech/CockpitDef.h"
#include "Mech/MechClass.h"
#include "Menus/HangarTexts.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>

using Engine::Color;

namespace {

constexpr float kDegree = std::numbers::pi_v<float> / 180;
constexpr float kQuickFeed = 20; // pictures a second

constexpr Color Bytes(int r, int g, int b, int a) {
    return {static_cast<float>(r) / 255, static_cast<float>(g) / 255, static_cast<float>(b) / 255,
            static_cast<float>(a) / 255};
}
constexpr Color kCovered = Bytes(76, 217, 106, 208), kSlow = Bytes(255, 184, 48, 208);
constexpr Color kBlind = Bytes(128, 24, 20, 176), kOutline = Bytes(255, 255, 255, 96);

// A main camera counts as quick whatever its rate. A slow feed is merely remembered, because a
// later camera may cover the same direction better: with feeds at 10 and 30 Hz the result is
// kCovered, in either order.
Color ColorOf(const CockpitDef& cockpit, float yaw, float pitch) {
    bool isSeen = false;
    for (const CockpitCamera& camera : cockpit.Cameras) {
        if (!cockpit.IsInUse(camera) || !camera.Covers(yaw, pitch)) continue;
        if (camera.Role == CameraRole::Main || camera.RefreshHz >= kQuickFeed) return kCovered;
        isSeen = true;
    }
    return isSeen ? kSlow : kBlind;
}

/// A slice of a circle; angle 0 points up, growing clockwise.
void FillSlice(Engine::UI::DrawList& draw, float x, float y, float radius, float from, float to, const Color& color) {
    // Sine for x and minus cosine for y, as y grows downwards: 90 degrees lies to the right. The
    // outer edge is straight, which doesn't show at slices of 3 degrees or less.
    draw.FillTriangle(x, y, x + radius * std::sin(from * kDegree), y - radius * std::cos(from * kDegree),
                      x + radius * std::sin(to * kDegree), y - radius * std::cos(to * kDegree), color);
}

} // namespace

std::string DescribeCockpitCameras(const MechClass& mechClass) {
    const CockpitDef& cockpit = CockpitFor(mechClass.Name);
    const CockpitCoverage coverage = MeasureCockpitCoverage(mechClass);
    const auto feeds = std::ranges::count(cockpit.Cameras, CameraRole::Feed, &CockpitCamera::Role);
    return fmt::format("Cameras ({} cockpit, {}): {} · {} · blind {:.0f}° of the horizon, {:.0f}° on slow feeds · "
                       "front {:+.0f}° to {:+.0f}° · a tank at the feet hidden within {:.0f} m",
                       CockpitKindName(cockpit.Kind), cockpit.Layout,
                       cockpit.Cameras.empty() ? "none" : cockpit.Cameras.front().Name,
                       CountOf(static_cast<int>(feeds), "feed"), coverage.BlindDegrees, coverage.SlowDegrees,
                       coverage.FrontLowDegrees, coverage.FrontHighDegrees, coverage.HiddenWithinMetres);
}

CameraCoverage::CameraCoverage(const CockpitDef& cockpit) {
    for (int i = 0; i < kSlices; ++i) {
        // Sampled in the middle of the slice, not on its edge. Slice 0 stands for yaw -178.5 and
        // for pitch -89.25.
        const float middle = static_cast<float>(i) + 0.5f;
        const auto slice = static_cast<std::size_t>(i);
        const float pitch = middle * 180 / kSlices - 90;
        m_Around[slice] = ColorOf(cockpit, middle * 360 / kSlices - 180, 0);
        m_Front[slice] = ColorOf(cockpit, 0, pitch);
        m_Back[slice] = ColorOf(cockpit, 180, pitch);
    }
}

void CameraCoverage::Draw(Engine::UI::PaintContext& context, const Engine::UI::Rect& rect) const {
    Engine::UI::DrawList& draw = context.Draw;
    // The discs sit in the left and right halves of the rectangle, so a quarter of its width
    // limits the radius as well as half its height.
    const float s = context.Scale, radius = std::min(rect.Height / 2, rect.Width / 4) - 4 * s;
    const float y = rect.CentreY(), top = rect.X + rect.Width / 4, side = rect.X + rect.Width * 3 / 4;
    for (int i = 0; i < kSlices; ++i) {
        const auto slice = static_cast<std::size_t>(i);
        // Slice 60 starts at turn 0, straight ahead, which is drawn upwards. Its rise is 90: the
        // horizon, to the right for the front and to the left for the back.
        const float turn = static_cast<float>(i) * 360 / kSlices - 180, rise = static_cast<float>(i) * 180 / kSlices;
        FillSlice(draw, top, y, radius, turn, turn + 360.0f / kSlices, m_Around[slice]);
        // The mech looks to the right: its front is the right half, from below upwards.
        FillSlice(draw, side, y, radius, 180 - rise, 180 - rise - 180.0f / kSlices, m_Front[slice]);
        FillSlice(draw, side, y, radius, 180 + rise, 180 + rise + 180.0f / kSlices, m_Back[slice]);
    }
    draw.StrokeCircle(top, y, radius, s, kOutline);
    draw.FillTriangle(top, y - 7 * s, top + 5 * s, y + 5 * s, top - 5 * s, y + 5 * s, kOutline);

    // The ground line is a chord 0.98 of the radius below the centre. By Pythagoras its half
    // length is about 0.2 of the radius, so both ends meet the circle.
    const float ground = y + 0.98f * radius, half = radius * std::sqrt(1 - 0.98f * 0.98f);
    draw.StrokeCircle(side, y, radius, s, kOutline);
    draw.AddLine(side - half, ground, side + half, ground, s, kOutline);
    draw.FillRect({side - 3 * s, y - 8 * s, 6 * s, 16 * s}, kOutline);
}
