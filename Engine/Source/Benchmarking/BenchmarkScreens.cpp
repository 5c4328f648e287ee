/*
 * Draws the setup screen and the card that is shown while a run loads or warms up. The setup edits
 * m_Preset and m_Selected in place: the preset's values appear as radio buttons, checkboxes and
 * sliders that are derived anew from it in each frame. Only a click on Start turns the ticked
 * tests into m_Preset.Tests and hands a copy of the preset to Start. The card changes nothing and
 * works out its progress from the statuses of the runs.
 */
#include "Benchmarking/Benchmark.h"

#include "Core/SystemInfo.h"
#include "Input/Window.h"
#include "Renderer/Renderer.h"
#include "Tools/ThemedWindows.h"

#include <algorithm>

// What the player sees before the measurements.
namespace Engine {

namespace {

// The 0 stands for uncapped.
constexpr int kCaps[] = {30, 45, 60, 100, 120, 0};
constexpr RenderSize kSizes[] = {{1920, 1080}, {2560, 1440}, {3840, 2160}};
constexpr ImGuiWindowFlags kScreen = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                                     ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings;

// Must come before the window's Begin, as ImGui applies these settings to the next window only.
// The pivot of 0.5 puts the window's middle on the display's middle, whatever its size.
void CentreNextWindow() {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImGui::SetNextWindowBgAlpha(1);
    ImGui::SetNextWindowPos({display.x / 2, display.y / 2}, ImGuiCond_Always, {0.5f, 0.5f});
}

void Heading(const std::string& text) {
    const TextSize large(1.8f, TextFace::Heading);
    CentredText(text);
}

/// Puts the next item beside the last one if there is room for it.
void ContinueLine(float width) {
    // Measures from the item drawn last, so it belongs right between two items. If that one ends
    // at 700, the spacing is 8 and the next is 100 wide, the content must reach beyond 808;
    // otherwise the next item starts a new line.
    const float end = ImGui::GetItemRectMax().x + ImGui::GetStyle().ItemSpacing.x + width;
    if (end < ImGui::GetWindowPos().x + ImGui::GetWindowContentRegionMax().x) ImGui::SameLine();
}
// The width of a checkbox or radio button before it is drawn: a square as high as the frame, the
// inner spacing and the text, such as 20 + 4 + 60 = 84.
float ChoiceWidth(const std::string& label) {
    return ImGui::GetFrameHeight() + ImGui::GetStyle().ItemInnerSpacing.x + ImGui::CalcTextSize(label.c_str()).x;
}

} // namespace

// ---- The setup ----

void Benchmark::DrawSetup() {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    CentreNextWindow();
    ImGui::SetNextWindowSize({std::min(Scaled(780), display.x - 24), std::min(Scaled(800), display.y - 24)});
    ImGui::Begin("##BenchmarkSetup", nullptr, kScreen | ImGuiWindowFlags_NoScrollbar);
    const float button = 1.5f * ImGui::GetFrameHeight();
    const float footer = ImGui::GetTextLineHeightWithSpacing() + button + ImGui::GetStyle().ItemSpacing.y;
    // A negative height leaves that much room below the child, so the run count and the buttons
    // stay in view while the options scroll.
    ImGui::BeginChild("##options", {0, -footer});
    Heading("PERFORMANCE TEST");
    WrappedText(kDimText,
                "Runs each stress test fullscreen at each frame rate cap, measures every frame, and ends on a "
                "report (also saved to Reports/Benchmark/). Esc stops early and shows what has been measured.");

    SeparatorText("Preset");
    const bool isQuick = m_Preset.Name == "Quick", isFull = m_Preset.Name == "Full";
    // The resolution is a separate choice, so it is carried over into the new preset.
    const auto choose = [this](BenchmarkPreset preset) {
        preset.Width = m_Preset.Width;
        preset.Height = m_Preset.Height;
        m_Preset = std::move(preset);
    };
    if (ImGui::RadioButton("Quick", isQuick)) choose(BenchmarkPreset::Quick());
    ImGui::SameLine();
    if (ImGui::RadioButton("Full", isFull)) choose(BenchmarkPreset::Full());
    ImGui::SameLine();
    // Only the name changes; the values of the preset chosen before remain as the starting point.
    if (ImGui::RadioButton("Custom", !isQuick && !isFull)) m_Preset.Name = "Custom";
    WrappedText(kDimText, "Quick: uncapped and 60 FPS, 5 s each. Full: every cap, 15 s each. Custom: your own choice "
                          "below.");

    DrawTests();
    DrawCaps();
    DrawResolutions();

    SeparatorText("Durations");
    const float half = std::min(Scaled(260), ImGui::GetContentRegionAvail().x / 2 - ImGui::GetStyle().ItemSpacing.x);
    ImGui::SetNextItemWidth(half);
    bool isChanged =
        ImGui::SliderFloat("##warmup", &m_Preset.WarmupSeconds, 1, 10, "Warm-up %.0f s", ImGuiSliderFlags_AlwaysClamp);
    ImGui::SameLine();
    ImGui::SetNextItemWidth(half);
    // With || instead of |= this slider wouldn't be drawn in a frame in which the first one
    // changed.
    isChanged |= ImGui::SliderFloat("##measure", &m_Preset.MeasureSeconds, 3, 60, "Measured %.0f s",
                                    ImGuiSliderFlags_AlwaysClamp);
    if (isChanged) m_Preset.Name = "Custom";
    ImGui::EndChild();

    // Counts by the ticks in m_Selected, since m_Preset.Tests isn't filled until the start.
    const int runs = CountRuns(m_Preset, m_Tests, m_Selected);
    Text(fmt::format("{} runs, about {}", runs, FormatDuration(SecondsOfRun(m_Preset) * static_cast<float>(runs))));
    ImGui::BeginDisabled(runs == 0);
    const bool isStarted = ChoiceButton("Start", {Scaled(200), button});
    ImGui::EndDisabled();
    ImGui::SameLine();
    const bool isLeft = ChoiceButton(m_QuitsWhenDone ? "Quit" : "Back", {Scaled(200), button});
    ImGui::End();

    if (isStarted) {
        // Cleared first, or tests from before would stay in the list, ticked or not.
        m_Preset.Tests.clear();
        for (std::size_t i = 0; i < m_Tests.size(); ++i)
            if (m_Selected[i]) m_Preset.Tests.push_back(m_Tests[i].Id);
        Start(*m_Source, BenchmarkPreset(m_Preset), m_QuitsWhenDone);
    } else if (isLeft) {
        Close();
    }
}

void Benchmark::DrawTests() {
    SeparatorText("Tests");
    for (std::size_t i = 0; i < m_Tests.size(); ++i) {
        const BenchmarkTest& test = m_Tests[i];
        if (i % 2 == 1) ImGui::SameLine(Scaled(360));
        bool isSelected = m_Selected[i];
        ImGui::BeginDisabled(!test.Available);
        if (ImGui::Checkbox(fmt::format("{}##{}", test.Label, test.Id).c_str(), &isSelected))
            m_Selected[i] = isSelected;
        ImGui::EndDisabled();
        // Refers to the checkbox, the last item drawn. The flag lets a greyed-out test show its
        // tooltip too, as that is where the reason is given.
        if (!ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled)) continue;
        ImGui::BeginTooltip();
        ImGui::PushTextWrapPos(Scaled(420));
        Text(test.Available ? test.Description : test.UnavailableReason);
        ImGui::PopTextWrapPos();
        ImGui::EndTooltip();
    }
}

