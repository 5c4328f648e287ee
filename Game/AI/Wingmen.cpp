/*
 * Ties the wingmen's squad to the game step: it brings them in and sends them away, turns input
 * into orders, hands the squad what it may perceive, and settles damage both ways. The leader's
 * tuning decides whether anything happens: without it no wingmen are wanted, the radial is cleared
 * and Update returns at once. Shots of the wingmen leave through the callback in Update, which
 * strikes the battlefield; shots at them arrive in TakeHit. Both use the friendly fire factor that
 * Update sets before the squad acts.
 */
#include "AI/Wingmen.h"

#include "AI/EnemyMarkers.h"
#include "AI/Hearing.h"
#include "AI/PilotMath.h"
#include "AI/UnitTarget.h"
#include "Controls/GameOptions.h"
#include "Input/InputSystem.h"
#include "Mech/GameLog.h"
#include "View/SceneView.h"

using DirectX::XMFLOAT3;

// Compares the number wanted with the number present and returns when they agree, so repeated
// calls cost little. A change replaces the whole squad: going from two to three dismisses both and
// spawns three new ones.
void Wingmen::FormUpWingmen(const GameStep& step, const WingmenLeader& leader, const MechClass& mechClass,
                            const std::function<std::vector<WeaponMount>()>& loadMounts, std::string_view profile,
                            const EnemyPilotTuning& pilots, Battlefield& battlefield) {
    // Stays 0 without tuning or outside play, which sends a present squad away further down.
    int wanted = 0;
    // The player's option goes before the tuning's number. A tuning of 2.6 rounds to 3, and an
    // option of 7 is cut to kMax, which is 4.
    if (leader.Tuning && step.Playing)
        wanted = std::clamp(m_Options.Wingmen.value_or(static_cast<int>(std::lround(leader.Tuning->Wingmen))), 0,
                            WingmanSquad::kMax);
    // Counts members and not survivors, so a wreck that is still a member is not replaced here.
    if (wanted == static_cast<int>(Squad.Members.size())) return;
    // The old squad has to leave first, since its fighters on the battlefield point into its
    // members.
    Dismiss(battlefield);
    if (wanted == 0) return LogGame("Wingmen: dismissed (no Kyrell-style profile, or none wanted)");

    battlefield.BuildMechNavmesh();
    // Set before Spawn, because the squad gives this faction to everybody it spawns; the pilots'
    // tuning is looked up by it as well.
    Squad.Faction = m_Sides.Current.Player;
    Squad.Spawn(wanted, mechClass, loadMounts(), leader.State, m_Sides.TuningFor(Squad.Faction, pilots),
                &battlefield.Navmesh, *leader.Tuning, FindWingmanSpawns(battlefield.World.Scene));
    step.Out.ShowStatus(fmt::format("{} wingm{} formed up on you ({}: hold {} for orders)", wanted,
                                    wanted == 1 ? "an" : "en", profile,
                                    step.Input.BindingText("OrderRadial", step.Input.UsingPad)));
}

void Wingmen::Dismiss(Battlefield& battlefield) {
    // Enter gave the battlefield pointers to the members' health, heat, weapons and controllers.
    // They are withdrawn here while the members still exist, and then the squad is cleared.
    battlefield.Leave(*this);
    Squad.Clear(battlefield.World.Collision, battlefield.Colliders);
    Radial = {};
}

void Wingmen::Command(SquadCommand command, const WingmenLeader& leader, const Battlefield& battlefield) {
    // The list is built anew for the order, so that the lock is checked against those who are on
    // the battlefield now.
    const std::vector<HostileContact> hostiles = ListHostiles(leader, battlefield);
    const auto locked = std::ranges::find(hostiles, leader.LockId, &HostileContact::Id);
    // A lock on somebody who isn't listed as hostile, or who is no longer usable as a target,
    // reaches the squad as -1, which means no lock. The order itself is given all the same.
    Squad.Command(command, leader.Mark, locked != hostiles.end() && locked->IsUsable() ? leader.LockId : -1);
}

