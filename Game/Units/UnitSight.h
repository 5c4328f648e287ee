#pragma once

#include "Units/UnitFrame.h"

class GroundUnit;

/// Whom a unit looks for.
struct TargetSearch {
    bool NeedsSight = true;
    float CentreYaw = 0, HalfArc = 180; ///< Degrees.
};

/// The nearest hostile within sight range, or null.
const UnitContact* FindTarget(const GroundUnit& unit, const UnitFrame& frame, const TargetSearch& search);
bool IsHostile(const GroundUnit& unit, const UnitContact& contact, const UnitFrame& frame);
bool IsWithinArc(const GroundUnit& unit, const UnitContact& contact, const TargetSearch& search);

/// Metres before a target that may be hidden.
inline constexpr float kSightMargin = 0.5f;
