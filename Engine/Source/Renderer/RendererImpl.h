#pragma once

#include "RHI/AccelerationStructure.h"
#include "RHI/CommandQueue.h"
#include "RHI/Device.h"
#include "RHI/SwapChain.h"
#include "Renderer/AmbientOcclusion.h"
#include "Renderer/BindlessTable.h"
#include "Renderer/CameraFeedState.h"
#include "Renderer/Culling.h"
#include "Renderer/DecalGrid.h"
#include "Renderer/DynamicResolution.h"
#include "Renderer/FrameConstants.h"
#include "Renderer/IrradianceProbes.h"
#include "Renderer/LensPass.h"
#include "Renderer/LocalShadows.h"
#include "Renderer/MeshTable.h"
#include "Renderer/Occlusion.h"
#include "Renderer/PostProcess.h"
#include "Renderer/PresentWatch.h"
#include "Renderer/ReflectionProbes.h"
#include "Renderer/RenderGraph.h"
#include "Renderer/Renderer.h"
#include "Renderer/Ssr.h"
#include "Renderer/SunShadows.h"
#include "Renderer/Targets.h"
#include "Renderer/TextureTable.h"
#include "Renderer/UploadBuffer.h"

#include <array>
#include <chrono>
#include <memory>

namespace Engine {

class PipelineQueue;
struct GraphicsPipelineDesc;
class UIRenderer;
struct SurfaceRecord;

/// Everything behind the renderer's facade. One file defines each group of operations:
///
///   RendererStart     start-up and shutdown          Frame          a frame from its start to its end
///   RenderTargets     targets and sizes              FrameSetup     camera, constants and lights of a frame
///   Pipelines         root signatures and pipelines  FramePasses    the order of the passes
///   GraphExecution    running the graph, bindings    Draws          the G-buffer pass
///   Meshes, Skinning, Textures, TextureStreaming, Instances, CullScene, Particles, Decals, Denoise, Capture
///
/// A pass is a file of its own with up to three operations, called from FrameSetup and FramePasses at its place:
/// Create...Pipelines, Prepare... (fills its part of the frame constants) and Add...Passes (declares it in the graph).
class Renderer::Impl {
public:
    using Target = Engine::Target;
    using RetireList = RHI::RetireList;
    static constexpr std::uint32_t kFramesInFlight = RHI::kFramesInFlight;
    static constexpr std::uint32_t kMaxTimestamps = 64;
    static constexpr std::uint32_t kMaxDrawLists = 8;
    static constexpr std::uint32_t kRingDescriptors = 2048; ///< A frame's part of the pass descriptor ring.
    static constexpr std::uint32_t kPassReads = 12, kPassWrites = 5;

    /// What belongs to one of the frames that the GPU may still be working on.
    struct FrameContext {
        std::uint32_t Index = 0;
        ComPtr<ID3D12CommandAllocator> CommandAllocator, PostAllocator;
        std::array<ComPtr<ID3D12CommandAllocator>, kMaxDrawLists> DrawAllocators;
        std::uint64_t FenceValue = 0;
        ComPtr<ID3D12Resource> ConstantBuffer;
        std::byte* ConstantBufferMapped = nullptr;
        UploadBuffer Instances, Particles, Decals, SkinPalette;
        std::uint32_t ParticleSlot = 0, DecalSlot = 0; ///< Their places in the bindless table.
        RetireList Retire;                             ///< Released when the GPU has finished the frame.
        std::vector<std::uint32_t> RetiredSlots;       ///< Places of the bindless table, likewise.
        std::array<const char*, kMaxTimestamps> TimestampNames{};
        std::uint32_t TimestampCount = 0;
        ComPtr<ID3D12Resource> ExposureReadback, CausticReadback;
        bool HasExposure = false, HasCaustics = false;
        UploadBuffer Lens;
        std::uint64_t LensUsed = 0; ///< Bytes of this frame.
        std::uint32_t LensUploads = 0;
    };

    struct TargetRecord {
        ComPtr<ID3D12Resource> Owned;       ///< Of persistent targets.
        ID3D12Resource* Resource = nullptr; ///< What the views show: for others the graph's texture of this frame.
        D3D12_RESOURCE_STATES State = D3D12_RESOURCE_STATE_COMMON;
        D3D12_CPU_DESCRIPTOR_HANDLE Rtv{}, Srv{}, Uav{};
        std::uint32_t Width = 0, Height = 0;
        std::uint64_t Size = 0;
        std::uint32_t Graph = RenderGraph::kNone; ///< This frame's graph resource.
    };

