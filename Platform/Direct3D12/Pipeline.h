/*
 * Declares the enumerations, plain structures and interfaces through which a caller describes
 * resource binding and drawing state, named after those of Direct3D 12. A root signature
 * description is first packed into a blob, and the deserializer leads from such a blob back to a
 * description. Both pipeline descriptions then name the finished root signature, against which
 * their shaders are bound. The descriptions hold bare pointers with counts and own nothing, so the
 * arrays behind them must stay alive during the call that reads them. Several enumerations carry
 * only part of the API's values under the API's own numbers, which leaves gaps in the numbering.
 */
#pragma once

#include "Platform/Direct3D12/Resources.h"

/// How shaders get their data (root signatures) and how a draw or dispatch runs (pipeline states).

// ---- Root signatures ---------------------------------------------------------------------------------------------

enum D3D12_SHADER_VISIBILITY : UINT {
    D3D12_SHADER_VISIBILITY_ALL = 0,
    D3D12_SHADER_VISIBILITY_VERTEX = 1,
    D3D12_SHADER_VISIBILITY_PIXEL = 5,
};

// SRV comes first here, while RegisterLetter in PipelineState.cpp has the constant buffers' b at
// index 0. A ResourceKind therefore can't be cast to this type; it has to be translated.
enum D3D12_DESCRIPTOR_RANGE_TYPE : UINT {
    D3D12_DESCRIPTOR_RANGE_TYPE_SRV = 0,
    D3D12_DESCRIPTOR_RANGE_TYPE_UAV = 1,
    D3D12_DESCRIPTOR_RANGE_TYPE_CBV = 2,
    D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER = 3,
};

// As a range's offset this means directly behind the range before it: after a range of 3
// descriptors at offset 0, an appended range starts at offset 3.
inline constexpr UINT D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND = 0xFFFFFFFF;

struct D3D12_DESCRIPTOR_RANGE {
    D3D12_DESCRIPTOR_RANGE_TYPE RangeType = {};
    UINT NumDescriptors = 0; ///< 0xFFFFFFFF: without end
    // Registers count up from here within one space: a base of 2 with 3 descriptors covers
    // registers 2, 3 and 4.
    UINT BaseShaderRegister = 0;
    UINT RegisterSpace = 0;
    UINT OffsetInDescriptorsFromTableStart = 0;
};

struct D3D12_ROOT_DESCRIPTOR_TABLE {
    UINT NumDescriptorRanges;
    const D3D12_DESCRIPTOR_RANGE* pDescriptorRanges;
};

// The values lie in the root arguments themselves and reach the shader as a constant buffer. The
// size counts 32-bit values, not bytes: a float4x4 takes 16.
struct D3D12_ROOT_CONSTANTS {
    UINT ShaderRegister, RegisterSpace, Num32BitValues;
};

struct D3D12_ROOT_DESCRIPTOR {
    UINT ShaderRegister, RegisterSpace;
};

enum D3D12_ROOT_PARAMETER_TYPE : UINT {
    D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE = 0,
    D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS = 1,
    D3D12_ROOT_PARAMETER_TYPE_CBV = 2,
    D3D12_ROOT_PARAMETER_TYPE_SRV = 3,
    D3D12_ROOT_PARAMETER_TYPE_UAV = 4,
};

// ParameterType tells which union member may be read: DescriptorTable for a table, Constants for
// 32-bit values, Descriptor for a root CBV, SRV or UAV. Set the type and its member together,
// since a default parameter has the type of a table while Constants is the member that was
// initialised.
struct D3D12_ROOT_PARAMETER {
    D3D12_ROOT_PARAMETER_TYPE ParameterType = {};
    union {
        D3D12_ROOT_DESCRIPTOR_TABLE DescriptorTable;
        D3D12_ROOT_CONSTANTS Constants = {};
        D3D12_ROOT_DESCRIPTOR Descriptor;
    };
    D3D12_SHADER_VISIBILITY ShaderVisibility = {};
};

enum D3D12_STATIC_BORDER_COLOR : UINT {
    D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK = 0,
    D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK = 1,
    D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE = 2,
};

