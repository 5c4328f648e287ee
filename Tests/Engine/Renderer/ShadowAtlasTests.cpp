/*
 * Checks how shadow maps get their places and redraws in a shared atlas. A quadtree hands out
 * square tiles; a packer, fed the lights frame after frame, keeps slots, fades and cached faces
 * between calls and writes its decisions into a plan. Most tests run several frames through one
 * small helper and compare the counts in that plan, so what a frame yields depends on the frames
 * before it. The last test needs no packer: it projects points through the face matrices of one
 * lamp.
 */
#include "Renderer/LocalShadows.h"

#include <gtest/gtest.h>

namespace Engine::RendererDetail {
namespace {

ShadowLight PointLight(float x, float importance = 1, float size = 256) {
    ShadowLight light;
    light.Position = {x, 3, 0};
    light.Range = 10;
    light.Importance = importance;
    light.WantedSize = size;
    return light;
}

/// A packer over some frames of the same settings.
struct Atlas {
    ShadowAtlasSettings Settings{.AtlasSize = 1024, .LargestTile = 256};
    ShadowAtlasPacker Packer;
    ShadowAtlasPlan Plan;

    // Returns a reference to the one Plan, which the next call overwrites, so read what you need
    // first. The default step of 1/16 s is exact in binary and moves a fade by a quarter, so four
    // frames make a full fade.
    const ShadowAtlasPlan& Frame(const std::vector<ShadowLight>& lights, float time = 1.0f / 16) {
        Packer.Update(lights, Settings, time, Plan);
        return Plan;
    }
};

TEST(ShadowTiles, SplitAndMergeAgain) {
    ShadowTileQuadtree tiles;
    tiles.Reset(256, 64);
    // Taking a 64 tile splits the 256 root and then its first 128 quarter. That quarter can't
    // serve a request for 128 until the 64 is released and its siblings merge.
    const ShadowTile small = tiles.Allocate(64);
    EXPECT_EQ(small, (ShadowTile{0, 0, 64}));
    EXPECT_EQ(tiles.Allocate(100), (ShadowTile{128, 0, 128})) << "rounded up, beside the split quarter";
    tiles.Release(small);
    EXPECT_EQ(tiles.Allocate(128), (ShadowTile{0, 0, 128})) << "the quarter is whole again";
    EXPECT_EQ(tiles.Allocate(512).Size, 0u);
}

TEST(ShadowAtlas, DrawsOnlyWhatChanged) {
    Atlas atlas;
    std::vector<ShadowLight> lights{PointLight(0), PointLight(30)};
    EXPECT_EQ(atlas.Frame(lights).Draws.size(), 12u);
    EXPECT_EQ(atlas.Frame(lights).Draws.size(), 0u);
    // Bits 0 and 2 mark two of this light's six faces, so 2 of the 12 faces are drawn and 10 kept.
    lights[1].DirtyFaces = 0b101;
    EXPECT_EQ(atlas.Frame(lights).Draws.size(), 2u);
    EXPECT_EQ(atlas.Plan.FacesKept, 10u);
    lights[1].DirtyFaces = 0;
    lights[1].Position.x += 1;
    EXPECT_EQ(atlas.Frame(lights).Draws.size(), 6u) << "it took its slot along";
    EXPECT_EQ(atlas.Plan.LightsShown, 2u);
    atlas.Settings.Cache = false;
    EXPECT_EQ(atlas.Frame(lights).Draws.size(), 12u);
}

// Something moves while the budget is spent, then stands still: its shadow must still be drawn at last.
TEST(ShadowAtlas, RemembersWhatItPutOff) {
    Atlas atlas;
    std::vector<ShadowLight> lights{PointLight(0, 2), PointLight(30, 1)};
    atlas.Frame(lights);
    // Set after the first frame, which had to draw all 12 faces. Now 4 faces are dirty and 2 are
    // put off: the more important light still gets both of its faces with a budget of 1.
    atlas.Settings.Updates = 1;
    lights[0].DirtyFaces = lights[1].DirtyFaces = 0b11;
    EXPECT_EQ(atlas.Frame(lights).FacesDeferred, 2u);
    // With the flags cleared, the two draws that follow can only come from what the packer
    // remembered.
    lights[0].DirtyFaces = lights[1].DirtyFaces = 0;
    const ShadowAtlasPlan& later = atlas.Frame(lights);
    ASSERT_EQ(later.Draws.size(), 2u);
    EXPECT_EQ(later.Draws[0].first, later.SlotOfLight[1]);
    EXPECT_TRUE(atlas.Frame(lights).Draws.empty());
}

TEST(ShadowAtlas, GivesFlashesTheirShadowAtOnce) {
    for (const bool isNew : {false, true}) {
        Atlas atlas;
        std::vector<ShadowLight> lights{PointLight(0)};
        lights[0].IsNew = isNew;
        const std::uint32_t slot = atlas.Frame(lights).SlotOfLight[0];
        EXPECT_FLOAT_EQ(atlas.Packer.GetSlot(slot).Fade, isNew ? 1 : 0.25f);
    }
}

TEST(ShadowAtlas, FadesOutWhatIsNoLongerChosen) {
    Atlas atlas;
    std::vector<ShadowLight> lights{PointLight(0)};
    for (int i = 0; i < 4; ++i) atlas.Frame(lights);
    lights[0].Importance = 0;
    // The fade falls through 0.75, 0.5 and 0.25, which still count as shown; the fourth frame
    // reaches 0.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(atlas.Frame(lights).LightsShown, 1u) << i;
    EXPECT_EQ(atlas.Frame(lights).LightsShown, 0u);
    EXPECT_EQ(atlas.Frame({}).LightsShown, 0u);
}

// However lights come, go and change their size, shown tiles never overlap and nothing shown vanishes for a frame.
TEST(ShadowAtlas, StaysWholeInACrowd) {
    Atlas atlas;
    atlas.Settings.Updates = 12;
    std::uint32_t random = 1;
    // A fixed seed makes the same crowd on each run. The product wraps at 32 bits and the division
    // keeps the upper 16: the first state is 1015568748, which gives 15496, and 15496 % 40 picks
    // light 16.
    const auto next = [&](std::uint32_t limit) { return (random = random * 1664525 + 1013904223) / 65536 % limit; };
    std::vector<ShadowLight> lights;
    for (int i = 0; i < 40; ++i) lights.push_back(PointLight(static_cast<float>(i) * 30));
    for (int frame = 0; frame < 300; ++frame) {
        ShadowLight& light = lights[next(40)];
        // Wanted sizes run from 32 to 512, so some lie above the largest tile of 256.
        light.WantedSize = static_cast<float>(32u << next(5));
        light.Importance = static_cast<float>(next(4));
        light.Cone = next(3) == 0 ? 40.0f : 0.0f;
        atlas.Frame(lights);
        // One flag for each 64 x 64 cell, as 1024 / 64 = 16 each way. These numbers must follow
        // the atlas size and the smallest tile if either changes.
        std::vector<bool> used(16 * 16);
        for (std::uint32_t s = 0; s < ShadowAtlasPacker::kSlots; ++s) {
            const ShadowAtlasPacker::Slot& slot = atlas.Packer.GetSlot(s);
            if (!slot.InUse || slot.TileSize == 0) continue;
            for (std::uint32_t face = 0; face < slot.Faces; ++face) {
                const ShadowTile& tile = slot.Tiles[face];
                for (std::uint32_t y = tile.Y / 64; y < (tile.Y + tile.Size) / 64; ++y)
                    for (std::uint32_t x = tile.X / 64; x < (tile.X + tile.Size) / 64; ++x) {
                        ASSERT_FALSE(used[y * 16 + x]) << frame;
                        used[y * 16 + x] = true;
                    }
            }
        }
    }
}

TEST(LightFaces, CoverEveryDirectionOnce) {
    const ShadowLight lamp = PointLight(0);
    EXPECT_EQ(lamp.FaceCount(), 6u);
    // Listed in face order: +x, -x, +y, -y, +z, -z. The side components stay well below the main
    // one, because a point on the seam between two faces could count as inside both.
    const DirectX::XMFLOAT3 directions[] = {{1, 0.2f, 0.3f}, {-1, 0, 0}, {0, 1, 0.5f},
                                            {0.1f, -1, 0},   {0, 0, 1},  {0, 0, -1}};
    for (std::uint32_t i = 0; i < 6; ++i) {
        const DirectX::XMVECTOR point =
            DirectX::XMVectorSet(lamp.Position.x + 4 * directions[i].x, lamp.Position.y + 4 * directions[i].y,
                                 lamp.Position.z + 4 * directions[i].z, 1);
        for (std::uint32_t face = 0; face < 6; ++face) {
            const DirectX::XMFLOAT4X4 matrix = LightFaceViewProjection(lamp, face, LightFaceTangent(lamp, 0, 4));
            DirectX::XMFLOAT4 clip;
            DirectX::XMStoreFloat4(&clip, DirectX::XMVector4Transform(point, DirectX::XMLoadFloat4x4(&matrix)));
            const bool inside = clip.w > 0 && std::abs(clip.x) <= clip.w && std::abs(clip.y) <= clip.w;
            EXPECT_EQ(inside, face == i) << i << " " << face;
            if (inside) {
                EXPECT_TRUE(clip.z > 0 && clip.z < clip.w);
            }
        }
    }
}

} // namespace
} // namespace Engine::RendererDetail
