#include "AI/EnemySquad.h"

#include "AI/PilotMath.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kAbreast = 20; ///< Metres between mechs that start side by side, and between two rows.

/// Beside the start, or in a row behind it where a hill or a house stands in the first one.
XMFLOAT3 FindPlace(const XMFLOAT3& start, float heading, float side, std::span<const std::unique_ptr<EnemyMech>> others,
                   MechNavmesh* navmesh) {
    if (!navmesh) return Offset(start, heading, 0, side);
    const auto isFree = [&](const XMFLOAT3& place) {
        return GroundDistance(place, start) > kAbreast / 2 && std::ranges::none_of(others, [&](const auto& other) {
                   return GroundDistance(place, other->Start) < kAbreast / 2;
               });
    };
    for (float back = 0; back < 8 * kAbreast; back += kAbreast)
        if (const auto place = navmesh->Snap(Offset(start, heading, -back, side), 10);
            place && isFree(*place) && navmesh->HasWay(*place, start))
            return *place;
    return navmesh->NearestGoal(Offset(start, heading, 0, side)).value_or(start);
}

} // namespace

void EnemySquad::Spawn(int count, const MechClass& mechClass, const std::vector<WeaponMount>& loadout,
                       const XMFLOAT3& start, float heading, const EnemyPilotTuning& tuning, const XMFLOAT3& briefed,
                       MechNavmesh* navmesh) {
    Members.clear();
    Sounds.clear();
    m_Plans.clear();
    m_Roles.clear();
    m_Planned = false;
    m_PlannedAlive = -1;
    m_PlanNumber = 0;
    for (int t = 0; t < std::clamp(count, 0, kMax); ++t) {
        const float side = static_cast<float>(t / 2 + 1) * (t % 2 ? -kAbreast : kAbreast);
        const XMFLOAT3 place = FindPlace(start, heading, side, Members, navmesh);
        EnemyMech& member = *Members.emplace_back(std::make_unique<EnemyMech>());
        member.Id = kFirstEnemyId + 1 + t;
        member.Setup(mechClass, loadout, place, heading, tuning, briefed);
        Sounds.push_back(std::make_unique<MechSoundDirector>(fmt::format("enemy {}", t + 2), false));
    }
}

void EnemySquad::Clear(Engine::CollisionWorld& world, MechColliders& colliders) {
    for (auto& sound : Sounds) sound->StopAll();
    for (auto& member : Members) colliders.Remove(world, member->Id);
    Members.clear();
    Sounds.clear();
    Impacts.clear();
    m_Plans.clear();
    m_Roles.clear();
    m_Planned = false;
}

// ---- The plan ------------------------------------------------------------------------------------------------------

/// Who is alive on which side, and the youngest sighting of everybody that its members know of.
void EnemySquad::GatherSides(std::span<EnemyMech* const> mechs) {
    m_Sides.clear();
    m_SideOf.resize(mechs.size());
    for (std::size_t i = 0; i < mechs.size(); ++i) {
        const EnemyPilot& pilot = mechs[i]->Pilot;
        auto side = std::ranges::find(m_Sides, pilot.Faction, &Side::Faction);
        if (side == m_Sides.end()) side = m_Sides.insert(side, Side{pilot.Faction});
        m_SideOf[i] = static_cast<std::size_t>(side - m_Sides.begin());
        if (!mechs[i]->CanFight()) continue;
        side->Alive.push_back(i);
        for (const PilotContact& memory : pilot.Senses.Memory) {
            if (!memory.Present || !memory.Alive || !memory.Known) continue;
            const auto known = std::ranges::find(side->Contacts, memory.Id, &SharedContact::Id);
            if (known == side->Contacts.end())
                side->Contacts.push_back({memory.Id, memory.LastPosition, memory.UnseenFor});
            else if (memory.UnseenFor < known->Age)
                *known = {memory.Id, memory.LastPosition, memory.UnseenFor};
        }
    }
}

/// The ones farthest round the target's side go for its flank, the others keep it busy. A side whose lead knows of
/// nobody keeps the roles that it has.
std::vector<SquadRole> EnemySquad::GiveRoles(std::span<EnemyMech* const> mechs, const EnemyPilotTuning& tuning) const {
    std::vector<SquadRole> roles(mechs.size(), SquadRole::None);
    for (const Side& side : m_Sides) {
        if (side.Alive.size() < 2) continue;
        const EnemyPilot& lead = mechs[side.Alive.front()]->Pilot;
        if (!lead.Foe.Target) {
            for (const std::size_t i : side.Alive)
                if (i < m_Roles.size()) roles[i] = m_Roles[i];
            continue;
        }
        const auto angle = [&](std::size_t i) {
            const float bearing = BearingTo(lead.Foe.Target->Position, mechs[i]->Controller.State().Position);
            return std::abs(Wrap180(bearing - lead.Foe.Target->LegHeading));
        };
        std::vector<std::size_t> order = side.Alive;
        std::ranges::stable_sort(order, std::greater{}, angle);
        const int wanted = m_Sides.size() == 1 ? tuning.SquadFlankers : lead.Tuning.SquadFlankers;
        const int flankers = std::clamp(wanted, 0, static_cast<int>(order.size()) - 1);
        for (std::size_t k = 0; k < order.size(); ++k)
            roles[order[k]] = static_cast<int>(k) < flankers ? SquadRole::Flank : SquadRole::Suppress;
    }
    return roles;
}

