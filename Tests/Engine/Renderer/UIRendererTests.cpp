/*
 * Draws small UI lists over an empty scene and judges the result by the colour of single pixels. A
 * test fills a draw list, the fixture appends it to the renderer's UI and renders one frame, and
 * the picture is read at fractions of its width and height. The texture tests also depend on how
 * many frames have passed, since a released place becomes free only after later frames.
 */
#include "Renderer/UIRenderer.h"

#include "SceneFixture.h"

#include <gtest/gtest.h>

#include <array>

namespace Engine {

namespace {

class UIRendererTest : public testing::Test {
protected:
    /// Draws a list over an empty scene.
    Picture Show(UI::DrawList& list) {
        m_Renderer->GetUi().Append(list.Vertices, list.Indices, list.Commands);
        return m_Renderer.Draw(LookAt({0, 2, 0}, {0, 2, 10}), true);
    }
    // The picture is 320 x 180, so list coordinates match its pixels: a fraction of 0.4 is close
    // to x = 128.
    UI::DrawList Begin() const {
        UI::DrawList list;
        list.Begin(320, 180);
        return list;
    }

    SceneRenderer m_Renderer;
};

bool IsRed(Pixel pixel) {
    return pixel.R > 250 && pixel.G < 5 && pixel.B < 5;
}

} // namespace

TEST_F(UIRendererTest, ShapesCoverThePictureWithinTheirClip) {
    UI::DrawList list = Begin();
    list.PushClip({0, 0, 160, 180});
    list.FillRect({40, 40, 240, 100}, {1, 0, 0}, 30);
    list.PopClip();
    const Picture picture = Show(list);
    EXPECT_TRUE(IsRed(picture.At(0.4f, 0.5f)));
    EXPECT_FALSE(IsRed(picture.At(0.6f, 0.5f))) << "clipped";
    // Two pixels in from the corner at (40, 40). The arc's centre is (70, 70), about 39.6 away,
    // which is more than the radius of 30.
    EXPECT_FALSE(IsRed(picture.At(42 / 319.0f, 42 / 179.0f))) << "outside the round corner";

    UI::DrawList nothing = Begin();
    EXPECT_FALSE(IsRed(Show(nothing).At(0.4f, 0.5f))) << "shapes are drawn once";
}

TEST_F(UIRendererTest, TexturesTakeUpdatesAndRefuseBadOnes) {
    UIRenderer& ui = m_Renderer->GetUi();
    EXPECT_EQ(ui.CreateTexture(0, 5, UiTextureFormat::Rgba8, {}, "Empty"), 0u);
    const std::uint64_t texture = ui.CreateTexture(2, 1, UiTextureFormat::Coverage8, {}, "Coverage");
    constexpr std::array<std::byte, 2> kFull{std::byte{255}, std::byte{255}};
    ui.UpdateTexture(texture, 1, 0, 1, 1, kFull, 1);
    ui.UpdateTexture(texture, 1, 0, 2, 1, kFull, 2); // past the edge
    // One byte for a row of two. Had this or the update before it been accepted wrongly, the left
    // texel could be filled and the check at 0.1 would fail.
    ui.UpdateTexture(texture, 0, 0, 2, 1, std::span(kFull).first(1), 2);

    UI::DrawList list = Begin();
    list.AddImage({0, 0, 320, 180}, texture, {1, 0, 0});
    const Picture picture = Show(list);
    EXPECT_TRUE(IsRed(picture.At(0.9f, 0.5f)));
    EXPECT_FALSE(IsRed(picture.At(0.1f, 0.5f)));

    ui.ReleaseTexture(texture);
    // A second release of the same id must do no harm.
    ui.ReleaseTexture(texture);
    // Enough frames for those in flight to finish, after which the same id is handed out again. An
    // id kept after its release may therefore name another texture.
    for (int frame = 0; frame < 4; ++frame) {
        list = Begin();
        list.FillRect({0, 0, 10, 10}, {1, 0, 0});
        Show(list);
    }
    EXPECT_EQ(ui.CreateTexture(1, 1, UiTextureFormat::Rgba8, {}, "Next"), texture) << "its place is free again";
}

TEST_F(UIRendererTest, AFullHeapRefusesTextures) {
    UIRenderer& ui = m_Renderer->GetUi();
    const auto fill = [&ui] {
        std::vector<std::uint64_t> textures;
        // An id of 0 means there was no place left, which ends the loop.
        while (const std::uint64_t texture = ui.CreateTexture(1, 1, UiTextureFormat::Rgba8, {}, "Filler"))
            textures.push_back(texture);
        return textures;
    };
    const std::vector<std::uint64_t> textures = fill();
    EXPECT_GT(textures.size(), 200u);
    for (const std::uint64_t texture : textures) ui.ReleaseTexture(texture);
    UI::DrawList nothing = Begin();
    Show(nothing);
    EXPECT_TRUE(fill().empty()) << "frames in flight still use their places";
}

TEST_F(UIRendererTest, CommandsBeyondTheirIndicesAreLeftOut) {
    UI::DrawList list = Begin();
    list.FillRect({0, 0, 320, 180}, {1, 0, 0});
    list.Commands.push_back(list.Commands.front());
    // The copy now reaches three indices past the end of the list. It must be dropped without
    // losing the good command before it.
    list.Commands.back().IndexCount += 3;
    EXPECT_TRUE(IsRed(Show(list).At(0.5f, 0.5f)));
}

} // namespace Engine
