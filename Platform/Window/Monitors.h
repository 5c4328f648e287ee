#pragma once

#include "Platform/Window/Geometry.h"

#include <string>
#include <vector>

namespace Platform {

/// A display as the system sees it.
struct Monitor {
    std::string Device, Name; ///< the system's name for the output, and the display's own
    Rect Area, WorkArea;      ///< whole, and without the system's bars
    int RefreshRate = 60;     ///< in Hz
    int Dpi = 96;
    bool Primary = false;
};

/// The monitors in the system's order; never empty. Without a display there is one virtual monitor of 1920 x 1080
/// pixels at 60 Hz, or what the next operation gave.
std::vector<Monitor> ListMonitors();
/// Chooses the monitors of a machine without a display, for tests; an empty list brings the usual one back.
void SetVirtualMonitors(std::vector<Monitor> monitors);
/// The monitor that shows most of the rectangle, else the one nearest to it.
Monitor NearestMonitor(const Rect& area);

/// Whether the program has a display. Without one, windows are off-screen.
bool HasDisplay();
/// From now on the program does as on a machine without a display, for tests and unattended runs.
void DisableDisplay();
/// The handler is called when the display is gone for good, by a logout or a crash of its server, and has to end the
/// program at once: whatever still asks something of the display waits for ever, an ordinary exit among it. Displays
/// that allow an ordinary end close the windows instead.
void SetDisplayLostHandler(void (*handler)());

} // namespace Platform
