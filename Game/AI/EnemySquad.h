#pragma once

#include "AI/EnemyMech.h"
#include "World/MechColliders.h"
#include "World/MechSoundDirector.h"

/// Told of every hit that somebody's weapon lands, with the one who fired.
using ShooterHitHandler =
    std::function<void(EnemyMech& shooter, const Hit&, float damage, DamageType, const WeaponDef&)>;

/// The enemies beside the lone one, and the plan by which they all fight: who leads, who goes round the target's side,
/// and what they tell each other. Factions plan for themselves.
///
///     squad.Plan(dt, lead, tuning);
///     lead.Update(...); // with squad.LeadPlan()
///     squad.Update(dt, world, colliders, obstacles, halfExtent, shots, onHit);
class EnemySquad {
public:
    static constexpr int kMax = 7; ///< With the lone enemy eight in all.

    /// Replaces all members: a line abreast, 20 m apart, with the lone enemy in its middle.
    void Spawn(int count, const MechClass& mechClass, const std::vector<WeaponMount>& loadout,
               const DirectX::XMFLOAT3& start, float heading, const EnemyPilotTuning& tuning,
               const DirectX::XMFLOAT3& briefed, MechNavmesh* navmesh);
    void Clear(Engine::CollisionWorld& world, MechColliders& colliders);

    /// Once a frame, before anybody's update.
    void Plan(float dt, EnemyMech& lead, const EnemyPilotTuning& tuning);
    /// The obstacles are everybody's boxes but the members'. Directives and sensing may be shorter than the squad.
    void Update(float dt, const PilotWorld& world, const MechColliders& colliders, std::span<const Aabb> obstacles,
                float halfExtent, const ShotWorld& shots, const ShooterHitHandler& onHit,
                std::span<const PilotDirective> directives = {}, std::span<const PilotSensing> sensing = {});

    /// None while there is no plan.
    const SquadMemberPlan* LeadPlan() const { return m_Planned ? &m_Plans.front() : nullptr; }
    const SquadMemberPlan* PlanOf(std::size_t member) const {
        return m_Planned && member + 1 < m_Plans.size() ? &m_Plans[member + 1] : nullptr;
    }
    int PlanNumber() const { return m_PlanNumber; }
    /// "lead suppress, enemy 2 flank, enemy 3 suppress"
    std::string RolesText() const;

    std::vector<std::unique_ptr<EnemyMech>> Members; ///< Without the lone enemy.
    std::vector<std::unique_ptr<MechSoundDirector>> Sounds;
    std::vector<ShotImpact> Impacts; ///< Of the members' shots in this frame.

private:
    /// Those who fight for one faction.
    struct Side {
        std::string_view Faction;
        std::vector<std::size_t> Alive; ///< By their place: 0 is the lone enemy.
        std::vector<SharedContact> Contacts;
    };
    void GatherSides(std::span<EnemyMech* const> mechs);
    std::vector<SquadRole> GiveRoles(std::span<EnemyMech* const> mechs, const EnemyPilotTuning& tuning) const;

    float SinceMateOpened(std::size_t i) const;

    std::vector<EnemyMech*> m_Mechs; ///< As planned last, the lone enemy first.
    std::vector<Side> m_Sides;
    std::vector<std::size_t> m_SideOf;
    std::vector<SquadRole> m_Roles;
    std::vector<std::vector<DirectX::XMFLOAT3>> m_Mates;
    std::vector<SquadMemberPlan> m_Plans; ///< The lone enemy's first.
    std::vector<Aabb> m_Obstacles;
    bool m_Planned = false;
    float m_Timer = 0;
    int m_PlannedAlive = -1, m_PlanNumber = 0;
};
