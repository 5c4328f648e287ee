/*
 * Moves a mech's hatch, judges whether a hit goes through it to the pilot, and builds the boxes
 * that show it. HatchStep stores in the mech how far the hatch is open, from 0 to 1, and the
 * judging and the building read that share back. Both take the opening's place, axes and size from
 * CockpitFrame, so the hole that is shown and the one that is judged agree.
 */
#include "Mech/Hatch.h"

#include "Mech/MechController.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <utility>

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

/// Appends boxes that stand along given axes.
struct HatchBuilder {
    GreyboxParts& Parts;
    bool Visible;

    void Add(const XMFLOAT3 (&axes)[3], const XMFLOAT3& size, const XMFLOAT3& centre, const XMFLOAT4& color,
             float emission = 0) {
        GreyboxPart& part = AddGreyboxPart(Parts);
        // The first three rows are the box's axes, each scaled by its size, and the fourth is its
        // centre.
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                part.World.m[row][column] = Engine::At(axes[row], column) * Engine::At(size, row);
        for (int column = 0; column < 3; ++column) part.World.m[3][column] = Engine::At(centre, column);
        part.World.m[3][3] = 1;
        part.Color = color;
        part.Emission = emission;
        part.Reflectivity = 0.04f;
        part.Roughness = 0.6f;
        part.VisibleToCamera = Visible;
    }
};

} // namespace

HatchEvent HatchStep(HatchMotion& motion, float dt, MechController& mech, float openSeconds) {
    // Cleared before the early return, so that a toggle is reported in one step at most. A hatch
    // that reaches its goal in that same step reports Opened or Shut instead.
    const bool toggled = std::exchange(motion.JustToggled, false);
    if (!motion.Moving) return HatchEvent::None;
    // The floor of 0.05 seconds keeps a time of zero from dividing by zero.
    const float goal = motion.WantOpen ? 1.0f : 0.0f, step = std::max(0.0f, dt) / std::max(0.05f, openSeconds);
    mech.SetHatch(MoveToward(mech.State().HatchOpen, goal, step));
    if (mech.State().HatchOpen == goal) {
        motion.Moving = false;
        return motion.WantOpen ? HatchEvent::Opened : HatchEvent::Shut;
    }
    if (!toggled) return HatchEvent::None;
    return motion.WantOpen ? HatchEvent::Opening : HatchEvent::Shutting;
}

HatchVerdict JudgeHatchHit(const Hit& hit, float damage, DamageType type, const HatchOpening& opening,
                           const CockpitHatch& hatch, float hatchOpen) {
    if (hatchOpen < hatch.MinOpen) return HatchVerdict::NotOpen;
    const XMFLOAT3 way = (hit.Blast ? hit.BlastCentre : hit.Point) - opening.Centre;
    // Forward points out of the mech, so depth is positive behind the opening and negative in
    // front of it.
    const float depth = -Engine::Dot(way, opening.Forward);
    if (hit.Blast)
        return Engine::Length(way) > hatch.BlastReach || depth > hatch.KillDepth ? HatchVerdict::BlastTooFar
                                                                                 : HatchVerdict::Kills;

    if (type != DamageType::Impact && damage < hatch.MinDamage) return HatchVerdict::TooSmall;
    // The margin comes off both edges: an opening 1.8 wide with a margin of 0.15 leaves 0.75 to
    // either side of the middle. A margin that eats up the opening lets no shot through.
    const float halfWidth = opening.Width / 2 - hatch.KillMargin, halfHeight = opening.Height / 2 - hatch.KillMargin;
    if (halfWidth <= 0 || halfHeight <= 0 || std::abs(Engine::Dot(way, opening.Right)) > halfWidth ||
        std::abs(Engine::Dot(way, opening.Up)) > halfHeight || depth > hatch.KillDepth || depth < -0.3f)
        return HatchVerdict::OutsideBox;

    const float length = Engine::Length(hit.Direction);
    // The cosine of the angle off straight in: 1 is square on, and an arc of 60 degrees asks for
    // at least 0.5. A hit without a direction gets -1, as if it came from behind.
    const float straight = length > 0.000001f ? -Engine::Dot(hit.Direction, opening.Forward) / length : -1;
    const float arc = std::clamp(hatch.KillArcDegrees, 0.0f, 180.0f);
    return straight < std::cos(arc * kRadiansPerDegree) ? HatchVerdict::OffArc : HatchVerdict::Kills;
}