// Gathers the radial's input first, then lets the radial decide, then gives orders from the wheel,
// from a tap and from the keys. The result is also true in the step in which the radial closes, so
// the stick movement that made the pick still belongs to the radial in that step.
bool Wingmen::UpdateSquadOrders(const GameStep& step, const WingmenLeader& leader, const Battlefield& battlefield) {
    if (!leader.Tuning) {
        Radial = {};
        return false;
    }
    const auto find = [&](const char* name) { return step.Input.FindAction(name); };
    const auto isPressed = [&](const char* name) {
        const Engine::InputAction* action = find(name);
        return action && action->IsPressed();
    };
    SquadOrderRadial::Input input{.Dt = step.Dt};
    // While the button is shut off the radial is cleared in each step and the button counts as not
    // held, so a press that was meant for something else can't open it.
    if (RadialShut) Radial = {};
    if (const auto* hold = find("OrderRadial")) input.Held = hold->IsDown() && !RadialShut;
    if (const auto* stick = find("OrderPick")) {
        input.StickX = stick->ValueX();
        input.StickY = stick->ValueY();
    }
    if (const auto* aim = find("Aim"); aim && step.MouseAims) {
        input.MouseX = aim->ValueX();
        input.MouseY = -aim->ValueY();
    }
    // Read before Radial.Update, which may open or close the radial. The walking baseline below
    // and the return value both need the earlier state.
    const bool wasOpen = Radial.Open;
    if (const auto* stick = find("Drive")) {
        const GroundVector drive{stick->ValueX(), stick->ValueY()};
        // While the radial is closed the baseline follows the drive stick. Its last value before
        // opening is what the player was already doing.
        if (!wasOpen) m_Walk = drive;
        // Who walks while he opens the radial picks nothing by that, only by what he adds.
        const auto rest = [](float now, float walk) {
            // The baseline can shrink towards zero but not grow. Walking at 0.8 and easing to 0.5
            // lowers it to 0.5; pushing back to 0.8 then counts as 0.3 added. Pulling to -0.4
            // lowers it to 0, so the whole -0.4 counts.
            return std::clamp(now, std::min(walk, 0.0f), std::max(walk, 0.0f));
        };
        m_Walk = {rest(drive.X, m_Walk.X), rest(drive.Z, m_Walk.Z)};
        if ((drive - m_Walk).Length() > leader.Tuning->RadialDeadZone) {
            input.StickX = Limit(input.StickX + drive.X, -1, 1);
            input.StickY = Limit(input.StickY + drive.Z, -1, 1);
        }
    }
    const SquadOrderRadial::Result result = Radial.Update(input, *leader.Tuning);
    if (isPressed("ToggleFullscreen")) Radial.Consumed = true; // Alt was for Alt+Enter
    // Without wingmen the radial still opens and closes, but its picks and the order keys are
    // dropped here.
    if (Squad.Members.empty()) return wasOpen || Radial.Open;

    // Serves both ways: from a pressed key to its order, and in the lambda below from an order to
    // the button that is reported as worked.
    constexpr std::pair<const char*, SquadCommand> kKeys[] = {
        {"OrderAttack", SquadCommand::Attack},   {"OrderScatter", SquadCommand::Scatter},
        {"OrderHalt", SquadCommand::Halt},       {"OrderFireAtWill", SquadCommand::ToggleFire},
        {"OrderRetreat", SquadCommand::Retreat}, {"OrderRally", SquadCommand::Rally}};
    // All three sources of orders go through here, so an order from the wheel also reports its
    // button. MoveTo, for instance, reports OrderRally, and ToggleCode reports OrderFireAtWill.
    const auto command = [&](SquadCommand order) {
        Command(order, leader, battlefield);
        // Two of the wheel's orders have no button of their own.
        const SquadCommand button = order == SquadCommand::MoveTo       ? SquadCommand::Rally
                                    : order == SquadCommand::ToggleCode ? SquadCommand::ToggleFire
                                                                        : order;
        for (const auto& [name, key] : kKeys)
            if (key == button) step.Out.Work(name);
    };
    // The slice number is used directly as a SquadCommand, so the order of the wheel's slices and
    // the values of the enum have to match.
    if (result.Picked) command(static_cast<SquadCommand>(result.Slice));
    // A tap repeats the last order; before the first one it means Rally.
    if (result.Tap) command(Squad.LastCommand.value_or(SquadCommand::Rally));
    for (const auto& [name, order] : kKeys)
        if (isPressed(name)) {
            command(order);
            // The key has given the order, so the hold on the radial's button counts as used up,
            // as with Alt+Enter above.
            Radial.Consumed = true;
        }
    // Choosing another wingman has to wait until the radial is closed.
    if (Radial.Open) return true;
    if (isPressed("TeamNext")) Squad.Select(1);
    if (isPressed("TeamPrevious")) Squad.Select(-1);
    return wasOpen;
}

