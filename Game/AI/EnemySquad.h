#pragma once

#include "AI/EnemyMech.h"
#include "World/MechColliders.h"
#include "World/MechSoundDirector.h"

/// Told of every hit that somebody's weapon lands, with the one who fired.
using ShooterHitHandler =
    std::function<void(EnemyMech& shooter, const Hit&, float damage, DamageType, const WeaponDef&)>;

/// Adds what one pilot knows to what all of his squad do: the youngest sighting of everybody.
void ShareContacts(const PilotSenses& senses, std::vector<SharedContact>& known);

/// The enemies on the battlefield, and the plan by which they fight: who leads, who goes round the target's side, and
/// what they tell each other. Factions plan for themselves.
///
///     squad.Spawn(3, mechClass, mounts, place, tuning, briefed, &navmesh);
///     squad.Plan(dt, tuning);
///     for (const auto& member : squad.Members) squad.Update(*member, frame, onHit);
class EnemySquad {
public:
    static constexpr int kMax = 7; ///< Beside the first.

    struct Member {
        /// Seconds since a mate opened fire.
        float SinceMateOpened() const;

        EnemyMech Mech;
        MechSoundDirector Sounds;
        PilotDirective Directive; ///< Of the mission: where he goes while he knows of nobody.
        PilotSensing Sensing;     ///< Without a tuning he sees with his eyes alone.
        SquadMemberPlan Plan;
        std::vector<const EnemyMech*> Mates; ///< Who fight beside him, and where they stand or will stand.
        std::vector<DirectX::XMFLOAT3> MatePlaces;
    };

    /// What the game tells each member in a frame.
    struct Frame {
        float Dt = 0;
        PilotWorld World; ///< But for what is his own: the directive, the sensing and the plan.
        const MechColliders& Colliders;
        std::span<const Aabb> Obstacles; ///< Everybody's boxes but the members'.
        float HalfExtent = 0;
        ShotWorld Shots;
    };

    /// Replaces all members: a line abreast, 20 m apart, with the first in its middle.
    void Spawn(int count, const MechClass& mechClass, const std::vector<WeaponMount>& loadout, const SpawnPoint& start,
               const EnemyPilotTuning& tuning, const DirectX::XMFLOAT3& briefed, MechNavmesh* navmesh);
    /// Somebody new, who has yet to be set up.
    EnemyMech& Enlist();
    void Clear(Engine::CollisionWorld& world, MechColliders& colliders);

    /// Once a frame, before anybody's update.
    void Plan(float dt, const EnemyPilotTuning& tuning);
    void Update(Member& member, const Frame& frame, const ShooterHitHandler& onHit);

    int PlanNumber() const { return m_PlanNumber; }
    /// "lead suppress, enemy 2 flank, enemy 3 suppress"
    std::string RolesText() const;

    std::vector<std::unique_ptr<Member>> Members;

private:
    /// Those who fight for one faction.
    struct Side {
        std::string_view Faction;
        std::vector<Member*> Alive; ///< The first leads.
        std::vector<SharedContact> Contacts;
    };
    void GatherSides();
    void GiveRoles(const EnemyPilotTuning& tuning);

    std::vector<Side> m_Sides;
    std::vector<Aabb> m_Obstacles;
    float m_Timer = 0;
    int m_PlannedAlive = -1, m_PlanNumber = 0;
};
