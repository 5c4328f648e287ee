/*
 * Turns what one pilot perceives into his orders for a frame. Think narrows the world to hostile
 * mechs, then brings aim, senses, target and cover up to date, in that order, because each choice
 * reads what came before. After that a directive or ChooseState settles the state, and Walk, Fight
 * and TendReactor translate it into movement, fire, stance, power and coolant. The state functions
 * mostly write to Legs and Cover and leave a Status text; the order-giving steps read these in the
 * same frame.
 */
#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"
#include "Combat/WeaponSystem.h"

#include <fmt/format.h>

using DirectX::XMFLOAT3;

// One decision step, and the choice of a state of those who fight for themselves.

namespace {

// Serves three tests: when he counts as not having opened fire, when a foe out of sight is
// searched for, and how old the last news must be before he gives him up.
constexpr float kLostSeconds = 6;
constexpr float kCrowdedMeters = 40; ///< From where somebody was known last, when the others crowd there.
constexpr float kNoShotSeconds = 3;
constexpr float kChaseSeconds = 4;  ///< That he may lag behind a run at somebody with the blade.
constexpr float kChasePace = 0.9f;  ///< Of his top speed, that he has to gain on him.
constexpr float kGunsSeconds = 10;  ///< That he leaves the blade alone when he doesn't.
constexpr float kNewRunSeconds = 6; ///< Without such a run, before the next one isn't the same any more.

} // namespace

// The table is indexed by the enum's value, so a new state needs its name at the same position. A
// value past the end reads as "hold".
const char* PilotStateName(PilotState state) {
    constexpr const char* kNames[] = {"hold", "advance", "seek cover", "engage",
                                      "cool", "flank",   "close in",   "destroyed"};
    const auto index = static_cast<std::size_t>(state);
    return kNames[index < std::size(kNames) ? index : 0];
}

// Starts from a default pilot and carries over just the tuning, the faction and whether he is
// directed; timers, target, cover and guns all begin anew. A directed pilot returns before he is
// told of any enemy.
void EnemyPilot::Brief(int seed, const XMFLOAT3& enemyPosition) {
    EnemyPilot fresh;
    fresh.Tuning = std::move(Tuning);
    fresh.Faction = std::move(Faction);
    fresh.Directed = Directed;
    fresh.Aim = PilotAim(seed);
    *this = std::move(fresh);
    if (Directed) {
        SetState(PilotState::Hold, "wingman: forming up");
        return;
    }
    // Id 0 is the one ListHostiles gives the player. Both the senses and Foe get the place, so
    // that he has somewhere to advance to before he has seen anybody.
    Senses.Tell(0, enemyPosition);
    Foe.LastKnown = enemyPosition;
    Foe.Known = true;
    SetState(PilotState::Advance, "briefed: the player's start");
}

// Unlike Brief this keeps aim, guns and cover as they are and drops only what he knows of enemies.
// With Foe unknown, ChooseState leads to Idle until his senses find somebody.
void EnemyPilot::ResetForMission() {
    if (Directed) return;
    Senses.Forget();
    Foe = {};
    Legs.Stop();
    SetState(PilotState::Hold, "mission: not briefed");
}

// Doesn't pick the target itself: it feeds the senses, and Foe.Choose weighs them in the next
// Think.
void EnemyPilot::TurnOn(int shooterId, const XMFLOAT3& position) {
    Senses.FeelHitFrom(shooterId, position);
    Senses.Notice(shooterId);
    Foe.Reconsider();
}

CoverSpot EnemyPilot::FindCover(const PilotSelf& self, const PilotWorld& world, const XMFLOAT3& spot,
                                bool crouched) const {
    const std::optional<PilotTarget> threat = Foe.Threat(world);
    return threat ? JudgeSpot(self, world, *threat, spot, crouched) : CoverSpot{};
}

std::optional<XMFLOAT3> EnemyPilot::SearchCover(const PilotSelf& self, const PilotWorld& world, bool firingSpot) const {
    const std::optional<PilotTarget> threat = Foe.Threat(world);
    if (!threat) return std::nullopt;
    return Cover.Search({.Self = self, .World = world, .Tuning = Tuning}, *threat, firingSpot);
}

