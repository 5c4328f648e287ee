#include "Characters/Rig.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine::Recipes {

namespace {

constexpr float kBlendOut = 0.6f;    ///< The share of a swing in which a foot leaves the place where it stood.
constexpr float kReach = 0.995f;     ///< A leg is never quite straight.
constexpr float kDeepestDrop = 0.3f; ///< Of the pelvis, in leg lengths.

/// Evaluates a recipe at any time, as a pose and as the places of its joints.
class MomentSampler {
public:
    MomentSampler(const Rig& rig, const MomentFunction& moment) : m_Rig(rig), m_Moment(moment) {}

    void Evaluate(float time) {
        Frame frame(m_Rig);
        m_Moment(time, frame);
        ApplyFrame(m_Rig, frame, Pose);
    }
    void EvaluatePlaces(float time) {
        Evaluate(time);
        UpdatePlaces();
    }
    void UpdatePlaces() { m_Rig.Skeleton.ModelSpaceMatrices(Pose, Places); }
    XMFLOAT3 PlaceOf(int joint) const {
        const DirectX::XMFLOAT4X4& place = Places[static_cast<std::size_t>(joint)];
        return {place(3, 0), place(3, 1), place(3, 2)};
    }

    SkeletonPose Pose;
    std::vector<DirectX::XMFLOAT4X4> Places;

private:
    const Rig& m_Rig;
    const MomentFunction& m_Moment;
};

/// Keeps the feet of a gait where they landed while the body moves on, and bends the legs to match.
class FootPlanter {
public:
    FootPlanter(const Rig& rig, const MomentFunction& moment, const GaitFeet& feet, float step)
        : m_Rig(rig), m_Feet(feet), m_Other(rig, moment) {
        for (const RigLeg& leg : rig.Legs) {
            if (leg.Hip < 0 || leg.Knee < 0 || leg.Ankle < 0) continue;
            PlantedLeg& planted = m_Legs.emplace_back();
            planted.Length = Length(rig.BindPosition(leg.Knee)) + Length(rig.BindPosition(leg.Ankle));
            // A foot lands a quarter of the cycle after its phase, on a sample.
            const float landing = leg.Phase + 0.25f;
            planted.PlantTime = std::floor((landing - std::floor(landing)) * feet.Cycle / step + 0.001f) * step;
            m_Other.EvaluatePlaces(planted.PlantTime);
            planted.Place = m_Other.PlaceOf(leg.Ankle);
            m_Chains.push_back({leg.Hip, leg.Knee, leg.Ankle});
            m_Targets.push_back({.Position = {}, .Weight = 1});
        }
    }

    void Apply(float time, MomentSampler& moment) {
        if (m_Legs.empty()) return;
        moment.UpdatePlaces();
        for (std::size_t i = 0; i < m_Legs.size(); ++i) m_Targets[i].Position = FindTarget(i, time, moment);
        const float drop = FindPelvisDrop(moment);
        m_Rig.Skeleton.ApplyLimbIk(moment.Pose, moment.Places, m_Rig.Pelvis, -drop, m_Chains, m_Targets);
    }

private:
    struct PlantedLeg {
        float Length = 0;
        float PlantTime = 0;
        XMFLOAT3 Place; ///< Of the ankle when it first lands.
    };

    XMFLOAT3 FindTarget(std::size_t index, float time, const MomentSampler& moment) {
        const PlantedLeg& leg = m_Legs[index];
        const int ankle = m_Chains[index].End;
        XMFLOAT3 target = moment.PlaceOf(ankle);

        // The latest landing, as a share of the cycle ago, and where the body has taken the foot by then.
        const float cycles = (time - leg.PlantTime) / m_Feet.Cycle;
        const float sinceLanding = cycles - std::floor(cycles);
        const float travel = (time - sinceLanding * m_Feet.Cycle - leg.PlantTime) * m_Feet.Speed;
        const XMFLOAT3 landed = leg.Place + XMFLOAT3{0, 0, travel};
        if (sinceLanding < m_Feet.Duty) return m_Feet.PlantFeet ? landed : target;

        const float swing = (sinceLanding - m_Feet.Duty) / (1 - m_Feet.Duty);
        if (m_Feet.PlantFeet) {
            const float share = std::clamp(swing / kBlendOut, 0.0f, 1.0f);
            m_Other.EvaluatePlaces(time - m_Feet.Cycle * (sinceLanding - m_Feet.Duty));
            target += (landed - m_Other.PlaceOf(ankle)) * (1 - (3 - 2 * share) * share * share);
        }
        target.y += std::sin(swing * DirectX::XM_PI) * m_Feet.FootLift;
        return target;
    }

    /// How far the pelvis must sink for every leg to reach its foot.
    float FindPelvisDrop(const MomentSampler& moment) const {
        float drop = 0;
        for (std::size_t i = 0; i < m_Legs.size(); ++i) {
            const XMFLOAT3 toHip = moment.PlaceOf(m_Chains[i].Root) - m_Targets[i].Position;
            const float reach = kReach * m_Legs[i].Length, across = std::hypot(toHip.x, toHip.z);
            if (toHip.y * toHip.y + across * across > reach * reach)
                drop = std::max(drop, toHip.y - std::sqrt(std::max(reach * reach - across * across, 0.0f)));
        }
        return std::min(drop, kDeepestDrop * m_Legs.front().Length);
    }

    const Rig& m_Rig;
    const GaitFeet& m_Feet;
    MomentSampler m_Other; ///< For moments other than the one that is keyed.
    std::vector<PlantedLeg> m_Legs;
    std::vector<LimbChain> m_Chains;
    std::vector<LimbTarget> m_Targets;
};

} // namespace

AnimationClip SampleRecipe(const Rig& rig, const CharacterClip& clip, float duration, const MomentFunction& moment,
                           const GaitFeet* feet) {
    const bool bendsLegs = feet && feet->IsActive();
    const float rate = bendsLegs ? 60.0f : 30.0f;
    const int steps = std::max(1, static_cast<int>(std::lround(duration * rate)));

    AnimationClip baked{.Name = clip.Name};
    baked.Tracks.resize(rig.Skeleton.Joints.size());
    for (std::size_t i = 0; i < baked.Tracks.size(); ++i) baked.Tracks[i].Joint = static_cast<std::int32_t>(i);
    const auto addPosition = [&](int joint, float time, const XMFLOAT3& position) {
        ClipTrack& track = baked.Tracks[static_cast<std::size_t>(joint)];
        track.PositionTimes.push_back(time);
        track.Positions.push_back(position);
    };

    std::optional<FootPlanter> planter;
    if (bendsLegs) planter.emplace(rig, moment, *feet, duration / static_cast<float>(steps));
    MomentSampler sampler(rig, moment);
    for (int step = 0; step <= steps; ++step) {
        const float time = static_cast<float>(step) * duration / static_cast<float>(steps);
        sampler.Evaluate(time);
        if (planter) planter->Apply(time, sampler);

        for (std::size_t i = 0; i < baked.Tracks.size(); ++i) {
            baked.Tracks[i].RotationTimes.push_back(time);
            baked.Tracks[i].Rotations.push_back(sampler.Pose[i].Rotation);
        }
        // One joint that is both pelvis and root gets one key.
        for (const int joint : {rig.Pelvis, rig.Root == rig.Pelvis ? -1 : rig.Root})
            if (joint >= 0) addPosition(joint, time, sampler.Pose[static_cast<std::size_t>(joint)].Position);
    }
    baked.Length = baked.EndTime();
    return baked;
}

} // namespace Engine::Recipes
