/*
 * Keeps one message queue for the windows of the process and carries each message to its window's
 * procedure. PostMessage appends, PeekMessage takes the front, and DispatchMessage passes it to
 * Send, which falls back on DefaultProcedure when a window has no procedure. The exit code lies
 * outside the queue, so WM_QUIT comes only after the waiting messages.
 */
#include "Platform/Window/Window.h"

#include "Platform/Window/Display.h"
#include "Platform/Window/OffscreenWindow.h"
#include "Platform/Window/SdlWindow.h"

#include <algorithm>
#include <deque>
#include <optional>

namespace Platform {

namespace {

std::deque<Message> s_Queue;
std::optional<int> s_QuitCode;

} // namespace

std::unique_ptr<Window> Window::Create(WindowCreation creation) {
    if (!StartDisplay()) return std::make_unique<OffscreenWindow>(std::move(creation));
    return SdlWindow::Create(std::move(creation));
}

Window::~Window() {
    // Queued messages hold a bare pointer to their window, so they must go before it does.
    std::erase_if(s_Queue, [this](const Message& message) { return message.Target == this; });
}

void Window::Destroy() {
    if (!m_Open) return;
    Send(WM_DESTROY);
    Close();
    // WM_NCDESTROY still arrives after this, because Send doesn't look at m_Open as
    // DispatchMessage does.
    m_Open = false;
    Send(WM_NCDESTROY);
}

std::intptr_t Window::Send(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    return m_Procedure ? m_Procedure(*this, message, wParam, lParam) : DefaultProcedure(message, wParam, lParam);
}

std::intptr_t Window::DefaultProcedure(std::uint32_t message, std::uintptr_t, std::intptr_t) {
    if (message == WM_CLOSE) Destroy();
    return 0;
}

bool PeekMessage(Message& message) {
    if (s_Queue.empty()) PumpDisplay();
    if (!s_Queue.empty()) {
        message = s_Queue.front();
        s_Queue.pop_front();
        return true;
    }
    if (!s_QuitCode) return false;
    message = {nullptr, WM_QUIT, static_cast<std::uintptr_t>(*s_QuitCode), 0};
    // One call to PostQuitMessage gives one WM_QUIT.
    s_QuitCode.reset();
    return true;
}

void DispatchMessage(const Message& message) {
    if (message.Target && message.Target->IsOpen()) message.Target->Send(message.Id, message.WParam, message.LParam);
}

void PostMessage(Window& window, std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    s_Queue.push_back({&window, message, wParam, lParam});
}

void PostQuitMessage(int exitCode) {
    s_QuitCode = exitCode;
}

} // namespace Platform
