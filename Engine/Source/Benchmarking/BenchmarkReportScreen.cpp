/*
 * Shows the results of a benchmark and decides how the screen is left. EnterReport picks the run
 * to show and, if asked for, a time to close. DrawReport then draws one frame: the matrix of tests
 * and caps, the details of the chosen run beside the feature ladder, and the footer. A click in
 * the matrix sets m_ShownRun, which the details read. DrawReport counts m_CloseTime down, and the
 * footer acts on it last, by leaving or starting over.
 */
#include "Benchmarking/Benchmark.h"

#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Tools/ThemedWindows.h"

#include "Platform/Window/Clipboard.h"

#include <algorithm>
#include <cstdlib>

// The report on the screen.
namespace Engine {

namespace {

constexpr ImU32 kGreen = IM_COL32(38, 110, 66, 255), kAmber = IM_COL32(140, 98, 24, 255),
                kRed = IM_COL32(140, 48, 44, 255), kBlue = IM_COL32(38, 82, 130, 255),
                kGrey = IM_COL32(70, 76, 84, 255), kDark = IM_COL32(38, 43, 49, 255);

// A null run means that the test has no run at this cap. Only measured runs get a verdict colour,
// blue if there was no cap to judge. Pending and aborted runs fall to the default and stay dark.
ImU32 CellColour(const BenchmarkRun* run) {
    if (!run) return kDark;
    switch (run->Status) {
    case BenchmarkRunStatus::Done:
        switch (run->Stats.Verdict) {
        case CapVerdict::Held:
            return kGreen;
        case CapVerdict::MostlyHeld:
            return kAmber;
        case CapVerdict::NotHeld:
            return kRed;
        case CapVerdict::None:
            return kBlue;
        }
        return kDark;
    case BenchmarkRunStatus::NotReachable:
    case BenchmarkRunStatus::Unavailable:
        return kGrey;
    default:
        return kDark;
    }
}

const char* Plural(std::uint32_t count) {
    return count == 1 ? "" : "s";
}

template <typename... Arguments>
void Line(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text), fmt::format(format, std::forward<Arguments>(arguments)...));
}

// Takes the first four entries, which are the longest only because AveragesOf has sorted them that
// way. Two entries give "GPU: A 2.10, B 1.40"; an empty list leaves just the title.
std::string ListLongest(const char* title, const BenchmarkRunStats::Times& times) {
    std::string text = title;
    for (std::size_t i = 0; i < std::min<std::size_t>(times.size(), 4); ++i)
        text += fmt::format("{}{} {:.2f}", i == 0 ? "" : ", ", times[i].first, times[i].second);
    return text;
}

/// The longest frame of each column, so that no stutter gets lost.
void DrawFrameTimes(const BenchmarkRun& run) {
    const float target = run.Stats.TargetFps;
    // At a cap of 60 the reference is 16.67 ms. An uncapped run has no target, so its median takes
    // that place.
    const float reference = target > 0 ? 1000 / target : run.Stats.MedianMs;
    // At a cap of 60 with a P99 of 18 ms the chart's top is max(23.4, 25, 1) = 25 ms, which puts
    // the reference line at two thirds of the height. The 1 keeps yOf from dividing by zero.
    const float scale = std::max({run.Stats.P99Ms * 1.3f, reference * 1.5f, 1.0f});
    const ImVec2 corner = ImGui::GetCursorScreenPos(), size{ImGui::GetContentRegionAvail().x, Scaled(110)};
    ImDrawList& list = *ImGui::GetWindowDrawList();
    // The draw list doesn't move the layout cursor, so this item reserves the room; without it the
    // text below would cover the chart.
    ImGui::Dummy(size);
    list.AddRectFilled(corner, {corner.x + size.x, corner.y + size.y}, IM_COL32(0, 0, 0, 90), 3);

    const auto yOf = [&](float milliseconds) { return corner.y + size.y * (1 - std::min(milliseconds / scale, 1.0f)); };
    // There are never more columns than frames, so no column is empty. Without frames there are no
    // columns either, and the loop doesn't divide by zero.
    const auto columns = std::min(static_cast<std::size_t>(std::max(size.x, 2.0f)), run.Frames.size());
    std::vector<ImVec2> points;
    for (std::size_t column = 0; column < columns; ++column) {
        // Neighbouring columns share their bound, so each frame lands in exactly one of them. With
        // 1000 frames in 400 columns, column 0 covers frames 0 and 1, column 1 covers 2 to 4.
        const std::size_t first = column * run.Frames.size() / columns,
                          end = (column + 1) * run.Frames.size() / columns;
        float longest = 0;
        for (std::size_t i = first; i < end; ++i) longest = std::max(longest, run.Frames[i].FrameMs);
        const float place = columns > 1 ? static_cast<float>(column) / static_cast<float>(columns - 1) : 0;
        points.push_back({corner.x + place * size.x, yOf(longest)});
    }
    const float line = yOf(reference);
    list.AddLine({corner.x, line}, {corner.x + size.x, line}, IM_COL32(255, 255, 255, 60));
    list.AddPolyline(points.data(), static_cast<int>(points.size()), ImGui::GetColorU32(ImGuiCol_PlotLines), 0, 1.5f);
    const std::string label = fmt::format("{:.1f} ms{}", reference, target > 0 ? " (cap)" : "");
    list.AddText({corner.x + 4, line - ImGui::GetFontSize() - 1}, IM_COL32(255, 255, 255, 150), label.c_str());
}

} // namespace

