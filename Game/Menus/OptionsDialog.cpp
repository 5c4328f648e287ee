/*
 * Shows one message over the options, with or without an answer to give. BindDialog fills the
 * widgets from the members, both on Open and as the screen's Binder, so a layout loaded while the
 * dialog is open shows the same text.
 */
#include "Menus/OptionsDialog.h"

#include "UI/Widgets.h"

#include <utility>

using namespace Engine::UI;

void OptionsDialog::LoadLayout() {
    m_Screen.Binder = [this](Screen& screen) { BindDialog(screen); };
    m_State.Ui->LoadLayout(m_Screen);
}

void OptionsDialog::Open(std::string message, std::string confirm, std::function<void()> action) {
    m_Open = m_JustOpened = true;
    m_Message = std::move(message);
    m_Confirm = std::move(confirm);
    m_Action = std::move(action);
    BindDialog(m_Screen);
    // Dropped first, so that EnsureFocus chooses among the buttons that are visible now.
    m_Screen.SetFocus(nullptr);
    m_Screen.EnsureFocus();
}

void OptionsDialog::Close() {
    m_Open = false;
    m_State.Dirty = true;
}

void OptionsDialog::Update() {
    const bool isNew = std::exchange(m_JustOpened, false);
    // The flag is false in the first update after opening, and stays false for a message without a
    // confirm text.
    if (m_Open) m_State.Ui->UpdateScreen(m_Screen, !isNew && !m_Confirm.empty());
}

void OptionsDialog::BindDialog(Screen& screen) {
    const bool asks = m_Open && !m_Confirm.empty();
    if (auto* message = screen.Find<TextWidget>("message")) message->SetText(m_Open ? m_Message : "");
    if (auto* confirm = screen.Find<ButtonWidget>("confirm")) {
        confirm->SetText(asks ? m_Confirm : "");
        confirm->Visible = asks;
        confirm->OnClick = [this] {
            // Taken out before closing, so it can't run twice. It runs last and from a local copy,
            // which lets it open the dialog again with another action.
            const std::function<void()> action = std::exchange(m_Action, nullptr);
            Close();
            if (action) action();
        };
    }
    if (Widget* cancel = screen.Find("cancel")) {
        cancel->Visible = asks;
        cancel->OnClick = [this] { Close(); };
    }
}
