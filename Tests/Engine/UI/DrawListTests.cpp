/*
 * Records shapes, images and text into a draw list and checks it in two ways: as data, by its
 * commands, indices and vertices, and as a picture, by painting the list and reading pixels back.
 * The fixture opens list and painter with the same 100 by 80 view, so shapes, clips and pixels
 * share one set of coordinates. A test that reads pixels has to call Draw after its last shape.
 */
#include "UI/DrawList.h"
#include "UI/PicturePainter.h"
#include "UI/TextLayout.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace Engine;
using namespace Engine::UI;

namespace {

constexpr Color kRed{1, 0, 0, 1}, kBlue{0, 0, 1, 1};

class DrawListTest : public testing::Test {
protected:
    DrawListTest() {
        List.Begin(100, 80);
        Painter.Begin(100, 80);
    }

    // Opaque black stands for the background here, so a shape painted in that colour would count
    // as not drawn.
    bool IsDrawn(int x, int y) const { return Painter.GetPixel(x, y) != Color{0, 0, 0, 1}; }

    DrawList List;
    PicturePainter Painter;
};

TEST_F(DrawListTest, CommandsChangeWithTextureAndClip) {
    List.FillRect({0, 0, 10, 10}, kRed);
    List.FillRect({20, 0, 10, 10}, kBlue);
    // Same texture and same clip, so both rectangles share one command: two quads of six indices
    // make 12.
    ASSERT_EQ(List.Commands.size(), 1u);
    EXPECT_EQ(List.Commands[0].IndexCount, 12u);

    // The clip runs from 10.5 to 30.5 across, and widens to whole pixels: 10 on the left, 31 on
    // the right. Its lower edge would be 210.5 and stops at the view's 80.
    List.PushClip({10.5f, 10.5f, 20, 200});
    List.FillRect({20, 20, 10, 10}, kRed);
    ASSERT_EQ(List.Commands.size(), 2u);
    EXPECT_EQ(List.Commands[1].FirstIndex, 12u);
    EXPECT_EQ(List.Commands[1].Left, 10);
    EXPECT_EQ(List.Commands[1].Right, 31);
    EXPECT_EQ(List.Commands[1].Bottom, 80);

    // A clip that nothing was drawn in leaves no command behind.
    List.PushClip({12, 12, 1, 1});
    List.PopClip();
    // The inner clip is popped, so the clip is the one of the second command again and only the
    // new texture starts the third.
    List.AddImage({20, 20, 10, 10}, 7);
    EXPECT_EQ(List.Commands.size(), 3u);
    EXPECT_EQ(List.Commands[2].Texture, 7u);
}

TEST_F(DrawListTest, WhatCannotBeSeenCostsNothing) {
    // Comparisons with NaN are false, so a simple test for "lies outside" would let this rectangle
    // through.
    const float nan = std::nanf("");
    List.FillRect({0, 0, 0, 10}, kRed);
    List.FillRect({0, 0, 10, 10}, {1, 1, 1, 0});
    List.FillRect({200, 0, 10, 10}, kRed);
    List.FillRect({nan, 0, 10, 10}, kRed);
    List.StrokeRect({0, 0, 10, 10}, kRed, 0);
    List.FillTriangle(-1, -1, -1, -9, -9, -9, kRed);
    List.PushOpacity(0);
    List.FillRect({0, 0, 10, 10}, kRed);
    List.PopOpacity();
    List.PushClip({30, 30, 0, 5});
    List.FillRect({0, 0, 100, 80}, kRed);
    EXPECT_TRUE(List.Vertices.empty());
}

TEST_F(DrawListTest, OpacitiesMultiplyAndTheLowestStays) {
    // An opacity above 1 counts as 1; otherwise the product with 0.5 would be 0.75.
    List.PushOpacity(1.5f);
    List.PushOpacity(0.5f);
    EXPECT_FLOAT_EQ(List.GetOpacity(), 0.5f);
    // Five pops meet two pushes, and the three too many must leave the base opacity of 1 in place.
    for (int i = 0; i < 5; ++i) List.PopOpacity();
    EXPECT_FLOAT_EQ(List.GetOpacity(), 1);
}

TEST_F(DrawListTest, ArcsHaveAsManySegmentsAsTheyNeed) {
    const auto segments = [this](float radius, float end, int asked) {
        List.Begin(100, 80);
        List.AddArc(50, 40, radius, 0, end, 2, kRed, asked);
        // Each segment is a quad of four vertices, and Begin has emptied the list, so only this
        // arc is counted.
        return List.Vertices.size() / 4;
    };
    // With nothing asked for, the arc's length decides: 0.1 long still gets 2 segments, 20 * 3 =
    // 60 gets 10, and 30 * 300 = 9000 stops at 64. A number asked for is taken as it is.
    EXPECT_EQ(segments(1, 0.1f, 0), 2u);
    EXPECT_EQ(segments(20, 3, 0), 10u);
    EXPECT_EQ(segments(30, 300, 0), 64u);
    EXPECT_EQ(segments(20, 3, 5), 5u);
}

TEST_F(DrawListTest, PaintsRoundedShapesBordersAndLines) {
    List.FillRect({10, 10, 20, 20}, kRed, 8);
    List.StrokeRect({40, 10, 20, 20}, kBlue, 2);
    List.AddLine(70, 10, 90, 30, 4, kRed);
    // A line without length still leaves a dot as wide as the line: 8 around x = 75 ends at 79, so
    // pixel 80 stays empty.
    List.AddLine(75, 60, 75, 60, 8, kRed);
    Painter.Draw(List);

    EXPECT_EQ(Painter.GetPixel(20, 20), kRed);
    EXPECT_EQ(Painter.GetPixel(10, 20), kRed);
    EXPECT_FALSE(IsDrawn(10, 10)); // The corner is round,
    EXPECT_FALSE(IsDrawn(9, 20));  // and the smoothing stays inside.
    EXPECT_EQ(Painter.GetPixel(41, 20), kBlue);
    EXPECT_FALSE(IsDrawn(50, 20));
    EXPECT_EQ(Painter.GetPixel(80, 20), kRed);
    // This pixel is within the box around the diagonal line but well off the line itself.
    EXPECT_FALSE(IsDrawn(88, 12));
    EXPECT_EQ(Painter.GetPixel(75, 60), kRed);
    EXPECT_FALSE(IsDrawn(80, 60));
}

TEST_F(DrawListTest, HalfTransparentQuadsCoverTheirDiagonalOnce) {
    List.FillRect({0, 0, 40, 40}, {1, 1, 1, 0.5f});
    Painter.Draw(List);
    // A quad is two triangles. If both painted the pixels of their shared edge, these would be
    // blended twice and differ from (5, 20), which lies inside one triangle.
    for (int i = 1; i < 39; ++i) EXPECT_EQ(Painter.GetPixel(i, i), Painter.GetPixel(5, 20)) << i;
}

TEST_F(DrawListTest, OnlyTextWithoutItsOwnColourIsRecoloured) {
    TextLayout text;
    text.Width = text.Height = 20;
    text.BaseColor = PackColor(Color{});
    // The first glyph has the layout's base colour and takes the red given to AddText; the second
    // has its own and stays blue. The opacity halves the alpha of both.
    text.Glyphs = {{0, 0, 8, 8, 0, 0, 1, 1, 0, text.BaseColor}, {10, 0, 8, 8, 0, 0, 1, 1, 0, PackColor(kBlue)}};
    List.PushOpacity(0.5f);
    List.AddText(text, 4.4f, 10, kRed);
    ASSERT_EQ(List.Vertices.size(), 8u);
    // Text starts on a whole pixel: 4.4 becomes 4.
    EXPECT_EQ(List.Vertices[0].X, 4);
    EXPECT_EQ(List.Vertices[0].Color, PackColor({1, 0, 0, 0.5f}));
    EXPECT_EQ(List.Vertices[4].Color, PackColor({0, 0, 1, 0.5f}));
}

} // namespace
