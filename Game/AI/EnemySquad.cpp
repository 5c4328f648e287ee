/*
 * Places a squad of AI mechs, pools what they know and deals out their parts in the fight. Plan
 * comes first in a frame: it sorts the living by faction, merges their contacts, deals roles when
 * the timer runs out or the number of the living changes, and hands each living member a fresh
 * plan. Update then runs one member with that plan, his own directive and sensing, and the others'
 * boxes as obstacles. Sides and mates are plain pointers to members, good only until the members
 * are cleared; Plan builds both anew.
 */
#include "AI/EnemySquad.h"

#include "AI/PilotMath.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kAbreast = 20; ///< Metres between mechs that start side by side, and between two rows.

/// Beside the start, or in a row behind it where a hill or a house stands in the first one.
XMFLOAT3 FindPlace(const SpawnPoint& start, float side, std::span<const std::unique_ptr<EnemySquad::Member>> others,
                   MechNavmesh* navmesh) {
    if (!navmesh) return Offset(start.Position, start.Heading, 0, side);
    const auto isFree = [&](const XMFLOAT3& place) {
        return std::ranges::none_of(
            others, [&](const auto& other) { return GroundDistance(place, other->Mech.Start) < kAbreast / 2; });
    };
    // Eight rows are tried, from 0 to 140 m behind the start. A place counts if it snaps to the
    // navmesh, nobody starts within 10 m of it and a way leads from it to the start, so that
    // nobody begins shut in.
    for (float back = 0; back < 8 * kAbreast; back += kAbreast)
        if (const auto place = navmesh->Snap(Offset(start.Position, start.Heading, -back, side), 10);
            place && isFree(*place) && navmesh->HasWay(*place, start.Position))
            return *place;
    // With no row left he takes the goal nearest to his place in the first row, or the start
    // itself, without a look at who stands there.
    return navmesh->NearestGoal(Offset(start.Position, start.Heading, 0, side)).value_or(start.Position);
}

} // namespace

void EnemySquad::Spawn(int count, const MechClass& mechClass, const std::vector<WeaponMount>& loadout,
                       const SpawnPoint& start, const EnemyPilotTuning& tuning, const XMFLOAT3& briefed,
                       MechNavmesh* navmesh) {
    Members.clear();
    for (int i = 0; i < std::clamp(count, 0, kMax + 1); ++i) {
        // The line grows to both sides in turn: i = 1 gives 20 m, 2 gives -20, 3 gives 40, 4 gives
        // -40.
        const float side = static_cast<float>((i + 1) / 2) * (i % 2 ? kAbreast : -kAbreast);
        // The place is looked for before Enlist adds the newcomer, so that he isn't compared with
        // himself.
        const XMFLOAT3 place = i ? FindPlace(start, side, Members, navmesh) : start.Position;
        Enlist().Setup(mechClass, loadout, place, start.Heading, tuning, briefed);
    }
}

EnemyMech& EnemySquad::Enlist() {
    const int number = static_cast<int>(Members.size()) + 1;
    const std::string name = number == 1 ? std::string("enemy") : fmt::format("enemy {}", number);
    Members.push_back(std::make_unique<Member>(Member{.Sounds = MechSoundDirector(name, false)}));
    EnemyMech& mech = Members.back()->Mech;
    mech.Id = kFirstEnemyId + number - 1;
    // The living never number -1, so the next Plan deals roles at once, and the numbering of plans
    // starts over.
    m_PlannedAlive = -1;
    m_PlanNumber = 0;
    return mech;
}

void EnemySquad::Clear(Engine::CollisionWorld& world, MechColliders& colliders) {
    // Colliders are removed by the mechs' ids, so this has to come before the members go.
    for (const auto& member : Members) {
        member->Sounds.StopAll();
        colliders.Remove(world, member->Mech.Id);
    }
    Members.clear();
}

// ---- The plan ------------------------------------------------------------------------------------------------------

void ShareContacts(const PilotSenses& senses, std::vector<SharedContact>& known) {
    for (const PilotContact& memory : senses.Memory) {
        if (!memory.Present || !memory.Alive || !memory.Known) continue;
        // Of two sightings of the same mech the shorter UnseenFor wins: 1.5 s replaces 4 s, while
        // at a tie the first one stays.
        const auto older = std::ranges::find(known, memory.Id, &SharedContact::Id);
        if (older == known.end())
            known.push_back({memory.Id, memory.LastPosition, memory.UnseenFor});
        else if (memory.UnseenFor < older->Age)
            *older = {memory.Id, memory.LastPosition, memory.UnseenFor};
    }
}

/// Who is alive on which side, and the youngest sighting of everybody that its members know of.
void EnemySquad::GatherSides() {
    m_Sides.clear();
    for (const auto& member : Members) {
        const EnemyPilot& pilot = member->Mech.Pilot;
        auto side = std::ranges::find(m_Sides, pilot.Faction, &Side::Faction);
        // The side's name is a view of this pilot's Faction string, so a Side must not outlive the
        // member it was made from.
        if (side == m_Sides.end()) side = m_Sides.insert(side, Side{pilot.Faction});
        // The fallen get an empty plan and no mates. Their side stays listed even with nobody
        // alive, and the next living member in order leads it.
        if (!member->Mech.CanFight()) {
            member->Plan = {};
            member->Mates.clear();
            continue;
        }
        side->Alive.push_back(member.get());
        ShareContacts(pilot.Senses, side->Contacts);
    }
}

