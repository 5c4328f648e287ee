#pragma once

#include "Physics/CollisionWorld.h"
#include "Scene/Scene.h"

#include <unordered_map>
#include <vector>

namespace Engine {

/// Keeps a collision world in step with the collider components of a scene.
class SceneColliders {
public:
    /// Adds, moves, replaces and removes colliders so that they match the scene's visible entities. Reads the cached
    /// world matrices: call Scene::UpdateTransforms first.
    void Sync(const Scene& scene, CollisionWorld& world);

    /// Fills in shape, pose and layer; false when the entity gets no collider. The mesh component may be null.
    bool MakeCollider(const ColliderComponent& collider, const DirectX::XMFLOAT4X4& world, const MeshComponent* mesh,
                      ColliderDesc& desc);

private:
    struct Tracked {
        Entity Owner;
        ColliderId Collider;
        ColliderDesc Desc;
        bool Seen = false;
    };
    struct ScaledMesh {
        std::shared_ptr<const TriangleMesh> Source;
        DirectX::XMFLOAT3 Scale;
        std::shared_ptr<const TriangleMesh> Scaled;
    };

    std::shared_ptr<const TriangleMesh> GetScaledMesh(const std::shared_ptr<const TriangleMesh>& source,
                                                      const DirectX::XMFLOAT3& scale);

    std::unordered_map<std::uint32_t, Tracked> m_Tracked; ///< By entity index.
    std::vector<ScaledMesh> m_ScaledMeshes;
};

} // namespace Engine
