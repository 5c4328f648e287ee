/*
 * Builds the parts that mech bodies are put together from: frames, plates or boxes, legs and upper
 * bodies. BodyFrames turns a mech's state into leg and torso frames, AddLeg and AddUpperBody place
 * sized shapes within such frames, and AddPlate appends each one as a mesh or a scaled cube.
 * Matrices act on row vectors, so in a product the leftmost is applied first. Designs are in units
 * and frames in metres; sizes and offsets are multiplied by the unit on the way.
 */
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
    // An arm at rest shares the torso's frame exactly.
    if (yaw == 0) return frames.Torso;
    const float side = section == MechSection::LeftArm ? -1.0f : 1.0f;
    // The shoulder lies 3.1 units to the side and one unit back. With a unit of 0.5 m, the left
    // one is at x = -1.55 and z = -0.5.
    return Swung(yaw, {side * 3.1f * frames.Unit, 0, -frames.Unit}, frames.Torso);
}

} // namespace

GreyboxPart& AddGreyboxMatrixPart(GreyboxParts& parts, Engine::MeshHandle mesh, FXMMATRIX world,
                                  const BodySurface& surface) {
    GreyboxPart& part = AddGreyboxPart(parts);
    part.Mesh = static_cast<std::int32_t>(mesh);
    XMStoreFloat4x4(&part.World, world);
    part.Color = surface.Color;
    part.Emission = surface.Emission;
    part.Roughness = surface.Roughness;
    // A glowing surface gets a fixed 0.3, whatever reflectivity it was given.
    part.Reflectivity = surface.Emission > 0 ? 0.3f : surface.Reflectivity;
    return part;
}

void AddGreyboxBox(GreyboxParts& parts, FXMMATRIX parent, const XMFLOAT3& centre, const XMFLOAT3& size,
                   const BodySurface& surface) {
    // Scaling has to come first: after the translation it would stretch the centre's offset as
    // well.
    AddGreyboxMatrixPart(
        parts, Engine::kCubeMesh,
        XMMatrixScaling(size.x, size.y, size.z) * XMMatrixTranslation(centre.x, centre.y, centre.z) * parent, surface);
}

void AddPlate(GreyboxParts& parts, PlateShape shape, const XMFLOAT3& size, float unit, FXMMATRIX frame,
              const BodySurface& surface) {
    // PlateMesh takes the size, so a plate is scaled by the unit alone. The cube is 1 m across and
    // needs both: a size of 2 at 0.5 m per unit becomes 1 m. The cube also gets no plate texture.
    const Engine::MeshHandle mesh = PlateMesh(shape, size);
    if (mesh == Engine::kNoMesh) {
        AddGreyboxMatrixPart(parts, Engine::kCubeMesh,
                             XMMatrixScaling(size.x * unit, size.y * unit, size.z * unit) * frame, surface);
        return;
    }
    AddGreyboxMatrixPart(parts, mesh, XMMatrixScaling(unit, unit, unit) * frame, surface).Texture = PlateTexture();
}

bool IsWrecked(const MechHealth& health) {
    // A set Destroyed flag rules out the burnt look, even though the mech counts as destroyed.
    return !health.Destroyed && health.IsDestroyed();
}

// Null health means an intact mech. The wreck state is taken once, here, while IsLost reads the
// health on each call. The leading :: is needed because the member of the same name would hide the
// free function.
BodyDamage::BodyDamage(const MechHealth* health) : m_Health(health), m_Wrecked(health && ::IsWrecked(*health)) {}

// ---- Frames --------------------------------------------------------------------------------------------------------

XMMATRIX HeadingFrame(float heading, const XMFLOAT3& position) {
    // Turns before it moves; the other way round, the position itself would swing about the
    // world's origin. Heading 0 faces +z and 90 faces +x.
    return XMMatrixRotationY(XMConvertToRadians(heading)) * XMMatrixTranslation(position.x, position.y, position.z);
}

XMMATRIX Pitched(float degrees, float height, FXMMATRIX frame) {
    // Brings the axis down to the origin, turns, and puts it back, so points on the axis at that
    // height stay where they are.
    return XMMatrixTranslation(0, -height, 0) * XMMatrixRotationX(XMConvertToRadians(degrees)) *
           XMMatrixTranslation(0, height, 0) * frame;
}

XMMATRIX Swung(float degrees, const XMFLOAT3& pivot, FXMMATRIX frame) {
    // The same move, turn and return as in Pitched. The pivot's y cancels out, since the turn is
    // about an upright axis.
    return XMMatrixTranslation(-pivot.x, -pivot.y, -pivot.z) * XMMatrixRotationY(XMConvertToRadians(degrees)) *
           XMMatrixTranslation(pivot.x, pivot.y, pivot.z) * frame;
}

// Torso is computed from Base, which works because Base is declared before it. A jolt counts
// against the slump: 10 degrees of slump with a jolt of 4 leaves 6 forward. The mech is held by
// reference and must outlive the frames.
BodyFrames::BodyFrames(const MechState& mech, float unit)
    : Mech(mech),
      Unit(unit),
      Base(mech.CockpitHeight()),
      Legs(HeadingFrame(mech.LegHeading, mech.Position)),
      Torso(Pitched(mech.SlumpAngle() - mech.HitJolt, Base, HeadingFrame(mech.TorsoHeading, mech.Position))) {}

// ---- Legs ----------------------------------------------------------------------------------------------------------

