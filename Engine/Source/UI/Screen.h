#pragma once

#include "UI/Widget.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace Engine::UI {

/// One layout file on the screen: its widgets and the focus among them. The game owns its screens, gives each a binder
/// that finds the widgets by id and connects them, and has the System load, update and draw them. A screen stays where
/// it is in memory.
class Screen {
public:
    /// The name of a file in UI/Layouts, without its ending.
    explicit Screen(std::string layout = {}) : Layout(std::move(layout)) {}
    Screen(const Screen&) = delete;
    Screen& operator=(const Screen&) = delete;

    const std::string Layout;
    /// Called after every load, and when language or input device changed. It may rebuild the tree.
    std::function<void(Screen&)> Binder;
    /// The next (1) or the previous (-1) tab.
    std::function<void(int)> OnTabStep;

    Widget* GetRoot() const { return m_Root.get(); }
    /// Replaces the tree. The focus goes to the widget with the same id as before.
    void SetRoot(std::unique_ptr<Widget> root);

    /// Null when there is none, or when it is of another kind.
    Widget* Find(std::string_view id) const { return m_Root ? m_Root->Find(id) : nullptr; }
    template <typename Type>
    Type* Find(std::string_view id) const {
        return dynamic_cast<Type*>(Find(id));
    }

    /// Focuses the widget with this id, or nothing, not even later, when there is none.
    void SetFocus(std::string_view id) { SetFocus(Find(id)); }
    void SetFocus(Widget* widget);
    /// By a key, a click or the game. A pointer that passes over widgets takes the focus along, but chooses nothing.
    bool IsFocusChosen() const { return !m_FocusPassedBy; }
    Widget* GetHovered() const { return m_Hovered.Get(); }
    Widget* GetFocus() const { return m_Focused.Get(); }
    const std::string& GetFocusId() const { return m_FocusId; }
    /// Focuses the first widget that can have it, unless one has it already.
    void EnsureFocus();
    /// After the tree was changed: the focus goes back to the widget with the same id.
    void RestoreFocus();

private:
    friend class System;
    friend bool LoadLayoutFile(Screen& screen, const std::filesystem::path& path, std::string* error);

    void MoveFocus(Widget* widget, bool passedBy);

    std::unique_ptr<Widget> m_Root;
    WidgetPointer m_Focused, m_Hovered, m_Pressed;
    std::string m_FocusId; ///< Outlives the widget.
    bool m_FocusPassedBy = false;
    int m_BoundRevision = 0;
    float m_PlacedScale = 0; ///< The size of texts that the widgets were laid out for.

    std::filesystem::path m_Path;
    std::filesystem::file_time_type m_FileTime = std::filesystem::file_time_type::min(); ///< Lowest when unknown.
    float m_ReloadTime = 0;
};

} // namespace Engine::UI
