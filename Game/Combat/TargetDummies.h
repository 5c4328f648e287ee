#pragma once

#include "Mech/Hit.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum class DummyMotion : int { Static, Rotating, Moving };
/// "static", "rotating" or "moving".
std::string_view DummyMotionName(DummyMotion motion);

/// Which side the static dummies turn to the player.
enum class DummyFacing : int { AsPlaced, Front, Side, Rear, Count };
/// "as placed", "front", "side" or "rear".
std::string_view DummyFacingName(DummyFacing facing);

/// A dummy as the map places it.
struct DummyPlacement {
    std::string Name;
    DirectX::XMFLOAT3 Position;
    float Heading = 0;
    DummyMotion Motion = DummyMotion::Static;
    float PatrolLength = 0; ///< Metres that a moving one walks, half of them each way.
};

/// A mech without a pilot: it takes hits like any other.
struct TargetDummy {
    bool IsAlive() const { return !Health.IsDestroyed(); }

    MechController Controller;
    MechHealth Health;
    MechHeat Heat;
    std::array<SectionBox, 9> Boxes;
    DummyMotion Motion = DummyMotion::Static;
    float PatrolDirection = 1;
};

/// The target dummies of a map.
class TargetDummies {
public:
    /// As the player counts them, from 1.
    static int NumberOf(int id) { return id - kFirstDummyId + 1; }
    /// The dummy of a target id, or null.
    TargetDummy* Find(int id);

    /// Puts every dummy back to its place, whole and cold.
    void Reset();
    /// Turns the static dummies that are alive.
    void SetFacing(DummyFacing facing, const DirectX::XMFLOAT3& facePoint);
    void Update(float dt, std::span<const Aabb> obstacles, float halfExtent);

    std::vector<HitTarget> Targets() const;

    std::vector<TargetDummy> Dummies;
    std::vector<DummyPlacement> Placements;
    MechClass Class;
    DummyFacing Facing = DummyFacing::AsPlaced;
    DirectX::XMFLOAT3 FacePoint;

private:
    float HeadingOf(const DummyPlacement& placement) const;
    MechInput Drive(TargetDummy& dummy, const DummyPlacement& placement) const;
};
