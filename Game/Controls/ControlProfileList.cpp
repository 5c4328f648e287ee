/*
 * Loads the listed control profiles, decides which of them the player may choose, and makes one
 * current. Load comes first: it fills Profiles and settles DefaultIndex, which the availability
 * checks build on. Applying a profile creates its model, loads the tuning into it and merges the
 * bindings into the caller's input system, where they stay. Actions that a profile brought in are
 * therefore remembered across applies, so that a later profile which doesn't name them can take
 * their keys away.
 */
#include "Controls/ControlProfile.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/NameTable.h"
#include "Core/Paths.h"

#include <fmt/format.h>

#include <algorithm>

using Engine::InputAction;
using Engine::InputMap;
using Engine::InputSystem;
using Engine::JsonValue;

namespace {

constexpr const char* kListFile = "Controls/Profiles.json";
constexpr const char* kClassic = "Classic";

ControlProfile MakeBuiltInProfile() {
    ControlProfile profile;
    profile.Id = profile.DisplayName = kClassic;
    profile.Description =
        "The approved walking-tank controls (built in: Assets/Controls/Classic.profile.json wasn't found)";
    return profile;
}

} // namespace

void ControlProfileList::Load() {
    Profiles.clear();
    Current = -1;
    std::string defaultId = kClassic;

    const JsonValue root = ReadDataFile(kListFile, "only the built-in Classic controls").Root.value_or(JsonValue());
    if (const JsonValue* id = root.Find("default"); id && !id->AsString().empty()) defaultId = id->AsString();
    const JsonValue* hidden = root.Find("classicHidden");
    ClassicHidden = hidden && hidden->AsBool();
    if (const JsonValue* ids = root.Find("profiles"))
        for (const JsonValue& id : ids->AsArray()) AddProfile(id.AsString());
    if (Profiles.empty()) Profiles.push_back(MakeBuiltInProfile());

    DefaultIndex = Find(defaultId);
    if (DefaultIndex < 0) {
        DefaultIndex = 0;
        WarnGame("Default control profile '{}' isn't listed: {} is the default", defaultId, Profiles[0].Id);
    }
    // Has to follow the choice of DefaultIndex, since the fallback to 0 can land on Classic too.
    // If Classic isn't listed, Find gives -1 and the flag stays.
    if (ClassicHidden && Find(kClassic) == DefaultIndex) {
        WarnGame("Assets/{}: classicHidden is set but Classic is the default: not hidden", kListFile);
        ClassicHidden = false;
    }
    if (ClassicHidden) LogGame("Classic is hidden until its code is entered on the title (#117)");

    std::string names;
    for (const ControlProfile& profile : Profiles)
        names += fmt::format("{}{} ({})", names.empty() ? "" : ", ", profile.Id, profile.Model);
    LogGame("{} control profiles: {}; default {}", Profiles.size(), names, Profiles[DefaultIndex].Id);
}

// The place in the list becomes the profile's index. A file that is missing or fails to load is
// skipped, so later ones move up.
void ControlProfileList::AddProfile(const std::string& id) {
    if (Find(id) >= 0) return WarnGame("Control profile {} listed twice", id);
    const std::filesystem::path file = Engine::FindAssetPath(fmt::format("Controls/{}.profile.json", id));
    if (file.empty())
        ErrorGame("Control profile not found: Assets/Controls/{}.profile.json", id);
    else if (std::optional<ControlProfile> profile = LoadControlProfile(file))
        Profiles.push_back(std::move(*profile));
}

int ControlProfileList::Find(std::string_view id) const {
    const auto profile =
        std::ranges::find_if(Profiles, [id](const ControlProfile& p) { return Engine::EqualsIgnoringCase(p.Id, id); });
    return profile == Profiles.end() ? -1 : static_cast<int>(profile - Profiles.begin());
}

// An index of -1 from Find counts as unavailable, which FindAvailable relies on. The default stays
// available whatever is hidden.
bool ControlProfileList::IsAvailable(int index) const {
    if (index < 0 || index >= static_cast<int>(Profiles.size())) return false;
    return !ClassicHidden || ClassicUnlocked || index == DefaultIndex ||
           !Engine::EqualsIgnoringCase(Profiles[index].Id, kClassic);
}

// Wraps round and tries the start last: with 3 profiles, index 2 tries 0, 1, then 2. A negative
// index counts as 0, and an empty list gives 0.
int ControlProfileList::NextAvailable(int index) const {
    const int count = static_cast<int>(Profiles.size());
    const int start = std::max(index, 0);
    for (int step = 1; step <= count; ++step)
        if (const int next = (start + step) % count; IsAvailable(next)) return next;
    return start;
}

