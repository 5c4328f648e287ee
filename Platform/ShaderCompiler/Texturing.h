/*
 * Declares operations on textures that serve a whole register of lanes in one call. Sampling,
 * comparing and gathering take a SamplerState, while fetching, storing and changing texels name
 * the place directly and need none.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderServices.h"

namespace Platform::Shaders {

// The texture operations of ShaderServices.

void SampleTexture2D(const ResourceView& view, const SamplerState& sampler, Float8 u, Float8 v, Float8* result);
void SampleTextureLevel2D(const ResourceView& view, const SamplerState& sampler, Float8 u, Float8 v, Float8 level,
                          Float8* result);
void SampleTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, Float8* result);
Float8 CompareTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query);
void GatherTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, Float8* result);
void GatherCompareTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query,
                          Float8* result);
void QueryTextureLevel(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query,
                       Float8* clampedAndRaw);

void FetchTexels(const ResourceView& view, const TexelPlace& place, Float8* result);
// The level is one number for the whole call, whereas SampleTextureLevel2D takes one in each lane.
void FetchTexels2D(const ResourceView& view, Int8 x, Int8 y, std::int32_t level, Float8* result);
// Storing and changing take a lanes argument, which the reading calls don't have.
void StoreTexels(const ResourceView& view, const TexelPlace& place, const Float8* value, std::uint32_t lanes);
Int8 ChangeTexels(const ResourceView& view, const TexelPlace& place, AtomicOperation operation, Int8 value,
                  Int8 expected, std::uint32_t lanes);
// The sizes are plain integers rather than registers, because one level is asked about for the
// whole call.
void QueryTextureSize(const ResourceView& view, std::int32_t level, std::int32_t* sizes);

} // namespace Platform::Shaders
