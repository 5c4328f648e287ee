/*
 * Times the processor's side of the user interface: a full frame of a large menu, and the layout
 * of one paragraph. The menu's system draws into an output that discards everything, so no
 * graphics device is needed and none of its cost is counted. Menu, fonts and texts are prepared
 * before the loops, and the timed frames run BeginFrame, UpdateScreen and Render in that order.
 */
#include "UI/System.h"
#include "UI/WidgetBuilders.h"

#include <benchmark/benchmark.h>

using namespace Engine;
using namespace Engine::UI;

namespace {

/// Takes the draw lists and throws them away.
class NoOutput : public Output {
public:
    // Textures share the handle 1, which does no harm since no other method here looks at it.
    std::uint64_t CreateTexture(std::uint32_t, std::uint32_t, std::string_view) override { return 1; }
    void UpdateTexture(std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                       std::span<const std::byte>, std::size_t) override {}
    void ReleaseTexture(std::uint64_t) override {}
    void Draw(DrawList&) override {}
};

/// A menu of 200 widgets: rows of every kind, with texts that stay the same.
void BuildMenu(Widget& list) {
    // Each round makes eight widgets: separator, slider, choice, toggle, row, label and two
    // buttons. 25 rounds give the 200.
    for (int i = 0; i < 25; ++i) {
        const std::string id = std::to_string(i);
        AddSeparator(list, "Section " + id);
        AddSlider(
            list, id, "Volume of the cockpit's warnings", 0, 100, 5, [] { return 40.0f; }, {}, FormatPercent);
        AddChoice(list, id, "Colour palette", {"Standard", "Red-green", "Blue-yellow"}, [] { return 1; }, {});
        // The toggle is given this address, so the value must outlive the function; the 25 toggles
        // share it.
        static bool s_Value = true;
        AddToggle(list, id, "Show the speed on the HUD", &s_Value);
        Widget* row = AddHorizontalStack(list, "binding-row", id);
        AddText(*row, "Fire group <c=accent>" + id + "</c>", "binding-label")->Grow = 1;
        AddButton(*row, id, "Left Mouse", {}, "binding");
        AddButton(*row, id, "Reset", {}, "button-small");
    }
}

void ScreenOf200Widgets(benchmark::State& state) {
    NoOutput output;
    System ui(output, nullptr, {"Assets/UI/Theme.json", {"Assets/Text"}});
    // Keeps the reloading of changed files out of the timed frames.
    ui.HotReload = false;
    Screen screen;
    screen.SetRoot(std::make_unique<Widget>(WidgetKind::Stack));
    // Without scrolling every widget is in view.
    screen.GetRoot()->Gap = 0;
    BuildMenu(*screen.GetRoot());
    const InputDevices devices;
    const InputSystem input;
    FrameDesc frame{devices, input};
    frame.FrameTime = 1.0f / 60;
    frame.Width = 3840;
    frame.Height = 8000;
    for (auto _ : state) {
        ui.BeginFrame(frame);
        ui.UpdateScreen(screen, true);
        ui.Render();
    }
    state.counters["vertices"] = static_cast<double>(ui.GetStatistics().Vertices);
}
BENCHMARK(ScreenOf200Widgets)->Unit(benchmark::kMicrosecond);

void LayOutParagraph(benchmark::State& state) {
    FontSet fonts;
    TextStyle style;
    style.Font = fonts.AddFont("Segoe UI");
    const std::string text =
        "Two raiders hold the northern pass. Walk along the ridge, use the rocks for cover and take "
        "out their radio mast before the column arrives at the bridge.";
    // The same text, style and width of 500 in each iteration; only the layout is repeated.
    for (auto _ : state) benchmark::DoNotOptimize(LayoutText(fonts, text, style, 500).Width);
}
BENCHMARK(LayOutParagraph)->Unit(benchmark::kMicrosecond);

} // namespace