// The entries hold pointers into the members instead of copies, so damage and heat act on the
// wingman himself. Members are kept by unique_ptr, so their addresses stay the same even if the
// vector moves its elements. Dismiss takes the entries back before the members go. Room names this
// object as the one that takes hits for them.
void Wingmen::Enter(Battlefield& battlefield) {
    for (const auto& member : Squad.Members) {
        EnemyMech& mech = member->Mech;
        battlefield.Enter({.Id = mech.Id,
                           .Kind = FighterKind::Wingman,
                           .Label = member->Name,
                           .Name = "Wingman",
                           .Faction = mech.Pilot.Faction,
                           .Boxes = mech.Boxes,
                           .Room = this,
                           .Mech = &mech.Controller,
                           .Health = &mech.Health,
                           .Heat = &mech.Heat,
                           .Weapons = &mech.Weapons,
                           .Cameras = &mech.Cameras});
    }
}

/// Whom they may fight: everybody hostile to the player, and the dummies.
std::vector<HostileContact> Wingmen::ListHostiles(const WingmenLeader& leader, const Battlefield& battlefield) const {
    std::vector<HostileContact> contacts;
    for (const Fighter& fighter : battlefield.Fighters()) {
        const bool isDummy = fighter.Kind == FighterKind::Dummy;
        // Enemies and map units count only while their faction is hostile to the player. Dummies
        // are listed whatever their faction.
        const bool isEnemy = (fighter.Kind == FighterKind::Enemy || fighter.Kind == FighterKind::Unit) &&
                             m_Sides.IsHostileToPlayer(fighter.Faction);
        if (!isDummy && !isEnemy) continue;
        const auto known = std::ranges::find(leader.Contacts, fighter.Id, &LockContact::Id);
        // A contact is known to the leader when it is detected, or when it is in sight and
        // covered. A fighter missing from his contacts is still listed, but marked unknown.
        const bool isKnown = known != leader.Contacts.end() && (known->Detected || (known->InSight && known->Covered));
        contacts.push_back({.Id = fighter.Id,
                            .Mech = fighter.Mech ? &fighter.Mech->State() : nullptr,
                            .Health = fighter.Health,
                            .Cameras = fighter.Cameras,
                            .Alert = fighter.Alert,
                            .IsDummy = isDummy,
                            .Label = fighter.Label,
                            .Faction = fighter.Faction,
                            .SpeedShare = fighter.PaceShare(),
                            .SecondsSinceShot = fighter.SecondsSinceShot(),
                            .Heat = fighter.Heat ? fighter.Heat->Heat : 0.0f,
                            .KnownToLeader = isKnown});
        // Fighters without a mech have no mech state to point to, so a description of the unit
        // takes its place.
        if (!fighter.Mech) contacts.back().Unit = DescribeUnit(fighter, fighter.Faction, fighter.Label);
    }
    return contacts;
}

