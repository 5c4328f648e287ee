/*
 * Mirrors the collider components of a scene into a collision world by comparing each frame's
 * wishes with a table of what was added before. Sync marks all tracked entries as unseen, has
 * MakeCollider describe each visible entity, then adds, replaces or moves its collider, and at the
 * end removes what stayed unseen. The table holds ids that the world gave out, so later calls need
 * the same world. Scaled meshes are cached, so that an unchanged entity gets the same mesh object
 * again.
 */
#include "Scene/SceneColliders.h"

#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"
#include "Scene/SceneModels.h"

#include <algorithm>

namespace Engine {
namespace {

// Pose is left out because Sync can change it in place, while a difference in anything compared
// here costs a removal and a new collider. Floats are compared exactly.
bool HasSameForm(const ColliderDesc& a, const ColliderDesc& b) {
    const CollisionShape &s = a.Shape, &t = b.Shape;
    return s.Kind == t.Kind && s.Radius == t.Radius && s.HalfHeight == t.HalfHeight && s.HalfExtents == t.HalfExtents &&
           s.Hull == t.Hull && s.Mesh == t.Mesh && s.Heights == t.Heights && a.Layer == b.Layer && a.Loose == b.Loose;
}

} // namespace

void SceneColliders::Sync(const Scene& scene, CollisionWorld& world) {
    for (auto& [index, tracked] : m_Tracked) tracked.Seen = false;

    const auto& colliders = scene.All<ColliderComponent>();
    for (std::size_t i = 0; i < colliders.Size(); ++i) {
        const Entity owner = colliders.Owner(i);
        // A hidden entity is skipped before its entry is marked as seen, so the sweep at the end
        // takes its collider out of the world.
        if (!scene.IsValid(owner) || !scene.Get(owner).VisibleInHierarchy) continue;
        ColliderDesc desc;
        desc.Owner = owner;
        desc.UserData = scene.Get(owner).Id;
        desc.Loose = scene.Find<PhysicsBodyComponent>(owner) != nullptr;
        if (!MakeCollider(colliders[i], scene.GetWorldMatrix(owner), scene.Find<MeshComponent>(owner), desc)) continue;

        auto found = m_Tracked.find(owner.Index);
        // The table is keyed by index alone, so the whole handle is compared too: another entity
        // may have taken over the index since.
        if (found != m_Tracked.end() && (found->second.Owner != owner || !HasSameForm(found->second.Desc, desc))) {
            world.RemoveCollider(found->second.Collider);
            m_Tracked.erase(found);
            found = m_Tracked.end();
        }
        if (found == m_Tracked.end()) {
            // A collider that the world refuses isn't tracked and is tried again at the next Sync.
            // A new entry starts as seen, or the sweep would remove it at once.
            if (const ColliderId id = world.AddCollider(desc)) m_Tracked[owner.Index] = {owner, id, desc, true};
            continue;
        }
        Tracked& tracked = found->second;
        tracked.Seen = true;
        if (tracked.Desc.GetPose() == desc.GetPose()) continue;
        world.SetColliderPose(tracked.Collider, desc.GetPose());
        tracked.Desc = desc;
    }

    std::erase_if(m_Tracked, [&](const auto& entry) {
        if (!entry.second.Seen) world.RemoveCollider(entry.second.Collider);
        return !entry.second.Seen;
    });
}

bool SceneColliders::MakeCollider(const ColliderComponent& collider, const DirectX::XMFLOAT4X4& world,
                                  const MeshComponent* mesh, ColliderDesc& desc) {
    DirectX::XMVECTOR scaleVector, rotationVector, translation;
    XMFLOAT3 scale{1, 1, 1};
    XMFLOAT4 rotation{0, 0, 0, 1};
    // A matrix that can't be decomposed leaves scale 1 and no rotation. The position doesn't
    // depend on this, since it comes from the fourth row.
    if (DirectX::XMMatrixDecompose(&scaleVector, &rotationVector, &translation, DirectX::XMLoadFloat4x4(&world))) {
        DirectX::XMStoreFloat3(&scale, scaleVector);
        DirectX::XMStoreFloat4(&rotation, rotationVector);
    }
    desc.Layer = collider.Layer;
    desc.Position = {world(3, 0), world(3, 1), world(3, 2)};

    if (collider.Shape == ColliderComponent::Form::Mesh) {
        if (!mesh || !mesh->LoadedModel || !mesh->LoadedModel->Collision) return false;
        desc.Rotation = rotation;
        desc.Shape = CollisionShape::MakeMesh(GetScaledMesh(mesh->LoadedModel->Collision, scale));
        return true;
    }

    if (collider.Oriented) desc.Rotation = rotation;
    // The offset turns with an oriented collider and otherwise follows the world axes. Entity
    // scale affects neither offset nor size; it counts for mesh shapes only.
    desc.Position += collider.Oriented ? RotateByQuaternion(rotation, collider.Offset) : collider.Offset;
    const float radius = 0.5f * collider.Size.x;
    switch (collider.Shape) {
    case ColliderComponent::Form::Box:
        desc.Shape = CollisionShape::MakeBox(collider.Size * 0.5f);
        break;
    case ColliderComponent::Form::Sphere:
        desc.Shape = CollisionShape::MakeSphere(radius);
        break;
    default:
        // Size.y is the height with both caps: a size of 0.6 by 1.8 gives radius 0.3 and half
        // height 0.9 - 0.3 = 0.6. If it's lower than wide, the half height stops at 0.
        desc.Shape = CollisionShape::MakeCapsule(radius, std::max(0.0f, 0.5f * collider.Size.y - radius));
        break;
    }
    return desc.Shape.IsValid();
}

/// Entities of the same model and scale share one copy.
std::shared_ptr<const TriangleMesh> SceneColliders::GetScaledMesh(const std::shared_ptr<const TriangleMesh>& source,
                                                                  const XMFLOAT3& scale) {
    const XMFLOAT3 change = scale - XMFLOAT3{1, 1, 1};
    // Decomposing a matrix leaves rounding errors, so a scale such as 1.00005 still uses the
    // source mesh without a copy.
    if (std::max({std::fabs(change.x), std::fabs(change.y), std::fabs(change.z)}) <= 1e-4f) return source;
    const auto found = std::find_if(m_ScaledMeshes.begin(), m_ScaledMeshes.end(), [&](const ScaledMesh& entry) {
        return entry.Source == source && entry.Scale == scale;
    });
    if (found != m_ScaledMeshes.end()) return found->Scaled;

    DirectX::XMFLOAT4X4 matrix = DirectX::kIdentity4x4;
    matrix(0, 0) = scale.x;
    matrix(1, 1) = scale.y;
    matrix(2, 2) = scale.z;
    return m_ScaledMeshes.emplace_back(ScaledMesh{source, scale, source->Transformed(matrix)}).Scaled;
}

} // namespace Engine
