/*
 * Turns a JSON theme into finished colours, fonts and styles that are looked up by name. Load and
 * LoadJson replace the kept document, SetPalette picks a variant within it, and on success each
 * goes through ParseTheme, which builds all tables anew and raises the revision. Palettes come
 * first, then fonts, then styles, because BuildStyle resolves colour and font names into values at
 * once. A style therefore has no link to the palette, and a palette change has to rebuild the
 * styles too.
 */
#include "UI/Theme.h"

#include "Core/Files.h"
#include "UI/FontSet.h"
#include "UI/HexColor.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

namespace Engine::UI {

namespace {

constexpr float kDefaultFontSize = 20;

// Anything but "center" and "right", misspellings included, is Left.
TextAlign ReadTextAlign(const std::string& text) {
    return text == "center" ? TextAlign::Centre : text == "right" ? TextAlign::Right : TextAlign::Left;
}

// Null both when the key is missing and when it holds something other than a string. The result
// points into the JSON and is no copy.
const std::string* FindString(const JsonValue& object, std::string_view key) {
    const JsonValue* value = object.Find(key);
    return value && value->IsString() ? &value->AsString() : nullptr;
}

} // namespace

bool ReadInsets(const JsonValue& value, Insets& insets) {
    if (value.IsNumber()) {
        const float all = value.AsFloat();
        insets = {all, all, all, all};
        return true;
    }
    const JsonValue::Array& sides = value.AsArray();
    const auto side = [&](std::size_t index) { return sides[index].AsFloat(); };
    // [8, 4] gives left 8, top 4, right 8 and bottom 4. With any other count than two or four,
    // neither line applies.
    if (sides.size() == 2) insets = {side(0), side(1), side(0), side(1)};
    if (sides.size() == 4) insets = {side(0), side(1), side(2), side(3)};
    return sides.size() == 2 || sides.size() == 4;
}

// ---- Loading ----

bool Theme::Load(const std::filesystem::path& path, FontSet& fonts, std::string* error) {
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        if (error) *error = "can't read " + ToUtf8(path);
        return false;
    }
    std::string problem;
    std::optional<JsonValue> document = JsonValue::Parse(*text, &problem);
    if (!document) {
        if (error) *error = ToUtf8(path) + ": " + problem;
        return false;
    }
    return LoadJson(std::move(*document), fonts, error);
}

bool Theme::LoadJson(JsonValue document, FontSet& fonts, std::string* error) {
    // Checked before the assignment, so a document of another version leaves the current theme in
    // place. After that the new one is in use, even when its problems make the result false.
    if (!CheckJsonVersion(document, "theme file", 1, error).Ok) return false;
    // The chosen palette survives a load. If the new document has no such variant, ParsePalettes
    // just keeps the default colours.
    m_Document = std::move(document);
    std::string problems;
    ParseTheme(fonts, &problems);
    if (error) *error = problems;
    return problems.empty();
}

bool Theme::SetPalette(std::string_view name, FontSet& fonts) {
    const JsonValue* palettes = m_Document.Find("palettes");
    // Checked before anything changes, so an unknown name leaves palette, styles and revision as
    // they were.
    if (!palettes || !palettes->Find(name)) return false;
    m_Palette = name;
    ParseTheme(fonts, nullptr);
    return true;
}

void Theme::ParseTheme(FontSet& fonts, std::string* error) {
    ++m_Revision;
    m_Colors.clear();
    m_Fonts.clear();
    m_Styles.clear();

    std::vector<std::string> problems;
    ParsePalettes(problems);
    ParseFonts(fonts);

    // What Style gives when the theme has neither the wanted style nor a "default". It looks up
    // "body", so it has to follow ParseFonts.
    StyleState plain;
    plain.Font = Font("body");
    plain.FontSize = FontSize("body");
    m_BuiltInStyle = {plain, plain, plain, plain, plain, plain};
    if (const JsonValue* styles = m_Document.Find("styles")) {
        for (const auto& [name, fields] : styles->AsObject())
            m_Styles.insert_or_assign(name, BuildStyle(*styles, name, problems));
    }
    if (error) *error = fmt::format("{}", fmt::join(problems, "; "));
}

