/*
 * Checks that the hitboxes posed with a mech's skeleton answer rays and melee sweeps as its plain
 * section boxes do, and that they part from the boxes where the pose alone moves a limb. A test
 * puts the same attack to both targets of a HitboxMech, Target for the boxes and Skinned() for the
 * hitboxes, and compares the two Strikes. The default poses must agree within a millimetre, a
 * swung right arm must differ, and a leaning torso must follow the lean computed here. Pose() has
 * to run after a change to the mech and before its posed boxes are read.
 */
#include "Checks/CombatChecks.h"
#include "Checks/HitboxFixtures.h"

#include "Mech/BodyGeometry.h"
#include "Mech/Melee.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <set>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr float kMillimetre = 0.001f;

/// Counts how often the hitboxes answer as the boxes do, and remembers the first time that they don't.
struct Comparison {
    // Hits of the hitboxes are counted whether or not the boxes agree, so that callers can demand
    // enough real hits. The largest distance covers agreeing pairs only; a differing pair is
    // counted, and the first one is kept as text.
    void Add(const Strike& onBoxes, const Strike& onHitboxes, std::string_view where = {}) {
        if (onHitboxes.OnMech()) ++OnMech;
        if (onBoxes.IsSame(onHitboxes, kMillimetre)) {
            ++Same;
            Farthest = std::max(Farthest, std::abs(onBoxes.Distance - onHitboxes.Distance));
        } else if (Different++ == 0) {
            First = fmt::format(" (first: {}{} against {})", where, onHitboxes.Text(), onBoxes.Text());
        }
    }
    int Total() const { return Same + Different; }

    int Same = 0, Different = 0, OnMech = 0;
    float Farthest = 0;
    std::string First;
};

// ---- Poses ---------------------------------------------------------------------------------------------------------

void CheckSet(Checker& checker, const std::string& name, const MechHitboxSet& set) {
    const std::vector<Engine::HitboxInstance>& hitboxes = set.Hitboxes.Instances;
    // A set holds a section once, however many hitboxes it has, so its size tells how many
    // sections can be hit at all.
    std::set<int> zones;
    std::size_t colliders = 0;
    for (const Engine::HitboxInstance& hitbox : hitboxes) {
        zones.insert(hitbox.Zone);
        colliders += hitbox.Collider.IsValid();
    }
    CheckReport(checker,
                fmt::format("{}: its set: {} hitboxes on {} joints in {} sections, every section hit somewhere, the "
                            "torso the reference ({} in the world)",
                            name, hitboxes.size(), set.Skeleton.Joints.size(), set.Def.Zones.size(), colliders),
                set.IsBuilt() && hitboxes.size() == 9 && colliders == 9 && set.Def.Zones.size() == MechSection::Count &&
                    zones.size() == MechSection::Count && set.Def.ReferenceJoint == "torso");
}

/// How far the posed hitboxes stand off the section boxes. The legs' box only shares its top and middle.
struct PoseErrors {
    void Add(const SectionBox& box, const MechPosedBox& posed) {
        // The box's yaw as a quaternion is (0, sin half, 0, cos half). Its dot product with the
        // posed rotation is 1 or -1 when they match, as q and -q are the same turn, hence the abs.
        // A difference of 1 degree gives 100 * (1 - cos 0.5) = 0.0038, which is over the limit of
        // 0.001; the limit allows about half a degree.
        const float half = box.YawDegrees * kRadiansPerDegree * 0.5f;
        const DirectX::XMFLOAT4& q = posed.Rotation;
        const float turn = 100 * (1 - std::abs(std::sin(half) * q.y + std::cos(half) * q.w));
        const XMFLOAT3 offset = box.Centre - posed.Centre, size = box.HalfExtents - posed.HalfExtents;
        if (box.Section != MechSection::Legs) {
            Boxes = std::max({Boxes, Engine::Length(offset), Engine::Length(size), turn});
            return;
        }
        // Offset plus size in y is the distance between the two tops. A section box with centre 2
        // and half height 2 and a posed one with centre 2.5 and half height 1.5 both end at 4, so
        // the sum is 0 though the bottoms differ.
        Legs = std::max({Legs, std::abs(offset.y + size.y), std::hypot(offset.x, offset.z), turn});
        // The legs' width and depth must still match, so they count with the other boxes.
        Boxes = std::max(Boxes, std::abs(size.x) + std::abs(size.z));
    }

