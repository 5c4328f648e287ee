/*
 * Plays scripted hits, blasts and hatch swings and checks what they do to a mech's cameras, the
 * pilot's sight and the picture. Damage to a section reaches its cameras only when the damage
 * state is updated, so a hit is followed by a step before anything is read. Most scenarios build
 * their own rig, which keeps one scenario's damage out of the next. The run first looks up the
 * classes and the main camera and stops if one is missing, since the checks dereference them.
 */
#include "Checks/ScreenChecks.h"
#include "Cockpit/CameraPicture.h"
#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"
#include "Mech/MechController.h"

#include <algorithm>
#include <array>
#include <cmath>

using DirectX::XMFLOAT3;

namespace {

// One frame at 60 a second.
constexpr float kStep = 0.016666668f;

/// A mech's health and the cameras that suffer with it.
struct CameraRig {
    // Health is reset first, because the damage state is given it as the starting point from which
    // later losses are measured. The seed makes the critical rolls repeatable.
    explicit CameraRig(const MechClass& mechClass, std::uint32_t seed = 190) : Cockpit(CockpitFor(mechClass.Name)) {
        Health.Reset(mechClass);
        Damage.Reset(Cockpit, Cameras, Health, seed);
    }
    void Step(const CameraDamageConfig& config) { Damage.Update(kStep, Cockpit, Cameras, Health, config); }
    // Goes through the front armour, so the structure may lose less than the amount, or nothing.
    void HitHead(float amount) {
        Health.ApplyDamage(MechSection::Head, MechFacing::Front, amount, DamageType::Ballistic);
    }
    // Carries damage straight to the structure, so that a single point is a structure hit without
    // the armour having to be worn down first.
    void HitHeadStructure(float amount) {
        DamageResult result;
        Health.CarryDamage(MechSection::Head, amount, result);
    }
    // Structure plus the armour of each facing. The drop in this total across a hit is what the
    // head really took, whichever layer took it.
    float HeadTotal() const {
        float total = Health.Structure[MechSection::Head];
        for (const float armour : Health.Armour[MechSection::Head]) total += armour;
        return total;
    }

