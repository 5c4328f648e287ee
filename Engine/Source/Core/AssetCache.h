#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// Keeps the results of expensive work as files, by a key of all that went into it. Safe to call from any thread.
class AssetCache {
public:
    static std::filesystem::path CacheRoot();
    /// The kind names a folder, the extension brings its dot.
    static std::filesystem::path PathFor(std::string_view kind, std::uint64_t key, std::string_view extension);

    /// Looks among the results shipped with the game first. A damaged file counts as none.
    static std::optional<std::string> Read(const std::filesystem::path& path);
    /// Shows the bytes to `use` while they are still being checked, for many megabytes: what it made of them counts only
    /// when this returns true.
    static bool Visit(const std::filesystem::path& path, const std::function<void(std::string_view)>& use);
    /// Readers see the whole file or none, whoever else writes it.
    static bool Write(const std::filesystem::path& path, std::string_view bytes);

    /// The bytes with their hash at the end, and back: nothing when they were cut or changed since, or sealed under
    /// another name.
    static std::string Seal(std::string_view bytes, std::string_view name = {});
    static std::optional<std::string_view> Unseal(std::string_view sealed, std::string_view name = {});
};

} // namespace Engine
