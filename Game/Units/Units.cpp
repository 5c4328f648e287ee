/*
 * Runs the ground units within a fight. A step lists the battlefield's fighters as contacts, hands
 * these with the map and the hit targets to the manager, and enters the units again where they
 * have moved to. Hits scored by units come out of the manager through a callback and go on to the
 * battlefield. Hits on units arrive in TakeHit, which does the damage, lights the fire, reports
 * and scores. The contacts date from before the units move, and the callback looks up its targets
 * in them, so they have to be listed first.
 */
#include "Units/Units.h"

#include "AI/Sides.h"
#include "Combat/KyrellLock.h"
#include "Combat/WeaponDraws.h"
#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Units/UnitMarkers.h"
#include "View/SceneView.h"
#include "World/Battlefield.h"
#include "World/GameStep.h"

using DirectX::XMFLOAT3;

namespace {

constexpr int kUnitSeed = 166;

/// Somebody as units see him. A mech is aimed at in the chest.
UnitContact MakeContact(const Fighter& fighter, const std::string& faction) {
    UnitContact contact{.Id = fighter.Id,
                        .AimPoint = fighter.AimPoint(),
                        .Position = fighter.Position(),
                        .Facing = fighter.Facing,
                        .Radius = fighter.Radius,
                        .Destroyed = fighter.IsDestroyed(),
                        .Faction = faction};
    // A mech's live state replaces the fighter's own facing and radius: units see him facing where
    // his torso points. Only mechs get a velocity here, ListContacts adds that of ground units.
    if (fighter.Mech) {
        const MechState& mech = fighter.Mech->State();
        const GroundVector velocity = mech.Velocity();
        contact.Velocity = {velocity.X, 0, velocity.Z};
        contact.Facing = mech.TorsoHeading;
        contact.Radius = mech.Class.Radius();
    }
    return contact;
}

/// Pilots care more for mechs.
float WeightOf(UnitKind kind) {
    // The last branch takes whatever is neither tank nor turret, so a new kind would weigh 0.3
    // until it gets a branch of its own.
    return kind == UnitKind::Tank ? 0.6f : kind == UnitKind::Turret ? 0.5f : 0.3f;
}

XMFLOAT3 VelocityOf(const GroundUnit& unit) {
    const GroundVector velocity = ForwardOf(unit.Yaw) * unit.Speed();
    return {velocity.X, 0, velocity.Z};
}

} // namespace

void Units::SpawnFromMap(const Battlefield& battlefield) {
    Manager.SpawnFromMarkers(FindUnitMarkers(battlefield.World.Scene), kUnitSeed);
    // Fires know their wrecks by id alone, so they go together with the units they burned on.
    m_Fires = {};
    m_LogTimer = 0;
    ApplySides();
    if (m_Options.UnitsDebug) Manager.LogUnits();
}

void Units::LineUp(const Battlefield& battlefield) {
    constexpr float kBehind = 22, kApart = 16, kFactionsApart = 42;
    const GameWorld& map = battlefield.World;
    const std::vector<Faction>& factions = m_Sides.Book.Factions;
    for (std::size_t i = 0; i < factions.size(); ++i) {
        // Centres the row of factions on the spawn heading: three stand at -42, 0 and 42, two at
        // -21 and 21. The two units of a faction then stand 8 to either side of its middle.
        const float middle = (static_cast<float>(i) - static_cast<float>(factions.size() - 1) / 2) * kFactionsApart;
        for (std::size_t j = 0; j < std::min<std::size_t>(2, factions[i].Units.size()); ++j) {
            const std::optional<UnitKind> kind = ParseUnitKind(factions[i].Units[j]);
            // An unknown kind leaves its place empty, the other unit doesn't move up.
            if (!kind) continue;
            std::string name = fmt::format("{} {}", factions[i].Name, UnitKindWord(*kind));
            // Makes the kind's first letter a capital: size() + 1 skips the faction's name and the
            // space. This needs a lower-case ASCII letter there, such as the t of "tank".
            name[factions[i].Name.size() + 1] += 'A' - 'a';
            // They look back towards the spawn point, hence the 180. The sum isn't wrapped: a
            // spawn heading of 270 gives 450.
            Manager.Spawn({*kind,
                           Offset(map.Spawn, map.SpawnHeading, m_Options.LineupDistance + kBehind,
                                  middle + (static_cast<float>(j) - 0.5f) * kApart),
                           map.SpawnHeading + 180, std::move(name), factions[i].Id});
        }
    }
    ApplySides();
}

