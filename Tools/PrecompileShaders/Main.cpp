#include "Core/Paths.h"
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "Platform/Window/Window.h"
#include "RHI/ShaderCompiler.h"
#include "Renderer/Renderer.h"

#include <fmt/format.h>

#include <cstdio>
#include <string_view>

// Makes the shaders of a packaged build, so that players need no compiler:
//
//     PrecompileShaders Shaders/Precompiled
//
// Starts the renderer once for every kind of hardware and keeps the shaders that it asks for. They run on every
// processor that the game does; with --this-machine they are the quickest for the one at hand, as its own build uses
// them.
int main(int argc, char** argv) {
    using namespace Engine;
    const bool onlyForThisMachine = argc == 3 && std::string_view(argv[2]) == "--this-machine";
    if (argc != 2 && !onlyForThisMachine) {
        fmt::print(stderr, "Usage: PrecompileShaders <folder> [--this-machine]\n");
        return 2;
    }
    try {
        SetEngineFolder("Engine");
        RHI::ExportShaders(argv[1], onlyForThisMachine);
        const auto window = Platform::Window::Create({"Shaders", 64, 64, {}});
        const auto start = [&](bool noRayTracing) {
            RendererDesc desc;
            desc.Window = window.get();
            desc.Width = desc.Height = 64;
            desc.Unattended = true;
            desc.NoRayTracing = noRayTracing;
            Renderer renderer(desc);
        };
        start(false);
        start(true);
        SoftwareDevice::GetSettings().Adapters[0].RaytracingTier = D3D12_RAYTRACING_TIER_NOT_SUPPORTED;
        start(false);
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
