/*
 * Covers how targets are chosen, sensed and locked. CycleTarget and KeepTarget change a
 * TargetSelection from a list of contacts. The sensor tests work out range and detection from
 * jamming, smoke, walls and the contact's own traces, and ContactMemory adds time to that. The
 * lock tests call UpdateKyrellLock through a fixture in frames of 0.1 s, so what it holds, drops
 * or lets through depends on the frames stepped before.
 */
#include "CombatFixture.h"

#include "Combat/ContactSensing.h"
#include "Combat/KyrellWeapons.h"
#include "Combat/Targeting.h"

#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

namespace {

constexpr DirectX::XMFLOAT3 kHere{};

TEST(TargetingTest, CyclesThroughWhatLiesAhead) {
    // Only 100, 101 and 106 can be picked. 102 and 103 fall out by their flags, 104 lies about 63
    // degrees to the side and 105 is too far away at 1600. The order is thus 101, 100, 106 and
    // round again.
    const TargetContact contacts[] = {{100, {0, 0, 300}, false, true},   {101, {0, 0, 100}, false, true},
                                      {102, {10, 0, 100}, true, true},   {103, {0, 0, 50}, false, false},
                                      {104, {200, 0, 100}, false, true}, {105, {0, 0, 1600}, false, true},
                                      {106, {0, 0, 300}, false, true}};
    TargetSelection selection;
    const auto step = [&](int by) {
        CycleTarget(selection, contacts, kHere, 0, by);
        return selection.Id;
    };
    EXPECT_EQ(step(-1), 101) << "the nearest, whichever way";
    EXPECT_EQ(step(1), 100);
    EXPECT_EQ(step(1), 106) << "equally far: in the list's order";
    EXPECT_EQ(step(1), 101);
    EXPECT_EQ(step(-1), 106);
    // An empty list leaves the selection as it was and returns false.
    EXPECT_FALSE(CycleTarget(selection, {}, kHere, 0, 1));
    EXPECT_EQ(selection.Id, 106);
}

TEST(TargetingTest, KeepsATargetUntilItIsLongDeadOrFarAway) {
    TargetContact contact{100, {0, 0, 100}, true, false};
    TargetSelection selection;
    selection.Select(100);
    // The time of death adds up over the calls: 1.9 s keeps the target, 1.9 + 0.2 = 2.1 s drops
    // it.
    KeepTarget(selection, {&contact, 1}, kHere, 1.9f);
    EXPECT_EQ(selection.Id, 100);
    KeepTarget(selection, {&contact, 1}, kHere, 0.2f);
    EXPECT_EQ(selection.Id, -1);
    selection.Select(100);
    // Alive, but too far away at 1501, so it goes without the delay the dead get.
    contact = {100, {0, 0, 1501}, false, true};
    KeepTarget(selection, {&contact, 1}, kHere, 0.1f);
    EXPECT_EQ(selection.Id, -1);
}

// ---- Sensors -------------------------------------------------------------------------------------------------------

TEST(SensorTest, RangesFollowJamsNoiseAndBoosters) {
    const KyrellSensorTuning tuning;
    SensorState sensors;
    sensors.Reset(0, tuning);
    const auto radar = [&] { return SensorRange(SensorMode::Radar, sensors, tuning); };
    EXPECT_FLOAT_EQ(radar(), 800);
    // The jammed ranges fit 800 * (1 - density / 0.4): at 0.25 that is 800 * 0.375 = 300, and at
    // 0.4 nothing is left.
    sensors.HalvorneDensity = 0.25f;
    EXPECT_FLOAT_EQ(radar(), 300);
    sensors.HalvorneDensity = 0.4f;
    EXPECT_NEAR(radar(), 0, 1e-3f);
    sensors.HalvorneDensity = 0;
    sensors.SelectedItem = SupportItem::Booster;
    std::string message;
    // A fresh state has a single booster. It raises the range from 800 to 800 * 1.3 = 1040, and
    // the second call below finds none left.
    EXPECT_TRUE(sensors.UseSupportItem({}, 0, tuning, &message));
    EXPECT_EQ(message, "Sensor booster: RADAR +30% for 60 s");
    EXPECT_FLOAT_EQ(radar(), 1040);
    EXPECT_FALSE(sensors.UseSupportItem({}, 0, tuning, &message));
    EXPECT_EQ(message, "No SENSOR BOOSTER left");
    // One second past the booster's 60.
    sensors.Tick(61, false);
    EXPECT_FLOAT_EQ(radar(), 800);
}

TEST(SensorTest, EachModeMissesSomethingElse) {
    const KyrellSensorTuning tuning;
    SensorHead head;
    // Starts with nothing for the three sensors to find. Heat, a recent shot and plain sight are
    // then added one after another, and each opens another way to notice the contact.
    SensorContact contact{.Id = 1, .Distance = 300, .HiddenFromRadar = true, .SecondsSinceShot = 99};
    const auto detects = [&](int mode) {
        head.Mode = mode;
        return Sense(contact, head, tuning).Detected;
    };
    EXPECT_FALSE(detects(SensorMode::Radar));
    EXPECT_FALSE(detects(SensorMode::Thermal)) << "stopped and cold";
    EXPECT_FALSE(detects(SensorMode::Sonar)) << "slow and quiet";
    contact.Heat = 50;
    EXPECT_TRUE(detects(SensorMode::Thermal));
    contact.SecondsSinceShot = 2;
    EXPECT_TRUE(detects(SensorMode::Sonar));
    EXPECT_FALSE(detects(SensorMode::Off));
    contact.Visible = true;
    // The head is still Off from the last call, so seeing directly doesn't depend on a running
    // sensor.
    EXPECT_TRUE(Sense(contact, head, tuning).SeenDirectly);
}

TEST(SensorTest, PodsAndSmokeWorkAroundTheirPlace) {
    const KyrellSensorTuning tuning;
    SensorState sensors;
    sensors.Reset(0, tuning);
    EXPECT_TRUE(sensors.UseSupportItem({0, 0, 100}, 0, tuning));
    // About 22 away across the ground and 50 up still counts as inside the cloud.
    EXPECT_TRUE(sensors.InSmoke({20, 50, 110}));
    EXPECT_TRUE(SmokeBlocksLine({0, 0, 0}, {0, 0, 200}, sensors.SmokeClouds));
    // This line ends 40 short of the cloud's centre and stays clear of it.
    EXPECT_FALSE(SmokeBlocksLine({0, 0, 0}, {0, 0, 60}, sensors.SmokeClouds));
    sensors.SelectedItem = SupportItem::Pod;
    // A pod needs a running mode, and the refused call still leaves one for the next.
    EXPECT_FALSE(sensors.UseSupportItem({}, SensorMode::Off, tuning));
    EXPECT_TRUE(sensors.UseSupportItem({}, SensorMode::Radar, tuning));
    // The pod lies at the origin and silences mode 1 up to about 400, as 399 and 401 show from
    // either side.
    EXPECT_EQ(SensorRange(1, MakePilotSensing(sensors, {0, 0, 399}, tuning), tuning), 0);
    EXPECT_GT(SensorRange(1, MakePilotSensing(sensors, {0, 0, 401}, tuning), tuning), 0);
    sensors.Tick(31, false);
    EXPECT_TRUE(sensors.Pods.empty());
    EXPECT_TRUE(sensors.SmokeClouds.empty());
}

TEST(SensorTest, LowWallsHideFromRadarOnly) {
    Engine::CollisionWorld world;
    const Aabb walls[] = {{{-50, 0, 50}, {50, 4, 51}}, {{-50, 20, 50}, {50, 24, 51}}};
    BuildBoxColliders(world, walls);
    // Both walls rise 1 above the line that crosses them. The last argument decides whether that
    // hides anything: with 6 the wall is hit but doesn't block, with 3 it blocks. AnythingHit
    // therefore has to be read apart from Blocked.
    const SensorSight low = SensorLineOfSight(&world, {0, 3, 0}, {0, 3, 100}, 6);
    EXPECT_TRUE(low.AnythingHit);
    EXPECT_FALSE(low.Blocked);
    EXPECT_TRUE(SensorLineOfSight(&world, {0, 3, 0}, {0, 3, 100}, 3).Blocked);
    EXPECT_FALSE(SensorLineOfSight(&world, {0, 9, 0}, {0, 9, 100}, 3).AnythingHit);
    EXPECT_FALSE(SensorLineOfSight(&world, {0, 23, 0}, {0, 23, 100}, 6).Blocked) << "as low, on a roof";

    // Loose things hide somebody as walls do, mechs don't.
    const auto put = [&](float x, std::uint8_t layer) {
        // At z = 50 the line has come down from 9 to 6, which is 3 above the sphere's centre and
        // so within its radius of 4. The x values keep the spheres clear of the walls and of each
        // other.
        world.AddCollider({.Shape = Engine::CollisionShape::MakeSphere(4), .Position = {x, 3, 50}, .Layer = layer});
        return SensorLineOfSight(&world, {x, 9, 0}, {x, 3, 100}, 6);
    };
    EXPECT_TRUE(put(200, Engine::kLayerProps).Blocked);
    EXPECT_FALSE(put(300, Engine::kLayerPlayer).AnythingHit);
}

TEST(SensorTest, RemembersWhatItFound) {
    const KyrellSensorTuning tuning;
    SensorState sensors;
    sensors.Reset(0, tuning);
    ContactMemory memory;
    LockContact contact{.Id = 5, .Position = {0, 0, 200}};
    for (int i = 1; i <= 12; ++i) {
        // BeginFrame passes the time and comes before Sense. The contact is identified in the
        // tenth frame of 0.1 s, after about a second on the sensor.
        memory.BeginFrame(0.1f);
        memory.Sense(contact, {}, kHere, sensors, nullptr, tuning);
        EXPECT_EQ(contact.Unidentified, i < 10) << i;
    }
    EXPECT_TRUE(contact.OnSensor);
}

TEST(SensorTest, MarksBlinkWhileASideIsProvoked) {
    for (const bool hostile : {false, true}) {
        EXPECT_EQ(IsShownFriendly(hostile, false, 0.3, true), !hostile);
        // A provoked side changes its mark with time, friendly at 7.1 and hostile at 7.3, whatever
        // it really is. With flashes off it shows as hostile at 7.1 too.
        EXPECT_TRUE(IsShownFriendly(hostile, true, 7.1, true));
        EXPECT_FALSE(IsShownFriendly(hostile, true, 7.3, true));
        EXPECT_FALSE(IsShownFriendly(hostile, true, 7.1, false)) << "he wants no flashes";
    }
}

// ---- The Kyrell lock ----------------------------------------------------------------------------------------------

struct KyrellLockTest : testing::Test {
    KyrellLockTest() {
        Contacts.resize(3);
        // The contacts stand at x and z of (0, 200), (30, 250) and (60, 300), which is 0, about 7
        // and about 11 degrees off the z axis. The tests rely on only the first being close enough
        // to the sight to be taken unasked.
        for (std::size_t i = 0; i < Contacts.size(); ++i) {
            LockContact& contact = Contacts[i];
            contact.Id = 100 + static_cast<int>(i);
            contact.Position = {static_cast<float>(i) * 30, 0, 200 + static_cast<float>(i) * 50};
            contact.InSight = contact.Covered = contact.Lockable = true;
        }
        Mounts = {LoadMount("Cannon", 5, 1), LoadMount("Laser", 4, 2), LoadMount("TestBlade", 5, 3)};
        Input.Dt = 0.1f;
    }
    void Step(int frames = 1) {
        // Handed over anew on each call, so that what a test does to the vectors, such as clearing
        // or resizing them, reaches the lock.
        Input.Contacts = Contacts;
        Input.Mounts = Mounts;
        for (int i = 0; i < frames; ++i) UpdateKyrellLock(Lock, Input, Tuning);
    }

