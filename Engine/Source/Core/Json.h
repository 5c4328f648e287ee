#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {

/// A JSON value. Reading never fails: a value of another kind gives the default or an empty result. Objects keep their
/// members in the order in which the keys first appeared.
class JsonValue {
public:
    enum class Kind : std::uint8_t { Null, Bool, Number, String, Array, Object };

    using Array = std::vector<JsonValue>;
    using Member = std::pair<std::string, JsonValue>;
    using Object = std::vector<Member>;

    JsonValue() noexcept {}
    JsonValue(bool value) noexcept : m_Kind(Kind::Bool), m_Bool(value) {}
    JsonValue(double value) noexcept : m_Kind(Kind::Number), m_Number(value) {}
    JsonValue(float value) noexcept : JsonValue(static_cast<double>(value)) {}
    JsonValue(int value) noexcept : JsonValue(static_cast<double>(value)) {}
    JsonValue(std::uint32_t value) noexcept : JsonValue(static_cast<double>(value)) {}
    JsonValue(std::int64_t value) noexcept : JsonValue(static_cast<double>(value)) {}
    JsonValue(std::uint64_t value) noexcept : JsonValue(static_cast<double>(value)) {}
    JsonValue(std::string value) noexcept : m_Kind(Kind::String), m_String(std::move(value)) {}
    JsonValue(std::string_view value) : JsonValue(std::string(value)) {}
    JsonValue(const char* value) : JsonValue(std::string(value)) {}
    JsonValue(const JsonValue& other);
    JsonValue(JsonValue&& other) noexcept { Take(other); }
    JsonValue& operator=(const JsonValue& other);
    JsonValue& operator=(JsonValue&& other) noexcept;
    ~JsonValue() { Clear(); }

    static JsonValue MakeObject() { return JsonValue(Kind::Object); }
    static JsonValue MakeArray() { return JsonValue(Kind::Array); }

    Kind GetKind() const { return m_Kind; }
    bool IsNull() const { return GetKind() == Kind::Null; }
    bool IsBool() const { return GetKind() == Kind::Bool; }
    bool IsNumber() const { return GetKind() == Kind::Number; }
    bool IsString() const { return GetKind() == Kind::String; }
    bool IsArray() const { return GetKind() == Kind::Array; }
    bool IsObject() const { return GetKind() == Kind::Object; }

    bool AsBool(bool otherwise = false) const;
    double AsNumber(double otherwise = 0) const;
    /// The number as a float; infinities and not-a-number give the default.
    float AsFloat(float otherwise = 0) const;
    /// The number without its fraction, held within the range of an int; not-a-number gives the default.
    int AsInt(int otherwise = 0) const;
    const std::string& AsString() const;
    const Array& AsArray() const;
    const Object& AsObject() const;

    /// The member's value, or none; also none when this is no object.
    const JsonValue* Find(std::string_view key) const;

    /// Sets a member, replacing an earlier one in its place. A value that is no object becomes one first.
    JsonValue& Set(std::string_view key, JsonValue value);
    /// Adds an element. A value that is no array becomes one first.
    JsonValue& Append(JsonValue value);

    /// Nothing when the text is not JSON; the error then reads "line 3: expected a value".
    static std::optional<JsonValue> Parse(std::string_view text, std::string* error = nullptr);
    void Write(std::string& output, int indent) const;
    /// The whole value as indented text with a line end.
    std::string Dump() const;

private:
    friend class JsonParser;

    explicit JsonValue(Kind kind) { Become(kind); }
    /// Makes this an empty value of another kind.
    void Become(Kind kind);
    void Clear() noexcept {
        if (m_Kind >= Kind::String) ClearMemory();
        m_Kind = Kind::Null;
    }
    void ClearMemory() noexcept;
    /// Moves the other's contents into this empty value.
    void Take(JsonValue& other) noexcept {
        if (other.m_Kind >= Kind::String) return TakeMemory(other);
        m_Kind = other.m_Kind;
        if (m_Kind == Kind::Number) m_Number = other.m_Number;
        if (m_Kind == Kind::Bool) m_Bool = other.m_Bool;
        other.m_Kind = Kind::Null;
    }
    void TakeMemory(JsonValue& other) noexcept;

    Kind m_Kind = Kind::Null;
    union {
        bool m_Bool;
        double m_Number;
        std::string m_String;
        Array m_Array;
        Object m_Object;
    };
};

/// Numbers from files become integers only here: held within the target's range, with a default for not-a-number.
int SaturateToInt(double value, int otherwise = 0);
std::uint32_t SaturateToUint(double value, std::uint32_t otherwise = 0);
std::int64_t SaturateToInt64(double value, std::int64_t otherwise = 0);

/// Member access in one line for records with many numbers. The getters leave the target alone when the member is
/// missing or of another kind.
void GetJsonFloat(const JsonValue& object, const char* key, float& value);
void JsonGetInt(const JsonValue& object, const char* key, int& value);
void JsonGetBool(const JsonValue& object, const char* key, bool& value);
void GetJsonString(const JsonValue& object, const char* key, std::string& value);
void SetJsonFloat(JsonValue& object, const char* key, float value);
void JsonSetInt(JsonValue& object, const char* key, int value);

struct JsonVersion {
    int Version = 1;
    bool Ok = true;
};

/// Whether this build reads the file: its version is a whole number from 1 to `newest`, and 1 when it has none. The
/// label names the file in the message.
JsonVersion CheckJsonVersion(const JsonValue& root, std::string_view label, int newest, std::string* error = nullptr,
                             std::string_view key = "version");

} // namespace Engine
