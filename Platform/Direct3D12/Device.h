/*
 * Declares how a program gets a device, asks for its abilities and creates its objects.
 * D3D12CreateDevice comes first; CheckFeatureSupport then takes a feature number together with the
 * matching record, some of whose fields are questions and the others answers. The creating methods
 * take an interface id and an output pointer and report failure through their result, whereas the
 * view methods return nothing and write a descriptor at a handle inside an existing heap.
 * ID3D12Device5 extends the base interface with closed command lists, device removal and sizes for
 * ray tracing.
 */
#pragma once

#include "Platform/Direct3D12/Commands.h"

/// The device: asks what it can do and makes everything else.

enum D3D_FEATURE_LEVEL : UINT {
    // The top hex digit is the major version and the next the minor one: 0xC100 is 12.1. Later
    // levels are greater numbers, so a minimum can be tested with a plain comparison.
    D3D_FEATURE_LEVEL_12_0 = 0xC000,
    D3D_FEATURE_LEVEL_12_1 = 0xC100,
    D3D_FEATURE_LEVEL_12_2 = 0xC200,
};

enum D3D_SHADER_MODEL : UINT {
    // One hex digit each for major and minor: 0x66 is 6.6. This keeps the models in order when
    // compared as numbers.
    D3D_SHADER_MODEL_5_1 = 0x51,
    D3D_SHADER_MODEL_6_0 = 0x60,
    D3D_SHADER_MODEL_6_1 = 0x61,
    D3D_SHADER_MODEL_6_2 = 0x62,
    D3D_SHADER_MODEL_6_3 = 0x63,
    D3D_SHADER_MODEL_6_4 = 0x64,
    D3D_SHADER_MODEL_6_5 = 0x65,
    D3D_SHADER_MODEL_6_6 = 0x66,
    D3D_SHADER_MODEL_6_7 = 0x67,
};

// ---- Feature queries ---------------------------------------------------------------------------------------------

enum D3D12_FEATURE : UINT {
    // The numbers are Direct3D's own, hence the gaps. Each selects one D3D12_FEATURE_DATA record,
    // and passing another feature's record is an error of the caller.
    D3D12_FEATURE_D3D12_OPTIONS = 0,
    D3D12_FEATURE_FEATURE_LEVELS = 2,
    D3D12_FEATURE_FORMAT_SUPPORT = 3,
    D3D12_FEATURE_SHADER_MODEL = 7,
    D3D12_FEATURE_ARCHITECTURE1 = 16,
    D3D12_FEATURE_D3D12_OPTIONS5 = 27,
    D3D12_FEATURE_D3D12_OPTIONS6 = 30,
    D3D12_FEATURE_D3D12_OPTIONS7 = 32,
};

