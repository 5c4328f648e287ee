/*
 * Checks how sensors find and identify contacts, and how support items change that. The first half
 * builds a contact and a sensor head for each case and asks Sense, SensorRange or
 * SensorLineOfSight, with nothing carried over between cases. The second half, entered through
 * CheckSupportItems, works on one SensorState whose items, timers and settings carry over from
 * step to step. Its order therefore matters: each Tick lets one effect run out before the next is
 * measured.
 */
#include "Checks/KyrellMissionFixtures.h"
#include "Checks/TargetingFixtures.h"

#include "Combat/Sensors.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

namespace {

const KyrellSensorTuning kTuning;

SensorContact At(float distance) {
    // A shot this long ago lies far outside the 4 s in which sonar hears one, so the contact
    // counts as silent unless a check sets the field.
    return {.Id = 50, .Distance = distance, .SecondsSinceShot = 1e9f};
}

bool IsSensed(const SensorContact& contact, const SensorHead& head) {
    return Sense(contact, head, kTuning).Detected;
}

// Takes the mode apart from the head, so a check can ask for the range of a sensor that isn't the
// active one, as CheckSteps does for radar on a thermal head.
bool HasRange(const SensorHead& head, int mode, float range) {
    return IsNear(SensorRange(mode, head, kTuning), range);
}
bool HasRange(const SensorHead& head, float range) {
    return HasRange(head, head.Mode, range);
}

// kRadar sets no field at all, so the checks made with it also pin radar as the mode of a default
// head.
const SensorHead kOff{.Mode = SensorMode::Off}, kRadar, kThermal{.Mode = SensorMode::Thermal},
    kSonar{.Mode = SensorMode::Sonar};

void CheckRadar(Checker& checker) {
    CheckReport(checker, "the ranges: radar 800, thermal 350, sonar 1,500, off 0",
                HasRange(kRadar, 800) && HasRange(kThermal, 350) && HasRange(kSonar, 1500) && HasRange(kOff, 0));
    // 700 m is inside the 800 m range, so only the flag can be what hides this contact.
    SensorContact hidden = At(700);
    hidden.HiddenFromRadar = true;
    CheckReport(checker, "radar: a contact at 700 m is sensed, at 900 m not, and not through the World layer",
                IsSensed(At(700), kRadar) && Sense(At(700), kRadar, kTuning).Mode == SensorMode::Radar &&
                    !IsSensed(At(900), kRadar) && !IsSensed(hidden, kRadar));
    // Halvorne at 0.2 leaves 400 of 800 m and at 0.4 leaves none. The contact at 300 m would be
    // sensed in clear air, so its loss comes from the density alone. The noise is 0.2 x 10 = 2 m.
    const SensorHead thin{.HalvorneDensity = 0.2f}, thick{.HalvorneDensity = 0.4f};
    CheckReport(checker,
                "radar under Halvorne: 20% halves it (400 m), 40% blinds it (0), and the HSD noise is density x 10 m",
                HasRange(thin, 400) && HasRange(thick, 0) && IsNear(HalvorneNoise(0.2f, kTuning), 2, 0.0001f) &&
                    !IsSensed(At(300), thick));
}

void CheckThermalAndSonar(Checker& checker) {
    // The first three stand at 300 m, inside the thermal range of 350, so that heat, cover and
    // movement decide. The last is the hottest of them but stands at 400 m, so only the distance
    // can rule it out.
    SensorContact warm = At(300), walled = At(300), moving = At(300), far = At(400);
    warm.Heat = walled.Heat = 30;
    // A fence hides a contact from radar only, while a building also sets ThermalBlocked. That one
    // flag is the whole difference between warm and walled.
    warm.HiddenFromRadar = walled.HiddenFromRadar = walled.ThermalBlocked = true;
    moving.SpeedShare = 0.2f;
    far.Heat = 50;
    CheckReport(checker,
                "thermal: sees a warm contact through a fence, not through a building, misses a stopped cold one, sees "
                "a moving one, not past 350 m",
                IsSensed(warm, kThermal) && !IsSensed(walled, kThermal) && !IsSensed(At(300), kThermal) &&
                    IsSensed(moving, kThermal) && !IsSensed(far, kThermal));
    CheckReport(checker, "thermal is immune to Halvorne (350 m at 40%)",
                HasRange({.Mode = SensorMode::Thermal, .HalvorneDensity = 0.4f}, 350));

    // The contact is at 1,200 m and hidden from radar and thermal alike, so only sonar can report
    // it. That distance is inside 1,500 m but outside the 750 m left while running, so a contact
    // at half speed is heard by a standing mech and lost by a running one. A speed share of 0.2 is
    // below the third that sonar needs, which leaves the shot to decide: 3 s ago counts, 5 s ago
    // doesn't.
    const auto heard = [](float speed, float sinceShot, bool running = false) {
        SensorContact contact = At(1200);
        contact.HiddenFromRadar = contact.ThermalBlocked = true;
        contact.SpeedShare = speed;
        contact.SecondsSinceShot = sinceShot;
        return IsSensed(contact, {.Mode = SensorMode::Sonar, .Running = running});
    };
    CheckReport(checker,
                "sonar: through buildings, only a contact moving above 1/3 top speed or that fired within 4 s, halved "
                "to 750 m while you run",
                !heard(0, 1e9f) && heard(0.5f, 1e9f) && !heard(0.2f, 1e9f) && heard(0.2f, 3) && !heard(0.2f, 5) &&
                    HasRange({.Mode = SensorMode::Sonar, .Running = true}, 750) && !heard(0.5f, 5, true));
}

void CheckSteps(Checker& checker) {
    // The booster multiplies the range by 1.3: 800 becomes 1,040 on radar and 350 becomes 455 on
    // thermal. The warm head is also asked for its radar range, which has to stay at 800 because
    // radar isn't its active mode.
    const SensorHead boosted{.BoosterSeconds = 10}, warm{.Mode = SensorMode::Thermal, .BoosterSeconds = 10};
    CheckReport(
        checker,
        "the sensitivity steps: x0.7 (560 m) and x1.3 (1,040 m) on radar; the booster +30% on the active sensor "
        "only (1,040 m radar; thermal boosted leaves radar 800)",
        HasRange({.Sensitivity = Sensitivity::Low}, 560) && HasRange({.Sensitivity = Sensitivity::High}, 1040) &&
            HasRange(boosted, 1040) && HasRange(warm, SensorMode::Radar, 800) && HasRange(warm, 455));
    SensorHead jammed;
    // Jamming is held per mode. The contact tested below is only 100 m away, so no shortage of
    // range could explain a miss.
    jammed.JamSeconds[SensorMode::Radar] = 5;
    CheckReport(checker, "a jammed radar has no range and senses nothing",
                HasRange(jammed, 0) && !IsSensed(At(100), jammed));

    // With the sensor off and 1,200 m between them, sight is the only thing that can detect this
    // contact. The two radar contacts at 500 and 250 m lie on either side of the 300 m
    // identification limit.
    SensorContact seen = At(1200);
    seen.Visible = true;
    const SensorResult far = Sense(At(500), kRadar, kTuning), near = Sense(At(250), kRadar, kTuning);
    const SensorResult plain = Sense(seen, kOff, kTuning);
    CheckReport(checker,
                "an unknown contact (sensed, no identity) until within 300 m; a visible one is identified whatever its "
                "range, without a sensor",
                far.Detected && !far.Identified && near.Detected && near.Identified && plain.Detected &&
                    plain.SeenDirectly && plain.Identified && plain.Mode == SensorMode::Off);

    std::vector<int> modes{SensorMode::Off}, steps{Sensitivity::Low};
    // Each press starts from the result of the last, and there is one press for each entry of the
    // cycle, so the list must end on the value it began with: four presses for the modes, three
    // for the steps.
    for (int press = 0; press < 4; ++press) modes.push_back(NextSensorMode(modes.back()));
    for (int press = 0; press < 3; ++press) steps.push_back(NextSensitivity(steps.back()));
    using namespace SensorMode;
    CheckReport(
        checker,
        "the modes cycle Off -> Radar -> Thermal -> Sonar -> Off and the steps Low -> Normal -> High -> Low; the "
        "AI runs radar by default",
        modes == std::vector{Off, Radar, Thermal, Sonar, Off} &&
            steps == std::vector{Sensitivity::Low, Sensitivity::Normal, Sensitivity::High, Sensitivity::Low} &&
            AiSensorMode(kTuning) == Radar);
}

void CheckSightLines(Checker& checker) {
    // Both ends of the line are 1 m up, and the box stands halfway at z 49 to 51. A 1.2 m fence
    // therefore does cross the line, and only its height under ThermalBlockHeight lets thermal
    // through. A height of 0 builds nothing and leaves the world empty.
    const auto look = [](float height) {
        Engine::CollisionWorld world;
        const Aabb box{{-10, 0, 49}, {10, height, 51}};
        if (height > 0) BuildBoxColliders(world, {&box, 1});
        return SensorLineOfSight(&world, {0, 1, 0}, {0, 1, 100}, kTuning.ThermalBlockHeight);
    };
    const SensorSight fence = look(1.2f), building = look(13.5f), open = look(0);
    // Without a world there is nothing to hit, so the result has to match open ground.
    const SensorSight nowhere = SensorLineOfSight(nullptr, {0, 1, 0}, {0, 1, 100}, kTuning.ThermalBlockHeight);
    CheckReport(checker,
                "a 1.2 m fence between blocks the World layer (radar) but isn't tall (thermal sees through); a 13.5 m "
                "building blocks both; nothing between blocks neither",
                fence.AnythingHit && !fence.Blocked && building.AnythingHit && building.Blocked && !open.AnythingHit &&
                    !open.Blocked && !nowhere.AnythingHit && !nowhere.Blocked);
}

// ---- Support items -------------------------------------------------------------------------------------------------

constexpr DirectX::XMFLOAT3 kPlace{100, 0, 100};

// UseSupportItem takes no item argument, so the selection has to be set first, and it stays set
// afterwards. The result is false when none of that item is left.
bool UseItem(SensorState& sensors, int item) {
    sensors.SelectedItem = item;
    return sensors.UseSupportItem(kPlace, SensorMode::Radar, kTuning);
}

void CheckSmokedLock(Checker& checker) {
    const KyrellLockTuning tuning;
    LockRig rig(DefaultLoadout(), {MakeLockContact(50, 300, 0, "ENEMY")});
    rig.Step(tuning);
    const bool taken = rig.State.HasTarget();
    rig.Contact().InSmoke = true;
    int frames = 0;
    // The cap of 600 frames (10 s) ends the loop if the lock never breaks, and the HasTarget test
    // below then fails. The time may be off by about two frames.
    for (; rig.State.HasTarget() && frames < 600; ++frames) rig.Step(tuning);
    CheckReport(
        checker,
        fmt::format("a locked contact that walks into smoke loses the lock after lockBreakSeconds ({} frames of "
                    "{:.0f})",
                    frames, tuning.LockBreakSeconds * 60),
        taken && !rig.State.HasTarget() &&
            IsNear(static_cast<float>(frames) / 60, tuning.LockBreakSeconds, 1 / 30.0f + 0.0001f));
}

void CheckPod(Checker& checker, SensorState& sensors) {
    const bool laid = UseItem(sensors, SupportItem::Pod);
    // Builds the sensor head of an enemy at the given x from the player's suite. The pod lies at x
    // 100 on the same z, so x 400 is 300 m away and x 600 is 500 m.
    const auto jam = [&](float x) { return MakePilotSensing(sensors, {x, 0, 100}, kTuning); };
    const SensorHead near = jam(400), far = jam(600);
    CheckReport(checker,
                "the pod: an enemy 300 m from it has its radar jammed (30 s left, no range), one 500 m away hasn't",
                laid && IsNear(near.JamSeconds[SensorMode::Radar], 30) && HasRange(near, 0) &&
                    !(far.JamSeconds[SensorMode::Radar] > 0) && HasRange(far, 800));
    // Outlasts the 30 s jam. The suite began with a single pod, so the second attempt must be
    // refused.
    sensors.Tick(31, false);
    CheckReport(checker, "the jam is gone after 30 s, and a second pod isn't there to lay",
                !(jam(400).JamSeconds[SensorMode::Radar] > 0) && !UseItem(sensors, SupportItem::Pod));
}

} // namespace

