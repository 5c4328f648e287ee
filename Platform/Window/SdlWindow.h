#pragma once

#include "Platform/Window/Window.h"

#include <chrono>
#include <mutex>
#include <vector>

struct SDL_Window;
struct SDL_Surface;

namespace Platform {

class WaylandPicture;

/// A window on the display.
class SdlWindow final : public Window {
public:
    static std::unique_ptr<SdlWindow> Create(WindowCreation creation);
    ~SdlWindow() override;

    void Show(bool activate) override;
    void SetTitle(const std::string& title) override;
    Rect GetClientArea() const override;
    Rect GetVisibleFrame() const override;
    void SetClientArea(const Rect& area) override;
    WindowPlacement GetPlacement() const override;
    void SetPlacement(const WindowPlacement& placement, bool activate) override;
    void SetFullscreen(bool fullscreen) override;
    bool IsForeground() const override;
    bool RegisterRawMouse() override;
    void PresentPixels(const void* pixels, int width, int height, std::size_t pitch,
                       const ForEachRow& forEachRow) override;

    bool WantsRawMouse() const { return m_RawMouse; }
    /// The display reported a change that the program didn't ask for: the user or the window manager made it.
    void HandleOutsideChange();
    /// Ends a drag that has rested, and shows the picture that another thread left.
    void Tick();
    /// Shows the last picture again.
    void Refresh();

private:
    using Clock = std::chrono::steady_clock;

    struct Picture {
        std::vector<std::uint32_t> Pixels;
        int Width = 0, Height = 0;
    };

    SdlWindow(WindowProcedure procedure, SDL_Window* window);
    void Close() override;
    ShowState GetShowState() const;
    /// Sends the messages for what differs from what the procedure was last told.
    void TellChanges();
    void ShowPicture(const void* pixels, int width, int height, std::size_t pitch);

    SDL_Window* m_Sdl = nullptr;
    bool m_RawMouse = false, m_Fullscreen = false;
    bool m_Presented = false;
    bool m_Watched = false; ///< Somebody plays: what runs by itself goes on behind other windows, and at night.
    std::unique_ptr<WaylandPicture> m_Wayland; ///< none on other displays

    Rect m_Told, m_Normal; ///< client areas
    ShowState m_ToldShow = ShowState::Normal;
    bool m_Dragging = false;
    Clock::time_point m_LastDrag;

    std::mutex m_PictureMutex;
    Picture m_Pending; ///< from another thread; no width: none
    Picture m_Shown;   ///< the one before, whose memory the next one gets
};

} // namespace Platform
