#pragma once

#include "Platform/ShaderCompiler/ShaderAbi.h"

/// What compiled shaders ask of the program that loads them: the work that is the same for all shaders and would only
/// lengthen their compilation. Free of library headers, as compiled shaders include it.
namespace Platform::Shaders {

enum class LevelChoice : std::uint8_t { Derivatives, Bias, Level, Gradients };

/// A texture access by eight lanes; what an operation has no use for stays unset.
struct TextureQuery {
    Float8 Coordinates[3]; // in the texture's own dimensions; cubes: a direction
    Float8 Slice;          // of array textures
    Float8 Level;          // the level or the bias
    Float8 Dx[3], Dy[3];   // with Gradients
    Float8 Reference;      // of comparisons
    std::int32_t Offset[3] = {0, 0, 0};
    LevelChoice Choice = LevelChoice::Derivatives;
    std::uint8_t Component = 0; // of gathers
    bool Arrayed = false;
};

struct TexelPlace {
    Int8 X = {}, Y = {}, Z = {}; // Z: the depth or the array slice
    Int8 Level = {};
};

enum class AtomicOperation : std::uint8_t { Add, Sub, And, Or, Xor, Exchange, CompareExchange, Min, Max, UMin, UMax };

struct GroupCall {
    void (*Wave)(const GroupCall& call, std::uint32_t wave) = nullptr; // eight threads
    const ShaderContext* Context = nullptr;
    std::uint32_t Group[3] = {0, 0, 0};
    std::uint32_t WaveCount = 0;
    std::byte* Shared = nullptr;
    std::uint32_t Together = 1; // how many groups in x a wave spans
};

struct ShaderServices {
    // Textures. Integer formats give their bits.
    void (*Sample2D)(const ResourceView&, const SamplerState&, Float8 u, Float8 v, Float8* result);
    void (*SampleLevel2D)(const ResourceView&, const SamplerState&, Float8 u, Float8 v, Float8 level, Float8* result);
    void (*Sample)(const ResourceView&, const SamplerState&, const TextureQuery&, Float8* result);
    Float8 (*Compare)(const ResourceView&, const SamplerState&, const TextureQuery&);
    void (*Gather)(const ResourceView&, const SamplerState&, const TextureQuery&, Float8* result);
    void (*GatherCompare)(const ResourceView&, const SamplerState&, const TextureQuery&, Float8* result);
    void (*QueryLevel)(const ResourceView&, const SamplerState&, const TextureQuery&, Float8* clampedAndRaw);
    void (*Fetch)(const ResourceView&, const TexelPlace&, Float8* result);
    void (*Fetch2D)(const ResourceView&, Int8 x, Int8 y, std::int32_t level, Float8* result);
    void (*Store)(const ResourceView&, const TexelPlace&, const Float8* value, std::uint32_t lanes);
    Int8 (*TexelAtomic)(const ResourceView&, const TexelPlace&, AtomicOperation, Int8 value, Int8 expected,
                        std::uint32_t lanes);
    /// Width, height, depth, slices (of cube arrays: cubes) and levels.
    void (*QuerySize)(const ResourceView&, std::int32_t level, std::int32_t* sizes);

    // Thread groups.
    void (*RunGroup)(GroupCall&, std::uint32_t sharedSize, bool hasBarriers);
    void (*Barrier)();
};

} // namespace Platform::Shaders
