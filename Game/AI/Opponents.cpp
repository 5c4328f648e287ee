/*
 * Runs the enemy mechs for the game and answers for them on the battlefield. In a step, Update
 * plans for the squad, lists whom its pilots may notice, and then moves and fires each mech; what
 * their weapons land goes to Battlefield::Strike. Hits on the enemies come in through TakeHit,
 * which works out surprise, deals the damage, reports it and tells Sides of the provocation.
 * Surprise rests on AwareFor, which Update counts up and TakeHit reads. EmitCombatNoises belongs
 * after everybody has moved.
 */
#include "AI/Opponents.h"

#include "AI/Hearing.h"
#include "AI/PilotMath.h"
#include "AI/UnitTarget.h"
#include "Combat/KyrellLock.h"
#include "Combat/PlayerLoadout.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/NameTable.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"
#include "Settings/SettingsFile.h"
#include "View/SceneView.h"
#include "World/GroundSurfaces.h"

#include <chrono>

using DirectX::XMFLOAT3;

namespace {

const char* WeaponNameOf(const IncomingHit& hit) {
    return hit.Weapon ? hit.Weapon->Name.c_str() : "Test shot";
}

/// How long a shot was on its way.
float FlightSeconds(const IncomingHit& hit, const XMFLOAT3& target) {
    // Only shells take time: 400 m at 200 m/s make 2 s, anything else 0. The floor of 1 m/s keeps
    // a speed of zero from dividing.
    const bool isShell = hit.Weapon && hit.Weapon->FiresShells();
    return isShell ? GroundDistance(hit.From, target) / std::max(1.0f, hit.Weapon->ShellSpeed) : 0;
}

void TellOfShotPilot(const IncomingHit& hit, Feedback& out) {
    out.ShowStatus(hit.Attacker == kPlayerId
                       ? std::string("PILOT KILLED: a shot through the open hatch")
                       : fmt::format("Wingman {}: PILOT KILLED through the open hatch", WingmanNumber(hit.Attacker)));
}

/// Whether enemies may fight each other. Otherwise nobody needs to tell them of their own.
bool IsMixed(const Battlefield& battlefield) {
    // Only enemies and units count, not the player's side. Two different factions are enough,
    // whatever their relation; who may hurt whom is decided later by relation.
    const std::string* first = nullptr;
    for (const Fighter& fighter : battlefield.Fighters()) {
        if (fighter.Kind != FighterKind::Enemy && fighter.Kind != FighterKind::Unit) continue;
        if (first && fighter.Faction != *first) return true;
        first = &fighter.Faction;
    }
    return false;
}

} // namespace

// From 0 to 2: knows of nobody, knows of somebody, fights or sees his foe. A pilot on his way to
// cover is at 2 only while he sees the foe, otherwise at 1 as long as he knows of one.
int AlertOf(const EnemyPilot& pilot) {
    using enum PilotState;
    const PilotState state = pilot.State;
    if (state == Engage || state == Cool || state == Flank || state == CloseIn || pilot.Foe.Seen) return 2;
    return pilot.Foe.Known ? 1 : 0;
}

Opponents::Opponents(const GameOptions& options, Sides& sides, const std::string& loadoutVariant)
    : m_Options(options), m_Sides(sides), m_LoadoutVariant(loadoutVariant) {
    // The handler keeps this object's address, so Opponents must neither move nor go away while
    // Sides can still raise an alarm.
    sides.OnAlarm = [this](const Sides::Alarm& alarm) { return HearAlarm(alarm); };
}

// A new list at each call. Its pointers stay good while the squad grows, since members are held by
// unique_ptr, but not beyond Clear.
std::vector<EnemyMech*> Opponents::Mechs() {
    std::vector<EnemyMech*> mechs;
    for (const auto& member : Squad.Members) mechs.push_back(&member->Mech);
    return mechs;
}

EnemyMech* Opponents::Find(int id) {
    for (EnemyMech* mech : Mechs())
        if (mech->Id == id) return mech;
    return nullptr;
}

std::string Opponents::SoundSummary() const {
    return IsActive() ? Squad.Members.front()->Sounds.EventSummary() : "none";
}

void Opponents::StopSounds() {
    for (const auto& member : Squad.Members) member->Sounds.StopAll();
}

