/*
 * Puts the results into Markdown, as the full page for report.md and as a short summary. Both
 * build their text in a Page, which only appends, so the order of the calls is the order on the
 * page. The full page goes from runs to stutters, scene, tests and setup. The summary sets tests
 * against caps in one table, whose fields come from Cell, and adds the measured ladder steps in a
 * second one. The results are only read.
 */
#include "Benchmarking/BenchmarkReport.h"

#include <algorithm>
#include <fmt/format.h>

// The report for people to read.
namespace Engine {

namespace {

/// Builds a page line by line.
class Page {
public:
    // The format has to be known at compile time, where fmt checks it against the arguments. Text
    // put together at run time therefore goes in as an argument, as in Line("{}", row), which also
    // keeps braces in it from being read as fields. A format that itself ends in a line break
    // leaves a blank line after it.
    template <typename... Arguments>
    void Line(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        fmt::format_to(std::back_inserter(Text), format, std::forward<Arguments>(arguments)...);
        Text += '\n';
    }
    /// The titles of a table and the line below them.
    void Header(std::initializer_list<const char*> titles) {
        for (const char* title : titles) Text += fmt::format("| {} ", title);
        Text += "|\n";
        // Markdown wants as many cells in this line as there are titles. The rows are written by
        // hand elsewhere, so a new title also needs a new cell in the format of each row.
        for (std::size_t i = 0; i < titles.size(); ++i) Text += "|---";
        Text += "|\n";
    }

