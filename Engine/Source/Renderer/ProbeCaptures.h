#pragma once

#include "RHI/SwapChain.h"
#include "Renderer/Culling.h"
#include "Renderer/SunShadows.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// A scene item as probes draw it.
struct ProbeItem {
    std::uint32_t Item = 0, Mesh = 0;
    bool DoubleSided = false, AlphaTested = false;
    bool CastsShadows = false, Visible = false;
    float MaximumDistance = 0; ///< 0: seen from anywhere.
    RendererDetail::Bounds Box;
};
using ProbeItems = std::vector<ProbeItem>;

/// The sun's shadows around some probes, drawn for their captures alone.
struct ProbeShadow {
    static constexpr std::uint32_t kResolution = 1024;

    bool Valid = false; ///< False without sunlight.
    ShadowCascade Cascade;
    ProbeItems Casters;
};

/// Memory of each frame in flight that the processor fills and the GPU reads; always mapped.
struct MappedBuffers {
    std::array<ComPtr<ID3D12Resource>, RHI::kFramesInFlight> Buffers;
    std::array<std::byte*, RHI::kFramesInFlight> Data{};

    void Create(ID3D12Device* device, std::uint64_t bytes, const char* name);
    D3D12_GPU_VIRTUAL_ADDRESS Address(std::uint32_t frame) const { return Buffers[frame]->GetGPUVirtualAddress(); }
};

/// What captures cost, for the log and for their budget. A burst is a run of frames with captures.
struct CaptureStatistics {
    std::array<std::uint32_t, RHI::kFramesInFlight> Recorded{}; ///< Captures of the frames in flight.
    float Milliseconds = 0;                                     ///< Of the burst.
    float LongestFrame = 0;
    std::uint32_t Captures = 0, Frames = 0;

    void Add(float milliseconds, std::uint32_t captures);
    void Reset() { Milliseconds = LongestFrame = 0, Captures = Frames = 0; } ///< For the next burst.
};

} // namespace Engine
