#pragma once

#include "Platform/Direct3D12/Objects.h"

namespace SoftwareDevice {

/// Results of timestamps and occlusion queries, 64 bits each.
class QueryHeap final : public DeviceChild<ID3D12QueryHeap> {
public:
    QueryHeap(Device* device, const D3D12_QUERY_HEAP_DESC& description)
        : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_QUERY_HEAP),
          m_Type(description.Type),
          Results(description.Count),
          Batches(description.Count) {}

    bool IsTimestamps() const { return m_Type == D3D12_QUERY_HEAP_TYPE_TIMESTAMP; }

    /// Whether the heap has these queries and they are of this type.
    bool Accepts(D3D12_QUERY_TYPE type, UINT first, UINT count) const {
        return (type == D3D12_QUERY_TYPE_TIMESTAMP) == IsTimestamps() && first <= Results.size() &&
               count <= Results.size() - first;
    }

private:
    D3D12_QUERY_HEAP_TYPE m_Type;

public:
    std::vector<std::atomic<UINT64>> Results;
    std::vector<UINT64> Batches; ///< the batch of draws in which each query began last
};

/// What one indirect command does, checked against its root signature.
class CommandSignature final : public DeviceChild<ID3D12CommandSignature> {
public:
    CommandSignature(Device* device, const D3D12_COMMAND_SIGNATURE_DESC& description)
        : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_COMMAND_SIGNATURE),
          ByteStride(description.ByteStride),
          Arguments(description.pArgumentDescs, description.pArgumentDescs + description.NumArgumentDescs) {}

    const UINT ByteStride;
    const std::vector<D3D12_INDIRECT_ARGUMENT_DESC> Arguments;
};

/// The bytes that an argument takes in an indirect command.
inline UINT GetArgumentSize(const D3D12_INDIRECT_ARGUMENT_DESC& argument) {
    switch (argument.Type) {
    case D3D12_INDIRECT_ARGUMENT_TYPE_DRAW:
        return sizeof(D3D12_DRAW_ARGUMENTS);
    case D3D12_INDIRECT_ARGUMENT_TYPE_DRAW_INDEXED:
        return sizeof(D3D12_DRAW_INDEXED_ARGUMENTS);
    case D3D12_INDIRECT_ARGUMENT_TYPE_DISPATCH:
        return sizeof(D3D12_DISPATCH_ARGUMENTS);
    case D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW:
        return sizeof(D3D12_VERTEX_BUFFER_VIEW);
    case D3D12_INDIRECT_ARGUMENT_TYPE_INDEX_BUFFER_VIEW:
        return sizeof(D3D12_INDEX_BUFFER_VIEW);
    case D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT:
        return 4 * argument.Constant.Num32BitValuesToSet;
    default:
        return sizeof(D3D12_GPU_VIRTUAL_ADDRESS);
    }
}

} // namespace SoftwareDevice
