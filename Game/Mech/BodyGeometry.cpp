/*
 * Turns a mech's pose into world geometry: body heights, nine hit boxes, muzzle and shoulder
 * points, an obstacle column and the lean of held things. Heights come first: crouch, stance and
 * stride lower the hip or body height, CockpitHeight builds the torso's base on that, and the
 * upper boxes stack on the base. Muzzles and pivots start from the same hip or body height, so
 * they sink along with the boxes. Nothing is cached, so a result holds just until the MechState
 * changes.
 */
#include "Mech/BodyGeometry.h"

#include "Mech/MechState.h"
#include "Mech/Melee.h"

#include <cmath>
#include <span>

using DirectX::XMFLOAT3;

namespace {

using namespace MechSection;

// In units of height / 12.
constexpr BodyBox kStandardBoxes[] = {
    {LeftTorso, {-1.7f, 1.8f, 0}, {1.6f, 3.6f, 4.0f}},     {CenterTorso, {0, 1.8f, 0}, {1.8f, 3.6f, 4.0f}},
    {RightTorso, {1.7f, 1.8f, 0}, {1.6f, 3.6f, 4.0f}},     {Head, {0, 4.4f, 0.7f}, {2.6f, 1.6f, 2.4f}},
    {LeftArm, {-3.1f, 1.7f, 0.8f}, {1.2f, 1.2f, 4.4f}},    {RightArm, {3.1f, 1.7f, 0.8f}, {1.2f, 1.2f, 4.4f}},
    {LeftTorso, {-1.8f, 4.0f, -0.7f}, {1.3f, 1.0f, 1.8f}}, {RightTorso, {1.8f, 4.0f, -0.7f}, {1.3f, 1.0f, 1.8f}},
};
// Of the two rows for one side torso, the trunk comes before the shoulder. BoxOf relies on that
// order, because it puts a shoulder camera on the second box of its section.
constexpr BodyBox kParagonBoxes[] = {
    {LeftTorso, {-1.75f, 2.45f, 0.05f}, {1.6f, 2.1f, 2.7f}}, {CenterTorso, {0, 2.3f, 0.15f}, {1.9f, 2.4f, 2.9f}},
    {RightTorso, {1.75f, 2.45f, 0.05f}, {1.6f, 2.1f, 2.7f}}, {Head, {0, 4.35f, 0.25f}, {1.3f, 1.1f, 1.4f}},
    {LeftArm, {-3.1f, 1.7f, 0.8f}, {1.1f, 1.1f, 4.4f}},      {RightArm, {3.1f, 1.7f, 0.8f}, {1.1f, 1.1f, 4.4f}},
    {LeftTorso, {-3.05f, 3.15f, -0.2f}, {1.7f, 1.2f, 2.0f}}, {RightTorso, {3.05f, 3.15f, -0.2f}, {1.7f, 1.2f, 2.0f}},
};
constexpr BodyBox kWardenBoxes[] = {
    {LeftTorso, {-1.55f, 1.9f, -0.1f}, {1.3f, 3.2f, 3.2f}}, {CenterTorso, {0, 2.0f, 0.15f}, {1.8f, 3.6f, 3.5f}},
    {RightTorso, {1.55f, 1.9f, -0.1f}, {1.3f, 3.2f, 3.2f}}, {Head, {0, 4.55f, 0.35f}, {1.5f, 1.3f, 1.7f}},
    {LeftArm, {-3.1f, 1.7f, 0.8f}, {0.95f, 1.0f, 4.4f}},    {RightArm, {3.1f, 1.7f, 0.8f}, {0.95f, 1.0f, 4.4f}},
    {LeftTorso, {-2.8f, 3.4f, -0.1f}, {1.6f, 1.9f, 3.1f}},  {RightTorso, {2.8f, 3.4f, -0.1f}, {1.6f, 1.9f, 3.1f}},
};
// In metres.
constexpr BodyBox kBulwarkBoxes[] = {
    {CenterTorso, {0, 2.0f, -0.2f}, {2.4f, 4.0f, 4.0f}},     {LeftTorso, {-1.95f, 1.8f, -0.3f}, {1.5f, 3.6f, 3.8f}},
    {RightTorso, {1.95f, 1.8f, -0.3f}, {1.5f, 3.6f, 3.8f}},  {LeftTorso, {-2.75f, 3.55f, -0.1f}, {2.1f, 1.0f, 2.8f}},
    {RightTorso, {2.75f, 3.55f, -0.1f}, {2.1f, 1.0f, 2.8f}}, {Head, {0, 2.0f, 2.05f}, {2.0f, 3.0f, 0.5f}},
    {LeftArm, {-3.4f, 2.2f, 1.4f}, {1.9f, 1.9f, 4.6f}},      {RightArm, {3.4f, 2.4f, 1.7f}, {1.4f, 1.4f, 5.0f}},
};

bool IsBulwark(const MechState& mech) {
    return mech.Class.Name == "Bulwark";
}
float Unit(const MechState& mech) {
    // A mech 12 m high has a unit of 1 m, one of 9 m has 0.75 m.
    return mech.Class.Height / 12.0f;
}

/// How far the legs are bent by the brace or by hanging powered down, 0..1.
float StanceBend(const MechState& mech) {
    // Entering and leaving the brace mirror each other: a timer of 0.25 gives a bend of 0.25 while
    // bracing and 0.75 while leaving. The timer is capped at 1, so a longer stance can't bend the
    // legs further.
    switch (mech.Stance) {
    case MechStance::Bracing:
        return std::min(1.0f, mech.StanceTimer);
    case MechStance::Braced:
        return 1;
    case MechStance::LeavingBrace:
        return 1.0f - std::min(1.0f, mech.StanceTimer);
    case MechStance::Free:
    case MechStance::PoweredDown:
        break;
    }
    // Free and PoweredDown share this path, so a mech that is Free but still slumped stays bent
    // until Slump has run out.
    return SmoothStep(mech.Slump);
}

/// The body dips in the middle of each stride.
float WalkingBob(const MechState& mech) {
    // A class without a stride length gets no bob instead of a division by zero.
    const float stride = mech.Class.StrideLength > 0 ? Limit(mech.StepDistance / mech.Class.StrideLength, 0, 1) : 0;
    // The sine is 0 at both ends of a stride and 1 halfway, so the body is level where one step
    // meets the next. Below a speed of 0.5 the bob fades with the speed: 0.25 gives half of it, in
    // either direction.
    return std::min(1.0f, 2.0f * std::abs(mech.Speed)) * std::sin(DirectX::XM_PI * stride);
}

float CrouchDrop(const MechState& mech) {
    return mech.Class.Height * mech.CrouchAmount * mech.Class.CrouchHeight;
}

} // namespace

