/*
 * Wraps an SDL window and turns its changes into window messages. Whether the program or the user
 * changed something, TellChanges compares the window with what was last told and sends only the
 * difference. Pictures presented on the main thread are drawn at once; those of other threads wait
 * in m_Pending until Tick fetches them, so Tick has to run regularly. Drawing goes through
 * WaylandPicture where there is one, else through SDL's window surface. After Close m_Sdl is null,
 * and the methods that need the window do nothing.
 */
#include "Platform/Window/SdlWindow.h"

#include "Platform/Window/Display.h"
#include "Platform/Window/PixelCopy.h"
#include "Platform/Window/WaylandPicture.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <thread>
#include <utility>

namespace Platform {

namespace {

/// A display doesn't say when a drag of the window ends: it has, when nothing moved for so long.
constexpr std::chrono::milliseconds kDragRest{250};

// Taken during static initialisation, which in an ordinary program runs on the thread that then
// enters main. PresentPixels uses it to decide between drawing and handing over.
const std::thread::id s_MainThread = std::this_thread::get_id();

/// What the window manager says on X: the library forgets it once the window was minimised.
bool IsMaximizedOnX(SDL_Window* window) {
    SDL_SysWMinfo info;
    // SDL compares this version with its own and refuses the call when it isn't filled in.
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return false;
    Display* display = info.info.x11.display;
    Atom type = 0;
    int bits = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* states = nullptr;
    // Reads up to 64 entries. When the window has no such property, count stays 0 and the window
    // passes as not maximised.
    XGetWindowProperty(display, info.info.x11.window, XInternAtom(display, "_NET_WM_STATE", False), 0, 64, False,
                       XA_ATOM, &type, &bits, &count, &rest, &states);
    // Xlib hands out 32-bit items as longs, the size of an Atom, so the cast fits on 64-bit
    // systems too.
    const std::span all(reinterpret_cast<const Atom*>(states), count);
    const auto has = [&](const char* name) { return std::ranges::count(all, XInternAtom(display, name, False)) > 0; };
    // A window that fills half of the screen has one of them.
    const bool isMaximized = has("_NET_WM_STATE_MAXIMIZED_VERT") && has("_NET_WM_STATE_MAXIMIZED_HORZ");
    if (states) XFree(states);
    return isMaximized;
}

} // namespace

std::unique_ptr<SdlWindow> SdlWindow::Create(WindowCreation creation) {
    // Created hidden, so that nothing appears before Show.
    SDL_Window* window = SDL_CreateWindow(creation.Title.c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
                                          creation.Width, creation.Height, SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE);
    if (!window) return nullptr;
    return std::unique_ptr<SdlWindow>(new SdlWindow(std::move(creation.Procedure), window));
}

SdlWindow::SdlWindow(WindowProcedure procedure, SDL_Window* window) : Window(std::move(procedure)), m_Sdl(window) {
    // Leads from the SDL window back to this object, for code that has only the former.
    SDL_SetWindowData(m_Sdl, "Window", this);
    // Starting from the area as it is, the first TellChanges reports only what has changed since.
    m_Told = m_Normal = GetClientArea();
    m_Wayland = WaylandPicture::Create(m_Sdl);
}

SdlWindow::~SdlWindow() {
    // Done here, while this class's overrides can still be reached; in the base class's destructor
    // a virtual call would no longer get to them.
    Destroy();
}

void SdlWindow::Close() {
    // The picture uses the surface that belongs to the SDL window, so it has to go first.
    m_Wayland.reset();
    SDL_DestroyWindow(m_Sdl);
    m_Sdl = nullptr;
}

void SdlWindow::Show(bool activate) {
    if (!m_Sdl) return;
    m_Watched = activate;
    // SDL reads the hint while showing the window, so it must be set before.
    SDL_SetHint(SDL_HINT_WINDOW_NO_ACTIVATION_WHEN_SHOWN, activate ? "0" : "1");
    SDL_ShowWindow(m_Sdl);
    // The window manager places the window and says how wide its frame is.
    PumpDisplay();
    TellChanges();
}

void SdlWindow::SetTitle(const std::string& title) {
    if (m_Sdl) SDL_SetWindowTitle(m_Sdl, title.c_str());
}

Rect SdlWindow::GetClientArea() const {
    if (!m_Sdl) return {};
    int x = 0, y = 0, width = 0, height = 0;
    SDL_GetWindowPosition(m_Sdl, &x, &y);
    SDL_GetWindowSize(m_Sdl, &width, &height);
    return {x, y, x + width, y + height};
}

Rect SdlWindow::GetVisibleFrame() const {
    Rect frame = GetClientArea();
    int top = 0, left = 0, bottom = 0, right = 0;
    // Where the display can't tell the borders, the client area stands for the frame. With a
    // client top of 130 and a title bar of 30, the frame starts at 100.
    if (m_Sdl && !m_Fullscreen && SDL_GetWindowBordersSize(m_Sdl, &top, &left, &bottom, &right) == 0) {
        frame.Left -= left;
        frame.Top -= top;
        frame.Right += right;
        frame.Bottom += bottom;
    }
    return frame;
}

void SdlWindow::SetClientArea(const Rect& area) {
    if (!m_Sdl) return;
    const Rect now = GetClientArea();
    if (now.Width() != area.Width() || now.Height() != area.Height())
        SDL_SetWindowSize(m_Sdl, area.Width(), area.Height());
    if (now.Left != area.Left || now.Top != area.Top) SDL_SetWindowPosition(m_Sdl, area.Left, area.Top);
    TellChanges();
}

ShowState SdlWindow::GetShowState() const {
    const std::uint32_t flags = m_Sdl ? SDL_GetWindowFlags(m_Sdl) : 0;
    // Checked first, since a minimised window can still carry the mark of a maximised one. On
    // Wayland, being hidden counts as minimised, but only for a window shown with activation.
    if (flags & SDL_WINDOW_MINIMIZED || (m_Watched && m_Wayland && m_Wayland->IsHidden())) return ShowState::Minimized;
    // Fullscreen is reported as normal, whatever the window was before.
    const bool isMaximized = m_Sdl && !m_Fullscreen && (flags & SDL_WINDOW_MAXIMIZED || IsMaximizedOnX(m_Sdl));
    return isMaximized ? ShowState::Maximized : ShowState::Normal;
}

WindowPlacement SdlWindow::GetPlacement() const {
    return {m_Normal, GetShowState()};
}

void SdlWindow::SetPlacement(const WindowPlacement& placement, bool activate) {
    if (!m_Sdl) return;
    // Back to normal first, as the size set next is meant for that state.
    if (GetShowState() != ShowState::Normal) SDL_RestoreWindow(m_Sdl);
    SetClientArea(placement.Normal);
    // TellChanges, called within SetClientArea, may have noted another area, or none while the
    // window still counted as maximised. So the wanted one is stored before maximising.
    m_Normal = placement.Normal;
    if (placement.Show == ShowState::Maximized) SDL_MaximizeWindow(m_Sdl);
    if (activate) SDL_RaiseWindow(m_Sdl);
    TellChanges();
}

void SdlWindow::SetFullscreen(bool fullscreen) {
    if (!m_Sdl) return;
    // The display may still have to tell of the last change of size; after this one it would read as a new one.
    SDL_PumpEvents();
    // Set before TellChanges, which would otherwise store the screen's area as the normal one.
    m_Fullscreen = fullscreen;
    SDL_SetWindowFullscreen(m_Sdl, fullscreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    TellChanges();
}

bool SdlWindow::IsForeground() const {
    return m_Sdl && SDL_GetWindowFlags(m_Sdl) & SDL_WINDOW_INPUT_FOCUS;
}

bool SdlWindow::RegisterRawMouse() {
    m_RawMouse = m_Sdl != nullptr;
    return m_RawMouse;
}

void SdlWindow::TellChanges() {
    if (!m_Sdl) return;
    const Rect area = GetClientArea();
    // The told values are replaced before sending, so a handler that changes the window again
    // starts from the new ones and nothing is told twice.
    const Rect told = std::exchange(m_Told, area);
    const ShowState show = GetShowState();
    const ShowState toldShow = std::exchange(m_ToldShow, show);
    if (show == ShowState::Normal && !m_Fullscreen) m_Normal = area;

    if (area.Left != told.Left || area.Top != told.Top) Send(WM_MOVE, 0, MakeWords(area.Left, area.Top));
    // A window moved from 100..900 to 120..920 is still 800 wide: it gets WM_MOVE above and no
    // WM_SIZE.
    if (area.Width() == told.Width() && area.Height() == told.Height() && show == toldShow) return;
    if (show == ShowState::Minimized)
        Send(WM_SIZE, SIZE_MINIMIZED);
    else
        Send(WM_SIZE, show == ShowState::Maximized ? SIZE_MAXIMIZED : SIZE_RESTORED,
             MakeWords(area.Width(), area.Height()));
}

void SdlWindow::HandleOutsideChange() {
    // Compared before TellChanges, which overwrites m_Told. A change of area that comes with
    // another show state, or in fullscreen, is no drag.
    const bool drag = GetShowState() == m_ToldShow && !m_Fullscreen && GetClientArea() != m_Told;
    if (drag) {
        // Each movement starts the rest anew: with changes at 0, 100 and 200 ms, the drag ends at
        // the first Tick from 450 ms on.
        m_LastDrag = Clock::now();
        if (!std::exchange(m_Dragging, true)) Send(WM_ENTERSIZEMOVE);
    }
    TellChanges();
}

void SdlWindow::Tick() {
    if (m_Wayland) TellChanges(); // nothing else tells that it is hidden
    if (m_Dragging && Clock::now() - m_LastDrag >= kDragRest) {
        m_Dragging = false;
        Send(WM_EXITSIZEMOVE);
    }
    {
        const std::lock_guard lock(m_PictureMutex);
        if (m_Pending.Width == 0) return;
        // Swapping hands the old picture's memory to the next one instead of allocating again. A
        // width of 0 then marks the place as empty.
        std::swap(m_Shown, m_Pending);
        m_Pending.Width = 0;
    }
    // Drawn after the lock is released, so that a presenting thread needn't wait for it. Tick
    // alone uses m_Shown.
    ShowPicture(m_Shown.Pixels.data(), m_Shown.Width, m_Shown.Height, static_cast<std::size_t>(m_Shown.Width) * 4);
}

void SdlWindow::PresentPixels(const void* pixels, int width, int height, std::size_t pitch,
                              const ForEachRow& forEachRow) {
    if (width <= 0 || height <= 0) return;
    if (std::this_thread::get_id() == s_MainThread) {
        ShowPicture(pixels, width, height, pitch);
        return;
    }
    const std::lock_guard lock(m_PictureMutex);
    // A picture that Tick hasn't fetched yet is overwritten: only the newest counts.
    m_Pending.Width = width;
    m_Pending.Height = height;
    m_Pending.Pixels.resize(static_cast<std::size_t>(width) * height);
    forEachRow(height, [&](int row) {
        std::memcpy(m_Pending.Pixels.data() + static_cast<std::size_t>(row) * width,
                    static_cast<const std::byte*>(pixels) + row * pitch, static_cast<std::size_t>(width) * 4);
    });
}

void SdlWindow::ShowPicture(const void* pixels, int width, int height, std::size_t pitch) {
    if (!m_Sdl) return;
    int pixelsWide = 0, pixelsHigh = 0;
    SDL_GetWindowSizeInPixels(m_Sdl, &pixelsWide, &pixelsHigh);
    // On a scaled display the window has more pixels than its size says, so the buffer goes by
    // pixels. Begin gives null while it has no free buffer, and this picture is then skipped.
    SDL_Surface* surface = m_Wayland ? m_Wayland->Begin(pixelsWide, pixelsHigh) : SDL_GetWindowSurface(m_Sdl);
    if (!surface || surface->format->BytesPerPixel != 4) return;

    // The given pixels have red in the lowest byte. A surface with blue there and the same size
    // needs only the swap; anything else is converted and stretched.
    const bool blueFirst = surface->format->Bmask == 0xFF;
    if (surface->w == width && surface->h == height && blueFirst) {
        CopySwappingRedAndBlue(surface->pixels, static_cast<std::size_t>(surface->pitch), pixels, pitch, width, height);
    } else {
        SDL_Surface* source = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<void*>(pixels), width, height, 32,
                                                                 static_cast<int>(pitch), SDL_PIXELFORMAT_XBGR8888);
        SDL_Surface* converted = source ? SDL_ConvertSurface(source, surface->format, 0) : nullptr;
        // The stretch needs both surfaces in the same format, hence the conversion before it.
        if (converted) SDL_SoftStretchLinear(converted, nullptr, surface, nullptr);
        SDL_FreeSurface(converted);
        // Frees only the wrapper: the pixels stay the caller's.
        SDL_FreeSurface(source);
    }
    if (m_Wayland)
        m_Wayland->Show();
    else
        SDL_UpdateWindowSurface(m_Sdl);
    m_Presented = true;
}

void SdlWindow::Refresh() {
    // SDL drops the window surface when the size changes, and the update fails without a valid
    // one, so it is asked for first.
    if (m_Sdl && m_Presented && !m_Wayland && SDL_GetWindowSurface(m_Sdl)) SDL_UpdateWindowSurface(m_Sdl);
}

} // namespace Platform
