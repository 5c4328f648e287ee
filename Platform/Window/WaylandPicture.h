#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <memory>

struct SDL_Surface;
struct SDL_Window;
struct wl_buffer;
struct wl_callback;
struct wl_display;
struct wl_event_queue;
struct wl_shm;
struct wl_surface;

namespace Platform {

/// Pictures for a window on Wayland, in memory that the compositor reads: SDL would send them through a graphics
/// library, which copies them twice more.
class WaylandPicture {
public:
    /// Nothing when the window isn't one of Wayland.
    static std::unique_ptr<WaylandPicture> Create(SDL_Window* window);
    ~WaylandPicture();

    /// Where to draw the next picture; null while the compositor still reads all earlier ones, or without memory.
    SDL_Surface* Begin(int width, int height);
    /// Hands over the picture that was begun last.
    void Show();
    /// For a while the compositor has had no use for another picture: the window is minimised, covered or elsewhere.
    bool IsHidden() const;

private:
    struct Buffer {
        void* Pixels = nullptr;
        std::size_t Size = 0; ///< of the pixels, in bytes
        SDL_Surface* Surface = nullptr;
        wl_buffer* Proxy = nullptr;
        bool Busy = false; ///< the compositor reads it
    };

    WaylandPicture() = default;
    static void Free(Buffer& buffer);
    bool Allocate(Buffer& buffer, int width, int height) const;

    wl_display* m_Display = nullptr;
    wl_surface* m_Surface = nullptr;
    wl_event_queue* m_Queue = nullptr;
    wl_shm* m_Shm = nullptr;
    std::array<Buffer, 3> m_Buffers;
    Buffer* m_Next = nullptr; ///< the one begun

    wl_callback* m_Question = nullptr; ///< whether the compositor wants another picture; null once it does
    std::chrono::steady_clock::time_point m_Asked;
};

} // namespace Platform
