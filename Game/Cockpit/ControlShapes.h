#pragma once

#include "Cockpit/CockpitControls.h"
#include "Cockpit/ControlDeflections.h"

#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"

#include <string>
#include <vector>

// Where the controls stand in the cabin and what they look like.

/// The foot of one element of a control.
DirectX::XMFLOAT3 ControlPoint(const CockpitControl& control, int element);

/// Where a finger meets a control, and which way the surface faces.
struct ControlTouch {
    DirectX::XMFLOAT3 Point, Normal;
};
ControlTouch ControlGrabPoint(const CockpitControl& control, int element, const ControlDeflections& controls);

/// Appends the controls of both consoles, except those that the cabin itself has. Returns how many parts they are.
int DrawCockpitControls(DirectX::FXMMATRIX cabin, const ControlDeflections& controls, float displaysLight,
                        GreyboxParts& parts);

/// A text on the screen, in pixels from the top left.
struct ControlLabel {
    float X = 0, Y = 0, Size = 0;
    std::string Text;
    float Depth = 0; ///< Metres before the eye.
};
/// What is printed beside the controls that face the eye.
std::vector<ControlLabel> ControlLegends(DirectX::FXMMATRIX cabin, DirectX::FXMMATRIX viewProjection,
                                         const DirectX::XMFLOAT3& eye, float width, float height);
