#pragma once

#include "RHI/Direct3D.h"

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace Engine {

/// The passes of one frame and the resources they touch. The renderer declares them in the order in which they run;
/// the graph finds memory for the textures that live only within the frame, puts the barriers between the passes and
/// records them all.
///
///     graph.Reset();
///     auto color = graph.CreateTransientTexture("Color", {1280, 720, DXGI_FORMAT_R8G8B8A8_UNORM, ...});
///     auto pass = graph.AddPass("Sky", [=](ID3D12GraphicsCommandList4* list) { ... }, RenderGraph::Timed);
///     pass.Use(color, D3D12_RESOURCE_STATE_RENDER_TARGET, RenderGraph::Clear);
///     graph.Compile(...); heaps.Allocate(...); graph.PlanBarriers(true); graph.Execute(list, ...);
///
/// Names are not copied: they must live until the next Reset.
class RenderGraph {
public:
    using Recorder = std::function<void(ID3D12GraphicsCommandList4*)>;
    using TimestampCallback = std::function<void(const char* name)>;

    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    enum PassFlags : std::uint32_t {
        Timed = 1,                ///< A GPU timestamp named after the pass follows it.
        ParallelCommandLists = 2, ///< The pass records on command lists of its own.
    };

    /// What a pass does with a resource.
    enum Access : std::uint32_t {
        Read = 1,  ///< Needs what earlier passes left.
        Write = 2, ///< Changes some of it.
        ReadWrite = 3,
        Clear = Write | 4 ///< Replaces all of it: nothing earlier need be kept.
    };

    struct Use {
        std::uint32_t Resource = 0;
        std::uint32_t State = 0;
        bool Reads = false, Writes = false, Clears = false;
    };

    enum class BarrierKind : std::uint8_t { Transition, Begin, End, Uav, Aliasing, Discard };

    struct Barrier {
        BarrierKind Kind = BarrierKind::Transition;
        std::uint32_t Resource = 0;
        std::uint32_t Before = 0, After = 0;
    };

    struct Pass {
        const char* Name = nullptr;
        Recorder Record;
        std::uint32_t Flags = 0;
        std::int32_t Group = -1;
        std::vector<Use> Uses;
        std::vector<Barrier> Barriers; ///< Issued before the pass.
    };

    /// A named run of passes that is timed as one.
    struct Group {
        const char* Name = nullptr;
        bool IsTimed = false;
        std::uint32_t First = 1, Last = 0;
    };

    struct TextureDesc {
        std::uint32_t Width = 1, Height = 1;
        DXGI_FORMAT Format = DXGI_FORMAT_UNKNOWN;
        D3D12_RESOURCE_FLAGS Flags = D3D12_RESOURCE_FLAG_NONE;
        bool operator==(const TextureDesc&) const = default;
    };

    struct Resource {
        const char* Name = nullptr;
        bool Transient = false;
        ID3D12Resource* Native = nullptr;         ///< Null when it only keeps passes in order.
        D3D12_RESOURCE_STATES* Tracker = nullptr; ///< Holds the state between frames.
        std::uint32_t InitialState = 0, FinalState = 0;
        bool HasFinalState = false;
        TextureDesc Desc;
        std::uint64_t Size = 0, Alignment = 0;
        std::uint32_t HeapClass = 0;
        std::uint64_t Offset = 0;
        bool Aliased = false; ///< Shares its memory with another texture of the frame.
        bool Fresh = false;   ///< Its memory held something else before its first use.
        std::int32_t FirstPass = -1, LastPass = -1;
    };

    /// Declares the uses of one pass.
    class PassHandle {
    public:
        PassHandle(RenderGraph& graph, std::uint32_t index) : m_Graph(&graph), m_Index(index) {}
        /// Nothing happens for kNone, so a resource that isn't there this frame needs no test.
        PassHandle& Use(std::uint32_t resource, std::uint32_t state, std::uint32_t access) {
            m_Graph->UseResource(m_Index, resource, state, access & Read, access & Write, access & 4);
            return *this;
        }
        std::uint32_t Index() const { return m_Index; }

    private:
        RenderGraph* m_Graph;
        std::uint32_t m_Index;
    };

    // ---- Declaring a frame ----

    /// Forgets the last frame.
    void Reset();
    std::uint32_t ImportResource(const char* name, ID3D12Resource* resource, D3D12_RESOURCE_STATES* tracker,
                                 std::uint64_t size);
    /// The resource is in `initial` when the frame begins and is left in `final`.
    std::uint32_t ImportWithStates(const char* name, ID3D12Resource* resource, D3D12_RESOURCE_STATES initial,
                                   D3D12_RESOURCE_STATES final);
    std::uint32_t ImportBuffer(const char* name, ID3D12Resource* resource);
    std::uint32_t CreateTransientTexture(const char* name, const TextureDesc& desc);

    void BeginGroup(const char* name, bool timed);
    void EndGroup() { m_CurrentGroup = -1; }

    PassHandle AddPass(const char* name, Recorder record, std::uint32_t flags);
    void UseResource(std::uint32_t pass, std::uint32_t resource, std::uint32_t state, bool reads, bool writes,
                     bool clears);

    // ---- Compiling and recording it ----

    using AllocationInfoCallback = std::function<D3D12_RESOURCE_ALLOCATION_INFO(const TextureDesc&)>;

    /// Finds lifetimes and memory. False when there are messages; the frame can be recorded all the same.
    bool Compile(const AllocationInfoCallback& allocationInfo, bool mixedHeaps, bool aliasing);
    /// Runs after the transient textures have their resources.
    void PlanBarriers(bool split);
    /// A pass may close the list and put another in its place, where recording goes on.
    void Execute(const ComPtr<ID3D12GraphicsCommandList4>& list, const TimestampCallback& timestamp);
    /// Frames shaped like a recent one skip the work of the two steps above.
    void EnableCaches(bool enabled) { m_CachesEnabled = enabled; }

    // ---- Reading a compiled frame ----

    const std::vector<Pass>& GetPasses() const { return m_Passes; }
    std::vector<Resource>& GetResources() { return m_Resources; }
    const std::vector<Resource>& GetResources() const { return m_Resources; }
    const std::vector<Barrier>& GetEndBarriers() const { return m_EndBarriers; }
    const std::vector<std::string>& GetMessages() const { return m_Messages; }
    std::uint64_t GetHeapSize(std::uint32_t heapClass) const { return m_HeapSizes[heapClass]; }
    std::uint64_t GetLayoutHash() const { return m_LayoutHash; }

    /// Passes, barriers and memory as text for a developer.
    std::string DumpText() const;
    std::string DumpGraphviz() const;

    static std::string StateName(std::uint32_t state);

private:
    /// What compilation found for one resource.
    struct Placement {
        std::uint64_t Size, Alignment, Offset;
        std::uint32_t HeapClass;
        std::int32_t FirstPass, LastPass;
        bool Aliased;
    };
    struct BarrierPlan {
        std::vector<std::uint64_t> Key;
        std::vector<Barrier> Barriers;   ///< Of all passes ...
        std::vector<std::uint32_t> Ends; ///< ... and where each pass's end.
        std::vector<Barrier> EndBarriers;
        std::vector<std::uint32_t> FinalStates;
        std::uint64_t Stamp = 0;
    };
    struct CacheEntry {
        std::vector<std::uint64_t> Key;
        std::vector<Placement> Placements;
        std::vector<std::string> Messages;
        std::array<std::uint64_t, 2> HeapSizes{};
        std::uint64_t LayoutHash = 0;
        std::vector<BarrierPlan> Plans;
        std::uint64_t Stamp = 0;
    };
    struct BarrierCounts {
        std::size_t Transitions = 0, Split = 0, Uav = 0, Aliasing = 0, Discards = 0;
        std::size_t Total() const { return Transitions + Split + Uav + Aliasing + Discards; }
    };

    void BuildPlacementKey(bool mixedHeaps, bool aliasing);
    bool RestorePlacement();
    void StorePlacement(std::size_t firstMessage);
    void FindLifetimes();
    void PlaceTextures(const AllocationInfoCallback& allocationInfo, bool mixedHeaps, bool aliasing);
    std::uint64_t FindOffset(const Resource& resource, const std::vector<std::uint32_t>& placed) const;
    std::uint64_t HashLayout() const;

    void BuildBarrierKey(bool split);
    bool RestoreBarriers(CacheEntry& entry);
    void StoreBarriers(CacheEntry& entry);
    void PlanUse(std::uint32_t pass, const Use& use, bool split);
    std::uint32_t StartState(const Resource& resource) const;
    void IssueBarriers(ID3D12GraphicsCommandList4* list, const std::vector<Barrier>& barriers);

    BarrierCounts CountBarriers() const;

    std::vector<Pass> m_Passes;
    std::vector<Group> m_Groups;
    std::int32_t m_CurrentGroup = -1;
    std::vector<Resource> m_Resources;
    std::vector<Barrier> m_EndBarriers;
    std::vector<std::string> m_Messages;
    std::array<std::uint64_t, 2> m_HeapSizes{};
    std::uint64_t m_LayoutHash = 0;
    std::vector<std::vector<Use>> m_SpareUses;
    std::vector<std::vector<Barrier>> m_SpareBarriers;

    // Working data of the two compile steps.
    std::vector<bool> m_Written;
    std::vector<std::uint32_t> m_ParallelBefore; ///< Entry i: passes before i that record in parallel.
    std::vector<std::int32_t> m_LastUse;
    std::vector<std::uint32_t> m_States; ///< After planning: each resource's state when the frame ends.
    std::vector<D3D12_RESOURCE_BARRIER> m_Batch;

    std::vector<std::uint64_t> m_Key;
    std::vector<CacheEntry> m_Cache;
    std::int32_t m_CacheIndex = -1;
    std::uint64_t m_Stamp = 0;
    bool m_CachesEnabled = false;
};

/// The memory of the graph's transient textures: heaps that only grow, and the textures placed in them, kept for the
/// next frame of the same layout.
class TransientHeaps {
public:
    using RetireList = RHI::RetireList;

    void SetDevice(ID3D12Device* device, bool mixedHeaps);
    bool HasMixedHeaps() const { return m_MixedHeaps; }

    D3D12_RESOURCE_ALLOCATION_INFO AllocationInfo(const RenderGraph::TextureDesc& desc);
    /// Gives every transient texture of a compiled graph its resource.
    void Allocate(RenderGraph& graph, RetireList& retire);
    void ReleaseAll(RetireList& retire);
    std::uint64_t TotalSize() const { return m_HeapSizes[0] + m_HeapSizes[1]; }

private:
    struct Slot {
        ComPtr<ID3D12Resource> Resource;
        D3D12_RESOURCE_STATES State = D3D12_RESOURCE_STATE_COMMON;
    };
    struct PlacedSet {
        std::uint64_t LayoutHash = 0;
        std::uint64_t Stamp = 0;
        std::vector<Slot> Slots; ///< One a transient texture, in the graph's order.
    };
    struct KnownSize {
        RenderGraph::TextureDesc Desc;
        D3D12_RESOURCE_ALLOCATION_INFO Info;
    };

    void GrowHeaps(const RenderGraph& graph, RetireList& retire);
    PlacedSet& FindSet(RenderGraph& graph, RetireList& retire);
    void PlaceTexture(const RenderGraph& graph, const RenderGraph::Resource& resource, std::uint32_t index, Slot& slot);

    ID3D12Device* m_Device = nullptr;
    bool m_MixedHeaps = false;
    std::vector<KnownSize> m_KnownSizes;
    std::array<ComPtr<ID3D12Heap>, 2> m_Heaps;
    std::array<std::uint64_t, 2> m_HeapSizes{};
    std::vector<PlacedSet> m_Sets;
    std::uint64_t m_Frame = 0;
    std::uint64_t m_LastLayout = 0;
};

} // namespace Engine
