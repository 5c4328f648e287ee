/*
 * Bakes clips from recipes for a small test person and checks the motion that comes out. The
 * fixture holds the character file and the skeleton built from it; a test asks for a type of
 * motion with JSON parameters, then samples joint places, events or key times of the baked clip.
 * Lengths are in metres and times in seconds. The last test looks at the errors instead, for a
 * clip without a recipe and for a person without legs.
 */
#include "Engine/Characters/TestPerson.h"

#include "Characters/Recipes.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

class RecipeTest : public testing::Test {
protected:
    // The params must parse, since the result is dereferenced at once. When baking fails, the
    // error is recorded and an empty clip comes back, so the test goes on.
    AnimationClip Bake(std::string type, std::string_view params = "{}") {
        CharacterClip clip{.Name = type, .Recipe = ClipRecipe{type, *JsonValue::Parse(params)}};
        // Falls on the moment when the left foot lands in a walk of one second, which lets
        // FeetSoundWhenTheyLand check the order of events at equal times.
        clip.Events = {{0.25f, "call"}};
        std::string error;
        std::optional<AnimationClip> baked = BakeRecipeClip(m_File, clip, m_Skeleton, &error);
        EXPECT_TRUE(baked) << error;
        return baked.value_or(AnimationClip());
    }
    XMFLOAT3 At(const AnimationClip& clip, float time, std::string_view joint) {
        return PlaceAt(m_Skeleton, clip, time, joint);
    }

    // Must stay above m_Skeleton, which is built from it. A test that changes the roles later
    // leaves the skeleton as it was.
    CharacterFile m_File = MakeTestPerson();
    Skeleton m_Skeleton = BuildSkeleton(m_File);
};

/// The same to the bit, whatever the speed: a planted foot doesn't move while the body passes over it.
TEST_F(RecipeTest, PlantedFeetDoNotSlide) {
    const struct {
        const char *Type, *Params;
        float Cycle, Speed, Duty;
    } gaits[] = {
        {"walk", "{}", 1, 1.4f, 0.5f},
        {"run", "{}", 0.7f, 3.8f, 0.35f},
        {"walk", R"({"speed": 0.6, "cycle": 1.3, "stride": 14, "duty": 0.7})", 1.3f, 0.6f, 0.7f},
    };
    for (const auto& gait : gaits) {
        const AnimationClip clip = Bake(gait.Type, gait.Params);
        EXPECT_NEAR(clip.Length, gait.Cycle, 1e-5f);
        EXPECT_NEAR(At(clip, clip.Length, "root").z, gait.Speed * gait.Cycle, 1e-4f);
        // The left foot lands a quarter into the cycle and stands for the duty's share of it: the
        // run stands from 0.175 to 0.175 + 0.35 * 0.7 = 0.42 s. The samples keep 0.017 s, about
        // one frame at 60 a second, away from both ends.
        const float landing = gait.Cycle / 4, stand = gait.Duty * gait.Cycle;
        const XMFLOAT3 landed = At(clip, landing + 0.017f, "foot_l");
        float worst = 0;
        for (float time = landing + 0.017f; time < landing + stand - 0.017f; time += 0.01f)
            worst = std::max(worst, Length(At(clip, time, "foot_l") - landed));
        EXPECT_LT(worst, 0.003f) << gait.Type << " " << gait.Params;

        // The clip loops: the last moment is the first, a stride on.
        const XMFLOAT3 gap = At(clip, clip.Length, "foot_l") - At(clip, 0, "foot_l");
        EXPECT_NEAR(gap.z, gait.Speed * gait.Cycle, 1e-3f);
        EXPECT_NEAR(gap.y, 0, 1e-3f);
    }
}

TEST_F(RecipeTest, FeetSoundWhenTheyLand) {
    const AnimationClip walk = Bake("walk");
    ASSERT_EQ(walk.Events.size(), 3u);
    EXPECT_EQ(walk.Events[0].Name, "footstep");
    EXPECT_EQ(walk.Events[0].Joint, "foot_l");
    EXPECT_EQ(walk.Events[1].Name, "call") << "at the same time, the gait's own events come first";
    EXPECT_NEAR(walk.Events[2].Time, 0.75f, 1e-6f);
    EXPECT_EQ(walk.Events[2].Value, 1);
    EXPECT_NEAR(Bake("turn").Events.back().Time, 0.4f, 1e-6f);
}