std::span<const BodyBox> BodyBoxes(const MechState& mech) {
    // Names are compared exactly, and any other class gets the standard boxes. The Bulwark's table
    // is in metres, so whoever reads the rows must choose the scale by class too, as SectionBoxes
    // does.
    if (IsBulwark(mech)) return kBulwarkBoxes;
    if (mech.Class.Name == "Paragon") return kParagonBoxes;
    if (mech.Class.Name == "Warden") return kWardenBoxes;
    return kStandardBoxes;
}

float MechState::BodyHeight() const {
    // Metres for the Bulwark's build, not scaled by height: 2.5 upright and still, 2.2 when fully
    // braced.
    return 2.5f - 0.5f * CrouchDrop(*this) - 0.3f * StanceBend(*this) - 0.1f * WalkingBob(*this);
}

float MechState::HipHeight() const {
    const float unit = Unit(*this);
    // The larger of Shake and bend counts, not their sum, so a shaking mech that braces doesn't
    // sink twice. With a height of 12, standing still and fully braced, the hip is at 5.6 - 0.5 =
    // 5.1 m.
    return 5.6f * unit - CrouchDrop(*this) - 0.5f * unit * std::max(Shake, StanceBend(*this)) -
           0.15f * unit * WalkingBob(*this);
}

float MechState::CockpitHeight() const {
    // This is also the base on which the upper boxes stand and the waist about which HeldLean
    // turns. Upright and still it is 6.5 m for a height of 12, and 3 m for the Bulwark.
    return IsBulwark(*this) ? BodyHeight() + 0.5f : HipHeight() + Unit(*this) * 0.9f;
}

