/*
 * Assembles the Paragon's body from plates: first the legs, then the pelvis and hip armour in the
 * legs' frame, then the upper body from the tables. Sizes and places are written in units of a
 * twelfth of the mech's height and scaled on the way. The lower surfaces pass through the damage
 * record here, while the upper ones go to AddUpperBody as they are, together with the options that
 * carry the health.
 */
#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

using namespace DirectX;

namespace {

using namespace MechSection;

constexpr float kShine = 0.06f;
constexpr BodySurface kAccent{{0.42f, 0.24f, 0.07f, 1}, 0, 0.35f, kShine};
constexpr BodySurface kLightGrey{{0.62f, 0.64f, 0.68f, 1}, 0, 0.35f, kShine};
constexpr BodySurface kDarkGrey{{0.04f, 0.045f, 0.05f, 1}, 0, 0.6f, kShine};
constexpr BodySurface kGlowCyan{{0.25f, 0.9f, 1, 1}, 3, 0.6f, kShine};

// PoseLegs takes its measures from this record and AddLeg its boxes, so the joints and the armour
// around them have to be changed together.
constexpr LegDesign kLeg{
    .Measures =
        {.HipOut = 1, .FootOut = 1.3f, .Bone = 2.95f, .AnkleHeight = 0.5f, .StepHeight = 0.8f, .KneeClearance = 0.9f},
    .Thigh = {0.85f, 0.95f},
    .Shin = {1.15f, 1.3f},
    .Foot = {1.3f, 0.5f, 2.8f},
    .FootForward = 0.4f,
    .KneePad = {0.75f, 0.85f, 0.4f},
    .KneePadForward = 0.55f};

// Each value is an index into the surfaces in BuildParagonGreybox, so both must keep the same
// order. Glow, for example, is 4 and stands for kGlowCyan there.
enum Kind { Paint, Accent, Light, Dark, Glow };

constexpr BoxLook kBoxes[] = {{Paint, Plates::Breast},   {Paint, Plates::Bust},    {Paint, Plates::Breast},
                              {Paint, Plates::Helm},     {Paint, Plates::Sleeve},  {Paint, Plates::Sleeve},
                              {Paint, Plates::Pauldron}, {Paint, Plates::Pauldron}};
// An entry names the section it belongs to, its place and size, then a Kind and, where needed, a
// tilt and a plate. Mirrored pairs change the sign of both x and tilt, as the fins at -0.65 with
// 12 and 0.65 with -12 do. The arms are no such pair: the left one ends in a Fist, the right one
// carries two Barrel plates.
constexpr BodyDetail kDetails[] = {
    // The waist, the chest's trim and the pack with its two fins.
    {{CenterTorso, {0, 0.4f, 0}, {1.6f, 1.8f, 1.8f}}, Dark}, // reaches into the pelvis, so that it may lean
    {{CenterTorso, {0, 1.3f, 0.95f}, {1.5f, 0.35f, 0.3f}}, Accent},
    {{CenterTorso, {0, 2.35f, 1.62f}, {0.35f, 1.9f, 0.1f}}, Accent},
    {{CenterTorso, {0, 3.55f, 0.1f}, {2.4f, 0.2f, 2.0f}}, Dark},
    {{LeftTorso, {-1.75f, 1.42f, 0.05f}, {1.62f, 0.12f, 2.72f}}, Accent},
    {{RightTorso, {1.75f, 1.42f, 0.05f}, {1.62f, 0.12f, 2.72f}}, Accent},
    {{CenterTorso, {0, 2.4f, -1.75f}, {2.2f, 2.0f, 0.8f}}, Dark, 0, Plates::Pack},
    {{CenterTorso, {-0.6f, 1.2f, -2.0f}, {0.55f, 0.6f, 0.55f}}, Dark, 0, Plates::Nozzle},
    {{CenterTorso, {0.6f, 1.2f, -2.0f}, {0.55f, 0.6f, 0.55f}}, Dark, 0, Plates::Nozzle},
    {{CenterTorso, {-0.65f, 3.75f, -1.95f}, {0.22f, 1.0f, 0.22f}}, Light, 12},
    {{CenterTorso, {0.65f, 3.75f, -1.95f}, {0.22f, 1.0f, 0.22f}}, Light, -12},
    // The head: neck, face, eyes and crest.
    {{Head, {0, 3.75f, 0.15f}, {0.6f, 0.45f, 0.6f}}, Dark},
    {{Head, {0, 4.15f, 0.97f}, {0.95f, 0.5f, 0.06f}}, Dark},
    {{Head, {-0.25f, 4.45f, 0.98f}, {0.34f, 0.12f, 0.05f}}, Glow, 0, Plates::Glass},
    {{Head, {0.25f, 4.45f, 0.98f}, {0.34f, 0.12f, 0.05f}}, Glow, 0, Plates::Glass},
    {{Head, {0, 4.78f, 0.97f}, {0.32f, 0.3f, 0.08f}}, Accent},
    {{Head, {-0.4f, 5.2f, 0.96f}, {0.14f, 1.05f, 0.08f}}, Light, 38},
    {{Head, {0.4f, 5.2f, 0.96f}, {0.14f, 1.05f, 0.08f}}, Light, -38},
    // The shoulders' trim and the arms.
    {{LeftTorso, {-3.05f, 2.5f, -0.2f}, {1.76f, 0.14f, 2.06f}}, Accent},
    {{RightTorso, {3.05f, 2.5f, -0.2f}, {1.76f, 0.14f, 2.06f}}, Accent},
    {{LeftArm, {-3.1f, 2.15f, -0.6f}, {0.8f, 1.5f, 0.8f}}, Dark},
    {{RightArm, {3.1f, 2.15f, -0.6f}, {0.8f, 1.5f, 0.8f}}, Dark},
    {{LeftArm, {-3.1f, 1.7f, 2.45f}, {1.2f, 1.2f, 0.4f}}, Accent},
    {{RightArm, {3.1f, 1.7f, 2.45f}, {1.2f, 1.2f, 0.4f}}, Accent},
    {{LeftArm, {-3.1f, 1.7f, 3.2f}, {0.75f, 0.75f, 0.6f}}, Dark, 0, Plates::Fist},
    {{RightArm, {3.1f, 1.45f, 3.6f}, {0.5f, 0.75f, 2.4f}}, Dark},
    {{RightArm, {3.1f, 1.95f, 3.4f}, {0.28f, 0.28f, 1.0f}}, Light, 0, Plates::Barrel},
    {{RightArm, {3.1f, 1.5f, 5.3f}, {0.24f, 0.24f, 1.2f}}, Dark, 0, Plates::Barrel},
};

/// The armour that hangs before and beside the hips.
void AddHipPlates(GreyboxParts& parts, const BodyFrames& frames, float hip, const BodySurface& surface) {
    const float unit = frames.Unit, height = hip + 0.1f * unit;
    for (const float side : {-1.0f, 1.0f}) {
        // Tilting comes before moving, so the plate turns in its own frame and not about the mech.
        // At -10 degrees its top leans back and its lower edge stands out ahead.
        AddPlate(parts, Plates::Plain, {1, 1.3f, 0.25f}, unit,
                 XMMatrixRotationX(XMConvertToRadians(-10)) *
                     XMMatrixTranslation(side * 0.6f * unit, height, 1.15f * unit) * frames.Legs,
                 surface);
        // The sign of the angle follows the side, so both lower edges flare outwards.
        AddPlate(parts, Plates::Plain, {0.25f, 1.2f, 1.7f}, unit,
                 XMMatrixRotationZ(XMConvertToRadians(side * 8)) * XMMatrixTranslation(side * 1.45f * unit, height, 0) *
                     frames.Legs,
                 surface);
    }
}

} // namespace

void BuildParagonGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const BodyDamage damage(options.Health);
    const BodyFrames frames(mech, mech.Class.Height / 12);
    const float unit = frames.Unit, hip = mech.HipHeight();
    // Only the colour gives way to options.Paint; the other values stay.
    const BodySurface paint{options.Paint ? *options.Paint : XMFLOAT4{0.03f, 0.24f, 0.14f, 1}, 0, 0.6f, kShine};

    // The lower body is matt throughout.
    const BodySurface legPaint = damage.Show(Legs, paint), legDark = damage.Show(Legs, kDarkGrey);
    // The accent's colour with 0.6 in place of its 0.35, to match the other leg surfaces.
    const BodySurface legAccent = damage.Show(Legs, {kAccent.Color, 0, 0.6f, kShine});
    for (const LegPose& leg : PoseLegs(mech, kLeg.Measures, unit, hip)) {
        AddLeg(parts, leg, unit, kLeg, {legDark, legPaint, legPaint, legAccent, legPaint});
        // The offset of 1.7 units ahead is applied before the foot's heading, so the plate stays
        // at the toes when the foot turns.
        AddPlate(parts, Plates::Plain, {1.32f, 0.25f, 0.5f}, unit,
                 XMMatrixTranslation(0, 0.15f * unit, 1.7f * unit) * HeadingFrame(leg.Heading, leg.Foot), legAccent);
    }
    AddPlate(parts, Plates::Pelvis, {2.6f, 1, 2}, unit, XMMatrixTranslation(0, hip + 0.35f * unit, 0) * frames.Legs,
             legDark);
    AddHipPlates(parts, frames, hip, legPaint);

    const BodySurface surfaces[] = {paint, kAccent, kLightGrey, kDarkGrey, kGlowCyan};
    AddUpperBody(parts, frames, options, surfaces, kBoxes, kDetails);
}
