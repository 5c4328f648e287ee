#pragma once

#include "App/PlayMouse.h"
#include "Menus/Lobby.h"
#include "Missions/Sortie.h"
#include "Recordings/Recordings.h"
#include "Screens/MissionBriefing.h"
#include "Screens/PilotSeat.h"
#include "Units/BlindSpotTank.h"

#include <functional>

/// Whatever moves before the player's eyes: his game, the scenes behind title and menus, the demo, and the films. It
/// plays their steps; what comes when, the application decides.
///
///     Feedback feedback;
///     const GameStep step = stage.BeginStep(dt, feedback);
///     stage.Step(step, drive);
///     stage.PassOn(feedback);
class GameStage {
public:
    GameStage(const GameOptions& options, GameSettings& settings, Engine::InputSystem& input,
              Engine::InputDevices& devices);
    ~GameStage();

    bool IsPlaying() const { return Lobby.IsPlaying(); }
    bool IsScripted() const { return m_Options.IsScripted(m_Film == FilmKind::GameClip); }
    bool IsShowcase() const { return m_Film == FilmKind::Showcase; }

    // ---- Steps ----

    GameStep BeginStep(float dt, Feedback& feedback);
    /// What the player's hands ask of his mech.
    MechInput ReadDrive(const GameStep& step);
    void Step(const GameStep& step, const MechInput& drive);
    /// After the step: hands, feet and hatch.
    void Work(const GameStep& step, const MechInput& drive);
    /// Then the view, and what is looked at.
    void UpdateView(const GameStep& step, Engine::GraphicsPreset preset);
    /// Ears, dust and weather go where the picture is taken from.
    void FollowCamera(float dt, const Engine::Camera& camera, bool cut);
    /// What the rooms had to say goes to screen, pad and view, and is forgotten.
    void PassOn(Feedback& feedback);
    /// Logs what the program itself tells the player, and shows it on the status line.
    void ShowStatus(std::string text);

    // ---- Scenes ----

    /// Once, with the player in his mech on the first map.
    void Prepare();
    /// A scripted run starts with something to see.
    void TakeOpeningPose();
    /// Everybody at the start of the map.
    void Start();
    void SpawnEnemy(const Opponents::SpawnRequest& request);
    /// A fresh scene that plays itself, with so many enemies.
    void Reset(int enemies);
    void PlayTitle(float dt);
    void PlayDemo(int steps);
    /// A frame of the films that show each way to drive; an outcome when the last is done.
    std::optional<FilmOutcome> PlayShowcase(Showcase& showcase, Engine::UI::PaintContext& context);

    /// Lays the instruments over the picture; for the demo with its black bars and the films, too.
    std::function<void(const GameStep&, float bars)> DrawHud;

    // The lowest first: each may know those before it.
    ::Sortie Sortie;
    PilotSeat Seat;
    MissionBriefing Briefing;
    ::Lobby Lobby;

    PlayMouse Mouse;
    float Clock = 0;    ///< Seconds played: it stands still with the game, and so does everybody's breath.
    float DayClock = 0; ///< Seconds by which the sun has moved on since the start.
    bool CameraCut = false;

private:
    void AimAtDuel();
    void SetScene(Feedback& feedback);

    const GameOptions& m_Options;
    Engine::InputSystem& m_Input;
    Engine::InputDevices& m_Devices;
    const FilmKind m_Film;
    BlindSpotTank m_BlindSpotTank;
};
