#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Input/InputSystem.h"

#include <string>
#include <string_view>
#include <vector>

class Sortie;

// What the checks of the controls share: the game's bindings, and a player who works them.

/// Seconds of a frame of scripted play.
inline constexpr float kPlayStep = 1 / 60.0f;
inline constexpr const char* kBindingsFile = "Input/Tarvek.json";

/// Reads the game's bindings file and makes its piloting maps active. Gives false when the file is missing or unsound.
bool LoadPlayingBindings(Engine::InputSystem& input);
/// An update in which nothing is held; maps that were activated become live.
void Idle(Engine::InputSystem& input, float seconds = kPlayStep);

/// Whether a mech answers its pilot as the Classic controls' approved numbers have it.
bool HasClassicFeel(const MechState& mech);
inline constexpr float kClassicPitchDown = 20;

/// The pads' buttons as PlayerInput holds them.
constexpr std::uint32_t PadBit(Engine::PadButton button) {
    return 1u << button;
}

/// What a player holds for a while.
struct PlayerInput {
    const char* Keys = "";        ///< Their names with blanks between them: "W D Shift".
    float MouseX = 0, MouseY = 0; ///< Counts a frame.
    float LeftX = 0, LeftY = 0, RightX = 0, RightY = 0;
    std::uint32_t PadButtons = 0;
};

/// Works an input system frame by frame. A key that stays held from one frame to the next is pressed only once; at the
/// end of the player's life everything is let go.
class ScriptedPlayer {
public:
    /// The suite's word begins the errors about unknown keys.
    ScriptedPlayer(Engine::InputSystem& input, std::string_view suite) : m_Input(input), m_Suite(suite) {}
    ~ScriptedPlayer() { Idle(m_Input); }
    ScriptedPlayer(const ScriptedPlayer&) = delete;

    void Play(const PlayerInput& held);
    Engine::InputSystem& Input() { return m_Input; }

private:
    Engine::InputSystem& m_Input;
    std::string_view m_Suite;
    std::string m_KeyText;
    std::vector<int> m_Keys; ///< Of the text.
    std::array<std::uint8_t, 256> m_KeysBefore{};
};

/// The player presses F7 on the proving ground.
void PressRepairKey(Sortie& round);

/// The key codes of a script's names; unknown ones are logged and left out.
std::vector<int> ParseKeyScript(std::string_view text, std::string_view suite);

/// Texts with a separator between them.
std::string Join(const std::vector<std::string>& texts, std::string_view separator);
