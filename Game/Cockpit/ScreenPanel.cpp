/*
 * Moves a flat drawing made in glass pixels onto a tilted monitor in the window and leaves out
 * what nearer things hide. ProjectOntoMonitor notes where the draw list ends and turns occluders
 * into masks; the caller then draws, and CopyDrawList warps whatever was added since. A triangle
 * goes through only the steps it needs: clipping on the glass, halving until straight edges fit
 * the perspective, and cutting by the masks. The canvas carries the state between the two calls,
 * so they must come in that order, with the same list and the same panel object.
 */
#include "Cockpit/ScreenPanel.h"

#include "Cockpit/ScreenPlane.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::UI::DrawCommand;
using Engine::UI::DrawList;
using Engine::UI::DrawVertex;
using Engine::UI::Rect;

namespace {

constexpr float kInFront = 0.003f; // metres before a face from which a thing can hide it
constexpr int kMostSplits = 14;

float Mix(float a, float b, float share) {
    return a + (b - a) * share;
}

} // namespace

// Rects that only share an edge don't overlap, but one of no width inside another does.
bool AreOverlapping(const Rect& a, const Rect& b) {
    return a.X < b.Right() && b.X < a.Right() && a.Y < b.Bottom() && b.Y < a.Bottom();
}

// ---- From the glass to the window and back ----

std::optional<XMFLOAT2> ScreenPanel::GlassToScreen(const XMFLOAT2& point) const {
    const PlanePoint p = Transform(ToScreen, point.x, point.y);
    if (!(p.Depth > kNearestDepth)) return std::nullopt;
    return XMFLOAT2{static_cast<float>(p.X / p.Depth), static_cast<float>(p.Y / p.Depth)};
}

std::optional<XMFLOAT2> ScreenPanel::ScreenToGlass(const XMFLOAT2& point) const {
    const PlanePoint p = Transform(ToGlass, point.x, point.y); // its depth is one over the eye's
    // An eye depth of 0.01 m shows up here as about 100, so anything larger is too near. Zero or
    // less means that the glass's plane isn't met before the eye.
    if (!(p.Depth > 0 && p.Depth <= 1 / kNearestDepth)) return std::nullopt;
    return XMFLOAT2{static_cast<float>(p.X / p.Depth), static_cast<float>(p.Y / p.Depth)};
}

ScreenPanel ScreenPanel::Refined(float times) const {
    ScreenPanel fine = *this;
    fine.Glass.Width = std::round(times * Glass.Width);
    fine.Glass.Height = std::round(times * Glass.Height);
    // The rounded size sets the scale, not `times`, so that the far corner keeps its place in the
    // window: 333 pixels times 1.5 round to 500, and across is about 1.5015.
    const double across = fine.Glass.Width / Glass.Width, down = fine.Glass.Height / Glass.Height;
    for (std::size_t i = 0; i < 3; ++i) {
        // Points are row vectors: x goes in through row 0 of ToScreen and comes out of column 0 of
        // ToGlass, so one is divided and the other multiplied.
        fine.ToScreen[0][i] /= across;
        fine.ToScreen[1][i] /= down;
        fine.ToGlass[i][0] *= across;
        fine.ToGlass[i][1] *= down;
    }
    return fine;
}

// ---- Binding a monitor ----

