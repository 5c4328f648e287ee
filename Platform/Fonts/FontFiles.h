#pragma once

#include <filesystem>
#include <string>

namespace Platform {

/// Where a typeface is kept; one file can hold several.
struct FontFile {
    std::filesystem::path Path; ///< Empty when the system has no fonts at all.
    int Index = 0;
};

/// The installed typeface nearest to what is asked for. Weights go from 100 to 900, 400 is regular.
FontFile FindFontFile(const std::string& family, int weight = 400, bool italic = false);

} // namespace Platform
