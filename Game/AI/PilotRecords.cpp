/*
 * Copies the state of mechs into the flat records that pilots read, and tells whether a pilot may
 * fight from a place.
 */
#include "AI/PilotRecords.h"

#include "Combat/Targeting.h"

// The reference leads into the vector, so fill in the rest before the next mech is added: growth
// moves the records. Mech, health and texts stay borrowed; place and heading are copies.
WorldMech& AddWorldMech(std::vector<WorldMech>& mechs, int id, const MechState& mech, const MechHealth* health,
                        Engine::ColliderId collider, std::string_view faction, std::string_view label, float weight) {
    mechs.push_back({.Id = id,
                     .Mech = &mech,
                     .Health = health,
                     .Position = mech.Position,
                     .Height = mech.CurrentHeight(),
                     .Radius = mech.Class.Radius(),
                     .Heading = mech.LegHeading,
                     .Collider = collider,
                     .Faction = faction,
                     .Weight = weight,
                     .Alive = !mech.Destroyed && !(health && health->IsDestroyed()),
                     .Label = label});
    return mechs.back();
}

PilotTarget MakePilotTarget(const WorldMech& mech) {
    // These values serve for what has no body: legs and torso face one way, and the guns reach all
    // round. Taking the height as at least 1 m keeps this scale from falling below 1/12.
    PilotTarget target{.Id = mech.Id,
                       .Mech = mech.Mech,
                       .Health = mech.Health,
                       .Position = mech.Position,
                       .Height = mech.Height,
                       .Radius = mech.Radius,
                       .Scale = std::max(1.0f, mech.Height) / 12,
                       .LegHeading = mech.Heading,
                       .TorsoHeading = mech.Heading,
                       .TwistRange = 180,
                       .Destroyed = !mech.Alive,
                       .Collider = mech.Collider,
                       .Cameras = mech.Cameras};
    if (!mech.Label.empty()) target.Label = mech.Label;
    if (const MechState* body = mech.Mech) {
        // From the class height, not the present one: a 12 m mech keeps a scale of 1 when it
        // crouches.
        target.Scale = body->Class.Height / 12;
        target.LegHeading = body->LegHeading;
        target.TorsoHeading = body->TorsoHeading;
        target.Speed = body->Speed;
        target.TwistRange = body->Class.TorsoTwistRange;
        target.Braced = body->Stance == MechStance::Bracing || body->Stance == MechStance::Braced;
        target.Crouched = body->IsCrouched();
        target.ShutDown = body->Stance == MechStance::PoweredDown;
    }
    return target;
}

// Directed promises a directive, which is read without a check. Exactly 60 m still counts as near.
bool PilotFrame::MayFightAt(const DirectX::XMFLOAT3& place) const {
    return !Directed || !World.Directive->Post || GroundDistance(place, *World.Directive->Post) <= kFarPost;
}
