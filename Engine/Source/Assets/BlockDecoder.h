#pragma once

#include <array>
#include <cstdint>

// Reads back what the encoder wrote, to measure its loss.
namespace Engine {

/// R, G, B, A bytes of 4 x 4 texels, row by row.
using DecodedBlock = std::array<std::array<std::uint8_t, 4>, 16>;

/// Colour and alpha, which is 0 in the holes of a block with three colours.
void DecodeBc1Block(const std::uint8_t* block, DecodedBlock& texels);
/// One channel; the others stay as they are.
void DecodeBc4Block(const std::uint8_t* block, DecodedBlock& texels, std::size_t channel);
/// False for blocks in other modes than 6.
bool DecodeBc7Block(const std::uint8_t* block, DecodedBlock& texels);

} // namespace Engine
