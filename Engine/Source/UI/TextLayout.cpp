/*
 * Turns a string with mark-up into positioned glyphs and key caps. The text first becomes a flat
 * list of items with their advances, the items are then grouped into lines, and the lines are
 * aligned and placed. Each stage fills members that the next one reads, so the order is fixed and
 * a Layouter serves for one text only. LayoutText runs the whole chain a second time if the font
 * generation changed during the first.
 */
#include "UI/TextLayout.h"

#include "UI/DrawList.h"
#include "UI/FontSet.h"
#include "UI/HexColor.h"
#include "UI/Utf8.h"

#include <algorithm>
#include <cmath>

namespace Engine::UI {

namespace {

bool IsIn(char32_t character, char32_t first, char32_t last) {
    return character >= first && character <= last;
}

/// Scripts without spaces break between any two characters.
bool AllowsBreakAfter(char32_t character) {
    // Only the character before the gap is looked at, so between a Latin letter and a Chinese one
    // that follows it there is no place to break.
    return character == ' ' || character == 0x3000 || character == '-' || character == 0x2014 || character == '/' ||
           IsIn(character, 0x2E80, 0x9FFF) || IsIn(character, 0xAC00, 0xD7AF) || IsIn(character, 0xF900, 0xFAFF) ||
           IsIn(character, 0xFF00, 0xFFEF) || IsIn(character, 0x20000, 0x2FFFF);
}

// The unit of line breaking. Colour tags leave no item behind, only the colour on the items after
// them.
struct Item {
    enum class Kind : std::uint8_t { Glyph, Space, NewLine, KeyCap };

    Kind Type = Kind::Glyph;
    bool BreakAfter = false;
    char32_t Character = 0; ///< For a key cap, its index in the list of labels.
    std::uint32_t Color = 0;
    // In pixels. For a glyph it includes the kerning towards the next glyph, for a key cap its
    // padding and margins.
    float Advance = 0;
};

// A range of m_Items, with End exclusive. Spaces at its end are already cut off and not part of
// the width.
struct Line {
    std::size_t First = 0, End = 0;
    float Width = 0;
};

class Layouter {
public:
    Layouter(FontSet& fonts, const TextStyle& style, const TextHooks* hooks)
        : m_Fonts(fonts), m_Style(style), m_Hooks(hooks), m_Keys(hooks ? hooks->Keys : KeyColors{}) {
        // Everything below derives from the whole pixel size, not from style.Size. At 20 pixels, a
        // key cap's label gets size 16, with a padding of 6 and a margin of 2.
        const int size = FontPixelSize(style.Size);
        m_Size = static_cast<float>(size);
        m_KeySize = std::max(4.0f, std::round(m_Size * 0.78f));
        m_KeyPadding = std::round(m_Size * 0.32f);
        m_KeyMargin = std::round(m_Size * 0.12f);
        const FontMetrics metrics = fonts.Metrics(style.Font, m_Size);
        m_Baseline = std::ceil(metrics.Ascent);
        m_LineHeight = std::ceil((metrics.Ascent + metrics.Descent + metrics.LineGap) * style.LineSpacing);
        m_Colors.push_back(PackColor(style.Color));
    }

    TextLayout Layout(std::string_view text, float wrapWidth, TextAlign align, float boxWidth) {
        ReadItems(text);
        BreakLines(wrapWidth);

        TextLayout layout;
        layout.BaseColor = PackColor(m_Style.Color);
        layout.Lines = static_cast<std::uint32_t>(m_Lines.size());
        layout.Height = static_cast<float>(m_Lines.size()) * m_LineHeight;
        layout.Baseline = m_Baseline;
        layout.BrokeWord = m_BrokeWord;
        float widest = 0;
        for (const Line& line : m_Lines) widest = std::max(widest, line.Width);
        layout.Width = std::ceil(widest);

        // Without a box, lines are aligned within the widest of them. In a room of 100, a line of
        // 61 starts at 20 when centred and at 39 when set right; a line wider than its box starts
        // at a negative x.
        const float room = boxWidth > 0 ? boxWidth : widest;
        float top = 0;
        for (const Line& line : m_Lines) {
            float x = 0;
            if (align == TextAlign::Centre) x = std::round((room - line.Width) / 2);
            if (align == TextAlign::Right) x = std::round(room - line.Width);
            PlaceLine(line, x, top, layout);
            top += m_LineHeight;
        }
        layout.Generation = m_Fonts.GetGeneration();
        return layout;
    }

private:
    // ---- Text to items ----

