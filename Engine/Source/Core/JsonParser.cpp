/*
 * Turns JSON text into a tree of values by recursive descent. Parse drops a byte order mark and
 * starts the parser, whose ReadValue picks a reader by the first character and is called again for
 * each element and member. All readers share one position, which stays at the error after a
 * failure so that Parse can turn it into a line number. Blanks after a line break and plain string
 * text are scanned 16 bytes at a time. Beyond standard JSON, it accepts // comments and the words
 * for infinity and not-a-number.
 */
#include "Core/Json.h"

#include "Core/HexDigit.h"
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <memory>
#include <tuple>
#include <unordered_map>

#include <immintrin.h>

namespace Engine {

namespace {

// Bounds the recursion, and with it the stack, and is also the length of the two size tables that
// are indexed by depth.
constexpr int kMaximumDepth = 256;

// From this many members on, an object's keys are looked up by hash: a file with a million keys must not take hours.
constexpr std::size_t kHashedMembers = 32;

// Surrogates are written one by one, as they come.
void AppendUtf8(std::string& text, unsigned int code) {
    if (code < 0x80) {
        text += static_cast<char>(code);
    } else if (code < 0x800) {
        // Two bytes hold 11 bits: 0xE9 becomes C3 A9.
        text += static_cast<char>(0xC0 | code >> 6);
        text += static_cast<char>(0x80 | (code & 0x3F));
    } else {
        // Three bytes hold 16 bits, enough for the four hex digits of an escape: 0x20AC becomes E2
        // 82 AC.
        text += static_cast<char>(0xE0 | code >> 12);
        text += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (code & 0x3F));
    }
}

} // namespace

/// Reads one document. Each function leaves the position behind what it read, or where the error is, and returns
/// whether all went well.
class JsonParser {
public:
    // Keeps only pointers, so the text must outlive the parser.
    explicit JsonParser(std::string_view text) : m_At(text.data()), m_End(text.data() + text.size()) {}

    bool ReadDocument(JsonValue& value) {
        if (!ReadValue(value)) return false;
        SkipSpace();
        return m_At == m_End || Fail("unexpected characters after the document");
    }

    const char* Position() const { return m_At; }
    const char* Message() const { return m_Message; }

private:
    using Kind = JsonValue::Kind;

    // Stores the pointer alone, so the message must be static text. Returning false lets callers
    // fail in one statement.
    bool Fail(const char* message) {
        m_Message = message;
        return false;
    }

    // ---- White space -------------------------------------------------------------------------------------------

    void SkipSpace() {
        // The quick way out for the usual case of no space at all. Where char is signed, bytes
        // from 0x80 are negative and take the long way, which stops at them at once.
        if (m_At != m_End && *m_At > ' ' && *m_At != '/') return;
        SkipLongSpace();
    }

    void SkipLongSpace() {
        for (; m_At != m_End; ++m_At) {
            const char c = *m_At;
            if (c == '\n') {
                // Leaves the position on the last blank it counted, or on the line break itself;
                // the loop's own step then moves past it.
                SkipIndentation();
            } else if (c == '/' && m_End - m_At >= 2 && m_At[1] == '/') {
                m_At = std::find(m_At, m_End, '\n');
                // Without this return the loop's step would go beyond the end.
                if (m_At == m_End) return;
                SkipIndentation();
            } else if (c != ' ' && c != '\t' && c != '\r') {
                return;
            }
        }
    }

