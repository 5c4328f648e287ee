#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace Engine {

/// The two folders that hold the read-only data.
struct DataRoots {
    std::filesystem::path Game, Engine;
};

// Set before the folders are first used; a later change throws std::logic_error.
void SetEngineFolder(const std::filesystem::path& folder);
void SetUserRoot(const std::filesystem::path& folder);
void SetProductName(std::string_view name);
std::string GetProductName();

std::filesystem::path GetExecutableFolder();
const DataRoots& GetDataRoots();
/// Where the data lies for a program in this folder: beside it when it was packaged, else up the tree.
DataRoots FindDataRoots(const std::filesystem::path& executableFolder, const std::filesystem::path& engineFolder);
/// Whether the program runs from its source tree, where assets may change and cooked data lies beside them.
bool IsDevelopmentTree();

/// Mounts the packaged build's pak files once and returns their number.
int MountPaks();

// These only compose paths: who writes creates the folder.
std::filesystem::path GetUserFolder();
std::filesystem::path GetSavedFolder();
std::filesystem::path GetLogsFolder();
std::filesystem::path GetScreenshotsFolder();
std::filesystem::path GetReportsFolder();

/// The file under the game's Assets, else under the engine's; an empty path when neither has it. Absolute names and
/// names that lead out of the folder are never found.
std::filesystem::path FindAssetPath(const std::filesystem::path& relative);

} // namespace Engine
