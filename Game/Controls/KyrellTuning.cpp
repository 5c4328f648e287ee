/*
 * Holds the settings of the Kyrell controls as five tables, for drive, lock, wingmen, briefing and
 * sensors, and passes them to shared table helpers. A row ties a text key to a float member and,
 * for a slider, to a label, two limits and a number format. Key lists, JSON reading, JSON writing
 * and sliders work from the same rows, so they can't disagree about a key. The functions for the
 * whole tuning go through the groups in one order, drive first, and share one flat JSON object.
 * The variant picks the defaults and decides which drive rows become sliders.
 */
#include "Controls/KyrellTuning.h"

#include "Controls/TuningTable.h"

#include <string_view>

namespace {

// The order of these rows matters: KyrellTuningSliders stops at dashSideShare in the plain scheme,
// so a row below that point gets a slider in variant 1 only. dashDistance and dashSeconds have a
// key and a member but no label, which keeps them off the sliders. Switches such as
// hopInvulnerable and runHandoff are floats as well, 0 for off and 1 for on. Some shares build on
// others: by the labels, a strafeShare of 0.5 on a walkShare of 0.4 comes to 0.2 of the top speed.
constexpr TuningRow<KyrellDriveTuning> kDriveRows[] = {
    {"walkShare", &KyrellDriveTuning::WalkShare, "Walk: share of top speed", 0.4f, 0.6f, "%.2f x"},
    {"strafeShare", &KyrellDriveTuning::StrafeShare, "Strafe: x the walk", 0.5f, 0.8f, "%.2f x"},
    {"backstepShare", &KyrellDriveTuning::BackstepShare, "Backstep: x the walk", 0.3f, 0.5f, "%.2f x"},
    {"accelToWalkSeconds", &KyrellDriveTuning::AccelToWalkSeconds, "0 -> walk (run: twice)", 1, 6, "%.2f s"},
    {"brakeFraction", &KyrellDriveTuning::BrakeFraction, "Braking (x the time)", 0.3f, 1, "%.2f x"},
    {"stickDeadZone", &KyrellDriveTuning::StickDeadZone, "Stick dead zone", 0, 0.4f, "%.2f"},
    {"diagonalMode", &KyrellDriveTuning::DiagonalMode, "Diagonals: 0 ellipse, 1 circle (full walk)", 0, 1, "%.0f"},
    {"runDetectability", &KyrellDriveTuning::RunDetectability, "Run: footsteps heard x", 1.5f, 3, "%.2f x"},
    {"turnFactor", &KyrellDriveTuning::TurnFactor, "Body turn: x leg turn rate", 0.5f, 3, "%.2f x"},
    {"followDeadband", &KyrellDriveTuning::FollowDeadband, "Body follows the sight beyond", 0.5f, 15, "%.1f deg"},
    {"mouseSensitivity", &KyrellDriveTuning::MouseSensitivity, "Sight: mouse sensitivity", 0.1f, 4, "%.2f x"},
    {"padSensitivity", &KyrellDriveTuning::PadSensitivity, "Sight: pad sensitivity", 0.1f, 4, "%.2f x"},
    {"aimPitchUp", &KyrellDriveTuning::AimPitchUp, "Sight: pitch up to", 0, 60, "%.0f deg"},
    {"aimPitchDown", &KyrellDriveTuning::AimPitchDown, "Sight: pitch down to", 0, 60, "%.0f deg"},
    {"hopDistance", &KyrellDriveTuning::HopDistance, "Vernier backstep: distance", 5, 12, "%.1f m"},
    {"hopSeconds", &KyrellDriveTuning::HopSeconds, "Vernier backstep: over", 0.2f, 1, "%.2f s"},
    {"balanceSeconds", &KyrellDriveTuning::BalanceSeconds, "Vernier: balance before", 0.2f, 0.5f, "%.2f s"},
    {"recoverySeconds", &KyrellDriveTuning::RecoverySeconds, "Vernier: recovery after", 0.4f, 1, "%.2f s"},
    {"hopCooldownSeconds", &KyrellDriveTuning::HopCooldownSeconds, "Vernier: one hop every", 1, 5, "%.1f s"},
    {"hopHeat", &KyrellDriveTuning::HopHeat, "Vernier: heat", 0, 25, "%.0f heat"},
    {"hopInvulnerable", &KyrellDriveTuning::HopInvulnerable, "Vernier: invulnerable during the hop (0 / 1)", 0, 1,
     "%.0f"},
    {"hopShake", &KyrellDriveTuning::HopShake, "Vernier: camera shake", 0, 1, "%.2f"},
    {"landingStiffnessMax", &KyrellDriveTuning::LandingStiffnessMax, "Landing: recovery x at full fall", 1, 3,
     "%.2f x"},
    {"landingStiffnessHeight", &KyrellDriveTuning::LandingStiffnessHeight, "Landing: full fall height", 1, 8, "%.1f m"},
    {"dashDistance", &KyrellDriveTuning::DashDistance},
    {"dashSeconds", &KyrellDriveTuning::DashSeconds},
    {"dashSideShare", &KyrellDriveTuning::DashSideShare, "Boost: side, x the forward speed", 0.25f, 1.5f, "%.2f x"},
    {"dashBackShare", &KyrellDriveTuning::DashBackShare, "Boost: back, x the forward speed", 0.25f, 1.5f, "%.2f x"},
    {"doubleTapSeconds", &KyrellDriveTuning::DoubleTapSeconds, "Boost: stick pushed twice within", 0.15f, 0.6f,
     "%.2f s"},
    {"thrusterCapacity", &KyrellDriveTuning::ThrusterCapacity, "Thrusters: capacity", 50, 200, "%.0f"},
    {"thrusterBackstepCost", &KyrellDriveTuning::ThrusterBackstepCost, "Thrusters: a fixed burn back costs", 0, 100,
     "%.0f"},
    {"thrusterSideDashCost", &KyrellDriveTuning::ThrusterSideDashCost, "Thrusters: a fixed burn sideways costs", 0, 100,
     "%.0f"},
    {"thrusterDashCost", &KyrellDriveTuning::ThrusterDashCost, "Thrusters: a fixed burn forward costs", 0, 100, "%.0f"},
    {"thrusterRecoveryRate", &KyrellDriveTuning::ThrusterRecoveryRate, "Thrusters: recover", 5, 100, "%.0f /s"},
    {"thrusterRecoveryDelay", &KyrellDriveTuning::ThrusterRecoveryDelay, "Thrusters: recovery after", 0, 3, "%.2f s"},
    {"thrusterEmptyLockout", &KyrellDriveTuning::ThrusterEmptyLockout, "Thrusters: empty lockout", 0, 10, "%.1f s"},
    {"boostIgnitionSeconds", &KyrellDriveTuning::BoostIgnitionSeconds, "Held boost: ignition", 0, 0.5f, "%.2f s"},
    {"boostTopSpeed", &KyrellDriveTuning::BoostTopSpeed, "Held boost: top speed (forward)", 6, 30, "%.1f m/s"},
    {"boostAccel", &KyrellDriveTuning::BoostAccel, "Held boost: acceleration", 10, 120, "%.0f m/s2"},
    {"boostSteerDegrees", &KyrellDriveTuning::BoostSteerDegrees, "Held boost: stick steers", 0, 720, "%.0f deg/s"},
    {"boostGlideSeconds", &KyrellDriveTuning::BoostGlideSeconds, "Held boost: glide (time constant)", 0.05f, 1.5f,
     "%.2f s"},
    {"boostMinBurn", &KyrellDriveTuning::BoostMinBurn, "Held boost: a tap burns", 0.03f, 0.5f, "%.2f s"},
    {"boostFixedBurn", &KyrellDriveTuning::BoostFixedBurn, "Held boost: double push burns", 0.1f, 1.5f, "%.2f s"},
    {"boostRecoveryBase", &KyrellDriveTuning::BoostRecoveryBase, "Held boost: recovery", 0, 1, "%.2f s"},
    {"boostRecoveryPerSecond", &KyrellDriveTuning::BoostRecoveryPerSecond, "Held boost: recovery per s of burn", 0, 1,
     "%.2f s"},
    {"runHandoff", &KyrellDriveTuning::RunHandoff, "Boost into a run (0 / 1)", 0, 1, "%.0f"},
    {"runHandoffDegrees", &KyrellDriveTuning::RunHandoffDegrees, "Boost into a run: within", 0, 90, "%.0f deg"},
    {"runHandoffWalk", &KyrellDriveTuning::RunHandoffWalk, "Boost into a run: walking too (0 / 1)", 0, 1, "%.0f"},
    {"boostHeatRate", &KyrellDriveTuning::BoostHeatRate, "Burn heat: cold rate", 0, 20, "%.1f /s"},
    {"boostHeatGrowth", &KyrellDriveTuning::BoostHeatGrowth, "Burn heat: x e every (burn memory)", 0.2f, 3, "%.2f s"},
    {"boostBurnRecovery", &KyrellDriveTuning::BoostBurnRecovery, "Burn memory: sheds", 0.1f, 5, "%.2f /s"},
    {"boostIgnitionHeat", &KyrellDriveTuning::BoostIgnitionHeat, "Burn heat: per ignition", 0, 10, "%.1f"},
    {"boostSputterHeat", &KyrellDriveTuning::BoostSputterHeat, "Sputter from heat", 50, 100, "%.0f"},
    {"boostSputterThrust", &KyrellDriveTuning::BoostSputterThrust, "Sputter: thrust", 0, 1, "%.2f x"},
    {"jumpIgnitionSeconds", &KyrellDriveTuning::JumpIgnitionSeconds, "Jump: crouch-spring", 0, 0.5f, "%.2f s"},
    {"jumpKickSpeed", &KyrellDriveTuning::JumpKickSpeed, "Jump: kick off", 0, 10, "%.1f m/s"},
    {"jumpThrust", &KyrellDriveTuning::JumpThrust, "Jump: net thrust up", 0, 15, "%.1f m/s2"},
    {"jumpMaxBurnSeconds", &KyrellDriveTuning::JumpMaxBurnSeconds, "Jump: longest climb burn", 0.1f, 3, "%.2f s"},
    {"gravity", &KyrellDriveTuning::Gravity, "Gravity", 1, 20, "%.2f m/s2"},
    {"airControl", &KyrellDriveTuning::AirControl, "Air control: burning (x boost push)", 0, 1, "%.2f x"},
    {"airControlCoast", &KyrellDriveTuning::AirControlCoast, "Air control: coasting (x boost push)", 0, 1, "%.2f x"},
    {"landingBurnDescent", &KyrellDriveTuning::LandingBurnDescent, "Landing burn: slowest descent", 0.5f, 6,
     "%.1f m/s"},
    {"landRecoveryBase", &KyrellDriveTuning::LandRecoveryBase, "Landing: recovery", 0, 1, "%.2f s"},
    {"landRecoveryPerMps", &KyrellDriveTuning::LandRecoveryPerMps, "Landing: recovery per m/s", 0, 0.2f, "%.3f s"},
    {"landRecoverySoftSpeed", &KyrellDriveTuning::LandRecoverySoftSpeed, "Landing: soft below", 0, 8, "%.1f m/s"},
    {"landRecoveryMax", &KyrellDriveTuning::LandRecoveryMax, "Landing: longest recovery", 0.2f, 3, "%.2f s"},
    {"landOverheatFactor", &KyrellDriveTuning::LandOverheatFactor, "Landing: x after an overheat in the air", 1, 4,
     "%.1f x"},
    {"stepOutWindow", &KyrellDriveTuning::StepOutWindow, "Step-out: window", 0, 0.6f, "%.2f s"},
    {"stepOutHeat", &KyrellDriveTuning::StepOutHeat, "Step-out: extra heat", 0, 20, "%.1f"},
    {"bashWindowSeconds", &KyrellDriveTuning::BashWindowSeconds, "Shield bash: Melee this early before the boost", 0,
     0.5f, "%.2f s"},
    {"shoulderSide", &KyrellDriveTuning::ShoulderSide, "Camera shoulder (+1 right, -1 left)", -1, 1, "%.0f"},
};

// leadIndicator, fireOnlyWhenLocked and aimAssistSlowdown get other defaults in variant 1. Some
// limits hold a direction: circleRunSpread starts at 1 and circleStandingFactor ends there, so
// running can only widen the circle and standing still only tighten it. Both damage multipliers
// start at 1 too, so their sliders can't lower the damage. Counts such as cannonRounds are floats
// shown without decimals, so a stored 4.6 would read as 5.
constexpr TuningRow<KyrellLockTuning> kLockRows[] = {
    {"lockConeDegrees", &KyrellLockTuning::LockConeDegrees, "Lock: sight within", 2, 5, "%.1f deg"},
    {"kfScaleRanges", &KyrellLockTuning::KfScaleRanges, "Lock: KF-scale ranges (0 / 1)", 0, 1, "%.0f"},
    {"kfScaleRangeMeters", &KyrellLockTuning::KfScaleRangeMeters, "Lock: KF-scale cap", 100, 600, "%.0f m"},
    {"lockBreakSeconds", &KyrellLockTuning::LockBreakSeconds, "Lock: breaks out of sight after", 0.5f, 3, "%.1f s"},
    {"lockHoldOutOfCoverage", &KyrellLockTuning::LockHoldOutOfCoverage, "Lock: held in a blind spot for", 0, 5,
     "%.1f s"},
    {"killBreakSeconds", &KyrellLockTuning::KillBreakSeconds, "Lock: breaks after the kill", 0, 5, "%.1f s"},
    {"leadIndicator", &KyrellLockTuning::LeadIndicator, "Lock: lead indicator (0 / 1)", 0, 1, "%.0f"},
    {"circleLockSpread", &KyrellLockTuning::CircleLockSpread, "Circle: spread at the lock", 1, 5, "%.1f x"},
    {"circleShrinkSeconds", &KyrellLockTuning::CircleShrinkSeconds, "Circle: shrinks to 1x over", 0.5f, 3, "%.2f s"},
    {"circleRunSpread", &KyrellLockTuning::CircleRunSpread, "Circle: running resets to", 1, 4, "%.1f x"},
    {"circleStandingFactor", &KyrellLockTuning::CircleStandingFactor, "Circle: standing still x", 0.5f, 1, "%.2f"},
    {"fireOnlyWhenLocked", &KyrellLockTuning::FireOnlyWhenLocked, "Fire only when locked (0 / 1)", 0, 1, "%.0f"},
    {"aimAssistDegrees", &KyrellLockTuning::AimAssistDegrees, "Aim assist: within", 0, 15, "%.1f deg"},
    {"aimAssistSlowdown", &KyrellLockTuning::AimAssistSlowdown, "Aim assist: slows the sight by", 0, 60, "%.0f deg/s"},
    {"autoMeleeExtraMeters", &KyrellLockTuning::AutoMeleeExtraMeters, "Auto-melee: within reach +", 0, 6, "%.1f m"},
    {"lungeSeconds", &KyrellLockTuning::LungeSeconds, "Auto-melee: lunge over", 0.2f, 0.5f, "%.2f s"},
    {"lungeMeters", &KyrellLockTuning::LungeMeters, "Auto-melee: lunge up to", 2, 6, "%.1f m"},
    {"meleeStrikeSeconds", &KyrellLockTuning::MeleeStrikeSeconds, "Melee: strike window", 0.1f, 0.5f, "%.2f s"},
    {"meleeRecoverySeconds", &KyrellLockTuning::MeleeRecoverySeconds, "Melee: recovery", 0.5f, 1.2f, "%.2f s"},
    {"recoveryDamageMultiplier", &KyrellLockTuning::RecoveryDamageMultiplier, "Melee: damage taken in the recovery x",
     1, 3, "%.2f x"},
    {"cannonRounds", &KyrellLockTuning::CannonRounds, "Cannon: rounds a magazine", 1, 10, "%.0f"},
    {"cannonMagazines", &KyrellLockTuning::CannonMagazines, "Cannon: magazines", 1, 12, "%.0f"},
    {"cannonReloadSeconds", &KyrellLockTuning::CannonReloadSeconds, "Cannon: auto reload", 1, 10, "%.1f s"},
    {"cannonManualReloadSeconds", &KyrellLockTuning::CannonManualReloadSeconds, "Cannon: manual reload (R)", 1, 10,
     "%.1f s"},
    {"cannonLastReloadSeconds", &KyrellLockTuning::CannonLastReloadSeconds, "Cannon: last magazine", 1, 15, "%.1f s"},
    {"autocannonRounds", &KyrellLockTuning::AutocannonRounds, "Autocannon: rounds a magazine", 20, 200, "%.0f"},
    {"autocannonMagazines", &KyrellLockTuning::AutocannonMagazines, "Autocannon: magazines", 1, 12, "%.0f"},
    {"autocannonReloadSeconds", &KyrellLockTuning::AutocannonReloadSeconds, "Autocannon: reload", 1, 10, "%.1f s"},
    {"missileRounds", &KyrellLockTuning::MissileRounds, "Missiles: rounds a magazine (none yet)", 1, 12, "%.0f"},
    {"missileMagazines", &KyrellLockTuning::MissileMagazines, "Missiles: magazines (none yet)", 1, 20, "%.0f"},
    {"noManualReloadWhileLocked", &KyrellLockTuning::NoManualReloadWhileLocked, "No manual reload while locked (0 / 1)",
     0, 1, "%.0f"},
    {"rearArmorShare", &KyrellLockTuning::RearArmorShare, "Rear armor: share of the front", 0.1f, 0.5f, "%.2f"},
    {"undetectedDamageMultiplier", &KyrellLockTuning::UndetectedDamageMultiplier, "Undetected shooter: damage x", 1, 3,
     "%.2f x"},
    {"shieldAutoBlock", &KyrellLockTuning::ShieldAutoBlock, "Shield blocks by itself (0 / 1)", 0, 1, "%.0f"},
    {"shieldBlockArcDegrees", &KyrellLockTuning::ShieldBlockArcDegrees, "Shield: auto-block arc", 45, 180, "%.0f deg"},
    {"shieldBlockCenterDegrees", &KyrellLockTuning::ShieldBlockCenterDegrees,
     "Shield: arc center from the front (+ right)", -90, 90, "%.0f deg"},
};

// Some limits meet on purpose-like borders that are worth keeping: spreadMeters ends at 25, where
// scatterMeters begins, and scatterMeters ends at 60, where retreatMeters begins. So no slider
// position makes a scatter tighter than the side by side spacing, or a retreat shorter than a
// scatter. advanceCode is a choice held in a float, 0 for >ATTACK and 1 for >AVOID, so the two
// numbers must keep their meaning. friendlyFire has the limits of a switch but is a factor, which
// is why its format has decimals: 0.5 shows as 0.50 x.
constexpr TuningRow<KyrellWingmenTuning> kWingmenRows[] = {
    {"wingmen", &KyrellWingmenTuning::Wingmen, "Squad: wingmen spawned beside you", 0, 4, "%.0f"},
    {"formationMeters", &KyrellWingmenTuning::FormationMeters, "Squad: wedge distance behind you", 20, 50, "%.0f m"},
    {"formationAngleDegrees", &KyrellWingmenTuning::FormationAngleDegrees, "Squad: wedge angle from behind", 30, 60,
     "%.0f deg"},
    {"formationRepathSeconds", &KyrellWingmenTuning::FormationRepathSeconds, "Squad: slot refreshed every", 0.5f, 5,
     "%.1f s"},
    {"formationSlackMeters", &KyrellWingmenTuning::FormationSlackMeters,
     "Squad: slot moves this far before re-planning", 2, 15, "%.0f m"},
    {"matchPace", &KyrellWingmenTuning::MatchPace, "Squad: match your walk / run (0 / 1)", 0, 1, "%.0f"},
    {"scatterMeters", &KyrellWingmenTuning::ScatterMeters, "Scatter: spread to", 25, 60, "%.0f m"},
    {"retreatMeters", &KyrellWingmenTuning::RetreatMeters, "Retreat: behind you", 60, 150, "%.0f m"},
    {"spreadMeters", &KyrellWingmenTuning::SpreadMeters, "Squad: side by side at a point", 5, 25, "%.0f m"},
    {"coverMeters", &KyrellWingmenTuning::CoverMeters, "Squad: covering a shut-down leader (#187)", 5, 60, "%.0f m"},
    {"engageMeters", &KyrellWingmenTuning::EngageMeters, ">ATTACK: engage anything detected within", 150, 600,
     "%.0f m"},
    {"attackRangeMeters", &KyrellWingmenTuning::AttackRangeMeters, "Attack order: close to within", 100, 500, "%.0f m"},
    {"returnSeconds", &KyrellWingmenTuning::ReturnSeconds, "Squad: target lost after (out of sight)", 2, 15, "%.1f s"},
    {"returnFireSeconds", &KyrellWingmenTuning::ReturnFireSeconds, ">AVOID: fires back this long after a hit", 0, 15,
     "%.1f s"},
    {"useCover", &KyrellWingmenTuning::UseCover, "Squad: take cover while fighting (0 / 1)", 0, 1, "%.0f"},
    {"advanceCode", &KyrellWingmenTuning::AdvanceCode, "Squad: starting code (0 >ATTACK, 1 >AVOID)", 0, 1, "%.0f"},
    {"fireAtWill", &KyrellWingmenTuning::FireAtWill, "Squad: weapons free at the start (0 / 1)", 0, 1, "%.0f"},
    {"friendlyFire", &KyrellWingmenTuning::FriendlyFire, "Friendly fire: x damage (0, 0.5, 1)", 0, 1, "%.2f x"},
    {"radialTapSeconds", &KyrellWingmenTuning::RadialTapSeconds, "Order radial: a tap shorter than this repeats", 0.1f,
     0.6f, "%.2f s"},
    {"radialDeadZone", &KyrellWingmenTuning::RadialDeadZone, "Order radial: stick past this picks", 0.2f, 0.9f, "%.2f"},
    {"radialMouseDegrees", &KyrellWingmenTuning::RadialMouseDegrees, "Order radial: mouse motion that picks", 1, 15,
     "%.0f deg"},
};

// Losses are held as negative points, from -2000 or -5000 up to 0, so they are to be added to a
// score like the bonuses; subtracting them would turn a loss into a gain. rankD reaches down to
// -5000, as deep as the loss of the leader alone can cost. Each rank has limits of its own, and
// the table doesn't keep S above A or A above B, so a change to one threshold has to be checked
// against its neighbours.
constexpr TuningRow<KyrellBriefingTuning> kBriefingRows[] = {
    {"briefing", &KyrellBriefingTuning::Briefing, "Mission: briefing map before a mission (0 / 1)", 0, 1, "%.0f"},
    {"missionMinutes", &KyrellBriefingTuning::MissionMinutes, "Mission: timer", 5, 30, "%.0f min"},
    {"maxOperationPoints", &KyrellBriefingTuning::MaxOperationPoints, "Briefing: operation points per team", 4, 12,
     "%.0f"},
    {"gridMeters", &KyrellBriefingTuning::GridMeters, "Briefing: placeable cell size", 10, 50, "%.0f m"},
    {"routeArriveMeters", &KyrellBriefingTuning::RouteArriveMeters, "Route: at the point within", 4, 20, "%.0f m"},
    {"scoreKillBlue", &KyrellBriefingTuning::ScoreKillBlue, "Score: kill of a blue (unaware) target", 0, 1000, "%.0f"},
    {"scoreKillYellow", &KyrellBriefingTuning::ScoreKillYellow, "Score: kill of a yellow (alerted) target", 0, 1000,
     "%.0f"},
    {"scoreKillRed", &KyrellBriefingTuning::ScoreKillRed, "Score: kill of a red (engaged) target", 0, 1000, "%.0f"},
    {"scorePilotKill", &KyrellBriefingTuning::ScorePilotKill,
     "Score: a pilot kill through the open hatch (on top, #191)", 0, 1000, "%.0f"},
    {"scoreWingmanLost", &KyrellBriefingTuning::ScoreWingmanLost, "Score: a wingman lost", -2000, 0, "%.0f"},
    {"scoreLeaderLost", &KyrellBriefingTuning::ScoreLeaderLost, "Score: the leader lost", -5000, 0, "%.0f"},
    {"scoreUndetected", &KyrellBriefingTuning::ScoreUndetected, "Score: undetected bonus", 0, 5000, "%.0f"},
    {"scoreNoLoss", &KyrellBriefingTuning::ScoreNoLoss, "Score: no-loss bonus", 0, 5000, "%.0f"},
    {"scoreObjective", &KyrellBriefingTuning::ScoreObjective, "Score: objective bonus", 0, 10000, "%.0f"},
    {"rankS", &KyrellBriefingTuning::RankS, "Rank S from", 0, 20000, "%.0f"},
    {"rankA", &KyrellBriefingTuning::RankA, "Rank A from", 0, 20000, "%.0f"},
    {"rankB", &KyrellBriefingTuning::RankB, "Rank B from", 0, 20000, "%.0f"},
    {"rankC", &KyrellBriefingTuning::RankC, "Rank C from", 0, 20000, "%.0f"},
    {"rankD", &KyrellBriefingTuning::RankD, "Rank D from (E below)", -5000, 20000, "%.0f"},
};

// radarHalvorneLoss and halvorneDensity work as a pair. By the label's formula, a loss of 2 at a
// density of 0.25 leaves 1 - 2 * 0.25 = 0.5 of the range, so 800 m become 400 m. sensitivityLow
// ends at 1 and sensitivityHigh starts there, which keeps the low step from passing the high one.
// Mind the units when adding rows: sonarRunFactor is a factor, boosterRangeBonus a share on top,
// and feedIdentifySeconds an extra time. aiSensor is a code from 0 to 3, and renumbering it would
// change what stored tunings mean.
constexpr TuningRow<KyrellSensorTuning> kSensorRows[] = {
    {"radarRangeMeters", &KyrellSensorTuning::RadarRangeMeters, "Radar: range (all round)", 400, 1500, "%.0f m"},
    {"radarHalvorneLoss", &KyrellSensorTuning::RadarHalvorneLoss, "Radar: range x (1 - this x Halvorne)", 1, 5, "%.2f"},
    {"halvorneNoiseScale", &KyrellSensorTuning::HalvorneNoiseScale, "HSD noise: Halvorne x this", 0, 30, "%.0f m"},
    {"thermalRangeMeters", &KyrellSensorTuning::ThermalRangeMeters, "Thermal: range", 250, 500, "%.0f m"},
    {"thermalBlockHeight", &KyrellSensorTuning::ThermalBlockHeight, "Thermal: blocked by things taller than", 3, 10,
     "%.1f m"},
    {"thermalDim", &KyrellSensorTuning::ThermalDim, "Thermal: dims the view by", 0, 0.5f, "%.2f"},
    {"thermalColdHeat", &KyrellSensorTuning::ThermalColdHeat, "Thermal: misses a stopped contact under", 0, 40,
     "%.0f heat"},
    {"thermalStoppedShare", &KyrellSensorTuning::ThermalStoppedShare, "Thermal: stopped = under this speed share", 0,
     0.2f, "%.2f"},
    {"sonarRangeMeters", &KyrellSensorTuning::SonarRangeMeters, "Sonar: range (through everything)", 1000, 2000,
     "%.0f m"},
    {"sonarMovingShare", &KyrellSensorTuning::SonarMovingShare, "Sonar: contacts moving above", 0.1f, 0.6f,
     "%.2f x top"},
    {"sonarFiredSeconds", &KyrellSensorTuning::SonarFiredSeconds, "Sonar: or that fired within", 1, 10, "%.1f s"},
    {"sonarRunFactor", &KyrellSensorTuning::SonarRunFactor, "Sonar: x range while you run", 0.25f, 1, "%.2f"},
    {"sensitivityLow", &KyrellSensorTuning::SensitivityLow, "Sensitivity: low step x", 0.5f, 1, "%.2f"},
    {"sensitivityHigh", &KyrellSensorTuning::SensitivityHigh, "Sensitivity: high step x", 1, 1.6f, "%.2f"},
    {"identifyMeters", &KyrellSensorTuning::IdentifyMeters, "Unknown contact until within", 100, 600, "%.0f m"},
    {"feedIdentifySeconds", &KyrellSensorTuning::FeedIdentifySeconds, "Slow feed: identifying takes longer by", 0, 3,
     "%.1f s"},
    {"halvorneDensity", &KyrellSensorTuning::HalvorneDensity, "Halvorne density (the map's default)", 0, 0.5f, "%.2f"},
    {"aiSensor", &KyrellSensorTuning::AiSensor, "AI sensor (0 off, 1 radar, 2 thermal, 3 sonar)", 0, 3, "%.0f"},
    {"boosterRangeBonus", &KyrellSensorTuning::BoosterRangeBonus, "Booster: +range on the active sensor", 0.1f, 0.6f,
     "%.2f"},
    {"boosterSeconds", &KyrellSensorTuning::BoosterSeconds, "Booster: lasts", 20, 120, "%.0f s"},
    {"boosterCount", &KyrellSensorTuning::BoosterCount, "Booster: per mission", 0, 5, "%.0f"},
    {"podRangeMeters", &KyrellSensorTuning::PodRangeMeters, "Pod: jams enemy sensors within", 200, 800, "%.0f m"},
    {"podSeconds", &KyrellSensorTuning::PodSeconds, "Pod: lasts", 10, 60, "%.0f s"},
    {"podCount", &KyrellSensorTuning::PodCount, "Pod: per mission", 0, 5, "%.0f"},
    {"smokeRadiusMeters", &KyrellSensorTuning::SmokeRadiusMeters, "Smoke: cloud radius", 15, 60, "%.0f m"},
    {"smokeSeconds", &KyrellSensorTuning::SmokeSeconds, "Smoke: lasts", 10, 40, "%.0f s"},
    {"smokeCount", &KyrellSensorTuning::SmokeCount, "Smoke: per mission", 0, 6, "%.0f"},
};

// Template deduction doesn't look through the conversion of an array to a span, so the helpers
// couldn't find Record from a bare table. Making the span first lets them take it from the
// argument. N comes from the array, so a table can grow without a count to update. The span refers
// to the rows without copying them, and the tables last as long as the program.
template <typename Record, std::size_t N>
std::span<const TuningRow<Record>> Rows(const TuningRow<Record> (&rows)[N]) {
    return rows;
}

} // namespace

