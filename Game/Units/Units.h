#pragma once

#include "Units/UnitManager.h"
#include "Units/WreckFires.h"
#include "World/Fighter.h"

namespace Engine {
struct SceneView;
}
class Battlefield;
class Sides;
struct EnemyPilotTuning;
struct GameOptions;
struct GameStep;

/// What a mission's score calls those who weren't enemies. They bring nothing.
inline constexpr std::string_view kNeutralKill = "Neutral destroyed (no score)";

/// A kill that counts for a mission's score.
struct ScoredKill {
    std::string Name; ///< "Tanks destroyed"
    int Points = 0;
};

/// The ground units on the battlefield: what they see of it, whom they hit, and what becomes of those that are hit.
///
///     units.SpawnFromMap(battlefield); // after a map was loaded
///     units.Enter(battlefield);        // every step, as every room
///     units.UpdateUnits(step, pilots, battlefield);
class Units : public HitTaker {
public:
    Units(const GameOptions& options, Sides& sides) : m_Options(options), m_Sides(sides) {}

    /// Replaces all units by those that the map marks. They take the sides of the moment.
    void SpawnFromMap(const Battlefield& battlefield);
    /// Adds two of every faction, behind its mechs, for a look at their paint.
    void LineUp(const Battlefield& battlefield);
    /// Takes over the sides of a new fight.
    void ApplySides();
    void Enter(Battlefield& battlefield);
    /// Crews see as quickly as pilots do.
    void UpdateUnits(const GameStep& step, const EnemyPilotTuning& pilots, Battlefield& battlefield);
    DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) override;
    void AppendDraws(Engine::SceneView& view) const;

    /// "TANK 1"; "UNIT 307" when there is none of that id.
    std::string UnitLabel(int id) const;

    UnitManager Manager;
    std::vector<ScoredKill> Kills; ///< By the player's side, until the mission takes them.

private:
    void ListContacts(const Battlefield& battlefield);
    void Act(const GameStep& step, const EnemyPilotTuning& pilots, Battlefield& battlefield);
    void PassOnHit(const GameStep& step, const Battlefield& battlefield, const IncomingHit& hit) const;
    void ScoreHit(const GroundUnit& unit, const IncomingHit& hit, Feedback& out);
    void ReportHit(const GroundUnit& unit, const IncomingHit& hit, const DamageResult& result, Feedback& out) const;

    const GameOptions& m_Options;
    Sides& m_Sides;
    std::vector<UnitContact> m_Contacts;
    WreckFires m_Fires;
    float m_LogTimer = 0;
};
