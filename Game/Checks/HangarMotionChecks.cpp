/*
 * Checks which motions each class offers, how they play on a preview mech, how playback behaves
 * and which inputs drive the view. The main trial steps a preview through a motion, collects peak
 * values and drawn positions on the way, and compares them with Idle and with what that kind of
 * motion should do. It only keeps a tally while it runs. The reports for all mechs are made from
 * that tally at the end.
 */
#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"

#include "Core/Paths.h"
#include "Mech/Loadout.h"
#include "Menus/HangarPreviewMech.h"
#include "Menus/MenuNames.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace Engine;
using DirectX::XMFLOAT3;

namespace {

// When nothing is loaded, for a named variant as well, the default loadout stands in, so callers
// always get a list of mounts to work with.
std::vector<WeaponMount> LoadoutOf(const MechClass& mechClass, std::string_view variant = {}) {
    return LoadLoadout(mechClass.Name, variant).value_or(DefaultLoadout());
}

// ---- Catalogues ----

/// The motions of one class, to be asked about.
struct Catalogue {
    // An unknown class leaves the list empty. Each "has no such motion" test would then pass,
    // which is why each report on a catalogue also asks for at least one motion that must be
    // there.
    Catalogue(std::span<const MechClass> classes, std::string_view name, std::string_view variant = {}) {
        const auto mechClass = std::ranges::find(classes, name, &MechClass::Name);
        if (mechClass != classes.end()) Motions = MotionCatalogue(*mechClass, LoadoutOf(*mechClass, variant));
    }

    bool Has(std::string_view id) const { return FindMotion(Motions, id) >= 0; }
    // Looks for the label anywhere in the name, so "Cannon: fire" is also found in "Rotary Cannon:
    // fire". Use a longer label where the two must be told apart.
    bool Says(std::string_view label) const {
        return std::ranges::any_of(Motions,
                                   [&](const Motion& motion) { return motion.Name.find(label) != std::string::npos; });
    }

    std::vector<Motion> Motions;
};

void CheckCatalogues(Checker& checker, std::span<const MechClass> classes) {
    // The fourth catalogue is the Cyclops again with other mounts, as the motions depend on the
    // loadout as well as on the class.
    const Catalogue bulwark(classes, "Bulwark"), warden(classes, "Warden"), cyclops(classes, "Cyclops"),
        kyrell(classes, "Cyclops", "kyrell"), paragon(classes, "Paragon"), medium(classes, "Medium");
    CheckReport(checker,
                fmt::format("the Bulwark's motions: no Jump, the claw's grip and swing, the rotary cannon's fire ({})",
                            bulwark.Motions.size()),
                !bulwark.Has("jump") && bulwark.Has("grip") && bulwark.Has("swing") &&
                    bulwark.Says("Rotary Cannon: fire"));
    CheckReport(checker, "the Warden's motions: the stun baton's swing, the revolver cannon's fire, a jump, no grip",
                warden.Says("Stun Baton: swing") && warden.Says("Revolver Cannon: fire") && warden.Has("jump") &&
                    !warden.Has("grip"));
    CheckReport(checker,
                "the Cyclops's motions: the heat axe, the mono-eye, no shield raise (its shoulder shield is passive); "
                "its KF variant adds the bazooka and the cracker",
                cyclops.Says("Heat Axe: swing") && !cyclops.Has("shield") && cyclops.Has("eye") &&
                    kyrell.Says("Bazooka: fire") && kyrell.Says("Cracker: fire"));
    CheckReport(
        checker,
        "the Paragon's motions: the beam blade's swing, its arm shield's raise, the beam rifle's and head guns' "
        "fire",
        paragon.Says("Beam Blade: swing") && paragon.Says("Beam Rifle: fire") && paragon.Says("Head Guns: fire") &&
            paragon.Has("shield"));
    CheckReport(checker, "the Medium's motions: the cannon and the laser fire, no swing, no shield, no eye; Idle first",
                medium.Says("Cannon: fire") && medium.Says("Laser: fire") && !medium.Has("swing") &&
                    !medium.Has("shield") && !medium.Has("eye") && !medium.Motions.empty() &&
                    medium.Motions.front().Kind == MotionKind::Idle);
}

// ---- Every motion of every mech ----

/// Where the mech's parts are drawn on a turned disc.
std::vector<XMFLOAT3> DrawnPlaces(const HangarPreviewMech& preview) {
    GreyboxParts parts;
    // The disc has the same angle on each call, so a difference between two drawings comes from
    // the mech and not from the disc.
    preview.Draw(parts, 30, 0);
    std::vector<XMFLOAT3> places;
    for (const GreyboxPart& part : parts) places.push_back({part.World(3, 0), part.World(3, 1), part.World(3, 2)});
    return places;
}

/// What was seen while a motion played.
struct Effects {
    float Speed = 0, Crouch = 0, Arm = 0, Hatch = 0, Slump = 0, Jolt = 0, Barrel = 0;
    std::ptrdiff_t Shifted = 0; ///< Parts that are drawn elsewhere than at Idle.
    bool Flew = false, Landed = false;

