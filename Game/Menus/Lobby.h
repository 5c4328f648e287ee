#pragma once

#include "Controls/UnlockCode.h"
#include "Menus/BootCards.h"
#include "Menus/BootSequence.h"
#include "Scene/Camera.h"

#include <cstdint>
#include <optional>

namespace Engine {
class InputDevices;
}
class MechController;
struct GameOptions;
struct MechInput;

/// What the front end asks of the game in a frame.
struct LobbyEvents {
    bool ClassicUnlocked = false;
    bool ResetScene = false; ///< The title begins: a whole mech on a fresh range.
    bool EnterGame = false;
    bool ShowsScene = false; ///< The world moves behind what is shown.
    bool RunDone = false;    ///< An unattended run has seen everything.
};

/// From the first card to the first step: the boot's screens and the scene behind the title.
class Lobby {
public:
    explicit Lobby(const GameOptions& options) : m_Options(options) {}

    void StartBoot(BootStage first, bool unattended);
    LobbyEvents Update(float dt, const Engine::InputDevices& devices);
    /// Leaves the front end for the game.
    void Finish();
    void Draw(Engine::UI::Context& context, bool usingPad) { m_Cards.Draw(context, Boot, usingPad); }

    /// The mech behind the title looks about while the camera circles it.
    MechInput MakeTitleInput(float dt) const;
    void PlaceCamera(const MechController& mech);

    bool IsPlaying() const { return Boot.IsPlaying(); }

    BootSequence Boot;
    UnlockCodeDetector UnlockCode;
    Engine::Camera Camera;
    float Clock = 0; ///< Seconds since the first card.

private:
    bool ReadKey(const Engine::InputDevices& devices);
    void HandleEvents(const BootEvents& events, LobbyEvents& out);
    bool EndUnattendedLoop();
    void PlayTitleMusic();

    const GameOptions& m_Options;
    BootCards m_Cards;
    std::optional<BootEvents> m_Pending; ///< Of the start, for the first frame.
    bool m_Unattended = false;
    bool m_TitleMusic = false;
    float m_TitleClock = 0;
    float m_EndCountdown = -1; ///< -1: not counting.
    std::uint32_t m_PreviousPadButtons = 0;
};