// Any variant but 1 counts as the plain scheme and keeps the values that the struct gives its
// members, so an unknown number is no error.
KyrellLockTuning KyrellLockTuning::Defaults(int variant) {
    KyrellLockTuning tuning;
    if (variant == 1) {
        // The switches are floats, hence 1 and 0. The slowdown of 15 lies within its row's limits
        // of 0 to 60, and a new default should stay within them too, so that its slider can show
        // it.
        tuning.LeadIndicator = 1;
        tuning.FireOnlyWhenLocked = 0;
        tuning.AimAssistSlowdown = 15;
    }
    return tuning;
}

// The lock knows its own differences between the variants. Wingmen, briefing and sensors have the
// same defaults in both schemes. KyrellTuningSliders takes its defaults from here, so a value that
// is changed here changes there as well.
KyrellTuning KyrellTuning::Defaults(int variant) {
    KyrellTuning tuning;
    tuning.Lock = KyrellLockTuning::Defaults(variant);
    if (variant == 1) {
        tuning.TurnFactor = 1.5f;
        // KyrellThrusters::Spend takes nothing for a cost of 0 and returns before it sets the
        // lockout. Burns priced by these three therefore leave the gauge alone in variant 1, until
        // a tuning gives them a cost.
        tuning.ThrusterBackstepCost = 0;
        tuning.ThrusterSideDashCost = 0;
        tuning.ThrusterDashCost = 0;
    }
    return tuning;
}

