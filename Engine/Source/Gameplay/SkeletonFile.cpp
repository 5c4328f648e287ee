/*
 * Turns the "skeleton" array of a character's JSON file into a Skeleton with its inverse bind
 * computed. LoadCharacterSkeleton reads and parses the text, ReadJoints builds the joints in file
 * order, and one error string passes through both. Whichever stage fails, the caller gets nullopt
 * and the log gets that string.
 */
#include "Gameplay/SkeletonFile.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Log.h"
#include "Core/Paths.h"

#include <fmt/format.h>

using namespace DirectX;

namespace Engine {

namespace {

XMFLOAT3 ReadVector(const JsonValue& object, const char* key) {
    const JsonValue* member = object.Find(key);
    // A missing vector, or one without exactly three entries, counts as zero, so a joint may leave
    // out its offset or rotation.
    if (!member || member->AsArray().size() != 3) return {};
    const JsonValue::Array& numbers = member->AsArray();
    return {numbers[0].AsFloat(), numbers[1].AsFloat(), numbers[2].AsFloat()};
}

std::optional<Skeleton> ReadJoints(const JsonValue& joints, std::string& error) {
    Skeleton skeleton;
    for (const JsonValue& object : joints.AsArray()) {
        Joint joint;
        GetJsonString(object, "name", joint.Name);
        std::string parent;
        GetJsonString(object, "parent", parent);
        // The search sees just the joints added so far, so a parent's index is always lower than
        // its child's.
        joint.Parent = skeleton.FindJoint(parent);
        if (joint.Name.empty() || (!parent.empty() && joint.Parent < 0)) {
            error = fmt::format("joint '{}' has no name or no parent '{}' before it", joint.Name, parent);
            return std::nullopt;
        }
        joint.Bind.Position = ReadVector(object, "offset");
        const XMFLOAT3 degrees = ReadVector(object, "rotation");
        XMStoreFloat4(&joint.Bind.Rotation,
                      XMQuaternionRotationRollPitchYaw(XMConvertToRadians(degrees.x), XMConvertToRadians(degrees.y),
                                                       XMConvertToRadians(degrees.z)));
        skeleton.Joints.push_back(std::move(joint));
    }
    skeleton.ComputeInverseBind();
    return skeleton;
}

} // namespace

std::optional<Skeleton> LoadCharacterSkeleton(const std::filesystem::path& characterFile) {
    // The message stands ready before the step that may fail, and a later step replaces it.
    std::string error = "can't open it";
    std::optional<Skeleton> skeleton;
    if (const std::optional<std::string> text = ReadFile(characterFile)) {
        error = "no skeleton";
        const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
        if (const JsonValue* joints = root ? root->Find("skeleton") : nullptr) skeleton = ReadJoints(*joints, error);
    }
    if (!skeleton) Log(LogLevel::Error, LogCategory::Assets, "{}: {}", ToUtf8(characterFile), error);
    return skeleton;
}

} // namespace Engine