void Benchmark::DrawCaps() {
    SeparatorText("Frame rate caps");
    for (const int cap : kCaps) {
        bool isChosen = std::ranges::find(m_Preset.Caps, cap) != m_Preset.Caps.end();
        const std::string label = FormatCap(cap);
        // The first cap begins the row; the item before it belongs to the section above.
        if (cap != kCaps[0]) ContinueLine(ChoiceWidth(label));
        if (ImGui::Checkbox(label.c_str(), &isChosen)) m_Preset.ToggleCap(cap);
    }
    const BenchmarkDisplay display = DescribeDisplay();
    WrappedText(
        kDimText,
        fmt::format("This display runs at {} Hz{}. The feature ladder always runs uncapped.", display.RefreshRate,
                    display.Tearing ? "; caps above that use tearing" : " and can't tear: caps above it are skipped"));
}

void Benchmark::DrawResolutions() {
    SeparatorText("Resolution");
    const MonitorInfo monitor = DescribeWindowMonitor(*m_Stage.Window.GetHandle());
    // A monitor size of 0 counts as unknown, and the window's own size is shown instead.
    const RenderSize display = monitor.Width > 0 && monitor.Height > 0
                                   ? RenderSize{monitor.Width, monitor.Height}
                                   : RenderSize{static_cast<std::uint32_t>(m_Stage.Window.GetWidth()),
                                                static_cast<std::uint32_t>(m_Stage.Window.GetHeight())};
    const auto choose = [this](RenderSize size) {
        m_Preset.Width = size.Width;
        m_Preset.Height = size.Height;
    };
    if (ImGui::RadioButton(fmt::format("Display ({})", FormatSize(display)).c_str(), !m_Preset.HasFixedSize()))
        choose({});
    for (const RenderSize size : kSizes) {
        const std::string label = FormatSize(size);
        ContinueLine(ChoiceWidth(label));
        if (ImGui::RadioButton(label.c_str(), m_Preset.Width == size.Width && m_Preset.Height == size.Height))
            choose(size);
    }
    WrappedText(kDimText, m_Preset.HasFixedSize()
                              ? "Renders at this size, stretched to the screen: the numbers compare "
                                "with other displays at the same size."
                              : "Renders at the screen's resolution, fullscreen.");
}

