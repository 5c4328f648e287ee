#pragma once

#include "Mech/Aabb.h"
#include "Mech/Hit.h"

#include <optional>
#include <span>

// What a ray meets first: the level, a mech's hitbox colliders, or the section boxes of a mech without them.
// Directions are of unit length. Hitbox colliders lie on Engine::kLayerHitboxes, with the section as their user data.

struct BoxHit {
    float Distance = 0;
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Normal;
};

std::optional<BoxHit> RayAabb(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                              const Aabb& box);
std::optional<BoxHit> RaySectionBox(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction,
                                    float maxDistance, const SectionBox& box);

/// The nearest hit on the level (when a world is given) and on the targets, the one with selfId left out.
std::optional<Hit> CastRay(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                           const Engine::CollisionWorld* world, std::span<const HitTarget> targets, int selfId = -1);

/// Adds one static box collider per box.
void BuildBoxColliders(Engine::CollisionWorld& world, std::span<const Aabb> boxes);
