/*
 * Builds the rows of the audio, display, graphics and AI pages. Getters and setters hold pointers
 * and references into the engine's records, so a change lands there at once, and the records must
 * outlive the rows. What a page can't do alone, such as changing the adapter or the preset, it
 * leaves in m_State.Requests. Parts of the context that are absent leave out their rows or put a
 * hint in their place.
 */
#include "Menus/OptionsPages.h"

#include "Audio/Audio.h"
#include "Input/Window.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"
#include "Renderer/Renderer.h"
#include "UI/MenuHelpers.h"

#include "Platform/Window/Window.h"

#include <algorithm>
#include <cmath>

// The pages that edit the engine's records: sound, window, graphics; and the quality of the AI.

using namespace Engine::UI;

namespace {

struct WindowSize {
    int Width = 0, Height = 0;

    // Orders by width, then by height; the search below needs the equality, the sorted insertion
    // the order.
    auto operator<=>(const WindowSize&) const = default;
};

/// The usual sizes that the monitor has room for, and the window's own.
std::vector<WindowSize> ListWindowSizes(const Engine::Window& window) {
    const WorkArea area = MonitorWorkArea(window.GetHandle());
    std::vector<WindowSize> sizes{{1280, 720}, {1600, 900}, {1920, 1080}, {2560, 1440}, {3840, 2160}};
    // One side too large is enough: a work area of 1920 x 1040 drops 1920 x 1080 and keeps 1600 x
    // 900.
    std::erase_if(sizes, [&](const WindowSize& size) { return size.Width > area.Width || size.Height > area.Height; });
    const WindowSize current{window.GetWidth(), window.GetHeight()};
    // A size of the player's own goes to its sorted place, 1700 x 900 between 1600 x 900 and 1920
    // x 1080, even if it exceeds the work area. In fullscreen the window's size is the monitor's
    // and isn't offered.
    if (!window.IsFullscreen() && std::ranges::find(sizes, current) == sizes.end())
        sizes.insert(std::ranges::lower_bound(sizes, current), current);
    return sizes;
}

void ResizeWindow(Engine::Window& window, const WindowSize& size) {
    if (!window.GetHandle()) return;
    // Starting from the present placement keeps what isn't changed here, such as the position.
    Engine::WindowPlacement placement = window.GetPlacement(); // without the frame around it
    placement.Width = size.Width;
    placement.Height = size.Height;
    // Either flag would override the size that was just chosen.
    placement.Maximized = placement.Fullscreen = false;
    window.RestorePlacement(placement);
    LogGame("Options: window size {}x{}", size.Width, size.Height);
}

bool IsSame(const Engine::AdapterIdentity& a, const Engine::AdapterIdentity& b) {
    return a.VendorId == b.VendorId && a.DeviceId == b.DeviceId && a.Name == b.Name;
}

} // namespace

// ---- Audio ----

void OptionsPages::BuildAudio(OptionsRows& rows) {
    Engine::AudioSettings* audio = m_State.Context.Audio;
    if (!audio) return;
    // The place in this list is the index into Volume and Muted, and the name is part of the row's
    // id and text key. Another order would put a label on the wrong bus.
    constexpr std::string_view kBuses[] = {"Master", "Music", "SFX", "UI", "Ambience"};
    rows.Section("@options.section.volume");
    for (std::size_t bus = 0; bus < std::size(kBuses); ++bus) {
        // The row works in percent, the record from 0 to 1: 35 is stored as 0.35. Rounding first
        // keeps to whole percents.
        SliderWidget* slider = AddSlider(
            rows.List(), fmt::format("opt.volume.{}", kBuses[bus]), fmt::format("@audio.bus.{}", kBuses[bus]), 0, 100,
            5, [audio, bus] { return audio->Volume[bus] * 100; },
            [audio, bus](float percent) { audio->Volume[bus] = std::clamp(std::round(percent) / 100, 0.0f, 1.0f); },
            FormatPercent);
        // Muting is a flag beside the volume, so the level is still there when the sound comes
        // back.
        slider->IsOff = [audio, bus] { return audio->Muted[bus]; };
        slider->SetOff = [audio, bus](bool muted) { audio->Muted[bus] = muted; };
        slider->OffLabel = "@options.muted";
    }
    rows.Hint("@options.muteHint");
    rows.Choice(
        "opt.spatial", "@options.spatial",
        {"@options.spatialAuto", "@options.spatialSpeakers", "@options.spatialHeadphones"},
        [audio] { return static_cast<int>(audio->Output); },
        [audio](int mode) { audio->Output = static_cast<Engine::SpatialOutput>(std::clamp(mode, 0, 2)); }, true);
    // Asked while the page is built, so the line shows the output of that moment.
    rows.Hint(m_State.Text("options.audioOutput", {Engine::AudioOutputStatus()}));
}

