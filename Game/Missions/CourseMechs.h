#pragma once

#include "Missions/UnitSpawner.h"

class Battlefield;
class Feedback;
class Opponents;
class Player;

/// Brings the enemy mechs that a course asks for. There is one enemy team at a time: a new group replaces the old one.
class CourseMechs : public UnitSpawner {
public:
    CourseMechs(Player& player, Opponents& opponents, Battlefield& battlefield)
        : m_Player(player), m_Opponents(opponents), m_Battlefield(battlefield) {}

    /// Serves the kind "enemy-mech" only.
    int SpawnGroup(const SpawnRequest& request) override;
    void ClearGroup(std::string_view group) override;
    int CountAlive(std::string_view group) const override;
    /// Its own mechs, then the map's dummies: objectives may name these too.
    void AppendTargets(std::vector<CourseTarget>& targets) const override;

    bool InMission = false; ///< Nobody tells them where the player is.

private:
    struct Entry {
        std::string Name; ///< "Squad 2"
        int Id = -1;
    };

    Player& m_Player;
    Opponents& m_Opponents;
    Battlefield& m_Battlefield;
    std::vector<Entry> m_Mechs;
};
