/*
 * Collects a frame's passes and the resources they use, works out the barriers between them and
 * records the result on a command list. Uses are merged to one per resource and pass as they are
 * declared. PlanBarriers then walks the passes in order, following each resource's state in
 * m_States, or takes a finished plan from the cache entry that Compile chose. Execute issues a
 * pass's barriers ahead of its recorder and finally writes the states to the trackers, where a
 * later frame's planning starts.
 */
#include "Renderer/RenderGraph.h"

#include "Core/Profile.h"
#include "RHI/Events.h"

#include <algorithm>
#include <fmt/format.h>

namespace Engine {

namespace {

struct NamedState {
    std::uint32_t Bit;
    const char* Name;
};

constexpr NamedState kStateNames[] = {
    {0x1, "VERTEX_CONSTANT"},     {0x2, "INDEX"},
    {0x4, "RENDER_TARGET"},       {0x8, "UAV"},
    {0x10, "DEPTH_WRITE"},        {0x20, "DEPTH_READ"},
    {0x40, "SRV_NON_PIXEL"},      {0x80, "SRV_PIXEL"},
    {0x200, "INDIRECT_ARGUMENT"}, {0x400, "COPY_DEST"},
    {0x800, "COPY_SOURCE"},       {0x400000, "RT_ACCELERATION_STRUCTURE"},
};

// The acceleration structure state 0x400000 is not in this mask, so it does not combine with other
// states.
constexpr std::uint32_t kReadStates = 0x2AE3;

/// Read states combine; every other state stands alone.
bool IsReadState(std::uint32_t state) {
    return state != 0 && (state & ~kReadStates) == 0;
}

} // namespace

// ---- Declaration -------------------------------------------------------------------------------------------------

void RenderGraph::Reset() {
    // The emptied vectors keep their capacity and AddPass hands them out again, so a steady frame
    // allocates no new lists. m_Cache stays: its entries outlive the frame.
    for (Pass& pass : m_Passes) {
        pass.Uses.clear();
        pass.Barriers.clear();
        m_SpareUses.push_back(std::move(pass.Uses));
        m_SpareBarriers.push_back(std::move(pass.Barriers));
    }
    m_Passes.clear();
    m_Groups.clear();
    m_Resources.clear();
    m_EndBarriers.clear();
    m_Messages.clear();
    m_CurrentGroup = -1;
    m_HeapSizes = {};
    m_LayoutHash = 0;
}

// The returned index stands for the resource until Reset. Without a tracker, planning starts from
// InitialState, which is 0 (COMMON) here, and no state is carried over to the next frame.
std::uint32_t RenderGraph::ImportResource(const char* name, ID3D12Resource* resource, D3D12_RESOURCE_STATES* tracker,
                                          std::uint64_t size) {
    Resource& imported = m_Resources.emplace_back();
    imported.Name = name;
    imported.Native = resource;
    imported.Tracker = tracker;
    imported.Size = size;
    return static_cast<std::uint32_t>(m_Resources.size() - 1);
}

std::uint32_t RenderGraph::ImportWithStates(const char* name, ID3D12Resource* resource, D3D12_RESOURCE_STATES initial,
                                            D3D12_RESOURCE_STATES final) {
    const std::uint32_t index = ImportResource(name, resource, nullptr, 0);
    m_Resources[index].InitialState = initial;
    m_Resources[index].FinalState = final;
    m_Resources[index].HasFinalState = true;
    return index;
}

std::uint32_t RenderGraph::ImportBuffer(const char* name, ID3D12Resource* resource) {
    return ImportResource(name, resource, nullptr, 0);
}

std::uint32_t RenderGraph::CreateTransientTexture(const char* name, const TextureDesc& desc) {
    Resource& texture = m_Resources.emplace_back();
    texture.Name = name;
    texture.Transient = true;
    texture.Desc = desc;
    return static_cast<std::uint32_t>(m_Resources.size() - 1);
}

void RenderGraph::BeginGroup(const char* name, bool timed) {
    m_CurrentGroup = static_cast<std::int32_t>(m_Groups.size());
    m_Groups.push_back({name, timed});
}

RenderGraph::PassHandle RenderGraph::AddPass(const char* name, Recorder record, std::uint32_t flags) {
    const auto index = static_cast<std::uint32_t>(m_Passes.size());
    Pass& pass = m_Passes.emplace_back();
    pass.Name = name;
    pass.Record = std::move(record);
    pass.Flags = flags;
    pass.Group = m_CurrentGroup;
    if (m_CurrentGroup >= 0) {
        Group& group = m_Groups[m_CurrentGroup];
        // A new group has First 1 and Last 0, which marks it as empty. Its first pass, say 4, sets
        // both to 4; pass 5 then moves Last alone.
        if (group.Last < group.First) group.First = index;
        group.Last = index;
    }

    if (!m_SpareUses.empty()) {
        pass.Uses = std::move(m_SpareUses.back());
        m_SpareUses.pop_back();
    }
    if (!m_SpareBarriers.empty()) {
        pass.Barriers = std::move(m_SpareBarriers.back());
        m_SpareBarriers.pop_back();
    }
    return {*this, index};
}

// Keeps one use per resource in a pass: the barriers are issued together before the pass, so there
// is no place for a change of state inside it.
void RenderGraph::UseResource(std::uint32_t pass, std::uint32_t resource, std::uint32_t state, bool reads, bool writes,
                              bool clears) {
    if (resource == kNone) return;

    std::vector<Use>& uses = m_Passes[pass].Uses;
    const auto existing =
        std::find_if(uses.begin(), uses.end(), [&](const Use& use) { return use.Resource == resource; });
    if (existing == uses.end()) {
        uses.push_back({resource, state, reads, writes, clears && !reads});
        return;
    }

    // Reading in several ways at once is one use in the combined state.
    const bool onlyRead = IsReadState(existing->State) && IsReadState(state) && !existing->Writes && !writes;
    if (existing->State == state || onlyRead) {
        existing->State |= state;
        existing->Reads |= reads;
        existing->Writes |= writes;
        // Reads is already updated here, so a read from either use cancels the clear.
        existing->Clears = (existing->Clears || clears) && !existing->Reads;
        return;
    }
    // The first state stands and the second use is dropped; the message makes Compile return
    // false.
    m_Messages.push_back(fmt::format("Pass \"{}\" uses \"{}\" in two states ({} and {})", m_Passes[pass].Name,
                                     m_Resources[resource].Name, StateName(existing->State), StateName(state)));
}

std::string RenderGraph::StateName(std::uint32_t state) {
    if (state == 0) return "COMMON/PRESENT";
    std::string name;
    for (const NamedState& named : kStateNames) {
        if (!(state & named.Bit)) continue;
        if (!name.empty()) name += '|';
        name += named.Name;
    }
    return name.empty() ? fmt::format("{:#x}", state) : name;
}

// ---- Barriers ----------------------------------------------------------------------------------------------------

std::uint32_t RenderGraph::StartState(const Resource& resource) const {
    return resource.Tracker ? static_cast<std::uint32_t>(*resource.Tracker) : resource.InitialState;
}

// Can run again for the same frame, as the old lists are emptied first. Fresh and the start states
// must be settled by then, since the plan and its cache key depend on them.
void RenderGraph::PlanBarriers(bool split) {
    for (Pass& pass : m_Passes) pass.Barriers.clear();
    m_EndBarriers.clear();

    // Compile leaves m_CacheIndex at -1 unless it restored or stored an entry for this very frame.
    CacheEntry* entry = m_CachesEnabled && m_CacheIndex >= 0 ? &m_Cache[m_CacheIndex] : nullptr;
    if (entry) {
        BuildBarrierKey(split);
        if (RestoreBarriers(*entry)) return;
    }

    // Prefix sums: if the second of three passes is parallel, the entries are 0, 0, 1, 1. Equal
    // entries at a and b mean that passes a to b - 1 include no parallel one.
    m_ParallelBefore.assign(m_Passes.size() + 1, 0);
    for (std::size_t i = 0; i < m_Passes.size(); ++i)
        m_ParallelBefore[i + 1] = m_ParallelBefore[i] + ((m_Passes[i].Flags & ParallelCommandLists) != 0);
    m_LastUse.assign(m_Resources.size(), -1);
    m_Written.assign(m_Resources.size(), false);
    m_States.resize(m_Resources.size());
    for (std::size_t i = 0; i < m_Resources.size(); ++i) m_States[i] = StartState(m_Resources[i]);

    for (std::uint32_t pass = 0; pass < m_Passes.size(); ++pass)
        for (const Use& use : m_Passes[pass].Uses) PlanUse(pass, use, split);

    for (std::uint32_t i = 0; i < m_Resources.size(); ++i) {
        const Resource& resource = m_Resources[i];
        if (!resource.Transient && resource.HasFinalState && m_States[i] != resource.FinalState)
            m_EndBarriers.push_back({BarrierKind::Transition, i, m_States[i], resource.FinalState});
    }
    if (entry) StoreBarriers(*entry);
}

void RenderGraph::PlanUse(std::uint32_t passIndex, const Use& use, bool split) {
    std::vector<Barrier>& barriers = m_Passes[passIndex].Barriers;
    const Resource& resource = m_Resources[use.Resource];
    std::uint32_t& state = m_States[use.Resource];
    const std::int32_t last = m_LastUse[use.Resource];

    // Memory that held something else must be taken over, and a render target or depth buffer there initialised.
    if (resource.Transient && last < 0 && resource.Fresh) {
        barriers.push_back({BarrierKind::Aliasing, use.Resource});
        std::uint32_t target = 0;
        if (resource.Desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET)
            target = D3D12_RESOURCE_STATE_RENDER_TARGET;
        else if (resource.Desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL)
            target = D3D12_RESOURCE_STATE_DEPTH_WRITE;
        // A clear in the target state initialises the texture by itself. Otherwise a discard does
        // it in the target state, before the texture moves on: a render target in COMMON that is
        // first used as UAV gets Aliasing, Transition 0 to 0x4, Discard and Transition 0x4 to 0x8.
        if (target && !(use.Clears && use.State == target)) {
            if (state != target) barriers.push_back({BarrierKind::Transition, use.Resource, state, target});
            state = target;
            barriers.push_back({BarrierKind::Discard, use.Resource, target, target});
        }
    }

    // A state of 0xC0 already covers a read in 0x80, so it stays without a barrier. From 0x80 to
    // 0xC0 a transition is needed, since 0x40 is missing.
    const bool contained = IsReadState(use.State) && IsReadState(state) && (use.State & ~state) == 0;
    if (use.State != state && !contained) {
        // With other passes in between, the transition can run beside them.
        const bool room = last >= 0 && static_cast<std::int32_t>(passIndex) - last >= 2 &&
                          m_ParallelBefore[last + 1] == m_ParallelBefore[passIndex];
        // A resource last used in pass 2 and needed in pass 5 gets Begin before pass 3 and End
        // before pass 5, provided that passes 3 and 4 are not parallel. Pass 3 is already planned,
        // so Begin joins the end of its list.
        if (split && room) {
            m_Passes[last + 1].Barriers.push_back({BarrierKind::Begin, use.Resource, state, use.State});
            barriers.push_back({BarrierKind::End, use.Resource, state, use.State});
        } else {
            barriers.push_back({BarrierKind::Transition, use.Resource, state, use.State});
        }
        state = use.State;
    } else if (last >= 0 && m_Written[use.Resource] && state == D3D12_RESOURCE_STATE_UNORDERED_ACCESS) {
        // The state stays the same, so no transition separates the two passes; a write by the
        // previous use needs this barrier instead.
        barriers.push_back({BarrierKind::Uav, use.Resource});
    }

    m_LastUse[use.Resource] = static_cast<std::int32_t>(passIndex);
    // Overwritten, not accumulated: it describes the latest use alone, unlike in FindLifetimes.
    m_Written[use.Resource] = use.Writes;
}

// ---- Recording ---------------------------------------------------------------------------------------------------

void RenderGraph::Execute(const ComPtr<ID3D12GraphicsCommandList4>& list, const TimestampCallback& timestamp) {
    // The list is a reference to the caller's pointer, and Get() is called anew each time because
    // a pass may replace the list. A raw pointer kept across Record could go stale.
    for (std::uint32_t i = 0; i < m_Passes.size(); ++i) {
        const Pass& pass = m_Passes[i];
        const Group* group = pass.Group >= 0 ? &m_Groups[pass.Group] : nullptr;
        if (group && group->First == i) RHI::BeginEvent(list.Get(), group->Name);
        IssueBarriers(list.Get(), pass.Barriers);

        const bool ownLists = pass.Flags & ParallelCommandLists;
        // A pass with its own lists may swap the list, which would begin this event on one list
        // and end it on another.
        if (!ownLists) RHI::BeginEvent(list.Get(), pass.Name);
        if (pass.Record) {
            TraceScope scope(pass.Name);
            pass.Record(list.Get());
        }
        if (!ownLists) RHI::EndEvent(list.Get());

        // Inside a group a pass's own Timed flag has no effect: one timestamp after the last pass
        // covers the run.
        if (group && group->Last == i) {
            RHI::EndEvent(list.Get());
            if (group->IsTimed) timestamp(group->Name);
        } else if (!group && (pass.Flags & Timed)) {
            timestamp(pass.Name);
        }
    }
    IssueBarriers(list.Get(), m_EndBarriers);

    // Saved when recorded, not when the GPU gets there, so lists must be submitted in the order of
    // recording.
    for (std::size_t i = 0; i < m_Resources.size(); ++i)
        if (m_Resources[i].Tracker) *m_Resources[i].Tracker = static_cast<D3D12_RESOURCE_STATES>(m_States[i]);
}

void RenderGraph::IssueBarriers(ID3D12GraphicsCommandList4* list, const std::vector<Barrier>& barriers) {
    const auto submit = [&] {
        if (!m_Batch.empty()) list->ResourceBarrier(static_cast<UINT>(m_Batch.size()), m_Batch.data());
        m_Batch.clear();
    };
    for (const Barrier& barrier : barriers) {
        ID3D12Resource* resource = m_Resources[barrier.Resource].Native;
        if (!resource) continue;
        if (barrier.Kind == BarrierKind::Discard) {
            // A discard is a command, not a barrier: the aliasing and transition queued before it
            // must reach the list first.
            submit();
            list->DiscardResource(resource, nullptr);
            continue;
        }

        D3D12_RESOURCE_BARRIER& native = m_Batch.emplace_back();
        native = {};
        if (barrier.Kind == BarrierKind::Uav) {
            native.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV;
            native.UAV.pResource = resource;
        } else if (barrier.Kind == BarrierKind::Aliasing) {
            native.Type = D3D12_RESOURCE_BARRIER_TYPE_ALIASING;
            // pResourceBefore stays null, which in D3D12 stands for whichever resource held the
            // memory.
            native.Aliasing.pResourceAfter = resource;
        } else {
            native.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION;
            native.Flags = barrier.Kind == BarrierKind::Begin ? D3D12_RESOURCE_BARRIER_FLAG_BEGIN_ONLY
                           : barrier.Kind == BarrierKind::End ? D3D12_RESOURCE_BARRIER_FLAG_END_ONLY
                                                              : D3D12_RESOURCE_BARRIER_FLAG_NONE;
            native.Transition.pResource = resource;
            native.Transition.Subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES;
            native.Transition.StateBefore = static_cast<D3D12_RESOURCE_STATES>(barrier.Before);
            native.Transition.StateAfter = static_cast<D3D12_RESOURCE_STATES>(barrier.After);
        }
    }
    submit();
}

} // namespace Engine
