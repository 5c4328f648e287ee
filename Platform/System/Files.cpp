/*
 * Holds files by POSIX descriptors and mappings, either to write one under a lock or to read one
 * as memory. A writer calls Create, then Write and perhaps Rewrite. Flush belongs before MoveTo,
 * so that the final name doesn't stand for bytes that haven't reached the disk, and FlushName
 * after it, for the folder's entry.
 */
#include "Platform/System/Files.h"

#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

namespace {

// Whether the name still belongs to the opened file, and not to one that replaced it since.
bool IsStillAt(int descriptor, const std::filesystem::path& path) {
    struct stat opened, named;
    return fstat(descriptor, &opened) == 0 && stat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
           opened.st_ino == named.st_ino;
}

} // namespace

int ExclusiveFile::Create(const std::filesystem::path& path) {
    Close();
    // The name may pass to another file between open and flock, and the lock would then guard a
    // file that nobody finds. So the name is opened anew, up to 100 times.
    for (int attempt = 0; attempt < 100; ++attempt) {
        m_Descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
        if (m_Descriptor < 0) return errno;

        // The lock comes before the truncation, so that another writer's bytes are never touched.
        if (flock(m_Descriptor, LOCK_EX | LOCK_NB) != 0) {
            // Closing may change errno, so the reason is kept first.
            const int error = errno;
            Close();
            return error;
        }
        if (IsStillAt(m_Descriptor, path)) {
            m_Path = path;
            return ftruncate(m_Descriptor, 0) == 0 ? 0 : errno;
        }
        Close();
    }
    return EAGAIN;
}

int ExclusiveFile::Write(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(m_Descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return written < 0 ? errno : EIO;
        // A write may take fewer bytes than asked: when 4 of 10 are written, the last 6 go into
        // the next turn.
        bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    return 0;
}

int ExclusiveFile::Rewrite(std::size_t offset, std::string_view bytes) {
    // The file position stays where it was, so a later Write goes on behind the earlier ones.
    const ssize_t written = pwrite(m_Descriptor, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (written < 0) return errno;
    return static_cast<std::size_t>(written) == bytes.size() ? 0 : EIO;
}

int ExclusiveFile::Flush() {
    return fsync(m_Descriptor) == 0 ? 0 : errno;
}

int ExclusiveFile::MoveTo(const std::filesystem::path& target) {
    if (std::rename(m_Path.c_str(), target.c_str()) != 0) return errno;
    // Discard removes the file by this path, so it has to follow the new name.
    m_Path = target;
    return 0;
}

void ExclusiveFile::Close() {
    if (m_Descriptor >= 0) close(m_Descriptor);
    m_Descriptor = -1;
}

void ExclusiveFile::Discard() {
    // The name goes while the lock is still held; after closing, it could already be another
    // writer's file.
    if (m_Descriptor >= 0) unlink(m_Path.c_str());
    Close();
}

void FlushName(const std::filesystem::path& path) {
    const std::filesystem::path folder = path.has_parent_path() ? path.parent_path() : ".";
    const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return;
    fsync(descriptor);
    close(descriptor);
}

int MappedFile::Open(const std::filesystem::path& path) {
    Close();
    const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return errno;

    int error = 0;
    struct stat file;
    if (fstat(descriptor, &file) != 0) {
        error = errno;
    } else if (!S_ISREG(file.st_mode)) {
        error = EISDIR;
    } else if (file.st_size > 0) {
        // mmap refuses a length of 0, which is why an empty file never gets here.
        void* data = mmap(nullptr, static_cast<std::size_t>(file.st_size), PROT_READ, MAP_PRIVATE, descriptor, 0);
        if (data == MAP_FAILED) {
            error = errno;
        } else {
            m_Data = static_cast<const std::byte*>(data);
            m_Size = static_cast<std::size_t>(file.st_size);
        }
    }
    // The mapping stays valid without the descriptor.
    close(descriptor);
    m_IsOpen = error == 0;
    return error;
}

void MappedFile::Close() {
    if (m_Data) munmap(const_cast<std::byte*>(m_Data), m_Size);
    m_Data = nullptr;
    m_Size = 0;
    m_IsOpen = false;
}

} // namespace Platform
