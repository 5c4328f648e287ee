/*
 * Decides which side an enemy mech fights for, and turns a mission's sides into JSON and back.
 * SideOf and Describe heed a third side only if it differs from the other two, while ToJson writes
 * whatever is named. Reading lowers the ids and gives up on a bad relation.
 */
#include "Factions/MissionSides.h"

#include "Core/NameTable.h"

using Engine::JsonValue;

const std::string& MissionSides::SideOf(int index, int count) const {
    // With 5 mechs, 5 / 2 = 2, so numbers 3 and 4 fight for the third side and the leader stays
    // with the enemy.
    return HasThird() && count >= 2 && index >= count - count / 2 ? Third : Enemy;
}

std::string MissionSides::Describe() const {
    return HasThird() ? fmt::format("{} vs {} vs {}", Player, Enemy, Third) : fmt::format("{} vs {}", Player, Enemy);
}

JsonValue MissionSides::ToJson() const {
    JsonValue json;
    json.Set("player", Player);
    json.Set("enemy", Enemy);
    if (!Third.empty()) json.Set("third", Third);
    if (!Relations.Pairs.empty()) json.Set("relations", WriteRelations(Relations));
    return json;
}

std::optional<MissionSides> ParseMissionSides(const JsonValue& json, std::string& error) {
    if (!json.IsObject()) {
        error = "factions: not an object";
        return std::nullopt;
    }
    MissionSides sides;
    const auto readId = [&](const char* key, std::string& id) {
        Engine::GetJsonString(json, key, id);
        id = Engine::ToLowerAscii(id);
    };
    readId("player", sides.Player);
    readId("enemy", sides.Enemy);
    readId("third", sides.Third);
    const JsonValue* relations = json.Find("relations");
    if (relations && !ParseRelations(sides.Relations, *relations, error)) return std::nullopt;
    sides.Styled = true;
    return sides;
}
