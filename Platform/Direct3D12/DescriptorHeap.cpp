/*
 * Turns Direct3D 12 view and sampler descriptions into the plain records that shaders and drawing
 * read, and keeps the heaps in which such records lie. The view makers settle which levels, slices
 * or elements are meant, check them and the format against the resource, and only then fill in
 * addresses. A mistake comes back as text in an output string, so the caller decides how to report
 * it. Views for shaders also fill a note naming the resource and its subresources, for which a
 * heap has room only when the device has a message queue. The records hold plain pointers and take
 * no reference to the resource.
 */
#include "Platform/Direct3D12/DescriptorHeap.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/SceneStructure.h"
#include "Platform/Direct3D12/Texels.h"

#include <algorithm>

namespace SoftwareDevice {

using Platform::Shaders::ViewKind;

namespace {

/// Takes a range of levels and slices; false when the resource doesn't have it.
struct Range {
    // Both are set even when Fit fails, so they mean something only after it returned true.
    UINT First = 0, Count = 0;

    // A count of UINT(-1) means all that is left: Fit(2, UINT(-1), 5) gives First 2 and Count 3.
    // An empty range fails, and so does one starting at or behind the end. Comparing the count
    // with total - first, after first < total has held, avoids the overflow that first + count
    // could have.
    bool Fit(UINT first, UINT count, UINT total) {
        First = first;
        Count = count == UINT(-1) && first < total ? total - first : count;
        return Count > 0 && first < total && Count <= total - first;
    }
};

/// The format that a view reads through, or none when it can't show the resource.
DXGI_FORMAT ChooseFormat(DXGI_FORMAT wanted, const Resource& resource) {
    // A view may reinterpret the texels only within the resource's format family.
    const DXGI_FORMAT own = resource.GetDescription().Format;
    // Depth has no format of its own for shaders, so a view that names none reads D32_FLOAT as
    // R32_FLOAT.
    if (wanted == DXGI_FORMAT_UNKNOWN) wanted = own == DXGI_FORMAT_D32_FLOAT ? DXGI_FORMAT_R32_FLOAT : own;
    const FormatFacts &a = GetFormatFacts(wanted), &b = GetFormatFacts(own);
    return a.Family == b.Family && a.Kind != ComponentKind::None ? wanted : DXGI_FORMAT_UNKNOWN;
}

void ShowTexture(ResourceView& view, DescriptorNote& note, Resource& resource, DXGI_FORMAT format, Range levels,
                 Range slices) {
    // The pointer goes to the first level shown, so level 0 of the view is level levels.First of
    // the resource. It indexes without a check: the ranges must have passed Fit before.
    view.Levels = &resource.GetLevels()[levels.First];
    view.LevelCount = UINT8(levels.Count);
    view.FirstSlice = slices.First;
    view.SliceCount = slices.Count;
    view.Format = UINT16(GetStoredFormat(format));
    const bool volume = resource.Is3D();
    // The slices of a volume aren't subresources of their own, so its note always says slice 0,
    // count 1, while the view keeps the real range. The note's kind was set by the caller and is
    // carried over.
    note = {note.What,
            &resource,
            resource.GetSerial(),
            UINT16(levels.First),
            UINT16(levels.Count),
            UINT16(volume ? 0 : slices.First),
            UINT16(volume ? 1 : slices.Count)};
}

/// Buffer views: raw ones count in 32-bit words, structured ones in elements, typed ones in texels.
bool ShowBuffer(ResourceView& view, DescriptorNote& note, Resource& resource, DXGI_FORMAT format, UINT64 first,
                UINT64 count, UINT stride, bool raw) {
    // The size of one element decides how first and count are measured; raw wins over a stride,
    // and a stride over the format.
    const UINT bytes = raw ? 4 : stride ? stride : GetFormatFacts(format).Bytes;
    // Dividing the size instead of multiplying the count keeps huge values from overflowing. With
    // 100 bytes and a stride of 16 there are 6 whole elements: first 4 with count 2 fits, count 3
    // doesn't. The test for zero must come first, as it guards the divisions. On failure neither
    // view nor note has been touched.
    if (bytes == 0 || first > resource.GetSize() / bytes || count > resource.GetSize() / bytes - first) return false;
    view.Kind = ViewKind::Buffer;
    view.Data = resource.GetData() + first * bytes;
    // The record holds 32 bits, so a larger view is cut to the greatest size instead of wrapping
    // round to a small one.
    view.Size = UINT(std::min<UINT64>(count * bytes, 0xFFFFFFFFu));
    // A stride of zero with no format marks a raw view; a structured one has a stride but no
    // format either.
    view.Stride = raw ? 0 : bytes;
    view.Format = UINT16(raw || stride ? DXGI_FORMAT_UNKNOWN : format);
    // A buffer is a single subresource, whichever elements the view shows.
    note = {note.What, &resource, resource.GetSerial(), 0, 1, 0, 1};
    return true;
}

} // namespace

// Handles are addresses, so these sizes are also the step between neighbouring handles.
// Render-target and depth views share one record, and all kinds that fall to the default share
// another, so that a table can mix them.
UINT GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE type) {
    switch (type) {
    case D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER:
        return sizeof(SamplerState);
    case D3D12_DESCRIPTOR_HEAP_TYPE_RTV:
    case D3D12_DESCRIPTOR_HEAP_TYPE_DSV:
        return sizeof(TargetView);
    default:
        return sizeof(ResourceView);
    }
}