bool ProjectOntoMonitor(MonitorCanvas& canvas, DrawList& list, const ScreenPanel& panel,
                        std::span<const ScreenOccluder> occluders) {
    if (!panel.Mapped) return false;
    const std::optional<Rect> bounds = BoundsOnScreen(panel, panel.Glass);
    if (!bounds || !AreOverlapping(*bounds, list.GetClip())) return false;

    canvas.m_Panel = &panel;
    canvas.m_FirstVertex = list.Vertices.size();
    canvas.m_FirstIndex = list.Indices.size();
    canvas.m_Clip = list.GetClip();
    // A quarter of a pixel, but less on a small glass: a shorter side of 50 gives 0.15.
    canvas.m_Tolerance = std::min(0.25f, 0.003f * std::min(panel.Glass.Width, panel.Glass.Height));

    // How large a pixel of the glass is in the middle of what is seen of it.
    const Rect& clip = canvas.m_Clip;
    const float x = (std::max(bounds->X, clip.X) + std::min(bounds->Right(), clip.Right())) / 2;
    const float y = (std::max(bounds->Y, clip.Y) + std::min(bounds->Bottom(), clip.Bottom())) / 2;
    // One step right and one down in the window span an area on the glass. If it is 4 glass
    // pixels, a glass pixel is 1 / sqrt(4) = 0.5 window pixels wide. Should a point miss the
    // glass's plane, the factor stays 1.
    const auto middle = panel.ScreenToGlass({x, y}), across = panel.ScreenToGlass({x + 1, y}),
               down = panel.ScreenToGlass({x, y + 1});
    canvas.m_Magnification = 1;
    if (middle && across && down) {
        const float area =
            std::abs((across->x - middle->x) * (down->y - middle->y) - (across->y - middle->y) * (down->x - middle->x));
        canvas.m_Magnification = std::clamp(1 / std::sqrt(std::max(area, 1e-6f)), 0.25f, 8.0f);
    }

    canvas.m_Masks.clear();
    for (const ScreenOccluder& occluder : occluders) {
        // The dot product is the distance of the occluder's middle before the face, in metres only
        // if the normal has length 1. What is level with the face or behind it makes no mask.
        if (!AreOverlapping(occluder.Bounds, *bounds) ||
            !(Engine::Dot(occluder.Reference - panel.FacePoint, panel.FaceNormal) > kInFront))
            continue;
        MonitorCanvas::Mask mask{occluder.Bounds, {}};
        const std::size_t count = occluder.Outline.size();
        for (std::size_t i = 0; i < count; ++i) {
            const XMFLOAT2 &from = occluder.Outline[i], &to = occluder.Outline[(i + 1) % count];
            const float length = std::hypot(to.x - from.x, to.y - from.y);
            if (!(length > 1e-4f)) continue;
            // Half a pixel wider than the thing, so that smoothed edges stay off it.
            const float nx = (from.y - to.y) / length, ny = (to.x - from.x) / length;
            // The normal points inwards only for a clockwise outline with y going down: a top edge
            // from (0, 0) to (10, 0) gives (0, 1) and an Offset of -0.5, so y >= -0.5 is inside.
            mask.Sides.push_back({nx, ny, nx * from.x + ny * from.y - 0.5f});
        }
        // The widened sides reach past the outline's box, and the box tests in Warp and Cut must
        // not miss triangles there.
        mask.Bounds = {mask.Bounds.X - 1, mask.Bounds.Y - 1, mask.Bounds.Width + 2, mask.Bounds.Height + 2};
        // Fewer than three sides enclose nothing, and Cut would hide all that lies on their inner
        // side.
        if (mask.Sides.size() >= 3) canvas.m_Masks.push_back(std::move(mask));
    }
    list.PushCanvas(panel.Glass);
    return true;
}

void ScreenPanel::CopyDrawList(MonitorCanvas& canvas, DrawList& list) const {
    // A canvas bound to another panel, or to none, is left alone, so a second call does nothing.
    if (canvas.m_Panel != this) return;
    const CostMeter::Scope scope(canvas.Cost);
    canvas.m_Panel = nullptr;
    list.PopClip();
    canvas.Warp(list, *this);
}

// ---- Moving a drawing ----

/// A corner in the window, with its place on the glass.
struct MonitorCanvas::Corner {
    DrawVertex Vertex;
    float X = 0, Y = 0, Depth = 0;

    /// Linear on the glass or in the window, whichever the caller's corners are near enough to.
    Corner MixedWith(const Corner& other, float share) const {
        // What isn't mixed below, such as HalfWidth and CornerRadius, stays this corner's, so the
        // corners of a triangle have to agree on it.
        Corner mixed = *this;
        mixed.X = Mix(X, other.X, share);
        mixed.Y = Mix(Y, other.Y, share);
        mixed.Depth = Mix(Depth, other.Depth, share);
        const auto mix = [&](float DrawVertex::*member) {
            mixed.Vertex.*member = Mix(Vertex.*member, other.Vertex.*member, share);
        };
        for (const auto member : {&DrawVertex::X, &DrawVertex::Y, &DrawVertex::U, &DrawVertex::V, &DrawVertex::OffsetX,
                                  &DrawVertex::OffsetY})
            mix(member);
        return mixed;
    }
    // Replaces the window position that MixedWith interpolated with the true one for X and Y.
    // Corners must already lie before the eye, or the division fails.
    void Place(const ScreenPanel& panel) {
        const PlanePoint p = Transform(panel.ToScreen, X, Y);
        Vertex.X = static_cast<float>(p.X / p.Depth);
        Vertex.Y = static_cast<float>(p.Y / p.Depth);
    }
};

