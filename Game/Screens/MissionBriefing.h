#pragma once

#include "Hud/BriefingScreen.h"
#include "Screens/PilotSeat.h"

class CourseRun;
class MissionRun;

/// The map on which a mission is planned, looked up and talked over. The world waits while it is open.
///
///     if (const auto mode = missions.TakeMapRequest()) briefing.Open(*mode, battlefield, seat);
///     if (briefing.IsOpen()) switch (briefing.Update(readings, seat, pad, ui)) ...
class MissionBriefing {
public:
    MissionBriefing(MissionRun& missions, const CourseRun& course) : m_Missions(missions), m_Course(course) {}

    void Open(BriefingMode mode, const Battlefield& battlefield, PilotSeat& seat);
    void Close() { m_Screen.Close(); }
    bool IsOpen() const { return m_Screen.IsOpen(); }

    enum class Outcome {
        StaysOpen,
        Closed,     ///< Play goes on.
        MissionOver ///< The debrief was read.
    };
    /// A frame with the map open.
    Outcome Update(const PilotSeat::Readings& readings, PilotSeat& seat, const Engine::GamepadState& pad,
                   Engine::UI::Context& context);

private:
    void Place(const PilotSeat::Readings& readings, PilotSeat& seat, Engine::UI::Context& context);

    MissionRun& m_Missions;
    const CourseRun& m_Course;
    BriefingScreen m_Screen;
};