/// The ones farthest round the target's side go for its flank, the others keep it busy. While its lead knows of
/// nobody, their order decides.
void EnemySquad::GiveRoles(const EnemyPilotTuning& tuning) {
    for (const Side& side : m_Sides) {
        if (side.Alive.size() == 1) side.Alive.front()->Plan.Role = SquadRole::None;
        if (side.Alive.size() < 2) continue;
        const EnemyPilot& lead = side.Alive.front()->Mech.Pilot;
        // 0 degrees is straight ahead of the target's legs, 180 right behind them. Without a
        // target everybody gets 0, and the stable sort keeps the members' order.
        const auto angle = [&](const Member* member) {
            if (!lead.Foe.Target) return 0.0f;
            const float bearing = BearingTo(lead.Foe.Target->Position, member->Mech.Controller.State().Position);
            return std::abs(Wrap180(bearing - lead.Foe.Target->LegHeading));
        };
        std::vector<Member*> order = side.Alive;
        std::ranges::stable_sort(order, std::greater{}, angle);
        const int wanted = m_Sides.size() == 1 ? tuning.SquadFlankers : lead.Tuning.SquadFlankers;
        // At least one stays to suppress: with three flankers wanted and two mechs alive, one
        // flanks.
        const int flankers = std::clamp(wanted, 0, static_cast<int>(order.size()) - 1);
        for (std::size_t k = 0; k < order.size(); ++k)
            order[k]->Plan.Role = static_cast<int>(k) < flankers ? SquadRole::Flank : SquadRole::Suppress;
    }
}

void EnemySquad::Plan(float dt, const EnemyPilotTuning& tuning) {
    GatherSides();
    int alive = 0, squads = 0, aimless = 0;
    for (const Side& side : m_Sides) {
        alive += static_cast<int>(side.Alive.size());
        if (side.Alive.size() < 2) continue;
        ++squads;
        aimless += !side.Alive.front()->Mech.Pilot.Foe.Target;
    }

    m_Timer -= dt;
    const bool forced = alive != m_PlannedAlive;
    // GiveRoles runs inside the condition below, so a due plan deals the roles anew, but the
    // number and the log move on only when the count of the living or the text of the roles has
    // changed.
    if (forced || m_Timer <= 0) {
        m_Timer = std::max(0.1f, tuning.SquadPlanSeconds);
        m_PlannedAlive = alive;
        const std::string before = RolesText();
        if (m_PlanNumber == 0 && squads > 0 && aimless == squads) {
            m_Timer = 0; // nobody knows of anybody yet: again in the next frame
        } else if (GiveRoles(tuning); forced || RolesText() != before) {
            ++m_PlanNumber;
            if (Members.size() > 1)
                LogGame("Enemy squad: plan {} ({} alive{}{}): {}", m_PlanNumber, alive,
                        m_Sides.size() > 1 ? fmt::format(", {} sides", m_Sides.size()) : "",
                        forced ? ", re-planned" : "", RolesText());
        }
    }

    // Done in each frame, whether a plan was due or not: the role is carried over and the rest
    // written anew, since mates move and the lead may change his target.
    for (const Side& side : m_Sides)
        for (Member* member : side.Alive) {
            member->Mates.clear();
            member->MatePlaces.clear();
            for (const Member* mate : side.Alive) {
                if (mate == member) continue;
                member->Mates.push_back(&mate->Mech);
                member->MatePlaces.push_back(
                    mate->Mech.Pilot.StandsOrWillStand(mate->Mech.Controller.State().Position));
            }
            member->Plan = {.Role = member->Plan.Role,
                            .MarkedTarget = side.Alive.front()->Mech.Pilot.Foe.Id,
                            .Contacts = side.Contacts,
                            .Mates = member->MatePlaces,
                            .Spacing = tuning.SquadSpacing};
        }
}

std::string EnemySquad::RolesText() const {
    // Indexed by the value of SquadRole, so the order has to match the enum.
    constexpr const char* kNames[] = {"none", "suppress", "flank"};
    std::string text;
    for (std::size_t i = 0; i < Members.size(); ++i)
        text += fmt::format("{}{} {}", i ? ", " : "", i ? fmt::format("enemy {}", i + 1) : "lead",
                            kNames[static_cast<int>(Members[i]->Plan.Role)]);
    return text;
}

/// Counted from a burst's first shot: a rapid gun would keep the turn to itself.
float EnemySquad::Member::SinceMateOpened() const {
    // Without mates it stays at 1e9, as if nobody had ever fired.
    float seconds = 1e9f;
    for (const EnemyMech* mate : Mates)
        for (const WeaponMount& mount : mate->Weapons.Mounts)
            seconds = std::min(seconds, mount.SustainedSeconds + mount.SinceShot);
    return seconds;
}

// ---- A member's frame ----------------------------------------------------------------------------------------------

void EnemySquad::Update(Member& member, const Frame& frame, const ShooterHitHandler& onHit) {
    EnemyMech& mech = member.Mech;
    // By the shots of this very frame: two who fire together would both have thought that it's their turn.
    member.Plan.SinceMateOpened = member.SinceMateOpened();
    PilotWorld world = frame.World;
    world.Directive = &member.Directive;
    world.Sensing = member.Sensing.Tuning ? &member.Sensing : nullptr;
    world.Squad = &member.Plan;

    m_Obstacles.assign(frame.Obstacles.begin(), frame.Obstacles.end());
    // His own box is left out, or he would be an obstacle to himself.
    for (const auto& other : Members)
        if (other.get() != &member) other->Mech.AppendBounds(m_Obstacles);
    ShotWorld shots = frame.Shots;
    // The weapons' handler doesn't say who fired; this one adds the shooter for the caller.
    shots.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        if (onHit) onHit(mech, hit, damage, type, weapon);
    };
    mech.Update(frame.Dt, world, frame.Colliders.Find(mech.Id), m_Obstacles, frame.HalfExtent, shots);
    member.Sounds.Update(frame.Dt, mech.Controller.State(), mech.Weapons, nullptr, &mech.Eye);
}
