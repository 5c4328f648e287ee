/*
 * Turns one pose of a mech into boxes, plates and barrels appended to the caller's part list. The
 * entry function takes leg poses and body frames from the mech, then adds legs, pelvis, upper body
 * and arms in that order, with the arms in frames swung from the torso. Boxes and details name
 * their surface by an index into a table built on each call, since the paint can come from the
 * options. Damage is looked up by section, and a lost arm adds no parts.
 */
#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

using namespace DirectX;

// The only body in metres: it doesn't scale with its class.

namespace {

using namespace MechSection;

constexpr BodySurface Matte(const XMFLOAT4& color, float emission = 0) {
    return {color, emission, 0.65f, 0.04f};
}

constexpr BodySurface kLegDark = Matte({0.05f, 0.05f, 0.055f, 1});
constexpr BodySurface kFrameGrey = Matte({0.075f, 0.075f, 0.08f, 1});
constexpr BodySurface kBarrelGrey = Matte({0.2f, 0.19f, 0.17f, 1});

constexpr LegDesign kLeg{.Measures = {.HipOut = 1.9f,
                                      .FootOut = 2.2f,
                                      .Bone = 1.4f,
                                      .AnkleHeight = 0.45f,
                                      .StepHeight = 0.5f,
                                      .KneeClearance = 1.0f},
                         .Thigh = {1.4f, 1.4f},
                         .Shin = {1.15f, 1.15f},
                         .Foot = {1.9f, 0.45f, 2.8f},
                         .FootForward = 0.35f,
                         .KneePad = {1.3f, 1.0f, 0.6f},
                         .KneePadForward = 0.6f};

// These values index the surface array in BuildBulwarkGreybox, so both lists must keep the same
// order: Lamp is 4 and picks the fifth surface, the one with an emission of 2.5.
enum Kind { Paint, Frame, Plate, Rust, Lamp, Soot, Ember };

constexpr BoxLook kBoxes[] = {{Paint},
                              {Paint, Plates::LeftFlank},
                              {Paint, Plates::RightFlank},
                              {Frame, Plates::Pauldron},
                              {Frame, Plates::Pauldron},
                              {Plate}}; // the arms have shapes of their own
// The soot caps overlap the chimney tops on purpose. A stack centred at 3 and 4 high ends at 5,
// while its cap at 5.02 spans 4.96 to 5.08, so the two never share a face that would flicker.
constexpr BodyDetail kDetails[] = {
    // The face plate's bars and its lamp.
    {{Head, {0, 1.15f, 2.33f}, {2.1f, 0.16f, 0.1f}}, Rust},
    {{Head, {0, 2.55f, 2.33f}, {2.1f, 0.16f, 0.1f}}, Rust},
    {{Head, {0, 3.15f, 2.33f}, {1.3f, 0.12f, 0.06f}}, Lamp, 0, Plates::Glass},
    // The brow, the chimneys and the furnace.
    {{CenterTorso, {0, 3.85f, 1.55f}, {2.9f, 0.55f, 1.4f}}, Frame},
    {{CenterTorso, {-0.75f, 3.0f, -2.5f}, {0.6f, 4.0f, 0.6f}}, Frame, 0, Plates::Stack},
    {{CenterTorso, {0.75f, 3.0f, -2.5f}, {0.6f, 4.0f, 0.6f}}, Frame, 0, Plates::Stack},
    {{CenterTorso, {-0.75f, 5.02f, -2.5f}, {0.5f, 0.12f, 0.5f}}, Soot},
    {{CenterTorso, {0.75f, 5.02f, -2.5f}, {0.5f, 0.12f, 0.5f}}, Soot},
    {{CenterTorso, {0, 1.4f, -2.35f}, {2.2f, 1.2f, 0.4f}}, Ember, 0, Plates::Vent},
};

// The centre is in the coordinates of the given frame, because the translation comes first in the
// product. With the factors swapped, the piece would not turn along with its arm.
void AddAt(GreyboxParts& parts, FXMMATRIX frame, const XMFLOAT3& centre, PlateShape shape, const XMFLOAT3& size,
           const BodySurface& surface) {
    AddPlate(parts, shape, size, 1, XMMatrixTranslation(centre.x, centre.y, centre.z) * frame, surface);
}

struct ArmSurfaces {
    BodySurface Hull, Fitting, Metal;
};

/// Three fingers of two segments, two above and one below, which open away from the claw's axis.
void AddClaw(GreyboxParts& parts, FXMMATRIX arm, float height, float closed, const BodySurface& surface) {
    struct Finger {
        float Across, Up, Bend;
    };
    constexpr Finger kFingers[] = {{-0.45f, 0.45f, 1}, {0.45f, 0.45f, 1}, {0, -0.6f, -1}};
    // A closed value of 1 leaves 6 degrees and 0 gives 44. Values outside that range are clamped,
    // so the fingers can't fold past either end.
    const float angle = XMConvertToRadians(6 + 38 * (1 - Limit(closed, 0, 1)));
    const float rise = 1.1f * std::sin(angle), reach = 1.1f * std::cos(angle);
    for (const Finger& finger : kFingers) {
        const float x = -3.4f + finger.Across, y = height + finger.Up;
        const XMFLOAT3 root{x, y, 2.9f}, knuckle{x, y + rise * finger.Bend, 2.9f + reach};
        // The second segment bends back by 0.45 towards the axis. Closed, an upper finger's tip
        // ends 0.11 above the axis (0.45 + 0.11 - 0.45); fully open it ends at 0.76.
        const XMFLOAT3 tip{x, knuckle.y - 0.45f * finger.Bend, knuckle.z + 0.9f};
        const auto addSegment = [&](const XMFLOAT3& from, const XMFLOAT3& to, float width) {
            const float length = std::hypot(to.y - from.y, to.z - from.z);
            // The plate's length lies on its y axis, which the bone frame lays from one joint to
            // the next. Both joints share x, so the length needs y and z alone and x can serve as
            // the hinge.
            AddPlate(parts, Plates::Plain, {width, length, width}, 1, BoneFrame(from, to, {1, 0, 0}) * arm, surface);
        };
        addSegment(root, knuckle, 0.42f);
        addSegment(knuckle, tip, 0.34f);
    }
}

void AddLeftArm(GreyboxParts& parts, FXMMATRIX arm, float height, float closed, const ArmSurfaces& surfaces) {
    AddAt(parts, arm, {-3.4f, height, -0.6f}, Plates::Plain, {1.6f, 1.6f, 1.6f}, surfaces.Fitting);
    AddAt(parts, arm, {-3.4f, height - 0.2f, 1}, Plates::Plain, {1.9f, 1.9f, 3}, surfaces.Hull);
    AddAt(parts, arm, {-3.4f, height - 0.2f, 2.65f}, Plates::Plain, {1.5f, 1.5f, 0.5f}, surfaces.Fitting);
    AddClaw(parts, arm, height - 0.2f, closed, surfaces.Metal);
}

void AddRightArm(GreyboxParts& parts, FXMMATRIX arm, float height, float spin, const ArmSurfaces& surfaces) {
    AddAt(parts, arm, {3.4f, height, -0.6f}, Plates::Plain, {1.6f, 1.6f, 1.6f}, surfaces.Fitting);
    AddAt(parts, arm, {3.4f, height, 1.1f}, Plates::Plain, {1.4f, 1.4f, 2.6f}, surfaces.Hull);
    AddAt(parts, arm, {4.25f, height - 0.2f, 0.6f}, Plates::Plain, {0.5f, 1.1f, 1.4f}, surfaces.Fitting);
    AddAt(parts, arm, {3.4f, height, 2.55f}, Plates::Plain, {1, 1, 0.4f}, surfaces.Fitting);
    AddAt(parts, arm, {3.4f, height, 4.45f}, Plates::Plain, {0.95f, 0.95f, 0.25f}, surfaces.Fitting);
    // Six barrels stand 60 degrees apart on a circle of radius 0.32, which puts neighbours 0.32
    // apart and leaves 0.14 between barrels 0.18 wide. The spin is added after the conversion, so
    // it must be in radians.
    for (int barrel = 0; barrel < 6; ++barrel) {
        const float angle = XMConvertToRadians(60 * static_cast<float>(barrel) + spin);
        AddAt(parts, arm, {3.4f + 0.32f * std::cos(angle), height + 0.32f * std::sin(angle), 3.6f}, Plates::Barrel,
              {0.18f, 0.18f, 2}, surfaces.Metal);
    }
}

} // namespace

void BuildBulwarkGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const BodyDamage damage(options.Health);
    const BodyFrames frames(mech, 1);
    const float hip = mech.BodyHeight();
    const BodySurface paint = Matte(options.Paint ? *options.Paint : kDefaultPaint);

    const BodySurface leg = damage.Show(Legs, kLegDark), joint = damage.Show(Legs, kFrameGrey);
    for (const LegPose& pose : PoseLegs(mech, kLeg.Measures, frames.Unit, hip))
        AddLeg(parts, pose, frames.Unit, kLeg, {leg, leg, leg, joint, damage.Show(Legs, paint)});
    AddPlate(parts, Plates::Pelvis, {4.2f, 1, 3}, 1, XMMatrixTranslation(0, hip + 0.15f, 0) * frames.Legs, joint);

    const BodySurface surfaces[] = {paint,
                                    kFrameGrey,
                                    Matte({0.36f, 0.35f, 0.31f, 1}),
                                    Matte({0.11f, 0.09f, 0.07f, 1}),
                                    Matte({1, 0.55f, 0.15f, 1}, 2.5f),
                                    Matte({0.03f, 0.028f, 0.026f, 1}),
                                    Matte({0.9f, 0.3f, 0.08f, 1}, 0.8f)};
    AddUpperBody(parts, frames, options, surfaces, kBoxes, kDetails);

    // Both arms pivot on the centre of the fitting that AddLeftArm and AddRightArm place at z
    // -0.6. Height and offsets must stay equal in both places, or the shoulder would swing off its
    // spot when the arm yaws.
    const float height = frames.Base + 2.4f;
    if (!damage.IsLost(LeftArm))
        AddLeftArm(parts, Swung(options.LeftArmYaw, {-3.4f, height, -0.6f}, frames.Torso), height,
                   options.BulwarkValueA,
                   {damage.Show(LeftArm, paint), damage.Show(LeftArm, kFrameGrey), damage.Show(LeftArm, kBarrelGrey)});
    if (!damage.IsLost(RightArm))
        AddRightArm(
            parts, Swung(options.RightArmYaw, {3.4f, height, -0.6f}, frames.Torso), height, options.BulwarkValueB,
            {damage.Show(RightArm, paint), damage.Show(RightArm, kFrameGrey), damage.Show(RightArm, kBarrelGrey)});
}
