#pragma once

#include "Mech/MechHealth.h"
#include "Mech/WeaponDef.h"

#include "Platform/Math/Storage.h"

/// One mounted weapon: its definition and what the weapon set keeps about it from frame to frame.
struct WeaponMount {
    WeaponDef Def;
    int Slot = MechSection::RightArm; ///< The section that carries it.
    int Group = 1;                    ///< Fire group 1..4.

    float Cooldown = 0;
    float Overdue = 0;        ///< Seconds of this frame after the cooldown had ended.
    bool TriggerHeld = false; ///< Since the frame before.
    int AmmoLeft = 0;
    int Loaded = 0;   ///< Rounds in the magazine.
    float Reload = 0; ///< Length of the running reload, 0 when none.
    float BeamLeft = 0;
    DirectX::XMFLOAT3 BeamStart, BeamEnd;
    bool BeamHit = false;
    bool Fired = false;   ///< In this frame.
    bool Blocked = false; ///< The fire line is blocked this frame.
    bool HeatLocked = false;
    float BeamDamageScale = 1;
    bool Destroyed = false; ///< Its section has no structure left.
    float Spin = 0;         ///< 0..1.
    bool Spinning = false;
    float BarrelAngle = 0;
    float SustainedSeconds = 0;
    float SinceShot = 0;

    SwingPhase Phase = SwingPhase::Idle;
    float PhaseLeft = 0;
    float BladeAngle = 0;
    float SwingDamageScale = 1;
    bool SwingHit = false;
    bool TargetInReach = false;
    bool HandFull = false; ///< Set by the owner: a claw that holds something doesn't swing.
    DirectX::XMFLOAT3 BladeBase, BladeTip;

    float ShieldHealth = 0;
    float Raised = 0; ///< 0..1.
    bool RaiseHeld = false;
    DirectX::XMFLOAT3 ShieldCentre, ShieldSize;
    float ShieldHeading = 0;
};
