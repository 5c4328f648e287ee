/*
 * Spawns pilots and ground units and checks what they do once factions are in play. Maps without
 * tags must give the default enemy's units, and a lone pilot must fly the same with or without the
 * relations. After that come the tuning and paint that a faction brings, and battles in which two
 * enemy sides must fight each other as well as the player. Most fights follow one pattern: build a
 * SideArena, set its relations, spawn the mechs, run it for a fixed time, then read the targets,
 * hits or ranges it recorded. Relations have to be set before the run, since targets depend on
 * them.
 */
#include "Checks/FactionChecks.h"
#include "Checks/PilotArena.h"
#include "Checks/SideArena.h"

#include "AI/EnemyMarkers.h"
#include "AI/FactionDoctrine.h"
#include "AI/PilotMath.h"
#include "Factions/FactionBook.h"
#include "Mech/FighterIds.h"
#include "Scene/SceneFile.h"
#include "Units/Turret.h"
#include "Units/UnitManager.h"
#include "Units/UnitMarkers.h"
#include "View/SceneView.h"

using DirectX::XMFLOAT3;

// Maps from before there were factions, what a faction changes in its machines, and battles of three sides.

namespace {

// Loads one map, spawns its ground units and checks that they all end up on the default enemy's
// side. A map that can't be found or loaded is one failed report, and the rest is skipped.
void CheckUntaggedMap(Checker& checker, const char* map, const MissionSides& sides, const FactionRelations& relations) {
    Engine::Scene scene;
    const std::filesystem::path path = FindMapPath(map);
    if (path.empty() || !Engine::LoadSceneFile(path, scene))
        return CheckReport(checker, fmt::format("old map {}: loads", map), false);
    scene.UpdateTransforms();
    const std::vector<UnitSpawn> markers = FindUnitMarkers(scene);
    const std::vector<EnemyMarker> enemies = FindEnemyMarkers(scene);
    // Both lists must carry no faction at all. An empty list passes, so a map without mechs or
    // without units still counts as untagged.
    const bool untagged = std::ranges::all_of(markers, &std::string::empty, &UnitSpawn::Faction) &&
                          std::ranges::all_of(enemies, &std::string::empty, &EnemyMarker::Faction);

    UnitManager units;
    units.SpawnFromMarkers(markers, 166);
    // The sides are set after the units have spawned, so units that already exist must take the
    // enemy's faction too. The lookup gives null for each faction, so none has a paint of its own.
    units.SetSides(sides.Enemy, [](const std::string&) { return nullptr; });
    const std::vector<std::string> factions = units.Factions();
    // Both directions are tested because a relation may be set one way only.
    const bool hostileToYou = std::ranges::all_of(units.Units, [&](const auto& unit) {
        return relations.Between(unit->Faction, sides.Player) == Relation::Hostile &&
               relations.Between(sides.Player, unit->Faction) == Relation::Hostile;
    });
    // Goes over the factions present, each also against itself, so it would catch a side that is
    // hostile to its own units.
    const bool atPeace = std::ranges::all_of(factions, [&](const std::string& a) {
        return std::ranges::none_of(factions,
                                    [&](const std::string& b) { return relations.Between(a, b) == Relation::Hostile; });
    });
    // Factions() must hold exactly one entry, the default enemy, or nothing at all when the map
    // has no ground units.
    CheckReport(checker,
                fmt::format("old map {}: no faction tags; its {} units and {} enemy-mech markers all the enemy's ({}), "
                            "hostile to you, none to another",
                            map, markers.size(), enemies.size(), factions.empty() ? "none" : factions.front()),
                untagged && hostileToYou && atPeace &&
                    (factions.empty() || factions == std::vector<std::string>{sides.Enemy}));
}

/// Where a lone enemy is after half a minute on the proving ground.
struct Flight {
    XMFLOAT3 Position;
    float Heading = 0;
    PilotState State = PilotState::Hold;
    int Hits = 0;

    // Compares the floats exactly, with no tolerance, so two flights are equal only if the
    // simulation repeats itself step for step.
    bool operator==(const Flight&) const = default;
};

// Runs the same fight each time, with the same map, start, tuning and length. Only tellRelations
// differs between the two calls, so a difference in the result has to come from it.
Flight FlyAlone(const MechClass& mechClass, const MissionSides& sides, const FactionRelations& relations,
                bool tellRelations) {
    SideArena arena(mechClass);
    arena.LoadMap("ProvingGround");
    arena.Relations = relations;
    arena.TellRelations = tellRelations;
    const EnemyMech& enemy = arena.SpawnEnemy(sides.Enemy, arena.FindEnemySpot(), arena.Map.Spawn, TunedTo(1), 19);
    arena.Run(30);
    // The result holds plain values and no reference to the mech, so it can outlive the arena.
    return {enemy.Controller.State().Position, enemy.Controller.State().LegHeading, enemy.Pilot.State,
            arena.Hits(enemy.Id, kPlayerId)};
}

} // namespace

