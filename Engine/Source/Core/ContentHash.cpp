/*
 * Folds bytes into a 64-bit state, a word of eight at a time, and scrambles the state at the end;
 * ContentHasher keeps that state between pieces, while SeededHash runs the same steps in one go
 * with an extra round.
 */
#include "Core/ContentHash.h"

#include <cstring>

namespace Engine {

namespace {

constexpr std::uint64_t kWordFactor = 0xa0761d6478bd642full;
constexpr std::uint64_t kTailFactor = 0xe7037ed1a0b428dbull;
constexpr std::uint64_t kLengthFactor = 0x8ebc6af09c88c6e3ull;
constexpr std::uint64_t kLastFactor = 0xff51afd7ed558ccdull;

std::uint64_t Mix(std::uint64_t value, std::uint64_t factor) {
    __extension__ using Product = unsigned __int128;
    const Product product = static_cast<Product>(value) * factor;
    // Folding the upper half of the product onto the lower lets high input bits reach low result
    // bits.
    return static_cast<std::uint64_t>(product >> 64) ^ static_cast<std::uint64_t>(product);
}

std::uint64_t Absorb(std::uint64_t hash, const unsigned char* bytes, std::size_t length) {
    for (; length >= 8; bytes += 8, length -= 8) {
        std::uint64_t word;
        std::memcpy(&word, bytes, 8);
        hash = Mix(hash ^ word, kWordFactor);
    }
    if (length > 0) {
        std::uint64_t tail = 0;
        std::memcpy(&tail, bytes, length);
        // The length sits in the top byte, so 0x41 and 0x41 0x00, whose padded tails are equal,
        // still differ by 1 and 2 there.
        hash = Mix(static_cast<std::uint64_t>(length) << 56 ^ hash ^ tail, kTailFactor);
    }
    return hash;
}

std::uint64_t Spread(std::uint64_t value) {
    value ^= value >> 33;
    value *= kLastFactor;
    return value ^ value >> 33;
}

} // namespace

ContentHasher& ContentHasher::Update(const void* bytes, std::size_t length) {
    m_Hash = Absorb(m_Hash, static_cast<const unsigned char*>(bytes), length);
    m_Length += length;
    return *this;
}

std::uint64_t ContentHasher::Finish() const {
    // The state isn't changed, so Update may go on afterwards.
    return Spread(Mix(m_Length ^ m_Hash, kLengthFactor));
}

std::uint64_t ContentHash(const void* bytes, std::size_t length) {
    return ContentHasher().Update(bytes, length).Finish();
}

std::uint64_t SeededHash(std::string_view bytes, std::uint64_t seed) {
    const std::uint64_t length = bytes.size();
    const std::uint64_t hash =
        Absorb(seed ^ ContentHasher::kSeed, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    // Because of the extra Mix, seed 0 doesn't give the result of ContentHash.
    return Spread(Mix(Mix(length ^ hash, kWordFactor) ^ (length + 8), kLengthFactor));
}

} // namespace Engine
