/*
 * Starts the engine's parts in order of dependence and takes them down again. The window comes
 * first, because input, debug UI, renderer and UI are built on its handle; the saved settings are
 * read along with it, because they hold the preferred graphics adapter. The renderer then supplies
 * the device for hardware detection, and the UI goes on top of it. Window messages go to the debug
 * UI and the input devices through one shared filter. The destructor releases users before what
 * they use.
 */
#include "Application/Application.h"

#include "Application/DebugUi.h"
#include "Application/FileWatcher.h"
#include "Application/LaunchSettings.h"
#include "Application/RenderSizes.h"
#include "Application/SimulatedLimits.h"
#include "Assets/AssetLoader.h"
#include "Assets/TextureImport.h"
#include "Audio/Audio.h"
#include "Benchmarking/Benchmark.h"
#include "Core/CommandLine.h"
#include "Core/CrashHandler.h"
#include "Core/Files.h"
#include "Core/JsonMember.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Core/SystemInfo.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "RHI/HardwareDescription.h"
#include "Renderer/UiOutput.h"
#include "Tools/ProblemReporter.h"
#include "UI/System.h"

#include "Platform/Window/Cursor.h"
#include "Platform/Window/Monitors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

// How the engine comes up and goes down.
namespace Engine {

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

template <typename... Arguments>
void LogCore(LogLevel level, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Log(level, LogCategory::Core, format, std::forward<Arguments>(arguments)...);
}

/// The size that an option names; a bad one is told and ignored.
std::optional<RenderSize> ReadSizeOption(const char* option, const char* example) {
    // An absent option and a malformed one both give nullopt, so callers keep the size they have.
    // The option comes without its equals sign, which is added here.
    const std::optional<std::string> text = CommandLine::Value(std::string(option) + "=");
    if (!text) return std::nullopt;
    const std::optional<RenderSize> size = ParseRenderSize(*text);
    if (!size) LogCore(LogLevel::Warn, "Ignoring {}={}: expected WxH, e.g. {}", option, *text, example);
    return size;
}

std::optional<std::string> WindowPositionVariable() {
    constexpr std::size_t kLongest = 63;
    const char* value = std::getenv("MIREVAULT_WINDOW_POS");
    if (!value) return std::nullopt;
    // A value of more than 63 characters becomes an empty string rather than nullopt, so the
    // variable still counts as set.
    std::string text = value;
    return text.size() > kLongest ? std::string() : text;
}

} // namespace

// ---- Start ----

Application::Application(ApplicationDesc desc) : m_Desc(std::move(desc)) {
    const Clock::time_point start = Clock::now();
    const std::string version = VersionText();
    LogCore(LogLevel::Info, "Starting Mirevault v{}", version);
    // Whatever follows a plus sign stays out of the title: 1.2.0+abc shows as v1.2.0. Without a
    // plus sign, find gives npos and substr keeps the whole text. CreateWindow reads the title, so
    // this comes first.
    m_Desc.Title += "  v" + version.substr(0, version.find('+'));

    CreateWindow();
    const Clock::time_point windowDone = Clock::now();

    StartInput();
    LoadBindings();
    m_DebugUi = std::make_unique<DebugUi>(*m_Window->GetHandle());
    m_Window->AddMessageHandler([this](Platform::Window&, std::uint32_t message, std::uintptr_t wParam,
                                       std::intptr_t lParam) { return HandleDebugUiMessage(message, wParam, lParam); });
    m_Window->AddMessageHandler(
        [this](Platform::Window&, std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
            // The filter is asked first, so a blocked message doesn't reach the devices.
            return !IsInputBlocked(message) && m_Devices.HandleMessage(message, wParam, lParam);
        });
    // Read once and handed to both steps, so the renderer and the hardware profile work under the
    // same limits.
    const SimulatedLimits limits = ReadSimulatedLimits();
    CreateRenderer(limits);
    DetectHardware(limits);
    if (m_FixedRenderSize != RenderSize{}) CheckRenderSize();
    const Clock::time_point rendererDone = Clock::now();

    m_AssetLoader = std::make_unique<AssetLoader>();
    // StartUi sets hot reload by whether the watcher exists, so this must come before it.
    WatchFiles();
    StartUi();
    const Clock::time_point uiDone = Clock::now();
    StartSound();

    const Clock::time_point end = Clock::now();
    // The four parts share their end points and so add up to the total. The renderer's part also
    // covers input, bindings, debug UI and hardware detection; the UI's part covers the asset
    // loader and file watcher.
    const auto between = [](Clock::time_point from, Clock::time_point to) { return Milliseconds(to - from).count(); };
    LogCore(LogLevel::Info,
            "Engine started in {:.0f} ms: window {:.0f} ms, renderer {:.0f} ms, UI {:.0f} ms, audio {:.0f} ms",
            between(start, end), between(start, windowDone), between(windowDone, rendererDone),
            between(rendererDone, uiDone), between(uiDone, end));
}

