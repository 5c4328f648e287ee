#pragma once

#include "UI/PaintContext.h"

namespace Engine::UI {

/// Keeps the layouts of texts that are drawn frame after frame by code without widgets. It empties itself when fonts,
/// language or scale change, and when it has grown too large. A layout lives on until that has happened twice.
class TextCache {
public:
    explicit TextCache(std::size_t capacity = 256) : m_Capacity(capacity) {}

    /// A font of the theme by name, at its own size or another (layout units), in white: recolour it when drawing.
    const TextLayout& Get(PaintContext& context, std::string_view text, std::string_view font, float size = 0);
    /// Any font of the system. Size and wrap width are in layout units. Mark-up counts only when asked for.
    const TextLayout& GetInFamily(PaintContext& context, std::string_view text, std::string_view family, int weight,
                                  float size, float wrapWidth = 0, TextAlign align = TextAlign::Left,
                                  bool markup = false);

private:
    const TextLayout* Find(const PaintContext& context);

    std::size_t m_Capacity;
    NameMap<TextLayout> m_Layouts, m_Retired;
    std::string m_Key;
    std::uint32_t m_Generation = 0;
    int m_TextRevision = 0;
    float m_Scale = 0;
};

} // namespace Engine::UI