DescriptorHeap::DescriptorHeap(Device* device, const D3D12_DESCRIPTOR_HEAP_DESC& description, MemoryBlock memory)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_DESCRIPTOR_HEAP),
      m_Description(description),
      m_Memory(std::move(memory)) {
    // Without a message queue the notes stay empty, and GetNotes then returns an empty span for
    // every address.
    if (device->GetMessages()) m_Notes.resize(description.NumDescriptors);
    // The device keeps track of the heap by reference from here until the destructor takes it out
    // again.
    device->AddDescriptorHeap(*this);
}

DescriptorHeap::~DescriptorHeap() {
    // Runs before the members are destroyed, so the heap is off the device's books while its
    // memory still exists.
    GetOwner().RemoveDescriptorHeap(*this);
}

std::span<DescriptorNote> DescriptorHeap::GetNotes(SIZE_T address) {
    // The span runs from the descriptor to the heap's end, so a caller can walk a whole table. An
    // address before the start wraps round to a huge unsigned index and fails the same test as one
    // behind the end.
    const SIZE_T index = (address - GetStart()) / GetDescriptorSize(m_Description.Type);
    return index < m_Notes.size() ? std::span(m_Notes).subspan(index) : std::span<DescriptorNote>();
}

D3D12_GPU_DESCRIPTOR_HANDLE DescriptorHeap::GetGPUDescriptorHandleForHeapStart() {
    // A GPU handle is the same address as the CPU handle; zero tells that shaders can't see the
    // heap.
    return {m_Description.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE ? UINT64(GetStart()) : 0};
}

// ---- Views -------------------------------------------------------------------------------------------------------