    // Called once for each step of the motion. Angles, speed and jolt are taken without their
    // sign, so a move to either side counts.
    void Look(const HangarPreviewMech& preview) {
        const MechState& mech = preview.Mech();
        const WeaponSystem& weapons = preview.Weapons();
        Speed = std::max(Speed, std::abs(mech.Speed));
        Crouch = std::max(Crouch, mech.CrouchAmount);
        Arm = std::max(
            {Arm, std::abs(weapons.ArmAngle(MechSection::LeftArm)), std::abs(weapons.ArmAngle(MechSection::RightArm))});
        Hatch = std::max(Hatch, mech.HatchOpen);
        Slump = std::max(Slump, mech.Slump);
        Jolt = std::max(Jolt, std::abs(mech.HitJolt));
        for (const WeaponMount& mount : weapons.Mounts) Barrel = std::max(Barrel, std::abs(mount.BarrelAngle));
        // A landing counts only after a flight, so a mech that has stood on the ground from the
        // start has not landed.
        Landed |= Flew && !mech.Airborne;
        Flew |= mech.Airborne;
    }
    // Pairs the parts by index, up to the end of the shorter list, and counts those more than 5 cm
    // from their Idle place. The highest count of a single drawing is kept, not the sum: six parts
    // that stay moved through ten drawings give 6, not 60.
    void Compare(std::span<const XMFLOAT3> idle, std::span<const XMFLOAT3> places) {
        std::ptrdiff_t shifted = 0;
        for (std::size_t i = 0; i < std::min(idle.size(), places.size()); ++i)
            shifted += Length(places[i] - idle[i]) > 0.05f;
        Shifted = std::max(Shifted, shifted);
    }
};

/// Plays every motion and keeps a tally of what went wrong.
class MotionTrial {
public:
    // One preview plays all the motions in a row, so whatever a motion leaves behind is carried
    // into the next one.
    void Run(const MechClass& mechClass) {
        HangarPreviewMech preview;
        preview.SetMech(mechClass, LoadoutOf(mechClass));
        const int count = static_cast<int>(preview.Motions.size());
        for (int index = 0; index < count; ++index) Play(preview, index, mechClass);
    }

    int Motions = 0, Broken = 0, Stuck = 0, Drifted = 0;
    std::string LastBroken, LastStuck;
    bool DidAll = true;
    std::string Missed;
    std::int64_t Steps = 0;
    double Milliseconds = 0;

private:
    static constexpr int kStepsADrawing = 6;
    static constexpr int kClawParts = 6; ///< Three fingers of two segments.

