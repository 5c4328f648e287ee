#pragma once

#include "Menus/OptionsDialog.h"
#include "Menus/OptionsState.h"

/// The keybindings page: every action with its keys and buttons, and the way to other ones.
class OptionsKeybindings {
public:
    OptionsKeybindings(OptionsState& state, OptionsDialog& dialog) : m_State(state), m_Dialog(dialog) {}

    void BuildKeybindings(Engine::UI::Widget& list);
    /// Waits for the key of a new binding.
    void UpdateRebind(float dt);
    bool IsCapturing() const { return m_Rebind.has_value(); }
    /// The next frame says that the rebinding is cancelled.
    void Cancel();
    /// Cancels it without a word, for the menu closes.
    void Abandon();
    void ResetAll();

private:
    struct Rebind {
        std::string Action;
        int Index = -1; ///< -1 adds one.
        bool Pad = false;
        float TimeLeft = 6;
    };

    bool IsListed(const Engine::InputAction& action) const;
    bool IsProfileAction(const Engine::InputAction& action) const;
    void AddBindingRow(Engine::UI::Widget& list, const Engine::InputAction& action);
    void AddBindingCell(Engine::UI::Widget& row, const Engine::InputAction& action, bool pad);
    std::string BindingName(const Engine::InputBinding& binding) const;

    void BeginRebind(const std::string& action, int index, bool pad, bool axis);
    void StoreBinding(const Rebind& rebind, const Engine::InputBinding& binding);
    void RemoveBinding(const std::string& action, int index);
    void ResetActionBindings(const std::string& action);
    void BindingsChanged();

    OptionsState& m_State;
    OptionsDialog& m_Dialog;
    std::optional<Rebind> m_Rebind;
};
