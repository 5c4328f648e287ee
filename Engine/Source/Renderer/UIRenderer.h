#pragma once

#include "RHI/Resources.h"
#include "RHI/SwapChain.h"
#include "Renderer/UploadBuffer.h"
#include "UI/DrawList.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Engine {

class PipelineQueue;

using UiVertex = UI::DrawVertex;
/// An empty rectangle doesn't cut.
using UiCommand = UI::DrawCommand;

enum class UiTextureFormat : std::uint8_t { Rgba8, Coverage8 };

/// What a frame draws one after the other, each with a call of its own.
enum class UiLayer : std::uint8_t { Game, DebugWindows };

/// Draws flat shapes, text and pictures over the finished frame, and keeps their textures. Main thread only.
class UIRenderer {
public:
    UIRenderer(ID3D12Device* device, RHI::DescriptorHeap& heap, DXGI_FORMAT targetFormat);

    /// The pixels may be missing: the texture is black then. Returns 0 when there is no room for it.
    std::uint64_t CreateTexture(std::uint32_t width, std::uint32_t height, UiTextureFormat format,
                                std::span<const std::byte> pixels, std::string_view name);
    /// A region that doesn't fit and pixels that don't suffice are ignored.
    void UpdateTexture(std::uint64_t texture, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                       std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch);
    void ReleaseTexture(std::uint64_t texture);
    /// Keeps a picture of another owner, and its view, until no frame shows it any more.
    void Retire(ComPtr<ID3D12Resource> picture, RHI::Descriptor view);

    /// Adds shapes to this frame's picture, over those that are there. Command indices count from the given arrays.
    void Append(std::span<const UiVertex> vertices, std::span<const std::uint32_t> indices,
                std::span<const UiCommand> commands);
    bool HasWork() const { return !m_Commands.empty() || !m_Uploads.empty(); }
    /// Uploads what is new and draws what was appended, once. The target is bound; frames in flight take turns.
    void Record(ID3D12GraphicsCommandList4* list, std::uint32_t frame, UiLayer layer, std::uint32_t width,
                std::uint32_t height);

    /// Has the pipeline built again from its shaders.
    void CreatePipeline(PipelineQueue& queue);

private:
    struct Texture {
        ComPtr<ID3D12Resource> Resource;
        D3D12_CPU_DESCRIPTOR_HANDLE View{};
        std::uint32_t Width = 0, Height = 0;
        UiTextureFormat Format = UiTextureFormat::Rgba8;
        bool Readable = false; ///< By shaders, not waiting for a copy.

        std::uint32_t PixelBytes() const { return Format == UiTextureFormat::Rgba8 ? 4 : 1; }
        DXGI_FORMAT NativeFormat() const {
            return Format == UiTextureFormat::Rgba8 ? DXGI_FORMAT_R8G8B8A8_UNORM : DXGI_FORMAT_R8_UNORM;
        }
    };
    struct Upload {
        std::uint64_t Texture = 0;
        std::uint32_t X = 0, Y = 0, Width = 0, Height = 0;
        std::vector<std::byte> Pixels; ///< Row after row.
    };
    /// What the GPU may still read until the frame's turn comes again.
    struct FrameRecord {
        UploadBuffer Vertices, Indices;
        RHI::RetireList Retire;
        std::vector<D3D12_CPU_DESCRIPTOR_HANDLE> Views;
    };

    void RecordUploads(ID3D12GraphicsCommandList4* list, FrameRecord& frame);
    void MoveTextures(ID3D12GraphicsCommandList4* list, bool toShaders);
    void Draw(ID3D12GraphicsCommandList4* list, const UiCommand& command, std::uint32_t width, std::uint32_t height,
              std::uint64_t& bound) const;

    ID3D12Device* m_Device;
    RHI::DescriptorHeap& m_Heap;
    DXGI_FORMAT m_TargetFormat;
    ComPtr<ID3D12RootSignature> m_RootSignature;
    ComPtr<ID3D12PipelineState> m_Pipeline;

    std::unordered_map<std::uint64_t, Texture> m_Textures;
    std::uint64_t m_White = 0;
    std::vector<Upload> m_Uploads;
    std::vector<std::uint64_t> m_Released; ///< Textures that go when the next picture has shown them.
    std::array<std::array<FrameRecord, 2>, RHI::kFramesInFlight> m_Frames; ///< One for each layer.

    std::vector<UiVertex> m_Vertices;
    std::vector<std::uint32_t> m_Indices;
    std::vector<UiCommand> m_Commands;
};

} // namespace Engine
