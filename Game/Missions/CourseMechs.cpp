/*
 * Spawns and tracks the one enemy team of a course. SpawnGroup hands the request to Opponents and
 * notes a name and an id for each mech; the other methods look the mechs up by id each time, so no
 * pointer is kept between calls.
 */
#include "Missions/CourseMechs.h"

#include "AI/Opponents.h"
#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Missions/TriggerZone.h"
#include "Player/Player.h"

int CourseMechs::SpawnGroup(const SpawnRequest& request) {
    // 0 tells the caller that nothing was brought, as for any other kind of group.
    if (!Engine::EqualsIgnoringCase(request.Kind, "enemy-mech")) return 0;
    m_Mechs.clear();
    m_Player.Claw.Drop(m_Battlefield);
    Feedback unheard; // the station has its own words
    m_Opponents.SpawnEnemy(
        {.Place = request.HasPlace ? std::optional(SpawnPoint{request.Position, request.Yaw}) : std::nullopt,
         .Count = request.Count,
         .Class = request.Class,
         .Loadout = request.Loadout,
         .Faction = request.Faction,
         .Briefed = m_Player.Mech.Controller.State().Position},
        m_Player.Mech.Roster, m_Battlefield, unheard);
    // Takes in every mech that Opponents now has, so all of them get this group's name, numbered
    // from 1: "Squad 1", "Squad 2".
    for (EnemyMech* mech : m_Opponents.Mechs()) {
        m_Mechs.push_back({fmt::format("{} {}", request.Name, m_Mechs.size() + 1), mech->Id});
        if (InMission) mech->Pilot.ResetForMission();
    }
    return static_cast<int>(m_Mechs.size());
}

void CourseMechs::ClearGroup(std::string_view group) {
    // Does nothing unless the name fits the present team, so clearing an old group can't remove
    // its successor.
    if (std::ranges::none_of(m_Mechs, [&](const Entry& entry) { return UnitMatches(entry.Name, group); })) return;
    m_Player.Claw.Drop(m_Battlefield);
    m_Opponents.Clear(m_Battlefield);
    m_Mechs.clear();
    LogGame("Course: spawn group '{}' cleared", group);
}

int CourseMechs::CountAlive(std::string_view group) const {
    return static_cast<int>(std::ranges::count_if(m_Mechs, [&](const Entry& entry) {
        // A mech that can no longer be found counts as not alive.
        const EnemyMech* mech = m_Opponents.Find(entry.Id);
        return mech && mech->CanFight() && UnitMatches(entry.Name, group);
    }));
}

void CourseMechs::AppendTargets(std::vector<CourseTarget>& targets) const {
    for (const Entry& entry : m_Mechs)
        if (const EnemyMech* mech = m_Opponents.Find(entry.Id))
            targets.push_back({entry.Name, mech->Controller.State().Position, mech->CanFight(), mech->Id});

    const std::vector<DummyPlacement>& dummies = m_Battlefield.World.Dummies;
    // A dummy's id follows from its place in the list: the third is kFirstDummyId + 2.
    for (std::size_t i = 0; i < dummies.size(); ++i)
        if (const Fighter* dummy = m_Battlefield.Find(kFirstDummyId + static_cast<int>(i)))
            targets.push_back({dummies[i].Name, dummy->Position(), !dummy->IsDestroyed(), dummy->Id});
}
