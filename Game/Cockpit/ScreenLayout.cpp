/*
 * Works out where each display of the cabin appears in the window. LayoutCockpitScreens takes the
 * size of a display's glass from the seated eye in cabin space, then projects the face through the
 * cabin and view matrices to get a mapping from glass to window and back. Faces wholly in front of
 * the eye also get the largest upright rectangle that fits them, which LargestRectIn finds by two
 * nested peak searches.
 */
#include "Cockpit/ScreenLayout.h"

#include "Cockpit/ScreenPlane.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <utility>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4X4;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;
using Engine::UI::Rect;

namespace {

/// The place and value of the peak of a function that rises and then falls.
template <typename Function>
std::pair<float, float> FindPeak(float low, float high, const Function& function) {
    // Golden section search: with this ratio one of the two inner samples can be used again, so
    // each round costs a single call. After 24 rounds about a hundred-thousandth of the range is
    // left, or 0.01 pixels of 1000.
    constexpr float kGolden = 0.618034f;
    float a = high - kGolden * (high - low), b = low + kGolden * (high - low);
    float atA = function(a), atB = function(b);
    for (int i = 0; i < 24; ++i) {
        if (atA < atB) {
            // The peak lies right of a, so a becomes the lower end and b takes its place. The
            // other branch mirrors this.
            low = std::exchange(a, b);
            atA = atB;
            atB = function(b = low + kGolden * (high - low));
        } else {
            high = std::exchange(b, a);
            atB = atA;
            atA = function(a = high - kGolden * (high - low));
        }
    }
    return atA > atB ? std::pair{a, atA} : std::pair{b, atB};
}

/// Where a level line enters and leaves the quad.
std::pair<float, float> SpanAt(const std::array<XMFLOAT2, 4>& corners, float y) {
    // The span starts inside out, so a line that misses the quad comes back with right below left
    // and gives a negative width.
    float left = 1e30f, right = -1e30f;
    for (std::size_t i = 0; i < 4; ++i) {
        const XMFLOAT2 &from = corners[i], &to = corners[(i + 1) % 4];
        if (y < std::min(from.y, to.y) || y > std::max(from.y, to.y)) continue;
        const float rise = to.y - from.y;
        // A level edge gives only its first end; the other one comes from the next edge.
        const float x = std::abs(rise) > 1e-6f ? from.x + (to.x - from.x) * (y - from.y) / rise : from.x;
        left = std::min(left, x);
        right = std::max(right, x);
    }
    return {left, right};
}

/// Pixels a metre: what the seated pilot sees of the face, so that its texts are as sharp as on a flat HUD.
float GlassDensity(const XMFLOAT3& fromEye, const XMFLOAT3& normal, float height, float fieldOfView) {
    // The root turns the scale of the projected area into one of length, which allows for faces
    // seen at a slant. With 1080 pixels and 80 degrees, a face straight ahead gets about 644
    // pixels a metre at 1 m and half of that at 2 m. The floor of 0.2 m stops the density from
    // exploding close to the eye.
    const float ahead = std::max(0.2f, fromEye.z);
    return height / 2 / std::tan(fieldOfView * kRadiansPerDegree / 2) *
           std::sqrt(std::abs(Engine::Dot(normal, fromEye)) / (ahead * ahead * ahead));
}

XMFLOAT3 IntoWorld(const XMFLOAT3& v, float w, const XMFLOAT4X4& cabin) {
    // Vectors are rows here. A w of 1 adds the cabin's position, for points; a w of 0 only turns
    // the vector, for directions.
    const auto axis = [&](int k) {
        return v.x * cabin.m[0][k] + v.y * cabin.m[1][k] + v.z * cabin.m[2][k] + w * cabin.m[3][k];
    };
    return {axis(0), axis(1), axis(2)};
}

} // namespace

