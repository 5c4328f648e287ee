/*
 * Forwards the public renderer calls to the object behind m_Impl, so callers needn't see its
 * passes and stores. Mesh, texture, material and camera feed calls go to the part that keeps them,
 * and many queries read the shared context. A few methods have logic of their own, such as
 * choosing the frame rate cap, checking for free bindless places and handing over a released
 * feed's image. ApplySettings compares old settings with new ones, so costly follow-up work runs
 * only for what changed.
 */
#include "Renderer/Renderer.h"

#include "Renderer/RendererImpl.h"
#include "Renderer/UIRenderer.h"

#include <algorithm>

namespace Engine {

Renderer::Renderer(const RendererDesc& desc) : m_Impl(std::make_unique<Impl>(desc)) {}
// Defined here, where Impl is a complete type; unique_ptr can't delete it from the header, which
// only declares it.
Renderer::~Renderer() = default;

void Renderer::Render(const SceneView& view) {
    m_Impl->Render(view);
}
void Renderer::Resize(std::uint32_t width, std::uint32_t height) {
    m_Impl->Resize(width, height);
}
RenderSize Renderer::GetOutputSize() const {
    return m_Impl->m_Context.Targets.Output;
}
// Stays positive for sizes without pixels: 1920x1080 gives about 1.78, while 0x0 becomes 0 / 1 and
// is raised to 0.01.
float Renderer::GetAspectRatio() const {
    const RenderSize size = GetOutputSize();
    return std::max(0.01f, static_cast<float>(size.Width) / static_cast<float>(std::max(1u, size.Height)));
}

const RendererSettings& Renderer::GetSettings() const {
    return m_Impl->m_Context.Settings;
}
void Renderer::ApplySettings(const RendererSettings& settings) {
    m_Impl->ApplySettings(settings);
}
void Renderer::SetBenchmarkFrameRateCap(std::optional<float> cap) {
    m_Impl->m_BenchmarkCap = cap;
}
// An empty m_BenchmarkCap falls back to the settings, but a held 0 counts as a value: with a user
// cap of 60 and a benchmark cap of 0, the result is 0.
float Renderer::GetFrameRateCap() const {
    return m_Impl->m_BenchmarkCap.value_or(m_Impl->m_Context.Settings.FrameRateCap);
}
bool Renderer::ReloadShaders() {
    return m_Impl->ReloadShaders();
}
bool Renderer::IsStalled() const {
    return m_Impl->m_PresentWatch.IsStalled();
}

// The empty span stands for no skin. The last argument is what sets this apart from QueueMesh:
// false here, true there.
MeshHandle Renderer::CreateMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                std::string_view name) {
    return m_Impl->m_MeshStore.Create(vertices, indices, {}, name, false);
}
MeshHandle Renderer::QueueMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                               std::string_view name) {
    return m_Impl->m_MeshStore.Create(vertices, indices, {}, name, true);
}
MeshHandle Renderer::CreateSkinnedMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                       std::span<const MeshSkin> skin, std::string_view name) {
    return m_Impl->m_MeshStore.Create(vertices, indices, skin, name, false);
}
void Renderer::SkinMesh(MeshHandle mesh, std::span<const DirectX::XMFLOAT4X4> joints) {
    m_Impl->m_MeshStore.Skin(mesh, joints);
}
void Renderer::SetMeshLods(MeshHandle mesh, std::span<const MeshLevel> levels) {
    m_Impl->m_MeshStore.SetLods(mesh, levels);
}
void Renderer::ReleaseMesh(MeshHandle mesh) {
    m_Impl->m_MeshStore.Release(mesh);
}
bool Renderer::HasRoomFor(std::size_t meshes, std::size_t textures) const {
    constexpr std::size_t kForPlay = 2048; // all machines with their guns, cabins and screens take 1,400
    // Models stay when the map changes: a large one leaves room for those of the game's own maps.
    constexpr std::size_t kForMaps = 1536;
    const std::size_t places = 2 * meshes + textures;
    // A mesh counts as two places, a texture as one. 100 meshes and 300 textures make 500, so 500
    // + 500 + 2048 = 3048 must be free. The middle margin stops growing at 1536: 2500 places need
    // 6084.
    return places + std::min(places, kForMaps) + kForPlay <= m_Impl->m_Context.Bindless.CountFree();
}

std::int32_t Renderer::CreateCameraFeed(std::string_view name, RenderSize size) {
    return m_Impl->m_CameraFeeds.Create(name, size);
}
// Release gives the feed's state back by value. If it has an image descriptor, texture and
// descriptor go to the UI together; otherwise the texture stays in the local and ends with it.
void Renderer::ReleaseCameraFeed(std::int32_t feed) {
    CameraFeedState::Feed released = m_Impl->m_CameraFeeds.Release(feed);
    if (released.Image.Cpu.ptr) m_Impl->m_Ui->Retire(std::move(released.Texture), released.Image);
}
CameraFeedPicture Renderer::GetCameraFeed(std::int32_t feed) const {
    return m_Impl->m_CameraFeeds.GetPicture(feed);
}

