/*
 * Reads and writes the design numbers of mech classes as JSON, driven by one table that pairs each
 * key with a member of MechClass. LoadMechClass starts from the defaults, lays the file's values
 * over them, then puts height, speed and coolant back within bounds. SaveMechClass walks the same
 * table the other way. LoadMechClasses does the loading for the whole roster and leaves out what
 * fails.
 */
#include "Mech/MechClass.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

#include <fmt/format.h>

using Engine::JsonValue;

namespace {

// The single list of numbers that are loaded and saved: a member without a row here is neither
// read nor written. Each row sets one of the two member pointers and leaves the other null, and
// the order must stay that of the record.
constexpr MechClassField kFields[] = {
    {"height", &MechClass::Height, nullptr},
    {"mass", &MechClass::Mass, nullptr},
    {"strideLength", &MechClass::StrideLength, nullptr},
    {"topSpeedKmh", &MechClass::TopSpeedKmh, nullptr},
    {"reverseSpeedKmh", &MechClass::ReverseSpeedKmh, nullptr},
    {"accelerationSeconds", &MechClass::AccelerationSeconds, nullptr},
    {"legTurnRate", &MechClass::LegTurnRate, nullptr},
    {"torsoTwistRange", &MechClass::TorsoTwistRange, nullptr},
    {"torsoTwistRate", &MechClass::TorsoTwistRate, nullptr},
    {"maxSlope", &MechClass::MaxSlope, nullptr},
    {"stepOverHeight", &MechClass::StepOverHeight, nullptr},
    {"windUpSeconds", &MechClass::WindUpSeconds, nullptr},
    {"brakeFraction", &MechClass::BrakeFraction, nullptr},
    {"fullSpeedTurn", &MechClass::FullSpeedTurn, nullptr},
    {"centerTorsoRate", &MechClass::CenterTorsoRate, nullptr},
    {"braceSeconds", &MechClass::BraceSeconds, nullptr},
    {"crouchHeight", &MechClass::CrouchHeight, nullptr},
    {"crouchSpeedCap", &MechClass::CrouchSpeedCap, nullptr},
    {"crouchSeconds", &MechClass::CrouchSeconds, nullptr},
    {"footfall", &MechClass::Footfall, nullptr},
    {"thrusterDistance", &MechClass::ThrusterDistance, nullptr},
    {"thrusterShake", &MechClass::ThrusterShake, nullptr},
    {"thrusterHeat", &MechClass::ThrusterHeat, nullptr},
    {"jumpFactor", &MechClass::JumpFactor, nullptr},
    {"headArmor", &MechClass::HeadArmor, nullptr},
    {"headStructure", &MechClass::HeadStructure, nullptr},
    {"centerTorsoArmor", &MechClass::CenterTorsoArmor, nullptr},
    {"centerTorsoStructure", &MechClass::CenterTorsoStructure, nullptr},
    {"sideTorsoArmor", &MechClass::SideTorsoArmor, nullptr},
    {"sideTorsoStructure", &MechClass::SideTorsoStructure, nullptr},
    {"armArmor", &MechClass::ArmArmor, nullptr},
    {"armStructure", &MechClass::ArmStructure, nullptr},
    {"legsArmor", &MechClass::LegsArmor, nullptr},
    {"legsStructure", &MechClass::LegsStructure, nullptr},
    {"sideArmorShare", &MechClass::SideArmorShare, nullptr},
    {"rearArmorShare", &MechClass::RearArmorShare, nullptr},
    {"heatCapacity", &MechClass::HeatCapacity, nullptr},
    {"heatDissipationRest", &MechClass::HeatDissipationRest, nullptr},
    {"heatDissipationFull", &MechClass::HeatDissipationFull, nullptr},
    {"heatTwistPenalty", &MechClass::HeatTwistPenalty, nullptr},
    {"overheatDamage", &MechClass::OverheatDamage, nullptr},
    {"powerDownSeconds", &MechClass::PowerDownSeconds, nullptr},
    {"minDarkSeconds", &MechClass::MinDarkSeconds, nullptr},
    {"restartHeat", &MechClass::RestartHeat, nullptr},
    {"darkCoolingFactor", &MechClass::DarkCoolingFactor, nullptr},
    {"startupTimeScale", &MechClass::StartupTimeScale, nullptr},
    {"overrideDamage", &MechClass::OverrideDamage, nullptr},
    {"overrideEndHeat", &MechClass::OverrideEndHeat, nullptr},
    {"coolantFlushHeat", &MechClass::CoolantFlushHeat, nullptr},
    {"coolantCharges", nullptr, &MechClass::CoolantCharges},
    {"powerChangeSeconds", &MechClass::PowerChangeSeconds, nullptr},
    {"powerDamageUp", &MechClass::PowerDamageUp, nullptr},
    {"powerShotHeatUp", &MechClass::PowerShotHeatUp, nullptr},
    {"powerDamageDown", &MechClass::PowerDamageDown, nullptr},
    {"powerSpeedUp", &MechClass::PowerSpeedUp, nullptr},
    {"powerTurnUp", &MechClass::PowerTurnUp, nullptr},
    {"powerSpeedDown", &MechClass::PowerSpeedDown, nullptr},
    {"powerCoolingUp", &MechClass::PowerCoolingUp, nullptr},
    {"powerCoolingDown", &MechClass::PowerCoolingDown, nullptr},
    {"collisionRadius", &MechClass::CollisionRadius, nullptr},
    {"groundPressure", &MechClass::GroundPressure, nullptr},
    {"slopeUphill", &MechClass::SlopeUphill, nullptr},
    {"slopeUphillMax", &MechClass::SlopeUphillMax, nullptr},
    {"slopeDownhill", &MechClass::SlopeDownhill, nullptr},
    {"slopeDownhillGrip", &MechClass::SlopeDownhillGrip, nullptr},
    {"slopeClimbHeat", &MechClass::SlopeClimbHeat, nullptr},
    {"tonnage", &MechClass::Tonnage, nullptr},
    {"slots", nullptr, &MechClass::Slots},
};

// These are file names without their ending, not MechClass::Name, which comes from inside each
// file. Their order is the order of the loaded list.
constexpr const char* kRoster[] = {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"};

} // namespace

std::span<const MechClassField> MechClassFields() {
    return kFields;
}

void ReadMechClassFields(const JsonValue& object, MechClass& mechClass) {
    Engine::GetJsonString(object, "name", mechClass.Name);
    for (const MechClassField& field : kFields) {
        // A null Float means that the number is an int, as with "coolantCharges" and "slots". A
        // row with both pointers null would go through a null member pointer here.
        if (field.Float)
            Engine::GetJsonFloat(object, field.Key, mechClass.*field.Float);
        else
            Engine::JsonGetInt(object, field.Key, mechClass.*field.Int);
    }
}

void WriteMechClassFields(JsonValue& object, const MechClass& mechClass) {
    object.Set("name", mechClass.Name);
    // Get widens floats and ints alike to double, so one loop writes both kinds. File has no row
    // and so isn't saved.
    for (const MechClassField& field : kFields) object.Set(field.Key, field.Get(mechClass));
}

// Bounds that LoadMechClass puts on values from a file. SaveMechClass doesn't apply them, so a
// class changed in memory is written as it is.
constexpr float kLowest = 1, kTallest = 100; ///< Metres.
constexpr float kFastest = 1000;             ///< km/h
constexpr int kMostCoolant = 100;            ///< Charges: the instruments show each one.

std::optional<MechClass> LoadMechClass(const std::filesystem::path& file) {
    const std::string path = Engine::ToUtf8(file);
    std::string error;
    const std::optional<JsonValue> root = ReadJsonObject(file, error);
    if (!root) {
        // An empty error after a failed read is taken to mean that the file itself couldn't be
        // read; otherwise the error says what is wrong with its content.
        if (error.empty())
            ErrorGame("Could not read {}", path);
        else
            ErrorGame("{} is not a mech class: {}", path, error);
        return std::nullopt;
    }

    // Starts out as the Medium, name included, so a file that holds only "mass" still gives a
    // whole class, 12 m tall and called Medium.
    MechClass mechClass;
    ReadMechClassFields(*root, mechClass);
    // Both ends are allowed: 1 and 100 pass, while 120 is replaced by the default 12, not cut to
    // 100. The test is a negated range because a NaN fails every comparison and so would be
    // replaced too.
    if (!(mechClass.Height >= kLowest && mechClass.Height <= kTallest)) {
        const float height = MechClass{}.Height;
        WarnGame("{}: a mech {} m tall can't stand anywhere: {} m", path, mechClass.Height, height);
        mechClass.Height = height;
    }
    // Follows the same pattern as the height: 0 passes, so a class may stand still, and 1200
    // becomes the default 26.
    if (!(mechClass.TopSpeedKmh >= 0 && mechClass.TopSpeedKmh <= kFastest)) {
        const float speed = MechClass{}.TopSpeedKmh;
        WarnGame("{}: no mech drives at {} km/h: {} km/h", path, mechClass.TopSpeedKmh, speed);
        mechClass.TopSpeedKmh = speed;
    }
    // Here the value is cut to the limit instead of going back to the default: 250 charges become
    // 100, not 2.
    if (mechClass.CoolantCharges > kMostCoolant) {
        WarnGame("{}: no mech carries {} coolant charges: {}", path, mechClass.CoolantCharges, kMostCoolant);
        mechClass.CoolantCharges = kMostCoolant;
    }
    // Set last, by hand, since the table doesn't cover it; it tells a loaded class from a built-in
    // one, whose path is empty.
    mechClass.File = file;
    return mechClass;
}

// The class is const here, so after saving to another place its File still names the file that it
// was read from.
bool SaveMechClass(const MechClass& mechClass, const std::filesystem::path& file) {
    JsonValue object = JsonValue::MakeObject();
    WriteMechClassFields(object, mechClass);
    std::string error;
    if (!Engine::WriteFileAtomic(file, object.Dump() + "\n", true, &error)) {
        ErrorGame("Could not save {}: {}", Engine::ToUtf8(file), error);
        return false;
    }
    LogGame("Saved {}", Engine::ToUtf8(file));
    return true;
}

std::vector<MechClass> LoadMechClasses() {
    std::vector<MechClass> classes;
    for (const char* name : kRoster) {
        const std::filesystem::path file = Engine::FindAssetPath(fmt::format("Mechs/{}.json", name));
        // A class that is skipped closes the gap: without Medium, Heavy moves from index 2 to 1.
        // Look classes up by name, not by their place in kRoster.
        if (file.empty())
            ErrorGame("Mech class not found: Assets/Mechs/{}.json", name);
        else if (std::optional<MechClass> mechClass = LoadMechClass(file))
            classes.push_back(std::move(*mechClass));
    }
    // With nothing loaded, one default Medium is added, so callers can take the first class
    // without a check.
    if (classes.empty()) classes.emplace_back();
    LogGame("{} mech classes", classes.size());
    return classes;
}
