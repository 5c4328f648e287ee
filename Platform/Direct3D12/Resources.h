/*
 * Declares, without any implementation, the Direct3D 12 types for memory and the ways to look at
 * it. Callers fill plain description structs to say what they want, and the abstract interfaces
 * give such descriptions back through GetDesc. A resource is described by its dimension, format
 * and flags, and its use at a given moment by a set of state bits. View descriptions pair a
 * dimension with a union, where the dimension tells which union member counts. Finished views lie
 * in descriptor heaps and are reached by handles, one kind for the CPU and one for the GPU.
 */
#pragma once

#include "Platform/Direct3D12/ComPtr.h"
#include "Platform/Direct3D12/Formats.h"

/// Memory: heaps, buffers, textures, their states, the views of them and the heaps that hold the views.

using D3D12_GPU_VIRTUAL_ADDRESS = UINT64;

// All bits are set, so this cannot be mistaken for the index of a real subresource. In a barrier
// it stands for the whole resource.
inline constexpr UINT D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES = 0xFFFFFFFF;
inline constexpr UINT D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT = 65536;
// Rows of texture data in a buffer start at multiples of this. A row of 100 texels at 4 bytes has
// 400 bytes of data but takes 512.
inline constexpr UINT D3D12_TEXTURE_DATA_PITCH_ALIGNMENT = 256;
// Applies to the start of a whole subresource within a buffer, not to its rows, which follow the
// smaller pitch alignment.
inline constexpr UINT D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT = 512;
// Constant buffer views start at multiples of this and have sizes that are multiples of it, so a
// 260 byte structure needs a view of 512 bytes.
inline constexpr UINT D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT = 256;
inline constexpr UINT D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION = 16384;
inline constexpr UINT D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION = 2048;
inline constexpr UINT D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION = 2048;

// ---- Heaps -------------------------------------------------------------------------------------------------------

enum D3D12_HEAP_TYPE : UINT {
    D3D12_HEAP_TYPE_DEFAULT = 1,
    D3D12_HEAP_TYPE_UPLOAD = 2,
    D3D12_HEAP_TYPE_READBACK = 3,
    D3D12_HEAP_TYPE_CUSTOM = 4,
};

// With a single value each, these two enums cannot ask for a particular page property or pool, so
// Type is what tells one heap from another.
enum D3D12_CPU_PAGE_PROPERTY : UINT { D3D12_CPU_PAGE_PROPERTY_UNKNOWN = 0 };
enum D3D12_MEMORY_POOL : UINT { D3D12_MEMORY_POOL_UNKNOWN = 0 };

struct D3D12_HEAP_PROPERTIES {
    D3D12_HEAP_TYPE Type = {};
    D3D12_CPU_PAGE_PROPERTY CPUPageProperty = {};
    D3D12_MEMORY_POOL MemoryPoolPreference = {};
    UINT CreationNodeMask = 0, VisibleNodeMask = 0;
};

enum D3D12_HEAP_FLAGS : UINT {
    D3D12_HEAP_FLAG_NONE = 0,
    // Shares the value 0 with the flag above because heap flags mostly forbid things: with no bit
    // set, nothing is denied.
    D3D12_HEAP_FLAG_ALLOW_ALL_BUFFERS_AND_TEXTURES = 0,
    D3D12_HEAP_FLAG_DENY_BUFFERS = 0x4,
    D3D12_HEAP_FLAG_DENY_RT_DS_TEXTURES = 0x40,
    D3D12_HEAP_FLAG_DENY_NON_RT_DS_TEXTURES = 0x80,
    D3D12_HEAP_FLAG_CREATE_NOT_ZEROED = 0x1000,
    // The three ALLOW_ONLY values are unions of the DENY bits for everything else. This one is
    // 0x40 | 0x80, the next 0x4 | 0x40 and the last 0x4 | 0x80. Test them by comparing all their
    // bits, since a single shared bit proves nothing.
    D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS = 0xC0,
    D3D12_HEAP_FLAG_ALLOW_ONLY_NON_RT_DS_TEXTURES = 0x44,
    D3D12_HEAP_FLAG_ALLOW_ONLY_RT_DS_TEXTURES = 0x84,
};
D3D12_DEFINE_FLAGS(D3D12_HEAP_FLAGS)

struct D3D12_HEAP_DESC {
    UINT64 SizeInBytes = 0;
    D3D12_HEAP_PROPERTIES Properties;
    UINT64 Alignment = 0;
    D3D12_HEAP_FLAGS Flags = {};
};