void Application::CreateWindow() {
    if (const auto size = ReadSizeOption("--window-size", "1280x720")) {
        m_Desc.Width = static_cast<int>(size->Width);
        m_Desc.Height = static_cast<int>(size->Height);
    } else if (Platform::HasDisplay()) {
        constexpr int kTitleBar = 40; // about what the window manager adds
        const Platform::Rect free = Platform::NearestMonitor({}).WorkArea;
        // The window shrinks to fit the monitor: a free height of 1040 leaves 1000 after the title
        // bar, so 1080 becomes 1000. The floors of 640 and 360 apply to the free area, so a
        // smaller size in the description is kept.
        m_Desc.Width = std::min(m_Desc.Width, std::max(free.Width(), 640));
        m_Desc.Height = std::min(m_Desc.Height, std::max(free.Height() - kTitleBar, 360));
    }
    const WindowPositionChoice choice =
        ChooseWindowPosition(CommandLine::Value("--window-pos="), WindowPositionVariable(), IsQuietRun());
    for (const std::string& warning : choice.Warnings) LogCore(LogLevel::Warn, "{}", warning);
    if (choice.Position.Valid)
        LogCore(LogLevel::Info, "Window position: {} ({}){}", DescribeWindowPosition(choice.Position), choice.Source,
                choice.Activate ? "" : ", not activated");
    m_Window = std::make_unique<Window>(
        WindowDesc{m_Desc.Title, m_Desc.Width, m_Desc.Height, choice.Position, choice.Activate});

    if (!Platform::HasDisplay() && !IsQuietRun())
        LogCore(LogLevel::Warn, "No display can be reached: the game runs unseen. Ctrl+C ends it.");

    m_FixedRenderSize = m_Desc.RenderSize;
    // A size of zero means that the renderer takes the window's size. --capture-size replaces a
    // fixed size and has no effect when the description sets none.
    if (m_FixedRenderSize != RenderSize{})
        if (const auto size = ReadSizeOption("--capture-size", "1600x900")) m_FixedRenderSize = *size;
    m_StartRenderSize = m_FixedRenderSize;

    // The settings migration needs the preset table, so it is loaded before the settings.
    m_PresetTable = LoadGraphicsPresets();
    LoadSettings(choice.Position.Valid);
    // An explicit place wins over the remembered one.
    if (choice.Position.Valid && m_Placement.Width > 0) m_Window->PlaceAndLog(choice.Position);
    const bool isFullscreen = CommandLine::Has("--fullscreen");
    if (isFullscreen) m_Window->SetFullscreen(true);
    if (choice.Position.Valid || isFullscreen || CommandLine::Has("--window-size")) m_OptionsPlacement.emplace();
}

