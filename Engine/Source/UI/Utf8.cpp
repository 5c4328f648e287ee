/*
 * Converts between UTF-8 bytes and code points, one character at a time; broken input decodes as
 * U+FFFD.
 */
#include "UI/Utf8.h"

namespace Engine::UI {

// The position must lie inside the text. It moves on by at least one byte, whatever is found.
char32_t DecodeUtf8(std::string_view text, std::size_t& position) {
    constexpr char32_t kInvalid = 0xFFFD;
    const auto byte = [&](std::size_t index) { return static_cast<unsigned char>(text[index]); };
    const unsigned char first = byte(position++);
    if (first < 0x80) return first;

    const int more = first >= 0xF0 && first < 0xF8 ? 3 : first >= 0xE0 ? 2 : first >= 0xC0 ? 1 : 0;
    if (more == 0 || first >= 0xF8) return kInvalid;
    // Keeps the first byte's payload bits: E2 82 AC goes from 0x2 over 0x82 to 0x20AC.
    char32_t character = first & (0x3F >> more);
    for (int i = 0; i < more; ++i) {
        // The offending byte isn't consumed, so the next call starts with it.
        if (position == text.size() || (byte(position) & 0xC0) != 0x80) return kInvalid;
        character = character << 6 | (byte(position++) & 0x3F);
    }
    // The smallest value for each length: C0 80 would be 0 in two bytes and is refused.
    constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
    const bool isSurrogate = character >= 0xD800 && character < 0xE000;
    return character < kSmallest[more] || character > 0x10FFFF || isSurrogate ? kInvalid : character;
}

void AppendUtf8(std::string& text, char32_t character) {
    const auto add = [&text](char32_t byte) { text += static_cast<char>(byte); };
    // Each following byte carries six bits, the highest first.
    const auto follow = [&](int shift) { add(0x80 | (character >> shift & 0x3F)); };
    if (character < 0x80) {
        add(character);
    } else if (character < 0x800) {
        add(0xC0 | character >> 6);
        follow(0);
    } else if (character < 0x10000) {
        add(0xE0 | character >> 12);
        follow(6);
        follow(0);
    } else {
        add(0xF0 | character >> 18);
        follow(12);
        follow(6);
        follow(0);
    }
}

} // namespace Engine::UI