// KyrellTuningKeys hands one vector through the Keys functions of all the groups, so each has to
// add to it and leave the earlier keys in place.
void KyrellDriveTuning::Keys(std::vector<std::string>& keys) {
    AddTuningKeys(Rows(kDriveRows), keys);
}
void KyrellLockTuning::Keys(std::vector<std::string>& keys) {
    AddTuningKeys(Rows(kLockRows), keys);
}
void KyrellWingmenTuning::Keys(std::vector<std::string>& keys) {
    AddTuningKeys(Rows(kWingmenRows), keys);
}
void KyrellBriefingTuning::Keys(std::vector<std::string>& keys) {
    AddTuningKeys(Rows(kBriefingRows), keys);
}
void KyrellSensorTuning::Keys(std::vector<std::string>& keys) {
    AddTuningKeys(Rows(kSensorRows), keys);
}

// The groups share one JSON object, so a key has to be unique across all five tables, not just
// within its own. recoverySeconds of the drive and meleeRecoverySeconds of the lock would become
// one setting if they had the same name. A new group needs its call here and also in the functions
// that read, write and make sliders for the whole tuning.
std::vector<std::string> KyrellTuningKeys() {
    std::vector<std::string> keys;
    KyrellDriveTuning::Keys(keys);
    KyrellLockTuning::Keys(keys);
    KyrellWingmenTuning::Keys(keys);
    KyrellBriefingTuning::Keys(keys);
    KyrellSensorTuning::Keys(keys);
    return keys;
}

