/*
 * Reads the hangar's JSON tables into one HangarData and answers lookups on them. LoadHangarData
 * runs five loaders in turn on the same object; each fills its own part and fails only when its
 * file can't be read or lacks its main list. A bad entry inside a list is skipped or keeps
 * defaults, and the load still counts as good. The lookups search from the front, so the first of
 * several equal entries wins. They return pointers into the vectors, which hold only until that
 * table changes.
 */
#include "Menus/HangarData.h"

#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include <algorithm>
#include <cmath>

using Engine::JsonValue;

namespace {

// Shared by LoadChassis and ChassisRuleText, so a class without a rule reads the same as one whose
// rule asks for no mission.
constexpr const char* kFromStart = "From the start";

std::optional<JsonValue> ReadHangarFile(const char* name) {
    const std::filesystem::path path = Engine::FindAssetPath(std::filesystem::path("Hangar") / name);
    std::string reason = path.empty() ? "not found" : "can't be read";
    std::optional<JsonValue> json = ReadJsonObject(path, reason);
    if (!json) ErrorGame("Hangar: Assets/Hangar/{}: {}", name, reason);
    return json;
}

/// The list that the file is about.
std::optional<JsonValue::Array> ReadHangarList(const char* name, const char* key) {
    const std::optional<JsonValue> json = ReadHangarFile(name);
    if (!json) return std::nullopt;
    const JsonValue* list = json->Find(key);
    // Returned by value, because the pointer leads into json, which ends with this function.
    if (list && list->IsArray()) return list->AsArray();
    ErrorGame("Hangar: {} has no \"{}\" list", name, key);
    return std::nullopt;
}

// Leaves the colour as it was when the value is missing or has fewer than three entries, so the
// defaults of PaintScheme stand. A list of 1.5, 0.5 and -1 gives 1, 0.5 and 0; a fourth entry is
// ignored.
void ReadSchemeColour(const JsonValue* value, Engine::Color& color) {
    if (!value || value->AsArray().size() < 3) return;
    const auto channel = [&](std::size_t index) { return std::clamp(value->AsArray()[index].AsFloat(), 0.0f, 1.0f); };
    color = {channel(0), channel(1), channel(2), 1};
}

// Rounds to the nearest whole number and then raises it to the least one allowed: 0.4 with a least
// of 1 gives 1. The fallback for a missing key or another type is returned as it is, without that
// lower limit.
int ReadWhole(const JsonValue& object, const char* key, int otherwise, int least) {
    const JsonValue* value = object.Find(key);
    if (!value || !value->IsNumber()) return otherwise;
    return std::max(least, Engine::SaturateToInt(std::round(value->AsNumber()), otherwise));
}

bool LoadPaint(HangarData& data) {
    const std::optional<JsonValue::Array> list = ReadHangarList("Paint.json", "schemes");
    if (!list) return false;
    for (const JsonValue& element : *list) {
        PaintScheme scheme;
        Engine::GetJsonString(element, "id", scheme.Id);
        if (scheme.Id.empty()) {
            ErrorGame("Hangar: Paint.json: a scheme needs an \"id\"");
            continue;
        }
        scheme.Name = scheme.Id;
        Engine::GetJsonString(element, "name", scheme.Name);
        const JsonValue* hull = element.Find("hull");
        // A missing hull and a null one mean the same. SchemeHullColour then returns nothing,
        // while the swatch in the paint list still draws Hull.
        scheme.KeepsOwnCoat = !hull || hull->IsNull();
        ReadSchemeColour(hull, scheme.Hull);
        ReadSchemeColour(element.Find("trim"), scheme.Trim);
        Engine::GetJsonString(element, "note", scheme.Note);
        data.Schemes.push_back(std::move(scheme));
    }
    return true;
}

bool LoadSkills(HangarData& data) {
    const std::optional<JsonValue::Array> list = ReadHangarList("Skills.json", "lines");
    if (!list) return false;
    for (const JsonValue& element : *list) {
        // Added before its nodes are looked at, so a line without nodes stays in the table, empty.
        // The reference holds until the next line is added.
        SkillLine& line = data.Lines.emplace_back();
        Engine::GetJsonString(element, "name", line.Name);
        const JsonValue* nodes = element.Find("nodes");
        if (!nodes) continue;
        for (const JsonValue& child : nodes->AsArray()) {
            SkillNode& node = line.Nodes.emplace_back();
            Engine::GetJsonString(child, "name", node.Name);
            Engine::GetJsonString(child, "effect", node.Effect);
        }
    }
    return true;
}

bool LoadChassis(HangarData& data) {
    const std::optional<JsonValue::Array> list = ReadHangarList("Chassis.json", "chassis");
    if (!list) return false;
    for (const JsonValue& element : *list) {
        ChassisRule rule;
        Engine::GetJsonString(element, "name", rule.Name);
        // FindChassisRule goes by name, so a rule without one would be of no use.
        if (rule.Name.empty()) continue;
        rule.Mission = ReadWhole(element, "mission", 0, 0);
        Engine::JsonGetBool(element, "bonus", rule.Bonus);
        // The wording when the file gives none. Bonus comes before the mission number: a bonus
        // unit with mission 3 still reads "Bonus unit".
        rule.Rule = rule.Bonus ? "Bonus unit" : rule.Mission > 0 ? "After a campaign mission" : kFromStart;
        Engine::GetJsonString(element, "rule", rule.Rule);
        data.Chassis.push_back(std::move(rule));
    }
    return true;
}

bool LoadArmoury(HangarData& data) {
    const std::optional<JsonValue::Array> list = ReadHangarList("Armoury.json", "weapons");
    if (!list) return false;
    // Entries that aren't strings and weapons that don't load are left out, so the armoury can be
    // shorter than the list in the file.
    for (const JsonValue& name : *list)
        if (std::optional<WeaponDef> weapon = name.IsString() ? LoadWeaponDef(name.AsString()) : std::nullopt)
            data.Armoury.push_back(std::move(*weapon));
    return true;
}

bool LoadPilot(HangarData& data) {
    const std::optional<JsonValue> json = ReadHangarFile("Pilot.json");
    if (!json) return false;
    Engine::GetJsonString(*json, "defaultName", data.DefaultCallsign);
    if (const JsonValue* callsigns = json->Find("callsigns"))
        for (const JsonValue& callsign : callsigns->AsArray())
            if (!callsign.AsString().empty()) data.Callsigns.push_back(callsign.AsString());
    // The value already in the struct, 1000, is the fallback; a 0 in the file becomes 1.
    data.XpPerLevel = ReadWhole(*json, "xpPerLevel", data.XpPerLevel, 1);
    return true;
}

} // namespace

