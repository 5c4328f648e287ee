#pragma once

#include "Checks/ClassFixtures.h"

#include "World/GroundSurfaces.h"

// What the ground checks share.

inline bool IsClose(float value, float wanted, float share) {
    return std::abs(value - wanted) <= share * std::abs(wanted) + 0.0001f;
}

/// Plain ground stands in for a surface that the table doesn't have.
inline const GroundSurface& SurfaceNamed(std::string_view name) {
    return SurfaceAt(FindSurface(name, 0));
}
/// What a surface does to a class, in the dry.
inline GroundFactors FactorsOn(std::string_view surface, const MechClass& mechClass, float slope = 0) {
    return SurfaceFactors(SurfaceNamed(surface), mechClass, slope, 0);
}
inline GroundFactors FactorsOnHard(const MechClass& mechClass, float slope = 0, float rain = 0) {
    return SurfaceFactors(Surfaces().front(), mechClass, slope, rain);
}

/// One step on this ground.
inline void StepOn(const GroundFactors& ground, MechController& mech, const MechInput& input = {}) {
    mech.StandOn(ground);
    DriveStep(mech, input);
}
inline void DriveOn(const GroundFactors& ground, MechController& mech, float seconds, const MechInput& input = {}) {
    for (float time = 0; time < seconds; time += kCheckStep) StepOn(ground, mech, input);
}

/// The orders of a control model that drives by speeds, at full speed ahead.
inline MechInput FullSpeedAhead(const MechClass& mechClass) {
    const float top = mechClass.TopSpeed();
    return {.SpeedMode = true, .RequestedSpeed = top, .AccelRate = top / 3, .BrakeRate = top / 1.8f};
}
/// The same, stopping or at a stand.
inline MechInput StickReleased(const MechClass& mechClass) {
    MechInput input = FullSpeedAhead(mechClass);
    input.RequestedSpeed = 0;
    return input;
}

// GroundEffectChecks.cpp: braking, gliding, cooling and stumbling of the Medium.
void CheckGroundStopping(Checker& checker, const MechClass& medium);
void CheckGroundWaterCooling(Checker& checker, const MechClass& medium);
void CheckGroundDebris(Checker& checker, const MechClass& medium);
// GroundLaneChecks.cpp: the proving ground's strip of surfaces, slopes, and ground that must change nothing.
void CheckGroundProvingLane(Checker& checker, const MechClass& medium);
void CheckGroundSlopes(Checker& checker, std::span<const MechClass> classes);
void CheckGroundNeutral(Checker& checker, std::span<const MechClass> classes);
