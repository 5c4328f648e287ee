#pragma once

#include "Gameplay/Skeleton.h"
#include "Physics/CollisionWorld.h"
#include "Physics/HitArc.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace Engine {

/// A named part of a model that takes damage on its own.
struct HitboxZoneDef {
    std::string Name;
    std::string Label;                            ///< For display.
    float MaxFront = 0, MaxSide = 0, MaxRear = 0; ///< Armour.
    float MaxStructure = 0;
};

/// One shape that follows a joint. Places are those of the bind pose, in model space.
struct HitboxDef {
    enum class Shape : std::uint8_t { Sphere, Capsule, Box };

    std::int32_t Zone = 0;
    std::string Joint;
    Shape Kind = Shape::Sphere;
    DirectX::XMFLOAT3 Centre;                        ///< Sphere and box.
    DirectX::XMFLOAT3 PointA, PointB;                ///< The capsule's segment.
    float Radius = 0.5f;                             ///< Sphere and capsule.
    DirectX::XMFLOAT3 HalfExtents{0.5f, 0.5f, 0.5f}; ///< Box.
    DirectX::XMFLOAT3 Angles;                        ///< Degrees: the box's pitch, yaw and roll.
};

/// What one kind of damage does to a layer; a factor not above 0 makes the layer ignore it.
struct DamageFactors {
    float Armour = 1, Structure = 1;
};

/// Describes the hitboxes and zones of a kind of model.
struct HitboxSetDef {
    std::string Name;                  ///< For messages.
    std::string ReferenceJoint;        ///< Gives the model's forward and up; empty: the model itself does.
    float FrontArc = 90, RearArc = 90; ///< Degrees.
    std::array<DamageFactors, 3> Factors{};
    std::vector<HitboxZoneDef> Zones;
    std::vector<HitboxDef> Hitboxes;
    std::int32_t Generation = 0; ///< Raise it after every change: all hitboxes built from it then rebuild themselves.
};

struct HitboxInstance {
    ColliderId Collider; ///< Invalid while it has none.
    std::int32_t Zone = -1;
    std::int32_t Joint = -1;
    CollisionShape LocalShape; ///< As fitted.
    CollisionShape Shape;      ///< At the current scale.
    float Scale = 1;
    DirectX::XMFLOAT4X4 Local = DirectX::kIdentity4x4; ///< In the model space of the bind pose.
    DirectX::XMFLOAT3 Position;                        ///< In the world.
    DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};
};

/// The hitboxes of one model: colliders in the collision world that follow its pose.
class Hitboxes {
public:
    Hitboxes() = default;
    ~Hitboxes() { RemoveColliders(); }
    Hitboxes(const Hitboxes&) = delete;
    Hitboxes& operator=(const Hitboxes&) = delete;

    /// Fits the instances to the definition and the skeleton. Makes no colliders.
    void Build();
    void AddColliders();
    void RemoveColliders();

    /// Poses the colliders. The matrices are, for each joint, its inverse bind matrix times its posed model-space
    /// matrix.
    void Update(std::span<const DirectX::XMFLOAT4X4> skinning, const DirectX::XMFLOAT4X4& world);

    const HitboxInstance* FindCollider(ColliderId collider) const;

    struct FittedShape {
        CollisionShape Shape;
        DirectX::XMFLOAT4X4 Local;
    };
    static FittedShape FitShape(const HitboxDef& hitbox);

    CollisionWorld* World = nullptr; ///< Must outlive the colliders.
    const HitboxSetDef* Def = nullptr;
    const Engine::Skeleton* Skeleton = nullptr;
    Entity Owner;
    std::int32_t BuiltGeneration = 0;
    bool Active = true; ///< Colliders are only added while it is set.
    std::vector<HitboxInstance> Instances;

    std::int32_t ReferenceJointIndex = -1;
    DirectX::XMFLOAT4X4 ReferenceBind = DirectX::kIdentity4x4;
    DirectX::XMFLOAT3 Position; ///< Of the reference frame, in the world.
    DirectX::XMFLOAT3 Forward{0, 0, 1};
    DirectX::XMFLOAT3 Up{0, 1, 0};

private:
    void AddCollider(HitboxInstance& instance);
};

} // namespace Engine
