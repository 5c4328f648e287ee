#pragma once

#include "Platform/System/FolderWatch.h"

#include <chrono>
#include <filesystem>
#include <mutex>
#include <vector>

namespace Engine {

/// Tells which files below some folders were saved, once they have rested for a moment: editors write a file in several
/// steps.
class FileWatcher {
public:
    using Clock = std::chrono::steady_clock;

    explicit FileWatcher(const std::vector<std::filesystem::path>& folders);

    /// The files that came to rest since the last call, in the order of their changes.
    std::vector<std::filesystem::path> TakeSettled();
    /// Notes a change, on any thread.
    void Add(const std::filesystem::path& file, Clock::time_point time = Clock::now());

private:
    struct Change {
        std::filesystem::path File;
        Clock::time_point Time;
    };

    std::mutex m_Mutex;
    std::vector<Change> m_Changes;
    Platform::FolderWatch m_Watch; ///< Last: its thread uses the others.
};

enum class ChangedFile { Ignored, Shader, Asset };
/// What a changed file means for the running program.
ChangedFile ClassifyChangedFile(const std::filesystem::path& file, const std::filesystem::path& shaderFolder);

} // namespace Engine
