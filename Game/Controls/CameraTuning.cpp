/*
 * Moves the camera's numbers between the JSON file, the CameraTuning struct and the player's
 * options. Loading and saving share one table of keys, so both use the same names. The player's
 * options come on top in a separate step that works on a copy, which keeps them out of the loaded
 * tuning.
 */
#include "Controls/CameraTuning.h"

#include "Controls/CameraOverrides.h"

#include "Controls/TuningTable.h"
#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Paths.h"

using Engine::JsonValue;

namespace {

// Pairs each key of the file with its field. A new number needs a row here to be loaded and saved.
// Source has none, since it tells where the values came from.
constexpr TuningRow<CameraTuning> kRows[] = {
    {"distance", &CameraTuning::Distance},
    {"height", &CameraTuning::Height},
    {"rightOffset", &CameraTuning::RightOffset},
    {"followSeconds", &CameraTuning::FollowSeconds},
    {"followAim", &CameraTuning::FollowAim},
    {"fov", &CameraTuning::Fov},
    {"lookAhead", &CameraTuning::LookAhead},
    {"collisionMargin", &CameraTuning::CollisionMargin},
    {"pullOutSeconds", &CameraTuning::PullOutSeconds},
    {"idleOrbitDelay", &CameraTuning::IdleOrbitDelay},
    {"idleOrbitSpeed", &CameraTuning::IdleOrbitSpeed},
    {"idleOrbitReturn", &CameraTuning::IdleOrbitReturn},
    {"idleOrbitMinElevation", &CameraTuning::IdleOrbitMinElevation},
    {"idleOrbitMaxElevation", &CameraTuning::IdleOrbitMaxElevation},
    {"cockpitFov", &CameraTuning::CockpitFov},
    {"cockpitForward", &CameraTuning::CockpitForward},
    {"cockpitShake", &CameraTuning::CockpitShake},
    {"cockpitSway", &CameraTuning::CockpitSway},
    {"cockpitHeadForward", &CameraTuning::CockpitHeadForward},
    {"cockpitHeadUp", &CameraTuning::CockpitHeadUp},
    {"cockpitLookCone", &CameraTuning::CockpitLookCone},
    {"cockpitLookYaw", &CameraTuning::CockpitLookYaw},
    {"cockpitLookUp", &CameraTuning::CockpitLookUp},
    {"cockpitLookDown", &CameraTuning::CockpitLookDown},
    {"cockpitNeckDown", &CameraTuning::CockpitNeckDown},
    {"cockpitNeckBack", &CameraTuning::CockpitNeckBack},
    {"cockpitShoulderLean", &CameraTuning::CockpitShoulderLean},
    {"cockpitLookPadRate", &CameraTuning::CockpitLookPadRate},
    {"freeLookHoldSeconds", &CameraTuning::FreeLookHoldSeconds},
    {"cockpitLookReturn", &CameraTuning::CockpitLookReturn},
    {"cockpitHeadMotion", &CameraTuning::CockpitHeadMotion},
    {"cockpitJolt", &CameraTuning::CockpitJolt},
    {"cockpitHitShake", &CameraTuning::CockpitHitShake},
    {"cockpitNear", &CameraTuning::CockpitNear},
    {"traumaPerStep", &CameraTuning::TraumaPerStep},
    {"traumaDecay", &CameraTuning::TraumaDecay},
    {"shakeAngle", &CameraTuning::ShakeAngle},
    {"shakeOffset", &CameraTuning::ShakeOffset},
    {"shakeFrequency", &CameraTuning::ShakeFrequency},
    {"zoomSeconds", &CameraTuning::ZoomSeconds},
};

} // namespace

// The caller's tuning is filled in place, so LoadCameraTuning can pass one that already holds the
// defaults.
void ReadCameraTuning(const JsonValue& object, CameraTuning& tuning) {
    ReadTuning<CameraTuning>(kRows, object, tuning);
}

void WriteCameraTuning(JsonValue& object, const CameraTuning& tuning) {
    WriteTuning<CameraTuning>(kRows, object, tuning);
}

CameraTuning LoadCameraTuning() {
    CameraTuning tuning;
    DataFile file = ReadDataFile("Mechs/Camera.json", "the camera uses its defaults");
    // Without a root the struct's own initial values stand and Source stays empty.
    if (!file.Root) return tuning;
    ReadCameraTuning(*file.Root, tuning);
    tuning.Source = std::move(file.Path);
    return tuning;
}

// Returns false after logging the error if the file can't be written. The tuning is const, so its
// Source doesn't change to the new path.
bool SaveCameraTuning(const CameraTuning& tuning, const std::filesystem::path& file) {
    JsonValue object = JsonValue::MakeObject();
    WriteCameraTuning(object, tuning);
    std::string error;
    if (!Engine::WriteFileAtomic(file, object.Dump(), true, &error)) {
        ErrorGame("Could not save {}: {}", Engine::ToUtf8(file), error);
        return false;
    }
    LogGame("Saved {}", Engine::ToUtf8(file));
    return true;
}

// `base` is a copy, so the caller keeps the tuning without the player's choices.
CameraTuning ApplyCameraOptions(const CameraOptions& options, CameraTuning base) {
    // Unset and non-finite values are passed over: a NaN would come through std::clamp unchanged.
    // The rest is pulled to the nearest limit, so a distance of 60 becomes 40.
    for (const CameraOverride& entry : kCameraOverrides)
        if (const std::optional<float>& value = options.*entry.Option; value && std::isfinite(*value))
            base.*entry.Target = std::clamp(*value, entry.Min, entry.Max);
    return base;
}
