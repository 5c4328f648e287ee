#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Mech/MechPower.h"

#include <vector>

struct CameraTuning;

// What the checks of the mech classes share.

inline constexpr float kKmh = 3.6f; ///< Km/h in a metre per second.

// ---- Driving -------------------------------------------------------------------------------------------------------

/// One step over open ground.
inline void DriveStep(MechController& mech, const MechInput& input = {}, std::span<const Aabb> obstacles = {}) {
    mech.Update(kCheckStep, input, obstacles, kOpenGround);
}

/// Drives until the condition holds or the limit has passed. Gives the seconds.
template <typename Condition>
float DriveUntil(MechController& mech, const Condition& condition, float limit = 60, const MechInput& input = {},
                 std::span<const Aabb> obstacles = {}) {
    float time = 0;
    for (; !condition() && time < limit; time += kCheckStep) DriveStep(mech, input, obstacles);
    return time;
}

inline bool IsAtTopSpeed(const MechState& mech) {
    return mech.Speed >= mech.Class.TopSpeed() - 0.001f;
}
/// A mech that walks at its top speed along +z.
MechController AtTopSpeed(const MechClass& mechClass);

/// How far the torso is turned against the legs.
inline float TorsoTwist(const MechState& mech) {
    return Wrap180(mech.TorsoHeading - mech.LegHeading);
}

// ---- Reactors ------------------------------------------------------------------------------------------------------

/// A mech with its sections, its reactor and its power split.
struct PoweredMech : ReactorMech {
    explicit PoweredMech(const MechClass& mechClass, const PowerSplit& split = {2, 2, 2});
    void Step(const MechInput& input = {});

    MechPower Power;
};

/// Steps a mech with a reactor for a time that is rounded to whole steps.
template <typename Reactor, typename... Arguments>
void StepFor(Reactor& mech, float seconds, const Arguments&... arguments) {
    for (float time = 0; time < seconds - kCheckStep / 2; time += kCheckStep) mech.Step(arguments...);
}

/// Heat per second that a mech without orders sheds, measured down from half heat.
template <typename Reactor>
float CoolingRate(Reactor& mech) {
    constexpr float kStart = 50, kSeconds = 2;
    mech.Heat.Heat = kStart;
    StepFor(mech, kSeconds);
    return (kStart - mech.Heat.Heat) / kSeconds;
}

// ---- Sections of the suites ----------------------------------------------------------------------------------------

void CheckClassFile(Checker& checker, const MechClass& mechClass, const CameraTuning& camera);
void CheckChaseCamera(Checker& checker, const MechClass& mechClass, const CameraTuning& camera);

void CheckDamage(Checker& checker, const MechClass& mechClass);
void CheckWeapons(Checker& checker, const MechClass& mechClass);
void CheckMuzzleAndSpread(Checker& checker, const MechClass& mechClass);
void CheckOverheating(Checker& checker, const MechClass& mechClass);