// Clears m_SeeksShot with each change, so whoever wants that flag has to set it after this call,
// as GoForShot does.
void EnemyPilot::SetState(PilotState state, std::string status) {
    State = state;
    Status = std::move(status);
    m_SeeksShot = false;
}

/// Those whom the pilot's faction is at war with. A world without relations lists hostile mechs only.
std::span<const WorldMech> EnemyPilot::ListHostiles(const PilotWorld& world) {
    // The returned span may point into this member, so it is valid until the next call refills the
    // list.
    m_Hostiles.clear();
    // With relations an empty result is meant: all the mechs listed are friends or neutral, and
    // Think stands him down instead of falling back to the player.
    if (world.Relations && !world.Mechs.empty()) {
        for (const WorldMech& mech : world.Mechs)
            if (world.Relations->Between(Faction, mech.Faction) == Relation::Hostile) m_Hostiles.push_back(mech);
        return m_Hostiles;
    }
    if (!world.Mechs.empty() || !world.Player) return world.Mechs;
    // No mechs are listed but there is a player: he becomes the only entry, under id 0 and marked.
    AddWorldMech(m_Hostiles, 0, *world.Player, nullptr, world.PlayerCollider, {},
                 Directed ? "the target" : "the player")
        .Marked = true;
    return m_Hostiles;
}

PilotOrders EnemyPilot::Think(float dt, const PilotSelf& self, const PilotWorld& everything) {
    PilotOrders orders;
    // A copy, so that Mechs can be narrowed to the hostile ones while the caller's world stays
    // whole. The steps below see it through the frame.
    PilotWorld world = everything;
    world.Mechs = ListHostiles(everything);
    const PilotFrame now{dt, self, world, Tuning, Faction, Directed};
    // A directed pilot without a directive gives default orders, and his state stays as it was.
    if (Directed && !world.Directive) return orders;
    if (self.Health.IsDestroyed()) {
        SetState(PilotState::Destroyed, "center torso or head destroyed");
        Engaging = FirePermitted = false;
        return orders;
    }
    // A directed pilot goes on with an empty list, as his directive may still have something for
    // him to do.
    if (!Directed && world.Mechs.empty()) {
        StandDown(now, orders);
        return orders;
    }

    Role = now.Role();
    Aim.Guess(now);
    // Foe.Id is still the target of the last frame here, because the new choice needs the updated
    // senses.
    Senses.Update(now, Foe.Id);
    const int before = Foe.Id;
    Foe.Choose(now, Senses);
    if (Foe.Id != before) { // he may well have a line to this one
        // The time without a shot belonged to the old target. Carried over at 3.2 s, it would
        // exceed kNoShotSeconds and make FightsInVain true against the new one at once.
        Cover.NoShotFor = 0;
        Aim.Aligned = false;
        if (!Directed) Guns.ForgetBlocks(); // whoever is led soon has the next mate before his guns
    }
    // With CoverBeforeEngage this makes him hold his fire again on the next run to cover; see
    // onTheWay in Fight.
    if (Foe.UnseenFor > kLostSeconds) Guns.OpenedFire = false;
    // Only a place where he stands can prove to have no shot: on his way to a new one he starts afresh.
    const bool fights = State == PilotState::Engage;
    if (fights && Legs.Active) Guns.BlockedFor = 0;
    Cover.Update(now, Foe, fights && !Legs.Active);
    if (Guns.HitsCover()) Cover.GiveUp(now.Here());
    // Back to full pace each frame, so that a slower pace lasts only as long as something below
    // asks for it again.
    Legs.Pace = 1;
    if (Directed)
        FollowDirective(now);
    else
        ChooseState(now);
    // Walk comes first: it can change Legs, and Fight takes from them whether he stands still,
    // TendReactor whether he needs power to move.
    Walk(now, orders);
    Fight(now, orders);
    TendReactor(now, orders);
    // At difficulty 0 or below, an undirected pilot keeps the hatch shut; ChooseState makes him
    // fall back instead.
    orders.OpenHatch = Senses.Blind && (Directed || Tuning.Difficulty > 0);
    return orders;
}