void Application::LoadSettings(bool isPlaced) {
    // Installed before Load, so that it is in place when an older document is read. The steps add
    // up: version 1 goes through both, with the render section changed before the preset is worked
    // out, and version 2 through the first alone.
    m_Settings.Migrate = [this](JsonValue& document, int version) {
        if (version < 3 && MigrateRenderSection(document))
            LogCore(LogLevel::Info,
                    "Settings version {}: dynamic resolution target 0 (match refresh rate, the old default) -> 60 FPS",
                    version);
        if (version < 2) {
            const GraphicsPreset preset = MigrateGraphicsSection(document, m_PresetTable);
            LogCore(LogLevel::Info, "Settings version 1: graphics preset {} ({})", GraphicsPresetLabel(preset),
                    preset == GraphicsPreset::Custom ? "the render options differ from Ultra"
                                                     : "the render options are Ultra's");
        }
    };
    m_Settings.Enabled = UsesSavedSettings();
    if (!m_Settings.Enabled || !m_Settings.Load(GetSavedFolder() / "Settings.json")) return;

    const JsonValue& document = m_Settings.Document;
    // An explicit --window-size sets aside the whole saved window section, position and fullscreen
    // included.
    if (const JsonValue& window = JsonMember(document, "window");
        window.IsObject() && !CommandLine::Value("--window-size=")) {
        JsonGetInt(window, "x", m_Placement.X);
        JsonGetInt(window, "y", m_Placement.Y);
        JsonGetInt(window, "width", m_Placement.Width);
        JsonGetInt(window, "height", m_Placement.Height);
        JsonGetBool(window, "maximized", m_Placement.Maximized);
        JsonGetBool(window, "fullscreen", m_Placement.Fullscreen);
        if (isPlaced) m_Placement.Maximized = m_Placement.Fullscreen = false; // neither could be moved
        m_Window->RestorePlacement(m_Placement);
    }
    ReadOverlaySettings(JsonMember(document, "overlay"), m_Overlay);
    m_Audio.Read(JsonMember(document, "audio"));
    // CreateRenderer passes this on, which is why the settings must be read before the renderer is
    // made.
    m_PreferredAdapter = ReadAdapterIdentity(JsonMember(JsonMember(document, "display"), "adapter"));
}

void Application::StartInput() {
    GamepadDesc pads;
    pads.Backend = GetLaunchSettings().Gamepads;
    // The option overrides the launch settings; an unknown name leaves them in force.
    if (const std::optional<std::string> name = CommandLine::Value("--gamepad-backend=")) {
        if (const auto backend = ParseGamepadBackend(*name))
            pads.Backend = *backend;
        else
            LogCore(LogLevel::Warn, "--gamepad-backend={} isn't auto, xinput, none or fake: using {}", *name,
                    GamepadBackendName(pads.Backend));
    }
    // The devices borrow this handle for raw mouse input; the destructor clears it just before the
    // window goes.
    m_Devices.Window = m_Window->GetHandle();
    if (!m_Devices.Window->RegisterRawMouse())
        LogCore(LogLevel::Warn, "Failed to register raw mouse input - mouse look will not work");
    m_Devices.Pads.Start(pads);
    if (m_Devices.Pads.IsFake()) m_Devices.Pads.ConnectFakePad(0, PadStyle::Xbox, "Fake gamepad");
}

void Application::LoadBindings() {
    for (const std::string& name : {std::string("Engine"), std::string(SessionProductName())}) {
        const std::filesystem::path file = FindAssetPath(FromUtf8("Input/" + name + ".json"));
        std::string error;
        if (file.empty())
            LogCore(LogLevel::Warn, "No key bindings file Assets/Input/{}.json", name);
        else if (!m_Input.LoadBindingsFile(file, &error))
            LogCore(LogLevel::Error, "Key bindings: {}", error);
    }
    // Checked before the player's saved bindings are loaded, so the warnings concern the defaults
    // alone.
    for (const std::string& conflict : m_Input.DescribeConflicts())
        LogCore(LogLevel::Warn, "Default key bindings conflict: {}", conflict);
    if (UsesSavedSettings()) m_Input.LoadSavedBindings(GetSavedFolder() / "Input.json");
    LogCore(LogLevel::Info, "Input: {} actions in {} maps; gamepads through {}", m_Input.Actions().size(),
            m_Input.Maps().size(), m_Devices.Pads.BackendName());
}

