/*
 * Turns the visible reflection probe components of a scene into entries for the renderer, adding
 * them to whatever the list already holds.
 */
#include "Scene/SceneProbes.h"

namespace Engine {

void SceneProbes::Gather(const Scene& scene, std::vector<ReflectionProbe>& probes) {
    const auto& components = scene.All<ReflectionProbeComponent>();
    for (std::size_t i = 0; i < components.Size(); ++i) {
        const Entity owner = components.Owner(i);
        if (!scene.Get(owner).VisibleInHierarchy) continue;
        const ReflectionProbeComponent& source = components[i];
        const DirectX::XMFLOAT4X4& world = scene.GetWorldMatrix(owner);
        const bool isSphere = source.Shape == ReflectionProbeComponent::Form::Sphere;

        ReflectionProbe& probe = probes.emplace_back();
        probe.Id = scene.Get(owner).Id;
        // Row 3 of the world matrix is its translation.
        probe.Center = {world(3, 0), world(3, 1), world(3, 2)};
        // Extents are half sizes: a box of 4 by 2 by 6 gives 2, 1, 3. Rotation and scale of the
        // world matrix don't enter.
        probe.Extents = isSphere ? DirectX::XMFLOAT3{source.Radius, source.Radius, source.Radius}
                                 : DirectX::XMFLOAT3{source.Size.x / 2, source.Size.y / 2, source.Size.z / 2};
        probe.Shape = isSphere;
        probe.BlendDistance = source.BlendDistance;
        probe.Priority = source.Priority;
        probe.Intensity = source.Intensity;
    }
}

} // namespace Engine
