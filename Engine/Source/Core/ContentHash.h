#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Engine {

/// The engine's 64-bit hash of bytes, fed in pieces. A piece never shares a word with the next one, so the result
/// equals the one-shot hash only when every piece but the last is a multiple of 8 bytes long.
class ContentHasher {
public:
    static constexpr std::uint64_t kSeed = 0x9e3779b97f4a7c15ull;

    explicit ContentHasher(std::uint64_t seed = kSeed) : m_Hash(seed) {}

    ContentHasher& Update(const void* bytes, std::size_t length);
    ContentHasher& Update(std::string_view text) { return Update(text.data(), text.size()); }
    std::uint64_t Finish() const;

private:
    std::uint64_t m_Hash;
    std::uint64_t m_Length = 0;
};

std::uint64_t ContentHash(const void* bytes, std::size_t length);
inline std::uint64_t ContentHash(std::string_view bytes) {
    return ContentHash(bytes.data(), bytes.size());
}

/// A family of independent hashes, one for each seed.
std::uint64_t SeededHash(std::string_view bytes, std::uint64_t seed);

} // namespace Engine
