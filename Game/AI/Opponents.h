#pragma once

#include "AI/EnemyMarkers.h"
#include "AI/EnemySquad.h"
#include "AI/Sides.h"
#include "World/Battlefield.h"

/// Who was destroyed by the player's side, for the score of a mission.
struct KillReport {
    std::string Faction;
    int Alert = 0; ///< See AlertOf.
    bool PilotKilled = false;
    bool Hostile = true;
    int KillerId = 0;
};

struct GameSettings;

/// An AlertLevel: whether a pilot knows of an enemy, or fights one. It needn't be the player.
int AlertOf(const EnemyPilot& pilot);

/// What the enemies' thinking costs, told in the log every few seconds.
struct ThinkingCost {
    void Count(float dt, double milliseconds, const EnemyMech& lead);

    double TotalMs = 0, PilotMs = 0, WorstMs = 0;
    int Frames = 0;
    float Clock = 0;
};

/// The enemy mechs on the battlefield.
///
///     opponents.SpawnEnemy({}, roster, battlefield, out);
///     opponents.Enter(battlefield);            // at the start of each step
///     opponents.Update(step, battlefield);
class Opponents : public HitTaker {
public:
    /// Those who are asked for without a loadout take the player's variant, if their class has it.
    Opponents(const GameOptions& options, Sides& sides, const std::string& loadoutVariant);
    Opponents(const Opponents&) = delete; // the sides call it

    /// Where and as what enemies appear. Everything left out is the map's, the command line's or the default.
    struct SpawnRequest {
        std::optional<SpawnPoint> Place;
        int Count = 0;
        std::string Class, Loadout, Faction;
        std::optional<DirectX::XMFLOAT3> Briefed; ///< Where they are told that the player is.
    };
    void SpawnEnemy(const SpawnRequest& request, std::span<const MechClass> roster, Battlefield& battlefield,
                    Feedback& out);
    /// Those whom the command line or the map wants from the start.
    void Arrive(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out);
    /// Brings the enemy, or sends him away.
    void Toggle(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out);
    bool HasEnemyMarkers(const Battlefield& battlefield) const;
    /// The mechs of every faction before the player's start, for a look at their paint. Returns who stands there.
    std::string FactionLineup(std::span<const MechClass> roster, Battlefield& battlefield);
    void Clear(Battlefield& battlefield);
    /// Whole and at their starts again. They are told where the player is.
    void Rebuild(const DirectX::XMFLOAT3& briefed, Battlefield& battlefield);
    /// After the map changed: fresh enemies if there were any, or if the map brings its own.
    void Reset(std::span<const MechClass> roster, Battlefield& battlefield, Feedback& out);
    /// Reads how pilots fly.
    void LoadTuning(const GameSettings& settings);
    /// Takes the player's difficulty for everybody at once, where the command line leaves it to him.
    void TakeDifficulty(const GameSettings& settings);

    void Enter(Battlefield& battlefield);
    void Update(const GameStep& step, Battlefield& battlefield);
    /// Everybody hears what the others did in this step.
    void EmitCombatNoises(const Battlefield& battlefield);
    DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) override;
    void AppendDraws(Engine::SceneView& view) const;

    std::vector<EnemyMech*> Mechs();
    EnemyMech* Find(int id);
    bool IsActive() const { return !Squad.Members.empty(); }
    /// The first of them, while there are any.
    EnemyMech& Lead() { return Squad.Members.front()->Mech; }
    /// Which sounds the first of them made so far.
    std::string SoundSummary() const;
    /// They fall silent until the next step.
    void StopSounds();

    EnemySquad Squad;
    EnemyPilotTuning Tuning;       ///< Before any doctrine.
    std::vector<KillReport> Kills; ///< Until the mission takes them.
    int SideHits = 0;              ///< Taken from other factions than the player's.

private:
    void Prepare(EnemyMech& mech, const std::string& faction, const MechClass& mechClass, std::string_view loadout,
                 const SpawnPoint& place, const DirectX::XMFLOAT3& briefed);
    void SpawnFromMarkers(std::span<const EnemyMarker> markers, std::span<const MechClass> roster,
                          Battlefield& battlefield, Feedback& out);
    std::string LabelOf(const EnemyMech& mech) const;
    void ListFighters(const Battlefield& battlefield);
    void UpdateClaw(const GameStep& step, EnemySquad::Member& member, Battlefield& battlefield,
                    const ShooterHitHandler& onHit);
    void DropAll(Battlefield& battlefield);
    void ReportHit(EnemyMech& target, const IncomingHit& hit, const DamageResult& result, bool wasAlive, Feedback& out);
    int HearAlarm(const Sides::Alarm& alarm);

    const GameOptions& m_Options;
    Sides& m_Sides;
    const std::string& m_LoadoutVariant;
    std::vector<WorldMech> m_World;
    std::vector<Aabb> m_Obstacles;
    PilotState m_LoggedState = PilotState::Hold;
    ThinkingCost m_Cost;
};