    void ReadItems(std::string_view text) {
        // One item per byte is enough for most text; a tab makes four items out of one byte, so
        // the list may still grow.
        m_Items.reserve(text.size());
        for (std::size_t position = 0; position < text.size();) {
            // ReadTag moves the position only when it accepts the tag. Otherwise the '<' is drawn
            // like any other character.
            if (text[position] == '<' && ReadTag(text, position)) continue;
            AddCharacter(DecodeUtf8(text, position));
        }
    }

    void AddCharacter(char32_t character) {
        Item item;
        item.Character = character;
        item.Color = m_Colors.back();
        item.BreakAfter = AllowsBreakAfter(character);
        switch (character) {
        case '\r':
            // Dropped, so that "\r\n" makes one line break and not two.
            return;
        case '\n':
            item.Type = Item::Kind::NewLine;
            break;
        case '\t':
            for (int i = 0; i < 4; ++i) AddCharacter(' ');
            return;
        case ' ':
        case 0x3000:
            item.Type = Item::Kind::Space;
            item.Advance = m_Fonts.Glyph(m_Style.Font, character, m_Size).Advance;
            break;
        default:
            item.Advance = m_Fonts.Glyph(m_Style.Font, character, m_Size).Advance;
            // Kerning is known only once the second glyph arrives, so it is added to the first
            // one's advance afterwards. Spaces and key caps in between prevent it, but a colour
            // tag doesn't.
            if (!m_Items.empty() && m_Items.back().Type == Item::Kind::Glyph) {
                Item& previous = m_Items.back();
                previous.Advance += m_Fonts.Kerning(m_Style.Font, previous.Character, character, m_Size);
            }
        }
        m_Items.push_back(item);
    }

    /// False when the text at the position is no mark-up.
    bool ReadTag(std::string_view text, std::size_t& position) {
        // The closing bracket must be among the 64 bytes after the '<', which keeps a stray '<'
        // from searching through a long text.
        constexpr std::size_t kLongest = 64;
        const std::string_view rest = text.substr(position + 1, kLongest);
        const std::size_t end = rest.find('>');
        if (end == std::string_view::npos) return false;
        const std::string_view tag = rest.substr(0, end);

        if (tag == "/c") {
            // The style's own colour stays at the bottom, so a surplus closing tag does no harm
            // and back() always has something to return.
            if (m_Colors.size() > 1) m_Colors.pop_back();
        } else if (tag.starts_with("c=")) {
            // An unknown name pushes the current colour again, so that its closing tag still has
            // an entry of its own to remove.
            m_Colors.push_back(FindColor(tag.substr(2)));
        } else if (tag.starts_with("key=") && tag.size() > 4) {
            AddKeyCap(tag.substr(4));
        } else {
            return false;
        }
        // Counts both brackets: for "<c=red>", end is 5 and the position moves on by 7.
        position += end + 2;
        return true;
    }

    std::uint32_t FindColor(std::string_view name) const {
        std::optional<Color> color = ParseHexColor(name);
        if (!color && m_Hooks && m_Hooks->FindColor) color = m_Hooks->FindColor(name);
        // The style's alpha replaces the colour's own, so a faded text fades with all its coloured
        // parts.
        return color ? PackColor(color->WithAlpha(m_Style.Color.A)) : m_Colors.back();
    }