/// As the player's lock calls it.
std::string Opponents::LabelOf(const EnemyMech& mech) const {
    // The first has no number; the next are counted from 2, so id kFirstEnemyId + 1 becomes "ENEMY
    // 2".
    if (mech.Id == kFirstEnemyId) return "ENEMY MECH";
    const std::string side = m_Sides.Current.Styled ? UpperCase(m_Sides.NameOf(mech.Pilot.Faction)) : "ENEMY";
    return fmt::format("{} {}", side, mech.Id - kFirstEnemyId + 1);
}

void Opponents::Enter(Battlefield& battlefield) {
    for (EnemyMech* mech : Mechs()) {
        const std::string& faction = mech->Pilot.Faction;
        // Controller, health, heat, weapons and cameras are handed over as pointers into the mech,
        // which is why Clear takes the squad off the battlefield first. Alert, hostility and
        // provocation are worked out at this moment and don't follow later changes.
        battlefield.Enter({.Id = mech->Id,
                           .Kind = FighterKind::Enemy,
                           .Label = LabelOf(*mech),
                           .Name = "Enemy mech",
                           .Faction = faction,
                           .Alert = AlertOf(mech->Pilot),
                           .Hostile = m_Sides.IsHostileToPlayer(faction),
                           .Provoked = m_Sides.Standings.IsProvoked(faction, m_Sides.Current.Player),
                           .Boxes = mech->Boxes,
                           .Room = this,
                           .Mech = &mech->Controller,
                           .Health = &mech->Health,
                           .Heat = &mech->Heat,
                           .Weapons = &mech->Weapons,
                           .Cameras = &mech->Cameras});
    }
}

void Opponents::AppendDraws(Engine::SceneView& view) const {
    for (const auto& member : Squad.Members) member->Mech.Draw(view, m_Sides.PaintOf(member->Mech.Pilot.Faction));
}

// ---- Each step -----------------------------------------------------------------------------------------------------

void Opponents::ListFighters(const Battlefield& battlefield) {
    // With a single faction among the enemies, only the player and his wingmen are listed. Once
    // there are two, the enemies and units are listed as well, since they may be foes to each
    // other. Dummies are left out in both cases.
    const bool mixed = IsMixed(battlefield);
    m_World.clear();
    for (const Fighter& fighter : battlefield.Fighters()) {
        const bool isPlayer = fighter.Kind == FighterKind::Player;
        const bool isOurs = isPlayer || fighter.Kind == FighterKind::Wingman;
        if (fighter.Kind == FighterKind::Dummy || (!isOurs && !mixed)) continue;
        const std::string_view faction = m_Sides.FactionOf(fighter);
        if (fighter.Mech) {
            const bool isEnemy = fighter.Kind == FighterKind::Enemy;
            const Faction* side = isEnemy ? m_Sides.Book.Find(fighter.Faction) : nullptr;
            const std::string_view label = isPlayer   ? std::string_view("you")
                                           : !isEnemy ? std::string_view(fighter.Label)
                                           : side     ? std::string_view(side->Name)
                                                      : std::string_view("enemy mech");
            // AddWorldMech returns the new entry, so the cameras can be set on it at once.
            AddWorldMech(m_World, fighter.Id, fighter.Mech->State(), fighter.Health,
                         battlefield.Colliders.Find(fighter.Id), faction, label)
                .Cameras = fighter.Cameras;
            continue;
        }
        // A fighter without a mech is described as a unit instead.
        m_World.push_back(DescribeUnit(fighter, faction, fighter.Name));
    }
}