/// Nobody is hostile, or not any more: he forgets the fight, gets up and lowers his guns.
void EnemyPilot::StandDown(const PilotFrame& now, PilotOrders& orders) {
    // Runs each frame while nobody is hostile. Think returns right after it, so no fire order is
    // given.
    Senses.Forget();
    Foe = {};
    Legs.Stop();
    SetState(PilotState::Hold, "nobody to fight");
    Aim.Rest(now, orders);
    m_Stance.Choose(now, Foe, Senses, Cover, {.Still = true}, orders);
}

// ---- How he does it ------------------------------------------------------------------------------------------------

void EnemyPilot::Walk(const PilotFrame& now, PilotOrders& orders) {
    // In cover with the foe in sight, the slack follows half the torso's twist range. With a range
    // of 80 degrees it is 80 / 2 + 10 = 50, against min(60, 70) = 60 elsewhere; at 100 both give
    // 60.
    const bool holdsCover = Tuning.Stance && Cover.Covered && State == PilotState::Engage && Foe.Seen;
    const float slack = holdsCover ? now.Self.Mech.Class.TorsoTwistRange / 2 + 10
                                   : std::min(60.0f, now.Self.Mech.Class.TorsoTwistRange - 10);
    const bool stuck = !Legs.Walk(now, Foe, slack, orders);
    // Tells Cover of the goal he got stuck on the way to. Other states walk to places that Cover
    // didn't choose.
    if (stuck && State == PilotState::SeekCover) Cover.Avoid(Legs.Goal);
    // Written past SetState on purpose of the flag: m_SeeksShot stays set, so the text with its
    // distance is renewed each frame while he stands.
    if (m_SeeksShot && !Legs.Active) Status = DescribeSight(now);
}

void EnemyPilot::Fight(const PilotFrame& now, PilotOrders& orders) {
    using enum PilotState;
    PilotGuns::Permit permit;
    // He holds his fire on the way to cover only until he has opened fire.
    const bool onTheWay = State == SeekCover && (!Tuning.CoverBeforeEngage || Guns.OpenedFire);
    // Cool, CloseIn and Hold aren't among the states, so there an undirected pilot fires only when
    // the kill permit below lets him.
    permit.Fire =
        Foe.Seen && (Directed ? FirePermitted : State == Advance || State == Engage || State == Flank || onTheWay);
    permit.Kill = PilotGuns::IsKillShot(now, Foe) && (!Directed || FirePermitted);
    // CanStrike is also true for one who only wants to grab with a claw. He closes in as well, but
    // gets no permit to strike; UseClaw does his work.
    permit.Strike = Tuning.Melee && CanStrike(now);

    const bool mayFire = permit.Fire || permit.Kill;
    Aim.Point(now, Foe, State == CloseIn || (mayFire && PilotGuns::ComesUp(now, Foe, permit.Kill, 1)), orders);
    Guns.Fire(now, Foe, permit, Aim, orders);
    UseClaw(now, Foe, orders);
    orders.ClosingIn = State == CloseIn;

    // The stance looks ahead by the time it takes to get up, so that he can rise before a gun is
    // ready, not after.
    const float rise = now.Self.Mech.Class.CrouchSeconds;
    m_Stance.Choose(now, Foe, Senses, Cover,
                    {.Still = !Legs.Active && !Legs.BackingOff,
                     .Cooling = State == Cool,
                     .Engaged = State == Engage,
                     .GunReady = PilotGuns::ComesUp(now, Foe, permit.Kill, rise)},
                    orders);
}

/// The power goes where it is needed, and the coolant before it is too late.
void EnemyPilot::TendReactor(const PilotFrame& now, PilotOrders& orders) {
    // While he holds, or when the split is invalid, orders.Power keeps its default. Cooling
    // outranks moving, and moving outranks fighting.
    if (Tuning.RoutePower && State != PilotState::Hold) {
        const PowerSplit& split = State == PilotState::Cool ? Tuning.CoolPower
                                  : Legs.Active             ? Tuning.MovePower
                                                            : Tuning.FightPower;
        if (IsValidPowerSplit(split)) orders.Power = split;
    }
    m_SinceFlush += now.Dt;
    // A flush needs enough heat, a charge left and more than a second since the last one. Without
    // the pause, heat that is still high in the next frame would spend another charge.
    if (now.Self.Heat.Heat < Tuning.FlushHeat || now.Self.Heat.CoolantCharges <= 0 || m_SinceFlush <= 1) return;
    orders.FlushCoolant = true;
    m_SinceFlush = 0;
}

