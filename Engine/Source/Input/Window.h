#pragma once

#include "Platform/Window/Window.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {

/// A place in the monitor's work area.
struct WindowPosition {
    enum class Mode : std::uint8_t { Explicit, Left, Right, Center };

    Mode Where = Mode::Explicit;
    int X = 0, Y = 0; ///< from the work area's corner, for an explicit place
    bool Valid = false;
};

WindowPosition ParseWindowPosition(std::string_view text);
std::string DescribeWindowPosition(const WindowPosition& position);

/// Where the window goes at the start, and whether it takes the focus.
struct WindowPositionChoice {
    WindowPosition Position;
    bool Activate = true;
    std::string Source;
    std::vector<std::string> Warnings;
};

/// From the command line, else the environment; a quiet run keeps out of the way.
WindowPositionChoice ChooseWindowPosition(const std::optional<std::string>& option,
                                          const std::optional<std::string>& variable, bool quiet);

struct WindowDesc {
    std::string Title;
    int Width = 0, Height = 0; ///< of the client area
    WindowPosition Position;
    bool Activate = true;
};

/// What the settings remember of the window: its place when neither maximised nor fullscreen.
struct WindowPlacement {
    int X = 0, Y = 0, Width = 0, Height = 0;
    bool Maximized = false, Fullscreen = false;

    bool operator==(const WindowPlacement&) const = default;
};

/// The program's one window: it can fill its monitor and go back, remembers where it stood and logs what happens to it.
class Window {
public:
    /// Sees every message before the window does; true consumes it.
    using MessageHandler = std::function<bool(Platform::Window& window, std::uint32_t message, std::uintptr_t wParam,
                                              std::intptr_t lParam)>;

    /// Throws std::runtime_error when the system refuses.
    explicit Window(const WindowDesc& desc);
    ~Window();
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    /// Null once the window is destroyed.
    Platform::Window* GetHandle() const;
    void AddMessageHandler(MessageHandler handler);
    void SetTitle(const std::string& title);

    int GetWidth() const { return m_Width; }
    int GetHeight() const { return m_Height; }
    bool IsMinimized() const { return m_Minimized; }
    bool IsFocused() const { return m_Focused; }
    bool IsFullscreen() const { return m_Fullscreen; }
    /// Whether the client area changed since the last call.
    bool TakeResized() { return std::exchange(m_Resized, false); }

    /// Moves the window there; false when it can't be moved now.
    bool Place(const WindowPosition& position);
    void PlaceAndLog(const WindowPosition& position);
    void SetFullscreen(bool fullscreen);
    WindowPlacement GetPlacement() const;
    void RestorePlacement(const WindowPlacement& placement);

private:
    std::intptr_t HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);
    void LogMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);
    std::string DescribeMonitor() const;

    std::unique_ptr<Platform::Window> m_Window;
    std::vector<MessageHandler> m_Handlers;
    int m_Width = 0, m_Height = 0;
    bool m_Minimized = false, m_Focused = true, m_Resized = false;
    bool m_Maximized = false; ///< a minimised window comes back as it was
    bool m_Fullscreen = false, m_Activate = true, m_Closing = false;
    bool m_Moving = false; ///< the player drags or sizes it
    int m_WidthBeforeMove = 0, m_HeightBeforeMove = 0;
    std::string m_Monitor;
    Platform::WindowPlacement m_Windowed; ///< from before fullscreen
};

} // namespace Engine
