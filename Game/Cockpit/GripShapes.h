#pragma once

#include "Cockpit/GripSet.h"

#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"

#include <string>
#include <string_view>
#include <vector>

/// Appends the grips of both hands, their buttons where the fingers have them. A button's dot shows the action that it
/// does: the first of `shown`, or its first of all when that is empty. Returns how many parts they are.
int DrawCockpitGrips(CockpitKind kind, DirectX::FXMMATRIX cabin, const ControlDeflections& controls,
                     std::string_view style, float glowScale, const std::vector<std::string>& shown,
                     GreyboxParts& parts);

/// A text on the screen, in pixels from the top left.
struct GripLegendLabel {
    float X = 0, Y = 0, Size = 0;
    std::string Legend;
    DirectX::XMFLOAT4 Color;
};
/// What the buttons that face the eye do.
std::vector<GripLegendLabel> GripLegendLabels(CockpitKind kind, const ControlDeflections& controls,
                                              DirectX::FXMMATRIX cabin, DirectX::FXMMATRIX viewProjection,
                                              const DirectX::XMFLOAT3& eye, float width, float height,
                                              const std::vector<std::string>& shown);
