#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Combat/MechHitboxes.h"
#include "Physics/CollisionWorld.h"

#include <memory>
#include <optional>
#include <string>

// Mechs can be hit in two ways: on their nine section boxes, or on the hitboxes that follow their pose. The checks
// compare the two.

/// What a shot or a blade met.
struct Strike {
    Strike() = default;
    explicit Strike(const std::optional<Hit>& hit);

    bool OnMech() const { return Section != MechSection::None; }
    bool IsSame(const Strike& other, float slack) const;
    /// "Left arm (front) at 12.3456 m"
    std::string Text() const;

    int Section = MechSection::None;
    int Facing = MechFacing::Front;
    float Distance = 0;
};

/// A mech with its hitboxes in a world, which must outlive it.
struct HitboxMech : TargetMech {
    HitboxMech(const MechClass& mechClass, Engine::CollisionWorld& world, const DirectX::XMFLOAT3& position = {},
               float heading = 0);
    /// Brings boxes and hitboxes to where the mech is now.
    void Pose(const ArmAngles& arms = {});
    /// The same target, hit on its hitboxes.
    HitTarget Skinned() const;

    Engine::CollisionWorld& World;
    std::unique_ptr<MechHitboxSet> Set;
};

/// The ways in which a mech may stand and go. The index counts round.
inline constexpr const char* kPoseNames[] = {"standing, torso twisted", "walking", "crouching", "bracing",
                                             "walking and turning, twisted"};
/// Puts the mech somewhere in such a pose.
void TakePose(MechController& mech, const MechClass& mechClass, int pose, CheckRandom& random);

struct CheckRay {
    DirectX::XMFLOAT3 Origin, Direction;
    float Length = 0;
};
/// From somewhere around at one of the boxes, or just past it.
CheckRay RandomRayAt(std::span<const SectionBox> boxes, CheckRandom& random);

// HitboxSystemChecks.cpp: all mechs of a battle at once.
void CheckDamageSystem(Checker& checker, std::span<const MechClass> classes);
void CheckHitboxCost(Checker& checker, std::span<const MechClass> classes);
