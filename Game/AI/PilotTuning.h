#pragma once

#include "Mech/MechPower.h"

#include "Core/Json.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <string_view>

/// A number that differs for easy, normal and hard pilots.
using ByDifficulty = std::array<float, 3>;

/// Every number that shapes an AI pilot. Metres, degrees and seconds; heat as the mech counts it, 0..100. Named by the
/// keys of Assets/AI/EnemyPilot.json, where each difficulty has a key of its own ("easyAimError").
struct EnemyPilotTuning {
    int Difficulty = 1; ///< 0 easy, 1 normal, 2 hard.
    /// He sits in his class's cockpit, whose cameras and hatch can be shot. Else he looks out of the mech's eyes.
    bool Seated = false;

    // Aim.
    ByDifficulty AimError{3.0f, 1.6f, 0.5f};
    ByDifficulty Reaction{1.2f, 0.8f, 0.4f}; ///< From first sight to the first shot.
    ByDifficulty CoverDamage{0.25f, 0, 0};   ///< Damage share from which it looks for better cover.
    ByDifficulty Flank{0.5f, 1.0f, 1.5f};    ///< Divides the flank wait; 0 never flanks.
    ByDifficulty BeamLag{0.5f, 0.3f, 0.12f};
    ByDifficulty BeamWander{2.4f, 1.6f, 0.3f};
    float BeamWanderHz = 0.8f;

    // Whom it fights: points that a contact gets.
    float TargetRethinkSeconds = 1;
    float TargetSwitchMargin = 0.3f; ///< For the present target.
    float TargetSeenBonus = 0.4f;
    float TargetHitBonus = 0.6f, TargetHitSeconds = 4; ///< For one that hit it so recently.
    float TargetMarkBonus = 0.5f;
    float TargetDistanceMeters = 1000; ///< That cost one point.
    float HatchNormalMeters = 200, HatchHardMeters = 600;
    float HatchTargetBonus = 1;
    float HatchHoldSeconds = 0.4f; ///< Of steady aim before a hard pilot's shot at a hatch.
    float BlindSightMeters = 300;
    float HatchHearing = 1.5f;
    float ShutdownTargetBonus = 1.5f;

    // Where it fights.
    float CoverRadius = 50, CoverMinHeight = 5, CoverRecheckSeconds = 2;
    float MinRange = 80;
    bool CoverBeforeEngage = true;
    float PreferredRange = 300, EngageRange = 700;
    float AimRate = 120, FireTolerance = 1;
    float ProtectDegrees = 40, ProtectDifference = 0.15f; ///< It turns its hurt side away.
    bool KeepFront = true;
    float FrontConeDegrees = 30;

    // Heat.
    float CoolAboveHeat = 75, ResumeHeat = 40, FlushHeat = 85;
    bool OverrideForKill = true;
    float OverrideKillShare = 0.2f; ///< Of the target's centre structure that is as good as dead.
    float OverrideMaxHeat = 95;

    // Flanks and the squad.
    float FlankAfterSeconds = 1.5f, FlankEngagedDegrees = 45, FlankDegrees = 130;
    float FlankMinRange = 120, FlankMaxRange = 350;
    bool OpenStance = true; ///< Crouch and brace in the open too.
    float SquadPlanSeconds = 2;
    int SquadFlankers = 1;
    float SquadSpacing = 25;
    bool SquadShareContacts = true;
    float SpawnDistance = 250;
    bool Stance = true;
    float BraceAfterSeconds = 2, UnderFireSeconds = 3;

    // The power split by what it does.
    bool RoutePower = true;
    PowerSplit MovePower{1, 4, 1}, FightPower{3, 1, 2}, CoolPower{0, 2, 4};

    // Blades, claws, bursts and blasts.
    bool Melee = false;
    float MeleeCloseRange = 150, MeleeStandOff = 0.6f;
    bool Grab = false;
    float GrabHoldSeconds = 2.5f;
    float BazookaPreferMeters = 200; ///< Nearer, a blast would singe its own paint.
    ByDifficulty BurstSeconds{4.0f, 2.5f, 3.5f};
    float BurstPauseSeconds = 1;
    float BazookaStartMaxHeat = 50;

    std::filesystem::path Source; ///< The file that it was read from.

    float Of(const ByDifficulty& values) const { return values[std::clamp(Difficulty, 0, 2)]; }
};

/// Assets/AI/EnemyPilot.json over the defaults. What is wrong with the file is logged.
EnemyPilotTuning LoadEnemyPilotTuning();
/// Takes the members that the object has; a faction's doctrine has the same keys.
void ReadEnemyPilotTuning(const Engine::JsonValue& object, EnemyPilotTuning& tuning);

/// "easy", "normal" or "hard".
std::string_view DifficultyName(int difficulty);
