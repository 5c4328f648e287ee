/*
 * Turns parameters and elapsed time into a pose, a root step, foot contacts and events. Each
 * update starts from the bind pose and runs the layers in order: transitions and fades are settled
 * first, then each playing state moves its phase on, its clips are sampled and blended into a
 * layer pose, and that pose goes over the result so far through the joint mask. Phases count clip
 * lengths rather than seconds, so clips of different lengths stay in step. Root motion, ground
 * height, feet and events come from the first layer alone. Clip indices are shared by the file,
 * the baked clips and the feet.
 */
#include "Characters/CharacterAnimator.h"

#include "Characters/CharacterObjectReader.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;

namespace Engine {

namespace {

// The ends are returned as they are, so a share of 1 replaces a pose exactly. AddState relies on
// that for the first clip of a layer.
JointPose Blend(const JointPose& from, const JointPose& to, float share) {
    if (share <= 0) return from;
    if (share >= 1) return to;
    JointPose result;
    XMStoreFloat3(&result.Position, XMVectorLerp(XMLoadFloat3(&from.Position), XMLoadFloat3(&to.Position), share));
    XMStoreFloat4(&result.Rotation, XMQuaternionSlerp(XMLoadFloat4(&from.Rotation), XMLoadFloat4(&to.Rotation), share));
    XMStoreFloat3(&result.Scale, XMVectorLerp(XMLoadFloat3(&from.Scale), XMLoadFloat3(&to.Scale), share));
    return result;
}

/// Lays what a pose adds to the bind pose over another pose.
JointPose Add(const JointPose& base, const JointPose& bind, const JointPose& added, float share) {
    // The turn from the bind rotation to the added one. A joint that still has its bind rotation
    // gives no turn, so it leaves the base as it is.
    const XMFLOAT4 away = NormalizeQuaternion(MultiplyQuaternions(Conjugate(bind.Rotation), added.Rotation));
    XMVECTOR turn = XMQuaternionSlerp(XMQuaternionIdentity(), XMLoadFloat4(&away), share);
    JointPose result = base;
    // XMQuaternionMultiply applies its first argument first, so the added turn happens before the
    // base rotation. Scale isn't added; the base keeps its own.
    XMStoreFloat4(&result.Rotation, XMQuaternionMultiply(turn, XMLoadFloat4(&base.Rotation)));
    result.Position += (added.Position - bind.Position) * share;
    return result;
}

/// How much each sample counts at a point between them: all at a sample is that sample's.
std::vector<float> WeighSamples(const AnimatorState& state, const XMFLOAT2& at) {
    const std::vector<BlendSample>& samples = state.Samples;
    std::vector<float> weights(samples.size());
    if (state.Kind == StateKind::Blend1d) {
        // Only the neighbours on either side count.
        int below = -1, above = -1;
        // Samples may come in any order, since this looks for the nearest on each side. With
        // samples at 0, 2 and 4 and a value of 2.5, below is the one at 2 and above the one at 4.
        for (int i = 0; i < static_cast<int>(samples.size()); ++i) {
            const auto place = [&](int index) { return samples[static_cast<std::size_t>(index)].At.x; };
            if (place(i) <= at.x && (below < 0 || place(i) > place(below))) below = i;
            if (place(i) > at.x && (above < 0 || place(i) < place(above))) above = i;
        }
        // Beyond the outermost samples one index is still -1, so the larger one is the sample at
        // that end, which then counts alone.
        if (below < 0 || above < 0) {
            weights[static_cast<std::size_t>(std::max(below, above))] = 1;
            return weights;
        }
        const auto low = static_cast<std::size_t>(below), high = static_cast<std::size_t>(above);
        // The divisor can't be 0, because above lies strictly beyond the value and below doesn't.
        // In the example the upper sample gets (2.5 - 2) / (4 - 2) = 0.25 and the lower one 0.75.
        weights[high] = (at.x - samples[low].At.x) / (samples[high].At.x - samples[low].At.x);
        weights[low] = 1 - weights[high];
        return weights;
    }
    float sum = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const float x = samples[i].At.x - at.x, y = samples[i].At.y - at.y;
        // Weights fall with the square of the distance. The floor avoids a division by zero right
        // at a sample: that one gets 1e6, against 1 for a sample one unit away, and so has
        // practically the whole share.
        sum += weights[i] = 1 / std::max(x * x + y * y, 1e-6f);
    }
    for (float& weight : weights) weight /= sum;
    return weights;
}

} // namespace

