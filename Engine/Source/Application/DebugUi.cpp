/*
 * Feeds window messages and gamepad state to Dear ImGui and works out whether the game's UI may
 * use the pointer. Input gathers in members between frames. OpenWindows hands it to ImGui and
 * starts the ImGui frame, either from BeginFrame, if windows were in use the frame before, or at
 * the first call by other code. EndFrame finishes that frame if there is one, and then forgets the
 * input that counts for a single frame. Without windows ImGui's frame functions aren't called.
 */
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

// In pixels at 96 DPI. The constructor scales the first three by the monitor's DPI and loads the
// note sizes as they are.
constexpr float kFontSize = 18, kDialogSize = 24, kHeadingSize = 36, kNoteSizes[] = {18, 36};

// Fills io.KeyMap, which tells ImGui at which index of io.KeysDown it finds a key. The indices are
// virtual-key codes, so PassInput can copy the keys without translating them.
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
    {ImGuiKey_A, 'A'},
    {ImGuiKey_C, 'C'},
    {ImGuiKey_V, 'V'},
    {ImGuiKey_X, 'X'},
    {ImGuiKey_Y, 'Y'},
    {ImGuiKey_Z, 'Z'},
};

// The shoulder buttons stand here twice, since they change the focus and also the speed of
// tweaking a value. PassInput sets both inputs from the same button.
constexpr std::pair<int, PadButton> kPadButtonInputs[] = {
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

// Cursors without a case of their own, ImGuiMouseCursor_None among them, become the arrow.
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

// Adds one font to the atlas per call, so the order of the calls gives the fonts their indices.
void LoadFont(const char* family, int weight, float size) {
    ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
    ImFontConfig config;
    config.SizePixels = size;
    const FontFile file = FindFontFile(family, weight);
    // One file can hold several faces; this picks the right one.
    config.FontNo = file.Index;
    // The default font takes the place of a missing one, so that the fonts after it keep their
    // indices.
    if (file.Path.empty() || !fonts.AddFontFromFileTTF(file.Path.c_str(), size, &config)) fonts.AddFontDefault(&config);
}

} // namespace

DebugUi::DebugUi(Platform::Window& window) {
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    // Without a file name ImGui neither loads nor saves the layout of its windows.
    io.IniFilename = nullptr;
    io.ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard | ImGuiConfigFlags_NavEnableGamepad;
    io.BackendFlags |= ImGuiBackendFlags_HasMouseCursors;
    io.BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset; // a window may have any number of vertices
    for (const auto& [key, code] : kKeys) io.KeyMap[key] = code;
    io.GetClipboardTextFn = [](void*) {
        // ImGui gets a bare pointer, so the text has to outlive this call. It stays good until the
        // next paste replaces it.
        static std::string s_Text;
        s_Text = GetClipboardText();
        return s_Text.c_str();
    };
    io.SetClipboardTextFn = [](void*, const char* text) { SetClipboardText(text); };

    // At 144 DPI the scale is 1.5, and the font of 18 pixels is loaded with 27.
    const float scale = static_cast<float>(NearestMonitor(window.GetClientArea()).Dpi) / 96;
    ImGui::StyleColorsDark();
    ImGui::GetStyle().ScaleAllSizes(scale);
    // The first font in the atlas is the one that ImGui uses unless told otherwise.
    LoadFont("Open Sans", 400, kFontSize * scale);
    // In the order of TextFace.
    LoadFont("Open Sans", 400, kDialogSize * scale);
    LoadFont("Roboto Condensed", 700, kHeadingSize * scale);
    for (const float size : kNoteSizes) LoadFont("Open Sans", 600, size);
    io.Fonts->Build();
}

DebugUi::~DebugUi() {
    ImGui::DestroyContext();
}

// ---- Input ----

void DebugUi::PressKey(std::size_t key, bool down) {
    // The bitset's operator[] checks no range, and the key comes straight from a message.
    if (key >= m_KeysHeld.size()) return;
    m_KeysHeld[key] = down;
    // Stays set until EndFrame, so a key that goes down and up between two frames still counts as
    // down for one.
    if (down) m_KeysPressed.set(key);
}

void DebugUi::PressMouse(std::size_t button, bool down) {
    m_Buttons[button].Held = down;
    m_Buttons[button].Pressed |= down;
}

// After the focus is lost, releases go to another window, and the keys would seem held for good.
// Presses not yet seen by a frame are kept.
void DebugUi::ReleaseAll() {
    m_KeysHeld.reset();
    for (Button& button : m_Buttons) button.Held = false;
}

bool DebugUi::HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    const auto position = static_cast<std::uintptr_t>(lParam);
    // The high word is signed and counts 120 to a notch: -240 gives -2.
    const auto notches = [&] { return static_cast<float>(static_cast<std::int16_t>(HighWord(wParam))) / 120; };
    switch (message) {
    case WM_MOUSEMOVE:
        // Signed as well, because the pointer can be left of the client area or above it: 0xFFFF
        // means -1, not 65535.
        m_PointerX = static_cast<float>(static_cast<std::int16_t>(LowWord(position)));
        m_PointerY = static_cast<float>(static_cast<std::int16_t>(HighWord(position)));
        break;
    case WM_MOUSELEAVE:
        m_PointerX = m_PointerY = kNowhere;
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
        m_Wheel += notches();
        break;
    case WM_MOUSEHWHEEL:
        m_WheelSideways += notches();
        break;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN: {
        // Alt+Enter means the program's window. Alt may be let go first, and Enter then repeats without it.
        const bool isRepeat = (lParam & 1 << 30) != 0;
        // Bit 30 says that the key was down before this message. Skipping repeats loses nothing,
        // as the key stays held from its first message to its release.
        if (!isRepeat && !(message == WM_SYSKEYDOWN && wParam == VK_RETURN)) PressKey(wParam, true);
        break;
    }
    case WM_KEYUP:
    case WM_SYSKEYUP:
        PressKey(wParam, false);
        break;
    case WM_CHAR:
        m_Text.push_back(static_cast<std::uint32_t>(wParam));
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
    m_Pad = pad;
    m_PadFree = free;
}

