/*
 * Draws the frame history into the current ImGui window, as lines or as stacked bars. Both graphs
 * first gather one value per sample, let GraphScale choose a height in milliseconds from these,
 * and then make a Canvas, which reserves the space and maps samples and times to pixels. Shapes go
 * straight into the window's draw list, while the legend below is laid out with ordinary widgets
 * in two columns.
 */
#include "Tools/OverlayGraphs.h"

#include "Tools/ThemedWindows.h"

#include <algorithm>
#include <array>

namespace Engine {

namespace {

// Must stay in ascending order, since GraphScale searches it with lower_bound.
constexpr float kSteps[] = {0.5f,  1,  2,  3,     4,  5,  7,     8.4f, 10,  12.5f,
                            16.7f, 20, 25, 33.4f, 40, 50, 66.7f, 100,  150, 200};

constexpr ImU32 kFrameColour = IM_COL32(235, 238, 245, 255), kCpuColour = IM_COL32(78, 141, 217, 255),
                kGpuColour = IM_COL32(242, 142, 43, 255), kNamelessColour = IM_COL32(120, 124, 135, 255);

constexpr ImU32 kSegmentColours[] = {
    IM_COL32(78, 141, 217, 255),  IM_COL32(242, 142, 43, 255),  IM_COL32(225, 87, 89, 255),
    IM_COL32(118, 183, 178, 255), IM_COL32(89, 171, 79, 255),   IM_COL32(237, 201, 72, 255),
    IM_COL32(176, 122, 161, 255), IM_COL32(255, 157, 167, 255), IM_COL32(156, 117, 95, 255),
    IM_COL32(110, 205, 240, 255), IM_COL32(190, 225, 110, 255), IM_COL32(205, 150, 240, 255),
};

// The palette has 12 colours, so part 12 gets the colour of part 0 again. Graph and legend both
// ask here with the same index, which keeps them in agreement.
ImU32 ColourOf(const GraphSegment& segment, std::size_t index) {
    const bool hasName = !segment.Name.empty() && segment.Name != "Other";
    return hasName ? kSegmentColours[index % std::size(kSegmentColours)] : kNamelessColour;
}

/// The place of a graph, with the newest sample at its right edge.
class Canvas {
public:
    Canvas(const FrameStats& stats, float height, float scale) : m_Stats(stats), m_Scale(scale) {
        m_Corner = ImGui::GetCursorScreenPos();
        m_Size = {ImGui::GetContentRegionAvail().x, height};
        // Drawing into the list doesn't move ImGui's cursor; the dummy item does, so that the
        // legend lands below the graph.
        ImGui::Dummy(m_Size);
        List.AddRectFilled(m_Corner, {m_Corner.x + m_Size.x, Bottom()}, IM_COL32(0, 0, 0, 90), 3);
    }

    float Bottom() const { return m_Corner.y + m_Size.y; }
    float Right() const { return m_Corner.x + m_Size.x; }
    float Left() const { return m_Corner.x; }
    float Top() const { return m_Corner.y; }
    float Column() const { return m_Size.x / FrameStats::kHistory; }
    // The right edge of a sample's column. With 3 samples and columns of 2 pixels, sample 2 lies
    // at Right() and sample 0 lies 4 pixels to its left, so a short history leaves the left side
    // empty.
    float X(int sample) const { return Right() - static_cast<float>(m_Stats.HistoryCount() - 1 - sample) * Column(); }
    // Times above the scale are cut off at the top edge instead of being drawn outside the graph.
    float Height(float milliseconds) const { return std::min(milliseconds / m_Scale, 1.0f) * m_Size.y; }

    void LabelScale() const {
        List.AddText({m_Corner.x + 4, m_Corner.y + 2}, IM_COL32(200, 205, 215, 150),
                     fmt::format("{:.1f} ms", m_Scale).c_str());
    }

