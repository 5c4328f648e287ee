/*
 * Builds small paks in temporary folders and checks how they are hashed, named, opened, read and
 * laid over the disk, then how the data folders of a program are found. Damaged paks are made by
 * patching a good one in memory and writing it out again. A changed index needs a new hash as
 * well, or the reader would stop at the hash and not reach the check that is meant. The test of
 * mounting runs in a child process, because mounts last as long as their process.
 */
#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Core/Pak.h"
#include "Core/Paths.h"
#include "Core/VirtualFileSystem.h"
#include "Support/TemporaryFolder.h"

#include <cstdlib>
#include <cstring>

namespace Engine {
namespace {

// Writes a number over the pak's bytes.
template <typename Number>
std::string Patched(std::string pak, std::size_t offset, Number value) {
    // The type of the number decides how many bytes are replaced: 1 for 'X', 4 for an int, 8 for a
    // std::uint64_t. The range must lie within the pak. The pak is a copy, so the caller's stays
    // good.
    std::memcpy(pak.data() + offset, &value, sizeof value);
    return pak;
}

// The header holds the index's offset at byte 16, its size at byte 24 and its hash at byte 40.
// With the hash renewed, a patched index counts as intact and its entries are looked at one by
// one.
std::string WithIndexHash(std::string pak) {
    std::uint64_t offset, size;
    std::memcpy(&offset, &pak[16], 8);
    std::memcpy(&size, &pak[24], 8);
    return Patched(pak, 40, ContentHash(pak.data() + offset, size));
}

TEST(ContentHash, GivesTheValuesOfShippedPaks) {
    // Paks store these hashes, so a function with other results would report existing paks as
    // damaged.
    EXPECT_EQ(ContentHash(""), 0xaa73e8a32fe6c82aull);
    EXPECT_EQ(ContentHash("12345678"), 0x993fec4fc500c82bull);
    EXPECT_EQ(ContentHash("123456789"), 0xc8f5a270f28bf1fcull);
    // Cutting the text after 8 bytes gives the hash of the whole, but cutting it after 4 doesn't.
    // Callers can't choose the size of their pieces freely.
    EXPECT_EQ(ContentHasher().Update("12345678").Update("9").Finish(), ContentHash("123456789"));
    EXPECT_NE(ContentHasher().Update("1234").Update("56789").Finish(), ContentHash("123456789"));
}

TEST(Pak, NamesCompareWithoutCaseAndDetours) {
    for (const char* name : {"Assets\\UI\\.\\Theme.json", "/assets//ui/theme.json/", "assets/ui/./theme.json",
                             "./ASSETS/././UI//Theme.json"})
        EXPECT_EQ(PakNormaliseName(name), "assets/ui/theme.json");
    // Only a dot that stands alone between slashes is dropped. Two dots stay, as does the dot at
    // the end of "a.".
    EXPECT_EQ(PakNormaliseName("a./b/../c"), "a./b/../c");
    EXPECT_EQ(PakNormaliseName("//"), "");
}

TEST(Pak, DamageIsFoundAndNamed) {
    const TemporaryFolder folder;
    const PakInput kFiles[] = {{"One.txt", folder.Write("1", "first")}, {"Sub/Two.txt", folder.Write("2", "second")}};
    const std::filesystem::path path = folder / "good.pak";
    ASSERT_TRUE(WritePak(path, kFiles));
    const std::string good = TextOf(path);
    // The cases below patch entries relative to this offset, as the index lies behind the data.
    std::uint64_t index;
    std::memcpy(&index, &good[16], 8);

    // The header takes 48 bytes, so 47 are too few, and an index at 47 would begin inside it. A
    // size with all bits set would wrap around when added to the offset, and must be refused all
    // the same. The first entry's offset is changed twice: with the old hash the index is damaged,
    // with a new one the entry itself is named.
    const struct {
        std::string Bytes, Reason;
    } kCases[] = {
        {good, ""},
        {good.substr(0, 47), "too small to be a pak"},
        {"", "too small to be a pak"},
        {Patched(good, 0, 'X'), "not a pak file"},
        {Patched(good, 8, 2), "format version 2 (this build reads 1)"},
        {Patched(good, 16, std::uint64_t{47}), "its index is outside the file (cut short?)"},
        {good.substr(0, good.size() - 1), "its index is outside the file (cut short?)"},
        {Patched(good, 24, ~std::uint64_t{0}), "its index is outside the file (cut short?)"},
        {Patched(good, index, std::uint64_t{49}), "its index is damaged"},
        {Patched(good, 32, std::uint64_t{3}), "its index is damaged"},
        {Patched(good, 32, ~std::uint64_t{0}), "its index is damaged"},
        {WithIndexHash(Patched(good, index + 28, ~0u)), "its index is damaged"},
        {WithIndexHash(Patched(good, index, std::uint64_t{1})), "'One.txt' is outside the data"},
        {WithIndexHash(Patched(good, index + 8, ~std::uint64_t{0})), "'One.txt' is outside the data"},
        {WithIndexHash(Patched(good, index + 24, 1)), "'One.txt' uses compression 1, which this build can't read"},
    };
    for (const auto& [bytes, reason] : kCases) {
        const std::filesystem::path damaged = folder.Write("case.pak", bytes);
        PakReader pak;
        std::string error;
        EXPECT_EQ(pak.Open(damaged, &error), reason.empty()) << reason;
        EXPECT_EQ(error, reason.empty() ? "" : damaged.string() + ": " + reason);
    }

    // A damaged entry fails alone.
    PakReader pak;
    // Byte 48 is the first of the data, so "first" becomes "First". Opening still works, because
    // the bytes of an entry are compared with its hash when it is read.
    ASSERT_TRUE(pak.Open(folder.Write("case.pak", Patched(good, 48, 'F'))));
    std::string error;
    EXPECT_EQ(pak.Read(*pak.Find("one.txt"), &error), std::nullopt);
    EXPECT_EQ(error, (folder / "case.pak").string() + ": 'One.txt' is damaged (its bytes don't match the index)");
    EXPECT_EQ(pak.Read(*pak.Find("sub/two.txt")), "second");
}

void CheckMountedPaks(const TemporaryFolder& disk, const TemporaryFolder& sources) {
    disk.Write("Assets/Loose.txt", "loose");
    disk.Write("Assets/Both.txt", "disk");
    // Lists the files below a folder as one line of paths relative to the disk folder, with a
    // space after each.
    const auto names = [&](const std::filesystem::path& folder) {
        std::string text;
        for (const std::filesystem::path& file : ListFiles(folder))
            text += std::filesystem::relative(file, disk).string() + " ";
        return text;
    };
    EXPECT_EQ(names(disk), "Assets/Both.txt Assets/Loose.txt ");
    // Asked before the first mount, after which the answer changes for good.
    EXPECT_FALSE(RunsFromPaks());

    // The last name would climb out of the mounted folder, and it doesn't turn up in the listings
    // below.
    const PakInput kFirst[] = {{"Assets\\Both.txt", sources.Write("1", "packed")},
                               {"Assets/Maps/Yard.txt", sources.Write("2", "old yard")},
                               {"../Outside.txt", sources.Write("3", "outside")}};
    // The same file as in the first pak, spelled differently. Being mounted later, this pak wins,
    // and the listing shows its spelling.
    const PakInput kSecond[] = {{"assets/maps/yard.TXT", sources.Write("4", "new yard")}};
    ASSERT_TRUE(WritePak(sources / "a.pak", kFirst) && WritePak(sources / "b.pak", kSecond));
    ASSERT_TRUE(MountPak(sources / "a.pak", disk) && MountPak(sources / "b.pak", disk));
    EXPECT_TRUE(RunsFromPaks());

    EXPECT_EQ(ReadFile(disk / "ASSETS/./both.txt"), "packed");
    EXPECT_EQ(ReadFile(disk / "Assets/Loose.txt"), "loose");
    EXPECT_EQ(ReadFile(disk / "Assets/Maps/Yard.txt"), "new yard");
    // Both.txt is on the disk and in a pak but is listed once.
    EXPECT_EQ(names(disk), "Assets/Both.txt Assets/Loose.txt assets/maps/yard.TXT ");
    EXPECT_EQ(names(disk / "assets/MAPS"), "assets/maps/yard.TXT ");

    EXPECT_TRUE(PathExists(disk / "assets/maps/yard.txt"));
    EXPECT_TRUE(PathExists(disk / "Assets/Maps"));
    // The start of a file name isn't a path of its own, and the same goes for folders below.
    EXPECT_FALSE(PathExists(disk / "Assets/Maps/Yar"));
    EXPECT_TRUE(DirectoryExists(disk / "assets/maps"));
    EXPECT_FALSE(DirectoryExists(disk / "assets/map"));

    // The mount root is a folder even when the disk has none.
    ASSERT_TRUE(MountPak(sources / "b.pak", disk / "virtual"));
    EXPECT_TRUE(DirectoryExists(disk / "virtual"));
}

// Mounts can't be undone: a child has mounts of its own.
TEST(VirtualFileSystem, LaysPaksOverTheDisk) {
    const TemporaryFolder disk, sources;
    // The child exits with 0 only if no check failed, even when an ASSERT left the function early.
    // _Exit skips destructors, so the temporary folders remain the parent's to clear away.
    EXPECT_EXIT((CheckMountedPaks(disk, sources), std::_Exit(HasFailure())), testing::ExitedWithCode(0), "");
}

TEST(Paths, FindsTheDataOfTreesAndPackages) {
    const TemporaryFolder tree;
    tree.Write("Engine/Shaders/Mesh.hlsl", "");
    std::filesystem::create_directories(tree / "build/release/bin");
    // The search climbs from the program's folder to the one that contains the engine's data, here
    // three levels up.
    const DataRoots found = FindDataRoots(tree / "build/release/bin", "Engine");
    EXPECT_EQ(found.Game, tree.Path());
    EXPECT_EQ(found.Engine, tree / "Engine");

    const TemporaryFolder package;
    std::filesystem::create_directories(package / "Content");
    // With no engine data in sight, the package folder itself is the answer. An empty Game.pak
    // doesn't change that.
    EXPECT_EQ(FindDataRoots(package, "Engine").Engine, package.Path());
    const PakInput kShader[] = {{"ENGINE/Shaders/Mesh.hlsl", tree / "Engine/Shaders/Mesh.hlsl"}};
    ASSERT_TRUE(WritePak(package / "Content/Game.pak", {}));
    EXPECT_EQ(FindDataRoots(package, "Engine").Engine, package.Path());
    ASSERT_TRUE(WritePak(package / "Content/Engine.pak", kShader));
    // Now the pak supplies the folder, though its names are spelled in another case. A slash at
    // the end does no harm, but a name that leads out of the package isn't followed.
    EXPECT_EQ(FindDataRoots(package, "Engine/").Engine, package / "Engine");
    EXPECT_EQ(FindDataRoots(package, "../Engine").Engine, package.Path());
}

TEST(Paths, AssetNamesStayInTheirFolder) {
    EXPECT_EQ(FindAssetPath("missing.json"), "");
    EXPECT_EQ(FindAssetPath(""), "");
    EXPECT_EQ(FindAssetPath("../README.md"), "");
    // Goes down one folder and up two, so it ends outside although it begins inside.
    EXPECT_EQ(FindAssetPath("Maps/../../README.md"), "");
    EXPECT_EQ(FindAssetPath("/etc/passwd"), "");
    // The comma first asks for the user folder and then passes "other". Once the folder has been
    // handed out, its root can't be moved.
    EXPECT_THROW(SetUserRoot((GetUserFolder(), "other")), std::logic_error);
    // Repeating the current name is accepted, while a different one throws.
    EXPECT_NO_THROW(SetProductName(GetProductName()));
    EXPECT_THROW(SetProductName("Other"), std::logic_error);
}

} // namespace
} // namespace Engine
