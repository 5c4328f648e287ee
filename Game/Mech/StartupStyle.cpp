/*
 * Builds startup styles from JSON files laid over a fallback, and caches them by name.
 * StartupStyleFor serves from the cache or calls LoadStartupStyle, which finds the file and has
 * ParseStartupStyle read it. The standard style comes first, from its own file over the values in
 * StandardStartupStyle; the other styles then use it as their fallback and take their timing from
 * it.
 */
#include "Mech/StartupStyle.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

#include <fmt/format.h>

#include <map>

using Engine::JsonValue;

namespace {

constexpr const char* kFolder = "Mechs/Startup";

constexpr struct {
    std::string_view Name;
    int Bit;
} kSystems[] = {
    {"reactor", MechSystem::Reactor}, {"lamps", MechSystem::Lamps},         {"displays", MechSystem::Displays},
    {"sensors", MechSystem::Sensors}, {"actuators", MechSystem::Actuators}, {"weapons", MechSystem::Weapons},
};

int SystemBit(std::string_view name) {
    for (const auto& system : kSystems)
        if (system.Name == name) return system.Bit;
    return 0;
}

// A missing key or one that isn't a list keeps the strings already there. A list replaces them
// all, even an empty one, and its elements that aren't strings are dropped.
void ReadStrings(const JsonValue& object, const char* key, std::vector<std::string>& strings) {
    const JsonValue* list = object.Find(key);
    if (!list || !list->IsArray()) return;
    strings.clear();
    for (const JsonValue& element : list->AsArray())
        if (element.IsString()) strings.push_back(element.AsString());
}

StartupStage ReadStage(const JsonValue& object, const std::string& path) {
    StartupStage stage;
    Engine::GetJsonString(object, "id", stage.Id);
    // The id stands in as the label when the file gives none.
    stage.Label = stage.Id;
    Engine::GetJsonString(object, "label", stage.Label);
    Engine::GetJsonFloat(object, "seconds", stage.Seconds);

    std::vector<std::string> unlocks;
    ReadStrings(object, "unlocks", unlocks);
    for (const std::string& name : unlocks) {
        const int bit = SystemBit(name);
        // An unknown name adds no bit, but the stage stays and still takes its time.
        if (!bit) WarnGame("{}: stage {} unlocks '{}', which isn't a system", path, stage.Id, name);
        stage.Unlocks |= bit;
    }
    return stage;
}

void ReadTiming(const JsonValue& root, const std::string& path, StartupStyle& style) {
    if (const JsonValue* stages = root.Find("stages"); stages && stages->IsArray()) {
        // The file's stages replace the fallback's as a whole. A system that none of them unlocks
        // comes up only when the phase turns to Running.
        style.Stages.clear();
        for (const JsonValue& stage : stages->AsArray())
            if (stage.IsObject()) style.Stages.push_back(ReadStage(stage, path));
    }
    Engine::GetJsonFloat(root, "restartWindowAt", style.RestartWindowAt);
    Engine::GetJsonFloat(root, "restartWindowSeconds", style.RestartWindowSeconds);
    Engine::GetJsonFloat(root, "restartPenaltySeconds", style.RestartPenaltySeconds);
    Engine::GetJsonFloat(root, "shortSeconds", style.ShortSeconds);
}

void ReadLook(const JsonValue& root, StartupStyle& style) {
    Engine::GetJsonString(root, "logo", style.Logo);
    ReadStrings(root, "bootText", style.BootText);
    Engine::GetJsonString(root, "lampTest", style.LampTest);
    ReadStrings(root, "screenOrder", style.ScreenOrder);
    Engine::GetJsonFloat(root, "soundPitch", style.SoundPitch);
    Engine::GetJsonFloat(root, "bootTextLinesPerSecond", style.BootTextLinesPerSecond);
}

// Runs while the map in StartupStyleFor is being initialised, so it mustn't call that function:
// entering a static's initialisation again is undefined behaviour.
StartupStyle MakeStandardStyle() {
    std::unique_ptr<StartupStyle> style = LoadStartupStyle("standard", StandardStartupStyle(), true);
    if (!style) {
        WarnGame("Assets/{}/standard.json not found: the startup is the design's", kFolder);
        return StandardStartupStyle();
    }
    // A file may hold an empty stage list; without this the startup would jump straight to
    // Running.
    if (style->Stages.empty()) style->Stages = StandardStartupStyle().Stages;
    return std::move(*style);
}

} // namespace

