/*
 * Connects to the display through SDL and turns its events into window messages with Windows'
 * numbers and layouts. StartDisplay tries once and remembers the outcome in s_State, which the
 * other calls go by. PumpDisplay then drains SDL's queue through HandleEvent, which finds the
 * window by its id and picks a translator for the kind of event. Input is posted to the message
 * queue, while changes of size, place and focus go straight to the window. Each pump ends with a
 * Tick for the windows.
 */
#include "Platform/Window/Display.h"

#include "Platform/Window/Monitors.h"
#include "Platform/Window/SdlKeys.h"
#include "Platform/Window/SdlWindow.h"

#include <SDL2/SDL.h>
#include <X11/Xlib.h>

#include <cmath>
#include <csignal>
#include <cstdlib>
#include <string_view>

namespace Platform {

namespace {

enum class DisplayState { Unknown, Missing, Started };
DisplayState s_State = DisplayState::Unknown;
void (*s_LostHandler)() = nullptr;

bool IsSet(const char* variable) {
    const char* value = std::getenv(variable);
    return value && *value;
}

// The SdlWindow is found under the name "Window" in SDL's own data for the window. Null when the
// id is no longer known, so callers drop late events.
SdlWindow* WindowOf(std::uint32_t id) {
    SDL_Window* window = SDL_GetWindowFromID(id);
    return window ? static_cast<SdlWindow*>(SDL_GetWindowData(window, "Window")) : nullptr;
}

// ---- Input ----

void PostKey(Window& window, const SDL_KeyboardEvent& event) {
    const int key = VirtualKeyOf(event.keysym);
    if (key == 0) return;
    const bool down = event.type == SDL_KEYDOWN;

    // Left and right share a code: it is up when both are.
    const std::uint16_t held = event.keysym.mod;
    // The modifiers already leave out the key just released: letting go of left Shift while right
    // Shift is down still shows KMOD_SHIFT, and no key-up is posted.
    if (!down && ((key == VK_SHIFT && held & KMOD_SHIFT) || (key == VK_CONTROL && held & KMOD_CTRL) ||
                  (key == VK_MENU && held & KMOD_ALT)))
        return;

    // F10, Alt itself and keys under Alt count as system keys. Alt together with Ctrl does not,
    // since AltGr can appear as that pair and types ordinary characters.
    const bool system =
        key == VK_F1 + 9 || key == VK_MENU || (event.keysym.mod & KMOD_ALT && !(event.keysym.mod & KMOD_CTRL));
    // Laid out as Windows does: repeat count 1, scan code from bit 16, bit 30 for a key that was
    // down before, bit 31 for a release. Releasing scan code 4 gives 0xC0040001.
    std::intptr_t details = 1 | static_cast<std::intptr_t>(event.keysym.scancode & 0xFF) << 16;
    if (event.repeat || !down) details |= std::intptr_t{1} << 30;
    if (!down) details |= std::intptr_t{1} << 31;
    PostMessage(window, down ? (system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (system ? WM_SYSKEYUP : WM_KEYUP),
                static_cast<std::uintptr_t>(key), details);
    if (down && system && key == VK_RETURN) PostMessage(window, WM_SYSCHAR, VK_RETURN, details);
}

/// One message for each character of the UTF-8 text.
void PostText(Window& window, std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        const auto lead = static_cast<unsigned char>(text[i++]);
        // The lead byte tells how many bytes follow, and the mask strips its length bits. For C3
        // A9, one follows: C3 & 1F is 3, and 3 << 6 | 29 gives E9, é. Text that breaks off early
        // ends the inner loop too.
        const int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : lead >= 0xC0 ? 1 : 0;
        std::uint32_t character = more ? lead & (0x3F >> more) : lead;
        for (int byte = 0; byte < more && i < text.size(); ++byte)
            character = character << 6 | (static_cast<unsigned char>(text[i++]) & 0x3F);
        PostMessage(window, WM_CHAR, character, 1);
    }
}

void PostButton(Window& window, const SDL_MouseButtonEvent& event) {
    const bool down = event.type == SDL_MOUSEBUTTONDOWN;
    const std::intptr_t position = MakeWords(event.x, event.y);
    switch (event.button) {
    case SDL_BUTTON_LEFT:
        PostMessage(window, down ? WM_LBUTTONDOWN : WM_LBUTTONUP, 0, position);
        break;
    case SDL_BUTTON_RIGHT:
        PostMessage(window, down ? WM_RBUTTONDOWN : WM_RBUTTONUP, 0, position);
        break;
    case SDL_BUTTON_MIDDLE:
        PostMessage(window, down ? WM_MBUTTONDOWN : WM_MBUTTONUP, 0, position);
        break;
    default:
        PostMessage(window, down ? WM_XBUTTONDOWN : WM_XBUTTONUP,
                    static_cast<std::uintptr_t>(event.button == SDL_BUTTON_X1 ? 1 : 2) << 16, position);
    }
}

void PostWheel(Window& window, const SDL_MouseWheelEvent& event) {
    const float direction = event.direction == SDL_MOUSEWHEEL_FLIPPED ? -1.0f : 1.0f;
    // Signed 16 bits in the high word: one notch towards the user is -120, or 0xFF880000, and half
    // a notch away is 60. A flipped direction is turned back first.
    const auto turn = [&](float notches) {
        return static_cast<std::uintptr_t>(static_cast<std::uint16_t>(std::lround(notches * direction * 120))) << 16;
    };
    const Rect area = window.GetClientArea();
    // Wheel messages carry a place on the screen, the other mouse messages one in the client area.
    const std::intptr_t position = MakeWords(area.Left + event.mouseX, area.Top + event.mouseY);
    if (event.preciseY != 0) PostMessage(window, WM_MOUSEWHEEL, turn(event.preciseY), position);
    if (event.preciseX != 0) PostMessage(window, WM_MOUSEHWHEEL, turn(event.preciseX), position);
}

void PostMotion(SdlWindow& window, const SDL_MouseMotionEvent& event) {
    // Raw movement goes out even in relative mode, where the pointer stands still and WM_MOUSEMOVE
    // would tell nothing.
    if (window.WantsRawMouse() && (event.xrel != 0 || event.yrel != 0)) {
        const RawMouse raw{event.xrel, event.yrel};
        PostMessage(window, WM_INPUT, raw.WParam(), raw.LParam());
    }
    if (!SDL_GetRelativeMouseMode()) PostMessage(window, WM_MOUSEMOVE, 0, MakeWords(event.x, event.y));
}

// ---- The window ----

void HandleWindowEvent(SdlWindow& window, const SDL_WindowEvent& event) {
    switch (event.event) {
    case SDL_WINDOWEVENT_SIZE_CHANGED:
    case SDL_WINDOWEVENT_MOVED:
    case SDL_WINDOWEVENT_MINIMIZED:
    case SDL_WINDOWEVENT_MAXIMIZED:
    case SDL_WINDOWEVENT_RESTORED:
        window.HandleOutsideChange();
        break;
    case SDL_WINDOWEVENT_EXPOSED:
        window.Refresh();
        break;
    case SDL_WINDOWEVENT_FOCUS_GAINED:
        window.Send(WM_SETFOCUS);
        break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
        window.Send(WM_KILLFOCUS);
        break;
    case SDL_WINDOWEVENT_LEAVE:
        // Posted, not sent, to stay behind the mouse moves already queued.
        PostMessage(window, WM_MOUSELEAVE);
        break;
    case SDL_WINDOWEVENT_CLOSE:
        PostMessage(window, WM_CLOSE);
        break;
    default:
        break;
    }
}

template <typename Function>
void ForEachWindow(Function function) {
    // Window ids count up from 1 and are few: one for each window of the run.
    for (std::uint32_t id = 1; id < 16; ++id)
        if (SdlWindow* window = WindowOf(id)) function(*window);
}

void HandleDisplayChange() {
    const Monitor monitor = NearestMonitor({});
    ForEachWindow([&](SdlWindow& window) {
        window.Send(WM_DISPLAYCHANGE, 32, MakeWords(monitor.Area.Width(), monitor.Area.Height()));
    });
}

void HandleEvent(const SDL_Event& event) {
    switch (event.type) {
    case SDL_WINDOWEVENT:
        if (SdlWindow* window = WindowOf(event.window.windowID)) HandleWindowEvent(*window, event.window);
        break;
    case SDL_DISPLAYEVENT:
        HandleDisplayChange();
        break;
    case SDL_QUIT:
        std::raise(SIGHUP); // The display is gone: a logout.
        break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
        if (SdlWindow* window = WindowOf(event.key.windowID)) PostKey(*window, event.key);
        break;
    case SDL_TEXTINPUT:
        if (SdlWindow* window = WindowOf(event.text.windowID)) PostText(*window, event.text.text);
        break;
    case SDL_MOUSEMOTION:
        if (SdlWindow* window = WindowOf(event.motion.windowID)) PostMotion(*window, event.motion);
        break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
        if (SdlWindow* window = WindowOf(event.button.windowID)) PostButton(*window, event.button);
        break;
    case SDL_MOUSEWHEEL:
        if (SdlWindow* window = WindowOf(event.wheel.windowID)) PostWheel(*window, event.wheel);
        break;
    default:
        break;
    }
}

} // namespace

bool StartDisplay() {
    if (s_State != DisplayState::Unknown) return s_State == DisplayState::Started;
    // Set before the first attempt, so that each early return below leaves a lasting answer and
    // later calls do not try again.
    s_State = DisplayState::Missing;
    // Without this look the library would try the bare console.
    if (!IsSet("DISPLAY") && !IsSet("WAYLAND_DISPLAY")) return false;

    SDL_SetMainReady();
    // Otherwise SDL would turn SIGINT and SIGTERM into SDL_QUIT, which HandleEvent passes on as
    // SIGHUP. Hints come before the start, as SDL reads some of them only then.
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    // Closing the last window must not bring SDL_QUIT, which is taken for a logout here.
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    // Pictures come from the processor: the way over a graphics library would only copy them once more.
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    // Where neither server answers, the library would take a driver that shows nothing.
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland");
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) return false;
    s_State = DisplayState::Started;
    std::atexit([] { SDL_QuitSubSystem(SDL_INIT_VIDEO); });
    return true;
}

bool HasDisplay() {
    return StartDisplay();
}

void DisableDisplay() {
    // Works only before the first StartDisplay; a display already started stays.
    if (s_State == DisplayState::Unknown) s_State = DisplayState::Missing;
}

void SetDisplayLostHandler(void (*handler)()) {
    s_LostHandler = handler;
    // Xlib takes a plain function without data of its own, so the handler is reached through
    // s_LostHandler, set first. Xlib ends the process if this returns.
    XSetIOErrorHandler([](Display*) {
        s_LostHandler();
        return 0;
    });
}

void PumpDisplay() {
    if (s_State != DisplayState::Started) return;
    SDL_Event event;
    while (SDL_PollEvent(&event)) HandleEvent(event);
    // After the events, so that each window ticks with its latest state.
    ForEachWindow([](SdlWindow& window) { window.Tick(); });
}

} // namespace Platform
