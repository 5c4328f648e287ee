/*
 * Runs the whole app in process and checks the exit code that Run returns for a plain run, a
 * picture capture and a set of checks. Each test goes through Play, which overrides the caller's
 * map and start mode.
 */
#include "App/TarvekApp.h"

#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace {

/// Runs the game as its command line would.
int Play(GameOptions options, CheckRunner checks = {}) {
    options.PlayDirectly = true;
    options.MapName = "TestGround";
    return TarvekApp(std::move(options), std::move(checks)).Run();
}

} // namespace

TEST(TarvekApp, EndsAfterItsFrames) {
    GameOptions options;
    options.FrameLimit = 3;
    options.Shoot = true;
    EXPECT_EQ(Play(options), 0);
}

TEST(TarvekApp, TellsWhetherThePictureWasWritten) {
    const TemporaryFolder folder;
    GameOptions options;
    options.CaptureAfterSeconds = 0;
    options.CapturePath = folder / "picture.png";
    EXPECT_EQ(Play(options), 0);
    EXPECT_GT(std::filesystem::file_size(options.CapturePath), 10'000u);

    // The parent of this path is a regular file, so the picture cannot be created there.
    options.CapturePath = folder.Write("file", "") / "picture.png";
    EXPECT_EQ(Play(options), 1);
}

TEST(TarvekApp, GivesFailedChecksAsItsExitCode) {
    GameOptions options;
    options.HandlingReport = true;
    const auto failing = [](int failures) {
        // Captures the count by value because the parameter is gone once the outer lambda returns.
        return [failures](std::span<const MechClass> classes, const CameraTuning&, bool) {
            EXPECT_EQ(classes.size(), 7u);
            return failures;
        };
    };
    EXPECT_EQ(Play(options, failing(0)), 0);
    EXPECT_EQ(Play(options, failing(3)), 3);
    // Where an exit status keeps only its low eight bits, 256 becomes 0, so the count is capped at
    // 255.
    EXPECT_EQ(Play(options, failing(256)), 255) << "256 would read as success";
}
