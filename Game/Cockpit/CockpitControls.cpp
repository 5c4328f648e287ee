/*
 * Loads the console controls, hand actions and timings from a JSON file and answers lookups by
 * name. Loading is tolerant: a bad entry adds a line to Problems and the rest is still read, with
 * defaults standing in for absent values. Sounds have to be read before controls, because each
 * control copies the sound of its kind as it is read. The lookups share one table, filled at the
 * first request and constant afterwards, so the pointers and indices they give stay valid.
 */
#include "Cockpit/CockpitControls.h"

#include "Cockpit/ControlDeflections.h"
#include "Cockpit/GripSet.h"

#include "Core/Files.h"
#include "Core/JsonMember.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"

#include <algorithm>
#include <array>
#include <cmath>

using Engine::JsonValue;

namespace {

constexpr const char* kFile = "Cockpits/Controls.json";
constexpr int kMaxQueue = 8, kMaxCount = 8, kMaxDetents = 12;

// In the order of ControlKind, because ExactName turns a position into the enum value. A new kind
// needs its name at the same place here.
constexpr std::array<std::string_view, 11> kKinds = {"button",   "guardedButton", "toggle", "guardedToggle",
                                                     "knob",     "lever",         "handle", "throttle",
                                                     "selector", "orderButtons",  "pedal"};
// In the order of HandGesture, which both ExactName and HandGestureName rely on.
constexpr std::array<std::string_view, 12> kGestures = {"none",        "ride", "grip", "poke",  "flip",  "guardedFlip",
                                                        "guardedHold", "turn", "pull", "press", "stamp", "scripted"};

// Ties a JSON key to the float it fills, so that a new timing needs only a row in the table. Queue
// is an int and is read separately.
struct TimingField {
    const char* Key;
    float CockpitTiming::*Member;
};
constexpr TimingField kTimings[] = {{"reachSeconds", &CockpitTiming::ReachSeconds},
                                    {"returnSeconds", &CockpitTiming::ReturnSeconds},
                                    {"liftMetres", &CockpitTiming::LiftMetres},
                                    {"throttleIdleSeconds", &CockpitTiming::ThrottleIdleSeconds},
                                    {"flinchSeconds", &CockpitTiming::FlinchSeconds},
                                    {"flinchMetres", &CockpitTiming::FlinchMetres},
                                    {"boostPressMetres", &CockpitTiming::BoostPressMetres},
                                    {"boostPressSeconds", &CockpitTiming::BoostPressSeconds},
                                    {"thrustShare", &CockpitTiming::ThrustShare},
                                    {"thrustSeconds", &CockpitTiming::ThrustSeconds},
                                    {"recoilShare", &CockpitTiming::RecoilShare},
                                    {"pedalStampSeconds", &CockpitTiming::PedalStampSeconds},
                                    {"shoulderLeanMetres", &CockpitTiming::ShoulderLeanMetres}};

/// The names of this file count in their exact case.
template <typename Value, std::size_t kCount>
std::optional<Value> ExactName(const std::array<std::string_view, kCount>& names, std::string_view text) {
    // The position found is the enum's value: "knob" stands at index 4, which is
    // ControlKind::Knob.
    const auto found = std::ranges::find(names, text);
    if (found == names.end()) return std::nullopt;
    return static_cast<Value>(found - names.begin());
}

/// A whole number, rounded and held within its limits.
int ReadCount(const JsonValue& object, const char* key, int otherwise, int least, int most) {
    // A missing member or one that is no number gives the fallback as it is, without holding it to
    // the limits.
    const JsonValue* member = object.Find(key);
    if (!member || !member->IsNumber()) return otherwise;
    // Saturating before the clamp keeps a number too large for an int from an undefined
    // conversion. With limits 1 and 8, 2.6 gives 3 and 40 gives 8.
    return std::clamp(Engine::SaturateToInt(std::round(member->AsNumber())), least, most);
}

// Fewer than two entries leave the pair as it was; entries after the second are ignored.
void ReadPair(const JsonValue& object, const char* key, DirectX::XMFLOAT2& pair) {
    const JsonValue* member = object.Find(key);
    if (!member || member->AsArray().size() < 2) return;
    pair = {member->AsArray()[0].AsFloat(), member->AsArray()[1].AsFloat()};
}

// Adds one control to the cockpit, or one problem when the entry can't be used. A rejected control
// takes no elements, so the numbering of those after it has no gap.
void ReadControl(const JsonValue& object, CockpitControls& cockpit) {
    CockpitControl control;
    control.Id = Engine::JsonMember(object, "id").AsString();
    const std::string kindName = Engine::JsonMember(object, "kind").AsString();
    const std::optional<ControlKind> kind = ExactName<ControlKind>(kKinds, kindName);
    if (control.Id.empty() || !kind) {
        cockpit.Problems.push_back(
            fmt::format("a control '{}' has no id or an unknown kind '{}'", control.Id, kindName));
        return;
    }
    control.Kind = *kind;
    const std::string panel = Engine::JsonMember(object, "panel").AsString();
    // Another panel name, or none, leaves the control on the right console, the default.
    if (panel == "left") control.Place = ControlPlace::LeftConsole;
    if (panel == "floor") control.Place = ControlPlace::Floor;
    ReadPair(object, "at", control.At);
    ReadPair(object, "step", control.Step);
    control.Count = ReadCount(object, "count", control.Count, 1, kMaxCount);
    control.Detents = ReadCount(object, "detents", control.Detents, 2, kMaxDetents);
    Engine::JsonGetBool(object, "latching", control.Latching);
    Engine::JsonGetBool(object, "builtIn", control.BuiltIn);
    // A legend is either one string or a list of them. Entries that aren't strings are dropped, so
    // the later ones move up.
    if (const JsonValue* legend = object.Find("legend")) {
        if (legend->IsString()) control.Legends.push_back(legend->AsString());
        for (const JsonValue& line : legend->AsArray())
            if (line.IsString()) control.Legends.push_back(line.AsString());
    }
    control.Sound = cockpit.SoundOf(control.Kind);

    // Each control gets a run of consecutive elements: with 3 already taken, a row of 4 starts at
    // element 3 and brings the count to 7. Built-in controls take none and keep -1.
    if (!control.BuiltIn) {
        // Tested before anything is counted, so a shorter row later in the file may still fit.
        if (cockpit.ElementCount + control.Count > kConsoleElements) {
            cockpit.Problems.push_back(fmt::format("{}: more than {} console elements", control.Id, kConsoleElements));
            return;
        }
        control.FirstElement = cockpit.ElementCount;
        cockpit.ElementCount += control.Count;
    }
    cockpit.Controls.push_back(std::move(control));
}

// An action is kept even when its gesture is unknown; it then has the gesture None.
void ReadAction(const std::string& name, const JsonValue& object, CockpitControls& cockpit) {
    CockpitAction action{.Name = name};
    action.Control = Engine::JsonMember(object, "control").AsString();
    action.NotDiegetic = Engine::JsonMember(object, "notDiegetic").AsString();
    action.Note = Engine::JsonMember(object, "note").AsString();
    action.AcceptPress = Engine::JsonMember(object, "accept").AsString() == "press";
    Engine::GetJsonFloat(object, "seconds", action.Seconds);
    Engine::JsonGetBool(object, "hold", action.Hold);
    Engine::JsonGetBool(object, "gripOnly", action.GripOnly);
    const std::string gestureName = Engine::JsonMember(object, "gesture").AsString();
    const std::optional<HandGesture> gesture = ExactName<HandGesture>(kGestures, gestureName);
    // An action that states why no hand performs it needs no gesture, so only the others are
    // reported.
    if (!gesture && action.NotDiegetic.empty())
        cockpit.Problems.push_back(fmt::format("{}: an unknown gesture '{}'", name, gestureName));
    action.Gesture = gesture.value_or(HandGesture::None);
    cockpit.Actions.push_back(std::move(action));
}

} // namespace