HangarData LoadHangarData() {
    HangarData data;
    data.Loaded = true;
    // The &= doesn't stop at the first failure as && would, so one broken file doesn't keep the
    // others from loading.
    for (const auto load : {LoadPaint, LoadSkills, LoadChassis, LoadArmoury, LoadPilot}) data.Loaded &= load(data);
    LogGame("Hangar data: {} paint schemes, {} skill lines, {} chassis rules, {} weapons in the armoury, {} callsigns",
            data.Schemes.size(), data.Lines.size(), data.Chassis.size(), data.Armoury.size(), data.Callsigns.size());
    return data;
}

const PaintScheme* HangarData::FindScheme(std::string_view id) const {
    const auto found = std::ranges::find(Schemes, id, &PaintScheme::Id);
    return found == Schemes.end() ? nullptr : &*found;
}

std::optional<Engine::Color> HangarData::SchemeHullColour(std::string_view id) const {
    const PaintScheme* scheme = FindScheme(id);
    if (!scheme || scheme->KeepsOwnCoat) return std::nullopt;
    return scheme->Hull;
}

const ChassisRule* HangarData::FindChassisRule(std::string_view className) const {
    const auto found = std::ranges::find_if(
        Chassis, [&](const ChassisRule& rule) { return Engine::EqualsIgnoringCase(rule.Name, className); });
    return found == Chassis.end() ? nullptr : &*found;
}

// A class without a rule is open from the start. With Mission 3 a class is locked after two
// missions and open after three.
bool HangarData::IsChassisUnlocked(std::string_view className, int missionsCompleted) const {
    const ChassisRule* rule = FindChassisRule(className);
    return !rule || rule->Bonus || missionsCompleted >= rule->Mission;
}

// The view leads into the rule's own string, so it must not outlive the table.
std::string_view HangarData::ChassisRuleText(std::string_view className) const {
    const ChassisRule* rule = FindChassisRule(className);
    return rule ? std::string_view(rule->Rule) : kFromStart;
}
