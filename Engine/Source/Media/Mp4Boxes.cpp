/*
 * Reads the box structure of MP4 files and can move the index (moov) in front of the media data
 * (mdat). The box walker serves both the top level of a file and the nested boxes inside the
 * index. A rewrite loads the whole film, corrects the chunk offsets in a copy of the index, joins
 * the boxes in their new order and swaps the result in through a temporary file. Until that last
 * rename the film itself isn't written to, so a failure at an earlier step needs no undoing.
 */
#include "Media/Mp4Boxes.h"

#include "Core/Files.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <limits>

namespace Engine {

namespace {

constexpr std::uint64_t kLargestSmallSize = std::numeric_limits<std::uint32_t>::max();

// MP4 numbers are big-endian: the bytes 00 00 01 02 give 258. The caller makes sure that offset +
// width lies within the bytes.
std::uint64_t ReadNumber(std::string_view bytes, std::uint64_t offset, int width) {
    std::uint64_t value = 0;
    for (int i = 0; i < width; ++i)
        value = value << 8 | static_cast<std::uint8_t>(bytes[offset + static_cast<std::uint64_t>(i)]);
    return value;
}

void WriteNumber(std::string& bytes, std::uint64_t offset, int width, std::uint64_t value) {
    for (int i = width - 1; i >= 0; --i, value >>= 8)
        bytes[offset + static_cast<std::uint64_t>(i)] = static_cast<char>(value & 0xFF);
}

/// Corrects the index for its own move to the front, which pushes back all that lay before it.
class OffsetShift {
public:
    OffsetShift(std::string& index, std::uint64_t oldStart) : m_Index(index), m_OldStart(oldStart) {}

    // Descends through the boxes that lead to the offset tables and passes over the others.
    // Positions count from the start of the index copy, its own header included. The depth limit
    // ends the recursion in a file that nests these boxes in one another, and the first failure
    // stops the walk with its message kept.
    bool Walk(std::uint64_t begin, std::uint64_t end, int depth = 0) {
        constexpr int kDeepest = 8; // real files need four
        std::vector<Mp4Box> boxes;
        if (depth > kDeepest || !WalkMp4Boxes(m_Index, begin, end, boxes)) {
            Message = "the index's boxes don't fit together";
            return false;
        }
        return std::ranges::all_of(boxes, [&](const Mp4Box& box) {
            if (box.Is("trak") || box.Is("mdia") || box.Is("minf") || box.Is("stbl"))
                return Walk(box.Start + box.HeaderSize, box.End(), depth + 1);
            if (box.Is("stco")) return Shift(box, 4);
            if (box.Is("co64")) return Shift(box, 8);
            return true;
        });
    }

    std::string Message;

private:
    /// A table of places in the file: version and flags, the number of entries, the entries.
    bool Shift(const Mp4Box& table, int width) {
        const std::uint64_t start = table.Start + table.HeaderSize, length = table.End() - start;
        // The count stands behind the 4 bytes of version and flags, so it is read only if 8 bytes
        // are there. As a 32-bit number times at most 8 it can't overflow the test below. A stco
        // with 20 bytes of content has room for 3 entries; a count of 4 is refused.
        const std::uint64_t count = length < 8 ? 0 : ReadNumber(m_Index, start + 4, 4);
        if (length < 8 || length - 8 < count * static_cast<std::uint64_t>(width)) {
            Message = fmt::format("{} holds fewer offsets than it says", std::string_view(table.Type.data(), 4));
            return false;
        }
        for (std::uint64_t i = 0; i < count; ++i) {
            const std::uint64_t entry = start + 8 + i * static_cast<std::uint64_t>(width);
            const std::uint64_t place = ReadNumber(m_Index, entry, width);
            // Data behind the old index keeps its place: the index leaves from before it and comes
            // back before it. Data in front moves by the index's length. With mdat at 32 and a
            // 500-byte index at 1032, a chunk at 40 goes to 540.
            if (place >= m_OldStart) continue;
            const std::uint64_t moved = place + m_Index.size();
            // A wider entry would make the index longer and so change the very distance that is
            // being added; the move is given up instead.
            if (width == 4 && moved > kLargestSmallSize) {
                Message = "a chunk offset doesn't fit in 32 bits after the move";
                return false;
            }
            WriteNumber(m_Index, entry, width, moved);
        }
        return true;
    }

