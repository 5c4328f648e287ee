/*
 * Turns the hangar's state into JSON and back. Reading looks for a "hangar" object in the root and
 * changes only what it finds in a usable form, so the caller's values serve as defaults. Writing
 * returns just that inner object, which has to be stored under "hangar" to be read again.
 */
#include "Menus/HangarStateFile.h"

#include <algorithm>
#include <cmath>

using Engine::JsonValue;

namespace {

// Rounds, then limits: with 0 to 4, 2.6 gives 3 and 9 gives 4. A value that isn't a number gives
// `otherwise` as it stands.
int RoundedInt(const JsonValue& value, int otherwise, int min, int max) {
    return value.IsNumber() ? std::clamp(Engine::SaturateToInt(std::round(value.AsNumber()), otherwise), min, max)
                            : otherwise;
}

} // namespace

void ReadHangarState(const JsonValue& root, HangarState& hangar) {
    const JsonValue* section = root.Find("hangar");
    if (!section || !section->IsObject()) return;
    const JsonValue& object = *section;

    Engine::GetJsonString(object, "mech", hangar.Mech);
    if (const JsonValue* groups = object.Find("groups"); groups && groups->IsObject()) {
        // Cleared only once the file is known to have groups; they then replace the old ones as a
        // whole.
        hangar.Groups.clear();
        for (const auto& [key, list] : groups->AsObject()) {
            if (!list.IsArray()) continue;
            std::vector<int>& mounts = hangar.Groups[key];
            mounts.clear();
            // An entry that isn't a number becomes 1 instead of being dropped, so later entries
            // keep their positions: [2, "x", 7] reads as 2, 1, 4.
            for (const JsonValue& group : list.AsArray()) mounts.push_back(RoundedInt(group, 1, 0, 4));
        }
    }
    if (const JsonValue* armor = object.Find("armor"); armor && armor->IsObject()) {
        hangar.Armor.clear();
        for (const auto& [mechClass, sections] : armor->AsObject()) {
            if (!sections.IsObject()) continue;
            std::map<std::string, int>& shares = hangar.Armor[mechClass];
            // Here a share that isn't a number is left out. Others are held to 20 to 80, so 95
            // becomes 80.
            for (const auto& [section, share] : sections.AsObject())
                if (share.IsNumber()) shares[section] = RoundedInt(share, 60, 20, 80);
        }
    }
    // An empty name keeps the paint that was set before.
    if (const JsonValue* paint = object.Find("paint"); paint && !paint->AsString().empty())
        hangar.Paint = paint->AsString();
    if (const JsonValue* pilot = object.Find("pilot")) Engine::GetJsonString(*pilot, "name", hangar.PilotName);
    // A negative count becomes 0.
    if (const JsonValue* missions = object.Find("missionsCompleted"); missions && missions->IsNumber())
        hangar.MissionsCompleted = RoundedInt(*missions, 0, 0, 1 << 30);
}

JsonValue WriteHangarState(const HangarState& hangar) {
    JsonValue groups = JsonValue::MakeObject();
    for (const auto& [key, mounts] : hangar.Groups) {
        JsonValue list = JsonValue::MakeArray();
        // Written without limits; the ranges are applied on reading.
        for (const int group : mounts) list.Append(group);
        groups.Set(key, std::move(list));
    }
    JsonValue armor = JsonValue::MakeObject();
    for (const auto& [mechClass, sections] : hangar.Armor) {
        JsonValue shares = JsonValue::MakeObject();
        for (const auto& [section, share] : sections) shares.Set(section, share);
        armor.Set(mechClass, std::move(shares));
    }
    JsonValue pilot = JsonValue::MakeObject();
    pilot.Set("name", hangar.PilotName);

    JsonValue object = JsonValue::MakeObject();
    object.Set("mech", hangar.Mech);
    // The parts are moved in, so they mustn't be used after this.
    object.Set("groups", std::move(groups));
    object.Set("armor", std::move(armor));
    object.Set("paint", hangar.Paint);
    object.Set("pilot", std::move(pilot));
    object.Set("missionsCompleted", hangar.MissionsCompleted);
    return object;
}
