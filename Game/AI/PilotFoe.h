#pragma once

#include "AI/PilotSenses.h"

/// Whom a pilot fights, and what he knows of that one.
class PilotFoe {
public:
    /// Thinks again whom to fight, when it is time to or the present one is gone, and takes over what his senses know.
    void Choose(const PilotFrame& now, PilotSenses& senses);
    /// He thinks again in the next frame.
    void Reconsider() { m_RethinkTimer = 0; }

    /// Where the target is, or was when he last knew of it.
    DirectX::XMFLOAT3 Place() const { return Target && Seen ? Target->Position : LastKnown; }
    /// Whom he hides from, and from where: his target, and before he has one the first hostile there is.
    std::optional<PilotTarget> Threat(const PilotWorld& world) const;
    /// Whether the target could turn its guns there without moving its legs.
    bool CanTurnTo(const DirectX::XMFLOAT3& place) const;

    std::optional<PilotTarget> Target;
    int Id = -1, Switches = 0;
    bool Seen = false, Sensed = false, Known = false;
    float OffCameraFor = 0; ///< See PilotContact.
    float SeenFor = 0, UnseenFor = 1e9f;
    DirectX::XMFLOAT3 LastKnown;
    std::string Vulnerability; ///< Why the target is open to a flank.
    float VulnerableFor = 0;

private:
    float ScoreOf(const PilotFrame& now, const WorldMech& mech, const PilotContact& contact) const;
    void JudgeVulnerability(const PilotFrame& now);

    float m_RethinkTimer = 0;
};
