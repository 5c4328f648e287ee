#pragma once

#include "Combat/MechHits.h"
#include "Combat/TargetDummies.h"
#include "World/Fighter.h"
#include "World/GameStep.h"

namespace Engine {
struct SceneView;
}
class Battlefield;
class Player;
struct GameOptions;

/// The target dummies of a map, and the proving ground's books of what hit them.
class TargetRange : public HitTaker {
public:
    explicit TargetRange(const GameOptions& options) : m_Options(options) {}

    /// Puts the map's dummies to their places.
    void ResetTargetRange(const Player& player, const Battlefield& battlefield);
    /// Whole dummies and empty books; everybody stays where he is.
    void RepairDummies();
    void Enter(Battlefield& battlefield);
    void Move(float dt, const Battlefield& battlefield);
    DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) override;

    /// The keys of the range, and the test hits of unattended runs.
    void UpdateProvingGround(const GameStep& step, Player& player, const Battlefield& battlefield);
    /// A test shot of the nearest dummy.
    void HitMe(Player& player, const Battlefield& battlefield, Feedback& out) const;
    /// Puts the player face to face with the nearest dummy; a range of 0 is the reach of his blades.
    void PlaceBeforeNearestDummy(Player& player, float range) const;
    void AppendDraws(Engine::SceneView& view) const;

    int DestroyedCount() const;

    TargetDummies Dummies;
    RangeRecord Record;

private:
    const GameOptions& m_Options;
    float m_HitMeTimer = 0;
};
