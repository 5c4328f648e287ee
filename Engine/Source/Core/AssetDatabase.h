#pragma once

#include "Core/Json.h"

#include <compare>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {

/// Names an asset for ever, wherever its file moves. The default names none.
struct AssetId {
    std::uint64_t High = 0, Low = 0;

    bool IsValid() const { return High != 0 || Low != 0; }
    auto operator<=>(const AssetId&) const = default;
};

std::string IdToText(const AssetId& id);
/// 32 hexadecimal digits; dashes and braces don't count.
std::optional<AssetId> ParseId(std::string_view text);

/// What the file beside an asset says of it.
struct AssetMeta {
    AssetId Id;
    std::string Type;
    JsonValue Import = JsonValue::MakeObject(); ///< The importer's settings.
    std::vector<std::pair<std::string, AssetId>> Dependencies;
};

JsonValue MetaToJson(const AssetMeta& meta);
std::optional<AssetMeta> MetaFromJson(const JsonValue& root, std::string& error);
/// The asset's name with ".meta" at its end.
std::filesystem::path MetaPath(const std::filesystem::path& asset);

/// Knows every asset by its id. Safe to call from any thread.
class AssetDatabase {
public:
    static AssetDatabase& Get();

    /// Without roots of its own it serves the Assets folders of the game and the engine.
    explicit AssetDatabase(std::vector<std::filesystem::path> roots = {}) : m_Roots(std::move(roots)) {}

    std::vector<std::filesystem::path> AssetRoots() const;
    /// The path below the asset root that holds it, with forward slashes.
    std::string RelativeName(const std::filesystem::path& path) const;

    /// The asset's meta file, made when there is none. Nothing when it is broken: the importer then takes its defaults.
    std::optional<AssetMeta> LoadMeta(const std::filesystem::path& asset, std::string_view type);
    bool WriteMeta(const std::filesystem::path& asset, const AssetMeta& meta);

    /// The asset's file; an empty path when no asset has the id.
    std::filesystem::path PathOfId(const AssetId& id);

private:
    AssetId DerivedId(const std::filesystem::path& asset) const;
    void Remember(const AssetId& id, const std::filesystem::path& asset);
    void Rescan();

    const std::vector<std::filesystem::path> m_Roots;
    std::mutex m_Mutex; ///< Guards the rest.
    std::map<AssetId, std::filesystem::path> m_Paths;
    bool m_Scanned = false;
};

} // namespace Engine
