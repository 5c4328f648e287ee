/*
 * Fills an EnemyPilotTuning from JSON by walking one table that pairs keys with members of the
 * struct. The member's type picks the Read overload, which either reads a single value or builds
 * three keys out of the table's one. LoadEnemyPilotTuning starts from the struct's defaults and
 * lays the file over them; ReadEnemyPilotTuning can lay a further object over a tuning in the same
 * way.
 */
#include "AI/PilotTuning.h"

#include "Mech/DataFile.h"

#include <fmt/format.h>

#include <variant>

using Engine::JsonValue;

namespace {

/// A difficulty's or a power split's three members have keys of their own: see KeysOf.
struct Field {
    const char* Key;
    // Pointers to members belong to no object, so the table can be constexpr and serve whichever
    // tuning is being filled. A member of a new type needs an alternative here and a Read
    // overload, or the code won't compile.
    std::variant<float EnemyPilotTuning::*, int EnemyPilotTuning::*, bool EnemyPilotTuning::*,
                 ByDifficulty EnemyPilotTuning::*, PowerSplit EnemyPilotTuning::*>
        Member;
};

using T = EnemyPilotTuning;
// The names of difficulty triples start with a capital because a prefix goes before them. Seated
// and Source have no entry, so JSON can't set them.
constexpr Field kFields[] = {
    {"difficulty", &T::Difficulty},
    {"AimError", &T::AimError},
    {"Reaction", &T::Reaction},
    {"CoverDamage", &T::CoverDamage},
    {"Flank", &T::Flank},
    {"BeamLag", &T::BeamLag},
    {"BeamWander", &T::BeamWander},
    {"beamWanderHz", &T::BeamWanderHz},
    {"targetRethinkSeconds", &T::TargetRethinkSeconds},
    {"targetSwitchMargin", &T::TargetSwitchMargin},
    {"targetSeenBonus", &T::TargetSeenBonus},
    {"targetHitBonus", &T::TargetHitBonus},
    {"targetHitSeconds", &T::TargetHitSeconds},
    {"targetMarkBonus", &T::TargetMarkBonus},
    {"targetDistanceMeters", &T::TargetDistanceMeters},
    {"hatchNormalMeters", &T::HatchNormalMeters},
    {"hatchHardMeters", &T::HatchHardMeters},
    {"hatchTargetBonus", &T::HatchTargetBonus},
    {"hatchHoldSeconds", &T::HatchHoldSeconds},
    {"blindSightMeters", &T::BlindSightMeters},
    {"hatchHearing", &T::HatchHearing},
    {"shutdownTargetBonus", &T::ShutdownTargetBonus},
    {"coverRadius", &T::CoverRadius},
    {"coverMinHeight", &T::CoverMinHeight},
    {"coverRecheckSeconds", &T::CoverRecheckSeconds},
    {"minRange", &T::MinRange},
    {"coverBeforeEngage", &T::CoverBeforeEngage},
    {"preferredRange", &T::PreferredRange},
    {"engageRange", &T::EngageRange},
    {"aimRate", &T::AimRate},
    {"fireTolerance", &T::FireTolerance},
    {"protectDegrees", &T::ProtectDegrees},
    {"protectDifference", &T::ProtectDifference},
    {"keepFront", &T::KeepFront},
    {"frontConeDegrees", &T::FrontConeDegrees},
    {"coolAboveHeat", &T::CoolAboveHeat},
    {"resumeHeat", &T::ResumeHeat},
    {"flushHeat", &T::FlushHeat},
    {"overrideForKill", &T::OverrideForKill},
    {"overrideKillShare", &T::OverrideKillShare},
    {"overrideMaxHeat", &T::OverrideMaxHeat},
    {"flankAfterSeconds", &T::FlankAfterSeconds},
    {"flankEngagedDegrees", &T::FlankEngagedDegrees},
    {"flankDegrees", &T::FlankDegrees},
    {"flankMinRange", &T::FlankMinRange},
    {"flankMaxRange", &T::FlankMaxRange},
    {"openStance", &T::OpenStance},
    {"squadPlanSeconds", &T::SquadPlanSeconds},
    {"squadFlankers", &T::SquadFlankers},
    {"squadSpacing", &T::SquadSpacing},
    {"squadShareContacts", &T::SquadShareContacts},
    {"spawnDistance", &T::SpawnDistance},
    {"stance", &T::Stance},
    {"braceAfterSeconds", &T::BraceAfterSeconds},
    {"underFireSeconds", &T::UnderFireSeconds},
    {"routePower", &T::RoutePower},
    {"movePower", &T::MovePower},
    {"fightPower", &T::FightPower},
    {"coolPower", &T::CoolPower},
    {"melee", &T::Melee},
    {"meleeCloseRange", &T::MeleeCloseRange},
    {"meleeStandOff", &T::MeleeStandOff},
    {"grab", &T::Grab},
    {"grabHoldSeconds", &T::GrabHoldSeconds},
    {"bazookaPreferMeters", &T::BazookaPreferMeters},
    {"BurstSeconds", &T::BurstSeconds},
    {"burstPauseSeconds", &T::BurstPauseSeconds},
    {"bazookaStartMaxHeat", &T::BazookaStartMaxHeat},
};

void Read(const JsonValue& object, const char* key, float& value) {
    GetJsonFloat(object, key, value);
}
void Read(const JsonValue& object, const char* key, int& value) {
    JsonGetInt(object, key, value);
}
void Read(const JsonValue& object, const char* key, bool& value) {
    JsonGetBool(object, key, value);
}
void Read(const JsonValue& object, const char* key, ByDifficulty& values) {
    // The order matches Difficulty's 0, 1 and 2, by which Of picks a value: AimError is read from
    // easyAimError, normalAimError and hardAimError into values 0 to 2.
    constexpr const char* kPrefixes[] = {"easy", "normal", "hard"};
    for (int i = 0; i < 3; ++i) GetJsonFloat(object, fmt::format("{}{}", kPrefixes[i], key).c_str(), values[i]);
}
void Read(const JsonValue& object, const char* key, PowerSplit& split) {
    // Here the part is a suffix: movePower becomes movePowerWeapons, movePowerLegs and
    // movePowerSystems. The order is that of the split's numbers, so the default {1, 4, 1} gives
    // the legs 4.
    constexpr const char* kSystems[] = {"Weapons", "Legs", "Systems"};
    for (int i = 0; i < 3; ++i) JsonGetInt(object, fmt::format("{}{}", key, kSystems[i]).c_str(), split[i]);
}

} // namespace

void ReadEnemyPilotTuning(const JsonValue& object, EnemyPilotTuning& tuning) {
    // Within the visit, member has its exact type, so the overload is chosen at compile time. The
    // overloads take non-const references, so an int member can't slip into the one for floats.
    for (const Field& field : kFields)
        std::visit([&](const auto member) { Read(object, field.Key, tuning.*member); }, field.Member);
}

EnemyPilotTuning LoadEnemyPilotTuning() {
    EnemyPilotTuning tuning;
    DataFile file = ReadDataFile("AI/EnemyPilot.json", "the enemy pilot uses its defaults");
    // Without a root the defaults stand and Source stays empty.
    if (!file.Root) return tuning;
    ReadEnemyPilotTuning(*file.Root, tuning);
    tuning.Source = std::move(file.Path);
    return tuning;
}

std::string_view DifficultyName(int difficulty) {
    // The view refers to a string literal, so callers may keep it.
    return difficulty == 0 ? "easy" : difficulty == 2 ? "hard" : "normal";
}
