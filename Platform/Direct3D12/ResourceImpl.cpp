/*
 * Checks resource descriptions, lays textures out in memory and implements heaps and the resources
 * that live in them or in memory of their own. TextureLayout::Make is the one source of texture
 * sizes: GetResourceSize takes the total from it, and the Resource constructor builds the same
 * layout again and turns its offsets into addresses. Copies see tight sizes from
 * GetSubresourceSize instead, without the padding of the layout. Constructors and destructors keep
 * the device's memory count and its list of buffers in balance.
 */
#include "Platform/Direct3D12/ResourceImpl.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/Texels.h"

#include <algorithm>
#include <bit>

namespace SoftwareDevice {

namespace {

constexpr UINT64 RoundUp(UINT64 value, UINT64 step) {
    return (value + step - 1) / step * step;
}

/// Long rows take an odd number of cache lines: the pixels of a column then spread over the whole cache, while rows of
/// 4 KiB would push each other out of the same few places.
UINT GetRowPitch(UINT bytes) {
    constexpr UINT kLine = 64, kLong = 1024;
    // Setting the bit of 64 in a multiple of 64 makes the number of lines odd: 4096 bytes become
    // 4160, which is 65 lines, while 1088, already 17 lines, stays.
    return bytes < kLong ? UINT(RoundUp(bytes, 32)) : UINT(RoundUp(bytes, kLine)) | kLine;
}

// Array slices don't count as a side, since they don't shrink from level to level; the depth of a
// 3D texture does.
UINT LargestSide(const D3D12_RESOURCE_DESC& d) {
    const UINT depth = d.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D ? d.DepthOrArraySize : 1;
    return std::max({UINT(d.Width), d.Height, depth});
}

} // namespace

D3D12_RESOURCE_DESC Complete(const D3D12_RESOURCE_DESC& description) {
    D3D12_RESOURCE_DESC d = description;
    // Enough levels to halve the largest side down to 1: a side of 256 gives 9. A count that is
    // already set is kept.
    if (d.MipLevels == 0) d.MipLevels = UINT16(std::bit_width(LargestSide(d)));
    return d;
}

// Returns the first mistake it meets, so later checks can build on earlier ones. It expects a
// description that Complete has filled in.
const char* FindMistake(const D3D12_RESOURCE_DESC& d) {
    const auto flag = [&](D3D12_RESOURCE_FLAGS f) { return (d.Flags & f) != 0; };
    if (d.SampleDesc.Count != 1) return "the device draws with one sample a pixel";
    if (d.Width == 0 || d.Height == 0 || d.DepthOrArraySize == 0) return "a size is 0";
    if (d.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
        if (d.Height != 1 || d.DepthOrArraySize != 1 || d.MipLevels != 1) return "a buffer has one row and one level";
        if (d.Format != DXGI_FORMAT_UNKNOWN) return "a buffer has no format";
        if (d.Layout != D3D12_TEXTURE_LAYOUT_ROW_MAJOR) return "a buffer is row major";
        if (flag(D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) || flag(D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL))
            return "a buffer is no target";
        return nullptr;
    }
    if (d.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D && d.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE3D)
        return "the dimension is neither buffer nor 2D nor 3D texture";
    if (d.Layout != D3D12_TEXTURE_LAYOUT_UNKNOWN) return "a texture's layout is the device's affair";

    const FormatFacts& facts = GetFormatFacts(d.Format);
    const bool is3D = d.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
    const UINT limit = is3D ? D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION : D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
    if (facts.Bytes == 0) return "the device doesn't have the format";
    // Comes before the check of mip levels because LargestSide narrows the 64-bit width to 32
    // bits, which loses nothing once the width is within the limit.
    if (d.Width > limit || d.Height > limit) return "the texture is too large";
    // One limit serves both the array size and the depth of a 3D texture.
    if (d.DepthOrArraySize > D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION) return "the texture is too deep";
    if (d.MipLevels > std::bit_width(LargestSide(d))) return "there are more mip levels than the size gives";
    if (facts.BlockSize == 4 && (d.Width % 4 || d.Height % 4)) return "a block-compressed texture needs whole blocks";
    if (facts.BlockSize == 4 && d.Flags & ~D3D12_RESOURCE_FLAG_DENY_SHADER_RESOURCE)
        return "a block-compressed texture can't be written";
    if (flag(D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL)) {
        if (flag(D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) || flag(D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS))
            return "a depth buffer is no other target";
        if (facts.Family != DXGI_FORMAT_R32_TYPELESS) return "depth is R32_TYPELESS or D32_FLOAT";
    }
    return nullptr;
}

TextureLayout TextureLayout::Make(const D3D12_RESOURCE_DESC& d) {
    TextureLayout layout;
    const UINT bytes = GetStoredBytes(d.Format);
    const bool is3D = d.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
    for (UINT i = 0; i < d.MipLevels; ++i) {
        TextureLevel level;
        level.Width = std::max(1u, UINT(d.Width) >> i);
        level.Height = std::max(1u, d.Height >> i);
        level.Depth = is3D ? std::max(1u, UINT(d.DepthOrArraySize) >> i) : 1;
        // Pads to four columns before the pitch is chosen: a width of 5 with 4 bytes a texel
        // counts as 8 texels and gives a pitch of 32.
        level.RowPitch = GetRowPitch(UINT(RoundUp(level.Width, 4)) * bytes);
        // Pads to two rows, then to 64 bytes, so that slices start at multiples of 64 from the
        // texture's start.
        level.SlicePitch = RoundUp(RoundUp(level.Height, 2) * level.RowPitch, 64);
        // Holds an offset for now, not an address; the Resource constructor adds the memory's
        // start. With 4 stored bytes a texel, level 0 of a 256 x 256 texture has a pitch of 1088,
        // so level 1 starts at 278528.
        level.Data = reinterpret_cast<std::byte*>(layout.Size);
        // A 3D level has its own shrunken depth, while an array keeps its full number of slices at
        // each level.
        layout.Size += level.SlicePitch * (is3D ? level.Depth : d.DepthOrArraySize);
        layout.Levels.push_back(level);
    }
    return layout;
}

UINT64 GetResourceSize(const D3D12_RESOURCE_DESC& d) {
    return d.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER ? d.Width : TextureLayout::Make(d).Size;
}

SubresourceSize GetSubresourceSize(const D3D12_RESOURCE_DESC& d, UINT subresource) {
    // A buffer is one row. RowBytes keeps the full 64-bit size, which Width can't hold beyond 32
    // bits.
    if (d.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) return {UINT(d.Width), 1, 1, 1, d.Width};
    // Subresources count through the mip levels of one slice before the next: with 9 levels,
    // subresource 11 is level 2 of slice 1.
    const UINT level = subresource % d.MipLevels;
    const FormatFacts& facts = GetFormatFacts(d.Format);
    SubresourceSize size;
    // Small levels of block-compressed textures still take a whole block.
    size.Width = UINT(RoundUp(std::max(1u, UINT(d.Width) >> level), facts.BlockSize));
    size.Height = UINT(RoundUp(std::max(1u, d.Height >> level), facts.BlockSize));
    size.Depth =
        d.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D ? std::max(1u, UINT(d.DepthOrArraySize) >> level) : 1;
    // Level 3 of a 16 x 16 texture with 4 x 4 blocks is 2 x 2 texels, rounded to 4 x 4 above: one
    // row of one block.
    size.Rows = size.Height / facts.BlockSize;
    size.RowBytes = UINT64(size.Width / facts.BlockSize) * facts.Bytes;
    return size;
}

// ---- Heap --------------------------------------------------------------------------------------------------------

Heap::Heap(Device* device, const D3D12_HEAP_DESC& description, MemoryBlock memory)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_HEAP), m_Description(description), m_Memory(std::move(memory)) {
    // The destructor takes the same amount off again, so m_Memory must keep its size in between.
    GetOwner().CountMemory(INT64(m_Memory.GetSize()));
}

