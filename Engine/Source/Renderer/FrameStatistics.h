#pragma once

#include <cstdint>

namespace Engine {

/// Counters of the last frame.
struct FrameStatistics {
    std::uint32_t DrawItems = 0, DrawCalls = 0;
    std::uint32_t Drawn = 0, Culled = 0, Occluded = 0;
    std::uint32_t LowerLod = 0, Fading = 0;
    std::uint64_t Triangles = 0;
    std::uint32_t TlasInstances = 0;
    bool TlasUpdated = false; ///< Refitted, not rebuilt.
    std::uint32_t Lights = 0, LightsUsed = 0;
    std::uint32_t Particles = 0, ParticlesDrawn = 0;
    std::uint32_t DecalsDrawn = 0;
    std::uint32_t RayTracedItems = 0;
    std::uint32_t CausticPhotons = 0; ///< That came through glass into the picture.
    std::uint32_t RenderWidth = 0, RenderHeight = 0, RenderPercent = 100;
    std::uint32_t SkinnedMeshes = 0;
    std::uint64_t SkinnedVertices = 0;
    std::uint32_t SunCascades = 0, SunCasters = 0;
    std::uint32_t LocalLightsShown = 0, LocalFacesShown = 0, LocalTileDraws = 0, LocalFacesDeferred = 0,
                  LocalCasters = 0;
    std::uint32_t FeedsRequested = 0, FeedsRendered = 0, FeedsLive = 0;
    std::uint64_t FeedsRenderedSinceStart = 0;
    std::uint32_t LensUploads = 0, LensDrops = 0, LensSplats = 0;
    float GpuMilliseconds = 0;
    // Dynamic resolution, shown beside the render scale.
    bool DynamicResolution = false;
    std::uint32_t DynamicMinPercent = 50, DynamicMaxPercent = 100;
    float GpuP90Milliseconds = 0, GpuTargetMilliseconds = 0;
};

/// Where the video memory goes, in bytes, and what texture streaming did about it.
struct MemoryStatistics {
    std::uint64_t Textures = 0, TexturesFull = 0, Meshes = 0, AccelerationStructures = 0, Targets = 0, Probes = 0,
                  Other = 0;
    std::uint64_t TexturePool = 0;
    std::uint32_t StreamedTextures = 0, ReducedTextures = 0, TexturesBelowFull = 0, PendingTextures = 0;
    std::uint64_t Evictions = 0, Loads = 0;
    std::uint64_t LoadedBytes = 0;
    float StreamingMilliseconds = 0; ///< Of processor time, in the last frame.
    double StreamingMillisecondsSum = 0;
    std::uint64_t StreamingFrames = 0; ///< That the sum covers.
    float LongestStreamingMilliseconds = 0;
    float RenderScaleCap = 1; ///< Below 1 the memory budget holds the render scale down.
};

} // namespace Engine
