#include "Application/DebugUi.h"

#include "Platform/Fonts/FontFiles.h"
#include "Platform/Window/Clipboard.h"
#include "Platform/Window/Cursor.h"
#include "Platform/Window/Monitors.h"
#include "Platform/Window/Window.h"

#include <algorithm>
#include <imgui.h>
#include <string>
#include <utility>

namespace Engine {

using namespace Platform;

namespace {

constexpr float kFontSize = 18;

constexpr std::pair<int, int> kKeys[] = {
    {ImGuiKey_Tab, VK_TAB},
    {ImGuiKey_LeftArrow, VK_LEFT},
    {ImGuiKey_RightArrow, VK_RIGHT},
    {ImGuiKey_UpArrow, VK_UP},
    {ImGuiKey_DownArrow, VK_DOWN},
    {ImGuiKey_PageUp, VK_PRIOR},
    {ImGuiKey_PageDown, VK_NEXT},
    {ImGuiKey_Home, VK_HOME},
    {ImGuiKey_End, VK_END},
    {ImGuiKey_Insert, VK_INSERT},
    {ImGuiKey_Delete, VK_DELETE},
    {ImGuiKey_Backspace, VK_BACK},
    {ImGuiKey_Space, VK_SPACE},
    {ImGuiKey_Enter, VK_RETURN},
    {ImGuiKey_Escape, VK_ESCAPE},
    {ImGuiKey_KeyPadEnter, VK_RETURN},
    {ImGuiKey_A, 'A'},
    {ImGuiKey_C, 'C'},
    {ImGuiKey_V, 'V'},
    {ImGuiKey_X, 'X'},
    {ImGuiKey_Y, 'Y'},
    {ImGuiKey_Z, 'Z'},
};

constexpr std::pair<ImGuiNavInput_, PadButton> kPadButtonInputs[] = {
    {ImGuiNavInput_Activate, PadA},
    {ImGuiNavInput_Cancel, PadB},
    {ImGuiNavInput_Menu, PadX},
    {ImGuiNavInput_Input, PadY},
    {ImGuiNavInput_DpadLeft, PadLeft},
    {ImGuiNavInput_DpadRight, PadRight},
    {ImGuiNavInput_DpadUp, PadUp},
    {ImGuiNavInput_DpadDown, PadDown},
    {ImGuiNavInput_FocusPrev, PadLeftShoulder},
    {ImGuiNavInput_FocusNext, PadRightShoulder},
    {ImGuiNavInput_TweakSlow, PadLeftShoulder},
    {ImGuiNavInput_TweakFast, PadRightShoulder},
};

CursorShape ShapeOf(ImGuiMouseCursor cursor) {
    switch (cursor) {
    case ImGuiMouseCursor_TextInput:
        return CursorShape::TextInput;
    case ImGuiMouseCursor_ResizeAll:
        return CursorShape::ResizeAll;
    case ImGuiMouseCursor_ResizeNS:
        return CursorShape::ResizeNS;
    case ImGuiMouseCursor_ResizeEW:
        return CursorShape::ResizeEW;
    case ImGuiMouseCursor_ResizeNESW:
        return CursorShape::ResizeNESW;
    case ImGuiMouseCursor_ResizeNWSE:
        return CursorShape::ResizeNWSE;
    case ImGuiMouseCursor_Hand:
        return CursorShape::Hand;
    case ImGuiMouseCursor_NotAllowed:
        return CursorShape::NotAllowed;
    default:
        return CursorShape::Arrow;
    }
}

void LoadFont(float size) {
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    ImFontConfig config;
    config.SizePixels = size;
    const FontFile file = FindFontFile("Open Sans");
    config.FontNo = file.Index;
    if (file.Path.empty() || !fonts.AddFontFromFileTTF(file.Path.c_str(), size, &config)) fonts.AddFontDefault(&config);
}

} // namespace

DebugUi::DebugUi(Platform::Window& window) {
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    io.IniFilename = nullptr;
    io.ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard | ImGuiConfigFlags_NavEnableGamepad;
    io.BackendFlags |= ImGuiBackendFlags_HasMouseCursors;
    for (const auto& [key, code] : kKeys) io.KeyMap[key] = code;
    io.GetClipboardTextFn = [](void*) {
        static std::string s_Text;
        s_Text = GetClipboardText();
        return s_Text.c_str();
    };
    io.SetClipboardTextFn = [](void*, const char* text) { SetClipboardText(text); };

    const float scale = static_cast<float>(NearestMonitor(window.GetClientArea()).Dpi) / 96;
    ImGui::StyleColorsDark();
    ImGui::GetStyle().ScaleAllSizes(scale);
    LoadFont(kFontSize * scale);
    io.Fonts->Build();
}

DebugUi::~DebugUi() {
    ImGui::DestroyContext();
}

void DebugUi::PressKey(std::size_t key, bool down) {
    if (key >= m_KeyDown.size()) return;
    m_KeyDown[key] = down;
    m_KeyPressed[key] |= down;
}

void DebugUi::PressMouse(std::size_t button, bool down) {
    m_MouseDown[button] = down;
    m_MousePressed[button] |= down;
}

void DebugUi::ReleaseAll() {
    m_KeyDown.fill(false);
    m_MouseDown.fill(false);
}

bool DebugUi::HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    ImGuiIO& io = ImGui::GetIO();
    const auto position = static_cast<std::uintptr_t>(lParam);
    const auto notches = [&] { return static_cast<float>(static_cast<std::int16_t>(HighWord(wParam))) / 120; };
    switch (message) {
    case WM_MOUSEMOVE:
        io.MousePos = {static_cast<float>(static_cast<std::int16_t>(LowWord(position))),
                       static_cast<float>(static_cast<std::int16_t>(HighWord(position)))};
        break;
    case WM_MOUSELEAVE:
        io.MousePos = {-FLT_MAX, -FLT_MAX};
        break;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
        PressMouse(0, message == WM_LBUTTONDOWN);
        break;
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP:
        PressMouse(1, message == WM_RBUTTONDOWN);
        break;
    case WM_MBUTTONDOWN:
    case WM_MBUTTONUP:
        PressMouse(2, message == WM_MBUTTONDOWN);
        break;
    case WM_MOUSEWHEEL:
        io.MouseWheel += notches();
        break;
    case WM_MOUSEHWHEEL:
        io.MouseWheelH += notches();
        break;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
        PressKey(wParam, true);
        break;
    case WM_KEYUP:
    case WM_SYSKEYUP:
        PressKey(wParam, false);
        break;
    case WM_CHAR:
        io.AddInputCharacter(static_cast<unsigned int>(wParam));
        break;
    case WM_KILLFOCUS:
        ReleaseAll();
        break;
    default:
        break;
    }
    return false;
}

