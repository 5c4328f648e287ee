#pragma once

#include "AI/PilotFoe.h"

/// Takes a pilot somewhere: over the navigation mesh, round a target, or backward out of its way.
class PilotLegs {
public:
    /// A strict goal is one that only its very place will do for. One that moves is worth no way round a house: while
    /// it lies deep inside there is no way to it.
    void GoTo(const PilotFrame& now, const DirectX::XMFLOAT3& goal, bool strict = false, bool moves = false);
    /// To a place, unless he is so near to it, or as near as a way leads.
    void Approach(const PilotFrame& now, const DirectX::XMFLOAT3& place, float radius, bool moves = false);
    /// Round the target on a circle, to the side of its front given by the sign, until it can't turn its guns that far.
    /// False when there is no way, or he is there.
    bool GoRound(const PilotFrame& now, const PilotFoe& foe, float side);
    /// Away from the threat, with his front to it, until something is in the way.
    void BackOff();
    void Stop();
    /// Away from a teammate who stands too near, to where nobody else stands. Says how near he was when he sets off.
    std::optional<float> MakeRoom(const PilotFrame& now);

    /// One frame's throttle and turning. Where he has nowhere to go he turns after a threat that is so far off his
    /// front. False when he got stuck and gave his goal up.
    bool Walk(const PilotFrame& now, const PilotFoe& foe, float slackDegrees, PilotOrders& orders);

    bool Active = false; ///< On a route.
    bool BackingOff = false, WalksBackward = false;
    bool Unreachable = false; ///< The last goal.
    DirectX::XMFLOAT3 Goal{1e9f, 0, 1e9f};
    float Pace = 1; ///< The most of his throttle that he may give.

private:
    void Start();
    bool PlanPath(const PilotFrame& now);
    bool Follow(const PilotFrame& now, const PilotFoe& foe, bool mayWalk, PilotOrders& orders);
    void StepAside(const PilotFrame& now);

    std::vector<DirectX::XMFLOAT3> m_Route;
    DirectX::XMFLOAT3 m_End; ///< Where the way to the last goal leads.
    std::size_t m_Next = 0;  ///< Of the route's points.
    bool m_Circles = false, m_Strict = false, m_GoalMoves = false, m_StartsOffMesh = false;
    float m_RepathTimer = 0, m_WalkedFor = 0, m_StuckFor = 0;
    int m_StuckCount = 0;
    float m_RoomWait = 0, m_RoundWait = 0; ///< Until he tries again to make room, and to go round somebody.
};
