/*
 * Looks up finished text layouts by a string key and has a text laid out only when the key is
 * unknown. Both getters write their arguments into the shared m_Key, ask Find, and on a miss store
 * the new layout under that same key. Find also drops stale entries, so it has to run before the
 * insertion.
 */
#include "UI/TextCache.h"

#include <fmt/format.h>

#include <iterator>
#include <utility>

namespace Engine::UI {

/// The layout of the current key, if it was made for what the context is now.
const TextLayout* TextCache::Find(const PaintContext& context) {
    const std::uint32_t generation = context.Fonts.GetGeneration();
    // Size is tested before the insertion: with a capacity of 256, a 257th layout is still stored,
    // and the next call sweeps them all.
    if (m_Generation != generation || m_TextRevision != context.TextRevision || m_Scale != context.Scale ||
        m_Layouts.size() > m_Capacity) {
        m_Retired = std::exchange(m_Layouts, {});
        m_Generation = generation;
        m_TextRevision = context.TextRevision;
        m_Scale = context.Scale;
    }
    const auto layout = m_Layouts.find(m_Key);
    return layout == m_Layouts.end() ? nullptr : &layout->second;
}

const TextLayout& TextCache::Get(PaintContext& context, std::string_view text, std::string_view font, float size) {
    m_Key.clear();
    // The scale is left out of the key because Find empties the map when it changes.
    fmt::format_to(std::back_inserter(m_Key), "{}|{}|{}", text, font, size);
    if (const TextLayout* known = Find(context)) return *known;
    TextStyle style;
    style.Font = context.Theme.Font(font);
    style.Size = (size > 0 ? size : context.Theme.FontSize(font)) * context.Scale;
    return m_Layouts[m_Key] = LayoutText(context.Fonts, text, style, 0, TextAlign::Left, &context.Hooks);
}

const TextLayout& TextCache::GetInFamily(PaintContext& context, std::string_view text, std::string_view family,
                                         int weight, float size, float wrapWidth, TextAlign align, bool markup) {
    m_Key.clear();
    fmt::format_to(std::back_inserter(m_Key), "{}|{}|{}|{}|{}|{}|{}", text, family, weight, size, wrapWidth,
                   static_cast<int>(align), markup);
    if (const TextLayout* known = Find(context)) return *known;
    TextStyle style;
    style.Font = context.Fonts.AddFont(family, weight);
    style.Size = size * context.Scale;
    return m_Layouts[m_Key] = LayoutText(context.Fonts, text, style, wrapWidth * context.Scale, align,
                                         markup ? &context.Hooks : nullptr);
}

} // namespace Engine::UI
