#pragma once

#include "Characters/BakedCharacter.h"
#include "Characters/ClipFeet.h"

namespace Engine {

/// A character's files and clips as every instance of it shares them.
struct CharacterAsset {
    explicit CharacterAsset(CharacterFile file);

    CharacterFile File;
    BakedCharacter Baked;
    std::vector<LimbChain> Legs; ///< Of the roles whose joints are all there.
    std::vector<ClipFeet> Feet;  ///< By clip.
};

/// Moves one character by the animator of its file: parameters choose the states, states play clips, layers lie over
/// one another. A file without an animator plays its "idle" clip, else its first one.
///
///     CharacterAnimator animator(asset);
///     animator.Set("speed", 1.4f);
///     animator.Update(dt);
///     person.Position += turned(animator.RootStep());
class CharacterAnimator {
public:
    /// The asset must outlive it.
    explicit CharacterAnimator(const CharacterAsset& asset);
    CharacterAnimator(const CharacterAnimator&) = delete;
    CharacterAnimator& operator=(const CharacterAnimator&) = delete;

    /// Names that the file doesn't declare are ignored. A trigger is set until a transition takes it.
    void Set(std::string_view parameter, float value);
    void Update(float seconds);

    const SkeletonPose& Pose() const { return m_Pose; }
    /// How the clips moved the character in the last update, in its own space.
    const DirectX::XMFLOAT3& RootStep() const { return m_RootStep; }
    /// The height of the clips' ground above the character's origin.
    float Ground() const { return m_Ground; }
    bool IsFootDown(std::size_t leg) const { return m_FootDown[leg] > 0.5f; }
    /// What the clip that moves the first layer most went past in the last update.
    const std::vector<const ClipEvent*>& Events() const { return m_Events; }
    /// The state that the first layer is in or goes to.
    std::string_view StateName() const { return m_Layers.front().Playing.back().State->Name; }

private:
    /// A state that is fading in or out. Its clips run in step.
    struct PlayingState {
        const AnimatorState* State;
        float Weight;
        float FadeTime;   ///< Seconds until it has taken over.
        double Phase = 0; ///< Clip lengths since it began.
        double Step = 0;  ///< What the last update added.
    };
    struct PlayingLayer {
        const AnimatorLayer* Layer;
        std::vector<float> Mask;           ///< By joint.
        std::vector<PlayingState> Playing; ///< The last one is taking over from the others.
    };
    struct WeightedClip {
        std::size_t Index;
        float Weight;
        float Speed;
    };

    std::vector<float> MakeMask(const AnimatorLayer& layer) const;
    float ValueOf(std::string_view parameter) const;
    bool Holds(const AnimatorTransition& transition, const PlayingState& state) const;
    void FollowTransitions(PlayingLayer& layer);
    std::vector<WeightedClip> ClipsOf(const AnimatorState& state) const;
    void Advance(PlayingLayer& layer, float seconds);
    /// Blends a state into the layer's pose, which so far holds states of this total weight.
    void AddState(const PlayingState& playing, bool isFirstLayer, float& total);
    void AddLayer(const PlayingLayer& layer);
    void TakeEvents(const AnimationClip& clip, double from, double to, bool loops, float weight);
    DirectX::XMFLOAT3 TakeRootMotion(const AnimationClip& clip, double from, double to, SkeletonPose& pose) const;

    const CharacterAsset& m_Asset;
    AnimatorLayer m_OnlyLayer;   ///< For files without an animator.
    std::vector<float> m_Values; ///< By parameter.
    std::vector<PlayingLayer> m_Layers;
    int m_Root = -1;

    SkeletonPose m_Pose;
    SkeletonPose m_BasePose, m_LayerPose, m_ClipPose; ///< While a layer is added.
    DirectX::XMFLOAT3 m_RootStep;
    float m_Ground = 0;
    std::vector<float> m_FootDown; ///< By leg, 0..1.
    std::vector<const ClipEvent*> m_Events;
    float m_EventWeight = 0; ///< Of their clip.
};

} // namespace Engine
