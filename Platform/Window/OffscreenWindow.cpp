/*
 * Keeps position, show state and focus as plain values where there is no display. Requests for
 * another area or state go through Change, which stores them and sends the move and size messages
 * for what differs. Pictures are dropped unless keeping them was switched on; then the last one is
 * copied under a mutex, so that one thread can present while another fetches a copy.
 */
#include "Platform/Window/OffscreenWindow.h"

#include "Platform/Window/Monitors.h"

#include <cstring>
#include <utility>

namespace Platform {

OffscreenWindow::OffscreenWindow(WindowCreation creation) : Window(std::move(creation.Procedure)) {
    const Rect screen = NearestMonitor({}).Area;
    const int left = (screen.Width() - creation.Width) / 2, top = (screen.Height() - creation.Height) / 2;
    m_Area = m_Normal = {left, top, left + creation.Width, top + creation.Height};
}

OffscreenWindow::~OffscreenWindow() {
    Destroy();
}

void OffscreenWindow::Show(bool activate) {
    if (activate) Activate();
}

void OffscreenWindow::Activate() {
    // A window that has the focus already gets no second message.
    if (m_Foreground || !IsOpen()) return;
    m_Foreground = true;
    Send(WM_SETFOCUS);
}

void OffscreenWindow::SetClientArea(const Rect& area) {
    Change(area, ShowState::Normal);
}

void OffscreenWindow::SetPlacement(const WindowPlacement& placement, bool activate) {
    // Stored here because Change records only areas of the normal state, and a maximised window
    // needs one to come back to.
    m_Normal = placement.Normal;
    Change(placement.Show == ShowState::Maximized ? NearestMonitor(placement.Normal).WorkArea : placement.Normal,
           placement.Show);
    if (activate) Activate();
}

void OffscreenWindow::SetFullscreen(bool fullscreen) {
    // Set before Change, which would otherwise record the screen's area as the normal one and
    // leave nothing to return to.
    m_Fullscreen = fullscreen;
    Change(fullscreen ? NearestMonitor(m_Area).Area : m_Normal, ShowState::Normal);
}

void OffscreenWindow::Change(const Rect& area, ShowState show) {
    if (!IsOpen()) return;
    // The new values are in place before any message goes out, so a handler that asks the window
    // sees them.
    const Rect before = std::exchange(m_Area, area);
    const ShowState showBefore = std::exchange(m_Show, show);
    if (show == ShowState::Normal && !m_Fullscreen) m_Normal = area;

    if (before.Left != area.Left || before.Top != area.Top) Send(WM_MOVE, 0, MakeWords(area.Left, area.Top));
    if (before.Width() == area.Width() && before.Height() == area.Height() && showBefore == show) return;
    if (show == ShowState::Minimized)
        Send(WM_SIZE, SIZE_MINIMIZED);
    else
        Send(WM_SIZE, show == ShowState::Maximized ? SIZE_MAXIMIZED : SIZE_RESTORED,
             MakeWords(area.Width(), area.Height()));
}

void OffscreenWindow::PresentPixels(const void* pixels, int width, int height, std::size_t pitch,
                                    const ForEachRow& forEachRow) {
    const std::lock_guard lock(m_PictureMutex);
    if (!m_KeepPictures) return;
    m_Picture.Width = width;
    m_Picture.Height = height;
    m_Picture.Pixels.resize(static_cast<std::size_t>(width) * height);
    // Each row has its own place in the copy, so the order of rows doesn't matter. The copy is
    // packed, while the source's pitch may be wider than its pixels.
    forEachRow(height, [&](int row) {
        std::memcpy(&m_Picture.Pixels[static_cast<std::size_t>(row) * width],
                    static_cast<const std::byte*>(pixels) + row * pitch, static_cast<std::size_t>(width) * 4);
    });
}

OffscreenWindow::Picture OffscreenWindow::GetPicture() const {
    const std::lock_guard lock(m_PictureMutex);
    return m_Picture;
}

void OffscreenWindow::Close() {
    m_Foreground = false;
}

} // namespace Platform
