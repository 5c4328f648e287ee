/*
 * Keeps a tagged union consistent: the kind says which union member is alive, and construction,
 * copying, moving and clearing change both together. Strings, arrays and objects own memory and
 * are built and destroyed by hand, while null, bools and numbers need no cleanup. Readers get a
 * fallback when the value holds another kind. The free functions on top clamp numbers to integer
 * ranges, access single members of a record and check a version number.
 */
#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

namespace Engine {

JsonValue::JsonValue(const JsonValue& other) {
    Become(other.m_Kind);
    switch (m_Kind) {
    case Kind::Null:
        break;
    case Kind::Bool:
        m_Bool = other.m_Bool;
        break;
    case Kind::Number:
        m_Number = other.m_Number;
        break;
    case Kind::String:
        m_String = other.m_String;
        break;
    case Kind::Array:
        m_Array = other.m_Array;
        break;
    case Kind::Object:
        m_Object = other.m_Object;
        break;
    }
}

JsonValue& JsonValue::operator=(const JsonValue& other) {
    // The copy is complete before anything is cleared, so a value can be assigned from one of its
    // own elements.
    return *this = JsonValue(other);
}

JsonValue& JsonValue::operator=(JsonValue&& other) noexcept {
    if (m_Kind < Kind::String) {
        // Taking from itself would turn a scalar into null, hence the check. A scalar has no
        // children that the other could be.
        if (this != &other) Take(other);
        return *this;
    }
    // The other may live inside this value.
    JsonValue value(std::move(other));
    // This may destroy the other along with the array or object around it; its contents are
    // already in the local value.
    Clear();
    Take(value);
    return *this;
}

void JsonValue::Become(Kind kind) {
    Clear();
    switch (kind) {
    case Kind::Null:
        break;
    case Kind::Bool:
        m_Bool = false;
        break;
    case Kind::Number:
        m_Number = 0;
        break;
    case Kind::String:
        std::construct_at(&m_String);
        break;
    case Kind::Array:
        std::construct_at(&m_Array);
        break;
    case Kind::Object:
        std::construct_at(&m_Object);
        break;
    }
    m_Kind = kind;
}

// Needs a kind of String or above, which Clear checks, so the last branch means an object.
void JsonValue::ClearMemory() noexcept {
    if (m_Kind == Kind::String)
        std::destroy_at(&m_String);
    else if (m_Kind == Kind::Array)
        std::destroy_at(&m_Array);
    else
        std::destroy_at(&m_Object);
}

void JsonValue::TakeMemory(JsonValue& other) noexcept {
    m_Kind = other.m_Kind;
    if (m_Kind == Kind::String)
        std::construct_at(&m_String, std::move(other.m_String));
    else if (m_Kind == Kind::Array)
        std::construct_at(&m_Array, std::move(other.m_Array));
    else
        std::construct_at(&m_Object, std::move(other.m_Object));
    // A moved-from string or vector must still be destroyed; this also leaves the other null.
    other.Clear();
}

bool JsonValue::AsBool(bool otherwise) const {
    return IsBool() ? m_Bool : otherwise;
}

double JsonValue::AsNumber(double otherwise) const {
    return IsNumber() ? m_Number : otherwise;
}

float JsonValue::AsFloat(float otherwise) const {
    // Also false for not-a-number.
    const bool fits = IsNumber() && std::abs(m_Number) <= std::numeric_limits<float>::max();
    // A number beyond the float range, such as 1e39, gives the default here, whereas AsInt clamps.
    return fits ? static_cast<float>(m_Number) : otherwise;
}

int JsonValue::AsInt(int otherwise) const {
    return IsNumber() ? SaturateToInt(m_Number, otherwise) : otherwise;
}

const std::string& JsonValue::AsString() const {
    static const std::string kEmpty;
    return IsString() ? m_String : kEmpty;
}

const JsonValue::Array& JsonValue::AsArray() const {
    static const Array kEmpty;
    return IsArray() ? m_Array : kEmpty;
}

const JsonValue::Object& JsonValue::AsObject() const {
    static const Object kEmpty;
    return IsObject() ? m_Object : kEmpty;
}

// Searches linearly. The pointer leads into the member list, so adding a member later may leave it
// dangling.
const JsonValue* JsonValue::Find(std::string_view key) const {
    for (const Member& member : AsObject())
        if (member.first == key) return &member.second;
    return nullptr;
}

JsonValue& JsonValue::Set(std::string_view key, JsonValue value) {
    if (!IsObject()) Become(Kind::Object);
    for (Member& member : m_Object)
        if (member.first == key) return member.second = std::move(value);
    return m_Object.emplace_back(std::string(key), std::move(value)).second;
}

JsonValue& JsonValue::Append(JsonValue value) {
    if (!IsArray()) Become(Kind::Array);
    return m_Array.emplace_back(std::move(value));
}

namespace {

template <typename Integer>
Integer Saturate(double value, Integer otherwise) {
    // Not-a-number fails both comparisons below and would reach a conversion that is undefined for
    // it.
    if (std::isnan(value)) return otherwise;
    // The range's ends may have no exact double: compare before the conversion, which then always fits.
    if (value <= static_cast<double>(std::numeric_limits<Integer>::min())) return std::numeric_limits<Integer>::min();
    // The largest 64-bit integer becomes 2^63 as a double, one too many, so equality must be
    // caught too. For an int, 1e10 gives 2147483647 and 2.9 gives 2.
    if (value >= static_cast<double>(std::numeric_limits<Integer>::max())) return std::numeric_limits<Integer>::max();
    return static_cast<Integer>(value);
}

} // namespace

int SaturateToInt(double value, int otherwise) {
    return Saturate(value, otherwise);
}
std::uint32_t SaturateToUint(double value, std::uint32_t otherwise) {
    return Saturate(value, otherwise);
}
std::int64_t SaturateToInt64(double value, std::int64_t otherwise) {
    return Saturate(value, otherwise);
}

void GetJsonFloat(const JsonValue& object, const char* key, float& value) {
    // The current value serves as the default, so a member of another kind changes nothing.
    if (const JsonValue* member = object.Find(key)) value = member->AsFloat(value);
}

void JsonGetInt(const JsonValue& object, const char* key, int& value) {
    if (const JsonValue* member = object.Find(key)) value = member->AsInt(value);
}

void JsonGetBool(const JsonValue& object, const char* key, bool& value) {
    if (const JsonValue* member = object.Find(key)) value = member->AsBool(value);
}

void GetJsonString(const JsonValue& object, const char* key, std::string& value) {
    // The kind is checked first because AsString would give an empty text and wipe the target.
    if (const JsonValue* member = object.Find(key); member && member->IsString()) value = member->AsString();
}

void SetJsonFloat(JsonValue& object, const char* key, float value) {
    object.Set(key, value);
}
void JsonSetInt(JsonValue& object, const char* key, int value) {
    object.Set(key, value);
}

JsonVersion CheckJsonVersion(const JsonValue& root, std::string_view label, int newest, std::string* error,
                             std::string_view key) {
    const JsonValue* member = root.Find(key);
    if (!member) return {};

    const double version = member->AsNumber();
    // Another kind reads as 0 and fails the lower bound. The negated form also refuses
    // not-a-number, and the upper bound keeps the casts to int below in range.
    if (!(version >= 1 && version <= 1'000'000 && version == std::floor(version))) {
        if (error) *error = fmt::format("{} has an invalid \"{}\" (a whole number from 1)", label, key);
        return {1, false};
    }
    if (version > newest) {
        if (error)
            *error = fmt::format("{} version {} is newer than this build reads (up to {})", label, version, newest);
        return {static_cast<int>(version), false};
    }
    return {static_cast<int>(version), true};
}

} // namespace Engine
