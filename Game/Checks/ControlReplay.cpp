/*
 * Drives a mech through a fixed script of inputs at a fixed frame step and samples its motion, aim
 * and camera at regular intervals. Each frame passes from the scripted player through the control
 * model to the mech, and on to the chase camera. One table of fields serves the comparison and
 * both JSON conversions, so they agree on the values of a sample and their order. The digest ties
 * a recording to the script it came from.
 */
#include "Checks/ControlReplay.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

struct ScriptStep {
    float Seconds;
    PlayerInput Held;

    // Rounds to the nearest frame, so a quotient just under a whole number isn't cut down: 1.25 s
    // gives 75 frames. Even the shortest step lasts one frame.
    int Frames() const { return std::max(1, static_cast<int>(std::lround(Seconds / kPlayStep))); }
};

constexpr float kTap = kPlayStep;

// A key is pressed anew only after a frame without it, which is why empty steps stand between the
// taps of W. Changed times, keys, mouse counts or sticks change the digest, and an older recording
// then fails its check.
const ScriptStep kScript[] = {
    {0.5f, {}},
    {kTap, {.Keys = "W"}}, // the throttle, detent by detent
    {2, {}},
    {kTap, {.Keys = "W"}},
    {kTap, {}},
    {kTap, {.Keys = "W"}},
    {3, {}},
    {3, {.Keys = "D"}}, // a turn, then the torso and the sight
    {2, {.MouseX = 12}},
    {1.5f, {}},
    {1.25f, {.MouseY = 4}},
    {kTap, {.Keys = "C"}},
    {3, {}},
    {1.2f, {.Keys = "S"}}, // slower, back to the left, crouched
    {2, {}},
    {2, {.Keys = "A"}},
    {kTap, {.Keys = "Ctrl"}},
    {3, {}},
    {kTap, {.Keys = "Ctrl"}},
    {1, {}},
    {2, {.LeftY = 0.3f}}, // the pad
    {1, {.RightX = 0.5f}},
    {kTap, {.Keys = "X"}}, // a full stop, braced, and into reverse
    {3, {}},
    {kTap, {.Keys = "Shift"}},
    {2, {}},
    {kTap, {.Keys = "Shift"}},
    {1.5f, {}},
    {kTap, {.Keys = "S"}},
    {3, {}},
    {kTap, {.Keys = "X"}},
    {2, {}},
};

struct SampleField {
    const char* Key;
    const char* Name;
    float ControlsSample::*Value;
    float Tolerance;
    bool IsHeading = false;
};

// This is also the order of the numbers in a recorded row, which carries no names: after a
// reordering, an older recording would be read into the wrong fields. Stance has tolerance 0
// because it is a state cast to float and must match exactly.
constexpr SampleField kFields[] = {
    {"x", "x", &ControlsSample::X, 0.05f},
    {"z", "z", &ControlsSample::Z, 0.05f},
    {"legYaw", "leg yaw", &ControlsSample::LegYaw, 0.1f, true},
    {"torsoYaw", "torso yaw", &ControlsSample::TorsoYaw, 0.1f, true},
    {"aimYaw", "aim yaw", &ControlsSample::AimYaw, 0.1f, true},
    {"aimPitch", "aim pitch", &ControlsSample::AimPitch, 0.1f},
    {"speed", "speed", &ControlsSample::Speed, 0.02f},
    {"throttle", "throttle", &ControlsSample::Throttle, 0.005f},
    {"stance", "stance", &ControlsSample::Stance, 0},
    {"crouch", "crouch", &ControlsSample::Crouch, 0.01f},
    {"eyeX", "camera x", &ControlsSample::EyeX, 0.05f},
    {"eyeY", "camera y", &ControlsSample::EyeY, 0.05f},
    {"eyeZ", "camera z", &ControlsSample::EyeZ, 0.05f},
    {"cameraYaw", "camera yaw", &ControlsSample::CameraYaw, 0.1f, true},
    {"fov", "fov", &ControlsSample::Fov, 0.05f},
};
// A float added to the sample without a row in the table stops the build here.
static_assert(sizeof(ControlsSample) == std::size(kFields) * sizeof(float));

ControlsSample TakeSample(const MechState& mech, const ChaseCamera& camera) {
    return {.X = mech.Position.x,
            .Z = mech.Position.z,
            .LegYaw = mech.LegHeading,
            .TorsoYaw = mech.TorsoHeading,
            .AimYaw = mech.SightHeading,
            .AimPitch = mech.AimPitch,
            .Speed = mech.Speed,
            .Throttle = mech.Throttle,
            .Stance = static_cast<float>(mech.Stance),
            .Crouch = mech.CrouchAmount,
            .EyeX = camera.Position.x,
            .EyeY = camera.Position.y,
            .EyeZ = camera.Position.z,
            .CameraYaw = camera.Follow.Yaw,
            .Fov = camera.EffectiveFov()};
}