namespace {

/// Cuts a convex polygon along a line: `distance` is 0 or more on the side that stays.
template <typename Polygon, typename Distance>
Polygon KeepSide(const Polygon& polygon, const Distance& distance) {
    Polygon kept;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        const auto &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
        const float a = distance(from), b = distance(to);
        if (a >= 0) kept.push_back(from);
        // Where the sign changes, the edge meets the line: distances of 3 and -1 put the new
        // corner at a share of 3 / 4. As the signs differ, the divisor is never zero. A corner
        // exactly on the line is kept and may come out twice.
        if ((a >= 0) != (b >= 0)) kept.push_back(from.MixedWith(to, a / (a - b)));
    }
    return kept;
}

/// How far off the perspective a straight edge gets between its ends, in glass pixels.
template <typename Corner>
float Bow(const Corner& p, const Corner& q) {
    // The middle of the edge in the window shows the glass at a share of p.Depth / (p.Depth +
    // q.Depth) instead of a half; the difference times the length is the error. Depths of 1 and
    // 1.1 over 100 pixels give about 2.4, equal depths 0.
    return std::abs(p.Depth - q.Depth) / (2 * (p.Depth + q.Depth)) * std::hypot(p.X - q.X, p.Y - q.Y);
}

template <typename Polygon>
Rect BoundsOfAll(const Polygon& polygon) {
    float left = 1e9f, top = 1e9f, right = -1e9f, bottom = -1e9f;
    for (const auto& corner : polygon) {
        left = std::min(left, corner.Vertex.X);
        right = std::max(right, corner.Vertex.X);
        top = std::min(top, corner.Vertex.Y);
        bottom = std::max(bottom, corner.Vertex.Y);
    }
    return {left, top, right - left, bottom - top};
}

template <typename... Corners>
Rect BoundsOf(const Corners&... corners) {
    const float left = std::min({corners.Vertex.X...}), top = std::min({corners.Vertex.Y...});
    return {left, top, std::max({corners.Vertex.X...}) - left, std::max({corners.Vertex.Y...}) - top};
}

/// A colour without a picture or a shape looks right however it is bent.
bool IsPlain(const DrawVertex& a, const DrawVertex& b, const DrawVertex& c) {
    return a.HalfWidth == 0 && a.U == b.U && a.V == b.V && a.U == c.U && a.V == c.V;
}

} // namespace

