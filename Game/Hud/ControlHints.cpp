#include "Hud/ControlHints.h"

#include "Hud/NoteText.h"
#include "Input/InputSystem.h"

#include <imgui.h>

namespace {

using Hints = std::vector<std::pair<std::string, std::string>>;

Hints WeaponHints(std::string_view mechClass) {
    if (mechClass == "Paragon")
        return {
            {"FireGroup1", "rifle"}, {"FireGroup2", "head guns"}, {"FireGroup3", "blade"}, {"RaiseShield", "shield"}};
    if (mechClass == "Warden") return {{"FireGroup1", "revolver"}, {"FireGroup3", "baton"}, {"Brace", "brace (tight)"}};
    if (mechClass == "Cyclops")
        return {{"FireGroup1", "machine gun"},
                {"FireGroup3", "heat axe"},
                {"TargetNext", "target"},
                {"TargetPrevious", "back"}};
    return {{"FireGroup1", "cannon"}, {"FireGroup2", "laser"}, {"TargetNext", "target"}, {"TargetPrevious", "back"}};
}

/// One line of hints; what would reach into the picture's middle goes on below.
void DrawHints(const Engine::InputSystem& input, const Hints& hints) {
    constexpr float kMostWidth = 0.225f; // of the picture
    const float gap = 0.8f * ImGui::GetFontSize();
    float x = 0;
    for (const auto& hint : hints) {
        const std::string text = input.PromptText({hint});
        if (text.empty()) continue;
        const float width = ImGui::CalcTextSize(text.c_str()).x;
        const bool fits = x > 0 && x + gap + width <= kMostWidth * ImGui::GetIO().DisplaySize.x;
        if (fits) ImGui::SameLine(0, gap);
        x = fits ? x + gap + width : width;
        ImGui::TextUnformatted(text.c_str());
    }
}

} // namespace

void DrawControlHints(const Engine::InputSystem& input, const Engine::UI::Theme& theme, std::string_view mechClass,
                      bool mouseCaptured) {
    static const Hints kLines[] = {
        {{"Drive", "throttle / legs"}, {"Aim", "torso"}, {"CenterTorso", "center"}, {"FullStop", "stop"}},
        {{"Brace", "brace"}, {"Crouch", "crouch"}, {"Zoom", "zoom"}, {"ToggleCamera", "camera"}},
        {{"PowerMenu", "power (hold)"},
         {"CoolantFlush", "coolant"},
         {"Override", "override (hold)"},
         {"Pause", "menu and options"}},
        {{"LightMech", "light"}, {"MediumMech", "medium"}, {"HeavyMech", "heavy"}},
    };
    ImGui::SetNextWindowPos({12, 12});
    ImGui::PushStyleColor(ImGuiCol_Text, {1, 1, 1, 0.8f});
    BeginNotePanel("##MechHud", theme);
    DrawHints(input, WeaponHints(mechClass));
    for (const Hints& line : kLines) DrawHints(input, line);
    if (!mouseCaptured) ImGui::TextUnformatted("Click to aim");
    ImGui::End();
    ImGui::PopStyleColor();
}