void CheckMissionSensors(Checker& checker) {
    CheckRadar(checker);
    CheckThermalAndSonar(checker);
    CheckSteps(checker);
    CheckSightLines(checker);
}

void CheckSupportItems(Checker& checker) {
    SensorState sensors;
    sensors.Reset(0, kTuning);
    CheckReport(checker, "a new suite: radar, normal, smoke selected, 1 booster, 1 pod, 2 smoke",
                sensors.Mode == SensorMode::Radar && sensors.SelectedItem == SupportItem::Smoke &&
                    sensors.ItemsLeft == std::array{1, 1, 2});
    // The cloud is centred on kPlace (100, 0, 100), so x 125 is 25 m from the centre and x 135 is
    // 35 m. The first line runs through the centre; the second passes 100 m to the side.
    const bool smoked = UseItem(sensors, SupportItem::Smoke);
    CheckReport(
        checker, "smoke: a 30 m cloud is laid (1 left), covers 25 m out and not 35 m, and a line through it is smoked",
        smoked && sensors.ItemsLeft[SupportItem::Smoke] == 1 && sensors.InSmoke({125, 0, 100}) &&
            !sensors.InSmoke({135, 0, 100}) && SmokeBlocksLine({100, 0, 0}, {100, 0, 200}, sensors.SmokeClouds) &&
            !SmokeBlocksLine({200, 0, 0}, {200, 0, 200}, sensors.SmokeClouds));
    // One second more than the cloud lasts, which also clears the air before the pod and the
    // booster are tried.
    sensors.Tick(21, false);
    CheckReport(checker, "the cloud is gone after 20 s", !sensors.InSmoke(kPlace) && sensors.SmokeClouds.empty());
    CheckSmokedLock(checker);
    CheckPod(checker, sensors);

    const bool boosted = UseItem(sensors, SupportItem::Booster);
    CheckReport(checker, "the booster: radar 1,040 m for 60 s, then 800 again",
                boosted && IsNear(sensors.BoosterSeconds, 60) && HasRange(sensors, 1040));
    sensors.Tick(61, false);
    CheckReport(checker, "...and 800 again after 60 s", HasRange(sensors, 800));
    // The booster must have run out by now: 455 m is thermal's 350 x 1.3 from the high sensitivity
    // alone. The modes step on from the suite's starting values, radar and normal.
    sensors.Mode = NextSensorMode(sensors.Mode);
    sensors.Sensitivity = NextSensitivity(sensors.Sensitivity);
    CheckReport(checker, "CycleSensors steps the mode (thermal) and the hold the sensitivity (high: 455 m)",
                sensors.Mode == SensorMode::Thermal && sensors.Sensitivity == Sensitivity::High &&
                    HasRange(sensors, 455));
}