// Can be called for the lock alone or through ReadKyrellTuning. In the second case the object also
// holds the keys of the other groups, so keys that aren't in this table have to be expected.
void ReadKyrellLockTuning(const Engine::JsonValue& object, KyrellLockTuning& tuning) {
    ReadTuning(Rows(kLockRows), object, tuning);
}

void ReadKyrellWingmenTuning(const Engine::JsonValue& object, KyrellWingmenTuning& tuning) {
    ReadTuning(Rows(kWingmenRows), object, tuning);
}

void ReadKyrellBriefingTuning(const Engine::JsonValue& object, KyrellBriefingTuning& tuning) {
    ReadTuning(Rows(kBriefingRows), object, tuning);
}

void ReadKyrellSensorTuning(const Engine::JsonValue& object, KyrellSensorTuning& tuning) {
    ReadTuning(Rows(kSensorRows), object, tuning);
}

// There is no nested object for the lock or the sensors: each group looks for its own rows in the
// same one. As the tables have no key in common, the order of the calls doesn't change the result.
void ReadKyrellTuning(const Engine::JsonValue& object, KyrellTuning& tuning) {
    // The drive settings are a base of KyrellTuning, not a member such as Lock. The record type is
    // named because the rows speak of KyrellDriveTuning and the argument is a KyrellTuning, which
    // deduction wouldn't bring together. Once it is named, the array converts to a span without
    // Rows, and tuning to its base.
    ReadTuning<KyrellDriveTuning>(kDriveRows, object, tuning);
    ReadKyrellLockTuning(object, tuning.Lock);
    ReadKyrellWingmenTuning(object, tuning.Wingmen);
    ReadKyrellBriefingTuning(object, tuning.Briefing);
    ReadKyrellSensorTuning(object, tuning.Sensors);
}

