#pragma once

namespace Engine {
struct InputAction;
}

/// The pad's View button in the cockpit: a tap switches the view, a hold looks around. While it is down the pad layer
/// is up, and a release after one of the layer's buttons is no tap.
struct ViewButton {
    /// Gives whether the button asks for the other view; outside the cockpit the press itself does.
    bool Update(const Engine::InputAction& action, float dt, float holdSeconds, bool inCockpit);

    float Timer = 0;       ///< Seconds since the press.
    bool Armed = false;    ///< Pressed in the cockpit, and still down.
    bool Long = false;     ///< Held for the hold time.
    bool Consumed = false; ///< The layer was used: set by the caller.
};
