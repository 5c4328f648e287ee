/*
 * Feeds small glTF files, built in memory, through parsing, mesh building and import, and checks
 * the results against values worked out by hand. GltfWriter stores number arrays and returns
 * accessor numbers, which the tests put into hand-written JSON; BuildModel parses the bytes and
 * hands the file to BuildModelMeshes. The tests of skins and sparse corners also run the same
 * bytes through LoadGltfMeshParts, so that both ways of reading agree. Others look at refusals,
 * skipped features, log text and the paths that a model may reach.
 */
#include "Assets/AssetLoader.h"
#include "Assets/CharacterMesh.h"
#include "Assets/GltfFile.h"
#include "Assets/ModelGeometry.h"
#include "Assets/ModelImport.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Engine/Assets/GltfFixture.h"
#include "Engine/Renderer/SceneFixture.h"
#include "Physics/VectorMath.h"
#include "Platform/Pictures/Picture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

namespace Engine {
namespace {

using namespace DirectX;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// A triangle that faces +z in the file, with the texture laid on it upright.
struct TriangleFile : GltfWriter {
    // The initialisers run from top to bottom and each adds to the writer, so changing their order
    // would change the accessor numbers that hand-written JSON such as "POSITION":0 counts on.
    int Corners = Floats("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
    int Normals = Floats("VEC3", {0, 0, 1, 0, 0, 1, 0, 0, 1});
    int Tangents = Floats("VEC4", {1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1});
    // In glTF v grows downwards, so the two lower corners have v = 1 and the upper one has v = 0.
    int Uvs = Floats("VEC2", {0, 1, 1, 1, 0, 0});
};

ModelData BuildModel(std::string bytes) {
    GltfError error;
    const auto file = GltfFile::Parse(std::move(bytes), "test.glb", error);
    EXPECT_TRUE(file) << error.Reason;
    // A failed parse has been reported by now; the empty model lets the test go on to its own
    // checks.
    return file ? BuildModelMeshes(*file) : ModelData();
}

TEST(ModelGeometry, TurnsMeshesIntoTheEnginesSpace) {
    TriangleFile gltf;
    // The first two nodes share a mesh with stored normals and tangents, and the second mirrors it
    // in x. The third node's mesh has neither, only texture coordinates from which a tangent can
    // be derived. Doubled braces are literal ones to fmt, while {0} to {3} become accessor
    // numbers.
    const ModelData model = BuildModel(gltf.Write(fmt::format(
        R"("images":[{{"uri":"bumps.png"}}],"textures":[{{"source":0}}],
           "materials":[{{"normalTexture":{{"index":0,"scale":2}},"doubleSided":true}}],
           "meshes":[{{"name":"Whole","extras":{{"ground":true}},"primitives":[{{"attributes":{{"POSITION":{0},"NORMAL":{1},"TANGENT":{2}}}}}]}},
                     {{"primitives":[{{"attributes":{{"POSITION":{0},"TEXCOORD_0":{3}}},"material":0}}]}}],
           "nodes":[{{"mesh":0,"translation":[0,0,5]}},{{"mesh":0,"scale":[-1,1,1]}},{{"mesh":1}}])",
        gltf.Corners, gltf.Normals, gltf.Tangents, gltf.Uvs)));
    ASSERT_EQ(model.Meshes.size(), 3u) << "one for each node";
    const auto first = [&](std::size_t mesh) { return model.Meshes[mesh].Vertices[0]; };
    // Import negates z, so the corner moved to z = 5 lands at -5 and a normal along +z ends up
    // along -z.
    EXPECT_EQ(first(0).Position, (XMFLOAT3{0, 0, -5}));
    EXPECT_EQ(first(0).Normal, (XMFLOAT3{0, 0, -1}));
    // Mirroring one axis reverses the winding, so two corners swap places to keep the front of the
    // face in front.
    EXPECT_THAT(model.Meshes[0].Indices, ElementsAre(0, 2, 1));
    EXPECT_EQ(model.Meshes[1].Vertices[1].Position, (XMFLOAT3{-1, 0, 0}));
    // The sign in w follows the mirroring: the flip of z turns 1 into -1, and the second node's
    // flip of x turns it back to 1.
    EXPECT_EQ(first(0).Tangent, (XMFLOAT4{1, 0, 0, -1}));
    EXPECT_EQ(first(1).Tangent, (XMFLOAT4{-1, 0, 0, 1})) << "a mirrored texture";
    EXPECT_EQ(first(2).Normal, (XMFLOAT3{0, 0, -1})) << "flat, as the file has none";
    EXPECT_EQ(first(2).Tangent, first(0).Tangent) << "the generated one is the exporter's";