// Baking reads the member, as the argument has been moved from. Members are initialised in the
// order of their declaration, so File has to stay declared before Baked.
CharacterAsset::CharacterAsset(CharacterFile file) : File(std::move(file)), Baked(BakeCharacter(File)) {
    for (const LegRole& leg : File.Roles.Legs) {
        // Roles with a missing joint are skipped, so leg numbers in the feet and in IsFootDown
        // count the chains kept here, not the roles of the file.
        const LimbChain chain{File.FindJoint(leg.Hip), File.FindJoint(leg.Knee), File.FindJoint(leg.Ankle)};
        if (chain.Root >= 0 && chain.Mid >= 0 && chain.End >= 0) Legs.push_back(chain);
    }
    // Needs Legs to be complete, and keeps one entry a clip, in the order of the baked clips, so
    // that one index serves both.
    for (const AnimationClip& clip : Baked.Clips) Feet.emplace_back(clip, Baked.Skeleton, Legs);
}

CharacterAnimator::CharacterAnimator(const CharacterAsset& asset) : m_Asset(asset), m_FootDown(asset.Legs.size()) {
    const CharacterFile& file = asset.File;
    // Same order as the file's parameters; Set and ValueOf use the position there as the index
    // here.
    for (const AnimatorParameter& parameter : file.Parameters) m_Values.push_back(parameter.DefaultValue);
    if (!file.Roles.Root.empty()) m_Root = file.FindJoint(file.Roles.Root);
    m_OnlyLayer.States.push_back({.Name = "idle", .Clip = "idle"});
    if (!file.FindClip("idle") && !file.Clips.empty()) m_OnlyLayer.States[0].Clip = file.Clips.front().Name;

    // The layers and states are kept as pointers into the asset or into m_OnlyLayer, so neither
    // may be changed or moved while the animator lives.
    const std::span<const AnimatorLayer> layers =
        file.Layers.empty() ? std::span<const AnimatorLayer>(&m_OnlyLayer, 1) : file.Layers;
    for (const AnimatorLayer& layer : layers) {
        auto start = std::ranges::find(layer.States, layer.DefaultState, &AnimatorState::Name);
        // An unknown default state falls back to the first one, so a layer needs at least one
        // state.
        if (start == layer.States.end()) start = layer.States.begin();
        m_Layers.push_back({&layer, MakeMask(layer), {{.State = &*start, .Weight = 1, .FadeTime = 0}}});
    }
    // Gives a valid pose before the first real update. No time passes, but transitions whose
    // conditions hold with the default values are already followed.
    Update(0);
}

/// A joint of the mask counts with everything below it, until another entry says otherwise.
std::vector<float> CharacterAnimator::MakeMask(const AnimatorLayer& layer) const {
    const std::vector<Joint>& joints = m_Asset.Baked.Skeleton.Joints;
    std::vector<float> mask(joints.size(), layer.Mask.empty() ? 1.0f : 0.0f);
    // Parents come before their children, so a parent's weight is final when a child takes it
    // over. With entries of 1 for a spine and 0.5 for an arm below it, the hand gets 0.5, while a
    // root above the spine gets 0.
    for (std::size_t i = 0; i < joints.size(); ++i) {
        const auto entry = std::ranges::find(layer.Mask, joints[i].Name, &MaskEntry::Joint);
        if (entry != layer.Mask.end())
            mask[i] = std::clamp(entry->Weight, 0.0f, 1.0f);
        else if (joints[i].Parent >= 0)
            mask[i] = mask[static_cast<std::size_t>(joints[i].Parent)];
    }
    return mask;
}

void CharacterAnimator::Set(std::string_view parameter, float value) {
    const std::vector<AnimatorParameter>& parameters = m_Asset.File.Parameters;
    if (const AnimatorParameter* found = FindParameter(parameters, parameter))
        m_Values[static_cast<std::size_t>(found - parameters.data())] = value;
}

