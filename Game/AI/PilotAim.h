#pragma once

#include "AI/PilotFoe.h"

#include <random>

/// Where a pilot would shoot through the target's open hatch. None for easy ones, out of their reach, and when the
/// hatch is shut or turned away.
std::optional<DirectX::XMFLOAT3> HatchAimPoint(const MechState& target, const DirectX::XMFLOAT3& eye, int difficulty,
                                               const EnemyPilotTuning& tuning);

/// Where a pilot points his sight, and how his hand shakes.
class PilotAim {
public:
    explicit PilotAim(int seed) : m_Random(static_cast<std::uint32_t>(seed)) {}

    /// Every shot is a new guess at where the target is. A burning beam keeps the guess that it was fired with.
    void Guess(const PilotFrame& now);
    /// He can't fire by his present guess. After a while he guesses again.
    void Doubt(float dt);
    /// One frame's turn of the sight back to where the legs point.
    static void Rest(const PilotFrame& now, PilotOrders& orders);
    /// One frame's turn of the sight: to fire, or else to show the threat his better side.
    void Point(const PilotFrame& now, const PilotFoe& foe, bool toFire, PilotOrders& orders);

    bool Aligned = false;
    bool AtHatch = false, AtHead = false;
    float BeamError = 0; ///< Degrees that a burning beam is off the point that it is meant for.

private:
    struct Angles {
        float Yaw = 0, Pitch = 0;
    };
    float Roll() { return static_cast<float>(m_Random() >> 8) * 0x1p-24f; }
    DirectX::XMFLOAT3 ChoosePoint(const PilotFrame& now, const PilotFoe& foe, const DirectX::XMFLOAT3& eye);
    Angles FollowWithBeam(const PilotFrame& now, const Angles& aim);

    std::mt19937 m_Random;
    Angles m_Error;
    bool m_Guessed = false;
    float m_DoubtedFor = 0;
    std::vector<float> m_Cooldowns; ///< As last seen: one that rose has fired.

    // A burning beam.
    Angles m_BeamError, m_Held;
    bool m_Burns = false;
    float m_BurnTime = 0;
    std::array<float, 4> m_Phases{};

    float m_HatchHeldFor = 0;
};
