/*
 * Places a mech's cabin, its pilot's eye and its hatch in the world. CockpitCabinTransform gives
 * the cabin's frame, CockpitPoint sends a point through it, and the eye and the hatch build on
 * both, with offsets from the class's cockpit scaled to the mech.
 */
#include "Mech/CockpitCabin.h"

#include "Mech/MechState.h"

#include "Physics/VectorMath.h"

using namespace DirectX;
using Engine::operator+;
using Engine::operator*;

namespace {

// DirectXMath keeps a frame's axes in the rows of its matrix.
XMFLOAT3 AxisOf(FXMMATRIX frame, int row) {
    XMFLOAT3 axis;
    XMStoreFloat3(&axis, frame.r[row]);
    return Engine::Normalize(axis);
}

} // namespace

float CockpitScale(const MechState& mech) {
    // Other lengths are drawn for a mech 12 m tall: one of 9 m gets 0.75.
    return mech.Class.Name == "Bulwark" ? 1 : mech.Class.Height / 12;
}

XMMATRIX CockpitCabinTransform(const MechState& mech) {
    const float height = mech.CockpitHeight();
    const float nod = mech.SlumpAngle() - mech.HitJolt; // with the torso that it sits in
    // Down and up again, so the nod turns about cockpit height and not the feet. It precedes the
    // heading, to tilt along the torso.
    return XMMatrixTranslation(0, -height, 0) * XMMatrixRotationX(nod * kRadiansPerDegree) *
           XMMatrixTranslation(0, height, 0) * XMMatrixRotationY(mech.TorsoHeading * kRadiansPerDegree) *
           XMMatrixTranslation(mech.Position.x, mech.Position.y, mech.Position.z);
}

XMFLOAT3 CockpitPoint(const MechState& mech, const XMFLOAT3& point) {
    XMFLOAT3 placed;
    XMStoreFloat3(&placed, XMVector3TransformCoord(XMVectorSet(point.x, mech.CockpitHeight() + point.y, point.z, 1),
                                                   CockpitCabinTransform(mech)));
    return placed;
}

XMFLOAT3 CockpitEyeTransform(const MechState& mech) {
    // The eye's own height isn't scaled.
    return CockpitPoint(mech, CockpitFor(mech.Class.Name).Offset * CockpitScale(mech) + kCabinEye);
}

HatchOpening CockpitFrame(const MechState& mech) {
    const CockpitHatch& hatch = CockpitFor(mech.Class.Name).Hatch;
    const XMMATRIX cabin = CockpitCabinTransform(mech);
    return {.Centre = CockpitPoint(mech, hatch.Center * CockpitScale(mech)),
            .Right = AxisOf(cabin, 0),
            .Up = AxisOf(cabin, 1),
            .Forward = AxisOf(cabin, 2),
            .Width = hatch.Width,
            .Height = hatch.Height};
}