    for (const ModelMesh& mesh : model.Meshes) {
        const auto corner = [&](std::size_t i) { return mesh.Vertices[mesh.Indices[i]].Position; };
        // For the corners 0, 2, 1 of the first mesh the edges are (0,1,0) and (1,0,0). Their cross
        // product is (0,0,-1), the same way as the normal; the mirrored node has to pass too.
        const XMFLOAT3 face = Cross(corner(1) - corner(0), corner(2) - corner(0));
        EXPECT_GT(Dot(face, mesh.Vertices[0].Normal), 0) << "faces look the way that they are lit";
    }

    EXPECT_THAT(model.Meshes[0].Name, "Whole");
    EXPECT_THAT(model.Meshes[2].Name, "glTF mesh");
    EXPECT_EQ(model.Parts[2].Material.NormalScale, 2);
    EXPECT_TRUE(model.Parts[2].DoubleSided && !model.Parts[0].HasMaterial);
    EXPECT_TRUE(model.Parts[0].Material.IsGround && !model.Parts[2].Material.IsGround);
    // x comes from the mirrored node and z from the moved one, so the bounds span the meshes as
    // placed.
    EXPECT_EQ(model.BoundsMin, (XMFLOAT3{-1, 0, -5}));
    EXPECT_EQ(model.TriangleCount, 3u);
}

/// As 3D programs export a man: modelled in centimetres, below a rig that is small, moved and has one bone out of
/// place.
TEST(ModelGeometry, HangsRiggedMeshesOnTheirJoints) {
    GltfWriter gltf;
    const int corners = gltf.Floats("VEC3", {100, 0, 0, 100, 100, 0, 0, 0, 0});
    // The second vertex also names joint 9, though the skin has two joints. That share must be
    // dropped without pulling the vertex away from joint 1.
    const int joints = gltf.Floats("VEC4", {0, 0, 0, 0, 1, 9, 0, 0, 0, 1, 0, 0});
    const int weights = gltf.Floats("VEC4", {1, 0, 0, 0, 1, 1, 0, 0, 0.5f, 0.5f, 0, 0});
    // The first matrix takes off the 100 in y that its node adds, so that joint moves nothing. The
    // second is the identity, so the 50 in z of its node shows in the result.
    const int toJoints = gltf.Floats("MAT4", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, -100, 0, 1, //
                                              1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0,    0, 1});
    const std::string file = gltf.Write(fmt::format(
        R"("meshes":[{{"primitives":[{{"attributes":{{"POSITION":{},"JOINTS_0":{},"WEIGHTS_0":{}}}}}]}}],
           "skins":[{{"joints":[1,2],"inverseBindMatrices":{}}}],
           "nodes":[{{"translation":[3,0,0],"scale":[0.01,0.01,0.01],"children":[1,2,3]}},
                    {{"translation":[0,100,0]}},{{"translation":[0,0,50]}},
                    {{"mesh":0,"skin":0,"translation":[700,0,0]}}])",
        corners, joints, weights, toJoints));
    const ModelData model = BuildModel(file);
    const TemporaryFolder folder;
    const std::optional<CharacterMeshParts> character = LoadGltfMeshParts(folder.Write("man.glb", file));
    ASSERT_TRUE(model.Meshes.size() == 1 && character);
    // The root scales by 0.01 and adds 3 to x, so the first corner gets 100 * 0.01 + 3 = 4. The
    // second also moves by 50 in z, which becomes 0.5 and, with z negated, -0.5. The third takes
    // half from each joint, so 25 becomes -0.25. The 700 on the mesh's own node doesn't count, as
    // glTF places a skinned mesh by its joints alone.
    const XMFLOAT3 places[] = {{4, 0, 0}, {4, 1, -0.5f}, {3, 0, -0.25f}};
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_LT(Length(model.Meshes[0].Vertices[i].Position - places[i]), 1e-5f) << i;
        // No tolerance here: both loaders must come to equal numbers, in the same vertex order.
        EXPECT_EQ(character->front().Vertices[i].Position, model.Meshes[0].Vertices[i].Position);
    }
}