void Opponents::Update(const GameStep& step, Battlefield& battlefield) {
    if (!IsActive()) return;
    const auto start = std::chrono::steady_clock::now();
    // The plan has to stand before the members' updates, which read their roles, mates and shared
    // contacts from it.
    Squad.Plan(step.Dt, Tuning);
    ListFighters(battlefield);

    const auto strike = [&](EnemyMech& shooter, const Hit& hit, float damage, DamageType type,
                            const WeaponDef& weapon) {
        // Outside play the player takes no harm from them, while their hits on others still count.
        if (hit.TargetId == kPlayerId && !step.Playing) return;
        IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon};
        incoming.Attacker = shooter.Id;
        // The shot is said to come from 92% of the shooter's present height: 9.2 m up for a mech
        // of 10 m. The one who is hit learns this place as the origin.
        incoming.From = Above(shooter.Controller.State().Position, 0.92f * shooter.Controller.State().CurrentHeight());
        battlefield.Strike(incoming, step.Out);
    };
    // Friends let each other's shots through.
    std::vector<HitTarget> targets = battlefield.CollectHitTargets(-1);
    // Taken out of the targets altogether, so that a shot passes through a friend instead of
    // stopping at him. With mixed factions they stay in, and TakeHit turns away the harm between
    // those who aren't hostile.
    if (!IsMixed(battlefield))
        std::erase_if(targets, [](const HitTarget& target) { return IsEnemyId(target.Id) || IsUnitId(target.Id); });
    battlefield.CollectObstacles(FighterKind::Enemy, m_Obstacles);
    for (EnemyMech* mech : Mechs()) battlefield.ApplyGround(mech->Controller);

    // The frame refers to m_World, targets and m_Obstacles, so all three are filled before it and
    // must not change while the members use it. What is each member's own, such as his directive
    // and plan, is added in EnemySquad::Update.
    const EnemySquad::Frame frame{.Dt = step.Dt,
                                  .World = {.Collision = &battlefield.World.Collision,
                                            .Navmesh = &battlefield.Navmesh,
                                            .Mechs = m_World,
                                            .Relations = &m_Sides.Relations},
                                  .Colliders = battlefield.Colliders,
                                  .Obstacles = m_Obstacles,
                                  .HalfExtent = battlefield.World.HalfExtent,
                                  .Shots = {&battlefield.World.Collision, targets, -1, {}, {}}};
    for (const auto& member : Squad.Members) {
        Squad.Update(*member, frame, strike);
        EnemyMech& mech = member->Mech;
        // How long he has been aware without a break. One step of unawareness sets it back to 0,
        // and TakeHit compares it with the flight of a shell.
        mech.AwareFor = AlertOf(mech.Pilot) != AlertLevel::Unaware ? mech.AwareFor + step.Dt : 0;
        UpdateClaw(step, *member, battlefield, strike);
        battlefield.ShowImpacts(member->Mech.Weapons.Impacts);
    }

    const EnemyPilot& lead = Lead().Pilot;
    // Only the lead's changes of state are logged, once for each change.
    if (lead.State != m_LoggedState)
        LogGame("Enemy: {} -> {} ({})", PilotStateName(m_LoggedState), PilotStateName(lead.State), lead.Status);
    m_LoggedState = lead.State;
    const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
    m_Cost.Count(step.Dt, taken.count(), Lead());
}

/// Its grabs and throws are told to the player.
void Opponents::UpdateClaw(const GameStep& step, EnemySquad::Member& member, Battlefield& battlefield,
                           const ShooterHitHandler& onHit) {
    EnemyMech& mech = member.Mech;
    ClawGrab& claw = mech.Claw;
    if (!claw.HasClaw) return;
    // Set at each step, before the claw is moved against the level's geometry.
    claw.Level = &battlefield.World.Collision;
    // Below 0 means an empty claw. The id is kept because the update may let go, and the message
    // still has to name what was held.
    const int before = claw.HeldId;
    mech.UpdateClaw(step.Dt, battlefield.GrabTargets(mech.Id), &battlefield.World.Physics,
                    [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
                        onHit(mech, hit, damage, type, weapon);
                    });
    if (before < 0 && claw.IsHolding()) {
        member.Sounds.PlayClawGrab(BodyPoint(mech.Controller.State(), claw.BodyPoint));
        step.Out.ShowStatus(fmt::format("The enemy's claw grabbed {}", battlefield.GrabTargetLabel(claw.HeldId)));
    }
    // Taken out as it is read, so that one event isn't announced again in the next step.
    const GrabEvent event = std::exchange(claw.LastEvent, GrabEvent::None);
    if (event == GrabEvent::None) return;
    step.Out.ShowStatus(fmt::format("The enemy's claw: {} {}",
                                    battlefield.GrabTargetLabel(before >= 0 ? before : claw.LastEventId),
                                    GrabEventText(event)));
}

void ThinkingCost::Count(float dt, double milliseconds, const EnemyMech& lead) {
    TotalMs += milliseconds;
    WorstMs = std::max(WorstMs, milliseconds);
    PilotMs += lead.PilotMs;
    ++Frames;
    Clock += dt;
    // Gathers 5 s of game time, logs it and starts from zero. At 60 steps a second that is about
    // 300 frames, and the worst one counts only for its own span.
    if (Clock < 5) return;
    LogGame("Enemy AI: CPU {:.3f} ms/frame on average, {:.3f} at worst (its pilot {:.3f}) over {} frames; {}, heat "
            "{:.0f}",
            TotalMs / Frames, WorstMs, PilotMs / Frames, Frames, PilotStateName(lead.Pilot.State), lead.Heat.Heat);
    *this = {};
}

