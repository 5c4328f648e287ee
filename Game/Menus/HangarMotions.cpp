/*
 * Lists the motions that a mech can show on the turntable and turns each one into orders over
 * time. MotionCatalogue builds the list for a class and its mounts, and FindMotion finds an entry
 * by its id. MotionInput keeps no state: it gets the motion's clock before and after a step and
 * returns the orders for that step alone. Lengths in the catalogue and moments in MotionInput are
 * worked out apart but belong together, so a change to one usually needs a change to the other.
 */
#include "Menus/HangarMotions.h"

#include "Combat/PlayerLoadout.h"
#include "Mech/MechMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr const char* kMovement = "Movement";
constexpr const char* kStance = "Stance";
constexpr const char* kThrusters = "Thrusters";
constexpr const char* kWeapons = "Weapons";
constexpr const char* kSystems = "Systems";

struct Key {
    float Time, Value;
};

/// Eases from key to key.
float Sample(std::span<const Key> keys, float time) {
    // Needs at least one key, and keys in order of time. Before the first key and after the last,
    // the nearest value holds. With kGrip, 0.65 s is halfway from 0.3 to 1.0 and gives 0.5.
    if (time <= keys.front().Time) return keys.front().Value;
    for (std::size_t i = 1; i < keys.size(); ++i) {
        const Key &from = keys[i - 1], &to = keys[i];
        if (time >= to.Time) continue;
        return from.Value + (to.Value - from.Value) * SmoothStep((time - from.Time) / (to.Time - from.Time));
    }
    return keys.back().Value;
}

// This curve and the three below start and end at 0, within the length of their motions, so a
// motion that is played out leaves nothing turned or open.
constexpr Key kAim[] = {{0.2f, 0}, {1.2f, -15}, {1.6f, -15}, {3.1f, 20}, {3.5f, 20}, {4.5f, 0}};
constexpr Key kGrip[] = {{0.3f, 0}, {1.0f, 1}, {1.9f, 1}, {2.6f, 0}};
constexpr Key kHatch[] = {{0.2f, 0}, {1.2f, 1}, {2.7f, 1}, {3.7f, 0}};
constexpr Key kEye[] = {{0, 0}, {1.4f, 70}, {3.4f, -70}, {4.6f, 0}};

/// To one side, to the other and back.
struct TwistCurve {
    explicit TwistCurve(const MechClass& mechClass) {
        const float angle = std::min(mechClass.TorsoTwistRange, 90.0f);
        // The seconds from the middle to one side; crossing to the other side is twice as far and
        // gets twice the time. A range of 120 and a rate of 45 give an angle of 90 and 2 s, with
        // keys at 0.2, 2.2, 2.6, 6.6, 7, 9 and 9.3. The last time is also the motion's length.
        const float s = angle / std::max(10.0f, mechClass.TorsoTwistRate);
        Keys = {{{0.2f, 0},
                 {s + 0.2f, angle},
                 {s + 0.6f, angle},
                 {3 * s + 0.6f, -angle},
                 {3 * s + 1.0f, -angle},
                 {4 * s + 1.0f, 0},
                 {4 * s + 1.3f, 0}}};
    }

    std::array<Key, 7> Keys;
};

/// Of a quarter turn on the spot.
float QuarterTurnSeconds(const MechClass& mechClass) {
    // A rate of 30 gives 3 s. Rates below 5 count as 5, so this is 18 s at most and never divides
    // by zero.
    return 90 / std::max(5.0f, mechClass.LegTurnRate);
}

