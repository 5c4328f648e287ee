/*
 * Tests what a mech carries besides its drive: armour and structure, the hit log, heat with
 * shutdown and startup, and the split of reactor power. Most tests call one of these parts
 * directly and check its arithmetic. Machine wires power, heat and controller together for those
 * where one acts on another, such as heat that trips the reactor and thereby stops the legs and
 * locks the power split.
 */
#include "Mech/HitLog.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"

#include <gtest/gtest.h>

namespace {

using namespace MechSection;
constexpr float kFrame = 1.0f / 60.0f;

MechHealth FullHealth(std::string_view name = "Medium") {
    MechHealth health;
    health.Reset(StandardClass(name));
    return health;
}

/// A mech with its reactor.
struct Machine {
    explicit Machine(std::string_view name = "Medium") {
        const MechClass design = StandardClass(name);
        Mech.Reset(design, {}, 0);
        Health.Reset(design);
        Heat.Reset(design);
        Power.Reset(design);
    }

    // Power and heat come before the drive, so a shutdown already holds for the movement of the
    // same frame. One Step after the heat has been added is enough to find the mech powered down.
    void Step(bool overrideHeld = false) {
        Power.Update(Mech, Heat, kFrame);
        Heat.Update(Mech, Health, kFrame, overrideHeld);
        Mech.Update(kFrame, Input, {}, 10000);
        Seconds += kFrame;
    }

    MechController Mech;
    MechHealth Health;
    MechHeat Heat;
    MechPower Power;
    MechInput Input;
    float Seconds = 0;
};

} // namespace

TEST(MechHealth, ArmourFirstThenStructureThenInward) {
    MechHealth health = FullHealth();
    // Index 0 is the front and 2 the rear. The front's 20 go first, and the other 40 of the 60
    // reach the structure.
    health.Armour[CenterTorso][0] = 20;
    DamageResult hit = health.ApplyDamage(CenterTorso, 0, 60, DamageType::Ballistic);
    EXPECT_EQ(hit.ArmourTaken, 20);
    EXPECT_EQ(hit.StructureTaken, 40);

    health = FullHealth();
    health.Armour[CenterTorso][0] = 50;
    // The armour stops 50. The 50 that get through take 45 of structure, nine tenths, and the hit
    // brings 5 heat with it.
    hit = health.ApplyDamage(CenterTorso, 0, 100, DamageType::Energy);
    EXPECT_EQ(hit.ArmourTaken, 50);
    EXPECT_NEAR(hit.StructureTaken, 45, 0.001f);
    EXPECT_EQ(hit.ExtraHeat, 5);

    health = FullHealth();
    // An explosion spreads: 70 of the 100 hit the arm and 21 the torso beside it.
    hit = health.ApplyDamage(LeftArm, 0, 100, DamageType::Explosive);
    EXPECT_NEAR(health.Armour[LeftArm][0], 80 - 70, 0.001f);
    EXPECT_NEAR(health.Armour[LeftTorso][0], 120 - 21, 0.001f);

    // A lost arm lets everything through to the torso and on into the centre.
    health = FullHealth();
    health.Structure[LeftArm] = 0;
    // The arm takes nothing, the left torso loses its 80, and the last 20 bring the centre from
    // 100 to 80.
    health.DamageStructure(LeftArm, 100);
    EXPECT_EQ(health.Structure[LeftTorso], 0);
    EXPECT_EQ(health.Structure[CenterTorso], 80);
    EXPECT_EQ(health.ApplyDamage(None, 0, 50, DamageType::Impact).ArmourTaken, 0);
}

TEST(MechHealth, TheCockpitsSectionKills) {
    MechHealth medium = FullHealth("Medium"), cyclops = FullHealth("Cyclops");
    // Losing the head kills the Medium. The Cyclops survives that and dies with its centre torso.
    EXPECT_TRUE(medium.DamageStructure(Head, 1000).MechDestroyed);
    EXPECT_FALSE(cyclops.DamageStructure(Head, 1000).MechDestroyed);
    EXPECT_TRUE(cyclops.DamageStructure(CenterTorso, 1000).MechDestroyed);
}