TEST(ModelGeometry, MakesSolidWhatHasNoHoles) {
    TriangleFile gltf;
    const ModelData model = BuildModel(gltf.Write(fmt::format(
        R"("materials":[{{"alphaMode":"MASK"}},{{"alphaMode":"BLEND"}},
                        {{"pbrMetallicRoughness":{{"roughnessFactor":0.9,"metallicFactor":0.1}},
                          "emissiveFactor":[0,0.5,0.25],
                          "extensions":{{"KHR_materials_emissive_strength":{{"emissiveStrength":4}}}}}},
                        {{"pbrMetallicRoughness":{{}}}}],
           "meshes":[{{"primitives":[{{"attributes":{{"POSITION":{0}}},"material":0}},
                                     {{"attributes":{{"POSITION":{0}}},"material":1}},
                                     {{"attributes":{{"POSITION":{0}}},"material":2}},
                                     {{"attributes":{{"POSITION":{0}}},"material":3}}]}}],"nodes":[{{"mesh":0}}])",
        gltf.Corners)));
    ASSERT_EQ(model.Parts.size(), 4u);
    // The file gives no alphaCutoff, for which glTF's default is 0.5. Blended materials become
    // cut-outs with the same value.
    EXPECT_EQ(model.Parts[0].AlphaCutoff, 0.5f);
    EXPECT_EQ(model.Parts[1].AlphaCutoff, 0.5f);
    // Nine indices are three triangles, so one of the four parts is kept out of collision.
    EXPECT_EQ(model.CollisionIndices.size(), 9u);
    EXPECT_EQ(model.Parts[2].Reflectance, 0) << "dull";
    // The strongest channel, 0.5, times the strength of 4.
    EXPECT_EQ(model.Parts[2].Emissive, 2);
    EXPECT_FLOAT_EQ(model.Parts[3].Reflectance, 0.9f) << "metal unless the file says otherwise";
}

/// As 3D programs export a forest: one tree, linked again and again.
TEST(ModelGeometry, CopiesShareAMesh) {
    TriangleFile gltf;
    const std::string_view nodes[] = {
        R"({"mesh":0,"translation":[40,2,9],"scale":[2,2,2]})",
        R"({"mesh":1})",
        R"({"mesh":0,"translation":[-7,0,5],"rotation":[0,0.6,0,0.8],"scale":[1,3,1]})",
        R"({"mesh":0,"scale":[1,-1,1]})", // mirrored
        R"({"mesh":0,"translation":[0,0,4],"scale":[-1,1,1]})",
        R"({"mesh":0,"scale":[100,100,100]})", // would show the first one's rounding errors
    };
    const auto build = [&](const std::string& list) {
        // The first mesh starts with a primitive of lines, mode 1, which must give no part.
        // Otherwise parts and nodes would no longer have the same numbers, which the checks below
        // rely on.
        return BuildModel(gltf.Write(fmt::format(
            R"("meshes":[{{"primitives":[{{"mode":1,"attributes":{{"POSITION":{0}}}}},
                                         {{"attributes":{{"POSITION":{0},"NORMAL":{1}}}}}]}},
                         {{"primitives":[{{"attributes":{{"POSITION":{0}}}}}]}}],"nodes":[{2}])",
            gltf.Corners, gltf.Normals, list)));
    };
    const ModelData model = build(fmt::format("{}", fmt::join(nodes, ",")));
    std::vector<std::uint32_t> originals;
    for (const ModelPart& part : model.Parts) originals.push_back(part.Copy.Original);
    // Part 2 follows part 0. Part 3 is mirrored, so its winding doesn't fit part 0 and it becomes
    // an original. Part 4 is mirrored too and can follow part 3, as the two differ only by half a
    // turn about z and a move.
    EXPECT_THAT(originals, ElementsAre(kNoPart, kNoPart, 0u, kNoPart, 3u, kNoPart));
    // Copies count in full although they hold no vertices: six nodes with one triangle each, and
    // three collision indices for each triangle.
    EXPECT_EQ(model.TriangleCount, 6u);
    EXPECT_EQ(model.CollisionIndices.size(), 18u);
    for (const std::size_t copy : {2, 4}) {
        EXPECT_TRUE(model.Meshes[copy].Vertices.empty());
        // As the only node in its file, the same tree can't be a copy, so its own vertices give
        // the places to expect.
        const ModelData alone = build(std::string(nodes[copy]));
        const ModelMesh& original = model.Meshes[originals[copy]];
        EXPECT_EQ(original.Indices, alone.Meshes[0].Indices);
        for (std::size_t i = 0; i < 3; ++i) {
            XMFLOAT3 place;
            // The original's vertices already include its node's move and scale, so Placement
            // leads from there to the copy and not from the mesh as the file stores it.
            XMStoreFloat3(&place, XMVector3TransformCoord(XMLoadFloat3(&original.Vertices[i].Position),
                                                          XMLoadFloat4x4(&model.Parts[copy].Copy.Placement)));
            EXPECT_LT(Length(place - alone.Meshes[0].Vertices[i].Position), 1e-4f) << copy;
        }
    }
}

