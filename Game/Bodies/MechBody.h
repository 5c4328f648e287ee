#pragma once

#include "Mech/WeaponMount.h"
#include "View/GreyboxPart.h"

#include <span>

struct MechState;
class MechHealth;

/// How a mech is to be drawn. A value-initialised record draws it whole, in its class's own paint.
struct BodyDrawOptions {
    bool Visible = true;                      ///< False: only the body's shadow and its mirror image are seen.
    const DirectX::XMFLOAT4* Paint = nullptr; ///< Null: the class's own.
    const MechHealth* Health = nullptr;       ///< Null: nothing is destroyed.
    float LeftArmYaw = 0, RightArmYaw = 0;    ///< Degrees about the shoulders, as WeaponSystem::ArmAngle gives them.
    float WardenValue = -1;                   ///< Seconds that the Warden's light bar has been flashing; -1: it is off.
    float EyeYaw = 0;                         ///< Degrees that the Cyclops's eye is turned, positive to the right.
    float EyeGlow = 3;                        ///< Of the Cyclops's eye.
    std::span<const WeaponMount> Weapons;     ///< What the Cyclops carries in its hands and on its shoulder.
    float BulwarkValueA = 0;                  ///< How far the Bulwark's claw is closed, 0..1.
    float BulwarkValueB = 0;                  ///< Degrees that the Bulwark's barrels have turned.
};

/// Appends the body of a mech in its pose of this moment:
///
///     BuildGreybox(mech, view.Items.Of(&mech), {.Health = &health, .Weapons = weapons.Mounts});
///
/// The names Paragon, Warden, Bulwark and Cyclops have bodies of their own; every other class gets the standard one.
void BuildGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
/// The same with the hatch, unless it is shut.
void BuildGreyboxWithHatch(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
