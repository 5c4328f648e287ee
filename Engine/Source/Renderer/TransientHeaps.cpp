/*
 * Gives the render graph's transient textures memory in up to two shared heaps, so textures whose
 * lifetimes don't meet can lie at the same offsets. Allocate runs the frame: it grows the heaps
 * when the graph needs more, finds or builds the set of placed textures for the graph's layout
 * hash, then writes the native resource and its state tracker into each graph resource that has
 * one. Sets and heaps that are dropped go to the caller's retire list instead of being destroyed
 * at once. SetDevice has to come first, since sizes, heaps and textures are all asked of that
 * device.
 */
#include "Core/Log.h"
#include "RHI/Resources.h"
#include "Renderer/RenderGraph.h"

#include <algorithm>

namespace Engine {

namespace {

constexpr std::size_t kMaxPlacedSets = 6, kMaxKnownSizes = 256;

D3D12_RESOURCE_DESC Describe(const RenderGraph::TextureDesc& texture) {
    return RHI::DescribeTexture(texture.Width, texture.Height, texture.Format, texture.Flags);
}

} // namespace

void TransientHeaps::SetDevice(ID3D12Device* device, bool mixedHeaps) {
    m_Device = device;
    m_MixedHeaps = mixedHeaps;
}

D3D12_RESOURCE_ALLOCATION_INFO TransientHeaps::AllocationInfo(const RenderGraph::TextureDesc& desc) {
    const auto known =
        std::find_if(m_KnownSizes.begin(), m_KnownSizes.end(), [&](const KnownSize& k) { return k.Desc == desc; });
    if (known != m_KnownSizes.end()) return known->Info;
    const D3D12_RESOURCE_DESC native = Describe(desc);
    const D3D12_RESOURCE_ALLOCATION_INFO info = m_Device->GetResourceAllocationInfo(0, 1, &native);
    // The check comes before the insertion, so the list reaches 257 entries and the next unknown
    // description starts it afresh. Losing the entries costs only new queries to the device.
    if (m_KnownSizes.size() > kMaxKnownSizes) m_KnownSizes.clear();
    m_KnownSizes.push_back({desc, info});
    return info;
}

// Placed textures go before the heaps they lie in. Zeroed sizes make the next graph that needs
// memory build new heaps, and the forgotten layout makes its textures count as fresh.
void TransientHeaps::ReleaseAll(RetireList& retire) {
    for (PlacedSet& set : m_Sets)
        for (Slot& slot : set.Slots)
            if (slot.Resource) retire.push_back(std::move(slot.Resource));
    m_Sets.clear();
    for (ComPtr<ID3D12Heap>& heap : m_Heaps)
        if (heap) retire.push_back(std::move(heap));
    m_HeapSizes = {};
    m_LastLayout = 0;
}

void TransientHeaps::Allocate(RenderGraph& graph, RetireList& retire) {
    ++m_Frame;
    // Growing has to precede FindSet, because it throws away every set: the placed textures are
    // tied to the old heaps.
    if (m_HeapSizes[0] < graph.GetHeapSize(0) || m_HeapSizes[1] < graph.GetHeapSize(1)) GrowHeaps(graph, retire);
    PlacedSet& set = FindSet(graph, retire);
    set.Stamp = m_Frame;

    // Another layout had this memory last frame; within the frame, aliased textures take it from each other.
    const bool newLayout = graph.GetLayoutHash() != m_LastLayout;
    m_LastLayout = graph.GetLayoutHash();
    // Slots and transient resources advance in step. This relies on FindSet having added one slot
    // per transient resource in the same order, even for those without a texture.
    auto slot = set.Slots.begin();
    for (RenderGraph::Resource& resource : graph.GetResources()) {
        if (!resource.Transient) continue;
        if (slot->Resource) {
            resource.Native = slot->Resource.Get();
            resource.Tracker = &slot->State;
            resource.Fresh = newLayout || resource.Aliased;
        }
        ++slot;
    }
}

void TransientHeaps::GrowHeaps(const RenderGraph& graph, RetireList& retire) {
    std::array<std::uint64_t, 2> sizes;
    // A heap never shrinks here. With sizes 64 and 32 MB and a graph that needs 48 and 40, the new
    // ones are 64 and 40; both are rebuilt although only one was too small.
    for (std::uint32_t c = 0; c < 2; ++c) sizes[c] = std::max(m_HeapSizes[c], graph.GetHeapSize(c));
    ReleaseAll(retire);
    for (std::uint32_t c = 0; c < 2; ++c) {
        if (sizes[c] == 0) continue;
        D3D12_HEAP_DESC heap;
        heap.SizeInBytes = sizes[c];
        heap.Properties.Type = D3D12_HEAP_TYPE_DEFAULT;
        heap.Alignment = D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT;
        // Hardware without mixed heaps can't keep render targets and other textures in one heap,
        // so class 1 takes render and depth targets and class 0 the rest.
        heap.Flags = m_MixedHeaps ? D3D12_HEAP_FLAG_ALLOW_ALL_BUFFERS_AND_TEXTURES
                     : c == 1     ? D3D12_HEAP_FLAG_ALLOW_ONLY_RT_DS_TEXTURES
                                  : D3D12_HEAP_FLAG_ALLOW_ONLY_NON_RT_DS_TEXTURES;
        D3D_CHECK(m_Device->CreateHeap(&heap, IID_PPV_ARGS(&m_Heaps[c])));
        m_Heaps[c]->SetName(c == 1 ? "Render Graph Heap (render targets)" : "Render Graph Heap");
        m_HeapSizes[c] = sizes[c];
    }
    Log(LogLevel::Info, LogCategory::Renderer, "Render graph: transient texture heaps {:.1f} MB",
        static_cast<double>(TotalSize()) / 1048576.0);
}

TransientHeaps::PlacedSet& TransientHeaps::FindSet(RenderGraph& graph, RetireList& retire) {
    for (PlacedSet& set : m_Sets)
        if (set.LayoutHash == graph.GetLayoutHash()) return set;

    // The set that has gone unused the longest makes room: of stamps 12, 15 and 18, the one with
    // 12 goes. Its textures are retired, as earlier frames may still be using them.
    if (m_Sets.size() == kMaxPlacedSets) {
        const auto oldest = std::min_element(m_Sets.begin(), m_Sets.end(),
                                             [](const PlacedSet& a, const PlacedSet& b) { return a.Stamp < b.Stamp; });
        for (Slot& slot : oldest->Slots)
            if (slot.Resource) retire.push_back(std::move(slot.Resource));
        m_Sets.erase(oldest);
    }

    PlacedSet& set = m_Sets.emplace_back();
    set.LayoutHash = graph.GetLayoutHash();
    const std::vector<RenderGraph::Resource>& resources = graph.GetResources();
    for (std::uint32_t i = 0; i < resources.size(); ++i)
        if (resources[i].Transient) PlaceTexture(graph, resources[i], i, set.Slots.emplace_back());
    return set;
}

void TransientHeaps::PlaceTexture(const RenderGraph& graph, const RenderGraph::Resource& resource, std::uint32_t index,
                                  Slot& placed) {
    // No pass uses this texture, so its slot stays empty and Allocate leaves the graph resource as
    // it is.
    if (resource.FirstPass < 0) return;
    D3D12_RESOURCE_STATES initial = D3D12_RESOURCE_STATE_COMMON;
    // The texture is created in the state its first pass wants, and the tracker starts from the
    // same value. If that pass lists it several times, the last use counts.
    for (const RenderGraph::Use& use : graph.GetPasses()[resource.FirstPass].Uses)
        if (use.Resource == index) initial = static_cast<D3D12_RESOURCE_STATES>(use.State);

    const D3D12_RESOURCE_DESC desc = Describe(resource.Desc);
    const bool renderTarget = resource.Desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    // Direct3D 12 accepts a clear value only for render or depth targets. Render targets get
    // transparent black, and a clear to another colour would be slower.
    D3D12_CLEAR_VALUE clear{};
    clear.Format = resource.Desc.Format;
    D3D_CHECK(m_Device->CreatePlacedResource(m_Heaps[resource.HeapClass].Get(), resource.Offset, &desc, initial,
                                             renderTarget ? &clear : nullptr, IID_PPV_ARGS(&placed.Resource)));
    placed.Resource->SetName(resource.Name);
    placed.State = initial;
}

} // namespace Engine