XMFLOAT3 BendJoint(const XMFLOAT3& start, const XMFLOAT3& end, float bone, const XMFLOAT3& towards) {
    const XMFLOAT3 direction = Normalize(end - start);
    // Half the reach and the bone form a right triangle whose third side is the bend: bones of 5
    // spanning 8 put the joint 4 along and 3 out. The cap just below two bones keeps a little
    // bend: at a distance of 12 the reach is 9.99 and the bend about 0.22.
    const float reach = std::min(Length(end - start), 2 * bone * 0.999f);
    const float bend = std::sqrt(std::max(0.0f, bone * bone - reach * reach / 4));
    // Keeps the part of the direction that is square to the limb, so it mustn't run along the
    // limb, where nothing would be left to normalise.
    const XMFLOAT3 outward = Normalize(towards - direction * Dot(towards, direction));
    return start + direction * (reach / 2) + outward * bend;
}

XMMATRIX BoneFrame(const XMFLOAT3& start, const XMFLOAT3& end, const XMFLOAT3& right) {
    // The order matters, as each axis uses the one before. The result is square even if `right`
    // leans along the bone, but it mustn't be parallel to it.
    const XMFLOAT3 y = Normalize(end - start), z = Normalize(Cross(right, y)), x = Cross(y, z);
    const XMFLOAT3 middle = (start + end) * 0.5f;
    return XMMatrixSet(x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, middle.x, middle.y, middle.z, 1);
}

// The pose is in metres and the design in units. Both bones run from their lower joint to the
// upper one, so y points up the leg.
void AddLeg(GreyboxParts& parts, const LegPose& leg, float unit, const LegDesign& design, const LegSurfaces& surfaces) {
    // The bones stand upright in their frames.
    const XMMATRIX thigh = BoneFrame(leg.Knee, leg.Hip, leg.Hinge), shin = BoneFrame(leg.Ankle, leg.Knee, leg.Hinge);
    // A box stretches with a leg that is out of reach, armour doesn't.
    const auto length = [&](const XMFLOAT3& a, const XMFLOAT3& b) {
        // Dividing by the unit turns the pose's metres into design units, as AddPlate multiplies
        // by it again: joints 2.4 m apart at 0.4 m per unit give 6.
        return HasPlates() ? design.Measures.Bone : Length(a - b) / unit;
    };
    const XMFLOAT3 thighSize{design.Thigh.x, length(leg.Hip, leg.Knee), design.Thigh.y};
    const XMFLOAT3 shinSize{design.Shin.x, length(leg.Knee, leg.Ankle), design.Shin.y};
    // Lifts the foot's centre by half its height so that the sole rests on the foot's position: a
    // height of 1 unit at 0.4 m gives 0.2 m.
    const XMMATRIX foot = XMMatrixTranslation(0, design.Foot.y * 0.5f * unit, design.FootForward * unit) *
                          HeadingFrame(leg.Heading, leg.Foot);
    AddPlate(parts, Plates::Thigh, thighSize, unit, thigh, surfaces.Thigh);
    AddPlate(parts, Plates::Shin, shinSize, unit, shin, surfaces.Shin);

    // The pad turns with the knee but doesn't tilt with the bone.
    if (design.KneePad.x > 0)
        AddPlate(parts, Plates::Plain, design.KneePad, unit,
                 XMMatrixTranslation(0, 0, design.KneePadForward * unit) * HeadingFrame(HingeHeading(leg), leg.Knee),
                 surfaces.KneePad);
    AddPlate(parts, Plates::Foot, design.Foot, unit, foot, surfaces.Foot);

    // The guards share the size and frame of the thigh and shin, so as plain boxes they would
    // coincide with them.
    if (!HasPlates()) return;
    AddPlate(parts, Plates::ThighGuard, thighSize, unit, thigh, surfaces.Guard);
    AddPlate(parts, Plates::ShinGuard, shinSize, unit, shin, surfaces.Guard);
}

// ---- Upper bodies --------------------------------------------------------------------------------------------------

void AddUpperBody(GreyboxParts& parts, const BodyFrames& frames, const BodyDrawOptions& options,
                  std::span<const BodySurface> surfaces, std::span<const BoxLook> looks,
                  std::span<const BodyDetail> details) {
    using namespace MechSection;
    const BodyDamage damage(options.Health);
    const XMMATRIX leftArm = ArmFrame(frames, LeftArm, options.LeftArmYaw);
    const XMMATRIX rightArm = ArmFrame(frames, RightArm, options.RightArmYaw);
    // Appends one box, whether hit box or detail. A lost arm is skipped with its details, while
    // other lost sections are still drawn, burnt out. The roll comes before the move, so a box
    // turns about its own centre. Base lifts it from the mech's position: a centre at y = 3 with a
    // unit of 0.5 and a Base of 6 ends up at 7.5 m. The look's Kind must be a valid index into the
    // surfaces.
    const auto add = [&](const BodyBox& box, const BoxLook& look, float roll) {
        const bool arm = box.Section == LeftArm || box.Section == RightArm;
        if (arm && damage.IsLost(box.Section)) return;
        const XMFLOAT3 centre = box.Centre * frames.Unit;
        AddPlate(parts, look.Shape, box.Size, frames.Unit,
                 XMMatrixRotationZ(XMConvertToRadians(roll)) *
                     XMMatrixTranslation(centre.x, centre.y + frames.Base, centre.z) *
                     (box.Section == LeftArm    ? leftArm
                      : box.Section == RightArm ? rightArm
                                                : frames.Torso),
                 damage.Show(box.Section, surfaces[static_cast<std::size_t>(look.Kind)]));
    };

    const std::span<const BodyBox> boxes = BodyBoxes(frames.Mech);
    // Looks and hit boxes are paired by index, so a class's table must follow the order of
    // BodyBoxes and mustn't be longer than it.
    for (std::size_t i = 0; i < looks.size(); ++i) add(boxes[i], looks[i], 0);
    for (const BodyDetail& detail : details) add(detail.Box, {detail.Kind, detail.Shape}, detail.Roll);
}