    std::string Text;
};

std::string Plural(std::uint32_t count) {
    return count == 1 ? "" : "s";
}

void AddRuns(const BenchmarkResults& results, Page& page) {
    page.Line("## Runs\n");
    page.Header({"Run", "Avg FPS", "1% low", "1% low without spikes", "0.1% low", "Median / p95 / p99 / max ms",
                 "On time", "Stutters (one-off spikes)", "CPU ms", "GPU ms", "VRAM peak MB"});
    for (const BenchmarkRun& run : results.Runs) {
        const BenchmarkRunStats& stats = run.Stats;
        if (!run.IsDone()) {
            // The status takes the column of the average FPS, and empty cells fill the row up to
            // the number of titles.
            page.Line("| {} | {} | | | | | | | | | |", results.LabelOf(run), BenchmarkRunStatusName(run.Status));
            continue;
        }
        // A dash stands for what doesn't apply: the low without spikes when there were none, and
        // the time on target when the run had no target. The note on the budget shares the cell
        // with the peak and appears only when the run went over.
        page.Line("| {} | {:.1f} | {:.1f} | {} | {:.1f} | {:.2f} / {:.2f} / {:.2f} / {:.1f} | {} | {} ({}) | {:.2f} | "
                  "{:.2f} | {:.0f}{} |",
                  results.LabelOf(run), stats.AverageFps, stats.OnePercentLowFps,
                  stats.Spikes > 0 ? fmt::format("{:.1f}", stats.OnePercentLowWithoutSpikesFps) : "-",
                  stats.PointOnePercentLowFps, stats.MedianMs, stats.P95Ms, stats.P99Ms, stats.MaxMs,
                  stats.TargetFps > 0
                      ? fmt::format("{:.1f}% ({})", stats.OnTargetPercent, CapVerdictName(stats.Verdict))
                      : "-",
                  stats.Stutters, stats.Spikes, stats.CpuAverageMs, stats.GpuAverageMs, stats.VramPeakMB,
                  stats.IsOverBudget() ? fmt::format(" (over the {:.0f} MB budget)", stats.VramBudgetMB) : "");
    }
}

void AddStutters(const BenchmarkResults& results, Page& page) {
    // The line break in front leaves a blank line that ends the table above; the one at the end
    // separates the title from what follows.
    page.Line("\n## Stutters\n");
    page.Line("Frames over 2x the median (and 4 ms). A **spike** has no other stutter within 2 s either side. "
              "\"Mostly\" names where most of the frame's time went.\n");
    page.Header({"Run", "At s", "Frame ms", "CPU busy", "GPU wait", "Present", "Cap wait", "Other", "GPU ms", "Mostly",
                 "Kind"});
    for (const BenchmarkRun& run : results.Runs) {
        const std::string label = results.LabelOf(run);
        for (const BenchmarkStutter& stutter : run.Stats.KeptStutters) {
            const BenchmarkFrame& frame = stutter.Frame;
            page.Line("| {} | {:.2f} | {:.1f} | {:.1f} | {:.1f} | {:.1f} | {:.1f} | {:.1f} | {:.1f} | {} | {} |", label,
                      frame.Time, frame.FrameMs, frame.CpuBusyMs, frame.GpuWaitMs, frame.PresentMs,
                      frame.FrameCapWaitMs, stutter.OtherMs(), frame.GpuMs, stutter.Cause(),
                      stutter.Spike ? "spike" : "stutter");
        }
        // Only some stutters may have been kept. With 120 counted and 100 kept, the row says "...
        // 20 more". The comparison comes first because the subtraction is unsigned and would wrap
        // around below zero.
        if (run.Stats.Stutters > run.Stats.KeptStutters.size())
            page.Line("| {} | ... {} more | | | | | | | | | |", label,
                      run.Stats.Stutters - run.Stats.KeptStutters.size());
    }
}

void AddScene(const BenchmarkResults& results, Page& page) {
    page.Line("\n## Scene\n");
    page.Header({"Run", "Draw items", "Drawn", "Culled", "Occluded", "At a lower LOD", "Fading", "Triangles drawn (M)",
                 "TLAS instances", "TLAS updated in place", "Render scale (avg / min)"});
    for (const BenchmarkRun& run : results.Runs) {
        // Runs that weren't done have no scene figures to show and get no row, unlike in the table
        // of runs, where their status appears.
        if (!run.IsDone()) continue;
        const BenchmarkRunStats& stats = run.Stats;
        // Triangles are shown in millions, so 2,500,000 reads 2.50.
        page.Line("| {} | {:.0f} | {:.0f} | {:.0f} | {:.0f} | {:.0f} | {:.0f} | {:.2f} | {:.0f} | {:.0f}% | {:.1f}% / "
                  "{:.0f}% |",
                  results.LabelOf(run), stats.DrawItems, stats.Drawn, stats.Culled, stats.Occluded, stats.LowerLod,
                  stats.Fading, stats.Triangles / 1e6f, stats.TlasInstances, stats.TlasUpdatedPercent,
                  stats.RenderScaleAverage, stats.RenderScaleMin);
    }
}

void AddTests(const BenchmarkResults& results, Page& page) {
    page.Line("\n## Tests\n");
    for (const BenchmarkTest& test : results.Tests) {
        page.Line("- **{}**: {}{}", test.Label, test.Description,
                  test.Available ? "" : fmt::format(" ({})", test.UnavailableReason));
        // WriteBenchmarkReport has already dropped the pictures that it couldn't move, so the link
        // leads to a file in the report's folder. The two spaces of indentation keep the picture
        // inside the list item of its test.
        if (std::ranges::find(results.Screenshots, test.Id) != results.Screenshots.end())
            page.Line("  ![{}](screenshots/{}.png)", test.Label, test.Id);
    }
}

void AddSetup(const BenchmarkResults& results, Page& page) {
    page.Line("\n## Setup\n");
    page.Line("- **Machine:** {}", results.Machine);
    page.Line("- **Resolution:** {} @ {} Hz, {}, tearing {}", results.ResolutionLabel(), results.Monitor.RefreshRate,
              results.Fullscreen ? "fullscreen" : "windowed", results.Monitor.Tearing ? "supported" : "not supported");
    page.Line("- **Settings:** {}", results.Settings);
    page.Line("- **Runs:** {:.0f} s warm-up + {:.0f} s measured, took {:.0f} s in all", results.Preset.WarmupSeconds,
              results.Preset.MeasureSeconds, results.DurationSeconds);
    page.Line("- **Finished:** {}", results.FinishedAt);
    page.Line("\nFrame time per frame of every run: `frametimes/*.csv`. Everything as data: `report.json`.");
}

// Makes one field of the summary's table, with the spaces around it but without the bars. A done
// run reads like " 118 / 42 (1 spike: 75 without) ", followed by the verdict if it had a target.
// Null is allowed and means that there is no run at that cap.
std::string Cell(const BenchmarkRun* run) {
    if (run && run->IsDone()) {
        const BenchmarkRunStats& stats = run->Stats;
        const std::string spikes = stats.Spikes == 0
                                       ? ""
                                       : fmt::format(" ({} spike{}: {:.0f} without)", stats.Spikes,
                                                     Plural(stats.Spikes), stats.OnePercentLowWithoutSpikesFps);
        const std::string verdict = stats.TargetFps > 0 ? fmt::format(", {}", CapVerdictName(stats.Verdict)) : "";
        return fmt::format(" {:.0f} / {:.0f}{}{} ", stats.AverageFps, stats.OnePercentLowFps, spikes, verdict);
    }
    // Runs that are pending, not reachable or aborted read "n/a", the same as no run at all.
    return run && run->Status == BenchmarkRunStatus::Unavailable ? " unavailable " : " n/a ";
}

void AddLadder(const BenchmarkResults& results, Page& page) {
    const std::vector<const BenchmarkRun*> steps = results.DoneSteps();
    // Without a measured step the summary gets no second table, not even its titles.
    if (steps.empty()) return;
    page.Line("");
    page.Header({"Feature ladder", "Frame ms", "GPU ms", "Added GPU ms"});
    const BenchmarkRun* before = nullptr;
    for (const BenchmarkRun* run : steps) {
        const float gpu = run->Stats.GpuAverageMs;
        // The last column compares a step with the measured one before it. GPU times of 2.00, 2.75
        // and 2.50 ms give an empty cell, "+0.75" and "-0.25". Steps that weren't done are missing
        // from the list, so the next difference covers them as well.
        page.Line("| {} | {:.2f} | {:.2f} | {} |", results.TestOf(*run).Steps.at(static_cast<std::size_t>(run->Step)),
                  run->Stats.AverageMs, gpu, before ? fmt::format("{:+.2f}", gpu - before->Stats.GpuAverageMs) : "");
        before = run;
    }
}

} // namespace

std::string BenchmarkReportPage(const BenchmarkResults& results) {
    Page page;
    page.Line("# Performance report\n");
    if (results.IsDebugBuild()) page.Line("> **Debug build:** these numbers aren't representative.\n");
    AddRuns(results, page);
    AddStutters(results, page);
    AddScene(results, page);
    AddTests(results, page);
    AddSetup(results, page);
    // A member of a local isn't moved by a plain return, so without std::move the whole text would
    // be copied.
    return std::move(page.Text);
}

std::string BenchmarkSummary(const BenchmarkResults& results) {
    Page page;
    page.Line("**Benchmark** {} ({} preset, {:.0f} s per run{}) on {} - {} ({}), {} @ {} Hz\n", results.StartedAt,
              results.Preset.Name, results.Preset.MeasureSeconds, results.Stopped ? ", stopped early" : "",
              results.Machine, results.Version, results.Build, results.ResolutionLabel(), results.Monitor.RefreshRate);

    // The number of columns depends on the preset, so the titles and the line below them grow
    // together here instead of in Header. Caps of 60 and 0 give "| Test | 60 FPS | Uncapped |"
    // over "|---|---|---|".
    std::string titles = "| Test |", line = "|---|";
    for (const int cap : results.Preset.Caps) {
        titles += fmt::format(" {} |", FormatCap(cap));
        line += "---|";
    }
    page.Line("{}\n{}", titles, line);
    for (std::size_t test = 0; test < results.Tests.size(); ++test) {
        // Leaves out tests that weren't selected, which have no runs, and ladders with steps,
        // which have their own table below. An unavailable test keeps its row.
        if (!results.HasCappedRuns(test)) continue;
        std::string row = fmt::format("| {} |", results.Tests[test].Label);
        // Goes through the caps in the same order as the titles above, so that each field lands
        // under its cap.
        for (const int cap : results.Preset.Caps) row += Cell(results.FindRun(test, cap)) + "|";
        page.Line("{}", row);
    }
    page.Line("\nCells: average / 1% low FPS (and whether the cap was held). \"1 spike: 75 without\": one-off stutter "
              "frames (no other within 2 s) pulled the 1% low down; 75 is the 1% low without them.");
    AddLadder(results, page);
    return std::move(page.Text);
}

} // namespace Engine
