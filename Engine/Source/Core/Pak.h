#pragma once

#include "Platform/System/Files.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Engine {

/// The form in which pak names are compared: lower case, forward slashes, no "./" and no slash at either end.
std::string PakNormaliseName(std::string_view name);

struct PakEntry {
    std::string Name; ///< As stored.
    std::uint64_t Offset = 0, Size = 0;
    std::uint64_t Hash = 0; ///< Content hash of the data.
    std::uint32_t Compression = 0;
};

/// An archive of read-only data files. It is mapped, and each entry is checked when it is read.
class PakReader {
public:
    /// On failure the reader stays closed and the error names the pak and the reason.
    bool Open(const std::filesystem::path& path, std::string* error = nullptr);
    void Close();

    const std::filesystem::path& Path() const { return m_Path; }
    const std::vector<PakEntry>& Entries() const { return m_Entries; }
    /// Takes a normalised name.
    const PakEntry* Find(const std::string& name) const;
    /// Nothing when the bytes don't match the index.
    std::optional<std::string> Read(const PakEntry& entry, std::string* error = nullptr) const;

private:
    std::string ReadIndex();

    std::filesystem::path m_Path;
    Platform::MappedFile m_File;
    std::vector<PakEntry> m_Entries;
    std::unordered_map<std::string, std::size_t> m_Names;
};

/// One file for a new pak.
struct PakInput {
    std::string Name;
    std::filesystem::path File;
};

/// Packs the files in the order given, one at a time, and replaces an older pak only when all went well.
bool WritePak(const std::filesystem::path& pak, std::span<const PakInput> files, std::string* error = nullptr);

} // namespace Engine
