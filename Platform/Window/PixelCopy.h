#pragma once

#include <cstddef>

namespace Platform {

/// Copies a picture of four-byte pixels between rows of different pitch, in bytes.
void CopySwappingRedAndBlue(void* target, std::size_t targetPitch, const void* source, std::size_t sourcePitch,
                            int width, int height);

} // namespace Platform