// Vertices are changed in place, but new indices are collected apart, because the old ones are
// still being read.
void MonitorCanvas::Warp(DrawList& list, const ScreenPanel& panel) {
    m_Panel = &panel;
    m_Vertices = &list.Vertices;
    m_Places.resize(list.Vertices.size() - m_FirstVertex);
    for (std::size_t i = 0; i < m_Places.size(); ++i) {
        DrawVertex& vertex = list.Vertices[m_FirstVertex + i];
        // A corner behind the eye gets a meaningless window position here. It isn't used: such a
        // triangle isn't whole, and WarpTriangle places its corners anew.
        const PlanePoint p = Transform(panel.ToScreen, vertex.X, vertex.Y);
        m_Places[i] = {vertex.X, vertex.Y, static_cast<float>(p.Depth)};
        vertex.X = static_cast<float>(p.X / p.Depth);
        vertex.Y = static_cast<float>(p.Y / p.Depth);
        for (float* number : {&vertex.OffsetX, &vertex.OffsetY, &vertex.HalfWidth, &vertex.HalfHeight,
                              &vertex.CornerRadius, &vertex.BorderWidth})
            *number *= m_Magnification;
    }

    // The commands come back with the window's clip, and neighbours of one texture become one.
    std::size_t first = list.Commands.size();
    while (first > 0 && list.Commands[first - 1].FirstIndex >= m_FirstIndex) --first;
    const std::vector<DrawCommand> commands(list.Commands.begin() + static_cast<std::ptrdiff_t>(first),
                                            list.Commands.end());
    list.Commands.resize(first);
    m_Indices.clear();
    for (DrawCommand command : commands) {
        const Rect clip{static_cast<float>(command.Left), static_cast<float>(command.Top),
                        static_cast<float>(command.Right - command.Left),
                        static_cast<float>(command.Bottom - command.Top)};
        const std::size_t before = m_Indices.size();
        for (std::size_t i = 0; i + 2 < command.IndexCount; i += 3) {
            const std::uint32_t* indices = &list.Indices[command.FirstIndex + i];
            // Corners hold copies, because Emit appends to list.Vertices and may move its contents
            // in memory.
            std::array<Corner, 3> corners;
            bool whole = true;
            for (std::size_t k = 0; k < 3; ++k) {
                const XMFLOAT3& place = m_Places[indices[k] - m_FirstVertex];
                corners[k] = {list.Vertices[indices[k]], place.x, place.y, place.z};
                whole &= place.z > kNearestDepth && place.x >= clip.X && place.x <= clip.Right() && place.y >= clip.Y &&
                         place.y <= clip.Bottom();
            }
            ++m_Total.TrianglesIn;
            const auto& [a, b, c] = corners;
            if (!whole) {
                WarpTriangle(corners, clip);
                continue;
            }
            const Rect bounds = BoundsOf(a, b, c);
            if (!AreOverlapping(bounds, m_Clip)) continue;
            const bool plain = IsPlain(a.Vertex, b.Vertex, c.Vertex);
            const bool straight = plain || std::max({Bow(a, b), Bow(b, c), Bow(c, a)}) <= m_Tolerance;
            if (straight &&
                std::ranges::none_of(m_Masks, [&](const Mask& mask) { return AreOverlapping(mask.Bounds, bounds); })) {
                // With nothing to halve or cut, the triangle keeps its own three vertices and adds
                // none.
                m_Indices.insert(m_Indices.end(), indices, indices + 3);
                ++m_Total.TrianglesOut;
            } else {
                Split(a, b, c, plain, 0);
            }
        }

        // Holds once the old indices from m_FirstIndex on have been replaced by m_Indices, after
        // the loop.
        command.FirstIndex = static_cast<std::uint32_t>(m_FirstIndex + before);
        command.IndexCount = static_cast<std::uint32_t>(m_Indices.size() - before);
        if (command.IndexCount == 0) continue;
        command.Left = static_cast<std::int32_t>(std::floor(m_Clip.X));
        command.Top = static_cast<std::int32_t>(std::floor(m_Clip.Y));
        command.Right = static_cast<std::int32_t>(std::ceil(m_Clip.Right()));
        command.Bottom = static_cast<std::int32_t>(std::ceil(m_Clip.Bottom()));
        // A larger count is enough to merge, as the indices lie end to end and the clips are now
        // equal. Commands from before the bind are never merged into, since their clips may
        // differ.
        if (list.Commands.size() > first && list.Commands.back().Texture == command.Texture)
            list.Commands.back().IndexCount += command.IndexCount;
        else
            list.Commands.push_back(command);
    }
    list.Indices.resize(m_FirstIndex);
    list.Indices.insert(list.Indices.end(), m_Indices.begin(), m_Indices.end());
    m_Panel = nullptr;
}

/// A triangle that its clip or the eye's plane cuts.
void MonitorCanvas::WarpTriangle(const std::array<Corner, 3>& corners, const Rect& clip) {
    Polygon polygon(corners.begin(), corners.end());
    // A little beyond the nearest depth, so that rounding can't leave a new corner on the wrong
    // side of it.
    polygon = KeepSide(polygon, [&](const Corner& corner) { return corner.Depth - 1.001f * kNearestDepth; });
    polygon = KeepSide(polygon, [&](const Corner& corner) { return corner.X - clip.X; });
    polygon = KeepSide(polygon, [&](const Corner& corner) { return clip.Right() - corner.X; });
    polygon = KeepSide(polygon, [&](const Corner& corner) { return corner.Y - clip.Y; });
    polygon = KeepSide(polygon, [&](const Corner& corner) { return clip.Bottom() - corner.Y; });
    const bool plain = IsPlain(corners[0].Vertex, corners[1].Vertex, corners[2].Vertex);
    // Comes after the last cut, because the cuts mix linearly on the glass and leave the window
    // positions wrong.
    for (Corner& corner : polygon) corner.Place(*m_Panel);
    for (std::size_t i = 2; i < polygon.size(); ++i) Split(polygon[0], polygon[i - 1], polygon[i], plain, 0);
}

