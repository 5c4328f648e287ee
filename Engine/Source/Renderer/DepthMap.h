#pragma once

#include "RHI/Resources.h"

#include <cstdint>

namespace Engine {

/// A depth texture that passes draw into and shaders read later, with what the render graph wants to know of it.
struct DepthMap {
    ComPtr<ID3D12Resource> Texture;
    D3D12_RESOURCE_STATES State = D3D12_RESOURCE_STATE_DEPTH_WRITE;
    std::uint64_t Size = 0; ///< Bytes.

    /// Makes the texture anew, cleared to the far side, and writes its views; without a place the second is left
    /// out. The old one must be idle.
    void Create(ID3D12Device* device, std::uint32_t width, std::uint32_t height, const char* name,
                D3D12_CPU_DESCRIPTOR_HANDLE depthView, D3D12_CPU_DESCRIPTOR_HANDLE shaderView);
};

} // namespace Engine
