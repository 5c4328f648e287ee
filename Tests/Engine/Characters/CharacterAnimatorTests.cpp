/*
 * Drives an animator frame by frame and looks at the states, poses, root motion and events that
 * come out. The shared asset has two layers: one moves the body between standing, walking and
 * jumping, the other lays a nod over the head. Tests set parameters, let the transitions finish
 * and only then measure. Root steps and events belong to the latest update, so they are collected
 * after each one.
 */
#include "Engine/Characters/TestPerson.h"

#include "Characters/CharacterAnimator.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace Engine {
namespace {

/// Nods with the head while the body stands, walks or jumps.
CharacterAsset MakeAsset() {
    CharacterFile file = MakeTestPerson();
    file.Clips = {{.Name = "walk", .Recipe = ClipRecipe{"walk"}},
                  {.Name = "jump", .Recipe = ClipRecipe{"jump"}},
                  {.Name = "nod", .Keys = {{.Joint = "head", .Rotation = {{0, {30, 0, 0}}}}}},
                  {.Name = "still"}};
    file.Parameters = {{"speed"}, {"jump", ParameterType::Trigger}, {"nod", ParameterType::Bool}};
    const auto when = [](std::string name, ConditionOp op, float threshold = 0) {
        return std::vector<TransitionCondition>{{std::move(name), op, threshold}};
    };
    // The transition to "jump" names no state to leave, so it is not tied to one, and the way back
    // waits for the whole clip with an exit time of 1. At a speed of exactly 0.1 neither walking
    // condition holds, so the body keeps its state.
    file.Layers = {
        {.Name = "body",
         .States = {{.Name = "stand", .Clip = "still"},
                    {.Name = "go", .Clip = "walk", .SpeedParameter = "speed"},
                    {.Name = "jump", .Clip = "jump", .Loop = false}},
         .Transitions = {{.From = "stand", .To = "go", .When = when("speed", ConditionOp::Greater, 0.1f)},
                         {.From = "go", .To = "stand", .When = when("speed", ConditionOp::Less, 0.1f)},
                         {.To = "jump", .When = when("jump", ConditionOp::Triggered)},
                         {.From = "jump", .To = "stand", .ExitTime = 1}}},
        {.Name = "head",
         .Mask = {{"head"}},
         .States = {{.Name = "rest", .Clip = "still"}, {.Name = "nod", .Clip = "nod"}},
         .Transitions = {{.From = "rest", .To = "nod", .When = when("nod", ConditionOp::IsTrue)}}},
    };
    return CharacterAsset(std::move(file));
}

class CharacterAnimatorTest : public testing::Test {
protected:
    /// Returns how far the clips moved the character.
    float Run(float seconds) {
        float way = 0;
        // Time is counted in whole frames, so 0.1 s makes 6 updates.
        for (int i = 0; i < std::lround(seconds * 60); ++i) {
            m_Animator.Update(1.0f / 60);
            way += m_Animator.RootStep().z;
        }
        return way;
    }

    // Must stay above the animator, which is built from it: members are initialised in the order
    // of their declaration.
    CharacterAsset m_Asset = MakeAsset();
    CharacterAnimator m_Animator{m_Asset};
};

TEST_F(CharacterAnimatorTest, ParametersChooseStatesAndRootMotionAddsUp) {
    EXPECT_EQ(Run(1), 0);
    m_Animator.Set("speed", 1);
    // Half a second lets the blend into the walk finish, so the next run measures even steps: 14
    // units in 10 s, and half of that at half the speed.
    Run(0.5f);
    EXPECT_EQ(m_Animator.StateName(), "go");
    EXPECT_NEAR(Run(10), 14, 0.01f) << "over the ends of ten cycles";
    m_Animator.Set("speed", 0.5f);
    EXPECT_NEAR(Run(10), 7, 0.01f);
    EXPECT_NEAR(m_Animator.Pose()[0].Position.z, 0, 1e-5f) << "the root itself stays under the character";
    m_Animator.Set("speed", 0);
    Run(0.5f);
    EXPECT_EQ(Run(1), 0);
}

TEST_F(CharacterAnimatorTest, ATriggerStartsOneTransition) {
    m_Animator.Set("jump", 1);
    Run(0.1f);
    EXPECT_EQ(m_Animator.StateName(), "jump");
    // Long enough for the jump to play out and the way back to follow. The second after that would
    // show another jump if the trigger were still set.
    Run(1);
    EXPECT_EQ(m_Animator.StateName(), "stand");
    Run(1);
    EXPECT_EQ(m_Animator.StateName(), "stand") << "the trigger is used up";
}

TEST_F(CharacterAnimatorTest, ALayerMovesOnlyItsJoints) {
    m_Animator.Set("speed", 1);
    m_Animator.Set("nod", 1);
    Run(1.25f);
    const auto joint = [&](std::string_view name) {
        return m_Animator.Pose()[static_cast<std::size_t>(m_Asset.Baked.Skeleton.FindJoint(name))].Rotation;
    };
    // The nod is 30 degrees about x, and a quaternion holds the sine of half of it, 15 degrees or
    // pi / 12.
    EXPECT_NEAR(joint("head").x, std::sin(DirectX::XM_PI / 12), 1e-4f);
    EXPECT_GT(std::fabs(joint("hip_l").x), 0.05f) << "the legs walk on";
}

TEST_F(CharacterAnimatorTest, AClipsEventsComeInTheirOrder) {
    AnimationClip& jump = *std::ranges::find(m_Asset.Baked.Clips, "jump", &AnimationClip::Name);
    // The animator exists already, so this relies on it reading the asset's own clip, not a copy.
    // The second event lies right at the clip's end, where the exit transition is due as well.
    jump.Events = {{.Time = jump.Length / 2, .Name = "top"}, {.Time = jump.Length, .Name = "land"}};
    m_Animator.Set("jump", 1);
    std::vector<std::string> heard;
    // Thirty frames beyond the clip's length show that the last event is neither lost nor
    // repeated.
    for (int i = 0; i < 60 * jump.Length + 30; ++i) {
        m_Animator.Update(1.0f / 60);
        for (const ClipEvent* event : m_Animator.Events()) heard.push_back(event->Name);
    }
    EXPECT_EQ(heard, (std::vector<std::string>{"top", "land"}));
}

TEST(CharacterAnimator, AFileWithoutAnimatorPlaysItsIdleClip) {
    CharacterFile file = MakeTestPerson();
    // Idle comes second on purpose of the check: playing simply the first clip would walk and move
    // the root.
    file.Clips = {{.Name = "walk", .Recipe = ClipRecipe{"walk"}}, {.Name = "idle", .Recipe = ClipRecipe{"idle"}}};
    const CharacterAsset asset(file);
    CharacterAnimator animator(asset);
    animator.Update(0.5f);
    EXPECT_EQ(animator.RootStep().z, 0);
    EXPECT_GT(std::fabs(animator.Pose()[3].Rotation.y), 0.01f) << "it looks around";

    file.Clips.clear();
    const CharacterAsset bare(file);
    CharacterAnimator(bare).Update(1); // Nothing to play, and no harm.
}

} // namespace
} // namespace Engine
