#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Pak files laid over the disk: what a mounted pak holds hides the loose file of the same name.

namespace Engine {

/// Makes a pak answer for every path below the root. Paks mounted later override earlier ones.
bool MountPak(const std::filesystem::path& pak, const std::filesystem::path& root, std::string* error = nullptr);

/// Whether any pak is mounted. The program then writes nothing beside its assets.
bool RunsFromPaks();

struct MountedPakInfo {
    std::filesystem::path Path;
    std::size_t Files = 0;
    std::uint64_t Bytes = 0;
};
std::vector<MountedPakInfo> MountedPaks();

/// Looks in the mounted paks only; Engine::ReadFile (Core/Files.h) goes on to the disk.
std::optional<std::string> VfsReadFile(const std::filesystem::path& path);
bool PathExists(const std::filesystem::path& path);
bool DirectoryExists(const std::filesystem::path& path);
/// Every file below the folder, sorted.
std::vector<std::filesystem::path> ListFiles(const std::filesystem::path& folder);

} // namespace Engine
