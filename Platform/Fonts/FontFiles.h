#pragma once

#include <filesystem>
#include <string>

namespace Platform {

/// Where a typeface is kept; one file can hold several.
struct FontFile {
    std::filesystem::path Path; ///< Empty when nothing was found.
    int Index = 0;
};

/// The installed typeface nearest to what is asked for, whatever its family; none only when the system has no fonts at
/// all. Weights go from 100 to 900, 400 is regular.
FontFile FindFontFile(const std::string& family, int weight = 400, bool italic = false);

/// The same within the family alone: none when it isn't installed.
FontFile FindInstalledFont(const std::string& family, int weight = 400, bool italic = false);

} // namespace Platform