/// The active variant of the palette replaces colours of the default one.
void Theme::ParsePalettes(std::vector<std::string>& problems) {
    const JsonValue* palettes = m_Document.Find("palettes");
    if (!palettes) return;
    const auto apply = [&](const std::string& variant) {
        const JsonValue* entries = palettes->Find(variant);
        if (!entries) return;
        for (const auto& [name, value] : entries->AsObject()) {
            const std::optional<Engine::Color> color = ParseHexColor(value.AsString());
            if (color) {
                m_Colors.insert_or_assign(name, *color);
            } else {
                // A bad value in a variant leaves the default palette's colour in place.
                problems.push_back(fmt::format("palette '{}': '{}' isn't a colour", variant, name));
            }
        }
    };
    // The default goes first because later entries overwrite earlier ones; colours that the
    // variant leaves out stay as they are here.
    apply("default");
    if (m_Palette != "default") apply(m_Palette);
}

void Theme::ParseFonts(FontSet& fonts) {
    if (const JsonValue* entries = m_Document.Find("fonts")) {
        for (const auto& [name, fields] : entries->AsObject()) {
            // These hold for the fields that an entry leaves out.
            std::string family = "Segoe UI";
            int weight = 400;
            bool italic = false;
            float size = kDefaultFontSize;
            GetJsonString(fields, "family", family);
            JsonGetInt(fields, "weight", weight);
            JsonGetBool(fields, "italic", italic);
            GetJsonFloat(fields, "size", size);
            // A palette change comes through here too, so AddFont is asked again for fonts that it
            // has been given before.
            m_Fonts.insert_or_assign(name, NamedFont{fonts.AddFont(family, weight, italic), size});
        }
    }
    // Ensures that there is a "body", from which every style starts, even when the theme lists no
    // fonts.
    if (!m_Fonts.contains("body"))
        m_Fonts.emplace("body", NamedFont{fonts.AddFont("Segoe UI", 400, false), kDefaultFontSize});
}

// ---- Styles ----

Style Theme::BuildStyle(const JsonValue& styles, const std::string& name, std::vector<std::string>& problems) const {
    // The style and those that it extends, the furthest first.
    std::vector<const JsonValue*> chain;
    // Guards against circles. If a extends b and b extends a, the second visit to a ends the walk,
    // and the chain found by then, b before a, is still used.
    std::vector<std::string> visited;
    // A style without "extends" builds on "default" where there is one. So "primary" extending
    // "button", which extends nothing, gives the chain default, button, primary.
    for (std::string current = name; !current.empty();) {
        if (std::ranges::find(visited, current) != visited.end()) {
            problems.push_back(fmt::format("style '{}' extends itself", name));
            break;
        }
        visited.push_back(current);
        const JsonValue* fields = styles.Find(current);
        if (!fields) {
            problems.push_back(fmt::format("style '{}' extends '{}', which doesn't exist", name, current));
            break;
        }
        chain.insert(chain.begin(), fields);
        if (const std::string* parent = FindString(*fields, "extends")) {
            current = *parent;
        } else {
            current = current != "default" && styles.Find("default") ? "default" : "";
        }
    }

    UI::Style style;
    StyleState& base = style.Normal;
    // These remain when no style in the chain sets a text colour or font.
    base.Text = ColorOrWhite("text");
    base.Font = Font("body");
    base.FontSize = FontSize("body");
    // What is wrong with the others is reported when it is their turn.
    const JsonValue* own = styles.Find(name);
    // The owner is passed separately because a state's changes are a nested object with an address
    // of its own. Comparing addresses works since the chain's pointers come from the same Find on
    // the same object.
    const auto apply = [&](const JsonValue* owner, const JsonValue& fields, StyleState& state) {
        ApplyFields(fields, state, owner == own ? &problems : nullptr);
    };
    // Nearer styles come later and overwrite what they set; the fields that they leave out are
    // inherited.
    for (const JsonValue* fields : chain) {
        apply(fields, *fields, base);
        GetJsonFloat(*fields, "transition", style.Transition);
    }
    const std::pair<const char*, StyleState*> states[] = {{"hover", &style.Hover},
                                                          {"pressed", &style.Pressed},
                                                          {"focused", &style.Focused},
                                                          {"disabled", &style.Disabled},
                                                          {"selected", &style.Selected}};
    // Each state starts from the finished normal look, so it only needs to list differences. The
    // whole chain's changes go on top: if "default" has a hover background and "button" sets only
    // a normal one, a hovered button shows the background from "default".
    for (const auto& [key, state] : states) {
        *state = base;
        for (const JsonValue* fields : chain)
            if (const JsonValue* changes = fields->Find(key)) apply(fields, *changes, *state);
    }
    return style;
}

