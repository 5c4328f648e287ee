#pragma once

#include "Cockpit/CameraPicture.h"
#include "Mech/CameraDamage.h"
#include "Mech/Hatch.h"
#include "World/GameStep.h"

#include <cstdint>
#include <span>

class Battlefield;
class Player;
class ChaseCamera;
struct GameOptions;
struct ShotImpact;

/// The cameras of the player's cockpit as hits and blasts leave them, and the hatch that he opens when they are gone.
class PlayerCameras {
public:
    explicit PlayerCameras(const GameOptions& options) : m_Options(options) {}

    /// Holds every hatch of the battlefield open when the command line says so.
    void HoldHatchesOpen(const Battlefield& battlefield);
    /// After everybody has fought. A camera that the pilot switched to gives way to his own eyes at the open hatch.
    void Step(const GameStep& step, Player& player, ChaseCamera& view, Battlefield& battlefield);

    /// The camera whose picture the player looks at.
    CameraView ViewCamera(const ChaseCamera& view) const;
    /// The faults of that picture, among Halvorne particles of a density.
    CameraScreenEffect ViewScreenEffect(const ChaseCamera& view, float clock, std::uint32_t frame, float density) const;
    const CockpitDef& Cockpit() const { return *m_Cockpit; }
    /// False before the first step, as when the game starts paused.
    bool HasCockpit() const { return m_Cockpit != nullptr; }
    /// The pilot looks out himself.
    bool IsHatchOpen() const { return m_HatchOpen >= 0.5f; }
    bool WantsHatchOpen() const { return m_Hatch.WantOpen; }
    void ToggleHatch() { m_Hatch.Toggle(); }

    CameraHealth Health;
    CameraDamageState Damage;

private:
    void ScriptDamage(const GameStep& step, const Player& player, Battlefield& battlefield);
    void HitHead(float damage, const GameStep& step, const Player& player, Battlefield& battlefield);
    void ReportChanges(const GameStep& step, Player& player);
    void CheckBlasts(std::span<const ShotImpact> impacts, const GameStep& step, const Player& player);
    void MoveHatch(const GameStep& step, Player& player);

    const GameOptions& m_Options;
    const CockpitDef* m_Cockpit = nullptr; ///< Since the first step.
    int m_PlacementSeen = -1;
    HatchMotion m_Hatch;
    float m_HatchOpen = 0;
    float m_HatchClock = 0; ///< Seconds since it last began to move.
    bool m_HatchesForced = false;
    bool m_AllLost = false;
    int m_ScriptStage = -1; ///< -1: the option hasn't been looked at.
    float m_ScriptClock = 0;
};