std::string_view HandGestureName(HandGesture gesture) {
    // A negative value becomes a huge unsigned one, so the single comparison rejects both ends of
    // the range.
    const auto index = static_cast<std::size_t>(gesture);
    return index < kGestures.size() ? kGestures[index] : std::string_view();
}

bool LoadCockpitControls(CockpitControls& cockpit) {
    // Starts from the defaults, so a second load into the same object neither appends to old lists
    // nor keeps old timings.
    cockpit = {};
    // Each way out goes through here, so problems are logged whether or not the load succeeds. The
    // result only tells whether a control was read; it can be true with problems listed.
    const auto report = [&cockpit] {
        for (const std::string& problem : cockpit.Problems) WarnGame("Cockpit controls: {}", problem);
        return !cockpit.Controls.empty();
    };

    const std::filesystem::path file = Engine::FindAssetPath(kFile);
    if (file.empty()) {
        cockpit.Problems.push_back(fmt::format("Assets/{} is missing", kFile));
        return report();
    }
    std::string error;
    const std::optional<std::string> text = Engine::ReadFile(file);
    const std::optional<JsonValue> root = text ? JsonValue::Parse(*text, &error) : std::nullopt;
    if (!root) {
        cockpit.Problems.push_back(fmt::format("{} isn't valid JSON: {}", Engine::ToUtf8(file), error));
        return report();
    }

    if (const JsonValue* timing = root->Find("timing")) {
        // Passing the current value as the target lets a key that is absent keep its default.
        for (const TimingField& field : kTimings)
            Engine::GetJsonFloat(*timing, field.Key, cockpit.Timing.*field.Member);
        cockpit.Timing.Queue = ReadCount(*timing, "queue", cockpit.Timing.Queue, 0, kMaxQueue);
    }
    // Comes before the controls, since ReadControl looks its sound up in this list. Unknown kinds
    // and values that aren't strings are passed over without a problem.
    if (const JsonValue* sounds = root->Find("sounds"))
        for (const auto& [name, sound] : sounds->AsObject())
            if (const auto kind = ExactName<ControlKind>(kKinds, name); kind && sound.IsString())
                cockpit.Sounds.emplace_back(*kind, sound.AsString());
    if (const JsonValue* controls = root->Find("controls"))
        for (const JsonValue& control : controls->AsArray()) ReadControl(control, cockpit);
    if (const JsonValue* actions = root->Find("actions"))
        for (const auto& [name, action] : actions->AsObject())
            if (action.IsObject()) ReadAction(name, action, cockpit);
    return report();
}