/// Mixes bytes and words into a number that depends on each of them.
class Digest {
public:
    // Combining before multiplying makes the order of the words count. Overflow wraps modulo 2^64,
    // as unsigned arithmetic defines.
    void Add(std::uint32_t word) { m_Value = (m_Value ^ word) * 0x100000001b3; }
    std::uint64_t Value() const { return m_Value; }

private:
    std::uint64_t m_Value = 0x14650fb0739d0383;
};

} // namespace

ControlsSamples ReplayControlsScript(Engine::InputSystem& input, ControlModel& model, const MechClass& mechClass,
                                     const CameraTuning& camera) {
    MechController mech = PlaceMech(mechClass);
    model.Apply(mech);
    ChaseCamera chase;
    chase.Tuning = camera;

    const ControlFrame frame{.Input = &input, .Dt = kPlayStep, .AimEnabled = true};
    ScriptedPlayer player(input, "Controls");
    ControlsSamples samples;
    int count = 0;
    for (const ScriptStep& step : kScript)
        for (int left = step.Frames(); left > 0; --left) {
            // The order matters: the model reads the input just set, the mech acts on the model's
            // new output, and the camera follows the mech after its move. Swapped calls would work
            // on the previous frame's state.
            player.Play(step.Held);
            model.Update(frame);
            mech.Update(kPlayStep, model.MakeInput(frame), {}, kOpenGround);
            chase.Update(kPlayStep, mech.State(), nullptr, 1);
            // The first sample follows the first update. The counter runs on across steps, so the
            // spacing holds where a step ends.
            if (count++ % kFramesPerSample == 0) samples.push_back(TakeSample(mech.State(), chase));
        }
    return samples;
}

std::string CompareSamples(const ControlsSamples& actual, const ControlsSamples& expected) {
    if (actual.size() != expected.size()) return fmt::format("{} samples, expected {}", actual.size(), expected.size());
    for (std::size_t index = 0; index < actual.size(); ++index)
        for (const SampleField& field : kFields) {
            const float is = actual[index].*field.Value, wanted = expected[index].*field.Value;
            // Headings are compared the short way round: 179.95 and -179.98 are 359.93 apart as
            // plain numbers, but only 0.07 once wrapped, which is within 0.1.
            const float off = std::abs(field.IsHeading ? Wrap180(is - wanted) : is - wanted);
            // A NaN fails this test, so it is reported as a difference.
            if (off <= field.Tolerance) continue;
            return fmt::format("sample {} ({:.1f} s): {} {:.4f}, expected {:.4f} (off by {:.4f}, tolerance {})", index,
                               static_cast<float>(index) * kSampleSeconds, field.Name, is, wanted, off,
                               field.Tolerance);
        }
    return {};
}

// Compares bits without tolerance, so 0 and -0 differ. Empty vectors skip memcmp, as their data
// pointers may be null.
bool SamplesEqual(const ControlsSamples& a, const ControlsSamples& b) {
    return a.size() == b.size() && (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof a[0]) == 0);
}

std::uint64_t ScriptDigest() {
    Digest digest;
    for (const auto& [seconds, held] : kScript) {
        for (const float value : {seconds, held.MouseX, held.MouseY, held.LeftX, held.LeftY, held.RightX, held.RightY})
            digest.Add(std::bit_cast<std::uint32_t>(value));
        for (const char* key = held.Keys; *key; ++key) digest.Add(static_cast<std::uint8_t>(*key));
        digest.Add(0x1f);
    }
    digest.Add(0x1e);
    return digest.Value();
}

Engine::JsonValue SampleFieldNames() {
    Engine::JsonValue names = Engine::JsonValue::MakeArray();
    for (const SampleField& field : kFields) names.Append(field.Key);
    return names;
}

Engine::JsonValue SamplesToJson(const ControlsSamples& samples) {
    Engine::JsonValue rows = Engine::JsonValue::MakeArray();
    for (const ControlsSample& sample : samples) {
        Engine::JsonValue row = Engine::JsonValue::MakeArray();
        for (const SampleField& field : kFields) row.Append(sample.*field.Value);
        rows.Append(std::move(row));
    }
    return rows;
}

std::optional<ControlsSamples> SamplesFromJson(const Engine::JsonValue& value) {
    if (!value.IsArray()) return std::nullopt;
    ControlsSamples samples;
    for (const Engine::JsonValue& row : value.AsArray()) {
        // One row of the wrong length rejects the whole set. An empty outer array is accepted and
        // gives no samples, which CompareSamples then reports by the size.
        if (row.AsArray().size() != std::size(kFields)) return std::nullopt;
        ControlsSample& sample = samples.emplace_back();
        for (std::size_t field = 0; field < std::size(kFields); ++field)
            sample.*kFields[field].Value = row.AsArray()[field].AsFloat();
    }
    return samples;
}
