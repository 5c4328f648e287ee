/*
 * Packs the files of a folder into a zip archive without compressing them; zlib serves only for
 * the checksums. WriteReportZip lists the files, passes each to ZipWriter::Add and then calls
 * Finish, which appends the directory that Add has been collecting in memory. Failures inside
 * travel as std::runtime_error and become a message and false at the end. The archive grows under
 * a temporary name and takes its real one when complete, so a failed attempt doesn't leave half a
 * zip in its place.
 */
#include "Tools/ReportArchive.h"

#include "Core/Files.h"

#include <fmt/format.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <fstream>
#include <stdexcept>
#include <vector>

namespace Engine {

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t kLargest = 0xFFFFFFFF; ///< What the plain format can address.
// The header's length without the name, and where its checksum lies: after a 4-byte signature and
// five 2-byte fields, 4 + 10 = 14.
constexpr std::size_t kLocalHeader = 30, kCrcOffset = 14;

/// Collects little-endian fields.
struct Fields {
    std::string Bytes;

    // Lowest byte first: 0x0800 in two bytes gives 00 08. The size may be 4 at most, as a shift by
    // 32 would be undefined.
    Fields& Put(std::uint32_t value, int size) {
        for (int i = 0; i < size; ++i) Bytes += static_cast<char>(value >> 8 * i);
        return *this;
    }
    Fields& Put16(std::uint32_t value) { return Put(value, 2); }
    Fields& Put32(std::uint32_t value) { return Put(value, 4); }
};

struct DosTime {
    // 33 is month 1 shifted by 5 plus day 1.
    std::uint32_t Time = 0, Date = 33; ///< 1 January 1980, the format's first day.
};

DosTime ModificationTime(const fs::path& file) {
    std::error_code error;
    const fs::file_time_type written = fs::last_write_time(file, error);
    // A file without a usable time gets the default date and is still packed.
    if (error) return {};
    const std::time_t seconds = std::chrono::system_clock::to_time_t(
        std::chrono::time_point_cast<std::chrono::system_clock::duration>(std::chrono::file_clock::to_sys(written)));
    std::tm local{};
    // tm_year counts from 1900 and the format from 1980 in seven bits, so 1980 to 2107 fit.
    if (!localtime_r(&seconds, &local) || local.tm_year < 80 || local.tm_year > 80 + 127) return {};
    const auto bits = [](int value, int shift) { return static_cast<std::uint32_t>(value) << shift; };
    // 14:30:10 becomes 28672 + 960 + 5 = 29637. Seconds are halved to fit five bits, so odd ones
    // lose one. 5 March 2024 becomes 22528 + 96 + 5 = 22629.
    return {bits(local.tm_hour, 11) | bits(local.tm_min, 5) | bits(local.tm_sec / 2, 0),
            bits(local.tm_year - 80, 9) | bits(local.tm_mon + 1, 5) | bits(local.tm_mday, 0)};
}

// Paths are compared in normal form, so the zip and the temporary file must be passed that way.
std::vector<fs::path> ListFiles(const fs::path& folder, const fs::path& zip, const fs::path& temporary) {
    std::vector<fs::path> files;
    std::error_code error, ignored;
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const fs::path path = entry->path().lexically_normal();
        if (entry->is_regular_file(ignored) && path != zip && path != temporary) files.push_back(path);
    }
    // An incomplete list fails the archive, instead of quietly leaving files out.
    if (error) throw std::runtime_error(fmt::format("Can't list {}: {}", ToUtf8(folder), error.message()));
    std::sort(files.begin(), files.end());
    return files;
}

class ZipWriter {
public:
    explicit ZipWriter(const fs::path& path) : m_Path(path), m_Output(path, std::ios::binary | std::ios::trunc) {
        if (!m_Output) throw std::runtime_error(fmt::format("Can't write {}", ToUtf8(path)));
    }