int ControlProfileList::FindAvailable(std::string_view id) const {
    const int index = Find(id);
    return IsAvailable(index) ? index : DefaultIndex;
}

int ControlProfileList::Count() const {
    int count = 0;
    for (int index = 0; index < static_cast<int>(Profiles.size()); ++index) count += IsAvailable(index);
    return count;
}

// Null until a profile is applied, and again after Load. The pointer leads into Profiles and
// doesn't outlast a reload.
const ControlProfile* ControlProfileList::CurrentProfile() const {
    return Current >= 0 && Current < static_cast<int>(Profiles.size()) ? &Profiles[Current] : nullptr;
}

// An index outside the list changes nothing; whether the player may choose the profile is left to
// IsAvailable. The handling isn't written into a mech here: that takes a call of the model's
// Apply.
bool ControlProfileList::ApplyControlProfile(int index, InputSystem& input) {
    if (index < 0 || index >= static_cast<int>(Profiles.size())) return false;
    Current = index;
    const ControlProfile& profile = Profiles[index];
    Model = CreateControlModel(profile.Model);
    if (!Model) {
        WarnGame("Control profile {}: model '{}' unknown, using {}", profile.Id, profile.Model, "classic");
        Model = CreateControlModel("classic");
    }
    Model->LoadTuning(profile.Tuning);
    MergeProfileBindings(profile, input);
    LogGame("Control profile: {} (model {}, HUD {}, camera {})", profile.Id, Model->Id(), profile.Hud,
            profile.HasOwnCamera ? "its own" : "Camera.json");
    return true;
}

/// Known actions take the profile's bindings; unknown ones come with their whole map. Actions that only other profiles
/// name lose theirs.
void ControlProfileList::MergeProfileBindings(const ControlProfile& profile, InputSystem& input) {
    // Parsed apart first, so that each action can be merged on its own; input itself parses only
    // maps with new actions.
    InputSystem scratch;
    std::string errors;
    if (profile.Bindings.IsObject() && !scratch.ParseBindings(profile.Bindings, errors) && !errors.empty())
        WarnGame("Control profile {}: bindings: {}", profile.Id, errors);

    std::vector<std::string> named;
    for (const InputMap& map : scratch.Maps()) {
        bool isNew = false;
        for (const std::string& name : map.Actions) {
            named.push_back(name);
            const InputAction* wanted = scratch.FindAction(name);
            InputAction* action = input.FindAction(name);
            if (!action)
                isNew = true;
            else if (wanted)
                action->Bindings = action->DefaultBindings = wanted->Bindings;
        }
        // Waits for the end of the loop, so a map with several unknown actions is added once.
        if (isNew) AddProfileMap(profile, map, input);
    }

    // The action itself stays in the input system. Say one profile adds Hop and the next doesn't
    // name it: its keys are emptied here, and going back finds it known and binds it again in the
    // loop above.
    for (const std::string& name : m_AddedActions) {
        if (std::ranges::find(named, name) != named.end()) continue;
        if (InputAction* action = input.FindAction(name)) {
            action->Bindings.clear();
            action->DefaultBindings.clear();
        }
    }
}

void ControlProfileList::AddProfileMap(const ControlProfile& profile, const InputMap& map, InputSystem& input) {
    JsonValue maps = JsonValue::MakeArray();
    // ParseBindings wants JSON, so the map's raw entries are picked out by name; an entry without
    // a name matches a map whose name is empty.
    if (const JsonValue* all = profile.Bindings.Find("maps"))
        for (const JsonValue& entry : all->AsArray()) {
            const JsonValue* name = entry.Find("name");
            if (entry.IsObject() && (name ? name->AsString() : std::string()) == map.Name) maps.Append(entry);
        }
    JsonValue document = JsonValue::MakeObject();
    document.Set("maps", std::move(maps));
    if (const JsonValue* contexts = profile.Bindings.Find("contexts")) document.Set("contexts", *contexts);

    std::string ignored;
    input.ParseBindings(document, ignored);
    // Runs after the parse, since only actions that the input system now knows are recorded, each
    // once.
    for (const std::string& name : map.Actions)
        if (input.FindAction(name) && std::ranges::find(m_AddedActions, name) == m_AddedActions.end())
            m_AddedActions.push_back(name);
    LogGame("Control profile {}: added the actions of map {}", profile.Id, map.Name);
}
