#pragma once

#include "Mech/FighterIds.h"

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <vector>

// What a weapon set tells of each frame: effects, sounds and checks read it.

/// A shell that left its muzzle.
struct ShotRecord {
    DirectX::XMFLOAT3 Position, Velocity;
    int Mount = 0;
    float DamageScale = 1;   ///< From the power split.
    std::uint32_t Shell = 0; ///< Its number, among the shells of its weapon set.
};

/// Something struck by a shell, a burning beam or a blade.
struct ShotImpact {
    DirectX::XMFLOAT3 Point;
    bool Beam = false;
    bool HitTarget = false; ///< A mech or a unit, not the level.
    bool Melee = false;
    bool Small = false; ///< A light round: sparks, no explosion.
    float BlastRadius = 0;
    std::uint32_t Shell = 0; ///< The shell's number; 0 for beams and blades.
};

/// What a blade met in its strike.
struct MeleeHitRecord {
    int TargetId = -1;
    int Section = MechSection::None;
    bool HitTarget = false;
};

/// What a weapon set did in its last update.
struct WeaponEvents {
    std::vector<ShotRecord> Shots; ///< Shells that left.
    std::vector<ShotImpact> Impacts;
    std::vector<MeleeHitRecord> MeleeHits;
    int ShotsThisFrame = 0;
    int SwingsThisFrame = 0;
    int MeleeHitsThisFrame = 0;
    bool HeavyShotThisFrame = false;
};
