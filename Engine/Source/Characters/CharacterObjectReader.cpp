/*
 * Reads the fields of one JSON object into typed variables and collects the problems as lines of
 * path and message. The readers go through Find, which notes the key they asked for; the
 * destructor then warns of the keys that nobody asked for, so a report is complete only when its
 * reader is gone. A value that is missing or refused leaves the caller's variable as it was, so
 * defaults are set before reading. Errors don't stop the reading, and one pass can list many of
 * them.
 */
#include "Characters/CharacterObjectReader.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace Engine {

// At the top of the file the path is empty and the key stands alone. Together with IndexPath this
// builds paths such as a.b[2].c.
std::string JoinPath(std::string_view path, std::string_view key) {
    return path.empty() ? std::string(key) : fmt::format("{}.{}", path, key);
}
std::string IndexPath(std::string_view path, std::size_t index) {
    return fmt::format("{}[{}]", path, index);
}
std::string QuoteName(std::string_view name) {
    return fmt::format("\"{}\"", name);
}
void AddLine(std::vector<std::string>& lines, std::string_view path, std::string_view message) {
    lines.push_back(fmt::format("{}: {}", path, message));
}

bool ReadNumber(const JsonValue& value, float& number) {
    constexpr float kMost = 1e6f;
    const auto read = static_cast<float>(value.AsNumber());
    // Written as a negated comparison so that NaN, for which every comparison is false, is refused
    // too, like anything beyond a million either way.
    if (!value.IsNumber() || !(std::fabs(read) <= kMost)) return false;
    number = read;
    return true;
}

bool ReadAnyNumber(const JsonValue& value, float& number) {
    constexpr double kMost = std::numeric_limits<float>::max();
    if (!value.IsNumber()) return false;
    // Clamped before the conversion, because a double outside the range of float has no defined
    // result there. 1e300 becomes the largest float.
    number = static_cast<float>(std::clamp(value.AsNumber(), -kMost, kMost));
    return true;
}

bool ReadFloatArray(const JsonValue& value, std::span<float> numbers, NumberReader read) {
    const JsonValue::Array& elements = value.AsArray();
    float ignored = 0;
    if (!value.IsArray() || elements.size() != numbers.size()) return false;
    // All elements are tried on a scratch value before the first is written, so one bad element
    // doesn't leave the target half changed.
    if (!std::ranges::all_of(elements, [&](const JsonValue& element) { return read(element, ignored); })) return false;
    for (std::size_t i = 0; i < numbers.size(); ++i) read(elements[i], numbers[i]);
    return true;
}

CharacterObjectReader::~CharacterObjectReader() {
    // Runs when the reader goes out of scope, so each known field must have been looked up by
    // then, also on paths that end early.
    for (const auto& [key, value] : m_Object.AsObject())
        if (!std::ranges::count(m_Known, key)) AddLine(m_Report.Warnings, JoinPath(m_Path, key), "unknown field");
}

const JsonValue* CharacterObjectReader::Find(std::string_view key) {
    // Noted even if the object lacks the key. A field that is read past this function would be
    // reported as unknown.
    m_Known.push_back(key);
    return m_Object.Find(key);
}

void CharacterObjectReader::Error(std::string_view key, std::string_view message) {
    AddLine(m_Report.Errors, JoinPath(m_Path, key), message);
}

void CharacterObjectReader::ErrorTooMany(std::string_view key, std::size_t most) {
    Error(key, fmt::format("must not have more than {} elements", most));
}

void CharacterObjectReader::Required(std::string_view key, std::string& text) {
    const JsonValue* value = Find(key);
    if (!value) return Error(key, "missing (a string)");
    if (!value->IsString()) return Error(key, "expected a string");
    // Unlike the optional form, which takes an empty string as it is.
    if (value->AsString().empty()) return Error(key, "must not be empty");
    text = value->AsString();
}

void CharacterObjectReader::Optional(std::string_view key, std::string& text) {
    const JsonValue* value = Find(key);
    if (value && !value->IsString()) return Error(key, "expected a string");
    if (value) text = value->AsString();
}

void CharacterObjectReader::Required(std::string_view key, float& number, NumberReader read) {
    // After this error Optional finds nothing and stays quiet, so a missing field gives just one
    // line.
    if (!Has(key)) Error(key, "missing (a number)");
    Optional(key, number, read);
}

void CharacterObjectReader::Optional(std::string_view key, float& number, NumberReader read) {
    const JsonValue* value = Find(key);
    if (value && !read(*value, number)) Error(key, "expected a number");
}

void CharacterObjectReader::Optional(std::string_view key, bool& flag) {
    const JsonValue* value = Find(key);
    if (value && !value->IsBool()) return Error(key, "expected true or false");
    if (value) flag = value->AsBool();
}

void CharacterObjectReader::Required(std::string_view key, DirectX::XMFLOAT2& vector, NumberReader read) {
    const JsonValue* value = Find(key);
    if (!value) return Error(key, "missing ([x, y])");
    // Takes the vector's members as an array, which needs x and y to lie next to each other.
    if (!ReadFloatArray(*value, {&vector.x, 2}, read)) Error(key, "expected [x, y]");
}

void CharacterObjectReader::Required(std::string_view key, DirectX::XMFLOAT3& vector) {
    if (!Has(key)) Error(key, "missing ([x, y, z])");
    Optional(key, vector);
}

void CharacterObjectReader::Optional(std::string_view key, DirectX::XMFLOAT3& vector) {
    const JsonValue* value = Find(key);
    if (value && !ReadFloatArray(*value, {&vector.x, 3})) Error(key, "expected [x, y, z]");
}

void CharacterObjectReader::Color(std::string_view key, DirectX::XMFLOAT4& color) {
    const JsonValue* value = Find(key);
    // The length has to match exactly, so a colour of three numbers fails here without changing
    // anything and gets its second try below.
    if (!value || ReadFloatArray(*value, {&color.x, 4})) return;
    // Three numbers make the colour opaque, whatever alpha the caller had set before.
    if (ReadFloatArray(*value, {&color.x, 3}))
        color.w = 1;
    else
        Error(key, "expected [r, g, b] or [r, g, b, a]");
}

void CharacterObjectReader::Range(std::string_view key, float& start, float& end) {
    const JsonValue* value = Find(key);
    if (!value) return Error(key, "missing (a number or [start, end])");
    // Read into a copy first, so that start and end change together or not at all. A single number
    // such as 0.3 gives a range from 0.3 to 0.3.
    float range[2];
    if (ReadNumber(*value, range[0]))
        range[1] = range[0];
    else if (!ReadFloatArray(*value, range))
        return Error(key, "expected a number or [start, end]");
    start = range[0];
    end = range[1];
}

int CharacterObjectReader::FindChoice(std::string_view key, std::string_view text,
                                      std::initializer_list<std::string_view> names) {
    // The result is the position in the list, so callers have to give the names in the order of
    // the values they stand for, and check for -1.
    const auto found = std::ranges::find(names, text);
    if (found != names.end()) return static_cast<int>(found - names.begin());

    std::string list;
    for (const std::string_view& name : names) {
        // The elements lie in one array, so their addresses tell the first and the last. Three
        // names give "a", "b" or "c"; a single one counts as first and gets no separator.
        const bool isFirst = &name == names.begin(), isLast = &name + 1 == names.end();
        list += fmt::format("{}{}", isFirst ? "" : isLast ? " or " : ", ", QuoteName(name));
    }
    Error(key, fmt::format("expected {}", list));
    return -1;
}

} // namespace Engine
