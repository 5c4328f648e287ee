#pragma once

#include "RHI/Direct3D.h"
#include "Renderer/Upscaler.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// The interface between the engine and an upscaler in a library of its own: "Upscalers" beside the program. It exports
/// MRVT_GetUpscalerModule. Both sides rely on these layouts.
namespace Engine::UpscalerInterface {

inline constexpr std::uint32_t kVersion = 1;
inline constexpr const char* kExport = "MRVT_GetUpscalerModule";

struct CreateArgs {
    std::uint32_t Version = kVersion;
    std::uint32_t Padding = 0;
    ID3D12Device* Device = nullptr;
    void (*Log)(std::int32_t level, const char* text) = nullptr; ///< 0 information, 1 warning, 2 error.
};
static_assert(sizeof(CreateArgs) == 24);

struct FrameResource {
    ID3D12Resource* Resource = nullptr; ///< Null with state and format 0 when absent.
    std::uint32_t State = 0;            ///< D3D12_RESOURCE_STATES during the call.
    std::uint32_t Format = 0;           ///< DXGI_FORMAT.
};

struct FrameRecord {
    std::uint32_t Size = 192;
    std::uint32_t Frame = 0;
    std::uint32_t RenderWidth = 0, RenderHeight = 0;
    std::uint32_t InputWidth = 0, InputHeight = 0; ///< Of the input textures.
    std::uint32_t PreviousRenderWidth = 0, PreviousRenderHeight = 0;
    std::uint32_t OutputWidth = 0, OutputHeight = 0;
    float JitterX = 0, JitterY = 0; ///< Render pixels.
    float Exposure = 1, One = 1;
    float Near = 0, Far = 0, FieldOfView = 0; ///< Vertical, radians.
    float DeltaTime = 0;                      ///< Seconds.
    std::uint32_t ResetHistory = 0;
    float Sharpness = 0;
    FrameResource Color, Depth, NormalDepth, Motion, Particles, ExposureTexture, Output;
};
static_assert(offsetof(FrameRecord, Color) == 80 && sizeof(FrameRecord) == 192);

enum Flags : std::uint32_t { kTemporal = 1, kAntiAliasesAtNative = 2, kReserved = 4, kSharpensItself = 8 };

struct Module {
    std::uint32_t InterfaceVersion, Size;
    const char* Name;
    const char* DisplayName;
    std::uint32_t Flags;
    float MinScale, MaxScale;
    std::uint32_t Unused;
    void* (*Create)(const CreateArgs*);
    void (*Destroy)(void* instance);
    bool (*Resize)(void* instance, std::uint32_t inputWidth, std::uint32_t inputHeight, std::uint32_t outputWidth,
                   std::uint32_t outputHeight);
    void (*Jitter)(void* instance, std::uint32_t frame, float scale, float* x, float* y); ///< Optional.
    bool (*Record)(void* instance, ID3D12GraphicsCommandList4* list, const FrameRecord* frame);
    void (*Reset)(void* instance); ///< Optional.
};
static_assert(offsetof(Module, Create) == 40 && sizeof(Module) == 88);

} // namespace Engine::UpscalerInterface

namespace Engine {

/// A loaded library. Its descriptor lives as long as this.
class UpscalerModule {
public:
    UpscalerModule(void* library, const UpscalerInterface::Module* functions) : m_Library(library), Api(functions) {}
    ~UpscalerModule();
    UpscalerModule(const UpscalerModule&) = delete;
    UpscalerModule& operator=(const UpscalerModule&) = delete;

private:
    void* m_Library = nullptr;

public:
    const UpscalerInterface::Module* Api = nullptr;
    UpscalerEntry Entry;
    std::string PassName;
    void* Instance = nullptr; ///< Destroyed with the module.

    std::uint32_t InputWidth = 0, InputHeight = 0, OutputWidth = 0, OutputHeight = 0; ///< Last told to it.
    std::int64_t LastFrame = -1;                                                      ///< Recorded by it.
    bool Failed = false;                                                              ///< Not used again.
};

/// The folder's ".dll" files, sorted; none without the folder. Throws when reading it fails.
std::vector<std::filesystem::path> ListUpscalerModuleFiles(const std::filesystem::path& folder);

/// Null, with the reason in `message`, for a library that is no usable module.
std::unique_ptr<UpscalerModule> LoadUpscalerModule(const std::filesystem::path& path, std::string& message);

} // namespace Engine
