/*
 * Gathers the shapes, texture changes and releases of a frame on the CPU and turns them into GPU
 * work in Record. Append and the texture methods only fill queues, apart from creating the
 * resource and its view; Record then copies the pixels, draws the commands in order and hands over
 * the released textures. A texture's id is the GPU handle of its descriptor, so a command's id can
 * be bound directly. Whatever the GPU may still read stays in the record of its frame and layer
 * until Record gets the same pair again, by which time that earlier work must be finished.
 */
#include "Renderer/UIRenderer.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RootSignature.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;

constexpr D3D12_INPUT_ELEMENT_DESC Element(const char* semantic, UINT index, DXGI_FORMAT format, UINT offset) {
    D3D12_INPUT_ELEMENT_DESC element{};
    element.SemanticName = semantic;
    element.SemanticIndex = index;
    element.Format = format;
    element.AlignedByteOffset = offset;
    element.InputSlotClass = D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA;
    return element;
}

// The offsets have to match the fields of UiVertex, whose size is the stride in Record. The last
// element starts at byte 36 and ends at 44.
constexpr D3D12_INPUT_ELEMENT_DESC kLayout[] = {
    Element("POSITION", 0, DXGI_FORMAT_R32G32_FLOAT, 0),  Element("TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 8),
    Element("COLOR", 0, DXGI_FORMAT_R8G8B8A8_UNORM, 16),  Element("TEXCOORD", 1, DXGI_FORMAT_R32G32_FLOAT, 20),
    Element("TEXCOORD", 2, DXGI_FORMAT_R32G32_FLOAT, 28), Element("TEXCOORD", 3, DXGI_FORMAT_R32G32_FLOAT, 36),
};

/// What the shaders read at b0.
struct Constants {
    float ScaleX = 0, ScaleY = 0;
    // Draw overwrites IsCoverage alone, as the 32-bit value at offset 2, so the order of the
    // fields matters. Together they fill the four root constants.
    std::uint32_t IsCoverage = 0, Unused = 0;
};

} // namespace

UIRenderer::UIRenderer(ID3D12Device* device, RHI::DescriptorHeap& heap, DXGI_FORMAT targetFormat)
    : m_Device(device), m_Heap(heap), m_TargetFormat(targetFormat) {
    D3D12_DESCRIPTOR_RANGE range{};
    range.RangeType = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
    range.NumDescriptors = 1;
    // Parameter 0 holds the constants and parameter 1 a table with one texture. Record and Draw
    // use these positions.
    D3D12_ROOT_PARAMETER parameters[] = {RootConstants(0, 4), RootTable(1, &range)};
    parameters[1].ShaderVisibility = D3D12_SHADER_VISIBILITY_PIXEL;
    const D3D12_STATIC_SAMPLER_DESC sampler =
        StaticSampler(0, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP);
    D3D12_ROOT_SIGNATURE_DESC signature{};
    signature.NumParameters = std::size(parameters);
    signature.pParameters = parameters;
    signature.NumStaticSamplers = 1;
    signature.pStaticSamplers = &sampler;
    signature.Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT;
    m_RootSignature =
        CreateRootSignature(device, signature, "UI Root Signature", "UI root signature serialization failed: ");
    // The root signature must exist by now, as the pipeline description refers to it. Running and
    // installing the queue here means the pipeline is there before the first Record.
    PipelineQueue queue(m_Device);
    CreatePipeline(queue);
    queue.Run();
    queue.Install();

    constexpr std::byte kWhite[4] = {std::byte{255}, std::byte{255}, std::byte{255}, std::byte{255}};
    // Commands without a texture are drawn with this one, so shapes and pictures share a single
    // pipeline. Draw depends on its id not being 0.
    m_White = CreateTexture(1, 1, UiTextureFormat::Rgba8, kWhite, "UI White Texture");
    if (m_White == 0) throw std::runtime_error("No room in the UI descriptor heap for the UI's white texture.");
}

