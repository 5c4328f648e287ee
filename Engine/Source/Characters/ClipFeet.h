#pragma once

#include "Characters/AnimationClip.h"

#include <span>

namespace Engine {

/// When the feet of a clip stand, and how high above the character's origin the clip has its ground.
class ClipFeet {
public:
    /// Bends the same legs as the character: hip, knee and ankle.
    ClipFeet(const AnimationClip& clip, const Skeleton& skeleton, std::span<const LimbChain> legs);

    float Ground() const { return m_Ground; }
    bool IsDown(std::size_t leg, float time) const;

private:
    std::vector<std::vector<bool>> m_Down; ///< By leg and sample.
    float m_Rate = 60;                     ///< Samples a second.
    float m_Ground = 0;
};

} // namespace Engine
