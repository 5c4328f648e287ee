#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"

#include "Core/Paths.h"
#include "Mech/Loadout.h"
#include "Menus/HangarPreviewMech.h"
#include "Menus/MenuNames.h"

#include <algorithm>
#include <chrono>
#include <cmath>

using namespace Engine;

namespace {

std::vector<WeaponMount> LoadoutOf(const MechClass& mechClass, std::string_view variant = {}) {
    return LoadLoadout(mechClass.Name, variant).value_or(DefaultLoadout());
}

// ---- Catalogues ----

/// The motions of one class, to be asked about.
struct Catalogue {
    Catalogue(std::span<const MechClass> classes, std::string_view name, std::string_view variant = {}) {
        const auto mechClass = std::ranges::find(classes, name, &MechClass::Name);
        if (mechClass != classes.end()) Motions = MotionCatalogue(*mechClass, LoadoutOf(*mechClass, variant));
    }

    bool Has(std::string_view id) const { return FindMotion(Motions, id) >= 0; }
    bool Says(std::string_view label) const {
        return std::ranges::any_of(Motions,
                                   [&](const Motion& motion) { return motion.Name.find(label) != std::string::npos; });
    }

    std::vector<Motion> Motions;
};

void CheckCatalogues(Checker& checker, std::span<const MechClass> classes) {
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

/// What was seen while a motion played.
struct Effects {
    float Speed = 0, Crouch = 0, Arm = 0, Hatch = 0, Slump = 0, Jolt = 0, Barrel = 0;
    bool Flew = false, Landed = false;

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
        Landed |= Flew && !mech.Airborne;
        Flew |= mech.Airborne;
    }
};

/// Plays every motion and keeps a tally of what went wrong.
class MotionTrial {
public:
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
    double Seconds = 0;

private:
    void Play(HangarPreviewMech& preview, int index, const MechClass& mechClass) {
        using Clock = std::chrono::steady_clock;
        preview.SelectMotion(index);
        preview.Loop = false;
        const Motion motion = preview.Motions[static_cast<std::size_t>(index)];
        const std::string name = fmt::format("{} {}", mechClass.Name, motion.Id);
        const int steps = static_cast<int>(std::ceil(motion.Seconds / kPlayStep)) + 1;
        Effects effects;
        bool broken = false, drifted = false;
        for (int step = 0; step < steps; ++step) {
            const Clock::time_point begin = Clock::now();
            preview.Step(kPlayStep);
            Seconds += std::chrono::duration<double>(Clock::now() - begin).count();
            ++Steps;
            if (preview.MotionIndex != index || preview.Time == 0) break; // over: Idle has begun
            effects.Look(preview);
            const MechState& mech = preview.Mech();
            broken |= !std::isfinite(mech.Position.x + mech.Position.y + mech.Position.z + mech.LegHeading +
                                     mech.TorsoHeading + mech.SightHeading + mech.AimPitch + mech.Speed);
            drifted |= DrawnOffset(preview) > 1;
        }
        ++Motions;
        if (broken) {
            ++Broken;
            LastBroken = ": " + name;
        }
        Drifted += drifted;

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

    /// How far the mech's middle is drawn from the disc's.
    static float DrawnOffset(const HangarPreviewMech& preview) {
        DirectX::XMFLOAT3 feet;
        DirectX::XMStoreFloat3(&feet, DirectX::XMVector3Transform(DirectX::XMLoadFloat3(&preview.Mech().Position),
                                                                  preview.TurntableTransform(30, 0)));
        return std::hypot(feet.x, feet.z);
    }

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
            return (weapon.RecoilDegrees <= 0 || effects.Jolt > 0) &&
                   (weapon.SpinUpSeconds <= 0 || effects.Barrel > 90);
        }
        case MotionKind::Grip: {
            const float middle = DirectMotion(motion, preview.Mech().Class, 1.4f, 1.5f).Grip;
            return middle > 0.99f;
        }
        default:
            return true;
        }
    }
};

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
    const double milliseconds = trial.Seconds * 1000 / static_cast<double>(std::max<std::int64_t>(trial.Steps, 1));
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
    while (preview.MotionIndex != 0 && frames < 6000) {
        preview.Advance(kPlayStep);
        ++frames;
    }
    preview.Speed = 1;
    return frames;
}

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
    const bool held = preview.Time == time && preview.Mech().Position == place;
    preview.Paused = false;
    for (int frame = 0; frame < 60 * 6; ++frame) preview.Advance(kPlayStep);
    CheckReport(checker, "pause holds the pose; Walk loops by default", held && preview.MotionIndex == walk);

    const int full = CountFrames(preview, "crouch", 1), half = CountFrames(preview, "crouch", 0.5f);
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
    int actions = 0, offKeys = 0, offPad = 0;
    std::string conflicts;
    for (const InputAction& action : input.Actions()) {
        if (action.Map != "HangarView") continue;
        ++actions;
        const auto isPad = [](const InputBinding& binding) { return binding.IsPad(); };
        offKeys += std::ranges::none_of(action.Bindings,
                                        [](const InputBinding& binding) { return binding.Type == BindingType::Key; });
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
    const auto medium = std::ranges::find(classes, "Medium", &MechClass::Name);
    if (medium != classes.end()) CheckPlayback(checker, *medium);
    CheckViewMap(checker);
    CheckReport(checker, "--menu=hangar:motions names the Motions tab", ParseHangarTab("motions") == 5);
}
