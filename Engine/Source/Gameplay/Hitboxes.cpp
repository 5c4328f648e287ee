/*
 * Keeps a set of colliders attached to the joints of an animated skeleton. Build turns the
 * definitions into instances whose shapes rest in the model's bind pose, and Update carries them
 * with the skinning matrices into the world and moves their colliders along. When the definition's
 * generation changes, Update rebuilds everything before it poses anything. The instances own the
 * collider handles, so colliders have to be removed before the instances are cleared. Matrices
 * multiply row vectors, so the leftmost factor applies first.
 */
#include "Gameplay/Hitboxes.h"

#include "Core/Log.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;

namespace {

/// A matrix as a pose with one scale for all axes.
struct Placement {
    XMFLOAT3 Position;
    XMFLOAT4 Rotation{0, 0, 0, 1};
    float Scale = 1;
};

Placement Decompose(FXMMATRIX matrix) {
    Placement result;
    XMVECTOR scale, rotation, translation;
    const bool ok = XMMatrixDecompose(&scale, &rotation, &translation, matrix);
    // Read from the matrix itself, so the position holds even if the decomposition fails, as for a
    // scale of 0; rotation and scale then keep their defaults.
    XMStoreFloat3(&result.Position, matrix.r[3]);
    if (!ok) return result;
    XMStoreFloat4(&result.Rotation, XMQuaternionNormalize(rotation));
    XMFLOAT3 sizes;
    XMStoreFloat3(&sizes, scale);
    // Uneven scales are averaged, because a shape takes a single factor: 1, 1 and 4 give 2.
    result.Scale = (std::fabs(sizes.x) + std::fabs(sizes.y) + std::fabs(sizes.z)) / 3.0f;
    return result;
}

CollisionShape Scaled(const CollisionShape& shape, float scale) {
    CollisionShape result = shape;
    result.Radius *= scale;
    result.HalfHeight *= scale;
    result.HalfExtents = {shape.HalfExtents.x * scale, shape.HalfExtents.y * scale, shape.HalfExtents.z * scale};
    return result;
}

/// Carries local +y onto the direction.
XMVECTOR RotationFromUp(FXMVECTOR direction) {
    const XMVECTOR up = XMVectorSet(0, 1, 0, 0);
    // Rounding can push the cosine just past 1, where acos would return NaN. The direction must
    // have unit length.
    const float cosine = std::clamp(XMVectorGetY(direction), -1.0f, 1.0f);
    const XMVECTOR axis = XMVector3Cross(up, direction);
    // Along or against +y the cross product is too short to serve as an axis. Along needs no turn;
    // against takes a half turn about x.
    if (XMVectorGetX(XMVector3Length(axis)) > 1e-6f) return XMQuaternionRotationAxis(axis, std::acos(cosine));
    return cosine >= 0 ? XMQuaternionIdentity() : XMVectorSet(1, 0, 0, 0);
}

} // namespace

