/*
 * Watches folder trees with inotify, which doesn't look into subfolders, so these get watches of
 * their own, and a map leads from a watch's id back to its path. The constructor adds the starting
 * folders before the thread begins; from then on that thread alone uses the map and calls the
 * callback. The destructor wakes it through m_Stop and must join it before the descriptors close.
 */
#include "Platform/System/FolderWatch.h"

#include "Platform/System/Threads.h"

#include <cstddef>
#include <cstdint>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <utility>

namespace Platform {

FolderWatch::FolderWatch(const std::vector<std::filesystem::path>& folders, Callback callback)
    : m_Callback(std::move(callback)),
      m_Events(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)),
      m_Stop(eventfd(0, EFD_CLOEXEC)) {
    for (const std::filesystem::path& folder : folders) Add(folder, false);
    if (m_Events >= 0 && m_Stop >= 0) m_Thread = std::thread([this] { Run(); });
}

FolderWatch::~FolderWatch() {
    if (m_Thread.joinable()) {
        const std::uint64_t one = 1;
        while (write(m_Stop, &one, sizeof one) < 0) {
        }
        m_Thread.join();
    }
    if (m_Events >= 0) close(m_Events);
    if (m_Stop >= 0) close(m_Stop);
}

void FolderWatch::Add(const std::filesystem::path& folder, bool isNew) {
    // The watch comes before the listing: a file that arrives between the two may be told twice,
    // but isn't missed.
    const int id = inotify_add_watch(m_Events, folder.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO | IN_CREATE | IN_ONLYDIR);
    if (id < 0) return;
    m_Folders[id] = folder;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code ignored;
        // Links to folders aren't followed, or one that leads back up would send this round in
        // circles.
        if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            Add(entry->path(), isNew);
        else if (isNew && entry->is_regular_file(ignored))
            m_Callback(entry->path());
    }
}

void FolderWatch::Run() {
    BeginThread("File watcher");
    pollfd waits[] = {{m_Stop, POLLIN, 0}, {m_Events, POLLIN, 0}};
    while (poll(waits, 2, -1) >= 0 || errno == EINTR) {
        if (waits[0].revents) return;
        if (waits[1].revents) ReadEvents();
    }
}

void FolderWatch::ReadEvents() {
    alignas(inotify_event) std::byte buffer[16384];
    // The descriptor doesn't block: with nothing to read the size is -1, and the loop is passed
    // over.
    const ssize_t size = read(m_Events, buffer, sizeof buffer);
    for (ssize_t at = 0; at < size;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        // Names differ in length, so the next event begins behind this one's name.
        at += static_cast<ssize_t>(sizeof(inotify_event) + event->len);
        const auto folder = m_Folders.find(event->wd);
        if (folder == m_Folders.end() || event->len == 0) continue;
        const std::filesystem::path path = folder->second / event->name;
        if (event->mask & IN_ISDIR)
            Add(path, true);
        else if (event->mask & (IN_CLOSE_WRITE | IN_MOVED_TO))
            m_Callback(path);
    }
}

} // namespace Platform
