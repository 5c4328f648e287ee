/*
 * Runs a demo without a player: one clock steers the mech and picks the camera shot from a
 * timetable. MakeInput() advances the clock and settles the running shot, and MakeShot() only
 * reads them, so the input must be made first in each frame. Both look at an AttractView, which
 * keeps the nearest enemy offered to it. StateHash folds a mech's pose and speed into one number,
 * in which any order of adding counts.
 */
#include "Menus/AttractDemo.h"

#include "Mech/MechState.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

using DirectX::XMFLOAT3;

namespace {

enum class ShotKind : std::uint8_t { Chase, Ahead, Side, OverEnemy, OverMech, Low, Crane };

struct ShotPlan {
    float Start;
    ShotKind Kind;
    float Side;
    std::string_view Name;
};
// Starts are seconds on the driver's clock and must ascend from 0, since the lookup is a binary
// search. A shot lasts until the next start, the last one without end. An array size above the
// number of rows would append zeroed rows and break the order.
constexpr std::array<ShotPlan, 11> kShots{{{0, ShotKind::Ahead, 1, "ahead"},
                                           {6.5f, ShotKind::Side, -1, "side"},
                                           {13, ShotKind::Chase, 1, "chase"},
                                           {20, ShotKind::OverEnemy, 1, "over the enemy"},
                                           {26, ShotKind::Low, 1, "low"},
                                           {33, ShotKind::Crane, -1, "crane"},
                                           {40, ShotKind::Chase, 1, "chase"},
                                           {48, ShotKind::Side, 1, "side"},
                                           {55, ShotKind::OverMech, 1, "over the mech"},
                                           {62, ShotKind::Low, -1, "low"},
                                           {69, ShotKind::Crane, 1, "crane"}}};

constexpr float kAimShare = 0.72f, kEyeShare = 0.92f; // of the mech's height

/// What the shots are laid out by.
struct Stage {
    explicit Stage(const MechState& mech)
        : Feet(mech.Position),
          Height(mech.CurrentHeight()),
          Heading(mech.LegHeading),
          Aim{Feet.x, Feet.y + kAimShare * Height, Feet.z},
          Forward(ForwardOf(Heading)),
          Right(RightOf(Heading)) {}

    /// Metres ahead and to the right of the mech, at a height above its feet.
    XMFLOAT3 At(float ahead, float right, float height) const {
        return {Feet.x + Forward.X * ahead + Right.X * right, Feet.y + height,
                Feet.z + Forward.Z * ahead + Right.Z * right};
    }
    /// On a circle about the mech, at an angle from its heading.
    XMFLOAT3 Around(float angle, float radius, float height) const {
        const GroundVector way = ForwardOf(Heading + angle);
        return {Feet.x + radius * way.X, Feet.y + height, Feet.z + radius * way.Z};
    }

    // Aim is computed from Feet and Height, so these must stay declared before it.
    XMFLOAT3 Feet;
    float Height, Heading;
    XMFLOAT3 Aim;
    GroundVector Forward, Right;
};

/// From behind one of two, with the other in the picture.
void LookPast(AttractShot& shot, const Stage& stage, const XMFLOAT3& near, const XMFLOAT3& far, float behind,
              float side, float seconds) {
    const GroundVector line{far.x - near.x, far.z - near.z};
    // At least 1, so that two mechs on one spot don't divide by zero.
    const float length = std::max(1.0f, line.Length());
    const GroundVector way = line * (1 / length);
    // Seen along the line, a side of 1 is 7 m to the right. The height follows the mech in both
    // uses, even when the camera stands behind the enemy.
    shot.Position = {near.x - behind * way.X + 7 * side * way.Z, stage.Aim.y + 6 + 0.25f * seconds,
                     near.z - behind * way.Z - 7 * side * way.X};
    shot.Target = far;
    // Narrows with distance to keep about 26 m above and below the target in the picture: 18 m
    // behind and 300 m apart give about 9.4 degrees. Closer up, 40 is the limit.
    shot.Fov = std::clamp(2 * std::atan(26 / (behind + length)) * kDegreesPerRadian, 6.0f, 40.0f);
}

} // namespace

