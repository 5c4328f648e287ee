/*
 * Turns a JsonValue tree into indented text. JsonValue::Write sets a TextBuffer in front of the
 * caller's string and walks the tree: WriteValue picks a writer by kind, and the array and object
 * writers call it again for their contents, two blanks deeper. All text goes through that one
 * buffer, which appends to the string when it runs full and once more when it is destroyed, so the
 * string is complete only after Write returns.
 */
#include "Core/Json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace Engine {

namespace {

/// Collects small pieces of text and hands them on in large ones.
class TextBuffer {
public:
    explicit TextBuffer(std::string& output) : m_Output(output) {}
    ~TextBuffer() { Flush(); }

    void Put(char c) {
        if (m_Size == sizeof m_Text) Flush();
        m_Text[m_Size++] = c;
    }
    void Put(std::string_view text) {
        // Flushing first keeps the text in order. With 4000 characters held, a text of 100 doesn't
        // fit in the remaining 96, so the buffer is emptied and the text starts it anew; one of
        // 5000 goes straight to the output.
        if (text.size() > sizeof m_Text - m_Size) {
            Flush();
            if (text.size() > sizeof m_Text) {
                m_Output += text;
                return;
            }
        }
        std::memcpy(m_Text + m_Size, text.data(), text.size());
        m_Size += text.size();
    }
    void NewLine(int blanks) {
        Put('\n');
        // substr cuts off at the 32 blanks there are: an indent of 40 puts 32, then 8, and the
        // negative rest ends the loop.
        for (; blanks > 0; blanks -= static_cast<int>(kBlanks.size()))
            Put(kBlanks.substr(0, static_cast<std::size_t>(blanks)));
    }

    /// Room for so many more characters, to be filled and then counted by Advance.
    char* Reserve(std::size_t size) {
        // Advance derives the new size from a pointer into m_Text, so nothing else may be put
        // between the two calls. A size above that of m_Text would not fit even after the flush.
        if (size > sizeof m_Text - m_Size) Flush();
        return m_Text + m_Size;
    }
    void Advance(const char* end) { m_Size = static_cast<std::size_t>(end - m_Text); }

private:
    static constexpr std::string_view kBlanks = "                                ";

    void Flush() {
        m_Output.append(m_Text, m_Size);
        m_Size = 0;
    }