std::int32_t Renderer::AddMaterial(const MaterialData& material) {
    return m_Impl->m_Context.Materials.Add(material);
}
void Renderer::ReleaseMaterial(std::int32_t material) {
    m_Impl->m_Context.Materials.Release(material);
}

std::uint32_t Renderer::CreateTexture(const TextureData& data, std::string_view name) {
    return m_Impl->m_TextureStore.Create(data, name, false);
}
// Passes the data on as an rvalue, so the store can take it over without a copy. QueueTexture does
// the same and differs only in the last argument.
std::uint32_t Renderer::CreateTexture(TextureData&& data, std::string_view name, TextureResidency residency) {
    return m_Impl->m_TextureStore.Create(std::move(data), name, residency, false);
}
std::uint32_t Renderer::QueueTexture(TextureData&& data, std::string_view name, TextureResidency residency) {
    return m_Impl->m_TextureStore.Create(std::move(data), name, residency, true);
}
void Renderer::ReleaseTexture(std::uint32_t texture) {
    m_Impl->m_TextureStore.Release(texture);
}

void Renderer::RequestScreenshot(const std::filesystem::path& file, bool includeUi) {
    m_Impl->m_Capture.Request(file, includeUi);
}
bool Renderer::IsScreenshotPending() const {
    return m_Impl->m_Capture.IsRequested();
}
void Renderer::SetFrameCallback(FrameCallback callback, bool includeUi) {
    m_Impl->m_Capture.SetCallback(std::move(callback), includeUi);
}

void Renderer::RequestGraphDump(const std::filesystem::path& file) {
    m_Impl->m_Graph.RequestDump(file);
}

std::vector<GpuAdapterId> Renderer::ListAdapters() const {
    std::vector<GpuAdapterId> adapters;
    for (const RHI::AdapterInfo& info : m_Impl->m_Context.Gpu->GetAdapters()) {
        GpuAdapterId& adapter = adapters.emplace_back();
        adapter.Index = info.Index;
        adapter.Vendor = info.VendorId;
        adapter.Device = info.DeviceId;
        adapter.Name = info.Name;
        adapter.VendorName = RHI::VendorName(info.VendorId);
        adapter.DedicatedMemory = info.DedicatedVideoMemory;
        adapter.Software = info.Software;
        adapter.Supported = info.FeatureLevel12;
        // Matched by the adapter's own index, not by its place in this list.
        adapter.Current = m_Impl->m_Context.Gpu->GetAdapterIndex() == info.Index;
    }
    return adapters;
}

VideoMemory Renderer::QueryVideoMemory() const {
    return m_Impl->m_Context.QueryVideoMemory();
}
std::span<const PassTiming> Renderer::GpuPassTimings() const {
    return m_Impl->m_Context.Timer.Passes;
}
const FrameStatistics& Renderer::GetStatistics() const {
    return m_Impl->m_Context.Statistics;
}
const MemoryStatistics& Renderer::GetMemoryStatistics() const {
    return m_Impl->m_Context.Memory;
}
bool Renderer::IsVsyncPaced() const {
    return m_Impl->IsVsyncPaced();
}
bool Renderer::SupportsTearing() const {
    return m_Impl->m_Context.SwapChain->AllowsTearing();
}
bool Renderer::SupportsRayTracing() const {
    return m_Impl->m_Context.RayTracing;
}
// True when any display reports HDR, even if the window is on another one; false for an empty
// list.
bool Renderer::SupportsHdrOutput() const {
    const std::vector<RHI::DisplayInfo>& displays = m_Impl->m_Context.Gpu->GetInfo().Displays;
    return std::any_of(displays.begin(), displays.end(), [](const RHI::DisplayInfo& display) { return display.Hdr; });
}
UIRenderer& Renderer::GetUi() {
    return *m_Impl->m_Ui;
}

const RHI::Device& Renderer::GetDevice() const {
    return *m_Impl->m_Context.Gpu;
}

void Renderer::Impl::ApplySettings(const RendererSettings& settings) {
    // Copied before the assignment below overwrites them, as the later comparisons need the old
    // values.
    const TextureSettings textures = m_Context.Settings.Textures;
    const bool hdrOutput = m_Context.Settings.Post.HdrOutput;
    m_Context.Settings = settings;
    // The stored scale is held between half and full, so 0.3 becomes 0.5. No target is resized
    // here; UpdateRenderSize does that.
    m_Context.Settings.Post.RenderScale = std::clamp(settings.Post.RenderScale, 0.5f, 1.0f);
    if (settings.Post.HdrOutput != hdrOutput) ApplyOutputMode();
    if (settings.Textures == textures) return;
    // With the option off, the cap goes back to 1, so no earlier reduction stays behind.
    if (!settings.Textures.BudgetRenderScale) m_Context.Budget.RenderScaleCap = 1;
    // A change of streaming or pool size updates the budget within this call; other texture
    // settings don't.
    if (settings.Textures.Streaming != textures.Streaming || settings.Textures.PoolBytes != textures.PoolBytes)
        m_MemoryBudget.Update(SecondsSinceStart());
}

} // namespace Engine
