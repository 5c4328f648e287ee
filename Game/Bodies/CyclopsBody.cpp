/*
 * Assembles the Cyclops from modelled parts, appending them to the caller's list for one pose. The
 * leg pose is computed first and gives the unit scale and the frames of pelvis and upper body; the
 * legs use joint points from the same pose, and the remaining parts are placed in model units
 * within those frames. Parts pass through a helper that applies the damage of their section and
 * falls back to a ball or cube while no mesh is uploaded. Weapons in the options decide the
 * shield's size, the arm's stance and whether an axe head or a gun is added.
 */
#include "Bodies/BodyParts.h"
#include "Bodies/CyclopsLegs.h"
#include "Bodies/CyclopsModel.h"

#include "Mech/BodyGeometry.h"
#include "Mech/MechState.h"

#include <algorithm>

using namespace DirectX;

namespace {

using namespace MechSection;
using Part = CyclopsPartId;

// Materials: hull plates, joints, frame, polished metal and rubber.
constexpr BodySurface Hull(const XMFLOAT4& color) {
    return {color, 0, 0.5f, 0.07f};
}
constexpr XMFLOAT4 kBrown{0.085f, 0.07f, 0.05f, 1}, kBlackGrey{0.04f, 0.04f, 0.045f, 1};
constexpr BodySurface kJoint{kBlackGrey, 0, 0.7f, 0.04f};
constexpr BodySurface kFrame{kBrown, 0, 0.6f, 0.05f};
constexpr BodySurface kThruster{kBlackGrey, 0, 0.4f, 0.12f};
constexpr BodySurface kTrack{{0.012f, 0.012f, 0.014f, 1}, 0, 0.7f, 0.04f};
constexpr BodySurface kHose{{0.06f, 0.06f, 0.055f, 1}, 0, 0.85f, 0.03f};
constexpr BodySurface kShield{{0.16f, 0.18f, 0.22f, 1}, 0, 0.4f, 0.12f};
constexpr BodySurface kGun{{0.07f, 0.075f, 0.08f, 1}, 0, 0.4f, 0.12f};
constexpr BodySurface kHotBlade{{1, 0.38f, 0.08f, 1}, 2.5f, 0.4f, 0.12f};

/// Turned by degrees about x, then moved; in the units of the frame that follows.
XMMATRIX Placed(const XMFLOAT3& place, float pitch = 0, float roll = 0) {
    // DirectXMath multiplies row vectors, so the leftmost factor acts first: pitch, then roll,
    // then the move. Turning after the move would swing the part around the frame's origin.
    return XMMatrixRotationX(XMConvertToRadians(pitch)) * XMMatrixRotationZ(XMConvertToRadians(roll)) *
           XMMatrixTranslation(place.x, place.y, place.z);
}

// Lives for a single build and holds references to the caller's mech, part list and options, so it
// must not outlive them. The frames are initialised from the pose and the scale, which therefore
// have to be declared before them.
class CyclopsBody {
public:
    CyclopsBody(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options)
        : m_Mech(mech),
          m_Parts(parts),
          m_Options(options),
          m_Damage(options.Health),
          m_Pose(CyclopsLegPose(mech)),
          m_Paint(Hull(options.Paint ? *options.Paint : XMFLOAT4{0.25f, 0.21f, 0.125f, 1})),
          m_Scale(XMMatrixScaling(m_Pose.Unit, m_Pose.Unit, m_Pose.Unit)),
          m_Upper(m_Scale * XMMatrixTranslation(0, m_Pose.Base, 0) * m_Pose.Torso),
          m_Pelvis(m_Scale * XMMatrixTranslation(0, m_Pose.Hip, 0) * m_Pose.Legs) {}

