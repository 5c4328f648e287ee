/*
 * Hands pictures to a Wayland compositor in shared memory. Create finds the compositor's wl_shm;
 * then each picture takes a Begin, which gives a free buffer to draw into, and a Show, which
 * passes it on. A buffer stays busy until the compositor releases it. Show also asks to be told
 * when the next frame is due, and IsHidden judges by how long the answer takes.
 */
#include "Platform/Window/WaylandPicture.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <wayland-client.h>

#include <cstdint>
#include <string_view>

#include <sys/mman.h>
#include <unistd.h>

namespace Platform {

std::unique_ptr<WaylandPicture> WaylandPicture::Create(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_WAYLAND) return nullptr;
    std::unique_ptr<WaylandPicture> picture(new WaylandPicture);
    picture->m_Display = info.info.wl.display;
    picture->m_Surface = info.info.wl.surface;
    picture->m_Queue = wl_display_create_queue(picture->m_Display);

    // With a queue of its own: SDL's doesn't know these objects.
    auto* display = static_cast<wl_display*>(wl_proxy_create_wrapper(picture->m_Display));
    // Set on a wrapper, so that SDL's own use of the display keeps its queue. The registry, and
    // what is made from it, inherits this one.
    wl_proxy_set_queue(reinterpret_cast<wl_proxy*>(display), picture->m_Queue);
    wl_registry* registry = wl_display_get_registry(display);
    wl_proxy_wrapper_destroy(display);
    // Static because the Wayland library keeps the pointer to a listener, not a copy.
    static constexpr wl_registry_listener kListener{
        [](void* shm, wl_registry* from, std::uint32_t name, const char* interface, std::uint32_t) {
            if (std::string_view(interface) == wl_shm_interface.name)
                *static_cast<wl_shm**>(shm) = static_cast<wl_shm*>(wl_registry_bind(from, name, &wl_shm_interface, 1));
        },
        [](void*, wl_registry*, std::uint32_t) {}};
    wl_registry_add_listener(registry, &kListener, &picture->m_Shm);
    // Waits until the compositor has announced its globals; by then m_Shm is set if it offers
    // shared memory.
    wl_display_roundtrip_queue(picture->m_Display, picture->m_Queue);
    wl_registry_destroy(registry);
    return picture->m_Shm ? std::move(picture) : nullptr;
}

WaylandPicture::~WaylandPicture() {
    // An answer that came later would write into the freed object.
    if (m_Question) wl_callback_destroy(m_Question);
    for (Buffer& buffer : m_Buffers) Free(buffer);
    if (m_Shm) wl_shm_destroy(m_Shm);
    // Last, as the objects attached to a queue have to be destroyed before it.
    wl_event_queue_destroy(m_Queue);
}

void WaylandPicture::Free(Buffer& buffer) {
    if (buffer.Proxy) wl_buffer_destroy(buffer.Proxy);
    SDL_FreeSurface(buffer.Surface);
    if (buffer.Pixels) munmap(buffer.Pixels, buffer.Size);
    // Cleared, so that freeing again does nothing and Allocate can start afresh.
    buffer = {};
}

bool WaylandPicture::Allocate(Buffer& buffer, int width, int height) const {
    Free(buffer);
    // A picture of 1920 x 1080 has a pitch of 7680 and takes 8294400 bytes.
    const int pitch = width * 4, size = pitch * height;
    const int file = memfd_create("picture", MFD_CLOEXEC);
    if (file < 0) return false;
    void* pixels = ftruncate(file, size) == 0
                       ? mmap(nullptr, static_cast<std::size_t>(size), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                       : MAP_FAILED;
    if (pixels != MAP_FAILED) {
        buffer.Pixels = pixels;
        buffer.Size = static_cast<std::size_t>(size);
        // Both this surface and the Wayland buffer below lie over the same memory in the same
        // format, so what is drawn here needs no further copy.
        buffer.Surface = SDL_CreateRGBSurfaceWithFormatFrom(pixels, width, height, 32, pitch, SDL_PIXELFORMAT_XRGB8888);

        wl_shm_pool* pool = wl_shm_create_pool(m_Shm, file, size);
        buffer.Proxy = wl_shm_pool_create_buffer(pool, 0, width, height, pitch, WL_SHM_FORMAT_XRGB8888);
        wl_shm_pool_destroy(pool);
        static constexpr wl_buffer_listener kListener{
            [](void* busy, wl_buffer*) { *static_cast<bool*>(busy) = false; }};
        // The listener keeps the address of Busy, so a buffer must stay where it is as long as its
        // proxy lives.
        wl_buffer_add_listener(buffer.Proxy, &kListener, &buffer.Busy);
    }
    close(file); // The mapping and the compositor keep the memory.
    return buffer.Surface != nullptr;
}

SDL_Surface* WaylandPicture::Begin(int width, int height) {
    // Forgotten first, so that Show does nothing after a Begin that failed.
    m_Next = nullptr;
    // Handles releases that have already been read from the connection, without waiting for more.
    wl_display_dispatch_queue_pending(m_Display, m_Queue);
    for (Buffer& buffer : m_Buffers) {
        // The compositor may still be reading it; drawing now could show a torn picture.
        if (buffer.Busy) continue;
        const SDL_Surface* has = buffer.Surface;
        if ((!has || has->w != width || has->h != height) && !Allocate(buffer, width, height)) return nullptr;
        m_Next = &buffer;
        return buffer.Surface;
    }
    return nullptr;
}

void WaylandPicture::Show() {
    if (!m_Next) return;
    m_Next->Busy = true;
    wl_surface_attach(m_Surface, m_Next->Proxy, 0, 0);
    // Marks the whole surface as changed, whatever its size; the compositor cuts this down to what
    // is there.
    wl_surface_damage(m_Surface, 0, 0, INT32_MAX, INT32_MAX);
    // One question at a time: while it is open, m_Asked keeps the time of the first picture
    // without an answer.
    if (!m_Question) {
        // Has to come before the commit, with which it takes effect. The callback inherits the
        // queue of SDL's surface, so the answer arrives while SDL handles its events.
        m_Question = wl_surface_frame(m_Surface);
        m_Asked = std::chrono::steady_clock::now();
        static constexpr wl_callback_listener kListener{[](void* question, wl_callback* answer, std::uint32_t) {
            wl_callback_destroy(answer);
            *static_cast<wl_callback**>(question) = nullptr;
        }};
        wl_callback_add_listener(m_Question, &kListener, &m_Question);
    }
    wl_surface_commit(m_Surface);
    wl_display_flush(m_Display);
    m_Next = nullptr;
}

bool WaylandPicture::IsHidden() const {
    // Compositors hold the answer back while a window can't be seen. Asked at 0 s and still open
    // at 1.2 s, it counts as hidden; an answer clears m_Question and ends that.
    return m_Question && std::chrono::steady_clock::now() - m_Asked > std::chrono::seconds(1);
}

} // namespace Platform
