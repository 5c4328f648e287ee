/*
 * Reads and writes an archive laid out as a header, the files' bytes, and an index of records that
 * are each followed by a name. Opening maps the file, checks header and index, and fills a list of
 * entries and a map from normalised name to position in that list. Reading copies one entry out of
 * the mapping and compares its hash. Writing builds the same layout in a temporary file, which is
 * moved to the pak's name as the last step.
 */
#include "Core/Pak.h"

#include "Core/ContentHash.h"
#include "Core/Files.h"

#include <fmt/format.h>

#include <array>
#include <cstring>

namespace Engine {

namespace {

constexpr std::string_view kMagic = "MRVTPAK1";
constexpr std::uint32_t kVersion = 1;

struct PakHeader {
    char Magic[8];
    std::uint32_t Version, Reserved;
    std::uint64_t IndexOffset, IndexSize, EntryCount, IndexHash;
};
// The struct is copied byte for byte to and from the file, so it must have no padding: 8 + 2 * 4 +
// 4 * 8 = 48.
static_assert(sizeof(PakHeader) == 48);

// Followed by the name.
struct PakRecord {
    std::uint64_t Offset, Size, Hash;
    std::uint32_t Compression, NameLength;
};
static_assert(sizeof(PakRecord) == 32);

template <typename Record>
std::string_view BytesOf(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

} // namespace

std::string PakNormaliseName(std::string_view name) {
    std::string result;
    result.reserve(name.size());
    for (char c : name) {
        if (c == '\\') c = '/';
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
        if (c != '/') {
            result += c;
            continue;
        }
        // A slash closes a segment: none is empty, and "." says nothing.
        if (result.empty() || result.back() == '/') continue;
        // Taking off the dot leaves the slash before it: "a/./b" grows as "a/", "a/.", "a/",
        // "a/b". A ".." segment matches neither test and is kept.
        if (result == "." || result.ends_with("/."))
            result.pop_back();
        else
            result += '/';
    }
    while (result.ends_with('/')) result.pop_back();
    return result;
}

bool PakReader::Open(const std::filesystem::path& path, std::string* error) {
    Close();
    m_Path = path;
    const int code = m_File.Open(path);
    // An empty reason means success, and the index is read only when the file could be mapped.
    const std::string reason = code != 0 ? fmt::format("can't open it (error {})", code) : ReadIndex();
    if (reason.empty()) return true;

    if (error) *error = fmt::format("{}: {}", ToUtf8(path), reason);
    // ReadIndex stores entries as it goes, so a failure halfway leaves some that must be dropped.
    Close();
    return false;
}

// Gives the reason why the pak can't be used.
std::string PakReader::ReadIndex() {
    const std::string_view file(reinterpret_cast<const char*>(m_File.Data()), m_File.Size());
    if (file.size() < sizeof(PakHeader)) return "too small to be a pak";

    PakHeader header;
    std::memcpy(&header, file.data(), sizeof header);
    if (std::string_view(header.Magic, sizeof header.Magic) != kMagic) return "not a pak file";
    if (header.Version != kVersion)
        return fmt::format("format version {} (this build reads {})", header.Version, kVersion);
    // The offset is tested against the file size first, so the subtraction can't wrap, as a sum of
    // two huge values from the header could.
    if (header.IndexOffset < sizeof header || header.IndexOffset > file.size() ||
        header.IndexSize > file.size() - header.IndexOffset)
        return "its index is outside the file (cut short?)";

    std::string_view index = file.substr(header.IndexOffset, header.IndexSize);
    if (ContentHash(index) != header.IndexHash) return "its index is damaged";

    // The hash doesn't cover the header, so its count is checked against the bytes that are there.
    if (header.EntryCount > index.size() / sizeof(PakRecord)) return "its index is damaged";
    m_Entries.reserve(header.EntryCount);
    m_Names.reserve(header.EntryCount);

    for (std::uint64_t i = 0; i < header.EntryCount; ++i) {
        PakRecord record;
        // The count was checked as if names took no space, so each record and each name is still
        // measured against what is left of the index.
        if (index.size() < sizeof record) return "its index is damaged";
        std::memcpy(&record, index.data(), sizeof record);
        index.remove_prefix(sizeof record);
        if (record.NameLength > index.size()) return "its index is damaged";
        std::string name(index.substr(0, record.NameLength));
        index.remove_prefix(record.NameLength);

        // Data must lie between the header and the index. Read relies on this and does no range
        // check of its own.
        if (record.Offset < sizeof header || record.Offset > header.IndexOffset ||
            record.Size > header.IndexOffset - record.Offset)
            return fmt::format("'{}' is outside the data", name);
        if (record.Compression != 0)
            return fmt::format("'{}' uses compression {}, which this build can't read", name, record.Compression);

        // This comes before the push_back because the current size is the position the new entry
        // will get, and because the name is moved away below. When two names normalise to the same
        // text, the map keeps the first.
        m_Names.emplace(PakNormaliseName(name), m_Entries.size());
        m_Entries.push_back({std::move(name), record.Offset, record.Size, record.Hash, record.Compression});
    }
    return {};
}

void PakReader::Close() {
    m_File.Close();
    m_Entries.clear();
    m_Names.clear();
}

// The pointer leads into m_Entries, so it holds only until the next Open or Close.
const PakEntry* PakReader::Find(const std::string& name) const {
    const auto found = m_Names.find(name);
    return found == m_Names.end() ? nullptr : &m_Entries[found->second];
}

std::optional<std::string> PakReader::Read(const PakEntry& entry, std::string* error) const {
    if (!m_File.IsOpen()) return std::nullopt;
    // The entry must come from the pak that is open now, as its offset and size are used as they
    // are. The hash is taken of the copy that is returned.
    std::string bytes(reinterpret_cast<const char*>(m_File.Data()) + entry.Offset, entry.Size);
    if (ContentHash(bytes) == entry.Hash) return bytes;
    if (error)
        *error = fmt::format("{}: '{}' is damaged (its bytes don't match the index)", ToUtf8(m_Path), entry.Name);
    return std::nullopt;
}

bool WritePak(const std::filesystem::path& pak, std::span<const PakInput> files, std::string* error) {
    const auto fail = [&](const std::filesystem::path& path, std::string_view reason) {
        if (error) *error = fmt::format("{}: {}", ToUtf8(path), reason);
        return false;
    };
    std::filesystem::path temporary = pak;
    temporary += ".tmp";
    Platform::ExclusiveFile output;
    if (const int code = output.Create(temporary))
        return fail(temporary, fmt::format("can't create it (error {})", code));

    // The header is written last, over this placeholder, when the index is known.
    PakHeader header{};
    // The first failure stays in this code: later writes are skipped, and the end of the function
    // discards the file and reports it.
    int code = output.Write(BytesOf(header));
    std::uint64_t offset = sizeof header;
    std::string index;
    for (const PakInput& input : files) {
        const std::optional<std::string> bytes = ReadFile(input.File);
        if (!bytes) {
            output.Discard();
            return fail(input.File, "can't read it");
        }
        if (code == 0) code = output.Write(*bytes);
        // Offsets count from the start of the file. Inputs of 100 and 50 bytes lie at 48 and 148,
        // and the index begins at 198.
        const PakRecord record{offset, bytes->size(), ContentHash(*bytes), 0,
                               static_cast<std::uint32_t>(input.Name.size())};
        index.append(BytesOf(record)).append(input.Name);
        offset += bytes->size();
    }

    std::memcpy(header.Magic, kMagic.data(), sizeof header.Magic);
    header.Version = kVersion;
    header.IndexOffset = offset;
    header.IndexSize = index.size();
    header.EntryCount = files.size();
    header.IndexHash = ContentHash(index);
    if (code == 0) code = output.Write(index);
    if (code == 0) code = output.Rewrite(0, BytesOf(header));
    if (code == 0) code = output.Flush();
    if (code == 0) code = output.MoveTo(pak);
    if (code == 0) return true;
    output.Discard();
    return fail(temporary, fmt::format("can't write it (error {})", code));
}

} // namespace Engine
