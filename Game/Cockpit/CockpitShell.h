#pragma once

#include "Cockpit/ControlDeflections.h"

#include "Mech/CockpitDef.h"
#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"

#include <string>
#include <string_view>
#include <vector>

/// Appends what a pilot behind glass, periscopes or a ring of screens sees of his cockpit: frame, hull, seat and grips.
/// Its origin is the pilot's eye; its lamps shine with the given light. Monitor and plain cockpits have no shell.
void BuildShell(const CockpitDef& cockpit, DirectX::FXMMATRIX cabin, const ControlDeflections& controls,
                std::string_view gripStyle, const std::vector<std::string>& shownActions, GreyboxParts& parts,
                float light = 1);

/// The yaws at which the pictures of the main cameras meet, in camera order.
std::vector<float> CameraSeams(const CockpitDef& cockpit);