TEST(ModelGeometry, CornersMayBeSparse) {
    GltfWriter gltf;
    // Two of the three corners are stored: 2 at (0,1,0) and 1 at (1,0,0). Corner 0 has no entry
    // and must come out as zero.
    const int corners = gltf.SparseCorners(3, {2, 1}, {0, 1, 0, 1, 0, 0});
    const std::string file = gltf.Write(fmt::format(
        R"("meshes":[{{"primitives":[{{"attributes":{{"POSITION":{}}}}}]}}],"nodes":[{{"mesh":0}}])", corners));
    const ModelData model = BuildModel(file);
    const TemporaryFolder folder;
    const std::optional<CharacterMeshParts> character = LoadGltfMeshParts(folder.Write("sheet.glb", file));
    ASSERT_TRUE(model.Meshes.size() == 1 && character);
    for (const std::vector<MeshVertex>& vertices : {model.Meshes[0].Vertices, character->front().Vertices}) {
        ASSERT_EQ(vertices.size(), 3u);
        EXPECT_EQ(vertices[0].Position, XMFLOAT3());
        EXPECT_EQ(vertices[1].Position, (XMFLOAT3{1, 0, 0}));
        EXPECT_EQ(vertices[2].Position, (XMFLOAT3{0, 1, 0}));
    }
}

TEST(ModelGeometry, HoldsFactorsWithinTheirRange) {
    TriangleFile gltf;
    const ModelData model = BuildModel(gltf.Write(fmt::format(
        R"("materials":[{{"pbrMetallicRoughness":{{"baseColorFactor":[3e38,-1,0.5,1],"metallicFactor":1e10,
                                                  "roughnessFactor":-5}},
                          "normalTexture":{{"scale":1e30}},"emissiveFactor":[1e20,0,0],
                          "extensions":{{"KHR_materials_emissive_strength":{{"emissiveStrength":1e30}}}}}}],
           "meshes":[{{"primitives":[{{"attributes":{{"POSITION":{0}}},"material":0}}]}}],"nodes":[{{"mesh":0}}])",
        gltf.Corners)));
    ASSERT_EQ(model.Parts.size(), 1u);
    const MaterialData& material = model.Parts[0].Material;
    // Factors out of range are clamped rather than refused: 3e38 becomes 1 and -1 becomes 0, while
    // 0.5 stays as it is.
    EXPECT_EQ(material.BaseColorFactor, (XMFLOAT4{1, 0, 0.5f, 1}));
    EXPECT_EQ(material.Metallic, 1);
    EXPECT_EQ(material.Roughness, 0);
    EXPECT_EQ(material.EmissiveColor, (XMFLOAT3{1, 0, 0}));
    EXPECT_LT(material.EmissiveStrength, 65504) << "the largest number of a picture's texels";
    EXPECT_LT(material.NormalScale, 100);
}