// ---- Resources ---------------------------------------------------------------------------------------------------

enum D3D12_RESOURCE_DIMENSION : UINT {
    D3D12_RESOURCE_DIMENSION_UNKNOWN = 0,
    D3D12_RESOURCE_DIMENSION_BUFFER = 1,
    D3D12_RESOURCE_DIMENSION_TEXTURE1D = 2,
    D3D12_RESOURCE_DIMENSION_TEXTURE2D = 3,
    D3D12_RESOURCE_DIMENSION_TEXTURE3D = 4,
};

enum D3D12_TEXTURE_LAYOUT : UINT {
    D3D12_TEXTURE_LAYOUT_UNKNOWN = 0,
    D3D12_TEXTURE_LAYOUT_ROW_MAJOR = 1,
};

enum D3D12_RESOURCE_FLAGS : UINT {
    D3D12_RESOURCE_FLAG_NONE = 0,
    D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET = 0x1,
    D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL = 0x2,
    D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS = 0x4,
    D3D12_RESOURCE_FLAG_DENY_SHADER_RESOURCE = 0x8,
};
D3D12_DEFINE_FLAGS(D3D12_RESOURCE_FLAGS)

/// A buffer (Width bytes, row major) or a texture. MipLevels of 0 asks for the whole chain.
struct D3D12_RESOURCE_DESC {
    D3D12_RESOURCE_DIMENSION Dimension = {};
    UINT64 Alignment = 0;
    // In bytes for a buffer and in texels for a texture, which is why it is wider than Height.
    UINT64 Width = 0;
    UINT Height = 0;
    // Depth for a 3D texture, number of array layers for the others. Dimension must be looked at
    // before this is used.
    UINT16 DepthOrArraySize = 0;
    UINT16 MipLevels = 0;
    DXGI_FORMAT Format = {};
    DXGI_SAMPLE_DESC SampleDesc;
    D3D12_TEXTURE_LAYOUT Layout = {};
    D3D12_RESOURCE_FLAGS Flags = {};
    // Compares member by member, not by meaning. A 256 x 256 texture with MipLevels 0 and one with
    // MipLevels 9 both ask for the full chain, yet they compare unequal.
    bool operator==(const D3D12_RESOURCE_DESC&) const = default;
};

/// What a resource may be used for at the moment. Read states combine; the others stand alone.
enum D3D12_RESOURCE_STATES : UINT {
    // Common and present are the same value with no bits set, so neither can be found with a bit
    // test. Compare the whole state with 0 instead.
    D3D12_RESOURCE_STATE_COMMON = 0,
    D3D12_RESOURCE_STATE_PRESENT = 0,
    D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER = 0x1,
    D3D12_RESOURCE_STATE_INDEX_BUFFER = 0x2,
    D3D12_RESOURCE_STATE_RENDER_TARGET = 0x4,
    D3D12_RESOURCE_STATE_UNORDERED_ACCESS = 0x8,
    D3D12_RESOURCE_STATE_DEPTH_WRITE = 0x10,
    D3D12_RESOURCE_STATE_DEPTH_READ = 0x20,
    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE = 0x40,
    D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE = 0x80,
    // The two shader resource bits together, 0x40 | 0x80.
    D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE = 0xC0,
    D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT = 0x200,
    D3D12_RESOURCE_STATE_COPY_DEST = 0x400,
    D3D12_RESOURCE_STATE_COPY_SOURCE = 0x800,
    D3D12_RESOURCE_STATE_RESOLVE_DEST = 0x1000,
    D3D12_RESOURCE_STATE_RESOLVE_SOURCE = 0x2000,
    D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE = 0x400000,
    // Equals 0x1 | 0x2 | 0x40 | 0x80 | 0x200 | 0x800: vertex and constant buffers, indices, both
    // shader resource states, indirect arguments and copy source. Depth read and resolve source
    // are not part of it.
    D3D12_RESOURCE_STATE_GENERIC_READ = 0xAC3,
};
D3D12_DEFINE_FLAGS(D3D12_RESOURCE_STATES)

struct D3D12_DEPTH_STENCIL_VALUE {
    FLOAT Depth;
    UINT8 Stencil;
};

struct D3D12_CLEAR_VALUE {
    DXGI_FORMAT Format = {};
    // Format decides which member counts. Both share storage, so writing Depth overwrites
    // Color[0]. The initialiser sits on the larger member and thereby zeroes all 16 bytes.
    union {
        FLOAT Color[4] = {};
        D3D12_DEPTH_STENCIL_VALUE DepthStencil;
    };
};

