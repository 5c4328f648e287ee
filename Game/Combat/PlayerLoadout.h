#pragma once

#include "Combat/TargetDummies.h"

#include "Mech/ClawGrab.h"
#include "Mech/WeaponMount.h"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

// What the player's mech carries and what its pilot can set up.

/// The standard weapons, with a blade and a shield for melee tests when asked for. Missing weapon files are left out.
std::vector<WeaponMount> DefaultMounts(bool withMelee);
/// Gives the guns and blades the fire groups that the hangar saved. False when the list doesn't fit the mounts.
bool ApplySavedGroups(std::span<WeaponMount> mounts, std::span<const int> groups);

/// The weapon of the mech's claw: the Bulwark's last blade on its left arm.
std::optional<WeaponDef> FindClawWeapon(const MechClass& mechClass, std::span<const WeaponMount> mounts);
/// Fits the claw that the mech's weapons hold, or none.
void ArmClaw(ClawGrab& claw, const MechClass& mechClass, std::span<const WeaponMount> mounts);
/// Why a grab failed: "nothing in reach".
std::string_view GrabRefusalText(GrabResult result);
/// "dropped", "thrown", "let go" or "none".
std::string_view GrabEventText(GrabEvent event);

/// The system that the power menu points at.
struct PowerMenu {
    void Move(float axis);
    int System() const; ///< Of PowerSystem.

    float Selection = 0; ///< -1.45 .. 1.45.
};

/// A place for a mech in front of a dummy, face to face.
struct DummyApproach {
    DirectX::XMFLOAT3 Position;
    float Heading = 0;
};
/// Before the nearest dummy; a range of 0 is the shortest reach of the blades, at most 9 m.
std::optional<DummyApproach> FindApproach(const TargetDummies& dummies, const DirectX::XMFLOAT3& player,
                                          std::span<const WeaponMount> mounts, float range);
