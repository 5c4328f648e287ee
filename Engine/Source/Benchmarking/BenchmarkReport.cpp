/*
 * Answers questions about the results of a benchmark and writes them into a folder: report.json,
 * report.md, a CSV of frame times for each done run, and the screenshots. WriteBenchmarkReport
 * drives the writing. It makes the folders, moves the pictures and drops those that can't be moved
 * from the results, writes the CSVs, and only then builds the JSON and the page, because both read
 * the shortened list of pictures. Apart from a missing picture, the first failure ends the writing
 * and is reported as text.
 */
#include "Benchmarking/BenchmarkReport.h"

#include "Core/Files.h"
#include "Tools/Rounded.h"
#include "Tools/UserNameMask.h"

#include <algorithm>
#include <fmt/format.h>

// The report's folder and its data.
namespace Engine {

namespace fs = std::filesystem;

namespace {

constexpr int kSchemaVersion = 1;

// Names a run's CSV, without the extension: "battle_60", "battle_uncapped", or "ladder_step03" for
// step 3. RunAsJson and WriteBenchmarkReport both take the name from here, so the path in the JSON
// matches the file on disk. The names differ only as long as the ids of the tests and the caps of
// the preset do.
std::string FileStem(const BenchmarkRun& run, const BenchmarkTest& test) {
    if (run.Step >= 0) return fmt::format("{}_step{:02}", test.Id, run.Step);
    return fmt::format("{}_{}", test.Id, run.Cap > 0 ? std::to_string(run.Cap) : "uncapped");
}

// Makes a CSV with one row per frame. The titles and the arguments below are two separate lists in
// the same order, so a new column has to go into both at the same place. fmt ignores the locale
// here, so the decimal sign is a point and can't be mistaken for the comma between columns.
std::string FrameTimes(const std::vector<BenchmarkFrame>& frames) {
    std::string text = "time_s,frame_ms,cpu_ms,gpu_ms,gpu_wait_ms,present_ms,cap_wait_ms,render_scale\n";
    for (const BenchmarkFrame& frame : frames)
        fmt::format_to(std::back_inserter(text), "{:.4f},{:.3f},{:.3f},{:.3f},{:.3f},{:.3f},{:.3f},{:.0f}\n",
                       frame.Time, frame.FrameMs, frame.CpuBusyMs, frame.GpuMs, frame.GpuWaitMs, frame.PresentMs,
                       frame.FrameCapWaitMs, frame.RenderScalePercent);
    return text;
}

// This and Figure fix the precision for the whole JSON: times in milliseconds pass 3 to Rounded,
// other figures 2.
double Milliseconds(double value) {
    return Rounded(value, 3);
}
double Figure(double value) {
    return Rounded(value, 2);
}

JsonValue TimesAsJson(const BenchmarkRunStats::Times& times) {
    JsonValue object = JsonValue::MakeObject();
    for (const auto& [name, milliseconds] : times) object.Set(name, Milliseconds(milliseconds));
    return object;
}

// Lists the kept stutters only. Their number can be lower than the "stutters" metric, which counts
// them all.
JsonValue StuttersAsJson(const BenchmarkRunStats& stats) {
    JsonValue list = JsonValue::MakeArray();
    for (const BenchmarkStutter& stutter : stats.KeptStutters) {
        const BenchmarkFrame& frame = stutter.Frame;
        // Append returns the element inside the list, so the Set calls below fill it in place.
        JsonValue& object = list.Append(JsonValue::MakeObject());
        object.Set("timeSeconds", Figure(frame.Time));
        object.Set("frameMs", Milliseconds(frame.FrameMs));
        object.Set("cpuMs", Milliseconds(frame.CpuBusyMs));
        object.Set("gpuMs", Milliseconds(frame.GpuMs));
        object.Set("gpuWaitMs", Milliseconds(frame.GpuWaitMs));
        object.Set("presentMs", Milliseconds(frame.PresentMs));
        object.Set("capWaitMs", Milliseconds(frame.FrameCapWaitMs));
        object.Set("cause", stutter.Cause());
        object.Set("spike", stutter.Spike);
    }
    return list;
}

// Writes into an object that the caller provides, because MetricsAsJson needs the same figures in
// two places.
void SetSceneFigures(const BenchmarkRunStats& stats, JsonValue& object) {
    object.Set("drawItemsAverage", Figure(stats.DrawItems));
    object.Set("drawItemsMax", stats.MostDrawItems);
    object.Set("lightsAverage", Figure(stats.Lights));
    object.Set("lightsMax", stats.MostLights);
    object.Set("particlesAverage", Figure(stats.Particles));
    object.Set("particlesMax", stats.MostParticles);
    object.Set("tlasInstancesAverage", Figure(stats.TlasInstances));
    object.Set("tlasInstancesMax", stats.MostTlasInstances);
    object.Set("drawnAverage", Figure(stats.Drawn));
    object.Set("culledAverage", Figure(stats.Culled));
    object.Set("lodItemsAverage", Figure(stats.LowerLod));
    object.Set("occludedAverage", Figure(stats.Occluded));
    object.Set("lodFadesAverage", Figure(stats.Fading));
    object.Set("trianglesAverage", Figure(stats.Triangles));
    object.Set("tlasUpdatedPercent", Figure(stats.TlasUpdatedPercent));
}

JsonValue MetricsAsJson(const BenchmarkRunStats& stats) {
    JsonValue metrics = JsonValue::MakeObject();
    metrics.Set("frames", stats.Frames);
    metrics.Set("seconds", Figure(stats.Seconds));
    metrics.Set("averageFps", Figure(stats.AverageFps));
    metrics.Set("onePercentLowFps", Figure(stats.OnePercentLowFps));
    metrics.Set("pointOnePercentLowFps", Figure(stats.PointOnePercentLowFps));
    metrics.Set("averageMs", Milliseconds(stats.AverageMs));
    metrics.Set("medianMs", Milliseconds(stats.MedianMs));
    metrics.Set("p95Ms", Milliseconds(stats.P95Ms));
    metrics.Set("p99Ms", Milliseconds(stats.P99Ms));
    metrics.Set("maxMs", Milliseconds(stats.MaxMs));
    metrics.Set("stdDevMs", Milliseconds(stats.StdDevMs));
    metrics.Set("cpuAverageMs", Milliseconds(stats.CpuAverageMs));
    metrics.Set("cpuP95Ms", Milliseconds(stats.CpuP95Ms));
    metrics.Set("gpuAverageMs", Milliseconds(stats.GpuAverageMs));
    metrics.Set("gpuP95Ms", Milliseconds(stats.GpuP95Ms));
    metrics.Set("gpuPassesMs", TimesAsJson(stats.GpuPasses));
    metrics.Set("cpuSectionsMs", TimesAsJson(stats.CpuSections));

    metrics.Set("targetFps", Figure(stats.TargetFps));
    metrics.Set("onTargetPercent", Figure(stats.OnTargetPercent));
    metrics.Set("lateFrames", stats.LateFrames);
    metrics.Set("longestLateRun", stats.LongestLateRun);
    metrics.Set("verdict", CapVerdictName(stats.Verdict));
    metrics.Set("stutters", stats.Stutters);
    metrics.Set("framesOver50Ms", stats.FramesOver50Ms);
    // The array is filled through the reference at once, before metrics gets its next key.
    JsonValue& times = metrics.Set("stutterTimesSeconds", JsonValue::MakeArray());
    for (const BenchmarkStutter& stutter : stats.KeptStutters) times.Append(Figure(stutter.Frame.Time));
    metrics.Set("spikes", stats.Spikes);
    metrics.Set("onePercentLowWithoutSpikesFps", Figure(stats.OnePercentLowWithoutSpikesFps));
    metrics.Set("stutterFrames", StuttersAsJson(stats));

    metrics.Set("vramPeakMB", Figure(stats.VramPeakMB));
    metrics.Set("vramAverageMB", Figure(stats.VramAverageMB));
    metrics.Set("vramBudgetMB", Figure(stats.VramBudgetMB));
    metrics.Set("vramOverBudget", stats.IsOverBudget());
    metrics.Set("processCpuPercent", Figure(stats.ProcessCpuPercent));
    metrics.Set("renderScaleAverage", Figure(stats.RenderScaleAverage));
    metrics.Set("renderScaleMin", Figure(stats.RenderScaleMin));
    SetSceneFigures(stats, metrics);
    JsonValue scene = JsonValue::MakeObject();
    // The scene figures stand directly among the metrics and again under "scene". Both come from
    // SetSceneFigures, so a figure added there appears in both.
    SetSceneFigures(stats, scene);
    metrics.Set("scene", std::move(scene));
    return metrics;
}

// Describes one run. Test, label, cap and status are there for every run; "step" only for a step
// of a ladder, whose cap is then 0.
JsonValue RunAsJson(const BenchmarkResults& results, const BenchmarkRun& run) {
    const BenchmarkTest& test = results.TestOf(run);
    JsonValue object = JsonValue::MakeObject();
    object.Set("test", test.Id);
    object.Set("label", results.LabelOf(run));
    if (run.Step >= 0) object.Set("step", test.Steps.at(static_cast<std::size_t>(run.Step)));
    object.Set("cap", run.Cap);
    object.Set("status", BenchmarkRunStatusName(run.Status));
    // A run that isn't done ends here, without metrics or a path to frame times.
    // WriteBenchmarkReport skips the same runs when it writes the CSVs, so no path points to a
    // file that it didn't write.
    if (!run.IsDone()) return object;
    object.Set("metrics", MetricsAsJson(run.Stats));
    object.Set("frameTimes", "frametimes/" + FileStem(run, test) + ".csv");
    // Pictures belong to tests, not to runs, so all done runs of a test name the same one.
    if (std::ranges::find(results.Screenshots, test.Id) != results.Screenshots.end())
        object.Set("screenshot", "screenshots/" + test.Id + ".png");
    return object;
}

} // namespace

// ---- The results ----

const BenchmarkRun* BenchmarkResults::FindRun(std::size_t test, int cap) const {
    const auto found = std::ranges::find_if(Runs, [&](const BenchmarkRun& run) {
        // Steps of a ladder are left out because their cap is 0 as well, and they would pass for
        // uncapped runs. An unavailable test has a single run, whose cap says nothing, so it
        // matches whichever cap is asked for. The pointer returned below leads into Runs and holds
        // until that list changes.
        return run.Test == test && run.Step < 0 && (run.Cap == cap || run.Status == BenchmarkRunStatus::Unavailable);
    });
    return found == Runs.end() ? nullptr : &*found;
}

bool BenchmarkResults::HasCappedRuns(std::size_t test) const {
    // The single run of an unavailable test has step -1 too, so such a test counts here, even if
    // it has steps.
    return std::ranges::any_of(Runs, [&](const BenchmarkRun& run) { return run.Test == test && run.Step < 0; });
}

// The pointers lead into Runs, so they hold only until that list changes or the results are gone.
std::vector<const BenchmarkRun*> BenchmarkResults::DoneSteps() const {
    std::vector<const BenchmarkRun*> steps;
    for (const BenchmarkRun& run : Runs)
        if (run.Step >= 0 && run.IsDone()) steps.push_back(&run);
    return steps;
}

std::string BenchmarkResults::ResolutionLabel() const {
    // With a fixed size of 1280x720 on a 1920x1080 screen this reads "1280x720 (fixed, on a
    // 1920x1080 display)"; otherwise just the rendered size.
    if (!FixedResolution) return FormatSize(Rendered);
    return fmt::format("{} (fixed, on a {} display)", FormatSize(Rendered), FormatSize(Display));
}

std::string FormatSize(RenderSize size) {
    return fmt::format("{}x{}", size.Width, size.Height);
}

// ---- Files ----

JsonValue BenchmarkReportJson(const BenchmarkResults& results) {
    JsonValue report = JsonValue::MakeObject();
    report.Set("schemaVersion", kSchemaVersion);
    report.Set("startedAt", results.StartedAt);
    report.Set("finishedAt", results.FinishedAt);
    report.Set("durationSeconds", Figure(results.DurationSeconds));
    report.Set("aborted", results.Stopped);
    report.Set("version", results.Version);
    report.Set("build", results.Build);
    report.Set("system", results.System);
    // Unknown hardware leaves the key out instead of writing a null, so a reader has to expect
    // that it's missing.
    if (!results.Hardware.IsNull()) report.Set("hardware", results.Hardware);

    JsonValue& display = report.Set("display", JsonValue::MakeObject());
    // Width and height are the size that was rendered; the screen's own size follows as
    // displayWidth and displayHeight. The two differ when the preset has a fixed size.
    display.Set("width", results.Rendered.Width);
    display.Set("height", results.Rendered.Height);
    display.Set("fixedResolution", results.FixedResolution);
    display.Set("displayWidth", results.Display.Width);
    display.Set("displayHeight", results.Display.Height);
    display.Set("refreshHz", results.Monitor.RefreshRate);
    display.Set("fullscreen", results.Fullscreen);
    display.Set("tearing", results.Monitor.Tearing);

    report.Set("preset", results.Preset.Name);
    JsonValue& caps = report.Set("caps", JsonValue::MakeArray());
    for (const int cap : results.Preset.Caps) caps.Append(cap);
    report.Set("warmupSeconds", Figure(results.Preset.WarmupSeconds));
    report.Set("measureSeconds", Figure(results.Preset.MeasureSeconds));
    report.Set("settings", results.Settings);

    JsonValue& tests = report.Set("tests", JsonValue::MakeArray());
    for (const BenchmarkTest& test : results.Tests) {
        JsonValue& object = tests.Append(JsonValue::MakeObject());
        object.Set("id", test.Id);
        object.Set("name", test.Label);
        object.Set("description", test.Description);
        object.Set("available", test.Available);
        // Despite its name this key holds the reason as text, and exists only for tests that
        // couldn't run. The flag is "available".
        if (!test.Available) object.Set("unavailable", test.UnavailableReason);
    }
    JsonValue& runs = report.Set("runs", JsonValue::MakeArray());
    for (const BenchmarkRun& run : results.Runs) runs.Append(RunAsJson(results, run));
    return report;
}

bool WriteBenchmarkReport(BenchmarkResults& results, const fs::path& folder, const fs::path& screenshots,
                          std::string* error) {
    // Gives false in every case, so that a failing step can end with "return fail(...)". The
    // caller may pass null for the error if the text doesn't matter.
    const auto fail = [error](std::string text) {
        if (error) *error = std::move(text);
        return false;
    };
    // Folders that exist already are no error. The overload with an error code doesn't throw for
    // file system errors, so they reach the caller as text.
    for (const fs::path& path : {folder, folder / "screenshots", folder / "frametimes"}) {
        std::error_code failure;
        fs::create_directories(path, failure);
        if (failure) return fail(fmt::format("could not create {}: {}", ToUtf8(path), failure.message()));
    }

    // A picture that was never taken doesn't cost the report.
    std::erase_if(results.Screenshots, [&](const std::string& test) {
        const fs::path name = FromUtf8(test + ".png");
        std::error_code failure;
        // Moves the picture instead of copying it. If that fails for whatever reason, the id
        // leaves the results, which is why they aren't const here. It has to happen before the
        // JSON and the page are built, as both link the pictures that are still listed.
        fs::rename(screenshots / name, folder / "screenshots" / name, failure);
        return static_cast<bool>(failure);
    });
    for (const BenchmarkRun& run : results.Runs) {
        if (!run.IsDone()) continue;
        const std::string name = FileStem(run, results.TestOf(run)) + ".csv";
        // A failure here returns early and leaves the files written so far in the folder. The
        // reports come last, so a report.json from this call means that its CSVs were written.
        if (!WriteFileAtomic(folder / "frametimes" / FromUtf8(name), FrameTimes(run.Frames), false))
            return fail("could not write frametimes/" + name);
    }
    if (!WriteFileAtomic(folder / "report.json", UserNameMask().Apply(BenchmarkReportJson(results).Dump()), false))
        return fail("could not write report.json");
    if (!WriteFileAtomic(folder / "report.md", BenchmarkReportPage(results), false))
        return fail("could not write report.md");
    return true;
}

} // namespace Engine