void MechState::SectionBoxes(std::array<SectionBox, 9>& boxes) const {
    boxes.fill({});
    const bool bulwark = IsBulwark(*this);
    const float unit = Unit(*this);
    const float base = CockpitHeight();

    // The legs turn with the legs, everything else with the torso.
    boxes[0].Centre = {Position.x, Position.y + base * 0.5f, Position.z};
    // The legs' box reaches from the feet to the torso's base, so it shrinks as the mech crouches.
    // Its depth is at least one stride, to cover the feet when they are apart: a unit of 1 and a
    // stride of 4 give a half depth of 2 m.
    boxes[0].HalfExtents = bulwark
                               ? XMFLOAT3{3.2f, base * 0.5f, 1.5f}
                               : XMFLOAT3{2.1f * unit, base * 0.5f, std::max(2.6f * unit, Class.StrideLength) * 0.5f};
    boxes[0].YawDegrees = LegHeading;
    boxes[0].Section = Legs;

    const float scale = bulwark ? 1.0f : unit;
    std::size_t index = 1;
    // Each table has eight rows, which fill slots 1 to 8 behind the legs. A further row would
    // write past the end of the array.
    for (const BodyBox& row : BodyBoxes(*this)) {
        SectionBox& box = boxes[index++];
        box.Centre =
            PlaceOnBody(*this, TorsoHeading, row.Centre.x * scale, base + row.Centre.y * scale, row.Centre.z * scale);
        // Rows hold full sizes, hit boxes hold half ones. The standard head at a height of 12 is
        // 1.6 m high, so its half height is 0.8 and its centre lies at 6.5 + 4.4 = 10.9 m.
        box.HalfExtents = {row.Size.x * scale * 0.5f, row.Size.y * scale * 0.5f, row.Size.z * scale * 0.5f};
        box.YawDegrees = TorsoHeading;
        box.Section = row.Section;
    }
}

XMFLOAT3 PlaceOnBody(const MechState& mech, float heading, float lateral, float up, float forward) {
    // The offset turns about the vertical axis alone, so neither slump nor jolt moves a point
    // placed here.
    const GroundVector offset = RightOf(heading) * lateral + ForwardOf(heading) * forward;
    return {mech.Position.x + offset.X, mech.Position.y + up, mech.Position.z + offset.Z};
}

DirectX::XMMATRIX HeldLean(const MechState& mech) {
    using namespace DirectX;
    const float lean = mech.SlumpAngle() - mech.HitJolt;
    const float heading = mech.TorsoHeading * kRadiansPerDegree;
    const XMFLOAT3 waist{mech.Position.x, mech.Position.y + mech.CockpitHeight(), mech.Position.z};
    // Applied from left to right: the waist goes to the origin, the heading is undone, the lean
    // turns about the X axis, then heading and place are restored. Without undoing the heading
    // first, the mech would lean about the world's X axis whichever way it faced.
    return XMMatrixTranslation(-waist.x, -waist.y, -waist.z) * XMMatrixRotationY(-heading) *
           XMMatrixRotationX(lean * kRadiansPerDegree) * XMMatrixRotationY(heading) *
           XMMatrixTranslation(waist.x, waist.y, waist.z);
}

XMFLOAT3 BodyPoint(const MechState& mech, int index) {
    const float side = SideOfBodyPoint(index);
    if (IsBulwark(mech)) return PlaceOnBody(mech, mech.TorsoHeading, 3.4f * side, mech.BodyHeight() + 2.9f, 5);

    const float unit = Unit(mech), hip = mech.HipHeight();
    // Level with the centre of the arm boxes (0.9 + 1.7 = 2.6 units above the hip) and 0.3 units
    // ahead of their front at 0.8 + 2.2 = 3.0, so a shot starts outside the arm.
    if (index != 0) return PlaceOnBody(mech, mech.TorsoHeading, 3.1f * unit * side, hip + 2.6f * unit, 3.3f * unit);
    if (mech.Class.Name == "Paragon") return PlaceOnBody(mech, mech.TorsoHeading, 0, hip + 5.0f * unit, 1.4f * unit);
    // The eye lies ahead of the head box too, whose front is 1.9 units out on the standard body.
    return PlaceOnBody(mech, mech.TorsoHeading, 0, hip + 5.1f * unit, 2.3f * unit);
}

XMFLOAT3 ShoulderPoint(const MechState& mech, int index) {
    const float side = SideOfBodyPoint(index);
    if (IsBulwark(mech)) return PlaceOnBody(mech, mech.TorsoHeading, 3.4f * side, mech.BodyHeight() + 2.9f, -0.6f);
    const float unit = Unit(mech);
    // Same side and height as the muzzle, so an arm at rest is level, with 4.3 units between pivot
    // and muzzle.
    return PlaceOnBody(mech, mech.TorsoHeading, 3.1f * unit * side, mech.HipHeight() + 2.6f * unit, -unit);
}

Aabb ObstacleBox(const MechState& mech) {
    const float radius = mech.Class.Radius();
    const XMFLOAT3& p = mech.Position;
    // Headings play no part, so a mech turning on the spot doesn't push into its neighbours.
    return {{p.x - radius, p.y, p.z - radius}, {p.x + radius, p.y + mech.CurrentHeight(), p.z + radius}};
}