void CheckOldMaps(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    const MissionSides sides = book.DefaultSides();
    const FactionRelations relations = book.RelationsFor(sides);
    for (const char* map : {"TestGround", "ProvingGround", "ChallengeCourse", "UnitsTest"})
        CheckUntaggedMap(checker, map, sides, relations);

    // The first flight doesn't tell the pilot the relations, the second does. With one enemy side
    // against the player, knowing them should change nothing.
    const Flight before = FlyAlone(mechClass, sides, relations, false),
                 now = FlyAlone(mechClass, sides, relations, true);
    CheckReport(checker,
                fmt::format("an enemy pilot with the relations (its own side listed too) flies as before factions: at "
                            "({:.2f}, {:.2f}) vs ({:.2f}, {:.2f}), {} vs {} hits on you in 30 s",
                            before.Position.x, before.Position.z, now.Position.x, now.Position.z, before.Hits,
                            now.Hits),
                before == now);
}

// ---- What a faction changes ----------------------------------------------------------------------------------------

namespace {

// The mean range in metres and the number of steps it was taken from. There are 60 steps to a
// second, so 600 steps are 10 s of engagement.
struct Engagement {
    float MeanRange = 0;
    std::size_t Steps = 0;
};

/// Lets a faction's pilot come over a kilometre of open ground.
Engagement MeasureEngagement(const MechClass& mechClass, const FactionBook& book, const Faction& faction) {
    SideArena arena(mechClass);
    arena.MakeOpenGround(700);
    // The player has to be placed before the enemy is spawned, because the spawn below reads the
    // player's position. From z = -450 to z = 550 makes 1000 m.
    arena.PlacePlayer({0, 0, -450}, 0);
    arena.Relations = book.Relations;
    const EnemyMech& enemy =
        arena.SpawnEnemy(faction.Id, {0, 0, 550}, arena.Player.State().Position, PaintOver(faction, TunedTo(1)), 196);
    arena.Run(90);
    const std::vector<float>& ranges = arena.EngagementRanges[enemy.Id];
    float sum = 0;
    for (const float range : ranges) sum += range;
    // A pilot who never engaged gives 0 m and 0 steps instead of a division by zero. Ranges of 300
    // and 500 give a mean of 400 over 2 steps.
    return {ranges.empty() ? 0 : sum / static_cast<float>(ranges.size()), ranges.size()};
}

// One matching part is enough, as a machine may have parts in other colours. Alpha is not
// compared.
bool HasColour(std::span<const GreyboxPart> parts, const DirectX::XMFLOAT4& colour) {
    return std::ranges::any_of(parts, [&](const GreyboxPart& part) {
        return std::abs(part.Color.x - colour.x) < 0.0001f && std::abs(part.Color.y - colour.y) < 0.0001f &&
               std::abs(part.Color.z - colour.z) < 0.0001f;
    });
}

} // namespace

void CheckDoctrine(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    const Faction *greyline = book.Find("greyline"), *corvane = book.Find("corvane"),
                  *authority = book.Find("authority");
    // Stops without a report of its own: CheckFactionBook has already reported the faction whose
    // file didn't load.
    if (!greyline || !corvane || !authority) return;
    // PaintOver returns a new tuning and leaves the base as it is, so all three factions are
    // compared with the same start.
    const EnemyPilotTuning base = TunedTo(2), g = PaintOver(*greyline, base), c = PaintOver(*corvane, base),
                           a = PaintOver(*authority, base);
    // Most values are tested only for being above or below the base, so they can be retuned
    // without touching this check. The heat of 65 and the Authority's zero flankers are exact. Aim
    // error and reaction, read at difficulty 2, must equal the base, since a faction changes style
    // and not skill.
    CheckReport(
        checker,
        fmt::format("doctrine over the #165 tuning: Greyline as it is; the Syndicate prefers {:.0f} m, cools at "
                    "{:.0f}, flanks after {:.1f} s with {} flankers; the Authority {:.0f} m, flanks after "
                    "{:.0f} s with {}; the difficulty kept (hard)",
                    c.PreferredRange, c.CoolAboveHeat, c.FlankAfterSeconds, c.SquadFlankers, a.PreferredRange,
                    a.FlankAfterSeconds, a.SquadFlankers),
        g.PreferredRange == base.PreferredRange && g.CoolAboveHeat == base.CoolAboveHeat &&
            c.PreferredRange > base.PreferredRange && c.CoolAboveHeat == 65 &&
            c.FlankAfterSeconds < base.FlankAfterSeconds && a.PreferredRange < base.PreferredRange &&
            a.FlankAfterSeconds > base.FlankAfterSeconds && a.SquadFlankers == 0 && c.Difficulty == 2 &&
            a.Difficulty == 2 && c.AimError[2] == base.AimError[2] && a.Reaction[2] == base.Reaction[2]);

    const Engagement far = MeasureEngagement(mechClass, book, *corvane),
                     near = MeasureEngagement(mechClass, book, *authority);
    // More than 60 steps means over a second of engagement each, so a mean of a few stray samples
    // doesn't count. The gap must be more than 50 m: 400 against 340 passes, 400 against 360
    // doesn't.
    CheckReport(checker,
                fmt::format("measured walking in over open ground: the Syndicate's mean engagement range {:.0f} m "
                            "({:.1f} s engaging) is above the Authority's {:.0f} m ({:.1f} s)",
                            far.MeanRange, static_cast<float>(far.Steps) / 60, near.MeanRange,
                            static_cast<float>(near.Steps) / 60),
                far.Steps > 60 && near.Steps > 60 && far.MeanRange > near.MeanRange + 50);
}

