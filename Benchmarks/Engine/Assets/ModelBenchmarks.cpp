/*
 * Times the import of a glTF model whose cooked form is already in the cache. The model is
 * generated, written to a temporary folder and imported once before the timing starts, so that the
 * timed imports find the result of the first. The workers run throughout, and the folder is
 * removed once they have stopped.
 */
#include "Assets/ModelImport.h"
#include "Core/JobSystem.h"
#include "Core/Logger.h"
#include "Platform/System/Process.h"
#include "Tests/Engine/Assets/GltfFixture.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>
#include <fstream>

namespace {

using namespace Engine;

/// Two sheets of waves with 124,000 triangles each.
std::string MakeModel() {
    // Gives 62,500 corners, which 16-bit indices can still address; a side above 256 would
    // overflow them.
    constexpr std::uint16_t kSide = 250;
    std::vector<float> corners;
    std::vector<std::uint16_t> indices;
    for (std::uint16_t row = 0; row < kSide; ++row)
        for (std::uint16_t column = 0; column < kSide; ++column) {
            const float x = 0.1f * static_cast<float>(column), z = 0.1f * static_cast<float>(row);
            corners.insert(corners.end(), {x, std::sin(x) * std::cos(z), z});
            if (row + 1 == kSide || column + 1 == kSide) continue;
            // Row 1, column 2 gives i = 252 and below = 502, hence the triangles 252, 253, 502 and
            // 253, 503, 502. The unary plus turns the 16-bit values into int, as the braced list
            // needs a single type.
            const auto i = static_cast<std::uint16_t>(row * kSide + column),
                       below = static_cast<std::uint16_t>(i + kSide);
            for (const int index : {+i, i + 1, +below, i + 1, below + 1, +below})
                indices.push_back(static_cast<std::uint16_t>(index));
        }
    GltfWriter gltf;
    const int positions = gltf.Floats("VEC3", corners), faces = gltf.Indices(indices);
    return gltf.Write(fmt::format(R"("meshes":[{{"primitives":[{{"attributes":{{"POSITION":{}}},"indices":{}}}]}}],
                                     "nodes":[{{"mesh":0}},{{"mesh":0}}])",
                                  positions, faces));
}

/// A model that an earlier run has cooked.
void ImportCachedModel(benchmark::State& state) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "tarvek-model-benchmark";
    std::filesystem::create_directories(folder);
    // The stream is a temporary, so the file is flushed and closed before the import reads it.
    std::ofstream(folder / "Waves.glb", std::ios::binary) << MakeModel();
    Logger::Get().SetDefaultLevel(LogLevel::Warn);
    Platform::KeepFreedMemory(); // as in the game
    JobSystem::Start(-1);
    ImportModel(folder / "Waves.glb");
    for (auto _ : state) benchmark::DoNotOptimize(ImportModel(folder / "Waves.glb"));
    JobSystem::Stop();
    std::filesystem::remove_all(folder);
}
BENCHMARK(ImportCachedModel)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