// The order matters: the factor for friendly fire and the ground under the mechs come first, then
// the lists of what is around, then the squad acts, and last its impacts, sounds and radio lines
// are passed on.
void Wingmen::Update(const GameStep& step, const WingmenLeader& leader, Battlefield& battlefield) {
    if (!leader.Tuning || Squad.Members.empty()) return;
    m_FriendlyFire = FriendlyFireFactor(*leader.Tuning);
    for (const auto& member : Squad.Members) battlefield.ApplyGround(member->Mech.Controller);
    const std::vector<HostileContact> contacts = ListHostiles(leader, battlefield);
    const std::vector<HitTarget> targets = battlefield.CollectHitTargets(-1);
    std::vector<Aabb> obstacles;
    battlefield.CollectObstacles(FighterKind::Wingman, obstacles);

    // The frame refers to contacts, targets and obstacles without owning them, so these locals
    // have to live until Squad.Update returns.
    WingmanSquad::Frame frame{.Dt = step.Dt,
                              .Leader = leader.State,
                              .LeaderLock = leader.LockId,
                              .Contacts = contacts,
                              .Collision = &battlefield.World.Collision,
                              .Navmesh = &battlefield.Navmesh,
                              .Colliders = &battlefield.Colliders,
                              .Obstacles = obstacles,
                              .HalfExtent = battlefield.World.HalfExtent,
                              .Shots = {&battlefield.World.Collision, targets, -1, {}, {}},
                              .Tuning = leader.Tuning,
                              .SensorTuning = leader.SensorTuning,
                              .Smoke = leader.Smoke,
                              .Relations = &m_Sides.Relations};
    if (leader.SensorTuning) {
        frame.Sensors.emplace();
        frame.Sensors->Mode = AiSensorMode(*leader.SensorTuning);
        frame.Sensors->HalvorneDensity = leader.HalvorneDensity;
    }
    // Called for hits by the wingmen's shots. It fills in what the shot alone doesn't know: who
    // fired, from where, and how much surprise adds.
    Squad.Update(frame, [&](EnemyMech& shooter, const Hit& hit, float damage, DamageType type,
                            const WeaponDef& weapon) {
        IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon};
        incoming.Attacker = shooter.Id;
        // The shot is taken to come from 92 percent of the shooter's current height: for a mech 10
        // high, 9.2 above its position.
        incoming.From = Above(shooter.Controller.State().Position, 0.92f * shooter.Controller.State().CurrentHeight());
        incoming.SurpriseFactor = leader.SurpriseFactor;
        // Only hits on the player are scaled here. TakeHit scales those on another wingman itself;
        // doing it here too would turn a factor of 0.5 into 0.25.
        if (hit.TargetId == kPlayerId) incoming.Damage *= m_FriendlyFire;
        // Written this way round so that a damage that is not a number is dropped together with
        // zero and negative ones.
        if (!(incoming.Damage > 0)) return;
        battlefield.Strike(incoming, step.Out);
        if (hit.TargetId == kPlayerId && !weapon.Burns())
            LogGame("Wingman {}'s {} hit you (friendly fire x{:.1f}): {} ({})", WingmanNumber(shooter.Id), weapon.Name,
                    m_FriendlyFire, SectionName(hit.Section), FacingName(hit.Facing));
    });

    battlefield.ShowImpacts(Squad.Impacts);
    std::vector<EnemyMech*> mechs;
    for (const auto& member : Squad.Members) mechs.push_back(&member->Mech);
    HearFighters(battlefield, m_Sides, mechs);
    // Exchange empties the squad's list while the loop walks over the old one, so a report is
    // shown and blipped once.
    for (const std::string& line : std::exchange(Squad.Reports, {})) {
        step.Out.ShowStatus(line);
        step.Out.RadioBlip();
    }
}

