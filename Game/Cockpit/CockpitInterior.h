#pragma once

#include "Cockpit/CabinParts.h"
#include "Cockpit/ControlDeflections.h"

#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"
#include "View/Light.h"

#include <string>
#include <string_view>
#include <vector>

/// What the cabin's looks depend on.
struct InteriorInputs {
    float DisplaysLight = 0;                      ///< 0..1, of screens and lamps.
    float BusLight = 0;                           ///< 0..1, of the dome lamp.
    float EmergencyLight = 0;                     ///< 0..1, of the red lamp beside it.
    float HatchOpen = 0;                          ///< 0..1; the front wall swings away and daylight comes in.
    const ControlDeflections* Controls = nullptr; ///< None: everything at rest.
    std::string_view GripStyle;
    const std::vector<std::string>* ShownActions = nullptr; ///< What the grips' dots show; none: their first actions.
};

/// Appends the pedals, on blocks that stand on a floor at that height.
void BuildPedals(CabinParts& parts, const ControlDeflections& controls, float floor);

/// Appends the cabin of a monitor cockpit with its controls and grips, and its lights. The main screen is an opening in
/// the front wall.
void BuildCockpitInterior(DirectX::FXMMATRIX cabin, const InteriorInputs& inputs, GreyboxParts& parts,
                          std::vector<Engine::Light>& lights);
