/*
 * Reads one animation clip from JSON, made either by a recipe or from keys for each joint, with
 * events for both. Rotation keys may be written as angles or as quaternions; quaternions are
 * converted on reading, so later code meets only pitch, yaw and roll in degrees. A bad key is
 * reported with its path and skipped, and the rest of the clip is still read.
 */
#include "Characters/CharacterObjectReader.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

/// A time and three numbers; rotations may be quaternions as well.
void ReadKey(CharacterObjectReader& track, const JsonValue& value, const std::string& path, bool isRotation,
             std::vector<ClipKey>& keys) {
    // Room for the longest form, a time and a quaternion; the first try uses four of the five.
    float numbers[5];
    if (ReadFloatArray(value, {numbers, 4})) {
        // [0.5, 0, 90, 0] and [0.5, 0, 0.7071, 0, 0.7071] both end up as a yaw of 90 at time 0.5.
        keys.push_back({numbers[0], {numbers[1], numbers[2], numbers[3]}});
    } else if (isRotation && ReadFloatArray(value, numbers)) {
        keys.push_back({numbers[0], QuaternionToEulerDegrees({numbers[1], numbers[2], numbers[3], numbers[4]})});
    } else {
        AddLine(track.Report().Errors, path,
                isRotation ? "expected [time, pitch, yaw, roll] (degrees) or [time, x, y, z, w]"
                           : "expected [time, x, y, z]");
    }
}

void ReadJointTrack(CharacterObjectReader& read, JointTrack& track) {
    read.Required("joint", track.Joint);
    read.OptionalChoice("interpolation", track.Interpolation, {"step", "linear"});
    // The three lists are separate, so a joint may have its rotation keyed at other times than its
    // translation.
    const auto readKeys = [&](std::string_view key, std::vector<ClipKey>& keys, bool isRotation) {
        read.Array(key, [&](const JsonValue& value, const std::string& path) {
            ReadKey(read, value, path, isRotation, keys);
        });
    };
    readKeys("translation", track.Translation, false);
    readKeys("rotation", track.Rotation, true);
    readKeys("scale", track.Scale, false);
}

void ReadEvent(CharacterObjectReader& read, ClipEvent& event) {
    read.Required("time", event.Time);
    read.Required("name", event.Name);
    read.Optional("joint", event.Joint);
    read.Optional("value", event.Value, ReadAnyNumber);
}

void ReadRecipe(CharacterObjectReader& read, ClipRecipe& recipe) {
    read.Required("type", recipe.Type);
    const JsonValue* params = read.Find("params");
    if (params && !params->IsObject())
        read.Error("params", "expected an object ({ \"name\": value })");
    else if (params)
        recipe.Params = *params;
}

} // namespace

// Gives pitch, yaw and roll, in this order. The quaternion needn't have unit length, and one of
// all zeros gives no turn.
DirectX::XMFLOAT3 QuaternionToEulerDegrees(const DirectX::XMFLOAT4& rotation) {
    auto [x, y, z, w] = rotation;
    const float length = std::sqrt(x * x + y * y + z * z + w * w);
    if (length > 0) {
        x /= length;
        y /= length;
        z /= length;
        w /= length;
    }
    // Rounding can push the sine just past 1, where asin would give NaN.
    const float sinPitch = std::clamp(-2 * (y * z - x * w), -1.0f, 1.0f);
    float yaw, roll = 0;
    // The limit lies at a pitch of about 89.7 degrees. Beyond it both arguments of the usual atan2
    // come close to zero, so roll stays 0 and yaw takes the whole turn.
    if (std::fabs(sinPitch) < 0.99999f) {
        yaw = std::atan2(2 * (x * z + y * w), 1 - 2 * (x * x + y * y));
        roll = std::atan2(2 * (x * y + z * w), 1 - 2 * (x * x + z * z));
    } else {
        // Looking straight up or down, yaw and roll turn about the same axis.
        yaw = std::atan2(-2 * (x * z - y * w), 1 - 2 * (y * y + z * z));
    }
    const auto toDegrees = [](float radians) {
        const float degrees = radians * 57.295776f;
        // Clears rounding noise and turns -0 into 0.
        return std::fabs(degrees) < 1e-5f ? 0.0f : degrees;
    };
    return {toDegrees(std::asin(sinPitch)), toDegrees(yaw), toDegrees(roll)};
}

void ReadClip(CharacterObjectReader& read, CharacterClip& clip) {
    read.Required("name", clip.Name);
    const bool hasRecipe = read.Has("recipe"), hasKeys = read.Has("keys");
    // Both checks only report; whichever parts are there are still read, so that their mistakes
    // show up too.
    if (hasRecipe && hasKeys) read.Error("has both \"recipe\" and \"keys\" (keep one)");
    if (!hasRecipe && !hasKeys) read.Error("needs \"recipe\" or \"keys\"");
    // The recipe is created inside the callback, so a clip made of keys alone leaves it empty.
    read.Object("recipe", [&](CharacterObjectReader& recipe) { ReadRecipe(recipe, clip.Recipe.emplace()); });
    read.Records("keys", clip.Keys, ReadJointTrack);
    read.Optional("duration", clip.Duration);
    read.Records("events", clip.Events, ReadEvent);
}

} // namespace Engine