Engine::Camera AttractShot::MakeCamera() const {
    Engine::Camera camera;
    camera.FovY = Fov * kRadiansPerDegree;
    camera.NearZ = 0.3f;
    camera.FarZ = 2500;
    camera.LookAt(Position, Target);
    return camera;
}

void StateHash::Add(float value) {
    // Works on the exact bits, so even 0 and -0 differ.
    Value = (Value ^ std::bit_cast<std::uint32_t>(value)) * 0x100000001b3;
}

void StateHash::Add(const MechState& mech) {
    for (const float value : {mech.Position.x, mech.Position.y, mech.Position.z, mech.LegHeading, mech.TorsoHeading,
                              mech.SightHeading, mech.AimPitch, mech.Speed})
        Add(value);
}

std::string_view AttractShotName(int index) {
    return kShots[static_cast<std::size_t>(std::clamp(index, 0, static_cast<int>(kShots.size()) - 1))].Name;
}

// Needs Mech to be set first: without it each distance counts as 0, and no later position can be
// nearer than one already taken.
void AttractView::ConsiderEnemy(const XMFLOAT3& position) {
    const float distance = Mech ? std::hypot(position.x - Mech->Position.x, position.z - Mech->Position.z) : 0;
    if (!(distance < m_Distance)) return;
    m_Distance = distance;
    Enemy = position;
}

AttractInput AttractDemoDriver::MakeInput(float dt, const AttractView& view) {
    constexpr float kAimRate = 45, kOnTarget = 2.5f, kCycle = 4, kFlank = 35;
    AttractInput result;
    const float t = Clock;
    Clock += dt;
    // Finds the first shot that is still to come; the one before it is running. At 13 s that is
    // the one at 20, so the shot at 13 has just begun.
    const auto next = std::ranges::upper_bound(kShots, Clock, {}, &ShotPlan::Start);
    const int shot = std::max(0, static_cast<int>(next - kShots.begin()) - 1);
    Cut = shot != ShotIndex;
    ShotIndex = shot;
    // Without a mech the clock and the shots still run on.
    if (!view.Mech) return result;

    const MechState& mech = *view.Mech;
    MechInput& input = result.Input;
    const bool flanking = t >= 40 && t < 60, walking = t < 14 || flanking;
    // Each brace begins 1.5 s after the walking ends, and the throttle waits until 41.5 s so that
    // the brace can be left first.
    const bool bracing = (t >= 15.5f && t < 40) || t >= 61.5f;
    if (walking && !(flanking && t < 41.5f)) result.Throttle = 2.0f / 3;
    // The input is a toggle, so it is given once per change, and Braced remembers what was asked
    // for, not the mech's stance. Bracing waits until the mech has nearly stopped; leaving
    // doesn't.
    if (bracing != Braced && (!bracing || std::abs(mech.Speed) < 0.3f)) {
        input.BraceToggle = true;
        Braced = bracing;
    }

    float bearing = mech.LegHeading, elevation = 0;
    if (view.Enemy) {
        const float dx = view.Enemy->x - mech.Position.x, dz = view.Enemy->z - mech.Position.z;
        const float eye = mech.Position.y + kEyeShare * mech.CurrentHeight();
        bearing = std::atan2(dx, dz) * kDegreesPerRadian;
        // Positive is downwards: an enemy 10 m below the eye at 100 m gives about 5.7 degrees.
        elevation = std::atan2(eye - view.Enemy->y, std::max(1.0f, std::hypot(dx, dz))) * kDegreesPerRadian;
    }
    // The aim turns at 45 degrees per second at most, 0.75 in a frame of 1/60 s, and goes the
    // short way round.
    const float step = kAimRate * dt, offSight = Wrap180(bearing - mech.SightHeading);
    input.AimYawDelta = std::clamp(offSight, -step, step);
    input.AimPitchDelta = std::clamp(elevation - mech.AimPitch, -step, step);
    // Full turn from 20 degrees off, less below: 10 degrees give 0.5. When flanking, the legs head
    // 35 degrees beside the enemy while the sight stays on it.
    if (walking && view.Enemy)
        input.TurnAxis = std::clamp(Wrap180(bearing + (flanking ? kFlank : 0) - mech.LegHeading) / 20, -1.0f, 1.0f);

    FireCycle = std::fmod(FireCycle + dt, kCycle);
    const bool isSteady = mech.Stance != MechStance::Bracing && mech.Stance != MechStance::LeavingBrace;
    // The sight must be on the enemy and the torso must have caught up with the sight.
    if (view.Enemy && isSteady && std::abs(offSight) < kOnTarget &&
        std::abs(Wrap180(mech.SightHeading - mech.TorsoHeading)) < kOnTarget) {
        result.Primary = t >= 3;
        // In each 4 s cycle the secondary weapons may fire for the first 2.5 s.
        result.Secondary = t >= 6 && FireCycle < 2.5f && view.Heat < 70;
    }
    return result;
}

