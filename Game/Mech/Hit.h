#pragma once

#include "Mech/MechHealth.h"

#include "Core/Entity.h"
#include "Platform/Math/Storage.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace Engine {
class CollisionWorld;
}
struct WeaponDef;

/// What a shot, a swing, a bash or a sight line met.
struct Hit {
    float Distance = 0; ///< Metres along the ray.
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Normal;
    int TargetId = -1; ///< -1: the level.
    int Section = MechSection::None;
    int Facing = MechFacing::Front;
    DirectX::XMFLOAT3 Direction; ///< In which the shot travelled.
    bool Blast = false;          ///< Hurt by a blast, whose centre follows.
    DirectX::XMFLOAT3 BlastCentre;
};

/// One of the nine hit boxes of a mech.
struct SectionBox {
    DirectX::XMFLOAT3 Centre;
    DirectX::XMFLOAT3 HalfExtents{0.5f, 0.5f, 0.5f};
    float YawDegrees = 0;
    int Section = MechSection::CenterTorso;
};

/// Where a mech's hitbox colliders live. A mech without a world has none and is hit on its section boxes.
struct HitboxRegistration {
    Engine::CollisionWorld* World = nullptr;
    Engine::Entity Owner;
};

/// One thing that can be hit. The pointers are borrowed for the frame.
struct HitTarget {
    int Id = 0;
    const SectionBox* Boxes = nullptr;
    std::size_t BoxCount = 0;
    float Heading = 0; ///< Of the torso, for the facing.
    const HitboxRegistration* Hitboxes = nullptr;

    bool HasHitboxes() const { return Hitboxes && Hitboxes->World; }
    std::span<const SectionBox> SectionBoxes() const { return {Boxes, BoxCount}; }
};

/// Told of every hit, with the damage before shields and armour.
using HitHandler = std::function<void(const Hit&, float damage, DamageType, const WeaponDef&)>;

/// The world as a shot or a swing sees it.
struct ShotWorld {
    const Engine::CollisionWorld* Collision = nullptr;
    std::span<const HitTarget> Targets;
    int OwnId = -1;                       ///< The shooter's own target, which nothing of it hits.
    std::span<const SectionBox> OwnBoxes; ///< Its own body, which blocks its guns' fire lines.
    HitHandler OnHit;
};
