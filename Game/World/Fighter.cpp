/*
 * Answers what others ask of a fighter from one of two sources: the live mech where Mech is set,
 * otherwise the fields that its room filled in.
 */
#include "World/Fighter.h"

#include "Combat/Targeting.h"
#include "Combat/WeaponSystem.h"
#include "Mech/BodyGeometry.h"

#include <algorithm>

DirectX::XMFLOAT3 Fighter::AimPoint() const {
    return Mech ? TargetPoint(Boxes, Mech->State().Position) : Aim;
}

float Fighter::PaceShare() const {
    // The floor of 0.1 keeps a top speed of zero from dividing by zero.
    return Mech ? Mech->State().Velocity().Length() / std::max(0.1f, Mech->State().TopSpeed()) : SpeedShare;
}

std::optional<Aabb> Fighter::Blocks() const {
    if (!Mech) return Obstacle;
    if (Mech->State().Held || IsDestroyed()) return std::nullopt; // everybody steps over a wreck
    return ObstacleBox(Mech->State());
}

HitTarget Fighter::AsTarget() const {
    HitTarget target;
    target.Id = Id;
    target.Boxes = Boxes.data();
    target.BoxCount = Boxes.size();
    target.Heading = Mech ? Mech->State().TorsoHeading : Facing;
    return target;
}

float Fighter::SecondsSinceShot() const {
    // With the default of 1e9 the mount that fired last decides; without any mounts that default
    // comes back.
    float seconds = SinceShot;
    if (Weapons)
        for (const WeaponMount& mount : Weapons->Mounts) seconds = std::min(seconds, mount.SinceShot);
    return seconds;
}

std::span<const ShotImpact> Fighter::Impacts() const {
    if (Weapons) return Weapons->Impacts;
    return GunImpacts ? std::span<const ShotImpact>(*GunImpacts) : std::span<const ShotImpact>();
}
