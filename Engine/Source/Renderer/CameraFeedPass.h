#pragma once

#include "Renderer/CameraFeeds.h"
#include "Renderer/DepthMap.h"
#include "Renderer/LensPass.h"
#include "Renderer/ProbeCaptures.h"
#include "Renderer/ReflectionProbes.h"
#include "Renderer/RenderContext.h"
#include "Renderer/TextureStore.h"

#include <array>
#include <string>
#include <vector>

namespace Engine {

/// The cameras beside the main one: small pictures of the scene in textures of their own.
struct CameraFeedState {
    struct Feed {
        bool Alive = false;
        std::string Name;
        RenderSize Wanted; ///< Nothing: as the settings say.
        RenderSize Size;   ///< Of its texture.
        ComPtr<ID3D12Resource> Texture;
        std::uint32_t SceneTexture = kNoTexture; ///< Its place among the textures of the scene.
        RHI::Descriptor Image; ///< For the UI; the same when the texture is made anew. None while there is no room.
        CameraFeedTimer Timer;
        double LastRender = 0;
        float LastRate = 0;
        bool Blank = true; ///< It shows no picture of the scene.
    };
    /// A feed that this frame draws.
    struct Draw {
        std::uint32_t Feed = 0, Entry = 0; ///< Entry: in the scene view's list.
        DirectX::XMFLOAT4X4 ViewProjection;
        ProbeItems Items;
        D3D12_CPU_DESCRIPTOR_HANDLE Lens{};
        float Exposure = 1;
        bool FollowsMain = false; ///< Its exposure is a factor on the main picture's.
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
    ProbeShadow Shadow{.Resolution = 2048};
    RenderSize Targets;               ///< As large as the largest picture so far.
    std::uint32_t SettingsHeight = 0; ///< Of the pictures that follow the settings.
};

/// Draws the pictures of other cameras, each at a rate of its own.
class CameraFeedPass {
public:
    CameraFeedPass(RenderContext& context, TextureStore& textures, const ProbeCaptures& captures,
                   const IrradianceProbes& irradiance, const ReflectionProbes& reflections, LensPass& lens)
        : m_Context(context),
          m_Textures(textures),
          m_ProbeCaptures(captures),
          m_Irradiance(irradiance),
          m_Reflections(reflections),
          m_LensPass(lens) {
        m_Feeds.ShadowSlot = context.Bindless.AllocateRange(1);
    }

    std::int32_t Create(std::string_view name, RenderSize size);
    /// Gives back its picture, which the UI may still be about to show.
    CameraFeedState::Feed Release(std::int32_t feed);
    CameraFeedPicture GetPicture(std::int32_t feed) const;

    void CreatePipelines(PipelineQueue& queue);
    void Prepare(const SceneView& view, FrameContext& frame, const RendererDetail::FrameConstants& constants);
    void AddPasses(FrameContext& frame, const SceneView& view);

private:
    void CreateShared();
    void EnsureTargets(RenderSize size);
    /// False, with all as it was, when there is no memory for it.
    bool CreateTexture(std::uint32_t index);
    void FillBlank(ID3D12Resource* texture);
    void ShowInUi(CameraFeedState::Feed& feed);
    void WriteConstants(const SceneView& view, FrameContext& frame, const RendererDetail::FrameConstants& constants,
                        std::uint32_t index);
    void Record(ID3D12GraphicsCommandList4* list, FrameContext& frame, const SceneView& view, std::uint32_t index);
    void Resolve(ID3D12GraphicsCommandList4* list, FrameContext& frame, std::uint32_t feed,
                 D3D12_CPU_DESCRIPTOR_HANDLE picture, float exposure, std::uint32_t mode);

    RenderContext& m_Context;
    TextureStore& m_Textures;
    const ProbeCaptures& m_ProbeCaptures;
    const IrradianceProbes& m_Irradiance;
    const ReflectionProbes& m_Reflections; ///< Whose pipelines draw the feeds as well.
    LensPass& m_LensPass;
    CameraFeedState m_Feeds;
};

} // namespace Engine
