/*
 * Turns held keys, mouse counts and stick positions into frames of an input system, so that checks
 * can work the game's own bindings without a device. LoadPlayingBindings readies the system, and
 * ScriptedPlayer then feeds it one state a frame, finding new key presses by comparing with the
 * frame before. PressRepairKey runs that whole path once against a round.
 */
#include "Checks/ControlFixtures.h"

#include "Mech/GameLog.h"
#include "Missions/Sortie.h"

#include "Core/Paths.h"

#include <sstream>

bool LoadPlayingBindings(Engine::InputSystem& input) {
    const std::filesystem::path file = Engine::FindAssetPath(kBindingsFile);
    const bool loaded = !file.empty() && input.LoadBindingsFile(file);
    input.SetActiveMap("Playing");
    Idle(input);
    return loaded;
}

void Idle(Engine::InputSystem& input, float seconds) {
    Engine::InputState state;
    state.FrameTime = seconds;
    input.Update(state);
}

bool HasClassicFeel(const MechState& mech) {
    const MechHandling& feel = mech.Handling;
    return feel.ThrottleStep == 0.5f && feel.ThrottleNudgeDelay == 0.35f && feel.ThrottleNudgeRate == 0.5f &&
           feel.ThrottleDeadZone == 0.15f && feel.AimPitchUp == 15 && feel.AimPitchDown == kClassicPitchDown &&
           !feel.TorsoLocked && feel.TurnScale == 1;
}

std::vector<int> ParseKeyScript(std::string_view text, std::string_view suite) {
    std::vector<int> keys;
    std::istringstream words{std::string(text)};
    for (std::string word; words >> word;) {
        if (const std::optional<int> key = Engine::ParseKeyName(word))
            keys.push_back(*key);
        else
            ErrorGame("{}: the script names an unknown key '{}'", suite, word);
    }
    return keys;
}

void ScriptedPlayer::Play(const PlayerInput& held) {
    // The names are parsed again only when the text changes, so an unknown key is logged once and
    // not on each frame it is held.
    if (m_KeyText != held.Keys) {
        m_KeyText = held.Keys;
        m_Keys = ParseKeyScript(m_KeyText, m_Suite);
    }

    Engine::InputState state;
    for (const int key : m_Keys) {
        const auto index = static_cast<std::size_t>(key);
        state.KeyDown[index] = 1;
        // W held for two frames gives 1 on the first and 0 on the second, since m_KeysBefore then
        // has it down.
        state.KeyPressed[index] = !m_KeysBefore[index];
    }
    m_KeysBefore = state.KeyDown;
    state.MouseX = held.MouseX;
    state.MouseY = held.MouseY;
    state.Pad.Connected = true;
    state.Pad.Buttons = held.PadButtons;
    state.Pad.Axes = {held.LeftX, held.LeftY, held.RightX, held.RightY};
    state.UsingPad = held.PadButtons != 0 || held.LeftX != 0 || held.LeftY != 0 || held.RightX != 0 || held.RightY != 0;
    state.FrameTime = kPlayStep;
    m_Input.Update(state);
}

std::string Join(const std::vector<std::string>& texts, std::string_view separator) {
    return fmt::format("{}", fmt::join(texts, separator));
}

void PressRepairKey(Sortie& round) {
    Engine::InputSystem input;
    LoadPlayingBindings(input);
    ScriptedPlayer hands(input, "Range");
    hands.Play({.Keys = "F7"});
    Feedback out;
    // The round has to update while the player lives: its destructor idles the input, and F7 would
    // no longer be held.
    round.UpdateProvingGround({.Dt = kPlayStep, .Input = input, .Out = out});
}
