#include "Menus/OptionsKeybindings.h"

#include "Core/Log.h"
#include "Mech/GameLog.h"
#include "UI/MenuHelpers.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>

using namespace Engine::UI;
using Engine::InputAction;
using Engine::InputBinding;

namespace {

// The columns stand below each other only when none takes its width from its texts. Each has so many percent of what
// those before it leave.
constexpr float kNameWidth = 29, kKeysWidth = 56, kPadWidth = 64;
constexpr float kResetWidth = 90; // layout units

/// What gives a movement rather than a press. A new one must do so, too.
bool IsAxis(const InputBinding& binding) {
    return binding.Type == Engine::BindingType::MouseMove || binding.Type == Engine::BindingType::PadStick;
}

/// The button of a binding, or for -1 the one that adds the cell's first.
std::string ButtonId(std::string_view action, bool pad, int index) {
    const char device = pad ? 'p' : 'k';
    return index < 0 ? fmt::format("add.{}.{}", action, device) : fmt::format("bind.{}.{}.{}", action, device, index);
}

/// The binding of the device at this index, or else the nearest before it, or after it; -1 when it has none.
int FindNearest(const InputAction& action, bool pad, int index) {
    int nearest = -1;
    for (int i = 0; i < static_cast<int>(action.Bindings.size()); ++i)
        if (action.Bindings[static_cast<std::size_t>(i)].IsPad() == pad && (nearest < 0 || i <= index)) nearest = i;
    return nearest;
}

} // namespace

void OptionsKeybindings::BuildKeybindings(Widget& list) {
    if (!m_State.Context.Input) {
        AddText(list, "The bindings aren't available here.", "hint");
        return;
    }
    const std::string profile = m_State.Context.ProfileName.empty() ? "Classic" : m_State.Context.ProfileName;
    AddText(list,
            fmt::format("Pick a binding (click, Enter or A) and press the new key or button; Esc cancels. Right click, "
                        "Delete or X removes one. Saved for the {} profile: each profile keeps its own.",
                        profile),
            "hint");
    AddText(list,
            fmt::format("<c=textDim>profile</c> marks the actions the {} profile sets; you may still change them, "
                        "under {} only.{}",
                        profile, profile,
                        m_State.Context.IsClassic
                            ? " Classic's frozen test runs on the files' bindings: rebinding never "
                              "moves it."
                            : ""),
            "hint");

    Widget* header = AddHorizontalStack(list, "binding-header");
    AddText(*header, "@controls.action", "hint")->WidthPercent = kNameWidth;
    AddText(*header, "@controls.keyboard", "hint")->WidthPercent = kKeysWidth;
    AddText(*header, "@controls.controller", "hint")->WidthPercent = kPadWidth;
    AddText(*header, "", "hint")->Width = kResetWidth;

    // The engine's own keys come along only where the game has none.
    const std::vector<Engine::InputMap>& maps = m_State.Context.Input->Maps();
    const bool hasGameMaps = std::ranges::any_of(maps, [](const Engine::InputMap& map) { return map.File > 0; });
    bool isEmpty = true;
    for (const Engine::InputMap& map : maps) {
        if (hasGameMaps && map.File == 0) continue;
        bool hasHeading = false;
        for (const std::string& name : map.Actions) {
            const InputAction* action = m_State.Context.Input->FindAction(name);
            if (!action || !IsListed(*action)) continue;
            if (!std::exchange(hasHeading, true)) AddSeparator(list, map.DisplayName);
            AddBindingRow(list, *action);
            isEmpty = false;
        }
    }
    if (isEmpty) AddText(list, "No actions to rebind.", "hint");
}

bool OptionsKeybindings::IsProfileAction(const InputAction& action) const {
    return std::ranges::find(m_State.Context.ProfileActions, action.Name) != m_State.Context.ProfileActions.end();
}

bool OptionsKeybindings::IsListed(const InputAction& action) const {
    return !action.Development &&
           (!action.Bindings.empty() || !action.DefaultBindings.empty() || IsProfileAction(action));
}

