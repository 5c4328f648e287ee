/*
 * Holds the adjustable numbers of the Kyrell control models as plain records of floats, one record
 * per subject. KyrellTuning derives from the drive group and contains the other four, so a drive
 * number is tuning.WalkShare and a lock number tuning.Lock.LockConeDegrees. One flat JSON object
 * serves all five groups, so a key must be unique across them and not just within its group. Start
 * from the Defaults of a variant before reading a profile, since a missing key leaves its number
 * alone. The panel's sliders point into the record that they were made from, which must therefore
 * outlive them.
 */
#pragma once

#include "Controls/ControlModel.h"

#include "Core/Json.h"

#include <string>
#include <vector>

// Every number of the Kyrell control models, named by its key in a profile's flat "tuning" object. The tables in
// KyrellTuning.cpp hold the label, range and format of each. Switches are on from 0.5.

/// Lock-on, weapons, melee, magazines, armour and shield rules.
struct KyrellLockTuning {
    // Every field is a float, switches and counts too, because a TuningRow reaches its number
    // through a pointer to a float member. A new field needs a row in the table as well, or it is
    // compared but neither read nor written.
    float LockConeDegrees = 3;
    float KfScaleRanges = 0;
    float KfScaleRangeMeters = 300;
    float LockBreakSeconds = 1;
    float LockHoldOutOfCoverage = 1.5f;
    float KillBreakSeconds = 2;
    float LeadIndicator = 0;
    float CircleLockSpread = 3;
    float CircleShrinkSeconds = 1.5f;
    float CircleRunSpread = 2;
    float CircleStandingFactor = 0.75f;
    float FireOnlyWhenLocked = 1;
    float AimAssistDegrees = 5;
    float AimAssistSlowdown = 0;
    float AutoMeleeExtraMeters = 3;
    float LungeSeconds = 0.3f;
    float LungeMeters = 4;
    float MeleeStrikeSeconds = 0.25f;
    float MeleeRecoverySeconds = 0.8f;
    float RecoveryDamageMultiplier = 1.5f;
    float CannonRounds = 5;
    float CannonMagazines = 6;
    float CannonReloadSeconds = 4;
    float CannonManualReloadSeconds = 5;
    float CannonLastReloadSeconds = 8;
    float AutocannonRounds = 100;
    float AutocannonMagazines = 6;
    float AutocannonReloadSeconds = 3;
    float MissileRounds = 6;
    float MissileMagazines = 10;
    float NoManualReloadWhileLocked = 0;
    float RearArmorShare = 0.25f;
    float UndetectedDamageMultiplier = 2;
    float ShieldAutoBlock = 1;
    float ShieldBlockArcDegrees = 90;
    // An arc 90 degrees wide around a centre of -45 runs from -90 to 0, so the default lies wholly
    // to one side of zero.
    float ShieldBlockCenterDegrees = -45;

    // KyrellLockTuning{} has the initialisers above whatever the variant; ask here for the numbers
    // that belong to one.
    static KyrellLockTuning Defaults(int variant);
    // Takes the list by reference so that several groups can gather their keys in one.
    static void Keys(std::vector<std::string>& keys);
    // Compares the floats exactly, so a number that was changed and only nearly brought back
    // counts as different. Being defaulted, it takes in new fields by itself.
    bool operator==(const KyrellLockTuning&) const = default;
};

/// The player's squad and the order radial.
struct KyrellWingmenTuning {
    // Within the whole tuning the group and this number share a name: tuning.Wingmen is the
    // record, tuning.Wingmen.Wingmen the count.
    float Wingmen = 2;
    float FormationMeters = 30;
    float FormationAngleDegrees = 45;
    float FormationRepathSeconds = 2;
    float FormationSlackMeters = 6;
    float MatchPace = 1;
    float ScatterMeters = 40;
    float RetreatMeters = 100;
    float SpreadMeters = 12;
    float CoverMeters = 18;
    float EngageMeters = 300;
    float AttackRangeMeters = 250;
    float ReturnSeconds = 6;
    float ReturnFireSeconds = 5;
    float UseCover = 1;
    float AdvanceCode = 0;
    float FireAtWill = 1;
    float FriendlyFire = 1;
    float RadialTapSeconds = 0.25f;
    float RadialDeadZone = 0.5f;
    float RadialMouseDegrees = 4;

    static void Keys(std::vector<std::string>& keys);
    bool operator==(const KyrellWingmenTuning&) const = default;
};

