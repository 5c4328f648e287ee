#pragma once

#include <filesystem>

/// The folder for what check runs write. It belongs to this run alone and is gone when the run ends.
const std::filesystem::path& TempCheckDirectory();
