#pragma once

#include "Controls/UnlockCode.h"
#include "Menus/AttractDemo.h"
#include "Menus/BootCards.h"
#include "Menus/BootSequence.h"
#include "Scene/Camera.h"

#include <cstdint>
#include <optional>

namespace Engine {
class InputDevices;
}
class Battlefield;
struct MechState;
class Player;
struct GameOptions;

/// What the lobby asks of the game in a frame.
struct LobbyEvents {
    bool ClassicUnlocked = false;
    bool ResetScene = false; ///< A whole mech on a fresh range.
    int Enemies = 0;         ///< In that scene: the demo needs somebody to fight.
    bool OpenMenu = false;
    bool ShowsScene = false; ///< The world moves behind what is shown.
    bool RunDone = false;    ///< An unattended run has seen everything.
};

/// From the first card to the first step: the boot's screens, the scene behind title and menus, and the demo.
class Lobby {
public:
    explicit Lobby(const GameOptions& options) : m_Options(options) {}

    void StartBoot(BootStage first);
    LobbyEvents Update(float dt, const Engine::InputDevices& devices);
    /// The main menu, after a game.
    void ReturnToMenu();
    void ReturnToTitle();
    /// Leaves for the game.
    void Finish();
    void Draw(Engine::UI::PaintContext& context, bool usingPad) { m_Cards.Draw(context, Boot, usingPad); }

    /// The mech behind the title looks about while the camera circles it.
    MechInput MakeTitleInput(float dt) const;
    void PlaceCamera(const MechState& mech);

    // ---- The demo, in steps of kDemoStep ----

    static constexpr float kDemoStep = 1.0f / 60;
    bool IsInDemo() const { return Boot.Stage == BootStage::Attract; }
    /// How many steps fit into the frame. What a slow frame misses is dropped.
    int TakeDemoSteps(float dt);
    /// Works the player's mech by the script.
    MechInput PlayDemo(Player& player, const Battlefield& battlefield);
    /// After the step: takes the picture from the script's camera, or from the one that follows the mech. True on a
    /// cut.
    bool ShootDemo(const Player& player, const Battlefield& battlefield, const Engine::Camera& chase);
    AttractDemoDriver Demo;
    AttractShot Shot; ///< Of the demo, as last taken.

    bool IsPlaying() const { return Boot.IsPlaying(); }

    BootSequence Boot;
    UnlockCodeDetector UnlockCode;
    Engine::Camera Camera;
    float Clock = 0;              ///< Seconds since the first card.
    float ClosingSeconds = 0.25f; ///< Of the title, at the end of an unattended run.
    bool Unattended = false;      ///< Nobody is at the keys.

private:
    BootEvents Enter(BootStage first);
    bool ReadKey(const Engine::InputDevices& devices);
    void HandleEvents(const BootEvents& events, LobbyEvents& out);
    bool EndUnattendedLoop();
    void PlayTitleMusic();

    const GameOptions& m_Options;
    BootCards m_Cards;
    std::optional<BootEvents> m_Pending; ///< Of the start, for the first frame.
    bool m_TitleMusic = false;
    bool m_SceneReady = false; ///< Nothing has happened to the scene since it was reset.
    float m_TitleClock = 0;
    float m_DemoTime = 0;      ///< Not yet played.
    float m_EndCountdown = -1; ///< -1: not counting.
    std::uint32_t m_PreviousPadButtons = 0;
};