// ---- The state -----------------------------------------------------------------------------------------------------

/// The first rule that applies decides. Heat comes before blades, blades before flanks, flanks before cover.
void EnemyPilot::ChooseState(const PilotFrame& now) {
    const float heat = now.Self.Heat.Heat;
    // Returns before the ResumeHeat test, so he stays in Cool for as long as he is blind, however
    // cold the mech gets.
    if (Senses.Blind && Tuning.Difficulty <= 0) {
        if (State != PilotState::Cool) StartCooling(now, "blind: its main camera is lost, it falls back");
        return;
    }
    // Two thresholds keep him from flickering. If they were 80 and 50, a heat of 60 would leave a
    // cooling pilot cooling and a fighting one fighting.
    if (State == PilotState::Cool) {
        if (heat > Tuning.ResumeHeat) return;
        SetState(PilotState::Engage, fmt::format("cooled to {:.0f}", heat));
        Legs.Stop();
        Cover.Timer = 0;
    } else if (heat > Tuning.CoolAboveHeat) {
        StartCooling(now, fmt::format("heat {:.0f} above {:.0f}", heat, Tuning.CoolAboveHeat));
        return;
    }
    // Both return true when they have taken the frame. On false they may have just switched him to
    // Engage, and the rules below go on from there in the same frame.
    if (CloseIn(now) || Flank(now)) return;
    // Pursue dereferences Foe.Target, so a foe that is merely known isn't enough.
    if (!Foe.Known || !Foe.Target)
        Idle(now);
    else
        Pursue(now);
}

// Stays put if he is hidden already or knows of no foe. Otherwise he leaves for a spot that hides
// him fully, or for a lesser one if his body or legs show here. Without a way to go he backs off.
void EnemyPilot::StartCooling(const PilotFrame& now, std::string why) {
    SetState(PilotState::Cool, std::move(why));
    Legs.Stop();
    if (!Foe.Known) return;
    const CoverSpot here = FindCover(now.Self, now.World, now.Here(), false);
    if (here.HidesAll()) return;
    if (const auto spot = SearchCover(now.Self, now.World, false)) {
        const CoverSpot there = FindCover(now.Self, now.World, *spot, false);
        if (there.HidesAll() || !here.BodyHidden || !here.LegsHidden) {
            Cover.Covered = false;
            Legs.GoTo(now, *spot);
        }
    }
    // Nowhere to hide: out of the way, front to the threat.
    if (!Legs.Active) Legs.BackOff();
}

// When this is true, both Foe.Target and BestBlade exist, and CloseIn relies on that. The longer
// reach while closing in prevents dithering: with a MeleeCloseRange of 30 m he starts within 30
// and gives up beyond 39.
bool EnemyPilot::CanStrike(const PilotFrame& now) const {
    const ClawGrab* claw = now.Self.Claw;
    const bool wants = Tuning.Melee || (Tuning.Grab && claw && claw->HasClaw);
    const bool closesIn = State == PilotState::CloseIn;
    if (!wants || !Foe.Seen || !Foe.Target || Foe.Target->Destroyed || !BestBlade(now.Self)) return false;
    const float range = Tuning.MeleeCloseRange * (closesIn ? 1.3f : 1.0f);
    return GroundDistance(now.Here(), Foe.LastKnown) <= range;
}

