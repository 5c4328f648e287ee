#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Brings meshes to the GPU, poses the skinned ones and frees them when no frame needs them any more.
class MeshStore {
public:
    explicit MeshStore(RenderContext& context) : m_Context(context) {}

    void CreatePipeline(PipelineQueue& queue);
    void CreateBuiltin();
    /// Uploads at once, or with the next frame when `queued`.
    MeshHandle Create(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                      std::span<const MeshSkin> skin, std::string_view name, bool queued);
    void SetLods(MeshHandle mesh, std::span<const MeshLevel> levels);
    void Skin(MeshHandle mesh, std::span<const DirectX::XMFLOAT4X4> joints);
    void Release(MeshHandle mesh);

    void CollectRetired();
    void UploadQueued(FrameContext& frame);
    void RecordSkinning(FrameContext& frame);

private:
    MeshUpload CreateBuffers(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                             std::span<const MeshSkin> skin, std::string_view name);
    void RecordUpload(ID3D12GraphicsCommandList4* list, MeshEntry& mesh, ID3D12Resource* staging,
                      ComPtr<ID3D12Resource>& scratch);
    void RefitSkinned();

    RenderContext& m_Context;
    std::vector<SkinnedDraw> m_SkinnedDraws;
    std::vector<DirectX::XMFLOAT4X4> m_SkinPalette;
    ComPtr<ID3D12RootSignature> m_RootSignature;
    ComPtr<ID3D12PipelineState> m_Pipeline;
};

} // namespace Engine