// ---- Display ----

void OptionsPages::BuildDisplay(OptionsRows& rows) {
    if (m_State.Context.Window) BuildWindowRows(rows);
    BuildFrameRateRows(rows);

    Engine::RenderOptions& render = m_State.Context.Settings->Render;
    rows.Section("Resolution");
    rows.Slider("opt.renderScale", "@render.renderScale", 50, 100, 5, render.RenderScale, FormatPercent);
    rows.Hint("Set by the graphics preset; changing it makes the preset Custom.");

    rows.Section("@options.section.hdr");
    if (m_State.Context.HasHdrOutput) {
        rows.Toggle("opt.hdr", "@render.hdrOutput", render.HdrOutput);
        // The condition is a function, not a value, so it can follow the toggle above it.
        rows.Slider(
            "opt.paperWhite", "@render.paperWhite", 80, 500, 10, render.PaperWhiteNits,
            [](float nits) { return fmt::format("{:.0f} nits", nits); }, [&render] { return render.HdrOutput; });
    } else {
        rows.Hint("@render.hdrNotAvailable");
    }
    BuildAdapterRows(rows);
    // ShowPerformance is a pointer; without it the whole section is left out.
    if (m_State.Context.ShowPerformance) BuildPerformanceRows(rows);
}

void OptionsPages::BuildWindowRows(OptionsRows& rows) {
    // BuildDisplay has made sure that there is a window.
    Engine::Window& window = *m_State.Context.Window;
    rows.Section("Window");
    rows.Choice(
        "opt.windowMode", "Window mode", {"Windowed", "Fullscreen (borderless)"},
        [&window] { return window.IsFullscreen() ? 1 : 0; },
        [&window](int mode) {
            window.SetFullscreen(mode == 1);
            LogGame("Options: {}", mode == 1 ? "fullscreen" : "windowed");
        },
        true, [this] { return !m_State.Context.WindowLocked; });

    // Labels and sizes share their index. The functions below take copies of the list, because
    // they outlive this one.
    const std::vector<WindowSize> sizes = ListWindowSizes(window);
    std::vector<std::string> labels;
    for (const WindowSize& size : sizes) labels.push_back(fmt::format("{} x {}", size.Width, size.Height));
    rows.Choice(
        "opt.windowSize", "Window size", std::move(labels),
        [&window, sizes] {
            // A size that isn't in the list, as after the window was dragged larger, shows as the
            // first entry.
            const auto current = std::ranges::find(sizes, WindowSize{window.GetWidth(), window.GetHeight()});
            return current == sizes.end() ? 0 : static_cast<int>(current - sizes.begin());
        },
        [&window, sizes](int index) {
            // With no sizes, size() - 1 would wrap around to a huge number. The list can be empty
            // in fullscreen on a small monitor.
            if (sizes.empty()) return;
            // The index is held within the list: of three sizes, -1 takes the first and 9 the
            // last.
            ResizeWindow(window, sizes[std::min(static_cast<std::size_t>(std::max(index, 0)), sizes.size() - 1)]);
        },
        false, [this, &window] { return !window.IsFullscreen() && !m_State.Context.WindowLocked; });
    rows.Hint(window.IsFullscreen()
                  ? fmt::format("Fullscreen: {} x {}, the monitor's resolution.", window.GetWidth(), window.GetHeight())
                  : "Fullscreen uses the monitor's resolution; render scale below lowers what is "
                    "drawn.");
}

