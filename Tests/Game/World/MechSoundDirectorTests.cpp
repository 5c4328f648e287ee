/*
 * Feeds the sound director mech states, weapons and heat, and checks which sounds it starts. Most
 * tests read the names and places of the sounds from an event log and need no sound bank; one
 * mixes real samples to measure loudness. In each step the weapons are updated before the
 * director, which takes that step's shots from them. The director compares each update with what
 * it saw before, so several tests first give it a starting state and then a change.
 */
#include "World/MechSoundDirector.h"

#include "Audio/SoundSystem.h"
#include "Combat/WeaponSystem.h"
#include "Core/Paths.h"
#include "Mech/MechHeat.h"
#include "Mech/MechState.h"

#include "Mech/MechController.h"

#include "Game/Combat/CombatFixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

TEST(MechSoundDirector, LetsShellsBeHeardThatNarrowlyMissTheListener) {
    struct Case {
        ShotRecord Shot;
        int Heard;
    };
    // The listener is at (0, 10, 0). The first shell passes 4 above him after 200 / 400 = 0.5 s,
    // the second 50 to the side, and the third starts 5 beyond him.
    const Case cases[] = {{{{-200, 14, 0}, {400, 0, 0}}, 1},  // over his head
                          {{{-200, 14, 50}, {400, 0, 0}}, 0}, // far beside him
                          {{{5, 14, 0}, {400, 0, 0}}, 0}};    // away from him
    for (const Case& passing : cases) {
        Engine::SoundSystem system(48000, 8);
        system.Spatial().SetListener({0, 10, 0}, {0, 0, 1}, {0, 1, 0});
        std::vector<SoundEventRecord> heard;
        MechSoundDirector enemy("", false);
        enemy.System = &system;
        enemy.EventLog = &heard;
        WeaponSystem weapons;
        weapons.Shots = {passing.Shot};
        enemy.Update(0.1f, MechState(), weapons, nullptr, nullptr);
        // The shot must be reported once only; from here on the director follows the shell by
        // itself.
        weapons.Shots.clear();
        EXPECT_TRUE(heard.empty()); // it is still on its way
        // One more second carries the shell 400 on, well past the listener.
        for (int i = 0; i < 10; ++i) enemy.Update(0.1f, MechState(), weapons, nullptr, nullptr);
        ASSERT_EQ(static_cast<int>(heard.size()), passing.Heard);
        // The sound is placed where the path comes nearest to the listener, which is at x = 0.
        for (const SoundEventRecord& pass : heard) EXPECT_NEAR(pass.Position.x, 0, 1);
    }
}

TEST(MechSoundDirector, AShellThatHitsIsntHeardFlyingPast) {
    // A shell covers a different distance in each frame at each rate, and the result mustn't
    // depend on that.
    for (const float frames : {25.0f, 60.0f, 144.0f}) {
        Engine::SoundSystem system(48000, 8);
        TargetMech you(7, {0, 0, 300}, 0);
        // He is 18 short of the target, so a shell that hits has already come close to him.
        system.Spatial().SetListener({0, 14, 282}, {0, 0, 1}, {0, 1, 0}); // behind him
        Shooter shooter;
        // With no heat to keep, the gun can't overheat in the middle of a burst.
        shooter.Weapons.Heat = nullptr;
        shooter.Arm(LoadMount("MachineGun", MechSection::RightArm, 1));
        std::vector<SoundEventRecord> heard;
        MechSoundDirector enemy("", false);
        enemy.System = &system;
        enemy.EventLog = &heard;
        const auto countPasses = [&](const DirectX::XMFLOAT3& aim) {
            heard.clear();
            // Two seconds at any rate: the trigger is held for the first, and the second lets the
            // last shells arrive.
            for (int i = 0; i < static_cast<int>(2 * frames); ++i) {
                ShotWorld world = shooter.World;
                world.Targets = {&you.Target, 1};
                shooter.Weapons.Update(1 / frames, shooter.Mech, nullptr, {.Group1 = i < frames}, aim, world);
                enemy.Update(1 / frames, shooter.Mech.State(), shooter.Weapons, nullptr, nullptr);
            }
            return std::ranges::count(heard, "ShellPass", &SoundEventRecord::Name);
        };
        // Aimed at the target, then 7 to its side so that the shells fly on past the listener.
        EXPECT_EQ(countPasses({0, 8, 300}), 0) << frames << " frames a second";
        EXPECT_GT(countPasses({7, 10, 300}), 2) << frames << " frames a second";
    }
}

TEST(MechSoundDirector, TellsThePilotWhenAnEmptyGunIsLoadedAgain) {
    WeaponDef gun;
    gun.Name = "Machine Gun";
    gun.Kind = WeaponKind::Shell;
    gun.Magazine = 2;
    gun.Ammo = 100;
    gun.CooldownSeconds = 0.1f;
    gun.ReloadSeconds = 1;
    WeaponSystem weapons;
    weapons.SetMounts({{.Def = gun}});
    std::vector<SoundEventRecord> heard;
    MechSoundDirector you("", true);
    you.EventLog = &heard;
    MechController mech;
    // 3 s in steps of 0.01 s. The two rounds are gone soon after the start, and the trigger is let
    // go at 0.6 s, before the reload of 1 s ends. The new magazine therefore stays full and only
    // one reload can be announced.
    for (int i = 0; i < 300; ++i) {
        WeaponTriggers triggers;
        triggers.Group1 = i < 60; // until it is empty
        weapons.Update(0.01f, mech, nullptr, triggers, {0, 10, 100}, {});
        you.Update(0.01f, mech.State(), weapons, nullptr, nullptr);
    }
    EXPECT_EQ(std::ranges::count(heard, std::string("GunReady"), &SoundEventRecord::Name), 1);
}

