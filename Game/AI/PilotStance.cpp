/*
 * Turns cover, incoming fire and the foe's bearing into requests to crouch and to brace. Choose
 * first settles what he wants, then lets one wish give way where the mech can't hold both stances,
 * and last compares the wishes with the mech's present stance, since the orders are toggles. Only
 * the time that he has stood still carries over between calls.
 */
#include "AI/PilotStance.h"

#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"

void PilotStance::Choose(const PilotFrame& now, const PilotFoe& foe, const PilotSenses& senses, const PilotCover& cover,
                         const Moment& moment, PilotOrders& orders) {
    const MechState& mech = now.Self.Mech;
    const EnemyPilotTuning& tuning = now.Tuning;
    if (mech.Stance == MechStance::PoweredDown) return;
    const bool still = moment.Still && std::abs(mech.Speed) < 0.1f;
    // Moving or meaning to move starts the count again, so a brace behind cover needs
    // BraceAfterSeconds of unbroken rest.
    m_StillFor = still ? m_StillFor + now.Dt : 0;

    bool wantsCrouch = false, wantsBrace = false;
    const bool braced = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced;
    if (tuning.Stance && still && foe.Known) {
        const bool hidesMore = cover.Crouched.Hides() > cover.Upright.Hides();
        const bool underFire = senses.SinceHitTaken < tuning.UnderFireSeconds;
        const bool heavyFire = senses.SinceHeavyHit < tuning.UnderFireSeconds;
        const bool engaged = moment.Engaged && foe.Seen;
        const bool openStance = tuning.OpenStance && !now.Directed;
        if (moment.Cooling)
            wantsCrouch = hidesMore;
        else if (engaged && cover.Covered)
            wantsCrouch = hidesMore && (cover.Crouched.ArmShot || (underFire && !moment.GunReady));
        else if (engaged && openStance)
            wantsCrouch = underFire && cover.Crouched.ArmShot;

        // Wrapping keeps the angle short across the seam at 180: a bearing of 170 with the legs at
        // -170 differs by 340, which wraps to -20, so off is 20.
        const float off = std::abs(Wrap180(BearingTo(mech.Position, foe.Place()) - mech.LegHeading));
        const bool faces = off <= (braced ? 60 : mech.Class.TorsoTwistRange / 2);
        if (engaged && faces)
            wantsBrace =
                cover.Covered ? m_StillFor >= tuning.BraceAfterSeconds && cover.HasLine() : openStance && heavyFire;
    }

    // Where he can only do one or the other, he ducks behind cover and braces in the open. The one ends first.
    const bool oneStance = now.Self.OneStance;
    if (oneStance && wantsCrouch && wantsBrace) (cover.Covered ? wantsBrace : wantsCrouch) = false;
    // Changing over takes more than one call: a braced mech first gets the toggle that ends the
    // brace, and the crouch waits until the stance is Free.
    const bool mayCrouch = !oneStance || mech.Stance == MechStance::Free, mayBrace = !oneStance || !mech.IsCrouched();

    // Both requests toggle, and a brace that is being left can't be asked for again.
    orders.Drive.CrouchToggle = mayCrouch && wantsCrouch != mech.IsCrouched();
    const bool settled = mech.Stance != MechStance::LeavingBrace;
    orders.Drive.BraceToggle = mayBrace && settled && wantsBrace != braced;
}
