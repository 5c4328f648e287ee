/*
 * Draws one mech body from constant tables: leg measures, looks for the upper body's boxes, and a
 * list of small details, given in body units rather than metres. BuildWardenGreybox first works
 * out damage and frames, then adds the two posed legs and the pelvis, and last hands the tables
 * with freshly made surfaces to AddUpperBody. The details name their surface by a Kind, which has
 * to match the order of the surfaces made on each call.
 */
#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

namespace {

using namespace MechSection;

constexpr BodySurface kLegGrey{{0.3f, 0.3f, 0.28f, 1}};
constexpr BodySurface kGrey{{0.11f, 0.13f, 0.14f, 1}};
constexpr BodySurface kDark{{0.025f, 0.045f, 0.055f, 1}};

// Thigh and shin together reach 5.9 units, and the ankle adds 0.45. The feet stand 0.2 units
// further out than the hips, so the legs spread slightly.
constexpr LegDesign kLeg{.Measures = {.HipOut = 1.1f,
                                      .FootOut = 1.3f,
                                      .Bone = 2.95f,
                                      .AnkleHeight = 0.45f,
                                      .StepHeight = 0.8f,
                                      .KneeClearance = 0.5f},
                         .Thigh = {0.7f, 0.7f},
                         .Shin = {0.6f, 0.6f},
                         .Foot = {1.25f, 0.45f, 2.3f},
                         .FootForward = 0.3f};

// The order is that of the surfaces array in BuildWardenGreybox. A kind added here needs its
// surface at the same place there, or details take on the wrong look.
enum Kind { Paint, Dark, Grey, Glass, AmberLamp, BlueLamp };

// The entries name no section, so their place in the list is what ties each to its box.
constexpr BoxLook kBoxes[] = {{Paint, Plates::Breast},   {Paint, Plates::Bust},    {Paint, Plates::Breast},
                              {Paint, Plates::Helm},     {Grey, Plates::Sleeve},   {Grey, Plates::Sleeve},
                              {Paint, Plates::Pauldron}, {Paint, Plates::Pauldron}};
// Each detail gives its section, centre and size, then its Kind and, where it isn't a plain box, a
// plate. Side pieces come in pairs mirrored in x, such as -2.2 and 2.2, so a change to one side
// needs its twin.
constexpr BodyDetail kDetails[] = {
    // The collar, the belly and the waist.
    {{CenterTorso, {0, 3.85f, 0.1f}, {2.1f, 0.45f, 2.4f}}, Dark},
    {{CenterTorso, {0, 1.0f, 1.92f}, {1.5f, 1.3f, 0.1f}}, Dark, 0, Plates::Vent},
    {{CenterTorso, {0, 0.2f, 0.05f}, {4.3f, 0.4f, 3.3f}}, Dark},
    {{LeftTorso, {-2.2f, 1.3f, 1.5f}, {0.25f, 2.6f, 0.25f}}, Dark},
    {{RightTorso, {2.2f, 1.3f, 1.5f}, {0.25f, 2.6f, 0.25f}}, Dark},
    {{CenterTorso, {0, 2.4f, -2.0f}, {2.4f, 2.6f, 0.9f}}, Dark, 0, Plates::Pack},
    // The head: visor, chin, ears, aerial and the light bar.
    {{Head, {0, 4.65f, 1.22f}, {1.3f, 0.38f, 0.1f}}, Glass, 0, Plates::Glass},
    {{Head, {0, 4.12f, 1.12f}, {0.9f, 0.4f, 0.2f}}, Dark},
    {{Head, {-0.82f, 4.55f, 0.3f}, {0.16f, 0.75f, 0.95f}}, Dark},
    {{Head, {0.82f, 4.55f, 0.3f}, {0.16f, 0.75f, 0.95f}}, Dark},
    {{Head, {0.62f, 5.3f, -0.35f}, {0.08f, 0.8f, 0.08f}}, Dark, 0, Plates::Aerial},
    {{Head, {0, 5.25f, 0.35f}, {1.6f, 0.12f, 0.7f}}, Dark},
    {{Head, {-0.4f, 5.42f, 0.35f}, {0.72f, 0.24f, 0.5f}}, AmberLamp, 0, Plates::Glass},
    {{Head, {0.4f, 5.42f, 0.35f}, {0.72f, 0.24f, 0.5f}}, BlueLamp, 0, Plates::Glass},
    // The shoulder panels' edges.
    {{LeftTorso, {-2.8f, 2.4f, -0.1f}, {1.65f, 0.16f, 3.15f}}, Dark},
    {{RightTorso, {2.8f, 2.4f, -0.1f}, {1.65f, 0.16f, 3.15f}}, Dark},
    {{LeftTorso, {-3.62f, 3.4f, -0.1f}, {0.1f, 1.3f, 2.4f}}, Dark},
    {{RightTorso, {3.62f, 3.4f, -0.1f}, {0.1f, 1.3f, 2.4f}}, Dark},
    // The gun and the fist.
    {{RightArm, {3.1f, 1.75f, 2.0f}, {1.3f, 1.3f, 1.1f}}, Dark},
    {{RightArm, {3.1f, 1.9f, 3.3f}, {0.45f, 0.45f, 1.5f}}, Dark, 0, Plates::Barrel},
    {{LeftArm, {-3.1f, 1.6f, 3.1f}, {0.75f, 0.85f, 0.55f}}, Dark, 0, Plates::Fist},
};

/// The two lamps flash in turn.
float LampGlow(float seconds, bool first) {
    // A negative time stands for lamps that don't flash: both get the same faint glow.
    if (seconds < 0) return 0.15f;
    // The cycle is 0.4 s long. At 0.5 s the remainder is 0.1, so the first lamp glows at 6 and the
    // second at 0.3; at 0.7 s it is 0.3 and they have swapped.
    return (std::fmod(seconds, 0.4f) < 0.2f) == first ? 6.0f : 0.3f;
}

} // namespace

void BuildWardenGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const BodyDamage damage(options.Health);
    // The tables describe a body 12 units tall: a class 9 m high gets units of 0.75 m.
    const BodyFrames frames(mech, mech.Class.Height / 12);
    const float unit = frames.Unit, hip = mech.HipHeight();

    const BodySurface leg = damage.Show(Legs, kLegGrey);
    for (const LegPose& pose : PoseLegs(mech, kLeg.Measures, frames.Unit, hip))
        AddLeg(parts, pose, frames.Unit, kLeg, {leg, leg, leg, leg, leg});
    // The size is in units, but the offset is in metres like the hip, so 0.4 is multiplied by the
    // unit here. The translation comes before the legs' frame, which makes the pelvis turn with
    // them.
    AddPlate(parts, Plates::Pelvis, {2.8f, 1.2f, 2.2f}, unit,
             DirectX::XMMatrixTranslation(0, hip + 0.4f * unit, 0) * frames.Legs, damage.Show(Legs, kGrey));

    const DirectX::XMFLOAT4 paint = options.Paint ? *options.Paint : DirectX::XMFLOAT4{0.42f, 0.42f, 0.38f, 1};
    const BodySurface surfaces[] = {{paint},
                                    kDark,
                                    kGrey,
                                    {kGlowBlue, 1.2f},
                                    {{1, 0.5f, 0.06f, 1}, LampGlow(options.WardenValue, true)},
                                    {{0.12f, 0.7f, 1, 1}, LampGlow(options.WardenValue, false)}};
    AddUpperBody(parts, frames, options, surfaces, kBoxes, kDetails);
}
