/*
 * Gives the fuzzer's bytes to one of seven readers, chosen by the first byte, and takes what a
 * reader accepts further: writes it back, bakes it, samples it or decodes it. Refused input is a
 * normal outcome; what counts is that result and error text agree and that accepted data keeps its
 * promises. A broken promise goes through Require to abort, which libFuzzer reports as a crash
 * together with the input. Memory errors and undefined behaviour on the way are left to the
 * sanitizers.
 */
#include "Assets/DdsFile.h"
#include "Assets/GltfFile.h"
#include "Assets/MeshLods.h"
#include "Assets/ModelFile.h"
#include "Assets/ModelGeometry.h"
#include "Assets/TextureLevels.h"
#include "Characters/BakedCharacter.h"
#include "Characters/SkinWeights.h"
#include "Core/AssetDatabase.h"
#include "Core/ContentHash.h"
#include "Core/GpuClasses.h"
#include "Core/Json.h"
#include "Core/Pak.h"
#include "Physics/TriangleMesh.h"
#include "Platform/Pictures/Picture.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include <unistd.h>

// Feeds the readers of outside files with whatever the fuzzer thinks up. It isn't part of the normal build:
//
//     S=Engine/Source; clang++ -std=c++20 -O1 -g -march=x86-64-v3 -ffp-contract=off -DFMT_SHARED \
//         -fsanitize=fuzzer,address,undefined -I. -I$S -I/usr/include/SDL2 Tests/Engine/Fuzz/ReadersFuzzer.cpp \
//         $S/Core/*.cpp $S/Physics/{TriangleMesh,AabbTree}.cpp $S/Gameplay/Skeleton.cpp $S/View/TextureData.cpp \
//         $S/Renderer/TextureMips.cpp $S/Assets/{Gltf,Mesh,ModelF,ModelG,Dds,Block,Texture,CharacterM}*.cpp \
//         $S/Characters/*.cpp Platform/{System,Window,Pictures}/*.cpp \
//         -lfmt -lSDL2 -lX11 -lwayland-client -lpng -ljpeg -lgif -ltiff -lavcodec -lavutil -lswscale -lz \
//         -o /tmp/ReadersFuzzer
//     cp -r Tests/Engine/Fuzz/Cases /tmp/Corpus; /tmp/ReadersFuzzer -max_total_time=300 /tmp/Corpus

using namespace Engine;