// Half open, in bytes: End is the first byte past the range, and Begin equal to End means no bytes
// at all.
struct D3D12_RANGE {
    SIZE_T Begin = 0, End = 0;
};

// Half open on each axis: right, bottom and back lie just outside. A box with left 4 and right 20
// is 16 texels wide.
struct D3D12_BOX {
    UINT left = 0, top = 0, front = 0, right = 0, bottom = 0, back = 0;
};

struct D3D12_RESOURCE_ALLOCATION_INFO {
    UINT64 SizeInBytes = 0, Alignment = 0;
};

/// How one subresource of a texture lies in a buffer: rows padded to 256 bytes.
struct D3D12_SUBRESOURCE_FOOTPRINT {
    DXGI_FORMAT Format;
    // RowPitch is in bytes and includes the padding, so row y starts at y * RowPitch from the
    // start of its slice.
    UINT Width, Height, Depth, RowPitch;
};

struct D3D12_PLACED_SUBRESOURCE_FOOTPRINT {
    // In bytes from the start of the buffer, at a multiple of
    // D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT.
    UINT64 Offset;
    D3D12_SUBRESOURCE_FOOTPRINT Footprint;
};

// The CPU and GPU handles are separate types on purpose of use: one is for writing and copying
// views, the other for binding tables, and the compiler refuses to swap them.
struct D3D12_CPU_DESCRIPTOR_HANDLE {
    SIZE_T ptr = 0;
    bool operator==(const D3D12_CPU_DESCRIPTOR_HANDLE&) const = default;
};

struct D3D12_GPU_DESCRIPTOR_HANDLE {
    UINT64 ptr = 0;
    bool operator==(const D3D12_GPU_DESCRIPTOR_HANDLE&) const = default;
};

/// The kinds of private data that hold an object's debug name. Both give UTF-8.
inline constexpr GUID WKPDID_D3DDebugObjectName = {0x4D56443344313200ull, 0x1001};
// Differs from the other key only in the second number, so a comparison must look at both.
inline constexpr GUID WKPDID_D3DDebugObjectNameW = {0x4D56443344313200ull, 0x1002};

/// What the device and everything it makes have in common.
struct ID3D12Object : IUnknown {
    // The interfaces in this header carry the numbers 10 to 15, a different one for each.
    D3D12_INTERFACE_ID(10);

    /// Copies the debug name (or other private data) out. DXGI_ERROR_NOT_FOUND without any, DXGI_ERROR_MORE_DATA when
    /// the space is too small; the size then tells what is needed.
    virtual HRESULT GetPrivateData(REFGUID id, UINT* size, void* data) = 0;
    virtual HRESULT SetPrivateData(REFGUID id, UINT size, const void* data) = 0;

    /// Names the object in messages and reports.
    virtual HRESULT SetName(LPCSTR name) = 0;
};

struct ID3D12DeviceChild : ID3D12Object {
    D3D12_INTERFACE_ID(11);
    virtual HRESULT GetDevice(REFIID id, void** device) = 0;
};

/// An object that takes video memory.
struct ID3D12Pageable : ID3D12DeviceChild {
    D3D12_INTERFACE_ID(12);
};

/// Memory to place resources in.
struct ID3D12Heap : ID3D12Pageable {
    D3D12_INTERFACE_ID(13);
    virtual D3D12_HEAP_DESC GetDesc() = 0;
};

/// A buffer or a texture.
struct ID3D12Resource : ID3D12Pageable {
    D3D12_INTERFACE_ID(14);

    /// Gives the memory of an upload or readback buffer. It may stay mapped for the buffer's whole life.
    virtual HRESULT Map(UINT subresource, const D3D12_RANGE* readRange, void** data) = 0;
    // By the Direct3D 12 convention a null range means that anything may have been written, while
    // an empty range means that nothing was.
    virtual void Unmap(UINT subresource, const D3D12_RANGE* writtenRange) = 0;
    virtual D3D12_RESOURCE_DESC GetDesc() = 0;

    /// The buffer's address for views, root arguments and indirect commands; 0 for a texture.
    virtual D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() = 0;
    virtual HRESULT GetHeapProperties(D3D12_HEAP_PROPERTIES* properties, D3D12_HEAP_FLAGS* flags) = 0;
};

// ---- Views -------------------------------------------------------------------------------------------------------

