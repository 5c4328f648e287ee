/*
 * Keeps the program's main window and turns its system messages into state that the rest of the
 * engine can query. The window's callback leads to HandleMessage, which logs the message, offers
 * it to the registered handlers and then updates size, focus and minimised state, or passes it to
 * the default procedure. Placement code moves the window within a monitor's work area, and the
 * fullscreen switch keeps the earlier placement so that saving and leaving fullscreen both use it.
 * Logging has to come before the state update, because it compares the message with the old
 * values.
 */
#include "Input/Window.h"

#include "Core/Log.h"
#include "Core/SystemInfo.h"

#include "Platform/Window/Monitors.h"

#include <algorithm>
#include <stdexcept>

namespace Engine {

using namespace Platform;

namespace {

constexpr std::uintptr_t kEnter = 13;

} // namespace

Window::Window(const WindowDesc& desc) : m_Width(desc.Width), m_Height(desc.Height), m_Activate(desc.Activate) {
    // Messages that arrive while Create is still running find m_Window null, so HandleMessage
    // answers them with 0 and changes nothing.
    m_Window =
        Platform::Window::Create({desc.Title, desc.Width, desc.Height,
                                  [this](Platform::Window&, std::uint32_t message, std::uintptr_t wParam,
                                         std::intptr_t lParam) { return HandleMessage(message, wParam, lParam); }});
    if (!m_Window) throw std::runtime_error("Failed to create the main window.");

    if (desc.Position.Valid) Place(desc.Position);
    m_Window->Show(m_Activate);
    m_Monitor = DescribeMonitor();
    LogInfo(LogCategory::Core, "Window created ({}x{}) on {}{}", m_Width, m_Height, m_Monitor,
            m_Activate ? "" : ", shown without taking the focus");
    // Once more, now that the window manager has put its frame around it.
    if (desc.Position.Valid) PlaceAndLog(desc.Position);
}

Window::~Window() {
    // Nobody is left to hear of it.
    m_Handlers.clear();
    // Messages sent while Destroy runs now stop at the top of HandleMessage, so the destructor
    // posts no quit message.
    m_Closing = true;
    m_Window->Destroy();
}

Platform::Window* Window::GetHandle() const {
    return m_Window->IsOpen() ? m_Window.get() : nullptr;
}

// Handlers must not be added from inside a handler: HandleMessage is then iterating over this
// vector, and growth would invalidate the loop.
void Window::AddMessageHandler(MessageHandler handler) {
    m_Handlers.push_back(std::move(handler));
}

void Window::SetTitle(const std::string& title) {
    m_Window->SetTitle(title);
}

std::string Window::DescribeMonitor() const {
    return FormatMonitor(DescribeWindowMonitor(*m_Window));
}

// ---- Where it stands ----

bool Window::Place(const WindowPosition& position) {
    if (!GetHandle() || m_Fullscreen || m_Window->GetPlacement().Show != ShowState::Normal) return false;

    const Rect frame = m_Window->GetVisibleFrame();
    const Rect work = NearestMonitor(m_Window->GetClientArea()).WorkArea;
    // These defaults serve Left as they are, and Right and Center keep the vertical centring. A
    // frame 800 high in a work area from 0 to 1040 gets top 120.
    int left = work.Left, top = work.Top + (work.Height() - frame.Height()) / 2;
    switch (position.Where) {
    case WindowPosition::Mode::Explicit:
        left = work.Left + position.X;
        top = work.Top + position.Y;
        break;
    case WindowPosition::Mode::Left:
        break;
    case WindowPosition::Mode::Right:
        left = work.Right - frame.Width();
        break;
    case WindowPosition::Mode::Center:
        left = work.Left + (work.Width() - frame.Width()) / 2;
        break;
    }
    // The lower bound is applied last, so a frame too big for the work area keeps its top left
    // corner in view. With a work area from 0 to 1920 and a frame 2000 wide, the minimum gives -80
    // and the maximum brings it back to 0.
    left = std::max(std::min(left, work.Right - frame.Width()), work.Left);
    top = std::max(std::min(top, work.Bottom - frame.Height()), work.Top);

    // The target is worked out for the visible frame, but the window is moved by its client area.
    // Shifting both corners by the same distance keeps the size.
    const int x = left - frame.Left, y = top - frame.Top;
    const Rect area = m_Window->GetClientArea();
    if (x != 0 || y != 0) m_Window->SetClientArea({area.Left + x, area.Top + y, area.Right + x, area.Bottom + y});
    return true;
}

void Window::PlaceAndLog(const WindowPosition& position) {
    if (!Place(position)) return;
    const Rect frame = m_Window->GetVisibleFrame();
    const Rect work = NearestMonitor(m_Window->GetClientArea()).WorkArea;
    LogInfo(LogCategory::Core,
            "Window placed {}: frame ({},{})-({},{}) {}x{}, client {}x{}, work area ({},{})-({},{}), {}",
            DescribeWindowPosition(position), frame.Left, frame.Top, frame.Right, frame.Bottom, frame.Width(),
            frame.Height(), m_Width, m_Height, work.Left, work.Top, work.Right, work.Bottom,
            m_Window->IsForeground() ? "in the foreground" : "not in the foreground");
}

void Window::SetFullscreen(bool fullscreen) {
    if (fullscreen == m_Fullscreen || !GetHandle()) return;
    if (fullscreen) {
        // Has to be read before the switch, since GetPlacement reports this copy for as long as
        // fullscreen lasts.
        m_Windowed = m_Window->GetPlacement();
        const Rect screen = NearestMonitor(m_Window->GetClientArea()).Area;
        m_Fullscreen = true;
        m_Window->SetFullscreen(true);
        LogInfo(LogCategory::Core, "Fullscreen on: {}x{} on {}", screen.Width(), screen.Height(), DescribeMonitor());
    } else {
        m_Fullscreen = false;
        m_Window->SetFullscreen(false);
        m_Window->SetPlacement(m_Windowed, false);
        LogInfo(LogCategory::Core, "Fullscreen off: back to a {}x{} window", m_Width, m_Height);
    }
}

WindowPlacement Window::GetPlacement() const {
    // The empty placement has zero width, which RestorePlacement rejects.
    if (!GetHandle()) return {};
    const Platform::WindowPlacement placement = m_Fullscreen ? m_Windowed : m_Window->GetPlacement();
    return {placement.Normal.Left,
            placement.Normal.Top,
            placement.Normal.Width(),
            placement.Normal.Height(),
            placement.Show == ShowState::Maximized || (placement.Show == ShowState::Minimized && m_Maximized),
            m_Fullscreen};
}

void Window::RestorePlacement(const WindowPlacement& placement) {
    if (!GetHandle() || placement.Width < 200 || placement.Height < 150) return;
    // Leaving fullscreen first lets the placement apply to an ordinary window, and keeps the last
    // call below from returning early as already fullscreen.
    SetFullscreen(false);

    Point corner{placement.X, placement.Y};
    // In 64 bits: the numbers come from a file.
    const auto touches = [&](const Monitor& monitor) {
        const Rect& area = monitor.Area;
        // Edges that merely meet don't count: a window at X -800 with width 800 ends at 0, which
        // is not beyond the left edge of a monitor starting at 0.
        return placement.X < area.Right && placement.Y < area.Bottom &&
               std::int64_t{placement.X} + placement.Width > area.Left &&
               std::int64_t{placement.Y} + placement.Height > area.Top;
    };
    const std::vector<Monitor> monitors = Platform::ListMonitors();
    if (std::none_of(monitors.begin(), monitors.end(), touches)) {
        const Rect now = m_Window->GetPlacement().Normal;
        corner = {now.Left, now.Top};
        LogInfo(LogCategory::Core, "The saved window position is off every monitor: keeping the size only");
    }
    constexpr int kLargest = 16384;
    const int width = std::min(placement.Width, kLargest), height = std::min(placement.Height, kLargest);
    m_Window->SetPlacement({{corner.X, corner.Y, corner.X + width, corner.Y + height},
                            placement.Maximized ? ShowState::Maximized : ShowState::Normal},
                           m_Activate);
    // Comes last so that SetFullscreen stores the placement just restored as the one to return to.
    if (placement.Fullscreen) SetFullscreen(true);
}

// ---- Messages ----

std::intptr_t Window::HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    if (!m_Window || m_Closing) return 0;
    LogMessage(message, wParam, lParam);