void Units::ApplySides() {
    // The enemy's id is handed over as it is now, so this has to run again when the sides change.
    // The two lookups ask m_Sides at each call, and they capture this, so the object must stay
    // where it is while the manager holds them.
    Manager.SetSides(
        m_Sides.Current.Enemy, [this](const std::string& faction) { return m_Sides.PaintOf(faction); },
        [this](std::string_view reference) { return m_Sides.Book.NameOf(reference); });
}

void Units::Enter(Battlefield& battlefield) {
    // The loop pairs contact i with unit i, which holds only while GetContacts returns one contact
    // for each unit, in the order of Manager.Units.
    const std::vector<GroundContact> contacts = Manager.GetContacts();
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        const GroundContact& contact = contacts[i];
        GroundUnit& unit = *Manager.Units[i];
        // The fighter points into the unit for its health and gun impacts, and to this object as
        // the room that takes its hits. An entry therefore mustn't be used after its unit is gone.
        Fighter fighter{.Id = unit.Id,
                        .Kind = FighterKind::Unit,
                        .Label = contact.Label,
                        .Name = unit.Spawn.Name,
                        .Faction = unit.Faction,
                        .Alert = contact.HasTarget ? AlertLevel::Engaged : AlertLevel::Unaware,
                        .Hostile = m_Sides.IsHostileToPlayer(unit.Faction),
                        .Provoked = m_Sides.Standings.IsProvoked(unit.Faction, m_Sides.Current.Player),
                        .Boxes = unit.HitBoxes(),
                        .Room = this,
                        .Health = &unit.Health};
        fighter.Place = unit.Position;
        fighter.Aim = unit.AimPoint();
        fighter.Facing = unit.Yaw;
        // A turret without a top speed would divide by zero. Driving backwards counts like driving
        // forwards: -5 of 10 gives 0.5.
        if (unit.Design.TopSpeed > 0) fighter.SpeedShare = std::abs(contact.Speed) / unit.Design.TopSpeed;
        fighter.SinceShot = unit.Weapon.SinceShot;
        fighter.Radius = unit.Radius();
        fighter.Wreck = unit.Destroyed;
        fighter.Weight = WeightOf(unit.Design.Kind);
        fighter.GunImpacts = &unit.Weapon.Impacts;
        fighter.IsLightVehicle = unit.Design.Kind == UnitKind::LightVehicle;
        if (unit.IsObstacle()) fighter.Obstacle = unit.Bounds();
        battlefield.Enter(std::move(fighter));
    }
}

// ---- The frame -----------------------------------------------------------------------------------------------------

void Units::ListContacts(const Battlefield& battlefield) {
    m_Contacts.clear();
    for (const Fighter& fighter : battlefield.Fighters()) {
        if (fighter.Kind == FighterKind::Dummy) continue; // Nobody's enemies.
        UnitContact& contact = m_Contacts.emplace_back(MakeContact(fighter, m_Sides.FactionOf(fighter)));
        // Find is asked for every listed fighter. Null simply means that he is no ground unit.
        if (const GroundUnit* unit = Manager.Find(fighter.Id)) contact.Velocity = VelocityOf(*unit);
    }
}

void Units::UpdateUnits(const GameStep& step, const EnemyPilotTuning& pilots, Battlefield& battlefield) {
    // Act goes first, so that the fires get the places of this step. They are updated even when no
    // units are left: each then finds no wreck and goes out.
    if (!Manager.Units.empty()) Act(step, pilots, battlefield);
    m_Fires.Update(step.Dt, [&](int id) -> std::optional<XMFLOAT3> {
        const GroundUnit* wreck = Manager.Find(id);
        if (!wreck || !wreck->Destroyed) return std::nullopt;
        return wreck->Center();
    });
}