void Benchmark::EnterReport() {
    constexpr float kUnattendedSeconds = 3;
    m_State = State::Report;
    m_Status.clear();
    m_ShownRun.reset();
    // Runs backwards, so the last assignment wins: the first measured run in the list. If nothing
    // was measured, m_ShownRun stays empty and DrawReport says so.
    for (std::size_t i = m_Results.Runs.size(); i-- > 0;)
        if (m_Results.Runs[i].IsDone()) m_ShownRun = i;

    m_CloseTime.reset();
    if (const std::optional<std::string> timeout = CommandLine::Value("--report-timeout=")) {
        // Text that doesn't begin with a number gives 0, so the screen closes in the first frame
        // that DrawReport draws.
        const float seconds = std::strtof(timeout->c_str(), nullptr);
        m_CloseTime = seconds > 0 ? seconds : 0; // not-a-number closes at once, too
        m_CloseReason = "--report-timeout";
    } else if (IsUnattendedRun()) {
        m_CloseTime = kUnattendedSeconds;
        m_CloseReason = "unattended run";
    }
    if (m_CloseTime)
        Log(LogLevel::Info, LogCategory::Perf, "Benchmark report screen closes in {:.0f} s ({})", *m_CloseTime,
            m_CloseReason);
}

// Sets the exit code only if m_QuitsWhenDone. It is 0 when the benchmark wasn't stopped, no run
// was aborted, at least one was measured and m_Folder is set; a single aborted run among ten
// measured ones gives 1. Unreachable or unavailable runs alone don't make it 1.
void Benchmark::Leave() {
    const bool isWhole = !m_Results.Stopped && std::ranges::none_of(m_Results.Runs, [](const BenchmarkRun& run) {
        return run.Status == BenchmarkRunStatus::Aborted;
    });
    const bool hasMeasured = std::ranges::any_of(m_Results.Runs, &BenchmarkRun::IsDone);
    if (m_QuitsWhenDone) m_ExitCode = isWhole && hasMeasured && !m_Folder.empty() ? 0 : 1;
    Close();
}

void Benchmark::RunAgain() {
    Log(LogLevel::Info, LogCategory::Perf, "Benchmark: run again");
    BenchmarkSource& source = *m_Source;
    source.End(false);
    // Start gets a copy of the preset, so a change to m_Preset on the way can't reach its
    // argument.
    Start(source, BenchmarkPreset(m_Preset), m_QuitsWhenDone);
}

// ---- The screen ----

