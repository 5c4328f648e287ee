#include "UI/Screen.h"

#include <utility>

namespace Engine::UI {

void Screen::SetRoot(std::unique_ptr<Widget> root) {
    // The old tree stays until the new one is connected: a callback of it may be what called.
    const std::unique_ptr<Widget> old = std::exchange(m_Root, std::move(root));
    m_Focused = m_Hovered = m_Pressed = {};
    if (!m_FocusId.empty()) m_Focused = Find(m_FocusId);
    if (Binder) Binder(*this);
    RestoreFocus();
}

void Screen::SetFocus(Widget* widget) {
    // A widget that was built anew under the pointer isn't chosen by that.
    MoveFocus(widget, m_FocusPassedBy && widget && widget != GetFocus() && widget->Id == m_FocusId);
}

void Screen::MoveFocus(Widget* widget, bool passedBy) {
    m_FocusPassedBy = passedBy;
    if (widget && widget == GetFocus()) return;
    m_Focused = widget;
    m_FocusId = widget ? widget->Id : "";
    if (!widget || !widget->OnFocus) return;
    // The callback may destroy the widget, and itself with it.
    const std::function<void()> onFocus = widget->OnFocus;
    onFocus();
}

void Screen::EnsureFocus() {
    const Widget* focused = GetFocus();
    if (focused && focused->IsFocusable()) return;
    std::vector<Widget*> widgets;
    if (m_Root) m_Root->CollectFocusable(widgets);
    if (widgets.empty()) {
        m_Focused = {};
    } else {
        SetFocus(widgets.front());
    }
}

void Screen::RestoreFocus() {
    const auto isInTree = [this](const WidgetPointer& widget) {
        return widget.Get() && m_Root && m_Root->Contains(widget.Get());
    };
    if (!isInTree(m_Focused)) m_Focused = m_FocusId.empty() ? nullptr : Find(m_FocusId);
    if (!isInTree(m_Hovered)) m_Hovered = {};
    if (!isInTree(m_Pressed)) m_Pressed = {};
    EnsureFocus();
}

} // namespace Engine::UI