enum D3D12_SRV_DIMENSION : UINT {
    // The values are those of Direct3D 12. The gaps at 2, 3, 6 and 7 belong there to
    // one-dimensional and multisampled views, which are not declared here.
    D3D12_SRV_DIMENSION_UNKNOWN = 0,
    D3D12_SRV_DIMENSION_BUFFER = 1,
    D3D12_SRV_DIMENSION_TEXTURE2D = 4,
    D3D12_SRV_DIMENSION_TEXTURE2DARRAY = 5,
    D3D12_SRV_DIMENSION_TEXTURE3D = 8,
    D3D12_SRV_DIMENSION_TEXTURECUBE = 9,
    D3D12_SRV_DIMENSION_TEXTURECUBEARRAY = 10,
    D3D12_SRV_DIMENSION_RAYTRACING_ACCELERATION_STRUCTURE = 11,
};

/// Where a view takes each component from: four fields of three bits (0 to 3 the texel's, 4 zero, 5 one) and a mark.
#define D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(r, g, b, a)                                                            \
    (UINT(r) | (UINT(g) << 3) | (UINT(b) << 6) | (UINT(a) << 9) | (1u << 12))
// Each component from its own place: 0 | 1 << 3 | 2 << 6 | 3 << 9 | 1 << 12 gives 0x1688.
#define D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(0, 1, 2, 3)

enum D3D12_BUFFER_SRV_FLAGS : UINT { D3D12_BUFFER_SRV_FLAG_NONE = 0, D3D12_BUFFER_SRV_FLAG_RAW = 1 };
enum D3D12_BUFFER_UAV_FLAGS : UINT { D3D12_BUFFER_UAV_FLAG_NONE = 0, D3D12_BUFFER_UAV_FLAG_RAW = 1 };