Heap::~Heap() {
    GetOwner().CountMemory(-INT64(m_Memory.GetSize()));
}

// ---- Resource ----------------------------------------------------------------------------------------------------

Resource::Resource(Device* device, const D3D12_RESOURCE_DESC& description, const D3D12_HEAP_PROPERTIES& heapProperties,
                   D3D12_HEAP_FLAGS heapFlags, D3D12_RESOURCE_STATES state, MemoryBlock memory, Heap* heap,
                   UINT64 offset)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_RESOURCE),
      m_Description(description),
      m_HeapProperties(heapProperties),
      m_HeapFlags(heapFlags),
      m_Memory(std::move(memory)),
      m_Heap(heap) {
    // The offset matters only inside a heap; m_Heap then holds the reference that keeps this
    // memory alive.
    m_Data = heap ? heap->GetData() + offset : m_Memory.GetData();
    if (IsBuffer()) {
        m_Size = m_Description.Width;
        // Comes after m_Data and m_Size are set, as the device gets the resource itself here.
        GetOwner().AddBuffer(*this);
    } else {
        m_Layout = TextureLayout::Make(m_Description);
        m_Size = m_Layout.Size;
        // Turns the offsets into addresses. This must happen once, and the table mustn't grow
        // afterwards, because views point into it.
        for (TextureLevel& level : m_Layout.Levels) level.Data = m_Data + reinterpret_cast<UINT64>(level.Data);
    }
    m_States.assign(GetSubresourceCount(), state);
    GetOwner().CountMemory(INT64(m_Memory.GetSize()));
}

Resource::~Resource() {
    // Runs before the members are destroyed, so the device forgets the buffer while its memory
    // still exists.
    if (IsBuffer()) GetOwner().RemoveBuffer(*this);
    GetOwner().CountMemory(-INT64(m_Memory.GetSize()));
}

// Hands out the resource's own memory without a copy, for buffers outside default heaps. The range
// to read is ignored, and a null data pointer still succeeds.
HRESULT Resource::Map(UINT subresource, const D3D12_RANGE*, void** data) {
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!IsBuffer() || subresource != 0 || m_HeapProperties.Type == D3D12_HEAP_TYPE_DEFAULT) return E_INVALIDARG;
    if (data) *data = m_Data;
    return S_OK;
}

// Nothing to write back or count: what was written through the pointer from Map is already in the
// buffer.
void Resource::Unmap(UINT, const D3D12_RANGE*) {}

HRESULT Resource::GetHeapProperties(D3D12_HEAP_PROPERTIES* properties, D3D12_HEAP_FLAGS* flags) {
    if (properties) *properties = m_HeapProperties;
    if (flags) *flags = m_HeapFlags;
    return S_OK;
}

} // namespace SoftwareDevice
