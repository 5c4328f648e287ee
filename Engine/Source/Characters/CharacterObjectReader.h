#pragma once

#include "Characters/CharacterFile.h"

#include <concepts>
#include <initializer_list>
#include <span>

namespace Engine {

// Paths of values, as the messages name them: "clips[0].keys[1].joint".
std::string JoinPath(std::string_view path, std::string_view key);
std::string IndexPath(std::string_view path, std::size_t index);
/// In double quotes.
std::string QuoteName(std::string_view name);
void AddLine(std::vector<std::string>& lines, std::string_view path, std::string_view message);

/// Every list of named things is compared with others, so none may be longer. Joints are numbered with 16 bits.
inline constexpr std::size_t kMostRecords = 1024;

/// Each leg is bent for each key of a gait.
inline constexpr std::size_t kMostLimbs = 8;

/// True for a number that a body can have: a longer one would end as not-a-number somewhere in a pose. Writes nothing
/// otherwise.
bool ReadNumber(const JsonValue& value, float& number);
/// The same for what no pose depends on: any number will do.
bool ReadAnyNumber(const JsonValue& value, float& number);
using NumberReader = bool (*)(const JsonValue& value, float& number);
/// True when the value is an array of exactly so many numbers. Writes nothing otherwise.
bool ReadFloatArray(const JsonValue& value, std::span<float> numbers, NumberReader read = ReadNumber);

/// Reads the members of one JSON object into a record and reports each that is missing, of another type or unknown:
///
///     CharacterObjectReader read(object, "skeleton[0]", report);
///     read.Required("name", joint.Name);
///     read.Optional("offset", joint.Offset);
///
/// A member that isn't acceptable leaves its target alone. Members that nobody asked for are reported at the end.
class CharacterObjectReader {
public:
    CharacterObjectReader(const JsonValue& object, std::string path, CharacterFileReport& report)
        : m_Object(object), m_Path(std::move(path)), m_Report(report) {}
    ~CharacterObjectReader();
    CharacterObjectReader(const CharacterObjectReader&) = delete;
    CharacterObjectReader& operator=(const CharacterObjectReader&) = delete;

    /// The member's value, or none. From now on the member is a known one.
    const JsonValue* Find(std::string_view key);
    bool Has(std::string_view key) const { return m_Object.Find(key) != nullptr; }
    void Error(std::string_view key, std::string_view message);
    /// Of the object itself.
    void Error(std::string_view message) { AddLine(m_Report.Errors, m_Path, message); }
    void ErrorTooMany(std::string_view key, std::size_t most = kMostRecords);

    const std::string& Path() const { return m_Path; }
    CharacterFileReport& Report() { return m_Report; }

    /// A text that isn't empty.
    void Required(std::string_view key, std::string& text);
    void Required(std::string_view key, float& number, NumberReader read = ReadNumber);
    void Required(std::string_view key, DirectX::XMFLOAT2& vector, NumberReader read);
    void Required(std::string_view key, DirectX::XMFLOAT3& vector);
    void Optional(std::string_view key, std::string& text);
    void Optional(std::string_view key, float& number, NumberReader read = ReadNumber);
    void Optional(std::string_view key, bool& flag);
    void Optional(std::string_view key, DirectX::XMFLOAT3& vector);
    /// Red, green, blue and perhaps alpha.
    void Color(std::string_view key, DirectX::XMFLOAT4& color);
    /// One number for both, or start and end.
    void Range(std::string_view key, float& start, float& end);

    /// The target becomes the position of the text among the names. True when it is one of them.
    template <typename Enumeration>
    bool Choice(std::string_view key, std::string_view text, Enumeration& target,
                std::initializer_list<std::string_view> names) {
        const int index = FindChoice(key, text, names);
        if (index >= 0) target = static_cast<Enumeration>(index);
        return index >= 0;
    }
    /// The same for a member that may be missing.
    template <typename Enumeration>
    void OptionalChoice(std::string_view key, Enumeration& target, std::initializer_list<std::string_view> names) {
        const JsonValue* value = Find(key);
        if (value && !value->IsString())
            Error(key, "expected a string");
        else if (value)
            Choice(key, value->AsString(), target, names);
    }

    /// Calls read(reader) for a member that is an object. False when there is none.
    template <std::invocable<CharacterObjectReader&> Read>
    bool Object(std::string_view key, const Read& read) {
        const JsonValue* value = Find(key);
        if (!value) return false;
        if (!value->IsObject()) {
            Error(key, "expected an object");
            return false;
        }
        CharacterObjectReader reader(*value, JoinPath(m_Path, key), m_Report);
        read(reader);
        return true;
    }

    /// Calls read(element, path) for every element of an array.
    template <std::invocable<const JsonValue&, std::string> Read>
    void Array(std::string_view key, const Read& read) {
        const JsonValue* value = Find(key);
        if (!value) return;
        if (!value->IsArray()) return Error(key, "expected an array");
        const std::string path = JoinPath(m_Path, key);
        for (std::size_t i = 0; i < value->AsArray().size(); ++i) read(value->AsArray()[i], IndexPath(path, i));
    }

    /// Appends a record for every object of an array, and fills it with read(reader, record).
    template <typename Record, std::invocable<CharacterObjectReader&, Record&> Read>
    void Records(std::string_view key, std::vector<Record>& records, const Read& read,
                 std::size_t most = kMostRecords) {
        if (const JsonValue* value = Find(key); value && value->AsArray().size() > most) return ErrorTooMany(key, most);
        Array(key, [&](const JsonValue& element, std::string path) {
            if (!element.IsObject()) return AddLine(m_Report.Errors, path, "expected an object");
            CharacterObjectReader reader(element, std::move(path), m_Report);
            read(reader, records.emplace_back());
        });
    }

private:
    int FindChoice(std::string_view key, std::string_view text, std::initializer_list<std::string_view> names);

    const JsonValue& m_Object;
    std::string m_Path;
    CharacterFileReport& m_Report;
    std::vector<std::string_view> m_Known;
};

// The sections of the file, each in a source of its own.
void ReadJoint(CharacterObjectReader& read, CharacterJoint& joint);
void ReadShape(CharacterObjectReader& read, CharacterShape& shape);
void ReadMesh(CharacterObjectReader& read, CharacterMesh& mesh);
void ReadRoles(CharacterObjectReader& read, CharacterRoles& roles);
void ReadClip(CharacterObjectReader& read, CharacterClip& clip);
void ReadAnimator(CharacterObjectReader& read, CharacterFile& file);

/// Nothing when the text is no condition.
std::optional<TransitionCondition> ParseCondition(std::string_view text, std::span<const AnimatorParameter> parameters);
/// The first parameter of that name, or none.
const AnimatorParameter* FindParameter(std::span<const AnimatorParameter> parameters, std::string_view name);
/// Pitch, yaw and roll of a rotation of any length.
DirectX::XMFLOAT3 QuaternionToEulerDegrees(const DirectX::XMFLOAT4& rotation);

} // namespace Engine
