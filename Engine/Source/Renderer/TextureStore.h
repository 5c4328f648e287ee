#pragma once

#include "Renderer/MemoryBudget.h"

namespace Engine {

/// Brings textures to the GPU and keeps of the streamed ones the levels that the view needs and the memory allows.
class TextureStore {
public:
    TextureStore(RenderContext& context, MemoryBudget& budget, const std::vector<CameraDraw>& draws)
        : m_Context(context), m_MemoryBudget(budget), m_Draws(draws) {}

    /// Uploads at once, or with the next frame when `queued`.
    std::uint32_t Create(const TextureData& data, std::string_view name, bool queued);
    std::uint32_t Create(TextureData&& data, std::string_view name, TextureResidency residency, bool queued);
    /// Enters a picture that a pass draws, for surfaces to show. The format says how they read it.
    std::uint32_t Add(ComPtr<ID3D12Resource> picture, DXGI_FORMAT format, std::string_view name);
    void Release(std::uint32_t texture);

    void UploadQueued(FrameContext& frame);
    /// Loads and drops levels, some each frame.
    void Stream(const SceneView& view, FrameContext& frame);

private:
    TextureEntry CreateResource(const TextureData& data, std::string_view name, std::uint32_t firstLevel,
                                std::uint32_t uploadedLevels, TextureUpload& upload);
    void RecordUpload(ID3D12GraphicsCommandList4* list, ID3D12Resource* texture, const TextureUpload& upload);
    std::uint32_t UploadNew(TextureEntry&& texture, TextureUpload&& upload, bool queued);
    std::uint32_t Enter(TextureEntry&& texture);
    RendererDetail::TextureMipPlan Plan(const TextureData& data) const;
    std::uint32_t FinestLevel() const;
    void NoteItems(const SceneView& view);
    void NoteUse(std::uint32_t texture, float levelOffset, float coverage);
    std::uint64_t ChangeResidentLevels(FrameContext& frame, std::uint32_t texture, std::uint32_t firstLevel);

    RenderContext& m_Context;
    MemoryBudget& m_MemoryBudget;
    const std::vector<CameraDraw>& m_Draws;
};

} // namespace Engine