void Benchmark::DrawReport(float frameTime) {
    const BenchmarkResults& results = m_Results;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImGui::SetNextWindowPos({24, 24});
    ImGui::SetNextWindowBgAlpha(1);
    ImGui::SetNextWindowSize({display.x - 48, display.y - 48});
    ImGui::Begin("##BenchmarkReport", nullptr,
                 ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                     ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings);
    {
        const TextSize large(1.8f, TextFace::Heading);
        CentredText("PERFORMANCE REPORT");
    }
    WrappedText(kDimText, fmt::format("{}  |  {}  |  {} ({})  |  {} @ {} Hz{}  |  {} in {}", results.StartedAt,
                                      results.Machine, results.Version, results.Build, results.ResolutionLabel(),
                                      results.Monitor.RefreshRate, results.Monitor.Tearing ? ", tearing" : "",
                                      results.Preset.Name, FormatDuration(results.DurationSeconds)));
    if (results.IsDebugBuild()) WrappedText(kWarningText, "Debug build: these numbers aren't representative.");
    if (results.Stopped) WrappedText(kWarningText, "Stopped early (Esc): the runs that didn't finish are left out.");
    DrawMatrix();

    // One line for the folder, one for m_Status and, while a close time is set, one for the
    // countdown: has_value() adds 1 or 0.
    const int footerLines = 2 + m_CloseTime.has_value(); // with room for the status, so that no button moves for it
    const float footer =
        ImGui::GetFrameHeightWithSpacing() + static_cast<float>(footerLines) * ImGui::GetTextLineHeightWithSpacing();
    const float height = std::max(ImGui::GetContentRegionAvail().y - footer, Scaled(260));
    // DrawLadder reads the first step unchecked, so it may only be called if there is one.
    const bool hasLadder = !results.DoneSteps().empty();
    ImGui::BeginChild("##detail", {hasLadder ? ImGui::GetContentRegionAvail().x * 0.62f : 0, height});
    // DrawMatrix has run by now, so a click on a cell shows its run in the same frame.
    if (m_ShownRun)
        DrawDetail(results.Runs[*m_ShownRun]);
    else
        Text("No measured runs.");
    ImGui::EndChild();
    if (hasLadder) {
        ImGui::SameLine();
        ImGui::BeginChild("##ladder", {0, height});
        DrawLadder();
        ImGui::EndChild();
    }

    // Counted down before the footer, which therefore leaves in the same frame that the time runs
    // out. The shown value stops at 0.
    if (m_CloseTime) {
        *m_CloseTime -= frameTime;
        Text(kDimText, fmt::format("Closing in {:.0f} s ({})", std::max(*m_CloseTime, 0.0f), m_CloseReason));
    }
    DrawReportFooter();
    ImGui::End();
}

void Benchmark::DrawMatrix() {
    const std::vector<int>& caps = m_Results.Preset.Caps;
    std::string held;
    for (const int cap : caps) {
        // Steps of the feature ladder have a Step of 0 or more and are kept out of the counts.
        const auto isDone = [cap](const BenchmarkRun& run) { return run.IsDone() && run.Step < 0 && run.Cap == cap; };
        const auto done = std::ranges::count_if(m_Results.Runs, isDone);
        if (cap <= 0 || done == 0) continue;
        // Only Held counts, not MostlyHeld: if three of four measured runs held 60, the text is
        // "60 FPS held in 3/4".
        const auto kept = std::ranges::count_if(m_Results.Runs, [&](const BenchmarkRun& run) {
            return isDone(run) && run.Stats.Verdict == CapVerdict::Held;
        });
        held += fmt::format("{}{} FPS held in {}/{}", held.empty() ? "" : ",  ", cap, kept, done);
    }
    if (!held.empty()) {
        const TextSize larger(1.15f);
        Text(held);
    }

    if (!caps.empty() && ImGui::BeginTable("##matrix", static_cast<int>(caps.size()) + 1,
                                           ImGuiTableFlags_Borders | ImGuiTableFlags_SizingStretchProp |
                                               ImGuiTableFlags_NoSavedSettings)) {
        ImGui::TableSetupColumn("Test", 0, 2.2f);
        for (const int cap : caps) ImGui::TableSetupColumn(FormatCap(cap).c_str(), 0, 1);
        ImGui::TableHeadersRow();
        for (std::size_t test = 0; test < m_Results.Tests.size(); ++test) {
            if (!m_Results.HasCappedRuns(test)) continue;
            ImGui::TableNextColumn();
            Text(m_Results.Tests[test].Label);
            for (const int cap : caps) {
                ImGui::TableNextColumn();
                DrawCell(m_Results.FindRun(test, cap));
            }
        }
        ImGui::EndTable();
    }
    WrappedText(kDimText,
                "Average / 1% low FPS. Green: cap held; amber: mostly (95% of frames on time); red: not held; "
                "blue: uncapped. \"1 spike: 75 without\": one-off stutter frames (no other within 2 s) pulled "
                "the 1% low down; 75 is the 1% low without them. Click a cell for its frame times.");
}