ResourceView MakeShaderView(Device& device, Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                            DescriptorNote& note, std::string& mistake) {
    ResourceView view;
    // The kind is set before the rest, because ShowTexture and ShowBuffer keep it when they fill
    // in the note.
    note = {DescriptorNote::Kind::ShaderResource};
    // This must come before the test for a null resource: the structure is found by the address in
    // the description, and the resource argument isn't looked at.
    if (description && description->ViewDimension == D3D12_SRV_DIMENSION_RAYTRACING_ACCELERATION_STRUCTURE) {
        view.Scene = FindStructure(device, description->RaytracingAccelerationStructure.Location, true);
        if (!view.Scene) mistake = "no buffer lies at the acceleration structure's address";
        view.Kind = view.Scene ? ViewKind::AccelerationStructure : ViewKind::None;
        return view;
    }
    // A null view is legal, but only a description can say what kind of view is meant.
    if (!resource) {
        note.What = DescriptorNote::Kind::Null;
        if (!description) mistake = "a null view needs a description";
        return view;
    }

    const D3D12_RESOURCE_DESC& d = resource->GetDescription();
    // Declared outside the branch, because description may point to it until the function returns.
    D3D12_SHADER_RESOURCE_VIEW_DESC whole;
    if (!description) {
        if (resource->IsBuffer()) {
            mistake = "a view of a buffer needs a description";
            return view;
        }
        // The default view covers every level and slice. A texture with six slices becomes an
        // array here, not a cube: a cube has to be asked for.
        whole.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
        if (resource->Is3D()) {
            whole.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
            whole.Texture3D = {0, UINT(-1), 0};
        } else if (d.DepthOrArraySize > 1) {
            whole.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
            whole.Texture2DArray = {0, UINT(-1), 0, UINT(-1), 0, 0};
        } else {
            whole.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
            whole.Texture2D = {0, UINT(-1), 0, 0};
        }
        description = &whole;
    }

    // Each component takes three bits, the lowest for red. The default mapping 0x1688 yields 0, 1,
    // 2, 3 and has bit 12 set besides; a proper mapping carries that bit, so zero can only mean
    // that the field was forgotten.
    if (const UINT mapping = description->Shader4ComponentMapping) {
        for (int i = 0; i < 4; ++i) view.Swizzle[i] = UINT8(mapping >> (3 * i) & 7);
    } else {
        mistake = "the component mapping is missing";
    }

    // Buffers are finished here. What follows deals with textures only and turns down a buffer
    // seen through a texture dimension.
    if (description->ViewDimension == D3D12_SRV_DIMENSION_BUFFER) {
        const D3D12_BUFFER_SRV& b = description->Buffer;
        if (!resource->IsBuffer() ||
            !ShowBuffer(view, note, *resource, description->Format, b.FirstElement, b.NumElements,
                        b.StructureByteStride, b.Flags & D3D12_BUFFER_SRV_FLAG_RAW))
            mistake = "the buffer doesn't have the elements";
        return view;
    }

    const UINT slices = resource->GetArraySize();
    Range levels, layers;
    // One slice, the first, is the choice for the dimensions that name no slices; the array and
    // cube cases replace it.
    bool fits = layers.Fit(0, 1, 1);
    float minLod = 0;
    switch (description->ViewDimension) {
    case D3D12_SRV_DIMENSION_TEXTURE2D: {
        const D3D12_TEX2D_SRV& t = description->Texture2D;
        view.Kind = ViewKind::Texture2D;
        fits = levels.Fit(t.MostDetailedMip, t.MipLevels, d.MipLevels);
        minLod = t.ResourceMinLODClamp;
        break;
    }
    case D3D12_SRV_DIMENSION_TEXTURE2DARRAY: {
        const D3D12_TEX2D_ARRAY_SRV& t = description->Texture2DArray;
        // Arrays share the kind of plain textures and differ only in their slice range.
        view.Kind = ViewKind::Texture2D;
        fits = levels.Fit(t.MostDetailedMip, t.MipLevels, d.MipLevels) &&
               layers.Fit(t.FirstArraySlice, t.ArraySize, slices);
        minLod = t.ResourceMinLODClamp;
        break;
    }
    case D3D12_SRV_DIMENSION_TEXTURE3D:
        view.Kind = ViewKind::Texture3D;
        fits = resource->Is3D() &&
               levels.Fit(description->Texture3D.MostDetailedMip, description->Texture3D.MipLevels, d.MipLevels);
        minLod = description->Texture3D.ResourceMinLODClamp;
        break;
    case D3D12_SRV_DIMENSION_TEXTURECUBE:
        view.Kind = ViewKind::TextureCube;
        // A cube is six slices from slice 0, so a texture with fewer is refused.
        fits = levels.Fit(description->TextureCube.MostDetailedMip, description->TextureCube.MipLevels, d.MipLevels) &&
               layers.Fit(0, 6, slices);
        minLod = description->TextureCube.ResourceMinLODClamp;
        break;
    case D3D12_SRV_DIMENSION_TEXTURECUBEARRAY: {
        const D3D12_TEXCUBE_ARRAY_SRV& t = description->TextureCubeArray;
        view.Kind = ViewKind::TextureCube;
        // Cubes are counted in whole sixes. With 20 slices and a first face of 3, UINT(-1) takes
        // 17 / 6 * 6 = 12 slices. The first face needn't be a multiple of six. If it lies behind
        // the end the subtraction wraps, but Fit then fails on the first slice.
        fits = levels.Fit(t.MostDetailedMip, t.MipLevels, d.MipLevels) &&
               layers.Fit(t.First2DArrayFace,
                          t.NumCubes == UINT(-1) ? (slices - t.First2DArrayFace) / 6 * 6 : t.NumCubes * 6, slices);
        minLod = t.ResourceMinLODClamp;
        break;
    }
    default:
        fits = false;
    }

    const DXGI_FORMAT format = ChooseFormat(description->Format, *resource);
    if (resource->IsBuffer() || !fits)
        mistake = "the texture doesn't have the levels or slices";
    else if (format == DXGI_FORMAT_UNKNOWN)
        mistake = "the texture can't be read through the format";
    // A missing component mapping is reported without voiding the view; only a misfit or an
    // unreadable format gives back an empty one.
    if (!mistake.empty() && (resource->IsBuffer() || !fits || format == DXGI_FORMAT_UNKNOWN)) return {};
    ShowTexture(view, note, *resource, format, levels, layers);
    // The clamp counts in the resource's levels, the record in the view's. A clamp of 3 on a view
    // from level 2 becomes 1, and a clamp below the first level becomes 0.
    view.MinLod = std::max(0.0f, minLod - float(levels.First));
    return view;
}

