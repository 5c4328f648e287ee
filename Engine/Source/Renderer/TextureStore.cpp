/*
 * Turns texture data into GPU textures, each with a bindless slot and an index that callers keep.
 * Create builds the resource and its staging buffer, and UploadNew either runs the copy at once or
 * queues it. UploadQueued later records the queued copies, including those for streamed textures
 * that change their levels, into the frame's command list. Enter and Release manage the indices
 * and the byte total. What the GPU may still read goes to a frame's retire lists instead of being
 * freed on the spot.
 */
#include "Renderer/TextureStore.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "RHI/Resources.h"

#include <algorithm>
#include <cstring>

namespace Engine {

namespace {

// Textures rest in this state between copies, and the barriers below name it as their before or
// after state, so a texture left in another one would break them.
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

// The sRGB formats make the sampler convert to linear light. Bc4 and Bc5 have no such variant, so
// the flag has no effect on them.
DXGI_FORMAT FormatOf(const TextureData& data) {
    switch (data.Kind) {
    case TextureKind::Rgba8:
        return data.Srgb ? DXGI_FORMAT_R8G8B8A8_UNORM_SRGB : DXGI_FORMAT_R8G8B8A8_UNORM;
    case TextureKind::Bc1:
        return data.Srgb ? DXGI_FORMAT_BC1_UNORM_SRGB : DXGI_FORMAT_BC1_UNORM;
    case TextureKind::Bc3:
        return data.Srgb ? DXGI_FORMAT_BC3_UNORM_SRGB : DXGI_FORMAT_BC3_UNORM;
    case TextureKind::Bc4:
        return DXGI_FORMAT_BC4_UNORM;
    case TextureKind::Bc5:
        return DXGI_FORMAT_BC5_UNORM;
    case TextureKind::Bc7:
        return data.Srgb ? DXGI_FORMAT_BC7_UNORM_SRGB : DXGI_FORMAT_BC7_UNORM;
    }
    return DXGI_FORMAT_UNKNOWN;
}

// The chosen level becomes level 0 of the new resource: a 1024 x 1024 texture with 11 levels,
// described from level 2, is 256 x 256 with 9 levels.
D3D12_RESOURCE_DESC Describe(const TextureData& data, std::uint32_t firstLevel) {
    return RHI::DescribeTexture(data.Levels[firstLevel].Width, data.Levels[firstLevel].Height, FormatOf(data),
                                D3D12_RESOURCE_FLAG_NONE, static_cast<std::uint32_t>(data.Levels.size() - firstLevel));
}

bool CheckTexture(const TextureData& data, std::string_view name) {
    if (data.IsValid()) return true;
    // Invalid data may have no level at all, so the size is read only where there is one.
    const std::uint32_t width = data.Levels.empty() ? 0 : data.Levels[0].Width;
    const std::uint32_t height = data.Levels.empty() ? 0 : data.Levels[0].Height;
    Log(LogLevel::Error, LogCategory::Renderer, "Texture {}: invalid {} data ({}x{}, {} levels)", name,
        TextureKindName(data.Kind), width, height, data.Levels.size());
    return false;
}

// The index counts from the resource's own top level, not from level 0 of the data.
D3D12_TEXTURE_COPY_LOCATION Subresource(ID3D12Resource* texture, UINT index) {
    D3D12_TEXTURE_COPY_LOCATION location{};
    location.pResource = texture;
    location.Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX;
    location.SubresourceIndex = index;
    return location;
}

} // namespace

// Uploads the whole chain and keeps no copy of the data in the entry, so streaming passes such a
// texture over.
std::uint32_t TextureStore::Create(const TextureData& data, std::string_view name, bool queued) {
    if (!CheckTexture(data, name)) return kNoTexture;
    TextureUpload upload;
    TextureEntry texture = CreateResource(data, name, 0, static_cast<std::uint32_t>(data.Levels.size()), upload);
    return UploadNew(std::move(texture), std::move(upload), queued);
}

// A streamed texture takes the data over, because ChangeResidentLevels reads finer levels from it
// again later. On the other route the data is only read, and isn't kept.
std::uint32_t TextureStore::Create(TextureData&& data, std::string_view name, TextureResidency residency, bool queued) {
    if (!CheckTexture(data, name)) return kNoTexture;
    const RendererDetail::TextureMipPlan plan = Plan(data);
    // With a tail of 0 there is no level to drop, so streaming would gain nothing.
    if (residency == TextureResidency::Resident || !m_Context.Settings.Textures.Streaming || plan.Tail == 0)
        return Create(data, name, queued);

    // As much as the quality asks for, or only the small levels when memory is short.
    std::uint32_t first = plan.StartAt(FinestLevel());
    // Leaves 5 percent of the budget free: with a budget of 1000 and 700 in use, a texture of 300
    // exceeds 950 and starts at its tail. Without a known budget the finer start stands.
    if (m_Context.Budget.Textures &&
        *m_Context.Budget.Textures * 95 / 100 < plan.BytesFrom(first) + m_Context.Textures.Bytes)
        first = plan.Tail;

    TextureUpload upload;
    TextureEntry texture =
        CreateResource(data, name, first, static_cast<std::uint32_t>(data.Levels.size()) - first, upload);
    texture.Plan = plan;
    texture.Plan.Current = first;
    // Comes after CreateResource, which still reads the levels from `data`.
    texture.Data = std::move(data);
    const std::uint32_t index = UploadNew(std::move(texture), std::move(upload), queued);
    m_Context.Textures.Streamed.push_back(index);
    return index;
}

/// With the sizes that the device says: it may keep compressed levels in another form.
RendererDetail::TextureMipPlan TextureStore::Plan(const TextureData& data) const {
    RendererDetail::TextureMipPlan plan = RendererDetail::PlanTextureMips(data);
    // Levels beyond the tail are never a top level, so their computed sums stay.
    for (std::uint32_t level = 0; level <= plan.Tail; ++level) {
        // A block-compressed description with such a top size wouldn't be valid to ask the device
        // about.
        if (!plan.CanStartAt(level)) continue;
        const D3D12_RESOURCE_DESC desc = Describe(data, level);
        // Includes the device's alignment and padding, so it can exceed the sum of the texels and
        // matches how CreateResource counts Bytes.
        plan.ResidentBytes[level] = m_Context.Device()->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;
    }
    return plan;
}

std::uint32_t TextureStore::UploadNew(TextureEntry&& texture, TextureUpload&& upload, bool queued) {
    // The staging buffer goes away with `upload` at the end of this method, so the GPU must be
    // done with the copy when RunUpload returns.
    if (!queued)
        m_Context.RunUpload(
            [&](ID3D12GraphicsCommandList4* list) { RecordUpload(list, texture.Resource.Get(), upload); });
    // Keeps Stream from changing the levels before UploadQueued has recorded the first copy.
    texture.Pending = queued;
    texture.Slot = m_Context.Bindless.Allocate();
    m_Context.Bindless.SetTexture(texture.Slot, texture.Resource.Get());
    const std::uint32_t index = Enter(std::move(texture));
    if (queued) {
        // The queue refers to the entry by index, known only after Enter; a pointer could dangle
        // once Entries grows.
        upload.Texture = index;
        m_Context.Textures.Uploads.push_back(std::move(upload));
    }
    return index;
}

// There is nothing to upload and no Data, so the entry is counted in the byte total but not
// streamed. The resource is moved last, since the size and the view still need it.
std::uint32_t TextureStore::Add(ComPtr<ID3D12Resource> picture, DXGI_FORMAT format, std::string_view name) {
    TextureEntry texture;
    texture.Name = name;
    texture.Bytes = RHI::AllocationSize(m_Context.Device(), picture.Get());
    texture.Slot = m_Context.Bindless.Allocate();
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = RHI::DescribeView(format);
    m_Context.Device()->CreateShaderResourceView(picture.Get(), &view, m_Context.Bindless.Cpu(texture.Slot));
    texture.Resource = std::move(picture);
    return Enter(std::move(texture));
}

// Takes the most recently freed index first. An index can therefore name another texture after
// Release, and callers mustn't keep it.
std::uint32_t TextureStore::Enter(TextureEntry&& texture) {
    TextureTable& textures = m_Context.Textures;
    textures.Bytes += texture.Bytes;
    if (textures.Free.empty()) {
        textures.Entries.push_back(std::move(texture));
        return static_cast<std::uint32_t>(textures.Entries.size() - 1);
    }
    const std::uint32_t index = textures.Free.back();
    textures.Free.pop_back();
    textures.Entries[index] = std::move(texture);
    return index;
}

// An index out of range or already released is ignored. Otherwise a second release would put it in
// Free twice, and two textures would share one entry.
void TextureStore::Release(std::uint32_t index) {
    if (index >= m_Context.Textures.Entries.size() || !m_Context.Textures.Entries[index].Resource) return;
    // Leaves an empty entry behind, whose null Resource marks it as released.
    TextureEntry texture = std::exchange(m_Context.Textures.Entries[index], {});
    m_Context.Textures.Free.push_back(index);
    m_Context.Textures.Bytes -= texture.Bytes;
    // Streamed and Uploads name textures by index; an element left in either would act on
    // whichever texture gets the index next.
    std::erase(m_Context.Textures.Streamed, index);
    std::erase_if(m_Context.Textures.Uploads, [index](const TextureUpload& upload) { return upload.Texture == index; });

    // The last frame may still draw it.
    FrameContext& frame = m_Context.Commands.Current ? *m_Context.Commands.Current : m_Context.Commands.Frames[0];
    frame.Retire.push_back(std::move(texture.Resource));
    // The slot waits as well: if it were handed out at once, a new view could overwrite the one
    // that the GPU is reading.
    frame.RetiredSlots.push_back(texture.Slot);
}

/// Makes a texture of the levels from `firstLevel` on, and fills a staging buffer with the first of them.
TextureEntry TextureStore::CreateResource(const TextureData& data, std::string_view name, std::uint32_t firstLevel,
                                          std::uint32_t uploadedLevels, TextureUpload& upload) {
    TextureEntry texture;
    texture.Name = name;
    texture.FirstLevel = firstLevel;
    ID3D12Device5* device = m_Context.Device();
    const D3D12_RESOURCE_DESC desc = Describe(data, firstLevel);
    // Starts as a copy target, which is the state that RecordUpload's barrier expects.
    texture.Resource = RHI::CreateTexture(device, desc, D3D12_RESOURCE_STATE_COPY_DEST, texture.Name.c_str());
    texture.Bytes = device->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;
    // So it is when levels are only dropped: Staging stays null and Levels empty, and UploadQueued
    // copes with both.
    if (uploadedLevels == 0) return texture;

    upload.Levels.resize(uploadedLevels);
    std::vector<UINT> rows(uploadedLevels);
    std::vector<UINT64> rowBytes(uploadedLevels);
    UINT64 total = 0;
    // Gives each level's place in the buffer. Rows there are padded to multiples of 256 bytes
    // while the source is packed: 100 RGBA8 texels take 400 bytes but a pitch of 512. For block
    // formats a row is a row of blocks, so 64 texels of height make 16 rows.
    device->GetCopyableFootprints(&desc, 0, uploadedLevels, 0, upload.Levels.data(), rows.data(), rowBytes.data(),
                                  &total);
    ComPtr<ID3D12Resource> staging = RHI::CreateUploadBuffer(device, total, "Texture Staging");
    // An empty range says that the CPU won't read the buffer.
    const D3D12_RANGE noRead{};
    std::byte* mapped = nullptr;
    D3D_CHECK(staging->Map(0, &noRead, reinterpret_cast<void**>(&mapped)));
    for (std::uint32_t i = 0; i < uploadedLevels; ++i) {
        const std::uint8_t* source = data.Levels[firstLevel + i].Bytes.data();
        std::byte* target = mapped + upload.Levels[i].Offset;
        // Copies row by row because the two sides advance by different amounts; the level must
        // hold at least rows times row bytes.
        for (UINT row = 0; row < rows[i]; ++row, source += rowBytes[i], target += upload.Levels[i].Footprint.RowPitch)
            std::memcpy(target, source, rowBytes[i]);
    }
    staging->Unmap(0, nullptr);
    upload.Staging = std::move(staging);
    return texture;
}

void TextureStore::RecordUpload(ID3D12GraphicsCommandList4* list, ID3D12Resource* texture,
                                const TextureUpload& upload) {
    // New levels are the first ones of the resource, so entry i goes to subresource i.
    for (UINT i = 0; i < upload.Levels.size(); ++i) {
        D3D12_TEXTURE_COPY_LOCATION source{};
        source.pResource = upload.Staging.Get();
        source.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
        source.PlacedFootprint = upload.Levels[i];
        const D3D12_TEXTURE_COPY_LOCATION target = Subresource(texture, i);
        list->CopyTextureRegion(&target, 0, 0, 0, &source, nullptr);
    }
    // Ends the copying, so carried levels must be copied before this method runs. It is needed
    // even without new levels.
    const D3D12_RESOURCE_BARRIER barrier = RHI::Transition(texture, D3D12_RESOURCE_STATE_COPY_DEST, kShaderRead);
    list->ResourceBarrier(1, &barrier);
}

void TextureStore::UploadQueued(FrameContext& frame) {
    // Set before the early return, so that a frame without uploads clears it.
    m_Context.Textures.UploadedLastFrame = !m_Context.Textures.Uploads.empty();
    if (m_Context.Textures.Uploads.empty()) return;
    TraceScope scope("Queued texture uploads");
    ID3D12GraphicsCommandList4* list = m_Context.Commands.List.Get();
    for (TextureUpload& upload : m_Context.Textures.Uploads) {
        TextureEntry& texture = m_Context.Textures.Entries[upload.Texture];
        if (upload.Previous) {
            // Levels that both have are copied on the GPU; they lie behind the new ones.
            ID3D12Resource* previous = upload.Previous.Get();
            D3D12_RESOURCE_BARRIER barrier = RHI::Transition(previous, kShaderRead, D3D12_RESOURCE_STATE_COPY_SOURCE);
            list->ResourceBarrier(1, &barrier);
            // Going from top level 3 to 1 of 8 levels, there are 2 new levels and 5 carried ones:
            // old subresources 0 to 4 become 2 to 6. From 1 to 3, old 2 to 6 become 0 to 4.
            for (UINT i = 0; i < upload.CarriedLevels; ++i) {
                const auto source = Subresource(previous, upload.FirstCarried + i);
                const auto target = Subresource(texture.Resource.Get(), static_cast<UINT>(upload.Levels.size()) + i);
                list->CopyTextureRegion(&target, 0, 0, 0, &source, nullptr);
            }
            barrier = RHI::Transition(previous, D3D12_RESOURCE_STATE_COPY_SOURCE, kShaderRead);
            list->ResourceBarrier(1, &barrier);
            // The copy is only recorded here and runs later, so its source must outlive this
            // method; the same holds for the staging buffer.
            frame.Retire.push_back(std::move(upload.Previous));
        }
        RecordUpload(list, texture.Resource.Get(), upload);
        if (upload.Staging) frame.Retire.push_back(std::move(upload.Staging));
        // From now on Stream may change this texture again.
        texture.Pending = false;
    }
    m_Context.Textures.Uploads.clear();
}

} // namespace Engine
