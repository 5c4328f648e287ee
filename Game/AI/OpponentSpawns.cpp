/*
 * Fills the enemy squad in one of three ways: from a request or the options, from markers on the
 * map, or as a line-up of the factions' mechs. SpawnEnemy picks between the first two, and
 * FactionLineup stands apart. Each way clears the old squad first and passes its mechs through
 * Prepare, which gives them faction, weapons, tuning and place. Clear has an order of its own:
 * held things are dropped, the battlefield forgets the mechs, and only then are they destroyed.
 */
#include "AI/Opponents.h"

#include "AI/PilotMath.h"
#include "Controls/GameOptions.h"
#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"

using DirectX::XMFLOAT3;

// How enemies come onto a map.

namespace {

constexpr float kAbreast = 20; ///< Metres between mechs that start side by side.

std::vector<WeaponMount> MountsOf(const std::string& mechClass, std::string_view loadout) {
    // A loadout that can't be loaded and one without weapons both end in the default, so no mech
    // comes unarmed for want of a file.
    std::optional<std::vector<WeaponMount>> mounts = LoadLoadout(mechClass, loadout);
    return mounts && !mounts->empty() ? std::move(*mounts) : DefaultLoadout();
}

/// The roster's class of that name, or the Medium.
const MechClass& ClassNamed(std::string_view name, std::span<const MechClass> roster) {
    const auto find = [&](std::string_view wanted) {
        return std::ranges::find_if(
            roster, [&](const MechClass& mechClass) { return Engine::EqualsIgnoringCase(mechClass.Name, wanted); });
    };
    const auto found = find(name), medium = find("Medium");
    // The roster must not be empty: without the name and without a Medium its first class is
    // taken.
    return found != roster.end() ? *found : medium != roster.end() ? *medium : roster.front();
}

/// The same distance from the player, an eighth of a turn round him.
SpawnPoint PlaceApart(const SpawnPoint& place, const GameWorld& map) {
    const float distance = GroundDistance(map.Spawn, place.Position), bearing = BearingTo(map.Spawn, place.Position);
    // An enemy 200 m away at bearing 10 gives a point 200 m away at bearing 55, or at -35 if the
    // first lies within 40 m of the map's edge or beyond it. If neither fits, the third side
    // shares the old place.
    for (const float turn : {45.0f, -45.0f}) {
        const XMFLOAT3 point = Offset(map.Spawn, bearing + turn, distance, 0);
        const float limit = map.HalfExtent - 40;
        if (std::abs(point.x) <= limit && std::abs(point.z) <= limit)
            return {{point.x, 0, point.z}, BearingTo(point, map.Spawn)};
    }
    return place;
}

} // namespace

void Opponents::Prepare(EnemyMech& mech, const std::string& faction, const MechClass& mechClass,
                        std::string_view loadout, const SpawnPoint& place, const XMFLOAT3& briefed) {
    // Set before Setup gets the tuning and the briefed place, because a pilot's Brief starts with
    // the faction he already has.
    mech.Pilot.Faction = faction;
    mech.Setup(mechClass, MountsOf(mechClass.Name, loadout.empty() ? m_Sides.LoadoutOr(m_LoadoutVariant) : loadout),
               place.Position, place.Heading, m_Sides.TuningFor(faction, Tuning), briefed);
    // Seeded by the id, so mechs of one squad don't share a seed, while the same id gets the same
    // one at each spawn.
    mech.Weapons.Reseed(mech.Id + 1900);
}

void Opponents::DropAll(Battlefield& battlefield) {
    for (EnemyMech* mech : Mechs())
        if (mech->Claw.IsHolding()) mech->Claw.Drop(battlefield.GrabTargets(mech->Id), &battlefield.World.Physics);
}

void Opponents::Clear(Battlefield& battlefield) {
    DropAll(battlefield);
    // The battlefield's entries point into the mechs (see Enter), so they have to go before
    // Squad.Clear destroys what they point to.
    battlefield.Leave(*this);
    Squad.Clear(battlefield.World.Collision, battlefield.Colliders);
    m_LoggedState = PilotState::Advance; // so do all begin
    Kills.clear();
}

// Keeps the members, with their ids, factions and places in the squad, and only makes the mechs
// whole again; the list of kills stays too.
void Opponents::Rebuild(const XMFLOAT3& briefed, Battlefield& battlefield) {
    DropAll(battlefield);
    for (EnemyMech* mech : Mechs()) mech->Rebuild(briefed);
}

