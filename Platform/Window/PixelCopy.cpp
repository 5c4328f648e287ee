/*
 * Copies pixels row by row with the first and third byte exchanged, eight at a time with AVX2
 * instructions, which the processor must have, and the rest of each row one by one.
 */
#include "Platform/Window/PixelCopy.h"

#include <cstdint>
#include <cstring>
#include <immintrin.h>

namespace Platform {

void CopySwappingRedAndBlue(void* target, std::size_t targetPitch, const void* source, std::size_t sourcePitch,
                            int width, int height) {
    // The shuffle works within each half of 16 bytes, hence the same indices twice.
    const __m256i order = _mm256_setr_epi8(2, 1, 0, 3, 6, 5, 4, 7, 10, 9, 8, 11, 14, 13, 12, 15, 2, 1, 0, 3, 6, 5, 4, 7,
                                           10, 9, 8, 11, 14, 13, 12, 15);
    for (int row = 0; row < height; ++row) {
        auto* to = reinterpret_cast<std::uint32_t*>(static_cast<std::byte*>(target) + row * targetPitch);
        const auto* from =
            reinterpret_cast<const std::uint32_t*>(static_cast<const std::byte*>(source) + row * sourcePitch);
        int x = 0;
        for (; x + 8 <= width; x += 8) {
            const __m256i pixels = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from + x));
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + x), _mm256_shuffle_epi8(pixels, order));
        }
        // Of 19 pixels, 16 are done above and 3 here: 0xFF112233 becomes 0xFF332211.
        for (; x < width; ++x) to[x] = (from[x] & 0xFF00FF00) | (from[x] & 0xFF) << 16 | (from[x] >> 16 & 0xFF);
    }
}

} // namespace Platform
