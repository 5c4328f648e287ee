#pragma once

#include <filesystem>
#include <string>

namespace Engine {

/// Packs every file below a folder into one archive, unchanged, so that a player has a single file to send. The archive
/// may lie in the folder itself. An older one stays until the new one is whole.
bool WriteReportZip(const std::filesystem::path& folder, const std::filesystem::path& zip, std::string* error);

} // namespace Engine