    float Boxes = 0, Legs = 0;
};

void CheckPoses(Checker& checker, const MechClass& mechClass) {
    constexpr int kPoses = 30, kRays = 200;
    // The seed is fixed for a class, so a failure comes back with the same poses and rays on the
    // next run.
    CheckRandom random(3200 + static_cast<std::uint32_t>(mechClass.Name.size()));
    Engine::CollisionWorld world;
    HitboxMech mech(mechClass, world);
    TakePose(mech.Mech, mechClass, 0, random);
    mech.Pose();
    CheckSet(checker, mechClass.Name, *mech.Set);

    PoseErrors errors;
    Comparison rays;
    for (int pose = 0; pose < kPoses; ++pose) {
        TakePose(mech.Mech, mechClass, pose, random);
        mech.Pose();
        // The two lists are paired by index, so they must hold the sections in the same order.
        for (std::size_t i = 0; i < std::min(mech.Boxes.size(), mech.Set->PosedBoxes.size()); ++i)
            errors.Add(mech.Boxes[i], mech.Set->PosedBoxes[i]);

        const HitTarget skinned = mech.Skinned();
        // The name is picked by the pose's number modulo the number of names, so kPoseNames must
        // keep the order in which TakePose goes through the poses.
        const std::string where = fmt::format("{} pose, ", kPoseNames[pose % std::size(kPoseNames)]);
        for (int i = 0; i < kRays; ++i) {
            const CheckRay ray = RandomRayAt(mech.Boxes, random);
            const auto cast = [&](const HitTarget& target, const Engine::CollisionWorld* level) {
                return Strike(CastRay(ray.Origin, ray.Direction, ray.Length, level, {&target, 1}));
            };
            // Every second ray at the hitboxes also gets the collision world, so they must agree
            // with the boxes with and without it.
            rays.Add(cast(mech.Target, nullptr), cast(skinned, i % 2 ? &world : nullptr), where);
        }
    }
    CheckReport(checker,
                fmt::format("{}: in {} default poses (standing twisted, walking, crouching, bracing, turning) the "
                            "posed hitboxes are the section boxes: {:.5f} m (or 1/100 of a quaternion's turn) apart at "
                            "most; the legs' top and middle {:.5f} m",
                            mechClass.Name, kPoses, errors.Boxes, errors.Legs),
                errors.Boxes <= kMillimetre && errors.Legs <= kMillimetre);
    // More than a third of the 6000 rays must strike the mech, or the agreement could come from
    // shots that miss both.
    CheckReport(checker,
                fmt::format("{}: {} rays at them hit the same section and facing as on the boxes within 1 mm: {} the "
                            "same ({} on the mech, {:.5f} m apart at most), {} different{}",
                            mechClass.Name, rays.Total(), rays.Same, rays.OnMech, rays.Farthest, rays.Different,
                            rays.First),
                rays.Different == 0 && rays.OnMech > rays.Total() / 3);
}

void CheckSweeps(Checker& checker, const MechClass& mechClass) {
    constexpr int kSweeps = 400;
    constexpr float kReach = 9;
    CheckRandom random(4600);
    Engine::CollisionWorld world;
    HitboxMech mech(mechClass, world);
    Comparison sweeps;
    for (int i = 0; i < kSweeps; ++i) {
        TakePose(mech.Mech, mechClass, i, random);
        mech.Pose();
        // The distance runs from 5 to 14 m against a reach of 9 m, so the sweeps include some that
        // fall short as well as some that land.
        const float bearing = random.Between(0, 360), distance = random.Between(5, 14);
        const XMFLOAT3 place = mech.Mech.State().Position + PointAt(distance, bearing);
        // Adding 180 to the bearing turns the attacker back towards the mech, and up to 40 degrees
        // of error varies where in the arc the mech is met.
        const MechController attacker = PlaceMech(mechClass, place, bearing + 180 + random.Between(-40, 40));
        const float heading = attacker.State().LegHeading, pitch = random.Between(-20, 20);
        const auto sweep = [&](const HitTarget& target) {
            return Strike(MeleeSweep(ShoulderPoint(attacker.State(), MechSection::RightArm), heading + 50, heading - 50,
                                     pitch, kReach, {.Targets = {&target, 1}, .OwnId = 1}));
        };
        sweeps.Add(sweep(mech.Target), sweep(mech.Skinned()));
    }
    CheckReport(checker,
                fmt::format("{}: {} melee sweeps on the hitboxes land as on the boxes: {} the same ({} landing), {} "
                            "different{}",
                            mechClass.Name, kSweeps, sweeps.Same, sweeps.OnMech, sweeps.Different, sweeps.First),
                sweeps.Different == 0 && sweeps.OnMech > kSweeps / 4);
}