    // Alt+Enter: the system would beep at a key that no menu knows.
    if (message == WM_SYSCHAR && wParam == kEnter) return 0;
    bool handled = false;
    // Every handler runs even after one has consumed the message, as |= on bools doesn't
    // short-circuit. A consumed message skips the switch below, so the size and focus fields don't
    // follow it.
    for (const MessageHandler& handler : m_Handlers) handled |= handler(*m_Window, message, wParam, lParam);
    if (handled) return 1;

    switch (message) {
    case WM_DESTROY:
        PostQuitMessage(0);
        return 0;
    case WM_SIZE: {
        m_Minimized = wParam == SIZE_MINIMIZED;
        // Left alone while minimised, so GetPlacement can still report a minimised window as
        // maximised.
        if (!m_Minimized) m_Maximized = wParam == SIZE_MAXIMIZED;
        // The client width is in the low word and the height in the high word: 0x02D00500 is
        // 1280x720.
        const int width = LowWord(static_cast<std::uintptr_t>(lParam));
        const int height = HighWord(static_cast<std::uintptr_t>(lParam));
        // Minimising keeps the last usable size, and an unchanged size doesn't raise m_Resized.
        if (m_Minimized || width == 0 || height == 0 || (width == m_Width && height == m_Height)) return 0;
        m_Width = width;
        m_Height = height;
        m_Resized = true;
        return 0;
    }
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
        m_Focused = message == WM_SETFOCUS;
        break;
    case WM_SYSCHAR:
    case WM_SYSKEYUP:
        // Alt is a key of the game. With a letter the system would beep; Alt alone, Alt+Space and F10 would open the
        // window's menu, behind which the game stands still.
        return 0;
    default:
        break;
    }
    return m_Window->DefaultProcedure(message, wParam, lParam);
}

