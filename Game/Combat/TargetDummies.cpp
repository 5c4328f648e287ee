/*
 * Keeps a map's target dummies: places them, turns or walks them, and offers them as targets.
 * Dummies and Placements run in parallel by index, and that index plus kFirstDummyId is the target
 * id. Reset builds the dummies from the placements and has to run before there is anything to
 * update or hit. Whatever moves a controller refills the section boxes afterwards, because Targets
 * hands out pointers to those boxes.
 */
#include "Combat/TargetDummies.h"

#include "Combat/Targeting.h"

#include <algorithm>
#include <cmath>

std::string_view DummyMotionName(DummyMotion motion) {
    return motion == DummyMotion::Moving ? "moving" : motion == DummyMotion::Rotating ? "rotating" : "static";
}

std::string_view DummyFacingName(DummyFacing facing) {
    constexpr std::string_view kNames[] = {"as placed", "front", "side", "rear"};
    // The remainder keeps the index inside the table, so Count reads "as placed", which is also
    // how HeadingOf treats it.
    return kNames[static_cast<std::size_t>(facing) % std::size(kNames)];
}

// The pointer leads into the Dummies vector and doesn't outlast a Reset, which replaces the
// elements.
TargetDummy* TargetDummies::Find(int id) {
    const int index = id - kFirstDummyId;
    return index >= 0 && index < static_cast<int>(Dummies.size()) ? &Dummies[static_cast<std::size_t>(index)] : nullptr;
}

float TargetDummies::HeadingOf(const DummyPlacement& placement) const {
    if (Facing == DummyFacing::AsPlaced || Facing == DummyFacing::Count) return placement.Heading;
    const float bearing = BearingTo(placement.Position, FacePoint);
    if (Facing == DummyFacing::Front) return bearing;
    // With the face point at a bearing of 120 degrees, side gives 210, wrapped to -150, and rear
    // gives 300, wrapped to -60.
    return Wrap180(bearing + (Facing == DummyFacing::Side ? 90.0f : 180.0f));
}

void TargetDummies::Reset() {
    Dummies.assign(Placements.size(), {});
    for (std::size_t i = 0; i < Dummies.size(); ++i) {
        TargetDummy& dummy = Dummies[i];
        const DummyPlacement& placement = Placements[i];
        dummy.Motion = placement.Motion;
        // Dummies that move or rotate keep the placed heading whatever the chosen facing is; for a
        // moving one it is also the direction of its track.
        const float heading = dummy.Motion == DummyMotion::Static ? HeadingOf(placement) : placement.Heading;
        dummy.Controller.Reset(Class, placement.Position, heading);
        dummy.Health.Reset(Class);
        dummy.Heat.Reset(Class);
        dummy.Controller.State().SectionBoxes(dummy.Boxes);
    }
}

void TargetDummies::SetFacing(DummyFacing facing, const DirectX::XMFLOAT3& facePoint) {
    Facing = facing;
    FacePoint = facePoint;
    for (std::size_t i = 0; i < std::min(Dummies.size(), Placements.size()); ++i) {
        TargetDummy& dummy = Dummies[i];
        if (dummy.Motion != DummyMotion::Static || !dummy.IsAlive()) continue;
        // Copied before the controller is reset, so that the dummy turns where it stands now.
        // Health and heat are left alone.
        const DirectX::XMFLOAT3 position = dummy.Controller.State().Position;
        dummy.Controller.Reset(Class, position, HeadingOf(Placements[i]));
        dummy.Controller.State().SectionBoxes(dummy.Boxes);
    }
}

// Besides returning the input, this sets the controller's throttle and may flip PatrolDirection,
// so it belongs right before the controller's update.
MechInput TargetDummies::Drive(TargetDummy& dummy, const DummyPlacement& placement) const {
    MechInput input;
    if (!dummy.IsAlive() || dummy.Motion == DummyMotion::Static) return input;
    input.CentreTorso = true; // The torso turns with the legs: every side comes round.
    if (dummy.Motion == DummyMotion::Rotating) {
        input.TurnAxis = 0.5f;
        return input;
    }
    if (!(placement.PatrolLength > 0)) return input;

    // Turn back in time to come to a stand at the end of the track.
    MechController& mech = dummy.Controller;
    const GroundVector track = ForwardOf(placement.Heading);
    const GroundVector offset{mech.State().Position.x - placement.Position.x,
                              mech.State().Position.z - placement.Position.z};
    const float half = placement.PatrolLength * 0.5f;
    const float braking = Class.TopSpeed() / std::max(0.1f, Class.BrakeFraction * Class.AccelerationSeconds);
    const float stopping = mech.State().Speed * mech.State().Speed / (2 * std::max(0.1f, braking)) + 0.5f;
    // The placement is the middle of the track. On a 40 m track, 16 m out leaves 4 m; at 6 m/s
    // with a braking of 4 m/s², stopping takes 36 / 8 + 0.5 = 5 m, so the dummy turns back.
    if (stopping >= half - offset.Dot(track) * dummy.PatrolDirection) dummy.PatrolDirection = -dummy.PatrolDirection;

    // Aims at the end of the track itself, not just along it, which brings a dummy that was pushed
    // aside back to its line.
    const GroundVector way = track * (half * dummy.PatrolDirection) - offset;
    const float relative = Wrap180(std::atan2(way.X, way.Z) * kDegreesPerRadian - mech.State().LegHeading);
    // More than 20 degrees off, it first slows down and then turns nearly on the spot. Below that
    // it steers while walking, in proportion: 5 degrees give half the turn, 10 or more the full
    // one.
    if (std::abs(relative) > 20) {
        mech.SetThrottle(0);
        if (std::abs(mech.State().Speed) < 0.2f) input.TurnAxis = relative > 0 ? 1.0f : -1.0f;
    } else {
        mech.SetThrottle(2.0f / 3);
        input.TurnAxis = Limit(relative / 10, -1, 1);
    }
    return input;
}

void TargetDummies::Update(float dt, std::span<const Aabb> obstacles, float halfExtent) {
    for (std::size_t i = 0; i < std::min(Dummies.size(), Placements.size()); ++i) {
        TargetDummy& dummy = Dummies[i];
        dummy.Heat.Update(dummy.Controller, dummy.Health, dt, false);
        const MechInput input = Drive(dummy, Placements[i]);
        dummy.Controller.Update(dt, input, obstacles, halfExtent);
        // Has to follow the controller's update, or hits would be tested against the previous
        // frame's pose.
        dummy.Controller.State().SectionBoxes(dummy.Boxes);
    }
}

std::vector<HitTarget> TargetDummies::Targets() const {
    std::vector<HitTarget> targets;
    targets.reserve(Dummies.size());
    for (const TargetDummy& dummy : Dummies) {
        HitTarget& target = targets.emplace_back();
        // The size already counts the new entry, hence the -1. Destroyed dummies are listed too,
        // which keeps ids in step with the indices that Find works out.
        target.Id = kFirstDummyId + static_cast<int>(targets.size()) - 1;
        target.Boxes = dummy.Boxes.data();
        target.BoxCount = dummy.Boxes.size();
        target.Heading = dummy.Controller.State().TorsoHeading;
    }
    return targets;
}