    // A lost arm is left out together with its weapon parts. Other sections are still added when
    // lost and show it in their surface.
    void AddAll() {
        for (const LegPose& leg : m_Pose.Feet) AddLeg(leg);
        AddTorso();
        AddSkirt();
        AddHoses();
        AddHead();
        AddShoulders();
        for (const int section : {LeftArm, RightArm})
            if (!m_Damage.IsLost(section)) AddArm(section);
    }

private:
    BodySurface Show(int section, const BodySurface& surface) const {
        BodySurface shown = m_Damage.Show(section, surface);
        // Soot is dull, or the large smooth plates would shine like lacquer.
        if (m_Damage.IsWrecked() || m_Damage.IsLost(section)) shown.Roughness = 0.95f;
        return shown;
    }
    /// A part of the model in a frame of its units; without the model, the ball or box that it fits into.
    void AddCyclopsPart(int section, Part id, FXMMATRIX frame, const BodySurface& surface) {
        const BodySurface shown = Show(section, surface);
        if (const Engine::MeshHandle mesh = CyclopsMesh(id); mesh != Engine::kNoMesh) {
            GreyboxPart& added = AddGreyboxMatrixPart(m_Parts, mesh, frame, shown);
            // This relies on the order of the enum: the hoses come last, so the comparison keeps
            // the plate texture off them. A part added before ChinHoseLeft gets the texture, one
            // added after it doesn't. Glowing surfaces such as the hot blade stay plain too.
            if (surface.Emission == 0 && id < Part::ChinHoseLeft) added.Texture = PlateTexture();
            return;
        }
        const CyclopsPart& part = CachedCyclopsModel()[id];
        const XMFLOAT3 &low = part.BoundsMin, &high = part.BoundsMax;
        AddGreyboxMatrixPart(m_Parts, part.Rounded ? Engine::kSphereMesh : Engine::kCubeMesh,
                             XMMatrixScaling(high.x - low.x, high.y - low.y, high.z - low.z) *
                                 XMMatrixTranslation((low.x + high.x) / 2, (low.y + high.y) / 2, (low.z + high.z) / 2) *
                                 frame,
                             shown);
    }
    void AddGreyboxSphere(int section, FXMMATRIX frame, const XMFLOAT3& centre, float size,
                          const BodySurface& surface) {
        AddGreyboxMatrixPart(m_Parts, Engine::kSphereMesh, XMMatrixScaling(size, size, size) * Placed(centre) * frame,
                             Show(section, surface));
    }

    void AddLeg(const LegPose& leg) {
        // The joints are already in metres, while the parts are in model units, so the scale comes
        // first and touches the part alone. Each bone runs from its lower joint to its upper one,
        // which keeps the part's y pointing up the leg.
        const XMMATRIX thigh = m_Scale * BoneFrame(leg.Knee, leg.Hip, leg.Hinge);
        const XMMATRIX calf = m_Scale * BoneFrame(leg.Ankle, leg.Knee, leg.Hinge);
        const auto at = [&](const XMFLOAT3& point, float heading) { return m_Scale * HeadingFrame(heading, point); };

        AddGreyboxSphere(Legs, at(leg.Hip, m_Mech.LegHeading), {}, 1.5f, kJoint);
        AddCyclopsPart(Legs, Part::Thigh, thigh, m_Paint);
        AddCyclopsPart(Legs, Part::JointRoll, at(leg.Knee, HingeHeading(leg)), kJoint);
        AddCyclopsPart(Legs, Part::Calf, calf, m_Paint);
        AddGreyboxSphere(Legs, at(leg.Ankle, leg.Heading), {}, 0.95f, kJoint);
        // The sole follows the slope; in the air the toes hang.
        const float pitch = 20 * Limit(leg.Lift / (0.8f * m_Pose.Unit), 0, 1) - m_Mech.Ground.Slope;
        AddCyclopsPart(Legs, Part::Foot, Placed({}, pitch) * at(leg.Foot, leg.Heading), kFrame);
    }

