#pragma once

#include "RHI/AccelerationStructure.h"
#include "RHI/CommandQueue.h"
#include "RHI/Device.h"
#include "RHI/SwapChain.h"
#include "Renderer/BindlessTable.h"
#include "Renderer/DepthMap.h"
#include "Renderer/FrameConstants.h"
#include "Renderer/FrameStatistics.h"
#include "Renderer/ItemHistory.h"
#include "Renderer/MeshTable.h"
#include "Renderer/RenderGraph.h"
#include "Renderer/Renderer.h"
#include "Renderer/Targets.h"
#include "Renderer/TextureTable.h"
#include "Renderer/UploadBuffer.h"

#include <array>
#include <functional>
#include <memory>

namespace Engine {

class PipelineQueue;
struct GraphicsPipelineDesc;

using RHI::kFramesInFlight;

/// What belongs to one of the frames that the GPU may still be working on.
struct FrameContext {
    static constexpr std::uint32_t kMaxDrawLists = 8, kMaxTimestamps = 64;

    std::uint32_t Index = 0;
    ComPtr<ID3D12CommandAllocator> CommandAllocator, PostAllocator;
    std::array<ComPtr<ID3D12CommandAllocator>, kMaxDrawLists> DrawAllocators;
    std::uint64_t FenceValue = 0;
    ComPtr<ID3D12Resource> ConstantBuffer;
    std::byte* ConstantBufferMapped = nullptr;
    UploadBuffer Instances, Particles, Decals, SkinPalette;
    std::uint32_t ParticleSlot = 0, DecalSlot = 0; ///< Their places in the bindless table.
    RHI::RetireList Retire;                        ///< Released when the GPU has finished the frame.
    std::vector<std::uint32_t> RetiredSlots;       ///< Places of the bindless table, likewise.
    std::array<const char*, kMaxTimestamps> TimestampNames{};
    std::uint32_t TimestampCount = 0;
    ComPtr<ID3D12Resource> ExposureReadback, CausticReadback;
    bool HasExposure = false, HasCaustics = false;
    UploadBuffer Lens;
    std::uint64_t LensUsed = 0; ///< Bytes of this frame.
    std::uint32_t LensUploads = 0;
};

/// The command lists that a frame is recorded in.
struct FrameCommands {
    std::array<FrameContext, kFramesInFlight> Frames;
    FrameContext* Current = nullptr;
    ComPtr<ID3D12GraphicsCommandList4> List, PostList; ///< Swapped when draws record in parallel.
    std::array<ComPtr<ID3D12GraphicsCommandList4>, FrameContext::kMaxDrawLists> DrawLists;
    std::vector<ID3D12CommandList*> Submits; ///< Closed lists of this frame, in order.
    ComPtr<ID3D12CommandAllocator> UploadAllocator;
    ComPtr<ID3D12GraphicsCommandList4> UploadList;
};

/// What tells how long the GPU takes for each pass.
struct PassTimer {
    ComPtr<ID3D12QueryHeap> Queries;
    ComPtr<ID3D12Resource> Readback;
    const std::uint64_t* Stamps = nullptr;
    double Frequency = 1;
    std::vector<PassTiming> Passes; ///< Of the frame that was read back last.

    void Create(ID3D12Device* device, ID3D12CommandQueue* queue);
    /// Takes what a finished frame measured and gives its whole time in milliseconds.
    float Read(FrameContext& frame);
    /// Milliseconds of a pass; -1 when it didn't run.
    float TimeOf(std::string_view name) const;
};

/// Descriptor heaps beside the bindless table.
struct FrameHeaps {
    static constexpr std::uint32_t kRingDescriptors = 2048; ///< A frame's part of the ring.

    RHI::DescriptorHeap Dsv, Ui, Rtv, Staging;
    RHI::DescriptorHeap Ring; ///< What passes bind, a part for each frame in flight.
    std::uint32_t RingStart = 0, RingCursor = 0;
    ID3D12DescriptorHeap* Bound = nullptr;
    D3D12_CPU_DESCRIPTOR_HANDLE NullSrv{}, NullUav{};