// A name that isn't declared reads as 0, so a condition that wants it false holds.
float CharacterAnimator::ValueOf(std::string_view parameter) const {
    const std::vector<AnimatorParameter>& parameters = m_Asset.File.Parameters;
    const AnimatorParameter* found = FindParameter(parameters, parameter);
    return found ? m_Values[static_cast<std::size_t>(found - parameters.data())] : 0;
}

// ---- States ----

bool CharacterAnimator::Holds(const AnimatorTransition& transition, const PlayingState& state) const {
    // Without a From the transition leaves every state but its own target. Otherwise it would
    // start that state anew in each update in which its conditions hold.
    const bool leaves =
        transition.From.empty() ? transition.To != state.State->Name : transition.From == state.State->Name;
    // Measured in clip lengths since the state began and not wrapped: 0.9 holds back until nine
    // tenths of the first pass, and is met from then on.
    if (!leaves || (transition.ExitTime >= 0 && state.Phase < transition.ExitTime)) return false;
    // Without conditions this is true, so such a transition waits for its exit time at most.
    return std::ranges::all_of(transition.When, [&](const TransitionCondition& condition) {
        const float value = ValueOf(condition.Parameter);
        switch (condition.Op) {
        case ConditionOp::Greater:
            return value > condition.Threshold;
        case ConditionOp::Less:
            return value < condition.Threshold;
        case ConditionOp::IsFalse:
            return value == 0;
        // IsTrue and Triggered test alike; they differ only in that FollowTransitions resets the
        // trigger.
        default:
            return value != 0;
        }
    });
}

void CharacterAnimator::FollowTransitions(PlayingLayer& layer) {
    // The first transition that holds wins, so their order in the file is their priority. A layer
    // takes one at most in an update.
    for (const AnimatorTransition& transition : layer.Layer->Transitions) {
        if (!Holds(transition, layer.Playing.back())) continue;
        // Parameters belong to all layers, so a trigger taken here is no longer set for the layers
        // that come later in the same update.
        for (const TransitionCondition& condition : transition.When)
            if (condition.Op == ConditionOp::Triggered) Set(condition.Parameter, 0);
        // The target has to be a state of this same layer.
        const auto target = std::ranges::find(layer.Layer->States, transition.To, &AnimatorState::Name);
        // Starts without weight and at phase 0, even if the same state is still fading out further
        // down the list; each entry has its own phase.
        layer.Playing.push_back({.State = &*target, .Weight = 0, .FadeTime = transition.Duration});
        return;
    }
}

std::vector<CharacterAnimator::WeightedClip> CharacterAnimator::ClipsOf(const AnimatorState& state) const {
    const CharacterFile& file = m_Asset.File;
    std::vector<WeightedClip> clips;
    const auto add = [&](const std::string& name, float weight, float speed) {
        // The position in the file is also the index into the baked clips and the feet. Clips
        // without weight are dropped, so AddState never divides by a total of 0.
        const CharacterClip* clip = file.FindClip(name);
        if (clip && weight > 0) clips.push_back({static_cast<std::size_t>(clip - file.Clips.data()), weight, speed});
    };
    if (state.Kind == StateKind::Clip) {
        add(state.Clip, 1, 1);
        return clips;
    }
    const std::vector<float> weights = WeighSamples(state, {ValueOf(state.XParameter), ValueOf(state.YParameter)});
    for (std::size_t i = 0; i < weights.size(); ++i) add(state.Samples[i].Clip, weights[i], state.Samples[i].Speed);
    return clips;
}