struct D3D12_STATIC_SAMPLER_DESC {
    D3D12_FILTER Filter = {};
    D3D12_TEXTURE_ADDRESS_MODE AddressU = {}, AddressV = {}, AddressW = {};
    FLOAT MipLODBias = 0;
    UINT MaxAnisotropy = 0;
    D3D12_COMPARISON_FUNC ComparisonFunc = {};
    D3D12_STATIC_BORDER_COLOR BorderColor = {};
    // Both bounds at 0 hold every lookup to the most detailed mip level; a sampler that is to use
    // the whole chain needs a larger MaxLOD.
    FLOAT MinLOD = 0, MaxLOD = 0;
    UINT ShaderRegister = 0, RegisterSpace = 0;
    D3D12_SHADER_VISIBILITY ShaderVisibility = {};
};

enum D3D12_ROOT_SIGNATURE_FLAGS : UINT {
    D3D12_ROOT_SIGNATURE_FLAG_NONE = 0,
    D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT = 0x1,
    D3D12_ROOT_SIGNATURE_FLAG_DENY_VERTEX_SHADER_ROOT_ACCESS = 0x2,
    D3D12_ROOT_SIGNATURE_FLAG_DENY_PIXEL_SHADER_ROOT_ACCESS = 0x20,
};
D3D12_DEFINE_FLAGS(D3D12_ROOT_SIGNATURE_FLAGS)

struct D3D12_ROOT_SIGNATURE_DESC {
    UINT NumParameters = 0;
    const D3D12_ROOT_PARAMETER* pParameters = nullptr;
    UINT NumStaticSamplers = 0;
    const D3D12_STATIC_SAMPLER_DESC* pStaticSamplers = nullptr;
    D3D12_ROOT_SIGNATURE_FLAGS Flags = {};
};

enum D3D_ROOT_SIGNATURE_VERSION : UINT { D3D_ROOT_SIGNATURE_VERSION_1 = 1, D3D_ROOT_SIGNATURE_VERSION_1_0 = 1 };

struct ID3D12RootSignature : ID3D12DeviceChild {
    D3D12_INTERFACE_ID(20);
};

/// Gives back the description that a serialised root signature holds; it lives as long as this object.
struct ID3D12RootSignatureDeserializer : IUnknown {
    D3D12_INTERFACE_ID(21);
    virtual const D3D12_ROOT_SIGNATURE_DESC* GetRootSignatureDesc() = 0;
};

/// Checks the description and packs it for CreateRootSignature. On failure the error blob says what is wrong.
HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* description, D3D_ROOT_SIGNATURE_VERSION version,
                                    ID3DBlob** blob, ID3DBlob** error);
HRESULT D3D12CreateRootSignatureDeserializer(const void* data, SIZE_T size, REFIID id, void** deserializer);

// ---- Pipeline states ---------------------------------------------------------------------------------------------

/// A compiled shader, as the shader compiler gave it.
struct D3D12_SHADER_BYTECODE {
    // Borrowed memory. PipelineState::Set takes a length of 0 for the pixel shader to mean that
    // there is none, and then no colour is written.
    const void* pShaderBytecode = nullptr;
    SIZE_T BytecodeLength = 0;
};

// Factors by which source and destination are multiplied before the blend operation; INV stands
// for one minus the value. Numbering starts at 1, so a record left zeroed names no factor.
enum D3D12_BLEND : UINT {
    D3D12_BLEND_ZERO = 1,
    D3D12_BLEND_ONE = 2,
    D3D12_BLEND_SRC_COLOR = 3,
    D3D12_BLEND_INV_SRC_COLOR = 4,
    D3D12_BLEND_SRC_ALPHA = 5,
    D3D12_BLEND_INV_SRC_ALPHA = 6,
    D3D12_BLEND_DEST_ALPHA = 7,
    D3D12_BLEND_INV_DEST_ALPHA = 8,
    D3D12_BLEND_DEST_COLOR = 9,
    D3D12_BLEND_INV_DEST_COLOR = 10,
    D3D12_BLEND_SRC_ALPHA_SAT = 11,
    D3D12_BLEND_BLEND_FACTOR = 14,
    D3D12_BLEND_INV_BLEND_FACTOR = 15,
};