enum D3D12_RESOURCE_BINDING_TIER : UINT {
    // Tiers start at 1, so the zero in a fresh options record is no tier at all until the query
    // has filled it in.
    D3D12_RESOURCE_BINDING_TIER_1 = 1,
    D3D12_RESOURCE_BINDING_TIER_2 = 2,
    D3D12_RESOURCE_BINDING_TIER_3 = 3,
};
enum D3D12_RESOURCE_HEAP_TIER : UINT { D3D12_RESOURCE_HEAP_TIER_1 = 1, D3D12_RESOURCE_HEAP_TIER_2 = 2 };
enum D3D12_RAYTRACING_TIER : UINT {
    // Ten times the version: 11 is tier 1.1. Code that needs at least 1.0 can test for >= 10,
    // which also rules out the zero for no support.
    D3D12_RAYTRACING_TIER_NOT_SUPPORTED = 0,
    D3D12_RAYTRACING_TIER_1_0 = 10,
    D3D12_RAYTRACING_TIER_1_1 = 11,
};
// Here zero is a real tier, unlike the zero of the enums around it that means no support.
enum D3D12_RENDER_PASS_TIER : UINT { D3D12_RENDER_PASS_TIER_0 = 0 };
enum D3D12_VARIABLE_SHADING_RATE_TIER : UINT {
    D3D12_VARIABLE_SHADING_RATE_TIER_NOT_SUPPORTED = 0,
    D3D12_VARIABLE_SHADING_RATE_TIER_1 = 1,
    D3D12_VARIABLE_SHADING_RATE_TIER_2 = 2,
};
enum D3D12_MESH_SHADER_TIER : UINT { D3D12_MESH_SHADER_TIER_NOT_SUPPORTED = 0, D3D12_MESH_SHADER_TIER_1 = 10 };
enum D3D12_SAMPLER_FEEDBACK_TIER : UINT {
    // Scaled by a hundred, not by ten as the ray tracing tiers are: 90 is 0.9 and 100 is 1.0.
    // Numbers of different tier enums can't be compared with each other.
    D3D12_SAMPLER_FEEDBACK_TIER_NOT_SUPPORTED = 0,
    D3D12_SAMPLER_FEEDBACK_TIER_0_9 = 90,
    D3D12_SAMPLER_FEEDBACK_TIER_1_0 = 100,
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS {
    // The defaults claim nothing, so a record whose query failed, and was left alone, reads as a
    // device without the options.
    BOOL DoublePrecisionFloatShaderOps = FALSE;
    D3D12_RESOURCE_BINDING_TIER ResourceBindingTier = {};
    BOOL TypedUAVLoadAdditionalFormats = FALSE;
    BOOL ROVsSupported = FALSE;
    D3D12_RESOURCE_HEAP_TIER ResourceHeapTier = {};
};
struct D3D12_FEATURE_DATA_D3D12_OPTIONS5 {
    BOOL SRVOnlyTiledResourceTier3 = FALSE;
    D3D12_RENDER_PASS_TIER RenderPassesTier = {};
    D3D12_RAYTRACING_TIER RaytracingTier = {};
};
struct D3D12_FEATURE_DATA_D3D12_OPTIONS6 {
    BOOL AdditionalShadingRatesSupported = FALSE;
    BOOL PerPrimitiveShadingRateSupportedWithViewportIndexing = FALSE;
    D3D12_VARIABLE_SHADING_RATE_TIER VariableShadingRateTier = {};
    // In texels along one side of a tile; it means something only when the tier above offers a
    // shading rate image.
    UINT ShadingRateImageTileSize = 0;
    BOOL BackgroundProcessingSupported = FALSE;
};
struct D3D12_FEATURE_DATA_D3D12_OPTIONS7 {
    D3D12_MESH_SHADER_TIER MeshShaderTier = {};
    D3D12_SAMPLER_FEEDBACK_TIER SamplerFeedbackTier = {};
};
struct D3D12_FEATURE_DATA_FEATURE_LEVELS {
    // The caller fills in the count and the array, and the answer comes in the last field.
    UINT NumFeatureLevels = 0;
    // Borrowed from the caller: it must hold NumFeatureLevels entries and stay valid during the
    // query.
    const D3D_FEATURE_LEVEL* pFeatureLevelsRequested = nullptr;
    D3D_FEATURE_LEVEL MaxSupportedFeatureLevel = {};
};
/// Asked with the highest model the caller knows; answered with what the device has of it.
struct D3D12_FEATURE_DATA_SHADER_MODEL {
    D3D_SHADER_MODEL HighestShaderModel = {};
};
struct D3D12_FEATURE_DATA_ARCHITECTURE1 {
    // Set by the caller to choose the node; the flags below are the answer.
    UINT NodeIndex = 0;
    BOOL TileBasedRenderer = FALSE, UMA = FALSE, CacheCoherentUMA = FALSE, IsolatedMMU = FALSE;
};

enum D3D12_FORMAT_SUPPORT1 : UINT {
    // Each value is one bit and an answer combines them: 0x4020 means a 2D texture that can also
    // be a render target. Test single bits with &, not the whole value with ==.
    D3D12_FORMAT_SUPPORT1_NONE = 0,
    D3D12_FORMAT_SUPPORT1_BUFFER = 0x1,
    D3D12_FORMAT_SUPPORT1_TEXTURE2D = 0x20,
    D3D12_FORMAT_SUPPORT1_SHADER_SAMPLE = 0x200,
    D3D12_FORMAT_SUPPORT1_RENDER_TARGET = 0x4000,
    D3D12_FORMAT_SUPPORT1_DEPTH_STENCIL = 0x10000,
    D3D12_FORMAT_SUPPORT1_TYPED_UNORDERED_ACCESS_VIEW = 0x4000000,
};
D3D12_DEFINE_FLAGS(D3D12_FORMAT_SUPPORT1)
struct D3D12_FEATURE_DATA_FORMAT_SUPPORT {
    // The question; the two support fields are the answer for this one format.
    DXGI_FORMAT Format = {};
    D3D12_FORMAT_SUPPORT1 Support1 = {};
    UINT Support2 = 0;
};

// ---- The device --------------------------------------------------------------------------------------------------

struct ID3D12Device : ID3D12Object {
    // The number makes the interface's id, from which IID_ID3D12Device below is taken. It must
    // differ from that of every other interface, or a query could hand out the wrong type.
    D3D12_INTERFACE_ID(40);

    /// Fills the record that belongs to the feature; E_INVALIDARG for another size or a feature not known.
    virtual HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) = 0;

