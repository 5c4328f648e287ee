#pragma once

#include "UI/Color.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine::UI {

class FontSet;

enum class TextAlign : std::uint8_t { Left, Centre, Right };

struct TextStyle {
    std::uint32_t Font = 0; ///< From FontSet::AddFont.
    float Size = 20;        ///< Pixels.
    Engine::Color Color;
    float LineSpacing = 1;
};

/// The colours of a key's drawn cap.
struct KeyColors {
    Color Fill{40 / 255.0f, 46 / 255.0f, 60 / 255.0f, 230 / 255.0f};
    Color Border{150 / 255.0f, 160 / 255.0f, 180 / 255.0f, 200 / 255.0f};
    Color Text;
};

/// Gives mark-up its meaning.
struct TextHooks {
    std::function<std::optional<Color>(std::string_view name)> FindColor;
    std::function<std::string(std::string_view action)> KeyLabel;
    KeyColors Keys;
};

/// A text ready for DrawList::AddText. Positions are relative to its top left corner.
struct TextLayout {
    struct Glyph {
        float X = 0, Y = 0, Width = 0, Height = 0;
        float U0 = 0, V0 = 0, U1 = 0, V1 = 0;
        std::uint64_t Texture = 0;
        std::uint32_t Color = 0;
    };
    struct KeyCap {
        float X = 0, Y = 0, Width = 0, Height = 0;
        std::uint32_t Fill = 0, Border = 0;
        float CornerRadius = 0, BorderWidth = 0;
    };

    std::vector<Glyph> Glyphs;
    std::vector<KeyCap> KeyCaps;
    float Width = 0, Height = 0; ///< Of the widest line, and of all lines.
    std::uint32_t Lines = 0;
    float Baseline = 0;           ///< Of the first line, from the top.
    std::uint32_t Generation = 0; ///< Of the fonts; the glyphs are wrong when it has changed.
    std::uint32_t BaseColor = 0;  ///< The style's.
    bool BrokeWord = false;       ///< A word was longer than a line.
};

/// Lays out UTF-8 text. With a wrap width (in pixels; 0 is none), lines end at spaces and between the characters of
/// scripts that have none. Lines are aligned with each other, or within `boxWidth` when that is given.
///
/// Mark-up: <c=accent>coloured by name</c>, <c=#ff8000>or by value</c>, and <key=Fire> for the key of an action.
/// Anything else between "<" and ">" is text.
TextLayout LayoutText(FontSet& fonts, std::string_view text, const TextStyle& style, float wrapWidth = 0,
                      TextAlign align = TextAlign::Left, const TextHooks* hooks = nullptr, float boxWidth = 0);

} // namespace Engine::UI
