/*
 * Reads a control profile from its JSON file, writes one back and lists the actions that its
 * bindings name. Loading starts from the struct's defaults and lays over them what the file holds;
 * only a file that can't be read as an object or fails the version check gives no profile. The
 * tuning and the bindings stay raw JSON here, to be parsed when the profile is applied.
 */
#include "Controls/ControlProfile.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

#include <fmt/format.h>

#include <utility>

using Engine::JsonValue;

namespace {

// Written by SaveControlProfile and checked by LoadControlProfile, so both move together.
constexpr int kVersion = 1;

// A missing or empty string leaves the text alone, so a blank displayName shows the id and a blank
// model stays classic.
void ReadNonEmpty(const JsonValue& object, const char* key, std::string& text) {
    std::string value;
    Engine::GetJsonString(object, key, value);
    if (!value.empty()) text = std::move(value);
}

void ReadObject(const JsonValue& object, const char* key, JsonValue& value) {
    if (const JsonValue* member = object.Find(key); member && member->IsObject()) value = *member;
}

} // namespace

std::optional<ControlProfile> LoadControlProfile(const std::filesystem::path& file) {
    const std::string path = Engine::ToUtf8(file);
    // Stands when ReadJsonObject gives no reason of its own.
    std::string error = "can't open it";
    const std::optional<JsonValue> root = ReadJsonObject(file, error);
    if (!root) {
        ErrorGame("{} is not a control profile: {}", path, error);
        return std::nullopt;
    }
    if (!Engine::CheckJsonVersion(*root, "control profile", kVersion, &error).Ok) {
        ErrorGame("{}: {}", path, error);
        return std::nullopt;
    }

    ControlProfile profile;
    const std::string name = Engine::ToUtf8(file.filename());
    // Cuts at the first dot: Classic.profile.json gives Classic. The id isn't stored in the file,
    // so a profile saved under another name loads with another id.
    profile.Id = name.substr(0, name.find('.'));
    profile.DisplayName = profile.Id;
    profile.Path = file;
    ReadNonEmpty(*root, "displayName", profile.DisplayName);
    Engine::GetJsonString(*root, "description", profile.Description);
    ReadNonEmpty(*root, "model", profile.Model);
    ReadNonEmpty(*root, "hud", profile.Hud);
    Engine::GetJsonString(*root, "defaultMech", profile.DefaultMech);
    Engine::GetJsonString(*root, "loadoutVariant", profile.LoadoutVariant);
    ReadObject(*root, "tuning", profile.Tuning);
    ReadObject(*root, "bindings", profile.Bindings);
    if (const JsonValue* camera = root->Find("camera"); camera && camera->IsObject()) {
        ReadCameraTuning(*camera, profile.Camera);
        profile.Camera.Source = file;
        profile.HasOwnCamera = true;
    }
    return profile;
}

bool SaveControlProfile(const ControlProfile& profile, const std::filesystem::path& file) {
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kVersion);
    root.Set("displayName", profile.DisplayName);
    root.Set("description", profile.Description);
    root.Set("model", profile.Model);
    root.Set("hud", profile.Hud);
    if (!profile.DefaultMech.empty()) root.Set("defaultMech", profile.DefaultMech);
    if (!profile.LoadoutVariant.empty()) root.Set("loadoutVariant", profile.LoadoutVariant);
    root.Set("tuning", profile.Tuning);
    // Written only for a profile with its own camera, because the mere presence of the object sets
    // HasOwnCamera on the next load.
    if (profile.HasOwnCamera) {
        JsonValue camera = JsonValue::MakeObject();
        WriteCameraTuning(camera, profile.Camera);
        root.Set("camera", std::move(camera));
    }
    root.Set("bindings", profile.Bindings);

    std::string error;
    if (!Engine::WriteFileAtomic(file, root.Dump(), true, &error)) {
        ErrorGame("Could not save {}: {}", Engine::ToUtf8(file), error);
        return false;
    }
    LogGame("Saved {}", Engine::ToUtf8(file));
    return true;
}

std::vector<std::string> ProfileActionNames(const ControlProfile& profile, bool onlyBound) {
    std::vector<std::string> names;
    const JsonValue* maps = profile.Bindings.Find("maps");
    if (!maps) return names;
    for (const JsonValue& map : maps->AsArray()) {
        const JsonValue* actions = map.Find("actions");
        if (!actions) continue;
        for (const JsonValue& action : actions->AsArray()) {
            const JsonValue *name = action.Find("name"), *bindings = action.Find("bindings");
            // With onlyBound, an action whose list of bindings is empty or absent is left out; by
            // default its name counts too.
            const bool bound = bindings && !bindings->AsArray().empty();
            if (name && !name->AsString().empty() && (bound || !onlyBound)) names.push_back(name->AsString());
        }
    }
    return names;
}