// The first entry of the kind wins. The view points into Sounds and lasts only as long as that
// list is unchanged; ReadControl copies it into a string.
std::string_view CockpitControls::SoundOf(ControlKind kind) const {
    for (const auto& [of, sound] : Sounds)
        if (of == kind) return sound;
    return {};
}

const CockpitControls& SharedCockpitControls() {
    // The static runs the load once. Its result is dropped, so after a failure the table stays
    // empty for the rest of the run and the lookups find nothing.
    static const CockpitControls controls = [] {
        CockpitControls loaded;
        LoadCockpitControls(loaded);
        return loaded;
    }();
    return controls;
}

// Searches in file order, so the first of two controls with the same id is found. The index is the
// position in Controls, not an element number.
int CockpitControlIndex(std::string_view id) {
    const std::vector<CockpitControl>& controls = SharedCockpitControls().Controls;
    const auto found = std::ranges::find(controls, id, &CockpitControl::Id);
    return found == controls.end() ? -1 : static_cast<int>(found - controls.begin());
}

const CockpitControl* FindCockpitControl(std::string_view id) {
    const int index = CockpitControlIndex(id);
    return index < 0 ? nullptr : &SharedCockpitControls().Controls[static_cast<std::size_t>(index)];
}

// The pointer leads into the shared table: don't free it, and test it for null when the name may
// be unknown.
const CockpitAction* FindCockpitAction(std::string_view name) {
    const std::vector<CockpitAction>& actions = SharedCockpitControls().Actions;
    const auto found = std::ranges::find(actions, name, &CockpitAction::Name);
    return found == actions.end() ? nullptr : &*found;
}

std::string_view ControlForAction(std::string_view name) {
    const CockpitAction* action = FindCockpitAction(name);
    // An unknown action and one that names no control both go on to the grip set.
    return action && !action->Control.empty() ? action->Control : SharedGripSet().ConsoleControl(name);
}