void CheckFactionPaint(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    const Faction *corvane = book.Find("corvane"), *authority = book.Find("authority");
    if (!corvane || !authority) return;
    // Draws a new mech with the given paint, or with none for null, and looks for Corvane's hull
    // colour among the drawn parts. The run with null shows that the colour comes from the paint
    // and isn't on the mech anyway.
    const auto draw = [&](const DirectX::XMFLOAT4* paint) {
        EnemyMech enemy;
        enemy.Setup(mechClass, {}, {0, 0, 100}, 0, TunedTo(1), {});
        Engine::SceneView view;
        enemy.Draw(view, paint);
        return HasColour(view.Items, corvane->Hull);
    };
    CheckReport(checker, "a styled Syndicate mech is drawn in its hull colour; an unstyled enemy isn't",
                draw(&corvane->Hull) && !draw(nullptr));

    UnitManager units;
    // Only the Authority gets a paint from this lookup. For any other id it returns null, and the
    // unit keeps its own colours.
    units.SetSides(book.Enemy, [&](const std::string& id) { return id == "authority" ? &authority->Hull : nullptr; });
    // This pointer is still used after the next Spawn, so a unit has to keep its address while
    // others are added.
    const GroundUnit* tank = units.Spawn({UnitKind::Tank, {}, 0, "Tank 1 [authority]", "authority"});
    // No faction is given here, so the turret must take the enemy's from SetSides.
    const GroundUnit* turret = units.Spawn({UnitKind::Turret, {40, 0, 0}, 0, "Turret 1"});
    GreyboxParts tankParts, turretParts;
    tank->AppendParts(tankParts);
    turret->AppendParts(turretParts);
    CheckReport(checker,
                "a tagged Authority tank is drawn in the Authority's paint; an untagged turret keeps its own (and is "
                "the enemy's)",
                HasColour(tankParts, authority->Hull) && !HasColour(turretParts, authority->Hull) &&
                    tank->Faction == "authority" && turret->Faction == "corvane");
}

// ---- Three sides ---------------------------------------------------------------------------------------------------

