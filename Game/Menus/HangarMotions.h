#pragma once

#include "Mech/MechClass.h"
#include "Mech/MechInput.h"
#include "Mech/WeaponMount.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The short pieces that a mech can play on the hangar's turntable, and how each works the controls.

enum class MotionKind : std::int32_t {
    Idle,
    Walk,
    Run,
    Reverse,
    Strafe,
    Turn,
    Twist,
    Aim,
    Crouch,
    Brace,
    Boost,
    Jump,
    Hop,
    Fire,
    Swing,
    RaiseShield,
    Grip,
    Hatch,
    Power,
    Stagger,
    Eye
};

struct Motion {
    MotionKind Kind = MotionKind::Idle;
    std::string Id; ///< "walk", or "fire.2" for the fire of mount 2.
    std::string Name, Group;
    float Seconds = 0;
    bool Loop = false;
    int Mount = -1; ///< The weapon that it shows.
};

/// What a class can show with these weapons; Idle comes first.
std::vector<Motion> MotionCatalogue(const MechClass& mechClass, std::span<const WeaponMount> mounts);
/// By its id; "fire" and "melee" find the first of their kind. -1 when there is none.
int FindMotion(std::span<const Motion> motions, std::string_view id);

/// What a motion does to the mech in one step. What is absent stays as it is.
struct MotionOrders {
    MechInput Input;
    std::optional<float> Throttle;
    std::optional<bool> PowerDown;
    std::optional<float> StartupSeconds; ///< 0 ends it.
    std::optional<float> Hatch;          ///< 0 shut, 1 open.
    std::optional<bool> RaiseShield;
    std::optional<float> EyeYaw; ///< Degrees.
    float Grip = 0;              ///< 0 open, 1 closed.
    float StaggerSeconds = 0;
    bool Fire = false, Swing = false;
};
/// For the time from `previous` to `now` since the motion began; the first step begins at -1.
MotionOrders MotionInput(const Motion& motion, const MechClass& mechClass, float previous, float now);
