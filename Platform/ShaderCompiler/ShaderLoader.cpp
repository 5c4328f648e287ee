#include "Platform/ShaderCompiler/GroupRunner.h"
#include "Platform/ShaderCompiler/ShaderCompiler.h"
#include "Platform/ShaderCompiler/Texturing.h"

#include <fmt/format.h>

#include <cstring>
#include <dlfcn.h>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>
#include <unordered_map>

namespace Platform::Shaders {
namespace {

constexpr ShaderServices kServices = {
    .Sample2D = SampleTexture2D,
    .SampleLevel2D = SampleTextureLevel2D,
    .Sample = SampleTexture,
    .Compare = CompareTexture,
    .Gather = GatherTexture,
    .GatherCompare = GatherCompareTexture,
    .QueryLevel = QueryTextureLevel,
    .Fetch = FetchTexels,
    .Fetch2D = FetchTexels2D,
    .Store = StoreTexels,
    .TexelAtomic = ChangeTexels,
    .QuerySize = QueryTextureSize,
    .RunGroup = RunThreadGroup,
    .Barrier = WaitForGroup,
};

/// A shared object that lives in memory only.
class LoadedShader {
public:
    explicit LoadedShader(std::span<const std::byte> bytecode) {
        // The loader takes equal paths for the same object, so the descriptor stays open and keeps its number.
        m_Memory = memfd_create("shader", MFD_CLOEXEC);
        if (m_Memory < 0) return;
        for (std::size_t written = 0; written < bytecode.size();) {
            const ssize_t count = write(m_Memory, bytecode.data() + written, bytecode.size() - written);
            if (count <= 0) return;
            written += std::size_t(count);
        }
        m_Library = dlopen(fmt::format("/proc/self/fd/{}", m_Memory).c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!m_Library) return;
        using Bind = const Program* (*)(const ShaderServices*);
        if (const auto bind = reinterpret_cast<Bind>(dlsym(m_Library, "BindShader"))) m_Program = bind(&kServices);
        if (m_Program && m_Program->AbiVersion != kAbiVersion) m_Program = nullptr;
    }
    ~LoadedShader() {
        if (m_Library) dlclose(m_Library);
        if (m_Memory >= 0) close(m_Memory);
    }
    LoadedShader(const LoadedShader&) = delete;
    LoadedShader& operator=(const LoadedShader&) = delete;

    const Program* Get() const { return m_Program; }

private:
    int m_Memory = -1;
    void* m_Library = nullptr;
    const Program* m_Program = nullptr;
};

} // namespace

std::shared_ptr<const Program> Load(std::span<const std::byte> bytecode) {
    static std::mutex mutex;
    static std::unordered_map<std::string, std::weak_ptr<const Program>> loaded; // by their bytes
    constexpr char kMagic[] = {0x7F, 'E', 'L', 'F'};
    if (bytecode.size() < 64 || std::memcmp(bytecode.data(), kMagic, sizeof kMagic) != 0) return nullptr;

    const std::string key(reinterpret_cast<const char*>(bytecode.data()), bytecode.size());
    const std::lock_guard lock(mutex);
    std::weak_ptr<const Program>& known = loaded[key];
    if (std::shared_ptr<const Program> program = known.lock()) return program;

    const auto shader = std::make_shared<LoadedShader>(bytecode);
    if (!shader->Get()) {
        loaded.erase(key);
        return nullptr;
    }
    std::shared_ptr<const Program> program(shader, shader->Get());
    known = program;
    return program;
}

} // namespace Platform::Shaders
