/*
 * Reads an animator out of a character's JSON: its parameters, then its layers with their masks,
 * states and transitions. Parameters have to come first, because the text of a condition is parsed
 * against their types. Mistakes are added to the reader's report together with their path, and
 * reading goes on, so that one pass can show several of them. References between states, clips and
 * parameters are kept as names and are not resolved here.
 */
#include "Characters/CharacterObjectReader.h"

#include "Core/Trim.h"

#include <algorithm>
#include <charconv>

namespace Engine {

namespace {

using Parameters = std::vector<AnimatorParameter>;

// Works out each type from the JSON value itself, so 1 declares a float and true a bool. A bad
// entry is reported and left out, while the others are still read.
void ReadParameters(CharacterObjectReader& read, Parameters& parameters) {
    const JsonValue* declared = read.Find("parameters");
    // Parameters are optional; without them the list stays as it is.
    if (!declared) return;
    if (!declared->IsObject())
        return read.Error("parameters",
                          "expected an object ({ \"speed\": 0, \"grounded\": true, \"jump\": \"trigger\" })");
    if (declared->AsObject().size() > kMostRecords) return read.ErrorTooMany("parameters");
    const std::string path = JoinPath(read.Path(), "parameters");
    for (const auto& [name, value] : declared->AsObject()) {
        float number = 0;
        if (ReadAnyNumber(value, number))
            parameters.push_back({name, ParameterType::Float, number});
        else if (value.IsBool())
            parameters.push_back({name, ParameterType::Bool, value.AsBool() ? 1.0f : 0.0f});
        else if (value.IsString() && value.AsString() == "trigger")
            parameters.push_back({name, ParameterType::Trigger, 0});
        else
            AddLine(read.Report().Errors, JoinPath(path, name),
                    "expected a number (float), true or false (bool) or \"trigger\"");
    }
}

/// One joint, or a list of joints and of objects with a joint and its weight.
void ReadMask(CharacterObjectReader& read, std::vector<MaskEntry>& mask) {
    const JsonValue* value = read.Find("mask");
    if (!value) return;
    if (value->IsString()) {
        mask.push_back({value->AsString()});
        return;
    }
    // Checked ahead of the Array call so that the message can show both accepted forms.
    if (!value->IsArray())
        return read.Error("mask", "expected a joint name or an array of them ({ \"joint\": name, \"weight\": w } for a "
                                  "partial weight)");
    read.Array("mask", [&](const JsonValue& element, const std::string& path) {
        if (element.IsString()) {
            mask.push_back({element.AsString()});
        } else if (element.IsObject()) {
            CharacterObjectReader entry(element, path, read.Report());
            // The entry joins the mask before its fields are read, which is why back() below is
            // the same entry. It stays in the mask even if its joint can't be read.
            entry.Required("joint", mask.emplace_back().Joint);
            entry.Optional("weight", mask.back().Weight);
        } else {
            AddLine(read.Report().Errors, path, "expected an object");
        }
    });
}

void ReadBlend1d(CharacterObjectReader& read, AnimatorState& state) {
    read.Required("parameter", state.XParameter);
    read.Records("samples", state.Samples, [](CharacterObjectReader& sample, BlendSample& target) {
        sample.Required("clip", target.Clip);
        // On a line of samples only x counts; y keeps its default.
        sample.Required("at", target.At.x, ReadAnyNumber);
        sample.Optional("speed", target.Speed);
    });
}

void ReadBlend2d(CharacterObjectReader& read, AnimatorState& state) {
    const JsonValue* parameters = read.Find("parameters");
    // A count of 0 stands for an absent key, and testing it first keeps the null pointer from
    // being used below.
    const std::size_t count = parameters ? parameters->AsArray().size() : 0;
    if (count == 2 && std::ranges::all_of(parameters->AsArray(), &JsonValue::IsString)) {
        state.XParameter = parameters->AsArray()[0].AsString();
        state.YParameter = parameters->AsArray()[1].AsString();
    } else {
        read.Error("parameters", "expected [\"x parameter\", \"y parameter\"]");
    }
    // Samples are read even after an error in the parameters, so their own mistakes show up in the
    // same report.
    read.Records("samples", state.Samples, [](CharacterObjectReader& sample, BlendSample& target) {
        sample.Required("clip", target.Clip);
        sample.Required("at", target.At, ReadAnyNumber);
        sample.Optional("speed", target.Speed);
    });
}

void ReadState(CharacterObjectReader& read, AnimatorState& state) {
    read.Required("name", state.Name);
    // Adding the answers counts the keys: none gives 0, a clip beside a blend gives 2, and both
    // are errors. Whatever is there is still read below.
    if (read.Has("clip") + read.Has("blend1d") + read.Has("blend2d") != 1)
        read.Error("needs one of \"clip\", \"blend1d\" or \"blend2d\"");
    read.Optional("clip", state.Clip);
    // Kind changes only once the blend's object has been read, so a plain clip keeps the default
    // kind.
    const auto readBlend = [&](std::string_view key, StateKind kind, auto readObject) {
        if (read.Object(key, [&](CharacterObjectReader& blend) { readObject(blend, state); })) state.Kind = kind;
    };
    readBlend("blend1d", StateKind::Blend1d, ReadBlend1d);
    readBlend("blend2d", StateKind::Blend2d, ReadBlend2d);
    read.Optional("loop", state.Loop);
    read.Optional("speed", state.Speed);
    read.Optional("speedParameter", state.SpeedParameter);
}

// The parameters must be complete by now: whether a bare name means a trigger is decided while its
// condition is parsed.
void ReadTransition(CharacterObjectReader& read, AnimatorTransition& transition, const Parameters& parameters) {
    read.Optional("from", transition.From);
    read.Required("to", transition.To);
    read.Optional("duration", transition.Duration);
    read.Optional("exitTime", transition.ExitTime);
    read.Array("when", [&](const JsonValue& text, const std::string& path) {
        // An element that isn't text takes the same way out as text that can't be parsed: one
        // error with its path, and the other conditions are kept.
        const auto condition = text.IsString() ? ParseCondition(text.AsString(), parameters) : std::nullopt;
        if (condition)
            transition.When.push_back(*condition);
        else
            AddLine(read.Report().Errors, path,
                    "expected \"name > number\", \"name < number\", \"name\" (a bool or trigger) or \"!name\"");
    });
}

void ReadLayer(CharacterObjectReader& read, AnimatorLayer& layer, const Parameters& parameters) {
    read.Required("name", layer.Name);
    read.OptionalChoice("blend", layer.Blend, {"override", "additive"});
    read.Optional("weight", layer.Weight);
    ReadMask(read, layer.Mask);
    read.Optional("defaultState", layer.DefaultState);
    read.Records("states", layer.States, ReadState);
    // A lambda rather than the plain function, as with the states, because the conditions need the
    // animator's parameters as well.
    read.Records("transitions", layer.Transitions, [&](CharacterObjectReader& transition, AnimatorTransition& target) {
        ReadTransition(transition, target, parameters);
    });
}

} // namespace

// Gives the first match, or null. The pointer leads into the caller's array and is lost once that
// array grows.
const AnimatorParameter* FindParameter(std::span<const AnimatorParameter> parameters, std::string_view name) {
    const auto found = std::ranges::find(parameters, name, &AnimatorParameter::Name);
    return found == parameters.end() ? nullptr : &*found;
}

// Takes the text apart by its first mark: "speed > 0.1" becomes Greater with a threshold of 0.1,
// "!grounded" becomes IsFalse, and a bare name is Triggered if it was declared as a trigger. Other
// bare names, undeclared ones included, keep the default Op. Gives nullopt for text of another
// form.
std::optional<TransitionCondition> ParseCondition(std::string_view text,
                                                  std::span<const AnimatorParameter> parameters) {
    TransitionCondition condition;
    std::string_view name = Trimmed(text);
    // A comparison is looked for before the "!", so "!speed > 1" lands here and fails the check of
    // the name below.
    if (const std::size_t comparison = name.find_first_of("<>"); comparison != std::string_view::npos) {
        condition.Op = name[comparison] == '>' ? ConditionOp::Greater : ConditionOp::Less;
        const std::string_view number = Trimmed(name.substr(comparison + 1));
        const char* end = number.data() + number.size();
        const auto [stop, error] = std::from_chars(number.data(), end, condition.Threshold);
        // The number has to fill the rest of the text. "speed > 1x" stops early, "speed >= 1"
        // starts with "=", and "speed >" has no number, so all three are refused. Trimming comes
        // first because from_chars doesn't skip spaces.
        if (error != std::errc() || stop != end) return std::nullopt;
        name = Trimmed(name.substr(0, comparison));
    } else if (name.starts_with('!')) {
        condition.Op = ConditionOp::IsFalse;
        name = Trimmed(name.substr(1));
    } else if (const AnimatorParameter* parameter = FindParameter(parameters, name)) {
        if (parameter->Type == ParameterType::Trigger) condition.Op = ConditionOp::Triggered;
    }
    // Catches what the branches leave behind: "!" alone gives an empty name, and "walk fast" has a
    // space inside.
    if (name.empty() || name.find_first_of(" \t!<>") != std::string_view::npos) return std::nullopt;
    condition.Parameter = name;
    return condition;
}

void ReadAnimator(CharacterObjectReader& read, CharacterFile& file) {
    // Must stay ahead of the layers, whose transitions look up the types in file.Parameters.
    ReadParameters(read, file.Parameters);
    read.Optional("rootMotion", file.RootMotion);
    read.Records("layers", file.Layers, [&](CharacterObjectReader& layer, AnimatorLayer& target) {
        ReadLayer(layer, target, file.Parameters);
    });
}

} // namespace Engine
