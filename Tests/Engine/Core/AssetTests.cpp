/*
 * Checks how assets get their ids, how the database keeps them in .meta files beside the assets,
 * and how the cache keeps cooked results. The tests work on real files in temporary folders. The
 * database is asked in both directions, from a path to its meta and from an id to its path, while
 * files appear and move behind its back. The cache is given damaged and misplaced files, which it
 * must treat as missing.
 */
#include "Core/AssetCache.h"
#include "Core/AssetDatabase.h"
#include "Support/TemporaryFolder.h"

namespace Engine {
namespace {

TEST(AssetId, IsWrittenInGroupsAndReadInAnyForm) {
    const AssetId id = {0x0123456789abcdef, 0xfedcba9876543210};
    EXPECT_EQ(IdToText(id), "01234567-89ab-cdef-fedc-ba9876543210");
    // Dashes, braces and capitals make no difference.
    for (const char* text : {"01234567-89ab-cdef-fedc-ba9876543210", "{0123456789ABCDEFFEDCBA9876543210}"})
        EXPECT_EQ(ParseId(text), id);
    // Refused are an empty text, 31 and 33 digits, a letter that isn't a hex digit, and the id of
    // zeros alone.
    for (const char* text : {"", "0123456789abcdeffedcba987654321", "0123456789abcdeffedcba98765432100",
                             "g123456789abcdeffedcba9876543210", "00000000-0000-0000-0000-000000000000"})
        EXPECT_EQ(ParseId(text), std::nullopt) << text;
}

TEST(AssetDatabase, GivesEveryAssetALastingId) {
    const TemporaryFolder folder;
    AssetDatabase database({folder.Path()});
    const std::filesystem::path model = folder.Write("Models/Walker.glb", "");
    // The model has no .meta file yet, so this call makes the id and writes the file.
    const std::optional<AssetMeta> meta = database.LoadMeta(model, "model");
    ASSERT_TRUE(meta);
    EXPECT_EQ(meta->Type, "model");
    EXPECT_TRUE(std::filesystem::exists(MetaPath(model)));
    EXPECT_EQ(database.PathOfId(meta->Id), model);

    // The same name gives the same id, in another folder and in any case.
    const TemporaryFolder other;
    EXPECT_EQ(AssetDatabase({other.Path()}).LoadMeta(other.Write("models/walker.GLB", ""), "model")->Id, meta->Id);

    // A file that came after the scan is found all the same.
    folder.Write("New.png.meta", R"({"id": "00000000-0000-0000-0000-00000000000f"})");
    // Only the .meta file exists, not the picture itself: the path is that of the .meta without
    // its ending. An id that isn't found gives an empty path.
    EXPECT_EQ(database.PathOfId({0, 15}), folder / "New.png");
    EXPECT_EQ(database.PathOfId({0, 16}), "");
    // So is one that was moved.
    std::filesystem::rename(folder / "Models", folder / "Mechs");
    EXPECT_EQ(database.PathOfId(meta->Id), folder / "Mechs/Walker.glb");
}

TEST(AssetDatabase, KeepsImportSettingsAndDependencies) {
    const TemporaryFolder folder;
    AssetDatabase database({folder.Path()});
    AssetMeta meta{.Id = {1, 2}, .Type = "texture"};
    meta.Import.Set("srgb", false);
    meta.Dependencies = {{"Other.png", {3, 4}}};
    ASSERT_TRUE(database.WriteMeta(folder / "A.png", meta));
    // The type in the file wins; the one passed here is only for an asset that has no .meta yet.
    const auto read = database.LoadMeta(folder / "A.png", "ignored");
    ASSERT_TRUE(read);
    EXPECT_EQ(MetaToJson(*read).Dump(), MetaToJson(meta).Dump());

    // Broken text, no object, a newer version, and an id that isn't a text. The file must stay as
    // it is: writing a new one over it would change the id that others refer to.
    for (const char* broken : {"{", "[]", "{\"version\": 2, \"id\": \"1\"}", "{\"id\": 5}"}) {
        folder.Write("B.png.meta", broken);
        EXPECT_FALSE(database.LoadMeta(folder / "B.png", "texture")) << broken;
        EXPECT_EQ(TextOf(folder / "B.png.meta"), broken);
    }
}

TEST(AssetCache, KeepsFilesByKey) {
    // The key is written as 16 hex digits, so 255 becomes 00000000000000ff.
    EXPECT_EQ(AssetCache::PathFor("Textures", 255, ".dds"), AssetCache::CacheRoot() / "Textures/00000000000000ff.dds");

    const TemporaryFolder folder;
    const std::filesystem::path path = folder / "Textures/1.dds";
    EXPECT_EQ(AssetCache::Read(path), std::nullopt);
    // The folder Textures doesn't exist yet; writing makes it.
    ASSERT_TRUE(AssetCache::Write(path, "cooked"));
    EXPECT_EQ(AssetCache::Read(path), "cooked");

    // A file that was cut, changed or written by something else isn't a result.
    const std::string whole = TextOf(path);
    // In turn: cut after 9 bytes, the first byte changed, cut after 3 bytes, and empty.
    for (const std::string& damaged : {whole.substr(0, 9), "C" + whole.substr(1), whole.substr(0, 3), std::string()}) {
        folder.Write("Textures/1.dds", damaged);
        EXPECT_EQ(AssetCache::Read(path), std::nullopt) << damaged;
    }

    // Nor is somebody else's.
    folder.Write("Textures/3.dds", whole);
    // The bytes are whole but were written for another name, so a copied or renamed file doesn't
    // pass for the result of its new key.
    EXPECT_EQ(AssetCache::Read(folder / "Textures/3.dds"), std::nullopt);
    // Removed so that the count below finds only 1.dds and the folder 2.dds; a third entry would
    // be a leftover of the failed write.
    std::filesystem::remove(folder / "Textures/3.dds");

    // A name that is taken by a folder can't be written, and nothing is left behind.
    folder.Write("Textures/2.dds/inside", "");
    EXPECT_FALSE(AssetCache::Write(folder / "Textures/2.dds", "cooked"));
    const std::filesystem::directory_iterator files(folder / "Textures");
    EXPECT_EQ(std::distance(begin(files), end(files)), 2);
}

} // namespace
} // namespace Engine
