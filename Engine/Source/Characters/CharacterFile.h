#pragma once

#include "Assets/CharacterMesh.h"
#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a character file says: a skeleton, what its joints are for, the body, its clips and their animator, which
// nothing plays yet. Lengths are metres, times seconds; a rotation is pitch, yaw and roll in degrees (roll first, then
// pitch, then yaw). Joints, clips, states and parameters are named, and names are exact.

namespace Engine {

// ---- Body ----

struct CharacterJoint {
    std::string Name;
    std::string Parent;         ///< Comes before its children; empty for a root.
    DirectX::XMFLOAT3 Offset;   ///< From the parent, in the bind pose.
    DirectX::XMFLOAT3 Rotation; ///< In the bind pose.
};

enum class ShapeType : std::uint8_t { Tube, Capsule, Box, Sphere };

/// A solid that follows one joint.
struct CharacterShape {
    std::string Name;
    ShapeType Type = ShapeType::Box;
    std::string Joint;
    std::string BlendWith;              ///< The joint that shares a tube's start, so that it bends there.
    DirectX::XMFLOAT3 Offset, Rotation; ///< Not of tubes.
    DirectX::XMFLOAT3 Size{0.1f, 0.1f, 0.1f};
    DirectX::XMFLOAT3 From, To{0, -0.2f, 0}; ///< A tube's ends.
    float Radius = 0.05f, RadiusEnd = 0.05f;
    float Length = 0.2f; ///< Of a capsule.
    DirectX::XMFLOAT4 Color{0.8f, 0.78f, 0.74f, 1};
    float Roughness = 0.6f;
};

/// Phases are the share of the gait cycle at which a limb starts its own.
struct LegRole {
    std::string Hip, Knee, Ankle, Toe;
    float Phase = 0;
};

struct ArmRole {
    std::string Shoulder, Elbow, Hand;
    float Phase = 0;
    bool HasPhase = false; ///< Without one of its own, an arm swings with the leg on its side.
};

/// The joints that recipes move. Every role may be empty.
struct CharacterRoles {
    std::string Root, Pelvis;
    std::vector<std::string> Spine; ///< From the pelvis up.
    std::string Neck, Head;
    std::vector<LegRole> Legs;
    std::vector<ArmRole> Arms;
};

// ---- Clips ----

/// A motion made from a few numbers. The recipe table knows its parameters.
struct ClipRecipe {
    std::string Type;
    JsonValue Params = JsonValue::MakeObject();
};

enum class KeyInterpolation : std::uint8_t { Step, Linear };

struct ClipKey {
    float Time = 0;
    DirectX::XMFLOAT3 Value; ///< Degrees for rotations.
};

struct JointTrack {
    std::string Joint;
    KeyInterpolation Interpolation = KeyInterpolation::Linear;
    std::vector<ClipKey> Translation, Rotation, Scale;
};

struct ClipEvent {
    float Time = 0;
    std::string Name;
    std::string Joint;
    float Value = 0;
};

/// Has a recipe or keys.
struct CharacterClip {
    std::string Name;
    std::optional<ClipRecipe> Recipe;
    std::vector<JointTrack> Keys;
    float Duration = 0; ///< 0 ends the clip at its last key.
    std::vector<ClipEvent> Events;
};

// ---- Animator ----

enum class ParameterType : std::uint8_t { Float, Bool, Trigger };

struct AnimatorParameter {
    std::string Name;
    ParameterType Type = ParameterType::Float;
    float DefaultValue = 0; ///< 1 or 0 for a bool.
};

enum class LayerBlend : std::uint8_t { Override, Additive };

struct MaskEntry {
    std::string Joint;
    float Weight = 1;
};

struct BlendSample {
    std::string Clip;
    DirectX::XMFLOAT2 At; ///< In a blend along one parameter the second number stays 0.
    float Speed = 1;
};

enum class StateKind : std::uint8_t { Clip, Blend1d, Blend2d };

struct AnimatorState {
    std::string Name;
    StateKind Kind = StateKind::Clip;
    std::string Clip;
    std::string XParameter, YParameter;
    std::vector<BlendSample> Samples;
    bool Loop = true;
    float Speed = 1;
    std::string SpeedParameter; ///< Its value multiplies the speed.
};

enum class ConditionOp : std::uint8_t { Greater, Less, IsTrue, IsFalse, Triggered };

struct TransitionCondition {
    std::string Parameter;
    ConditionOp Op = ConditionOp::IsTrue;
    float Threshold = 0;
};

struct AnimatorTransition {
    std::string From, To;
    std::vector<TransitionCondition> When; ///< All of them.
    float Duration = 0.2f;
    float ExitTime = -1; ///< Below 0 there is none.
};

struct AnimatorLayer {
    std::string Name;
    LayerBlend Blend = LayerBlend::Override;
    float Weight = 1;
    std::vector<MaskEntry> Mask; ///< Empty for the whole body.
    std::string DefaultState;
    std::vector<AnimatorState> States;
    std::vector<AnimatorTransition> Transitions;
};

// ---- The file ----

struct CharacterFile {
    std::string Name;
    std::vector<CharacterJoint> Skeleton;
    std::vector<CharacterShape> Shapes;
    std::vector<CharacterMesh> Meshes;
    CharacterRoles Roles;
    std::vector<CharacterClip> Clips;
    std::vector<AnimatorParameter> Parameters;
    std::vector<AnimatorLayer> Layers;
    bool RootMotion = true;

    /// The first joint of that name, or -1.
    int FindJoint(std::string_view name) const;
    /// The first clip of that name, or none.
    const CharacterClip* FindClip(std::string_view name) const;

    /// Checks what one part of the file says of another, and the ranges of its values. True when it added no error.
    bool Parse(std::vector<std::string>& errors) const;
};

/// One line for each problem of a file: its JSON path, then what is wrong. Warnings never fail a read.
struct CharacterFileReport {
    std::vector<std::string> Errors, Warnings;
};

/// Reads a character file, and lists everything that is wrong with it in one go. Nothing when there was an error.
std::optional<CharacterFile> ReadCharacterFile(const JsonValue& root, CharacterFileReport* report = nullptr);

/// Loads and reads the file, and logs its problems.
std::optional<CharacterFile> LoadCharacterFile(const std::filesystem::path& path);

} // namespace Engine
