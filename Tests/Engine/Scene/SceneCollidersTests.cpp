/*
 * Checks how collider components of a scene turn into colliders of a collision world. Scene, world
 * and SceneColliders live as long as one test, so a second sync works on what the first left
 * behind and shows what it keeps, replaces or removes. The fixture updates the transforms before
 * it syncs, since colliders are placed from world matrices.
 */
#include "Physics/VectorMath.h"
#include "Scene/SceneColliders.h"
#include "Scene/SceneModels.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

class SceneCollidersTest : public ::testing::Test {
protected:
    Entity Add(const ColliderComponent& collider, const Transform& transform = {}, Entity parent = {}) {
        const Entity entity = Map.CreateEntity("thing", parent);
        Map.SetTransform(entity, transform);
        Map.AddComponent(entity, collider);
        return entity;
    }
    void Sync() {
        Map.UpdateTransforms();
        Colliders.Sync(Map, World);
    }
    // Skips slots that aren't live. The pointer leads into the world's own list, so look it up
    // again after a sync.
    const ColliderDesc* Find(Entity entity) const {
        for (const ColliderDesc& collider : World.Colliders())
            if (collider.IsLive() && collider.Owner == entity) return &collider;
        return nullptr;
    }

    Scene Map;
    CollisionWorld World;
    SceneColliders Colliders;
};

TEST_F(SceneCollidersTest, ShapesKeepTheirSizeInMetres) {
    // The scale of 10 doesn't count: a size of {2, 4, 6} is just halved to {1, 2, 3}.
    const Entity box = Add({.Size = {2, 4, 6}}, {.Scale = {10, 10, 10}});
    // Lower (0.6) than it is wide (1), so no straight part remains between the caps; its half
    // height must stop at 0 and not go negative.
    const Entity capsule = Add({.Shape = ColliderComponent::Form::Capsule, .Size = {1, 0.6f, 1}});
    const Entity flat = Add({.Size = {1, 0, 1}});
    Sync();
    EXPECT_EQ(Find(box)->Shape.HalfExtents, (XMFLOAT3{1, 2, 3}));
    EXPECT_EQ(Find(box)->UserData, Map.Get(box).Id);
    EXPECT_EQ(Find(capsule)->Shape.HalfHeight, 0);
    EXPECT_EQ(Find(flat), nullptr);
}

TEST_F(SceneCollidersTest, OnlyOrientedOnesTurnWithTheirEntity) {
    const Transform tipped{.Rotation = {90, 0, 0}};
    // A quarter turn about X carries the offset {0, 1, 0} to {0, 0, 1}, but only for the oriented
    // one.
    const Entity upright = Add({.Offset = {0, 1, 0}}, tipped);
    const Entity oriented = Add({.Offset = {0, 1, 0}, .Oriented = true}, tipped);
    Sync();
    EXPECT_NEAR(Length(Find(upright)->Position - XMFLOAT3{0, 1, 0}), 0, 1e-5f);
    EXPECT_NEAR(Length(Find(oriented)->Position - XMFLOAT3{0, 0, 1}), 0, 1e-5f);
    EXPECT_EQ(Find(upright)->Rotation, (XMFLOAT4{0, 0, 0, 1}));
    EXPECT_NE(Find(oriented)->Rotation, (XMFLOAT4{0, 0, 0, 1}));
}

TEST_F(SceneCollidersTest, FollowsTheScene) {
    const Entity parent = Add({}), child = Add({}, {.Position = {0, 0, 5}}, parent);
    Sync();
    // The distance from the start of the list is the slot's index. The id made from it tells later
    // whether the same collider is still there.
    const ColliderId before = World.GetColliderId(static_cast<std::uint32_t>(Find(child) - World.Colliders().data()));

    Map.SetTransform(parent, {.Position = {0, 3, 0}});
    Sync();
    ASSERT_NE(World.FindCollider(before), nullptr); // Moved, not replaced.
    EXPECT_EQ(World.FindCollider(before)->Position, (XMFLOAT3{0, 3, 5}));

    // A new layer replaces the collider, so the old id must stop resolving.
    Map.Find<ColliderComponent>(child)->Layer = kLayerProps;
    Sync();
    EXPECT_EQ(World.FindCollider(before), nullptr);
    EXPECT_EQ(Find(child)->Layer, kLayerProps);

    Map.SetEnabled(parent, false);
    Sync();
    EXPECT_EQ(World.ColliderCount(), 0u);
    Map.SetEnabled(parent, true);
    Sync();
    EXPECT_EQ(World.ColliderCount(), 2u);
    Map.Clear();
    Sync();
    EXPECT_EQ(World.ColliderCount(), 0u);
}

TEST_F(SceneCollidersTest, MeshesOfOneScaleAreShared) {
    SceneModel model;
    model.Collision =
        MakeTriangleMesh(std::vector<XMFLOAT3>{{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, std::vector<std::uint32_t>{0, 1, 2});
    const ColliderComponent mesh{.Shape = ColliderComponent::Form::Mesh};
    const Entity plain = Add(mesh), a = Add(mesh, {.Scale = {2, 2, 2}}), b = Add(mesh, {.Scale = {2, 2, 2}});
    // Has no MeshComponent, hence no triangles and no collider.
    const Entity without = Add(mesh);
    for (const Entity entity : {plain, a, b}) Map.AddComponent(entity, MeshComponent{}).LoadedModel = &model;
    Sync();
    EXPECT_EQ(Find(plain)->Shape.Mesh, model.Collision);
    EXPECT_EQ(Find(a)->Shape.Mesh, Find(b)->Shape.Mesh);
    // The far corner {1, 0, 1} at a scale of 2.
    EXPECT_EQ(Find(a)->Shape.Mesh->GetBounds().Max, (XMFLOAT3{2, 0, 2}));
    EXPECT_EQ(Find(without), nullptr);
}

} // namespace
} // namespace Engine
