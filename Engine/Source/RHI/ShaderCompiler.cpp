/*
 * Turns a shader source, entry point, target and defines into bytecode, from the first place that
 * has it: the precompiled set, the shader cache, or else the compiler. CompileShader derives the
 * precompiled key, lets FindShader take those steps in turn, and passes the result to the export,
 * which writes it when a folder is set. Precompiled keys come from what is asked for, cache keys
 * also from the text of the sources. The shader directory, the precompiled index and the compiler
 * check are settled once and kept. ExportShaders must run before the shaders that it should catch.
 */
#include "RHI/ShaderCompiler.h"

#include "Core/AssetCache.h"
#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/VirtualFileSystem.h"
#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstring>
#include <mutex>
#include <set>
#include <stdexcept>

namespace Engine::RHI {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::uint64_t kKeySeed = 0x9e3779b97f4a7c14ull;

double MillisecondsSince(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

/// Targets from 6_0 on belong to the newer of the platform's two compilers.
bool UsesShaderModel6(std::string_view target) {
    // The character after a two-letter stage decides: cs_6_0 passes and ps_5_1 doesn't. In lib_6_3
    // an underscore stands there, which sorts after the digits, so libraries pass too.
    return target.size() >= 6 && target[3] >= '6';
}

/// " [RAYTRACING=1 STEP=2]", or nothing.
std::string DefinesText(std::span<const ShaderDefine> defines) {
    // This text goes into both keys, so the order of the defines counts: A=1 B=2 and B=2 A=1 are
    // looked up as different shaders.
    if (defines.empty()) return {};
    std::string text = " [";
    for (const ShaderDefine& define : defines)
        text += fmt::format("{}{}={}", &define == defines.data() ? "" : " ", define.Name, define.Value);
    return text + "]";
}

/// Hashes texts so that their borders count.
class KeyHasher {
public:
    explicit KeyHasher(std::uint64_t seed) : m_Hasher(seed) {}
    KeyHasher& Word(std::uint64_t word) {
        m_Hasher.Update(&word, sizeof word);
        return *this;
    }
    KeyHasher& Text(std::string_view text) {
        // The length follows the text, so "ab" then "c" hashes differently from "a" then "bc".
        m_Hasher.Update(text);
        return Word(text.size());
    }
    std::uint64_t Finish() const { return m_Hasher.Finish(); }

private:
    ContentHasher m_Hasher;
};

std::span<const std::byte> AsBytes(std::string_view text) {
    return std::as_bytes(std::span(text));
}

/// The file that an include names: beside the including file, else below the shader directory.
std::filesystem::path ResolveInclude(const std::filesystem::path& includer, std::string_view name) {
    // The normal form spells a/../b and b alike, so that FindIncludes can tell they are the same
    // file. Whether the fallback exists shows only when ReadSources reads it.
    const std::filesystem::path beside = (includer.parent_path() / name).lexically_normal();
    return PathExists(beside) ? beside : (GetShaderDirectory() / name).lexically_normal();
}

// Appends what the text includes, found by a plain search that heeds neither comments nor #if.
// Only a quoted name on the same line counts: a line break before either quote ends the attempt,
// which also passes over names in angle brackets. A path already in the list isn't added again.
void FindIncludes(const std::filesystem::path& file, std::string_view text, std::vector<std::filesystem::path>& files) {
    constexpr std::string_view kInclude = "#include";
    for (std::size_t at = text.find(kInclude); at != std::string_view::npos; at = text.find(kInclude, at + 1)) {
        const std::size_t open = text.find_first_of("\"\n", at + kInclude.size());
        if (open == std::string_view::npos || text[open] == '\n') continue;
        const std::size_t close = text.find_first_of("\"\n", open + 1);
        if (close == std::string_view::npos || text[close] == '\n') continue;
        const std::filesystem::path path = ResolveInclude(file, text.substr(open + 1, close - open - 1));
        if (std::find(files.begin(), files.end(), path) == files.end()) files.push_back(path);
    }
}

struct SourceFile {
    std::filesystem::path Path;
    std::string Text;
};

/// A source and everything that it includes; nothing when a file of it can't be read.
std::vector<SourceFile> ReadSources(const std::filesystem::path& file) {
    std::vector<std::filesystem::path> paths{file};
    std::vector<SourceFile> sources;
    // The list is also the queue: FindIncludes appends to it while the loop walks it, which
    // reaches the includes of includes. As no path goes in twice, files that include each other
    // still come to an end.
    for (std::size_t i = 0; i < paths.size(); ++i) {
        std::optional<std::string> text = ReadFile(paths[i]);
        if (!text) return {};
        // The path is copied because appending may move the elements of the list while
        // FindIncludes still uses it.
        FindIncludes(std::filesystem::path(paths[i]), *text, paths);
        sources.push_back({paths[i], std::move(*text)});
    }
    return sources;
}

// Every source must be strictly older than the compiled file. A missing compiled file gets the
// earliest time there is, so nothing is older and the answer is false; it is false too when the
// sources can't be read.
bool IsNewerThanSources(const std::filesystem::path& compiled, const std::filesystem::path& source) {
    std::error_code error;
    const auto compiledTime = std::filesystem::last_write_time(compiled, error);
    const std::vector<SourceFile> sources = ReadSources(source);
    return !sources.empty() && std::ranges::all_of(sources, [&](const SourceFile& file) {
        return std::filesystem::last_write_time(file.Path, error) < compiledTime;
    });
}

// Each line holds the key as 16 hex digits, then target, source, entry and defines, with tabs
// between. Without an index the set is empty, and lines of another shape are passed over.
PrecompiledShaders LoadPrecompiledIndex() {
    PrecompiledShaders shaders;
    const std::optional<std::string> index = ReadFile(GetShaderDirectory() / "Precompiled" / "index.txt");
    if (!index) return shaders;
    for (std::size_t begin = 0; begin < index->size();) {
        // The last line may lack its line break: the search then gives npos, and the size is taken
        // instead.
        const std::size_t end = std::min(index->find('\n', begin), index->size());
        const std::string_view line = std::string_view(*index).substr(begin, end - begin);
        begin = end + 1;
        std::uint64_t key = 0;
        // The tab at 16 proves that there are 16 characters to parse, and the end pointer then
        // proves that all of them were hex digits.
        if (line.find('\t') != 16 || std::from_chars(line.data(), line.data() + 16, key, 16).ptr != line.data() + 16)
            continue;
        shaders.Keys.insert(key);
        // One such target is enough for the whole set. Without a second tab the length is huge,
        // and substr takes the rest of the line.
        shaders.HasShaderModel6 |= UsesShaderModel6(line.substr(17, line.find('\t', 17) - 17));
    }
    Log(LogLevel::Info, LogCategory::Shader, "{} precompiled shaders{}", shaders.Keys.size(),
        shaders.HasShaderModel6 ? " (with Shader Model 6: ray tracing without DXC)" : "");
    return shaders;
}

bool HasCompiler() {
    // Settled on the first call, so the warning is logged once at most.
    static const bool available = [] {
        if (Platform::Shaders::CanCompile()) return true;
        Log(LogLevel::Warn, LogCategory::Shader,
            "dxcompiler.dll not found - Shader Model 6 (and ray tracing) is unavailable");
        return false;
    }();
    return available;
}

/// Shaders on their way into a precompiled set.
struct ShaderExport {
    std::mutex Mutex;
    std::filesystem::path Folder; ///< Empty: nothing is exported.
    bool OnlyForThisMachine = true;
    std::set<std::string> Lines; ///< Of the index, in order.
};

ShaderExport& GetExport() {
    static ShaderExport shaders;
    return shaders;
}

/// What compiled shaders may use of the processor.
Platform::SimdLevel GetProcessor() {
    // An export meant for other machines compiles for AVX2, whatever this processor has. The mutex
    // isn't recursive, so this must not be called while it is held.
    static const Platform::SimdLevel own = Platform::DetectSimdLevel();
    ShaderExport& shaders = GetExport();
    const std::scoped_lock lock(shaders.Mutex);
    return shaders.OnlyForThisMachine ? own : Platform::SimdLevel::AVX2;
}

void ExportShader(std::uint64_t key, std::string_view line, ID3DBlob* blob) {
    ShaderExport& shaders = GetExport();
    const std::scoped_lock lock(shaders.Mutex);
    // The insertion doubles as the test for repeats: a shader asked for again is written only once
    // per export.
    if (shaders.Folder.empty() || !shaders.Lines.insert(fmt::format("{:016x}\t{}\n", key, line)).second) return;
    std::string index;
    // Keys have a fixed width, so the set's text order is the order of the keys, and the index
    // doesn't depend on the order in which shaders were loaded.
    for (const std::string& text : shaders.Lines) index += text;
    // FindShader unseals what it reads from the precompiled folder, so the file has to be sealed
    // here.
    const std::string bytes =
        AssetCache::Seal({static_cast<const char*>(blob->GetBufferPointer()), blob->GetBufferSize()});
    std::string error;
    // The shader is written before the index, so that the index doesn't name a file that isn't
    // there yet. The index is written whole each time.
    if (!WriteFileAtomic(shaders.Folder / fmt::format("{:016x}.bin", key), bytes, false, &error) ||
        !WriteFileAtomic(shaders.Folder / "index.txt", index, false, &error))
        throw std::runtime_error(error);
}

ComPtr<ID3DBlob> CompileSource(const std::filesystem::path& file, std::string_view entry, std::string_view target,
                               std::span<const ShaderDefine> defines) {
    const std::string name = ToUtf8(file);
    // Only Shader Model 6 targets depend on DXC; older ones go ahead without it.
    if (UsesShaderModel6(target) && !HasCompiler())
        throw std::runtime_error(fmt::format("Cannot compile {} for {}: DXC is not available.", name, target));

    Platform::Shaders::CompileRequest request;
    request.File = file;
    request.EntryPoint = entry;
    request.Target = target;
    for (const ShaderDefine& define : defines) request.Defines.emplace_back(define.Name, define.Value);
    // Has to match the fallback in ResolveInclude, or the cache would hash other files than the
    // compiler reads.
    request.IncludeFolders = {GetShaderDirectory()};
    request.Processor = GetProcessor();
    request.Read = [](const std::filesystem::path& path) { return ReadFile(path); };
    request.Text = ReadFile(file);
    if (!request.Text) throw std::runtime_error(fmt::format("Shader source not found: {}", name));

    const Platform::Shaders::CompileResult result = Platform::Shaders::Compile(request);
    if (!result)
        throw std::runtime_error(
            fmt::format("Shader compilation failed: {} ({}, {})\n{}", name, entry, target, result.Messages));
    // Messages on a successful compile are logged and don't stop it.
    if (!result.Messages.empty())
        Log(LogLevel::Warn, LogCategory::Shader, "Compiler warnings for {} ({}, {}):\n{}", ToUtf8(file.filename()),
            entry, target, result.Messages);
    return BlobFromBytes(result.Bytecode);
}

ComPtr<ID3DBlob> FindShader(const std::filesystem::path& source, std::uint64_t key, std::string_view entry,
                            std::string_view target, std::span<const ShaderDefine> defines, ShaderSources sources) {
    const Clock::time_point start = Clock::now();
    const std::filesystem::path file = GetShaderDirectory() / source;
    const std::string name = ToUtf8(source), definesText = DefinesText(defines);

    // Shipped ready to run.
    const PrecompiledShaders& precompiled = GetPrecompiledShaders();
    const std::filesystem::path shippedFile = GetShaderDirectory() / "Precompiled" / fmt::format("{:016x}.bin", key);
    // The precompiled key knows nothing of the source's text, so a changed source would still find
    // its old shader. With Edited, the file times settle that; otherwise the short circuit saves
    // reading the sources.
    const bool isEdited = sources == ShaderSources::Edited && !IsNewerThanSources(shippedFile, file);
    if (!isEdited && precompiled.Keys.contains(key)) {
        const auto shipped = ReadFile(shippedFile);
        const auto bytes = AssetCache::Unseal(shipped ? std::string_view(*shipped) : std::string_view());
        // A listed file that is missing, empty or doesn't unseal is no error: the search goes on
        // to the cache.
        if (bytes && !bytes->empty()) {
            Log(LogLevel::Info, LogCategory::Shader, "Loaded precompiled {} {} {}{} in {:.1f} ms ({} bytes)", name,
                entry, target, definesText, MillisecondsSince(start), bytes->size());
            return BlobFromBytes(AsBytes(*bytes));
        }
    }
    if (!isEdited && !precompiled.Keys.empty())
        Log(LogLevel::Warn, LogCategory::Shader, "{} {} {}{} isn't precompiled: compiling it from the source{}", name,
            entry, target, definesText, UsesShaderModel6(target) ? " (needs DXC)" : "");

    // Compiled by an earlier run, from the same sources and by the same compiler.
    std::filesystem::path cached;
    // A hash of 0 means that the sources couldn't be read. The path then stays empty, and the
    // cache is neither read nor written.
    if (const std::uint64_t sourceHash = HashShaderSource(file)) {
        // An edit to the source or an include, another compiler or another processor level gives a
        // new key, so outdated entries simply stop matching. The file's name isn't part of it.
        const std::uint64_t cacheKey = KeyHasher(kKeySeed)
                                           .Word(sourceHash)
                                           .Text(entry)
                                           .Text(target)
                                           .Text(definesText)
                                           .Word(Platform::Shaders::GetCompilerHash())
                                           .Word(static_cast<std::uint64_t>(GetProcessor()))
                                           .Finish();
        cached = AssetCache::PathFor("Shaders", cacheKey, ".bin");
        const auto bytes = AssetCache::Read(cached);
        if (bytes && !bytes->empty()) {
            Log(LogLevel::Info, LogCategory::Shader, "Loaded {} {} {}{} from the shader cache in {:.1f} ms ({} bytes)",
                name, entry, target, definesText, MillisecondsSince(start), bytes->size());
            return BlobFromBytes(AsBytes(*bytes));
        }
    }

    ComPtr<ID3DBlob> blob = CompileSource(file, entry, target, defines);
    if (!cached.empty())
        AssetCache::Write(cached, {static_cast<const char*>(blob->GetBufferPointer()), blob->GetBufferSize()});
    Log(LogLevel::Info, LogCategory::Shader, "Compiled {} {} {}{} with {} in {:.0f} ms ({} bytes)", name, entry, target,
        definesText, UsesShaderModel6(target) ? "DXC" : "FXC", MillisecondsSince(start), blob->GetBufferSize());
    return blob;
}

} // namespace

ComPtr<ID3DBlob> CompileShader(const std::filesystem::path& source, std::string_view entry, std::string_view target,
                               std::span<const ShaderDefine> defines, ShaderSources sources) {
    const std::string name = ToUtf8(source);
    const std::uint64_t key = PrecompiledKey(name, entry, target, defines);
    ComPtr<ID3DBlob> blob = FindShader(source, key, entry, target, defines, sources);
    // Whatever FindShader returned is exported, be it precompiled, cached or new, so the exported
    // set is complete. The target comes first because the index loader reads the column after the
    // key.
    ExportShader(key, fmt::format("{}\t{}\t{}\t{}", target, name, entry, DefinesText(defines)), blob.Get());
    return blob;
}

// Starts a new set with an empty index. Shaders obtained earlier join it only when CompileShader
// is called for them again.
void ExportShaders(const std::filesystem::path& folder, bool onlyForThisMachine) {
    std::filesystem::create_directories(folder);
    ShaderExport& shaders = GetExport();
    const std::scoped_lock lock(shaders.Mutex);
    shaders.Folder = folder;
    shaders.OnlyForThisMachine = onlyForThisMachine;
    shaders.Lines.clear();
}

const std::filesystem::path& GetShaderDirectory() {
    // When the folder isn't found, the exception leaves the static unset, so the next call
    // searches again. Once found, the path stays for the run.
    static const std::filesystem::path directory = [] {
        const std::filesystem::path path = GetDataRoots().Engine / "Shaders";
        if (!DirectoryExists(path))
            throw std::runtime_error("Could not find the Shaders folder next to (or above) the executable.");
        // DirectoryExists has already found the folder; if the disk itself has no such directory,
        // it is reported as packed.
        std::error_code error;
        Log(LogLevel::Info, LogCategory::Shader, "Shader directory: {}{}", ToUtf8(path),
            std::filesystem::is_directory(path, error) ? "" : " (packed)");
        return path;
    }();
    return directory;
}

// Read on the first call, so an index written later isn't seen in the same run.
const PrecompiledShaders& GetPrecompiledShaders() {
    static const PrecompiledShaders shaders = LoadPrecompiledIndex();
    return shaders;
}

bool HasShaderModel6() {
    // The precompiled set is asked first: when it has Shader Model 6, the compiler isn't looked
    // for and no warning is logged here.
    return GetPrecompiledShaders().HasShaderModel6 || HasCompiler();
}

std::uint64_t PrecompiledKey(std::string_view source, std::string_view entry, std::string_view target,
                             std::span<const ShaderDefine> defines) {
    // The case of the path doesn't count, but only for A to Z: 'A' is 65 and becomes 97, 'a'.
    // Entry and target keep their case.
    std::string lower(source);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
    return KeyHasher(kKeySeed).Text(lower).Text(entry).Text(target).Text(DefinesText(defines)).Finish();
}

// Hashes the texts in the order in which ReadSources finds them, the source itself first. File
// names stay out, and 0 is kept for sources that can't be read.
std::uint64_t HashShaderSource(const std::filesystem::path& file) {
    const std::vector<SourceFile> sources = ReadSources(file);
    KeyHasher hasher(ContentHasher::kSeed);
    for (const SourceFile& source : sources) hasher.Text(source.Text);
    return sources.empty() ? 0 : hasher.Finish();
}

// The blob gets a copy, so the caller's bytes may go away afterwards, as the local ones in
// FindShader do.
ComPtr<ID3DBlob> BlobFromBytes(std::span<const std::byte> bytes) {
    ComPtr<ID3DBlob> blob;
    D3D_CHECK(D3DCreateBlob(bytes.size(), &blob));
    std::memcpy(blob->GetBufferPointer(), bytes.data(), bytes.size());
    return blob;
}

} // namespace Engine::RHI
