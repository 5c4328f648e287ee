#pragma once

#include "Renderer/FrameStatistics.h"
#include "Renderer/RendererSettings.h"
#include "View/MeshData.h"
#include "View/SceneView.h"
#include "View/TextureData.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Platform {
class Window;
}

namespace Engine {

namespace RHI {
class Device;
}

class UIRenderer;

/// What a renderer is started with.
struct RendererDesc {
    Platform::Window* Window = nullptr;
    std::uint32_t Width = 0, Height = 0; ///< Of the picture; the window shows it scaled.
    bool DebugLayer = false;
    bool GpuDiagnostics = true; ///< Keep the trail that explains a lost device.
    bool VSync = true;
    bool Unattended = false;
    bool Warp = false;   ///< The platform's software adapter, for tests.
    std::string Adapter; ///< Number or part of the name of the adapter to use; empty takes the saved one.
    std::uint32_t PreferredVendor = 0, PreferredDevice = 0;
    std::string PreferredName;

    // Limits that make this machine look like a lesser one.
    bool NoRayTracing = false;
    std::uint8_t FeatureLevel = 0; ///< 0 none, 1 12_0, 2 12_1, 3 12_2.
    std::uint32_t VramBudgetMB = 0;
};

/// One adapter of the machine, as the options menu lists it.
struct GpuAdapterId {
    std::uint64_t Index = 0;
    std::uint32_t Vendor = 0, Device = 0;
    std::string Name, VendorName;
    std::uint64_t DedicatedMemory = 0;
    bool Software = false;
    bool Supported = false; ///< Feature level 12_0.
    bool Current = false;
};

struct PassTiming {
    const char* Name = nullptr;
    float Milliseconds = 0;
};

struct VideoMemory {
    std::uint64_t Usage = 0, Budget = 0; ///< Bytes; both 0 when the adapter doesn't say.
};

/// What a camera feed shows now.
struct CameraFeedPicture {
    std::uint64_t Texture = 0;               ///< For the UI's draw list; 0 for no feed, or when the UI has no room.
    std::uint32_t SceneTexture = kNoTexture; ///< For parts and materials.
    bool Live = false;                       ///< The picture is current.
};

/// Called with each finished frame: 8-bit R, G, B, A rows from the top, `pitch` bytes apart.
using FrameCallback =
    std::function<void(std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels, std::uint32_t pitch)>;

/// Draws scene views into the window. Everything is called on the main thread.
class Renderer {
public:
    class Impl;

    /// Throws when there is no adapter to draw with or a call of it fails.
    explicit Renderer(const RendererDesc& desc);
    ~Renderer();
    Renderer(const Renderer&) = delete;
    Renderer& operator=(const Renderer&) = delete;

    // ---- Frames ----

    void Render(const SceneView& view);
    /// Of the picture; a size without pixels is ignored.
    void Resize(std::uint32_t width, std::uint32_t height);
    RenderSize GetOutputSize() const;
    float GetAspectRatio() const;

    /// Changes count from the next frame on.
    const RendererSettings& GetSettings() const;
    void ApplySettings(const RendererSettings& settings);
    /// Takes the place of the user's cap during a measurement; 0 is uncapped, nothing gives the user's cap back.
    void SetBenchmarkFrameRateCap(std::optional<float> cap);
    /// The cap in force, in frames a second; 0 is none.
    float GetFrameRateCap() const;

    /// Builds every pipeline again from its source. Throws on a mistake in one; the old pipelines then stay.
    bool ReloadShaders();

    /// The display takes no more frames: an unattended run should end.
    bool IsStalled() const;

    // ---- Meshes, materials and textures ----

    MeshHandle CreateMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                          std::string_view name);
    /// The same without waiting: the next frame uploads it.
    MeshHandle QueueMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                         std::string_view name);
    /// A mesh that SkinMesh bends; one skin record a vertex.
    MeshHandle CreateSkinnedMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                 std::span<const MeshSkin> skin, std::string_view name);
    /// Poses a skinned mesh for the next frame: one matrix a joint, from bind pose to mesh space.
    void SkinMesh(MeshHandle mesh, std::span<const DirectX::XMFLOAT4X4> joints);
    /// Coarser versions of a mesh, finest first, at most 7; they are released with it.
    void SetMeshLods(MeshHandle mesh, std::span<const MeshLevel> levels);
    /// Frees the mesh once no frame in flight needs it. The three built-in meshes stay.
    void ReleaseMesh(MeshHandle mesh);
    /// Whether so many more meshes and textures fit beside what the game makes while it runs. Creating one too many
    /// throws.
    bool HasRoomFor(std::size_t meshes, std::size_t textures) const;

    /// The index for GreyboxPart::Material.
    std::int32_t AddMaterial(const MaterialData& material);
    /// Its index is free for the next material; what still names it shows a plain one.
    void ReleaseMaterial(std::int32_t material);

    /// The index for parts, materials, particles and decals; kNoTexture, with a line in the log, for invalid data.
    std::uint32_t CreateTexture(const TextureData& data, std::string_view name);
    std::uint32_t CreateTexture(TextureData&& data, std::string_view name, TextureResidency residency);
    /// The same without waiting: the next frame uploads it.
    std::uint32_t QueueTexture(TextureData&& data, std::string_view name, TextureResidency residency);
    /// Frees the texture once no frame in flight needs it. Its index is free for the next texture.
    void ReleaseTexture(std::uint32_t texture);

    // ---- Other cameras ----

    /// A picture of its own for a further camera, 16 to 2048 pixels wide and high, or as large as the settings say. Ask
    /// for it in SceneView::CameraFeeds. Gives -1 when there are eight already.
    std::int32_t CreateCameraFeed(std::string_view name, RenderSize size = {});
    void ReleaseCameraFeed(std::int32_t feed);
    CameraFeedPicture GetCameraFeed(std::int32_t feed) const;

    // ---- Pictures of frames ----

    /// Saves the next frame as a PNG file.
    void RequestScreenshot(const std::filesystem::path& file, bool includeUi);
    bool IsScreenshotPending() const;
    /// Every frame from the next one on; an empty function ends it.
    void SetFrameCallback(FrameCallback callback, bool includeUi);

    /// Writes the next frame's passes, barriers and memory to a text file, and beside it a ".dot" drawing of them.
    void RequestGraphDump(const std::filesystem::path& file);

    // ---- What the overlay, the options and the reports show ----

    std::vector<GpuAdapterId> ListAdapters() const;
    VideoMemory QueryVideoMemory() const;
    /// GPU time of each pass of the last measured frame.
    std::span<const PassTiming> GpuPassTimings() const;
    const FrameStatistics& GetStatistics() const;
    const MemoryStatistics& GetMemoryStatistics() const;
    /// Whether the display sets the frame rate.
    bool IsVsyncPaced() const;
    bool SupportsTearing() const;
    bool SupportsRayTracing() const;
    bool SupportsHdrOutput() const;

    const RHI::Device& GetDevice() const;
    /// Draws over the picture, and keeps the pictures that the game's UI shows.
    UIRenderer& GetUi();

private:
    std::unique_ptr<Impl> m_Impl;
};

} // namespace Engine