struct D3D12_BUFFER_SRV {
    // Counted in elements, not bytes. With a stride of 16, a FirstElement of 4 starts the view at
    // byte 64.
    UINT64 FirstElement;
    UINT NumElements;
    // Only structured views have a stride. It is 0 for typed and raw views, whose element size
    // follows from the format.
    UINT StructureByteStride;
    D3D12_BUFFER_SRV_FLAGS Flags;
};
struct D3D12_TEX2D_SRV {
    UINT MostDetailedMip;
    UINT MipLevels; ///< 0xFFFFFFFF: all from the most detailed one on
    UINT PlaneSlice;
    FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX2D_ARRAY_SRV {
    UINT MostDetailedMip, MipLevels, FirstArraySlice, ArraySize, PlaneSlice;
    FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX3D_SRV {
    UINT MostDetailedMip, MipLevels;
    FLOAT ResourceMinLODClamp;
};
struct D3D12_TEXCUBE_SRV {
    UINT MostDetailedMip, MipLevels;
    FLOAT ResourceMinLODClamp;
};
struct D3D12_TEXCUBE_ARRAY_SRV {
    // The start is counted in faces but the length in cubes. To view the third and fourth cube,
    // First2DArrayFace is 12 and NumCubes is 2.
    UINT MostDetailedMip, MipLevels, First2DArrayFace, NumCubes;
    FLOAT ResourceMinLODClamp;
};
struct D3D12_RAYTRACING_ACCELERATION_STRUCTURE_SRV {
    // This view names its data by address, so it needs no resource beside it.
    D3D12_GPU_VIRTUAL_ADDRESS Location;
};

struct D3D12_SHADER_RESOURCE_VIEW_DESC {
    DXGI_FORMAT Format = {};
    D3D12_SRV_DIMENSION ViewDimension = {};
    // The default of 0 lacks the mark and would take every component from the first one, so a
    // description has to set a mapping itself.
    UINT Shader4ComponentMapping = 0;
    // ViewDimension selects the member. A union may have only one default initialiser, and it sits
    // on a member that spans all 24 bytes, so a fresh description is zero whichever member is used
    // next.
    union {
        D3D12_BUFFER_SRV Buffer;
        D3D12_TEX2D_SRV Texture2D;
        D3D12_TEX2D_ARRAY_SRV Texture2DArray = {};
        D3D12_TEX3D_SRV Texture3D;
        D3D12_TEXCUBE_SRV TextureCube;
        D3D12_TEXCUBE_ARRAY_SRV TextureCubeArray;
        D3D12_RAYTRACING_ACCELERATION_STRUCTURE_SRV RaytracingAccelerationStructure;
    };
};

enum D3D12_UAV_DIMENSION : UINT {
    D3D12_UAV_DIMENSION_UNKNOWN = 0,
    D3D12_UAV_DIMENSION_BUFFER = 1,
    D3D12_UAV_DIMENSION_TEXTURE2D = 4,
    D3D12_UAV_DIMENSION_TEXTURE2DARRAY = 5,
    D3D12_UAV_DIMENSION_TEXTURE3D = 8,
};

struct D3D12_BUFFER_UAV {
    UINT64 FirstElement;
    UINT NumElements;
    UINT StructureByteStride;
    // In bytes, unlike FirstElement beside it.
    UINT64 CounterOffsetInBytes;
    D3D12_BUFFER_UAV_FLAGS Flags;
};
struct D3D12_TEX2D_UAV {
    UINT MipSlice, PlaneSlice;
};
struct D3D12_TEX2D_ARRAY_UAV {
    UINT MipSlice, FirstArraySlice, ArraySize, PlaneSlice;
};
struct D3D12_TEX3D_UAV {
    // Slices are those of the chosen mip, and depth halves with each mip: a texture 32 deep has
    // only 8 slices at MipSlice 2.
    UINT MipSlice, FirstWSlice;
    UINT WSize; ///< 0xFFFFFFFF: all from the first one on
};

struct D3D12_UNORDERED_ACCESS_VIEW_DESC {
    DXGI_FORMAT Format = {};
    D3D12_UAV_DIMENSION ViewDimension = {};
    union {
        // The buffer member is the largest here, so it carries the initialiser that zeroes the
        // union.
        D3D12_BUFFER_UAV Buffer = {};
        D3D12_TEX2D_UAV Texture2D;
        D3D12_TEX2D_ARRAY_UAV Texture2DArray;
        D3D12_TEX3D_UAV Texture3D;
    };
};

struct D3D12_CONSTANT_BUFFER_VIEW_DESC {
    D3D12_GPU_VIRTUAL_ADDRESS BufferLocation = 0;
    // Must be a multiple of D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT.
    UINT SizeInBytes = 0;
};

enum D3D12_RTV_DIMENSION : UINT {
    D3D12_RTV_DIMENSION_UNKNOWN = 0,
    D3D12_RTV_DIMENSION_TEXTURE2D = 4,
    D3D12_RTV_DIMENSION_TEXTURE2DARRAY = 5,
};
struct D3D12_TEX2D_RTV {
    UINT MipSlice, PlaneSlice;
};
struct D3D12_TEX2D_ARRAY_RTV {
    UINT MipSlice, FirstArraySlice, ArraySize, PlaneSlice;
};
struct D3D12_RENDER_TARGET_VIEW_DESC {
    DXGI_FORMAT Format = {};
    D3D12_RTV_DIMENSION ViewDimension = {};
    union {
        D3D12_TEX2D_RTV Texture2D;
        D3D12_TEX2D_ARRAY_RTV Texture2DArray = {};
    };
};

enum D3D12_DSV_DIMENSION : UINT {
    D3D12_DSV_DIMENSION_UNKNOWN = 0,
    // Numbered differently from the other view dimensions: 4 is a plain 2D texture for shader
    // resource, unordered access and render target views, but a 2D array here. Never cast one enum
    // to another.
    D3D12_DSV_DIMENSION_TEXTURE2D = 3,
    D3D12_DSV_DIMENSION_TEXTURE2DARRAY = 4,
};
// A read-only view lets depth be tested while shaders read the same texture, since nothing is
// written through it.
enum D3D12_DSV_FLAGS : UINT { D3D12_DSV_FLAG_NONE = 0, D3D12_DSV_FLAG_READ_ONLY_DEPTH = 1 };
struct D3D12_TEX2D_DSV {
    UINT MipSlice;
};
struct D3D12_TEX2D_ARRAY_DSV {
    UINT MipSlice, FirstArraySlice, ArraySize;
};
struct D3D12_DEPTH_STENCIL_VIEW_DESC {
    DXGI_FORMAT Format = {};
    D3D12_DSV_DIMENSION ViewDimension = {};
    D3D12_DSV_FLAGS Flags = {};
    union {
        D3D12_TEX2D_DSV Texture2D;
        D3D12_TEX2D_ARRAY_DSV Texture2DArray = {};
    };
};

// ---- Samplers ----------------------------------------------------------------------------------------------------

enum D3D12_FILTER : UINT {
    // The values are built from bits: 0x1 linear between mips, 0x4 linear magnification, 0x10
    // linear minification, 0x40 anisotropic, 0x80 comparison. So 0x95 is the comparison bit plus
    // linear in all three.
    D3D12_FILTER_MIN_MAG_MIP_POINT = 0,
    D3D12_FILTER_MIN_MAG_POINT_MIP_LINEAR = 0x1,
    D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT = 0x14,
    D3D12_FILTER_MIN_MAG_MIP_LINEAR = 0x15,
    D3D12_FILTER_ANISOTROPIC = 0x55,
    D3D12_FILTER_COMPARISON_MIN_MAG_MIP_POINT = 0x80,
    D3D12_FILTER_COMPARISON_MIN_MAG_LINEAR_MIP_POINT = 0x94,
    D3D12_FILTER_COMPARISON_MIN_MAG_MIP_LINEAR = 0x95,
};

enum D3D12_TEXTURE_ADDRESS_MODE : UINT {
    D3D12_TEXTURE_ADDRESS_MODE_WRAP = 1,
    D3D12_TEXTURE_ADDRESS_MODE_MIRROR = 2,
    D3D12_TEXTURE_ADDRESS_MODE_CLAMP = 3,
    D3D12_TEXTURE_ADDRESS_MODE_BORDER = 4,
};

enum D3D12_COMPARISON_FUNC : UINT {
    D3D12_COMPARISON_FUNC_NONE = 0,
    // From here on, the value less one is a set of bits: 1 passes on less, 2 on equal, 4 on
    // greater. NOT_EQUAL is 6, and 5 is less or greater.
    D3D12_COMPARISON_FUNC_NEVER = 1,
    D3D12_COMPARISON_FUNC_LESS = 2,
    D3D12_COMPARISON_FUNC_EQUAL = 3,
    D3D12_COMPARISON_FUNC_LESS_EQUAL = 4,
    D3D12_COMPARISON_FUNC_GREATER = 5,
    D3D12_COMPARISON_FUNC_NOT_EQUAL = 6,
    D3D12_COMPARISON_FUNC_GREATER_EQUAL = 7,
    D3D12_COMPARISON_FUNC_ALWAYS = 8,
};

inline constexpr FLOAT D3D12_FLOAT32_MAX = 3.402823466e+38f;

struct D3D12_SAMPLER_DESC {
    D3D12_FILTER Filter = {};
    // The defaults are 0, which is none of the declared modes, so all three have to be set.
    D3D12_TEXTURE_ADDRESS_MODE AddressU = {}, AddressV = {}, AddressW = {};
    FLOAT MipLODBias = 0;
    UINT MaxAnisotropy = 0;
    D3D12_COMPARISON_FUNC ComparisonFunc = {};
    FLOAT BorderColor[4] = {};
    // With the default MaxLOD of 0 only the most detailed mip is sampled. Set it to
    // D3D12_FLOAT32_MAX to leave the range open.
    FLOAT MinLOD = 0, MaxLOD = 0;
};

// ---- Descriptor heaps --------------------------------------------------------------------------------------------

enum D3D12_DESCRIPTOR_HEAP_TYPE : UINT {
    D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV = 0,
    D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER = 1,
    D3D12_DESCRIPTOR_HEAP_TYPE_RTV = 2,
    D3D12_DESCRIPTOR_HEAP_TYPE_DSV = 3,
    // The number of types, for sizing arrays indexed by type. It is not a type itself.
    D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES = 4,
};

enum D3D12_DESCRIPTOR_HEAP_FLAGS : UINT {
    D3D12_DESCRIPTOR_HEAP_FLAG_NONE = 0,
    // In Direct3D 12 only the first two heap types may have this flag, as render target and depth
    // views are not read by shaders.
    D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE = 1,
};

struct D3D12_DESCRIPTOR_HEAP_DESC {
    D3D12_DESCRIPTOR_HEAP_TYPE Type = {};
    UINT NumDescriptors = 0;
    D3D12_DESCRIPTOR_HEAP_FLAGS Flags = {};
    UINT NodeMask = 0;
};

/// A row of views. Views lie GetDescriptorHandleIncrementSize apart, on both sides.
struct ID3D12DescriptorHeap : ID3D12Pageable {
    D3D12_INTERFACE_ID(15);
    virtual D3D12_DESCRIPTOR_HEAP_DESC GetDesc() = 0;
    // View i lies at this address plus i times the increment. With an increment of 32, view 5 is
    // 160 bytes on.
    virtual D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() = 0;

    /// Only for a heap that shaders see; 0 otherwise.
    virtual D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() = 0;
};
