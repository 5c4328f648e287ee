/*
 * Turns the declared passes into lifetimes and heap offsets for the transient textures and
 * remembers the results for frames of the same shape. Compile finds the first and last pass of
 * each resource, places the textures so that those alive together stay apart, and hashes the
 * layout. With caches enabled it first packs the frame into m_Key, and a stored entry with an
 * equal key replaces these steps. Barrier plans hang below such an entry under a second key, so
 * Compile must run before PlanBarriers.
 */
#include "Renderer/RenderGraph.h"

#include <algorithm>
#include <fmt/format.h>

namespace Engine {

namespace {

constexpr std::size_t kMaxCachedFrames = 8, kMaxCachedPlans = 2;
constexpr std::uint64_t kHeapGranularity = 64 * 1024;

// The low part must fit in 32 bits or it would run into the high one. Pack(1280, 720) is
// 0x500000002D0.
std::uint64_t Pack(std::uint64_t high, std::uint64_t low) {
    return high << 32 | low;
}

/// The oldest entry's place, or a new one while there is room.
template <typename Entry>
Entry& PickSlot(std::vector<Entry>& entries, std::size_t capacity) {
    if (entries.size() < capacity) return entries.emplace_back();
    return *std::min_element(entries.begin(), entries.end(),
                             [](const Entry& a, const Entry& b) { return a.Stamp < b.Stamp; });
}

} // namespace

bool RenderGraph::Compile(const AllocationInfoCallback& allocationInfo, bool mixedHeaps, bool aliasing) {
    m_CacheIndex = -1;
    // Messages from UseResource arise anew with each declaration, so the cache takes those from
    // here on; storing the earlier ones would double them on a hit.
    const std::size_t firstMessage = m_Messages.size();
    if (m_CachesEnabled) {
        BuildPlacementKey(mixedHeaps, aliasing);
        if (RestorePlacement()) return m_Messages.empty();
    }
    FindLifetimes();
    PlaceTextures(allocationInfo, mixedHeaps, aliasing);
    m_LayoutHash = HashLayout();
    if (m_CachesEnabled) StorePlacement(firstMessage);
    return m_Messages.empty();
}

void RenderGraph::FindLifetimes() {
    m_Written.assign(m_Resources.size(), false);
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(m_Passes.size()); ++i) {
        for (const Use& use : m_Passes[i].Uses) {
            Resource& resource = m_Resources[use.Resource];
            if (resource.FirstPass < 0) resource.FirstPass = i;
            resource.LastPass = i;
            // Checked before the pass's own write is noted, so a first use that both reads and
            // writes is reported too.
            if (resource.Transient && use.Reads && !m_Written[use.Resource])
                m_Messages.push_back(
                    fmt::format("Pass \"{}\" reads \"{}\" before any pass writes it", m_Passes[i].Name, resource.Name));
            if (use.Writes) m_Written[use.Resource] = true;
        }
    }
}

void RenderGraph::PlaceTextures(const AllocationInfoCallback& allocationInfo, bool mixedHeaps, bool aliasing) {
    std::vector<std::uint32_t> used;
    for (std::uint32_t i = 0; i < m_Resources.size(); ++i) {
        Resource& resource = m_Resources[i];
        if (!resource.Transient || resource.FirstPass < 0) continue;
        const D3D12_RESOURCE_ALLOCATION_INFO info = allocationInfo(resource.Desc);
        resource.Size = info.SizeInBytes;
        resource.Alignment = info.Alignment ? info.Alignment : 1;
        constexpr auto kTargets = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET | D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL;
        // Without mixed heaps, D3D12 wants render targets and depth buffers in a heap apart from
        // other textures.
        resource.HeapClass = !mixedHeaps && (resource.Desc.Flags & kTargets) ? 1 : 0;
        used.push_back(i);
    }

    // Large textures first: the small ones then fill the gaps.
    std::stable_sort(used.begin(), used.end(), [this](std::uint32_t a, std::uint32_t b) {
        const Resource &x = m_Resources[a], &y = m_Resources[b];
        if (x.HeapClass != y.HeapClass) return x.HeapClass < y.HeapClass;
        if (x.Size != y.Size) return x.Size > y.Size;
        // Remaining ties keep declaration order through the stable sort, so equal frames get equal
        // offsets and the same layout hash.
        return x.FirstPass < y.FirstPass;
    });

    std::array<std::uint64_t, 2> ends{};
    std::vector<std::uint32_t> placed;
    for (const std::uint32_t index : used) {
        Resource& resource = m_Resources[index];
        std::uint64_t& end = ends[resource.HeapClass];
        resource.Offset = aliasing ? FindOffset(resource, placed) : RHI::AlignUp(end, resource.Alignment);
        end = std::max(end, resource.Offset + resource.Size);
        placed.push_back(index);
    }

    m_HeapSizes = {};
    for (const std::uint32_t index : placed) {
        Resource& resource = m_Resources[index];
        // Waits until the textures are all placed, as a later one can overlap an earlier one.
        // Ranges that merely touch, such as 0 to 64 KB and 64 to 128 KB, do not count.
        resource.Aliased = std::any_of(placed.begin(), placed.end(), [&](std::uint32_t other) {
            const Resource& o = m_Resources[other];
            return other != index && o.HeapClass == resource.HeapClass && o.Offset < resource.Offset + resource.Size &&
                   resource.Offset < o.Offset + o.Size;
        });
        std::uint64_t& size = m_HeapSizes[resource.HeapClass];
        size = std::max(size, RHI::AlignUp(resource.Offset + resource.Size, kHeapGranularity));
    }
}

