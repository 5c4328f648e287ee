#pragma once

#include "Platform/Direct3D12/Types.h"

#include <cstddef>

namespace SoftwareDevice {

/// Decodes a BC7 block of 4 x 4 texels into sixteen RGBA texels of 8 bits, row by row. Blocks without a mode give
/// transparent black.
void DecodeBc7(const std::byte* block, UINT texels[16]);

} // namespace SoftwareDevice
