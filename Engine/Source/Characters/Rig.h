#pragma once

#include "Characters/Recipes.h"

#include <functional>

// What the recipes share: a character's joints by their roles, the pose that a recipe writes for one moment, and the
// sampler that turns such moments into a clip.

namespace Engine::Recipes {

/// Joints are -1 where the character has none for the role. +x is the character's right.
struct RigLeg {
    int Hip = -1, Knee = -1, Ankle = -1;
    float Phase = 0; ///< In cycles.
    float Side = 1;  ///< 1 right, -1 left.
};

struct RigArm {
    int Shoulder = -1, Elbow = -1, Hand = -1;
    float Phase = 0;
    float Side = 1;
};

struct Rig {
    const Engine::Skeleton& Skeleton;
    int Root = -1, Pelvis = -1, Neck = -1, Head = -1;
    std::vector<int> Spine; ///< From the pelvis up.
    std::vector<RigLeg> Legs;
    std::vector<RigArm> Arms;
    DirectX::XMFLOAT3 PelvisRest; ///< Relative to its parent.
    float LegLength = 0.82f;      ///< Thigh and shin of the first leg.

    /// A joint's place relative to its parent in the bind pose; the origin for -1.
    DirectX::XMFLOAT3 BindPosition(int joint) const;
};

Rig BuildRig(const CharacterFile& file, const Skeleton& skeleton);

/// What a recipe writes for one moment. It starts as the bind pose.
struct Frame {
    explicit Frame(const Rig& rig);

    /// Pitch, yaw and roll in degrees on top of the bind pose. A role that the character lacks takes it and forgets it.
    DirectX::XMFLOAT3& Turn(int joint) { return m_Turns[static_cast<std::size_t>(joint + 1)]; }
    const DirectX::XMFLOAT3& Turn(int joint) const { return m_Turns[static_cast<std::size_t>(joint + 1)]; }

    DirectX::XMFLOAT3 PelvisPosition, RootPosition; ///< Relative to their parents.

private:
    std::vector<DirectX::XMFLOAT3> m_Turns; ///< By joint, after one for the roles without a joint.
};

/// The moment as a pose.
void ApplyFrame(const Rig& rig, const Frame& frame, SkeletonPose& pose);

/// The parameters of one clip's recipe, with the recipe's defaults.
class Parameters {
public:
    explicit Parameters(const ClipRecipe& recipe) : m_Recipe(recipe), m_Info(FindRecipe(recipe.Type)) {}
    float Get(std::string_view name) const;

private:
    const ClipRecipe& m_Recipe;
    const RecipeInfo* m_Info;
};

/// How the feet of a gait meet the ground.
struct GaitFeet {
    float Cycle = 1;       ///< Seconds in which every leg steps once.
    float Speed = 0;       ///< Of the root along +z, m/s.
    float Duty = 0.5f;     ///< The share of the cycle that each foot is down.
    float FootLift = 0;    ///< Extra height of a swinging foot, metres.
    bool PlantFeet = true; ///< Hold each foot where it landed.

    bool IsActive() const { return PlantFeet || FootLift > 0; }
};

using MomentFunction = std::function<void(float seconds, Frame& frame)>;

/// Keys the moments of a recipe from 0 to the duration, 30 a second, or 60 with the legs bent to their feet.
AnimationClip SampleRecipe(const Rig& rig, const CharacterClip& clip, float duration, const MomentFunction& moment,
                           const GaitFeet* feet = nullptr);

AnimationClip BakeGait(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);
AnimationClip BakeTurn(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);
AnimationClip BakePoint(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);
AnimationClip BakeWave(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);
AnimationClip BakeIdle(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);
AnimationClip BakeJump(const Rig& rig, const CharacterClip& clip, const Parameters& parameters);

} // namespace Engine::Recipes