bool HatchKills(const Hit& hit, float damage, DamageType type, const MechState& mech) {
    // A shut hatch is turned away first, before the frame and the cockpit are looked up.
    return mech.HatchOpen > 0 && JudgeHatchHit(hit, damage, type, CockpitFrame(mech), CockpitFor(mech.Class.Name).Hatch,
                                               mech.HatchOpen) == HatchVerdict::Kills;
}

void HatchHullParts(const MechState& mech, GreyboxParts& parts, bool visible, float armour) {
    if (!(mech.HatchOpen > 0.001f)) return;
    const float open = std::clamp(mech.HatchOpen, 0.0f, 1.0f);
    const auto [centre, right, up, forward, width, height] = CockpitFrame(mech);
    HatchBuilder builder{parts, visible};

    // The dark hole fills the armour's depth and 0.04 beyond it. The rim's boxes end at 0.07
    // beyond it, so they stand out around the hole.
    builder.Add({right, up, forward}, {width, height, 0.04f + armour}, centre + forward * (0.02f + armour / 2),
                {0.01f, 0.012f, 0.012f, 1});
    const XMFLOAT4 rim{0.35f, 0.3f, 0.18f, 1};
    const float depth = 0.06f + armour;
    const XMFLOAT3 middleOfRim = centre + forward * (0.04f + armour / 2);
    for (const float side : {-1.0f, 1.0f}) {
        // The bars above and below are wider by 0.1, twice the side bars' 0.05, which closes the
        // corners.
        builder.Add({right, up, forward}, {width + 0.1f, 0.05f, depth},
                    middleOfRim + up * (side * (height + 0.05f) / 2), rim, 0.4f * open);
        builder.Add({right, up, forward}, {0.05f, height, depth}, middleOfRim + right * (side * (width + 0.05f) / 2),
                    rim, 0.4f * open);
    }

    const XMFLOAT4 paint{0.11f, 0.12f, 0.08f, 1};
    constexpr float kThickness = 0.12f;
    const HatchHinge hinge = CockpitFor(mech.Class.Name).Hatch.Hinge;
    if (hinge == HatchHinge::UpForward)
        return builder.Add({right, up, forward}, {width, height, kThickness},
                           centre + up * (0.9f * height * open) + forward * (armour + kThickness + 0.25f * open),
                           paint);

    // The door hangs on one edge of the opening and swings out of it.
    const bool upright = hinge == HatchHinge::Bottom || hinge == HatchHinge::Top;
    // The hinge lies on the opposite side from where across times edge points: for Bottom, edge is
    // 1 and the door reaches up from the lower edge.
    const float edge = hinge == HatchHinge::Bottom || hinge == HatchHinge::Left ? 1 : -1;
    // Fully open is 100 degrees, a little past square to the hull.
    const float angle = 100 * SmoothStep(open) * kRadiansPerDegree;
    const XMFLOAT3 across = upright ? up : right;
    const XMFLOAT3 along = across * (edge * std::cos(angle)) + forward * std::sin(angle);
    const float length = upright ? height : width;
    // From the opening's centre to the hinged edge, out past the armour, then half the door's
    // length along its present direction. Shut, the two halves cancel and the door covers the
    // opening.
    const XMFLOAT3 middle =
        centre - across * (edge * length / 2) + forward * (armour + kThickness) + along * (length / 2);
    if (upright)
        builder.Add({right, along, Engine::Normalize(Engine::Cross(along, right))}, {width, height, kThickness}, middle,
                    paint);
    else
        builder.Add({along, up, Engine::Normalize(Engine::Cross(up, along))}, {width, height, kThickness}, middle,
                    paint);
}
