/*
 * Answers which files exist and what they hold when paks are laid over the disk. Mounting opens a
 * pak, indexes its names and folders, and only then adds it to the shared list under an exclusive
 * lock; lookups share the lock, so they can run side by side. A lookup turns the path into a
 * normalised key, takes the pak's root off it and searches what is left. An atomic flag lets file
 * and folder lookups skip the paks while none is mounted.
 */
#include "Core/VirtualFileSystem.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Pak.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_set>

namespace Engine {

namespace {

// Sorted points to entries that Reader owns, so both must live and go together. The list holds
// each pak by unique_ptr, which keeps its address when the list grows.
struct MountedPak {
    PakReader Reader;
    std::filesystem::path Root;
    std::string RootKey;
    std::vector<std::pair<std::string, const PakEntry*>> Sorted; ///< By normalised name, each name once.
    // Normalised names of the folders above the listed entries, without a slash at the end.
    std::unordered_set<std::string> Folders;
};

std::shared_mutex s_Mutex;
std::vector<std::unique_ptr<MountedPak>> s_Paks;
std::atomic<bool> s_AnyMounted = false; ///< Saves loose-file runs the lock.

// What paths are compared by: absolute, without detours, in pak form.
std::string PathKey(const std::filesystem::path& path) {
    std::error_code ignored;
    return PakNormaliseName(ToUtf8(std::filesystem::absolute(path, ignored).lexically_normal()));
}

// The name below the mount root, empty for the root itself; nothing when the pak doesn't answer for the path.
std::optional<std::string> RelativeName(const MountedPak& pak, const std::string& key) {
    // An empty root key covers every path, so the whole key is the name.
    if (pak.RootKey.empty()) return key;
    if (!key.starts_with(pak.RootKey)) return std::nullopt;
    if (key.size() == pak.RootKey.size()) return std::string();
    // With the root "game/data", the key "game/database/x" has the same beginning but lies
    // elsewhere; only a slash at this place proves that the path is below the root.
    if (key[pak.RootKey.size()] != '/') return std::nullopt;
    return key.substr(pak.RootKey.size() + 1);
}

// The stored name as a path below the mount root; empty when it would lead out of it.
std::filesystem::path PathBelowRoot(std::string name) {
    // Backslashes are exchanged first, since not every platform takes them as separators. Then
    // "/a/../b" gives "b", while "../x" still begins with ".." and gives an empty path.
    std::replace(name.begin(), name.end(), '\\', '/');
    const std::filesystem::path path = std::filesystem::path(name).relative_path().lexically_normal();
    return path.empty() || *path.begin() == ".." ? std::filesystem::path() : path;
}

// Both pointers lead into s_Paks, so they may be used only while the lock is held. A null Entry
// means that no pak has the file.
struct FoundEntry {
    const MountedPak* Pak = nullptr;
    const PakEntry* Entry = nullptr;
};

// Later paks override earlier ones. Called with the lock held.
FoundEntry FindEntry(const std::filesystem::path& path) {
    const std::string key = PathKey(path);
    for (auto pak = s_Paks.rbegin(); pak != s_Paks.rend(); ++pak) {
        const std::optional<std::string> name = RelativeName(**pak, key);
        if (!name || name->empty()) continue;
        if (const PakEntry* entry = (*pak)->Reader.Find(*name)) return {pak->get(), entry};
    }
    return {};
}

} // namespace

// All the slow work is done before the lock is taken, so readers aren't held up, and a pak that
// fails to open leaves the mounted list as it was.
bool MountPak(const std::filesystem::path& path, const std::filesystem::path& root, std::string* error) {
    auto pak = std::make_unique<MountedPak>();
    if (!pak->Reader.Open(path, error)) return false;
    pak->Root = root;
    pak->RootKey = PathKey(root);

    for (const PakEntry& entry : pak->Reader.Entries()) {
        const std::string name = PakNormaliseName(entry.Name);
        // Of several entries with one normalised name, only the one that a lookup would return is
        // kept, so listing and reading agree. Names that lead out of the root are left out.
        if (pak->Reader.Find(name) != &entry || PathBelowRoot(entry.Name).empty()) continue;
        pak->Sorted.emplace_back(name, &entry);
        // For "a/b/c.txt" this adds "a" and "a/b", but not the file itself.
        for (std::size_t slash = name.find('/'); slash != std::string::npos; slash = name.find('/', slash + 1))
            pak->Folders.insert(name.substr(0, slash));
    }
    std::sort(pak->Sorted.begin(), pak->Sorted.end());

    const std::unique_lock lock(s_Mutex);
    s_Paks.push_back(std::move(pak));
    s_AnyMounted = true;
    return true;
}

bool RunsFromPaks() {
    return s_AnyMounted;
}

std::vector<MountedPakInfo> MountedPaks() {
    const std::shared_lock lock(s_Mutex);
    std::vector<MountedPakInfo> result;
    for (const auto& pak : s_Paks) {
        MountedPakInfo info{pak->Reader.Path(), pak->Reader.Entries().size(), 0};
        for (const PakEntry& entry : pak->Reader.Entries()) info.Bytes += entry.Size;
        result.push_back(std::move(info));
    }
    return result;
}

std::optional<std::string> VfsReadFile(const std::filesystem::path& path) {
    if (!s_AnyMounted) return std::nullopt;
    // Held until the bytes are read, because the entry belongs to the mounted pak. A failed read
    // is logged and returns nothing, just like a file that isn't there.
    const std::shared_lock lock(s_Mutex);
    const FoundEntry found = FindEntry(path);
    if (!found.Entry) return std::nullopt;

    std::string error;
    std::optional<std::string> bytes = found.Pak->Reader.Read(*found.Entry, &error);
    if (!bytes) Log(LogLevel::Error, LogCategory::Assets, "{}", error);
    return bytes;
}

bool PathExists(const std::filesystem::path& path) {
    if (s_AnyMounted) {
        // The inner block releases the lock before DirectoryExists takes it again: one thread must
        // not lock a shared_mutex twice.
        const std::shared_lock lock(s_Mutex);
        if (FindEntry(path).Entry) return true;
    }
    std::error_code ignored;
    return std::filesystem::exists(path, ignored) || DirectoryExists(path);
}

bool DirectoryExists(const std::filesystem::path& path) {
    std::error_code ignored;
    if (std::filesystem::is_directory(path, ignored)) return true;
    if (!s_AnyMounted) return false;

    const std::shared_lock lock(s_Mutex);
    const std::string key = PathKey(path);
    return std::any_of(s_Paks.begin(), s_Paks.end(), [&](const auto& pak) {
        const std::optional<std::string> name = RelativeName(*pak, key);
        // An empty name is the mount root, which counts as a folder even if the pak has no
        // entries.
        return name && (name->empty() || pak->Folders.contains(*name));
    });
}

std::vector<std::filesystem::path> ListFiles(const std::filesystem::path& folder) {
    // Keyed by the normalised path: paks are visited in mount order, so the entry of a later one
    // overwrites that of an earlier one.
    std::map<std::string, std::filesystem::path> files;
    if (s_AnyMounted) {
        const std::shared_lock lock(s_Mutex);
        const std::string key = PathKey(folder);
        for (const auto& pak : s_Paks) {
            const std::optional<std::string> name = RelativeName(*pak, key);
            if (!name) continue;
            const std::string prefix = name->empty() ? std::string() : *name + "/";
            const std::string root = pak->RootKey.empty() ? std::string() : pak->RootKey + "/";
            // Names with a common prefix are neighbours in the sorted list, so the walk starts at
            // the first and stops at the first that differs. The slash at the end of the prefix
            // keeps "ab/x" out of a listing of "a"; an empty prefix takes everything.
            auto entry = std::lower_bound(pak->Sorted.begin(), pak->Sorted.end(), prefix,
                                          [](const auto& a, const std::string& b) { return a.first < b; });
            for (; entry != pak->Sorted.end() && entry->first.starts_with(prefix); ++entry)
                files[root + entry->first] = pak->Root / PathBelowRoot(entry->second->Name);
        }
    }

    // On the disk names differ by case, so two loose files may share a key: both are listed.
    const bool onlyDisk = files.empty();
    std::vector<std::pair<std::string, std::filesystem::path>> loose;
    std::error_code error;
    using Iterator = std::filesystem::recursive_directory_iterator;
    // A folder that isn't on the disk sets the error at once, the loop doesn't run, and only pak
    // files are listed.
    for (Iterator entry(folder, std::filesystem::directory_options::skip_permission_denied, error), end;
         !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        if (!entry->is_regular_file(ignored)) continue;
        std::string key = PathKey(entry->path());
        if (onlyDisk || !files.contains(key)) loose.emplace_back(std::move(key), entry->path());
    }

    for (auto& [key, path] : files) loose.emplace_back(key, std::move(path));
    // Sorts by key and then by path, so the result doesn't depend on the order in which the disk
    // lists its files or on where a file comes from.
    std::sort(loose.begin(), loose.end());
    std::vector<std::filesystem::path> result;
    result.reserve(loose.size());
    for (auto& [key, path] : loose) result.push_back(std::move(path));
    return result;
}

} // namespace Engine