    // As with the other creating methods, id names the interface wanted and the last argument
    // receives it. The caller owns the reference it gets and has to release it.
    virtual HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id, void** queue) = 0;
    virtual HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id, void** allocator) = 0;

    /// Makes a command list that is recording already.
    virtual HRESULT CreateCommandList(UINT nodeMask, D3D12_COMMAND_LIST_TYPE type, ID3D12CommandAllocator* allocator,
                                      ID3D12PipelineState* initialState, REFIID id, void** list) = 0;
    virtual HRESULT CreateFence(UINT64 initialValue, D3D12_FENCE_FLAGS flags, REFIID id, void** fence) = 0;

    // Takes the serialized form of the signature, as bytes and their count, not a description.
    virtual HRESULT CreateRootSignature(UINT nodeMask, const void* data, SIZE_T size, REFIID id, void** signature) = 0;
    virtual HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description, REFIID id,
                                                void** pipeline) = 0;
    virtual HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description, REFIID id,
                                               void** pipeline) = 0;
    virtual HRESULT CreateCommandSignature(const D3D12_COMMAND_SIGNATURE_DESC* description,
                                           ID3D12RootSignature* rootSignature, REFIID id, void** signature) = 0;
    virtual HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id, void** heap) = 0;

    virtual HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id, void** heap) = 0;
    // The step between handles: descriptor 5 lies at the heap's start plus 5 times this value. Ask
    // for each heap type, since the sizes may differ, and don't build the number into a program.
    virtual UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;

    /// Views: without a description they show the whole resource in its own format; without a resource they read as
    /// zero and swallow writes.
    virtual void CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* description,
                                          D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    // With no result to return, a mistake in the description can't be seen by the caller. The
    // descriptor doesn't keep the resource alive, so the program must hold it for as long as the
    // view is used.
    virtual void CreateShaderResourceView(ID3D12Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                          D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    // The counter may be null; it is a separate resource, and the description gives the offset of
    // the count in it.
    virtual void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                           const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                           D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    virtual void CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* description,
                                        D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    virtual void CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                                        D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    virtual void CreateSampler(const D3D12_SAMPLER_DESC* description, D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
    // The ranges of the two sides needn't be cut alike, only add up to the same number. With
    // destination sizes 3, 1 and source sizes 2, 2 the third descriptor comes from the start of
    // the second source range and ends the first destination range. A null array of sizes means
    // ranges of one descriptor each.
    virtual void CopyDescriptors(UINT destinationRanges, const D3D12_CPU_DESCRIPTOR_HANDLE* destinationStarts,
                                 const UINT* destinationSizes, UINT sourceRanges,
                                 const D3D12_CPU_DESCRIPTOR_HANDLE* sourceStarts, const UINT* sourceSizes,
                                 D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
    // The case of one range on either side, with no arrays to set up.
    virtual void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                       D3D12_CPU_DESCRIPTOR_HANDLE source, D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;

    /// The memory that resources take when placed one behind the other.
    virtual D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(UINT visibleMask, UINT count,
                                                                     const D3D12_RESOURCE_DESC* descriptions) = 0;

    /// Makes a resource with memory of its own, filled with zeros.
    virtual HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap, D3D12_HEAP_FLAGS flags,
                                            const D3D12_RESOURCE_DESC* description, D3D12_RESOURCE_STATES state,
                                            const D3D12_CLEAR_VALUE* clearValue, REFIID id, void** resource) = 0;
    // Makes memory only; CreatePlacedResource puts resources into it at offsets that the caller
    // manages.
    virtual HRESULT CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) = 0;

    /// Makes a resource in a heap's memory. Placed resources may overlap: only the one written last is valid.
    virtual HRESULT CreatePlacedResource(ID3D12Heap* heap, UINT64 offset, const D3D12_RESOURCE_DESC* description,
                                         D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE* clearValue, REFIID id,
                                         void** resource) = 0;

    /// How subresources lie in a buffer for copies. Every result may be null.
    virtual void GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first, UINT count, UINT64 offset,
                                       D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* rowCounts, UINT64* rowSizes,
                                       UINT64* totalBytes) = 0;

    virtual HRESULT MakeResident(UINT count, ID3D12Pageable* const* objects) = 0;
    virtual HRESULT Evict(UINT count, ID3D12Pageable* const* objects) = 0;

    /// S_OK while the device works, else why it was removed.
    virtual HRESULT GetDeviceRemovedReason() = 0;
    // Identifies the adapter on this machine, so that a program can match the device with the
    // adapter it came from.
    virtual LUID GetAdapterLuid() = 0;
};

// Derives from the base interface, so code that takes an ID3D12Device accepts this one as well.
struct ID3D12Device5 : ID3D12Device {
    D3D12_INTERFACE_ID(41);

    /// Makes a closed command list; its first Reset gives it an allocator.
    virtual HRESULT CreateCommandList1(UINT nodeMask, D3D12_COMMAND_LIST_TYPE type, D3D12_COMMAND_LIST_FLAGS flags,
                                       REFIID id, void** list) = 0;

    /// Removes the device, as a fault of the hardware would.
    virtual void RemoveDevice() = 0;
    // Asked before a build, because the caller provides the memory for the result and the scratch
    // data and has to know their sizes first.
    virtual void GetRaytracingAccelerationStructurePrebuildInfo(
        const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS* description,
        D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO* info) = 0;
};

// Names for the id arguments above. Being inline, they can stand in a header that many sources
// include without being defined twice.
inline constexpr GUID IID_ID3D12Device = ID3D12Device::kId;
inline constexpr GUID IID_ID3D12Device5 = ID3D12Device5::kId;

/// Makes a device on an adapter (null: the first one). Without an output pointer it only tells whether that would work
/// (S_FALSE when it would).
HRESULT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL minimumLevel, REFIID id, void** device);
