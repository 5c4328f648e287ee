#pragma once

#include "AI/PilotAim.h"
#include "AI/PilotCover.h"
#include "AI/PilotGuns.h"
#include "AI/PilotLegs.h"
#include "AI/PilotStance.h"
#include "AI/PilotTuning.h"

enum class PilotState : std::int32_t { Hold, Advance, SeekCover, Engage, Cool, Flank, CloseIn, Destroyed };
/// "seek cover"; "hold" for other numbers.
const char* PilotStateName(PilotState state);

/// Flies one AI mech. He knows what he sees, hears, senses or is told, remembers it, and picks one thing to do at a
/// time; the states' rules are tested from top to bottom in ChooseState, and the first that applies decides.
///
///     pilot.Brief(seed, playerStart);
///     PilotOrders orders = pilot.Think(dt, self, world); // once a frame
class EnemyPilot {
public:
    /// Starts afresh, with the tuning, the faction and the kind of pilot that he has. One who isn't directed knows
    /// where the enemy was last, and goes there.
    void Brief(int seed, const DirectX::XMFLOAT3& enemyPosition);
    /// Forgets the fight before a mission starts.
    void ResetForMission();
    PilotOrders Think(float dt, const PilotSelf& self, const PilotWorld& world);

    /// He was hit, and saw from where.
    void FeelHitFrom(int shooterId, const DirectX::XMFLOAT3& position) { Senses.FeelHitFrom(shooterId, position); }
    /// Somebody has just made an enemy of his faction, before his eyes. He thinks again whom to fight.
    void TurnOn(int shooterId, const DirectX::XMFLOAT3& position);

    /// The place he fights from, or will once he is there: what his squad mates keep clear of.
    DirectX::XMFLOAT3 StandsOrWillStand(const DirectX::XMFLOAT3& here) const {
        return Legs.Active && (State == PilotState::SeekCover || State == PilotState::Engage) ? Legs.Goal : here;
    }

    // Cover as he judges it, for the threat of this frame.
    CoverSpot FindCover(const PilotSelf& self, const PilotWorld& world, const DirectX::XMFLOAT3& spot,
                        bool crouched) const;
    std::optional<DirectX::XMFLOAT3> SearchCover(const PilotSelf& self, const PilotWorld& world, bool firingSpot) const;

    EnemyPilotTuning Tuning;
    static constexpr float kArrivedMeters = 12; ///< From where somebody was known last: he looks no further.
    static constexpr float kPointBlank = 20;    ///< No nearer, whatever is in the way.

    std::string Faction = "corvane";
    bool Directed = false; ///< Follows a PilotDirective and does nothing without one.

    PilotState State = PilotState::Hold;
    std::string Status; ///< Why he is in it.
    SquadRole Role = SquadRole::None;
    bool Engaging = false, FirePermitted = false; ///< What a directed pilot made of his directive.

    PilotSenses Senses;
    PilotFoe Foe;
    PilotCover Cover;
    PilotLegs Legs;
    PilotAim Aim{19};
    PilotGuns Guns;

private:
    void SetState(PilotState state, std::string status);
    void StandDown(const PilotFrame& now, PilotOrders& orders);
    std::span<const WorldMech> ListHostiles(const PilotWorld& world);

    // What he does: here, and in PilotDirected.cpp for those who are led
    void ChooseState(const PilotFrame& now);
    void StartCooling(const PilotFrame& now, std::string why);
    bool CanStrike(const PilotFrame& now) const;
    bool CloseIn(const PilotFrame& now);
    bool Flank(const PilotFrame& now);
    void Pursue(const PilotFrame& now);
    bool HasComeTo(const DirectX::XMFLOAT3& place, float distance) const;
    bool SeekBetterCover(const PilotFrame& now);
    bool FightsInVain() const;
    std::string DescribeSight(const PilotFrame& now) const;
    bool StepAside(const PilotFrame& now);
    void StepBack(const PilotFrame& now);
    void GoForShot(const PilotFrame& now, const DirectX::XMFLOAT3& place, std::string why);
    void Idle(const PilotFrame& now);
    void FollowDirective(const PilotFrame& now);
    void GoToPost(const PilotFrame& now);
    void LieLow(const PilotFrame& now);
    bool LookFor(const PilotFrame& now);

    // How he does it.
    void Walk(const PilotFrame& now, PilotOrders& orders);
    void Fight(const PilotFrame& now, PilotOrders& orders);
    void TendReactor(const PilotFrame& now, PilotOrders& orders);

    PilotStance m_Stance;
    bool m_SeeksShot = false; ///< His status tells of a way to a shot, and at its end whether he sees the target.
    std::vector<WorldMech> m_Hostiles;
    float m_FlankSide = 0;
    DirectX::XMFLOAT3 m_MeleeAnchor; ///< Where the target was when he set off to strike.
    float m_BladeGap = 0;            ///< How near he must have come by now.
    float m_BladeRest = 0;
    float m_SinceBladeRun = 1e9f;
    int m_BladeFoe = -1;     ///< Whom he last ran at.
    float m_InTheWayFor = 0; ///< That he has stood in his leader's line of fire.
    float m_SinceFlush = 1e9f;
};