void UIRenderer::CreatePipeline(PipelineQueue& queue) {
    GraphicsPipelineDesc desc{"UI PSO",
                              {"UI.hlsl", "VSMain", "vs_5_1", {}},
                              {"UI.hlsl", "PSMain", "ps_5_1", {}},
                              GraphicsPipelineDesc::BaseState(m_RootSignature.Get())};
    desc.State.InputLayout = {kLayout, std::size(kLayout)};
    // Triangles of either winding are drawn. Depth is off too, so the order of the commands alone
    // decides what lies on top.
    desc.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    desc.State.DepthStencilState = {};
    desc.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    desc.State.RTVFormats[0] = m_TargetFormat;
    D3D12_RENDER_TARGET_BLEND_DESC& blend = desc.State.BlendState.RenderTarget[0];
    blend.BlendEnable = TRUE;
    blend.SrcBlend = D3D12_BLEND_SRC_ALPHA;
    // Alpha takes the source in full, or it would be multiplied by itself. Alpha 0.25 over 0.5
    // gives 0.25 + 0.5 * 0.75 = 0.625, while colour is weighted 0.25 to 0.75.
    blend.SrcBlendAlpha = D3D12_BLEND_ONE;
    blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
    blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
    queue.Add(m_Pipeline, desc);
}

// ---- Textures ----

std::uint64_t UIRenderer::CreateTexture(std::uint32_t width, std::uint32_t height, UiTextureFormat format,
                                        std::span<const std::byte> pixels, std::string_view name) {
    if (width == 0 || height == 0) return 0;
    if (m_Heap.IsFull()) {
        Log(LogLevel::Warn, LogCategory::Renderer, "No room for another UI texture (the UI descriptor heap is full)");
        return 0;
    }

    Texture texture;
    texture.Width = width;
    texture.Height = height;
    texture.Format = format;
    // The copy state agrees with Readable being false at first, so the first upload needs no
    // barrier before it.
    texture.Resource = RHI::CreateTexture(m_Device, RHI::DescribeTexture(width, height, texture.NativeFormat()),
                                          D3D12_RESOURCE_STATE_COPY_DEST, std::string(name).c_str());

    const RHI::Descriptor place = m_Heap.Allocate();
    m_Device->CreateShaderResourceView(texture.Resource.Get(), nullptr, place.Cpu);
    texture.View = place.Cpu;

    const std::size_t bytes = std::size_t{width} * height * texture.PixelBytes();
    Upload upload{place.Gpu.ptr, 0, 0, width, height, std::vector<std::byte>(bytes)};
    // With too few pixels the buffer keeps its zeros. A 4 by 2 Rgba8 texture needs 32 bytes, for
    // example. The upload is queued either way, because it clears the texture and leads to its
    // move into the shader state.
    if (pixels.size() >= bytes) std::copy_n(pixels.begin(), bytes, upload.Pixels.begin());
    m_Uploads.push_back(std::move(upload));
    m_Textures[place.Gpu.ptr] = std::move(texture);
    return place.Gpu.ptr;
}

void UIRenderer::UpdateTexture(std::uint64_t id, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                               std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) {
    const auto found = m_Textures.find(id);
    if (found == m_Textures.end() || width == 0 || height == 0) return;
    const Texture& texture = found->second;
    // The sums are made in 64 bits, so a large x can't wrap round and pass as a region inside the
    // texture.
    if (std::uint64_t{x} + width > texture.Width || std::uint64_t{y} + height > texture.Height) return;
    const std::size_t row = std::size_t{width} * texture.PixelBytes();
    // The last row needs no padding after it. Three rows of 8 bytes with a pitch of 16 need 8 + 2
    // * 16 = 40 bytes: 40 gives (40 - 8) / 2 = 16 and passes, 39 gives 15 and is ignored. The
    // first test keeps the subtraction from wrapping, and the height test avoids a division by
    // zero.
    if (pixels.size() < row || (height > 1 && (pixels.size() - row) / (height - 1) < pitch)) return;

    // Rows are packed without the caller's padding, and the copy lets the caller reuse its memory
    // at once.
    Upload upload{id, x, y, width, height, std::vector<std::byte>(row * height)};
    for (std::uint32_t line = 0; line < height; ++line)
        std::memcpy(upload.Pixels.data() + line * row, pixels.data() + line * pitch, row);
    m_Uploads.push_back(std::move(upload));
}