// True means that the blade run owns this frame. The two timers come first because they must run
// on even when he can't strike.
bool EnemyPilot::CloseIn(const PilotFrame& now) {
    m_BladeRest = std::max(0.0f, m_BladeRest - now.Dt);
    m_SinceBladeRun = State == PilotState::CloseIn ? 0 : m_SinceBladeRun + now.Dt;
    const float distance = GroundDistance(now.Here(), Foe.LastKnown);
    // Gives false in either case, so that flank and pursuit get their turn in this frame. The zero
    // timer makes the search for cover due at once.
    const auto turnToGuns = [&](const char* why) {
        if (State != PilotState::CloseIn) return false;
        SetState(PilotState::Engage, why);
        Legs.Stop();
        Cover.Timer = 0;
        return false;
    };
    if (!CanStrike(now)) return turnToGuns("the target is out of melee range");
    if (m_BladeRest > 0) return false;

    // A wall beside him stops the blade, and some run as fast as he does. Meanwhile his guns are silent.
    const float pace = now.Self.Mech.Class.TopSpeed();
    const bool strikes = std::ranges::any_of(now.Self.Weapons.MeleeHits,
                                             [&](const MeleeHitRecord& hit) { return hit.TargetId == Foe.Id; });
    // A short break doesn't renew his patience: within kNewRunSeconds and against the same foe,
    // the old gap goes on.
    const bool isSameRun = m_SinceBladeRun <= kNewRunSeconds && m_BladeFoe == Foe.Id;
    // The gap is the distance he must keep below, and it shrinks at 0.9 of his top speed. At 10
    // m/s and 30 m away it starts at 30 + 40 = 70 and loses 9 a second: if the foe keeps his
    // distance, it falls under 30 after about 4.4 s. The minimum caps the lead at those 40 m, and
    // a hit on the foe restores it.
    const float reachable = distance + kChaseSeconds * pace; // also for a foe who came to him
    m_BladeGap = !isSameRun || strikes ? reachable : std::min(m_BladeGap, reachable);
    m_BladeFoe = Foe.Id;
    m_BladeGap -= kChasePace * pace * now.Dt;
    // Without a usable gun he keeps chasing, as there is nothing to turn to.
    if (distance > m_BladeGap && HasUsableGun(now.Self)) {
        m_BladeRest = kGunsSeconds;
        return turnToGuns("its blade finds nobody: it uses its guns");
    }
    if (State != PilotState::CloseIn) {
        SetState(PilotState::CloseIn,
                 fmt::format("{} within {:.0f} m: closing in to strike", Foe.Target->Label, distance));
        Cover.Covered = false;
        Legs.Stop();
    }
    // With a stand-off factor of 0.8 and a reach of 10 m this is 10 m, and he stops at 10.5. The
    // goal lies on his own side of the foe, and a new way is sought only once the foe has moved
    // more than 3 m from the anchor.
    const float standOff = Tuning.MeleeStandOff * BestBlade(now.Self)->Def.Reach + 2;
    if (distance <= standOff + 0.5f) {
        Legs.Stop();
    } else if (!Legs.Active || GroundDistance(m_MeleeAnchor, Foe.LastKnown) > 3) {
        m_MeleeAnchor = Foe.LastKnown;
        Legs.GoTo(now, Offset(Foe.LastKnown, BearingTo(Foe.LastKnown, now.Here()), standOff, 0), true);
    }
    return true;
}

bool EnemyPilot::Flank(const PilotFrame& now) {
    const bool canTurn = Foe.CanTurnTo(now.Here());
    const std::string& why = Foe.Vulnerability;
    if (State == PilotState::Flank) {
        // When one stretch of the way ends, GoRound plans the next on the same side. He breaks off
        // once the target is no longer vulnerable, can't be turned to, or no way leads on.
        if (!why.empty() && canTurn && (Legs.Active || Legs.GoRound(now, Foe, m_FlankSide))) return true;
        SetState(PilotState::Engage,
                 why.empty() ? std::string("the target moved again") : fmt::format("round the {} target's flank", why));
        Legs.Stop();
        Cover.Timer = 0;
        return false;
    }

    const float willingness = Tuning.Of(Tuning.Flank);
    // The small bound also keeps the division below from blowing up.
    if (willingness <= 0.0001f || !canTurn || why.empty()) return false;
    const float reaction = Tuning.Of(Tuning.Reaction);
    // A less willing pilot waits longer: 2 s at a willingness of 0.5 become 4 s. Against a mech
    // that is shut down only his reaction time counts.
    const float wait = Foe.Target->ShutDown ? reaction : std::max(reaction, Tuning.FlankAfterSeconds / willingness);
    if (Foe.VulnerableFor < wait) return false;

    const XMFLOAT3& centre = Foe.Target->Position;
    // The side on which he already stands, seen from the target's legs. Bearing 20 against heading
    // 350 gives -330, wrapped to 30, hence 1; bearing 320 gives -30, hence -1.
    m_FlankSide = Wrap180(BearingTo(centre, now.Here()) - Foe.Target->LegHeading) >= 0 ? 1.0f : -1.0f;
    if (!Legs.GoRound(now, Foe, m_FlankSide)) return false;
    Cover.Covered = false;
    SetState(PilotState::Flank, fmt::format("target {} for {:.1f} s{}", why, Foe.VulnerableFor,
                                            Role == SquadRole::Flank ? " (the flank role)" : ""));
    return true;
}