/// The briefing map, the mission timer and the score sheet.
struct KyrellBriefingTuning {
    float Briefing = 1;
    float MissionMinutes = 15;
    float MaxOperationPoints = 8;
    float GridMeters = 20;
    float RouteArriveMeters = 8;
    float ScoreKillBlue = 300;
    float ScoreKillYellow = 200;
    float ScoreKillRed = 100;
    float ScorePilotKill = 200;
    // Losses are negative numbers, while kills and bonuses are positive; a profile has to keep the
    // sign.
    float ScoreWingmanLost = -500;
    float ScoreLeaderLost = -1000;
    float ScoreUndetected = 2000;
    float ScoreNoLoss = 1000;
    float ScoreObjective = 3000;
    // The ranks fall from S to D and need to stay in that order. By the defaults, undetected, no
    // loss and objective add up to 2000 + 1000 + 3000 = 6000, exactly the number of RankA.
    float RankS = 8000;
    float RankA = 6000;
    float RankB = 4000;
    float RankC = 2000;
    float RankD = 0;

    static void Keys(std::vector<std::string>& keys);
    bool operator==(const KyrellBriefingTuning&) const = default;
};

/// Radar, thermal and sonar, jamming and the support items.
struct KyrellSensorTuning {
    float RadarRangeMeters = 800;
    float RadarHalvorneLoss = 2.5f;
    float HalvorneNoiseScale = 10;
    float ThermalRangeMeters = 350;
    float ThermalBlockHeight = 6;
    float ThermalDim = 0.2f;
    float ThermalColdHeat = 10;
    float ThermalStoppedShare = 0.05f;
    float SonarRangeMeters = 1500;
    float SonarMovingShare = 0.3333f;
    float SonarFiredSeconds = 4;
    float SonarRunFactor = 0.5f;
    float SensitivityLow = 0.7f;
    float SensitivityHigh = 1.3f;
    float IdentifyMeters = 300;
    float FeedIdentifySeconds = 1;
    float HalvorneDensity = 0;
    float AiSensor = 1;
    float BoosterRangeBonus = 0.3f;
    float BoosterSeconds = 60;
    float BoosterCount = 1;
    float PodRangeMeters = 400;
    float PodSeconds = 30;
    float PodCount = 1;
    float SmokeRadiusMeters = 30;
    float SmokeSeconds = 20;
    float SmokeCount = 2;

    static void Keys(std::vector<std::string>& keys);
    bool operator==(const KyrellSensorTuning&) const = default;
};

/// How the mech drives. Shares are of the class's top speed or of the walk; heats of the 0..100 bar.
struct KyrellDriveTuning {
    float WalkShare = 0.5f;
    float StrafeShare = 0.6f;
    float BackstepShare = 0.4f;
    float AccelToWalkSeconds = 2;
    float BrakeFraction = 0.6f;
    float StickDeadZone = 0.1f;
    float DiagonalMode = 0;
    float RunDetectability = 2;
    float TurnFactor = 1;
    float FollowDeadband = 3;
    float MouseSensitivity = 1;
    float PadSensitivity = 1;
    float AimPitchUp = 15;
    // The downward limit is a positive number like the upward one, not a negative angle.
    float AimPitchDown = 20;
    float HopDistance = 8;
    float HopSeconds = 0.5f;
    float BalanceSeconds = 0.3f;
    float RecoverySeconds = 0.6f;
    float HopCooldownSeconds = 3;
    float HopHeat = 10;
    float HopInvulnerable = 0;
    float HopShake = 0.4f;
    float LandingStiffnessMax = 2;
    float LandingStiffnessHeight = 4;
    // 8 in 0.5 s is a mean of 16 per second, the same number as BoostTopSpeed; changing one of the
    // three ends that match.
    float DashDistance = 8;
    float DashSeconds = 0.5f;
    float DashSideShare = 0.75f;
    float DashBackShare = 1;
    float DoubleTapSeconds = 0.3f;
    // The costs below are measured against this capacity: a full 100 covers two dashes of 50, or
    // two side dashes of 40 with 20 left over, while three backsteps of 35 would need 105.
    float ThrusterCapacity = 100;
    float ThrusterBackstepCost = 35;
    float ThrusterSideDashCost = 40;
    float ThrusterDashCost = 50;
    float ThrusterRecoveryRate = 25;
    float ThrusterRecoveryDelay = 1;
    float ThrusterEmptyLockout = 3;
    float BoostIgnitionSeconds = 0.12f;
    float BoostTopSpeed = 16;
    float BoostAccel = 45;
    float BoostSteerDegrees = 180;
    float BoostGlideSeconds = 0.3f;
    float BoostMinBurn = 0.15f;
    float BoostFixedBurn = 0.4f;
    float BoostRecoveryBase = 0.15f;
    float BoostRecoveryPerSecond = 0.3f;
    float RunHandoff = 1;
    float RunHandoffDegrees = 30;
    float RunHandoffWalk = 0;
    float BoostHeatRate = 4;
    float BoostHeatGrowth = 0.8f;
    float BoostBurnRecovery = 1.5f;
    float BoostIgnitionHeat = 1.5f;
    float BoostSputterHeat = 85;
    float BoostSputterThrust = 0.6f;
    float JumpIgnitionSeconds = 0.15f;
    float JumpKickSpeed = 4;
    float JumpThrust = 5;
    float JumpMaxBurnSeconds = 1;
    float Gravity = 9.81f;
    float AirControl = 0.3f;
    float AirControlCoast = 0.1f;
    float LandingBurnDescent = 2.5f;
    float LandRecoveryBase = 0.2f;
    float LandRecoveryPerMps = 0.06f;
    float LandRecoverySoftSpeed = 3;
    float LandRecoveryMax = 1.2f;
    float LandOverheatFactor = 2;
    float StepOutWindow = 0.25f;
    float StepOutHeat = 4;
    float BashWindowSeconds = 0.15f;
    float ShoulderSide = 1;

