/*
 * Unpacks block-compressed texels on the CPU. GetBlockDecoder picks a function by format, and the
 * BC1, BC3, BC4 and BC5 decoders here are put together from two helpers. DecodeColours writes
 * whole texels, while DecodeChannel replaces one byte of texels that already hold something, so
 * whatever fills the texels must run first. Nothing is kept between calls.
 */
#include "Platform/Direct3D12/BlockCompression.h"

#include "Platform/Direct3D12/Bc7.h"

#include <cstring>

namespace SoftwareDevice {

namespace {

// Copies the bytes because a block needn't be aligned for a UINT64. The shifts in the callers
// count on little-endian order.
UINT64 ReadBits(const std::byte* block) {
    UINT64 bits;
    std::memcpy(&bits, block, 8);
    return bits;
}

constexpr UINT Pack(UINT r, UINT g, UINT b, UINT a) {
    return r | g << 8 | b << 16 | a << 24;
}

/// The colours of a BC1 block. Only BC1 itself has the mode with three colours and a hole.
void DecodeColours(const std::byte* block, UINT texels[16], bool mayHaveHoles) {
    const UINT64 bits = ReadBits(block);
    const UINT ends[2] = {UINT(bits & 0xFFFF), UINT(bits >> 16 & 0xFFFF)};
    UINT c[4][3];
    for (int i = 0; i < 2; ++i) {
        const UINT r = ends[i] >> 11, g = ends[i] >> 5 & 63, b = ends[i] & 31;
        // Repeats the top bits at the bottom so that the full range is reached: 31 becomes 248 | 7
        // = 255, and 0 stays 0.
        c[i][0] = r << 3 | r >> 2, c[i][1] = g << 2 | g >> 4, c[i][2] = b << 3 | b >> 2;
    }
    // The order of the two ends selects the mode; equal ends give three colours and a hole.
    const bool four = !mayHaveHoles || ends[0] > ends[1];
    for (int k = 0; k < 3; ++k) {
        c[2][k] = four ? (2 * c[0][k] + c[1][k] + 1) / 3 : (c[0][k] + c[1][k] + 1) / 2;
        c[3][k] = four ? (c[0][k] + 2 * c[1][k] + 1) / 3 : 0;
    }
    UINT palette[4];
    for (int i = 0; i < 4; ++i) palette[i] = Pack(c[i][0], c[i][1], c[i][2], i == 3 && !four ? 0 : 255);
    for (int i = 0; i < 16; ++i) texels[i] = palette[bits >> (32 + 2 * i) & 3];
}

/// One channel of eight steps, written into the byte at a shift.
void DecodeChannel(const std::byte* block, UINT texels[16], int shift) {
    const UINT64 bits = ReadBits(block);
    const UINT a = UINT(bits & 255), b = UINT(bits >> 8 & 255);
    UINT palette[8] = {a, b};
    if (a > b) {
        // The added 3 rounds to nearest: for a = 255 and b = 0 the first step is (1530 + 3) / 7 =
        // 219.
        for (UINT i = 1; i < 7; ++i) palette[i + 1] = ((7 - i) * a + i * b + 3) / 7;
    } else {
        for (UINT i = 1; i < 5; ++i) palette[i + 1] = ((5 - i) * a + i * b + 2) / 5;
        palette[6] = 0, palette[7] = 255;
    }
    // Sixteen indices of three bits fill bits 16 to 63.
    for (int i = 0; i < 16; ++i)
        texels[i] = (texels[i] & ~(255u << shift)) | palette[bits >> (16 + 3 * i) & 7] << shift;
}

void DecodeBc1(const std::byte* block, UINT texels[16]) {
    DecodeColours(block, texels, true);
}
// Alpha lies in the first eight bytes, the colours in the last eight.
void DecodeBc3(const std::byte* block, UINT texels[16]) {
    DecodeColours(block + 8, texels, false);
    DecodeChannel(block, texels, 24);
}
void DecodeBc4(const std::byte* block, UINT texels[16]) {
    for (int i = 0; i < 16; ++i) texels[i] = Pack(0, 0, 0, 255);
    DecodeChannel(block, texels, 0);
}
void DecodeBc5(const std::byte* block, UINT texels[16]) {
    DecodeBc4(block, texels);
    DecodeChannel(block + 8, texels, 8);
}

} // namespace

BlockDecoder GetBlockDecoder(DXGI_FORMAT format) {
    switch (format) {
    case DXGI_FORMAT_BC1_TYPELESS:
    case DXGI_FORMAT_BC1_UNORM:
    case DXGI_FORMAT_BC1_UNORM_SRGB:
        return DecodeBc1;
    case DXGI_FORMAT_BC3_TYPELESS:
    case DXGI_FORMAT_BC3_UNORM:
    case DXGI_FORMAT_BC3_UNORM_SRGB:
        return DecodeBc3;
    case DXGI_FORMAT_BC4_TYPELESS:
    case DXGI_FORMAT_BC4_UNORM:
        return DecodeBc4;
    case DXGI_FORMAT_BC5_TYPELESS:
    case DXGI_FORMAT_BC5_UNORM:
        return DecodeBc5;
    case DXGI_FORMAT_BC7_TYPELESS:
    case DXGI_FORMAT_BC7_UNORM:
    case DXGI_FORMAT_BC7_UNORM_SRGB:
        return DecodeBc7;
    default:
        return nullptr;
    }
}

} // namespace SoftwareDevice