void EnemyPilot::Pursue(const PilotFrame& now) {
    const float distance = GroundDistance(now.Here(), Foe.LastKnown);
    const float range = FightRange(now, Foe);
    // In Advance a missing line is enough; elsewhere it takes FightsInVain, which waits for a
    // while.
    const bool noShot = (State == PilotState::Advance && !Cover.HasShot) || FightsInVain();
    const std::string& label = Foe.Target->Label;

    const bool hasLookedThere = !Foe.Seen && HasComeTo(Foe.LastKnown, distance);
    // A run to cover is finished first, even when the foe is long out of sight.
    if (!Foe.Seen && Foe.UnseenFor > kLostSeconds && State != PilotState::SeekCover) {
        // Being there isn't enough: fresh news, such as a noise, keeps the search alive. Only when
        // that is old too are both Senses and Foe told to let go.
        if (hasLookedThere && Senses.Remember(Foe.Id).SinceNews > kLostSeconds) {
            SetState(PilotState::Hold, fmt::format("lost {}", label));
            Legs.Stop();
            Senses.Lose(Foe.Id);
            Foe.Known = false;
            return;
        }
        if (State != PilotState::Advance) {
            Legs.GoTo(now, Foe.LastKnown);
            SetState(PilotState::Advance, Foe.UnseenFor > 1e8f ? fmt::format("{}: known, never seen", label)
                                                               : fmt::format("lost sight for {:.0f} s", Foe.UnseenFor));
            return;
        }
    }

    if (State == PilotState::SeekCover) {
        // Legs that have stopped mean that the run is over, whether he got there or not;
        // Unreachable tells which.
        if (Legs.Active) return;
        Cover.Covered = !Legs.Unreachable;
        Cover.Exposed = Legs.Unreachable;
        SetState(PilotState::Engage, Legs.Unreachable ? "cover unreachable: fighting from here" : "in cover");
        Cover.Timer = Tuning.CoverRecheckSeconds;
        Guns.BlockedFor = 0;
        return;
    }

    // A foe who has just come into sight makes the cover check due now instead of after the rest
    // of CoverRecheckSeconds.
    if (Foe.Seen && Foe.SeenFor < 0.0176667f) Cover.Timer = std::min(Cover.Timer, 0.0f);
    if (Cover.Timer <= 0 && SeekBetterCover(now)) return;
    // Comes after the search for cover, and one who has cover doesn't give it up to make room.
    if (State == PilotState::Engage && !Cover.Covered)
        if (const std::optional<float> mate = Legs.MakeRoom(now)) {
            SetState(PilotState::Engage, fmt::format("squad spacing: {:.0f} m from a teammate", *mate));
            return;
        }

    switch (State) {
    case PilotState::Advance:
        // At point-blank range he engages even without a line, since going nearer wouldn't help;
        // Engage then sees to stepping aside or back.
        if (Foe.Seen && distance <= range && (!noShot || distance < kPointBlank)) {
            SetState(PilotState::Engage, fmt::format("in range ({:.0f} m)", distance));
            // A goal within 25 m of the foe's last place is good enough, which spares a new way
            // for each small move. Where he has already looked, he doesn't set out again.
            Legs.Stop();
        } else if ((!Legs.Active && !hasLookedThere) || GroundDistance(Legs.Goal, Foe.LastKnown) > 25) {
            Legs.GoTo(now, Foe.LastKnown);
        }
        break;
    case PilotState::Engage:
        // One that sees over a wall which its guns can't clear would stand there for ever.
        if (distance <= range * kLeaveRange && !noShot) break;
        // In range but without a shot. A walk under way may still bring one, so it is left to end.
        // Then this place is marked to be avoided, and he steps aside if he has a squad, steps
        // back if too near, or else advances.
        if (distance <= range * kLeaveRange) {
            if (Legs.Active) break;
            Cover.Avoid(now.Here());
            if (now.World.Squad && StepAside(now)) break;
            if (distance < kPointBlank) {
                StepBack(now);
                break;
            }
        }
        Cover.Covered = false;
        Legs.GoTo(now, Foe.LastKnown);
        SetState(PilotState::Advance, distance > range * kLeaveRange ? fmt::format("out of range ({:.0f} m)", distance)
                                                                     : std::string("no shot from here"));
        break;
    default:
        Legs.GoTo(now, Foe.LastKnown);
        SetState(PilotState::Advance, fmt::format("heard or saw {}", label));
        break;
    }
}