/// The lowest place that no texture alive at the same time holds.
std::uint64_t RenderGraph::FindOffset(const Resource& resource, const std::vector<std::uint32_t>& placed) const {
    std::vector<std::pair<std::uint64_t, std::uint64_t>> taken;
    for (const std::uint32_t index : placed) {
        const Resource& other = m_Resources[index];
        // Lifetimes include both ends: a texture last used in pass 3 conflicts with one first used
        // in pass 3.
        if (other.HeapClass == resource.HeapClass && other.FirstPass <= resource.LastPass &&
            resource.FirstPass <= other.LastPass)
            taken.emplace_back(other.Offset, other.Offset + other.Size);
    }
    std::sort(taken.begin(), taken.end());

    std::uint64_t offset = 0;
    // With 0 to 4 and 6 to 8 taken and an alignment of 1, a size of 2 moves to 4 and stops, as 6
    // >= 4 + 2; a size of 3 goes on to 8. The max matters because taken ranges can overlap each
    // other when their textures live at different times.
    for (const auto& [start, end] : taken) {
        if (start >= offset + resource.Size) break;
        offset = std::max(offset, RHI::AlignUp(end, resource.Alignment));
    }
    return offset;
}

std::uint64_t RenderGraph::HashLayout() const {
    std::uint64_t hash = 0x14650FB0739D0383ull;
    const auto add = [&hash](std::uint64_t word) {
        for (int i = 0; i < 8; ++i) hash = (hash ^ (word >> 8 * i & 0xFF)) * 0x100000001B3ull;
    };
    for (std::uint32_t i = 0; i < m_Resources.size(); ++i) {
        const Resource& resource = m_Resources[i];
        if (!resource.Transient) continue;
        add(i);
        // Offset 0 is a real place, so an unused texture is hashed as all ones.
        add(resource.FirstPass < 0 ? ~0ull : resource.Offset);
        add(resource.HeapClass);
        add(Pack(resource.Desc.Width, resource.Desc.Height));
        add(Pack(resource.Desc.Format, resource.Desc.Flags));
    }
    add(m_HeapSizes[0]);
    add(m_HeapSizes[1]);
    return hash;
}

// ---- Caches ------------------------------------------------------------------------------------------------------

void RenderGraph::BuildPlacementKey(bool mixedHeaps, bool aliasing) {
    // Holds the values themselves, not a hash, so a match is exact. Bit 0 of a resource's first
    // word tells whether two description words follow. A new input to placement or barrier
    // planning must be added here or in BuildBarrierKey.
    m_Key.clear();
    m_Key.push_back(mixedHeaps | std::uint64_t{aliasing} << 1);
    for (const Resource& resource : m_Resources) {
        m_Key.push_back(resource.Transient | std::uint64_t{resource.Tracker != nullptr} << 1 |
                        std::uint64_t{resource.HasFinalState} << 2);
        m_Key.push_back(Pack(resource.InitialState, resource.FinalState));
        if (!resource.Transient) continue;
        m_Key.push_back(Pack(resource.Desc.Width, resource.Desc.Height));
        m_Key.push_back(Pack(resource.Desc.Format, resource.Desc.Flags));
    }
    m_Key.push_back(~0ull);
    for (const Pass& pass : m_Passes) {
        m_Key.push_back(Pack(pass.Flags, pass.Uses.size()));
        for (const Use& use : pass.Uses) {
            // From bit 33 up come Clears, Writes, Reads and the resource index, above the state in
            // the low 32 bits. Resource 2, only written, in state 0x4 gives 18 << 33 | 4.
            const std::uint64_t access = ((std::uint64_t{use.Resource} << 1 | use.Reads) << 1 | use.Writes) << 1;
            m_Key.push_back((access | use.Clears) << 33 | use.State);
        }
    }
}