    const CockpitDef& Cockpit;
    MechHealth Health;
    CameraHealth Cameras;
    CameraDamageState Damage;
};

// Null when no class has the name; otherwise the pointer is into the caller's list and lives as
// long as that does.
const MechClass* Find(std::span<const MechClass> classes, std::string_view name) {
    const auto found = std::find_if(classes.begin(), classes.end(), [&](const auto& c) { return c.Name == name; });
    return found == classes.end() ? nullptr : &*found;
}

void CheckDamage(Checker& checks, const MechClass& cyclops, const MechClass& medium, const CockpitCamera& main,
                 const CameraDamageConfig& config) {
    // A critical roll could lose the camera at a random moment. With a chance of 0 the wear can be
    // measured alone, and with 1 the critical is certain.
    CameraDamageConfig steady = config, fatal = config;
    steady.HeadCriticalChance = 0;
    fatal.HeadCriticalChance = 1;

    CameraRig rig(cyclops);
    const float full = rig.Cameras.Health(main.Id), total = rig.HeadTotal();
    rig.HitHead(10);
    rig.Step(steady);
    // The expected loss is worked out from what the head took, not from the 10 it was dealt. With
    // a share of 0.5 and 10 taken, a camera of 40 should have 35 left.
    const float taken = total - rig.HeadTotal(), left = rig.Cameras.Health(main.Id);
    CheckReport(checks,
                fmt::format("10 on the head takes {:.0f} x {:.2f} off the camera ({:.1f} of {:.0f}), still clear",
                            taken, config.DamageShare, left, full),
                std::abs(left - (full - config.DamageShare * taken)) < 0.01f &&
                    rig.Cameras.StateOf(main.Id) == CameraState::Clear);
    // Solves for the hit that leaves the camera at 59%, just under the 60% limit. With 35 of 40
    // left and a share of 0.5 that is (35 - 23.6) / 0.5 = 22.8.
    rig.HitHead((left - 0.59f * full) / config.DamageShare);
    rig.Step(steady);
    CheckReport(checks,
                fmt::format("under 60% ({:.0f}%) it's degraded, with the event", 100 * rig.Cameras.Fraction(main.Id)),
                rig.Cameras.StateOf(main.Id) == CameraState::Degraded &&
                    std::any_of(rig.Damage.Changes.begin(), rig.Damage.Changes.end(), [&](const CameraChange& change) {
                        return change.CameraId == main.Id && change.To == CameraState::Degraded;
                    }));
    CheckReport(checks, "the cameras in other sections took none of the head's damage",
                std::all_of(rig.Cockpit.Cameras.begin(), rig.Cockpit.Cameras.end(), [&](const CockpitCamera& camera) {
                    return camera.Section == MechSection::Head || rig.Cameras.Fraction(camera.Id) >= 0.999f;
                }));
    // The limit ends the loop when the camera is never lost, and the check then fails. The camera
    // may go by its own wear or with the head, so the report says whether the head still stands.
    int hits = 0;
    for (; hits < 100 && !rig.Cameras.IsLost(main); ++hits) {
        rig.HitHead(5);
        rig.Step(steady);
    }
    CheckReport(checks,
                fmt::format("more hits lose it ({} more of 5, the head {})", hits,
                            rig.Health.Structure[MechSection::Head] <= 0 ? "destroyed" : "still there"),
                rig.Cameras.IsLost(main) && AllMainCamerasLost(rig.Cockpit, rig.Cameras));

    // The same blow, one point more than the structure holds, must leave the Cyclops standing but
    // blind and destroy the Medium. The loop holds the addresses of the two parameters, so
    // comparing pointers is enough to tell which mech is expected to survive.
    for (const MechClass* mechClass : {&cyclops, &medium}) {
        CameraRig beheaded(*mechClass);
        beheaded.HitHeadStructure(beheaded.Health.Structure[MechSection::Head] + 1);
        beheaded.Step(config);
        const bool withSection = std::any_of(beheaded.Damage.Changes.begin(), beheaded.Damage.Changes.end(),
                                             [](const CameraChange& change) { return change.SectionDestroyed; });
        const bool destroyed = beheaded.Health.IsDestroyed();
        CheckReport(checks,
                    fmt::format("the {}'s head destroyed: its main camera lost ({}), the mech {}", mechClass->Name,
                                withSection ? "the section's" : "?", destroyed ? "destroyed" : "standing, blind"),
                    AllMainCamerasLost(beheaded.Cockpit, beheaded.Cameras) && withSection &&
                        destroyed == (mechClass != &cyclops));
    }

    CameraRig critical(cyclops);
    critical.HitHeadStructure(1);
    critical.Step(fatal);
    CheckReport(checks, "a certain head critical knocks the main camera out on the first structure hit",
                critical.Cameras.IsLost(main) && critical.Damage.HeadCriticals == 1);
    // Each trial needs a new rig, as a rig that has rolled once won't roll again on the next small
    // hit. The seeds run from 1000 to 1599, so the result is the same in each run. For a chance of
    // 0.25 the usual spread over 600 rolls is about 0.018, which the tolerance of 0.04 covers a
    // little more than twice.
    constexpr int kTrials = 600;
    int criticals = 0;
    for (std::uint32_t i = 0; i < kTrials; ++i) {
        CameraRig trial(cyclops, i + 1000);
        trial.HitHeadStructure(1);
        trial.Step(config);
        criticals += trial.Damage.HeadCriticals;
    }
    const float share = static_cast<float>(criticals) / kTrials;
    CheckReport(
        checks,
        fmt::format("a head structure hit is a critical {:.1f}% of the time over {} hits (the design's {:.0f}%)",
                    100 * share, kTrials, 100 * config.HeadCriticalChance),
        std::abs(share - config.HeadCriticalChance) < 0.04f);
    CameraRig burnt(cyclops), lucky(cyclops);
    // Deals damage in half points with a frame after each, as a beam does. Half a point is exact
    // in a float, so 30 points are exactly 60 frames.
    const auto burn = [](CameraRig& head, float damage, const CameraDamageConfig& numbers) {
        for (; damage > 0; damage -= 0.5f) {
            head.HitHeadStructure(0.5f);
            head.Step(numbers);
        }
    };
    burn(burnt, 30, steady);
    // Once the first hit went well, a certain critical comes only when enough has burnt.
    burn(lucky, 0.5f, steady);
    // Stops half a point short of the next roll. With a step of 10, 19 frames burn 9.5 since the
    // first roll and the camera must survive even a certain critical; the next half point makes 10
    // and must take it.
    burn(lucky, config.HeadCriticalStep - 0.5f, fatal);
    const bool spared = !lucky.Cameras.IsLost(main);
    burn(lucky, 0.5f, fatal);
    CheckReport(checks,
                "a laser's burn into the head is not a critical roll every frame (no critical at 0%, the camera "
                "still there)",
                !burnt.Cameras.IsLost(main) && spared && lucky.Cameras.IsLost(main));
}

void CheckDazzle(Checker& checks, const MechClass& cyclops, const CockpitCamera& main,
                 const CameraDamageConfig& config) {
    MechController mech;
    mech.Reset(cyclops, {}, 0);
    std::array<SectionBox, 9> boxes;
    // The lens is placed from the section boxes, so they have to be filled from the mech's pose
    // before the projection.
    mech.State().SectionBoxes(boxes);
    CameraRig rig(cyclops);
    const XMFLOAT3 lens = ProjectIntoCamera(mech.State(), main, boxes);
    // Sets the blast straight ahead of the lens along +Z, the way the mech faces, so only the
    // distance decides.
    const auto dazzle = [&](float distance) {
        return rig.Damage.DazzleCameras(mech.State(), boxes, rig.Cockpit, rig.Cameras,
                                        {lens.x, lens.y, lens.z + distance}, config);
    };
    // The far blast goes first, so the dazzle read afterwards is the near one's.
    const bool far = dazzle(config.DazzleMeters + 3), near = dazzle(0.5f * config.DazzleMeters);
    const auto left = [&] { return ActiveViewCamera(rig.Cockpit, rig.Cameras, &rig.Damage).Dazzle; };
    const float first = left();
    float seconds = 0;
    // Counts frames until the dazzle is gone, for 10 s at most. The tolerance of 0.05 s is three
    // frames.
    for (; seconds < 10 && left() > 0; seconds += kStep) rig.Step(config);
    CheckReport(
        checks,
        fmt::format("a blast {:.0f} m from the lens dazzles it (full), {:.0f} m off doesn't; it fades in {:.2f} "
                    "s (the design's {:.1f})",
                    0.5f * config.DazzleMeters, config.DazzleMeters + 3, seconds, config.DazzleSeconds),
        !far && near && first > 0.99f && std::abs(seconds - config.DazzleSeconds) <= 0.05f);
}

// Takes one set of cameras downwards, from clear to degraded to lost, and then opens the hatch
// while the main camera is still lost. The order matters, since each step builds on the health the
// one before has set.
void CheckSight(Checker& checks, const CockpitDef& cockpit, const CockpitDef& canopy, const CockpitCamera& main,
                const CameraDamageConfig& config) {
    CameraHealth cameras;
    cameras.Reset(cockpit);
    const auto sight = [&](float hatchOpen) { return SightFromCameras(cockpit, cameras, hatchOpen, config); };
    CameraSight now = sight(0);
    CheckReport(checks, "clear: the sight, the lock, the lead and the lens",
                now.Sight && now.Lock && now.Lead && now.Lens && now.LockRangeScale == 1);
    // 40% lies under the 60% limit but above zero, so the camera is degraded and not lost.
    cameras.SetHealth(main.Id, 0.4f * main.Health);
    now = sight(0);
    CheckReport(
        checks, fmt::format("degraded: the lock at {:.0f}% of its range, no lead diamond", 100 * now.LockRangeScale),
        now.Sight && now.Lock && !now.Lead && std::abs(now.LockRangeScale - config.DegradedLockRange) < 0.0001f);
    cameras.SetHealth(main.Id, 0);
    now = sight(0);
    CheckReport(checks, "lost: no sight, lock or contacts (NO SIGNAL), no lens",
                now.Blind && !now.Sight && !now.Lock && !now.Lens);
    now = sight(1);
    CheckReport(checks,
                "the hatch open: by eye, no sight or lock (the bore-sight), no lens effects, and the lost camera "
                "doesn't matter",
                now.ByEye && !now.Blind && !now.Sight && !now.Lock && !now.Lens);
    // Only the main camera was brought to zero, so the emergency one should still work. A cockpit
    // without an emergency camera leaves this false and fails.
    bool emergency = false;
    for (const CockpitCamera& camera : cockpit.Cameras)
        if (camera.Role == CameraRole::Emergency)
            emergency = !cameras.IsLost(camera) && AllMainCamerasLost(cockpit, cameras);
    CheckReport(checks, "with the main lost the emergency camera counts (switch to it with ])", emergency);

    CameraHealth glass;
    glass.Reset(canopy);
    // Even the direct views are set to zero here, so the check shows that they don't count as lost
    // whatever health is written to them.
    for (const CockpitCamera& camera : canopy.Cameras) glass.SetHealth(camera.Id, 0);
    CheckReport(checks, "the Warden's canopy glass is never blind (direct sight takes no camera damage)",
                !AllMainCamerasLost(canopy, glass));
}

void CheckPicture(Checker& checks, const CameraDamageConfig& config) {
    const auto strength = [](CameraState state, float fraction) {
        return CameraView{.State = state, .Fraction = fraction}.StaticStrength();
    };
    const float slight = strength(CameraState::Degraded, 0.59f), heavy = strength(CameraState::Degraded, 0.02f),
                lost = strength(CameraState::Lost, 0);
    // The expected numbers lie on 1 - 1.25 x the fraction left: 0.59 gives 0.2625 and 0.02 gives
    // 0.975. At the 60% limit the static would thus start at 0.25, and a lost camera has it in
    // full.
    CheckReport(
        checks,
        fmt::format("the static grows: {:.2f} just degraded, {:.2f} nearly lost, {:.0f} lost", slight, heavy, lost),
        std::abs(slight - 0.2625f) < 0.001f && std::abs(heavy - 0.975f) < 0.001f && lost == 1);

    CameraScreenEffect picture{.DamageStatic = 0.5f,
                               .FlickerMinSeconds = config.FlickerMinSeconds,
                               .FlickerMaxSeconds = config.FlickerMaxSeconds};
    // The clock is set from the frame number, not summed, so 3600 frames are one minute without
    // drift. A dropout lasting several frames counts once, at its first frame, while the dark
    // frames are counted one by one.
    int starts = 0, dark = 0;
    constexpr int kFrames = 3600;
    bool before = false;
    for (int i = 0; i < kFrames; ++i) {
        picture.Clock = static_cast<float>(i) / 60;
        const bool now = picture.DropoutActive();
        starts += now && !before;
        dark += now;
        before = now;
    }
    // Seconds in the minute per dropout: 20 starts make 3 s. With no dropout this is 0, which lies
    // below the shortest interval and fails.
    const float interval = starts ? 60.0f / static_cast<float>(starts) : 0;
    CheckReport(checks,
                fmt::format("a Degraded picture drops out every {:.1f} s on average (2-4 s), {:.1f}% of the time",
                            interval, 100.0f * static_cast<float>(dark) / kFrames),
                interval >= config.FlickerMinSeconds && interval <= config.FlickerMaxSeconds);
}

void CheckHatchTimes(Checker& checks, std::span<const MechClass> classes) {
    for (const MechClass& mechClass : classes) {
        const float design = CockpitFor(mechClass.Name).Hatch.OpenSeconds;
        MechController mech;
        mech.Reset(mechClass, {}, 0);
        HatchMotion motion;
        // Starts the hatch moving and steps it until it stops, or for 10 s. Each call goes on from
        // where the last one ended, so the first opens the hatch and the second shuts it.
        const auto swing = [&] {
            motion.Toggle();
            float seconds = 0;
            for (; seconds < 10 && motion.Moving; seconds += kStep) HatchStep(motion, kStep, mech, design);
            return seconds;
        };
        const float opening = swing();
        // Has to be read before the second swing moves the hatch back. The tolerance of 0.025 s
        // below is one and a half frames.
        const bool opened = mech.State().HatchOpen == 1;
        const float shutting = swing();
        CheckReport(checks,
                    fmt::format("the {}'s hatch opens in {:.2f} s and shuts in {:.2f} s (its {:.1f} s)", mechClass.Name,
                                opening, shutting, design),
                    opened && mech.State().HatchOpen == 0 && std::abs(opening - design) <= 0.025f &&
                        std::abs(shutting - design) <= 0.025f);
    }
}

} // namespace

