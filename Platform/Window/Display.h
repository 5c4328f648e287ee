#pragma once

namespace Platform {

/// Starts the connection to the display once; false when there is none.
bool StartDisplay();

/// Takes in what the display has sent: window changes reach their windows at once, input goes to the message queue.
void PumpDisplay();

} // namespace Platform