bool RenderGraph::RestorePlacement() {
    const auto entry =
        std::find_if(m_Cache.begin(), m_Cache.end(), [this](const CacheEntry& e) { return e.Key == m_Key; });
    if (entry == m_Cache.end()) return false;
    // Equal keys mean equal resource counts, so Placements[i] exists. Imports take their lifetime
    // alone: their Size came with the import and is not part of the key.
    for (std::size_t i = 0; i < m_Resources.size(); ++i) {
        const Placement& placement = entry->Placements[i];
        Resource& resource = m_Resources[i];
        resource.FirstPass = placement.FirstPass;
        resource.LastPass = placement.LastPass;
        if (!resource.Transient) continue;
        resource.Size = placement.Size;
        resource.Alignment = placement.Alignment;
        resource.Offset = placement.Offset;
        resource.HeapClass = placement.HeapClass;
        resource.Aliased = placement.Aliased;
    }
    m_Messages.insert(m_Messages.end(), entry->Messages.begin(), entry->Messages.end());
    m_HeapSizes = entry->HeapSizes;
    m_LayoutHash = entry->LayoutHash;
    entry->Stamp = ++m_Stamp;
    m_CacheIndex = static_cast<std::int32_t>(entry - m_Cache.begin());
    return true;
}

void RenderGraph::StorePlacement(std::size_t firstMessage) {
    CacheEntry& entry = PickSlot(m_Cache, kMaxCachedFrames);
    entry.Key = m_Key;
    entry.Placements.clear();
    for (const Resource& r : m_Resources)
        entry.Placements.push_back({r.Size, r.Alignment, r.Offset, r.HeapClass, r.FirstPass, r.LastPass, r.Aliased});
    entry.Messages.assign(m_Messages.begin() + static_cast<std::ptrdiff_t>(firstMessage), m_Messages.end());
    entry.HeapSizes = m_HeapSizes;
    entry.LayoutHash = m_LayoutHash;
    // Plans of a replaced frame must go: their keys hold no passes or uses, so one could match
    // this frame by chance.
    entry.Plans.clear();
    entry.Stamp = ++m_Stamp;
    m_CacheIndex = static_cast<std::int32_t>(&entry - m_Cache.data());
}

void RenderGraph::BuildBarrierKey(bool split) {
    // The entry already fixes passes and uses; split, Fresh and the start states can still differ.
    // StorePlacement has copied m_Key, so it is free for reuse.
    m_Key.clear();
    m_Key.push_back(split);
    for (const Resource& resource : m_Resources) m_Key.push_back(Pack(resource.Fresh, StartState(resource)));
}

bool RenderGraph::RestoreBarriers(CacheEntry& entry) {
    for (BarrierPlan& plan : entry.Plans) {
        if (plan.Key != m_Key) continue;
        // Ends of 2, 2, 5 give pass 0 the barriers 0 and 1, pass 1 none and pass 2 the barriers 2
        // to 4.
        std::uint32_t first = 0;
        for (std::size_t i = 0; i < m_Passes.size(); ++i) {
            m_Passes[i].Barriers.assign(plan.Barriers.begin() + first, plan.Barriers.begin() + plan.Ends[i]);
            first = plan.Ends[i];
        }
        m_EndBarriers = plan.EndBarriers;
        // Execute writes these states to the trackers, so a restored plan must bring them along.
        m_States = plan.FinalStates;
        plan.Stamp = ++m_Stamp;
        return true;
    }
    return false;
}

void RenderGraph::StoreBarriers(CacheEntry& entry) {
    BarrierPlan& plan = PickSlot(entry.Plans, kMaxCachedPlans);
    plan.Key = m_Key;
    plan.Barriers.clear();
    plan.Ends.clear();
    // Flattened after the whole frame is planned, since a split transition adds its Begin to an
    // earlier pass.
    for (const Pass& pass : m_Passes) {
        plan.Barriers.insert(plan.Barriers.end(), pass.Barriers.begin(), pass.Barriers.end());
        plan.Ends.push_back(static_cast<std::uint32_t>(plan.Barriers.size()));
    }
    plan.EndBarriers = m_EndBarriers;
    plan.FinalStates = m_States;
    plan.Stamp = ++m_Stamp;
}

} // namespace Engine