void OptionsPages::BuildFrameRateRows(OptionsRows& rows) {
    Engine::RenderOptions& render = m_State.Context.Settings->Render;
    constexpr int kCap = 2, kUsualCap = 60;
    rows.Section("@options.section.frameRate");
    // One choice stands for two fields, and a cap goes before vsync: a cap of 60 shows as "cap"
    // even with Vsync on.
    rows.Choice(
        "opt.frameRate", "@options.frameRate", {"@options.vsync", "@options.uncapped", "@options.cap"},
        [&render] { return render.FrameRateCap > 0 ? kCap
                           : render.Vsync          ? 0
                                                   : 1; },
        [&render](int mode) {
            if (mode == kCap) {
                // A limit that is already set stays; only a missing one becomes 60. Vsync keeps
                // its value.
                if (render.FrameRateCap <= 0) render.FrameRateCap = kUsualCap;
            } else {
                // The cap has to go, or the row would still show it whatever Vsync says.
                render.FrameRateCap = 0;
                render.Vsync = mode == 0;
            }
        },
        true);

    const std::vector<int> caps{30, 60, 90, 120, 144};
    std::vector<std::string> labels;
    for (const int cap : caps) labels.push_back(m_State.Text("options.fps", {std::to_string(cap)}));
    // Labels and values match by position, so both come from the same list. The row is for use
    // only while there is a cap.
    rows.Number("opt.fpsCap", "@options.capAt", std::move(labels), caps, render.FrameRateCap,
                [&render] { return render.FrameRateCap > 0; });
}

void OptionsPages::BuildAdapterRows(OptionsRows& rows) {
    // Adapters and labels grow together, since the row's index serves for both.
    std::vector<Engine::AdapterIdentity> adapters(1); // the first, without a name, is the automatic choice
    std::vector<std::string> labels{"@options.gpuAutomatic"};
    std::string current = m_State.Text("options.gpuSoftware");
    for (const Engine::GpuAdapterId& adapter : m_State.Context.Adapters) {
        // Looked at before the filter below, so the hint can name the adapter in use even when it
        // can't be chosen. If none is marked as current, the hint speaks of software.
        if (adapter.Current) current = adapter.Name;
        if (adapter.Software || !adapter.Supported) continue;
        // Counted in units of 2^30 bytes: 8,589,934,592 bytes read "8 GB".
        constexpr double kGigabyte = 1 << 30;
        adapters.push_back({adapter.Vendor, adapter.Device, adapter.Name});
        labels.push_back(
            fmt::format("{} ({:.0f} GB)", adapter.Name, static_cast<double>(adapter.DedicatedMemory) / kGigabyte));
    }

    rows.Section("@options.section.gpu");
    rows.Choice(
        "opt.gpu", "@options.gpu", std::move(labels),
        [this, adapters] {
            const Engine::AdapterIdentity& preferred = m_State.Context.PreferredAdapter;
            // The player's choice is remembered until the preferred adapter agrees with it.
            // Forgetting it then lets the row follow later changes from elsewhere.
            if (m_PendingAdapter && IsSame(*m_PendingAdapter, preferred)) m_PendingAdapter.reset();
            // The pending choice goes first, or the row would jump back to the old adapter until
            // the request is carried out.
            const Engine::AdapterIdentity wanted = m_PendingAdapter.value_or(preferred);
            const auto found = std::ranges::find_if(adapters, [&](const auto& each) { return IsSame(each, wanted); });
            // A preferred adapter that isn't on offer shows as the automatic choice.
            return found == adapters.end() ? 0 : static_cast<int>(found - adapters.begin());
        },
        [this, adapters](int index) {
            // The automatic entry keeps the list from being empty, so size() - 1 can't wrap here.
            m_PendingAdapter = adapters[std::min(static_cast<std::size_t>(std::max(index, 0)), adapters.size() - 1)];
            m_State.Requests.Adapter = m_PendingAdapter;
        },
        true);
    rows.Hint(m_State.Text("options.gpuHint", {current}));
}

