#pragma once

#include "Cockpit/CockpitDimensions.h"
#include "Cockpit/ScreenPanel.h"

#include <array>

/// Where one display of a monitor cockpit stands in the window.
struct ScreenPlacement {
    bool Bound = false;                         ///< All of its face lies in front of the eye.
    Engine::UI::Rect Rect;                      ///< The largest upright rectangle on the face; empty unless bound.
    std::array<DirectX::XMFLOAT2, 4> Corners{}; ///< Of the face: top left, top right, bottom right, bottom left.
    ScreenPanel Panel;
};

/// By CockpitDisplay.
using CockpitScreenLayout = std::array<ScreenPlacement, 9>;

/// How the pilot sits. The size of the glass depends on this alone, never on where he looks.
struct ScreenLayoutOptions {
    DirectX::XMFLOAT3 HeadOffset; ///< From the cabin's eye point.
    float FieldOfView = 80;       ///< Vertical, degrees, without a zoom.
};

CockpitScreenLayout LayoutCockpitScreens(const CockpitDimensions& dimensions, const DirectX::XMFLOAT4X4& cabin,
                                         const DirectX::XMFLOAT4X4& viewProjection, float width, float height,
                                         const ScreenLayoutOptions& options = {});

/// The largest upright rectangle inside a convex quad.
Engine::UI::Rect LargestRectIn(const std::array<DirectX::XMFLOAT2, 4>& corners);
