#pragma once

#include "Hud/BriefingScreen.h"
#include "Screens/PilotSeat.h"

/// The map on which a mission is planned, looked up and talked over. The world waits while it is open.
///
///     if (const auto mode = sortie.Mission.TakeMapRequest()) briefing.Open(*mode, sortie, seat);
///     if (briefing.IsOpen()) switch (briefing.Update(step, sortie, seat, pad, ui)) ...
class MissionBriefing {
public:
    /// The warning stands below the debrief's title, or where the map tells of the plan.
    void Open(BriefingMode mode, Sortie& sortie, PilotSeat& seat, const std::string& warning = "");
    void Close() { m_Screen.Close(); }
    bool IsOpen() const { return m_Screen.IsOpen(); }
    /// Before the mission the cockpit around it is at work already.
    bool IsInLiveCockpit() const { return IsOpen() && m_Screen.Map.Mode == BriefingMode::Briefing; }
    /// Whether what pauses the game elsewhere is its own: it closes a map that is only read, and the pad's Menu button
    /// launches the mission.
    bool TakesPause(const Engine::GamepadState& pad) const;
    /// Before the pause menu stands in its place.
    void Interrupt() { m_Screen.IgnoreHeldButtons(); }

    enum class Outcome {
        StaysOpen,
        Closed,      ///< Play goes on.
        MissionOver, ///< The debrief was read.
        Again        ///< It was, and the player wants another try.
    };
    /// A frame with the map open.
    Outcome Update(const GameStep& step, Sortie& sortie, PilotSeat& seat, const Engine::GamepadState& pad,
                   Engine::UI::PaintContext& context);

    /// In play, right after the launch: the map shrinks from the main screen to the display that tells of the mission.
    void DrawDeparture(const Sortie& sortie, const PilotSeat& seat, Engine::UI::PaintContext& context);

private:
    void Place(const GameStep& step, const Sortie& sortie, PilotSeat& seat, Engine::UI::PaintContext& context);

    BriefingScreen m_Screen;
};