void Opponents::Reset(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out) {
    // Asked before Clear, which removes the squad that IsActive looks at.
    const bool wanted = IsActive() || HasEnemyMarkers(battlefield);
    Clear(battlefield);
    // The old map's navmesh is dropped here; SpawnEnemy has it built again before it looks for
    // places.
    battlefield.Navmesh = {};
    if (wanted) SpawnEnemy({}, roster, battlefield, out);
}

void Opponents::Arrive(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out) {
    if (m_Options.Enemy || HasEnemyMarkers(battlefield)) SpawnEnemy({}, roster, battlefield, out);
}

void Opponents::Toggle(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out) {
    if (!IsActive()) return SpawnEnemy({}, roster, battlefield, out);
    Clear(battlefield);
    out.ShowStatus("Enemy mech removed");
}

bool Opponents::HasEnemyMarkers(const Battlefield& battlefield) const {
    return !FindEnemyMarkers(battlefield.World.Scene).empty();
}

void Opponents::SpawnEnemy(const SpawnRequest& request, std::span<const MechClass> roster, Battlefield& battlefield,
                           Feedback& out) {
    const GameWorld& map = battlefield.World;
    battlefield.BuildMechNavmesh();
    // Markers count only if the request names no place, number or class. A request with just a
    // faction or a loadout still gets the map's markers, and those fields are then not used.
    if (!request.Place && request.Count < 1 && request.Class.empty())
        if (const std::vector<EnemyMarker> markers = FindEnemyMarkers(map.Scene); !markers.empty())
            return SpawnFromMarkers(markers, roster, battlefield, out);

    // A request for 0 takes the number from the options, and one for 12 is cut to 8.
    const int count = std::clamp(request.Count >= 1 ? request.Count : m_Options.EnemyCount, 1, EnemySquad::kMax + 1);
    const std::string& name = request.Class.empty() ? m_Options.EnemyMech : request.Class;
    const MechClass& mechClass = ClassNamed(name, roster);
    // ClassNamed doesn't say that it fell back, so the name found is compared with the one asked
    // for.
    if (!name.empty() && !Engine::EqualsIgnoringCase(mechClass.Name, name))
        WarnGame("--enemy-mech: no class '{}': the enemy is a Medium", name);

    const XMFLOAT3 briefed = request.Briefed.value_or(map.Spawn);
    SpawnPoint place;
    // The request's place goes first, then the map's "Enemy Spawn", and only then is a place
    // searched for at the tuned distance from the player.
    if (request.Place) {
        place = *request.Place;
    } else if (const Engine::Entity marker = map.Scene.FindByName("Enemy Spawn"); marker.IsValid()) {
        const Engine::Transform transform = Engine::TransformFromMatrix(map.Scene.GetWorldMatrix(marker));
        place = {{transform.Position.x, 0, transform.Position.z}, transform.Rotation.y};
    } else {
        std::vector<XMFLOAT3> dummies;
        for (const DummyPlacement& dummy : map.Dummies) dummies.push_back(dummy.Position);
        place = FindSpawnPoint(map.Collision, &battlefield.Navmesh, map.Spawn, map.SpawnHeading, Tuning.SpawnDistance,
                               Tuning.CoverMinHeight, dummies);
    }

    const std::string asked = m_Sides.Book.NameOf(request.Faction);
    // A faction in the request holds for the whole squad; otherwise the current sides decide for
    // each member by his number.
    const auto sideOf = [&](int k) -> const std::string& {
        return asked.empty() ? m_Sides.Current.SideOf(k, count) : asked;
    };
    Clear(battlefield);
    // This first setup, without weapons and with the common tuning, serves to find the places in
    // the line; Prepare sets up each mech again with what is its own.
    Squad.Spawn(count, mechClass, {}, place, Tuning, briefed, &battlefield.Navmesh);

    // A third side stands apart.
    std::optional<SpawnPoint> apart;
    int moved = 0;
    for (int k = 0; k < count; ++k) {
        EnemyMech& mech = Squad.Members[static_cast<std::size_t>(k)]->Mech;
        SpawnPoint own{mech.Start, mech.StartHeading};
        if (sideOf(k) != sideOf(0)) {
            if (!apart) apart = PlaceApart(place, map);
            const int n = moved++;
            // The moved ones form a line about their own place: n = 0 stands in the middle, 1 at
            // -20 m, 2 at 20, 3 at -40.
            const float side = static_cast<float>((n + 1) / 2) * (n % 2 ? -kAbreast : kAbreast);
            own = {Offset(apart->Position, apart->Heading, 0, side), apart->Heading};
            own.Position = battlefield.Navmesh.Snap(own.Position, 10).value_or(own.Position);
        }
        Prepare(mech, sideOf(k), mechClass, request.Loadout, own, briefed);
    }

    const bool tellsSides = m_Sides.Current.Styled || m_Sides.Current.HasThird();
    out.ShowStatus(fmt::format("Enemy mech: spawned at ({:.0f}, {:.0f}), {:.0f} m from your spawn, {} pilot, {}{}{}",
                               place.Position.x, place.Position.z, GroundDistance(place.Position, map.Spawn),
                               DifficultyName(std::clamp(Tuning.Difficulty, 0, 2)), mechClass.Name,
                               count > 1 ? fmt::format(" and {} more beside it", count - 1) : "",
                               tellsSides ? "; sides " + m_Sides.Current.Describe() : ""));
}