void AddWeaponMotions(std::vector<Motion>& motions, const MechClass& mechClass, std::span<const WeaponMount> mounts) {
    const std::optional<WeaponDef> claw = FindClawWeapon(mechClass, mounts);
    for (int i = 0; i < static_cast<int>(mounts.size()); ++i) {
        const WeaponDef& weapon = mounts[static_cast<std::size_t>(i)].Def;
        const auto add = [&](MotionKind kind, const char* id, const char* name, float seconds) {
            // The mount's index ends the id, so two mounts of the same weapon get ids of their
            // own, such as fire.0 and fire.1.
            motions.push_back({kind, fmt::format("{}.{}", id, i), fmt::format("{}: {}", weapon.Name, name), kWeapons,
                               seconds, false, i});
        };
        if (weapon.IsGun()) {
            // MotionInput holds the trigger from 0.2 s until 0.8 s before the end, which leaves 2
            // s of firing beyond the spin-up.
            add(MotionKind::Fire, "fire", "fire", 3 + weapon.SpinUpSeconds);
        } else if (weapon.Is(WeaponKind::Melee)) {
            // The 0.2 s are the wait before MotionInput orders the swing, and the 0.8 s a rest
            // after the recovery.
            add(MotionKind::Swing, "swing", "swing",
                weapon.WindUpSeconds + weapon.StrikeSeconds + weapon.RecoverySeconds + 0.2f + 0.8f);
            if (claw && claw->Name == weapon.Name) add(MotionKind::Grip, "grip", "grip", 3);
        } else if (weapon.Is(WeaponKind::Shield) && !weapon.Passive) {
            // With 0.5 s to raise it, the motion lasts 4.2 s: the shield goes up at 0.2, is
            // ordered down at 3.2 and has 0.5 s left after that.
            add(MotionKind::RaiseShield, "shield", "raise", 2 * weapon.RaiseSeconds + 3.2f);
        }
    }
}

} // namespace

std::vector<Motion> MotionCatalogue(const MechClass& mechClass, std::span<const WeaponMount> mounts) {
    using enum MotionKind;
    std::vector<Motion> motions{
        {Idle, "idle", "Idle", kMovement, 6, true},
        {Walk, "walk", "Walk", kMovement, 6, true},
        {Run, "run", "Run", kMovement, 6, true},
        {Reverse, "reverse", "Reverse", kMovement, 6, true},
        {Strafe, "strafe", "Strafe", kMovement, 6, true},
        {Turn, "turn", "Turn on the spot", kMovement, 2 * QuarterTurnSeconds(mechClass) + 0.9f},
        {Twist, "twist", "Torso twist", kMovement, TwistCurve(mechClass).Keys.back().Time},
        {Aim, "aim", "Aim", kMovement, 4.5f},
        {Crouch, "crouch", "Crouch", kStance, 2 * mechClass.CrouchSeconds + 0.1f + 1.2f + 0.6f},
        {Brace, "brace", "Brace", kStance, 4.8f},
        {Boost, "boost", "Boost", kThrusters, 3.5f},
    };
    if (mechClass.JumpFactor > 0) motions.push_back({Jump, "jump", "Jump", kThrusters, 6});
    motions.push_back({Hop, "hop", "Vernier hop", kThrusters, 2});
    AddWeaponMotions(motions, mechClass, mounts);
    motions.push_back({Hatch, "hatch", "Hatch", kSystems, 4.2f});
    motions.push_back({Power, "power", "Shut down and start up", kSystems, 7.5f});
    motions.push_back({Stagger, "stagger", "Stagger", kSystems, 2.5f});
    if (mechClass.Name == "Cyclops") motions.push_back({Eye, "eye", "Mono-eye sweep", kSystems, 5, true});
    return motions;
}

// Returns -1 when nothing matches. An exact id comes first, so fire.1 finds that very mount, while
// a bare "fire" finds the first mount that has such a motion.
int FindMotion(std::span<const Motion> motions, std::string_view id) {
    const auto find = [&](const auto& matches) {
        const auto found = std::ranges::find_if(motions, matches, &Motion::Id);
        return found == motions.end() ? -1 : static_cast<int>(found - motions.begin());
    };
    if (const int exact = find([&](std::string_view each) { return each == id; }); exact >= 0) return exact;
    if (id == "melee") id = "swing";
    // The dot must follow at once, so "sh" doesn't find shield.0. The length is tested first,
    // which keeps the index inside the string.
    return find([&](std::string_view each) {
        return each.size() > id.size() && each.starts_with(id) && each[id.size()] == '.';
    });
}