StartupStyle StandardStartupStyle() {
    StartupStyle style;
    style.Id = "standard";
    style.Name = "Standard";
    style.Stages = {
        {"reactor", "REACTOR IGNITION", 2.0f, MechSystem::Reactor},
        {"bus", "POWER BUS / LAMP TEST", 0.8f, MechSystem::Lamps},
        {"displays", "DISPLAYS", 1.5f, MechSystem::Displays},
        {"sensors", "SENSORS", 1.2f, MechSystem::Sensors},
        {"actuators", "ACTUATORS", 1.2f, MechSystem::Actuators},
        {"fcs", "FCS / WEAPONS", 0.8f, MechSystem::Weapons},
    };
    style.Logo = "SYSTEM START";
    style.BootText = {"BIOS OK", "CORE TEMP NOMINAL", "BUS 28V OK", "CAMERA LINK ...", "IMAGE OK"};
    style.LampTest = "all";
    style.ScreenOrder = {"status", "main", "heading tape", "mission", "speed gauge", "weapons", "sensor"};
    return style;
}

std::optional<StartupStyle> ParseStartupStyle(const std::filesystem::path& file, const StartupStyle& fallback,
                                              bool withTiming) {
    const std::string path = Engine::ToUtf8(file);
    const auto fail = [&path](std::string_view reason) {
        ErrorGame("Could not read the startup style {}: {}", path, reason);
        return std::nullopt;
    };
    std::string error = "can't open it";
    const std::optional<JsonValue> root = ReadJsonObject(file, error);
    if (!root) return fail(error);

    StartupStyle style = fallback;
    // The file name replaces the fallback's id, and the name then follows the id, so a file
    // without these keys doesn't pass for the fallback style.
    style.Id = Engine::ToUtf8(file.stem());
    Engine::GetJsonString(*root, "id", style.Id);
    style.Name = style.Id;
    Engine::GetJsonString(*root, "name", style.Name);
    if (withTiming) ReadTiming(*root, path, style);
    ReadLook(*root, style);
    return style;
}

std::unique_ptr<StartupStyle> LoadStartupStyle(std::string_view name, const StartupStyle& fallback, bool withTiming) {
    const std::filesystem::path file = Engine::FindAssetPath(fmt::format("{}/{}.json", kFolder, name));
    // Null stands for a missing file as well as an unreadable one; ParseStartupStyle logs only the
    // second.
    if (file.empty()) return nullptr;
    std::optional<StartupStyle> style = ParseStartupStyle(file, fallback, withTiming);
    return style ? std::make_unique<StartupStyle>(std::move(*style)) : nullptr;
}

const StartupStyle& StartupStyleFor(std::string_view name) {
    // A map never moves its elements, so the references hold.
    static std::map<std::string, StartupStyle, std::less<>> styles{{"standard", MakeStandardStyle()}};
    static const StartupStyle& standard = styles.find("standard")->second;
    if (name.empty() || name == "standard" || name == "placeholder") return standard;
    if (const auto known = styles.find(name); known != styles.end()) return known->second;

    std::unique_ptr<StartupStyle> style = LoadStartupStyle(name, standard, false);
    if (!style) WarnGame("Startup style '{}' not found (Assets/{}/{}.json): the standard one", name, kFolder, name);
    // A failed name is cached too, as a copy of the standard style with its id, so the file is
    // tried and the warning given once per name.
    return styles.emplace(name, style ? std::move(*style) : standard).first->second;
}
