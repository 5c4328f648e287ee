#pragma once

#include "Menus/OptionsState.h"

#include <functional>

/// A question over the options, or a word to wait by.
class OptionsDialog {
public:
    explicit OptionsDialog(OptionsState& state) : m_State(state) {}

    void LoadLayout();
    /// Without a text to confirm with there is nothing to answer.
    void Open(std::string message, std::string confirm = {}, std::function<void()> action = {});
    void Close();
    bool IsOpen() const { return m_Open; }
    void Update();

private:
    void BindDialog(Engine::UI::Screen& screen);

    OptionsState& m_State;
    Engine::UI::Screen m_Screen{"Dialog"};
    bool m_Open = false;
    bool m_JustOpened = false; ///< The key that opened it must not answer it.
    std::string m_Message, m_Confirm;
    std::function<void()> m_Action;
};