/// Halves the edges that would look bent. An edge is judged by its own ends alone, so neighbours split it alike.
void MonitorCanvas::Split(const Corner& a, const Corner& b, const Corner& c, bool plain, int depth) {
    if (!AreOverlapping(BoundsOf(a, b, c), m_Clip)) return;
    // Halving an edge halves its length and its difference in depth, so its bow falls to about a
    // quarter: 4 becomes 1, then 0.25. The depth limit keeps one triangle to at most 16384 pieces.
    if (!plain && depth < kMostSplits) {
        const float ab = Bow(a, b), bc = Bow(b, c), ca = Bow(c, a);
        const float most = std::max({ab, bc, ca});
        if (most > m_Tolerance) {
            const auto halve = [&](const Corner& p, const Corner& q, const Corner& apex) {
                Corner middle = p.MixedWith(q, 0.5f);
                middle.Place(*m_Panel);
                Split(p, middle, apex, plain, depth + 1);
                Split(middle, q, apex, plain, depth + 1);
            };
            return most == ab ? halve(a, b, c) : most == bc ? halve(b, c, a) : halve(c, a, b);
        }
    }
    Cut({a, b, c}, 0);
}

/// Takes away what the masks from this one on hide.
void MonitorCanvas::Cut(Polygon polygon, std::size_t mask) {
    // Cuts are made in the window, where the outlines lie. A new corner's X, Y and Depth are only
    // approximate from here on, but Emit reads just its Vertex.
    const auto distance = [](const Side& side) {
        return
            [&side](const Corner& corner) { return side.X * corner.Vertex.X + side.Y * corner.Vertex.Y - side.Offset; };
    };
    const Rect bounds = BoundsOfAll(polygon);
    // A side with the whole polygon beyond it proves the two apart. A polygon that passes this
    // test and still misses the mask loses nothing; it only comes out in more pieces.
    const auto overlaps = [&](const Mask& candidate) {
        return AreOverlapping(candidate.Bounds, bounds) && std::ranges::none_of(candidate.Sides, [&](const Side& side) {
                   return std::ranges::all_of(polygon,
                                              [&](const Corner& corner) { return distance(side)(corner) <= 0; });
               });
    };
    while (mask < m_Masks.size() && !overlaps(m_Masks[mask])) ++mask;
    if (mask == m_Masks.size()) return Emit(polygon);

    ++m_Total.Cuts;
    // Frees what lies outside one side after another; what is inside them all is dropped. A mask
    // from (4, 4) to (6, 6) in a square from 0 to 10 frees the strip above 3.5, then the rests
    // right of 6.5, below 6.5 and left of 3.5, which leaves a hole of 3 by 3.
    for (const Side& side : m_Masks[mask].Sides) {
        const auto isInside = [&](const Corner& corner) { return distance(side)(corner) >= 0; };
        if (std::ranges::all_of(polygon, isInside)) continue;
        Polygon outside = KeepSide(polygon, [&](const Corner& corner) { return -distance(side)(corner); });
        // This piece is clear of the current mask, so only later ones can still hide some of it.
        if (outside.size() >= 3) Cut(std::move(outside), mask + 1);
        polygon = KeepSide(polygon, distance(side));
        if (polygon.size() < 3) return;
    }
}

void MonitorCanvas::Emit(const Polygon& polygon) {
    const auto first = static_cast<std::uint32_t>(m_Vertices->size());
    // Appended as new vertices, so that triangles which share the original ones aren't disturbed.
    for (const Corner& corner : polygon) m_Vertices->push_back(corner.Vertex);
    for (std::uint32_t i = 2; i < polygon.size(); ++i) {
        m_Indices.insert(m_Indices.end(), {first, first + i - 1, first + i});
        ++m_Total.TrianglesOut;
    }
}
