#pragma once

#include <cstddef>
#include <filesystem>
#include <string_view>

// What the standard library lacks for files. Results are 0 or the system's error number.

namespace Platform {

/// A file being written that no other writer can open meanwhile, in this process or another.
class ExclusiveFile {
public:
    ExclusiveFile() = default;
    ~ExclusiveFile() { Close(); }
    ExclusiveFile(const ExclusiveFile&) = delete;
    ExclusiveFile& operator=(const ExclusiveFile&) = delete;

    /// Begins an empty file, replacing the contents of one that is there and not in use.
    int Create(const std::filesystem::path& path);
    int Write(std::string_view bytes);
    /// Replaces bytes written earlier.
    int Rewrite(std::size_t offset, std::string_view bytes);
    /// Returns when the bytes are on the disk.
    int Flush();
    /// Gives the file its final name, replacing an older file of that name in one step.
    int MoveTo(const std::filesystem::path& target);
    void Close();
    /// Closes the file and removes it.
    void Discard();

private:
    int m_Descriptor = -1;
    std::filesystem::path m_Path;
};

/// Returns when a file's new name is on the disk, as far as the disk can tell.
void FlushName(const std::filesystem::path& path);

/// A whole file as read-only memory.
class MappedFile {
public:
    MappedFile() = default;
    ~MappedFile() { Close(); }
    MappedFile(const MappedFile&) = delete;
    MappedFile& operator=(const MappedFile&) = delete;

    /// An empty file opens without memory.
    int Open(const std::filesystem::path& path);
    void Close();

    bool IsOpen() const { return m_IsOpen; }
    const std::byte* Data() const { return m_Data; }
    std::size_t Size() const { return m_Size; }

private:
    const std::byte* m_Data = nullptr;
    std::size_t m_Size = 0;
    bool m_IsOpen = false;
};

} // namespace Platform