TEST(MechHealth, RearShareKeepsTheDamagedFraction) {
    MechHealth health = FullHealth();
    // The rear's full 64 are 0.4 of the front's 160. At a share of 0.25 full is 40, so a
    // half-damaged rear gets 20 and the front keeps its 160.
    health.Armour[CenterTorso][2] = 32; // half
    health.RescaleArmour(0.25f);
    EXPECT_EQ(health.RearShare(), 0.25f);
    EXPECT_FLOAT_EQ(health.Armour[CenterTorso][2], 20);
    EXPECT_EQ(health.Armour[CenterTorso][0], 160);
}

TEST(MechHealth, FacingComesFromTheTorso) {
    // The first two numbers are the way the shot travels, so -z meets a mech that looks along +z
    // from the front. At -90 the torso looks along -x, and a shot toward +x hits its front.
    // Without a direction it counts as the front.
    EXPECT_EQ(FacingFromBearing(0, -1, 0), MechFacing::Front);
    EXPECT_EQ(FacingFromBearing(0, 1, 0), MechFacing::Rear);
    EXPECT_EQ(FacingFromBearing(1, 0, 0), MechFacing::Side);
    EXPECT_EQ(FacingFromBearing(1, 0, -90), MechFacing::Front);
    EXPECT_EQ(FacingFromBearing(0, 0, 45), MechFacing::Front);
}

TEST(HitLog, ABurstSharesALine) {
    HitLog log;
    HitLine line{.Weapon = "Machine Gun", .Dummy = 2, .Motion = "static", .Section = Head, .Armour = 5};
    // The rounds are 0.2 s apart and alike, so they share one line: 4 hits of 5 armour make 20.
    for (int round = 0; round < 4; ++round) log.Add(line, 0.2f * static_cast<float>(round));
    ASSERT_EQ(log.Lines.size(), 1u);
    log.Lines[0].Distance = 99.6f;
    EXPECT_EQ(FormatHitLine(log.Lines[0]),
              "Machine Gun x4 > dummy 2 (static, 100 m): Head (front), armor -20, structure -0");
    // Ten lines would be there with the burst, but eight are kept. The newest is in front, so
    // dummy 11 is the oldest one left.
    for (int dummy = 0; dummy < 9; ++dummy) {
        line.Dummy = 10 + dummy;
        log.Add(line, 1);
    }
    EXPECT_EQ(log.Lines.size(), 8u);
    EXPECT_EQ(log.Lines.back().Dummy, 11);
}

TEST(MechHeat, CapacityScalesAndFallsAreNotBooked) {
    MechHeat heat;
    MechClass design;
    // Heat is kept on a scale of 100, so half the capacity doubles what is added: 10 becomes 20. A
    // fall isn't scaled, and 5 off leaves 15. The totals by source count the 20 and ignore the
    // fall.
    design.HeatCapacity = 50;
    heat.Reset(design);
    heat.AddHeat(10, HeatSource::Boost);
    EXPECT_EQ(heat.Heat, 20);
    heat.AddHeat(-5, HeatSource::Weapons);
    EXPECT_EQ(heat.Heat, 15);
    EXPECT_EQ(heat.SourceTotal(HeatSource::Boost), 20);
    EXPECT_EQ(heat.SourceTotal(HeatSource::Weapons), 0);
    // 5.5 s are enough for the recent heat to run out of all its slots.
    for (int step = 0; step < 11; ++step) heat.StepShutdown(0.5f, 0, 1, false);
    for (const float slot : heat.Recent[HeatSource::Boost]) EXPECT_EQ(slot, 0);
    // A huge step has to return as well.
    heat.StepShutdown(1e9f, 0, 1, false);
}

