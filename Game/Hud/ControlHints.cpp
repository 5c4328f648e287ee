/*
 * Prints the key prompts for the player's actions as lines of a small note panel. DrawControlHints
 * opens the panel, prints the line chosen by mech class, then the fixed lines, and reads the
 * panel's place after the last of them. DrawKeyHints asks the input system for one hint at a time,
 * so that a line can break between hints but not inside one.
 */
#include "Hud/ControlHints.h"

#include "Hud/NotePanel.h"
#include "Input/InputSystem.h"
#include "UI/PaintContext.h"

#include <utility>

namespace {

// The name must match letter for letter; any other class gets the cannon and laser line.
KeyHints WeaponHints(std::string_view mechClass) {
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

void DrawKeyHints(const Engine::InputSystem& input, const KeyHints& hints) {
    bool first = true;
    for (const auto& hint : hints) {
        const std::string text = input.PromptText({hint});
        if (text.empty()) continue;
        // The exchange hands back the old flag and clears it, so the first hint printed starts the
        // line and later ones continue it. A hint skipped for its empty text leaves the flag
        // alone.
        if (!std::exchange(first, false))
            ContinueNoteLine(ImGui::CalcTextSize(text.c_str()).x, ImGui::CalcTextSize("   ").x);
        ImGui::TextUnformatted(text.c_str());
    }
}

Engine::UI::Rect DrawControlHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context,
                                  std::string_view mechClass, bool mouseCaptured, bool onWall) {
    static const KeyHints kLines[] = {
        {{"Drive", "throttle / legs"}, {"Aim", "torso"}, {"CenterTorso", "center"}, {"FullStop", "stop"}},
        {{"Brace", "brace"}, {"Crouch", "crouch"}, {"Zoom", "zoom"}, {"ToggleCamera", "camera"}},
        {{"PowerMenu", "power (hold)"},
         {"CoolantFlush", "coolant"},
         {"Override", "override (hold)"},
         {"Pause", "menu and options"}},
        {{"LightMech", "light"}, {"MediumMech", "medium"}, {"HeavyMech", "heavy"}},
    };
    const NotePanel panel("##MechHud", context, {12, 12}, {0, 0}, onWall ? 0.205f : 0.48f);
    panel.SetLetters(12 / context.Theme.FontSize("hudSmall"));
    // Multiplied into the current alpha, so a HUD that is already faded stays so. The pop below
    // must match this push.
    ImGui::PushStyleVar(ImGuiStyleVar_Alpha, 0.8f * ImGui::GetStyle().Alpha);
    DrawKeyHints(input, WeaponHints(mechClass));
    for (const KeyHints& line : kLines) DrawKeyHints(input, line);
    if (!mouseCaptured) ImGui::TextUnformatted("Click to aim");
    ImGui::PopStyleVar();
    return panel.Place();
}
