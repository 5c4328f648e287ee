#pragma once

#include "Platform/Direct3D12/DescriptorHeap.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <type_traits>

namespace SoftwareDevice {

class CommandSignature;
class PipelineState;
class QueryHeap;
class RootSignature;

/// What a command list records: plain records, one behind the other.
namespace Command {

enum class Op : UINT16 {
    Draw,
    Dispatch,
    ExecuteIndirect,
    CopyBuffer,
    CopyTexture,
    CopyResource,
    SetTopology,
    SetIndexBuffer,
    SetVertexBuffer,
    SetViewport,
    SetScissor,
    SetBlendFactor,
    SetTargets,
    SetPipeline,
    Barrier,
    SetRootSignature,
    SetRootConstants,
    SetRootView,
    SetRootTable,
    SetHeaps,
    ClearTarget,
    ClearWritable,
    Discard,
    BeginQuery,
    EndQuery,
    ResolveQueries,
    Marker,
    BuildStructure,
    StructureSize,
    CopyStructure,
};

struct Draw {
    static constexpr Op kOp = Op::Draw;
    UINT Count, Instances, First;
    INT BaseVertex;
    UINT FirstInstance;
    bool Indexed;
};
struct Dispatch {
    static constexpr Op kOp = Op::Dispatch;
    UINT X, Y, Z;
};
struct ExecuteIndirect {
    static constexpr Op kOp = Op::ExecuteIndirect;
    CommandSignature* Signature;
    UINT MaxCommands;
    Resource *Arguments, *Count;
    UINT64 ArgumentOffset, CountOffset;
};
struct CopyBuffer {
    static constexpr Op kOp = Op::CopyBuffer;
    Resource *To, *From;
    UINT64 ToOffset, FromOffset, Bytes;
};
struct CopyTexture {
    static constexpr Op kOp = Op::CopyTexture;
    /// A subresource, or a stretch of a buffer laid out as one.
    struct Place {
        Resource* Where;
        bool IsBuffer;
        UINT Subresource;
        D3D12_PLACED_SUBRESOURCE_FOOTPRINT Footprint;
    };
    Place To, From;
    UINT X, Y, Z;
    bool HasBox;
    D3D12_BOX Box;
};
struct CopyResource {
    static constexpr Op kOp = Op::CopyResource;
    Resource *To, *From;
};
struct SetTopology {
    static constexpr Op kOp = Op::SetTopology;
    D3D12_PRIMITIVE_TOPOLOGY Topology;
};
struct SetIndexBuffer {
    static constexpr Op kOp = Op::SetIndexBuffer;
    D3D12_INDEX_BUFFER_VIEW View;
};
struct SetVertexBuffer {
    static constexpr Op kOp = Op::SetVertexBuffer;
    UINT Slot;
    D3D12_VERTEX_BUFFER_VIEW View;
};
struct SetViewport {
    static constexpr Op kOp = Op::SetViewport;
    D3D12_VIEWPORT Viewport;
};
struct SetScissor {
    static constexpr Op kOp = Op::SetScissor;
    D3D12_RECT Rect;
};
struct SetBlendFactor {
    static constexpr Op kOp = Op::SetBlendFactor;
    float Factor[4];
};
struct SetTargets {
    static constexpr Op kOp = Op::SetTargets;
    UINT Count;
    TargetView Targets[8], Depth;
};
struct SetPipeline {
    static constexpr Op kOp = Op::SetPipeline;
    PipelineState* Pipeline;
};
struct Barrier {
    static constexpr Op kOp = Op::Barrier;
    D3D12_RESOURCE_BARRIER Value;
};
struct SetRootSignature {
    static constexpr Op kOp = Op::SetRootSignature;
    RootSignature* Signature;
    bool Compute;
};
/// The values lie behind the record.
struct SetRootConstants {
    static constexpr Op kOp = Op::SetRootConstants;
    UINT8 Parameter;
    bool Compute;
    UINT Offset, Count;
};
struct SetRootView {
    static constexpr Op kOp = Op::SetRootView;
    UINT8 Parameter;
    bool Compute;
    D3D12_GPU_VIRTUAL_ADDRESS Address;
};
struct SetRootTable {
    static constexpr Op kOp = Op::SetRootTable;
    UINT8 Parameter;
    bool Compute;
    D3D12_GPU_DESCRIPTOR_HANDLE Table;
};
/// Only the debug layer asks which heaps are bound: tables are found by their addresses.
struct SetHeaps {
    static constexpr Op kOp = Op::SetHeaps;
    DescriptorHeap* Heaps[2];
};
/// The rectangles lie behind the record; without any, the whole view is cleared.
struct ClearTarget {
    static constexpr Op kOp = Op::ClearTarget;
    TargetView View;
    UINT Bits[4];
    UINT Rects;
    bool Depth;
};
struct ClearWritable {
    static constexpr Op kOp = Op::ClearWritable;
    ResourceView View;
    Resource* Cleared;
    UINT Bits[4];
    UINT Rects;
    bool Integer;
};
struct Discard {
    static constexpr Op kOp = Op::Discard;
    Resource* Discarded;
};
struct BeginQuery {
    static constexpr Op kOp = Op::BeginQuery;
    QueryHeap* Heap;
    UINT Index;
};
struct EndQuery {
    static constexpr Op kOp = Op::EndQuery;
    QueryHeap* Heap;
    UINT Index;
};
struct ResolveQueries {
    static constexpr Op kOp = Op::ResolveQueries;
    QueryHeap* Heap;
    UINT First, Count;
    bool Binary;
    Resource* To;
    UINT64 Offset;
};
struct Marker {
    static constexpr Op kOp = Op::Marker;
    D3D12_AUTO_BREADCRUMB_OP Kind;
};
/// The geometry descriptions lie behind the record.
struct BuildStructure {
    static constexpr Op kOp = Op::BuildStructure;
    D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC Description;
    UINT Geometries;
};
struct StructureSize {
    static constexpr Op kOp = Op::StructureSize;
    D3D12_GPU_VIRTUAL_ADDRESS Structure, To;
};
struct CopyStructure {
    static constexpr Op kOp = Op::CopyStructure;
    D3D12_GPU_VIRTUAL_ADDRESS To, From;
};

} // namespace Command

/// A record as it lies in memory, at whatever address.
template <typename T>
T Read(const std::byte* record) {
    T value;
    std::memcpy(&value, record, sizeof(T));
    return value;
}

/// One object that a recording refers to, for the debug layer's check of lifetimes.
struct UsedObject {
    const ObjectBase* Object;
    UINT64 Serial;
};

/// The commands of one recording, and what belongs to them.
class Recording {
public:
    template <typename T>
    void Add(const T& command, const void* tail = nullptr, SIZE_T tailBytes = 0) {
        static_assert(std::is_trivially_copyable_v<T>);
        const SIZE_T bytes = (sizeof(Header) + sizeof(T) + tailBytes + 7) / 8 * 8;
        if (m_Size + bytes > m_Capacity) Grow(bytes);
        std::byte* to = m_Bytes.get() + m_Size;
        const Header header = {T::kOp, UINT(bytes)};
        std::memcpy(to, &header, sizeof(Header));
        std::memcpy(to + sizeof(Header), &command, sizeof(T));
        if (tailBytes) std::memcpy(to + sizeof(Header) + sizeof(T), tail, tailBytes);
        m_Size += bytes;
    }