    std::vector<LockContact> Contacts;
    std::vector<WeaponMount> Mounts;
    KyrellLockInput Input;
    KyrellLockTuning Tuning = KyrellLockTuning::Defaults(0);
    KyrellLockState Lock;
};

TEST_F(KyrellLockTest, TakesHoldsAndLosesItsTarget) {
    Step();
    EXPECT_EQ(Lock.TargetId, 100);
    EXPECT_FLOAT_EQ(Lock.LockRange, 1200);
    EXPECT_EQ(Lock.SpreadFactor, 3);
    // The spread starts at 3 with a new lock and has settled at 1 after another 1.6 s. Standing
    // still then lowers it to 0.75.
    Step(16);
    EXPECT_EQ(Lock.SpreadFactor, 1);
    Input.StandingStill = true;
    Step();
    EXPECT_EQ(Lock.SpreadFactor, 0.75f);

    Input.SightHeading = 90; // Nothing new to lock there.
    // The hidden target is held for 0.9 s and is gone by 1.2 s.
    Contacts[0].InSight = false;
    Step(9);
    EXPECT_EQ(Lock.TargetId, 100);
    Step(3);
    EXPECT_EQ(Lock.TargetId, -1);
    Input.SightHeading = 0;
    Step();
    EXPECT_EQ(Lock.TargetId, -1) << "hidden";
}

TEST_F(KyrellLockTest, CyclesAndKeepsTheDeadForAWhile) {
    Step();
    Input.Cycle = 1;
    Step();
    EXPECT_EQ(Lock.TargetId, 101);
    // Three seconds without a request don't start the cycle over; it goes on from 101.
    Input.Cycle = 0;
    Step(30);
    Input.Cycle = 1;
    Step();
    EXPECT_EQ(Lock.TargetId, 102) << "whoever asks late goes on from there";
    Input.Cycle = -1;
    Step();
    EXPECT_EQ(Lock.TargetId, 101);
    // Cycle is still -1, so two frames step twice, to 100 and then round to 102.
    Step(2);
    EXPECT_EQ(Lock.TargetId, 102) << "wrapped round";
    Input.Cycle = 0;
    Contacts[2].Destroyed = true;
    // Dead for 1.9 s, the target is kept. By 2.1 s the lock has gone to the contact straight
    // ahead.
    Step(19);
    EXPECT_EQ(Lock.TargetId, 102);
    Step(2);
    EXPECT_EQ(Lock.TargetId, 100);
}

TEST_F(KyrellLockTest, TakesOthersThanEnemiesOnlyWhenAsked) {
    Contacts[0].Hostile = false;
    Step();
    EXPECT_FALSE(Lock.HasTarget());
    ASSERT_TRUE(Lock.Candidate && Lock.CandidateInRange) << "but he is named";
    EXPECT_EQ(Lock.Candidate->Id, 100);
    // Now about 1 degree off the sight, where 30 to the side was too far to be taken.
    Contacts[1].Position = {5, 0, 250};
    Step();
    EXPECT_EQ(Lock.TargetId, 101) << "behind a neutral one";
    // Cycling takes the neutral contact as well, and the lock then holds it without further
    // asking.
    Input.Cycle = -1;
    Step();
    EXPECT_EQ(Lock.TargetId, 100);
    Input.Cycle = 0;
    Step(30);
    EXPECT_EQ(Lock.TargetId, 100);
}

TEST_F(KyrellLockTest, GatesTheTriggers) {
    Contacts.clear();
    Input.Triggers = {.Group1 = true, .Group2 = true, .Melee = true, .Group4 = true};
    Step();
    // Groups 1 and 2 carry the cannon and the laser and wait for a lock. Melee and group 4, which
    // has no mount here, pass.
    EXPECT_EQ(Lock.Triggers, (WeaponTriggers{.Melee = true, .Group4 = true}));
    EXPECT_STREQ(Lock.HoldText, "no lock");
    Tuning.FireOnlyWhenLocked = 0;
    Step();
    EXPECT_EQ(Lock.Triggers, Input.Triggers);
}

TEST_F(KyrellLockTest, StrikesWhatIsClose) {
    Contacts.resize(1);
    // At 11 the target is near enough for the blade, so the cannon's trigger comes out as Melee.
    Contacts[0].Position = {0, 0, 11};
    Input.Triggers = {.Group1 = true};
    Step();
    EXPECT_TRUE(Lock.MeleeReady);
    EXPECT_EQ(Lock.Triggers, (WeaponTriggers{.Melee = true}));
    EXPECT_TRUE(Lock.LungeRequested);
    EXPECT_FLOAT_EQ(Lock.LungeDistance, 4) << "11 - 9 + 2";
    // Mount 2 is the blade. While it recovers no trigger is let through, not even the one still
    // held.
    Mounts[2].Phase = SwingPhase::Recovery;
    Step();
    EXPECT_EQ(Lock.DamageFactor, 1.5f);
    EXPECT_EQ(Lock.Triggers, WeaponTriggers{});

    // A blade that the pilot put on another trigger leaves him that one.
    Mounts[2].Phase = SwingPhase::Idle;
    Mounts[2].Group = 1;
    // A fresh lock, so that no lunge from the steps above lingers.
    Lock = {};
    Step();
    EXPECT_TRUE(Lock.HasTarget());
    EXPECT_EQ(Lock.Triggers, Input.Triggers);
    EXPECT_FALSE(Lock.LungeRequested);
}

TEST_F(KyrellLockTest, LeadsMovingTargets) {
    Tuning.LeadIndicator = 1;
    for (int i = 0; i < 30; ++i) {
        Contacts[0].Position.x = static_cast<float>(i) * 0.5f; // 5 m/s
        Step();
    }
    EXPECT_TRUE(Lock.LeadValid);
    // The target ends 14.5 aside and 200 ahead, about 200.5 away. At 600 a shot takes 0.33 s for
    // that, in which the target moves on by 1.67.
    EXPECT_NEAR(Lock.LeadPoint.x - Contacts[0].Position.x, 5 * 200.5f / 600, 0.02f);
}

TEST_F(KyrellLockTest, LoadsItsOwnMagazines) {
    WeaponSystem weapons;
    weapons.SetMounts({LoadMount("Cannon", 5, 1), LoadMount("MachineGun", 4, 1), LoadMount("Bazooka", 5, 2)});
    // Comes after SetMounts, since it changes the mounts in place: the cannon and the machine gun
    // get the tuning's magazines.
    ApplyKyrellWeaponRules(weapons, Tuning);
    EXPECT_EQ(weapons.Mounts[0].Loaded, 5);
    EXPECT_EQ(weapons.Mounts[0].AmmoLeft, 30);
    EXPECT_EQ(weapons.Mounts[1].Def.Magazine, 100);
    EXPECT_EQ(weapons.Mounts[2].Def.Magazine, 4) << "keeps its own";
    // With the same tuning as was just applied, there is no difference left to report.
    EXPECT_FALSE(KyrellMagazinesDiffer(weapons.Mounts, Tuning));
    EXPECT_TRUE(weapons.AutoBlock);
}

} // namespace
