/*
 * Passes a shader's texture samples, comparisons, fetches and stores on to the functions behind
 * services, which handle eight lanes a call. With 16 lanes, a wrapper splits its arguments into
 * lanes 0 to 7 and 8 to 15, makes one call for each half and joins what comes back. Otherwise
 * Query and Place are the services' own types, and a wrapper is a single plain call. Both branches
 * offer the same wrapper signatures, so a caller needn't know the width. The pointer must be set
 * before any wrapper runs.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderMath.h"

/// Set when the shader is loaded. Pixel shaders for two blocks at once are a source file of their own beside this.
extern __attribute__((visibility("hidden"))) const Platform::Shaders::ShaderServices* services;

/// The part of ShaderRuntime.h that asks the program's services for textures. They work on eight lanes.
namespace {

#if SHADER_LANES == 16

/// What TextureQuery and TexelPlace hold, for all lanes.
struct Query {
    // Slice counts only with Arrayed, Level only with the choices Level and Bias, Dx and Dy only
    // with Gradients. Reference is read by compare() alone.
    F Coordinates[3], Slice, Level, Dx[3], Dy[3], Reference;
    std::int32_t Offset[3] = {0, 0, 0};
    LevelChoice Choice = LevelChoice::Derivatives;
    std::uint8_t Component = 0;
    bool Arrayed = false;
};
struct Place {
    I X = {}, Y = {}, Z = {}, Level = {};
};

// Half 0 is lanes 0 to 7; any other i gives lanes 8 to 15.
OP Float8 half(F x, int i) {
    return i ? __builtin_shufflevector(x, x, 8, 9, 10, 11, 12, 13, 14, 15)
             : __builtin_shufflevector(x, x, 0, 1, 2, 3, 4, 5, 6, 7);
}
// Casts between vectors of one size keep the bits, so integers pass through the float shuffle
// unchanged.
OP Int8 half(I x, int i) {
    return Int8(half(F(x), i));
}
OP F join(Float8 a, Float8 b) {
    return __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}
OP I join(Int8 a, Int8 b) {
    return I(join(Float8(a), Float8(b)));
}

/// Asks for the four components of each half.
template <typename Ask>
OP void askhalves(const Ask& ask, F o[4]) {
    // The results wait here until both halves are done; o isn't written between the two calls.
    Float8 left[4], right[4];
    ask(0, left);
    ask(1, right);
    for (int i = 0; i < 4; ++i) o[i] = join(left[i], right[i]);
}

/// Only what the operation reads: once it is inlined, the compiler knows which that is.
OP TextureQuery half(const Query& q, int i) {
    TextureQuery result;
    for (int axis = 0; axis < 3; ++axis) {
        result.Coordinates[axis] = half(q.Coordinates[axis], i);
        result.Offset[axis] = q.Offset[axis];
        // Skips the rest of the loop body, so anything that every choice needs must stand above
        // this line.
        if (q.Choice != LevelChoice::Gradients) continue;
        result.Dx[axis] = half(q.Dx[axis], i);
        result.Dy[axis] = half(q.Dy[axis], i);
    }
    // Reference isn't copied here: an operation that needs it must add it, as compare() does.
    if (q.Arrayed) result.Slice = half(q.Slice, i);
    if (q.Choice == LevelChoice::Level || q.Choice == LevelChoice::Bias) result.Level = half(q.Level, i);
    result.Choice = q.Choice;
    result.Component = q.Component;
    result.Arrayed = q.Arrayed;
    return result;
}
OP TexelPlace half(const Place& place, int i) {
    return {half(place.X, i), half(place.Y, i), half(place.Z, i), half(place.Level, i)};
}

OP void sample2d(const ResourceView& view, const SamplerState& sampler, F u, F v, F o[4]) {
    askhalves([&](int i, Float8* part) { services->Sample2D(view, sampler, half(u, i), half(v, i), part); }, o);
}
// Here each lane has a level of its own, so it is split like the coordinates.
OP void samplelevel2d(const ResourceView& view, const SamplerState& sampler, F u, F v, F level, F o[4]) {
    askhalves(
        [&](int i, Float8* part) {
            services->SampleLevel2D(view, sampler, half(u, i), half(v, i), half(level, i), part);
        },
        o);
}
OP void sample(const ResourceView& view, const SamplerState& sampler, const Query& query, F o[4]) {
    askhalves([&](int i, Float8* part) { services->Sample(view, sampler, half(query, i), part); }, o);
}
OP F compare(const ResourceView& view, const SamplerState& sampler, const Query& query) {
    TextureQuery left = half(query, 0), right = half(query, 1);
    left.Reference = half(query.Reference, 0);
    right.Reference = half(query.Reference, 1);
    return join(services->Compare(view, sampler, left), services->Compare(view, sampler, right));
}
OP void fetch(const ResourceView& view, const Place& place, F o[4]) {
    askhalves([&](int i, Float8* part) { services->Fetch(view, half(place, i), part); }, o);
}
// The level is one number for all lanes and goes to both halves as it is; fetch() takes a level
// for each lane.
OP void fetch2d(const ResourceView& view, I x, I y, int level, F o[4]) {
    askhalves([&](int i, Float8* part) { services->Fetch2D(view, half(x, i), half(y, i), level, part); }, o);
}
// All four components of value are read, so it must point to four vectors.
OP void store(const ResourceView& view, const Place& place, const F* value, std::uint32_t lanes) {
    for (int i = 0; i < 2; ++i) {
        const Float8 part[4] = {half(value[0], i), half(value[1], i), half(value[2], i), half(value[3], i)};
        // The shift comes before the mask: lanes = 0x0F30 gives 0x30 to the first half and 0x0F to
        // the second. A half without lanes is still called, with 0.
        services->Store(view, half(place, i), part, lanes >> i * 8 & 0xFF);
    }
}

#else

typedef TextureQuery Query;
typedef TexelPlace Place;

OP void sample2d(const ResourceView& view, const SamplerState& sampler, F u, F v, F o[4]) {
    services->Sample2D(view, sampler, u, v, o);
}
OP void samplelevel2d(const ResourceView& view, const SamplerState& sampler, F u, F v, F level, F o[4]) {
    services->SampleLevel2D(view, sampler, u, v, level, o);
}
OP void sample(const ResourceView& view, const SamplerState& sampler, const Query& query, F o[4]) {
    services->Sample(view, sampler, query, o);
}
OP F compare(const ResourceView& view, const SamplerState& sampler, const Query& query) {
    return services->Compare(view, sampler, query);
}
OP void fetch(const ResourceView& view, const Place& place, F o[4]) {
    services->Fetch(view, place, o);
}
OP void fetch2d(const ResourceView& view, I x, I y, int level, F o[4]) {
    services->Fetch2D(view, x, y, level, o);
}
// No bits are cut off here: bit i of lanes goes with lane i of the one call.
OP void store(const ResourceView& view, const Place& place, const F* value, std::uint32_t lanes) {
    services->Store(view, place, value, lanes);
}

#endif

} // namespace
