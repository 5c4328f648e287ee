/*
 * Reads the default bindings and reads and writes the player's changes to them. LoadBindingsFile
 * goes through ParseBindings and ParseMap, which fill the maps, actions and contexts that the rest
 * of InputSystem works with. LoadSavedBindings goes through ApplySavedBindings, which replaces
 * only the bindings of actions that already exist, so the defaults must be loaded first.
 * SaveBindings writes the actions whose bindings differ from their defaults.
 */
#include "Input/InputSystem.h"

#include "Core/Files.h"
#include "Core/JsonMember.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/UnreadFile.h"

#include <algorithm>
#include <array>

// The bindings files of InputSystem: the defaults of engine and game, and the player's changes.
namespace Engine {

namespace {

// Shared by the default files and the player's file: raising it makes both kinds of older file be
// refused.
constexpr int kBindingsVersion = 1;
// The position is all FindName has to make an ActionType from, so the order must follow that enum.
constexpr std::array<std::string_view, 3> kTypeNames{"button", "axis", "vector2"};

} // namespace

// Collects errors and carries on: a map without a usable name is dropped whole, a faulty action or
// binding alone. What was readable is added even if the file as a whole is then reported as
// faulty.
void InputSystem::ParseMap(const JsonValue& value, std::vector<std::string>& errors) {
    InputMap map;
    map.Name = JsonMember(value, "name").AsString();
    map.DisplayName = map.Name;
    GetJsonString(value, "displayName", map.DisplayName);
    map.Always = JsonMember(value, "always").AsBool();
    // An "always" map counts as global too, so CollectActiveMaps finds it both with and without a
    // modal context.
    map.Global = map.Always || JsonMember(value, "global").AsBool();
    // The number of files read before this one; ParseBindings raises it after the last map, so the
    // maps of one file share it.
    map.File = m_Files;
    if (map.Name.empty()) {
        errors.emplace_back("a map without a name");
        return;
    }
    // Also compares with maps from earlier files: a later file can't extend or replace a map.
    if (std::any_of(m_Maps.begin(), m_Maps.end(), [&](const InputMap& other) { return other.Name == map.Name; })) {
        errors.push_back(fmt::format("map '{}' twice", map.Name));
        return;
    }

    for (const JsonValue& element : JsonMember(value, "actions").AsArray()) {
        InputAction action;
        action.Name = JsonMember(element, "name").AsString();
        action.DisplayName = action.Name;
        GetJsonString(element, "displayName", action.DisplayName);
        action.Map = map.Name;
        // Action names are unique across all maps and files, since FindAction looks them up by
        // name alone. Actions added earlier in this same loop are found as well.
        if (action.Name.empty() || FindAction(action.Name)) {
            errors.push_back(action.Name.empty() ? fmt::format("an action without a name in '{}'", map.Name)
                                                 : fmt::format("action '{}' twice", action.Name));
            continue;
        }
        if (const JsonValue* type = element.Find("type")) {
            if (const auto known = FindName<ActionType>(kTypeNames, type->AsString()))
                action.Type = *known;
            else
                errors.push_back(fmt::format("{}: unknown type '{}'", action.Name, type->AsString()));
        }
        action.Development = JsonMember(element, "development").AsBool();
        action.SharesKeys = JsonMember(element, "sharesKeys").AsBool();
        // Bindings given for a development action are not read, and ApplySavedBindings skips such
        // actions too, so no file can bind one.
        if (!action.Development) {
            for (const JsonValue& binding : JsonMember(element, "bindings").AsArray()) {
                std::string error;
                if (const auto read = BindingFromJson(binding, error))
                    action.Bindings.push_back(*read);
                else
                    errors.push_back(fmt::format("{}: {}", action.Name, error));
            }
        }
        // The state that SaveBindings compares with and ResetBindings returns to.
        action.DefaultBindings = action.Bindings;
        map.Actions.push_back(action.Name);
        // The size before push_back is the index the action is about to get, so this must come
        // first. It also needs the name, which the move takes away. Indices stay right when
        // m_Actions grows; pointers would not.
        m_ActionIndices.emplace(action.Name, m_Actions.size());
        m_Actions.push_back(std::move(action));
    }
    m_Maps.push_back(std::move(map));
}

// With an unsuitable version nothing is read. Otherwise the readable parts are kept even when the
// result is false, and the errors are appended to what the string already holds, separated by ";
// ".
bool InputSystem::ParseBindings(const JsonValue& root, std::string& errors) {
    std::vector<std::string> found;
    std::string versionError;
    if (!CheckJsonVersion(root, "bindings file", kBindingsVersion, &versionError).Ok) {
        found.push_back(versionError);
    } else {
        for (const JsonValue& map : JsonMember(root, "maps").AsArray()) ParseMap(map, found);
        for (const auto& [name, maps] : JsonMember(root, "contexts").AsObject()) {
            InputContext context{name, {}};
            for (const JsonValue& map : maps.AsArray()) context.Maps.push_back(map.AsString());
            const auto earlier = std::find_if(m_Contexts.begin(), m_Contexts.end(),
                                              [&](const InputContext& other) { return other.Name == context.Name; });
            // A context of the same name is replaced as a whole, not merged, so a later file must
            // repeat the maps it wants to keep.
            if (earlier == m_Contexts.end())
                m_Contexts.push_back(std::move(context));
            else
                *earlier = std::move(context);
        }
        ++m_Files;
        // Makes the next update work out the active maps again, now with the new ones.
        m_ContextsChanged = true;
    }
    for (const std::string& error : found) errors += (errors.empty() ? "" : "; ") + error;
    return found.empty();
}

bool InputSystem::LoadBindingsFile(const std::filesystem::path& path, std::string* error) {
    std::string message;
    if (const std::optional<std::string> text = ReadFile(path)) {
        std::string details;
        const std::optional<JsonValue> root = JsonValue::Parse(*text, &details);
        // Both steps put their errors into details, so broken JSON and faulty contents are
        // reported the same way.
        if (root && ParseBindings(*root, details)) return true;
        message = ToUtf8(path) + ": " + details;
    } else {
        message = "file not found: " + ToUtf8(path);
    }
    if (error) *error = std::move(message);
    return false;
}

JsonValue InputSystem::SaveBindings() const {
    JsonValue bindings = JsonValue::MakeObject();
    for (const InputAction& action : m_Actions) {
        // Leaving out unchanged actions lets later changes to the defaults reach the player. An
        // action stripped of its bindings does differ and is saved as an empty list, which keeps
        // it unbound after loading.
        if (action.Bindings == action.DefaultBindings) continue;
        JsonValue list = JsonValue::MakeArray();
        for (const InputBinding& binding : action.Bindings) list.Append(BindingToJson(binding));
        bindings.Set(action.Name, std::move(list));
    }
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kBindingsVersion);
    root.Set("bindings", std::move(bindings));
    return root;
}

