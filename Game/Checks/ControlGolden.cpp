/*
 * Guards the Classic controls against unnoticed change: one run stores sampled replays of mech
 * classes as JSON, and later runs replay those classes and compare. Both get their fresh samples
 * through the replay function passed in, while the JSON conversion and the tolerances come from
 * the replay code. The recording also carries a version, the sampling interval and a digest of the
 * input script, so that one made from another script is told apart from a real change in handling.
 */
#include "Checks/ControlGolden.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

using Engine::JsonValue;

namespace {

constexpr const char* kGoldenFile = "Controls/Classic.golden.json";
constexpr const char* kRecordCommand = "Tarvek --handling-report --record-controls-golden";
constexpr int kVersion = 1;

// Sixteen hex digits as text keep all 64 bits, which a JSON number read as a double would not.
std::string DigestText() {
    return fmt::format("{:016x}", ScriptDigest());
}

// A missing key reads as 0, which can't equal kVersion, so a recording without a version fails its
// check.
int ReadInt(const JsonValue& object, const char* key) {
    const JsonValue* value = object.Find(key);
    return value ? value->AsInt() : 0;
}

std::optional<JsonValue> ReadJsonFile(const std::filesystem::path& file) {
    const std::optional<std::string> text = Engine::ReadFile(file);
    return text ? JsonValue::Parse(*text) : std::nullopt;
}

} // namespace

void RecordGolden(Checker& checker, const ControlProfile& classic, std::span<const MechClass> classes,
                  const ClassicReplay& replay) {
    const std::filesystem::path file =
        classic.Path.empty() ? Engine::FindAssetPath(kGoldenFile) : classic.Path.parent_path() / "Classic.golden.json";
    if (file.empty()) {
        CheckReport(checker, "golden: a place to write it (Assets/Controls)", false);
        return;
    }

    JsonValue recorded = JsonValue::MakeObject();
    for (const char* name : {"Light", "Medium", "Heavy"})
        if (const MechClass* mechClass = FindClass(classes, name))
            recorded.Set(name, SamplesToJson(replay(*mechClass)));
    // Counted here because the object is moved into the root below. Classes that aren't loaded are
    // left out, so the count may be under three.
    const std::size_t count = recorded.AsObject().size();

    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kVersion);
    root.Set("profile", classic.Id);
    root.Set("step", kPlayStep);
    root.Set("sampleEvery", kFramesPerSample);
    root.Set("script", DigestText());
    root.Set("fields", SampleFieldNames());
    root.Set("classes", std::move(recorded));
    std::string text, error;
    root.Write(text, 0);
    const bool written = Engine::WriteFileAtomic(file, text + "\n", false, &error);
    const std::string path = Engine::ToUtf8(file);
    // With no class loaded the file is still written, but the check fails.
    CheckReport(
        checker,
        fmt::format("golden: recorded {} classes to {}{}", count, path, written ? "" : fmt::format(" ({})", error)),
        written && count > 0);
    if (written) LogGame("Controls: golden data recorded: commit {} with the change that made it", path);
}

void CompareGolden(Checker& checker, std::span<const MechClass> classes, const ClassicReplay& replay) {
    const std::filesystem::path file = Engine::FindAssetPath(kGoldenFile);
    if (file.empty()) {
        WarnGame("Controls: no golden data (Assets/{}): the Classic replay isn't compared with a recording. Record it: "
                 "{}",
                 kGoldenFile, kRecordCommand);
        return;
    }
    const std::optional<JsonValue> root = ReadJsonFile(file);
    const bool reads = root && root->IsObject();
    CheckReport(checker, fmt::format("golden: {} reads", Engine::ToUtf8(file)), reads);
    if (!reads) return;

    const int version = ReadInt(*root, "version");
    const JsonValue* script = root->Find("script");
    // A failure here doesn't end the comparison: the classes are replayed all the same, and their
    // differences may then stem from the other script or sampling.
    CheckReport(checker,
                fmt::format("golden: version {}, recorded with this input script and sampling (else record it again: "
                            "{})",
                            version, kRecordCommand),
                version == kVersion && script && script->AsString() == DigestText() &&
                    ReadInt(*root, "sampleEvery") == kFramesPerSample);

    int compared = 0;
    const JsonValue* recorded = root->Find("classes");
    // Without "classes" the loop runs over an empty object, and the last check fails on 0 classes.
    for (const auto& [name, value] : recorded ? recorded->AsObject() : JsonValue::Object{}) {
        const MechClass* mechClass = FindClass(classes, name);
        if (!mechClass) {
            WarnGame("Controls: golden: class {} isn't loaded: skipped", name);
            continue;
        }
        const std::optional<ControlsSamples> expected = SamplesFromJson(value);
        if (!expected) {
            CheckReport(checker, fmt::format("golden: {}'s samples read", name), false);
            continue;
        }
        const std::string difference = CompareSamples(replay(*mechClass), *expected);
        ++compared;
        CheckReport(checker,
                    fmt::format("golden: {} on Classic: path, torso, aim and camera within tolerance{}{}", name,
                                difference.empty() ? "" : " - ", difference),
                    difference.empty());
    }
    // Skipped classes and unreadable samples aren't counted, so a recording from which nothing
    // could be compared can't pass.
    CheckReport(checker, fmt::format("golden: {} classes compared", compared), compared > 0);
}