TEST(ModelGeometry, LeavesNoVertexWithoutANormal) {
    TriangleFile gltf;
    // One normal has no length, one isn't a number and one is twice too long. The triangle lies
    // flat in z, so whatever takes their place must point along z.
    const int none = gltf.Floats("VEC3", {0, 0, 0, std::nanf(""), 0, 0, 0, 0, 2});
    // The second triangle uses vertex 0 twice and has no area, so it has no direction to give, and
    // scaling its zero normal to unit length would divide by zero.
    const int flat = gltf.Indices({0, 1, 2, 0, 0, 1});
    const ModelData model = BuildModel(gltf.Write(fmt::format(
        R"("meshes":[{{"primitives":[{{"attributes":{{"POSITION":{0},"NORMAL":{1}}},"indices":{2}}}]}}],
           "nodes":[{{"mesh":0}},{{"mesh":0,"scale":[1,1,0]}}])",
        gltf.Corners, none, flat)));
    // The second node scales z to 0, which leaves a matrix without an inverse, so its normals
    // can't come from an inverse transpose. Either sign of z is accepted.
    for (const ModelMesh& mesh : model.Meshes)
        for (const MeshVertex& vertex : mesh.Vertices) EXPECT_NEAR(std::fabs(vertex.Normal.z), 1, 1e-6f);
}

/// Files that claim more than they hold.
TEST(GltfFile, TrustsNoNumber) {
    TriangleFile gltf;
    // BuildModel reports a file that doesn't parse, so these must parse and lose only the part
    // that can't be read.
    const auto countOf = [&](std::string_view members) { return BuildModel(gltf.Write(members)).Parts.size(); };
    const std::string use =
        R"("meshes":[{"primitives":[{"attributes":{"POSITION":0},"indices":9}]}],"nodes":[{"mesh":0}])";
    EXPECT_EQ(countOf(use), 0u) << "indices that aren't there";
    // The buffer holds 36 bytes, just three corners of 12; a fourth would need 48. 1e18 corners
    // come to 1.2e19 bytes, more than a signed 64-bit number holds, so a size check that wraps
    // round could let them pass. Two cases claim 4,000,000,000 corners with no buffer view behind
    // them.
    for (const char* accessor : {R"({"bufferView":0,"componentType":5126,"type":"VEC3","count":4})",
                                 R"({"bufferView":0,"componentType":5126,"type":"VEC3","count":1e18})",
                                 R"({"bufferView":0,"componentType":5126,"type":"VEC3","count":3,"byteOffset":1e19})",
                                 R"({"componentType":5126,"type":"VEC3","count":4000000000})",
                                 R"({"componentType":5126,"type":"VEC3","count":4000000000,"sparse":{"count":1,
                                     "indices":{"bufferView":0,"componentType":5121},"values":{"bufferView":0}}})",
                                 R"({"bufferView":7,"componentType":5126,"type":"VEC3","count":3})"}) {
        GltfError error;
        const std::string json = fmt::format(
            R"({{"asset":{{"version":"2.0"}},"buffers":[{{"byteLength":36,"uri":"data:;base64,{}"}}],
                "bufferViews":[{{"buffer":0,"byteLength":36}}],"accessors":[{}],
                "meshes":[{{"primitives":[{{"attributes":{{"POSITION":0}}}}]}}],"nodes":[{{"mesh":0}}]}})",
            std::string(48, 'A'), accessor);
        const auto file = GltfFile::Parse(json, "test.gltf", error);
        ASSERT_TRUE(file) << error.Reason;
        EXPECT_TRUE(BuildModelMeshes(*file).Parts.empty()) << accessor;
    }

    const auto reasonFor = [](std::string_view members) {
        GltfError error;
        EXPECT_FALSE(GltfFile::Parse(fmt::format(R"({{"asset":{{"version":"2.0"}},{}}})", members), "t.gltf", error));
        return error.Reason;
    };
    EXPECT_EQ(reasonFor(R"("nodes":[{"children":[1]},{"children":[0]}])"), "nodes that are their own parents");
    // One child listed twice by the same node counts as having two parents.
    EXPECT_EQ(reasonFor(R"("nodes":[{"children":[1,1]},{}])"), "node 1 has two parents");
    EXPECT_EQ(reasonFor(R"("buffers":[{"uri":"/etc/hostname","byteLength":1}])"), "can't read /etc/hostname");
    // Four letters of base64 decode to 3 bytes.
    EXPECT_EQ(reasonFor(R"("buffers":[{"uri":"data:;base64,AAAA","byteLength":4}])"),
              "buffer 0 has 3 bytes in place of 4");
}

