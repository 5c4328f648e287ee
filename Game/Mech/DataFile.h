#pragma once

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// The object that a file holds. Without one the error says why; what it says of a file that can't be read is up to the
/// caller, who sets it before.
std::optional<Engine::JsonValue> ReadJsonObject(const std::filesystem::path& file, std::string& error);

/// A data file that the game can do without.
struct DataFile {
    std::filesystem::path Path; ///< Empty when there is none.
    std::optional<Engine::JsonValue> Root;
};

/// Reads a file of the asset folders that holds one object. A missing file is a warning that ends in `without`, a
/// broken one an error.
DataFile ReadDataFile(const char* relative, std::string_view without);

/// A member that lists three numbers; the point stays as it is where there is none.
void ReadVec3Member(const Engine::JsonValue& object, const char* key, DirectX::XMFLOAT3& point);
void SetJsonPoint(Engine::JsonValue& object, const char* key, const DirectX::XMFLOAT3& point);