    void AddTorso() {
        AddCyclopsPart(Legs, Part::Pelvis, Placed({0, 0.42f, 0}) * m_Pelvis, kFrame);
        AddGreyboxSphere(CenterTorso, m_Upper, {0, 0.1f, 0}, 2.4f, kJoint); // the waist that the torso turns on
        AddCyclopsPart(CenterTorso, Part::Chest, Placed({0, 1.9f, 0.15f}) * m_Upper, m_Paint);
        AddCyclopsPart(LeftTorso, Part::FlankLeft, Placed({-1.55f, 2, -0.05f}) * m_Upper, m_Paint);
        AddCyclopsPart(RightTorso, Part::FlankRight, Placed({1.55f, 2, -0.05f}) * m_Upper, m_Paint);
        AddCyclopsPart(CenterTorso, Part::Collar, Placed({0, 3.5f, 0.05f}) * m_Upper, kFrame);
        AddCyclopsPart(CenterTorso, Part::Pack, Placed({0, 2.1f, -1.95f}) * m_Upper, kFrame);
        // The nozzle opens along negative z, so a pitch of -50 degrees turns it down and to the
        // rear.
        AddCyclopsPart(CenterTorso, Part::Thruster, Placed({0, 0.95f, -2.35f}, -50) * m_Upper, kThruster);
    }

    // The skirts belong to the pelvis frame and turn with the legs, not with the torso. The signs
    // of the angles differ so that each lower edge flares outwards, away from the legs.
    void AddSkirt() {
        AddCyclopsPart(Legs, Part::FrontSkirt, Placed({0, -0.2f, 1.4f}, -14) * m_Pelvis, m_Paint);
        AddCyclopsPart(Legs, Part::RearSkirt, Placed({0, -0.15f, -1.35f}, 14) * m_Pelvis, m_Paint);
        AddCyclopsPart(Legs, Part::SideSkirtLeft, Placed({-1.85f, -0.4f, 0.1f}, 0, -12) * m_Pelvis, m_Paint);
        AddCyclopsPart(Legs, Part::SideSkirtRight, Placed({1.85f, -0.4f, 0.1f}, 0, 12) * m_Pelvis, m_Paint);
    }

    void AddHoses() {
        // The chin and chest hoses are modelled in the upper body's frame and need no placing. The
        // chin hoses still count as Head, so they show that section's damage.
        for (const Part hose : {Part::ChinHoseLeft, Part::ChinHoseRight}) AddCyclopsPart(Head, hose, m_Upper, kHose);
        for (const Part hose : {Part::ChestHoseLeft, Part::ChestHoseRight})
            AddCyclopsPart(CenterTorso, hose, m_Upper, kHose);
        // They hang below the flanks, with their ends in the hull.
        AddCyclopsPart(CenterTorso, Part::WaistHoseLeft, Placed({0.06f, 1.42f, 0}, 27, 40) * m_Upper, kHose);
        AddCyclopsPart(CenterTorso, Part::WaistHoseRight, Placed({-0.06f, 1.42f, 0}, 27, -40) * m_Upper, kHose);
    }

    void AddHead() {
        AddCyclopsPart(Head, Part::Head, Placed({0, 4.35f, 0.45f}) * m_Upper, m_Paint);
        AddCyclopsPart(Head, Part::HeadTrack, Placed({0, 4.4f, 0.45f}) * m_Upper, kTrack);
        // The eye rides on the track.
        const float yaw = XMConvertToRadians(Limit(m_Options.EyeYaw, -90, 90));
        // The eye moves on a circle of 0.9 about the centre of HeadTrack: straight ahead it sits
        // at z 1.35, at 90 degrees at x 0.9 and z 0.45. The limit keeps it within the slot cut
        // into the front of the head.
        AddGreyboxSphere(Head, m_Upper, {0.9f * std::sin(yaw), 4.4f, 0.9f * std::cos(yaw) + 0.45f}, 0.5f,
                         {{1, 0.42f, 0.06f, 1}, m_Options.EyeGlow, 0.4f, 0.12f});
    }

    void AddShoulders() {
        AddCyclopsPart(LeftTorso, Part::SpikedPauldron, Placed({-3.2f, 2.75f, -0.55f}) * m_Upper, m_Paint);
        AddCyclopsPart(RightTorso, Part::ShieldPauldron, Placed({3.2f, 2.75f, -0.55f}) * m_Upper, m_Paint);
        AddShieldPlate();
    }

