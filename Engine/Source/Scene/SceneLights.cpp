/*
 * Appends one Light for each light component whose entity is visible, with its place taken from
 * the cached world matrix. Existing entries stay, so a caller that gathers anew each frame has to
 * clear the list first.
 */
#include "Scene/SceneLights.h"

#include "Physics/VectorMath.h"

namespace Engine {

void SceneLights::Gather(const Scene& scene, std::vector<Light>& lights) {
    const auto& components = scene.All<LightComponent>();
    for (std::size_t i = 0; i < components.Size(); ++i) {
        const Entity owner = components.Owner(i);
        if (!scene.Get(owner).VisibleInHierarchy) continue;
        const LightComponent& source = components[i];
        const DirectX::XMFLOAT4X4& world = scene.GetWorldMatrix(owner);
        const auto row = [&](int r) { return XMFLOAT3{world(r, 0), world(r, 1), world(r, 2)}; };

        Light& light = lights.emplace_back();
        light.Position = row(3);
        light.Color = source.Color;
        light.Intensity = source.Intensity;
        light.Range = source.Range;
        light.Radius = source.Radius;
        light.Direction = source.Direction;
        // Multiplying by the matrix rows turns the direction with the entity, and normalizing
        // takes out its scale. Without a cone the direction is copied as it stands.
        if (source.OuterConeDegrees > 0)
            light.Direction =
                Normalize(row(0) * source.Direction.x + row(1) * source.Direction.y + row(2) * source.Direction.z);
        light.OuterCone = source.OuterConeDegrees;
        light.InnerCone = source.InnerConeDegrees;
        light.CastsShadows = source.CastsShadows;
    }
}

} // namespace Engine
