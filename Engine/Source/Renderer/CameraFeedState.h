#pragma once

#include "Renderer/CameraFeeds.h"
#include "Renderer/DepthMap.h"
#include "Renderer/ProbeCaptures.h"

#include <array>
#include <string>
#include <vector>

namespace Engine {

/// The cameras beside the main one: small pictures of the scene in textures of their own.
struct CameraFeedState {
    struct Feed {
        bool Alive = false;
        std::string Name;
        ComPtr<ID3D12Resource> Texture;
        RHI::Descriptor Image; ///< For the UI; kept when the texture is made anew.
        CameraFeedTimer Timer;
        double LastRender = 0;
        float LastRate = 0;
        bool Blank = true;    ///< It shows no picture of the scene.
        bool Painted = false; ///< Its texture holds something, if only the blank picture.
    };
    /// A feed that this frame draws.
    struct Draw {
        std::uint32_t Feed = 0, Entry = 0; ///< Entry: in the scene view's list.
        DirectX::XMFLOAT4X4 ViewProjection;
        ProbeItems Items;
        D3D12_CPU_DESCRIPTOR_HANDLE Lens{};
    };

    std::array<Feed, kMaxCameraFeeds> Feeds;
    std::vector<Draw> Draws;
    std::vector<std::uint32_t> Blanks; ///< Feeds that lose their picture in this frame.
    double Clock = 0;                  ///< Seconds.
    std::uint64_t Rendered = 0;        ///< Pictures since the start.

    ComPtr<ID3D12PipelineState> Resolve;
    RHI::DescriptorHeap Staging, Rtv, Dsv; ///< Staging: two pictures to read, the same to write, then the feeds.
    MappedBuffers Constants;
    std::array<ComPtr<ID3D12Resource>, 2> Hdr; ///< The second takes what a lens makes of the first.
    DepthMap Depth, ShadowMap;
    std::uint32_t ShadowSlot = 0; ///< In the bindless table.
    ProbeShadow Shadow;
    std::uint32_t Width = 0, Height = 0; ///< Of all pictures.
};

} // namespace Engine