    /// The plate is a metre each way; the shield that the mech carries gives its size and place.
    void AddShieldPlate() {
        // The first shield that is intact as a mount and has a height is used; others are ignored.
        const auto shield = std::ranges::find_if(m_Options.Weapons, [](const WeaponMount& mount) {
            return mount.Def.Is(WeaponKind::Shield) && !mount.Destroyed && mount.ShieldSize.y > 0;
        });
        if (shield == m_Options.Weapons.end()) {
            // Without such a shield a fixed plate is mounted in the upper body's frame, so it
            // leans and turns with the torso.
            AddCyclopsPart(RightTorso, Part::ShieldPlate,
                           XMMatrixScaling(0.5f, 2.6f, 3.4f) * Placed({3.6f, 4.1f, -1.2f}) * m_Upper, kShield);
            return;
        }
        // A little larger than the plain shield that the weapon draws.
        const XMFLOAT3& half = shield->ShieldSize;
        // The shield gives half sizes, so 2.06 is twice that plus 3 percent: a half height of 1
        // becomes 2.06 instead of 2, which keeps the plain shield's faces inside the plate. Centre
        // and heading are the shield's own, so the unit scale isn't applied here.
        AddCyclopsPart(RightTorso, Part::ShieldPlate,
                       XMMatrixScaling(2.06f * half.x, 2.06f * half.y, 2.06f * half.z) *
                           HeadingFrame(shield->ShieldHeading, shield->ShieldCentre) * HeldLean(m_Mech),
                       shield->ShieldHealth > 0 ? kShield : kShield.Wrecked());
    }

    bool Carries(int section, bool (*isWanted)(const WeaponDef&)) const {
        return std::ranges::any_of(m_Options.Weapons, [&](const WeaponMount& mount) {
            return mount.Slot == section && !mount.Destroyed && isWanted(mount.Def);
        });
    }

    /// Degrees that an arm hangs down: it swings against the legs, follows the aim and drops without power.
    float ArmPitch(float side) const {
        // The phase covers half a cosine wave, and LeftNext picks which half, so the swing runs on
        // smoothly when the next step begins. It spans 8 degrees either way at a walk and 18 at a
        // run, and the side's sign sets the arms against each other.
        const float swing = std::cos(XM_PI * (m_Pose.Phase + (m_Mech.LeftNext ? 0.0f : 1.0f))) *
                            (10 * m_Pose.WalkBlend + 8) * m_Pose.WalkShare * m_Mech.GaitDirection * -side;
        // Running takes up to 60 percent off the aim: an aim of 20 degrees tilts the arm by 20
        // when standing and by 8 at a full run.
        const float aim = (1 - 0.6f * m_Pose.WalkShare * m_Pose.WalkBlend) * Limit(m_Mech.AimPitch, -15, 20);
        return swing + aim + 45 * SmoothStep(m_Mech.Slump);
    }
    /// An arm turned about its shoulder, on a body's frame.
    static XMMATRIX ArmFrame(float side, float pitch, float yaw, FXMMATRIX body) {
        const XMFLOAT3 pivot{side * 3.1f, 1.7f, -1};
        // Moving the pivot to the origin and back keeps that point fixed while the arm turns about
        // it; the body's frame must come last.
        return Placed({-pivot.x, -pivot.y, -pivot.z}) * XMMatrixRotationX(XMConvertToRadians(pitch)) *
               XMMatrixRotationY(XMConvertToRadians(yaw)) * Placed(pivot) * body;
    }

