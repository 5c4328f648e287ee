#pragma once

#include "Factions/FactionRelations.h"

#include "Mech/Aabb.h"
#include "Mech/Hit.h"
#include "World/MechNavmesh.h"

#include <span>
#include <string>

/// Somebody whom units may engage.
struct UnitContact {
    int Id = -1;
    DirectX::XMFLOAT3 AimPoint, Position, Velocity;
    float Facing = 0;
    float Radius = 0;
    bool Destroyed = false;
    std::string Faction;
};

/// The ground that a unit takes up.
struct UnitBlocker {
    int Id = -1;
    DirectX::XMFLOAT3 Position;
    float Radius = 0;
    DirectX::XMFLOAT3 Destination; ///< Where it will come to stand.
};

/// What units know of a frame. The pointers are borrowed for it.
struct UnitFrame {
    float Dt = 0;
    const Engine::CollisionWorld* Collision = nullptr;
    MechNavmesh* Navmesh = nullptr;
    std::span<const Aabb> Obstacles;
    float HalfExtent = 500; ///< The map reaches from -HalfExtent to HalfExtent.
    std::span<const UnitContact> Contacts;
    std::span<const UnitBlocker> Blockers; ///< Filled by the manager.
    ShotWorld Shots;
    float AcquireSeconds = 0.8f;
    const FactionRelations* Relations = nullptr; ///< None: everybody is hostile.
};
