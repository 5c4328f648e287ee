/*
 * Feeds one frame of held buttons to the input, then to the look controls, and counts the view
 * switches asked for instead of carrying them out.
 */
#include "Checks/PadPilot.h"

#include "Checks/ControlFixtures.h"

PadPilot::PadPilot(const CameraTuning& tuning, ViewMode view, int padFreeLook)
    : m_Mech(PlaceMech(StandardClass("Medium"))) {
    LoadPlayingBindings(Input);
    m_Player.Camera.PadFreeLook = padFreeLook;
    m_Camera.Tuning = tuning;
    m_Camera.View = view;
}

void PadPilot::Step(std::uint32_t buttons) {
    Engine::InputState state;
    state.FrameTime = kCheckStep;
    state.UsingPad = state.Pad.Connected = true;
    state.Pad.Buttons = buttons;
    Input.Update(state);
    Feedback out;
    MechInput drive;
    m_Look.Update({.Dt = kCheckStep, .Playing = true, .Input = Input, .Out = out}, m_Mech.State(), m_Camera, m_Layer,
                  drive);
    // Asked once in each frame, after both updates, so it answers for this frame's buttons.
    Switches += m_Look.TogglesView(Input);
}