    /// Walks through the commands: visit(op, record); it returns whether to go on.
    template <typename Visit>
    void ForEach(const Visit& visit) const {
        for (SIZE_T at = 0; at < m_Size;) {
            Header header;
            std::memcpy(&header, m_Bytes.get() + at, sizeof(Header));
            __builtin_prefetch(m_Bytes.get() + at + 1024); // from the cache of the core that recorded it
            if (!visit(header.Code, m_Bytes.get() + at + sizeof(Header))) return;
            at += header.Bytes;
        }
    }

    void Clear() {
        m_Size = 0;
        Used.clear();
        Operations.clear();
        Mistake.clear();
    }

    std::vector<UsedObject> Used;                     ///< only with the debug layer
    std::vector<D3D12_AUTO_BREADCRUMB_OP> Operations; ///< only with removal diagnostics
    std::string Mistake;                              ///< the first mistake made while recording
    std::atomic<UINT> Pending = 0;                    ///< executions that haven't finished

private:
    struct Header {
        Command::Op Code;
        UINT Bytes;
    };

    void Grow(SIZE_T bytes) {
        const SIZE_T capacity = std::max<SIZE_T>({m_Capacity * 2, m_Size + bytes, 4096});
        std::unique_ptr<std::byte[]> grown(new std::byte[capacity]);
        if (m_Size) std::memcpy(grown.get(), m_Bytes.get(), m_Size);
        m_Bytes = std::move(grown);
        m_Capacity = capacity;
    }

    std::unique_ptr<std::byte[]> m_Bytes;
    SIZE_T m_Size = 0, m_Capacity = 0;
};

} // namespace SoftwareDevice