    void Add(const fs::path& file, const std::string& name) {
        std::error_code error;
        const std::uint64_t size = fs::file_size(file, error);
        std::ifstream input(file, std::ios::binary);
        if (error || !input) throw std::runtime_error(fmt::format("Can't read {}", ToUtf8(file)));
        // Checked before anything of this file is written. The sum covers the archive so far plus
        // this file with its header and name.
        if (size > kLargest || m_Offset + size + name.size() + kLocalHeader > kLargest)
            throw std::runtime_error("The report is over 4 GB");

        // Both headers have these fields in common, from the version to the name's length.
        const auto describe = [&, time = ModificationTime(file)](Fields& fields, std::uint32_t crc) {
            const auto length = static_cast<std::uint32_t>(size);
            // The method field is 0, stored as is, which is why both lengths below are the same.
            // These fields make 26 bytes, with the signature 30, as kLocalHeader says.
            fields.Put16(20).Put16(0x0800).Put16(0).Put16(time.Time).Put16(time.Date);
            fields.Put32(crc).Put32(length).Put32(length).Put16(static_cast<std::uint32_t>(name.size())).Put16(0);
        };
        Fields header;
        header.Put32(0x04034b50);
        describe(header, 0);
        Write(header.Bytes + name);
        const std::uint32_t crc = Copy(input, size, file);

        // The sum is known only now.
        m_Output.seekp(static_cast<std::streamoff>(m_Offset + kCrcOffset));
        Write(Fields().Put32(crc).Bytes);
        m_Output.seekp(0, std::ios::end);

        m_Directory.Put32(0x02014b50).Put16(20);
        describe(m_Directory, crc);
        // m_Offset still points to this file's header here, so it may move on only after this.
        m_Directory.Put16(0).Put16(0).Put16(0).Put32(0).Put32(static_cast<std::uint32_t>(m_Offset));
        m_Directory.Bytes += name;
        m_Offset += kLocalHeader + name.size() + size;
        ++m_Files;
    }

    void Finish() {
        // Taken before the closing record goes into the same buffer, since the size must cover the
        // entries alone.
        const auto size = static_cast<std::uint32_t>(m_Directory.Bytes.size());
        m_Directory.Put32(0x06054b50).Put16(0).Put16(0).Put16(m_Files).Put16(m_Files);
        m_Directory.Put32(size).Put32(static_cast<std::uint32_t>(m_Offset)).Put16(0);
        Write(m_Directory.Bytes);
        // Closing flushes the last bytes and can fail too, hence the check after it.
        m_Output.close();
        Check();
    }

private:
    // Copies exactly as many bytes as the header already states. A file that has grown since is
    // cut there, and one that has shrunk is an error.
    std::uint32_t Copy(std::ifstream& input, std::uint64_t size, const fs::path& file) {
        std::array<char, 1 << 16> block;
        uLong crc = crc32(0, nullptr, 0);
        while (size > 0) {
            const std::size_t part = std::min<std::uint64_t>(size, block.size());
            if (!input.read(block.data(), static_cast<std::streamsize>(part)))
                throw std::runtime_error(fmt::format("Can't read {}", ToUtf8(file)));
            crc = crc32(crc, reinterpret_cast<const Bytef*>(block.data()), static_cast<uInt>(part));
            Write({block.data(), part});
            size -= part;
        }
        return static_cast<std::uint32_t>(crc);
    }

    void Write(std::string_view bytes) {
        m_Output.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
        Check();
    }
    void Check() const {
        if (!m_Output) throw std::runtime_error(fmt::format("Writing {} failed", ToUtf8(m_Path)));
    }

    fs::path m_Path;
    std::ofstream m_Output;
    Fields m_Directory;
    // Where the next file's header begins; after the last file, where the directory begins.
    std::uint64_t m_Offset = 0;
    std::uint32_t m_Files = 0;
};

} // namespace

bool WriteReportZip(const fs::path& folder, const fs::path& zip, std::string* error) {
    // Lies beside the target, so the rename needn't cross file systems.
    fs::path temporary = zip.lexically_normal();
    temporary += ".tmp";
    std::error_code failure, ignored;
    try {
        const std::vector<fs::path> files = ListFiles(folder, zip.lexically_normal(), temporary);
        ZipWriter writer(temporary);
        for (const fs::path& file : files) writer.Add(file, ToUtf8(file.lexically_relative(folder.lexically_normal())));
        writer.Finish();
        fs::rename(temporary, zip, failure);
        if (failure) throw std::runtime_error(fmt::format("Can't replace {} (error {})", ToUtf8(zip), failure.value()));
        return true;
    } catch (const std::runtime_error& problem) {
        // The writer was destroyed on leaving the try block, so the file is already closed when it
        // is removed.
        fs::remove(temporary, ignored);
        if (error) *error = problem.what();
        return false;
    }
}

} // namespace Engine