// ---- What only the pose moves --------------------------------------------------------------------------------------

/// The outermost end of the right arm.
XMFLOAT3 RightArmEnd(const MechHitboxSet& set) {
    // The outermost point is the one with the largest x, so this suits a mech whose right side
    // faces +x, as in CheckSwungArm. Without a right-arm box the far negative start is returned.
    XMFLOAT3 end{-1e9f, 0, 0};
    for (const MechPosedBox& box : set.PosedBoxes) {
        if (box.Zone != MechSection::RightArm) continue;
        // The point lies at 0.8 of the half length along the box's own z axis, so a shot at it
        // goes into the box and not along its end face.
        const XMFLOAT3 point = box.Centre + Engine::RotateByQuaternion(box.Rotation, {0, 0, 0.8f * box.HalfExtents.z});
        if (point.x > end.x) end = point;
    }
    return end;
}

void CheckSwungArm(Checker& checker, const MechClass& mechClass) {
    Engine::CollisionWorld world;
    HitboxMech mech(mechClass, world);
    // The swing is given to the pose, not to the mech's state, so the hitboxes move while the
    // section boxes stay.
    mech.Pose({0, 60});
    const HitTarget skinned = mech.Skinned();
    const XMFLOAT3 end = RightArmEnd(*mech.Set);
    const auto shootAt = [&](const XMFLOAT3& point, const HitTarget& target) {
        // The ray keeps the point's x and y and runs 200 m along -z from z = 60, so it passes
        // straight through the point from the front.
        return Strike(CastRay({point.x, point.y, 60}, {0, 0, -1}, 200, &world, {&target, 1}));
    };
    // Moved means that the hitboxes answer with the right arm and that the boxes give another
    // answer. The tolerance is half a metre here, so a slight shift doesn't count.
    const auto isMoved = [](const Strike& onBoxes, const Strike& onHitboxes) {
        return onHitboxes.Section == MechSection::RightArm && !onBoxes.IsSame(onHitboxes, 0.5f);
    };

    const Strike boxShot = shootAt(end, mech.Target), shot = shootAt(end, skinned);
    CheckReport(checker,
                fmt::format("{}: a shot from the front at the swung right arm's end ({:.1f} m out to the side): on the "
                            "boxes {}, on the hitboxes {}",
                            mechClass.Name, end.x, boxShot.Text(), shot.Text()),
                isMoved(boxShot, shot));
    // The arm that isn't swung must still agree to the millimetre, which shows that the swing
    // stays in the right arm.
    for (const SectionBox& box : mech.Boxes) {
        if (box.Section != MechSection::LeftArm) continue;
        const Strike resting = shootAt(box.Centre, skinned);
        CheckReport(checker,
                    fmt::format("{}: the left arm (not swung) is hit as before: {}", mechClass.Name, resting.Text()),
                    resting.OnMech() && resting.IsSame(shootAt(box.Centre, mech.Target), kMillimetre));
    }

    // The attacker stands to the side at the same z as the arm's end and faces it along -x, so the
    // sweep from -40 to -140 has its middle at the attacker's heading of -90.
    const MechController attacker = PlaceMech(mechClass, {mechClass.Height + end.x, 0, end.z}, -90);
    const XMFLOAT3 shoulder = ShoulderPoint(attacker.State(), MechSection::RightArm), way = end - shoulder;
    // A positive pitch points down, hence the minus sign: an end 1 m higher and 10 m away gives
    // about -5.7 degrees. The blade is 1 m longer than the way, so it reaches past the end.
    const float pitch = -std::atan2(way.y, std::hypot(way.x, way.z)) * kDegreesPerRadian;
    const float length = Engine::Length(way) + 1;
    const auto sweep = [&](const HitTarget& target) {
        return Strike(MeleeSweep(shoulder, -40, -140, pitch, length, {.Targets = {&target, 1}}));
    };
    const Strike boxSweep = sweep(mech.Target), blade = sweep(skinned);
    CheckReport(checker,
                fmt::format("{}: a blade {:.1f} m long swept at the swung arm from the right: on the boxes {}, on the "
                            "hitboxes {}",
                            mechClass.Name, length, boxSweep.Text(), blade.Text()),
                isMoved(boxSweep, blade));
}