void Units::Act(const GameStep& step, const EnemyPilotTuning& pilots, Battlefield& battlefield) {
    // The mesh is built here for tanks alone. With only turrets and light vehicles the frame's
    // Navmesh stays null, unless it was built for somebody else.
    const bool drives =
        std::ranges::any_of(Manager.Units, [](const auto& unit) { return unit->Design.Kind == UnitKind::Tank; });
    if (drives) battlefield.BuildMechNavmesh();

    ListContacts(battlefield);
    // -1 leaves nobody out, so the shooting unit is among the targets too. PassOnHit drops what a
    // unit does to itself.
    std::vector<HitTarget> targets = battlefield.CollectHitTargets(-1);
    // Dummies are missing from the contacts as well, so a hit on one would come to nothing in
    // PassOnHit.
    std::erase_if(targets, [](const HitTarget& target) { return IsDummyId(target.Id); });
    UnitFrame frame{.Dt = step.Dt,
                    .Collision = &battlefield.World.Collision,
                    .Navmesh = battlefield.Navmesh.IsBuilt() ? &battlefield.Navmesh : nullptr,
                    .Obstacles = battlefield.World.Obstacles,
                    .HalfExtent = battlefield.World.HalfExtent,
                    .Contacts = m_Contacts,
                    .AcquireSeconds = pilots.Of(pilots.Reaction),
                    .Relations = &m_Sides.Relations};
    frame.Shots.Collision = frame.Collision;
    frame.Shots.Targets = targets;
    // Runs inside Manager.Update, while Current is the unit whose shot struck. It reads Current
    // without a test for null, so it mustn't be called at another time.
    frame.Shots.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon};
        // The faction isn't filled in here: Battlefield::Strike finds it by this id.
        incoming.Attacker = Manager.Current->Id;
        incoming.From = Manager.Current->AimPoint();
        PassOnHit(step, battlefield, incoming);
    };
    Manager.Update(frame);
    for (const ShotImpact& impact : Manager.Impacts)
        battlefield.ShowImpact(impact.Small ? ImpactEffect::Burn : ImpactEffect::Explosion, impact.Point);
    Enter(battlefield); // Where they are now.

    m_LogTimer += step.Dt;
    if (!m_Options.UnitsDebug || m_LogTimer < 2) return;
    m_LogTimer = 0;
    Manager.LogUnits();
}

/// A unit's shell hurts its enemies, and whoever of the player's side it strikes. Before the game has begun it doesn't
/// hurt the player.
void Units::PassOnHit(const GameStep& step, const Battlefield& battlefield, const IncomingHit& hit) const {
    // Whoever isn't among this step's contacts can't be hurt by a unit.
    const auto target = std::ranges::find(m_Contacts, hit.Where.TargetId, &UnitContact::Id);
    if (target == m_Contacts.end() || target->Id == hit.Attacker) return;
    const bool isOurs = target->Id == kPlayerId || IsWingmanId(target->Id);
    if (!isOurs && m_Sides.Between(Manager.Current->Faction, target->Faction) != Relation::Hostile) return;
    // Wingmen and hostile units have no such respite, they take damage before the game has begun,
    // too.
    if (target->Id == kPlayerId && !step.Playing) return;
    battlefield.Strike(hit, step.Out);
}

// ---- Hits on units -------------------------------------------------------------------------------------------------

DamageResult Units::TakeHit(int id, const IncomingHit& hit, Feedback& out) {
    GroundUnit* unit = Manager.Find(id);
    // A wreck takes nothing more. This also keeps a unit from burning, being reported destroyed or
    // being scored twice.
    if (!unit || unit->Destroyed) return {};
    const bool byPlayersSide = hit.Attacker == kPlayerId || IsWingmanId(hit.Attacker);
    // Shots of enemy mechs are sorted out here, by the faction that Strike has filled in. Those of
    // other units went through the same test in PassOnHit, and the player's side may hit anybody.
    if (IsEnemyId(hit.Attacker) && m_Sides.Between(hit.Faction, unit->Faction) != Relation::Hostile) return {};

    const DamageResult result = unit->ApplyHit(hit.Where, hit.Damage, hit.Type);
    // The unit was whole enough to pass the test above, so Destroyed can only come from this hit.
    if (unit->Destroyed) m_Fires.Ignite(id);
    ReportHit(*unit, hit, result, out);
    if (byPlayersSide) ScoreHit(*unit, hit, out);
    return result;
}