    // Plays one motion to its end, then judges three things apart from each other: whether it ran
    // its length with finite numbers, whether it came back to Idle, and whether it had its effect.
    // One motion can fail in more than one tally.
    void Play(HangarPreviewMech& preview, int index, const MechClass& mechClass) {
        // Taken anew before each motion, so the comparison starts from the pose the mech really
        // has now.
        const std::vector<XMFLOAT3> idle = DrawnPlaces(preview);
        preview.SelectMotion(index);
        // A looping motion would start over and not hand over to Idle, and the loop below waits
        // for that.
        preview.Loop = false;
        const Motion motion = preview.Motions[static_cast<std::size_t>(index)];
        const std::string name = fmt::format("{} {}", mechClass.Name, motion.Id);
        // Rounded up, with one step to spare for the change to Idle: a motion of 10.4 steps gets
        // 12. The limit also stops a motion that never ends.
        const int steps = static_cast<int>(std::ceil(motion.Seconds / kPlayStep)) + 1;
        Effects effects;
        bool broken = false, drifted = false, over = false;
        int step = 0;
        while (step < steps) {
            const double begin = ThreadMilliseconds();
            preview.Advance(kPlayStep);
            // Only the advance is timed. The drawing and measuring done for the trial would spoil
            // the cost of a step.
            Milliseconds += ThreadMilliseconds() - begin;
            ++Steps;
            ++step;
            // Most motions show their end by a changed index. Idle is followed by Idle, so its
            // index stays the same and the clock back at 0 has to tell.
            over = preview.MotionIndex != index || preview.Time == 0;
            if (over) break; // Idle has begun
            effects.Look(preview);
            const MechState& mech = preview.Mech();
            // A NaN or an infinity in one term carries through the sum, so a single test covers
            // all eight values.
            broken |= !std::isfinite(mech.Position.x + mech.Position.y + mech.Position.z + mech.LegHeading +
                                     mech.TorsoHeading + mech.SightHeading + mech.AimPitch + mech.Speed);
            // Drawing is done on each sixth step only, to keep the trial quick. A motion that ends
            // before its sixth step is never compared with Idle.
            if (step % kStepsADrawing != 0) continue;
            const std::vector<XMFLOAT3> places = DrawnPlaces(preview);
            effects.Compare(idle, places);
            // The limit is 1 m more than at Idle, where the guns already pull the middle off
            // centre. The test is written as "not within" because a NaN fails any comparison and
            // so counts as drift.
            drifted |= !(DistanceFromDisc(places) <= DistanceFromDisc(idle) + 1);
        }
        ++Motions;
        // The length may be off by up to one and a half steps. A motion of 10.4 steps may end on
        // step 11, which is 0.6 off, but not on step 12, which is 1.6 off. One that ran out of
        // steps before Idle came counts as broken too.
        if (broken || !over || std::abs(static_cast<float>(step) * kPlayStep - motion.Seconds) > 1.5f * kPlayStep) {
            ++Broken;
            LastBroken = ": " + name;
        }
        Drifted += drifted;

        // One more step lets Idle act on the mech before its stance, slump and hatch are judged.
        preview.Step(kPlayStep);
        const MechState& mech = preview.Mech();
        if (preview.MotionIndex != 0 || mech.Stance != MechStance::Free || mech.Slump > 0 || mech.HatchOpen > 0) {
            ++Stuck;
            LastStuck = fmt::format(": {} didn't end at Idle", name);
        }
        if (!HasEffect(motion, preview, effects)) {
            DidAll = false;
            Missed = name;
        }
    }

    /// How far the middle of what is drawn is from the disc's. Its guns keep it off a little.
    static float DistanceFromDisc(std::span<const XMFLOAT3> places) {
        XMFLOAT3 sum{};
        for (const XMFLOAT3& place : places) sum = sum + place;
        // The height is left out, so a jump or a crouch is not drift. An empty list divides 0 by 0
        // and gives a NaN, which the caller counts as drift.
        return std::hypot(sum.x, sum.z) / static_cast<float>(places.size());
    }

