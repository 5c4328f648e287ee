/*
 * Loads generated glTF files through a real renderer and checks what is drawn, what happens when a
 * file changes, breaks or asks for too much, and how uploads are split by a byte limit.
 * MakeSquareFile supplies a coloured square for the drawing and loader tests. Where loading runs
 * in the background, the test calls UploadPending in a loop until a request leaves Waiting. The
 * last test drives PendingModelUpload directly, with limits chosen so that each call ends at a
 * known item.
 */
#include "Assets/SceneModelLoader.h"

#include "Core/Paths.h"
#include "Engine/Assets/GltfFixture.h"
#include "Engine/Renderer/SceneFixture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

namespace Engine {
namespace {

/// A square that faces the viewer, 2 m across, in one colour.
std::string MakeSquareFile(const char* colour) {
    GltfWriter gltf;
    const int corners = gltf.Floats("VEC3", {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0});
    const int indices = gltf.Indices({0, 1, 2, 0, 2, 3});
    // metallicFactor is written out because glTF takes a missing one as 1, full metal.
    return gltf.Write(fmt::format(
        R"("materials":[{{"pbrMetallicRoughness":{{"baseColorFactor":{},"metallicFactor":0}}}}],
           "meshes":[{{"primitives":[{{"attributes":{{"POSITION":{}}},"indices":{},"material":0}}]}}],
           "nodes":[{{"mesh":0}}])",
        colour, corners, indices));
}

TEST(SceneModelLoader, ShowsAModelAndWhatBecomesOfItsFile) {
    const TemporaryFolder folder;
    const auto file = folder.Write("Square.glb", MakeSquareFile("[0.8,0.02,0.02,1]"));
    SceneRenderer renderer(160, 90, {.NoRayTracing = true});
    AssetLoader loader;
    // Declared after the renderer and the loader that it is given, so it is destroyed before them.
    SceneModelLoader models(*renderer, loader);
    std::optional<SceneModel> model = models.Load(file);
    ASSERT_TRUE(model);
    ASSERT_TRUE(model->Collision);
    EXPECT_EQ(model->Collision->Triangles().size(), 2u);

    const auto middle = [&] {
        // Import turns the file's +z into -z, so the front of the square faces a viewer at z = -2.
        SceneView view = LookAt({0, 0, -2}, {0, 0, 0});
        // Each part is taken by value, so the changes for drawing don't reach the loaded model.
        for (GreyboxPart part : model->Parts) {
            part.World = DirectX::kIdentity4x4;
            part.Color = {1, 1, 1, 1}; // its material has the colour
            view.Items.Of(nullptr).push_back(part);
        }
        return renderer.Draw(view).At(0.5f, 0.5f);
    };
    const Pixel red = middle();
    EXPECT_GT(red.R, 2 * red.G);

    const auto reload = [&] {
        int replaced = 0;
        models.Reload({file});
        // A file that doesn't exist serves as a marker: it is requested after the reload, and its
        // failure is taken as the sign that the reload has been dealt with.
        const auto last = loader.Request(folder / "None.glb");
        while (last->State == ModelRequest::Stage::Waiting) {
            loader.UploadPending(*renderer);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_EQ(last->State, ModelRequest::Stage::Failed);
        models.TakeReloaded([&](const std::filesystem::path&, SceneModel loaded) {
            ++replaced;
            model = std::move(loaded);
        });
        return replaced;
    };
    folder.Write("Square.glb", MakeSquareFile("[0.02,0.7,0.02,1]"));
    EXPECT_EQ(reload(), 1);
    const Pixel green = middle();
    EXPECT_GT(green.G, 2 * green.R);

    folder.Write("Square.glb", "half a fi");
    // A file that can't be read hands over nothing, so model still holds the green square.
    EXPECT_EQ(reload(), 0);
    EXPECT_GT(middle().G, 2 * green.R) << "the last good one stays";
}

TEST(AssetLoader, TellsOfAFailureWhenTheFrameHasHadEnough) {
    const TemporaryFolder folder;
    SceneRenderer renderer(64, 36, {.NoRayTracing = true});
    AssetLoader loader;
    // A budget of 0 holds the square back. The failure requested after it must be told all the
    // same, or the loop below would never end.
    loader.UploadBudget = 0;
    const auto square = loader.Request(folder.Write("Square.glb", MakeSquareFile("[1,1,1,1]")));
    const auto none = loader.Request(folder / "None.glb");
    while (none->State == ModelRequest::Stage::Waiting) {
        loader.UploadPending(*renderer);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(none->State, ModelRequest::Stage::Failed);
    EXPECT_EQ(square->State, ModelRequest::Stage::Waiting);
}

/// Without room for all of it, a model must not end the game, nor leave no room for what play itself brings.
TEST(SceneModelLoader, TakesAForestAndRefusesWhatDoesntFit) {
    const TemporaryFolder folder;
    SceneRenderer renderer(64, 36, {.NoRayTracing = true});
    AssetLoader loader;
    SceneModelLoader models(*renderer, loader);
    const auto load = [&](int meshes, int nodes) {
        GltfWriter gltf;
        const int corners = gltf.Floats("VEC3", {-1, -1, 0, 1, -1, 0, 1, 1, 0});
        std::vector<std::string> meshList(
            static_cast<std::size_t>(meshes),
            fmt::format(R"({{"primitives":[{{"attributes":{{"POSITION":{}}}}}]}})", corners));
        std::vector<std::string> nodeList;
        // Nodes take the meshes in turn, 3 m apart. With two meshes, part 8999 uses mesh 1 just as
        // part 1 does; with 8,000 of each, no two nodes have a mesh in common.
        for (int i = 0; i < nodes; ++i)
            nodeList.push_back(fmt::format(R"({{"mesh":{},"translation":[{},0,0]}})", i % meshes, 3 * i));
        const auto file =
            folder.Write("Forest.glb", gltf.Write(fmt::format(R"("meshes":[{}],"nodes":[{}])", fmt::join(meshList, ","),
                                                              fmt::join(nodeList, ","))));
        return models.Load(file);
    };
    const std::optional<SceneModel> forest = load(2, 9000);
    ASSERT_TRUE(forest);
    ASSERT_EQ(forest->Parts.size(), 9000u);
    EXPECT_EQ(forest->Parts[8999].Mesh, forest->Parts[1].Mesh);
    // A copy's World leads from where its original stands: part 1 is at x = 3 and part 8999 at
    // 26,997, which leaves 26,994.
    EXPECT_NEAR(forest->Parts[8999].World(3, 0), 3 * 8998, 0.01f);

    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    EXPECT_FALSE(load(8000, 8000));
    EXPECT_THAT(testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr(),
                testing::HasSubstr("Forest.glb isn't loaded"));
    // After the refusal the renderer must still be able to draw a frame.
    renderer->Render(LookAt({0, 0, -2}, {0, 0, 0}));
}

/// As the background road does it, with textures first and a limit for each frame.
TEST(PendingModelUpload, StopsWhenTheFrameHasHadEnough) {
    SceneRenderer renderer(64, 64, {.NoRayTracing = true});
    ImportedModel imported;
    for (int i = 0; i < 3; ++i) {
        ModelTexture& texture = imported.Textures.emplace_back();
        texture.Data = {TextureKind::Rgba8, false, {{16, 16, std::vector<std::uint8_t>(1024)}}};
        texture.SourcePath = "a.png";
    }
    // 17 * 16 pixels of 4 bytes would need 1,088 bytes, so the size no longer fits the 1,024 that
    // are there.
    imported.Textures[2].Data.Levels[0].Width = 17;
    ModelPart& part = imported.Parts.emplace_back();
    part.HasMaterial = true;
    part.Material.BaseColorTexture = 1;
    part.Material.NormalTexture = 2;
    ModelMesh& mesh = imported.Meshes.emplace_back();
    mesh.Vertices.resize(3);
    mesh.Indices = {0, 1, 2};
    mesh.Lods = {{mesh.Vertices, mesh.Indices, 0.1f}};

    PendingModelUpload upload(std::move(imported));
    // After one texture the sum of 1,024 is still below 1,500, so a second one follows.
    EXPECT_EQ(upload.UploadSome(*renderer, 1500), 2048u) << "the one that crosses the limit is still finished";
    // The broken texture counts towards the limit with its 1,024 bytes, although it gets no
    // handle.
    EXPECT_EQ(upload.UploadSome(*renderer, 1), 1024u);
    EXPECT_FALSE(upload.IsDone());
    // Three vertices of 48 bytes and three indices of 4 make 156, and the one level with the same
    // data doubles that to 312.
    EXPECT_EQ(upload.UploadSome(*renderer, 1), 2 * (3u * 48 + 3 * 4)) << "a mesh brings its levels of detail";
    ASSERT_TRUE(upload.IsDone());
    const Model model = upload.Take();
    EXPECT_EQ(model.Textures.size(), 2u) << "without the broken one";
    ASSERT_EQ(model.TextureSources.size(), 2u);
    // Before the upload a material names a texture by its place in the list, afterwards by the
    // renderer's handle. A texture that failed becomes kNoTexture.
    EXPECT_EQ(model.Parts[0].Material.BaseColorTexture, model.TextureSources[1].Handle);
    EXPECT_EQ(model.Parts[0].Material.NormalTexture, kNoTexture);

    ReleaseModel(*renderer, model);
    // The new texture and material must get numbers that the released model held, which shows that
    // they were given back.
    const std::uint32_t next = renderer->CreateTexture({TextureKind::Rgba8, false, {{1, 1, {1, 2, 3, 4}}}}, "Next");
    EXPECT_THAT(model.Textures, testing::Contains(next)) << "others take its places";
    EXPECT_EQ(renderer->AddMaterial({}), static_cast<std::int32_t>(model.Parts[0].MaterialIndex));
}

} // namespace
} // namespace Engine