void Units::ReportHit(const GroundUnit& unit, const IncomingHit& hit, const DamageResult& result, Feedback& out) const {
    const std::string label = UnitLabel(unit.Id), weapon = hit.Weapon ? hit.Weapon->Name : "A test shot";
    const std::string_view facing = FacingName(hit.Where.Facing);
    const bool notable = hit.IsWhole() || result.SectionDestroyed; // A burning beam would fill the log.
    if (hit.Attacker == kPlayerId) {
        const std::string text =
            fmt::format("{} hit {} ({}){}", weapon, label, facing, unit.Destroyed ? ", DESTROYED" : "");
        // The marker gets the loss of armour and structure as one sum: 12 and 3 make 15.
        out.MarkHit({hit.Where.Facing, unit.Destroyed ? LandedHit::Destroyed : LandedHit::Struck,
                     result.ArmourTaken + result.StructureTaken});
        out.Show(text, 2);
        if (notable) LogGame("{}: armor -{:.0f}, structure -{:.0f}", text, result.ArmourTaken, result.StructureTaken);
        return;
    }

    // A wingman goes by his number, others by their faction. An empty faction means that neither
    // the caller nor Strike knew one.
    const std::string attacker = IsWingmanId(hit.Attacker) ? fmt::format("Wingman {}", WingmanNumber(hit.Attacker))
                                 : hit.Faction.empty()     ? std::string("Somebody")
                                                           : m_Sides.NameOf(hit.Faction);
    // A destroyed unit is announced even when the hit itself wouldn't be worth a line in the log.
    if (unit.Destroyed)
        out.ShowStatus(fmt::format("{} destroyed {}", attacker, label));
    else if (notable)
        LogGame("{}'s {} hit {}: {}: armor -{:.0f}, structure -{:.0f}", attacker, weapon, label, facing,
                result.ArmourTaken, result.StructureTaken);
}

/// Hits of the player's side anger neutral factions, and kills count.
void Units::ScoreHit(const GroundUnit& unit, const IncomingHit& hit, Feedback& out) {
    // Asked before ProvokeFaction, which can turn a neutral faction hostile. Otherwise the very
    // shot that angers a faction could count its victim as an enemy and bring points.
    const bool hostile = m_Sides.IsHostileToPlayer(unit.Faction);
    m_Sides.ProvokeFaction({.Faction = unit.Faction,
                            .Point = unit.Position,
                            .From = hit.From,
                            .ShooterId = hit.Attacker,
                            .Amount = hit.Damage,
                            .Splash = hit.Where.Blast,
                            .Kill = unit.Destroyed},
                           out);
    if (!unit.Destroyed) return;
    if (!hostile) return Kills.push_back({std::string(kNeutralKill), 0});
    // Each kill is an entry of its own: two tanks and a turret leave three, worth 550 together.
    // Without a default, compilers can warn of a kind that has no points yet.
    switch (unit.Design.Kind) {
    case UnitKind::Turret:
        return Kills.push_back({"Turrets destroyed", 150});
    case UnitKind::Tank:
        return Kills.push_back({"Tanks destroyed", 200});
    case UnitKind::LightVehicle:
        return Kills.push_back({"Light vehicles destroyed", 50});
    }
}

// ---- For others ----------------------------------------------------------------------------------------------------

std::string Units::UnitLabel(int id) const {
    // Labels are read from the contacts, so each call makes the whole list anew. That is fine for
    // a hit now and then, but dear in a loop over all units.
    const std::vector<GroundContact> contacts = Manager.GetContacts();
    const auto contact = std::ranges::find(contacts, id, &GroundContact::Id);
    return contact != contacts.end() ? contact->Label : fmt::format("UNIT {}", id);
}

void Units::AppendDraws(Engine::SceneView& view) const {
    for (const auto& unit : Manager.Units) {
        unit->AppendParts(view.Items.Of(unit.get()));
        const UnitWeapon& weapon = unit->Weapon;
        weapon.AppendTracers(view.Items);
        // The last shell in the list sets the age of the flash. The test is needed because back()
        // of an empty vector is undefined.
        if (!weapon.Shells.empty())
            AppendMuzzleFlash(view, weapon.LastMuzzle, weapon.Def.Damage, weapon.Shells.back().Age);
    }
    m_Fires.AppendDraws(view.Particles, view.Lights);
}
