/*
 * Lists the monitors and picks the one that fits a rectangle best. Real displays come from SDL;
 * when none can be listed, the monitors set for tests take their place, and failing these a
 * built-in one, so the list has at least one entry. NearestMonitor takes a fresh list at each call
 * and ranks its entries by shared area or distance.
 */
#include "Platform/Window/Monitors.h"

#include "Platform/Window/Display.h"

#include <SDL2/SDL_video.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <string_view>

namespace Platform {

namespace {

std::vector<Monitor> s_VirtualMonitors;

Rect ToRect(const SDL_Rect& area) {
    return {area.x, area.y, area.x + area.w, area.y + area.h};
}

// Both sides are checked before multiplying, since two negative ones would give a positive area.
// Rectangles that only touch share 0.
std::int64_t SharedArea(const Rect& a, const Rect& b) {
    const std::int64_t width = std::min(a.Right, b.Right) - std::max(a.Left, b.Left);
    const std::int64_t height = std::min(a.Bottom, b.Bottom) - std::max(a.Top, b.Top);
    return width > 0 && height > 0 ? width * height : 0;
}

// The gap on an axis is 0 where the spans overlap: from 0..1920 to 2000..2100 on the same rows, x
// is 80 and the result 6400.
std::int64_t SquaredDistance(const Rect& a, const Rect& b) {
    const std::int64_t x = std::max({0, b.Left - a.Right, a.Left - b.Right});
    const std::int64_t y = std::max({0, b.Top - a.Bottom, a.Top - b.Bottom});
    return x * x + y * y;
}

/// The resolution that the desktop wants texts to be drawn for: its scale, for all monitors alike.
int DesktopDpi() {
    // Worked out once, so a later change of the setting goes unnoticed until a restart. SDL names
    // no driver before its video part has started, so StartDisplay has to come first.
    static const int kDpi = [] {
        // Elsewhere the compositor enlarges the picture itself.
        if (std::string_view(SDL_GetCurrentVideoDriver()) != "x11") return 96;
        int dpi = 0;
        if (Display* display = XOpenDisplay(nullptr)) {
            // The text belongs to the connection and is read before that closes. Text without a
            // leading number gives 0 and so ends as 96.
            if (const char* text = XGetDefault(display, "Xft", "dpi")) dpi = std::atoi(text);
            XCloseDisplay(display);
        }
        return dpi > 0 ? std::clamp(dpi, 48, 768) : 96;
    }();
    return kDpi;
}

} // namespace

std::vector<Monitor> ListMonitors() {
    std::vector<Monitor> monitors;
    const int count = StartDisplay() ? SDL_GetNumVideoDisplays() : 0;
    for (int index = 0; index < count; ++index) {
        SDL_Rect area{}, workArea{};
        SDL_DisplayMode mode{};
        // A display that is left out still uses up its number in the device names.
        if (SDL_GetDisplayBounds(index, &area) != 0) continue;
        if (SDL_GetDisplayUsableBounds(index, &workArea) != 0 || workArea.w <= 0 || workArea.h <= 0) workArea = area;
        Monitor monitor{"DISPLAY" + std::to_string(index + 1), "", ToRect(area), ToRect(workArea)};
        if (const char* name = SDL_GetDisplayName(index)) monitor.Name = name;
        if (SDL_GetDesktopDisplayMode(index, &mode) == 0 && mode.refresh_rate > 0)
            monitor.RefreshRate = mode.refresh_rate;
        monitor.Dpi = DesktopDpi();
        monitor.Primary = index == 0;
        monitors.push_back(monitor);
    }
    if (monitors.empty()) monitors = s_VirtualMonitors;
    if (monitors.empty())
        monitors.push_back({"DISPLAY1", "Virtual display", {0, 0, 1920, 1080}, {0, 0, 1920, 1080}, 60, 96, true});
    return monitors;
}

void SetVirtualMonitors(std::vector<Monitor> monitors) {
    s_VirtualMonitors = std::move(monitors);
}

Monitor NearestMonitor(const Rect& area) {
    std::vector<Monitor> monitors = ListMonitors();
    const auto rank = [&](const Monitor& monitor) {
        // Any overlap beats every distance: a monitor that only touches ranks -1, one 80 pixels
        // away -6401. Of equals, the first in the list wins.
        const std::int64_t shared = SharedArea(monitor.Area, area);
        return shared > 0 ? shared : -1 - SquaredDistance(monitor.Area, area);
    };
    return *std::max_element(monitors.begin(), monitors.end(),
                             [&](const Monitor& a, const Monitor& b) { return rank(a) < rank(b); });
}

} // namespace Platform
