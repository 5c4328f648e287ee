#pragma once

#include "Input/InputBinding.h"
#include "UI/TextTables.h"

#include <string>

namespace Platform {
class Window;
}

namespace Engine::UI {

struct WorkArea {
    int Width = 1920, Height = 1040;
};

/// Of the monitor that shows the window: the largest size that a window can take.
WorkArea MonitorWorkArea(const Platform::Window* window);

/// The name of a key, button or stick in the player's language; for a share of a stick with its direction.
std::string BindingLabel(TextTables& texts, const InputBinding& binding, bool playStationLabels);

} // namespace Engine::UI