void OptionsKeybindings::AddBindingRow(Widget& list, const InputAction& action) {
    Widget* row = AddHorizontalStack(list, "binding-row");
    const char* mark = IsProfileAction(action) ? "  <c=textDim>profile</c>" : "";
    AddText(*row, action.DisplayName + mark, "binding-label")->WidthPercent = kNameWidth;
    AddBindingCell(*row, action, false);
    AddBindingCell(*row, action, true);
    ButtonWidget* reset = AddButton(
        *row, "reset." + action.Name, "@controls.reset", [this, name = action.Name] { ResetActionBindings(name); },
        "button-small");
    reset->Width = kResetWidth;
    reset->Enabled = action.Bindings != action.DefaultBindings && !m_Rebind;
}

void OptionsKeybindings::AddBindingCell(Widget& row, const InputAction& action, bool pad) {
    Widget* cell = AddHorizontalStack(row, "binding-cell");
    cell->WidthPercent = pad ? kPadWidth : kKeysWidth;
    cell->WrapChildren = true;
    const auto isWaiting = [&](int index) {
        return m_Rebind && m_Rebind->Action == action.Name && m_Rebind->Index == index && m_Rebind->Pad == pad;
    };
    const auto addButton = [&](int index, const std::string& text, bool axis) {
        const bool waits = isWaiting(index);
        ButtonWidget* button = AddButton(
            *cell, ButtonId(action.Name, pad, index),
            waits ? (pad ? "@controls.pressButton" : "@controls.pressKey") : text,
            [this, name = action.Name, index, pad, axis] { BeginRebind(name, index, pad, axis); },
            waits ? "binding-waiting" : "binding");
        button->Enabled = !m_Rebind;
        return button;
    };

    bool isEmpty = true;
    for (int index = 0; index < static_cast<int>(action.Bindings.size()); ++index) {
        const InputBinding& binding = action.Bindings[static_cast<std::size_t>(index)];
        if (binding.IsPad() != pad) continue;
        isEmpty = false;
        ButtonWidget* button = addButton(index, BindingName(binding), IsAxis(binding));
        // The mouse's movement has nothing that could take its place.
        if (binding.Type == Engine::BindingType::MouseMove)
            button->Enabled = false;
        else
            button->OnSecondary = [this, name = action.Name, index] { RemoveBinding(name, index); };
    }
    if (isEmpty) addButton(-1, "-", pad && action.Type != Engine::ActionType::Button);
}

std::string OptionsKeybindings::BindingName(const InputBinding& binding) const {
    return BindingLabel(m_State.Ui->GetContext().Texts, binding,
                        m_State.Context.Input->PadLabelStyle == Engine::PadStyle::PlayStation);
}

// ---- A new binding ----

void OptionsKeybindings::BeginRebind(const std::string& name, int index, bool pad, bool axis) {
    if (!m_State.Context.Input) return;
    m_Rebind = Rebind{name, index, pad};
    m_State.Context.Input->StartCapture(pad, axis);
    const InputAction* action = m_State.Context.Input->FindAction(name);
    m_Dialog.Open(fmt::format("Press a {} for {}\n\n<c=textDim>Esc cancels</c>",
                              pad ? "button, trigger or stick" : "key or mouse button",
                              action ? action->DisplayName : name));
    m_State.Dirty = true;
}

void OptionsKeybindings::Cancel() {
    if (m_Rebind && m_State.Context.Input) m_State.Context.Input->StopCapture();
}

void OptionsKeybindings::Abandon() {
    Cancel();
    m_Rebind.reset();
}

void OptionsKeybindings::UpdateRebind(float dt) {
    if (!m_Rebind) return;
    Engine::InputSystem* input = m_State.Context.Input;
    const auto finish = [this] {
        m_Dialog.Close();
        return *std::exchange(m_Rebind, std::nullopt);
    };
    if (!input) {
        finish();
        return;
    }
    m_Rebind->TimeLeft -= dt;
    if (const std::optional<InputBinding> binding = input->TakeCapturedBinding())
        return StoreBinding(finish(), *binding);
    if (m_Rebind->TimeLeft <= 0) input->StopCapture();
    if (input->IsCapturing()) return;
    finish();
    m_State.ShowMessage("Rebinding cancelled");
}

