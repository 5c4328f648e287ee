#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Pak files laid over the disk: what a mounted pak holds hides the loose file of the same name.

namespace Engine {

bool MountPak(const std::filesystem::path& pak, const std::filesystem::path& root, std::string* error = nullptr);

std::optional<std::string> VfsReadFile(const std::filesystem::path& path);
bool PathExists(const std::filesystem::path& path);
bool DirectoryExists(const std::filesystem::path& path);
/// Every file below the folder, sorted.
std::vector<std::filesystem::path> ListFiles(const std::filesystem::path& folder);

} // namespace Engine
