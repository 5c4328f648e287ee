/*
 * Defines the plain structs in which vectors and matrices are kept in memory, and the register
 * types in which they are computed. Values go from struct to register, through the arithmetic and
 * back by the load and store functions of Vector.h. The structs start at zero and compare
 * component by component; the register types do neither.
 */
#pragma once

#include <cstdint>
#include <immintrin.h>

namespace DirectX {

inline constexpr float XM_PI = 3.141592654f;
inline constexpr float XM_2PI = 6.283185307f;
inline constexpr float XM_1DIVPI = 0.318309886f;
inline constexpr float XM_1DIV2PI = 0.159154943f;
inline constexpr float XM_PIDIV2 = 1.570796327f;
inline constexpr float XM_PIDIV4 = 0.785398163f;

// The factor is computed first: 90 degrees give 1.5708.
constexpr float XMConvertToRadians(float degrees) { return degrees * (XM_PI / 180.0f); }
constexpr float XMConvertToDegrees(float radians) { return radians * (180.0f / XM_PI); }

/// Four floats in a register.
using XMVECTOR = __m128;
using FXMVECTOR = XMVECTOR;
using GXMVECTOR = XMVECTOR;

// Comparison is exact: -0 equals 0, and NaN equals nothing, not even itself.
struct XMFLOAT2 {
    float x = 0, y = 0;
    bool operator==(const XMFLOAT2&) const = default;
};

struct XMFLOAT3 {
    float x = 0, y = 0, z = 0;
    bool operator==(const XMFLOAT3&) const = default;
};

struct XMFLOAT4 {
    // XMLoadFloat4 and XMStoreFloat4 move all four through the address of x, so these must stay
    // adjacent and in this order.
    float x = 0, y = 0, z = 0, w = 0;
    bool operator==(const XMFLOAT4&) const = default;
};

struct XMINT2 {
    std::int32_t x = 0, y = 0;
    bool operator==(const XMINT2&) const = default;
};

struct XMINT3 {
    std::int32_t x = 0, y = 0, z = 0;
    bool operator==(const XMINT3&) const = default;
};

struct XMUINT2 {
    std::uint32_t x = 0, y = 0;
    bool operator==(const XMUINT2&) const = default;
};

struct XMUINT3 {
    std::uint32_t x = 0, y = 0, z = 0;
    bool operator==(const XMUINT3&) const = default;
};

struct XMUINT4 {
    std::uint32_t x = 0, y = 0, z = 0, w = 0;
    bool operator==(const XMUINT4&) const = default;
};

/// Three rows of three.
struct XMFLOAT3X3 {
    // Row first, then column. Indices are not checked here or in the larger matrices.
    float m[3][3] = {};

    float operator()(int row, int column) const { return m[row][column]; }
    float& operator()(int row, int column) { return m[row][column]; }
    bool operator==(const XMFLOAT3X3&) const = default;
};

/// Four rows of three: an affine transform whose last column is (0, 0, 0, 1).
struct XMFLOAT4X3 {
    float m[4][3] = {};

    float operator()(int row, int column) const { return m[row][column]; }
    float& operator()(int row, int column) { return m[row][column]; }
    bool operator==(const XMFLOAT4X3&) const = default;
};

/// Four rows of four; row 3 holds the translation.
struct XMFLOAT4X4 {
    float m[4][4] = {};

    float operator()(int row, int column) const { return m[row][column]; }
    float& operator()(int row, int column) { return m[row][column]; }
    bool operator==(const XMFLOAT4X4&) const = default;
};

inline constexpr XMFLOAT4X4 kIdentity4x4{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

/// Four rows in registers.
struct XMMATRIX {
    // Not initialized: a matrix declared without values holds garbage until its rows are set.
    XMVECTOR r[4];
};
using FXMMATRIX = const XMMATRIX&;
using CXMMATRIX = const XMMATRIX&;

} // namespace DirectX
