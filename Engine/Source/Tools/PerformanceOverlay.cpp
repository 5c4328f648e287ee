/*
 * Draws the performance overlay as one ImGui window in a corner of the display.
 * DrawPerformanceOverlay places and styles the window, then calls one function per block, each
 * behind its own switch in the settings. The blocks only read: times come from FrameStats,
 * everything else from OverlayInfo, except the names of the processor zones, which are fetched
 * from the profile. Graphs are handed on to DrawFrameGraph and DrawStackedGraph.
 */
#include "Tools/PerformanceOverlay.h"

#include "Core/Profile.h"
#include "Tools/OverlayGraphs.h"
#include "Tools/ThemedWindows.h"

#include <algorithm>
#include <numeric>

namespace Engine {

namespace {

const ImVec4 kCaption{0.65f, 0.68f, 0.75f, 1}, kAmber{1, 0.75f, 0.3f, 1};

// The format has to be known at compile time, where it is checked against the arguments. Text from
// elsewhere must go in as an argument, as the gameplay status does with "{}".
template <typename... Arguments>
void Line(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text), fmt::format(format, std::forward<Arguments>(arguments)...));
}

double Megabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / (1 << 20);
}

// 120 FPS give 8.33 ms, and 25 ms give 40 FPS. Zero stays zero, which covers the time before the
// first summary.
float Inverse(float value) {
    return value > 0 ? 1000 / value : 0; // frames a second and milliseconds, either way
}

void RightAlignedText(const ImVec4& colour, const std::string& text) {
    ImGui::SameLine();
    // Measured after SameLine, so it is what the current line has left. If the text is wider than
    // that, it follows directly instead of moving back over what is already there.
    const float room = ImGui::GetContentRegionAvail().x - ImGui::CalcTextSize(text.c_str()).x;
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max(room, 0.0f));
    Text(colour, text);
}

// ---- The blocks ----

void DrawSummary(const FrameStats& stats, const OverlayInfo& info) {
    {
        // The braces end the large size after this one text.
        const TextSize large(1.6f, TextFace::Heading);
        Text(fmt::format("{:.0f} FPS", stats.Fps));
    }
    ImGui::SameLine();
    Text(fmt::format("{:.2f} ms", Inverse(stats.Fps)));
    // A cap takes precedence: with both a cap and VSync only the cap is shown.
    if (info.FrameRateCap > 0)
        RightAlignedText(kCaption, fmt::format("Cap {:.0f}", info.FrameRateCap));
    else
        RightAlignedText(info.Vsync ? kCaption : kWarningText, info.Vsync ? "VSync" : "Uncapped");

    if (ImGui::BeginTable("##summary", 5, ImGuiTableFlags_SizingStretchSame | ImGuiTableFlags_NoSavedSettings)) {
        for (const char* title : {"", "now", "avg", "1% low", "max"}) {
            ImGui::TableNextColumn();
            Text(kDimText, title);
        }
        // One value for each title after the empty one; with the row's name that fills the five
        // columns, after which TableNextColumn begins a new row. The last is the rate of the
        // longest frame: 25 ms appear as 40 FPS here, and the row below turns them back into 25.00
        // ms.
        const float fps[] = {stats.Fps, stats.AverageFps, stats.OnePercentLowFps, Inverse(stats.MaxFrameMs)};
        ImGui::TableNextColumn();
        Text(kDimText, "FPS");
        for (const float value : fps) {
            ImGui::TableNextColumn();
            Text(fmt::format("{:.0f}", value));
        }
        ImGui::TableNextColumn();
        Text(kDimText, "ms");
        for (const float value : fps) {
            ImGui::TableNextColumn();
            Text(fmt::format("{:.2f}", Inverse(value)));
        }
        ImGui::EndTable();
    }

    const FrameStatistics& frame = info.Frame;
    std::string scale =
        fmt::format("Render scale {}% ({}x{})", frame.RenderPercent, frame.RenderWidth, frame.RenderHeight);
    if (frame.DynamicResolution)
        scale += fmt::format(", dynamic {}-{}%: GPU p90 {:.1f} / {:.1f} ms", frame.DynamicMinPercent,
                             frame.DynamicMaxPercent, frame.GpuP90Milliseconds, frame.GpuTargetMilliseconds);
    WrappedText(kDimText, scale);
}