    void Create(ID3D12Device* device);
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

/// The frame's targets. It is drawn at a size of its own and shown at another.
struct FrameTargets {
    std::array<TargetRecord, kTargetCount> Records;
    DepthMap Depth;
    D3D12_CPU_DESCRIPTOR_HANDLE DepthSrv{}, DepthDsv{};
    RenderSize Output, Allocated, Render, PreviousRender;
    std::uint32_t NormalDepthSlots = 0; ///< In the bindless table, for passes that read surfaces beside textures.
    std::uint64_t SizeOfAll = 0;        ///< Bytes that they would take without sharing.
    std::uint64_t RenderSizedBytes = 0; ///< Of those that follow the size that the scene is drawn at, as they are.
};

/// Resources of this frame's graph that several passes name.
struct SharedResources {
    std::uint32_t Depth = RenderGraph::kNone, BackBuffer = RenderGraph::kNone, Tlas = RenderGraph::kNone;
    std::uint32_t SunShadows = RenderGraph::kNone, LocalShadows = RenderGraph::kNone;
    std::uint32_t ReflectionProbes = RenderGraph::kNone;
};

/// The frame's camera, as passes need it beside the constants.
struct FrameView {
    DirectX::XMFLOAT4X4 ViewProjection; ///< Without jitter, with ordinary depth: for frustums.
    float Near = 0.1f, Far = 1000, FieldOfView = 1;
    float DeltaTime = 0;
    double Clock = 0; ///< Sum of the frame times, for fades.
    bool HistoryReset = false;
    float BackdropChange = 1;         ///< Of the backdrop's light since the last frame, as a factor.
    std::vector<const Light*> Lights; ///< At most 128, in the order of the constants.
};

/// Last frame, for whatever looks back.
struct FrameHistory {
    bool Valid = false, HasDenoise = false, HasSsr = false, HasTaa = false, HasDepth = false, HasExposure = false;
    DirectX::XMFLOAT3 Camera;
    DirectX::XMFLOAT4X4 ViewProjection, Unjittered;
    DirectX::XMFLOAT2 Jitter;
    float BackdropLight = 1;
    ItemHistory Items;
    std::vector<Light> Lights;
    std::array<float, 4> Exposure{1, 0, 0, 0}; ///< As it was read back last.
};

/// The surfaces that items name by number.
class MaterialTable {
public:
    std::int32_t Add(const MaterialData& material);
    /// What still names it shows a plain one.
    void Release(std::int32_t material);
    const MaterialData* Find(std::int32_t material) const; ///< Null without one.

private:
    std::vector<MaterialData> m_Entries;
    std::vector<std::int32_t> m_Free;
};

enum ItemFlag : std::uint32_t { kItemAlphaTested = 1, kItemDoubleSided = 2, kItemSkinned = 4 };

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

/// The 32 root constants of a draw.
struct DrawConstants {
    DirectX::XMFLOAT4X4 World; ///< Transposed.
    DirectX::XMFLOAT4 PreviousWorld[3];
    std::uint32_t Item = 0, Fade = 0, Value = 0, Unused = 0;
};
static_assert(sizeof(DrawConstants) == 128);

/// What meshes are lit with.
struct LitPipelines {
    ComPtr<ID3D12PipelineState> Lit, LitDoubleSided;
    ComPtr<ID3D12PipelineState> Equal, EqualDoubleSided; ///< Over a depth buffer that holds them already.
};

/// What meshes are drawn with into the depth buffer and the G-buffer.
struct MeshPipelines {
    /// Shaders that trace fewer kinds of rays are quicker: none, hard shadows, all. The last ones also keep the parts
    /// of the light in targets of their own.
    LitPipelines WithoutRays, ShadowRays, AllRays;
    std::array<ComPtr<ID3D12PipelineState>, 4> Depth, Check; ///< 2 x clipped + double-sided.
};

/// A compute pass over targets, as most of post-processing is.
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

/// What every pass of the frame works with: the device and the frame that is being recorded, the targets, the scene's
/// meshes and textures, and how passes bind them. It knows none of the passes.
struct RenderContext {
    static constexpr std::uint32_t kPassReads = 12, kPassWrites = 5;

