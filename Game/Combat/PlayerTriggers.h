#pragma once

#include "Combat/WeaponTriggers.h"

#include "Platform/Math/Storage.h"

#include <vector>

struct MechState;
struct ShotWorld;
class WeaponSystem;

// From the player's keys and sight to shots.

/// The fire actions held in this frame.
struct TriggerKeys {
    bool MouseOwned = false; ///< The game holds the mouse, and no other layer takes the input.
    bool PadUsed = false;    ///< The gamepad was used last: it fires in any case.
    bool Group1 = false;
    bool Group2 = false;
    bool Melee = false;
    bool Group4 = false;
};

class PlayerTriggers {
public:
    /// While the claw holds something the melee key throws instead of swinging, and stays so until it is let go.
    WeaponTriggers Read(const TriggerKeys& keys, bool clawHolds);
    /// Whether the melee key went down in this frame.
    bool ThrowPressed() const { return m_ThrowPressed; }

private:
    bool m_MeleeHeld = false;
    bool m_ThrowPressed = false;
    bool m_SwingBlocked = false;
};

/// Pulls triggers by itself in unattended runs.
struct ScriptedFire {
    /// Sets the trigger whose turn it is.
    void Apply(float dt, const WeaponSystem& weapons, WeaponTriggers& triggers);

    float Countdown = 0;     ///< Seconds until the first shot.
    std::vector<int> Groups; ///< Fired in turn; none: all at once.
    std::size_t Next = 0;
};

/// Raises every shield that isn't always up, or lowers them when one is held.
void ToggleShields(WeaponSystem& weapons);
void HoldShields(WeaponSystem& weapons, bool raised);

/// Where the sight ends: the camera looks through the point that the pilot aims at, onto the first thing there.
DirectX::XMFLOAT3 FindAimPoint(const DirectX::XMFLOAT3& camera, const MechState& mech, const ShotWorld& world);