    std::string& m_Output;
    std::size_t m_Size = 0;
    char m_Text[4096];
};

// Data files are full of numbers with up to three decimals. No shorter text can read back as such a number while it has
// at most 6 digits, which every float tells apart. Returns the text's end, or null for all other numbers.
char* WriteShortNumber(char* text, double value, bool isFloat) {
    const double size = std::abs(value);
    // Written as a negation so that NaN is turned away too. The limit also keeps the whole part
    // within the four characters given to to_chars below.
    if (!(size < 1000)) return nullptr;
    // Rounds to the nearest thousandth, then checks that this reads back as the same number. The
    // float 0.1 is about 0.10000000149 as a double; it gives 100, reads back as 0.1 and matches
    // once both are floats. 999.9999 becomes 1000000, reads back as 1000 and is refused.
    const auto thousandths = static_cast<unsigned int>(size * 1000 + 0.5);
    const double read = thousandths / 1000.0;
    if (isFloat ? static_cast<float>(read) != static_cast<float>(size) : read != size) return nullptr;

    // signbit rather than a comparison with 0, so that negative zero keeps its sign.
    if (std::signbit(value)) *text++ = '-';
    text = std::to_chars(text, text + 4, thousandths / 1000).ptr;
    unsigned int decimals = thousandths % 1000;
    if (decimals == 0) return text;
    *text++ = '.';
    // Stops at the last digit that isn't zero: 50 thousandths give "05", 250 give "25".
    for (unsigned int place = 100; decimals != 0; decimals %= place, place /= 10)
        *text++ = static_cast<char>('0' + decimals / place);
    return text;
}

void WriteNumber(TextBuffer& buffer, double value) {
    // JSON has no notation for infinity or NaN.
    if (!std::isfinite(value)) return buffer.Put('0');
    constexpr std::size_t kLongest = 32;
    char* text = buffer.Reserve(kLongest);

    // A number that came from a float is written as short as that float allows.
    const bool isFloat = std::abs(value) <= std::numeric_limits<float>::max() && static_cast<float>(value) == value;
    char* end = WriteShortNumber(text, value, isFloat);
    if (!end)
        end = isFloat ? std::to_chars(text, text + kLongest, static_cast<float>(value)).ptr
                      : std::to_chars(text, text + kLongest, value).ptr;
    buffer.Advance(end);
}

void WriteString(TextBuffer& buffer, std::string_view text) {
    buffer.Put('"');
    const auto isSpecial = [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == '"' || c == '\\'; };
    while (!text.empty()) {
        // Runs of ordinary characters are copied whole. Bytes from 0x80 up count as ordinary
        // because of the unsigned cast, so UTF-8 passes through unchanged.
        const auto special = std::find_if(text.begin(), text.end(), isSpecial);
        const auto length = static_cast<std::size_t>(special - text.begin());
        buffer.Put(text.substr(0, length));
        if (special == text.end()) break;

        constexpr std::string_view kSpecial = "\t\n\r\"\\", kLetters = "tnr\"\\";
        buffer.Put('\\');
        if (const std::size_t place = kSpecial.find(*special); place != std::string_view::npos) {
            buffer.Put(kLetters[place]);
        } else {
            constexpr char kDigits[] = "0123456789abcdef";
            const auto code = static_cast<unsigned char>(*special);
            buffer.Put("u00");
            buffer.Put(kDigits[code >> 4]);
            buffer.Put(kDigits[code & 15]);
        }
        text.remove_prefix(length + 1);
    }
    buffer.Put('"');
}

void WriteValue(TextBuffer& buffer, const JsonValue& value, int indent);

void WriteArray(TextBuffer& buffer, const JsonValue::Array& elements, int indent) {
    // Vectors and colours stay on one line.
    const bool isShort =
        elements.size() < 5 &&
        std::all_of(elements.begin(), elements.end(), [](const JsonValue& element) { return element.IsNumber(); });
    buffer.Put('[');
    for (const JsonValue& element : elements) {
        if (&element != &elements.front()) buffer.Put(isShort ? ", " : ",");
        if (!isShort) buffer.NewLine(indent + 2);
        WriteValue(buffer, element, indent + 2);
    }
    // all_of holds for no elements, so an empty array counts as short and comes out as [].
    if (!isShort) buffer.NewLine(indent);
    buffer.Put(']');
}

void WriteObject(TextBuffer& buffer, const JsonValue::Object& members, int indent) {
    buffer.Put('{');
    for (const JsonValue::Member& member : members) {
        if (&member != &members.front()) buffer.Put(',');
        buffer.NewLine(indent + 2);
        WriteString(buffer, member.first);
        buffer.Put(": ");
        WriteValue(buffer, member.second, indent + 2);
    }
    if (!members.empty()) buffer.NewLine(indent);
    buffer.Put('}');
}

void WriteValue(TextBuffer& buffer, const JsonValue& value, int indent) {
    switch (value.GetKind()) {
    case JsonValue::Kind::Null:
        return buffer.Put("null");
    case JsonValue::Kind::Bool:
        return buffer.Put(value.AsBool() ? "true" : "false");
    case JsonValue::Kind::Number:
        return WriteNumber(buffer, value.AsNumber());
    case JsonValue::Kind::String:
        return WriteString(buffer, value.AsString());
    case JsonValue::Kind::Array:
        return WriteArray(buffer, value.AsArray(), indent);
    case JsonValue::Kind::Object:
        return WriteObject(buffer, value.AsObject(), indent);
    }
}

} // namespace

void JsonValue::Write(std::string& output, int indent) const {
    TextBuffer buffer(output);
    WriteValue(buffer, *this, indent);
}

std::string JsonValue::Dump() const {
    std::string output;
    Write(output, 0);
    // The buffer inside Write is gone by now and has flushed, so the line break lands behind the
    // text.
    output += '\n';
    return output;
}

} // namespace Engine
