#pragma once

#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"
#include "World/GameStep.h"

#include "Cockpit/CameraPicture.h"

#include <cstdint>
#include <span>

class Battlefield;
class Player;
class PlayerView;
struct GameOptions;
struct ShotImpact;

/// The cameras of the player's cockpit, as hits and blasts leave them, and the hatch that he opens when they are gone.
class PlayerCameras {
public:
    explicit PlayerCameras(const GameOptions& options) : m_Options(options) {}

    /// A whole set for the mech that the player sits in now.
    void Reset(const Player& player);
    /// After the step's hits.
    void Step(const GameStep& step, Player& player, PlayerView& view, const Battlefield& battlefield);
    /// The blasts of one side in this step.
    void CheckBlasts(std::span<const ShotImpact> impacts, const GameStep& step, const Player& player);

    /// The camera whose picture the player looks at.
    CameraView ViewCamera(const PlayerView& view) const;
    /// The faults of that picture. The density is that of Halvorne particles round the mech.
    CameraScreenEffect ViewScreenEffect(const PlayerView& view, float clock, std::uint32_t frame, float density) const;
    bool IsHatchHalfOpen() const { return m_HatchOpen >= 0.5f; }
    float HatchOpen() const { return m_HatchOpen; }
    bool WantsHatchOpen() const { return m_Hatch.WantOpen; }
    void ToggleHatch() { m_Hatch.Toggle(); }
    const CockpitDef& Cockpit() const { return *m_Cockpit; }

    CameraHealth Health;
    CameraDamageState Damage;

private:
    void ScriptDamage(const GameStep& step, Player& player, const Battlefield& battlefield);
    void HitHead(float damage, const GameStep& step, const Battlefield& battlefield, const Player& player);
    void ReportChanges(Player& player, bool inCockpit);
    void MoveHatch(const GameStep& step, Player& player);
    void PlayStatic(Player& player, const CameraView& view, bool inCockpit);

    const GameOptions& m_Options;
    const CockpitDef* m_Cockpit = &CockpitFor("Medium");
    HatchMotion m_Hatch;
    float m_HatchOpen = 0, m_HatchClock = 0;
    bool m_AllLost = false;

    int m_ScriptStage = -1; ///< -1: the option hasn't been looked at.
    float m_ScriptClock = 0;
    std::uint32_t m_StaticVoice = 0;
};