/// Counted from a burst's first shot: a rapid gun would keep the turn to itself.
float EnemySquad::SinceMateOpened(std::size_t i) const {
    float seconds = 1e9f;
    for (const std::size_t mate : m_Sides[m_SideOf[i]].Alive)
        if (mate != i)
            for (const WeaponMount& mount : m_Mechs[mate]->Weapons.Mounts)
                seconds = std::min(seconds, mount.SustainedSeconds + mount.SinceShot);
    return seconds;
}

void EnemySquad::Plan(float dt, EnemyMech& lead, const EnemyPilotTuning& tuning) {
    m_Mechs.assign(1, &lead);
    for (const auto& member : Members) m_Mechs.push_back(member.get());
    const std::span<EnemyMech* const> mechs = m_Mechs;
    GatherSides(mechs);
    int alive = 0;
    for (const Side& side : m_Sides) alive += static_cast<int>(side.Alive.size());

    m_Timer -= dt;
    const bool forced = alive != m_PlannedAlive || !m_Planned;
    if (forced || m_Timer <= 0) {
        m_Timer = std::max(0.1f, tuning.SquadPlanSeconds);
        int squads = 0, aimless = 0;
        for (const Side& side : m_Sides) {
            if (side.Alive.size() < 2) continue;
            ++squads;
            aimless += !mechs[side.Alive.front()]->Pilot.Foe.Target;
        }
        if (m_PlanNumber == 0 && squads > 0 && aimless == squads) {
            // Nobody knows of anybody yet: again in the next frame.
            m_Timer = 0;
            m_Roles.assign(mechs.size(), SquadRole::None);
        } else if (std::vector<SquadRole> roles = GiveRoles(mechs, tuning); forced || roles != m_Roles) {
            m_Roles = std::move(roles);
            ++m_PlanNumber;
            if (!Members.empty())
                LogGame("Enemy squad: plan {} ({} alive{}{}): {}", m_PlanNumber, alive,
                        m_Sides.size() > 1 ? fmt::format(", {} sides", m_Sides.size()) : "",
                        forced ? ", re-planned" : "", RolesText());
        }
        m_PlannedAlive = alive;
    }

    m_Plans.resize(mechs.size());
    m_Mates.resize(mechs.size());
    m_Roles.resize(mechs.size(), SquadRole::None);
    for (std::size_t i = 0; i < mechs.size(); ++i) {
        const Side& side = m_Sides[m_SideOf[i]];
        m_Mates[i].clear();
        for (const std::size_t mate : side.Alive)
            if (mate != i)
                m_Mates[i].push_back(mechs[mate]->Pilot.StandsOrWillStand(mechs[mate]->Controller.State().Position));
        const int marked = side.Alive.empty() ? -1 : mechs[side.Alive.front()]->Pilot.Foe.Id;
        m_Plans[i] = {.Role = m_Roles[i],
                      .MarkedTarget = marked,
                      .Contacts = side.Contacts,
                      .Mates = m_Mates[i],
                      .Spacing = tuning.SquadSpacing};
        m_Plans[i].SinceMateOpened = SinceMateOpened(i);
    }
    m_Planned = true;
}

std::string EnemySquad::RolesText() const {
    constexpr const char* kNames[] = {"none", "suppress", "flank"};
    std::string text;
    for (std::size_t i = 0; i < m_Roles.size(); ++i)
        text += fmt::format("{}{} {}", i ? ", " : "", i ? fmt::format("enemy {}", i + 1) : "lead",
                            kNames[static_cast<int>(m_Roles[i])]);
    return text;
}

// ---- Everybody's frame ---------------------------------------------------------------------------------------------

void EnemySquad::Update(float dt, const PilotWorld& world, const MechColliders& colliders,
                        std::span<const Aabb> obstacles, float halfExtent, const ShotWorld& shots,
                        const ShooterHitHandler& onHit, std::span<const PilotDirective> directives,
                        std::span<const PilotSensing> sensing) {
    Impacts.clear();
    for (std::size_t i = 0; i < Members.size(); ++i) {
        EnemyMech& member = *Members[i];
        PilotWorld own = world;
        own.Directive = i < directives.size() ? &directives[i] : nullptr;
        own.Sensing = i < sensing.size() ? &sensing[i] : nullptr;
        // By the shots of this very frame: two who fire together would both have thought that it's their turn.
        if (i + 1 < m_Plans.size()) m_Plans[i + 1].SinceMateOpened = SinceMateOpened(i + 1);
        own.Squad = PlanOf(i);
        m_Obstacles.assign(obstacles.begin(), obstacles.end());
        for (const auto& other : Members)
            if (other.get() != &member) other->AppendBounds(m_Obstacles);
        ShotWorld ownShots = shots;
        ownShots.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            if (onHit) onHit(member, hit, damage, type, weapon);
        };
        member.Update(dt, own, colliders.Find(member.Id), m_Obstacles, halfExtent, ownShots);
        if (i < Sounds.size()) Sounds[i]->Update(dt, member.Controller.State(), member.Weapons, nullptr, &member.Eye);
        Impacts.insert(Impacts.end(), member.Weapons.Impacts.begin(), member.Weapons.Impacts.end());
    }
}