void DebugUi::SetGamepad(const GamepadState& pad, bool free) {
    ImGuiIO& io = ImGui::GetIO();
    if (pad.Connected)
        io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
    else
        io.BackendFlags &= ~ImGuiBackendFlags_HasGamepad;
    std::fill(std::begin(io.NavInputs), std::end(io.NavInputs), 0.0f);
    if (!pad.Connected || !free) return;

    for (const auto& [input, button] : kPadButtonInputs) io.NavInputs[input] = pad.IsDown(button) ? 1.0f : 0.0f;
    const float x = pad.Axes[PadLeftStickX], y = pad.Axes[PadLeftStickY];
    io.NavInputs[ImGuiNavInput_LStickLeft] = std::max(-x, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickRight] = std::max(x, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickUp] = std::max(y, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickDown] = std::max(-y, 0.0f);
}

void DebugUi::BeginFrame(RenderSize size, float frameTime) {
    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = {static_cast<float>(size.Width), static_cast<float>(size.Height)};
    io.DeltaTime = std::max(frameTime, 1e-5f);
    for (std::size_t key = 0; key < m_KeyDown.size(); ++key) io.KeysDown[key] = m_KeyDown[key] || m_KeyPressed[key];
    for (std::size_t button = 0; button < m_MouseDown.size(); ++button)
        io.MouseDown[button] = m_MouseDown[button] || m_MousePressed[button];
    m_KeyPressed.fill(false);
    m_MousePressed.fill(false);
    io.KeyCtrl = io.KeysDown[VK_CONTROL];
    io.KeyShift = io.KeysDown[VK_SHIFT];
    io.KeyAlt = io.KeysDown[VK_MENU];

    if (!(io.ConfigFlags & ImGuiConfigFlags_NoMouseCursorChange)) SetCursorShape(ShapeOf(ImGui::GetMouseCursor()));
    ImGui::NewFrame();
}

UI::PointerState DebugUi::GetPointer() const {
    const ImGuiIO& io = ImGui::GetIO();
    UI::PointerState pointer;
    pointer.Valid = !io.WantCaptureMouse && io.MousePos.x > -1'000'000;
    pointer.X = io.MousePos.x;
    pointer.Y = io.MousePos.y;
    pointer.PrimaryDown = io.MouseDown[0];
    pointer.PrimaryClicked = io.MouseClicked[0];
    pointer.PrimaryReleased = io.MouseReleased[0];
    pointer.SecondaryClicked = io.MouseClicked[1];
    pointer.Wheel = io.MouseWheel;
    return pointer;
}

void DebugUi::EndFrame() {
    ImGui::Render();
}

} // namespace Engine