// Runs just before ImGui::NewFrame, which reads all this. It changes none of the gathered input;
// EndFrame clears that.
void DebugUi::PassInput() const {
    ImGuiIO& io = ImGui::GetIO();
    for (std::size_t key = 0; key < m_KeysHeld.size(); ++key) io.KeysDown[key] = m_KeysHeld[key] || m_KeysPressed[key];
    io.KeyCtrl = io.KeysDown[VK_CONTROL];
    io.KeyShift = io.KeysDown[VK_SHIFT];
    io.KeyAlt = io.KeysDown[VK_MENU];
    for (const std::uint32_t character : m_Text) io.AddInputCharacter(character);

    for (std::size_t button = 0; button < m_Buttons.size(); ++button) io.MouseDown[button] = m_Buttons[button].IsDown();
    io.MousePos = {m_PointerX, m_PointerY};
    io.MouseWheel = m_Wheel;
    io.MouseWheelH = m_WheelSideways;

    if (m_Pad.Connected)
        io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
    else
        io.BackendFlags &= ~ImGuiBackendFlags_HasGamepad;
    // Cleared before the return below, so that a pad which was unplugged or is no longer free
    // leaves no input pressed.
    std::fill(std::begin(io.NavInputs), std::end(io.NavInputs), 0.0f);
    if (!m_Pad.Connected || !m_PadFree) return;
    for (const auto& [input, button] : kPadButtonInputs) io.NavInputs[input] = m_Pad.IsDown(button) ? 1.0f : 0.0f;
    // Has to come after the loop that fills KeysDown, which would overwrite it.
    io.KeysDown[VK_GAMEPAD_B] = m_Pad.IsDown(PadB); // a key, too: windows ask whether it was just pressed
    const float x = m_Pad.Axes[PadLeftStickX], y = m_Pad.Axes[PadLeftStickY];
    // ImGui wants each direction as its own value from 0 up: x = -0.5 gives 0.5 to the left and 0
    // to the right.
    io.NavInputs[ImGuiNavInput_LStickLeft] = std::max(-x, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickRight] = std::max(x, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickUp] = std::max(y, 0.0f);
    io.NavInputs[ImGuiNavInput_LStickDown] = std::max(-y, 0.0f);
}

// ---- Frames ----

void DebugUi::BeginFrame(RenderSize size, float frameTime) {
    m_Size = size;
    m_FrameTime = frameTime;
    // Windows that were there may want the pointer, before anybody else gets to see it.
    if (m_WereInUse) OpenWindows();

    const Button &primary = m_Buttons[0], &secondary = m_Buttons[1];
    // WantCaptureMouse is fresh only if OpenWindows has just begun a frame; otherwise it is left
    // from an older one and must not block the game.
    m_Pointer.Valid = m_PointerX > kNowhere && !(m_AreOpen && ImGui::GetIO().WantCaptureMouse);
    m_Pointer.X = m_PointerX;
    m_Pointer.Y = m_PointerY;
    m_Pointer.PrimaryDown = primary.IsDown();
    // WasDown is from the last EndFrame. A press and release within one frame gives a click in
    // this frame and a release in the next.
    m_Pointer.PrimaryClicked = primary.IsDown() && !primary.WasDown;
    m_Pointer.PrimaryReleased = !primary.IsDown() && primary.WasDown;
    m_Pointer.SecondaryDown = secondary.IsDown();
    m_Pointer.SecondaryClicked = secondary.IsDown() && !secondary.WasDown;
    m_Pointer.Wheel = m_Wheel;
}

void DebugUi::OpenWindows() {
    // Later calls in the same frame end here, since NewFrame may run once for each Render.
    if (std::exchange(m_AreOpen, true)) return;
    PassInput();
    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = {static_cast<float>(m_Size.Width), static_cast<float>(m_Size.Height)};
    // ImGui demands a time above zero for every frame after its first.
    io.DeltaTime = std::max(m_FrameTime, 1e-5f);
    ImGui::NewFrame();
}

void DebugUi::EndFrame() {
    if (std::exchange(m_AreOpen, false)) {
        ImGui::Render();
        const ImGuiIO& io = ImGui::GetIO();
        // After its last frame a window still has to let go of the pointer and the keyboard.
        m_WereInUse = ImGui::GetDrawData()->CmdListsCount > 0 || io.WantCaptureMouse || io.WantCaptureKeyboard ||
                      io.WantTextInput;
        if (!(io.ConfigFlags & ImGuiConfigFlags_NoMouseCursorChange)) SetCursorShape(ShapeOf(ImGui::GetMouseCursor()));
    }
    // Runs without windows too, because the game's pointer depends on it. WasDown is taken before
    // Pressed is cleared, or a short click would never be followed by its release.
    for (Button& button : m_Buttons) {
        button.WasDown = button.IsDown();
        button.Pressed = false;
    }
    m_KeysPressed.reset();
    m_Text.clear();
    m_Wheel = m_WheelSideways = 0;
}

} // namespace Engine