    static void Keys(std::vector<std::string>& keys);
    bool operator==(const KyrellDriveTuning&) const = default;
};

// Inherits the drive group instead of holding it, so a KyrellTuning can be passed wherever a
// KyrellDriveTuning is wanted. The drive's 71 numbers and the 36, 21, 19 and 27 of the groups make
// up the 174 keys; a new field changes that count.
struct KyrellTuning : KyrellDriveTuning {
    KyrellLockTuning Lock;
    KyrellWingmenTuning Wingmen;
    KyrellBriefingTuning Briefing;
    KyrellSensorTuning Sensors;

    /// Variant 0 is the faithful scheme, 1 the modernised one.
    static KyrellTuning Defaults(int variant);
    bool operator==(const KyrellTuning&) const = default;
};

/// Takes the numbers that the object holds; the others keep their values.
void ReadKyrellTuning(const Engine::JsonValue& object, KyrellTuning& tuning);
// A profile with a single lock number leaves the other 35 as they were, so the record must hold
// its defaults before this is called.
void ReadKyrellLockTuning(const Engine::JsonValue& object, KyrellLockTuning& tuning);
void ReadKyrellWingmenTuning(const Engine::JsonValue& object, KyrellWingmenTuning& tuning);
void ReadKyrellBriefingTuning(const Engine::JsonValue& object, KyrellBriefingTuning& tuning);
void ReadKyrellSensorTuning(const Engine::JsonValue& object, KyrellSensorTuning& tuning);

// Writes into an object that the caller made, so the groups' numbers can stand side by side in it.
void WriteKyrellTuning(Engine::JsonValue& object, const KyrellTuning& tuning);
void WriteKyrellLockTuning(Engine::JsonValue& object, const KyrellLockTuning& tuning);
void WriteKyrellWingmenTuning(Engine::JsonValue& object, const KyrellWingmenTuning& tuning);
void WriteKyrellBriefingTuning(Engine::JsonValue& object, const KyrellBriefingTuning& tuning);
void WriteKyrellSensorTuning(Engine::JsonValue& object, const KyrellSensorTuning& tuning);

/// All 174 keys, the drive's first.
std::vector<std::string> KyrellTuningKeys();

/// The panel's rows for a variant, pointing into the tuning.
std::vector<TuningSlider> KyrellTuningSliders(KyrellTuning& tuning, int variant);
// The sliders hold the addresses of the live numbers, so the record must stay where it is for as
// long as the list is used; the defaults are only read.
void AddKyrellLockSliders(std::vector<TuningSlider>& sliders, KyrellLockTuning& live, const KyrellLockTuning& defaults);
void AddKyrellWingmenSliders(std::vector<TuningSlider>& sliders, KyrellWingmenTuning& live,
                             const KyrellWingmenTuning& defaults);
void AddKyrellBriefingSliders(std::vector<TuningSlider>& sliders, KyrellBriefingTuning& live,
                              const KyrellBriefingTuning& defaults);
void AddKyrellSensorSliders(std::vector<TuningSlider>& sliders, KyrellSensorTuning& live,
                            const KyrellSensorTuning& defaults);