Hitboxes::FittedShape Hitboxes::FitShape(const HitboxDef& hitbox) {
    FittedShape result;
    XMMATRIX local = XMMatrixTranslation(hitbox.Centre.x, hitbox.Centre.y, hitbox.Centre.z);
    switch (hitbox.Kind) {
    case HitboxDef::Shape::Sphere:
        result.Shape = CollisionShape::MakeSphere(hitbox.Radius);
        break;
    case HitboxDef::Shape::Capsule: {
        const XMVECTOR a = XMLoadFloat3(&hitbox.PointA), b = XMLoadFloat3(&hitbox.PointB);
        const XMVECTOR segment = XMVectorSubtract(b, a), middle = XMVectorScale(XMVectorAdd(a, b), 0.5f);
        const float length = XMVectorGetX(XMVector3Length(segment));
        // Points that coincide give no direction to turn to, and dividing by their distance would
        // fail, so the capsule becomes a sphere at their middle.
        if (length < 1e-5f) {
            result.Shape = CollisionShape::MakeSphere(hitbox.Radius);
            local = XMMatrixTranslationFromVector(middle);
        } else {
            result.Shape = CollisionShape::MakeCapsule(hitbox.Radius, length * 0.5f);
            // The shape is built upright around the origin, then turned, then moved. Points (0, 0,
            // 0) and (0, 2, 0) give a half height of 1 centred at (0, 1, 0).
            local = XMMatrixRotationQuaternion(RotationFromUp(XMVectorScale(segment, 1.0f / length))) *
                    XMMatrixTranslationFromVector(middle);
        }
        break;
    }
    case HitboxDef::Shape::Box: {
        constexpr float kRadians = 0.017453292f;
        result.Shape = CollisionShape::MakeBox(hitbox.HalfExtents);
        // The turn comes before the move to Centre, so the box rotates about its own middle.
        local = XMMatrixRotationRollPitchYaw(hitbox.Angles.x * kRadians, hitbox.Angles.y * kRadians,
                                             hitbox.Angles.z * kRadians) *
                local;
        break;
    }
    }
    XMStoreFloat4x4(&result.Local, local);
    return result;
}

// Leaves the new instances without colliders; AddColliders has to follow. Def and Skeleton must be
// set.
void Hitboxes::Build() {
    RemoveColliders();
    Instances.clear();
    BuiltGeneration = Def->Generation;

    ReferenceJointIndex = Def->ReferenceJoint.empty() ? -1 : Skeleton->FindJoint(Def->ReferenceJoint);
    if (!Def->ReferenceJoint.empty() && ReferenceJointIndex < 0)
        Log(LogLevel::Warn, LogCategory::Game, "Hitboxes {}: no reference joint {}: the model's forward is the front",
            Def->Name, Def->ReferenceJoint);
    ReferenceBind = kIdentity4x4;
    if (ReferenceJointIndex >= 0) {
        const XMFLOAT4X4& inverseBind = Skeleton->Joints[static_cast<std::size_t>(ReferenceJointIndex)].InverseBind;
        // Skinning matrices already contain the inverse bind. Update puts this matrix in front to
        // cancel it, which leaves the joint's own axes and position.
        XMStoreFloat4x4(&ReferenceBind, XMMatrixInverse(nullptr, XMLoadFloat4x4(&inverseBind)));
    }

    Instances.reserve(Def->Hitboxes.size());
    for (const HitboxDef& hitbox : Def->Hitboxes) {
        const std::int32_t joint = Skeleton->FindJoint(hitbox.Joint);
        if (joint < 0) {
            const auto zone = static_cast<std::size_t>(hitbox.Zone);
            Log(LogLevel::Warn, LogCategory::Game, "Hitboxes {}: no joint {} for a hitbox of {}: skipped", Def->Name,
                hitbox.Joint, zone < Def->Zones.size() ? Def->Zones[zone].Name : "no zone");
            // Skipped hitboxes get no instance, so an index into Instances need not match one into
            // Def->Hitboxes.
            continue;
        }
        if (hitbox.Kind > HitboxDef::Shape::Box) continue;

        HitboxInstance& instance = Instances.emplace_back();
        const FittedShape fitted = FitShape(hitbox);
        const Placement placement = Decompose(XMLoadFloat4x4(&fitted.Local));
        instance.Zone = hitbox.Zone;
        instance.Joint = joint;
        // The unscaled shape is kept beside the current one, so each rescale starts from it and
        // errors don't pile up.
        instance.LocalShape = fitted.Shape;
        instance.Shape = fitted.Shape;
        instance.Local = fitted.Local;
        // A bind pose placement in model space; it becomes a world pose at the first Update that
        // poses this joint.
        instance.Position = placement.Position;
        instance.Rotation = placement.Rotation;
    }
}

