/*
 * Finds the folders of the read-only data and of the user's files, and mounts the paks of a
 * packaged build. The settings and what is derived from them are statics behind one mutex; the
 * data roots and the user folder are each worked out on first use and then kept, so the setters
 * must run before that. Paks in a Content folder beside the executable mark a packaged build;
 * without them the search climbs from the executable until it meets a Shaders folder.
 */
#include "Core/Paths.h"

#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Pak.h"
#include "Core/VirtualFileSystem.h"
#include "Platform/System/Process.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <stdexcept>

namespace Engine {

namespace fs = std::filesystem;

namespace {

std::mutex s_Mutex; ///< Guards everything below.
fs::path s_EngineFolder, s_UserRoot;
std::string s_ProductName = "Mirevault";
std::optional<fs::path> s_UserFolder;
std::optional<DataRoots> s_Roots;

std::vector<fs::path> ListPaks(const fs::path& folder) {
    std::vector<fs::path> paks;
    std::error_code error, ignored;
    // A missing folder sets the error and ends the loop at once, which gives an empty list.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().extension() == ".pak" && entry->is_regular_file(ignored)) paks.push_back(entry->path());
    // The order of a directory listing is unspecified; sorting makes the paks mount in the same
    // order each time.
    std::sort(paks.begin(), paks.end());
    return paks;
}

fs::path Below(const fs::path& root, const fs::path& folder) {
    const fs::path path = (root / folder).lexically_normal();
    // A normalised path keeps a trailing slash and then has no file name: "/game" with "engine/"
    // gives "/game/engine/", whose parent path is "/game/engine". A bare root is left alone.
    return path.has_filename() || path == path.root_path() ? path : path.parent_path();
}

// Takes a normalised path that isn't empty: only then does a ".." that leads out stand first, as
// when "a/../../b" becomes "../b".
bool LeadsOut(const fs::path& relative) {
    return relative.is_absolute() || *relative.begin() == "..";
}

// A packaged engine folder exists only inside the paks, where its shaders give it away.
bool AnyPakHoldsShaders(const std::vector<fs::path>& paks, const fs::path& engineFolder) {
    const std::string prefix = PakNormaliseName(ToUtf8(engineFolder)) + "/shaders/";
    return std::any_of(paks.begin(), paks.end(), [&](const fs::path& path) {
        PakReader pak;
        return pak.Open(path) && std::any_of(pak.Entries().begin(), pak.Entries().end(), [&](const PakEntry& entry) {
                   return PakNormaliseName(entry.Name).starts_with(prefix);
               });
    });
}

// Called with the lock held. The address stays valid: the roots are found once.
const DataRoots& Roots() {
    if (!s_Roots) s_Roots = FindDataRoots(GetExecutableFolder(), s_EngineFolder);
    return *s_Roots;
}

// The first source that gives a folder wins: the root set by the program, the command line, the
// environment, and last the game's data root. The product name is appended only to folders from
// the environment.
fs::path ChooseUserFolder() {
    if (!s_UserRoot.empty()) return fs::absolute(s_UserRoot);
    if (const auto folder = CommandLine::Value("--user-data=")) return FromUtf8(*folder);

    const auto variable = [](const char* name) -> fs::path {
        const char* value = std::getenv(name);
        return value ? value : "";
    };
    for (const char* name : {"LOCALAPPDATA", "XDG_DATA_HOME"})
        if (const fs::path folder = variable(name); !folder.empty()) return folder / FromUtf8(s_ProductName);
    if (const fs::path home = variable("HOME"); !home.empty()) return home / ".local/share" / FromUtf8(s_ProductName);
    // GetDataRoots would lock the mutex a second time, which GetUserFolder already holds.
    return Roots().Game;
}

} // namespace

void SetEngineFolder(const fs::path& folder) {
    const std::scoped_lock lock(s_Mutex);
    // Setting the same folder again is allowed at any time.
    if (s_Roots && folder != s_EngineFolder)
        throw std::logic_error("SetEngineFolder must be called before the data roots are first used.");
    s_EngineFolder = folder;
}

void SetUserRoot(const fs::path& folder) {
    const std::scoped_lock lock(s_Mutex);
    if (s_UserFolder && folder != s_UserRoot)
        throw std::logic_error("SetUserRoot must be called before the user's folders are first used.");
    s_UserRoot = folder;
}

void SetProductName(std::string_view name) {
    const std::scoped_lock lock(s_Mutex);
    if (s_UserFolder && name != s_ProductName)
        throw std::logic_error("SetProductName must be called before the user's folders are first used.");
    // An empty name leaves the present one in place.
    if (!name.empty()) s_ProductName = name;
}

std::string GetProductName() {
    const std::scoped_lock lock(s_Mutex);
    return s_ProductName;
}

fs::path GetExecutableFolder() {
    return Platform::ExecutablePath().parent_path();
}

const DataRoots& GetDataRoots() {
    const std::scoped_lock lock(s_Mutex);
    return Roots();
}

DataRoots FindDataRoots(const fs::path& executableFolder, const fs::path& engineFolder) {
    const fs::path folder = engineFolder.lexically_normal();
    if (const std::vector<fs::path> paks = ListPaks(executableFolder / "Content"); !paks.empty()) {
        // An empty folder or "." means that the engine shares the game's folder, and one that
        // leads out can't lie in the paks. The test for empty must precede LeadsOut, which looks
        // at the first element.
        const bool isOwnFolder = !folder.empty() && folder != "." && !LeadsOut(folder);
        if (isOwnFolder && AnyPakHoldsShaders(paks, folder)) return {executableFolder, Below(executableFolder, folder)};
        return {executableFolder, executableFolder};
    }

    std::error_code ignored;
    // For "/work/game/bin" and the engine folder "engine", this tries
    // "/work/game/bin/engine/Shaders", then "/work/game/engine/Shaders", and so on. The root that
    // matches becomes the game's folder.
    for (fs::path root = executableFolder;; root = root.parent_path()) {
        const fs::path engine = folder.empty() ? root : Below(root, folder);
        if (fs::is_directory(engine / "Shaders", ignored)) return {root, engine};
        // The top folder is its own parent, which ends the climb.
        if (root == root.parent_path()) return {executableFolder, executableFolder};
    }
}

bool IsDevelopmentTree() {
    std::error_code ignored;
    const DataRoots& roots = GetDataRoots();
    return fs::is_directory(roots.Game / "Source", ignored) || fs::is_directory(roots.Engine / "Source", ignored);
}

int MountPaks() {
    // The static's initialiser runs once, and threads that call meanwhile wait for it.
    static const int kCount = [] {
        const fs::path root = GetDataRoots().Game;
        // Roots found further up the tree belong to an unpackaged build, which mounts nothing.
        if (root != GetExecutableFolder()) return 0;
        for (const fs::path& pak : ListPaks(root / "Content"))
            if (std::string error; !MountPak(pak, root, &error))
                Log(LogLevel::Error, LogCategory::Assets, "Can't mount {}", error);

        const std::vector<MountedPakInfo> paks = MountedPaks();
        for (const MountedPakInfo& pak : paks)
            Log(LogLevel::Info, LogCategory::Assets, "Mounted {}: {} files, {:.1f} MB", ToUtf8(pak.Path.filename()),
                pak.Files, static_cast<double>(pak.Bytes) / (1 << 20));
        return static_cast<int>(paks.size());
    }();
    return kCount;
}

fs::path GetUserFolder() {
    const std::scoped_lock lock(s_Mutex);
    if (!s_UserFolder) s_UserFolder = ChooseUserFolder();
    return *s_UserFolder;
}

fs::path GetSavedFolder() {
    return GetUserFolder() / "Saved" / FromUtf8(GetProductName());
}
fs::path GetLogsFolder() {
    return GetUserFolder() / "Logs";
}
fs::path GetScreenshotsFolder() {
    return GetUserFolder() / "Screenshots";
}
fs::path GetReportsFolder() {
    return GetUserFolder() / "Reports";
}

fs::path FindAssetPath(const fs::path& relative) {
    // The check uses the normalised form, so "a/../../b" is refused although it doesn't begin with
    // "..".
    if (relative.empty() || LeadsOut(relative.lexically_normal())) return {};
    const DataRoots& roots = GetDataRoots();
    for (const fs::path* root : {&roots.Game, &roots.Engine})
        if (fs::path path = *root / "Assets" / relative; PathExists(path)) return path;
    return {};
}

} // namespace Engine
