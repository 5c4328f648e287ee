#include "Platform/Direct3D12/Bc7.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>

namespace SoftwareDevice {
namespace {

/// 1024 blocks of one mode, with whatever bits follow from a simple generator, as one checksum of their texels.
UINT DecodeMany(unsigned mode) {
    std::uint64_t state = mode;
    UINT sum = 2166136261;
    for (int i = 0; i < 1024; ++i) {
        std::uint64_t words[2];
        for (std::uint64_t& word : words) word = state = state * 6364136223846793005 + 1442695040888963407;
        words[0] = (words[0] >> (mode + 1) << 1 | 1) << mode;
        UINT texels[16];
        DecodeBc7(reinterpret_cast<const std::byte*>(words), texels);
        for (const UINT texel : texels) sum = (sum ^ texel) * 16777619;
    }
    return sum;
}

TEST(Bc7Test, DecodesEveryModeAsOthersDo) {
    // Measured with a decoder that isn't ours.
    constexpr UINT kSums[8] = {0x02E1B0A2, 0xC8140CB6, 0xE3D3DCE4, 0x5861E58F,
                               0x9A416DCF, 0x20D01AB7, 0x8D90122A, 0xE628DEEC};
    for (unsigned mode = 0; mode < 8; ++mode) EXPECT_EQ(DecodeMany(mode), kSums[mode]) << "mode " << mode;

    const std::byte none[16] = {};
    UINT texels[16] = {1, 2, 3};
    DecodeBc7(none, texels);
    for (const UINT texel : texels) EXPECT_EQ(texel, 0u);
}

} // namespace
} // namespace SoftwareDevice
