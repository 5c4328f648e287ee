#pragma once

#include "View/GreyboxPart.h"
#include "View/MeshData.h"

namespace Engine {
struct SceneView;
}
struct MechState;
struct WeaponMount;
class WeaponSystem;

/// What weapons look like: plain boxes until the game has better shapes. Each fills a cube of 1 m and points along z.
struct WeaponShapes {
    Engine::MeshHandle Beam = Engine::kCubeMesh, Tracer = Engine::kCubeMesh;
    Engine::MeshHandle Blade = Engine::kCubeMesh, HotBlade = Engine::kCubeMesh, EnergyBlade = Engine::kCubeMesh;
    Engine::MeshHandle Shield = Engine::kCubeMesh; ///< Its front faces z.
    std::int32_t Sheet = -1;                       ///< The picture on blades and shields.
};
WeaponShapes& GetWeaponShapes();

/// Appends a glowing box along a line, such as a beam or a tracer. It casts no shadow.
void AddSegmentPart(GreyboxParts& parts, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, float width,
                    const DirectX::XMFLOAT4& color, float glow, Engine::MeshHandle shape = Engine::kCubeMesh);

/// Where the barrel of a gun ends.
DirectX::XMFLOAT3 FindMuzzle(const WeaponMount& mount, const MechState& holder);
/// Appends the flash of a gun that fired a moment ago, and its light.
void AppendMuzzleFlash(Engine::SceneView& view, const DirectX::XMFLOAT3& muzzle, float damage, float secondsSinceShot);
/// The same for all guns of a mech, and the glow of its beams.
void AppendMuzzleFlashes(Engine::SceneView& view, const WeaponSystem& weapons, const MechState& holder);