ResourceView MakeWritableView(Resource* resource, Resource* counter,
                              const D3D12_UNORDERED_ACCESS_VIEW_DESC* description, DescriptorNote& note,
                              std::string& mistake) {
    ResourceView view;
    note = {DescriptorNote::Kind::UnorderedAccess};
    if (!resource) {
        note.What = DescriptorNote::Kind::Null;
        if (!description) mistake = "a null view needs a description";
        return view;
    }
    const D3D12_RESOURCE_DESC& d = resource->GetDescription();
    // Checked ahead of the description, so a resource made without the flag gets this message
    // whatever else is wrong.
    if (!(d.Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)) {
        mistake = "the resource doesn't allow unordered access";
        return view;
    }

    if (resource->IsBuffer()) {
        if (!description) {
            mistake = "a view of a buffer needs a description";
            return view;
        }
        const D3D12_BUFFER_UAV& b = description->Buffer;
        if (description->ViewDimension != D3D12_UAV_DIMENSION_BUFFER ||
            !ShowBuffer(view, note, *resource, description->Format, b.FirstElement, b.NumElements,
                        b.StructureByteStride, b.Flags & D3D12_BUFFER_UAV_FLAG_RAW))
            mistake = "the buffer doesn't have the elements";
        // The counter takes four bytes and is attached only when they end inside its buffer: in 64
        // bytes an offset of 60 works, 64 doesn't.
        if (counter && b.CounterOffsetInBytes + 4 <= counter->GetSize())
            view.Counter = reinterpret_cast<UINT*>(counter->GetData() + b.CounterOffsetInBytes);
        return view;
    }

    D3D12_UNORDERED_ACCESS_VIEW_DESC whole;
    // A writable view shows exactly one level, so the default is level 0 with all its slices, or
    // its full depth for a volume.
    if (!description) {
        whole.ViewDimension = resource->Is3D()         ? D3D12_UAV_DIMENSION_TEXTURE3D
                              : d.DepthOrArraySize > 1 ? D3D12_UAV_DIMENSION_TEXTURE2DARRAY
                                                       : D3D12_UAV_DIMENSION_TEXTURE2D;
        if (resource->Is3D())
            whole.Texture3D = {0, 0, UINT(-1)};
        else
            whole.Texture2DArray = {0, 0, UINT(-1), 0};
        description = &whole;
    }

    Range levels, layers;
    bool fits = false;
    switch (description->ViewDimension) {
    case D3D12_UAV_DIMENSION_TEXTURE2D:
        view.Kind = ViewKind::Texture2D;
        fits = levels.Fit(description->Texture2D.MipSlice, 1, d.MipLevels) && layers.Fit(0, 1, 1);
        break;
    case D3D12_UAV_DIMENSION_TEXTURE2DARRAY: {
        const D3D12_TEX2D_ARRAY_UAV& t = description->Texture2DArray;
        view.Kind = ViewKind::Texture2D;
        fits = levels.Fit(t.MipSlice, 1, d.MipLevels) &&
               layers.Fit(t.FirstArraySlice, t.ArraySize, resource->GetArraySize());
        break;
    }
    case D3D12_UAV_DIMENSION_TEXTURE3D: {
        const D3D12_TEX3D_UAV& t = description->Texture3D;
        view.Kind = ViewKind::Texture3D;
        // The order matters: the depth is looked up by MipSlice, which is a valid index only once
        // levels.Fit has passed. The W slices are measured against the depth of that level, not of
        // the whole texture.
        fits = resource->Is3D() && levels.Fit(t.MipSlice, 1, d.MipLevels) &&
               layers.Fit(t.FirstWSlice, t.WSize, resource->GetLevels()[t.MipSlice].Depth);
        break;
    }
    default:
        break;
    }

    const DXGI_FORMAT format = ChooseFormat(description->Format, *resource);
    if (!fits)
        mistake = "the texture doesn't have the level or slices";
    else if (format == DXGI_FORMAT_UNKNOWN)
        mistake = "the texture can't be written through the format";
    if (!mistake.empty()) return {};
    ShowTexture(view, note, *resource, format, levels, layers);
    return view;
}

