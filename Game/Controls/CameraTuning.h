#pragma once

#include "Core/Json.h"

#include <filesystem>
#include <vector>

struct CameraOptions;

/// Every number of the chase camera and of the cockpit view. Metres, seconds and degrees; named by the file's keys.
struct CameraTuning {
    float Distance = 18; ///< The chase camera's place: behind, above and to the right.
    float Height = 6;
    float RightOffset = 3;
    float FollowSeconds = 0.2f;
    float FollowAim = 0; ///< 0 follows the torso, 1 the sight.
    float Fov = 70;
    float LookAhead = 60;
    float CollisionMargin = 0.6f;
    float PullOutSeconds = 0.5f;
    float IdleOrbitDelay = 0.3f;
    float IdleOrbitSpeed = 0.5f; ///< m/s below which a mech counts as standing.
    float IdleOrbitReturn = 0.4f;
    float IdleOrbitMinElevation = -5;
    float IdleOrbitMaxElevation = 70;
    float CockpitFov = 80;
    float CockpitForward = 1.2f;
    float CockpitShake = 2;
    float CockpitSway = 0.15f;
    float CockpitHeadForward = 0;
    float CockpitHeadUp = 0;
    float CockpitLookCone = 30;
    float CockpitLookYaw = 120;
    float CockpitLookUp = 50;
    float CockpitLookDown = 75;
    float CockpitNeckDown = 0.1f;
    float CockpitNeckBack = 0.09f;
    float CockpitShoulderLean = 0.08f;
    float CockpitLookPadRate = 180;
    float FreeLookHoldSeconds = 0.25f;
    float CockpitLookReturn = 0.25f;
    float CockpitHeadMotion = 0.35f;
    float CockpitJolt = 0.08f;
    float CockpitHitShake = 0.5f;
    float CockpitNear = 0.05f;
    float TraumaPerStep = 0.45f;
    float TraumaDecay = 1.2f;
    float ShakeAngle = 3;
    float ShakeOffset = 1.2f;
    float ShakeFrequency = 9;
    float ZoomSeconds = 0.15f;

    std::filesystem::path Source; ///< The file that the values came from.

    bool operator==(const CameraTuning&) const = default;
};

void ReadCameraTuning(const Engine::JsonValue& object, CameraTuning& tuning);
void WriteCameraTuning(Engine::JsonValue& object, const CameraTuning& tuning);
/// Assets/Mechs/Camera.json, or the defaults with a warning.
CameraTuning LoadCameraTuning();
bool SaveCameraTuning(const CameraTuning& tuning, const std::filesystem::path& file);

/// Lays the player's choices over a camera tuning, each within its limits.
CameraTuning ApplyCameraOptions(const CameraOptions& options, CameraTuning base);
