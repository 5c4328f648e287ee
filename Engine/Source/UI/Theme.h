#pragma once

#include "Core/Json.h"
#include "UI/NameMap.h"
#include "UI/TextLayout.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine::UI {

struct Insets {
    float Left = 0, Top = 0, Right = 0, Bottom = 0;

    bool operator==(const Insets&) const = default;
};

/// A number sets all four sides, [horizontal, vertical] two each, [left, top, right, bottom] each; anything else leaves
/// the insets alone and gives false.
bool ReadInsets(const JsonValue& value, Insets& insets);

/// How a widget looks in one state. Lengths are in layout units.
struct StyleState {
    Color Background{0, 0, 0, 0}, Text, Border{0, 0, 0, 0};
    Color Accent{0.95f, 0.47f, 0.12f, 1}, Track{0.2f, 0.22f, 0.3f, 1};
    float BorderWidth = 0, Radius = 0;
    float FontSize = 20;
    float Opacity = 1;
    Insets Padding;
    std::uint32_t Font = 0;
    TextAlign Align = TextAlign::Left;
    float Gap = 0, MinHeight = 0;
};

struct Style {
    StyleState Normal, Hover, Pressed, Focused, Disabled, Selected;
    float Transition = 0.1f; ///< Seconds that hover and focus take to show.
};

/// The look of the UI by name, from Theme.json: colours with their palettes, fonts and styles. Lookups never fail;
/// names may be kept, references only until the theme is loaded again or its palette changes.
class Theme {
public:
    /// False when the file can't be used or has problems. With problems, everything else in it still counts; an
    /// unusable file leaves the theme as it was.
    bool Load(const std::filesystem::path& path, FontSet& fonts, std::string* error = nullptr);
    bool LoadJson(JsonValue document, FontSet& fonts, std::string* error = nullptr);

    /// Replaces colours by those of a variant of the palette. False when the theme has none of that name.
    bool SetPalette(std::string_view name, FontSet& fonts);
    const std::string& GetPalette() const { return m_Palette; }

    /// A palette's colour, "#rgb", "#rrggbb" or "#rrggbbaa". A name may be followed by "/" and a factor for its alpha.
    std::optional<Engine::Color> Color(std::string_view name) const;
    /// For callers that draw anyway: white when the theme has no such colour.
    Engine::Color ColorOrWhite(std::string_view name) const { return Color(name).value_or(Engine::Color{}); }
    std::uint32_t Font(std::string_view name) const;
    float FontSize(std::string_view name) const;
    const UI::Style& Style(std::string_view name) const;

    /// Changes whenever the colours, fonts and styles were read again.
    int GetRevision() const { return m_Revision; }

private:
    struct NamedFont {
        std::uint32_t Index = 0;
        float Size = 20;
    };

    void ParseTheme(FontSet& fonts, std::string* error);
    void ParsePalettes(std::vector<std::string>& problems);
    void ParseFonts(FontSet& fonts);
    UI::Style BuildStyle(const JsonValue& styles, const std::string& name, std::vector<std::string>& problems) const;
    void ApplyFields(const JsonValue& fields, StyleState& state, std::vector<std::string>* problems) const;

    JsonValue m_Document; ///< Kept for changes of the palette.
    std::string m_Palette = "default";
    int m_Revision = 0;
    NameMap<Engine::Color> m_Colors;
    NameMap<NamedFont> m_Fonts;
    NameMap<UI::Style> m_Styles;
    UI::Style m_BuiltInStyle;
};

} // namespace Engine::UI
