/*
 * Creates a randomly named folder under the system's temporary folder and removes it with its
 * contents on destruction.
 */
#pragma once

#include <filesystem>
#include <fmt/format.h>
#include <random>

/// A folder for this process alone, gone at the end.
class ScratchFolder {
public:
    ScratchFolder() {
        std::error_code ignored;
        const std::filesystem::path base = std::filesystem::temp_directory_path(ignored);
        std::random_device random;
        // A name already taken gives false without an error, so another is tried; an error ends
        // the loop.
        do Path = base / fmt::format("Tarvek-{:08x}", random());
        while (!std::filesystem::create_directory(Path, ignored) && !ignored);
    }
    ~ScratchFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(Path, ignored);
    }
    // A copy would remove the same folder a second time.
    ScratchFolder(const ScratchFolder&) = delete;

    std::filesystem::path Path;
};
