/*
 * Turns the presses, holds and releases of one button into requests to switch the view, with the
 * state kept between calls.
 */
#include "Controls/ViewButton.h"

#include "Input/InputSystem.h"

bool ViewButton::Update(const Engine::InputAction& action, float dt, float holdSeconds, bool inCockpit) {
    bool switches = false;
    if (action.IsPressed()) {
        *this = {.Armed = inCockpit};
        switches = !inCockpit;
    }
    if (action.IsDown() && Armed) {
        Timer += dt;
        Long = Long || Timer >= holdSeconds;
    }
    if (!action.IsDown() || action.IsReleased()) {
        // Judged before Armed and Long are cleared below, or no tap would be seen.
        switches = switches || (action.IsReleased() && Armed && !Long && !Consumed);
        Armed = Long = false;
    }
    return switches;
}