void Benchmark::DrawCell(const BenchmarkRun* run) {
    ImGui::TableSetBgColor(ImGuiTableBgTarget_CellBg, CellColour(run));
    if (!run || !run->IsDone()) {
        Text(!run                                              ? "-"
             : run->Status == BenchmarkRunStatus::NotReachable ? "n/a"
             : run->Status == BenchmarkRunStatus::Unavailable  ? "unavailable"
                                                               : "-");
        return;
    }
    // Works only because run points into m_Results.Runs; a pointer to a copy would give a
    // meaningless index.
    const auto index = static_cast<std::size_t>(run - m_Results.Runs.data());
    const BenchmarkRunStats& stats = run->Stats;
    const std::string spikes = stats.Spikes == 0
                                   ? ""
                                   : fmt::format("  ({} spike{}: {:.0f} without)", stats.Spikes, Plural(stats.Spikes),
                                                 stats.OnePercentLowWithoutSpikesFps);
    // ImGui hides what follows ## but uses it for the item's ID, so two cells with equal numbers
    // stay distinct. One spike gives "61 / 48  (1 spike: 57 without)##3".
    const std::string label =
        fmt::format("{:.0f} / {:.0f}{}##{}", stats.AverageFps, stats.OnePercentLowFps, spikes, index);
    // An empty m_ShownRun equals no index, so no cell is marked then. Only measured runs get this
    // far, so a click can't choose one without data.
    if (ImGui::Selectable(label.c_str(), m_ShownRun == index)) m_ShownRun = index;
}

void Benchmark::DrawDetail(const BenchmarkRun& run) const {
    const BenchmarkRunStats& stats = run.Stats;
    {
        const TextSize larger(1.15f);
        Text(m_Results.LabelOf(run));
    }
    if (run.Status == BenchmarkRunStatus::NotReachable) return Text("Not reachable on this display (no tearing)");
    if (!run.IsDone()) return Text("Not run (stopped)");

    Line("{:.1f} FPS average, 1% low {:.1f}, 0.1% low {:.1f}", stats.AverageFps, stats.OnePercentLowFps,
         stats.PointOnePercentLowFps);
    Line("Frame time: median {:.2f}, p95 {:.2f}, p99 {:.2f}, max {:.1f} ms (std dev {:.2f})", stats.MedianMs,
         stats.P95Ms, stats.P99Ms, stats.MaxMs, stats.StdDevMs);
    // JudgeCap sets the target for capped runs only, so an uncapped run skips this line.
    if (stats.TargetFps > 0)
        Line("Cap {:.0f}: {}, {:.1f}% of frames on time, {} late (longest run {})", stats.TargetFps,
             CapVerdictName(stats.Verdict), stats.OnTargetPercent, stats.LateFrames, stats.LongestLateRun);
    // Starts with a space because it follows the spike sentence; where it stands alone, substr(1)
    // drops the space. Without kept stutters it stays empty, and max_element never sees an empty
    // range.
    std::string slowest;
    if (!stats.KeptStutters.empty()) {
        const BenchmarkStutter& stutter = *std::ranges::max_element(
            stats.KeptStutters, {}, [](const BenchmarkStutter& each) { return each.Frame.FrameMs; });
        const BenchmarkFrame& frame = stutter.Frame;
        slowest =
            fmt::format(" Slowest: {:.1f} ms at {:.2f} s, mostly {} (GPU wait {:.1f}, Present {:.1f}, CPU busy "
                        "{:.1f} ms).",
                        frame.FrameMs, frame.Time, stutter.Cause(), frame.GpuWaitMs, frame.PresentMs, frame.CpuBusyMs);
    }
    Line("CPU busy {:.2f} ms (p95 {:.2f}), GPU {:.2f} ms (p95 {:.2f}), {} stutters, {} frames over 50 ms",
         stats.CpuAverageMs, stats.CpuP95Ms, stats.GpuAverageMs, stats.GpuP95Ms, stats.Stutters, stats.FramesOver50Ms);
    if (stats.Spikes > 0)
        Line("{} one-off spike{} ({} of the {} stutters): 1% low {:.1f} without, {:.1f} with.{}", stats.Spikes,
             Plural(stats.Spikes), stats.Spikes, stats.Stutters, stats.OnePercentLowWithoutSpikesFps,
             stats.OnePercentLowFps, slowest);
    else if (!slowest.empty())
        Line("{}", slowest.substr(1));
    Line(
        "VRAM peak {:.0f} MB of {:.0f}, process CPU {:.1f}%, {:.0f} draw items ({:.0f} drawn, {:.0f} culled, {:.0f} at "
        "a lower LOD), {:.0f} lights, {:.0f} particles",
        stats.VramPeakMB, stats.VramBudgetMB, stats.ProcessCpuPercent, stats.DrawItems, stats.Drawn, stats.Culled,
        stats.LowerLod, stats.Lights, stats.Particles);
    DrawFrameTimes(run);
    WrappedText(kDimText, ListLongest("GPU: ", stats.GpuPasses));
    WrappedText(kDimText, ListLongest("CPU: ", stats.CpuSections));
}

