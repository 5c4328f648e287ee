#pragma once

#include "Mech/CostMeter.h"
#include "Platform/Math/Storage.h"
#include "UI/DrawList.h"
#include "View/GreyboxPart.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// Flat drawing on monitors that stand at an angle, behind the pilot's hands. What is drawn between the two calls is
// given in pixels of the monitor's own glass, (0, 0) at its top left:
//
//     if (ProjectOntoMonitor(canvas, list, panel, occluders)) {
//         list.FillRect(panel.Glass, color);
//         panel.CopyDrawList(canvas, list);
//     }

class MonitorCanvas;

bool AreOverlapping(const Engine::UI::Rect& a, const Engine::UI::Rect& b);

/// Something in the cabin that hides what lies behind it: its outline in the window.
struct ScreenOccluder {
    std::vector<DirectX::XMFLOAT2> Outline; ///< Convex, clockwise.
    Engine::UI::Rect Bounds;
    DirectX::XMFLOAT3 Reference; ///< Its middle, in the world.
    float Depth = 0;             ///< Metres before the eye where it begins.

    /// Whether it hides any of a place in the window.
    bool Covers(const Engine::UI::Rect& place) const;
};

/// One occluder for each part of the cabin that a monitor can be hidden by.
std::vector<ScreenOccluder> BuildScreenSurfaces(const GreyboxParts& parts, const DirectX::XMFLOAT4X4& viewProjection,
                                                float width, float height);
/// Appends a convex solid that has its corners at these points of the world, round one end and then round the other,
/// unless it is out of the window.
void AddScreenSurface(std::span<const DirectX::XMFLOAT3> corners, const DirectX::XMFLOAT4X4& viewProjection,
                      float width, float height, std::vector<ScreenOccluder>& occluders);

/// Row vectors: a point (x, y, 1) in front. The points that it gives are (x d, y d, d).
using PlaneMatrix = std::array<std::array<double, 3>, 3>;

/// The glass of one monitor, as it stands in the window.
struct ScreenPanel {
    bool Mapped = false;         ///< The pilot sees its front.
    Engine::UI::Rect Glass;      ///< Whole pixels, from (0, 0).
    DirectX::XMFLOAT3 FacePoint; ///< The face's middle, in the world.
    DirectX::XMFLOAT3 FaceNormal;
    PlaneMatrix ToScreen{}, ToGlass{};

    /// Nothing for a point that lies behind the eye.
    std::optional<DirectX::XMFLOAT2> GlassToScreen(const DirectX::XMFLOAT2& point) const;
    std::optional<DirectX::XMFLOAT2> ScreenToGlass(const DirectX::XMFLOAT2& point) const;
    /// The same glass with about so many times the pixels each way.
    ScreenPanel Refined(float times) const;
    /// Moves what was drawn since ProjectOntoMonitor from the glass to the monitor's place in the window, and cuts away
    /// what the occluders hide.
    void CopyDrawList(MonitorCanvas& canvas, Engine::UI::DrawList& list) const;
};

/// Binds the panel for drawing. False, with nothing changed, when none of it is in the window.
bool ProjectOntoMonitor(MonitorCanvas& canvas, Engine::UI::DrawList& list, const ScreenPanel& panel,
                        std::span<const ScreenOccluder> occluders = {});

/// What drawing on monitors needs from one call to the next.
class MonitorCanvas {
public:
    /// Since the start.
    struct Counts {
        std::uint64_t TrianglesIn = 0, TrianglesOut = 0, Cuts = 0;
    };
    const Counts& Total() const { return m_Total; }

    CostMeter Cost; ///< Of moving what was drawn.

private:
    friend struct ScreenPanel;
    friend bool ProjectOntoMonitor(MonitorCanvas&, Engine::UI::DrawList&, const ScreenPanel&,
                                   std::span<const ScreenOccluder>);

    struct Corner;
    /// A point is inside when x * X + y * Y >= Offset.
    struct Side {
        float X, Y, Offset;
    };
    struct Mask {
        Engine::UI::Rect Bounds;
        std::vector<Side> Sides;
    };
    using Polygon = std::vector<Corner>;

    void Warp(Engine::UI::DrawList& list, const ScreenPanel& panel);
    void WarpTriangle(const std::array<Corner, 3>& corners, const Engine::UI::Rect& clip);
    void Split(const Corner& a, const Corner& b, const Corner& c, bool plain, int depth);
    void Cut(Polygon polygon, std::size_t mask);
    void Emit(const Polygon& polygon);

    Counts m_Total;
    const ScreenPanel* m_Panel = nullptr; ///< Bound, or none.
    std::size_t m_FirstVertex = 0, m_FirstIndex = 0;
    Engine::UI::Rect m_Clip; ///< Of the window, when the panel was bound.
    float m_Magnification = 1;
    float m_Tolerance = 0; ///< Glass pixels that a picture may be off.
    std::vector<Mask> m_Masks;

    // While a drawing is moved.
    std::vector<DirectX::XMFLOAT3> m_Places; ///< On the glass, with the depth.
    std::vector<std::uint32_t> m_Indices;
    std::vector<Engine::UI::DrawVertex>* m_Vertices = nullptr;
};
