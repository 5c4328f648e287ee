#pragma once

#include "Checks/ControlFixtures.h"

#include "Controls/ChaseCamera.h"
#include "Controls/ControlModel.h"
#include "Core/Json.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// A fixed script of 40 s of driving, and what came of it. The same controls drive the same path to the bit, so a
// recording tells when their feel has changed.

/// A mech and its camera at one moment: metres, degrees, m/s. Golden files keep the order.
struct ControlsSample {
    float X = 0, Z = 0;
    float LegYaw = 0, TorsoYaw = 0, AimYaw = 0, AimPitch = 0;
    float Speed = 0, Throttle = 0, Stance = 0, Crouch = 0;
    float EyeX = 0, EyeY = 0, EyeZ = 0;
    float CameraYaw = 0, Fov = 0;
};
using ControlsSamples = std::vector<ControlsSample>;

inline constexpr int kFramesPerSample = 30;
inline constexpr float kSampleSeconds = kFramesPerSample * kPlayStep;

/// Drives a mech of the class through the script. The input system's piloting maps must be active.
ControlsSamples ReplayControlsScript(Engine::InputSystem& input, ControlModel& model, const MechClass& mechClass,
                                     const CameraTuning& camera);

/// Where the samples part, in words; empty when they agree within the tolerances.
std::string CompareSamples(const ControlsSamples& actual, const ControlsSamples& expected);
/// Whether they are the same to the bit.
bool SamplesEqual(const ControlsSamples& a, const ControlsSamples& b);

/// Changes with every change of the script.
std::uint64_t ScriptDigest();

/// The names of a sample's numbers in golden files.
Engine::JsonValue SampleFieldNames();
Engine::JsonValue SamplesToJson(const ControlsSamples& samples);
std::optional<ControlsSamples> SamplesFromJson(const Engine::JsonValue& value);