void DrawNetwork(const NetworkFigures& network) {
    SeparatorText("Network", kCaption);
    if (network.Connected)
        Line("{} {}, {} players", network.Role, network.Peer, network.Players);
    else
        WrappedText(kWarningText, fmt::format("{} {}: not connected", network.Role, network.Peer));
    Text(fmt::format("Ping {:.0f} ms", network.PingMs));
    // No spacing between the three pieces, as their texts bring their own spaces. They are
    // separate only so that the loss can have its own colour.
    ImGui::SameLine(0, 0);
    // Loss is a fraction: the warning starts above 5%, and 0.06 reads as 6.0%.
    Text(network.Loss > 0.05f ? kWarningText : ImGui::GetStyleColorVec4(ImGuiCol_Text),
         fmt::format("  loss {:.1f}%", network.Loss * 100));
    ImGui::SameLine(0, 0);
    Text(fmt::format("  in {:.1f} / out {:.1f} kbit/s", network.InKbits, network.OutKbits));
    if (network.SnapshotBytes > 0)
        Line("Snapshot {} bytes, {} objects ({} waiting)", network.SnapshotBytes, network.Objects,
             network.WaitingObjects);
    else
        Line("{} objects, drawn {:.0f} ms behind, {} corrections (last {:.1f} cm)", network.Objects, network.BehindMs,
             network.Corrections, network.LastCorrectionCm);
    if (!network.Simulating.empty()) WrappedText({1, 0.8f, 0.3f, 1}, "Simulating " + network.Simulating);
}

void DrawGpuPasses(const FrameStats& stats) {
    SeparatorText("GPU passes", kCaption);
    std::vector<GraphSegment> passes;
    // A pass has the same place in names, averages and history samples, so the part's index can
    // serve directly as the index into GpuPassMs. GpuPassCount must not exceed kPasses.
    for (std::size_t i = 0; i < static_cast<std::size_t>(stats.GpuPassCount); ++i)
        passes.push_back({stats.GpuPassNames[i], stats.Average.GpuPassMs[i]});
    DrawStackedGraph(stats, Scaled(36), passes,
                     [](const FrameSample& sample, std::size_t pass) { return sample.GpuPassMs[pass]; });
}

void DrawCpuSections(const FrameStats& stats) {
    SeparatorText("CPU sections", kCaption);
    const auto names = PublishedProfileZones().Names;
    // The profile may have more zones than a sample has places, and names past the last place
    // would read beyond CpuZoneMs.
    const std::size_t zones = std::min(names.size(), std::size_t{FrameSample::kZones});
    const auto timeOf = [zones](const FrameSample& sample, std::size_t zone) {
        if (zone < zones) return sample.CpuZoneMs[zone];
        // The index after the last zone stands for the rest of the frame: 10 ms with zones of 4
        // and 3 leave 3. Zones that add up to more than the frame would give a negative part,
        // hence the limit at zero.
        return std::max(0.0f, std::accumulate(sample.CpuZoneMs.begin(), sample.CpuZoneMs.end(), sample.FrameMs,
                                              [](float left, float time) { return left - time; }));
    };
    std::vector<GraphSegment> sections;
    // Runs one past the zones on purpose, to add "Other" as the last part. With that, a column is
    // as high as the whole frame unless the zones exceed it.
    for (std::size_t zone = 0; zone <= zones; ++zone)
        sections.push_back({zone < zones ? names[zone] : "Other", timeOf(stats.Average, zone)});
    DrawStackedGraph(stats, Scaled(36), sections, timeOf);
}

void DrawScene(const FrameStatistics& frame) {
    SeparatorText("Scene", kCaption);
    Line("Draw items {}: {} drawn, {} culled, {} occluded, {} at a lower LOD ({} fading)", frame.DrawItems, frame.Drawn,
         frame.Culled, frame.Occluded, frame.LowerLod, frame.Fading);
    Line("Triangles drawn {:.2f} M   TLAS instances {} ({})", static_cast<double>(frame.Triangles) / 1e6,
         frame.TlasInstances, frame.TlasUpdated ? "updated" : "rebuilt");
    Line("Lights {} used / {}   Particles {} drawn / {}", frame.LightsUsed, frame.Lights, frame.ParticlesDrawn,
         frame.Particles);
}