Rect LargestRectIn(const std::array<XMFLOAT2, 4>& corners) {
    const auto [top, bottom] =
        std::minmax_element(corners.begin(), corners.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
    // In a convex quad it is enough to look at the top and bottom levels: what lies inside at both
    // lies inside between them. The width can be negative here.
    const auto between = [&](float y0, float y1) {
        const auto [left0, right0] = SpanAt(corners, y0);
        const auto [left1, right1] = SpanAt(corners, y1);
        const float left = std::max(left0, left1);
        return Rect{left, y0, std::min(right0, right1) - left, y1 - y0};
    };
    const auto area = [&](float y0, float y1) {
        const Rect rect = between(y0, y1);
        return rect.Height * std::max(rect.Width, 0.0f);
    };
    const auto bestBottom = [&](float y0) { return FindPeak(y0, bottom->y, [&](float y1) { return area(y0, y1); }); };
    // The outer search tries top edges, and scores each by the best area that the inner search
    // finds for any bottom edge below it.
    const float y0 = FindPeak(top->y, bottom->y, [&](float y) { return bestBottom(y).second; }).first;
    Rect rect = between(y0, bestBottom(y0).first);
    rect.Width = std::max(0.0f, rect.Width);
    return rect;
}

CockpitScreenLayout LayoutCockpitScreens(const CockpitDimensions& dimensions, const XMFLOAT4X4& cabin,
                                         const XMFLOAT4X4& viewProjection, float width, float height,
                                         const ScreenLayoutOptions& options) {
    CockpitScreenLayout layout;
    const XMFLOAT3 eye = dimensions.Eye + options.HeadOffset;
    for (std::size_t kind = 0; kind < layout.size(); ++kind) {
        const CockpitRect& face = dimensions.Displays[kind];
        ScreenPlacement& placement = layout[kind];
        ScreenPanel& panel = placement.Panel;

        const float density = GlassDensity(face.Centre - eye, face.Normal(), height, options.FieldOfView);
        // At least one pixel, since the glass size is divided by below.
        panel.Glass.Width = std::max(1.0f, std::round(face.Width * density));
        panel.Glass.Height = std::max(1.0f, std::round(face.Height * density));
        panel.FacePoint = IntoWorld(face.Centre, 1, cabin);
        panel.FaceNormal = Engine::Normalize(IntoWorld(face.Normal(), 0, cabin));

        // The face is flat, so three projected vectors take every point of its glass to the window.
        const XMFLOAT3 corner = face.Centre - face.Right * (face.Width / 2) + face.Up * (face.Height / 2);
        const auto row = [&](const XMFLOAT3& v, float w) {
            const PlanePoint p = ProjectToWindow(IntoWorld(v, w, cabin), w, viewProjection, width, height);
            return std::array{p.X, p.Y, p.Depth};
        };
        // One glass pixel to the right, one down and the top left corner, each not yet divided by
        // depth, so they can be added up. Up is negated because glass rows count downwards.
        panel.ToScreen = {row(face.Right * (face.Width / panel.Glass.Width), 0),
                          row(face.Up * (-face.Height / panel.Glass.Height), 0), row(corner, 1)};
        const float right = panel.Glass.Width, bottom = panel.Glass.Height;
        const std::array<XMFLOAT2, 4> ends{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
        int inFront = 0;
        for (std::size_t i = 0; i < ends.size(); ++i)
            if (const std::optional<XMFLOAT2> point = panel.GlassToScreen(ends[i])) {
                placement.Corners[i] = *point;
                ++inFront;
            }
        // The determinant is positive only if the eye is on the front side of the face. Edge-on it
        // is zero and has no inverse; the negated test also turns away NaN.
        if (!(Determinant(panel.ToScreen) > 0) || inFront == 0) continue;
        panel.ToGlass = Inverse(panel.ToScreen);
        panel.Mapped = true;
        // A face partly behind the eye still has its mapping, but its missing corners stay at
        // zero, so no rectangle is sought.
        placement.Bound = inFront == 4;
        if (placement.Bound) placement.Rect = LargestRectIn(placement.Corners);
    }
    return layout;
}
