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

} // namespace

void DrawControlHints(const Engine::InputSystem& input, std::string_view mechClass, bool showHints,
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
    ImGui::SetNextWindowBgAlpha(0.45f);
    ImGui::PushStyleColor(ImGuiCol_Text, {1, 1, 1, 0.8f});
    ImGui::Begin("##MechHud", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_AlwaysAutoResize |
                     ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoInputs |
                     ImGuiWindowFlags_NoFocusOnAppearing);
    UseNoteTextSize();
    if (showHints) {
        ImGui::TextUnformatted(input.PromptText(WeaponHints(mechClass)).c_str());
        for (const Hints& line : kLines) ImGui::TextUnformatted(input.PromptText(line).c_str());
        if (!mouseCaptured) ImGui::TextUnformatted("Click to aim");
    }
    ImGui::End();
    ImGui::PopStyleColor();
}