    // Indentation makes up much of a file: it goes 16 blanks at a time. Stops before the first other character.
    void SkipIndentation() {
        // The load starts one byte after the position, so 17 bytes must remain. Shorter rests are
        // left to the loop in SkipLongSpace.
        while (m_End - m_At > 16) {
            const __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i*>(m_At + 1));
            const auto blanks = static_cast<std::uint16_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(text, _mm_set1_epi8(' '))));
            // Bit i is set when byte i is a blank, so the run of ones from the lowest bit is the
            // indentation: four blanks before a key give 4.
            const int count = std::countr_one(blanks);
            m_At += count;
            if (count < 16) return;
        }
    }

    // Steps over the character when it is next.
    bool Take(char c) {
        if (m_At == m_End || *m_At != c) return false;
        ++m_At;
        return true;
    }

    bool TakeWord(std::string_view word) {
        // What follows the word is not looked at: in "truex" the x is left for the caller, which
        // refuses it.
        if (!std::string_view(m_At, static_cast<std::size_t>(m_End - m_At)).starts_with(word)) return false;
        m_At += word.size();
        return true;
    }

    // ---- Values ------------------------------------------------------------------------------------------------

    // The value is null before.
    bool ReadValue(JsonValue& value) {
        // Checked before any container opens, so the depth used as an index in ReadArray and
        // ReadObject is at most 255.
        if (m_Depth == kMaximumDepth) return Fail("nested too deeply");
        SkipSpace();
        if (m_At == m_End) return Fail("unexpected end of file");

        switch (*m_At) {
        case '{':
            value.Become(Kind::Object);
            return ReadObject(value.m_Object);
        case '[':
            value.Become(Kind::Array);
            return ReadArray(value.m_Array);
        case '"': {
            std::string_view text;
            if (!ReadText(text)) return false;
            // The value is null, so there is no old member to destroy. The kind is set only after
            // the string exists, as the destructor goes by it.
            std::construct_at(&value.m_String, text);
            value.m_Kind = Kind::String;
            return true;
        }
        // The number reader would refuse a plus as well; this gives a clearer message.
        case '+':
            return Fail("unexpected '+'");
        case 't':
        case 'f':
            value.m_Bool = *m_At == 't';
            if (!TakeWord(value.m_Bool ? "true" : "false")) return Fail("expected a value");
            value.m_Kind = Kind::Bool;
            return true;
        case 'n':
            if (TakeWord("null")) return true;
            break; // Or not-a-number.
        }
        // Any other character ends up here, so a stray letter or bracket is reported as "expected
        // a value".
        if (!ReadNumber(value.m_Number)) return false;
        value.m_Kind = Kind::Number;
        return true;
    }

    bool ReadArray(JsonValue::Array& elements) {
        ++m_At;
        // Deeper arrays use later entries, so this one stays untouched until the array ends. The
        // depth is not restored on failure, since a failure ends the whole parse.
        std::uint8_t& expectedSize = m_ArraySizes[m_Depth++];
        SkipSpace();
        if (!Take(']')) {
            elements.reserve(expectedSize);
            do {
                // The reference to the new element stays valid while it is read, because nested
                // values grow only their own lists. After a trailing comma, as in [1,], ReadValue
                // meets the bracket and fails.
                if (!ReadValue(elements.emplace_back())) return false;
                SkipSpace();
            } while (Take(','));
            if (!Take(']')) return Fail("expected ',' or ']'");
            expectedSize = Expect(elements.size());
        }
        --m_Depth;
        return true;
    }

    bool ReadObject(JsonValue::Object& members) {
        ++m_At;
        std::uint8_t& expectedSize = m_ObjectSizes[m_Depth++];
        SkipSpace();
        if (!Take('}')) {
            members.reserve(expectedSize);
            KeyPlaces places;
            do {
                SkipSpace();
                if (m_At == m_End || *m_At != '"') return Fail("expected a key in quotes");
                std::string_view key;
                if (!ReadText(key)) return false;
                // The key must be copied into the member before the value is read: it may lie in
                // the decoding buffer, which a later string overwrites.
                JsonValue& value = MemberFor(members, places, key);
                SkipSpace();
                if (!Take(':')) return Fail("expected ':' after a key");
                if (!ReadValue(value)) return false;
                SkipSpace();
            } while (Take(','));
            if (!Take('}')) return Fail("expected ',' or '}'");
            expectedSize = Expect(members.size());
        }
        --m_Depth;
        return true;
    }

    // What stands side by side is mostly alike: room is made for as many elements as the last one had. The limit keeps
    // a hostile file from taking much memory with few bytes.
    static std::uint8_t Expect(std::size_t size) {
        constexpr std::size_t kMost = 16;
        return static_cast<std::uint8_t>(std::min(size, kMost));
    }

    using KeyPlaces = std::unordered_map<std::string, std::size_t>;

    // A repeated key keeps its first place and takes the later value.
    static JsonValue& MemberFor(JsonValue::Object& members, KeyPlaces& places, std::string_view key) {
        // ReadValue needs a null value, so the earlier one is dropped first: {"a":1,"b":2,"a":3}
        // gives a = 3, then b = 2.
        const auto again = [](JsonValue& value) -> JsonValue& { return value = JsonValue(); };
        if (members.size() < kHashedMembers) {
            for (JsonValue::Member& member : members)
                if (member.first == key) return again(member.second);
        } else {
            // Filled once, when a key arrives after the first 32 members. It holds indexes rather
            // than pointers because growth moves the members.
            if (places.empty())
                for (std::size_t i = 0; i < members.size(); ++i) places.emplace(members[i].first, i);
            // The index stored for a new key is the place it gets from the emplace_back below;
            // both must stay in step.
            const auto [place, isNew] = places.emplace(key, members.size());
            if (!isNew) return again(members[place->second].second);
        }
        return members.emplace_back(std::piecewise_construct, std::forward_as_tuple(key), std::tuple()).second;
    }

    // ---- Numbers -----------------------------------------------------------------------------------------------

    bool ReadNumber(double& number) {
        if (ReadShortNumber(number)) return true;
        // Starts from the same position, as ReadShortNumber moves it only on success. A number too
        // large for a double, such as 1e999, is an error here.
        const auto [end, error] = std::from_chars(m_At, m_End, number);
        if (error != std::errc()) return Fail("expected a value");
        m_At = end;
        return true;
    }

    // Numbers of up to 15 digits without an exponent: the digits and the power of ten are both exact, so one division
    // rounds correctly.
    bool ReadShortNumber(double& number) {
        static constexpr double kPowers[] = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                             1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
        const char* at = m_At;
        const bool isNegative = *at == '-';
        at += isNegative;

        std::uint64_t digits = 0;
        std::ptrdiff_t count = 0, decimals = 0;
        const auto readDigits = [&] {
            const char* first = at;
            // A long run of digits may wrap around, which is harmless for an unsigned number: more
            // than 15 digits are refused below and the result is dropped.
            for (; at != m_End && *at >= '0' && *at <= '9'; ++at)
                digits = digits * 10 + static_cast<std::uint64_t>(*at - '0');
            return at - first;
        };
        count = readDigits();
        if (at != m_End && *at == '.') {
            ++at;
            decimals = readDigits();
            count += decimals;
        }
        // Leading zeros count as digits too. The limit of 15 also keeps the index into the powers
        // within the table.
        if (count == 0 || count > 15 || (at != m_End && (*at == 'e' || *at == 'E'))) return false;

        number = static_cast<double>(digits);
        // For -12.50 the digits are 1250 with 2 decimals: 1250 / 100 = 12.5, then the sign is
        // applied.
        if (decimals > 0) number /= kPowers[decimals];
        if (isNegative) number = -number;
        m_At = at;
        return true;
    }

    // ---- Strings -----------------------------------------------------------------------------------------------

    // The text lies in the document itself or, with escapes, in a buffer that the next string takes over.
    bool ReadText(std::string_view& text) {
        const char* begin = ++m_At;
        SkipPlainText();
        if (m_At != m_End && *m_At == '"') {
            text = {begin, m_At++};
            return true;
        }

        // Each round appends a plain run, then decodes one escape. For a\nb it appends a, adds a
        // line break, appends b and ends at the quote. An escaped quote is consumed by ReadEscape
        // and so does not end the text.
        for (m_Decoded.clear();; SkipPlainText()) {
            m_Decoded.append(begin, m_At);
            if (Take('"')) break;
            // Steps over the backslash and makes sure that a character follows, which ReadEscape
            // reads unchecked.
            if (m_At == m_End || ++m_At == m_End) return Fail("unterminated string");
            if (!ReadEscape()) return false;
            begin = m_At;
        }
        text = m_Decoded;
        return true;
    }

    // Stops at a quote, at a backslash, or at the end.
    void SkipPlainText() {
        // A load needs 16 bytes before the end; the last few are checked singly below.
        while (m_End - m_At >= 16) {
            const __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i*>(m_At));
            const __m128i special =
                _mm_or_si128(_mm_cmpeq_epi8(text, _mm_set1_epi8('"')), _mm_cmpeq_epi8(text, _mm_set1_epi8('\\')));
            if (const auto found = static_cast<std::uint16_t>(_mm_movemask_epi8(special))) {
                // The lowest set bit belongs to the first quote or backslash in the block.
                m_At += std::countr_zero(found);
                return;
            }
            m_At += 16;
        }
        while (m_At != m_End && *m_At != '"' && *m_At != '\\') ++m_At;
    }

    bool ReadEscape() {
        // The two texts match by position: n is at index 5 in the first, the line break at index 5
        // in the second.
        constexpr std::string_view kLetters = "\"/\\bfnrt", kMeanings = "\"/\\\b\f\n\r\t";
        const char letter = *m_At++;
        if (const std::size_t place = kLetters.find(letter); place != std::string_view::npos) {
            m_Decoded += kMeanings[place];
            return true;
        }
        if (letter != 'u') return Fail("unknown escape in a string");

        unsigned int code = 0;
        for (int i = 0; i < 4; ++i, ++m_At) {
            // The end of the text counts as a bad digit, so a cut-off escape fails without reading
            // past it.
            const int digit = m_At == m_End ? -1 : HexDigit(*m_At);
            if (digit < 0) return Fail("bad \\u escape");
            code = code << 4 | static_cast<unsigned int>(digit);
        }
        AppendUtf8(m_Decoded, code);
        return true;
    }

    const char* m_At;
    const char* m_End;
    const char* m_Message = "";
    // The number of arrays and objects now open.
    int m_Depth = 0;
    std::string m_Decoded;
    std::array<std::uint8_t, kMaximumDepth> m_ArraySizes{}, m_ObjectSizes{}; ///< Of the last one at each depth.
};

std::optional<JsonValue> JsonValue::Parse(std::string_view text, std::string* error) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    const char* begin = text.data();
    if (text.size() > 2 && text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());

    JsonParser parser(text);
    JsonValue value;
    if (parser.ReadDocument(value)) return value;
    if (error) *error = fmt::format("line {}: {}", 1 + std::count(begin, parser.Position(), '\n'), parser.Message());
    return std::nullopt;
}

} // namespace Engine
