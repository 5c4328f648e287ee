#pragma once

#include "Benchmarking/BenchmarkPlan.h"
#include "Core/Json.h"
#include "View/SceneView.h"

#include <filesystem>
#include <string>
#include <vector>

namespace Engine {

/// Everything that a benchmark found out.
struct BenchmarkResults {
    std::string StartedAt, FinishedAt; ///< Local times.
    float DurationSeconds = 0;
    bool Stopped = false; ///< By the player, before the end.

    std::string Version, Build, Machine;
    JsonValue System, Hardware; ///< The hardware is null when it isn't known.
    RenderSize Rendered, Display;
    bool FixedResolution = false, Fullscreen = false;
    BenchmarkDisplay Monitor;

    BenchmarkPreset Preset;
    std::string Settings; ///< The graphics settings.
    std::vector<BenchmarkTest> Tests;
    std::vector<BenchmarkRun> Runs;
    std::vector<std::string> Screenshots; ///< Ids of the tests of which one was taken.

    const BenchmarkTest& TestOf(const BenchmarkRun& run) const { return Tests.at(run.Test); }
    std::string LabelOf(const BenchmarkRun& run) const { return RunLabel(run, TestOf(run)); }
    /// The run of a test at a cap, or the one that says that the test can't run; null when there is none.
    const BenchmarkRun* FindRun(std::size_t test, int cap) const;
    bool HasCappedRuns(std::size_t test) const;
    /// The ladder's steps that were measured, in their order.
    std::vector<const BenchmarkRun*> DoneSteps() const;
    std::string ResolutionLabel() const;
    bool IsDebugBuild() const { return Build == "Debug"; }
};

/// "1920x1080".
std::string FormatSize(RenderSize size);

/// Writes the report into a folder of its own and moves the screenshots there. Those that were never taken are
/// forgotten.
bool WriteBenchmarkReport(BenchmarkResults& results, const std::filesystem::path& folder,
                          const std::filesystem::path& screenshots, std::string* error);
/// Everything as data.
JsonValue BenchmarkReportJson(const BenchmarkResults& results);
/// The page for reading (Markdown).
std::string BenchmarkReportPage(const BenchmarkResults& results);
/// A few lines for an issue or a message (Markdown).
std::string BenchmarkSummary(const BenchmarkResults& results);

} // namespace Engine