// With both factors at one, a source of 0.75 over a destination of 0.25 gives 0.5 for SUBTRACT and
// -0.5 for REV_SUBTRACT. MIN and MAX leave the factors out.
enum D3D12_BLEND_OP : UINT {
    D3D12_BLEND_OP_ADD = 1,
    D3D12_BLEND_OP_SUBTRACT = 2,
    D3D12_BLEND_OP_REV_SUBTRACT = 3,
    D3D12_BLEND_OP_MIN = 4,
    D3D12_BLEND_OP_MAX = 5,
};

enum D3D12_LOGIC_OP : UINT { D3D12_LOGIC_OP_CLEAR = 0, D3D12_LOGIC_OP_NOOP = 4 };

// One bit a component, to be combined: red and alpha alone are 1 | 8 = 9.
enum D3D12_COLOR_WRITE_ENABLE : UINT {
    D3D12_COLOR_WRITE_ENABLE_RED = 1,
    D3D12_COLOR_WRITE_ENABLE_GREEN = 2,
    D3D12_COLOR_WRITE_ENABLE_BLUE = 4,
    D3D12_COLOR_WRITE_ENABLE_ALPHA = 8,
    D3D12_COLOR_WRITE_ENABLE_ALL = 15,
};

struct D3D12_RENDER_TARGET_BLEND_DESC {
    BOOL BlendEnable = FALSE, LogicOpEnable = FALSE;
    D3D12_BLEND SrcBlend = {}, DestBlend = {};
    D3D12_BLEND_OP BlendOp = {};
    D3D12_BLEND SrcBlendAlpha = {}, DestBlendAlpha = {};
    D3D12_BLEND_OP BlendOpAlpha = {};
    D3D12_LOGIC_OP LogicOp = {};
    // The default of 0 writes nothing: PipelineState::Set makes no output for such a target, even
    // when the pixel shader writes to it.
    UINT8 RenderTargetWriteMask = 0;
};

struct D3D12_BLEND_DESC {
    BOOL AlphaToCoverageEnable = FALSE;
    BOOL IndependentBlendEnable = FALSE; ///< FALSE: the first target's record holds for all
    D3D12_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};

enum D3D12_FILL_MODE : UINT { D3D12_FILL_MODE_SOLID = 3 };
// No mode has the value 0, so PipelineState::Set can tell a forgotten cull mode from a chosen one
// and refuses it.
enum D3D12_CULL_MODE : UINT { D3D12_CULL_MODE_NONE = 1, D3D12_CULL_MODE_FRONT = 2, D3D12_CULL_MODE_BACK = 3 };
enum D3D12_CONSERVATIVE_RASTERIZATION_MODE : UINT { D3D12_CONSERVATIVE_RASTERIZATION_MODE_OFF = 0 };

struct D3D12_RASTERIZER_DESC {
    D3D12_FILL_MODE FillMode = {};
    D3D12_CULL_MODE CullMode = {};
    // FALSE makes the triangles that wind clockwise on the screen the front faces, which decides
    // what CullMode removes.
    BOOL FrontCounterClockwise = FALSE;
    INT DepthBias = 0;
    FLOAT DepthBiasClamp = 0;
    FLOAT SlopeScaledDepthBias = 0;
    BOOL DepthClipEnable = FALSE; ///< FALSE clamps the depth to the viewport's range instead
    BOOL MultisampleEnable = FALSE;
    BOOL AntialiasedLineEnable = FALSE;
    UINT ForcedSampleCount = 0;
    D3D12_CONSERVATIVE_RASTERIZATION_MODE ConservativeRaster = {};
};

enum D3D12_DEPTH_WRITE_MASK : UINT { D3D12_DEPTH_WRITE_MASK_ZERO = 0, D3D12_DEPTH_WRITE_MASK_ALL = 1 };
enum D3D12_STENCIL_OP : UINT { D3D12_STENCIL_OP_KEEP = 1 };

struct D3D12_DEPTH_STENCILOP_DESC {
    D3D12_STENCIL_OP StencilFailOp = {}, StencilDepthFailOp = {}, StencilPassOp = {};
    D3D12_COMPARISON_FUNC StencilFunc = {};
};

