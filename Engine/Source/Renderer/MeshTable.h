#pragma once

#include "RHI/Direct3D.h"
#include "Renderer/Culling.h"
#include "View/MeshData.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// A mesh on the GPU.
struct MeshEntry {
    static constexpr std::uint32_t kNeverSkinned = 0xFFFFFFFF;

    bool Valid = false;
    std::uint64_t Bytes = 0;
    ComPtr<ID3D12Resource> VertexBuffer, IndexBuffer, Blas;
    D3D12_VERTEX_BUFFER_VIEW VertexView;
    D3D12_INDEX_BUFFER_VIEW IndexView;
    std::uint32_t VertexCount = 0, IndexCount = 0;
    std::uint32_t VertexSlot = 0, IndexSlot = 0; ///< Places of raw views in the bindless table.
    RendererDetail::Bounds Box;
    std::vector<MeshLevel> Lods;
    float TexelDensity = 0; ///< Metres of surface a unit of texture coordinate.

    // Of skinned meshes.
    bool Skinned = false;
    ComPtr<ID3D12Resource> SkinSource;   ///< Vertices in the bind pose, then the skin records.
    ComPtr<ID3D12Resource> BlasScratch;  ///< For refits.
    ComPtr<ID3D12Resource> PreviousPose; ///< Last frame's vertices.
    D3D12_VERTEX_BUFFER_VIEW PreviousView;
    std::uint32_t SkinnedFrame = kNeverSkinned; ///< The frame that copied the previous pose last.
    bool SkinnedBefore = false;
    std::uint32_t Refits = 0;
    std::uint64_t BlasBytes = 0;
};

struct MeshUpload {
    MeshHandle Mesh = kNoMesh;
    ComPtr<ID3D12Resource> Staging;
};

/// A mesh that was released while the GPU may still draw it.
struct RetiredMesh {
    std::uint64_t FenceValue = 0;
    MeshHandle Mesh = kNoMesh;
    MeshEntry Entry;
};

struct MeshTable {
    std::vector<MeshEntry> Entries; ///< By handle.
    std::vector<MeshHandle> Free;
    std::vector<MeshUpload> Uploads;
    std::vector<RetiredMesh> Retired;
    std::uint32_t Count = 0;
    std::uint64_t Bytes = 0, BlasBytes = 0;

    bool IsValid(MeshHandle mesh) const { return mesh < Entries.size() && Entries[mesh].Valid; }
    /// Meshes that callers made, not the built-in ones.
    bool IsOwned(MeshHandle mesh) const { return mesh > kSphereMesh && IsValid(mesh); }
};

/// A skinned mesh of the frame and its first matrix in the palette.
struct SkinnedDraw {
    MeshHandle Mesh = kNoMesh;
    std::uint32_t FirstMatrix = 0;
};

/// Vertices and indices of a mesh in memory.
struct MeshShape {
    std::vector<MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
};
MeshShape MakePlane();
MeshShape MakeCube();
MeshShape MakeSphere();

/// Metres of surface a unit of texture coordinate, over the whole mesh; 0 without texture coordinates.
float TexelDensity(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices);

} // namespace Engine