    // The cap is measured here and drawn later by PlaceKeyCap, which finds the label through the
    // index kept in Character. Without a hook for labels, the action's name is shown.
    void AddKeyCap(std::string_view action) {
        Item item;
        item.Type = Item::Kind::KeyCap;
        item.Character = static_cast<char32_t>(m_Labels.size());
        item.Color = m_Colors.back();
        m_Labels.push_back(m_Hooks && m_Hooks->KeyLabel ? m_Hooks->KeyLabel(action) : std::string(action));
        const std::string& label = m_Labels.back();
        float width = 0;
        for (std::size_t i = 0; i < label.size();)
            width += m_Fonts.Glyph(m_Style.Font, DecodeUtf8(label, i), m_KeySize).Advance;
        // At text size 20, a label 9.6 wide gives 10 + 12 + 4 = 26, of which the visible cap takes
        // 22.
        item.Advance = std::round(width) + 2 * m_KeyPadding + 2 * m_KeyMargin;
        m_Items.push_back(item);
    }

    // ---- Items to lines ----

    void AddLine(std::size_t first, std::size_t end) {
        // Trailing spaces are cut before measuring, or they would push centred and right-aligned
        // lines to the left.
        Line line{first, end, 0};
        while (line.End > first && m_Items[line.End - 1].Type == Item::Kind::Space) --line.End;
        for (std::size_t i = first; i < line.End; ++i) line.Width += m_Items[i].Advance;
        m_Lines.push_back(line);
    }

    // Fills lines greedily. The candidate is the index after the last item that allows a break;
    // when it equals start, the line has none. With advances of 10 and a wrap width of 50, the "e"
    // of "ab cde" would reach 60, so "ab" becomes a line and the next one starts at "c".
    void BreakLines(float wrapWidth) {
        std::size_t start = 0, candidate = 0;
        float width = 0;
        for (std::size_t i = 0; i < m_Items.size(); ++i) {
            const Item& item = m_Items[i];
            if (item.Type == Item::Kind::NewLine) {
                AddLine(start, i);
                start = candidate = i + 1;
                width = 0;
                continue;
            }
            // A wrap width of 0 turns wrapping off. A space may hang over the edge, since AddLine
            // cuts it. Requiring i > start leaves at least one item on each line, even where a
            // single glyph is too wide.
            const bool isTooWide =
                wrapWidth > 0 && item.Type != Item::Kind::Space && i > start && width + item.Advance > wrapWidth;
            if (isTooWide) {
                if (candidate > start) {
                    AddLine(start, candidate);
                    start = candidate;
                    while (start < i && m_Items[start].Type == Item::Kind::Space) ++start;
                } else {
                    // A word without a place to break is cut right before this item, and the
                    // caller learns of it through BrokeWord.
                    AddLine(start, i);
                    start = i;
                    m_BrokeWord = true;
                }
                width = 0;
                // The items between the break and this one move to the new line, so their width is
                // counted again; in the example, "c" and "d" make 20.
                for (std::size_t j = start; j < i; ++j) width += m_Items[j].Advance;
                candidate = start;
            }
            width += item.Advance;
            if (item.BreakAfter) candidate = i + 1;
        }
        // Runs even when nothing is left: an empty text has one line and its height, and a final
        // line break adds an empty line.
        AddLine(start, m_Items.size());
    }

    // ---- Lines to glyphs ----

    void PlaceLine(const Line& line, float x, float top, TextLayout& layout) {
        for (std::size_t i = line.First; i < line.End; ++i) {
            const Item& item = m_Items[i];
            if (item.Type == Item::Kind::Glyph)
                PlaceGlyph(item.Character, m_Size, x, top + m_Baseline, item.Color, layout);
            if (item.Type == Item::Kind::KeyCap) PlaceKeyCap(item, x, top, layout);
            // The pen keeps its fractions and only the drawn position is rounded, so errors don't
            // add up: advances of 9.4 put glyphs at 0, 9 and 19.
            x += item.Advance;
        }
    }