void Application::CreateRenderer(const SimulatedLimits& limits) {
    RendererDesc desc;
    desc.Window = m_Window->GetHandle();
    desc.Width = m_FixedRenderSize.Width ? m_FixedRenderSize.Width : static_cast<std::uint32_t>(m_Window->GetWidth());
    desc.Height =
        m_FixedRenderSize.Height ? m_FixedRenderSize.Height : static_cast<std::uint32_t>(m_Window->GetHeight());
    desc.DebugLayer = m_Desc.DebugLayer;
    desc.VSync = m_Desc.Vsync;
    desc.Unattended = IsUnattendedRun();
    desc.Warp = CommandLine::Has("--warp");
    desc.Adapter = CommandLine::Value("--adapter=").value_or("");
    desc.PreferredVendor = m_PreferredAdapter.VendorId;
    desc.PreferredDevice = m_PreferredAdapter.DeviceId;
    desc.PreferredName = m_PreferredAdapter.Name;

    desc.NoRayTracing = limits.NoRaytracing;
    // Steps of 0x100 from 0xC000 become 1, 2, 3: 0xC100 gives 0x100 / 0x100 + 1 = 2. The limit
    // must be 0xC000 or more to fit this scale.
    if (limits.FeatureLevel) desc.FeatureLevel = static_cast<std::uint8_t>((*limits.FeatureLevel - 0xC000) / 0x100 + 1);
    // Bytes become units of 1024 * 1024: 4294967296 gives 4096.
    if (limits.VramBudget) desc.VramBudgetMB = static_cast<std::uint32_t>(*limits.VramBudget >> 20);
    m_Renderer = std::make_unique<Renderer>(desc);

    // The first function reads a file and the second queues the result for the renderer. The
    // second captures this object, so the loader must be cleared before the renderer goes.
    ParticleTextureRegistry::Instance().SetLoader(
        [](const std::filesystem::path& file, std::string& error) {
            TextureCookStats stats;
            std::optional<TextureData> texture = ImportTexture(file, {}, &stats);
            error = std::move(stats.Error);
            return texture;
        },
        [this](TextureData&& texture, const std::string& name) {
            return static_cast<std::int32_t>(
                m_Renderer->QueueTexture(std::move(texture), name, TextureResidency::Resident));
        });
}

void Application::DetectHardware(const SimulatedLimits& limits) {
    const Clock::time_point start = Clock::now();
    const std::vector<GpuClassRow> classes = LoadGpuClassTable();
    m_Hardware = BuildHardwareProfile(SystemInfo());
    m_Hardware.Gpu = RHI::DescribeHardware(m_Renderer->GetDevice());
    m_Hardware.Adapters = RHI::ListHardwareAdapters(m_Renderer->GetDevice());
    // The limits are laid over the device's real answers before the class is worked out, so the
    // class, the published profile and the recommended preset all follow the limited machine.
    ApplySimulatedLimits(m_Hardware, limits);
    m_Hardware.Gpu.Class = ClassifyGpu(m_Hardware, classes, !limits.Any(), &m_Hardware.Gpu.ClassSource);
    SetHardwareProfile(m_Hardware);

    LogCore(LogLevel::Info, "Hardware:");
    for (const std::string& line : DescribeHardwareProfile(m_Hardware)) LogCore(LogLevel::Info, "  {}", line);
    LogCore(LogLevel::Info, "Hardware detected in {:.1f} ms", Milliseconds(Clock::now() - start).count());

    m_Recommendation = RecommendGraphicsPreset(m_Hardware, m_PresetTable);
    Log(LogLevel::Info, LogCategory::Renderer, "Recommended graphics preset: {}",
        GraphicsPresetLabel(m_Recommendation.Preset));
}

void Application::WatchFiles() {
    // Each early return leaves m_FileWatcher empty, which turns hot reload off: on request, during
    // captures and benchmarks, and when paks are mounted.
    for (const char* option : {"--no-hot-reload", "--capture", "--capture-ui", "--capture-video", "--benchmark"})
        if (CommandLine::Has(option)) return;
    if (MountPaks() > 0) return;
    const DataRoots& roots = GetDataRoots();
    m_FileWatcher = std::make_unique<FileWatcher>(
        std::vector{roots.Engine / "Shaders", roots.Engine / "Assets", roots.Game / "Assets"});
}