    std::string& m_Index;
    std::uint64_t m_OldStart;
};

/// Puts the new bytes in the film's place, or leaves it alone.
bool ReplaceFilm(const std::filesystem::path& path, std::string_view bytes, std::string& message) {
    std::filesystem::path temporary = path;
    temporary += ".faststart";
    std::ofstream stream(temporary, std::ios::binary | std::ios::trunc);
    stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // Closing flushes the last bytes, so the state of the stream is tested only afterwards. It
    // also lets go of the file before the rename.
    stream.close();
    std::error_code error, ignored;
    if (!stream) {
        message = "can't write " + ToUtf8(temporary);
    } else {
        std::filesystem::rename(temporary, path, error);
        if (!error) return true;
        message = fmt::format("can't replace the clip: {}", error.message());
    }
    std::filesystem::remove(temporary, ignored); // on a full disk others need the room
    return false;
}

} // namespace

// An empty range is a success without boxes. The range must lie within the bytes, and after a
// failure the vector holds the boxes read up to there.
bool WalkMp4Boxes(std::string_view bytes, std::uint64_t begin, std::uint64_t end, std::vector<Mp4Box>& boxes) {
    boxes.clear();
    while (begin < end) {
        const std::uint64_t left = end - begin;
        if (left < 8) return false;
        Mp4Box box{.Start = begin, .Size = ReadNumber(bytes, begin, 4)};
        std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(begin) + 4, 4, box.Type.begin());
        // Size 1 means that a 64-bit size follows the type, and size 0 that the box runs to the
        // end of the range: after a 32-byte box in a range of 100 it gets 68.
        if (box.Size == 1) {
            if (left < 16) return false;
            box.Size = ReadNumber(bytes, begin + 8, 8);
            box.HeaderSize = 16;
        } else if (box.Size == 0) {
            box.Size = left;
        }
        // A size below the header's could keep the loop from advancing. Comparing with what is
        // left, instead of adding to begin, keeps a huge 64-bit size from wrapping round.
        if (box.Size < box.HeaderSize || box.Size > left) return false;
        boxes.push_back(box);
        begin += box.Size;
    }
    return true;
}

bool Mp4IndexAtStart(const std::filesystem::path& path) {
    const std::optional<std::string> file = ReadFile(path);
    std::vector<Mp4Box> boxes;
    if (!file || !WalkMp4Boxes(*file, 0, file->size(), boxes)) return false;
    // Whichever of the two comes first decides; other boxes before them don't matter.
    const auto first = std::ranges::find_if(boxes, [](const Mp4Box& box) { return box.Is("moov") || box.Is("mdat"); });
    return first != boxes.end() && first->Is("moov");
}

bool RewriteMp4FastStart(const std::filesystem::path& path, std::string& message) {
    const std::optional<std::string> file = ReadFile(path);
    std::vector<Mp4Box> boxes;
    if (!file || !WalkMp4Boxes(*file, 0, file->size(), boxes)) {
        message = "the MP4's boxes can't be read";
        return false;
    }
    const auto find = [&](std::string_view type) {
        return std::ranges::find_if(boxes, [type](const Mp4Box& box) { return box.Is(type); });
    };
    const auto index = find("moov"), media = find("mdat");
    if (index == boxes.end() || media == boxes.end()) {
        message = "no moov or mdat box";
        return false;
    }
    if (index < media) return true;

    const auto bytesOf = [&](const Mp4Box& box) { return std::string_view(*file).substr(box.Start, box.Size); };
    std::string moved(bytesOf(*index));
    if (index->HeaderSize == 8) {
        // At the file's end its size may be left open.
        if (index->Size > kLargestSmallSize) {
            message = "the index's boxes don't fit together";
            return false;
        }
        // A size of 0 meant "to the end of the file". In front of the media it would swallow all
        // that follows, so the real length is written in.
        WriteNumber(moved, 0, 4, index->Size);
    }
    OffsetShift shift(moved, index->Start);
    if (!shift.Walk(index->HeaderSize, moved.size())) {
        message = shift.Message;
        return false;
    }

    std::string result;
    result.reserve(file->size());
    for (auto box = boxes.begin(); box != boxes.end(); ++box) {
        // The index goes directly before the first mdat and is left out at its old place. Its
        // length hasn't changed, so the result is as long as the file was.
        if (box == media) result += moved;
        if (box != index) result += bytesOf(*box);
    }
    return ReplaceFilm(path, result, message);
}

} // namespace Engine
