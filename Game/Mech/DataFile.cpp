/*
 * Reads the game's JSON data files and converts points to and from lists of three numbers.
 * ReadDataFile finds the path, has ReadJsonObject parse it and logs what went wrong, so a caller
 * need only look at Root.
 */
#include "Mech/DataFile.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

using DirectX::XMFLOAT3;
using Engine::JsonValue;

std::optional<JsonValue> ReadJsonObject(const std::filesystem::path& file, std::string& error) {
    const std::optional<std::string> text = file.empty() ? std::nullopt : Engine::ReadFile(file);
    if (!text) return std::nullopt;
    // Set once the text is there, so that valid JSON of another kind, such as a list, has its
    // reason too. Before this the caller's own text stands.
    error = "not an object";
    std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    if (root && root->IsObject()) return root;
    return std::nullopt;
}

DataFile ReadDataFile(const char* relative, std::string_view without) {
    DataFile file{Engine::FindAssetPath(relative), std::nullopt};
    if (file.Path.empty()) {
        WarnGame("Assets/{} not found: {}", relative, without);
        return file;
    }
    std::string error = "can't open it";
    file.Root = ReadJsonObject(file.Path, error);
    if (!file.Root) ErrorGame("Could not read {}: {}", Engine::ToUtf8(file.Path), error);
    return file;
}

void ReadVec3Member(const JsonValue& object, const char* key, XMFLOAT3& point) {
    const JsonValue* member = object.Find(key);
    if (!member || member->AsArray().size() != 3) return;
    const JsonValue::Array& numbers = member->AsArray();
    // The old coordinate is passed as each number's default.
    point = {numbers[0].AsFloat(point.x), numbers[1].AsFloat(point.y), numbers[2].AsFloat(point.z)};
}

void SetJsonPoint(JsonValue& object, const char* key, const XMFLOAT3& point) {
    JsonValue numbers = JsonValue::MakeArray();
    for (const float number : {point.x, point.y, point.z}) numbers.Append(number);
    object.Set(key, std::move(numbers));
}
