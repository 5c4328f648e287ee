#pragma once

#include "Combat/Targeting.h"
#include "Mech/MechMath.h"
#include "Physics/CollisionWorld.h"
#include "Physics/VectorMath.h"

inline constexpr float kMechEye = 0.92f; ///< Of its height: where a mech looks from.
inline constexpr float kMechBody = 8.3f; ///< Where a 12 m mech is shot at.

inline DirectX::XMFLOAT3 Above(const DirectX::XMFLOAT3& p, float height) {
    return {p.x, p.y + height, p.z};
}
/// A point moved along the ground, by metres ahead and to the right of a heading.
inline DirectX::XMFLOAT3 Offset(const DirectX::XMFLOAT3& from, float heading, float ahead, float right) {
    const GroundVector step = ForwardOf(heading) * ahead + RightOf(heading) * right;
    return {from.x + step.X, from.y, from.z + step.Z};
}

/// Whether the level leaves the line free, up to a margin before its end.
inline bool LineClear(const Engine::CollisionWorld* world, const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to,
                      float margin) {
    using Engine::operator-;
    if (!world) return true;
    constexpr std::uint32_t kLevel = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps;
    const DirectX::XMFLOAT3 line = to - from;
    const float length = Engine::Length(line);
    return length <= margin || !world->RayCast(from, line, length - margin, {.LayerMask = kLevel});
}
