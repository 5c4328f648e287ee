/*
 * Assembles tiny MP4 files from nested boxes, lets RewriteMp4FastStart move the index before the
 * media, and compares the result byte for byte. The chunk places in the index count from the start
 * of the file, so they must grow by the index's size when it moves ahead of them. Damaged files
 * have to be refused with a message and stay as they were.
 */
#include "Media/Mp4Boxes.h"

#include "Support/TemporaryFolder.h"

using namespace Engine;

namespace {

// Writes the highest byte first, as MP4 does: 258 becomes 0, 0, 1, 2. Bits beyond the width are
// dropped.
std::string Number(std::uint64_t value, int width = 4) {
    std::string bytes;
    for (int i = width - 1; i >= 0; --i) bytes += static_cast<char>(value >> (i * 8) & 0xFF);
    return bytes;
}

// The size includes the eight bytes of size and type, so Box("ftyp", "isom") starts with 12.
std::string Box(std::string_view type, const std::string& contents) {
    return Number(8 + contents.size()) + std::string(type) + contents;
}

/// An index with one table of chunk places, which claims to hold `count`.
std::string MakeIndex(std::string_view table, const std::string& places, std::uint64_t count) {
    // The count is written as given and not checked against the places, so that a test can make it
    // lie.
    const std::string chunks = Box(table, Number(0) + Number(count) + places);
    return Box("moov", Box("mvhd", "head") + Box("trak", Box("mdia", Box("minf", Box("stbl", chunks)))));
}

const std::string kType = Box("ftyp", "isom"), kMedia = Box("mdat", "pictures"), kFree = Box("free", "");

struct Rewrite {
    bool Ok = false;
    std::string Message, Bytes;
};
// Besides returning the outcome, this checks what must hold for good and damaged files alike: the
// index is at the start exactly when the rewrite succeeded, and no temporary file is left.
Rewrite RewriteBytes(const std::string& bytes) {
    const TemporaryFolder folder;
    const std::filesystem::path path = folder.Write("film.mp4", bytes);
    Rewrite result;
    result.Ok = RewriteMp4FastStart(path, result.Message);
    result.Bytes = TextOf(path);
    EXPECT_EQ(Mp4IndexAtStart(path), result.Ok);
    EXPECT_FALSE(std::filesystem::exists(folder / "film.mp4.faststart"));
    return result;
}

} // namespace

TEST(Mp4Boxes, MoveTheIndexToTheFront) {
    // The first byte of the pictures: 12 bytes of ftyp and 8 of mdat's header make 20. The stco
    // index takes 76 bytes, so after the move the place must read 96.
    const std::uint64_t media = kType.size() + 8;
    for (const auto& [table, width] : {std::pair("stco", 4), std::pair("co64", 8)}) {
        const std::string index = MakeIndex(table, Number(media, width) + Number(media + 4, width), 2);
        const std::uint64_t moved = media + index.size();
        const std::string movedIndex = MakeIndex(table, Number(moved, width) + Number(moved + 4, width), 2);
        const Rewrite result = RewriteBytes(kType + kMedia + kFree + index);
        EXPECT_TRUE(result.Ok) << result.Message;
        EXPECT_EQ(result.Bytes, kType + movedIndex + kMedia + kFree) << table;
        EXPECT_EQ(RewriteBytes(result.Bytes).Bytes, result.Bytes) << "nothing is left to move";
    }

    // An index that runs to the file's end gets a size of its own, or it would swallow the pictures.
    std::string index = MakeIndex("stco", Number(media), 1);
    const std::string moved = MakeIndex("stco", Number(media + index.size()), 1);
    index.replace(0, 4, Number(0));
    EXPECT_EQ(RewriteBytes(kType + kMedia + index).Bytes, kType + moved + kMedia);

    // What lies behind the index stays where it is.
    const std::uint64_t behind = kType.size() + kMedia.size() + moved.size() + 8;
    const std::string later = MakeIndex("stco", Number(behind), 1);
    EXPECT_EQ(RewriteBytes(kType + kMedia + later + kMedia).Bytes, kType + later + kMedia + kMedia);
}

TEST(Mp4Boxes, LeaveDamagedFilesAlone) {
    std::string deep = Box("stbl", "");
    // The boxes fit each other, but they nest far deeper than a real index, and the rewrite must
    // refuse them.
    for (int i = 0; i < 2000; ++i) deep = Box("trak", deep);
    // The sizes are wrong in different ways: 4 is less than a header, and 1 announces a 64-bit
    // size, here the largest there is. Seven bytes are too few for a box. The count of 0xFFFFFFFF
    // would overflow 32 bits when multiplied by four, and the co64 table has four bytes where an
    // entry needs eight.
    const struct {
        std::string Bytes;
        std::string_view Message;
    } cases[] = {
        {"short", "the MP4's boxes can't be read"},
        {kType + Number(4) + "moov", "the MP4's boxes can't be read"},
        {kType + Number(1) + "moov" + Number(~0ull, 8), "the MP4's boxes can't be read"},
        {kType + kMedia, "no moov or mdat box"},
        {kMedia + Box("moov", "1234567"), "the index's boxes don't fit together"},
        {kMedia + Box("moov", deep), "the index's boxes don't fit together"},
        {kMedia + MakeIndex("stco", Number(8), 0xFFFFFFFF), "stco holds fewer offsets than it says"},
        {kMedia + MakeIndex("co64", Number(8), 1), "co64 holds fewer offsets than it says"},
    };
    for (const auto& each : cases) {
        const Rewrite result = RewriteBytes(each.Bytes);
        EXPECT_FALSE(result.Ok);
        EXPECT_EQ(result.Message, each.Message);
        EXPECT_EQ(result.Bytes, each.Bytes);
    }
}
