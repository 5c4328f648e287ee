/*
 * Checks that the Cyclops's meshes are exact, closed and reproducible, and that its legs and eye
 * move as they should. The mesh tests take the cached model or build fresh ones and need no mech.
 * The leg tests share a walker, which moves the animation clock and the mech on frame by frame and
 * compares the feet with where they were a frame before. Its measures start anew with each run,
 * while the pose carries over from one run to the next. The eye test reads the angle back from the
 * drawn parts.
 */
#include "Bodies/CyclopsLegs.h"
#include "Bodies/CyclopsModel.h"
#include "Bodies/DistanceMesher.h"
#include "Bodies/MechBody.h"

#include "Core/JobSystem.h"
#include "Mech/MechController.h"
#include "Physics/VectorMath.h"

#include "Game/Mech/ChangeMech.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <fstream>
#include <string>

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;

namespace {

// ---- The model -----------------------------------------------------------------------------------------------------

TEST(DistanceMesher, MakesAnEvenSphere) {
    const FieldMesh mesh = MeshField([](const XMFLOAT3& p) { return Engine::Length(p) - 1; }, {1, 1, 1}, 4, {0, 0, 0});
    // The counts fit six sides of 4 by 4 squares whose edge vertices aren't shared: 6 * 5 * 5 =
    // 150 vertices and 6 * 4 * 4 * 2 = 192 triangles.
    EXPECT_EQ(mesh.Vertices.size(), 150u);
    EXPECT_EQ(mesh.Indices.size(), 3u * 192);
    for (const Engine::MeshVertex& vertex : mesh.Vertices) {
        EXPECT_NEAR(Engine::Length(vertex.Position), 1, 1e-4f);
        // On a unit sphere about the origin a point is its own outward normal, so this checks
        // direction and length at once.
        EXPECT_LT(Engine::Length(vertex.Position - vertex.Normal), 0.001f);
    }
}

// These totals are exact on purpose: a change to the shape or the mesher that adds or drops a
// single vertex shows up here, and then the numbers have to be renewed.
TEST(CyclopsModel, HasItsExactSize) {
    const CyclopsModelData& model = CachedCyclopsModel();
    EXPECT_EQ(model.Triangles, 62856u);
    std::size_t vertices = 0, levels = 0, levelTriangles = 0;
    for (const CyclopsPart& part : model.Parts) {
        vertices += part.Vertices.size();
        levels += part.Lods.size();
        for (const CyclopsLod& lod : part.Lods) levelTriangles += lod.Indices.size() / 3;
    }
    EXPECT_EQ(vertices, 36264u);
    EXPECT_EQ(levels, 49u);
    EXPECT_EQ(levelTriangles, 18744u);

    struct Bounds {
        CyclopsPartId Id;
        XMFLOAT3 Low, High;
    };
    // Only the first entry names its type; that fixes the type of the list, and the others can be
    // bare braces.
    for (const auto& [id, low, high] : {Bounds{CyclopsPartId::Head, {-1.03f, -0.95f, -1.15f}, {1.03f, 1.35f, 1.10f}},
                                        {CyclopsPartId::Chest, {-1.60f, -1.85f, -1.95f}, {1.60f, 2.02f, 2.03f}},
                                        {CyclopsPartId::Foot, {-0.81f, -0.04f, -1.05f}, {0.81f, 0.98f, 1.80f}}}) {
        EXPECT_LT(Engine::Length(model[id].BoundsMin - low), 0.01f) << model[id].Name;
        EXPECT_LT(Engine::Length(model[id].BoundsMax - high), 0.01f) << model[id].Name;
    }
}

TEST(CyclopsModel, EveryPartIsSound) {
    for (const CyclopsPart& part : CachedCyclopsModel().Parts) {
        // Parts and their coarser levels both have Vertices and Indices, so one generic check
        // serves the two. The levels are held to the bounds of their part, with half a metre to
        // spare on each side.
        const auto check = [&](const auto& mesh) {
            for (const Engine::MeshVertex& vertex : mesh.Vertices) {
                EXPECT_NEAR(Engine::Length(vertex.Normal), 1, 0.01f) << part.Name;
                for (int axis = 0; axis < 3; ++axis) {
                    EXPECT_GT(Engine::At(vertex.Position, axis), Engine::At(part.BoundsMin, axis) - 0.5f) << part.Name;
                    EXPECT_LT(Engine::At(vertex.Position, axis), Engine::At(part.BoundsMax, axis) + 0.5f) << part.Name;
                }
            }
            // The faces of a closed solid balance each other; one that is turned over is a hole.
            XMFLOAT3 sum;
            for (std::size_t i = 0; i < mesh.Indices.size(); i += 3) {
                const XMFLOAT3 &a = mesh.Vertices[mesh.Indices[i]].Position,
                               &b = mesh.Vertices[mesh.Indices[i + 1]].Position,
                               &c = mesh.Vertices[mesh.Indices[i + 2]].Position;
                // The cross product is twice the triangle's area along its normal, so large and
                // small faces weigh in as they should when the sum has to vanish.
                sum = sum + Engine::Cross(b - a, c - a);
            }
            EXPECT_LT(Engine::Length(sum), 1e-4f) << part.Name;
        };
        check(part);
        for (const CyclopsLod& lod : part.Lods) {
            check(lod);
            EXPECT_TRUE(lod.Error > 0 && lod.Error < 2.5f) << part.Name << " " << lod.Error;
        }
    }
}

TEST(CyclopsModel, IsTheSameForAnyNumberOfWorkers) {
    // Built before the job system starts, so that the second build, with five workers, has
    // something to be compared with.
    const CyclopsModelData alone = BuildModel();
    Engine::JobSystem::Start(5);
    const CyclopsModelData shared = BuildModel();
    Engine::JobSystem::Stop();
    const auto same = [](const auto& a, const auto& b) {
        // The sizes are compared first, as memcmp would otherwise read past the shorter array.
        // Comparing bytes lets no rounding difference through, however small.
        return a.Vertices.size() == b.Vertices.size() && a.Indices == b.Indices &&
               std::memcmp(a.Vertices.data(), b.Vertices.data(), a.Vertices.size() * sizeof(Engine::MeshVertex)) == 0;
    };
    for (std::size_t i = 0; i < kCyclopsPartCount; ++i) {
        EXPECT_TRUE(same(alone.Parts[i], shared.Parts[i]));
        for (std::size_t level = 0; level < alone.Parts[i].Lods.size(); ++level)
            EXPECT_TRUE(same(alone.Parts[i].Lods[level], shared.Parts[i].Lods[level]));
    }
}

TEST(CyclopsModel, WritesItselfAsText) {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "CyclopsModelTest.obj";
    ASSERT_TRUE(WriteCyclopsModel(path));
    std::ifstream file(path);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    // Removed before the checks, so that a failing one leaves no file behind.
    std::filesystem::remove(path);

    EXPECT_EQ(lines.size(), 135418u);
    // Finds the line that names the group, then the first face after it.
    const auto nextFace = [&](std::string_view group) {
        auto line = std::ranges::find(lines, group);
        return std::find_if(line, lines.end(), [](const std::string& text) { return text.starts_with("f "); });
    };
    // OBJ counts vertices from 1 and through the whole file, so the second group goes on in the
    // thousands instead of starting at 1 again.
    EXPECT_EQ(*nextFace("g Head"), "f 1//1 23//23 22//22");
    EXPECT_EQ(*nextFace("g HeadTrack"), "f 2647//2647 2659//2659 2658//2658");

    EXPECT_FALSE(WriteCyclopsModel("/no/such/folder/c.obj"));
    // This device can be opened but refuses what is written to it, so the failure shows only when
    // the data goes out, not on opening as with the missing folder.
    EXPECT_FALSE(WriteCyclopsModel("/dev/full"));
}

// ---- The legs ------------------------------------------------------------------------------------------------------

/// A Cyclops that walks, and how its feet behave.
struct Walker {
    Walker() { Mech.Reset(StandardClass("Cyclops"), {}, 0); }
    // The foot plants and the clock live outside the mech; without this the next test would start
    // with what this one left.
    ~Walker() {
        ForgetFootPlants(Mech.State());
        SetAnimationClock(0);
    }

