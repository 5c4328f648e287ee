/*
 * Stores cooked results on disk and reports them as found only while they are whole. Write seals
 * the bytes with a hash and moves a finished temporary file into place; Read and Visit find the
 * file and compare the hash. The folder and file name go into that hash, so both sides must use
 * the same path, as PathFor makes it. With --no-asset-cache reads find nothing and writes are
 * skipped, so callers must be able to make a result again.
 */
#include "Core/AssetCache.h"

#include "Core/CommandLine.h"
#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Core/JobSystem.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/VirtualFileSystem.h"
#include "Platform/System/Files.h"
#include "Platform/System/Process.h"

#include <atomic>
#include <cstring>

namespace Engine {

namespace {

constexpr std::size_t kSealBytes = sizeof(std::uint64_t);

bool IsOn() {
    static const bool kOn = !CommandLine::Has("--no-asset-cache");
    return kOn;
}

std::filesystem::path CookedFolder() {
    return GetDataRoots().Game / "Intermediate/Cooked";
}

/// A result belongs to its key: "Textures/00000000000000ff.dds".
std::string NameOf(const std::filesystem::path& path) {
    // Whatever lies above the last folder is left out, so a file sealed under one cache root still
    // matches under another.
    return ToUtf8(path.parent_path().filename() / path.filename());
}

std::uint64_t HashOf(std::string_view bytes, std::string_view name) {
    return ContentHasher().Update(name).Update(bytes).Finish();
}

} // namespace

std::filesystem::path AssetCache::CacheRoot() {
    // Settled on the first call, so the data roots must be known by then.
    static const std::filesystem::path kRoot = IsDevelopmentTree() ? CookedFolder() : GetUserFolder() / "Cache";
    return kRoot;
}

std::filesystem::path AssetCache::PathFor(std::string_view kind, std::uint64_t key, std::string_view extension) {
    return CacheRoot() / FromUtf8(kind) / FromUtf8(fmt::format("{:016x}{}", key, extension));
}

std::optional<std::string> AssetCache::Read(const std::filesystem::path& path) {
    std::optional<std::string> copy;
    const bool isWhole = Visit(path, [&copy](std::string_view bytes) { copy.emplace(bytes); });
    return isWhole ? std::move(copy) : std::nullopt;
}

// May call use twice: when a shipped file proves damaged, the one at path comes next. So use has
// to start afresh each time, as the emplace in Read does.
bool AssetCache::Visit(const std::filesystem::path& path, const std::function<void(std::string_view)>& use) {
    if (!IsOn()) return false;
    const auto visit = [&use, name = NameOf(path)](std::string_view sealed) {
        if (sealed.size() < kSealBytes) return false;
        bool isWhole = false;
        JobCounter checking(1);
        JobSystem::Submit(
            Job::Make("Check cached file", &checking, [&] { isWhole = Unseal(sealed, name).has_value(); }));
        use(sealed.substr(0, sealed.size() - kSealBytes));
        // The job writes to isWhole and reads sealed by reference, so both must outlive it.
        checking.Wait();
        return isWhole;
    };
    if (RunsFromPaks()) {
        // Only a path below the cache root can have a shipped counterpart.
        const std::filesystem::path relative = path.lexically_relative(CacheRoot());
        if (!relative.empty() && *relative.begin() != "..")
            if (const std::optional<std::string> shipped = ReadFile(CookedFolder() / relative);
                shipped && visit(*shipped))
                return true;
    }
    const std::optional<std::string> file = ReadFile(path);
    return file && visit(*file);
}

std::string AssetCache::Seal(std::string_view bytes, std::string_view name) {
    const std::uint64_t hash = HashOf(bytes, name);
    std::string sealed(bytes);
    sealed.append(reinterpret_cast<const char*>(&hash), sizeof hash);
    return sealed;
}

// The result is a view into sealed, without the last 8 bytes, and is valid no longer than that is.
std::optional<std::string_view> AssetCache::Unseal(std::string_view sealed, std::string_view name) {
    std::uint64_t hash = 0;
    if (sealed.size() < kSealBytes) return std::nullopt;
    const std::string_view bytes = sealed.substr(0, sealed.size() - kSealBytes);
    std::memcpy(&hash, sealed.data() + bytes.size(), sizeof hash);
    return HashOf(bytes, name) == hash ? std::optional(bytes) : std::nullopt;
}

bool AssetCache::Write(const std::filesystem::path& path, std::string_view bytes) {
    static std::atomic<std::uint32_t> s_NextNumber = 0;
    static std::atomic<bool> s_HasFailed = false;
    if (!IsOn()) return false;

    std::error_code ignored;
    // If this fails, creating the file below fails too and reports the error.
    std::filesystem::create_directories(path.parent_path(), ignored);
    std::filesystem::path temporary = path;
    // The process id tells apart programs that write the same result, the number tells apart
    // writes within one.
    temporary += fmt::format(".{}.{}.tmp", Platform::ProcessId(), s_NextNumber++);

    Platform::ExclusiveFile file;
    int error = file.Create(temporary);
    if (error == 0) error = file.Write(Seal(bytes, NameOf(path)));
    if (error == 0) error = file.MoveTo(path);
    if (error == 0) return true;

    file.Discard();
    // The exchange returns the old value, so only the first failure is logged, even among several
    // threads.
    if (!s_HasFailed.exchange(true))
        Log(LogLevel::Info, LogCategory::Assets,
            "Asset cache: can't write {} (error {}); cooked data is made again next run", ToUtf8(path), error);
    return false;
}

} // namespace Engine