void Hitboxes::AddCollider(HitboxInstance& instance) {
    // An instance that already has a collider is left alone, so calling this again adds no
    // duplicates.
    if (!World || !Active || instance.Collider) return;
    instance.Collider = World->AddCollider({.Shape = instance.Shape,
                                            .Position = instance.Position,
                                            .Rotation = instance.Rotation,
                                            .Layer = kLayerHitboxes,
                                            .Owner = Owner,
                                            .UserData = static_cast<std::uint64_t>(instance.Zone),
                                            .Moving = true});
}

void Hitboxes::AddColliders() {
    for (HitboxInstance& instance : Instances) AddCollider(instance);
}

void Hitboxes::RemoveColliders() {
    for (HitboxInstance& instance : Instances) {
        if (World && instance.Collider) World->RemoveCollider(instance.Collider);
        // The handle is cleared even without a world, so that AddCollider can fill it again later.
        instance.Collider = {};
    }
}

void Hitboxes::Update(std::span<const XMFLOAT4X4> skinning, const XMFLOAT4X4& worldMatrix) {
    if (!World) return;
    if (BuiltGeneration != Def->Generation) {
        RemoveColliders();
        Build();
        AddColliders();
    }

    const XMMATRIX world = XMLoadFloat4x4(&worldMatrix);
    XMMATRIX reference = world;
    // Without a usable reference joint, the model's own matrix gives position and front.
    if (ReferenceJointIndex >= 0 && static_cast<std::size_t>(ReferenceJointIndex) < skinning.size())
        reference = XMLoadFloat4x4(&ReferenceBind) *
                    XMLoadFloat4x4(&skinning[static_cast<std::size_t>(ReferenceJointIndex)]) * world;
    // Row 3 holds the translation, row 2 the z axis and row 1 the y axis. The axes are normalized
    // because the matrix may carry scale.
    XMStoreFloat3(&Position, reference.r[3]);
    XMStoreFloat3(&Forward, XMVector3Normalize(reference.r[2]));
    XMStoreFloat3(&Up, XMVector3Normalize(reference.r[1]));

    // Hitboxes come in runs of the same joint: its matrix is made once a run.
    std::int32_t joint = -1;
    XMMATRIX jointToWorld = world;
    for (HitboxInstance& instance : Instances) {
        // A joint beyond the given matrices leaves its hitbox at the last pose.
        if (static_cast<std::size_t>(instance.Joint) >= skinning.size()) continue;
        if (instance.Joint != joint) {
            joint = instance.Joint;
            jointToWorld = XMLoadFloat4x4(&skinning[static_cast<std::size_t>(joint)]) * world;
        }
        const Placement placement = Decompose(XMLoadFloat4x4(&instance.Local) * jointToWorld);
        instance.Position = placement.Position;
        instance.Rotation = placement.Rotation;

        // The tolerance grows with the scale, 0.0001 at 1 and 0.0005 at 5, so rounding in the
        // decomposition doesn't replace colliders every frame.
        if (std::fabs(placement.Scale - instance.Scale) > std::max(1.0f, placement.Scale) * 1e-4f) {
            instance.Scale = placement.Scale;
            instance.Shape = Scaled(instance.LocalShape, placement.Scale);
            // A new size means a new collider, so the handle changes here and one remembered from
            // an earlier frame may no longer be found.
            if (instance.Collider) World->RemoveCollider(instance.Collider);
            instance.Collider = {};
            AddCollider(instance);
        } else if (instance.Collider) {
            World->SetColliderPose(instance.Collider, {instance.Position, instance.Rotation});
        }
    }
}

const HitboxInstance* Hitboxes::FindCollider(ColliderId collider) const {
    // Instances without a collider hold an empty handle, which an empty argument would match. The
    // returned pointer is good only until the next Build, which clears the instances.
    if (!collider) return nullptr;
    const auto found = std::ranges::find(Instances, collider, &HitboxInstance::Collider);
    return found == Instances.end() ? nullptr : &*found;
}

} // namespace Engine
