#include "Hud/ControlHints.h"

#include "Combat/WeaponSystem.h"
#include "Hud/NotePanel.h"
#include "Hud/PaletteColour.h"
#include "Hud/ScreenReadouts.h"
#include "Input/InputSystem.h"
#include "Mech/MechHeat.h"
#include "Mech/MechState.h"

#include <algorithm>
#include <cmath>

namespace {

KeyHints WeaponHints(std::string_view mechClass) {
    if (mechClass == "Paragon")
        return {
            {"FireGroup1", "rifle"}, {"FireGroup2", "head guns"}, {"FireGroup3", "blade"}, {"RaiseShield", "shield"}};
    if (mechClass == "Warden") return {{"FireGroup1", "revolver"}, {"FireGroup3", "baton"}, {"Brace", "brace (tight)"}};
    if (mechClass == "Cyclops") return {{"FireGroup1", "machine gun"}, {"FireGroup3", "heat axe"}};
    return {{"FireGroup1", "cannon"}, {"FireGroup2", "laser"}};
}

} // namespace

std::vector<std::string_view> FindTimelyActions(const ScreenReadouts& readouts) {
    if (!readouts.Mech || readouts.Mech->Destroyed) return {};
    if (readouts.Heat && !readouts.Heat->IsRunning()) return {"Override"};
    std::vector<std::string_view> actions;
    constexpr float kHot = 80, kStanding = 0.2f; // percent, metres a second
    if (readouts.Heat && readouts.Heat->Heat >= kHot && readouts.Heat->CoolantCharges > 0)
        actions.push_back("CoolantFlush");
    if (std::ranges::any_of(readouts.Mounts, [](const WeaponMount& mount) {
            const bool spent = mount.Def.Ammo > 0 && mount.AmmoLeft <= 0;
            return mount.Def.Magazine > 0 && mount.Loaded <= 0 && !spent && !WeaponSystem::IsReloading(mount);
        }))
        actions.push_back("ManualReload");

    // Without trouble of that kind: find somebody, take him for a target, shoot.
    const bool locked = readouts.Target && readouts.Target->Locked && !readouts.Target->Destroyed;
    if (locked)
        actions.push_back("FireGroup1");
    else if (readouts.Target || std::ranges::any_of(readouts.Contacts, &LockContact::CanBeLocked))
        actions.push_back("TargetNext");
    if (!locked && std::abs(readouts.Mech->Speed) < kStanding) actions.push_back("Drive");
    return actions;
}

void DrawKeyHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context, const KeyHints& hints,
                  const std::vector<std::string_view>& timely) {
    const Engine::Color color = PaletteColour(context, "warn");
    bool first = true;
    for (const auto& hint : hints) {
        const std::string text = input.PromptText({hint});
        if (text.empty()) continue;
        if (!std::exchange(first, false)) ContinueNoteLine(ImGui::CalcTextSize(text.c_str()).x, ImGui::GetFontSize());
        const bool helps = std::ranges::find(timely, hint.first) != timely.end();
        if (helps) ImGui::PushStyleColor(ImGuiCol_Text, {color.R, color.G, color.B, color.A});
        ImGui::TextUnformatted(text.c_str());
        if (helps) ImGui::PopStyleColor();
    }
}

Engine::UI::Rect DrawControlHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context,
                                  std::string_view mechClass, const std::vector<std::string_view>& timely,
                                  bool mouseCaptured) {
    static const KeyHints kLines[] = {
        {{"Drive", "throttle / legs"}, {"Aim", "torso"}},
        {{"TargetNext", "target"}, {"TargetPrevious", "back"}, {"CenterTorso", "center"}, {"FullStop", "stop"}},
        {{"Brace", "brace"}, {"Crouch", "crouch"}, {"Zoom", "zoom"}, {"ToggleCamera", "camera"}},
        {{"PowerMenu", "power (hold)"},
         {"CoolantFlush", "coolant"},
         {"Override", "override (hold)"},
         {"Pause", "menu and options"}},
        {{"LightMech", "light"}, {"MediumMech", "medium"}, {"HeavyMech", "heavy"}, {"NextMech", "next"}},
        {{"Enemy", "enemy"}, {"ControlProfile", "controls"}},
    };
    constexpr float kWidest = 0.235f; // beside the cockpit's warning lamps
    const NotePanel panel("##MechHud", context, {12, 12}, {0, 0}, kWidest);
    DrawKeyHints(input, context, WeaponHints(mechClass), timely);
    for (const KeyHints& line : kLines) DrawKeyHints(input, context, line, timely);
    if (!mouseCaptured) ImGui::TextUnformatted("Click to aim");
    return panel.Place();
}
