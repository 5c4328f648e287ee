/*
 * Plays whole characters in a scene, frame by frame at 60 frames a second, and checks how they
 * move over the ground. MakeScene writes a scene with one person whose behaviour comes from JSON
 * parameters, SceneCharacters loads it, and Update moves the person with a function that tells the
 * ground at a place. After an update the tests read the person's position, pose, feet and
 * footsteps. SoleWatcher adds up what the feet do over a run, so it has to see the frames in order
 * and one person only.
 */
#include "Characters/SceneCharacters.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"
#include "Scene/SceneFile.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace Engine {
namespace {

/// A ground given by its height at each place.
GroundFunction MakeGround(float (*height)(float x, float z)) {
    // The normal comes from the heights 1 cm to either side. For a height of 0.2 * z the
    // difference along z is 0.2 * 0.02 = 0.004, so the normal is (0, 0.02, -0.004) made one long,
    // about (0, 0.98, -0.2): it leans away from the rise. The function pointer is captured by
    // value, so the result may outlive this call.
    return [height](const XMFLOAT3& place) {
        constexpr float kStep = 0.01f;
        const float x = height(place.x + kStep, place.z) - height(place.x - kStep, place.z);
        const float z = height(place.x, place.z + kStep) - height(place.x, place.z - kStep);
        return GroundPoint{height(place.x, place.z), Normalize({-x, 2 * kStep, -z})};
    };
}

/// Follows the soles of one person and keeps the worst that they do.
class SoleWatcher {
public:
    // Call it once after an update, since it compares the soles with those of the call before. The
    // pose is turned into joint matrices first, because PointOf reads them from m_Places.
    void Watch(const SceneCharacters::Person& person, const GroundFunction& ground) {
        const Skeleton& skeleton = person.Asset.Baked.Skeleton;
        skeleton.ModelSpaceMatrices(person.Pose, m_Places);
        for (std::size_t leg = 0; leg < 2; ++leg) {
            // Relies on the toe being the joint right after the ankle in the skeleton.
            const int ankle = person.Asset.Legs[leg].End, toe = ankle + 1;
            // The two ends of the sole: the heel, below and behind the ankle, and the ball of the
            // foot, below the toe joint.
            const XMFLOAT3 ends[] = {PointOf(person, ankle, {0, -0.1f, -0.06f}), PointOf(person, toe, {0, -0.04f, 0})};
            float heights[2];
            for (int end = 0; end < 2; ++end) heights[end] = ends[end].y - ground(ends[end]).Height;
            // The lower end counts as the one that the foot stands on, each end being measured
            // against the ground beneath it.
            const int contact = heights[0] < heights[1] ? 0 : 1;
            // Checked for a lifted foot as well: a swinging foot may not cut through the ground
            // either.
            Sink = std::max(Sink, -heights[contact]);

            Sole& sole = m_Soles[leg];
            const bool isDown = person.Feet.IsDown(leg);
            // A sole starts as not down, so a foot that stands in the first frame counts as a
            // step.
            if (isDown && !sole.IsDown) ++Steps;
            // Adds up the level path of the contact within one stand and starts again from 0 when
            // the foot lifts or lands. The old places of both ends are kept, so when the weight
            // rolls from heel to ball, the ball is compared with its own last place and not with
            // the heel's.
            sole.Slide = isDown && sole.IsDown ? sole.Slide + std::hypot(ends[contact].x - sole.Ends[contact].x,
                                                                         ends[contact].z - sole.Ends[contact].z)
                                               : 0;
            Slide = std::max(Slide, sole.Slide);
            // Skips the frame of landing: only a foot that was down in the frame before has to
            // touch.
            if (isDown && sole.IsDown) Gap = std::max(Gap, heights[contact]);
            sole.IsDown = isDown;
            std::copy(std::begin(ends), std::end(ends), sole.Ends);
        }
    }

    // Metres.
    float Slide = 0; ///< Of the end of the sole that a foot stands on, over one stand.
    float Sink = 0;  ///< Into the ground.
    float Gap = 0;   ///< Between the ground and a foot that bears the body.
    int Steps = 0;

private:
    struct Sole {
        bool IsDown = false;
        XMFLOAT3 Ends[2];
        float Slide = 0;
    };

    // Takes a point from the joint's space through the character's space to the world, by turning
    // it to the heading and adding the position.
    XMFLOAT3 PointOf(const SceneCharacters::Person& person, int joint, const XMFLOAT3& point) const {
        XMFLOAT3 placed;
        DirectX::XMStoreFloat3(&placed, DirectX::XMVector3TransformCoord(
                                            DirectX::XMLoadFloat3(&point),
                                            DirectX::XMLoadFloat4x4(&m_Places[static_cast<std::size_t>(joint)])));
        return person.Position + TurnBy(placed, person.Heading);
    }