void UIRenderer::ReleaseTexture(std::uint64_t id) {
    // The texture stays usable for commands of the coming picture; Record takes it out after
    // drawing. The white texture is kept, as Draw falls back on it.
    if (id != m_White && m_Textures.contains(id)) m_Released.push_back(id);
}

void UIRenderer::Retire(ComPtr<ID3D12Resource> picture, RHI::Descriptor view) {
    // Readable keeps MoveTextures from putting a barrier on a picture whose state it doesn't
    // manage. The view has to come from m_Heap, since Record returns it there.
    m_Textures[view.Gpu.ptr] = {.Resource = std::move(picture), .View = view.Cpu, .Readable = true};
    m_Released.push_back(view.Gpu.ptr);
}

/// Those that wait for a copy, or those that don't but will.
void UIRenderer::MoveTextures(ID3D12GraphicsCommandList4* list, bool toShaders) {
    std::vector<D3D12_RESOURCE_BARRIER> barriers;
    for (auto& [id, texture] : m_Textures) {
        const auto isUploaded = [&](const Upload& upload) { return upload.Texture == id; };
        // On the way to shaders, all textures that aren't readable move. On the way to copies,
        // only readable ones with a queued upload do; new textures are in the copy state already.
        if (texture.Readable == toShaders || (!toShaders && std::ranges::none_of(m_Uploads, isUploaded))) continue;
        texture.Readable = toShaders;
        constexpr D3D12_RESOURCE_STATES kCopied = D3D12_RESOURCE_STATE_COPY_DEST;
        barriers.push_back(RHI::Transition(texture.Resource.Get(), toShaders ? kCopied : kShaderRead,
                                           toShaders ? kShaderRead : kCopied));
    }
    if (!barriers.empty()) list->ResourceBarrier(static_cast<UINT>(barriers.size()), barriers.data());
}

void UIRenderer::RecordUploads(ID3D12GraphicsCommandList4* list, FrameRecord& frame) {
    if (m_Uploads.empty()) return;
    std::vector<D3D12_PLACED_SUBRESOURCE_FOOTPRINT> places;
    std::uint64_t size = 0;
    for (const Upload& upload : m_Uploads) {
        // The texture is still there: UpdateTexture accepts only known ids, and Record removes
        // released ones after this queue has been emptied.
        const Texture& texture = m_Textures.at(upload.Texture);
        // Direct3D 12 wants rows at multiples of 256 bytes and each placed picture at a multiple
        // of 512. An Rgba8 region 100 wide has 400 bytes per row and gets a pitch of 512; in
        // Coverage8 its 100 bytes get 256.
        const auto pitch = static_cast<UINT>(RHI::AlignUp(std::uint64_t{upload.Width} * texture.PixelBytes(), 256));
        size = RHI::AlignUp(size, 512);
        places.push_back({size, {texture.NativeFormat(), upload.Width, upload.Height, 1, pitch}});
        size += std::uint64_t{pitch} * upload.Height;
    }

    const ComPtr<ID3D12Resource> staging = RHI::CreateUploadBuffer(m_Device, size, "UI Texture Staging");
    std::byte* mapped = nullptr;
    const D3D12_RANGE noRead{};
    D3D_CHECK(staging->Map(0, &noRead, reinterpret_cast<void**>(&mapped)));
    MoveTextures(list, false);
    for (std::size_t i = 0; i < m_Uploads.size(); ++i) {
        const Upload& upload = m_Uploads[i];
        // This is the packed row without the staging pitch. Height isn't 0, as both methods that
        // queue uploads turn such regions away.
        const std::size_t row = upload.Pixels.size() / upload.Height;
        for (std::uint32_t line = 0; line < upload.Height; ++line)
            std::memcpy(mapped + places[i].Offset + std::size_t{line} * places[i].Footprint.RowPitch,
                        upload.Pixels.data() + line * row, row);

        D3D12_TEXTURE_COPY_LOCATION source{}, target{};
        source.pResource = staging.Get();
        source.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
        source.PlacedFootprint = places[i];
        target.pResource = m_Textures.at(upload.Texture).Resource.Get();
        target.Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX;
        target.SubresourceIndex = 0;
        list->CopyTextureRegion(&target, upload.X, upload.Y, 0, &source, nullptr);
    }
    staging->Unmap(0, nullptr);
    // All copies are recorded before the textures move back, so several uploads into one texture
    // share a single pair of barriers.
    MoveTextures(list, true);
    // The list only refers to the staging buffer, which has to outlive the copy on the GPU.
    frame.Retire.push_back(staging);
    m_Uploads.clear();
}