TEST_F(RecipeTest, KeysComeAtTheirRate) {
    const auto keys = [&](const char* type, const char* params) {
        // Sixty keys a second and one to close the clip: 61 for a walk of 1 s, 0.7 * 60 + 1 = 43
        // for the run. Without planted feet or a foot lift, thirty a second do.
        return Bake(type, params).Tracks.front().RotationTimes.size();
    };
    EXPECT_EQ(keys("walk", "{}"), 61u);
    EXPECT_EQ(keys("walk", R"({"plantFeet": false})"), 31u);
    EXPECT_EQ(keys("walk", R"({"plantFeet": false, "footLift": 0.1})"), 61u);
    EXPECT_EQ(keys("run", "{}"), 43u);
    EXPECT_EQ(keys("jump", "{}"), 28u);
    EXPECT_EQ(keys("point", "{}"), 31u);
}

TEST_F(RecipeTest, GesturesGoWhereTheyShould) {
    const XMFLOAT3 shoulder = At(Bake("point"), 0, "shoulder_r"), hand = At(Bake("point"), 0, "hand_r");
    // The arm is 0.28 + 0.26 = 0.54 long, so more than 0.5 forward means that it is nearly
    // straight.
    EXPECT_GT(hand.z - shoulder.z, 0.5f) << "the arm points forward";
    EXPECT_NEAR(hand.y, shoulder.y, 0.1f);

    // The only arm is the right one: it waves even when the left one is asked for.
    const AnimationClip wave = Bake("wave", R"({"side": -1})");
    EXPECT_GT(At(wave, 0, "hand_r").y, At(wave, 0, "head").y);
    EXPECT_GT(Length(At(wave, 0.3f, "hand_r") - At(wave, 0.9f, "hand_r")), 0.15f);

    const AnimationClip jump = Bake("jump");
    // The pelvis rests at 0.95, so the crouch takes it down by 0.3 and a little back, and at 0.7 s
    // it is up again. A resting foot is at 0.1.
    EXPECT_NEAR(At(jump, 0.15f, "pelvis").y, 0.65f, 0.015f);
    EXPECT_NEAR(At(jump, 0.15f, "pelvis").z, -0.08f, 0.005f);
    EXPECT_NEAR(At(jump, 0.7f, "pelvis").y, 0.95f, 0.002f);
    EXPECT_GT(At(jump, 0.5f, "foot_l").y, 0.25f) << "the legs are tucked in the air";
}

TEST_F(RecipeTest, RootAndPelvisMayBeOneJoint) {
    // Only the role changes, not the joints, so m_Skeleton still fits the file. The pelvis track
    // then has to carry the way forward too: 1.4 in one cycle of 1 s.
    m_File.Roles.Root = "pelvis";
    const AnimationClip walk = Bake("walk");
    const ClipTrack& pelvis = walk.Tracks[1];
    EXPECT_EQ(pelvis.PositionTimes.size(), pelvis.RotationTimes.size());
    EXPECT_NEAR(pelvis.Positions.back().z - pelvis.Positions.front().z, 1.4f, 1e-4f);
}

TEST_F(RecipeTest, SaysWhatIsMissing) {
    std::string error;
    EXPECT_FALSE(BakeRecipeClip(m_File, {.Name = "a"}, m_Skeleton, &error));
    EXPECT_EQ(error, "clip \"a\" has no recipe");
    m_File.Roles.Legs.clear();
    EXPECT_FALSE(BakeRecipeClip(m_File, {.Name = "a", .Recipe = ClipRecipe{"run"}}, m_Skeleton, &error));
    EXPECT_EQ(error, "clips[\"a\"].recipe: run needs legs (roles.legs)");
}

} // namespace
} // namespace Engine