void Opponents::LoadTuning(const GameSettings& settings) {
    Tuning = LoadEnemyPilotTuning();
    Tuning.Seated = !m_Options.HandlingReport; // the checks measure pilots without
    // A difficulty from the options beats the one in the tuning, and TakeDifficulty then leaves it
    // alone.
    if (m_Options.Difficulty) Tuning.Difficulty = *m_Options.Difficulty;
    TakeDifficulty(settings);
}

void Opponents::TakeDifficulty(const GameSettings& settings) {
    // The settings have no say if the options name a difficulty, if saved settings aren't used, or
    // while the handling is being measured.
    if (m_Options.Difficulty || !Engine::UsesSavedSettings() || m_Options.HandlingReport) return;
    // The quality of the AI is its difficulty until there are other pilots than those who fly by rules.
    const bool chosen = settings.Ai == AiTier::Low || settings.Ai == AiTier::Medium || settings.Ai == AiTier::High;
    // The distance from Low is the difficulty, so Low gives 0. This needs Low, Medium and High to
    // follow one another in AiTier.
    const int difficulty =
        chosen ? static_cast<int>(settings.Ai) - static_cast<int>(AiTier::Low) : settings.Options.Gameplay.Difficulty;
    Tuning.Difficulty = difficulty;
    // Written into the pilots as well, who fly with their own copy of the tuning; so a change in
    // the settings works in the middle of a fight.
    for (EnemyMech* mech : Mechs()) mech->Pilot.Tuning.Difficulty = difficulty;
}

void Opponents::EmitCombatNoises(const Battlefield& battlefield) {
    HearFighters(battlefield, m_Sides, Mechs());
}

// ---- Hits ----------------------------------------------------------------------------------------------------------

DamageResult Opponents::TakeHit(int id, const IncomingHit& incoming, Feedback& out) {
    EnemyMech* target = Find(id);
    // An id that isn't in the squad and a mech's own shots do nothing.
    if (!target || incoming.Attacker == id) return {};
    const std::string faction = target->Pilot.Faction;
    const bool byPlayer = incoming.Attacker == kPlayerId || IsWingmanId(incoming.Attacker);
    // Between enemies a hit counts only if their factions are hostile. It ends here, before
    // damage, report or provocation.
    if (IsEnemyId(incoming.Attacker) && m_Sides.Between(incoming.Faction, faction) != Relation::Hostile) return {};

    // The gun is heard before its shell arrives: what counts is what he knew when it was fired.
    const bool surprised = target->AwareFor < FlightSeconds(incoming, target->Controller.State().Position);
    const int alert = surprised ? AlertLevel::Unaware : AlertOf(target->Pilot);
    IncomingHit hit = incoming;
    // Only the player and his wingmen profit from surprise. The alert is read before FeelHitFrom
    // below, which tells the pilot of his attacker and could spoil the answer.
    if (byPlayer && alert == AlertLevel::Unaware && hit.SurpriseFactor > 1) {
        if (hit.IsWhole()) LogGame("Undetected: {} on the enemy does x{:.1f}", WeaponNameOf(hit), hit.SurpriseFactor);
        hit.Damage *= hit.SurpriseFactor;
    }
    // A negative attacker is nobody in particular, so there is no one to remember.
    if (hit.Attacker >= 0) target->Pilot.FeelHitFrom(hit.Attacker, hit.From);
    // Kept from before the damage: without it, later hits on the wreck would be told as kills and
    // provoke the faction again.
    const bool wasAlive = target->CanFight();
    // The leading colons call the free function that deals the damage; without them the name would
    // mean this method.
    const DamageResult result = ::TakeHit(target->Controller, target->Health, target->Heat, &target->Weapons, hit);
    target->Controller.FeelDamage(target->Health);
    ReportHit(*target, hit, result, wasAlive, out);

    if (byPlayer && wasAlive) {
        const Sides::Provocation provocation{.Faction = faction,
                                             .Point = target->Controller.State().Position,
                                             .From = hit.From,
                                             .ShooterId = hit.Attacker,
                                             .Amount = hit.Damage,
                                             .Splash = hit.Where.Blast,
                                             .Kill = result.MechDestroyed};
        // Read before ProvokeFaction, which can change the standing. The kill is recorded with the
        // relation that held when the shot landed.
        const bool hostile = m_Sides.IsHostileToPlayer(faction);
        m_Sides.ProvokeFaction(provocation, out);
        if (result.MechDestroyed) {
            Kills.push_back({faction, alert, result.PilotKilled, hostile, hit.Attacker});
            if (!hostile) { // now: the answer of his faction would cover it
                out.ShowStatus(fmt::format("You destroyed a neutral {} mech", m_Sides.NameOf(faction)));
                if (result.PilotKilled) TellOfShotPilot(hit, out);
            }
            if (IsWingmanId(hit.Attacker))
                out.ShowStatus(fmt::format("Wingman {} destroyed the enemy", WingmanNumber(hit.Attacker)));
        }
    }
    return result;
}