void Theme::ApplyFields(const JsonValue& fields, StyleState& state, std::vector<std::string>* problems) const {
    // A named font brings its size along, which replaces an inherited "fontSize".
    if (const std::string* name = FindString(fields, "font")) {
        if (const auto font = m_Fonts.find(*name); font != m_Fonts.end()) {
            state.Font = font->second.Index;
            state.FontSize = font->second.Size;
        } else if (problems) {
            problems->push_back(fmt::format("unknown font '{}'", *name));
        }
    }
    const std::pair<const char*, Engine::Color*> colors[] = {{"background", &state.Background},
                                                             {"text", &state.Text},
                                                             {"border", &state.Border},
                                                             {"accent", &state.Accent},
                                                             {"track", &state.Track}};
    for (const auto& [key, target] : colors) {
        const std::string* name = FindString(fields, key);
        if (!name) continue;
        // Color is the theme's own lookup here, which hides the type of that name; hence
        // Engine::Color for the type. An unknown name leaves the inherited colour.
        if (const std::optional<Engine::Color> color = Color(*name)) {
            *target = *color;
        } else if (problems) {
            problems->push_back(fmt::format("unknown colour '{}'", *name));
        }
    }
    GetJsonFloat(fields, "borderWidth", state.BorderWidth);
    GetJsonFloat(fields, "radius", state.Radius);
    // Has to follow the font: with a font of size 24 and a "fontSize" of 30, the result is 30.
    GetJsonFloat(fields, "fontSize", state.FontSize);
    GetJsonFloat(fields, "opacity", state.Opacity);
    GetJsonFloat(fields, "gap", state.Gap);
    GetJsonFloat(fields, "minHeight", state.MinHeight);
    // Replaces all four sides together, so a style can't inherit just some of them.
    if (const JsonValue* padding = fields.Find("padding")) ReadInsets(*padding, state.Padding);
    if (const std::string* align = FindString(fields, "align")) state.Align = ReadTextAlign(*align);
}

// ---- Lookup ----

std::optional<Engine::Color> Theme::Color(std::string_view name) const {
    // Tried first, so a literal colour needs no palette and wins over an entry of the same name.
    if (const std::optional<Engine::Color> literal = ParseHexColor(name)) return literal;
    float alpha = 1;
    if (const std::size_t slash = name.find('/'); slash != std::string_view::npos) {
        const std::string_view factor = name.substr(slash + 1);
        // "accent/0.5" looks up "accent" with the factor 0.5. When the factor isn't a number,
        // from_chars leaves alpha untouched, so it stays 0.
        alpha = 0;
        std::from_chars(factor.data(), factor.data() + factor.size(), alpha);
        name = name.substr(0, slash);
    }
    const auto color = m_Colors.find(name);
    if (color == m_Colors.end()) return std::nullopt;
    return color->second.WithAlpha(alpha);
}

// An unknown name gives 0, the index that a StyleState starts with.
std::uint32_t Theme::Font(std::string_view name) const {
    const auto font = m_Fonts.find(name);
    return font == m_Fonts.end() ? 0 : font->second.Index;
}

float Theme::FontSize(std::string_view name) const {
    const auto font = m_Fonts.find(name);
    return font == m_Fonts.end() ? kDefaultFontSize : font->second.Size;
}

// Tries the name, then the theme's "default", then the built-in style, so there is a style to
// refer to even before a theme is loaded.
const Style& Theme::Style(std::string_view name) const {
    if (const auto style = m_Styles.find(name); style != m_Styles.end()) return style->second;
    const auto fallback = m_Styles.find("default");
    return fallback == m_Styles.end() ? m_BuiltInStyle : fallback->second;
}

} // namespace Engine::UI
