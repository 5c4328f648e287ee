#pragma once

#include "Cockpit/CockpitHands.h"
#include "Cockpit/ControlDeflections.h"
#include "Cockpit/Grip.h"
#include "Cockpit/PilotBody.h"

#include "View/SceneView.h"
#include "World/GameStep.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class ChaseCamera;
struct MechState;
class MechHeat;
class Player;
class PlayerView;
struct GameOptions;
struct MechInput;

/// The player's place in his mech: the controls that follow him, the hands and feet that work them, and the cabin that
/// the cockpit view looks out of.
///
///     cockpit.PlayCockpitBeats(step, player, drive); // before the game step, for unattended runs
///     cockpit.Update(step, player, view, drive);     // after it
///     cockpit.AppendDraws(view, mech, heat, camera); // when the picture is drawn
class PlayerCockpit {
public:
    explicit PlayerCockpit(const GameOptions& options) : m_Options(options) {}

    void PlayCockpitBeats(const GameStep& step, Player& player, MechInput& drive);
    /// Moves sticks, grips, hands and feet by one frame.
    void Update(const GameStep& step, Player& player, const PlayerView& view, const MechInput& drive);
    /// What happened shows in the pilot's hands and body.
    void Hear(const Feedback& feedback);
    /// The cabin around the view, with the pilot in it; nothing in the chase view.
    void AppendDraws(Engine::SceneView& view, const MechState& mech, const MechHeat& heat,
                     const ChaseCamera& camera) const;
    /// What hides the screens from the pilot: his body, the grips and the consoles' controls.
    std::vector<ScreenOccluder> FindOccluders(const ChaseCamera& camera, const DirectX::XMFLOAT4X4& viewProjection,
                                              float width, float height) const;
    /// His body alone.
    std::vector<ScreenOccluder> OutlinePilot(const ChaseCamera& camera, const DirectX::XMFLOAT4X4& viewProjection,
                                             float width, float height) const;

    /// A wingman order flashes its button, and the hand goes there.
    void GiveOrder(int order) { m_Order = order; }
    /// The actions of the grips that can be worked now: their buttons show these.
    const std::vector<std::string>& LiveActions() const { return m_LiveActions; }

    ControlDeflections Controls;
    CockpitControlState Hands;
    PilotBody Body;
    std::string GripStyle;     ///< The player's faction's; empty: the default one.
    bool HatchWanted = false;  ///< Told by whoever moves the hatch.
    bool CleansLens = false;   ///< Told by whoever cleans the lenses.
    bool HatchBeatDue = false; ///< A scripted run wants the hatch worked.
    bool OrderBeatDue = false; ///< And the wingmen told to attack.

private:
    /// The pilot as he sits, and the frame that his pose is given in.
    struct SeatedPilot {
        DirectX::XMMATRIX Cabin;
        PilotPose Pose;
    };
    SeatedPilot SeatPilot(const ChaseCamera& camera) const;
    void PlayBeat(std::string_view beat, const GameStep& step, Player& player, MechInput& drive);
    void MoveSticks(const GameStep& step, const Player& player, const MechInput& drive);
    void UpdateGrips(const GameStep& step, const Player& player);
    void UpdateCockpitActions(const GameStep& step, const Player& player, const PlayerView& view,
                              const MechInput& drive);

    const GameOptions& m_Options;
    std::string m_GripKey; ///< What the grips in hand were chosen by.
    std::vector<GripBinding> m_Bindings;
    std::vector<std::uint8_t> m_Held;
    std::vector<std::string> m_LiveActions;
    int m_Order = -1;
    bool m_WasThrusting = false, m_WasCleaning = false;
    float m_Clock = 0;

    std::size_t m_BeatsPlayed = 0;
    float m_BeatClock = 0;
    float m_OverrideLeft = 0; ///< Seconds that a script still holds the override.
};