    void AddArm(int section) {
        const float side = section == LeftArm ? -1.0f : 1.0f, x = side * 3.15f;
        const float yaw = section == LeftArm ? m_Options.LeftArmYaw : m_Options.RightArmYaw;
        // An arm with a blade holds it where it strikes, however the body leans into its walk.
        const bool blade = section == LeftArm &&
                           Carries(LeftArm, [](const WeaponDef& weapon) { return weapon.Is(WeaponKind::Melee); });
        const float bladePitch = Limit(m_Mech.AimPitch, -25, 25);
        // The upper body's frame already contains the walk's lean, so a blade arm subtracts it to
        // stay at its aim. Other arms keep the lean and swing freely.
        const XMMATRIX arm = ArmFrame(side, blade ? bladePitch - m_Pose.WalkLean : ArmPitch(side), yaw, m_Upper);

        // The hand is where its weapon wants it; the elbow hangs.
        const XMFLOAT3 shoulder{x, 1.85f, -0.6f}, hand{x, blade ? 1.7f : 0.75f, 3.15f};
        // Shoulder and hand are 3.75 units apart with a blade and 3.91 without, less than the 4.1
        // of two bones of 2.05, so the elbow stays slightly bent. The direction makes it bend
        // downwards.
        const XMFLOAT3 elbow = BendJoint(shoulder, hand, 2.05f, {0, -1, 0});
        AddGreyboxSphere(section, arm, shoulder, 1.35f, kJoint);
        AddAlong(section, Part::UpperArm, arm, shoulder, elbow, m_Paint);
        AddCyclopsPart(section, Part::JointRoll, Placed(elbow) * arm, kJoint);
        AddAlong(section, Part::Forearm, arm, elbow, hand, m_Paint);
        AddCyclopsPart(section, Part::Fist, Placed(hand) * arm, kJoint);
        // The axe gets a frame without the torso's lean, breath or slump, built from heading,
        // position and HeldLean. Hung on the arm's own frame, its head would drift with the body.
        if (blade)
            AddAxe(ArmFrame(side, bladePitch, yaw,
                            m_Scale * XMMatrixTranslation(0, m_Pose.Base, 0) *
                                HeadingFrame(m_Mech.TorsoHeading, m_Mech.Position) * HeldLean(m_Mech)));
        if (section == RightArm && Carries(RightArm, [](const WeaponDef& weapon) { return weapon.IsGun(); }))
            AddGun(arm);
    }
    /// A part whose length is its z axis, halfway between two joints of an arm.
    void AddAlong(int section, Part id, FXMMATRIX arm, const XMFLOAT3& from, const XMFLOAT3& to,
                  const BodySurface& surface) {
        // Positive pitch tips the z axis down, hence from.y - to.y: a hand one unit below and one
        // ahead of the elbow gives 45 degrees. Both joints must share x, since a sideways offset
        // is ignored.
        const float pitch = XMConvertToDegrees(std::atan2(from.y - to.y, to.z - from.z));
        AddCyclopsPart(section, id, Placed({from.x, (from.y + to.y) / 2, (from.z + to.z) / 2}, pitch) * arm, surface);
    }

    void AddGun(FXMMATRIX arm) {
        AddCyclopsPart(RightArm, Part::MachineGun, Placed({3.15f, 1.2f, 3.55f}) * arm, kGun);
        AddCyclopsPart(RightArm, Part::Drum, Placed({3.6f, 1.15f, 3.35f}) * arm, kFrame);
    }

    /// The head of the axe, at the end of the shaft that the weapon draws. Its edge leads the stroke.
    void AddAxe(FXMMATRIX shaft) {
        // AddArm calls this after Carries has found a melee weapon on the left arm, so the search
        // succeeds and its result can be dereferenced unchecked. Keep that condition if the call
        // moves.
        const auto axe = std::ranges::find_if(m_Options.Weapons, [](const WeaponMount& mount) {
            return mount.Slot == LeftArm && mount.Def.Is(WeaponKind::Melee);
        });
        // Reach is in metres and is divided by the unit to match the scaled frame. A reach of 6
        // units puts the head at 4.25; anything below 4.5 counts as 4.5 and gives 2.75.
        const float end = std::max(4.5f, axe->Def.Reach / m_Pose.Unit) - 1 - 0.75f;
        // The blade tapers towards positive x, so on the left arm its edge faces the middle of the
        // body, with the back piece on the other side of the shaft.
        AddCyclopsPart(LeftArm, Part::AxeBlade, Placed({-3.1f + 0.75f, 1.7f, end}) * shaft, kHotBlade);
        AddCyclopsPart(LeftArm, Part::AxeBack, Placed({-3.1f - 0.3f, 1.7f, end}) * shaft, kJoint);
    }

    const MechState& m_Mech;
    GreyboxParts& m_Parts;
    const BodyDrawOptions& m_Options;
    BodyDamage m_Damage;
    CyclopsPose m_Pose;
    BodySurface m_Paint;
    XMMATRIX m_Scale;
    XMMATRIX m_Upper, m_Pelvis; ///< In units, about the base of the upper body and the hip.
};

} // namespace

void BuildCyclopsGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    CyclopsBody(mech, parts, options).AddAll();
}