// Takes a hit for the wingman with this id. An unknown id, or a shot of his own, returns an empty
// result and changes nothing.
DamageResult Wingmen::TakeHit(int id, const IncomingHit& incoming, Feedback& out) {
    const auto found = std::ranges::find_if(Squad.Members, [&](const auto& member) { return member->Mech.Id == id; });
    if (found == Squad.Members.end() || incoming.Attacker == id) return {};
    EnemyMech& mech = (*found)->Mech;
    const std::string& name = (*found)->Name;
    const bool friendly = incoming.Attacker == kPlayerId || IsWingmanId(incoming.Attacker);
    const std::string shooter = incoming.Attacker == kPlayerId ? std::string("You")
                                : IsWingmanId(incoming.Attacker)
                                    ? fmt::format("Wingman {}", WingmanNumber(incoming.Attacker))
                                : IsUnitId(incoming.Attacker) ? std::string("A map unit")
                                                              : std::string("The enemy");
    const std::string weapon = incoming.Weapon ? incoming.Weapon->Name : std::string("shot");
    const bool beam = incoming.Burns();
    IncomingHit hit = incoming;
    // Damage by the player or by another wingman is scaled in a copy of the hit. When nothing is
    // left the function returns before the mech or its pilot feels anything.
    if (friendly) {
        hit.Damage *= m_FriendlyFire;
        if (hit.Damage <= 0) {
            if (!beam || incoming.IsWhole())
                LogGame("Friendly fire is off: {}'s {} on {} did nothing", shooter, weapon, name);
            return {};
        }
    }
    // Read before the damage is applied. A wreck can be hit again, and without this it could be
    // counted in Lost and announced as destroyed more than once.
    const bool wasAlive = mech.CanFight();
    // The leading colons are needed: inside this class the plain name would find the member
    // function and not the free one.
    const DamageResult result = ::TakeHit(mech.Controller, mech.Health, mech.Heat, &mech.Weapons, hit);
    mech.Controller.FeelDamage(mech.Health);
    // Hits by friends aren't passed to the pilot, so he doesn't respond to the player or a fellow
    // wingman as an attacker.
    if (!friendly) mech.Pilot.FeelHitFrom(hit.Attacker, hit.From);
    if (result.MechDestroyed && wasAlive) ++Lost;
    // Uses the scaled hit, so the player's marker tells what really arrived.
    if (incoming.Attacker == kPlayerId) out.MarkHit(DescribeLanded(hit, result));

    const std::string_view section = SectionName(hit.Where.Section), facing = FacingName(hit.Where.Facing);
    const bool dies = result.MechDestroyed && wasAlive;
    std::string line =
        fmt::format("{} hit {}{}: {} ({}){}{}", shooter, name,
                    friendly ? fmt::format(" (friendly fire x{:.1f})", m_FriendlyFire) : "", section, facing,
                    result.SectionDestroyed ? ", section destroyed" : "", dies ? ", WINGMAN DESTROYED" : "");
    const bool isGrave = result.SectionDestroyed || dies;
    // Beams strike again and again, so they are announced only when a section or the mech is lost.
    // A lost section or mech goes to the status line and lesser hits are merely mentioned.
    if (wasAlive && (!beam || isGrave)) { // hits on his wreck would cover his end
        if (isGrave)
            out.ShowStatus(std::move(line));
        else
            out.Mention(std::move(line));
    } else if (!friendly && hit.IsWhole()) {
        // Reached by enemy hits that weren't announced above, such as shots into a wreck: they go
        // to the log alone.
        LogGame("{} hit {}: {} ({}): armor -{:.0f}, structure -{:.0f}", shooter, name, section, facing,
                result.ArmourTaken, result.StructureTaken);
    }
    return result;
}

void Wingmen::StopSounds() {
    for (const auto& member : Squad.Members) member->Sounds.StopAll();
}

void Wingmen::AppendDraws(Engine::SceneView& view) const {
    // Paint is looked up by the pilot's own faction.
    for (const auto& member : Squad.Members) member->Mech.Draw(view, m_Sides.PaintOf(member->Mech.Pilot.Faction));
}
