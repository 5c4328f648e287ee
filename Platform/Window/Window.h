#pragma once

#include "Platform/Window/Geometry.h"
#include "Platform/Window/Messages.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace Platform {

class Window;

/// Answers a window's messages. What it doesn't know goes to Window::DefaultProcedure.
using WindowProcedure =
    std::function<std::intptr_t(Window& window, std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam)>;

enum class ShowState : std::uint8_t { Normal, Minimized, Maximized };

/// Where a window stands when it is neither minimised nor maximised, and which of these it is now.
struct WindowPlacement {
    Rect Normal;
    ShowState Show = ShowState::Normal;
};

struct WindowCreation {
    std::string Title;
    int Width = 0, Height = 0; ///< of the client area
    WindowProcedure Procedure;
};

/// Calls work(row) for every row of a picture, maybe on several threads at once.
using ForEachRow = std::function<void(int rows, const std::function<void(int row)>& work)>;

/// A top-level window. Rectangles are those of the client area on the screen; the frame around it belongs to the window
/// manager. Everything but PresentPixels is called on the thread that created the window.
class Window {
public:
    virtual ~Window();
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    /// A hidden window on the display, or an off-screen one that behaves the same. Nothing when the system refuses.
    static std::unique_ptr<Window> Create(WindowCreation creation);

    /// False once the window is destroyed; the record stays valid, and its other operations do nothing.
    bool IsOpen() const { return m_Open; }
    /// Sends WM_DESTROY and WM_NCDESTROY and takes the window off the screen.
    void Destroy();

    virtual void Show(bool activate) = 0;
    virtual void SetTitle(const std::string& title) = 0;

    virtual Rect GetClientArea() const = 0;
    /// With the frame that the window manager draws around it.
    virtual Rect GetVisibleFrame() const = 0;
    virtual void SetClientArea(const Rect& area) = 0;
    virtual WindowPlacement GetPlacement() const = 0;
    virtual void SetPlacement(const WindowPlacement& placement, bool activate) = 0;
    /// Fills its monitor without a frame, or takes the frame back. Leaving it, the caller restores the placement.
    virtual void SetFullscreen(bool fullscreen) = 0;
    virtual bool IsForeground() const = 0;

    /// Asks for WM_INPUT messages; false when the system can't send them.
    virtual bool RegisterRawMouse() = 0;

    /// Shows a picture in the client area, stretched when the sizes differ. A pixel's bytes are red, green, blue and
    /// one unused; rows are `pitch` bytes apart. May be called on any thread: the picture is copied before this
    /// returns, and one from another thread appears when the window's thread next looks for messages.
    virtual void PresentPixels(const void* pixels, int width, int height, std::size_t pitch,
                               const ForEachRow& forEachRow) = 0;

    /// Calls the window's procedure at once.
    std::intptr_t Send(std::uint32_t message, std::uintptr_t wParam = 0, std::intptr_t lParam = 0);
    /// What windows do by themselves: WM_CLOSE destroys the window.
    std::intptr_t DefaultProcedure(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);

protected:
    explicit Window(WindowProcedure procedure) : m_Procedure(std::move(procedure)) {}

    virtual void Close() = 0;

private:
    WindowProcedure m_Procedure;
    bool m_Open = true;
};

/// A message on its way to a window; WM_QUIT has none.
struct Message {
    Window* Target = nullptr;
    std::uint32_t Id = 0;
    std::uintptr_t WParam = 0;
    std::intptr_t LParam = 0;
};

/// Takes the next waiting message, if there is one.
bool PeekMessage(Message& message);
/// Hands a message to its window.
void DispatchMessage(const Message& message);
/// Adds a message to the queue's end.
void PostMessage(Window& window, std::uint32_t message, std::uintptr_t wParam = 0, std::intptr_t lParam = 0);
void PostQuitMessage(int exitCode);

} // namespace Platform

/// The name by which the graphics interfaces know a window.
using HWND = Platform::Window*;