void Benchmark::DrawLadder() const {
    const std::vector<const BenchmarkRun*> steps = m_Results.DoneSteps();
    // The small start value keeps the bars from dividing by zero if the steps have no GPU time.
    float most = 0.01f;
    for (const BenchmarkRun* run : steps) most = std::max(most, run->Stats.GpuAverageMs);
    WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text), "Feature ladder: GPU ms, and what each step added");
    float before = steps.front()->Stats.GpuAverageMs;
    for (const BenchmarkRun* run : steps) {
        const float gpu = run->Stats.GpuAverageMs;
        const std::string& name = m_Results.TestOf(*run).Steps.at(static_cast<std::size_t>(run->Step));
        // The exchange hands back the previous step's time and stores this one for the next. Steps
        // of 4.00, 5.50 and 5.20 ms show +0.00, +1.50 and -0.30; the first is compared with
        // itself.
        Text(fmt::format("{}  {:.2f} ms ({:+.2f})", name, gpu, gpu - std::exchange(before, gpu)));
        ImGui::ProgressBar(gpu / most, {-1, Scaled(8)}, "");
    }
}

void Benchmark::DrawReportFooter() {
    const ImVec2 size{std::min(Scaled(220), ImGui::GetContentRegionAvail().x / 4 - ImGui::GetStyle().ItemSpacing.x), 0};
    ImGui::BeginDisabled(m_Folder.empty());
    if (ChoiceButton("Open report folder", size)) Platform::OpenWithSystem(ToUtf8(m_Folder));
    ImGui::EndDisabled();
    ImGui::SameLine();
    if (ChoiceButton("Copy summary", size)) {
        Platform::SetClipboardText(BenchmarkSummary(m_Results));
        m_Status = "Summary copied (Markdown) - paste it into an issue.";
    }
    ImGui::SameLine();
    // The clicks are only noted here and carried out after the last widget, because RunAgain and
    // Leave may change the state that the lines between still read.
    const bool isAgain = ChoiceButton("Run again", size);
    ImGui::SameLine();
    const bool isLeft = ChoiceButton(m_QuitsWhenDone ? "Exit" : "Back to menu", size);
    WrappedText(kDimText, ToUtf8(m_Folder));
    if (!m_Status.empty()) WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text), m_Status);

    // Tested before the close time, so a click in the very frame the time runs out still starts
    // over.
    if (isAgain)
        RunAgain();
    else if (isLeft || (m_CloseTime && *m_CloseTime <= 0))
        Leave();
}

} // namespace Engine