void DrawJobs(const FrameStats& stats) {
    // Without threads there is no largest element to read below.
    if (stats.JobThreadMs.empty()) return;
    const float busiest = *std::max_element(stats.JobThreadMs.begin(), stats.JobThreadMs.end());
    Line("Jobs {:.0f} / frame: {:.2f} ms on {} threads (busiest {:.2f} ms)", stats.JobsPerFrame, stats.JobThreadMsTotal,
         stats.JobThreadMs.size(), busiest);
    // The bars share a scale from 0 to the busiest thread, but of 0.1 ms at least, so that nearly
    // idle threads show as low bars.
    ImGui::PlotHistogram("##jobs", stats.JobThreadMs.data(), static_cast<int>(stats.JobThreadMs.size()), 0, nullptr, 0,
                         std::max(0.1f, busiest), {ImGui::GetContentRegionAvail().x, Scaled(24)});
}

void DrawMemory(const FrameStats& stats, const OverlayInfo& info) {
    SeparatorText("Memory and CPU", kCaption);
    const VideoMemory& video = info.Video;
    // A budget of 0 would be divided by, so the bar is left out then.
    if (video.Budget > 0)
        ImGui::ProgressBar(
            static_cast<float>(Megabytes(video.Usage) / Megabytes(video.Budget)), {-1, 0},
            fmt::format("VRAM {:.0f} / {:.0f} MB", Megabytes(video.Usage), Megabytes(video.Budget)).c_str());
    const MemoryStatistics& memory = info.Memory;
    if (memory.TexturePool > 0) {
        Line("Textures {:.0f} MB (full {:.0f})  Meshes {:.0f}  BLAS {:.0f}  Targets {:.0f}  Probes {:.0f}  Other "
             "{:.0f} MB",
             Megabytes(memory.Textures), Megabytes(memory.TexturesFull), Megabytes(memory.Meshes),
             Megabytes(memory.AccelerationStructures), Megabytes(memory.Targets), Megabytes(memory.Probes),
             Megabytes(memory.Other));
        // Shows no more than the budget allows: a pool of 4096 MB under a budget of 3072 MB reads
        // 3072. A budget of 0 means no limit here, otherwise the minimum would be 0.
        const std::uint64_t pool = video.Budget > 0 ? std::min(memory.TexturePool, video.Budget) : memory.TexturePool;
        Line("Streaming: pool {:.0f} MB, {} textures, {} reduced, {} below full; {} evictions, {} loads; {:.2f} ms",
             Megabytes(pool), memory.StreamedTextures, memory.ReducedTextures, memory.TexturesBelowFull,
             memory.Evictions, memory.Loads, memory.StreamingMilliseconds);
    }
    // The cap is a fraction, and 1 means that nothing is held back; 0.75 reads as 75%.
    if (memory.RenderScaleCap < 1)
        WrappedText(kAmber,
                    fmt::format("Render scale capped at {:.0f}% by the VRAM budget", memory.RenderScaleCap * 100));
    Line("Process CPU usage {:.0f}% (of all cores)", stats.ProcessCpuPercent);
    DrawJobs(stats);
}

void DrawGameplay(const GameplayFigures& gameplay) {
    constexpr std::size_t kMostRows = 8;
    SeparatorText("Gameplay code", kCaption);
    Text(fmt::format("{} behaviours: {:.3f} ms / frame (max {:.3f})", gameplay.Behaviours, gameplay.FrameMs,
                     gameplay.MaxMs));
    if (gameplay.Disabled > 0) {
        ImGui::SameLine();
        Text(kWarningText, fmt::format("{} disabled", gameplay.Disabled));
    }
    if (gameplay.Reloads > 0)
        Line("{}, {} reloads (last {:.1f} ms)", gameplay.Status, gameplay.Reloads, gameplay.LastReloadMs);
    else
        Line("{}", gameplay.Status);
    // EndTable may only follow a BeginTable that returned true, so this has to leave before it.
    if (!ImGui::BeginTable("##gameplay", 3, ImGuiTableFlags_NoSavedSettings)) return;
    // Shows the first eight rows in the order they arrive, without sorting them or noting how many
    // are left out. Each row must fill exactly three columns, or the following ones shift.
    for (std::size_t i = 0; i < std::min(gameplay.Rows.size(), kMostRows); ++i) {
        const GameplayFigures::Row& row = gameplay.Rows[i];
        ImGui::TableNextColumn();
        if (row.Off > 0)
            Text(kWarningText, fmt::format("{} x{} ({} off)", row.Name, row.Count, row.Off));
        else
            Text(fmt::format("{} x{}", row.Name, row.Count));
        ImGui::TableNextColumn();
        Text(fmt::format("{:.3f} ms", row.Milliseconds));
        ImGui::TableNextColumn();
        Text(kDimText, fmt::format("{} {:.3f}", row.Detail, row.DetailValue));
    }
    ImGui::EndTable();
}