int RunCameraDamageChecks(const CheckRun& run) {
    const std::span<const MechClass> classes = run.Classes;
    Checker checks{"Cameras"};
    const MechClass *cyclops = Find(classes, "Cyclops"), *medium = Find(classes, "Medium"),
                    *warden = Find(classes, "Warden");
    CheckReport(checks, "the Cyclops, the Medium and the Warden are in the roster", cyclops && medium && warden);
    if (!cyclops || !medium || !warden) return checks.Failures;

    const CockpitDef& cockpit = CockpitFor("Cyclops");
    const auto main = std::find_if(cockpit.Cameras.begin(), cockpit.Cameras.end(),
                                   [](const CockpitCamera& camera) { return camera.Role == CameraRole::Main; });
    // The iterator may be used only when this is true; the report names no camera otherwise, and
    // the run ends before it is dereferenced.
    const bool found = main != cockpit.Cameras.end();
    CheckReport(checks, fmt::format("the Cyclops's main camera ({}) sits in its head", found ? main->Name : "none"),
                found && main->Section == MechSection::Head);
    if (!found) return checks.Failures;

    const CameraDamageConfig& config = LoadCameraDamage();
    CheckReport(checks,
                fmt::format("the tuning: {:.0f}% of a section's damage, a {:.0f}% head critical, dazzle {:.0f} m for "
                            "{:.1f} s (Assets/Cockpits/CameraDamage.json)",
                            100 * config.DamageShare, 100 * config.HeadCriticalChance, config.DazzleMeters,
                            config.DazzleSeconds),
                !config.Source.empty() && config.DamageShare > 0 && config.DazzleSeconds > 0);
    CheckDamage(checks, *cyclops, *medium, *main, config);
    CheckDazzle(checks, *cyclops, *main, config);
    CheckSight(checks, cockpit, CockpitFor("Warden"), *main, config);
    CheckPicture(checks, config);
    CheckHatchTimes(checks, classes);
    CheckOpenHatch(checks, *cyclops);

    MechController mech;
    mech.Reset(*cyclops, {}, 0);
    // Poses the same mech with the hatch at the given opening and counts the parts. Only the
    // difference is checked, so parts drawn with the hatch shut don't matter.
    const auto countParts = [&](float open) {
        mech.SetHatch(open);
        GreyboxParts parts;
        HatchHullParts(mech.State(), parts, true);
        return parts.size();
    };
    const std::size_t shut = countParts(0), open = countParts(1);
    CheckReport(checks,
                fmt::format("outside, an open hatch shows: {} more parts on the hull (the opening, its rim, the door)",
                            open - shut),
                open >= shut + 6);
    CheckBlindedPilots(checks, *cyclops);
    return checks.Failures;
}