    // Returns the bare advance, for key cap labels. PlaceLine goes by the item's advance instead,
    // which has the kerning in it.
    float PlaceGlyph(char32_t character, float size, float x, float baseline, std::uint32_t color, TextLayout& layout) {
        const GlyphInfo& glyph = m_Fonts.Glyph(m_Style.Font, character, size);
        if (glyph.Width > 0) {
            layout.Glyphs.push_back({std::round(x) + glyph.Left, baseline + glyph.Top, glyph.Width, glyph.Height,
                                     glyph.U0, glyph.V0, glyph.U1, glyph.V1, glyph.Texture, color});
        }
        return glyph.Advance;
    }

    void PlaceKeyCap(const Item& item, float x, float top, TextLayout& layout) {
        TextLayout::KeyCap cap;
        cap.X = std::round(x + m_KeyMargin);
        // Limited to the line height, so that caps on neighbouring lines don't overlap.
        cap.Height = std::round(std::min(m_Size * 1.25f, m_LineHeight));
        cap.Y = std::round((m_LineHeight - cap.Height) / 2 + top);
        cap.Width = item.Advance - 2 * m_KeyMargin;
        cap.CornerRadius = std::round(m_Size * 0.2f);
        cap.BorderWidth = std::max(std::round(m_Size * 0.06f), 1.0f);
        const float alpha = m_Style.Color.A;
        cap.Fill = PackColor(m_Keys.Fill.WithAlpha(alpha));
        cap.Border = PackColor(m_Keys.Border.WithAlpha(alpha));
        layout.KeyCaps.push_back(cap);

        const FontMetrics metrics = m_Fonts.Metrics(m_Style.Font, m_KeySize);
        // Centres ascent and descent together in the cap: with a height of 24, an ascent of 12 and
        // a descent of 4, the baseline lies 16 below the cap's top.
        const float baseline = std::round(cap.Y + (cap.Height - metrics.Ascent - metrics.Descent) / 2 + metrics.Ascent);
        const std::uint32_t color = PackColor(m_Keys.Text.WithAlpha(alpha));
        // Labels are set without kerning, just as AddKeyCap measured them; the two must stay alike
        // for the text to fit its cap.
        float pen = cap.X + m_KeyPadding;
        const std::string& label = m_Labels[item.Character];
        for (std::size_t i = 0; i < label.size();)
            pen += PlaceGlyph(DecodeUtf8(label, i), m_KeySize, pen, baseline, color, layout);
    }

    FontSet& m_Fonts;
    // A reference to the caller's style, which must outlive the Layouter.
    const TextStyle& m_Style;
    const TextHooks* m_Hooks;
    KeyColors m_Keys;
    float m_Size = 0, m_KeySize = 0, m_KeyPadding = 0, m_KeyMargin = 0;
    float m_Baseline = 0, m_LineHeight = 0;

    std::vector<std::uint32_t> m_Colors; ///< The lowest is the style's.
    std::vector<std::string> m_Labels;   ///< Of the key caps.
    std::vector<Item> m_Items;
    std::vector<Line> m_Lines;
    bool m_BrokeWord = false;
};

} // namespace

TextLayout LayoutText(FontSet& fonts, std::string_view text, const TextStyle& style, float wrapWidth, TextAlign align,
                      const TextHooks* hooks, float boxWidth) {
    // A new Layouter for each run, because its lists are only ever appended to.
    const auto layOut = [&] { return Layouter(fonts, style, hooks).Layout(text, wrapWidth, align, boxWidth); };
    // Glyphs carry texture coordinates that belong to one state of the atlas, so the generation is
    // noted before the first one is fetched.
    const std::uint32_t generation = fonts.GetGeneration();
    TextLayout layout = layOut();
    // The atlas was started over on the way. Once more is enough, unless the text alone is too much for it.
    if (fonts.GetGeneration() != generation) layout = layOut();
    return layout;
}

} // namespace Engine::UI