/// The device has no stencil formats: StencilEnable must stay FALSE.
struct D3D12_DEPTH_STENCIL_DESC {
    BOOL DepthEnable = FALSE;
    D3D12_DEPTH_WRITE_MASK DepthWriteMask = {};
    D3D12_COMPARISON_FUNC DepthFunc = {};
    BOOL StencilEnable = FALSE;
    UINT8 StencilReadMask = 0, StencilWriteMask = 0;
    D3D12_DEPTH_STENCILOP_DESC FrontFace, BackFace;
};

enum D3D12_INPUT_CLASSIFICATION : UINT {
    D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA = 0,
    D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA = 1,
};

// Puts an element behind the one listed before it in the same input slot, rounded up to 4 bytes.
// PipelineState::LinkVertexInputs works out the real offset.
inline constexpr UINT D3D12_APPEND_ALIGNED_ELEMENT = 0xFFFFFFFF;

struct D3D12_INPUT_ELEMENT_DESC {
    // Matched with the shader's input without regard to case, and without the number: TEXCOORD1 is
    // the name TEXCOORD with a SemanticIndex of 1.
    LPCSTR SemanticName = nullptr;
    UINT SemanticIndex = 0;
    DXGI_FORMAT Format = {};
    UINT InputSlot = 0;
    UINT AlignedByteOffset = 0;
    D3D12_INPUT_CLASSIFICATION InputSlotClass = {};
    // How many instances share one record. At 2, instances 0 and 1 read record 0, and instances 2
    // and 3 read record 1.
    UINT InstanceDataStepRate = 0;
};

struct D3D12_INPUT_LAYOUT_DESC {
    const D3D12_INPUT_ELEMENT_DESC* pInputElementDescs = nullptr;
    UINT NumElements = 0;
};

enum D3D12_PRIMITIVE_TOPOLOGY_TYPE : UINT {
    D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED = 0,
    D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE = 3,
};

enum D3D12_INDEX_BUFFER_STRIP_CUT_VALUE : UINT { D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED = 0 };
enum D3D12_PIPELINE_STATE_FLAGS : UINT { D3D12_PIPELINE_STATE_FLAG_NONE = 0 };

struct D3D12_CACHED_PIPELINE_STATE {
    const void* pCachedBlob = nullptr;
    SIZE_T CachedBlobSizeInBytes = 0;
};

struct ID3D12RootSignature;

struct D3D12_GRAPHICS_PIPELINE_STATE_DESC {
    ID3D12RootSignature* pRootSignature = nullptr;
    D3D12_SHADER_BYTECODE VS, PS;
    D3D12_BLEND_DESC BlendState;
    // Has to be set by the caller: PipelineState::Set takes only 0xFFFFFFFF or 1 and so refuses
    // the default of 0.
    UINT SampleMask = 0;
    D3D12_RASTERIZER_DESC RasterizerState;
    D3D12_DEPTH_STENCIL_DESC DepthStencilState;
    D3D12_INPUT_LAYOUT_DESC InputLayout;
    D3D12_INDEX_BUFFER_STRIP_CUT_VALUE IBStripCutValue = {};
    D3D12_PRIMITIVE_TOPOLOGY_TYPE PrimitiveTopologyType = {};
    UINT NumRenderTargets = 0;
    // Only the first NumRenderTargets entries count. An UNKNOWN among them leaves that target out
    // without moving the numbers of the later ones.
    DXGI_FORMAT RTVFormats[8] = {};
    DXGI_FORMAT DSVFormat = {};
    DXGI_SAMPLE_DESC SampleDesc;
    UINT NodeMask = 0;
    D3D12_CACHED_PIPELINE_STATE CachedPSO;
    D3D12_PIPELINE_STATE_FLAGS Flags = {};
};

struct D3D12_COMPUTE_PIPELINE_STATE_DESC {
    ID3D12RootSignature* pRootSignature = nullptr;
    D3D12_SHADER_BYTECODE CS;
    UINT NodeMask = 0;
    D3D12_CACHED_PIPELINE_STATE CachedPSO;
    D3D12_PIPELINE_STATE_FLAGS Flags = {};
};

struct ID3D12PipelineState : ID3D12Pageable {
    D3D12_INTERFACE_ID(22);
};