void Opponents::ReportHit(EnemyMech& target, const IncomingHit& hit, const DamageResult& result, bool wasAlive,
                          Feedback& out) {
    const std::string theirs = m_Sides.NameOf(target.Pilot.Faction);
    const std::string_view section = SectionName(hit.Where.Section), facing = FacingName(hit.Where.Facing);
    const char* lost = result.SectionDestroyed ? ", section destroyed" : "";
    // A burning hit comes again and again, so it is worth a log line only when it destroys a
    // section.
    const bool notable = !hit.Burns() || result.SectionDestroyed;

    // Fights among the factions are counted and told in the third person. They leave no hit mark
    // for the player.
    if (hit.Attacker != kPlayerId && !IsWingmanId(hit.Attacker)) {
        ++SideHits;
        const std::string ours = hit.Faction.empty() ? std::string("Somebody") : m_Sides.NameOf(hit.Faction);
        if (wasAlive && result.PilotKilled)
            out.ShowStatus(fmt::format("{} killed a {} pilot through the open hatch", ours, theirs));
        else if (wasAlive && result.MechDestroyed)
            out.ShowStatus(fmt::format("{} destroyed a {} mech", ours, theirs));
        else if (wasAlive && notable)
            LogGame("Sides: {}'s {} hit {}'s mech {}: {} ({}): armor -{:.0f}, structure -{:.0f}", ours,
                    WeaponNameOf(hit), theirs, target.Id, section, facing, result.ArmourTaken, result.StructureTaken);
        return;
    }

    const std::string shooter =
        hit.Attacker == kPlayerId ? std::string() : fmt::format("Wingman {}", WingmanNumber(hit.Attacker));
    // For a neutral faction TakeHit tells of the pilot itself, after the provocation. Hostility
    // here is still that from before the hit, as this runs ahead of ProvokeFaction.
    if (result.PilotKilled && m_Sides.IsHostileToPlayer(target.Pilot.Faction)) TellOfShotPilot(hit, out);
    // A killed pilot can come with a destroyed mech, so he is asked about first, or his end would
    // never be named.
    const char* end = result.PilotKilled ? ", PILOT KILLED" : result.MechDestroyed ? ", ENEMY DESTROYED" : "";
    // A wingman's hits go to the log alone; the hit mark and the line on the screen are for the
    // player's own.
    if (!shooter.empty()) {
        if (notable)
            LogGame("{}'s {} hit the enemy: {} ({}){}{}: armor -{:.0f}, structure -{:.0f}", shooter, WeaponNameOf(hit),
                    section, facing, lost, end, result.ArmourTaken, result.StructureTaken);
        return;
    }
    out.MarkHit(DescribeLanded(hit, result));
    const std::string shield =
        result.ShieldAbsorbed > 0 ? fmt::format(", its shield took {:.0f}", result.ShieldAbsorbed) : std::string();
    const std::string line =
        fmt::format("{} hit the enemy: {} ({}){}{}{}", WeaponNameOf(hit), section, facing, shield, lost, end);
    if (notable) LogGame("{}: armor -{:.0f}, structure -{:.0f}", line, result.ArmourTaken, result.StructureTaken);
    if (wasAlive) out.Show(line, 2); // a beam that burns on in the wreck has nothing to add
}

int Opponents::HearAlarm(const Sides::Alarm& alarm) {
    int alarmed = 0;
    // Each mech answers for itself, and the sum goes back to Sides through the handler set in the
    // constructor.
    for (EnemyMech* mech : Mechs()) alarmed += mech->HearAlarm(alarm);
    return alarmed;
}
