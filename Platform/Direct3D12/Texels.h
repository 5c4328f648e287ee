#pragma once

#include "Platform/Direct3D12/Pipeline.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

namespace SoftwareDevice {

using Platform::Shaders::Float8;
using Int8 = Platform::Shaders::Int8;

enum class ComponentKind : UINT8 { None, Float, Unorm, Snorm, Uint, Sint };

/// What the device knows of a format.
struct FormatFacts {
    UINT8 Bytes = 0; ///< of a texel, or of a 4 x 4 block; 0: the device doesn't have the format
    UINT8 Components = 0;
    UINT8 BlockSize = 1; ///< 4 for block-compressed formats
    ComponentKind Kind = ComponentKind::None;
    bool Srgb = false;
    bool RenderTarget = false;
    DXGI_FORMAT Family = DXGI_FORMAT_UNKNOWN; ///< formats of one family can be copied and viewed as each other
};

const FormatFacts& GetFormatFacts(DXGI_FORMAT format);

/// How the device keeps a format's texels: block-compressed ones lie decoded in memory.
DXGI_FORMAT GetStoredFormat(DXGI_FORMAT format);

/// Bytes of a texel as kept in memory.
UINT GetStoredBytes(DXGI_FORMAT format);

/// Writes one texel from four floats, or for integer formats from four integers given as their bits.
void EncodeTexel(DXGI_FORMAT format, const UINT bits[4], std::byte* texel);

/// How the output merger mixes a shader's colour into a target.
struct BlendRule {
    bool Enabled = false; ///< false: the colour replaces what was there
    UINT8 WriteMask = 15;
    D3D12_BLEND SourceColour = D3D12_BLEND_ONE, DestinationColour = D3D12_BLEND_ZERO;
    D3D12_BLEND_OP ColourOperation = D3D12_BLEND_OP_ADD;
    D3D12_BLEND SourceAlpha = D3D12_BLEND_ONE, DestinationAlpha = D3D12_BLEND_ZERO;
    D3D12_BLEND_OP AlphaOperation = D3D12_BLEND_OP_ADD;
};

/// Writes the marked pixels of a 4 x 2 block. The target's memory holds whole blocks.
using BlockWriter = void (*)(std::byte* block, UINT rowPitch, const Float8 colour[4], Int8 mask, const BlendRule& rule,
                             const float blendFactor[4]);

/// The writer for a target format; null when the device can't draw to it.
BlockWriter GetBlockWriter(DXGI_FORMAT format, const BlendRule& rule);

} // namespace SoftwareDevice