// ---- Drawing ----

void UIRenderer::Append(std::span<const UiVertex> vertices, std::span<const std::uint32_t> indices,
                        std::span<const UiCommand> commands) {
    if (commands.empty()) return;
    // Both counts are taken before the insertion, since they are where the new shapes begin. With
    // 100 vertices present, index 2 becomes 102.
    const auto firstVertex = static_cast<std::uint32_t>(m_Vertices.size());
    const auto firstIndex = static_cast<std::uint32_t>(m_Indices.size());
    m_Vertices.insert(m_Vertices.end(), vertices.begin(), vertices.end());
    for (const std::uint32_t index : indices) m_Indices.push_back(firstVertex + index);
    for (UiCommand command : commands) {
        // A command that reaches past the given indices is dropped and the others stay. With 30
        // indices, one from 24 with 6 passes and one from 27 with 6 doesn't.
        if (std::uint64_t{command.FirstIndex} + command.IndexCount > indices.size()) continue;
        command.FirstIndex += firstIndex;
        m_Commands.push_back(command);
    }
}

void UIRenderer::Record(ID3D12GraphicsCommandList4* list, std::uint32_t frameIndex, UiLayer layer, std::uint32_t width,
                        std::uint32_t height) {
    FrameRecord& frame = m_Frames[frameIndex][static_cast<std::size_t>(layer)];
    // The GPU must be done with this frame's previous turn: its old resources are let go and their
    // descriptors may be given out again.
    frame.Retire.clear();
    for (const D3D12_CPU_DESCRIPTOR_HANDLE view : frame.Views) m_Heap.Free(view);
    frame.Views.clear();
    // Copies come before the draws that sample them, and they are recorded even when there is
    // nothing to draw.
    RecordUploads(list, frame);

    if (!m_Commands.empty() && !m_Vertices.empty() && !m_Indices.empty() && width > 0 && height > 0) {
        const std::uint64_t vertexBytes = m_Vertices.size() * sizeof(UiVertex);
        const std::uint64_t indexBytes = m_Indices.size() * sizeof(std::uint32_t);
        // Sizes are rounded up to a power of two, at least 64 KB, so small changes between frames
        // don't call for new buffers: 100 bytes become 65536, and 70000 become 131072.
        const auto roomy = [](std::uint64_t bytes) { return std::max<std::uint64_t>(std::bit_ceil(bytes), 65536); };
        frame.Vertices.Reserve(m_Device, roomy(vertexBytes), "UI Vertices", frame.Retire);
        frame.Indices.Reserve(m_Device, roomy(indexBytes), "UI Indices", frame.Retire);
        std::memcpy(frame.Vertices.Data(), m_Vertices.data(), vertexBytes);
        std::memcpy(frame.Indices.Data(), m_Indices.data(), indexBytes);

        list->SetGraphicsRootSignature(m_RootSignature.Get());
        list->SetPipelineState(m_Pipeline.Get());
        list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        const D3D12_VERTEX_BUFFER_VIEW vertices{frame.Vertices.Address(), static_cast<UINT>(vertexBytes),
                                                sizeof(UiVertex)};
        const D3D12_INDEX_BUFFER_VIEW indices{frame.Indices.Address(), static_cast<UINT>(indexBytes),
                                              DXGI_FORMAT_R32_UINT};
        list->IASetVertexBuffers(0, 1, &vertices);
        list->IASetIndexBuffer(&indices);
        const D3D12_VIEWPORT viewport{0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1};
        list->RSSetViewports(1, &viewport);
        // Two divided by the size turns pixels into clip space, which is 2 wide and high. The test
        // for an empty target above keeps this from dividing by zero.
        const Constants constants{2 / viewport.Width, 2 / viewport.Height};
        list->SetGraphicsRoot32BitConstants(0, 4, &constants, 0);
        // No texture has the id 0, so the first command that is drawn always binds its own.
        std::uint64_t bound = 0;
        for (const UiCommand& command : m_Commands) Draw(list, command, width, height, bound);
    }
    // The shapes go even if nothing was drawn, so they can't turn up in a later picture or in the
    // next layer.
    m_Vertices.clear();
    m_Indices.clear();
    m_Commands.clear();
    for (const std::uint64_t id : m_Released) {
        // Taking the entry out makes a second release of the same id harmless: it finds nothing
        // and is skipped. Resource and descriptor wait in this frame's record, because the list
        // just recorded may use both.
        auto texture = m_Textures.extract(id);
        if (!texture) continue;
        frame.Retire.push_back(std::move(texture.mapped().Resource));
        frame.Views.push_back(texture.mapped().View);
    }
    m_Released.clear();
}