void Window::LogMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    const int width = LowWord(static_cast<std::uintptr_t>(lParam));
    const int height = HighWord(static_cast<std::uintptr_t>(lParam));
    switch (message) {
    case WM_SIZE:
        if (wParam == SIZE_MINIMIZED) {
            // m_Minimized still holds the state before this message, so a repeated minimise isn't
            // logged again, and the branch for restoring below can recognise the change.
            if (!m_Minimized) LogInfo(LogCategory::Core, "Window minimized");
        } else if (wParam == SIZE_MAXIMIZED) {
            LogInfo(LogCategory::Core, "Window maximized ({}x{})", width, height);
        } else if (m_Minimized) {
            LogInfo(LogCategory::Core, "Window restored ({}x{})", width, height);
        } else if (!m_Moving && (width != m_Width || height != m_Height)) {
            LogInfo(LogCategory::Core, "Window resized to {}x{}", width, height);
        }
        break;
    case WM_SETFOCUS:
        LogInfo(LogCategory::Core, "Window focus gained");
        break;
    case WM_KILLFOCUS:
        LogInfo(LogCategory::Core, "Window focus lost");
        break;
    case WM_DISPLAYCHANGE:
        LogInfo(LogCategory::Core, "Display mode changed: {}x{}, {} bits per pixel", width, height, wParam);
        break;
    case WM_ENTERSIZEMOVE:
        m_Moving = true;
        m_WidthBeforeMove = m_Width;
        m_HeightBeforeMove = m_Height;
        break;
    case WM_EXITSIZEMOVE:
        m_Moving = false;
        // Compared with the size at the start of the drag, so a plain move, or sizing back to
        // where it began, logs no resize.
        if (m_Width != m_WidthBeforeMove || m_Height != m_HeightBeforeMove)
            LogInfo(LogCategory::Core, "Window resized to {}x{}", m_Width, m_Height);
        if (std::string monitor = DescribeMonitor(); monitor != m_Monitor) {
            m_Monitor = std::move(monitor);
            LogInfo(LogCategory::Core, "Window moved to {}", m_Monitor);
        }
        break;
    case WM_DPICHANGED:
        // 96 DPI is 100%, so 144 is logged as 150%.
        LogInfo(LogCategory::Core, "DPI changed to {} ({:.0f}%)", LowWord(wParam), LowWord(wParam) * 100.0 / 96);
        break;
    default:
        break;
    }
}

} // namespace Engine