// Each action is judged by itself: one bad entry refuses the whole list for that action, while the
// others are still applied. DefaultBindings is left alone, so the player can go back.
void InputSystem::ApplySavedBindings(const JsonValue& root) {
    std::string error;
    if (!CheckJsonVersion(root, "the saved key bindings", kBindingsVersion, &error).Ok) {
        Log(LogLevel::Warn, LogCategory::Core, "Ignoring {}: keeping the defaults", error);
        return;
    }
    for (const auto& [name, list] : JsonMember(root, "bindings").AsObject()) {
        InputAction* action = FindAction(name);
        if (!action) {
            Log(LogLevel::Warn, LogCategory::Core, "Saved bindings: no action '{}' any more (ignored)", name);
            continue;
        }
        if (action->Development) continue;

        // An unreadable list must not unbind the action.
        std::vector<InputBinding> bindings;
        bool sound = true;
        // May run several times for one list, so that each bad entry gets its own warning.
        const auto refuse = [&](std::string_view reason) {
            sound = false;
            Log(LogLevel::Warn, LogCategory::Core, "Saved bindings: {}: {} (keeping the defaults)", name, reason);
        };
        if (!list.IsArray()) refuse("not a list");
        for (const JsonValue& element : list.AsArray()) {
            if (const auto binding = BindingFromJson(element, error))
                bindings.push_back(*binding);
            else
                refuse(error);
        }
        // An empty list passes too: the player has removed the bindings.
        if (sound) action->Bindings = std::move(bindings);
    }
}

void InputSystem::LoadSavedBindings(const std::filesystem::path& path) {
    const std::optional<std::string> text = ReadFile(path);
    // Without saved bindings the defaults simply stay, and no warning is due.
    if (!text) return;
    std::string error;
    std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    if (!root) {
        // The backup is tried only when the text isn't valid JSON, not for a wrong version or bad
        // entries. This parse doesn't get the error string, so the warning below still tells what
        // was wrong with the file itself.
        if (const auto backup = ReadBackup(path)) root = JsonValue::Parse(*backup);
        Log(LogLevel::Warn, LogCategory::Core, "{} the saved key bindings ({}): {}",
            root ? "Taking the copy from before the last change of" : "Ignoring", ToUtf8(path), error);
        if (!root) return;
    }
    ApplySavedBindings(*root);
    Log(LogLevel::Info, LogCategory::Core, "Loaded the player's key bindings from {}", ToUtf8(path));
}

} // namespace Engine