void Opponents::SpawnFromMarkers(std::span<const EnemyMarker> markers, std::span<const MechClass> roster,
                                 Battlefield& battlefield, Feedback& out) {
    constexpr std::size_t kMost = EnemySquad::kMax + 1;
    Clear(battlefield);
    if (markers.size() > kMost)
        WarnGame("Enemy mech markers: {} on the map, only {} spawn (EnemySquad::kMax + 1)", markers.size(), kMost);
    const XMFLOAT3& briefed = battlefield.World.Spawn;

    std::string list;
    int squads = 0;
    for (std::size_t i = 0; i < std::min(markers.size(), kMost); ++i) {
        const EnemyMarker& marker = markers[i];
        const MechClass& mechClass = ClassNamed(marker.Class, roster);
        if (!marker.Class.empty() && !Engine::EqualsIgnoringCase(mechClass.Name, marker.Class))
            WarnGame("Enemy mech marker '{}': no class '{}': a Medium", marker.Name, marker.Class);
        // A marker without a faction belongs to the current enemy. The squad number goes only into
        // the texts: who plans together is decided by faction in EnemySquad::GatherSides.
        const std::string faction =
            marker.Faction.empty() ? m_Sides.Current.Enemy : m_Sides.Book.NameOf(marker.Faction);
        // Enlisted one by one instead of spawned in a line, since each marker brings its own
        // class, place and heading, which is taken as it is.
        Prepare(Squad.Enlist(), faction, mechClass, {}, {marker.Position, marker.Yaw}, briefed);
        squads = std::max(squads, marker.Squad);
        list += fmt::format("{}{} (squad {}{})", i ? ", " : "", mechClass.Name, marker.Squad,
                            marker.Faction.empty() ? "" : ", " + m_Sides.NameOf(faction));
    }
    out.ShowStatus(fmt::format("Enemy mechs from the map: {} markers in {} squads: {}; {} pilots", markers.size(),
                               squads, list, DifficultyName(std::clamp(Tuning.Difficulty, 0, 2))));
}

std::string Opponents::FactionLineup(std::span<const MechClass> roster, Battlefield& battlefield) {
    const GameWorld& map = battlefield.World;
    battlefield.BuildMechNavmesh();
    struct Stand {
        const Faction* Of;
        std::string Class;
        XMFLOAT3 Place;
    };
    std::vector<Stand> stands;
    const std::vector<Faction>& factions = m_Sides.Book.Factions;
    // Spreads indices evenly about 0: three give -1, 0, 1 and two give -0.5, 0.5.
    const auto centred = [](std::size_t i, std::size_t count) {
        return static_cast<float>(i) - static_cast<float>(count - 1) / 2;
    };
    for (std::size_t i = 0; i < factions.size(); ++i) {
        const std::vector<std::string>& classes = factions[i].Mechs;
        for (std::size_t k = 0; k < classes.size() && stands.size() <= EnemySquad::kMax; ++k) {
            // Factions stand 42 m apart and their mechs 12 m. With three factions, the two mechs
            // of the first stand at -48 and -36 m. The loop ends at eight stands, so later
            // factions may be left out.
            const float side = centred(i, factions.size()) * 42 + centred(k, classes.size()) * 12;
            stands.push_back(
                {&factions[i], classes[k], Offset(map.Spawn, map.SpawnHeading, m_Options.LineupDistance, side)});
        }
    }
    Clear(battlefield);
    // Turned to face the player's start.
    const float heading = map.SpawnHeading + 180;
    std::string list;
    for (std::size_t i = 0; i < stands.size(); ++i) {
        const Stand& stand = stands[i];
        const MechClass& mechClass = ClassNamed(stand.Class, roster);
        Prepare(Squad.Enlist(), stand.Of->Id, mechClass, {}, {stand.Place, heading}, map.Spawn);
        list += fmt::format("{}{} ({})", i ? ", " : "", mechClass.Name, stand.Of->Id);
    }
    return list;
}