namespace {

// Unlike assert, this still works when NDEBUG is defined.
void Require(bool holds) {
    if (!holds) std::abort();
}

void ReadJson(std::string_view text) {
    std::string error;
    const std::optional<JsonValue> value = JsonValue::Parse(text, &error);
    // The error text must be empty exactly when there is a value.
    Require(value.has_value() == error.empty());
    if (!value) return;

    // What was written reads back, and is written the same again.
    const std::string written = value->Dump();
    const std::optional<JsonValue> again = JsonValue::Parse(written, &error);
    // Compares two written texts, not the input, whose spacing and number formats may differ from
    // what Dump writes.
    Require(again && again->Dump() == written);

    if (const std::optional<AssetMeta> meta = MetaFromJson(*value, error))
        Require(MetaFromJson(MetaToJson(*meta), error)->Id == meta->Id);
    // The results of these two don't matter here; they are called to see whether odd rows or
    // versions upset them.
    ParseGpuClassRows(*value, &error);
    CheckJsonVersion(*value, "file", 3, &error);
}

// Takes a copy of its own, because the hash in the header is overwritten before the file is
// written.
void ReadPak(std::string bytes) {
    // The process id keeps parallel fuzzers out of each other's file, and /dev/shm keeps it in
    // memory.
    static const std::string kPath = "/dev/shm/fuzz-" + std::to_string(getpid()) + ".pak";
    // The fuzzer can't guess a hash: give the index the one it should have.
    if (bytes.size() >= 48) {
        std::uint64_t offset, size;
        std::memcpy(&offset, &bytes[16], 8);
        std::memcpy(&size, &bytes[24], 8);
        // The offset is checked first so that the subtraction can't wrap, while offset + size
        // could. With 100 bytes and an offset of 60, sizes up to 40 pass.
        if (offset <= bytes.size() && size <= bytes.size() - offset) {
            const std::uint64_t hash = ContentHash(bytes.data() + offset, size);
            std::memcpy(&bytes[40], &hash, 8);
        }
    }
    // The temporary stream closes at the end of the statement, so the file is complete when Open
    // reads it.
    std::ofstream(kPath, std::ios::binary) << bytes;

    PakReader pak;
    std::string error;
    Require(pak.Open(kPath, &error) == error.empty());
    for (const PakEntry& entry : pak.Entries()) {
        const std::optional<std::string> data = pak.Read(entry);
        // An entry may fail to read, but one that reads must have the size the index gives.
        Require(!data || data->size() == entry.Size);
        Require(pak.Find(PakNormaliseName(entry.Name)) != nullptr);
    }
}

bool IsFinite(const DirectX::XMFLOAT3& v) {
    // One infinity or NaN spoils the sum, and opposite infinities give NaN. Finite parts whose sum
    // leaves the range of float are refused too.
    return std::isfinite(v.x + v.y + v.z);
}

void ReadGltf(std::string bytes) {
    GltfError error;
    const std::optional<GltfFile> file = GltfFile::Parse(std::move(bytes), "/dev/shm/None/Model.gltf", error);
    Require(file.has_value() == error.Reason.empty());
    if (!file) return;
    ModelData model = BuildModelMeshes(*file);
    MakeTriangleMesh(model.CollisionVertices, model.CollisionIndices);
    // Done before the model is written, so that whatever it changes in the model goes through the
    // round trip too.
    for (std::size_t i = 0; i < model.Meshes.size(); ++i) BuildMeshLods(model, i);
    const std::string written = WriteModelFile(model);
    const std::optional<ModelData> again = ReadModelFile(written);
    // Compares bytes, because a NaN in the model would differ from itself.
    Require(again && WriteModelFile(*again) == written);
}

void ReadCharacter(std::string_view text) {
    const std::optional<JsonValue> root = JsonValue::Parse(text);
    const std::optional<CharacterFile> file = root ? ReadCharacterFile(*root) : std::nullopt;
    if (!file) return;
    const BakedCharacter character = BakeCharacter(*file);
    Require(IsFinite(character.BoundsMin) && IsFinite(character.BoundsMax));
    SkeletonPose pose;
    // Gives the pose its joints before the first clip; all clips then sample into the same pose.
    character.Skeleton.BindPose(pose);
    for (const AnimationClip& clip : character.Clips) {
        clip.Sample(clip.Length / 2, pose);
        for (const JointPose& joint : pose) Require(IsFinite(joint.Position));
    }
}

void ReadWeights(std::string_view bytes) {
    static const std::string kPath = "/dev/shm/fuzz-" + std::to_string(getpid()) + ".chwt";
    std::ofstream(kPath, std::ios::binary) << bytes;
    std::string error;
    const std::optional<SkinWeights> weights = ReadSkinWeightsFile(kPath, &error);
    Require(weights.has_value() == error.empty());
    if (!weights) return;
    Skeleton skeleton;
    // A chain of three, the last without a name. The file may name other joints, yet each vertex
    // must end up with indices below 3 and weights that add up to 1.
    skeleton.Joints = {{"a"}, {"b", 0}, {"", 1}};
    for (const VertexWeights& vertex : BindSkinWeights(*weights, skeleton)) {
        float sum = 0;
        for (std::size_t i = 0; i < 4; ++i) {
            Require(vertex.Joints[i] < skeleton.Joints.size());
            sum += vertex.Weights[i];
        }
        Require(std::fabs(sum - 1) < 1e-3f);
    }
}

void ReadTexture(std::string_view bytes) {
    std::string error;
    const std::optional<TextureData> texture = ReadDds(bytes, &error);
    Require(texture.has_value() == error.empty());
    if (!texture || !texture->IsValid()) return; // the renderer refuses sides that blocks don't fill
    // Four bytes a pixel; starting with size_t keeps the product from being worked out in 32 bits.
    for (const TextureLevel& level : texture->Levels)
        Require(DecodeTextureLevel(texture->Kind, level).size() == std::size_t{4} * level.Width * level.Height);
}

void ReadPicture(std::string_view bytes) {
    std::string error;
    const std::optional<Platform::Picture> picture = Platform::DecodePicture(bytes, &error);
    Require(picture.has_value() == error.empty());
    if (picture) Require(picture->Pixels.size() == std::size_t{4} * picture->Width * picture->Height);
}

} // namespace

// The first byte chooses the reader.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    // There is no first byte to choose by, and size - 1 would wrap.
    if (size == 0) return 0;
    const std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0]) {
    case 'j':
        ReadJson(rest);
        break;
    case 'p':
        // The reader needs bytes it may change or keep, and libFuzzer forbids changing its own.
        ReadPak(std::string(rest));
        break;
    case 'g':
        ReadGltf(std::string(rest));
        break;
    case 'c':
        ReadCharacter(rest);
        break;
    case 'w':
        ReadWeights(rest);
        break;
    case 'd':
        ReadTexture(rest);
        break;
    case 'i':
        ReadPicture(rest);
        break;
    }
    return 0;
}