// The width goes through Scaled, the margin is used in plain pixels; PlaceWindow and
// PerformanceOverlayWidth have to agree on that.
constexpr float kWidth = 380, kMargin = 12;

/// Puts the next window into the chosen corner.
void PlaceWindow(const OverlaySettings& settings, const OverlayInfo& info) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    // Odd corners are on the right, 2 and 3 below, so 3 is bottom right.
    const bool isRight = settings.Corner % 2 == 1, isBelow = settings.Corner >= 2;
    // The pivot makes the position refer to the window's own corner on that side, so it grows away
    // from the edge as its content changes. On a display 1920 wide with a right inset of 300, the
    // right edge stays at 1908 - 300 = 1608.
    ImGui::SetNextWindowPos({isRight ? display.x - info.RightInset - kMargin : info.LeftInset + kMargin,
                             isBelow ? display.y - kMargin : kMargin},
                            ImGuiCond_Always, {isRight ? 1.0f : 0.0f, isBelow ? 1.0f : 0.0f});
    const float width = Scaled(kWidth);
    // Equal least and greatest widths fix the width, while the height follows the content up to
    // the display less both margins. The lower limit of 1 keeps the range valid when the display
    // has no height.
    ImGui::SetNextWindowSizeConstraints({width, 0}, {width, std::max(display.y - 2 * kMargin, 1.0f)});
    ImGui::SetNextWindowBgAlpha(settings.Opacity);
}

} // namespace

void DrawPerformanceOverlay(const FrameStats& stats, const OverlaySettings& settings, const OverlayInfo& info) {
    if (!settings.Visible) return;
    // Position, size limits and opacity apply to the next window begun, so this has to come before
    // Begin.
    PlaceWindow(settings, info);
    // Pushed before Begin, which reads the window's padding and rounding. The four pushes have to
    // match the count in PopStyleVar at the end.
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Scaled(12), Scaled(10)});
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {Scaled(6), Scaled(3)});
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, {Scaled(4), Scaled(1)});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, Scaled(8));
    const TextSize small(0.75f);
    // Takes no input, so clicks pass through to what lies below. End is due whatever Begin
    // returns.
    ImGui::Begin("##PerformanceOverlay", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoSavedSettings |
                     ImGuiWindowFlags_NoInputs | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_AlwaysAutoResize);
    if (settings.ShowSummary) DrawSummary(stats, info);
    // Network and gameplay figures can be absent even when their switches are on, so they are
    // tested before use.
    if (settings.ShowNetwork && info.Network) DrawNetwork(*info.Network);
    if (settings.ShowFrameGraph) {
        SeparatorText("Frame time", kCaption);
        DrawFrameGraph(stats, Scaled(56));
    }
    if (settings.ShowGpuPasses) DrawGpuPasses(stats);
    if (settings.ShowCpuSections) DrawCpuSections(stats);
    if (settings.ShowCounters) DrawScene(info.Frame);
    if (settings.ShowMemory) DrawMemory(stats, info);
    if (settings.ShowGameplay && info.Gameplay) DrawGameplay(*info.Gameplay);
    ImGui::End();
    ImGui::PopStyleVar(4);
}

// The room to keep clear beside the overlay, with a margin on both sides: a scaled width of 570
// gives 594.
float PerformanceOverlayWidth() {
    return Scaled(kWidth) + 2 * kMargin;
}

} // namespace Engine
