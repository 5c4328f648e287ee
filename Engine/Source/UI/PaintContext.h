#pragma once

#include "UI/DrawList.h"
#include "UI/FontSet.h"
#include "UI/TextLayout.h"
#include "UI/TextTables.h"
#include "UI/Theme.h"

#include <functional>
#include <string_view>

namespace Engine::UI {

class Widget;

/// What widgets and other painters need to measure and draw themselves.
struct PaintContext {
    FontSet& Fonts;
    const UI::Theme& Theme;
    TextTables& Texts;
    DrawList& Draw;

    TextHooks Hooks;                                 ///< For texts with mark-up.
    std::function<void(std::string_view)> PlaySound; ///< May be empty.

    float Scale = 1;     ///< Pixels in a layout unit.
    float FrameTime = 0; ///< Seconds.
    float ViewWidth = 0, ViewHeight = 0;
    int TextRevision = 1; ///< Changes with the language, the input device and the theme: texts are laid out again.

    // The screen's, while it is drawn.
    const Widget* Focused = nullptr;
    const Widget* Hovered = nullptr;
    const Widget* Pressed = nullptr;
    bool ShowFocus = true; ///< The player moves by keys or pad.

    void Sound(std::string_view name) const {
        if (PlaySound) PlaySound(name);
    }
    /// A text that begins with "@" is the id of one in the tables.
    std::string_view Resolve(std::string_view text) {
        return text.size() > 1 && text.front() == '@' ? std::string_view(Texts.Get(text.substr(1))) : text;
    }
};

} // namespace Engine::UI
