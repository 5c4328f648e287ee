#pragma once

#include "View/GreyboxPart.h"

namespace Engine {
struct SceneView;
}
struct MechState;
class WeaponSystem;

/// Appends a glowing box along a line, such as a beam or a tracer. It casts no shadow.
void AddSegmentPart(GreyboxParts& parts, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, float width,
                    const DirectX::XMFLOAT4& color, float glow);

/// Appends the flash of a gun that fired a moment ago, and its light.
void AppendMuzzleFlash(Engine::SceneView& view, const DirectX::XMFLOAT3& muzzle, float damage, float secondsSinceShot);
/// The same for all guns of a mech.
void AppendMuzzleFlashes(Engine::SceneView& view, const WeaponSystem& weapons, const MechState& holder);