    // Compares the peaks with a limit for the kind of motion. The limits lie a little below the
    // full value: a walk that should reach half speed needs only 0.45 of the top speed, so over 9
    // for a top speed of 20. A kind without a case passes untested, so a new one needs its own
    // case here.
    static bool HasEffect(const Motion& motion, const HangarPreviewMech& preview, const Effects& effects) {
        switch (motion.Kind) {
        case MotionKind::Walk:
            return effects.Speed > 0.45f * preview.Mech().Class.TopSpeed();
        case MotionKind::Crouch:
            return effects.Crouch > 0.95f;
        case MotionKind::Swing:
        case MotionKind::RaiseShield:
            return effects.Arm > 10;
        case MotionKind::Hatch:
            return effects.Hatch > 0.95f;
        case MotionKind::Power:
            return effects.Slump > 0.9f;
        case MotionKind::Jump:
            return effects.Flew && effects.Landed;
        case MotionKind::Fire: {
            const WeaponDef& weapon = preview.Mounts[static_cast<std::size_t>(motion.Mount)].Def;
            // Each part is asked only of a weapon that has the feature. A weapon with neither
            // recoil nor spin-up passes at once, while one that spins up must turn its barrels by
            // more than 90 degrees.
            return (weapon.RecoilDegrees <= 0 || effects.Jolt > 0) &&
                   (weapon.SpinUpSeconds <= 0 || effects.Barrel > 90);
        }
        case MotionKind::Grip:
            // The count must match exactly. Fewer parts mean that a finger stayed open, and more
            // mean that something besides the claw moved.
            return effects.Shifted == kClawParts;
        default:
            return true;
        }
    }
};

// Starts each motion and gives it 60 steps, so a longer one is cut short by the next selection and
// must still leave the mounts as they were. They are then compared in order with a newly loaded
// loadout, by weapon name and group. A different number of mounts fails too.
bool HasLoadoutAsGiven(const MechClass& mechClass) {
    HangarPreviewMech preview;
    preview.SetMech(mechClass, LoadoutOf(mechClass));
    for (int index = 0; index < static_cast<int>(preview.Motions.size()); ++index) {
        preview.SelectMotion(index);
        for (int step = 0; step < 60; ++step) preview.Step(kPlayStep);
    }
    return std::ranges::equal(preview.Mounts, LoadoutOf(mechClass), [](const WeaponMount& a, const WeaponMount& b) {
        return a.Def.Name == b.Def.Name && a.Group == b.Group;
    });
}

void CheckMotions(Checker& checker, std::span<const MechClass> classes) {
    MotionTrial trial;
    for (const MechClass& mechClass : classes) {
        trial.Run(mechClass);
        CheckReport(checker,
                    fmt::format("{}: the loadout as given after every motion (the preview's weapons are its own)",
                                mechClass.Name),
                    HasLoadoutAsGiven(mechClass));
    }
    CheckReport(checker,
                fmt::format("every motion on every unit runs its length with no NaN ({} motions, {} broken{})",
                            trial.Motions, trial.Broken, trial.LastBroken),
                trial.Broken == 0);
    CheckReport(checker,
                fmt::format("every motion ends back at Idle, walking, powered and the hatch shut ({} didn't{})",
                            trial.Stuck, trial.LastStuck),
                trial.Stuck == 0);
    CheckReport(
        checker,
        fmt::format("the treadmill: the drawn mech stays within 1 m of the disc's centre ({} drifted)", trial.Drifted),
        trial.Drifted == 0);
    CheckReport(
        checker,
        fmt::format("each motion does what it says: Walk reaches half speed, Crouch crouches, a swing and a "
                    "shield move the arm, the grip closes, the hatch opens, the power shuts down and starts up, "
                    "the jump flies and lands, a recoil weapon recoils, the rotary spins{}",
                    trial.Missed.empty() ? "" : fmt::format(" (not {})", trial.Missed)),
        trial.DidAll);
    // This is the average over all steps of all mechs, so a single slow step can hide in it. The
    // lower limit of 1 avoids a division by zero when nothing was played.
    const double milliseconds = trial.Milliseconds / static_cast<double>(std::max<std::int64_t>(trial.Steps, 1));
    CheckReport(checker,
                fmt::format("a motion's step costs {:.4f} ms (the 60 FPS budget: well under 1 ms)", milliseconds),
                milliseconds < 1);
}

// ---- Playback ----

/// How many frames a motion takes until Idle is back.
int CountFrames(HangarPreviewMech& preview, std::string_view id, float speed) {
    preview.Speed = speed;
    preview.SelectMotion(FindMotion(preview.Motions, id));
    int frames = 0;
    // The limit ends the count for a motion that never gives way to Idle. If both speeds ran into
    // it, 6000 would be compared with twice 6000, and the caller's check would fail.
    while (preview.MotionIndex != 0 && frames < 6000) {
        preview.Advance(kPlayStep);
        ++frames;
    }
    // The caller uses the same preview again, so the speed goes back to normal.
    preview.Speed = 1;
    return frames;
}

// Builds a new preview on each call, so the two runs that the caller compares share no state and
// must agree exactly.
DirectX::XMFLOAT3 PlaceAfter(const MechClass& mechClass, std::string_view id) {
    HangarPreviewMech preview;
    preview.SetMech(mechClass, LoadoutOf(mechClass));
    preview.SelectMotion(FindMotion(preview.Motions, id));
    for (int frame = 0; frame < 150; ++frame) preview.Advance(kPlayStep);
    return preview.Mech().Position;
}

void CheckPlayback(Checker& checker, const MechClass& medium) {
    HangarPreviewMech preview;
    preview.SetMech(medium, LoadoutOf(medium));
    const int walk = FindMotion(preview.Motions, "walk");
    preview.SelectMotion(walk);
    for (int frame = 0; frame < 60; ++frame) preview.Advance(kPlayStep);
    const float time = preview.Time;
    const DirectX::XMFLOAT3 place = preview.Mech().Position;
    preview.Paused = true;
    for (int frame = 0; frame < 60; ++frame) preview.Advance(kPlayStep);
    // Exact equality is meant here: while paused, neither the clock nor the mech may move by even
    // the smallest amount.
    const bool held = preview.Time == time && preview.Mech().Position == place;
    preview.Paused = false;
    // Looping is left as it was, unlike in the trial above. Had Walk run out in these 360 frames,
    // Idle would have taken its place and the index would differ.
    for (int frame = 0; frame < 60 * 6; ++frame) preview.Advance(kPlayStep);
    CheckReport(checker, "pause holds the pose; Walk loops by default", held && preview.MotionIndex == walk);

    const int full = CountFrames(preview, "crouch", 1), half = CountFrames(preview, "crouch", 0.5f);
    // Each run is counted in whole frames, so the ratio is not exactly 2. A motion of 10.4 frames
    // counts as 11 at full speed and, with 20.8, as 21 at half speed: one less than 22, and within
    // the 2 allowed.
    CheckReport(checker, fmt::format("0.5x takes twice as long (Crouch: {} frames at 1x, {} at 0.5x)", full, half),
                full > 0 && std::abs(half - 2 * full) <= 2);
    CheckReport(checker, "playback is deterministic (Run and Torso twist twice: the same poses)",
                PlaceAfter(medium, "run") == PlaceAfter(medium, "run") &&
                    PlaceAfter(medium, "twist") == PlaceAfter(medium, "twist"));
}

void CheckViewMap(Checker& checker) {
    InputSystem input;
    std::string error;
    const bool loaded = input.LoadBindingsFile(FindAssetPath(kBindingsFile), &error);
    // If the file does not load, both counts of faulty actions stay 0 and look good. The report
    // therefore asks for at least nine actions as well.
    int actions = 0, offKeys = 0, offPad = 0;
    std::string conflicts;
    for (const InputAction& action : input.Actions()) {
        if (action.Map != "HangarView") continue;
        ++actions;
        const auto isPad = [](const InputBinding& binding) { return binding.IsPad(); };
        offKeys += std::ranges::none_of(action.Bindings,
                                        [](const InputBinding& binding) { return binding.Type == BindingType::Key; });
        // These three actions are allowed to have no pad binding. Any other action of this map
        // without one is counted as a fault, so a new one that is for keys only has to be added
        // here.
        const bool keysOnly =
            action.Name == "HangarTurn" || action.Name == "HangarPreviousFacing" || action.Name == "HangarPlay";
        offPad += !keysOnly && std::ranges::none_of(action.Bindings, isPad);
        for (const InputBinding& binding : action.Bindings)
            for (const InputAction* other : input.FindConflicts(action, binding))
                conflicts += fmt::format(" {}/{}", other->Map, other->Name);
    }
    input.SetActiveMap("Hangar");
    Idle(input);
    CheckReport(checker,
                fmt::format("the Hangar view map: {} actions, each on a key ({} not), the view's on the pad too ({} "
                            "not), active in the Hangar context with the Menu map, no conflict{}{}",
                            actions, offKeys, offPad, conflicts.empty() ? "" : fmt::format(" ({})", conflicts),
                            error.empty() ? "" : ": " + error),
                loaded && actions >= 9 && offKeys == 0 && offPad == 0 && conflicts.empty() &&
                    input.IsMapActive("HangarView") && input.IsMapActive("Menu") && !input.IsMapActive("Mech"));
}

} // namespace

void CheckHangarMotions(Checker& checker, std::span<const MechClass> classes) {
    CheckCatalogues(checker, classes);
    CheckMotions(checker, classes);
    // The playback check needs this one class and is left out when the list does not have it. The
    // other checks run all the same.
    const auto medium = std::ranges::find(classes, "Medium", &MechClass::Name);
    if (medium != classes.end()) CheckPlayback(checker, *medium);
    CheckViewMap(checker);
    CheckReport(checker, "--menu=hangar:motions names the Motions tab", ParseHangarTab("motions") == 5);
}
