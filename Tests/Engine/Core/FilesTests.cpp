/*
 * Checks reading whole files and replacing them in one step, so that a reader finds either the old
 * bytes or the new. The tests go from plain reads to writes with a backup, then writes that must
 * fail, and last several processes that replace one file at once while some are killed.
 */
#include "Core/Files.h"
#include "Support/TemporaryFolder.h"

#include <sys/wait.h>
#include <unistd.h>

namespace Engine {
namespace {

TEST(Files, ReadsWholeFilesAndNothingElse) {
    const TemporaryFolder folder;
    // The length is given because the text holds a zero. The line ending must come back as it is.
    const std::string bytes("a\0b\r\n", 5);
    EXPECT_EQ(ReadFile(folder.Write("file", bytes)), bytes);
    // An empty file is an empty text, which differs from a missing file or a folder, where there
    // is no value.
    EXPECT_EQ(ReadFile(folder.Write("empty", "")), "");
    EXPECT_EQ(ReadFile(folder / "missing"), std::nullopt);
    EXPECT_EQ(ReadFile(folder), std::nullopt);
}

TEST(Files, AnAtomicWriteKeepsTheOldFileAsBackup) {
    const TemporaryFolder folder;
    // The folder "new" doesn't exist; the first write makes it, and has no old file to back up.
    const std::filesystem::path file = folder / "new/Settings.json";
    std::string error;
    ASSERT_TRUE(WriteFileAtomic(file, "first", true, &error)) << error;
    EXPECT_FALSE(std::filesystem::exists(folder / "new/Settings.json.bak"));
    ASSERT_TRUE(WriteFileAtomic(file, "second", true, &error)) << error;
    EXPECT_EQ(TextOf(file), "second");
    EXPECT_EQ(TextOf(folder / "new/Settings.json.bak"), "first");
    EXPECT_FALSE(std::filesystem::exists(folder / "new/Settings.json.tmp"));
}

TEST(Files, AFailedWriteLeavesTheTargetAlone) {
    const TemporaryFolder folder;
    // A folder with something in it can't be replaced by a file, so the write fails at its last
    // step. The one into /proc fails at the first, when the .tmp file is made, and the error tells
    // which.
    folder.Write("target/inside", "kept");
    std::string error;
    EXPECT_FALSE(WriteFileAtomic(folder / "target", "new", false, &error));
    EXPECT_TRUE(error.starts_with("can't replace " + (folder / "target").string() + " (error ")) << error;
    EXPECT_EQ(TextOf(folder / "target/inside"), "kept");

    EXPECT_FALSE(WriteFileAtomic("/proc/none/file", "new", false, &error));
    EXPECT_TRUE(error.starts_with("can't create /proc/none/file.tmp (error ")) << error;
}

TEST(Files, WritersOfOneFileNeverMixTheirBytes) {
    // Several processes replace a file as fast as they can, and some are killed in the middle.
    const TemporaryFolder folder;
    // Filled before the writers start, so the first reads find a whole file too.
    const std::filesystem::path file = folder.Write("shared", std::string(100'000, '0'));
    std::vector<pid_t> writers;
    for (char letter = 'a'; letter < 'e'; ++letter) {
        const pid_t writer = fork();
        // The child stays in this loop until it is killed and so never runs the rest of the test.
        if (writer == 0)
            for (;;) WriteFileAtomic(file, std::string(100'000, letter), false);
        writers.push_back(writer);
    }
    std::string broken;
    for (int i = 0; i < 300; ++i) {
        if (i == 100) kill(writers[0], SIGKILL);
        if (i == 200) kill(writers[1], SIGKILL);
        const std::string text = TextOf(file);
        // A whole file is 100,000 times the same letter; a second letter or another length means
        // that writes got mixed or cut.
        if (text != std::string(100'000, text.empty() ? ' ' : text[0])) broken = text.substr(0, 20);
        usleep(500);
    }
    // Two of them are dead already, but until waitpid their process ids aren't given to others, so
    // the second kill hits nobody else. The writers have to be gone before the last write and
    // before the folder is removed.
    for (const pid_t writer : writers) {
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
    }
    EXPECT_EQ(broken, "");

    // What a killed writer left behind is in nobody's way.
    std::string error;
    EXPECT_TRUE(WriteFileAtomic(file, "last", false, &error)) << error;
}

} // namespace
} // namespace Engine
