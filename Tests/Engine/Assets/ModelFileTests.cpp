/*
 * Writes a small model to bytes, reads it back and checks that stored fields survive while damaged
 * bytes are refused. MakeModel fills one part, one mesh with one level of detail and a collision
 * triangle; the tests start from its bytes or alter the model before writing it.
 */
#include "Assets/ModelFile.h"

#include <gtest/gtest.h>

#include <cstring>

namespace Engine {
namespace {

ModelData MakeModel() {
    ModelData model;
    ModelPart& part = model.Parts.emplace_back();
    // These two are the renderer's numbers, which the file doesn't keep: reading gives 0 and
    // 0xFFFFFFFF in their place.
    part.Mesh = 7;
    part.MaterialIndex = 8;
    part.BaseColor = {0.1f, 0.2f, 0.3f, 0.4f};
    part.Texture = 2;
    part.DoubleSided = part.HasMaterial = true;
    part.Material.NormalTexture = 3;
    ModelMesh& mesh = model.Meshes.emplace_back();
    mesh.Name = "T\u00fcr \u2014 \U0001F6AA";
    mesh.Vertices.resize(3);
    mesh.Vertices[1].Position = {1, 2, 3};
    mesh.Indices = {0, 1, 2};
    // The level has a single vertex of its own, so 0 is its only valid index.
    mesh.Lods.push_back({{mesh.Vertices[1]}, {0, 0, 0}, 0.25f});
    model.BoundsMax = {1, 2, 3};
    model.TriangleCount = 1;
    model.CollisionVertices = {{4, 5, 6}};
    model.CollisionIndices = {0, 0, 0};
    return model;
}

TEST(ModelFile, BringsEverythingBackButWhatTheRendererGave) {
    const std::string bytes = WriteModelFile(MakeModel());
    EXPECT_EQ(bytes.substr(0, 12), std::string("MRVM\2\0\0\0\1\0\0\0", 12));
    const auto model = ReadModelFile(bytes);
    ASSERT_TRUE(model);
    // Writing the result again must give the same bytes, which also covers written fields without
    // a check of their own below.
    EXPECT_EQ(WriteModelFile(*model), bytes);
    EXPECT_EQ(model->Parts[0].Mesh, 0u);
    EXPECT_EQ(model->Parts[0].MaterialIndex, 0xFFFFFFFF);
    EXPECT_EQ(model->Parts[0].Material.NormalTexture, 3u);
    EXPECT_EQ(model->Meshes[0].Name, MakeModel().Meshes[0].Name);
    EXPECT_EQ(model->Meshes[0].Vertices[1].Position, (DirectX::XMFLOAT3{1, 2, 3}));
    EXPECT_EQ(model->Meshes[0].Lods[0].Error, 0.25f);

    EXPECT_EQ(WriteModelFile({}).size(), 12u + 28 + 4 + 4);
    EXPECT_TRUE(ReadModelFile(WriteModelFile({})));
}

TEST(ModelFile, RefusesWhatIsDamaged) {
    const std::string whole = WriteModelFile(MakeModel());
    for (std::size_t size = 0; size < whole.size(); ++size) EXPECT_FALSE(ReadModelFile(whole.substr(0, size))) << size;
    EXPECT_FALSE(ReadModelFile(whole + '\0'));
    const auto withWord = [&](std::size_t offset, std::uint32_t word) {
        std::string changed = whole;
        std::memcpy(changed.data() + offset, &word, sizeof word);
        return ReadModelFile(changed).has_value();
    };
    EXPECT_TRUE(withWord(4, 2));
    EXPECT_FALSE(withWord(4, 1));
    EXPECT_FALSE(withWord(4, 3));
    EXPECT_FALSE(withWord(8, 1'000'001));
    // Backwards from the end lie three indices, their count, one vertex of three floats and the
    // vertex count: eight words, or 32 bytes.
    const std::size_t lastIndex = whole.size() - 4, collisionVertices = whole.size() - 4 * (3 + 1 + 3 + 1);
    EXPECT_FALSE(withWord(lastIndex, 1)) << "a corner beyond the vertices";
    EXPECT_FALSE(withWord(collisionVertices, 0xFFFFFFFF));

    ModelData model = MakeModel();
    model.Meshes[0].Lods[0].Indices[0] = 1;
    EXPECT_FALSE(ReadModelFile(WriteModelFile(model)));
    // A fresh model, so that the 65 levels are the only thing wrong with it.
    model = MakeModel();
    model.Meshes[0].Lods.resize(65);
    EXPECT_FALSE(ReadModelFile(WriteModelFile(model)));
}

} // namespace
} // namespace Engine
