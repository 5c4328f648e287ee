#pragma once

#include "Mech/CockpitCabin.h"
#include "Mech/Hit.h"

#include "View/GreyboxPart.h"

#include <cstdint>

/// What a pilot wants of the hatch. The opening itself is MechState::HatchOpen.
struct HatchMotion {
    bool WantOpen = false;
    bool Moving = false;
    bool JustToggled = false; ///< Set with a new goal, cleared by the next step.

    void Toggle() {
        WantOpen = !WantOpen;
        Moving = JustToggled = true;
    }
};

class MechController;
struct MechState;

enum class HatchEvent : std::int32_t { None, Opening, Shutting, Opened, Shut };
HatchEvent HatchStep(HatchMotion& motion, float dt, MechController& mech, float openSeconds);

/// Why a hit near an open hatch kills the pilot, or doesn't.
enum class HatchVerdict : std::int32_t { Kills, NotOpen, OutsideBox, OffArc, TooSmall, BlastTooFar };
HatchVerdict JudgeHatchHit(const Hit& hit, float damage, DamageType type, const HatchOpening& opening,
                           const CockpitHatch& hatch, float hatchOpen);
bool HatchKills(const Hit& hit, float damage, DamageType type, const MechState& mech);

/// The opening, its rim and the swinging door of a hatch that isn't shut. Armour that stands before the opening by so
/// many metres gets a rim as deep, so that the hole is seen.
void HatchHullParts(const MechState& mech, GreyboxParts& parts, bool visible, float armour = 0);
