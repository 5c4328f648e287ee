/*
 * Gathers the changes that a folder watch reports and gives out a file once 200 ms have passed
 * without another change to it. Add and TakeSettled may run on different threads and share the
 * list under a mutex. ClassifyChangedFile sorts a path by its extension and folder, without
 * touching the disk.
 */
#include "Application/FileWatcher.h"

#include <algorithm>

namespace Engine {

namespace {

constexpr std::chrono::milliseconds kRest{200};

} // namespace

FileWatcher::FileWatcher(const std::vector<std::filesystem::path>& folders)
    : m_Watch(folders, [this](const std::filesystem::path& file) { Add(file); }) {}

void FileWatcher::Add(const std::filesystem::path& file, Clock::time_point time) {
    const std::lock_guard lock(m_Mutex);
    // A later save of the same file starts its rest anew.
    std::erase_if(m_Changes, [&](const Change& change) { return change.File == file; });
    m_Changes.push_back({file, time});
}

std::vector<std::filesystem::path> FileWatcher::TakeSettled() {
    std::vector<std::filesystem::path> settled;
    const std::lock_guard lock(m_Mutex);
    if (m_Changes.empty()) return settled;

    const Clock::time_point now = Clock::now();
    std::erase_if(m_Changes, [&](Change& change) {
        if (now - change.Time < kRest) return false;
        std::error_code gone;
        // Folders and files deleted meanwhile are dropped without a word. The error code keeps a
        // failed query from throwing.
        if (std::filesystem::is_regular_file(change.File, gone)) settled.push_back(std::move(change.File));
        return true;
    });
    return settled;
}

ChangedFile ClassifyChangedFile(const std::filesystem::path& file, const std::filesystem::path& shaderFolder) {
    const std::filesystem::path extension = file.extension();
    // Left behind by atomic writes and by the asset database itself.
    if (extension == ".tmp" || extension == ".bak" || extension == ".meta") return ChangedFile::Ignored;

    const std::filesystem::path inside = file.lexically_relative(shaderFolder);
    // A path outside begins with "..", as "../Textures/a.png" does, and one without a relative
    // form, such as on another drive, is empty.
    if (inside.empty() || *inside.begin() == "..") return ChangedFile::Asset;
    return extension == ".hlsl" || extension == ".hlsli" ? ChangedFile::Shader : ChangedFile::Ignored;
}

} // namespace Engine
