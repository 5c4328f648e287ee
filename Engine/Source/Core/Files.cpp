#include "Core/Files.h"

#include "Core/VirtualFileSystem.h"
#include "Platform/System/Files.h"
#include "Platform/System/LargeMemory.h"

#include <fmt/format.h>

#include <fstream>

namespace Engine {

std::optional<std::string> ReadFile(const std::filesystem::path& path) {
    if (std::optional<std::string> packed = VfsReadFile(path)) return packed;

    // A folder opens like a file and fails only when it is read.
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return std::nullopt;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) return std::nullopt;

    // The size is a hint only: some system files report none.
    const auto size = static_cast<std::size_t>(std::max<std::streamoff>(file.tellg(), 0));
    std::string bytes;
    Platform::ReserveLarge(bytes, size);
    bytes.resize(size);
    file.seekg(0);
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    char rest[4096];
    while (file.read(rest, sizeof rest) || file.gcount() > 0)
        bytes.append(rest, static_cast<std::size_t>(file.gcount()));
    return bytes;
}

bool WriteFileAtomic(const std::filesystem::path& path, std::string_view bytes, bool keepBackup, std::string* error) {
    const auto fail = [&](const char* what, const std::filesystem::path& file, int code) {
        if (error) *error = fmt::format(fmt::runtime(what), ToUtf8(file), code);
        return false;
    };
    std::error_code ignored;
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), ignored);

    // The new contents are whole and on the disk before anything happens to the old file.
    std::filesystem::path temporary = path;
    temporary += ".tmp";
    Platform::ExclusiveFile file;
    if (const int code = file.Create(temporary)) return fail("can't create {} (error {})", temporary, code);
    int code = file.Write(bytes);
    if (code == 0) code = file.Flush();
    if (code != 0) {
        file.Discard();
        return fail("can't write {} (error {})", temporary, code);
    }

    if (keepBackup && std::filesystem::exists(path, ignored)) {
        std::filesystem::path backup = path;
        backup += ".bak";
        std::filesystem::path copy = backup;
        copy += ".tmp"; // a cut copy must not take the place of a whole one
        if (std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing, ignored))
            std::filesystem::rename(copy, backup, ignored);
    }
    if (const int moved = file.MoveTo(path)) return fail("can't replace {} (error {})", path, moved);
    Platform::FlushName(path);
    return true;
}

std::string ToUtf8(const std::filesystem::path& path) {
    return path.string();
}

std::filesystem::path FromUtf8(std::string_view text) {
    return std::filesystem::path(std::string(text));
}

} // namespace Engine
