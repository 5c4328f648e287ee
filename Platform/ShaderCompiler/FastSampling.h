#pragma once

#include "Platform/ShaderCompiler/TexelFormats.h"

namespace Platform::Shaders {

// The common ways to sample, without the generality of the others: 2D textures in the formats that materials and passes
// use, wrapped or clamped.

/// Whether ReadBilinear or ReadNearest knows these, whichever the sampler's filter needs.
bool IsQuickToSample(const ResourceView& view, const SamplerState& sampler);

/// The four texels around each place, weighed. False when a place needs care that only the general way takes, such as
/// the seam of a wrapped texture; nothing is written then.
bool ReadBilinear(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Float8 out[4]);

/// The same for two levels, this one and the next, whose weight is given.
bool ReadTrilinear(const ResourceView& view, const SamplerState& sampler, int level, float weight, Float8 u, Float8 v,
                   Float8 out[4]);

/// The eight texels around each place of a 3D texture's first level. False for all but filtered half-float colours
/// within clamped edges, as light in a room is kept.
bool ReadVolume(const ResourceView& view, const SamplerState& sampler, const Float8 place[3], Float8 out[4]);

void ReadNearest(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Float8 out[4]);

/// The four depths around each place, in the order upper left, upper right, lower left, lower right, and the weights of
/// the right and the lower ones. The slice is in bytes. False as with ReadBilinear, and for other formats than depths.
bool ReadDepths(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Int8 slice,
                Float8 depths[4], Float8& right, Float8& lower);

} // namespace Platform::Shaders
