#include "World/Fighter.h"

#include "Combat/Targeting.h"
#include "Mech/BodyGeometry.h"

#include <algorithm>

DirectX::XMFLOAT3 Fighter::AimPoint() const {
    return Mech ? TargetPoint(Boxes, Mech->Position) : Aim;
}

float Fighter::PaceShare() const {
    return Mech ? Mech->Velocity().Length() / std::max(0.1f, Mech->TopSpeed()) : SpeedShare;
}

std::optional<Aabb> Fighter::Blocks() const {
    if (!Mech) return Obstacle;
    if (Mech->Held || IsDestroyed()) return std::nullopt; // everybody steps over a wreck
    return ObstacleBox(*Mech);
}

HitTarget Fighter::AsTarget() const {
    HitTarget target;
    target.Id = Id;
    target.Boxes = Boxes.data();
    target.BoxCount = Boxes.size();
    target.Heading = Mech ? Mech->TorsoHeading : Facing;
    return target;
}

float Fighter::SecondsSinceShot() const {
    float seconds = 1e9f;
    if (Weapons)
        for (const WeaponMount& mount : Weapons->Mounts) seconds = std::min(seconds, mount.SinceShot);
    return seconds;
}