namespace {

// One mech of each enemy side and the player on the same map. Each mech must target the other and
// land at least one hit on it, and must also know the player as a hostile.
void CheckThreeWayBattle(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    SideArena arena(mechClass);
    if (!arena.LoadMap("ProvingGround")) return CheckReport(checker, "three-way: the proving ground loads", false);
    arena.Relations = book.Relations;
    const XMFLOAT3 first = arena.FindEnemySpot(), second = arena.TurnedSpot(first), start = arena.Map.Spawn;
    EnemyMech& corvane = arena.SpawnEnemy("corvane", first, start, TunedTo(1), 51);
    EnemyMech& authority = arena.SpawnEnemy("authority", second, start, TunedTo(1), 52);
    arena.Run(90);

    const bool corvaneOnAuthority = arena.Targeted(corvane.Id, authority.Id),
               authorityOnCorvane = arena.Targeted(authority.Id, corvane.Id),
               corvaneOnYou = arena.Targeted(corvane.Id, kPlayerId),
               authorityOnYou = arena.Targeted(authority.Id, kPlayerId);
    // Somebody whom a pilot lists among his contacts is hostile to him.
    const auto holds = [](EnemyMech& enemy) {
        return std::ranges::find(enemy.Pilot.Senses.Memory, kPlayerId, &PilotContact::Id) !=
               enemy.Pilot.Senses.Memory.end();
    };
    // Having targeted the player during the run or still remembering him at the end will do. A
    // pilot who is busy with the other mech for the whole battle therefore doesn't fail the check.
    const bool bothHold = (corvaneOnYou || holds(corvane)) && (authorityOnYou || holds(authority));
    CheckReport(checker,
                fmt::format("three-way on the proving ground (90 s, {:.0f} m apart, {:.0f} and {:.0f} m from you): the "
                            "Syndicate targeted the Authority ({}), you ({}); the Authority the Syndicate ({}), you "
                            "({}); both hold you as a hostile ({})",
                            GroundDistance(first, second), GroundDistance(first, start), GroundDistance(second, start),
                            YesNo(corvaneOnAuthority), YesNo(corvaneOnYou), YesNo(authorityOnCorvane),
                            YesNo(authorityOnYou), YesNo(bothHold)),
                corvaneOnAuthority && authorityOnCorvane && bothHold);
    // The hits between the two mechs decide the result; those on the player are only printed.
    const int there = arena.Hits(corvane.Id, authority.Id), back = arena.Hits(authority.Id, corvane.Id);
    CheckReport(checker,
                fmt::format("three-way: hits Syndicate -> Authority {}, Authority -> Syndicate {}, on you {} and {}",
                            there, back, arena.Hits(corvane.Id, kPlayerId), arena.Hits(authority.Id, kPlayerId)),
                there >= 1 && back >= 1);
}

// The two start 40 m apart, so a pilot who took his own side for hostile would have a target close
// by. Both must also have targeted the player, or the check would pass with pilots who pick no
// target at all.
void CheckOneSide(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    SideArena arena(mechClass);
    arena.MakeOpenGround(400);
    arena.Relations = book.Relations;
    const EnemyMech& a = arena.SpawnEnemy("corvane", {-20, 0, 250}, {}, TunedTo(1), 61);
    const EnemyMech& b = arena.SpawnEnemy("corvane", {20, 0, 250}, {}, TunedTo(1), 62);
    arena.Run(30);
    CheckReport(checker,
                fmt::format("two of one faction never target each other ({} and {} targets each, both you)",
                            arena.Targets[a.Id].size(), arena.Targets[b.Id].size()),
                !arena.Targeted(a.Id, b.Id) && !arena.Targeted(b.Id, a.Id) && arena.Targeted(a.Id, kPlayerId) &&
                    arena.Targeted(b.Id, kPlayerId));
}

void CheckTurretChoice(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    UnitManager units;
    units.SoundsEnabled = false;
    // No paint lookup is needed here, since nothing is drawn.
    units.SetSides(book.Enemy, {});
    const GroundUnit* turret = units.Spawn({UnitKind::Turret, {}, 0, "Turret 1 (360)", "authority"});
    // Makes a contact on the z axis with its aim point 8 m above the ground. The id and the
    // faction are what the turret's choice is judged by.
    const auto standBy = [&](int id, float z, float heading, const char* faction) {
        return UnitContact{.Id = id,
                           .AimPoint = {0, 8, z},
                           .Position = {0, 0, z},
                           .Facing = heading,
                           .Radius = mechClass.Radius(),
                           .Faction = faction};
    };
    // The friendly mech is the nearer one, at 60 m against 150 m, and they stand on opposite sides
    // of the turret. A choice by distance alone would give 60 instead of 61.
    const UnitContact contacts[] = {standBy(60, 60, 180, "authority"), standBy(61, -150, 0, "corvane")};
    // An empty world, so nothing stands between the turret and either mech.
    const Engine::CollisionWorld world;
    int shots = 0;
    // Four seconds in steps of 1/60, about 240 updates, which gives the turret time to turn and
    // fire.
    for (float time = 0; time < 4; time += 1 / 60.0f) {
        UnitFrame frame{.Dt = 1 / 60.0f,
                        .Collision = &world,
                        .HalfExtent = 1000,
                        .Contacts = contacts,
                        .Relations = &book.Relations};
        // The shots hold their own pointer to the world, apart from the frame's, so it must be set
        // for each new frame.
        frame.Shots.Collision = &world;
        units.Update(frame);
        // The count covers one update only, so it is added up after each.
        shots += units.ShotsThisFrame;
    }
    CheckReport(checker,
                fmt::format("an Authority turret fights the Syndicate mech at 150 m, not its own side's at 60 m "
                            "(target {}, {} shots)",
                            turret->TargetId, shots),
                turret->TargetId == 61 && shots > 0);
}

} // namespace

// Each part builds its own arena or unit manager, so none depends on what another left behind.
void CheckThreeWay(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    CheckThreeWayBattle(checker, book, mechClass);
    CheckOneSide(checker, book, mechClass);
    CheckTurretChoice(checker, book, mechClass);
}