    explicit RenderContext(const RendererDesc& desc);

    ID3D12Device5* Device() const { return Gpu->Get(); }
    void WaitForGpu() { Queue->Flush(); }
    /// Records on the upload list, runs it and waits for it.
    void RunUpload(const std::function<void(ID3D12GraphicsCommandList4*)>& record);
    VideoMemory QueryVideoMemory() const;

    TargetRecord& GetTarget(Target target) { return Targets.Records[static_cast<std::uint32_t>(target)]; }
    std::uint32_t GraphOf(Target target) {
        return target == Target::None ? RenderGraph::kNone : GetTarget(target).Graph;
    }
    /// This frame's normals and depths; last frame's are in the other one.
    Target CurrentNormalDepth() const { return Target::NormalDepth0 + (FrameNumber & 1); }
    Target PreviousNormalDepth() const { return Target::NormalDepth0 + (~FrameNumber & 1); }
    std::uint32_t NormalDepthSlot() const { return Targets.NormalDepthSlots + (FrameNumber & 1); }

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
    /// Declares one dispatch; without a number of groups it covers the first written target with 8 x 8 threads each.
    /// Gives that target.
    Target AddPostPass(FrameContext& frame, PostPass pass);
    /// Writes a GPU timestamp; the time since the last one is shown under this name.
    void WriteTimestamp(const char* name);

    /// For the rays that the settings ask for.
    const LitPipelines& GetLitPipelines() const;
    /// Whether the G-buffer has to keep albedo, irradiance and highlights apart this frame.
    bool NeedsLightParts() const;
    /// Whether rays do the work of maps and probes. Side by side, one half still needs those.
    bool AreRaysInstead(bool wanted) const { return RayTracing && wanted && Settings.SplitScreen <= 0; }
    bool IsSeeThrough(const GreyboxPart& item) const;
    /// Closed cabins and glass throw no shadow into the maps.
    bool CastsIntoMaps(const GreyboxPart& item) const;
    std::uint32_t ItemFlags(const GreyboxPart& item) const;
    void FillDrawConstants(const SceneView& view, const CameraDraw& draw, DrawConstants& constants) const;
    /// How many pixels a metre covers at a distance of one.
    float PixelsPerMetre(const SceneView& view) const;
    /// Added to the levels of the surfaces' textures: many frames of a smaller picture make a full one.
    float MipBias() const;
    /// Of the targets, as the settings and the memory budget allow.
    float RenderScale() const;

    std::unique_ptr<RHI::Device> Gpu;
    std::unique_ptr<RHI::CommandQueue> Queue;
    std::unique_ptr<RHI::SwapChain> SwapChain;
    bool RayTracing = false;   ///< Shaders send rays.
    bool ShaderModel6 = false; ///< Without rays, the better of two compilers.
    FrameCommands Commands;
    PassTimer Timer;
    FrameHeaps Heaps;
    BindlessTable Bindless;
    ComPtr<ID3D12RootSignature> RootSignature, PassRootSignature;
    MeshPipelines Pipelines;

    RenderGraph Graph;
    SharedResources Shared;
    FrameTargets Targets;

    RendererSettings Settings;
    MeshTable Meshes;
    TextureTable Textures;
    MaterialTable Materials;
    VramBudget Budget;
    RHI::TopLevelAccelerationStructure Tlas;

    FrameView View;
    FrameHistory History;
    std::uint32_t FrameNumber = 0;
    FrameStatistics Statistics;
    MemoryStatistics Memory;
};

/// The viewport and the scissor rectangle, which it gives back.
D3D12_RECT SetViewport(ID3D12GraphicsCommandList4* list, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                       std::uint32_t height);
/// A barrier that the graph doesn't know of, for what a pass uses in several ways.
void ChangeState(ID3D12GraphicsCommandList4* list, ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                 D3D12_RESOURCE_STATES after, std::uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
void ChangeState(ID3D12GraphicsCommandList4* list, DepthMap& map, D3D12_RESOURCE_STATES state);

/// Seconds since the program's log began: the clock of warnings and retries.
double SecondsSinceStart();

} // namespace Engine