/// A section box's centre on a torso that leans back by so many degrees.
XMFLOAT3 LeanedCentre(const MechState& mech, const XMFLOAT3& centre, float lean) {
    using namespace DirectX;
    const XMFLOAT3 pivot{mech.Position.x, mech.Position.y + mech.CockpitHeight(), mech.Position.z};
    const XMFLOAT3 offset = centre - pivot;
    // DirectXMath multiplies row vectors, so the product applies from left to right: undo the
    // heading, tilt about the x axis, turn back to the heading. Tilting first would lean a turned
    // torso along the world's axes. A lean of 0 gives the centre back.
    const XMMATRIX turn = XMMatrixRotationY(mech.TorsoHeading * kRadiansPerDegree);
    XMFLOAT3 leaned;
    XMStoreFloat3(&leaned, XMVector3TransformNormal(XMLoadFloat3(&offset),
                                                    XMMatrixTranspose(turn) *
                                                        XMMatrixRotationX(-lean * kRadiansPerDegree) * turn));
    return pivot + leaned;
}

void CheckLean(Checker& checker, std::string_view what, HitboxMech& mech) {
    mech.Pose();
    // The jolt and the slump act in opposite senses on one angle, so their difference is the lean
    // to expect.
    const float lean = mech.Mech.State().HitJolt - mech.Mech.State().SlumpAngle();
    float torso = 0, head = 0, legs = 0;
    for (std::size_t i = 0; i < std::min(mech.Boxes.size(), mech.Set->PosedBoxes.size()); ++i) {
        const SectionBox& box = mech.Boxes[i];
        const XMFLOAT3& posed = mech.Set->PosedBoxes[i].Centre;
        if (box.Section == MechSection::Legs) {
            // Only the horizontal shift is measured, since the posed legs share the box's top and
            // middle but not its height.
            legs = std::hypot(posed.x - box.Centre.x, posed.z - box.Centre.z);
            continue;
        }
        torso = std::max(torso, Engine::Length(posed - LeanedCentre(mech.Mech.State(), box.Centre, lean)));
        // The head is measured against its box without the lean, so this is how far the lean moved
        // it.
        if (box.Section == MechSection::Head) head = std::max(head, Engine::Length(posed - box.Centre));
    }
    // A lean over half a degree and a head moved by over 2 cm are demanded, because a mech that
    // stayed upright would meet the other two limits as well.
    CheckReport(checker,
                fmt::format("{}: {} ({:.2f} degrees): the torso's hitboxes lean with it, within {:.5f} m of the drawn "
                            "lean; the head's box moved {:.3f} m; the legs' box not ({:.5f} m)",
                            mech.Mech.State().Class.Name, what, lean, torso, head, legs),
                std::abs(lean) > 0.5f && torso <= kMillimetre && head > 0.02f && legs <= kMillimetre);
}

void CheckLeaning(Checker& checker, const MechClass& mechClass) {
    Engine::CollisionWorld world;
    // The two mechs share a world but stand 60 m apart with different headings, so the lean is
    // tested on turned torsos away from the origin.
    HitboxMech fired(mechClass, world, {30, 0, 10}, 35);
    fired.Mech.Recoil(2, 0.6f);
    // The recoil is followed by a single step, so the pose is taken while the jolt is still
    // strong.
    fired.Mech.Update(kCheckStep, {}, {}, kOpenGround);
    CheckLean(checker, "the cannon's recoil", fired);

    HitboxMech dark(mechClass, world, {-30, 0, 10}, -60);
    dark.Mech.PowerDown();
    DriveFor(dark.Mech, 3.9999f);
    CheckLean(checker, "shut down, slumped", dark);
}

} // namespace

int RunHitboxChecks(const CheckRun& run) {
    Checker checker{"Hitboxes"};
    for (const MechClass& mechClass : run.Classes) {
        CheckPoses(checker, mechClass);
        CheckSweeps(checker, mechClass);
        CheckSwungArm(checker, mechClass);
        CheckLeaning(checker, mechClass);
    }
    // The last two checks take the whole list of classes, so they are left out when it is empty.
    if (run.Classes.empty()) return checker.Failures;
    CheckDamageSystem(checker, run.Classes);
    CheckHitboxCost(checker, run.Classes);
    return checker.Failures;
}