namespace {

// Indexes the levels directly, so callers check level and slices first. Size and pitches are those
// of the chosen level. ReadOnly starts false, and MakeDepthView sets it afterwards.
TargetView ShowTarget(Resource& resource, DXGI_FORMAT format, UINT level, Range slices) {
    const TextureLevel& t = resource.GetLevels()[level];
    const UINT16 count = UINT16(slices.Count);
    return {&resource,
            resource.GetSerial(),
            resource.GetSlice(level, slices.First),
            t.SlicePitch,
            t.RowPitch,
            t.Width,
            t.Height,
            format,
            UINT16(level),
            UINT16(slices.First),
            count,
            false};
}

} // namespace

TargetView MakeTargetView(Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* description, std::string& mistake) {
    // No resource gives an empty view and counts as no mistake.
    if (!resource) return {};
    const D3D12_RESOURCE_DESC& d = resource->GetDescription();
    Range slices;
    UINT level = 0;
    // Without a description the view takes all slices of level 0; with one, slice 0 alone, which
    // is what a plain 2D view shows. The array case replaces the range.
    bool fits = slices.Fit(0, description ? 1 : UINT(-1), resource->GetArraySize());
    if (description && description->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2DARRAY) {
        const D3D12_TEX2D_ARRAY_RTV& t = description->Texture2DArray;
        level = t.MipSlice;
        fits = slices.Fit(t.FirstArraySlice, t.ArraySize, resource->GetArraySize());
    } else if (description) {
        level = description->Texture2D.MipSlice;
        // Only the dimension is left to test, since the single slice was settled above and the
        // level is checked below.
        fits = description->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2D;
    }

    const DXGI_FORMAT format = ChooseFormat(description ? description->Format : DXGI_FORMAT_UNKNOWN, *resource);
    // The first mistake found is the one reported. The level has to be checked before ShowTarget,
    // which uses it as an index.
    if (!(d.Flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET))
        mistake = "the resource is no render target";
    else if (!fits || level >= d.MipLevels)
        mistake = "the texture doesn't have the level or slices";
    else if (!GetFormatFacts(format).RenderTarget)
        mistake = "the device can't draw to the format";
    return mistake.empty() ? ShowTarget(*resource, format, level, slices) : TargetView{};
}

