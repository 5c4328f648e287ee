#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Engine::UI {

/// Reads the character at the position and moves past it. What is no UTF-8 gives U+FFFD.
char32_t DecodeUtf8(std::string_view text, std::size_t& position);
void AppendUtf8(std::string& text, char32_t character);

} // namespace Engine::UI
