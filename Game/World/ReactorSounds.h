#pragma once

#include "Mech/StartupState.h"
#include "World/MechSpeaker.h"

class MechHeat;

/// The reactor around the pilot: its hum, its alarms, and the startup's relays and lamps.
class ReactorSounds {
public:
    void Update(float dt, const MechHeat& heat, MechSpeaker& speaker);
    /// Takes the reactor as it is now, without a sound.
    void Forget(const MechHeat& heat);

    SoundLoop Hum, Klaxon;

private:
    void PlayStartupChange(const StartupState& startup, MechSpeaker& speaker);
    void PlayHeatAlarms(float dt, const MechHeat& heat, MechSpeaker& speaker);

    // What the last update saw; sounds start on changes.
    StartupPhase m_Phase = StartupPhase::Running;
    int m_Stage = -1;
    int m_HeatLevel = 0;
    std::optional<int> m_Coolant;
    float m_DangerRepeat = 0;
};
