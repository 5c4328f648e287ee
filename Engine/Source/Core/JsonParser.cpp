#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <unordered_map>

namespace Engine {

namespace {

constexpr int kMaximumDepth = 256;

// From this many members on, an object's keys are looked up by hash: a file with a million keys must not take hours.
constexpr std::size_t kHashedMembers = 32;

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// Surrogates are written one by one, as they come.
void AppendUtf8(std::string& text, unsigned int code) {
    if (code < 0x80) {
        text += static_cast<char>(code);
    } else if (code < 0x800) {
        text += static_cast<char>(0xC0 | code >> 6);
        text += static_cast<char>(0x80 | (code & 0x3F));
    } else {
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
    explicit JsonParser(std::string_view text) : m_At(text.data()), m_End(text.data() + text.size()) {}

    bool ReadDocument(JsonValue& value) {
        if (!ReadValue(value)) return false;
        SkipSpace();
        return m_At == m_End || Fail("unexpected characters after the document");
    }

    const char* Position() const { return m_At; }
    const char* Message() const { return m_Message; }

private:
    bool Fail(const char* message) {
        m_Message = message;
        return false;
    }

    void SkipSpace() {
        for (; m_At != m_End; ++m_At) {
            const char c = *m_At;
            if (c == ' ' || c == '\n' || c == '\t' || c == '\r') continue;
            if (c != '/' || m_End - m_At < 2 || m_At[1] != '/') return;
            // A comment runs to the end of its line.
            m_At = std::find(m_At, m_End, '\n');
            if (m_At == m_End) return;
        }
    }

    // Steps over the character when it is next.
    bool Take(char c) {
        if (m_At == m_End || *m_At != c) return false;
        ++m_At;
        return true;
    }

    bool ReadValue(JsonValue& value) {
        if (m_Depth == kMaximumDepth) return Fail("nested too deeply");
        SkipSpace();
        if (m_At == m_End) return Fail("unexpected end of file");

        switch (*m_At) {
        case '{':
            value.Become(JsonValue::Kind::Object);
            return ReadObject(value.m_Object);
        case '[':
            value.Become(JsonValue::Kind::Array);
            return ReadArray(value.m_Array);
        case '"':
            value.Become(JsonValue::Kind::String);
            return ReadString(value.m_String);
        case '+':
            return Fail("unexpected '+'");
        case 't':
            if (TakeWord("true")) return Store(value, true);
            break;
        case 'f':
            if (TakeWord("false")) return Store(value, false);
            break;
        case 'n':
            if (TakeWord("null")) return Store(value, {});
            break;
        }
        double number = 0;
        return ReadNumber(number) && Store(value, number);
    }

    static bool Store(JsonValue& target, JsonValue value) {
        target = std::move(value);
        return true;
    }

    bool TakeWord(std::string_view word) {
        if (!std::string_view(m_At, static_cast<std::size_t>(m_End - m_At)).starts_with(word)) return false;
        m_At += word.size();
        return true;
    }

    bool ReadNumber(double& number) {
        const auto [end, error] = std::from_chars(m_At, m_End, number);
        if (error != std::errc()) return Fail("expected a value");
        m_At = end;
        return true;
    }

    bool ReadArray(JsonValue::Array& elements) {
        ++m_At;
        ++m_Depth;
        SkipSpace();
        if (!Take(']')) {
            do {
                if (!ReadValue(elements.emplace_back())) return false;
                SkipSpace();
            } while (Take(','));
            if (!Take(']')) return Fail("expected ',' or ']'");
        }
        --m_Depth;
        return true;
    }

    bool ReadObject(JsonValue::Object& members) {
        ++m_At;
        ++m_Depth;
        SkipSpace();
        if (!Take('}')) {
            std::unordered_map<std::string, std::size_t> places;
            std::string key;
            do {
                SkipSpace();
                if (m_At == m_End || *m_At != '"') return Fail("expected a key in quotes");
                key.clear();
                if (!ReadString(key)) return false;
                SkipSpace();
                if (!Take(':')) return Fail("expected ':' after a key");
                if (!ReadValue(MemberFor(members, places, key))) return false;
                SkipSpace();
            } while (Take(','));
            if (!Take('}')) return Fail("expected ',' or '}'");
        }
        --m_Depth;
        return true;
    }

    // A repeated key keeps its first place and takes the later value.
    JsonValue& MemberFor(JsonValue::Object& members, std::unordered_map<std::string, std::size_t>& places,
                         std::string& key) {
        if (members.size() < kHashedMembers) {
            for (JsonValue::Member& member : members)
                if (member.first == key) return member.second;
        } else {
            if (places.empty())
                for (std::size_t i = 0; i < members.size(); ++i) places.emplace(members[i].first, i);
            const auto [place, isNew] = places.emplace(key, members.size());
            if (!isNew) return members[place->second].second;
        }
        return members.emplace_back(std::move(key), JsonValue()).second;
    }

    bool ReadString(std::string& text) {
        ++m_At;
        for (;;) {
            const char* plain = m_At;
            while (m_At != m_End && *m_At != '"' && *m_At != '\\') ++m_At;
            text.append(plain, m_At);
            if (Take('"')) return true;
            if (m_At == m_End || ++m_At == m_End) return Fail("unterminated string");
            if (!ReadEscape(text)) return false;
        }
    }

    bool ReadEscape(std::string& text) {
        switch (*m_At++) {
        case '"':
            text += '"';
            return true;
        case '/':
            text += '/';
            return true;
        case '\\':
            text += '\\';
            return true;
        case 'b':
            text += '\b';
            return true;
        case 'f':
            text += '\f';
            return true;
        case 'n':
            text += '\n';
            return true;
        case 'r':
            text += '\r';
            return true;
        case 't':
            text += '\t';
            return true;
        case 'u':
            break;
        default:
            return Fail("unknown escape in a string");
        }

        unsigned int code = 0;
        for (int i = 0; i < 4; ++i, ++m_At) {
            const int digit = m_At == m_End ? -1 : HexDigit(*m_At);
            if (digit < 0) return Fail("bad \\u escape");
            code = code << 4 | static_cast<unsigned int>(digit);
        }
        AppendUtf8(text, code);
        return true;
    }

    const char* m_At;
    const char* m_End;
    const char* m_Message = "";
    int m_Depth = 0;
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
