/*
 * Picks a unit's target in one pass over the frame's contacts. The cheap tests come first and the
 * ray for sight last, so only a contact that would be the new nearest costs a ray.
 */
#include "Units/UnitSight.h"

#include "Units/GroundUnit.h"

#include "Mech/MechMath.h"

#include <cmath>

bool IsHostile(const GroundUnit& unit, const UnitContact& contact, const UnitFrame& frame) {
    if (contact.Id == unit.Id) return false;
    return !frame.Relations || frame.Relations->Between(unit.Faction, contact.Faction) == Relation::Hostile;
}

bool IsWithinArc(const GroundUnit& unit, const UnitContact& contact, const TargetSearch& search) {
    // Wrap180 takes the short way round: bearing 170 against centre -170 gives -20, not 340.
    return search.HalfArc >= 180 ||
           std::abs(Wrap180(BearingTo(unit.Position, contact.Position) - search.CentreYaw)) <= search.HalfArc;
}

const UnitContact* FindTarget(const GroundUnit& unit, const UnitFrame& frame, const TargetSearch& search) {
    const DirectX::XMFLOAT3 eye{unit.Position.x, unit.Design.EyeHeight, unit.Position.z};
    const UnitContact* best = nullptr;
    // Starting at the sight range lets one comparison serve as range limit and as nearest so far.
    float nearest = unit.Design.SightRange;
    for (const UnitContact& contact : frame.Contacts) {
        if (contact.Destroyed || !IsHostile(unit, contact, frame)) continue;
        const float distance = GroundDistance(unit.Position, contact.Position);
        if (distance >= nearest || !IsWithinArc(unit, contact, search)) continue;
        if (search.NeedsSight && !LineClear(frame.Collision, eye, contact.AimPoint, kSightMargin)) continue;
        best = &contact;
        nearest = distance;
    }
    return best;
}