MotionOrders MotionInput(const Motion& motion, const MechClass& mechClass, float previous, float now) {
    MotionOrders orders;
    MechInput& input = orders.Input;
    // Leaves out the start of the step and takes in its end, so across steps that join up a moment
    // counts once, however long the steps are. A moment at 0 therefore needs a first step whose
    // previous time is below 0.
    const auto crosses = [&](float time) { return previous < time && time <= now; };
    const auto within = [&](float from, float to) { return now >= from && now < to; };
    // The aim takes changes rather than positions, so this is the curve's difference over the
    // step. The start is held at 0 because previous can be negative.
    const auto step = [&](std::span<const Key> keys) {
        return Sample(keys, now) - Sample(keys, std::max(previous, 0.0f));
    };
    const auto useThrusters = [&input](float accelRate, float brakeRate) {
        input.SpeedMode = true;
        input.AccelRate = accelRate;
        input.BrakeRate = brakeRate;
    };

    using enum MotionKind;
    switch (motion.Kind) {
    case Idle:
        break;
    case Walk:
    case Run:
    case Reverse:
        // Given in the one step that passes the start, not again in later ones.
        if (crosses(0)) orders.Throttle = motion.Kind == Walk ? 0.5f : motion.Kind == Run ? 1.0f : -1.0f;
        break;
    case Strafe:
        useThrusters(4, 6);
        input.RequestedLateral = mechClass.TopSpeed() * (now < motion.Seconds / 2 ? -0.5f : 0.5f);
        break;
    case Turn: {
        const float quarter = QuarterTurnSeconds(mechClass);
        // Turns for a quarter, rests 0.3 s and turns back. At 3 s a quarter that is 0.3 to 3.3 and
        // 3.6 to 6.6, with 0.3 s left of the 6.9 in the catalogue.
        input.TurnAxis = within(0.3f, quarter + 0.3f)                 ? 1.0f
                         : within(quarter + 0.6f, 2 * quarter + 0.6f) ? -1.0f
                                                                      : 0.0f;
        break;
    }
    case Twist:
        input.AimYawDelta = step(TwistCurve(mechClass).Keys);
        break;
    case Aim:
        input.AimPitchDelta = step(kAim);
        break;
    case Crouch:
        // The second toggle undoes the first, so the mech ends upright if it began so. With 1 s to
        // crouch they come at 0.1 and 2.3 in a motion of 3.9 s.
        input.CrouchToggle = crosses(0.1f) || crosses(mechClass.CrouchSeconds + 1.3f);
        break;
    case Brace:
        input.BraceToggle = crosses(0.1f) || crosses(3.1f);
        break;
    case Boost:
        useThrusters(2, 4);
        input.Boost = within(0.3f, 2.3f) ? 1.0f : 0.0f;
        input.BoostSpeed = mechClass.TopSpeed() * 2 * mechClass.ThrusterDistance;
        input.BoostAccel = 24;
        input.DriftDamping = 0.4f;
        break;
    case Jump: {
        useThrusters(2, 4);
        // Shakes up to 0.4 s, leaps, hovers until 1.4, falls without thrust until 2.6 and then
        // brakes with a limited sink rate to the end.
        const bool lands = within(2.6f, 6);
        input.Shake = now < 0.4f ? SmoothStep(now / 0.4f) : 0.0f;
        if (crosses(0.4f)) input.JumpSpeed = mechClass.JumpFactor * 8;
        input.HoverThrust = within(0.4f, 1.4f) ? 9.0f : lands ? 14.0f : 0.0f;
        input.HoverSinkLimit = lands ? 4.0f : 0.0f;
        break;
    }
    case Hop:
        useThrusters(2, 4);
        if (crosses(0.3f)) input.DashDistance = mechClass.ThrusterDistance * 6;
        input.DashSeconds = 0.5f;
        input.DashForward = -1;
        break;
    case Fire:
        orders.Fire = within(0.2f, motion.Seconds - 0.8f);
        break;
    case Swing:
        orders.Swing = crosses(0.2f);
        break;
    case RaiseShield:
        if (crosses(0.2f)) orders.RaiseShield = true;
        if (crosses(motion.Seconds - 1)) orders.RaiseShield = false;
        break;
    case Grip:
        // The curve's value itself and not its change as for the aim; the hatch and the eye work
        // the same way.
        orders.Grip = Sample(kGrip, now);
        break;
    case Hatch:
        orders.Hatch = Sample(kHatch, now);
        break;
    case Power:
        if (crosses(0.2f)) orders.PowerDown = true;
        if (crosses(3.5f)) orders.StartupSeconds = 2.0f;
        // Two seconds after the start-up began, which is the StartupSeconds given there; the two
        // have to change together.
        if (crosses(5.5f)) {
            orders.PowerDown = false;
            orders.StartupSeconds = 0.0f;
        }
        break;
    case Stagger:
        if (crosses(0.3f)) orders.StaggerSeconds = 1.2f;
        break;
    case Eye:
        orders.EyeYaw = Sample(kEye, now);
        break;
    }
    return orders;
}
