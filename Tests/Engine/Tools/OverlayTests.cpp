/*
 * Checks the scale of the overlay's graphs and the text of the overlay itself. The text is caught
 * by letting Dear ImGui log a frame to a clipboard function that stores it, so neither a window
 * nor a GPU is needed.
 */
#include "Tools/OverlayGraphs.h"
#include "Tools/PerformanceOverlay.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <imgui.h>

using namespace Engine;

namespace {

TEST(OverlayGraphs, LeaveRoomOverNearlyAllFrames) {
    EXPECT_EQ(GraphScale({}, 1), 1);
    EXPECT_EQ(GraphScale({}, 6), 7);
    EXPECT_EQ(GraphScale({16.6f}, 1), 25);
    std::vector<float> frames(100, 5.0f);
    frames[3] = frames[50] = 300; // a few long frames don't flatten the rest
    // Two frames in a hundred may leave the graph; the other 98 at 5 ms decide the scale.
    EXPECT_EQ(GraphScale(frames, 1), 7);
    EXPECT_EQ(GraphScale({500}, 1), 200);
}

/// Draws the overlay without a renderer and gives its text.
std::string TextOfOverlay(const OverlaySettings& settings, const OverlayInfo& info) {
    // The clipboard callback is a plain function pointer, so its lambda can't capture a local
    // variable. A static one needs no capture, but has to be cleared for each call.
    static std::string s_Text;
    s_Text.clear();
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    // Without this, window positions would be stored in a file and carried from one run to the
    // next.
    io.IniFilename = nullptr;
    io.DisplaySize = {1280, 720};
    io.SetClipboardTextFn = [](void*, const char* text) { s_Text = text; };
    unsigned char* pixels = nullptr;
    int width = 0, height = 0;
    // Dear ImGui wants its font atlas built before the first frame. The pixels themselves aren't
    // used.
    io.Fonts->GetTexDataAsAlpha8(&pixels, &width, &height);
    const FrameStats stats;
    for (int frame = 0; frame < 2; ++frame) { // the first one only measures
        ImGui::NewFrame();
        if (frame == 1) ImGui::LogToClipboard();
        DrawPerformanceOverlay(stats, settings, info);
        ImGui::LogFinish();
        ImGui::Render();
    }
    ImGui::DestroyContext();
    return s_Text;
}

TEST(PerformanceOverlay, ShowsTheBlocksThatAreOn) {
    OverlayInfo info;
    info.Frame.RenderWidth = 640;
    EXPECT_EQ(TextOfOverlay({}, info), "\n");
    OverlaySettings settings{.Visible = true};
    EXPECT_THAT(TextOfOverlay(settings, info),
                testing::AllOf(testing::HasSubstr("Uncapped"), testing::HasSubstr("Render scale 100% (640x0)"),
                               testing::HasSubstr("GPU passes"), testing::Not(testing::HasSubstr("Network"))));
    settings.ShowSummary = settings.ShowGpuPasses = false;
    // An empty network record means that there is no connection; without a record the whole block
    // is missing.
    info.Network.emplace();
    EXPECT_THAT(TextOfOverlay(settings, info),
                testing::AllOf(testing::HasSubstr("not connected"), testing::Not(testing::HasSubstr("Uncapped")),
                               testing::Not(testing::HasSubstr("GPU passes"))));
}

} // namespace