    // Bound before the constructor's body runs, which already draws with it. It is the list of the
    // current window, so a canvas has to be made between Begin and End.
    ImDrawList& List = *ImGui::GetWindowDrawList();

private:
    const FrameStats& m_Stats;
    float m_Scale;
    ImVec2 m_Corner, m_Size;
};

// Goes from the slowest rate, whose line is highest, downwards. At a scale of 10 ms the line for
// 60 FPS (16.7 ms) is left out. In a graph 56 pixels high the other two lie 46.7 and 38.9 pixels
// above the bottom, so the label for 144 FPS is dropped if the text is taller than about 8 pixels;
// its line stays.
void DrawReferenceLines(const Canvas& canvas, float scale) {
    float free = canvas.Top() - 1e6f; ///< Below the label above.
    for (const float fps : {60.0f, 120.0f, 144.0f}) {
        if (1000 / fps >= scale) continue;
        const float y = canvas.Bottom() - canvas.Height(1000 / fps);
        canvas.List.AddLine({canvas.Left(), y}, {canvas.Right(), y}, IM_COL32(255, 255, 255, 45));
        const std::string label = fmt::format("{:.0f} FPS", fps);
        const ImVec2 size = ImGui::CalcTextSize(label.c_str());
        const float top = y - size.y;
        if (top < free) continue;
        canvas.List.AddText({canvas.Right() - size.x - 4, top}, IM_COL32(255, 255, 255, 110), label.c_str());
        free = y;
    }
}

void DrawLegendEntry(const std::string& name, float milliseconds, ImU32 colour, int index) {
    const float size = ImGui::GetFontSize(), half = ImGui::GetContentRegionAvail().x / 2;
    // Odd entries go into the right half of the row that the even entry before them began, so the
    // index must count up from 0 without gaps.
    if (index % 2 == 1) ImGui::SameLine(ImGui::GetStyle().WindowPadding.x + half);
    const ImVec2 corner = ImGui::GetCursorScreenPos();
    const float square = 0.6f * size, top = corner.y + (size - square) / 2;
    ImGui::GetWindowDrawList()->AddRectFilled({corner.x, top}, {corner.x + square, top + square}, colour, 2);
    ImGui::Dummy({square, size});
    ImGui::SameLine();
    // A long name must not run into the next entry.
    std::string label = name;
    const std::string value = fmt::format(" {:.2f}", milliseconds);
    // Two font sizes are set aside for the square and the gaps. The value is measured first and
    // never shortened; only the name loses characters, down to one.
    const float room = half - 2 * size - ImGui::CalcTextSize(value.c_str()).x;
    while (label.size() > 1 && ImGui::CalcTextSize(label.c_str()).x > room) label.pop_back();
    Text(label + value);
}

} // namespace

float GraphScale(std::vector<float> values, float minimum) {
    float wanted = minimum;
    if (!values.empty()) {
        // Of 160 values this is place 152, so the 7 longest have no say in the scale. The place is
        // below the size for any list that isn't empty. A value of 6 ms there wants 7.8 and gets
        // the step 8.4.
        const auto place = values.begin() + static_cast<std::ptrdiff_t>(values.size() * 95 / 100);
        std::nth_element(values.begin(), place, values.end());
        wanted = std::max(minimum, 1.3f * *place);
    }
    const float* step = std::lower_bound(std::begin(kSteps), std::end(kSteps), wanted);
    // Beyond the last step the scale stays at 200 ms, and Canvas::Height cuts off what is longer.
    return step == std::end(kSteps) ? kSteps[std::size(kSteps) - 1] : *step;
}

void DrawFrameGraph(const FrameStats& stats, float height) {
    std::vector<float> longest;
    for (int i = 0; i < stats.HistoryCount(); ++i) {
        const FrameSample& sample = stats.HistoryAt(i);
        // The longest of the three times, so that one scale suits all three lines.
        longest.push_back(std::max({sample.FrameMs, sample.CpuBusyMs, sample.GpuMs}));
    }
    const float scale = GraphScale(std::move(longest), 1);
    const Canvas canvas(stats, height, scale);
    DrawReferenceLines(canvas, scale);

    for (int i = 0; i < stats.HistoryCount(); ++i) {
        const FrameSample& sample = stats.HistoryAt(i);
        // A sample is an average and would hide a single long frame. One of 8 ms with a longest
        // frame of 20 ms gets a red bar, as 20 is over 12; one with 11 ms gets none. The bars come
        // before the lines, which therefore stay visible on top.
        if (sample.MaxFrameMs <= 1.5f * sample.FrameMs) continue;
        const float right = canvas.X(i), left = std::max(right - std::max(canvas.Column(), 1.0f), canvas.Left());
        canvas.List.AddRectFilled({left, canvas.Bottom() - canvas.Height(sample.MaxFrameMs)}, {right, canvas.Bottom()},
                                  IM_COL32(255, 80, 80, 55));
    }

    struct Line {
        const char* Name;
        float FrameSample::*Time;
        ImU32 Colour;
    };
    // In drawing order: the later line covers the earlier, so whole frames end up on top. The
    // legend goes through the list backwards to name them first.
    constexpr Line kLines[] = {{"GPU", &FrameSample::GpuMs, kGpuColour},
                               {"CPU (busy)", &FrameSample::CpuBusyMs, kCpuColour},
                               {"Frame", &FrameSample::FrameMs, kFrameColour}};
    for (const Line& line : kLines) {
        // Room for kHistory points, which HistoryCount() must not exceed.
        std::array<ImVec2, FrameStats::kHistory> points;
        for (int i = 0; i < stats.HistoryCount(); ++i)
            points[static_cast<std::size_t>(i)] = {canvas.X(i),
                                                   canvas.Bottom() - canvas.Height(stats.HistoryAt(i).*line.Time)};
        canvas.List.AddPolyline(points.data(), stats.HistoryCount(), line.Colour, 0, 1.5f);
    }
    canvas.LabelScale();

    int entry = 0;
    for (const int line : {2, 1, 0})
        DrawLegendEntry(kLines[line].Name, stats.Average.*kLines[line].Time, kLines[line].Colour, entry++);
}

void DrawStackedGraph(const FrameStats& stats, float height, std::span<const GraphSegment> segments,
                      const std::function<float(const FrameSample&, std::size_t)>& valueOf) {
    std::vector<float> sums;
    for (int i = 0; i < stats.HistoryCount(); ++i) {
        float sum = 0;
        for (std::size_t part = 0; part < segments.size(); ++part) sum += valueOf(stats.HistoryAt(i), part);
        sums.push_back(sum);
    }
    const Canvas canvas(stats, height, GraphScale(std::move(sums), 0.5f));
    for (int i = 0; i < stats.HistoryCount(); ++i) {
        const float right = canvas.X(i), left = std::max(right - canvas.Column(), canvas.Left());
        float bottom = canvas.Bottom();
        // Each part stands on the one before. Once a column has reached the top, the remaining
        // parts couldn't be seen and are skipped.
        for (std::size_t part = 0; part < segments.size() && bottom > canvas.Top(); ++part) {
            const float size = canvas.Height(valueOf(stats.HistoryAt(i), part));
            const float top = std::max(bottom - size, canvas.Top());
            // A part under a quarter of a pixel isn't drawn, but it still raises the bottom for
            // the next one, so the column keeps its full height.
            if (size >= 0.25f) canvas.List.AddRectFilled({left, top}, {right, bottom}, ColourOf(segments[part], part));
            bottom = top;
        }
    }
    canvas.LabelScale();

    int entry = 0;
    for (std::size_t part = 0; part < segments.size(); ++part)
        DrawLegendEntry(segments[part].Name, segments[part].AverageMs, ColourOf(segments[part], part), entry++);
}

} // namespace Engine