TargetView MakeDepthView(Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* description, std::string& mistake) {
    if (!resource) return {};
    const D3D12_RESOURCE_DESC& d = resource->GetDescription();
    Range slices;
    UINT level = 0;
    bool fits = slices.Fit(0, description ? 1 : UINT(-1), resource->GetArraySize());
    if (description && description->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2DARRAY) {
        const D3D12_TEX2D_ARRAY_DSV& t = description->Texture2DArray;
        level = t.MipSlice;
        fits = slices.Fit(t.FirstArraySlice, t.ArraySize, resource->GetArraySize());
    } else if (description) {
        level = description->Texture2D.MipSlice;
        fits = description->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2D;
    }

    // ChooseFormat won't do here: it would turn an unnamed D32_FLOAT into R32_FLOAT, which the
    // test below refuses.
    const DXGI_FORMAT format = description && description->Format ? description->Format : d.Format;
    if (!(d.Flags & D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL))
        mistake = "the resource is no depth buffer";
    else if (!fits || level >= d.MipLevels)
        mistake = "the texture doesn't have the level or slices";
    else if (format != DXGI_FORMAT_D32_FLOAT)
        mistake = "depth is drawn as D32_FLOAT";
    if (!mistake.empty()) return {};
    TargetView view = ShowTarget(*resource, format, level, slices);
    view.ReadOnly = description && description->Flags & D3D12_DSV_FLAG_READ_ONLY_DEPTH;
    return view;
}

// ---- Samplers ----------------------------------------------------------------------------------------------------

SamplerState MakeSampler(const D3D12_SAMPLER_DESC& d) {
    using Platform::Shaders::Filter;
    // In a D3D12 filter bit 0 stands for mip, bit 2 for magnification and bit 4 for minification.
    // So 0x14 is linear within a level and picks the nearest level.
    const auto linear = [&](int bit) { return d.Filter >> bit & 1 ? Filter::Linear : Filter::Point; };
    SamplerState state;
    state.Mip = linear(0);
    state.Magnify = linear(2);
    state.Minify = linear(4);
    // The mask leaves out the comparison bit 0x80, so the comparing anisotropic filter 0xD5
    // matches too. A maximum of 0 is raised to 1, and 32 is lowered to 16.
    if ((d.Filter & 0x55) == D3D12_FILTER_ANISOTROPIC)
        state.MaxAnisotropy = UINT8(std::clamp(d.MaxAnisotropy, 1u, 16u));
    // The casts rely on the shader enums having the same numbers as Direct3D's; the same goes for
    // the comparison below.
    state.U = Platform::Shaders::Address(d.AddressU);
    state.V = Platform::Shaders::Address(d.AddressV);
    state.W = Platform::Shaders::Address(d.AddressW);
    if (d.Filter & 0x80) state.Compare = Platform::Shaders::Comparison(d.ComparisonFunc);
    state.LodBias = d.MipLODBias;
    state.MinLod = d.MinLOD;
    state.MaxLod = std::max(0.0f, d.MaxLOD);
    std::copy_n(d.BorderColor, 4, state.Border);
    return state;
}

// Only the border differs from an ordinary sampler: it is one of a few named colours here. Opaque
// black becomes 0, 0, 0, 1 and transparent black all zeros. The rest goes through the other
// overload, so both sorts of sampler follow the same rules.
SamplerState MakeSampler(const D3D12_STATIC_SAMPLER_DESC& d) {
    const float colour = d.BorderColor == D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE ? 1.0f : 0.0f;
    const float alpha = d.BorderColor == D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK ? 0.0f : 1.0f;
    return MakeSampler(D3D12_SAMPLER_DESC{d.Filter,
                                          d.AddressU,
                                          d.AddressV,
                                          d.AddressW,
                                          d.MipLODBias,
                                          d.MaxAnisotropy,
                                          d.ComparisonFunc,
                                          {colour, colour, colour, alpha},
                                          d.MinLOD,
                                          d.MaxLOD});
}

} // namespace SoftwareDevice