void OptionsKeybindings::StoreBinding(const Rebind& rebind, const InputBinding& captured) {
    InputAction* action = m_State.Context.Input->FindAction(rebind.Action);
    if (!action) return;
    InputBinding binding = captured;
    if (rebind.Index >= 0 && rebind.Index < static_cast<int>(action->Bindings.size())) {
        InputBinding& old = action->Bindings[static_cast<std::size_t>(rebind.Index)];
        old.Type = captured.Type;
        old.Code = captured.Code;
        old.Modifiers = captured.Modifiers;
        binding = old;
    } else {
        // What the action makes of such an input: a stick that aims has a speed and a direction.
        const auto usual = std::ranges::find(action->DefaultBindings, captured.Type, &InputBinding::Type);
        if (usual != action->DefaultBindings.end()) {
            binding.Part = usual->Part;
            binding.ScaleX = usual->ScaleX;
            binding.ScaleY = usual->ScaleY;
            binding.PerSecond = usual->PerSecond;
        }
        action->Bindings.push_back(binding);
        m_State.NextFocus = ButtonId(action->Name, rebind.Pad, static_cast<int>(action->Bindings.size()) - 1);
    }
    BindingsChanged();

    std::string others;
    for (const InputAction* other : m_State.Context.Input->FindConflicts(*action, binding))
        others += (others.empty() ? "" : ", ") + other->DisplayName;
    const bool isProfile = IsProfileAction(*action);
    const std::string& profile = m_State.Context.ProfileName;
    std::string message = fmt::format("{}: {}", action->DisplayName, BindingName(binding));
    if (!others.empty()) message += " is also bound to " + others;
    if (isProfile) message += fmt::format(" (set by the {} profile: your change applies under it only)", profile);
    m_State.ShowMessage(std::move(message), !others.empty());
    LogGame("Options: rebound {} to {}{}{}", action->Name, Engine::BindingToString(binding),
            others.empty() ? "" : fmt::format(" (also used by {})", others),
            isProfile ? fmt::format(" [{} profile]", profile) : "");
}

void OptionsKeybindings::RemoveBinding(const std::string& name, int index) {
    InputAction* action = m_State.Context.Input ? m_State.Context.Input->FindAction(name) : nullptr;
    if (!action || m_Rebind || index < 0 || index >= static_cast<int>(action->Bindings.size())) return;
    const auto binding = action->Bindings.begin() + index;
    m_State.ShowMessage(fmt::format("{}: removed {}", action->DisplayName, BindingName(*binding)));
    const bool pad = binding->IsPad();
    action->Bindings.erase(binding);
    m_State.NextFocus = ButtonId(name, pad, FindNearest(*action, pad, index));
    BindingsChanged();
}

void OptionsKeybindings::ResetAll() {
    if (!m_State.Context.Input) return;
    m_State.Context.Input->ResetBindings();
    BindingsChanged();
    LogGame("Options: every binding back to the {} profile's", m_State.Context.ProfileName);
}

void OptionsKeybindings::ResetActionBindings(const std::string& name) {
    const InputAction* action = m_State.Context.Input ? m_State.Context.Input->FindAction(name) : nullptr;
    if (!action || m_Rebind) return;
    m_State.Context.Input->ResetBindings(name);
    // The button has nothing more to do: the focus goes to its neighbour.
    m_State.NextFocus = ButtonId(name, true, FindNearest(*action, true, static_cast<int>(action->Bindings.size())));
    m_State.ShowMessage(fmt::format("{}: back to the {} profile's", action->DisplayName, m_State.Context.ProfileName));
    BindingsChanged();
}

/// Texts name keys everywhere.
void OptionsKeybindings::BindingsChanged() {
    m_State.Requests.BindingsChanged = true;
    m_State.Ui->RequestRebind();
    m_State.Dirty = true;
}
