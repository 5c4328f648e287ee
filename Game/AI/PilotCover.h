#pragma once

#include "AI/PilotFoe.h"

/// How much of a mech a spot hides from the threat.
struct CoverSpot {
    bool LegsHidden = false, BodyHidden = false, EyeHidden = false;
    bool ArmShot = false; ///< A gun arm has a free line to the threat.

    bool HidesAll() const { return LegsHidden && BodyHidden && EyeHidden; }
    int Hides() const { return 2 * BodyHidden + LegsHidden + EyeHidden; }
};
CoverSpot JudgeSpot(const PilotSelf& self, const PilotWorld& world, const PilotTarget& threat,
                    const DirectX::XMFLOAT3& spot, bool crouched);

/// What a pilot makes of the cover around him.
class PilotCover {
public:
    /// Judges the place where he stands. One where he fights without a shot is worth less each second.
    void Update(const PilotFrame& now, const PilotFoe& foe, bool fights);

    /// The best spot behind something tall. A firing spot hides a crouched mech and leaves an arm its shot; a plain one
    /// hides a standing mech.
    std::optional<DirectX::XMFLOAT3> Search(const PilotFrame& now, const PilotTarget& threat, bool firingSpot) const;
    /// The nearest place from where an arm has its shot, cover or not.
    std::optional<DirectX::XMFLOAT3> SearchShot(const PilotFrame& now, const PilotTarget& threat) const;
    struct Move {
        DirectX::XMFLOAT3 Spot;
        const char* Why;
    };
    /// Where he fights better than here. Without such a place he is covered here, or exposed and fights anyway.
    std::optional<Move> SeekBetter(const PilotFrame& now, const PilotTarget& threat, bool walks);
    /// Nothing near this spot for a while.
    void Avoid(const DirectX::XMFLOAT3& spot);
    /// His shots end in what hides him there: he doesn't come back.
    void GiveUp(const DirectX::XMFLOAT3& spot);
    /// From where he stands some gun arm has a line to the threat.
    bool HasLine() const { return Upright.ArmShot || Crouched.ArmShot; }

    float Timer = 0;      ///< Seconds until he looks for better cover.
    bool Covered = false; ///< He stands where something hides him.
    bool Exposed = false; ///< He looked and found nothing: he fights from where he is.

    CoverSpot Upright, Crouched; ///< Where he stands, as judged last.
    bool HasShot = true;         ///< False when his guns have no line to a target that he sees.
    float NoShotFor = 0;         ///< That he has fought from a place without one.

private:
    bool Avoids(const DirectX::XMFLOAT3& spot) const;

    float m_JudgeTimer = 0;
    std::optional<DirectX::XMFLOAT3> m_Chosen, m_Avoided;
    float m_AvoidedFor = 0;
    std::vector<DirectX::XMFLOAT3> m_GivenUp;
};