    // Runs at 60 frames a second, so 600 frames are 10 s. Feet isn't cleared, so the first frame
    // is compared with the last one of the run before.
    void Run(int frames, const MechInput& input = {}) {
        Slide = 0;
        Planted = BothInTheAir = 0;
        Farthest = 0;
        for (int i = 0; i < frames; ++i) {
            Clock += 1.0f / 60;
            SetAnimationClock(Clock);
            Mech.Update(1.0f / 60, input, {}, 1000);
            const auto feet = CyclopsFootSummary(Mech.State());
            for (std::size_t foot = 0; foot < 2; ++foot) {
                Farthest = std::max(Farthest, Engine::Length(feet[foot].Position - Mech.State().Position));
                // A foot that has just landed or lifted has moved rightly; only one that is down
                // in both frames can slide.
                if (!feet[foot].Planted || !Feet[foot].Planted) continue;
                // Counts feet, not frames: 600 frames can give up to 1200.
                ++Planted;
                Slide = std::max(Slide, Engine::Length(feet[foot].Position - Feet[foot].Position));
            }
            BothInTheAir += !feet[0].Planted && !feet[1].Planted;
            Feet = feet;
        }
    }

    MechController Mech;
    std::array<CyclopsFoot, 2> Feet{};
    float Clock = 0, Slide = 0, Farthest = 0;
    int Planted = 0, BothInTheAir = 0;
};

TEST(CyclopsLegs, PlantedFeetStayWhereTheyStand) {
    Walker walker;
    const auto check = [&](const char* what, int planted) {
        EXPECT_LT(walker.Slide, 0.002f) << what;
        // Without a minimum, a walker whose feet never stood would pass the slide check with
        // nothing measured.
        EXPECT_GT(walker.Planted, planted) << what;
        EXPECT_EQ(walker.BothInTheAir, 0) << what;
        EXPECT_LT(walker.Farthest, 0.75f * walker.Mech.State().Class.StrideLength) << what;
    };
    walker.Mech.SetThrottle(2.0f / 3);
    walker.Run(600);
    check("walking", 500);
    walker.Run(300, {.TurnAxis = 1});
    check("turning in the walk", 250);
    walker.Mech.SetThrottle(-1);
    walker.Run(900);
    check("turning round to walk back", 700);
    walker.Mech.SetThrottle(0);
    walker.Run(300);
    check("stopping", 200);
    EXPECT_TRUE(walker.Feet[0].Planted && walker.Feet[1].Planted);

    const float heading = walker.Mech.State().LegHeading;
    walker.Run(240, {.TurnAxis = 1});
    check("turning on the spot", 250);
    // More than 60 degrees in 240 frames, or 4 s. The wrap makes a turn from 350 to 10 count as
    // 20, not as -340.
    EXPECT_GT(std::abs(Wrap180(walker.Mech.State().LegHeading - heading)), 60);
    for (const CyclopsFoot& foot : walker.Feet)
        EXPECT_LT(std::abs(Wrap180(foot.Heading - walker.Mech.State().LegHeading)), 45);
}

// The feet put up with a turn of 20 degrees but not with one of 24, so the limit lies between the
// two.
TEST(CyclopsLegs, AStandingMechStepsWhenItHasTurnedFar) {
    Walker walker;
    walker.Run(60);
    const auto before = walker.Feet;
    ChangeMech(walker.Mech, [](MechState& state) { state.LegHeading = 20; });
    walker.Run(60);
    for (std::size_t foot : {0, 1}) EXPECT_EQ(walker.Feet[foot].Position, before[foot].Position);

    // One foot after the other, 0.35 s each.
    ChangeMech(walker.Mech, [](MechState& state) { state.LegHeading = 24; });
    // 15 frames are 0.25 s, less than one step, so one foot is still up. The next 60 bring it to
    // 1.25 s, enough for both steps.
    walker.Run(15);
    EXPECT_NE(walker.Feet[0].Planted, walker.Feet[1].Planted);
    walker.Run(60);
    for (const CyclopsFoot& foot : walker.Feet) {
        EXPECT_TRUE(foot.Planted);
        EXPECT_NEAR(foot.Heading, 24, 0.1f);
    }
}

TEST(CyclopsLegs, AMechThatWasMovedAwayTakesItsFeetAlong) {
    Walker walker;
    walker.Run(10);
    // No frame runs after the move, so the summary itself has to notice it. Feet left behind would
    // be about 72 m away.
    ChangeMech(walker.Mech, [](MechState& state) { state.Position = {40, 0, -60}; });
    for (const CyclopsFoot& foot : CyclopsFootSummary(walker.Mech.State())) {
        EXPECT_TRUE(foot.Planted);
        EXPECT_LT(Engine::Length(foot.Position - walker.Mech.State().Position), 2);
    }
}

TEST(CyclopsBody, TheEyeFollowsItsTrack) {
    const Walker walker;
    const auto eyeAt = [&](float yaw) {
        GreyboxParts parts;
        BuildGreybox(walker.Mech.State(), parts, {.EyeYaw = yaw, .EyeGlow = 6});
        // The glow asked for serves as the mark by which the eye is found among the parts.
        const auto eye = std::ranges::find_if(parts, [](const GreyboxPart& part) { return part.Emission >= 6; });
        EXPECT_EQ(eye->Mesh, static_cast<std::int32_t>(Engine::kSphereMesh));
        EXPECT_GT(eye->World(3, 1), 0.8f * walker.Mech.State().Class.Height);
        // The eye circles a point somewhat ahead of the mech's middle, given for a height of 12
        // and scaled with the class. Measured from the origin, the angles would come out too
        // small.
        const float pivot = 0.45f * walker.Mech.State().Class.Height / 12;
        return std::atan2(eye->World(3, 0), eye->World(3, 2) - pivot) * kDegreesPerRadian;
    };
    EXPECT_NEAR(eyeAt(0), 0, 1);
    EXPECT_NEAR(eyeAt(60), 60, 4);
    EXPECT_NEAR(eyeAt(-60), -60, 4);
    // The track ends at 90 degrees, so a wider yaw stops there.
    EXPECT_NEAR(eyeAt(120), 90, 4);
}

} // namespace
