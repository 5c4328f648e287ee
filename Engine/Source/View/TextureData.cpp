/*
 * Works out how many bytes texture levels take, checks finished chains against that, and makes the
 * smaller levels of RGBA8 pictures. GenerateMips copies the picture in as the first level and
 * halves the last one until it is 1 x 1. Colour goes through one of two shared ByteCurve tables,
 * from bytes to light and back, while alpha is averaged as plain bytes. TextureLevelBytes holds
 * the size rule for both GenerateMips and IsValid.
 */
#include "View/TextureData.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace Engine {

namespace {

/// Between stored bytes and light. Averages are made in light and stored as the nearest byte on the same curve.
class ByteCurve {
public:
    // A byte's threshold lies half a byte below it: on the linear curve 128 begins at 127.5 / 255
    // = 0.5. Byte 0 gets -1, below any light that Decode gives.
    explicit ByteCurve(bool srgb) {
        const auto decode = [srgb](double value) { return static_cast<float>(srgb ? std::pow(value, 2.2) : value); };
        for (int i = 0; i < 256; ++i) {
            m_Light[i] = decode(i / 255.0);
            m_Thresholds[i] = i == 0 ? -1.0f : decode((i - 0.5) / 255.0);
        }
        // Thresholds rise with the byte, so one pass fills the table without starting over. Each
        // entry belongs to the lower edge of its step and is therefore never too high for a light
        // within it.
        for (int i = 0, byte = 0; i <= kSteps; ++i) {
            while (byte < 255 && m_Thresholds[byte + 1] <= static_cast<float>(i) / kSteps) ++byte;
            m_Nearby[i] = static_cast<std::uint8_t>(byte);
        }
    }

    float Decode(std::uint8_t byte) const { return m_Light[byte]; }
    // Light must be within 0..1; 1 itself lands on the extra last entry. On the linear curve 0.504
    // falls in step 516, whose entry is 128, and the loop goes up to 129 because that begins at
    // 0.50392.
    std::uint8_t Encode(float light) const {
        std::uint8_t byte = m_Nearby[static_cast<std::size_t>(light * kSteps)];
        while (byte < 255 && m_Thresholds[byte + 1] <= light) ++byte;
        return byte;
    }

private:
    static constexpr int kSteps = 1024;

    std::array<float, 256> m_Light, m_Thresholds;  ///< A byte's light, and the least light that is stored as it.
    std::array<std::uint8_t, kSteps + 1> m_Nearby; ///< The byte for each step of light, from which it isn't far up.
};

const ByteCurve& CurveFor(bool srgb) {
    static const ByteCurve kLinear(false), kSrgb(true);
    return srgb ? kSrgb : kLinear;
}

TextureLevel HalveLevel(const TextureLevel& source, const ByteCurve& curve) {
    TextureLevel level;
    level.Width = std::max(1u, source.Width / 2);
    level.Height = std::max(1u, source.Height / 2);
    level.Bytes.resize(std::size_t{4} * level.Width * level.Height);
    std::uint8_t* target = level.Bytes.data();
    for (std::uint32_t y = 0; y < level.Height; ++y) {
        // The clamp matters once a side is down to 1: both samples then read the same row or
        // column, so a 4 x 1 level still averages four values per texel.
        const std::size_t row0 = std::size_t{std::min(2 * y, source.Height - 1)} * source.Width;
        const std::size_t row1 = std::size_t{std::min(2 * y + 1, source.Height - 1)} * source.Width;
        for (std::uint32_t x = 0; x < level.Width; ++x, target += 4) {
            const std::size_t x0 = std::min(2 * x, source.Width - 1), x1 = std::min(2 * x + 1, source.Width - 1);
            const std::uint8_t* texels[] = {&source.Bytes[4 * (row0 + x0)], &source.Bytes[4 * (row0 + x1)],
                                            &source.Bytes[4 * (row1 + x0)], &source.Bytes[4 * (row1 + x1)]};
            for (int c = 0; c < 3; ++c) {
                float sum = 0;
                for (const std::uint8_t* texel : texels) sum += curve.Decode(texel[c]);
                target[c] = curve.Encode(sum / 4);
            }
            // Adding 2 before the division rounds to the nearest: 0, 0, 1, 1 gives 1, not 0.
            target[3] = static_cast<std::uint8_t>((texels[0][3] + texels[1][3] + texels[2][3] + texels[3][3] + 2) / 4);
        }
    }
    return level;
}

} // namespace

std::string_view TextureKindName(TextureKind kind) {
    constexpr std::string_view kNames[] = {"RGBA8", "BC1", "BC3", "BC4", "BC5", "BC7"};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(kNames) ? kNames[index] : "?";
}

std::uint64_t TextureLevelBytes(TextureKind kind, std::uint32_t width, std::uint32_t height) {
    if (!IsBlockKind(kind)) return std::uint64_t{4} * width * height;
    // A block that is only partly covered counts whole: 5 x 3 texels take 2 x 1 blocks, 16 bytes
    // as BC1 and 32 as BC7.
    const std::uint64_t blocks = ((std::uint64_t{width} + 3) / 4) * ((std::uint64_t{height} + 3) / 4);
    return blocks * (kind == TextureKind::Bc1 || kind == TextureKind::Bc4 ? 8 : 16);
}

// Only the largest level of a block kind must be a multiple of 4 on both sides; the halved ones
// may be 2 or 1 wide and still fill a block. The chain may end before 1 x 1.
bool TextureData::IsValid() const {
    if (Levels.empty() || Levels.size() > kMaxLevels || Kind > TextureKind::Bc7) return false;
    std::uint32_t width = Levels[0].Width, height = Levels[0].Height;
    if (width == 0 || height == 0 || (IsBlockKind(Kind) && (width % 4 || height % 4))) return false;
    for (const TextureLevel& level : Levels) {
        if (level.Width != width || level.Height != height ||
            level.Bytes.size() != TextureLevelBytes(Kind, width, height))
            return false;
        width = std::max(1u, width / 2);
        height = std::max(1u, height / 2);
    }
    return true;
}

std::uint64_t TextureData::ByteCount() const {
    std::uint64_t bytes = 0;
    for (const TextureLevel& level : Levels) bytes += level.Bytes.size();
    return bytes;
}

std::vector<TextureLevel> GenerateMips(std::span<const std::uint8_t> pixels, std::uint32_t width, std::uint32_t height,
                                       bool srgb) {
    const std::uint64_t size = TextureLevelBytes(TextureKind::Rgba8, width, height);
    // An empty result means a side of 0 or too few bytes. Bytes beyond the picture's size are
    // ignored.
    if (size == 0 || pixels.size() < size) return {};
    std::vector<TextureLevel> levels(1);
    levels[0] = {width, height, {pixels.begin(), pixels.begin() + static_cast<std::ptrdiff_t>(size)}};
    while (levels.back().Width > 1 || levels.back().Height > 1)
        levels.push_back(HalveLevel(levels.back(), CurveFor(srgb)));
    return levels;
}

} // namespace Engine
