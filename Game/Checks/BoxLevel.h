#pragma once

#include "Mech/Aabb.h"
#include "Mech/Hit.h"

#include <optional>
#include <span>
#include <vector>

class GameWorld;

/// The level as a plain list of boxes, which it asks one by one: the reference for what the collision world answers.
struct BoxLevel {
    /// What stands in a scene, read from its colliders' numbers alone.
    static std::vector<Aabb> ReadBoxes(const GameWorld& world);

    std::optional<Hit> Cast(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                            std::span<const HitTarget> targets) const;
    bool IsFireLineBlocked(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to,
                           std::span<const SectionBox> ownBoxes) const;
    float CameraClearance(const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& direction, float distance,
                          float margin) const;

    std::vector<Aabb> Boxes;
};
