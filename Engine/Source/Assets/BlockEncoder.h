#pragma once

#include "Physics/Lanes.h"

#include <array>
#include <cstdint>

// Block compression as the GPU reads it. Eight blocks are encoded at once, one in each lane, so that every block goes
// through the same steps, and gets the same bits, as it would by itself.
namespace Engine {

/// One channel of 4 x 4 texels, row by row, as stored: whole numbers from 0 to 255.
using BlockChannel = std::array<Lanes, 16>;
/// Red, green, blue and alpha.
using BlockTexels = std::array<BlockChannel, 4>;
/// 64 bits for each lane's block.
using BlockWords = std::array<std::uint64_t, kLaneCount>;

/// Colours without alpha; always the mode of four colours.
BlockWords EncodeBc1Block(const BlockTexels& texels);
/// A single channel.
BlockWords EncodeBc4Block(const BlockChannel& values);
/// All four channels in mode 6: the lower and the upper half of each block.
std::array<BlockWords, 2> EncodeBc7Block(const BlockTexels& texels);

} // namespace Engine
