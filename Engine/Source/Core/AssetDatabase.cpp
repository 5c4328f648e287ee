/*
 * Gives assets lasting ids, kept in a meta file beside each asset, and finds an asset's path again
 * by its id. LoadMeta reads that file, or makes one with an id derived from the asset's name;
 * WriteMeta saves it. Both note the path in a shared map under a mutex. PathOfId answers from this
 * map and rebuilds it from the meta files on disk at its first call, and later when an entry is
 * missing or out of date.
 */
#include "Core/AssetDatabase.h"

#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Core/HexDigit.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Core/VirtualFileSystem.h"

#include <algorithm>

namespace Engine {

namespace {

constexpr int kMetaVersion = 1;

std::optional<AssetId> IdOf(const JsonValue& root) {
    const JsonValue* id = root.Find("id");
    return id ? ParseId(id->AsString()) : std::nullopt;
}

} // namespace

// Groups the 32 digits as 8-4-4-4-12: a High of 1 and a Low of 2 give
// "00000000-0000-0001-0000-000000000002".
std::string IdToText(const AssetId& id) {
    const std::string digits = fmt::format("{:016x}{:016x}", id.High, id.Low);
    const std::string_view d = digits;
    return fmt::format("{}-{}-{}-{}-{}", d.substr(0, 8), d.substr(8, 4), d.substr(12, 4), d.substr(16, 4),
                       d.substr(20));
}

// Dashes and braces are skipped wherever they stand, so an id is read with or without them. There
// must be exactly 32 hex digits; a 33rd or a foreign character ends the attempt.
std::optional<AssetId> ParseId(std::string_view text) {
    AssetId id;
    int digits = 0;
    for (const char c : text) {
        if (c == '-' || c == '{' || c == '}') continue;
        const int digit = HexDigit(c);
        if (digit < 0 || digits == 32) return std::nullopt;
        // The first 16 digits go to High, the rest to Low, each pushing the earlier ones up by 4
        // bits.
        std::uint64_t& half = digits++ < 16 ? id.High : id.Low;
        half = half << 4 | static_cast<std::uint64_t>(digit);
    }
    return digits == 32 && id.IsValid() ? std::optional(id) : std::nullopt;
}

JsonValue MetaToJson(const AssetMeta& meta) {
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kMetaVersion);
    root.Set("id", IdToText(meta.Id));
    root.Set("type", meta.Type);
    root.Set("import", meta.Import);
    if (!meta.Dependencies.empty()) {
        JsonValue& dependencies = root.Set("dependencies", JsonValue::MakeObject());
        for (const auto& [name, id] : meta.Dependencies) dependencies.Set(name, IdToText(id));
    }
    return root;
}

// Only the version and the id are required. A missing type or import leaves the default, and a
// dependency whose id can't be parsed is dropped without an error.
std::optional<AssetMeta> MetaFromJson(const JsonValue& root, std::string& error) {
    if (!CheckJsonVersion(root, "meta file", kMetaVersion, &error).Ok) return std::nullopt;
    const std::optional<AssetId> id = IdOf(root);
    if (!id) {
        error = "no id";
        return std::nullopt;
    }

    AssetMeta meta;
    meta.Id = *id;
    GetJsonString(root, "type", meta.Type);
    if (const JsonValue* import = root.Find("import"); import && import->IsObject()) meta.Import = *import;
    if (const JsonValue* dependencies = root.Find("dependencies"))
        for (const auto& [name, value] : dependencies->AsObject())
            if (const auto dependency = ParseId(value.AsString())) meta.Dependencies.emplace_back(name, *dependency);
    return meta;
}

// Appends to the full name, "rock.png" to "rock.png.meta", so that assets differing only in their
// extension have separate meta files. Rescan takes the ending off again.
std::filesystem::path MetaPath(const std::filesystem::path& asset) {
    std::filesystem::path path = asset;
    return path += ".meta";
}

AssetDatabase& AssetDatabase::Get() {
    static AssetDatabase database;
    return database;
}

// The order matters: the game's folder comes before the engine's, and both RelativeName and Rescan
// let the first match win. When the two are the same folder it is listed once.
std::vector<std::filesystem::path> AssetDatabase::AssetRoots() const {
    if (!m_Roots.empty()) return m_Roots;
    const DataRoots& data = GetDataRoots();
    std::vector<std::filesystem::path> roots = {data.Game / "Assets"};
    if (data.Engine != data.Game) roots.push_back(data.Engine / "Assets");
    return roots;
}

