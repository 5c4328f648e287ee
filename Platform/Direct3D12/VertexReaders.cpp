/*
 * Chooses and implements the functions that fetch one attribute of eight vertices at once and turn
 * it into one Float8 per component. GetVertexReader makes the component count a template argument,
 * and Choose maps the format to an instance, so neither is decided again per vertex. Integers
 * travel as raw bits in the float lanes.
 */
#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/PipelineState.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace SoftwareDevice {

namespace {

/// One to four 32-bit components, floats or integers. Sixteen bytes are read whatever the count: buffers have that much
/// room behind them.
template <int Given, int Wanted>
void Read32(const std::byte* const vertices[8], Float8* out) {
    const auto load = [&](int i) { return _mm_loadu_ps(reinterpret_cast<const float*>(vertices[i])); };
    // A single component is gathered with four bytes per vertex, straight into the lanes.
    if constexpr (Given == 1) {
        for (int i = 0; i < 8; ++i) std::memcpy(reinterpret_cast<char*>(&out[0]) + 4 * i, vertices[i], 4);
    } else {
        // Unpack and shuffle stay within 128-bit halves. Pairing vertex 0 with 4, 1 with 5 and so
        // on brings the results out in the order 0 to 7.
        const __m256 a = _mm256_set_m128(load(4), load(0)), b = _mm256_set_m128(load(5), load(1));
        const __m256 c = _mm256_set_m128(load(6), load(2)), d = _mm256_set_m128(load(7), load(3));
        // The lower half of xy0 now holds x0 x1 y0 y1, that of xy1 x2 x3 y2 y3.
        const __m256 xy0 = _mm256_unpacklo_ps(a, b), xy1 = _mm256_unpacklo_ps(c, d);
        const __m256 zw0 = _mm256_unpackhi_ps(a, b), zw1 = _mm256_unpackhi_ps(c, d);
        // 0x44 joins the low pairs of both operands, giving x0 x1 x2 x3, and 0xEE the high pairs,
        // giving the y values.
        out[0] = (Float8)_mm256_shuffle_ps(xy0, xy1, 0x44);
        // The caller provides Wanted vectors, so nothing may be written beyond them.
        if constexpr (Wanted > 1) out[1] = (Float8)_mm256_shuffle_ps(xy0, xy1, 0xEE);
        if constexpr (Wanted > 2 && Given > 2) out[2] = (Float8)_mm256_shuffle_ps(zw0, zw1, 0x44);
        if constexpr (Wanted > 3 && Given > 3) out[3] = (Float8)_mm256_shuffle_ps(zw0, zw1, 0xEE);
    }
    for (int i = Given; i < Wanted; ++i) out[i] = Splat(i == 3 ? 1.0f : 0.0f);
}

/// Smaller components, one vertex at a time.
template <typename T, int Given, int Wanted, float (*Decode)(T)>
void ReadSmall(const std::byte* const vertices[8], Float8* out) {
    for (int i = 0; i < 8; ++i) {
        T values[Given];
        // Copies exactly the attribute's bytes, at any alignment.
        std::memcpy(values, vertices[i], sizeof(values));
        for (int c = 0; c < Wanted; ++c) out[c][i] = c < Given ? Decode(values[c]) : c == 3 ? 1.0f : 0.0f;
    }
}

// For unsigned types only: T(-1) is then the largest value, 255 or 65535.
template <typename T>
float Unorm(T v) {
    return float(v) / float(T(-1));
}
// The divisor is 127 or 32767. The lowest value would fall just below -1, so -128 and -127 both
// give -1.
template <typename T>
float Snorm(T v) {
    return std::max(float(v) / float((1 << (8 * sizeof(T) - 1)) - 1), -1.0f);
}
// Keeps the integer's bits: 5 becomes the float whose pattern is 0x00000005, not 5.0.
template <typename T>
float Bits(T v) {
    return std::bit_cast<float>(std::int32_t(v));
}
float Half(UINT16 v) {
    return _cvtsh_ss(v);
}

// Yields null for a format without a reader.
template <int Wanted>
VertexReader Choose(DXGI_FORMAT format) {
    switch (format) {
    case DXGI_FORMAT_R32_FLOAT:
    case DXGI_FORMAT_R32_UINT:
    case DXGI_FORMAT_R32_SINT:
        return Read32<1, Wanted>;
    case DXGI_FORMAT_R32G32_FLOAT:
    case DXGI_FORMAT_R32G32_UINT:
    case DXGI_FORMAT_R32G32_SINT:
        return Read32<2, Wanted>;
    case DXGI_FORMAT_R32G32B32_FLOAT:
    case DXGI_FORMAT_R32G32B32_UINT:
    case DXGI_FORMAT_R32G32B32_SINT:
        return Read32<3, Wanted>;
    case DXGI_FORMAT_R32G32B32A32_FLOAT:
    case DXGI_FORMAT_R32G32B32A32_UINT:
    case DXGI_FORMAT_R32G32B32A32_SINT:
        return Read32<4, Wanted>;
    case DXGI_FORMAT_R16G16_FLOAT:
        return ReadSmall<UINT16, 2, Wanted, Half>;
    case DXGI_FORMAT_R16G16B16A16_FLOAT:
        return ReadSmall<UINT16, 4, Wanted, Half>;
    case DXGI_FORMAT_R16G16_UNORM:
        return ReadSmall<UINT16, 2, Wanted, Unorm>;
    case DXGI_FORMAT_R16G16B16A16_UNORM:
        return ReadSmall<UINT16, 4, Wanted, Unorm>;
    case DXGI_FORMAT_R16G16B16A16_SNORM:
        return ReadSmall<std::int16_t, 4, Wanted, Snorm>;
    case DXGI_FORMAT_R16G16B16A16_UINT:
        return ReadSmall<UINT16, 4, Wanted, Bits>;
    case DXGI_FORMAT_R8G8B8A8_UNORM:
        return ReadSmall<UINT8, 4, Wanted, Unorm>;
    case DXGI_FORMAT_R8G8B8A8_SNORM:
        return ReadSmall<std::int8_t, 4, Wanted, Snorm>;
    case DXGI_FORMAT_R8G8B8A8_UINT:
        return ReadSmall<UINT8, 4, Wanted, Bits>;
    default:
        return nullptr;
    }
}

} // namespace

// Any count other than 1, 2 or 3, even 0, gets a reader that writes four vectors.
VertexReader GetVertexReader(DXGI_FORMAT format, UINT components) {
    switch (components) {
    case 1:
        return Choose<1>(format);
    case 2:
        return Choose<2>(format);
    case 3:
        return Choose<3>(format);
    default:
        return Choose<4>(format);
    }
}

} // namespace SoftwareDevice