    Sole m_Soles[2];
    std::vector<DirectX::XMFLOAT4X4> m_Places;
};

// The params go into the text as they are, so they must be a whole JSON object.
Scene MakeScene(std::string_view params) {
    Scene scene;
    const std::string text = R"({"schemaVersion": 1, "entities": [{"name": "Person", "components": {
        "mesh": {"model": "Characters/Mannequin.character.json"},
        "behaviour": {"class": "character", "params": )" +
                             std::string(params) + "}}}]}";
    EXPECT_TRUE(ReadSceneJson(*JsonValue::Parse(text), scene));
    return scene;
}

TEST(SceneCharactersTest, FeetStandStillAndDoNotSinkIn) {
    const struct {
        const char* Name;
        GroundFunction Ground;
    } grounds[] = {
        {"flat", MakeGround([](float, float) { return 0.0f; })},
        {"slope", MakeGround([](float, float z) { return 0.2f * z; })},
        {"across a slope", MakeGround([](float x, float) { return 0.2f * x; })},
        {"bumps", MakeGround([](float x, float z) { return 0.08f * std::sin(2.1f * x) * std::cos(1.7f * z); })},
    };
    const char* const motions[] = {
        R"({"route": [[0, 0], [0, 8], [5, 8]]})",
        R"({"route": [[0, 0], [0, 25]], "speed": 3.8})",
        R"({"turn": 60})",
        R"({"wave": true})",
    };
    for (const auto& [name, ground] : grounds) {
        for (const char* motion : motions) {
            const Scene scene = MakeScene(motion);
            SceneCharacters people;
            people.Load(scene);
            ASSERT_EQ(people.People().size(), 1u);
            SoleWatcher soles;
            // Twenty seconds for each pair of ground and motion, with a new person and a new
            // watcher, so nothing carries over from the pair before.
            for (int frame = 0; frame < 60 * 20; ++frame) {
                people.Update(scene, 1.0f / 60, ground);
                soles.Watch(*people.People()[0], ground);
            }
            SCOPED_TRACE(testing::Message() << name << " " << motion);
            EXPECT_LT(soles.Slide, 0.002f);
            EXPECT_LT(soles.Sink, 0.002f);
            EXPECT_LT(soles.Gap, 0.015f);
            // Who waves stands still, and the first stand of each foot makes two steps. The other
            // motions have to step at least once a second.
            EXPECT_GE(soles.Steps, std::string_view(motion).find("wave") != std::string_view::npos ? 2 : 20);
        }
    }
}

TEST(SceneCharactersTest, GoesAsFastAsItsSpeedSays) {
    for (const float speed : {0.7f, 1.0f, 1.4f, 2.0f, 2.9f, 3.8f, 5.0f}) {
        const Scene scene = MakeScene(fmt::format(R"({{"route": [[0, 99]], "speed": {}}})", speed));
        SceneCharacters people;
        people.Load(scene);
        // Goes on from where the person is and returns how far along z that is, so two calls in a
        // row measure the way between them.
        const auto goFor = [&](int seconds) {
            for (int frame = 0; frame < 60 * seconds; ++frame)
                people.Update(scene, 1.0f / 60, [](const XMFLOAT3&) { return GroundPoint{}; });
            return people.People()[0]->Position.z;
        };
        // The first two seconds are left out of the measure, as the person starts from rest. Even
        // at a speed of 5 the ten seconds cover about 50 of the 99 metres, so the end of the route
        // doesn't slow anyone down.
        const float start = goFor(2);
        EXPECT_NEAR((goFor(8) - start) / 8, speed, 0.1f * speed);
    }
}

TEST(SceneCharactersTest, WalksItsRouteAndStepsUp) {
    const Scene scene = MakeScene(R"({"route": [[0, 0], [0, 6], [4, 6]]})");
    SceneCharacters people;
    people.Load(scene);
    const SceneCharacters::Person& person = *people.People()[0];
    const GroundFunction stairs = [](const XMFLOAT3& place) { return GroundPoint{place.z > 3 ? 0.15f : 0.0f}; };
    // In the order they are reached: the start comes last, as the route begins again after its
    // final point. The first two lie beyond z = 3, on top of the step, and the distance below
    // takes in the height too.
    const XMFLOAT3 corners[] = {{0, 0.15f, 6}, {4, 0.15f, 6}, {0, 0, 0}};
    std::size_t steps = 0, frames = 0;
    for (const XMFLOAT3& corner : corners) {
        float nearest = 100;
        for (int frame = 0; frame < 60 * 10; ++frame) {
            people.Update(scene, 1.0f / 60, stairs);
            // Read after each update and added up, so the sum is right only if the list holds the
            // steps of that update alone.
            steps += people.Footsteps.size();
            ++frames;
            nearest = std::min(nearest, Length(person.Position - corner));
            if (nearest < 0.45f) break;
        }
        EXPECT_LT(nearest, 0.45f);
    }
    // Frames / 30 is two steps for each 60 frames: 600 frames are 10 s and should give 20 steps,
    // give or take 4.
    EXPECT_NEAR(static_cast<float>(steps), static_cast<float>(frames) / 30, 4) << "two steps a second";
}

} // namespace
} // namespace Engine