TEST(GltfFile, NamesWhatItLeavesOut) {
    const auto read = [](std::string_view members) {
        GltfError error;
        return GltfFile::Parse(fmt::format(R"({{"asset":{{"version":"2.0"}},{}}})", members), "t.gltf", error).value();
    };
    const GltfFile compressed = read(
        R"("extensionsUsed":["KHR_materials_clearcoat","KHR_draco_mesh_compression"],"accessors":[{"count":3}],
           "meshes":[{"primitives":[{"attributes":{"POSITION":0}}]}])");
    // Clearcoat is in the file's list as well, but it is not among those reported.
    EXPECT_THAT(compressed.UnknownExtensions, ElementsAre("KHR_draco_mesh_compression"));
    const GltfFile painted = read(
        R"("extensionsRequired":["KHR_texture_transform"],"meshes":[{"primitives":[{"attributes":{"COLOR_0":0}}]}],
           "materials":[{"normalTexture":{"extensions":{"KHR_texture_transform":{"scale":[3,3]}}}},
                        {"pbrMetallicRoughness":{"baseColorTexture":{"texCoord":1}}}])");
    // The file requires KHR_texture_transform, yet it isn't reported as unknown: its effect is
    // named among the ignored features instead.
    EXPECT_TRUE(painted.UnknownExtensions.empty());
    // The texts come in alphabetical order and not in the file's, where the colours stand first.
    EXPECT_THAT(painted.Ignored, ElementsAre("further sets of texture coordinates",
                                             "the offset, scale and rotation of textures", "vertex colours"));
    const GltfFile odd = read(
        R"("accessors":[{"componentType":5123,"type":"SCALAR","count":3,"sparse":{"count":3}}],
           "meshes":[{"primitives":[{"indices":0},{"mode":6,"attributes":{}}]}])");
    EXPECT_THAT(odd.Ignored, ElementsAre("triangles in sparse accessors", "triangles in strips and fans"));
}

TEST(GltfFile, TakesAForestButNoFlood) {
    GltfWriter tree; // of 5,000 triangles
    std::vector<std::uint16_t> indices;
    // 7 and 2,600 have no common factor, so the steps reach all the vertices, and the modulo keeps
    // each index in range.
    for (std::uint32_t i = 0; i < 15000; ++i) indices.push_back(static_cast<std::uint16_t>(i * 7 % 2600));
    const int corners = tree.Floats("VEC3", std::vector<float>(3 * 2600)), faces = tree.Indices(indices);
    const auto forestOf = [&](int trees) {
        std::string nodes = R"({"mesh":0})";
        for (int i = 1; i < trees; ++i) nodes += R"(,{"mesh":0})";
        return tree.Write(
            fmt::format(R"("meshes":[{{"primitives":[{{"attributes":{{"POSITION":{}}},"indices":{}}}]}}],"nodes":[{}])",
                        corners, faces, nodes));
    };
    EXPECT_EQ(BuildModel(forestOf(500)).TriangleCount, 2'500'000u);
    GltfError error;
    // 20,000 trees would make 100 million triangles out of one small mesh. Parsing itself must
    // refuse them, before memory is taken for the copies.
    EXPECT_FALSE(GltfFile::Parse(forestOf(20000), "t.glb", error));
    EXPECT_EQ(error.Reason, "too many copies of its meshes");

    std::string parts = R"({"attributes":{"POSITION":0,"NORMAL":0}})"; // that share normals, of which none is stored
    // 2,000 primitives with 50,000 normals each come to 100 million again, from a file that is
    // only text. A shared accessor therefore has to count once for each use.
    for (int i = 1; i < 2000; ++i) parts += R"(,{"attributes":{"NORMAL":0}})";
    EXPECT_FALSE(GltfFile::Parse(
        fmt::format(R"({{"asset":{{"version":"2.0"}},"nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{}]}}],
                        "accessors":[{{"componentType":5126,"type":"VEC3","count":50000,"sparse":{{"count":1}}}}]}})",
                    parts),
        "t.gltf", error));
    EXPECT_EQ(error.Reason, "too many copies of its meshes");
}

