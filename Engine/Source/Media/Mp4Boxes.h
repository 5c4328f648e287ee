#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// One box of an MP4 file: a header of 8 or 16 bytes with size and type, and what it holds.
struct Mp4Box {
    std::uint64_t Start = 0, Size = 0; ///< The header counts.
    std::uint32_t HeaderSize = 8;
    std::array<char, 4> Type{};

    std::uint64_t End() const { return Start + Size; }
    bool Is(std::string_view type) const { return std::string_view(Type.data(), Type.size()) == type; }
};

/// The boxes that lie one after another in a part of a file. False when they don't fill it exactly.
bool WalkMp4Boxes(std::string_view bytes, std::uint64_t begin, std::uint64_t end, std::vector<Mp4Box>& boxes);

/// Whether a player can begin before it has the whole file.
bool Mp4IndexAtStart(const std::filesystem::path& path);
/// Moves the index before the pictures and sounds, if it isn't there. After a failure the film is as it was.
bool RewriteMp4FastStart(const std::filesystem::path& path, std::string& message);

} // namespace Engine