/// Whether he is as near to a place where he goes to look as he can get.
bool EnemyPilot::HasComeTo(const XMFLOAT3& place, float distance) const {
    // Short of arrival he must have stopped on an advance to this very place. Stopped 60 m away he
    // counts as there if the way wasn't unreachable; if it was, only within kCrowdedMeters, so at
    // 35 m but not at 60.
    if (distance <= kArrivedMeters) return true;
    if (State != PilotState::Advance || Legs.Active || GroundDistance(Legs.Goal, place) > kArrivedMeters) return false;
    return !Legs.Unreachable || distance <= kCrowdedMeters; // No way leads farther, or the others crowd there already.
}

/// He sees the target, but his guns have not had a line to it for a while.
bool EnemyPilot::FightsInVain() const {
    return Cover.NoShotFor > kNoShotSeconds || Guns.BlockedFor > kNoShotSeconds || Guns.HitsCover();
}

std::string EnemyPilot::DescribeSight(const PilotFrame& now) const {
    if (!Foe.Seen) return "target known, not in sight";
    return fmt::format("target in sight ({:.0f} m)", GroundDistance(now.Here(), Foe.Place()));
}

/// To the nearest place from where he can shoot.
bool EnemyPilot::StepAside(const PilotFrame& now) {
    // Needs a threat. Pursue, which calls it, runs only with a known foe and a target.
    const std::optional<XMFLOAT3> spot = Cover.SearchShot(now, *Foe.Threat(now.World));
    if (!spot) return false;
    GoForShot(now, *spot, "no shot from here: it steps aside");
    return true;
}

/// From one who stands too near for his guns: they don't reach down to its feet.
void EnemyPilot::StepBack(const PilotFrame& now) {
    // Measured from where he stands, straight away from the foe, so the distance grows by
    // kPointBlank and ends beyond it.
    GoForShot(now, Offset(now.Here(), BearingTo(Foe.LastKnown, now.Here()), kPointBlank, 0),
              "no shot from here: it steps back");
}

void EnemyPilot::GoForShot(const PilotFrame& now, const XMFLOAT3& place, std::string why) {
    Cover.Covered = false;
    // The new place gets its full time to prove itself; old timers would condemn it on arrival.
    Cover.NoShotFor = Guns.BlockedFor = 0;
    Legs.GoTo(now, place);
    SetState(PilotState::Engage, std::move(why));
    m_SeeksShot = true;
}

bool EnemyPilot::SeekBetterCover(const PilotFrame& now) {
    // Set before the tests, so that a search that fails, or isn't made, also waits its turn and
    // doesn't repeat each frame.
    Cover.Timer = Tuning.CoverRecheckSeconds;
    if (!Foe.Seen || GroundDistance(now.Here(), Foe.LastKnown) > FightRange(now, Foe)) return false;
    const std::optional<PilotCover::Move> move = Cover.SeekBetter(now, *Foe.Threat(now.World), Legs.Active);
    if (!move) return false;
    Legs.GoTo(now, move->Spot);
    SetState(PilotState::SeekCover, move->Why);
    return true;
}

/// Nobody to fight: to the post, if a mission gave it one.
void EnemyPilot::Idle(const PilotFrame& now) {
    // Runs each frame without a foe: GoToPost may set the legs going, and the state follows them,
    // Advance while they walk and Hold once they rest.
    const PilotDirective* directive = now.World.Directive;
    if (directive && directive->Post) GoToPost(now);
    if (directive && directive->Post && Legs.Active)
        return SetState(PilotState::Advance, "route: to the operation point");
    Legs.Stop();
    SetState(PilotState::Hold, !directive || !directive->Post ? "doesn't know where anyone is"
                               : directive->AwaitBattleCode   ? "route: holding for the battle code"
                                                              : "route: at the operation point");
}
