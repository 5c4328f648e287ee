#pragma once

#include "Platform/Window/Window.h"

#include <mutex>
#include <vector>

namespace Platform {

/// The window of a machine without a display. It has the focus once shown with activation, and gets the messages that
/// tests and unattended runs post to it.
class OffscreenWindow final : public Window {
public:
    explicit OffscreenWindow(WindowCreation creation);
    ~OffscreenWindow() override;

    void Show(bool activate) override;
    void SetTitle(const std::string&) override {}

    Rect GetClientArea() const override { return m_Area; }
    Rect GetVisibleFrame() const override { return m_Area; }
    void SetClientArea(const Rect& area) override;
    WindowPlacement GetPlacement() const override { return {m_Normal, m_Show}; }
    void SetPlacement(const WindowPlacement& placement, bool activate) override;
    void SetFullscreen(bool fullscreen) override;
    bool IsForeground() const override { return m_Foreground; }

    bool RegisterRawMouse() override { return true; }
    void PresentPixels(const void* pixels, int width, int height, std::size_t pitch,
                       const ForEachRow& forEachRow) override;

    /// Keeps a copy of each presented picture from now on, for tests to look at.
    void KeepPictures() { m_KeepPictures = true; }
    struct Picture {
        int Width = 0, Height = 0;
        std::vector<std::uint32_t> Pixels;
    };
    Picture GetPicture() const;

private:
    void Close() override;
    void Activate();
    void Change(const Rect& area, ShowState show);

    Rect m_Area, m_Normal;
    ShowState m_Show = ShowState::Normal;
    bool m_Foreground = false, m_Fullscreen = false;

    mutable std::mutex m_PictureMutex;
    bool m_KeepPictures = false;
    Picture m_Picture;
};

} // namespace Platform