// ---- The card between the runs ----

void Benchmark::DrawCard() const {
    const BenchmarkRun& run = m_Results.Runs[m_Run];
    const BenchmarkTest& test = m_Results.TestOf(run);
    // Runs that can't take place don't count.
    const auto countUntil = [this](std::size_t end) {
        return static_cast<float>(std::count_if(
            m_Results.Runs.begin(), m_Results.Runs.begin() + static_cast<std::ptrdiff_t>(end),
            [](const BenchmarkRun& each) { return each.IsDone() || each.Status == BenchmarkRunStatus::Pending; }));
    };
    // If the runs are done, not reachable, pending and pending, and m_Run is the third, before is
    // 1 and all is 3: the card says "Run 2 of 3".
    const float before = countUntil(m_Run), all = countUntil(m_Results.Runs.size());

    CentreNextWindow();
    const float width = std::min(Scaled(640), ImGui::GetIO().DisplaySize.x - 24);
    // The width is fixed by equal limits, so that auto-resize changes only the height, up to that
    // of the display.
    ImGui::SetNextWindowSizeConstraints({width, 0}, {width, ImGui::GetIO().DisplaySize.y});
    ImGui::Begin("##BenchmarkCard", nullptr, kScreen | ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoInputs);
    Text(kDimText, fmt::format("Run {:.0f} of {:.0f}", before + 1, all));
    Heading(test.Label);
    {
        const TextSize large(1.2f);
        // The step is tested first, as the ladder runs uncapped and its steps would otherwise read
        // "Uncapped".
        CentredText(run.Step >= 0 ? test.Steps.at(static_cast<std::size_t>(run.Step))
                    : run.Cap > 0 ? fmt::format("Capped at {} FPS", run.Cap)
                                  : "Uncapped");
    }
    WrappedText(kDimText, test.Description);
    const bool isWarming = m_State == State::WarmingUp;
    const float warmup = isWarming ? std::min(1.0f, m_PhaseTime / std::max(0.1f, m_Preset.WarmupSeconds)) : 0;
    // A full warm-up is worth a fifth of a run; the rest of the step comes when the run counts as
    // done. Halfway through the warm-up of the second of three runs the bar stands at (0.5 * 0.2 +
    // 1) / 3, about 37%.
    ImGui::ProgressBar((warmup * 0.2f + before) / all, {-1, 0}, isWarming ? "Warming up" : "Loading");
    WrappedText(kDimText, fmt::format("About {} left. Esc stops and shows the results so far.",
                                      FormatDuration(SecondsOfRun(m_Preset) * (all - before))));
    ImGui::End();
}

} // namespace Engine
