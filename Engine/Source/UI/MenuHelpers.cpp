/*
 * Answers two questions for menus and keeps no state of its own: how much room a window has on its
 * monitor, and what a bound control is called.
 */
#include "UI/MenuHelpers.h"

#include "Platform/Window/Monitors.h"
#include "Platform/Window/Window.h"

namespace Engine::UI {

WorkArea MonitorWorkArea(const Platform::Window* window) {
    if (!window || !Platform::HasDisplay()) return {};
    const Platform::Rect area = Platform::NearestMonitor(window->GetClientArea()).WorkArea;
    return area.IsEmpty() ? WorkArea{} : WorkArea{area.Width(), area.Height()};
}

std::string BindingLabel(TextTables& texts, const InputBinding& binding, bool playStationLabels) {
    const std::string name = BindingDisplayName(binding, playStationLabels);
    constexpr const char* kPartTexts[] = {
        nullptr,           "controls.part.up", "controls.part.down", "controls.part.left", "controls.part.right",
        "controls.part.x", "controls.part.y"};
    // The table is indexed by the binding's part, so its order must follow those values; null
    // leaves the bare name.
    const char* id = kPartTexts[static_cast<std::size_t>(binding.Part)];
    return id ? texts.GetFormatted(id, {&name, 1}) : name;
}

} // namespace Engine::UI
