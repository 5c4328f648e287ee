/*
 * Finds upscaler libraries in a folder, loads them and checks what they describe before the engine
 * uses them. LoadUpscalerModule asks the library's export for its description and refuses it with
 * a message at the first check that fails. What passes is copied into an entry with its ranges
 * limited, and the resulting UpscalerModule owns the library from then on. Creating the instance
 * is left to the caller.
 */
#include "Renderer/UpscalerModule.h"

#include "Core/Files.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <dlfcn.h>
#include <fmt/format.h>

namespace Engine {

using namespace UpscalerInterface;

namespace {

constexpr std::size_t kMaxName = 32;
constexpr int kLoadError = 126; ///< The platform's number for "the library can't be found or loaded".

bool IsValidName(const char* name) {
    if (!name) return false;
    // Reads at most 33 characters, enough to tell that a name is too long without searching for
    // its end.
    const std::size_t length = strnlen(name, kMaxName + 1);
    const std::string_view text(name, length);
    return length > 0 && length <= kMaxName && text != "temporal" && text != "spatial" &&
           std::all_of(text.begin(), text.end(),
                       [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-'; });
}

UpscalerEntry DescribeModule(const Module& module) {
    UpscalerEntry entry;
    entry.Id = module.Name;
    entry.DisplayName = module.DisplayName && *module.DisplayName ? module.DisplayName : module.Name;
    entry.Temporal = module.Flags & kTemporal;
    entry.AntiAliasesAtNative = module.Flags & kAntiAliasesAtNative;
    entry.ReservedFlag = module.Flags & kReserved;
    entry.SharpensItself = module.Flags & kSharpensItself;
    entry.MinScale = std::isfinite(module.MinScale) ? std::clamp(module.MinScale, 0.5f, 1.0f) : 0.5f;
    // The lower limit is the minimum just settled, so the range can't be reversed: 0.8 and 0.6
    // become 0.8 and 0.8.
    entry.MaxScale = std::isfinite(module.MaxScale) ? std::clamp(module.MaxScale, entry.MinScale, 1.0f) : 1;
    return entry;
}

} // namespace

UpscalerModule::~UpscalerModule() {
    // Has to come before dlclose, because the code of Destroy lies in the library.
    if (Instance) Api->Destroy(Instance);
    dlclose(m_Library);
}

std::vector<std::filesystem::path> ListUpscalerModuleFiles(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    // A missing folder simply means no modules.
    if (!std::filesystem::is_directory(folder)) return files;
    for (const std::filesystem::directory_entry& file : std::filesystem::directory_iterator(folder)) {
        std::string extension = file.path().extension().string();
        // tolower is undefined for negative values, which a plain char may have.
        for (char& c : extension) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
        if (file.is_regular_file() && extension == ".dll") files.push_back(file.path());
    }
    // Directory order is unspecified. Sorting fixes the order of the entries, and which of two
    // modules with the same name is kept.
    std::sort(files.begin(), files.end());
    return files;
}

std::unique_ptr<UpscalerModule> LoadUpscalerModule(const std::filesystem::path& path, std::string& message) {
    const std::string file = ToUtf8(path.filename());
    // RTLD_NOW makes missing symbols fail here and not in the middle of a frame; RTLD_LOCAL keeps
    // the module's symbols from later libraries.
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        message = fmt::format("can't load {} (error {})", file, kLoadError);
        return nullptr;
    }
    // The reason is a finished string by the time the library closes, so it may quote the module's
    // own text.
    const auto fail = [&](std::string reason) -> std::unique_ptr<UpscalerModule> {
        message = std::move(reason);
        dlclose(library);
        return nullptr;
    };
    const auto getModule = reinterpret_cast<const Module* (*)(std::uint32_t)>(dlsym(library, kExport));
    if (!getModule) return fail(fmt::format("{} is not an upscaler module (no {} export)", file, kExport));
    const Module* const module = getModule(kVersion);
    if (!module) return fail(fmt::format("{} doesn't support upscaler interface version {}", file, kVersion));
    // Checked before the other fields, whose layout depends on it. A larger Size is accepted.
    if (module->InterfaceVersion != kVersion || module->Size < sizeof(Module))
        return fail(fmt::format("{} is built for upscaler interface version {} (the engine has {}): rebuild it", file,
                                module->InterfaceVersion, kVersion));
    if (!IsValidName(module->Name))
        return fail(fmt::format(
            "{}: invalid name '{}' (lower case letters, digits and '-'; not 'temporal' or 'spatial')", file,
            module->Name ? std::string_view(module->Name, strnlen(module->Name, 2 * kMaxName)) : std::string_view()));
    if (!module->Create || !module->Destroy || !module->Resize || !module->Record)
        return fail(fmt::format("{}: create, destroy, resize and record are required", file));

    // From here the destructor closes the library, so fail must not be called any more.
    auto result = std::make_unique<UpscalerModule>(library, module);
    result->Entry = DescribeModule(*module);
    result->PassName = fmt::format("Upscale ({})", result->Entry.Id);
    return result;
}

} // namespace Engine