// A path outside the roots comes back whole, so an id derived from it depends on where the file
// lies.
std::string AssetDatabase::RelativeName(const std::filesystem::path& path) const {
    for (const std::filesystem::path& root : AssetRoots()) {
        const std::filesystem::path relative = path.lexically_relative(root);
        if (!relative.empty() && *relative.begin() != "..") return relative.generic_string();
    }
    return path.generic_string();
}

// Depends on nothing but the name below the asset root, in lower case and with forward slashes, so
// the same asset gets the same id on another machine. Moving or renaming it changes the result,
// which is why the id is then kept in the meta file.
AssetId AssetDatabase::DerivedId(const std::filesystem::path& asset) const {
    std::string name = ToLowerAscii(RelativeName(asset));
    std::replace(name.begin(), name.end(), '\\', '/');
    // The two seeds make the halves differ; changing either would change the ids of assets that
    // have no meta file yet.
    const AssetId id = {SeededHash(name, 0x41535345545F4844), SeededHash(name, 0x41535345545F4C4F)};
    return id.IsValid() ? id : AssetId{0, 1};
}

void AssetDatabase::Remember(const AssetId& id, const std::filesystem::path& asset) {
    const std::scoped_lock lock(m_Mutex);
    m_Paths[id] = asset;
}

std::optional<AssetMeta> AssetDatabase::LoadMeta(const std::filesystem::path& asset, std::string_view type) {
    const std::filesystem::path file = MetaPath(asset);
    const std::optional<std::string> text = ReadFile(file);
    if (!text) {
        AssetMeta meta;
        meta.Id = DerivedId(asset);
        meta.Type = type;
        // The result can be ignored: if the file isn't written, the same id is derived next time.
        WriteMeta(asset, meta);
        return meta;
    }

    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    // A meta file that can't be understood gives nothing and stays as it is on disk, so an id in
    // it isn't replaced by a derived one.
    std::optional<AssetMeta> meta = root ? MetaFromJson(*root, error) : std::nullopt;
    if (meta)
        Remember(meta->Id, asset);
    else
        Log(LogLevel::Warn, LogCategory::Assets, "{}: not a valid meta file ({}); using the defaults", ToUtf8(file),
            error);
    return meta;
}

bool AssetDatabase::WriteMeta(const std::filesystem::path& asset, const AssetMeta& meta) {
    if (RunsFromPaks()) return false;
    const std::filesystem::path file = MetaPath(asset);
    const std::string text = MetaToJson(meta).Dump();
    std::string error;
    // One asset may be imported in several ways at once.
    static std::mutex s_Writing;
    // Held while Remember takes m_Mutex. PathOfId holds m_Mutex but doesn't come here, so the two
    // locks aren't taken in opposite orders.
    const std::scoped_lock lock(s_Writing);
    // A file that already has this text isn't written again, yet its path is still remembered
    // below.
    if (ReadFile(file) != text && !WriteFileAtomic(file, text, false, &error)) {
        Log(LogLevel::Info, LogCategory::Assets, "Can't write the meta file of {}: {}", ToUtf8(asset), error);
        return false;
    }
    Remember(meta.Id, asset);
    return true;
}

// Holds the lock through a scan, so other threads wait for the new map. After a first scan there
// is no second one in the same call, as it would find the same files. An unknown id gives an empty
// path.
std::filesystem::path AssetDatabase::PathOfId(const AssetId& id) {
    const std::scoped_lock lock(m_Mutex);
    const bool isFresh = !m_Scanned;
    if (isFresh) Rescan();
    auto found = m_Paths.find(id);
    if (!isFresh && (found == m_Paths.end() || !PathExists(found->second))) { // new, or gone elsewhere
        Rescan();
        // The scan cleared the map, so the earlier iterator is no longer valid.
        found = m_Paths.find(id);
    }
    return found == m_Paths.end() ? std::filesystem::path() : found->second;
}

// Doesn't lock by itself: the caller must hold m_Mutex, as PathOfId does.
void AssetDatabase::Rescan() {
    const double start = Logger::Get().SecondsSinceStart();
    m_Paths.clear();
    for (const std::filesystem::path& root : AssetRoots())
        for (std::filesystem::path file : ListFiles(root)) {
            if (file.extension() != ".meta") continue;
            const std::optional<std::string> text = ReadFile(file);
            const std::optional<JsonValue> meta = text ? JsonValue::Parse(*text) : std::nullopt;
            // The first file found keeps an id that two of them claim.
            if (const auto id = meta ? IdOf(*meta) : std::nullopt) m_Paths.emplace(*id, file.replace_extension());
        }
    m_Scanned = true;
    Log(LogLevel::Info, LogCategory::Assets, "Asset database: {} ids in {:.1f} ms", m_Paths.size(),
        (Logger::Get().SecondsSinceStart() - start) * 1000);
}

} // namespace Engine
