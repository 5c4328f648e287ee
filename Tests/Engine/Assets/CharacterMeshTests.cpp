/*
 * Builds small glTF files on disk and checks how they are loaded as character mesh parts. One file
 * mixes usable and unusable primitives, and its expected numbers show the gathering by surface,
 * the node transforms and the mirrored z axis; placing a copy of the parts then tests scale, turn
 * and shift. The other test covers failures, where the text of the error counts.
 */
#include "Assets/CharacterMesh.h"

#include "Engine/Assets/GltfFixture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine {
namespace {

using DirectX::XMFLOAT3;
using testing::ElementsAre;

TEST(CharacterMesh, GathersTrianglesByTheirSurface) {
    const TemporaryFolder folder;
    GltfWriter gltf;
    // Seven corners: six make two triangles, and the last is left over when there are no indices.
    const int corners = gltf.Floats("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 0, 1, 0, 1, 1, 5, 5, 5});
    const int up = gltf.Floats("VEC3", {0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0});
    // The second triangle points to corner 99 of 7 and has to vanish.
    const int indices = gltf.Indices({0, 1, 2, 0, 1, 99});
    // The first mesh adds lines and a primitive without positions, and neither may give anything.
    // The two materials differ only in name, so the triangles of both meshes meet in one part. The
    // last primitive has no material and forms the second part.
    const auto file = folder.Write(
        "body.v2.glb",
        gltf.Write(fmt::format(
            R"("materials":[{{"pbrMetallicRoughness":{{"baseColorFactor":[1,0,0,1],"roughnessFactor":0.5}}}},
                            {{"name":"the same","pbrMetallicRoughness":{{"baseColorFactor":[1,0,0,1],"roughnessFactor":0.5}}}}],
               "meshes":[{{"primitives":[{{"attributes":{{"POSITION":{0}}},"material":0}},
                                         {{"attributes":{{"POSITION":{0}}},"mode":1}},
                                         {{"attributes":{{"NORMAL":{1}}}}}]}},
                         {{"name":"Second","primitives":[{{"attributes":{{"POSITION":{0},"NORMAL":{1}}},"indices":{2},"material":1}},
                                         {{"attributes":{{"POSITION":{0}}}}}]}}],
               "nodes":[{{"mesh":0}},{{"mesh":1,"translation":[10,0,0]}}])",
            corners, up, indices)));

    std::string error;
    const auto parts = LoadGltfMeshParts(file, &error);
    ASSERT_TRUE(parts) << error;
    ASSERT_EQ(parts->size(), 2u);
    const CharacterMeshPart& red = (*parts)[0];
    // The first mesh has no name, so the file lends its own, less the last extension only.
    EXPECT_EQ(red.Name, "body.v2");
    EXPECT_EQ((*parts)[1].Name, "Second");
    EXPECT_EQ((*parts)[1].Color, (DirectX::XMFLOAT4{0.8f, 0.8f, 0.8f, 1}));

    EXPECT_EQ(red.Vertices.size(), 14u) << "a vertex that no triangle uses still counts for the weights";
    // Mirroring z turns triangles inside out, so two corners change places: 0, 1, 2 becomes 0, 2,
    // 1. The second mesh starts at vertex 7, after all seven of the first.
    EXPECT_THAT(red.Indices, ElementsAre(0, 2, 1, 3, 5, 4, 7, 9, 8)) << "and no triangle with an unknown corner";
    EXPECT_EQ(red.Vertices[3].Position, (XMFLOAT3{0, 0, -1}));
    EXPECT_EQ(red.Vertices[0].Normal, (XMFLOAT3{0, 0, -1})) << "computed: towards the viewer, as in the file";
    // Corner 1 of the second mesh: 7 + 1 = 8, and its x of 1 is moved by the node's 10.
    EXPECT_EQ(red.Vertices[8].Position, (XMFLOAT3{11, 0, 0}));
    EXPECT_EQ(red.Vertices[8].Normal, (XMFLOAT3{0, 1, 0})) << "its own";

    CharacterMeshParts placed = *parts;
    PlaceCharacterMesh({"", "", "", {0, 0, 7}, {0, 90, 0}, 2}, placed);
    const XMFLOAT3 &position = placed[0].Vertices[1].Position, &normal = placed[0].Vertices[0].Normal;
    // (1, 0, 0) is doubled, turned by 90 degrees to (0, 0, -2) and then moved by 7, so z is 5.
    EXPECT_NEAR(position.z, 7 - 2, 1e-5f) << "+x turns towards -z";
    EXPECT_NEAR(normal.x, -1, 1e-5f) << "and stays a unit long";
}

TEST(CharacterMesh, SaysWhyAFileGivesNone) {
    const TemporaryFolder folder;
    const auto errorOf = [&](const char* name, std::string_view text) {
        std::string error;
        const auto file = folder.Write(name, text);
        EXPECT_FALSE(LoadGltfMeshParts(file, &error));
        // The folder differs from run to run, so its path is replaced. The message must contain
        // the path, or replace throws.
        return error.replace(error.find(file.string()), file.string().size(), "FILE");
    };
    EXPECT_EQ(errorOf("a.gltf", "{"), "can't read FILE as glTF");
    // Readable JSON that names a buffer file which isn't there, so the second step of loading
    // fails and not the first.
    EXPECT_EQ(errorOf("b.gltf", R"({"asset":{"version":"2.0"},"buffers":[{"uri":"none.bin","byteLength":4}]})"),
              "can't load the buffers of FILE");
    EXPECT_EQ(errorOf("c.gltf", R"({"asset":{"version":"2.0"}})"), "FILE has no triangle meshes");

    std::string error;
    EXPECT_FALSE(LoadCharacterMesh({.File = "Characters/None.glb"}, &error));
    EXPECT_EQ(error, "no file Assets/Characters/None.glb");
}

} // namespace
} // namespace Engine
