#include "Game/Missions/ScriptedGame.h"

#include <gtest/gtest.h>

TEST(SortieTest, APilotCanRunTheWholeChallengeCourse) {
    GameOptions options;
    options.MapName = "ChallengeCourse";
    options.CoursePilot = "kill";
    ScriptedGame game{std::move(options)};
    const CourseRun& course = game.Round.Course;
    ASSERT_TRUE(game.Play(900, [&] { return course.JustFinished; }))
        << "stuck at station " << course.Runner.StationIndex + 1;
    EXPECT_TRUE(course.Runner.Passed);
    EXPECT_LT(course.Runner.CourseTime, course.Runner.Course.TotalPar());
}