    /// One mesh to draw into the G-buffer.
    struct CameraDraw {
        DirectX::XMFLOAT3 Center;
        std::uint32_t Item = 0;
        DirectX::XMFLOAT3 Extent;
        std::uint32_t Mesh = 0;
        std::uint32_t Fade = 0;  ///< 0 solid, else the level as the shaders take it.
        std::uint32_t Flags = 0; ///< Of ItemFlag.
        std::uint64_t SortKey = 0;
    };
    static_assert(sizeof(CameraDraw) == 48);

    enum ItemFlag : std::uint32_t { kItemAlphaTested = 1, kItemDoubleSided = 2, kItemSkinned = 4 };

    /// The 32 root constants of a draw.
    struct DrawConstants {
        DirectX::XMFLOAT4X4 World; ///< Transposed.
        DirectX::XMFLOAT4 PreviousWorld[3];
        std::uint32_t Item = 0, Fade = 0, Value = 0, Unused = 0;
    };
    static_assert(sizeof(DrawConstants) == 128);

    /// The frame's camera, as passes need it beside the constants.
    struct FrameView {
        DirectX::XMFLOAT4X4 ViewProjection; ///< Without jitter, with ordinary depth: for frustums.
        float Near = 0.1f, Far = 1000, FieldOfView = 1;
        float DeltaTime = 0;
        bool HistoryReset = false;
        std::vector<const Light*> Lights; ///< At most 128, in the order of the constants.
    };

    explicit Impl(const RendererDesc& desc);
    ~Impl();

    // ---- What the facade calls ----

    void Render(const SceneView& view);
    void Resize(std::uint32_t width, std::uint32_t height);
    bool ReloadShaders();
    void ApplySettings(const RendererSettings& settings);
    VideoMemory QueryVideoMemory() const;
    bool IsVsyncPaced() const;

    MeshHandle CreateMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                          std::span<const MeshSkin> skin, std::string_view name, bool queued);
    void SkinMesh(MeshHandle mesh, std::span<const DirectX::XMFLOAT4X4> joints);
    void SetMeshLods(MeshHandle mesh, std::span<const MeshLevel> levels);
    void ReleaseMesh(MeshHandle mesh);
    std::int32_t AddMaterial(const MaterialData& material);
    void ReleaseMaterial(std::int32_t material);
    std::uint32_t CreateTexture(const TextureData& data, std::string_view name, bool queued);
    std::uint32_t CreateTexture(TextureData&& data, std::string_view name, TextureResidency residency, bool queued);
    void ReleaseTexture(std::uint32_t texture);

    // ---- What passes call ----

    ID3D12Device5* Device() const { return m_Device->Get(); }
    /// Records on the upload list, runs it and waits for it.
    void RunUpload(const std::function<void(ID3D12GraphicsCommandList4*)>& record);
    void WaitForGpu() { m_Queue->Flush(); }