void CharacterAnimator::Advance(PlayingLayer& layer, float seconds) {
    FollowTransitions(layer);

    // The newest state takes over from the others in its time.
    PlayingState& newest = layer.Playing.back();
    const float before = newest.Weight;
    // Covers the share of the remaining way that the step has of the remaining time, which makes
    // the fade linear. With 0.2 s left and steps of 0.05 s, the weight goes from 0 to 0.25, then
    // by 0.75 * 0.05 / 0.15 to 0.5. A duration of 0 takes over at once.
    newest.Weight = newest.FadeTime > seconds ? before + (1 - before) * seconds / newest.FadeTime : 1;
    newest.FadeTime -= seconds;
    // The erase moves the last element to the front, so newest must not be used after it; the
    // lines below ask for back() again.
    if (newest.Weight >= 1) layer.Playing.erase(layer.Playing.begin(), layer.Playing.end() - 1);
    // Keeps the sum of the weights: when the newest goes from 0.25 to 0.5, the others shrink by
    // 0.5 / 0.75, from 0.75 together to 0.5.
    for (std::size_t i = 0; i + 1 < layer.Playing.size(); ++i)
        layer.Playing[i].Weight *= (1 - layer.Playing.back().Weight) / (1 - before);
    const auto isGone = [](const PlayingState& playing) { return playing.Weight < 0.01f; };
    // The last state is spared, since it may only just have started at 0.
    layer.Playing.erase(std::remove_if(layer.Playing.begin(), layer.Playing.end() - 1, isGone),
                        layer.Playing.end() - 1);

    for (PlayingState& playing : layer.Playing) {
        // The weighted mean of the clips' playing times becomes the length of one shared cycle.
        // Clips of 1 s and 0.6 s at half weight each make 0.8 s, so 0.1 s moves both on by 0.125
        // of their length.
        float length = 0;
        for (const WeightedClip& clip : ClipsOf(*playing.State))
            if (clip.Speed > 0) length += clip.Weight * m_Asset.Baked.Clips[clip.Index].Length / clip.Speed;
        float speed = playing.State->Speed;
        if (!playing.State->SpeedParameter.empty()) speed *= ValueOf(playing.State->SpeedParameter);
        // A negative speed holds the phase instead of running it backwards, and so does a state
        // whose clips have no length.
        playing.Step = length > 0 ? std::max(0.0, double{seconds} * speed / length) : 0;
        playing.Phase += playing.Step;
    }
}

// ---- Poses ----

/// The way that a clip's root went between two moments, counted in clip lengths. The pose's root stays where the clip
/// began.
XMFLOAT3 CharacterAnimator::TakeRootMotion(const AnimationClip& clip, double from, double to,
                                           SkeletonPose& pose) const {
    if (!m_Asset.File.RootMotion || m_Root < 0) return {};
    const auto track = std::ranges::find(clip.Tracks, m_Root, &ClipTrack::Joint);
    if (track == clip.Tracks.end() || track->Positions.empty()) return {};

    // What one whole pass adds to the root's place, so that the way stays continuous when a loop
    // starts over.
    const XMFLOAT3 start = track->Positions.front(), lap = track->Positions.back() - start;
    const double firstLap = std::floor(from);
    const auto placeAt = [&](double phase) {
        JointPose root;
        track->Sample(static_cast<float>(phase - std::floor(phase)) * clip.Length, root);
        return root.Position + lap * static_cast<float>(std::floor(phase) - firstLap);
    };
    // If the root goes from 0 to 2 along z, a step from phase 0.9 to 1.1 gives (0.2 + 2) - 1.8 =
    // 0.4, not a jump back. Phase 1 reads as the start plus one lap, which is the last key.
    const XMFLOAT3 way = placeAt(to) - placeAt(from);
    XMFLOAT3& root = pose[static_cast<std::size_t>(m_Root)].Position;
    // Only the horizontal way is taken out, as the caller moves the character by it. The height
    // stays in the pose, so it isn't part of the returned step.
    root = {start.x, root.y, start.z};
    return {way.x, 0, way.z};
}

