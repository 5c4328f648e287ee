#include "Characters/ClipFeet.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace Engine {

namespace {

constexpr float kStillSpeed = 0.2f;     ///< m/s: below, a foot bears the body.
constexpr float kSlidingSpeed = 1;      ///< m/s over the ground: a low foot that is faster swings.
constexpr float kLiftedHeight = 0.012f; ///< Metres above where it stands.

} // namespace

ClipFeet::ClipFeet(const AnimationClip& clip, const Skeleton& skeleton, std::span<const LimbChain> legs)
    : m_Down(legs.size()) {
    // Long clips of many joints are looked at less often.
    const float mostSamples = std::min(4096.0f, 100'000.0f / static_cast<float>(skeleton.Joints.size() + 1));
    if (clip.Length * m_Rate > mostSamples) m_Rate = mostSamples / clip.Length;
    const auto samples = static_cast<std::size_t>(std::ceil(clip.Length * m_Rate)) + 1;
    std::vector<std::vector<XMFLOAT3>> ankles(legs.size());
    SkeletonPose pose;
    std::vector<DirectX::XMFLOAT4X4> places, bind;
    skeleton.ModelSpaceMatrices({}, bind);
    for (std::size_t i = 0; i < samples; ++i) {
        skeleton.BindPose(pose);
        clip.Sample(static_cast<float>(i) / m_Rate, pose);
        skeleton.ModelSpaceMatrices(pose, places);
        for (std::size_t leg = 0; leg < legs.size(); ++leg) {
            const DirectX::XMFLOAT4X4& place = places[static_cast<std::size_t>(legs[leg].End)];
            ankles[leg].push_back({place(3, 0), place(3, 1), place(3, 2)});
        }
    }

    m_Ground = FLT_MAX;
    for (std::size_t leg = 0; leg < legs.size(); ++leg) {
        const std::vector<XMFLOAT3>& path = ankles[leg];
        const auto speedAt = [&](std::size_t i) {
            const std::size_t next = std::min(i + 1, samples - 1);
            return (path[next] - path[next > 0 ? next - 1 : 0]) * m_Rate;
        };
        // Where the foot is still it stands, but nobody sinks below the ground of the bind pose.
        const float rest = bind[static_cast<std::size_t>(legs[leg].End)](3, 1);
        float stand = FLT_MAX;
        for (std::size_t i = 0; i < samples; ++i)
            if (Length(speedAt(i)) < kStillSpeed) stand = std::min(stand, path[i].y);
        stand = std::max(stand < FLT_MAX ? stand : rest, rest);
        m_Ground = std::min(m_Ground, stand - rest);

        m_Down[leg].resize(samples);
        for (std::size_t i = 0; i < samples; ++i) {
            const XMFLOAT3 speed = speedAt(i);
            m_Down[leg][i] = std::hypot(speed.x, speed.z) < kSlidingSpeed && path[i].y < stand + kLiftedHeight;
        }
    }
    if (legs.empty()) m_Ground = 0;
}

bool ClipFeet::IsDown(std::size_t leg, float time) const {
    const std::vector<bool>& down = m_Down[leg];
    const float sample = std::min(std::max(0.0f, time * m_Rate), static_cast<float>(down.size() - 1));
    return down[static_cast<std::size_t>(sample)];
}

} // namespace Engine
