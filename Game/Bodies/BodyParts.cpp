#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"
#include "Physics/VectorMath.h"

using namespace DirectX;
using Engine::Cross;
using Engine::Dot;
using Engine::Length;
using Engine::Normalize;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

/// An arm's frame: that of the torso, swung about the shoulder.
XMMATRIX ArmFrame(const BodyFrames& frames, int section, float yaw) {
    if (yaw == 0) return frames.Torso;
    const float side = section == MechSection::LeftArm ? -1.0f : 1.0f;
    return Swung(yaw, {side * 3.1f * frames.Unit, 0, -frames.Unit}, frames.Torso);
}

} // namespace

GreyboxPart& AddBodyPart(GreyboxParts& parts, Engine::MeshHandle mesh, FXMMATRIX world, const BodySurface& surface) {
    GreyboxPart& part = AddGreyboxPart(parts);
    part.Mesh = static_cast<std::int32_t>(mesh);
    XMStoreFloat4x4(&part.World, world);
    part.Color = surface.Color;
    part.Emission = surface.Emission;
    part.Roughness = surface.Roughness;
    part.Reflectivity = surface.Emission > 0 ? 0.3f : surface.Reflectivity;
    return part;
}

void AddGreyboxBox(GreyboxParts& parts, FXMMATRIX parent, const XMFLOAT3& centre, const XMFLOAT3& size,
                   const BodySurface& surface) {
    AddBodyPart(parts, Engine::kCubeMesh,
                XMMatrixScaling(size.x, size.y, size.z) * XMMatrixTranslation(centre.x, centre.y, centre.z) * parent,
                surface);
}

bool IsWrecked(const MechHealth& health) {
    return !health.Destroyed && health.IsDestroyed();
}

BodyDamage::BodyDamage(const MechHealth* health) : m_Health(health), m_Wrecked(health && ::IsWrecked(*health)) {}

// ---- Frames --------------------------------------------------------------------------------------------------------

XMMATRIX HeadingFrame(float heading, const XMFLOAT3& position) {
    return XMMatrixRotationY(XMConvertToRadians(heading)) * XMMatrixTranslation(position.x, position.y, position.z);
}

XMMATRIX Pitched(float degrees, float height, FXMMATRIX frame) {
    return XMMatrixTranslation(0, -height, 0) * XMMatrixRotationX(XMConvertToRadians(degrees)) *
           XMMatrixTranslation(0, height, 0) * frame;
}

XMMATRIX Swung(float degrees, const XMFLOAT3& pivot, FXMMATRIX frame) {
    return XMMatrixTranslation(-pivot.x, -pivot.y, -pivot.z) * XMMatrixRotationY(XMConvertToRadians(degrees)) *
           XMMatrixTranslation(pivot.x, pivot.y, pivot.z) * frame;
}

BodyFrames::BodyFrames(const MechState& mech, float unit)
    : Mech(mech),
      Unit(unit),
      Base(mech.CockpitHeight()),
      Legs(HeadingFrame(mech.LegHeading, mech.Position)),
      Torso(Pitched(mech.SlumpAngle() - mech.HitJolt, Base, HeadingFrame(mech.TorsoHeading, mech.Position))) {}

// ---- Legs ----------------------------------------------------------------------------------------------------------

XMFLOAT3 BendJoint(const XMFLOAT3& start, const XMFLOAT3& end, float bone, const XMFLOAT3& towards) {
    const XMFLOAT3 direction = Normalize(end - start);
    const float reach = std::min(Length(end - start), 2 * bone * 0.999f);
    const float bend = std::sqrt(std::max(0.0f, bone * bone - reach * reach / 4));
    const XMFLOAT3 outward = Normalize(towards - direction * Dot(towards, direction));
    return start + direction * (reach / 2) + outward * bend;
}

XMMATRIX BoneFrame(const XMFLOAT3& start, const XMFLOAT3& end, const XMFLOAT3& right) {
    const XMFLOAT3 y = Normalize(end - start), z = Normalize(Cross(right, y)), x = Cross(y, z);
    const XMFLOAT3 middle = (start + end) * 0.5f;
    return XMMatrixSet(x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, middle.x, middle.y, middle.z, 1);
}

void AddBone(GreyboxParts& parts, const XMFLOAT3& start, const XMFLOAT3& end, const XMFLOAT3& right, float width,
             float depth, const BodySurface& surface) {
    AddBodyPart(parts, Engine::kCubeMesh,
                XMMatrixScaling(width, Length(end - start), depth) * BoneFrame(start, end, right), surface);
}

void AddLeg(GreyboxParts& parts, const LegPose& leg, float unit, const LegDesign& design, const LegSurfaces& surfaces) {
    AddBone(parts, leg.Hip, leg.Knee, leg.Hinge, design.Thigh.x * unit, design.Thigh.y * unit, surfaces.Thigh);
    AddBone(parts, leg.Knee, leg.Ankle, leg.Hinge, design.Shin.x * unit, design.Shin.y * unit, surfaces.Shin);

    // The pad turns with the knee but doesn't tilt with the bone.
    if (design.KneePad.x > 0)
        AddGreyboxBox(parts, HeadingFrame(HingeHeading(leg), leg.Knee), {0, 0, design.KneePadForward * unit},
                      design.KneePad * unit, surfaces.KneePad);
    AddGreyboxBox(parts, HeadingFrame(leg.Heading, leg.Foot),
                  {0, design.Foot.y * 0.5f * unit, design.FootForward * unit}, design.Foot * unit, surfaces.Foot);
}

// ---- Upper bodies --------------------------------------------------------------------------------------------------

void AddUpperBody(GreyboxParts& parts, const BodyFrames& frames, const BodyDrawOptions& options,
                  std::span<const BodySurface> surfaces, std::span<const int> boxKinds,
                  std::span<const BodyDetail> details) {
    using namespace MechSection;
    const BodyDamage damage(options.Health);
    const XMMATRIX leftArm = ArmFrame(frames, LeftArm, options.LeftArmYaw);
    const XMMATRIX rightArm = ArmFrame(frames, RightArm, options.RightArmYaw);
    const auto add = [&](const BodyBox& box, int kind, float roll) {
        const bool arm = box.Section == LeftArm || box.Section == RightArm;
        if (arm && damage.IsLost(box.Section)) return;
        const XMFLOAT3 size = box.Size * frames.Unit, centre = box.Centre * frames.Unit;
        AddBodyPart(parts, Engine::kCubeMesh,
                    XMMatrixScaling(size.x, size.y, size.z) * XMMatrixRotationZ(XMConvertToRadians(roll)) *
                        XMMatrixTranslation(centre.x, centre.y + frames.Base, centre.z) *
                        (box.Section == LeftArm    ? leftArm
                         : box.Section == RightArm ? rightArm
                                                   : frames.Torso),
                    damage.Show(box.Section, surfaces[static_cast<std::size_t>(kind)]));
    };

    const std::span<const BodyBox> boxes = BodyBoxes(frames.Mech);
    for (std::size_t i = 0; i < boxKinds.size(); ++i) add(boxes[i], boxKinds[i], 0);
    for (const BodyDetail& detail : details) add(detail.Box, detail.Kind, detail.Roll);
}