TEST(MechHeat, EveryClassTripsGoesDarkAndStartsAgain) {
    for (const char* name : {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"}) {
        SCOPED_TRACE(name);
        Machine machine(name);
        machine.Mech.SetThrottle(1);
        // Far more than a mech can hold, so the first step trips it. The loop below gives up after
        // 40 s, and a mech that is still dark then fails on its startup count.
        machine.Heat.AddHeat(1000, HeatSource::Weapons);
        machine.Step();
        EXPECT_EQ(machine.Heat.Startup.Phase, StartupPhase::PoweringDown);
        EXPECT_EQ(machine.Mech.State().Stance, MechStance::PoweredDown);
        EXPECT_TRUE(machine.Mech.State().WeaponsOff);
        while (machine.Heat.Startup.Phase != StartupPhase::Running && machine.Seconds < 40) machine.Step();
        EXPECT_EQ(machine.Heat.Startup.CompletedStartups, 1);
        EXPECT_EQ(machine.Mech.State().Stance, MechStance::Free);
        // The throttle stood at 1 before the shutdown. It is cleared, so the mech doesn't walk off
        // when it wakes.
        EXPECT_EQ(machine.Mech.State().Throttle, 0);
        EXPECT_EQ(machine.Mech.State().Speed, 0);
        EXPECT_LT(machine.Mech.State().Slump, 0.5f);
        if (machine.Mech.State().Class.Name == "Medium") {
            EXPECT_NEAR(machine.Seconds, 14.5f, 1.5f);
        }
    }
}

TEST(MechHeat, TheOverrideBuysTimeWithStructure) {
    Machine machine;
    machine.Heat.AddHeat(100, HeatSource::Weapons);
    machine.Step(true);
    EXPECT_TRUE(machine.Heat.Override);
    EXPECT_TRUE(machine.Heat.IsRunning());
    while (machine.Heat.Override && machine.Seconds < 10) machine.Step(true);
    EXPECT_NEAR(machine.Heat.Heat, 90, 0.2f);
    // Running hot costs the centre torso 10 structure a second from its 100.
    EXPECT_NEAR(machine.Health.Structure[CenterTorso], 100 - machine.Seconds * 10, 1);
    EXPECT_NEAR(machine.Mech.State().TwistFactor, 0.85f, 0.001f);
}

TEST(Startup, PressesInTheWindowCompleteTheStage) {
    StartupState startup;
    startup.GoDark(false);
    ASSERT_TRUE(startup.BeginStartup(false));
    EXPECT_NEAR(startup.TotalSeconds(), 7.5f, 0.001f);
    // At 1.0 s the press is too early, since the window opens at 1.7 s. At 1.8 s it is on time and
    // completes the stage at once.
    startup.Step(1.0f, 0);
    EXPECT_EQ(startup.PressRestart(), RestartPress::Mistimed);
    EXPECT_NEAR(startup.WindowStart(), 1.7f, 0.001f);
    startup.Step(0.8f, 0);
    EXPECT_EQ(startup.PressRestart(), RestartPress::OnTime);
    EXPECT_EQ(startup.SystemsUp(), MechSystem::Reactor);
    startup.Step(10, 0);
    EXPECT_EQ(startup.SystemsUp(), MechSystem::All);
    EXPECT_EQ(startup.PressRestart(), RestartPress::NotStarting);

    startup.GoDark(true);
    // After this kind of shutdown the mech stays dark however long it waits, until a startup is
    // ordered.
    startup.Step(100, 0);
    EXPECT_EQ(startup.Phase, StartupPhase::Dark);
    startup.BeginStartup(true);
    EXPECT_NEAR(startup.TotalSeconds(), 3, 0.001f);
    // Stage 2 gets 1.5 of 2.7 parts of the 3 s, about 1.67 s.
    EXPECT_NEAR(startup.StageDuration(2), 3 * 1.5f / 2.7f, 0.001f);
}

TEST(Startup, StylesChangeTheLookAndNotTheTiming) {
    const StartupStyle& corvane = StartupStyleFor("corvane");
    EXPECT_EQ(corvane.Id, "corvane");
    EXPECT_NE(corvane.Logo, StartupStyleFor("standard").Logo);
    EXPECT_EQ(corvane.Stages.size(), 6u);
    // The addresses are compared: both names lead to the same style. An unknown name also gives
    // one lasting object, so a reference to it can be kept.
    EXPECT_EQ(&StartupStyleFor("placeholder"), &StartupStyleFor("standard"));
    EXPECT_EQ(StartupStyleFor("no-such-style").Logo, "SYSTEM START");
    EXPECT_EQ(&StartupStyleFor("no-such-style"), &StartupStyleFor("no-such-style"));
}

TEST(Startup, TextsFollowThePhase) {
    MechHeat heat;
    heat.Heat = 55;
    EXPECT_FALSE(StartupStatusText(heat, true).Active);
    heat.Startup.GoDark(false);
    EXPECT_EQ(StartupStatusText(heat, true).Detail, "heat 55 / restart below 50");
    EXPECT_EQ(StartupBannerText(heat), "DARK: COOLING");
    heat.Heat = 40;
    // One second below the limit has passed and two are left, so the wait is 3 s in all.
    heat.Startup.PhaseTimer = 1;
    EXPECT_EQ(StartupStatusText(heat, true).Detail, "heat 40: restart in 2.0 s");
    heat.Startup.BeginStartup(false);
    // 2.4 s are past the first stage and halfway through the second.
    heat.Startup.Step(2.4f, 0);
    const StartupStatus status = StartupStatusText(heat, true);
    EXPECT_EQ(status.Title, "SYSTEM START");
    ASSERT_EQ(status.Lines.size(), 6u);
    EXPECT_EQ(status.Lines[0].State, StartupStageLine::StageState::Done);
    EXPECT_NEAR(status.Lines[1].Progress, 0.5f, 0.001f);
    EXPECT_NEAR(status.WindowStart, 0.6f, 0.001f);
}

TEST(MechPower, PipsMoveAndWaitForTheReactor) {
    Machine machine;
    MechPower& power = machine.Power;
    // From two pips each, the new one is taken from the system with the most, the first on a tie:
    // {3, 1, 2}, then {4, 1, 1}. Four is the limit, so the third is refused.
    EXPECT_TRUE(power.AddPip(PowerSystem::Weapons));
    EXPECT_EQ(power.Requested, (PowerSplit{3, 1, 2}));
    EXPECT_TRUE(power.AddPip(PowerSystem::Weapons));
    EXPECT_EQ(power.Requested, (PowerSplit{4, 1, 1}));
    EXPECT_FALSE(power.AddPip(PowerSystem::Weapons));
    // These add up to 7, and there are 6 pips.
    EXPECT_FALSE(power.Request({3, 3, 1}));
    EXPECT_FALSE(power.Request({4, 1, 1})) << "already asked for";

    machine.Heat.AddHeat(1000, HeatSource::Weapons);
    machine.Step();
    for (int frame = 0; frame < 120; ++frame) machine.Step();
    // The requested split hasn't taken effect, because the reactor went down before the pips had
    // moved.
    EXPECT_EQ(power.Split, (PowerSplit{2, 2, 2}));
    EXPECT_FALSE(power.Request({1, 4, 1})) << "locked";

    const PowerEffect run = PowerFactors({0, 4, 2}, MechClass{});
    EXPECT_NEAR(run.Damage, 0.7f, 0.001f);
    EXPECT_NEAR(run.Speed, 1.2f, 0.001f);
    MechClass weakLegs;
    weakLegs.PowerSpeedDown = 0.6f;
    // Two pips short at 0.6 each would give 1 - 1.2 = -0.2, so the speed stops at its floor of
    // 0.05.
    EXPECT_EQ(PowerFactors({4, 0, 2}, weakLegs).Speed, 0.05f);
}
