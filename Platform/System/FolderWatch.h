#pragma once

#include <filesystem>
#include <functional>
#include <thread>
#include <unordered_map>
#include <vector>

namespace Platform {

/// Hears of every file that is written or moved below some folders, on a thread of its own.
class FolderWatch {
public:
    using Callback = std::function<void(const std::filesystem::path& file)>;

    /// Folders that aren't there are passed over.
    FolderWatch(const std::vector<std::filesystem::path>& folders, Callback callback);
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;
    FolderWatch& operator=(const FolderWatch&) = delete;

private:
    /// The files of a new folder are as new as the folder.
    void Add(const std::filesystem::path& folder, bool isNew);
    void Run();
    void ReadEvents();

    Callback m_Callback;
    int m_Events = -1, m_Stop = -1;
    std::unordered_map<int, std::filesystem::path> m_Folders;
    std::thread m_Thread;
};

} // namespace Platform