// Has to use the same table as ReadKyrellLockTuning, or a value would be written under a key that
// nobody looks for when it is read back.
void WriteKyrellLockTuning(Engine::JsonValue& object, const KyrellLockTuning& tuning) {
    WriteTuning(Rows(kLockRows), object, tuning);
}

void WriteKyrellWingmenTuning(Engine::JsonValue& object, const KyrellWingmenTuning& tuning) {
    WriteTuning(Rows(kWingmenRows), object, tuning);
}

void WriteKyrellBriefingTuning(Engine::JsonValue& object, const KyrellBriefingTuning& tuning) {
    WriteTuning(Rows(kBriefingRows), object, tuning);
}

void WriteKyrellSensorTuning(Engine::JsonValue& object, const KyrellSensorTuning& tuning) {
    WriteTuning(Rows(kSensorRows), object, tuning);
}

// Goes group by group like ReadKyrellTuning, and the two have to stay in step: a group that is
// missing on one side would lose its settings between writing and reading.
void WriteKyrellTuning(Engine::JsonValue& object, const KyrellTuning& tuning) {
    WriteTuning<KyrellDriveTuning>(kDriveRows, object, tuning);
    WriteKyrellLockTuning(object, tuning.Lock);
    WriteKyrellWingmenTuning(object, tuning.Wingmen);
    WriteKyrellBriefingTuning(object, tuning.Briefing);
    WriteKyrellSensorTuning(object, tuning.Sensors);
}

