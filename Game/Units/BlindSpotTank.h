#pragma once

#include <optional>

class Battlefield;
class CameraHealth;
struct MechState;
class UnitManager;

/// A tank that the command line puts close before the player, to try where his cameras lose it. Once a second the log
/// says which of them sees it.
class BlindSpotTank {
public:
    /// The distance is the command line's; without one nothing happens.
    explicit BlindSpotTank(const std::optional<float>& metresAhead) : m_MetresAhead(metresAhead) {}

    /// In the game step, after the units.
    void CheckBlindSpotTank(float dt, const MechState& player, const CameraHealth& cameras, UnitManager& units);

private:
    const std::optional<float>& m_MetresAhead;
    bool m_Placed = false;
    float m_Clock = 0; ///< Since the last look at it.
};