void CharacterAnimator::AddState(const PlayingState& playing, bool isFirstLayer, float& total) {
    const bool loops = playing.State->Loop;
    // Without looping both ends stop at 1. Once the clip is over they are equal, so it adds no
    // more root motion or events.
    const double from = loops ? playing.Phase - playing.Step : std::min(playing.Phase - playing.Step, 1.0);
    const double to = loops ? playing.Phase : std::min(playing.Phase, 1.0);
    for (const WeightedClip& part : ClipsOf(*playing.State)) {
        const AnimationClip& clip = m_Asset.Baked.Clips[part.Index];
        const float time = static_cast<float>(loops ? to - std::floor(to) : to) * clip.Length;
        const float weight = part.Weight * playing.Weight;
        // Sampling starts from the base pose, so joints without keys in this clip keep what lies
        // below.
        m_ClipPose = m_BasePose;
        clip.Sample(time, m_ClipPose);
        const XMFLOAT3 way = TakeRootMotion(clip, from, to, m_ClipPose);
        if (isFirstLayer) {
            const ClipFeet& feet = m_Asset.Feet[part.Index];
            m_RootStep += way * weight;
            m_Ground += feet.Ground() * weight;
            for (std::size_t leg = 0; leg < m_FootDown.size(); ++leg)
                if (feet.IsDown(leg, time)) m_FootDown[leg] += weight;
            TakeEvents(clip, from, to, loops, weight);
        }
        total += weight;
        // A running mean: with weights 0.5, 0.3 and 0.2 the shares are 1, 0.375 and 0.2, which
        // leaves each clip its own weight. The first share is 1, so the base pose itself doesn't
        // count.
        for (std::size_t i = 0; i < m_LayerPose.size(); ++i)
            m_LayerPose[i] = Blend(m_LayerPose[i], m_ClipPose[i], weight / total);
    }
}

/// Blended clips run in step, so only one of them may speak.
void CharacterAnimator::TakeEvents(const AnimationClip& clip, double from, double to, bool loops, float weight) {
    // The heaviest clip so far replaces the events of lighter ones; at equal weight the earlier
    // clip keeps its place.
    if (weight <= m_EventWeight) return;
    m_EventWeight = weight;
    m_Events.clear();
    for (const ClipEvent& event : clip.Events) {
        const double at = clip.Length > 0 ? event.Time / clip.Length : 0;
        // Laps before the first one don't count. A clip that stays at its end has reached what lies there.
        const bool atEnd = !loops && at == 1 && from < 1 && to == 1;
        // Rounding up counts how often the event was passed, from the start of the step up to but
        // not including its end. At 0.25, a step from 0.9 to 1.3 goes from 1 to 2, so it is
        // reported, once even if several laps went by. The limit of 0 keeps an event at 1 silent
        // in a step from 0 to 0.5.
        if (atEnd || std::ceil(to - at) > std::max(0.0, std::ceil(from - at))) m_Events.push_back(&event);
    }
}

void CharacterAnimator::Update(float seconds) {
    const Skeleton& skeleton = m_Asset.Baked.Skeleton;
    skeleton.BindPose(m_Pose);
    m_RootStep = {};
    m_Ground = 0;
    // AddState only adds to the feet, the ground and the root step, so they have to start from 0
    // in each update.
    std::ranges::fill(m_FootDown, 0.0f);
    m_Events.clear();
    m_EventWeight = 0;
    for (PlayingLayer& layer : m_Layers) {
        Advance(layer, seconds);
        // Joints that a clip has no keys for stay as the layers below have them.
        if (layer.Layer->Blend == LayerBlend::Additive)
            skeleton.BindPose(m_BasePose);
        else
            m_BasePose = m_Pose;
        // If no clip is added, the layer pose equals its base, and the layer changes nothing.
        m_LayerPose = m_BasePose;
        float total = 0;
        for (const PlayingState& playing : layer.Playing)
            if (playing.Weight > 0) AddState(playing, &layer == &m_Layers.front(), total);
        AddLayer(layer);
    }
}

void CharacterAnimator::AddLayer(const PlayingLayer& layer) {
    const std::vector<Joint>& joints = m_Asset.Baked.Skeleton.Joints;
    for (std::size_t i = 0; i < joints.size(); ++i) {
        // For additive layers this scales the difference from the bind pose, for the others it is
        // the share by which they replace the layers below.
        const float weight = std::clamp(layer.Layer->Weight, 0.0f, 1.0f) * layer.Mask[i];
        m_Pose[i] = layer.Layer->Blend == LayerBlend::Additive ? Add(m_Pose[i], joints[i].Bind, m_LayerPose[i], weight)
                                                               : Blend(m_Pose[i], m_LayerPose[i], weight);
    }
}

} // namespace Engine
