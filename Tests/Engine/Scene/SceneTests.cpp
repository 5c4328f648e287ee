/*
 * Checks the scene's tree of entities, the conversion between transforms and matrices, and the
 * camera. World matrices and visibility follow from local values, so the tests call
 * UpdateTransforms after a change before they read either. Matrices multiply row vectors from the
 * left, with the translation in row 3, and the helpers here rely on that.
 */
#include "Physics/VectorMath.h"
#include "Scene/Camera.h"
#include "Scene/Scene.h"

#include <gmock/gmock.h>

#include <numbers>

namespace Engine {
namespace {

using ::testing::ElementsAre;

constexpr float kPi = std::numbers::pi_v<float>;

// Reads the matrix as last computed; it doesn't update it.
XMFLOAT3 PositionOf(const Scene& scene, Entity entity) {
    const auto& world = scene.GetWorldMatrix(entity);
    return {world(3, 0), world(3, 1), world(3, 2)};
}

// ---- Entities -----------------------------------------------------------------------------------------------------

TEST(Scene, KeepsOrderAndIds) {
    Scene scene;
    // Without a wish an id is one above the highest so far: 1, then the requested 10, then 11.
    const Entity a = scene.CreateEntity("a"), b = scene.CreateEntity("b", {}, 10), c = scene.CreateEntity("c");
    EXPECT_THAT((std::vector{scene.Get(a).Id, scene.Get(b).Id, scene.Get(c).Id}), ElementsAre(1, 10, 11));
    scene.CreateEntity("a2", a);
    scene.CreateEntity("a1", a);
    scene.CreateEntity("lost", Entity{99, 0}); // Without its parent it becomes a root.

    std::vector<std::string> names;
    scene.Walk(scene.FirstRoot(), [&](Entity entity) { names.push_back(scene.Get(entity).Name); });
    // Parents come before their children, and siblings stand in the order in which they were
    // created.
    EXPECT_THAT(names, ElementsAre("a", "a2", "a1", "b", "c", "lost"));
}

TEST(Scene, FindsTheFirstOfAName) {
    Scene scene;
    const Entity root = scene.CreateEntity("root"), other = scene.CreateEntity("other");
    const Entity child = scene.CreateEntity("Target", root);
    const Entity later = scene.CreateEntity("Target");
    // The walk goes root, its child, other, later, so the child wins though other was created
    // before it.
    EXPECT_EQ(scene.FindByName("Target"), child);
    // The entity found isn't below other: the search goes on to the roots that follow it.
    EXPECT_EQ(scene.FindInSubtree(other, "Target"), later);
    // Names are compared with their case.
    EXPECT_FALSE(scene.FindByName("target"));
    scene.Clear();
    EXPECT_FALSE(scene.FindByName("root"));
}

TEST(Scene, ChildrenFollowTheirParents) {
    Scene scene;
    const Entity parent = scene.CreateEntity("parent"), child = scene.CreateEntity("child", parent);
    scene.SetTransform(parent, {.Position = {10, 0, 0}, .Rotation = {0, 90, 0}, .Scale = {2, 2, 2}});
    scene.SetTransform(child, {.Position = {0, 0, 1}});
    scene.UpdateTransforms();
    // The child's {0, 0, 1} is doubled to {0, 0, 2}, turned to {2, 0, 0} and moved by 10.
    EXPECT_NEAR(Length(PositionOf(scene, child) - XMFLOAT3{12, 0, 0}), 0, 1e-5f);

    // Placed in the world, the child takes back its parent's scale and turn.
    scene.SetWorldTransform(child, MakeTransformMatrix({.Position = {10, 5, 0}}));
    // Relative to the parent, {10, 5, 0} is {0, 5, 0}, and half of that at the parent's scale of
    // 2. A scale of 1 becomes 0.5 and no turn becomes -90 degrees.
    const Transform& local = scene.Get(child).Local;
    EXPECT_EQ(local.Scale, (XMFLOAT3{0.5f, 0.5f, 0.5f}));
    EXPECT_EQ(local.Position, (XMFLOAT3{0, 2.5f, 0}));
    EXPECT_EQ(local.Rotation.y, -90);
    // Right without another UpdateTransforms, so SetWorldTransform refreshes the matrix itself.
    EXPECT_NEAR(Length(PositionOf(scene, child) - XMFLOAT3{10, 5, 0}), 0, 1e-5f);
}

TEST(Scene, HidingAnEntityHidesWhatIsBelow) {
    Scene scene;
    const Entity parent = scene.CreateEntity("parent"), child = scene.CreateEntity("child", parent);
    const Entity grandchild = scene.CreateEntity("grandchild", child);
    scene.SetEnabled(parent, false);
    scene.UpdateTransforms();
    // Its own flag stays as it was; only the derived visibility passes down, here over two levels.
    EXPECT_TRUE(scene.Get(grandchild).Enabled);
    EXPECT_FALSE(scene.Get(grandchild).VisibleInHierarchy);
    scene.SetEnabled(parent, true);
    scene.UpdateTransforms();
    EXPECT_TRUE(scene.Get(grandchild).VisibleInHierarchy);
}

TEST(Scene, HoldsOneComponentOfEachType) {
    Scene scene;
    const Entity a = scene.CreateEntity("a"), b = scene.CreateEntity("b");
    scene.AddComponent(b, LightComponent{.Range = 5});
    scene.AddComponent(a, LightComponent{.Range = 7});
    // Replaces b's first light in its place: the size stays 2, b remains the first owner, and the
    // range becomes 6.
    scene.AddComponent(b, LightComponent{.Range = 6});
    EXPECT_EQ(scene.All<LightComponent>().Size(), 2u);
    EXPECT_EQ(scene.Find<LightComponent>(b)->Range, 6);
    EXPECT_EQ(scene.All<LightComponent>().Owner(0), b);
    EXPECT_EQ(scene.Find<MeshComponent>(a), nullptr);
    // The index alone isn't enough; a handle whose second number doesn't match finds nothing.
    EXPECT_EQ(scene.Find<LightComponent>({b.Index, 1}), nullptr);
}

TEST(Scene, ClearingItFadesItsSounds) {
    struct Sound : SceneSound {
        bool IsPlaying() const override { return Fade < 0; }
        void Stop(float fade) override { Fade = fade; }
        void SetPosition(const XMFLOAT3&) override {}
        // Negative until Stop is called, so it also tells whether the sound still plays.
        float Fade = -1;
    };
    const auto sound = std::make_shared<Sound>();
    Scene scene;
    scene.AddComponent(scene.CreateEntity("radio"), SoundSourceComponent{}).Voice = sound;
    scene.Clear();
    EXPECT_FLOAT_EQ(sound->Fade, 0.2f);
    EXPECT_EQ(scene.EntityCount(), 0u);
    // Clearing starts the ids at 1 again.
    EXPECT_EQ(scene.Get(scene.CreateEntity("first")).Id, 1u);
}

// ---- Transforms ---------------------------------------------------------------------------------------------------

TEST(Transform, ComesBackFromItsMatrix) {
    // The last two look straight up and down, where yaw and roll turn about the same axis. The
    // turn must come back as yaw, with roll 0.
    for (const Transform& transform :
         {Transform{{1, 2, 3}, {10, 20, 30}, {2, 2, 2}}, Transform{{-0.5f, 0, 8000}, {-80, 175, -170}, {1, 3, 0.25f}},
          Transform{{}, {90, 35, 0}, {1, 1, 1}}, Transform{{}, {-90, -20, 0}, {1, 1, 1}}}) {
        const Transform result = TransformFromMatrix(MakeTransformMatrix(transform));
        EXPECT_NEAR(Length(result.Position - transform.Position), 0, 1e-3f);
        EXPECT_NEAR(Length(result.Rotation - transform.Rotation), 0, 2e-2f) << transform.Rotation.x;
        EXPECT_NEAR(Length(result.Scale - transform.Scale), 0, 1e-3f);
    }
    // Compared exactly, unlike above: plain values must not pick up rounding noise on their way
    // through the matrix.
    EXPECT_EQ(TransformFromMatrix(MakeTransformMatrix({{1, 2, 3}, {10, 20, 30}, {2, 2, 2}})),
              (Transform{{1, 2, 3}, {10, 20, 30}, {2, 2, 2}}));

    const Transform zero = TransformFromMatrix(MakeTransformMatrix({.Position = {-0.0000001f, 0, 0}}));
    // 0 and -0 compare equal, so only the sign bit shows that no "-0" is left.
    EXPECT_FALSE(std::signbit(zero.Position.x));
    // A skewed matrix has no rotation.
    const Transform skewed = TransformFromMatrix({{{1, 0, 0, 0}, {1, 1, 0, 0}, {0, 0, 1, 0}, {4, 5, 6, 1}}});
    // Only the position is kept; rotation and scale fall back to their defaults.
    EXPECT_EQ(skewed, (Transform{.Position = {4, 5, 6}}));
}

// ---- Cameras ------------------------------------------------------------------------------------------------------

TEST(Camera, LooksAtThings) {
    struct Case {
        XMFLOAT3 Target;
        float Yaw, Pitch;
    };
    // Angles are in radians. The third target is almost straight above, and its pitch stops at 89
    // degrees (1.553343). The fourth lies at the camera itself and gives no direction, so both
    // angles must be 0 and not NaN.
    for (const Case& c : {Case{{1, 0, 0}, kPi / 2, 0}, Case{{0, 0, -1}, kPi, 0}, Case{{0, 10, 0.01f}, 0, 1.553343f},
                          Case{{}, 0, 0}, Case{{0, -1, 1}, 0, -kPi / 4}}) {
        Camera camera;
        camera.LookAt({}, c.Target);
        EXPECT_NEAR(camera.Yaw, c.Yaw, 1e-6f);
        EXPECT_NEAR(camera.Pitch, c.Pitch, 1e-6f);
    }
}

TEST(Camera, PutsTheTargetInTheMiddleOfThePicture) {
    Camera camera;
    camera.LookAt({3, 2, 1}, {-4, 5, 9});
    const auto view = camera.ViewMatrix();
    const auto seen = [&](const DirectX::XMFLOAT4X4& m, const XMFLOAT3& p) {
        return XMFLOAT3{p.x * m(0, 0) + p.y * m(1, 0) + p.z * m(2, 0) + m(3, 0),
                        p.x * m(0, 1) + p.y * m(1, 1) + p.z * m(2, 1) + m(3, 1),
                        p.x * m(0, 2) + p.y * m(1, 2) + p.z * m(2, 2) + m(3, 2)};
    };
    // The target is {-7, 3, 8} away, and 49 + 9 + 64 = 122. It lies straight ahead at the root of
    // that.
    EXPECT_NEAR(Length(seen(view, {-4, 5, 9}) - XMFLOAT3{0, 0, std::sqrt(122.0f)}), 0, 1e-4f);

    // Rolled a quarter turn, what was to the right is above.
    camera = {.Position = {}, .Roll = kPi / 2};
    EXPECT_NEAR(Length(seen(camera.ViewMatrix(), {1, 0, 5}) - XMFLOAT3{0, 1, 5}), 0, 1e-5f);

    const auto projection = camera.ProjectionMatrix(0); // A window without width.
    EXPECT_TRUE(std::isfinite(projection(0, 0)));
    // Depth of a point 1000 ahead: z after projection divided by w, which is the distance. It
    // comes to 1, the far end of the depth range.
    EXPECT_NEAR((projection(2, 2) * 1000 + projection(3, 2)) / 1000, 1, 1e-5f);
}

} // namespace
} // namespace Engine
