/*
 * Settles which one mech a pilot fights and keeps what he knows of it. Choose scores the living,
 * known contacts when the rethink timer runs out or the present target is lost, rebuilds Target
 * from this frame's mechs, copies the senses' facts and then judges whether a flank would pay.
 * Threat and CanTurnTo read the state that Choose left behind, so they are as fresh as its last
 * call.
 */
#include "AI/PilotFoe.h"

#include "AI/PilotAim.h"
#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kFarPenalty = 2;
constexpr float kPassedOverPenalty = 1;

} // namespace

std::optional<PilotTarget> PilotFoe::Threat(const PilotWorld& world) const {
    if (!Target && world.Mechs.empty()) return std::nullopt;
    PilotTarget threat = Target ? *Target : MakePilotTarget(world.Mechs.front());
    // While the target is unseen this puts back the last known place, so the pilot doesn't react
    // to a position he can't know.
    if (Target) threat.Position = Place();
    return threat;
}

bool PilotFoe::CanTurnTo(const XMFLOAT3& place) const {
    // With a TwistRange of 90, places up to 100 degrees to either side of the legs' heading count.
    return Target &&
           std::abs(Wrap180(BearingTo(Target->Position, place) - Target->LegHeading)) <= Target->TwistRange + 10;
}

float PilotFoe::ScoreOf(const PilotFrame& now, const WorldMech& mech, const PilotContact& contact) const {
    const EnemyPilotTuning& tuning = now.Tuning;
    float score = mech.Weight;
    // A contact that is sensed but not seen neither gains nor loses; one that is neither loses the
    // bonus.
    if (contact.Seen)
        score += tuning.TargetSeenBonus;
    else if (!contact.Sensed)
        score -= tuning.TargetSeenBonus;
    if (contact.SinceHitMe < tuning.TargetHitSeconds) score += tuning.TargetHitBonus;
    if (mech.Marked || (now.World.Squad && now.World.Squad->MarkedTarget == mech.Id)) score += tuning.TargetMarkBonus;
    if (contact.Seen && mech.Mech) {
        const XMFLOAT3 eye = Above(now.Here(), kMechEye * now.Self.Mech.CurrentHeight());
        if (tuning.Difficulty >= 2 && HatchAimPoint(*mech.Mech, eye, tuning.Difficulty, tuning))
            score += tuning.HatchTargetBonus;
        if (mech.Mech->Stance == MechStance::PoweredDown) score += tuning.ShutdownTargetBonus;
    }
    if (contact.PassedOverFor > 0) score -= kPassedOverPenalty;
    const float distance = GroundDistance(now.Here(), contact.LastPosition);
    // At a TargetDistanceMeters of 100, a mech 250 m away loses 2.5 points. The floor of 1
    // prevents a division by zero.
    score -= distance / std::max(1.0f, tuning.TargetDistanceMeters);
    // One who is led has leave only for those near him, and for who hits him.
    const PilotDirective* directive = now.Directed ? now.World.Directive : nullptr;
    if (directive && !directive->Chase && distance > directive->EngageRange &&
        contact.SinceHitMe >= directive->ReturnFireSeconds)
        score -= kFarPenalty;
    // The margin stops flicker between near equals: with 0.5, a present target at 3.0 holds
    // against a rival at 3.4.
    return mech.Id == Id ? score + tuning.TargetSwitchMargin : score;
}

void PilotFoe::Choose(const PilotFrame& now, PilotSenses& senses) {
    const std::span<const WorldMech> mechs = now.World.Mechs;
    m_RethinkTimer -= now.Dt;
    const PilotContact* current = Id >= 0 ? &senses.Remember(Id) : nullptr;
    // Without a target this holds in every frame, so a new contact needn't wait for the timer.
    if (!current || !current->Present || !current->Alive || !current->Known || m_RethinkTimer <= 0) {
        m_RethinkTimer = now.Tuning.TargetRethinkSeconds;
        float best = -1e9f;
        const WorldMech* chosen = nullptr;
        for (const WorldMech& mech : mechs) {
            PilotContact& contact = senses.Remember(mech.Id);
            if (!contact.Alive || !contact.Known) continue;
            contact.Score = ScoreOf(now, mech, contact);
            if (contact.Score <= best) continue;
            best = contact.Score;
            chosen = &mech;
        }
        const int id = chosen ? chosen->Id : -1;
        if (id != Id) {
            if (chosen && Id >= 0) {
                ++Switches;
                // Target still describes the old mech here, because it is reset only further down.
                LogGame("{} {} pilot: target {} -> {} (score {:.2f})", now.Faction, now.Directed ? "wingman" : "enemy",
                        Target ? Target->Label : "?", chosen->Label.empty() ? "?" : chosen->Label, best);
            }
            Id = id;
            VulnerableFor = 0;
        }
    }

    // Rebuilt even when Id stays the same. If the mech has left the list, the empty contact clears
    // the flags, but LastKnown survives.
    Target.reset();
    const auto mech = std::ranges::find(mechs, Id, &WorldMech::Id);
    if (mech != mechs.end()) Target = MakePilotTarget(*mech);
    const PilotContact contact = Target ? senses.Remember(Id) : PilotContact{};
    Seen = contact.Seen;
    Sensed = contact.Sensed;
    Known = contact.Known;
    OffCameraFor = contact.OffCameraFor;
    SeenFor = contact.SeenFor;
    UnseenFor = contact.UnseenFor;
    if (Known) LastKnown = contact.LastPosition;
    JudgeVulnerability(now);
}

/// A target that can't answer quickly invites a flank.
void PilotFoe::JudgeVulnerability(const PilotFrame& now) {
    Vulnerability.clear();
    if (Target && !Target->Destroyed && now.Role() != SquadRole::Suppress && !now.Directed) {
        if (Target->ShutDown)
            Vulnerability = "shut down";
        else if (Target->Braced)
            Vulnerability = "braced";
        else if (Target->Crouched)
            Vulnerability = "crouched";
        else if (now.World.Squad) {
            const auto off = [&](const XMFLOAT3& point) {
                return std::abs(Wrap180(BearingTo(Target->Position, point) - Target->TorsoHeading));
            };
            // With FlankEngagedDegrees at 60, a torso 20 degrees off a mate and 90 off this pilot
            // counts as engaged.
            const bool facesMate =
                std::ranges::any_of(now.World.Squad->Mates, [&](const XMFLOAT3& mate) { return off(mate) <= 30; });
            if (facesMate && off(now.Here()) > now.Tuning.FlankEngagedDegrees)
                Vulnerability = "engaged with another target";
        }
    }
    // Time adds up across changing reasons, but a single frame without one, or out of sight,
    // starts it over.
    VulnerableFor = !Vulnerability.empty() && Seen ? VulnerableFor + now.Dt : 0;
}