TEST(ModelImport, SaysWhichPicturesItMisses) {
    const TemporaryFolder folder;
    TriangleFile gltf;
    const auto model =
        folder.Write("Crane.glb", gltf.Write(fmt::format(
                                      R"("images":[{{"uri":"paint.jpg"}},{{"uri":"../far.png"}},{{"uri":"torn.png"}}],
           "textures":[{{"source":0}},{{"source":1}},{{"source":2}}],
           "materials":[{{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0}},
                                                  "metallicRoughnessTexture":{{"index":0}}}},
                          "normalTexture":{{"index":1}},"emissiveTexture":{{"index":2}}}}],
           "meshes":[{{"primitives":[{{"attributes":{{"POSITION":{}}},"material":0}}]}}],"nodes":[{{"mesh":0}}])",
                                      gltf.Corners)));
    // 4 by 4 pixels of 4 bytes, so 16 bytes to a row.
    const std::vector<std::uint8_t> pixels(64, 200);
    folder.Write("paint.jpg", Platform::EncodeJpeg({4, 4, pixels.data(), 16}, 1).value());
    folder.Write("torn.png", "half a pi");

    const auto import = [&](std::size_t textures) {
        // Both streams are caught, so it doesn't matter which one a message goes to. GoogleTest
        // allows one capture of a stream at a time, so each call has to end its own before the
        // next begins.
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const std::optional<ImportedModel> imported = ImportModel(model);
        EXPECT_EQ(imported ? imported->Textures.size() : 0, textures);
        return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    };
    // paint.jpg serves two slots of the material, and deleting it below takes the count from 3 to
    // 1.
    const std::string log = import(3);
    const std::string name = ToUtf8(model);
    EXPECT_THAT(log, HasSubstr("Could not find image ../far.png of " + name + ": it lies outside"));
    EXPECT_THAT(log, HasSubstr("Could not decode image torn.png in " + name + ": "));
    EXPECT_THAT(log, Not(HasSubstr("meta file"))) << "two uses of one picture";

    std::filesystem::remove(folder / "paint.jpg");
    const std::string later = import(1);
    EXPECT_THAT(later, HasSubstr("Could not find image paint.jpg of " + name + ": missing"));
    EXPECT_THAT(later, Not(HasSubstr("moved")));
}

TEST(GltfFile, StaysWithinItsFolder) {
    const TemporaryFolder folder;
    const auto model = folder / "Models/Crane/Crane.gltf";
    EXPECT_EQ(ResolveGltfUri(model, "Textures/a.png"), folder / "Models/Crane/Textures/a.png");
    // An empty path means refusal. "Textures/../../a.png" starts inside but ends in Models, above
    // the model's folder, and "." names the folder itself rather than a file in it.
    for (const char* uri : {"../a.png", "Textures/../../a.png", "/etc/passwd", "", "."})
        EXPECT_EQ(ResolveGltfUri(model, uri), "") << uri;
    const std::filesystem::path assets = GetDataRoots().Game / "Assets";
    // For a model below the game's Assets that whole folder is the limit: two steps up from
    // Models/Crane still stay inside, while a third leaves it.
    EXPECT_EQ(ResolveGltfUri(assets / "Models/Crane/Crane.gltf", "../../Textures/a.png"), assets / "Textures/a.png");
    EXPECT_EQ(ResolveGltfUri(assets / "Models/Crane/Crane.gltf", "../../../README.md"), "");
}

} // namespace
} // namespace Engine
