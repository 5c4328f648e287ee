#pragma once

#include "Platform/Direct3D12/Formats.h"

#include <cstddef>

namespace SoftwareDevice {

/// Decodes one block of 4 x 4 texels into sixteen RGBA texels of 8 bits, row by row.
using BlockDecoder = void (*)(const std::byte* block, UINT texels[16]);

/// The decoder of a block-compressed format, null for any other.
BlockDecoder GetBlockDecoder(DXGI_FORMAT format);

} // namespace SoftwareDevice
