#pragma once

#include "AI/Opponents.h"
#include "AI/Wingmen.h"
#include "Missions/CoursePilot.h"
#include "Missions/CourseRun.h"
#include "Missions/MechWrecks.h"
#include "Missions/MissionRun.h"
#include "Player/Player.h"
#include "Range/TargetRange.h"
#include "Units/Units.h"
#include "World/Battlefield.h"

#include <functional>

/// Where the player looks from.
struct PlayerEyes {
    DirectX::XMFLOAT3 Place;
    bool InCockpit = false;
};

/// The game in play: everybody on the battlefield, and the course and the mission that they are in. It needs neither
/// window nor sound, so that the application plays it with the player's hands, and a test with a script.
///
///     sortie.Prepare(feedback);
///     // each step
///     const MechInput drive = sortie.ReadDrive(step);
///     sortie.Step(step, drive, eyes);
///     sortie.FollowView(step.Dt, camera, look);
class Sortie {
public:
    Sortie(const GameOptions& options, GameSettings& settings);
    Sortie(const Sortie&) = delete; // the rooms know each other

    /// Once, with the player in his mech on the first map: arms everybody and brings those who wait there.
    void Prepare(Feedback& out);
    void LoadMap(std::string_view name);
    /// Who fights whom from now on: a mission's sides, or the usual ones. The player's mech starts up in his side's
    /// way.
    void TakeSides(const std::optional<MissionSides>& sides);
    /// A whole mech at the map's start, among fresh dummies and enemies, with the map's course and mission.
    void Start(Feedback& out);
    void StartCourse(Feedback& out);
    void SpawnEnemy(const Opponents::SpawnRequest& request, Feedback& out);
    /// Brings the enemy, or sends him away.
    void ToggleEnemy(Feedback& out);
    bool IsOnCourse() const;
    /// Outside the campaign, whose missions bring their mech and their enemies, the player has any as he likes.
    bool IsFreePlay() const { return Mission.StoryMission.empty(); }
    /// What is lost if the game ends now: "mission", "course" or nothing.
    std::string_view Unfinished() const;
    /// Everybody enters the battlefield's list.
    void GatherFighters();

    // ---- A step of play ----

    /// What the player's hands ask of everybody, and of his mech. A look about takes its share of the sticks first.
    MechInput ReadDrive(const GameStep& step, const std::function<void(MechInput&)>& lookAbout = {});
    /// Everybody moves and fights. Title, demo and films bring a drive of their own.
    void Step(const GameStep& step, const MechInput& drive, const PlayerEyes& eyes);
    /// Then loose things, dust and weather, about the place that the picture is taken from.
    void FollowView(float dt, const DirectX::XMFLOAT3& camera, const DirectX::XMFLOAT3& look);
    /// The keys of the proving ground.
    void UpdateProvingGround(const GameStep& step);

    /// Everybody and everything falls silent, for a game that stands still. The next step is heard again.
    void StopSounds();
    /// Everybody and everything, the player's own mech only when it is seen.
    void AppendDraws(Engine::SceneView& view, bool seesPlayer) const;

    // The lowest first: each may know those before it.
    Battlefield Field;
    MechWrecks Wrecks;
    Player You;
    ::Sides Sides;
    Opponents Enemies;
    ::Wingmen Wingmen;
    ::Units Units;
    TargetRange Range;
    CourseRun Course;
    MissionRun Mission;
    ::CoursePilot CoursePilot;

private:
    /// A mech of every faction and its units, for a look at their paint.
    void LineUpFactions(Feedback& out);
    void Move(const GameStep& step, const MechInput& drive);
    void UpdateMission(const GameStep& step);
    void Fight(const GameStep& step, const DirectX::XMFLOAT3& camera);
    void RepairEverybody(Feedback& out);

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
};