void OptionsPages::BuildPerformanceRows(OptionsRows& rows) {
    rows.Section("Performance");
    // The pointer is followed without a test; BuildDisplay calls this only when it is set.
    rows.Toggle("opt.overlay", "Show frame rate and times", *m_State.Context.ShowPerformance);
    // It plays scenes of its own, for which a running game would have to end.
    if (m_State.FromMainMenu)
        rows.Button("opt.benchmark", "Performance test", [this] { m_State.Requests.Benchmark = true; });
    else
        rows.Hint("The performance test is in the main menu's options.");
}

// ---- Graphics ----

void OptionsPages::BuildPresetRows(OptionsRows& rows) {
    using Engine::GraphicsPreset;
    const Engine::GraphicsPresetSelector* presets = m_State.Context.Presets;
    // Without a selector there is no recommendation, and the label for Auto names Ultra.
    const GraphicsPreset recommended = presets ? presets->GetRecommendation().Preset : GraphicsPreset::Ultra;
    const auto textOf = [](GraphicsPreset preset) {
        return fmt::format("options.preset.{}", Engine::GraphicsPresetName(preset));
    };
    std::vector<std::string> labels{m_State.Text("options.presetAuto", {m_State.Text(textOf(recommended))})};
    // Starts at 1 because Auto, number 0, already has its label with the recommended preset in it.
    // The labels must keep the numbers of GraphicsPreset.
    for (int preset = 1; preset < Engine::kGraphicsPresets; ++preset)
        labels.push_back("@" + textOf(static_cast<GraphicsPreset>(preset)));

    rows.Section("@options.section.preset");
    rows.Choice(
        "opt.preset", "@options.preset", std::move(labels),
        [this] {
            // A preset that was asked for shows at once, before the settings hold it.
            return static_cast<int>(m_State.Requests.Preset.value_or(m_State.Context.Settings->Graphics.Preset));
        },
        [this](int preset) {
            // Only a request: neither the stored preset nor the options that depend on it change
            // here.
            m_State.Requests.Preset = static_cast<GraphicsPreset>(std::clamp(preset, 0, Engine::kGraphicsPresets - 1));
        },
        false);
    if (presets) {
        const Engine::GraphicsRecommendation& recommendation = presets->GetRecommendation();
        rows.Hint(m_State.Text("options.presetHint", {recommendation.Adapter, m_State.Text(textOf(recommended))}));
        // Several reasons are joined in one line, as in "Auto: a; b"; none leaves the line out.
        if (!recommendation.Reasons.empty())
            rows.Hint(fmt::format("Auto: {}", fmt::join(recommendation.Reasons, "; ")));
    }
    rows.Hint("Every preset keeps mechs at weapon range (1,200 m) in view.");
}

