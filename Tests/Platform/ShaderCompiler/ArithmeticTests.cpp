/*
 * Compiles small HLSL compute shaders, runs them for one group of eight threads and compares the
 * results with those of C++. The first three tests go through Evaluate, which puts a single
 * expression into a ready shader and gives each thread its own pair of inputs. The last one has a
 * shader of its own and checks from which place of a constant buffer each member is read.
 */
#include "ShaderFixture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace Platform::Shaders {
namespace {

/// Runs one expression of "x" and "y" for each pair of inputs.
template <typename Out, typename In>
std::vector<Out> Evaluate(const std::string& expression, const char* out, const char* in, std::vector<In> x,
                          std::vector<In> y) {
    // The group has eight threads, each reading the element of its own index. Shorter lists are
    // filled up with zeros and longer ones cut.
    x.resize(8);
    y.resize(8);
    // Placeholder 0 is the input type, 1 the output type and 2 the expression. Doubled braces come
    // out of the formatting as single ones.
    TestShader shader("cs_5_1", fmt::format("StructuredBuffer<{0}> a : register(t0); StructuredBuffer<{0}> b : "
                                            "register(t1); RWStructuredBuffer<{1}> results : register(u0);"
                                            "[numthreads(8, 1, 1)] void Main(uint id : SV_GroupIndex)"
                                            "{{ {0} x = a[id], y = b[id]; results[id] = {2}; }}",
                                            in, out, expression));
    std::vector<Out> results(8);
    shader.BindBuffer(ResourceKind::ShaderResource, 0, x);
    shader.BindBuffer(ResourceKind::ShaderResource, 1, y);
    // The shader writes straight into this vector, which therefore needs its full size before it
    // is bound.
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch();
    return results;
}

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

TEST(ShaderArithmeticTest, FunctionsOfOneNumber) {
    // Small and large numbers, zero, negative ones and halves, so that rounding and signs are
    // tried as well.
    const std::vector<float> x = {0.25f, 1.0f, 2.5f, 0.0f, -0.75f, 7.0f, -3.25f, 100.0f};
    const struct {
        const char* Expression;
        double (*Reference)(double);
        double Tolerance; // relative to results above 1
    } cases[] = {
        {"sin(x)", std::sin, 2e-6},
        {"cos(x)", std::cos, 2e-6},
        {"tan(x)", std::tan, 1e-5},
        {"atan(x)", std::atan, 1e-6},
        {"exp2(x * 0.25)", [](double v) { return std::exp2(v * 0.25); }, 1e-6},
        {"exp(-abs(x))", [](double v) { return std::exp(-std::abs(v)); }, 1e-6},
        {"log2(abs(x) + 0.5)", [](double v) { return std::log2(std::abs(v) + 0.5); }, 1e-6},
        {"pow(abs(x), 2.2)", [](double v) { return std::pow(std::abs(v), 2.2); }, 4e-5},
        {"asin(sin(x))", [](double v) { return std::asin(std::sin(v)); }, 2e-5},
        {"acos(cos(x) * 0.9)", [](double v) { return std::acos(std::cos(v) * 0.9); }, 1e-5},
        {"tanh(x)", std::tanh, 1e-6},
        {"rsqrt(abs(x) + 1)", [](double v) { return 1 / std::sqrt(std::abs(v) + 1); }, 1e-6},
        {"frac(x) + floor(x) + ceil(x) + trunc(x)", [](double v) { return v + std::ceil(v) + std::trunc(v); }, 1e-6},
        {"round(x) + sign(x)", [](double v) { return std::nearbyint(v) + (v > 0) - (v < 0); }, 0},
        {"fmod(x, 2)", [](double v) { return std::fmod(v, 2.0); }, 1e-6},
        {"smoothstep(-1, 3, x)",
         [](double v) {
             // The steps of smoothstep written out: for 2.5, t is 3.5 / 4 = 0.875 and the result
             // about 0.957.
             const double t = std::clamp((v + 1) / 4, 0.0, 1.0);
             return t * t * (3 - 2 * t);
         },
         1e-6},
        {"f16tof32(f32tof16(x))", [](double v) { return v; }, 0},
    };
    for (const auto& [expression, reference, tolerance] : cases) {
        const std::vector<float> results = Evaluate<float>(expression, "float", "float", x, x);
        for (int i = 0; i < 8; ++i) {
            const double expected = reference(x[i]);
            // Below 1 the tolerance is absolute, above it grows with the result: pow(100, 2.2) is
            // about 25119, so 4e-5 allows a difference of about 1. A tolerance of 0 asks for the
            // exact value.
            EXPECT_NEAR(results[i], expected, tolerance * std::max(1.0, std::abs(expected)))
                << expression << " of " << x[i];
        }
    }
}

TEST(ShaderArithmeticTest, WhatIsNoNumberStaysHarmless) {
    const std::vector<float> x = {kNaN, kNaN, 1, kInfinity, -kInfinity, 3e9f, -3e9f, 5e9f};
    const std::vector<float> y = {2, kNaN, kNaN, 2, 2, 2, 2, 2};
    // Saturating NaN gives 0, and the infinities go to the ends of the range.
    EXPECT_EQ(Evaluate<float>("saturate(x)", "float", "float", x, y), (std::vector<float>{0, 0, 1, 1, 0, 1, 0, 1}));
    // If one side is NaN, the other is the result, whichever side that is. Thread 1 has NaN on
    // both and isn't checked.
    const std::vector<float> smaller = Evaluate<float>("min(x, y)", "float", "float", x, y);
    EXPECT_EQ(smaller[0], 2);
    EXPECT_EQ(smaller[2], 1);
    // NaN converts to 0, and what is too large or too small stops at the limits instead of
    // wrapping round.
    EXPECT_EQ(Evaluate<int>("(int)x", "int", "float", x, y),
              (std::vector<int>{0, 0, 1, INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN, INT32_MAX}));
    // Here 3e9 fits and is kept, 5e9 stops at the upper limit, and negative numbers become 0.
    EXPECT_EQ(Evaluate<std::uint32_t>("(uint)x", "uint", "float", x, y),
              (std::vector<std::uint32_t>{0, 0, 1, UINT32_MAX, 0, 3000000000u, 0, UINT32_MAX}));
    // Each comparison has its own bit. With NaN, "<" is false and "!=" true, so a NaN in x gives 2
    // + 4 = 6, while one in y alone gives 2. Minus infinity against 2 gives 1 + 2 = 3.
    EXPECT_EQ(Evaluate<int>("(x < y) + 2 * (x != y) + 4 * isnan(x)", "int", "float", x, y),
              (std::vector<int>{6, 6, 2, 2, 3, 2, 3, 2}));
}

TEST(ShaderArithmeticTest, Integers) {
    using Uints = std::vector<std::uint32_t>;
    const Uints x = {7, 0xFFFFFFFF, 0x80000000, 12345, 0, 0x00FF00F0, 3000000000u, 1};
    // The 0 tries division by zero, where quotient and remainder both have all bits set. The 33
    // tries a shift beyond the width: only its low five bits count, so 1 << 33 gives 2.
    const Uints y = {2, 3, 31, 0, 5, 4, 7, 33};
    const struct {
        const char* Expression;
        std::uint32_t (*Reference)(std::uint32_t, std::uint32_t);
    } cases[] = {
        {"x / y", [](auto a, auto b) { return b ? a / b : ~0u; }},
        {"x % y", [](auto a, auto b) { return b ? a % b : ~0u; }},
        {"x << y", [](auto a, auto b) { return a << (b & 31); }},
        {"x >> y", [](auto a, auto b) { return a >> (b & 31); }},
        {"(uint)((int)x >> y)", [](auto a, auto b) { return std::uint32_t(std::int32_t(a) >> (b & 31)); }},
        {"countbits(x) + firstbithigh(x) * 100 + firstbitlow(x) * 10000",
         [](auto a, auto) {
             // For 7 this is 3 set bits + 2 * 100 + 0 * 10000 = 203. For 0 the two searches give
             // all ones, that is -1 each, which adds up to -10100 in wrapping arithmetic.
             return a ? std::uint32_t(std::popcount(a) + (31 - std::countl_zero(a)) * 100 + std::countr_zero(a) * 10000)
                      : ~0u * 10100u;
         }},
        {"reversebits(x)",
         [](auto a, auto) {
             std::uint32_t result = 0;
             // Bit i moves to place 31 - i, so 1 becomes 0x80000000.
             for (int i = 0; i < 32; ++i) result |= (a >> i & 1) << (31 - i);
             return result;
         }},
        {"max(x, y) - min(x, y)", [](auto a, auto b) { return std::max(a, b) - std::min(a, b); }},
        {"(uint)max((int)x, (int)y)", [](auto a, auto b) { return std::uint32_t(std::max(int(a), int(b))); }},
        {"(uint)((float)x * 0.5)", [](auto a, auto) { return std::uint32_t(float(a) * 0.5f); }},
    };
    for (const auto& [expression, reference] : cases) {
        const Uints results = Evaluate<std::uint32_t>(expression, "uint", "uint", x, y);
        for (int i = 0; i < 8; ++i) EXPECT_EQ(results[i], reference(x[i], y[i])) << expression << " of " << x[i];
    }
}

TEST(ShaderArithmeticTest, ConstantsLieWhereThePlatformPutsThem) {
    // Every thread works out its values with its own id, but stores just the one at that index. So
    // an id inside values[n] counts as n: d[id % 3] in values[1] is d[1].
    TestShader shader("cs_5_1", R"(
        struct Light { float3 place; float range; float3 colour; };
        cbuffer Frame : register(b3, space2)
        {
            float3 a; float2 b; float c; float d[3]; float3 e;
            row_major float4x4 rows; float4x4 columns; Light lights[2]; float3x3 small; float last;
        };
        RWStructuredBuffer<float4> results : register(u0);
        [numthreads(8, 1, 1)] void Main(uint id : SV_GroupIndex)
        {
            float4 values[8];
            values[0] = float4(a, b.y);
            values[1] = float4(c, d[id % 3], e.z, last);
            values[2] = mul(float4(1, 2, 3, 1), rows);
            values[3] = mul(float4(1, 2, 3, 1), columns);
            values[4] = mul(rows, float4(1, 2, 3, 1));
            values[5] = float4(lights[id % 2].colour, lights[1].range);
            values[6] = float4(mul(float3(1, 2, 3), small), rows[1][2]);
            values[7] = float4(columns._12, columns[id / 2].x, columns[0][3], rows._41);
            results[id] = values[id];
        })");
    float frame[96];
    // Each float holds its own index, so a wrong result tells which place was read instead.
    for (int i = 0; i < 96; ++i) frame[i] = float(i);
    // Register 3 and space 2 have to match "b3, space2" in the shader.
    shader.Bind(ResourceKind::ConstantBuffer, 3, frame, 1, 2);
    std::vector<std::array<float, 4>> results(8);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch();

    // By rows of four: a, b c, d0, d1, d2 e, rows (5 to 8), columns (9 to 12), two lights (13 to 16), small (17 to 19).
    const auto at = [&](int row, int column) { return frame[row * 4 + column]; };
    // A row vector times a matrix stored by rows adds up the rows, weighted 1, 2, 3, 1. For row 5,
    // column 0 that is 20 + 48 + 84 + 32 = 184.
    const auto rowVector = [&](int row, int column) {
        return at(row, column) + 2 * at(row + 1, column) + 3 * at(row + 2, column) + at(row + 3, column);
    };
    // Here one stored row of four is multiplied with the vector and summed: 36 + 74 + 114 + 39 =
    // 263 for row 9. It fits a row vector times a matrix stored by columns, and also a matrix
    // stored by rows times a column vector.
    const auto columnVector = [&](int row, int place) {
        return at(row + place, 0) + 2 * at(row + place, 1) + 3 * at(row + place, 2) + at(row + place, 3);
    };
    // Only one place is left behind a, too few for the two floats of b, so b starts row 1 and b.y
    // is at (1, 1).
    EXPECT_EQ(results[0], (std::array{0.f, 1.f, 2.f, at(1, 1)}));
    // Each element of d begins a row of its own, so d[1] is at (3, 0). The last element leaves
    // three places free, which e fills, and "last" likewise fits behind the third column of small.
    EXPECT_EQ(results[1], (std::array{at(1, 2), at(3, 0), at(4, 3), at(19, 3)}));
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(results[2][i], rowVector(5, i));
        EXPECT_EQ(results[3][i], columnVector(9, i));
        EXPECT_EQ(results[4][i], columnVector(5, i));
    }
    // Thread 5 picks lights[1], whose place and range share row 15 while its colour has row 16.
    EXPECT_EQ(results[5], (std::array{at(16, 0), at(16, 1), at(16, 2), at(15, 3)}));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(results[6][i], at(17 + i, 0) + 2 * at(17 + i, 1) + 3 * at(17 + i, 2));
    EXPECT_EQ(results[6][3], at(6, 2));
    // Names such as _12 count from 1, row first, while indices count from 0. In columns, _12 is
    // the first number of the second stored column, (10, 0), and thread 7 reads columns[3].x at
    // (9, 3).
    EXPECT_EQ(results[7], (std::array{at(10, 0), at(9, 3), at(12, 0), at(8, 0)}));
}

} // namespace
} // namespace Platform::Shaders