// Passes on the whole table whatever the scheme is. For the lock, a variant shows only in the
// defaults that the caller hands in, unlike the drive rows, which KyrellTuningSliders picks one by
// one.
void AddKyrellLockSliders(std::vector<TuningSlider>& sliders, KyrellLockTuning& live,
                          const KyrellLockTuning& defaults) {
    AddTuningSliders(Rows(kLockRows), sliders, live, defaults);
}

void AddKyrellWingmenSliders(std::vector<TuningSlider>& sliders, KyrellWingmenTuning& live,
                             const KyrellWingmenTuning& defaults) {
    AddTuningSliders(Rows(kWingmenRows), sliders, live, defaults);
}

void AddKyrellBriefingSliders(std::vector<TuningSlider>& sliders, KyrellBriefingTuning& live,
                              const KyrellBriefingTuning& defaults) {
    AddTuningSliders(Rows(kBriefingRows), sliders, live, defaults);
}

void AddKyrellSensorSliders(std::vector<TuningSlider>& sliders, KyrellSensorTuning& live,
                            const KyrellSensorTuning& defaults) {
    AddTuningSliders(Rows(kSensorRows), sliders, live, defaults);
}

// Gives the drive sliders first, then those of the lock, wingmen, briefing and sensors. Only the
// drive part changes its choice of rows with the variant. The tuning is taken as a mutable
// reference, so the caller should hand in the one in use: sliders made for a copy would have
// nothing to do with it.
std::vector<TuningSlider> KyrellTuningSliders(KyrellTuning& tuning, int variant) {
    // This is a local that is gone after the return, so what a slider needs from it has to be
    // copied while the slider is made. The variant has to be that of the live tuning, or the
    // sliders would get the other scheme's defaults, such as a TurnFactor of 1.5.
    const KyrellTuning defaults = KyrellTuning::Defaults(variant);
    std::vector<TuningSlider> sliders;

    // The rows from the side boost on are the modernised scheme's; the plain one ends with the hop's cooldown instead.
    const auto find = [](float KyrellDriveTuning::*member) {
        // Compares pointers to members, which the projection takes from each row, so a new key or
        // label doesn't disturb the search. A member without a row gives the end of the table.
        return std::ranges::find(kDriveRows, member, &TuningRow<KyrellDriveTuning>::Member);
    };
    const auto add = [&](const TuningRow<KyrellDriveTuning>& row) {
        sliders.push_back(MakeTuningSlider<KyrellDriveTuning>(row, tuning, defaults));
    };
    // hopCooldownSeconds has to keep its row. Without it this would be the end of the table, where
    // there is no row to read, and the plain scheme reads through it after the loop.
    const auto cooldown = find(&KyrellDriveTuning::HopCooldownSeconds);
    // If dashSideShare lost its row, find would give the end of the table here and the plain
    // scheme would show the modernised sliders too. Moving that row moves the border between the
    // schemes with it.
    const auto end = variant == 1 ? std::end(kDriveRows) : find(&KyrellDriveTuning::DashSideShare);
    // The cooldown is skipped in both schemes, as it comes last in one and not at all in the
    // other. The test for a label drops dashDistance and dashSeconds. In the plain scheme 26 rows
    // lie before the end; without these three, the loop makes 23 sliders.
    for (auto row = std::begin(kDriveRows); row != end; ++row)
        if (row->Label && row != cooldown) add(*row);
    // Comes as the 24th and last of the plain drive sliders, just before those of the lock.
    // Variant 1 has no slider for it, but its row still serves the reading and writing of the
    // tuning.
    if (variant != 1) add(*cooldown);

    // The remaining groups each get their own part of both tunings, so the live values and the
    // defaults of a group stay paired.
    AddKyrellLockSliders(sliders, tuning.Lock, defaults.Lock);
    AddKyrellWingmenSliders(sliders, tuning.Wingmen, defaults.Wingmen);
    AddKyrellBriefingSliders(sliders, tuning.Briefing, defaults.Briefing);
    AddKyrellSensorSliders(sliders, tuning.Sensors, defaults.Sensors);
    return sliders;
}