void OptionsPages::BuildGraphics(OptionsRows& rows) {
    Engine::RenderOptions& render = m_State.Context.Settings->Render;
    BuildPresetRows(rows);

    rows.Section("@options.section.raytracing");
    // Without ray tracing a hint replaces the switches, and the stored choices stay as they are.
    if (m_State.Context.HasRaytracing) {
        rows.Toggle("opt.rtShadows", "@render.shadows", render.RaytracedShadows);
        rows.Toggle("opt.rtSoftShadows", "@render.softShadows", render.SoftShadows);
        rows.Toggle("opt.rtAO", "@render.ambientOcclusion", render.AmbientOcclusion);
        rows.Toggle("opt.rtReflections", "@render.reflections", render.RaytracedReflections);
        rows.Toggle("opt.rtGlossy", "@render.glossyReflections", render.GlossyReflections);
        rows.Toggle("opt.rtRefraction", "@render.refraction", render.RaytracedRefraction);
        rows.Toggle("opt.rtGI", "@render.globalIllumination", render.GlobalIllumination);
        rows.Toggle("opt.rtCaustics", "@render.caustics", render.Caustics);
        rows.Toggle("opt.rtDenoiser", "@render.denoiser", render.Denoise);
        rows.Slider("opt.bounces", "@render.maxBounces", 1, 12, 1, render.MaxBounces, FormatWhole);
    } else {
        rows.Hint("@render.notAvailable");
    }

    // Shared by the three rows that mean nothing without shadow maps; it reads the setting anew on
    // each call.
    const auto hasShadowMaps = [&render] { return render.ShadowMaps; };
    const auto formatMetres = [](float metres) { return fmt::format("{:.0f} m", metres); };
    rows.Section("@options.section.shadowMaps");
    rows.Toggle("opt.shadowMaps", "@render.shadowMaps", render.ShadowMaps);
    rows.Slider("opt.shadowCascades", "@render.shadowCascades", 1, 4, 1, render.ShadowCascades, FormatWhole,
                hasShadowMaps);
    // The labels are matched to the values by position, so an entry must be added to both lists.
    rows.Number("opt.shadowResolution", "@render.shadowResolution", {"512", "1024", "2048", "4096"},
                {512, 1024, 2048, 4096}, render.ShadowResolution, hasShadowMaps);
    rows.Slider("opt.shadowDistance", "@render.shadowDistance", 100, 4000, 100, render.ShadowDistance, formatMetres,
                hasShadowMaps);

    rows.Toggle("opt.ssao", "Screen-space ambient occlusion (SSAO)", render.Ssao);
    rows.Slider("opt.ssaoSamples", "SSAO samples", 4, 32, 4, render.SsaoSamples, FormatWhole,
                [&render] { return render.Ssao; });
    rows.Slider("opt.lodError", "@render.lodError", 0.5f, 8, 0.5f, render.LodErrorPixels,
                [](float pixels) { return fmt::format("{:.1f} px", pixels); });

    rows.Section("@options.section.post");
    rows.Toggle("opt.taa", "@render.taa", render.Taa);
    // Sharpening can be set only while TAA is on; its own value is kept meanwhile.
    rows.Toggle("opt.sharpen", "@render.sharpen", render.Sharpen, [&render] { return render.Taa; });
    rows.Toggle("opt.bloom", "@render.bloom", render.Bloom);
    rows.Toggle("opt.motionBlur", "@render.motionBlur", render.MotionBlur);
    rows.Toggle("opt.dof", "@render.depthOfField", render.DepthOfField);
    rows.Toggle("opt.filmGrain", "@render.filmGrain", render.FilmGrain);

    // A count of 0 is how the feeds are turned off, so there is no switch for them, and the two
    // rows below depend on the count.
    const auto hasFeeds = [&render] { return render.CameraFeeds > 0; };
    rows.Section("Cockpit feeds");
    rows.Slider("opt.cameraFeeds", "Live camera feeds", 0, 8, 1, render.CameraFeeds, FormatWhole);
    // Only the height is stored. The widths in the labels are those of a 16:9 picture: 270 * 16 /
    // 9 is 480, and 853.3 is shown as 854.
    rows.Number("opt.cameraFeedHeight", "Feed resolution",
                {"256 x 144", "320 x 180", "480 x 270", "640 x 360", "854 x 480"}, {144, 180, 270, 360, 480},
                render.CameraFeedHeight, hasFeeds);
    rows.Number("opt.cameraFeedRate", "Feed refresh rate", {"6 Hz", "10 Hz", "15 Hz", "30 Hz"}, {6, 10, 15, 30},
                render.CameraFeedRate, hasFeeds);
    rows.Hint("Side and rear cameras on the cockpit's screens, the most important first. Presets only lower a camera's "
              "own rate; what you can see and lock never changes.");
}

// ---- AI ----

void OptionsPages::BuildAi(OptionsRows& rows) {
    AiTier& tier = m_State.Context.Settings->Ai;
    rows.Section("AI quality");
    // The index is cast to AiTier and back, so the labels must keep its order. Another tier needs
    // a label here and a higher limit in the clamp.
    rows.Choice(
        "opt.aiTier", "AI quality", {"Auto (Off)", "Off", "Low", "Medium", "High"},
        [&tier] { return static_cast<int>(tier); },
        [this, &tier](int index) {
            tier = static_cast<AiTier>(std::clamp(index, 0, 4));
            // Writing the tier alone tells nobody; the request makes the change known.
            m_State.Requests.SettingsChanged = true; // the pilots' difficulty follows it
            LogGame("Options: AI quality {}", AiTierName(index));
        },
        false);
    rows.Hint("Until the neural pilots arrive (#60), Low / Medium / High fly the rule-based pilot on its easy / normal "
              "/ hard band.");
    rows.Hint("Auto and Off follow the Gameplay tab's difficulty. The choice is saved.");
}