TEST(MechSoundDirector, EveryShotIsHeardHoweverSlowTheFrames) {
    // At 10 frames a second a frame lasts 0.1 s and may hold several shots, so one sound a frame
    // wouldn't be enough.
    for (const float frames : {10.0f, 60.0f}) {
        Shooter shooter;
        shooter.Weapons.Heat = nullptr;
        shooter.Arm(LoadMount("HeadGuns", MechSection::Head, 1));
        std::vector<SoundEventRecord> heard;
        MechSoundDirector director("", false);
        director.EventLog = &heard;
        int shots = 0;
        for (int i = 0; i < static_cast<int>(2 * frames); ++i) {
            shooter.Weapons.Update(1 / frames, shooter.Mech, nullptr, {.Group1 = true}, shooter.Aim, shooter.World);
            shots += shooter.Weapons.ShotsThisFrame;
            director.Update(1 / frames, shooter.Mech.State(), shooter.Weapons, nullptr, nullptr);
        }
        // Keeps the comparison below from passing with no shots and no sounds.
        EXPECT_GT(shots, 10);
        EXPECT_EQ(std::ranges::count_if(heard, [](const SoundEventRecord& e) { return e.Name.ends_with("Fire"); }),
                  shots)
            << frames << " frames a second";
    }
}

TEST(MechSoundDirector, HeatThatWaversAboutALimitAlarmsOnce) {
    std::vector<SoundEventRecord> heard;
    MechSoundDirector you("", true);
    you.EventLog = &heard;
    MechHeat heat;
    heat.Reset(MechState().Class);
    const auto warnings = [&] { return std::ranges::count(heard, "HeatWarning", &SoundEventRecord::Name); };
    const auto feel = [&](float degrees) {
        heat.Heat = degrees;
        you.Update(0.1f, MechState(), WeaponSystem(), &heat, nullptr);
    };
    // The heat crosses the limit ten times, but it never falls far enough below for the warning to
    // be armed again. The drop to 50 does that.
    for (int i = 0; i < 20; ++i) feel(i % 2 ? 60.5f : 59.5f);
    EXPECT_EQ(warnings(), 1);
    feel(50);
    feel(61);
    EXPECT_EQ(warnings(), 2);
}

TEST(MechSoundDirector, AHopsRoarDiesAway) {
    Engine::SoundSystem system(48000, 8);
    std::vector<std::string> errors;
    // The real bank is needed here, because the samples themselves are measured.
    ASSERT_TRUE(system.LoadBankFile(Engine::FindAssetPath("Sounds/sounds.json"), errors));
    MechSoundDirector enemy("", false);
    enemy.System = &system;
    MechState mech;
    // The director is updated just once with this, so the sound has to fade without further help.
    mech.KnockTimer = 0.5f;
    enemy.Update(0.1f, mech, WeaponSystem(), nullptr, nullptr);
    float first = 0, last = 0; // loudness of a twentieth of a second
    // 24 blocks of 2400 frames at 48000 a second make 1.2 s; the buffer holds two channels.
    for (int i = 0; i < 24; ++i) {
        std::vector<float> heard(2 * 2400);
        system.Mixer().Mix(heard.data(), 2400);
        float loudness = 0;
        for (const float sample : heard) loudness += std::abs(sample);
        if (i == 0) first = loudness;
        // Silent blocks are skipped, so a roar that was cut off while still loud would fail the
        // test.
        if (loudness > 0) last = loudness;
    }
    EXPECT_LT(last, first / 20);
}

TEST(MechSoundDirector, AMechThatBeginsAnewHasntLanded) {
    std::vector<SoundEventRecord> heard;
    MechSoundDirector enemy("", false);
    enemy.EventLog = &heard;
    // Returns the thuds logged so far, not just those of this call.
    const auto thuds = [&](int landings) {
        MechState mech;
        mech.Landings = landings;
        enemy.Update(0.1f, mech, WeaponSystem(), nullptr, nullptr);
        return std::ranges::count(heard, "GroundThud", &SoundEventRecord::Name);
    };
    // The first update only gives the director a count to compare with.
    thuds(0);
    EXPECT_EQ(thuds(1), 1);
    // The count falls back as for a fresh mech. That is no landing, but the next rise from 0 to 1
    // is one again.
    EXPECT_EQ(thuds(0), 1);
    EXPECT_EQ(thuds(1), 2);
}

TEST(MechSoundDirector, PauseInASwingDoesntSwingAgain) {
    Shooter shooter;
    shooter.Weapons.Heat = nullptr;
    shooter.Arm(LoadMount("HeatAxe", MechSection::RightArm, 3));
    std::vector<SoundEventRecord> heard;
    MechSoundDirector you("", true);
    you.EventLog = &heard;
    const auto play = [&](float seconds, bool swings) {
        for (float t = 0; t < seconds; t += 0.02f) {
            shooter.Weapons.Update(0.02f, shooter.Mech, nullptr, {.Melee = swings}, shooter.Aim, shooter.World);
            you.Update(0.02f, shooter.Mech.State(), shooter.Weapons, nullptr, nullptr);
        }
    };
    play(1, true);
    const auto swings = [&] {
        return std::ranges::count_if(heard, [](const SoundEventRecord& e) { return e.Name.ends_with("Fire"); });
    };
    ASSERT_EQ(swings(), 1);
    // This must not make the director forget the swing under way, or the next update would take it
    // for a new one.
    you.StopAll();
    // The trigger is released, so a second sound could only come from the old swing.
    play(0.5f, false);
    EXPECT_EQ(swings(), 1);
}
