#pragma once

#include "Controls/ControlProfile.h"
#include "Controls/PadLayer.h"
#include "World/GameStep.h"

#include <string_view>

class KyrellControlModel;
class PlayerMech;
struct GameOptions;
struct GameSettings;

/// From the player's keys to the mech's drive: the control profile in use, its model, and the options that bend them.
/// In unattended runs the command line holds the sticks.
class PlayerControls {
public:
    PlayerControls(const GameOptions& options, const GameSettings& settings)
        : m_Options(options), m_Settings(settings) {}

    /// Reads the profiles.
    void Load();
    /// The profile that the command line or the settings name, else the default one.
    int ChooseProfile() const;
    /// Makes a profile current; its keys go to the input system. False when it can't be.
    bool Apply(int index, Engine::InputSystem& input, bool ownInput);
    /// The model in play when it is a Kyrell one, else null.
    KyrellControlModel* Kyrell() const;

    /// The frame's orders to the mech.
    MechInput ReadDrive(const GameStep& step, PlayerMech& mech);
    /// The same before the player's options bend it.
    MechInput ReadModel(const GameStep& step, PlayerMech& mech);
    /// What is left of an opening pose goes into the aim, a little each frame.
    void FeedAim(float dt, MechInput& input);

    ControlProfileList Profiles;
    ControlRequests Requests; ///< Of the last drive.
    PadLayer Layer;
    float AimYawLeft = 0, AimPitchLeft = 0; ///< Degrees still to be fed into the aim.
    bool BashRunDue = false;                ///< A scripted charge wants to start before a dummy.
    bool PicksOrder = false;                ///< The sticks are busy with an order to the wingmen.
    bool HoldsPick = false;                 ///< So are the buttons that pick one, until they are let go.

private:
    void LoadSavedKeys(Engine::InputSystem& input) const;
    ControlFrame MakeFrame(const GameStep& step, PlayerMech& mech);
    void Script(ControlFrame& frame);
    void ApplyOptions(const Engine::InputSystem& input, const MechState& mech, MechInput& drive) const;

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    float m_BoostClock = 0, m_JumpClock = 0, m_BashClock = 0; ///< Of scripted runs.
    bool m_BashPressed = false;
};