AttractShot AttractDemoDriver::MakeShot(const AttractView& view) const {
    AttractShot shot;
    shot.Index = std::max(ShotIndex, 0);
    shot.Cut = Cut;
    if (!view.Mech) return shot;

    const ShotPlan& plan = kShots[static_cast<std::size_t>(shot.Index)];
    const Stage stage(*view.Mech);
    const float side = plan.Side, s = Clock - plan.Start;
    const float aimHeight = stage.Aim.y - stage.Feet.y;
    // Without an enemy, the shots over a shoulder use a point 300 m ahead.
    const XMFLOAT3 enemy = view.Enemy.value_or(stage.At(300, 0, aimHeight));
    switch (plan.Kind) {
    case ShotKind::Chase:
        // Position, target and field of view keep their defaults here; the flag tells the caller
        // to use the chase camera.
        shot.ChaseCamera = shot.ShowHud = true;
        break;
    case ShotKind::Ahead:
        // Laid out from where the mech is now, so the camera travels with it; over the shot's 6.5
        // s it closes from 42 m to 34.2 m.
        shot.Position = stage.At(42 - 1.2f * s, 14 * side, 3);
        shot.Target = stage.At(4, 0, aimHeight);
        shot.Fov = 42;
        break;
    case ShotKind::Side:
        shot.Position = stage.At(10 - 1.5f * s, 30 * side, 0.45f * stage.Height);
        shot.Target = stage.Aim;
        shot.Fov = 45;
        break;
    case ShotKind::Low:
        shot.Position = stage.Around(side * (40 + 4 * s), 16, 1.6f);
        shot.Target = {stage.Aim.x, stage.Aim.y + 0.15f * stage.Height, stage.Aim.z};
        shot.Fov = 55;
        break;
    case ShotKind::Crane: {
        // The climb ends after 7 s, at a radius of 70 m and a height of 34 m, but the circling
        // goes on, which keeps the endless last shot moving.
        const float rise = std::min(1.0f, s / 7);
        shot.Position = stage.Around(side * (150 + 5 * s), 55 + 15 * rise, 8 + 26 * rise);
        shot.Target = stage.At(20, 0, aimHeight);
        shot.Fov = 50;
        break;
    }
    case ShotKind::OverEnemy:
        LookPast(shot, stage, enemy, stage.Aim, 22, side, s);
        break;
    case ShotKind::OverMech:
        LookPast(shot, stage, stage.Aim, enemy, 18, side, s);
        break;
    }
    // Measured from the mech's feet, not from the ground under the camera.
    shot.Position.y = std::max(shot.Position.y, stage.Feet.y + 1);
    return shot;
}