    /// The heap that shaders see, unless it is the one already bound.
    void BindHeap(ID3D12DescriptorHeap* heap);
    /// Everything that mesh draws read: frame constants, surfaces, the bindless table, the ray-traced scene.
    void BindMainRootSignature(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    /// The same for compute passes. `table` is the first of three neighbours in the bindless table: what the pass reads
    /// at t2, and what it writes at u0 and u1.
    void BindMainCompute(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t table);
    /// The pass root signature with the frame constants, for compute passes or full-screen triangles.
    void BindPassRootSignature(bool compute, const FrameContext& frame);
    /// Views for t0.. and u0.. of the pass root signature; what is missing or empty reads as nothing.
    void BindPassDescriptors(bool compute, std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> reads,
                             std::span<const D3D12_CPU_DESCRIPTOR_HANDLE> writes);
    void BindTargets(bool compute, std::span<const Target> reads, std::span<const Target> writes);
    /// The viewport and the scissor rectangle, which it gives back.
    D3D12_RECT SetViewport(ID3D12GraphicsCommandList4* list, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                           std::uint32_t height);

    TargetRecord& GetTarget(Target target) { return m_Targets[static_cast<std::uint32_t>(target)]; }
    std::uint32_t GraphOf(Target target) {
        return target == Target::None ? RenderGraph::kNone : GetTarget(target).Graph;
    }
    /// This frame's normals and depths; last frame's are in the other one.
    Target CurrentNormalDepth() const { return Target::NormalDepth0 + (m_FrameNumber & 1); }

    /// A barrier that the graph doesn't know of, for what a pass uses in several ways.
    static void ChangeState(ID3D12GraphicsCommandList4* list, ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                            D3D12_RESOURCE_STATES after,
                            std::uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
    static void ChangeState(ID3D12GraphicsCommandList4* list, DepthMap& map, D3D12_RESOURCE_STATES state);

    void FillDrawConstants(const SceneView& view, const CameraDraw& draw, DrawConstants& constants) const;
    /// Writes a GPU timestamp; the time since the last one is shown under this name.
    void WriteTimestamp(const char* name);
    /// Milliseconds of a pass in the frame that was read back last; -1 when it didn't run.
    float TimeOfPass(std::string_view name) const;

    // Where the frame is drawn at its own size and shown at another.
    RenderSize m_OutputSize, m_AllocatedSize, m_RenderSize, m_PreviousRenderSize;

private:
    friend class Renderer;

    // RendererStart.cpp
    void CreateFrameContexts();
    void CreateCommandLists();
    void CreateDescriptorHeaps();
    void CreateQueriesAndReadbacks();
    void RegisterBudgetNotification();

    // RenderTargets.cpp
    void CreateRenderTargets();
    void CreateTarget(Target target);
    void RefreshViews(Target target);
    RenderSize SizeOf(const TargetInfo& info) const;
    void UpdateRenderSize();

    // Pipelines.cpp
    void CreateAllPipelines(PipelineQueue& queue);
    void CreatePipelines(PipelineQueue& queue);
    void CreateMeshPipelines(PipelineQueue& queue, const char* vertexTarget, const char* pixelTarget, bool rayTracing);
    void CreatePassPipelines(PipelineQueue& queue);

    // Frame.cpp
    FrameContext& BeginFrame();
    void ReadTimings(FrameContext& frame);
    void BeginRecording(FrameContext& frame, const RendererDetail::FrameConstants& constants);
    void Submit(FrameContext& frame);
    void KeepHistory(const SceneView& view, const RendererDetail::FrameConstants& constants);
    void Present();

    // FrameSetup.cpp
    void SetUpView(const SceneView& view);
    void FillFrameConstants(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void FillPostConstants(RendererDetail::FrameConstants& constants) const;
    void PreparePasses(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);

    // FramePasses.cpp
    void DeclareResources();
    void DeclarePasses(const SceneView& view, FrameContext& frame);
    void AddGBufferPass(const SceneView& view, FrameContext& frame);
    void AddParticlePass(const SceneView& view, FrameContext& frame);
    void AddCompositePass(FrameContext& frame, Target irradiance, Target reflection);
    void AddFinalPasses(FrameContext& frame);

    // UiPasses.cpp
    void AddUiPasses(FrameContext& frame, Target target);

    // GraphExecution.cpp
    void ExecuteGraph(FrameContext& frame);
    void ReportTargetMemory();
    void DumpGraph();

    // Draws.cpp
    void RecordGBuffer(const SceneView& view, FrameContext& frame);
    void RecordDrawJob(const SceneView& view, FrameContext& frame, std::size_t job, std::size_t jobs);
    void BindGBuffer(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void RecordDraws(ID3D12GraphicsCommandList4* list, const SceneView& view, std::size_t first, std::size_t last);
    std::size_t DrawJobCount() const;

    // CullScene.cpp
    struct LodState {
        std::uint8_t Level = 0, Previous = 0;
        bool Known = false;
        double FadeEnd = 0;
        std::uint32_t Frame = 0; ///< The last one that looked at the item.
    };
    struct CullJob {
        std::vector<CameraDraw> Draws;
        std::uint32_t Candidates = 0, Passed = 0, LowerLod = 0, Fading = 0;
        std::uint64_t Triangles = 0;
    };
    float PixelsPerMetre(const SceneView& view) const;
    void CullScene(const SceneView& view);
    void CullStaticItems(const SceneView& view, std::uint32_t first, std::uint32_t count,
                         const RendererDetail::Frustum& frustum);
    void RefreshStaticLods(const SceneView& view);
    template <typename Cull>
    void RunCullJobs(std::uint32_t count, const Cull& cull);
    void CullItem(const SceneView& view, std::uint32_t item, const RendererDetail::Bounds& box, bool visible,
                  CullJob& job);
    void ChooseLod(const MeshEntry& mesh, LodState& state, float scale) const;
    std::uint32_t ItemFlags(const GreyboxPart& item) const;
    const MaterialData* MaterialOf(const GreyboxPart& item) const; ///< Null without one.
    bool IsSeeThrough(const GreyboxPart& item) const;

    // Instances.cpp, Particles.cpp, Decals.cpp
    void BuildInstances(const SceneView& view, FrameContext& frame);
    SurfaceRecord DescribeSurface(const GreyboxPart& item) const;
    void BuildRayTracingScene(const SceneView& view, FrameContext& frame, ID3D12GraphicsCommandList4* list);
    std::uint32_t UploadParticles(const SceneView& view, FrameContext& frame);
    void DrawParticles(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    std::uint32_t UploadDecals(const SceneView& view, FrameContext& frame);

    // Meshes.cpp, Skinning.cpp
    void CreateBuiltinMeshes();
    MeshUpload CreateMeshBuffers(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                 std::span<const MeshSkin> skin, std::string_view name);
    static RHI::BlasGeometry GeometryOf(const MeshEntry& mesh);
    void RecordMeshUpload(ID3D12GraphicsCommandList4* list, MeshEntry& mesh, ID3D12Resource* staging,
                          ComPtr<ID3D12Resource>& scratch);
    void UploadQueuedMeshes(FrameContext& frame);
    void CollectRetiredMeshes();
    void CreateSkinningPipeline(PipelineQueue& queue);
    void RecordSkinning(FrameContext& frame);
    void RefitSkinnedMeshes();

    // Textures.cpp, TextureStreaming.cpp
    TextureEntry CreateTextureResource(const TextureData& data, std::string_view name, std::uint32_t firstLevel,
                                       std::uint32_t uploadedLevels, TextureUpload& upload);
    void RecordTextureUpload(ID3D12GraphicsCommandList4* list, ID3D12Resource* texture, const TextureUpload& upload);
    std::uint32_t UploadNewTexture(TextureEntry&& texture, TextureUpload&& upload, bool queued);
    void UploadQueuedTextures(FrameContext& frame);
    void UpdateVramBudget(double now);
    void BudgetTextures();
    void CapRenderScale(double now);
    void WarnOverBudget(double now);
    void UpdateMemoryStatistics();
    void StreamTextures(const SceneView& view, FrameContext& frame);
    void NoteItemTextures(const SceneView& view);
    void NoteTextureUse(std::uint32_t texture, float levelOffset, float coverage);
    std::uint64_t ChangeResidentLevels(FrameContext& frame, std::uint32_t texture, std::uint32_t firstLevel);

    // Caustics.cpp
    void CreateCausticPipelines(PipelineQueue& queue);
    void AddCausticPasses(const SceneView& view, FrameContext& frame);
    void BindCausticPass(FrameContext& frame, ID3D12GraphicsCommandList4* list, ID3D12PipelineState* pipeline);
    void ReadCaustics(FrameContext& frame);

    // Denoise.cpp
    bool NeedsDenoising() const;
    std::pair<Target, Target> AddDenoisePasses(FrameContext& frame, bool reset);
    void AddDenoisePass(FrameContext& frame, const char* name, ID3D12PipelineState* pipeline, bool reset,
                        std::vector<Target> reads, std::vector<Target> writes);

    // SunShadows.cpp
    GraphicsPipelineDesc ShadowPipelineDesc(const char* name, const char* vertexEntry) const;
    void CreateShadowPipelines(PipelineQueue& queue);
    void PrepareShadowCascades(const SceneView& view, RendererDetail::FrameConstants& constants);
    void CreateShadowTexture(std::uint32_t resolution, std::uint32_t count);
    void AddShadowPasses(FrameContext& frame, const SceneView& view);
    void RecordShadowMap(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                         std::uint32_t cascade);
    void CollectShadowCasters(const SceneView& view);
    void CollectCascadeCasters(const SceneView& view, const RendererDetail::Frustum& planes,
                               const DirectX::XMFLOAT3& center, float texelSize,
                               std::vector<ShadowCaster>& casters) const;
    void DrawShadowCasters(ID3D12GraphicsCommandList4* list, const SceneView& view,
                           std::span<const ShadowCaster> casters, ID3D12PipelineState* plain,
                           ID3D12PipelineState* clipped) const;

    // LocalShadows.cpp
    void CreateLocalShadowPipelines(PipelineQueue& queue);
    void PrepareLocalShadows(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void CreateLocalShadowAtlas(std::uint32_t side);
    void CollectMovingBoxes(const SceneView& view);
    void RateShadowLights(const SceneView& view);
    void WriteShadowRecords(FrameContext& frame, RendererDetail::FrameConstants& constants);
    void AddLocalShadowPass(FrameContext& frame, const SceneView& view);
    void RecordShadowTile(ID3D12GraphicsCommandList4* list, const SceneView& view, const LocalShadows::TileDraw& draw);

    // Occlusion.cpp, OcclusionPasses.cpp
    void CreateOcclusionPipelines(PipelineQueue& queue);
    ComPtr<ID3D12Resource> CreateOcclusionBuffer(std::uint64_t size, bool written, const char* name) const;
    void CreateOcclusionBuffers();
    void CreateHiZPyramid(std::uint32_t width, std::uint32_t height);
    bool IsOcclusionWorthwhile() const;
    bool PrepareOcclusion(const SceneView& view, FrameContext& frame);
    void GrowOcclusionBuffers(const SceneView& view, FrameContext& frame);
    void FillOcclusionUpload(const SceneView& view, const FrameContext& frame);
    void AddOcclusionPasses(FrameContext& frame, const SceneView& view);
    void BindOcclusion(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void DispatchOcclusionLists(ID3D12GraphicsCommandList4* list, std::uint32_t pass);
    void BuildHiZ(ID3D12GraphicsCommandList4* list);
    void DrawOcclusionBatch(ID3D12GraphicsCommandList4* list, std::uint32_t index, std::uint32_t batch);
    void DrawOcclusionDepth(ID3D12GraphicsCommandList4* list, std::uint32_t index);
    void DrawOcclusionLists(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame);
    void AddOcclusionReadbackPass(FrameContext& frame);
    void CheckOcclusion(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame);
    void ReadOcclusionResults(std::uint32_t frameSlot);
    void ReportOcclusionCheck(const std::vector<OcclusionState::CheckRecord>& records, const std::uint64_t* samples);

    // AmbientOcclusion.cpp
    void CreateSsaoPipelines(PipelineQueue& queue);
    RendererDetail::SsaoLayout SsaoTargetLayout() const;
    void PrepareSsao(const SceneView& view, RendererDetail::FrameConstants& constants);
    void AddSsaoPasses(FrameContext& frame, std::uint32_t depth);

    // ProbeCaptures.cpp
    void FillCaptureView(RendererDetail::FrameConstants& constants, const DirectX::XMFLOAT3& position,
                         std::uint32_t size) const;
    void FillCaptureLights(const SceneView& view, const DirectX::XMFLOAT3& from,
                           RendererDetail::FrameConstants& constants) const;
    void FitProbeShadow(const SceneView& view, const DirectX::XMFLOAT3& center, float radius,
                        std::uint32_t filterSamples, std::uint32_t mapSlot, ProbeShadow& shadow,
                        RendererDetail::FrameConstants& constants) const;
    ProbeItems CollectProbeItems(const SceneView& view) const;
    void CollectProbeCasters(const ProbeItems& items, ProbeShadow& shadow) const;
    void RecordProbeShadow(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeShadow& shadow,
                           DepthMap& map, D3D12_CPU_DESCRIPTOR_HANDLE dsv);
    void DrawProbeItem(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeItem& item,
                       std::uint32_t value) const;

    // IrradianceProbes.cpp, IrradianceCaptures.cpp
    bool HasIrradianceProbes() const;
    void PrepareIrradianceProbes(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void PlaceIrradianceVolumes(const SceneView& view);
    bool TryAddCapture(std::uint32_t volume, std::uint32_t probe);
    void ChooseIrradianceCaptures();
    void CommitIrradianceCaptures();
    void PrepareIrradianceCaptures(const SceneView& view, FrameContext& frame,
                                   const RendererDetail::FrameConstants& constants);
    void ListIrradianceVolumes();
    void ReportIrradianceProbeCaptures(std::uint32_t frameSlot);
    void CreateIrradiancePipelines(PipelineQueue& queue);
    void CreateIrradianceResources(std::uint32_t capacity);
    void CreateIrradianceTargets();
    void AddIrradianceVolume(const RendererDetail::VolumeLayout& layout);
    void RemoveIrradianceVolume(std::size_t index);
    void AddIrradianceProbeMoves();
    void AddIrradianceProbePasses(FrameContext& frame, const SceneView& view);
    void CollectIrradianceItems(const SceneView& view);
    void RecordIrradianceFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view);
    void ProjectIrradiance(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void ResolveIrradianceVolumes(ID3D12GraphicsCommandList4* list);

    // ReflectionProbes.cpp, ReflectionProbeCaptures.cpp
    bool HasTracedReflections() const;
    bool IsSceneChanging() const;
    void PrepareReflectionProbes(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void PrepareProbeCapture(const SceneView& view, FrameContext& frame,
                             const RendererDetail::ReflectionProbePlanner::Capture& planned,
                             const RendererDetail::FrameConstants& constants);
    void FitReflectionProbes();
    void ReportReflectionProbeCaptures(std::uint32_t frameSlot);
    GraphicsPipelineDesc CapturePipelineDesc(const char* name, const char* file) const;
    void CreateReflectionProbePipelines(PipelineQueue& queue);
    void CreateReflectionProbeResources(std::uint32_t size, std::uint32_t count);
    void CreateReflectionProbeViews();
    void AddReflectionProbePasses(FrameContext& frame, const SceneView& view);
    void CollectCaptureItems(const ProbeItems& items, ReflectionProbes::Capture& capture);
    void RecordProbeFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                          std::uint32_t index);
    void FilterProbe(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t index);

    // CameraFeedPasses.cpp
    std::int32_t CreateCameraFeed(std::string_view name);
    void ReleaseCameraFeed(std::int32_t feed);
    CameraFeedPicture GetCameraFeed(std::int32_t feed) const;
    void CreateCameraFeedTargets();
    void CreateCameraFeedTexture(std::uint32_t index);
    void CreateCameraFeedPipelines(PipelineQueue& queue);
    void PrepareCameraFeeds(const SceneView& view, FrameContext& frame,
                            const RendererDetail::FrameConstants& constants);
    void WriteCameraFeedConstants(const SceneView& view, FrameContext& frame,
                                  const RendererDetail::FrameConstants& constants, std::uint32_t index);
    ProbeItems CollectFeedItems(const SceneView& view) const;
    void AddCameraFeedPasses(FrameContext& frame, const SceneView& view);
    void RecordCameraFeed(ID3D12GraphicsCommandList4* list, FrameContext& frame, const SceneView& view,
                          std::uint32_t index);
    void ResolveCameraFeed(ID3D12GraphicsCommandList4* list, FrameContext& frame, std::uint32_t feed,
                           D3D12_CPU_DESCRIPTOR_HANDLE picture, float exposure, std::uint32_t mode);

    // Ssr.cpp
    void CreateSsrPipelines(PipelineQueue& queue);
    RendererDetail::SsrLayout SsrTargetLayout() const;
    void CreateSsrPyramid();
    void PrepareSsr(RendererDetail::FrameConstants& constants);
    void AddSsrPasses(FrameContext& frame);
    void RecordSsrPyramid(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void RecordSsrApply(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void AddSsrColorPass(FrameContext& frame);

    // DynamicResolution.cpp
    float RenderScale() const;
    void UpdateDynamicResolution(std::uint32_t frameSlot, float gpuMilliseconds, bool cameraCut, bool uploads);
    void ApplyOutputMode();

    // UpscalePasses.cpp
    void LoadUpscalerModules();
    void AddUpscalerModule(const std::filesystem::path& file);
    void ChooseUpscaler(bool postEnabled);
    DirectX::XMFLOAT2 UpscalerJitter(std::uint32_t frame) const; ///< Pixels.
    Target AddUpscalePasses(FrameContext& frame);
    bool AddModuleUpscalePass(std::uint32_t index, Target normalDepth, std::uint32_t depth, bool particles,
                              bool cameraCut, Target output);
    UpscalerInterface::FrameRecord DescribeModuleFrame(Target normalDepth, Target particles, bool cameraCut, bool reset,
                                                       Target output);

    // LensPass.cpp
    D3D12_CPU_DESCRIPTOR_HANDLE CreateLensResources(FrameContext& frame, const LensLayers& layers, std::uint32_t width,
                                                    std::uint32_t height, float exposure);
    void RecordLensPass(FrameContext& frame, D3D12_CPU_DESCRIPTOR_HANDLE lens, D3D12_CPU_DESCRIPTOR_HANDLE source,
                        D3D12_CPU_DESCRIPTOR_HANDLE destination, D3D12_CPU_DESCRIPTOR_HANDLE exposure,
                        std::uint32_t width, std::uint32_t height);
    bool AddMainLensPass(FrameContext& frame, Target source);

    // PostProcess.cpp
    struct PostPass {
        const char* Name = nullptr;
        ID3D12PipelineState* Pipeline = nullptr;
        std::vector<Target> Reads;
        std::vector<Target> Writes; ///< Empty: a picture of its own, as large as the output.
        std::array<std::uint32_t, 4> Constants{};
        std::uint32_t Columns = 0, Rows = 0; ///< Thread groups; 0 for as many as the first written target needs.
        bool KeepsWritten = false;           ///< What it writes holds something that it reads.
        std::uint32_t Flags = RenderGraph::Timed;
    };
    void CreatePostPipelines(PipelineQueue& queue);
    Target AddPostPass(FrameContext& frame, PostPass pass);
    void AddExposurePasses(FrameContext& frame, Target measured);
    Target AddBloomPasses(FrameContext& frame, Target source);
    /// What the final pass puts together; None where a pass didn't run.
    struct PostResult {
        Target Picture = Target::SceneColor;
        Target Bloom = Target::None, Grading = Target::None;
    };
    PostResult AddPostPasses(FrameContext& frame);
    void RecordFinalPass(FrameContext& frame, const PostResult& post, Target ui);

    // Capture.cpp
    struct Readback {
        ComPtr<ID3D12Resource> Buffer;
        D3D12_PLACED_SUBRESOURCE_FOOTPRINT Footprint;
        std::uint64_t Capacity = 0;
        bool Pending = false; ///< The frame being recorded copies into it.
    };
    void AddCapturePasses(bool withUi);
    void DropCaptures();
    void CopyToReadback(ID3D12GraphicsCommandList4* list, Readback& readback, const char* name);
    void DeliverScreenshot();
    void DeliverVideoFrame();
    void AddExposureReadback(FrameContext& frame);
    void ReadExposure(FrameContext& frame);

    RendererDesc m_Desc;
    RendererSettings m_Settings;
    std::optional<float> m_BenchmarkCap;

    std::unique_ptr<RHI::Device> m_Device;
    std::unique_ptr<RHI::CommandQueue> m_Queue;
    std::unique_ptr<RHI::SwapChain> m_SwapChain;

    std::array<FrameContext, kFramesInFlight> m_Frames;
    FrameContext* m_CurrentFrame = nullptr;
    ComPtr<ID3D12GraphicsCommandList4> m_CommandList, m_PostCommandList; ///< Swapped when draws record in parallel.
    std::array<ComPtr<ID3D12GraphicsCommandList4>, kMaxDrawLists> m_DrawLists;
    std::vector<ID3D12CommandList*> m_SubmitLists; ///< Closed lists of this frame, in order.
    ComPtr<ID3D12CommandAllocator> m_UploadAllocator;
    ComPtr<ID3D12GraphicsCommandList4> m_UploadList;

    BindlessTable m_Bindless;
    RHI::DescriptorHeap m_DsvHeap, m_UiHeap, m_RtvHeap, m_StagingHeap, m_Ring;
    ID3D12DescriptorHeap* m_BoundHeap = nullptr;
    std::uint32_t m_RingStart = 0, m_RingCursor = 0;
    D3D12_CPU_DESCRIPTOR_HANDLE m_NullSrv{}, m_NullUav{}, m_DepthSrv{}, m_DepthDsv{};

    ComPtr<ID3D12QueryHeap> m_TimestampHeap;
    ComPtr<ID3D12Resource> m_TimestampReadback;
    const std::uint64_t* m_Timestamps = nullptr;
    double m_TimestampFrequency = 1;
    std::vector<PassTiming> m_PassTimings;

    std::array<TargetRecord, kTargetCount> m_Targets;
    DepthMap m_Depth;
    ComPtr<ID3D12Resource> m_CausticBuffer;
    D3D12_RESOURCE_STATES m_CausticState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
    std::uint32_t m_CausticSlots = 0; ///< Three places a frame in flight in the bindless table.
    std::uint32_t m_CausticHits = 0, m_CausticTotal = 0;
    float m_AllocatedScale = 0; ///< The render scale that the targets were made for.
    bool m_AllocatedHdr = false;

    ComPtr<ID3D12RootSignature> m_RootSignature, m_PassRootSignature, m_SkinningRootSignature;
    ComPtr<ID3D12PipelineState> m_MeshPipeline, m_MeshPipelineDoubleSided;
    ComPtr<ID3D12PipelineState> m_MeshPipelineEqual, m_MeshPipelineEqualDoubleSided;
    std::array<ComPtr<ID3D12PipelineState>, 4> m_DepthPipelines, m_CheckPipelines; ///< 2 x clipped + double-sided.
    ComPtr<ID3D12PipelineState> m_ParticlePipeline, m_CompositePipeline, m_SkinningPipeline;
    ComPtr<ID3D12PipelineState> m_TemporalPipeline;
    std::array<ComPtr<ID3D12PipelineState>, 4> m_FilterPipelines;
    ComPtr<ID3D12PipelineState> m_CausticPhotonsPipeline, m_CausticResolvePipeline;
    PostPipelines m_Post;
    ComPtr<ID3D12PipelineState> m_SsaoPipeline, m_SsaoBlurPipeline;
    bool m_RayTracing = false, m_ShaderModel6 = false;
    bool m_Reloading = false; ///< A shader that fails must not lower the tier then.

    MeshTable m_Meshes;
    std::vector<MaterialData> m_Materials;
    std::vector<std::int32_t> m_FreeMaterials;
    TextureTable m_Textures;
    std::vector<SkinnedDraw> m_SkinnedDraws;
    std::vector<DirectX::XMFLOAT4X4> m_SkinPalette;

    RHI::TopLevelAccelerationStructure m_Tlas;
    std::vector<D3D12_RAYTRACING_INSTANCE_DESC> m_RayInstances;

    RenderGraph m_Graph;
    TransientHeaps m_TransientHeaps;
    std::uint32_t m_GraphDepth = RenderGraph::kNone, m_GraphBackBuffer = RenderGraph::kNone,
                  m_GraphTlas = RenderGraph::kNone;
    bool m_GraphErrorsReported = false, m_MemoryReportPending = false;
    std::uint64_t m_EveryTargetSize = 0; ///< What the targets would take without sharing.
    std::filesystem::path m_GraphDumpPath;

    FrameView m_View;
    std::uint32_t m_FrameNumber = 0;
    FrameStatistics m_Statistics;
    MemoryStatistics m_MemoryStatistics;
    void* m_UiContext = nullptr;
    std::unique_ptr<UIRenderer> m_Ui;

    // Last frame, for whatever looks back.
    struct PreviousItem {
        std::uint32_t Mesh = kNoMesh;
        DirectX::XMFLOAT4X4 World;
    };
    bool m_HasHistory = false, m_HasDenoiseHistory = false, m_HasSsrHistory = false;
    bool m_TaaHistoryValid = false, m_PreviousDepthValid = false, m_ExposureInitialised = false;
    DirectX::XMFLOAT3 m_PreviousCamera;
    DirectX::XMFLOAT4X4 m_PreviousViewProjection, m_PreviousUnjittered;
    DirectX::XMFLOAT2 m_PreviousJitter;
    std::vector<PreviousItem> m_PreviousItems;
    std::vector<Light> m_PreviousLights;

    RendererDetail::StaticItemTree m_StaticTree;
    std::vector<RendererDetail::Bounds> m_StaticBounds;
    std::uint32_t m_StaticFirst = 0, m_StaticCursor = 0;
    std::uint64_t m_StaticVersion = 0;
    std::vector<RendererDetail::ItemRange> m_StaticRanges;
    std::vector<std::uint32_t> m_StaticCandidates;
    std::vector<LodState> m_LodStates;
    std::vector<CullJob> m_CullJobs;
    std::vector<CameraDraw> m_Draws;
    double m_ViewTime = 0; ///< Sum of the frame times, for fades.

    SunShadows m_Shadow;
    LocalShadows m_LocalShadow;
    OcclusionState m_Occlusion;
    bool m_GpuDriven = false; ///< This frame's G-buffer draws come from the occlusion passes' lists.
    IrradianceProbes m_Irradiance;
    ReflectionProbes m_Reflections;
    CameraFeedState m_Feeds;
    ScreenReflections m_Ssr;
    bool m_SsaoActive = false;
    std::uint32_t m_SsaoSlot = 0; ///< In the bindless table.
    RendererDetail::DynamicResolution m_DynamicResolution;
    Upscalers m_Upscalers;
    float m_SharpenAmount = 0; ///< Of this frame's final pass.
    LensState m_Lens;

    DecalGrid m_DecalGrid;
    double m_LastDecalWarning = -1e9, m_LastParticleWarning = -1e9;
    std::vector<std::uint64_t> m_ParticleKeys, m_ParticleScratch;

    PresentWatch m_PresentWatch;
    HANDLE m_BudgetEvent = nullptr;
    DWORD m_BudgetCookie = 0;
    VramBudget m_Budget;

    std::filesystem::path m_ScreenshotPath;
    bool m_ScreenshotWithUi = false;
    FrameCallback m_FrameCallback;
    bool m_FrameCallbackWithUi = false, m_HdrCaptureWarned = false;
    Readback m_Screenshot, m_VideoFrame;
    std::array<float, 4> m_Exposure{1, 0, 0, 0};
};

/// Seconds since the program's log began: the clock of warnings and retries.
double SecondsSinceStart();

} // namespace Engine