void Application::StartUi() {
    m_ProblemReporter =
        std::make_unique<ProblemReporter>(GetLaunchSettings().SupportPage, GetLaunchSettings().ReportUploader);
    m_Benchmark = std::make_unique<Benchmark>(Benchmark::Stage{*m_Window, *m_Renderer, m_Overlay.Visible,
                                                               [this](RenderSize size) { ChangeRenderSize(size); }});
    m_UiOutput = std::make_unique<UiOutput>(*m_Renderer);
    m_Ui = std::make_unique<UI::System>(*m_UiOutput, m_Window->GetHandle());
    m_Ui->HotReload = m_FileWatcher != nullptr;
    if (const auto language = CommandLine::Value("--language=")) m_Ui->SelectLanguage(*language);
    // A missing or unreadable option leaves the value alone, since strtof then stops at the start
    // of the text. 150 becomes 1.5, and 500 is held to the largest value, 2 or 4. NaN is turned
    // away because clamp would let it through.
    const auto percent = [](const char* option, float smallest, float largest, float& value) {
        const std::string text = CommandLine::Value(option).value_or("");
        char* end = nullptr;
        const float number = std::strtof(text.c_str(), &end);
        if (end != text.c_str() && !std::isnan(number)) value = std::clamp(number / 100, smallest, largest);
    };
    percent("--ui-scale=", 0.5f, 2, m_Ui->UserScale);
    percent("--ui-dpi=", 0.5f, 4, m_Ui->DpiScaleOverride);
}

// ---- Window messages ----

bool Application::IsInputBlocked(std::uint32_t message) const {
    using namespace Platform;
    // Both message handlers ask this before acting. While blocking is on, focus changes and the
    // listed ranges, ends included, are withheld; other messages still pass.
    if (!m_BlockInput) return false;
    const auto within = [message](std::uint32_t first, std::uint32_t last) {
        return message >= first && message <= last;
    };
    return message == WM_SETFOCUS || message == WM_KILLFOCUS || within(0x00A0, 0x00AD) || within(0x00FF, 0x0109) ||
           within(0x0200, 0x020E) || within(0x02A0, 0x02A3);
}

bool Application::HandleDebugUiMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    if (IsInputBlocked(message)) return false;
    // The window shows a picture of another size: the debug windows live in the picture.
    if (message == Platform::WM_MOUSEMOVE && m_FixedRenderSize != RenderSize{}) {
        // A mouse position is a signed 16-bit value, negative to the left of the window or above
        // it. With a picture 1600 wide in a window of 800, 400 becomes 800 and 0xFFF6, which is
        // -10, becomes -20. The max prevents a division by zero when the window has no size.
        const auto scale = [](std::uint16_t position, std::uint32_t picture, int window) {
            return static_cast<int>(
                std::lround(static_cast<std::int16_t>(position) * static_cast<double>(picture) / std::max(window, 1)));
        };
        const auto position = static_cast<std::uintptr_t>(lParam);
        lParam =
            Platform::MakeWords(scale(Platform::LowWord(position), m_FixedRenderSize.Width, m_Window->GetWidth()),
                                scale(Platform::HighWord(position), m_FixedRenderSize.Height, m_Window->GetHeight()));
    }
    return m_DebugUi->HandleMessage(message, wParam, lParam);
}

// ---- End ----

Application::~Application() {
    ShutdownAudio();
    // The reporter and the benchmark go while the window and renderer that the benchmark was given
    // still exist.
    m_ProblemReporter.reset();
    m_Benchmark.reset();
    m_Devices.ReleaseMouse();
    m_Devices.Pads.Stop();
    // The UI was built on UiOutput, and that on the renderer, so they go in reverse order.
    m_Ui.reset();
    m_UiOutput.reset();
    // The upload function reaches m_Renderer through this object, so the registry must drop it
    // before the renderer is destroyed.
    ParticleTextureRegistry::Instance().SetLoader({}, {});
    m_AssetLoader.reset();
    // The renderer and the debug UI were both made from the window's handle, so they go before the
    // window.
    m_Renderer.reset();
    m_DebugUi.reset();
    m_Devices.Window = nullptr;
    m_Window.reset();
    LogCore(LogLevel::Info, "Shutdown complete");
    // Watcher, settings and input follow by themselves.
}

} // namespace Engine