void UIRenderer::Draw(ID3D12GraphicsCommandList4* list, const UiCommand& command, std::uint32_t width,
                      std::uint32_t height, std::uint64_t& bound) const {
    if (command.IndexCount == 0) return;
    D3D12_RECT scissor{0, 0, static_cast<INT>(width), static_cast<INT>(height)};
    // The rectangle is cut to the target, and the right and bottom edges are kept from falling
    // below the left and top. On a target 800 wide, -20 to 100 becomes 0 to 100, while 900 to 950
    // becomes 800 to 800 and isn't drawn.
    if (command.Left < command.Right && command.Top < command.Bottom) {
        scissor.left = std::clamp<INT>(command.Left, 0, scissor.right);
        scissor.top = std::clamp<INT>(command.Top, 0, scissor.bottom);
        scissor.right = std::clamp<INT>(command.Right, scissor.left, scissor.right);
        scissor.bottom = std::clamp<INT>(command.Bottom, scissor.top, scissor.bottom);
        if (scissor.left == scissor.right || scissor.top == scissor.bottom) return;
    }
    list->RSSetScissorRects(1, &scissor);

    const std::uint64_t texture = command.Texture ? command.Texture : m_White;
    // Neighbouring commands with the same texture skip the binding, as root arguments persist
    // between draws.
    if (texture != bound) {
        // Pictures of other owners, such as camera feeds, are in colour.
        const auto found = m_Textures.find(texture);
        const bool coverage = found != m_Textures.end() && found->second.Format == UiTextureFormat::Coverage8;
        list->SetGraphicsRoot32BitConstant(0, coverage, 2);
        list->SetGraphicsRootDescriptorTable(1, {texture});
        bound = texture;
    }
    // The base vertex is 0 because Append has already shifted the indices.
    list->DrawIndexedInstanced(command.IndexCount, 1, command.FirstIndex, 0, 0);
}

} // namespace Engine
