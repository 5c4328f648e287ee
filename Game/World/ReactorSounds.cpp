/*
 * Follows the heat and startup of a reactor and plays its sounds through the speaker it is given.
 * Update keeps the hum and the override alarm in step with the present state, and compares phase,
 * stage, heat level and coolant with remembered values to find what is new.
 */
#include "World/ReactorSounds.h"

#include "Mech/MechHeat.h"

#include <algorithm>

namespace {

constexpr float kDangerRepeatSeconds = 2.5f;
constexpr float kHeatLimits[] = {0, 60, 80, 100}; ///< From where on each level of alarm holds.

// Outside a startup the stage is -1, so entering and leaving one both count as a change of stage.
int StageOf(const StartupState& startup) {
    return startup.Phase == StartupPhase::Starting ? startup.CurrentStage : -1;
}

} // namespace

void ReactorSounds::Update(float dt, const MechHeat& heat, MechSpeaker& speaker) {
    const float warmth = heat.Heat / 100;
    if (heat.Startup.SystemsUp() & MechSystem::Reactor) {
        const float volume = 0.4f + 0.6f * warmth, pitch = 0.85f + 0.45f * warmth;
        speaker.Start(Hum, "ReactorHum", {}, volume, pitch);
        Hum.Set(volume, 0.1f, pitch);
    } else {
        speaker.Stop(Hum, 0.8f);
    }

    PlayStartupChange(heat.Startup, speaker);
    PlayHeatAlarms(dt, heat, speaker);

    if (heat.Override)
        speaker.Start(Klaxon, "OverrideAlarm", {});
    else
        speaker.Stop(Klaxon, 0.15f);

    // Only a loss of charges is heard: the first update has nothing to compare with, and a refill
    // is silent.
    if (m_Coolant && heat.CoolantCharges < *m_Coolant) speaker.Play("CoolantFlush");
    m_Coolant = heat.CoolantCharges;
}

void ReactorSounds::Forget(const MechHeat& heat) {
    m_Phase = heat.Startup.Phase;
    m_Stage = StageOf(heat.Startup);
    m_Coolant = heat.CoolantCharges;
}

void ReactorSounds::PlayStartupChange(const StartupState& startup, MechSpeaker& speaker) {
    const StartupPhase phase = startup.Phase;
    const int stage = StageOf(startup);
    if (phase == m_Phase && stage == m_Stage) return;
    // Taken before m_Phase is overwritten at the end.
    const bool wasStarting = m_Phase == StartupPhase::Starting;
    const float pitch = startup.CurrentStyle().SoundPitch;
    if (phase == StartupPhase::PoweringDown) {
        speaker.Play("ReactorTrip");
        speaker.Play("Shutdown");
    }
    // Also clicks when the startup ends, as the stage then falls to -1.
    if (wasStarting && stage != m_Stage) speaker.Play("RelayClick", {}, 1, pitch);
    if (phase == StartupPhase::Starting) {
        if (stage == 0 && !wasStarting) speaker.Play("ReactorSpoolUp", {}, 1, pitch);
        if (stage == startup.StageUnlocking(MechSystem::Lamps)) speaker.Play("LampTest", {}, 1, pitch);
        if (stage == startup.StageUnlocking(MechSystem::Actuators)) speaker.Play("Startup", {}, 1, pitch);
    }
    if (phase == StartupPhase::Running && wasStarting) speaker.Play("SystemsOnline", {}, 1, pitch);
    m_Phase = phase;
    m_Stage = stage;
}

void ReactorSounds::PlayHeatAlarms(float dt, const MechHeat& heat, MechSpeaker& speaker) {
    const auto above = std::ranges::upper_bound(kHeatLimits, std::max(0.0f, heat.Heat));
    // Heat of 59 gives level 0, 60 gives 1, 85 gives 2 and 100 gives 3. Negative heat was raised
    // to 0, so the level is never below 0.
    const int level = static_cast<int>(above - kHeatLimits) - 1;
    if (level > m_HeatLevel && heat.IsRunning()) {
        speaker.Play(level >= 2 ? "HeatDanger" : "HeatWarning");
        if (level >= 2) m_DangerRepeat = kDangerRepeatSeconds;
    } else if (level >= 2 && heat.IsRunning()) {
        // While heat stays at 80 or more, the danger alarm returns every 2.5 s.
        m_DangerRepeat -= dt;
        if (m_DangerRepeat <= 0) {
            speaker.Play("HeatDanger");
            m_DangerRepeat = kDangerRepeatSeconds;
        }
    }
    // Under a machine gun the heat wavers about a limit: that is one alarm, not one for each round.
    constexpr float kWavers = 3;
    // At level 2 the heat must fall below 77 before the level drops: going from 81 to 78 and back
    // gives no new alarm. A rise is noted even when the reactor isn't running, though it makes no
    // sound then.
    if (level > m_HeatLevel || heat.Heat < kHeatLimits[m_HeatLevel] - kWavers) m_HeatLevel = level;
}
