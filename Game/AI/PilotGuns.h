#pragma once

#include "AI/PilotAim.h"
#include "Mech/WeaponMount.h"

/// A gun that still works and has something to fire, now or after its reload.
inline bool IsUsableGun(const WeaponMount& mount) {
    return mount.Def.IsGun() && !mount.Destroyed && (mount.Def.Ammo <= 0 || mount.AmmoLeft >= 1);
}
bool HasUsableGun(const PilotSelf& self);
/// The heat of one shot, as the mech counts it.
float ShotHeat(const PilotSelf& self, const WeaponMount& mount);
/// With blasts and plain shots to choose from, blasts are for those far off.
bool SuitsRange(const PilotFrame& now, const WeaponMount& mount, float distance);

/// He fights within his range, and goes after a target that is so much farther away.
inline constexpr float kLeaveRange = 1.15f;
/// How near he must be for his guns, the ones that still have rounds.
float FightRange(const PilotFrame& now, const PilotFoe& foe);

/// Whether a stray from there could strike a teammate whom he spares, as he aims.
bool EndangersMate(const PilotFrame& now, const PilotTarget& target, const DirectX::XMFLOAT3& from);

/// Whether he would stand there between his leader and the target.
bool IsInLeadersWay(const PilotFrame& now, const PilotTarget& target, const DirectX::XMFLOAT3& place);

/// The longest blade that still works.
const WeaponMount* BestBlade(const PilotSelf& self);
/// What a pilot with a claw does with it.
void UseClaw(const PilotFrame& now, const PilotFoe& foe, PilotOrders& orders);

/// When a pilot pulls his triggers.
class PilotGuns {
public:
    /// What he may do about his target in this frame.
    struct Permit {
        bool Fire = false;
        bool Kill = false; ///< The target is all but dead: one more hit is worth the heat.
        bool Strike = false;
    };
    void Fire(const PilotFrame& now, const PilotFoe& foe, const Permit& permit, PilotAim& aim, PilotOrders& orders);

    /// The target's chest is open, and all but gone.
    static bool IsKillShot(const PilotFrame& now, const PilotFoe& foe);
    /// Whether some gun could fire within the time: until then the torso may turn its good side to the threat.
    static bool ComesUp(const PilotFrame& now, const PilotFoe& foe, bool kill, float seconds);

    bool OpenedFire = false; ///< Since he last lost his target.
    float BlockedFor = 0;    ///< That all aimed guns were held back by something in their way, since the last shot.

    /// From here his shots end in what he stands behind.
    bool HitsCover() const { return m_CoverHits >= 2; }
    /// What was in his way counts anew.
    void ForgetBlocks() {
        BlockedFor = 0;
        m_CoverHits = 0;
    }

private:
    void WatchShots(const PilotFrame& now, const PilotFoe& foe);
    float Strike(const PilotFrame& now, PilotOrders& orders) const;

    DirectX::XMFLOAT3 m_FiredFrom;
    int m_CoverHits = 0; ///< From there.
    float m_SinceCoverHit = 0;
    float m_OverrideTimer = 0;
    float m_HeldFor = 0; ///< That a gun was up, but it was somebody else's turn.
};
