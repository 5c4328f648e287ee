/*
 * Sets up mechs, poses and rays for the checks that compare a mech's section boxes with the
 * hitboxes that follow its pose. TakePose drives a mech into a random pose, HitboxMech::Pose then
 * brings both shapes to it, and RandomRayAt aims rays at the boxes. What a cast returns goes into
 * a Strike, so that two results can be compared. Pose must run before Skinned, which reads the set
 * that Pose makes.
 */
#include "Checks/HitboxFixtures.h"

#include "Physics/VectorMath.h"

#include <numbers>

using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

Strike::Strike(const std::optional<Hit>& hit) {
    if (!hit || hit->TargetId < 0) return;
    Section = hit->Section;
    Facing = hit->Facing;
    Distance = hit->Distance;
}

// Section and facing must match exactly; only the distance has slack. Two misses count as the
// same, since both keep the default values.
bool Strike::IsSame(const Strike& other, float slack) const {
    return Section == other.Section && Facing == other.Facing && IsNear(Distance, other.Distance, slack);
}

std::string Strike::Text() const {
    return OnMech() ? fmt::format("{} ({}) at {:.4f} m", SectionName(Section), FacingName(Facing), Distance)
                    : "nothing";
}

HitboxMech::HitboxMech(const MechClass& mechClass, Engine::CollisionWorld& world, const DirectX::XMFLOAT3& position,
                       float heading)
    : TargetMech(mechClass, position, heading), World(world) {}

void HitboxMech::Pose(const ArmAngles& arms) {
    Refresh();
    EnsureMechHitboxes(Set, World, MechEntity(Target.Id), Mech.State(), arms);
}

HitTarget HitboxMech::Skinned() const {
    HitTarget target = Target;
    target.Hitboxes = &Set->Registration;
    return target;
}

void TakePose(MechController& mech, const MechClass& mechClass, int pose, CheckRandom& random) {
    const float heading = random.Between(-180, 180);
    const float x = random.Between(-200, 200), z = random.Between(-200, 200);
    mech.Reset(mechClass, {x, 0, z}, heading);

    // Twist and toggles go in with the first step alone, since a toggle sent again would undo
    // itself; only the turn is held through all steps.
    MechInput first;
    float seconds = 3;
    switch (pose % std::size(kPoseNames)) {
    case 0:
        first.AimYawDelta = random.Between(-120, 120);
        break;
    case 1:
        mech.SetThrottle(1);
        first.AimYawDelta = random.Between(-60, 60);
        seconds = random.Between(1, 5);
        break;
    case 2:
        first.CrouchToggle = true;
        seconds = random.Between(0.3f, 3);
        break;
    case 3:
        first.BraceToggle = true;
        seconds = random.Between(0.2f, 2.5f);
        break;
    default:
        mech.SetThrottle(2 / 3.0f);
        first.TurnAxis = random.Between(-1, 1);
        first.AimYawDelta = random.Between(-90, 90);
        seconds = random.Between(1, 4);
        break;
    }
    const int steps = static_cast<int>(seconds / kCheckStep);
    for (int step = 0; step < steps; ++step)
        mech.Update(kCheckStep, step == 0 ? first : MechInput{.TurnAxis = first.TurnAxis}, {}, kOpenGround);
}

CheckRay RandomRayAt(std::span<const SectionBox> boxes, CheckRandom& random) {
    const SectionBox& box = boxes[random.Index(boxes.size())];
    DirectX::XMFLOAT3 aim;
    for (int axis = 0; axis < 3; ++axis) {
        // Half a metre past the box on each axis, so that some rays go by it narrowly.
        const float reach = Engine::At(box.HalfExtents, axis) + 0.5f;
        Engine::At(aim, axis) = Engine::At(box.Centre, axis) + random.Between(-reach, reach);
    }
    const float angle = random.Between(0, 2 * std::numbers::pi_v<float>);
    const float radius = random.Between(8, 80);

    CheckRay ray;
    ray.Origin = {box.Centre.x + std::sin(angle) * radius, random.Between(0.5f, 25),
                  box.Centre.z + std::cos(angle) * radius};
    ray.Direction = Engine::NormalizeOr(aim - ray.Origin, {0, 0, 1});
    ray.Length = 200; // or down to the ground
    // The ground is y = 0: from 10 m up with a direction of y = -0.1 the ray is 100 m long. Level
    // and rising rays keep 200, which also avoids dividing by almost nothing.
    if (ray.Direction.y < -1e-5f) ray.Length = std::min(ray.Length, -ray.Origin.y / ray.Direction.y);
    return ray;
}
