#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

namespace Engine::RendererDetail {

/// The scene's light in numbers, for telling when probes have to look again. The first three values are the direction
/// towards the sun.
class LightingSignature {
public:
    using Values = std::array<float, 17>;

    /// True when the light is another one than when this was last true. Small steps add up.
    bool Update(const Values& now) {
        if (m_Valid && !Differs(now)) return false;
        const bool changed = m_Valid;
        m_Values = now;
        m_Valid = true;
        return changed;
    }

private:
    bool Differs(const Values& now) const {
        constexpr float kOneDegree = 0.99985f, kShare = 0.03f, kFaint = 0.02f;
        if (m_Values[0] * now[0] + m_Values[1] * now[1] + m_Values[2] * now[2] < kOneDegree) return true;
        for (std::size_t i = 3; i < now.size(); ++i) {
            const float larger = std::max({std::abs(m_Values[i]), std::abs(now[i]), kFaint});
            if (std::abs(m_Values[i] - now[i]) > kShare * larger) return true;
        }
        return false;
    }

    Values m_Values{};
    bool m_Valid = false;
};

/// Whether textures or meshes came or went a moment ago: what probes see then is only for the time being.
class SettlingScene {
public:
    /// Each frame.
    void Update(bool changing, unsigned frame) {
        if (changing) {
            m_HasChanged = true;
            m_LastChange = frame;
        }
        m_Settling = m_HasChanged && frame - m_LastChange < 30;
    }
    bool IsSettling() const { return m_Settling; }

private:
    unsigned m_LastChange = 0;
    bool m_HasChanged = false, m_Settling = false;
};

} // namespace Engine::RendererDetail
