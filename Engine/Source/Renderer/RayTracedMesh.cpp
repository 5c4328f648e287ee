/*
 * Builds what rays hit for a mesh from its vertex and index buffers and adds the size to the
 * mesh's and the table's totals.
 */
#include "Renderer/RayTracedMesh.h"

namespace Engine::RendererDetail {

bool SendsRays(const RayTracingSettings& rays) {
    return rays.Shadows || rays.Reflections || rays.Refraction || rays.AmbientOcclusion || rays.GlobalIllumination;
}

RHI::BlasGeometry GeometryOf(const MeshEntry& mesh) {
    return {mesh.VertexView.BufferLocation, mesh.VertexCount, sizeof(MeshVertex), mesh.IndexView.BufferLocation,
            mesh.IndexCount};
}

ComPtr<ID3D12Resource> BuildRayTracedMesh(ID3D12Device5* device, ID3D12GraphicsCommandList4* list, MeshTable& meshes,
                                          MeshEntry& mesh, const RHI::BlasGeometry& geometry) {
    ComPtr<ID3D12Resource> scratch;
    mesh.Blas = RHI::BuildBlas(device, list, geometry, scratch, mesh.Skinned ? "Skinned BLAS" : "BLAS", mesh.Skinned);
    mesh.BlasBytes = mesh.Blas->GetDesc().Width;
    // A skinned mesh holds on to its scratch memory, so that counts as part of its size; otherwise
    // only the returned reference keeps it.
    if (mesh.Skinned) {
        mesh.BlasBytes += scratch->GetDesc().Width;
        mesh.BlasScratch = scratch;
    }
    // These sums only grow here, so a second build would add its size again.
    mesh.Bytes += mesh.BlasBytes;
    meshes.Bytes += mesh.BlasBytes;
    meshes.BlasBytes += mesh.BlasBytes;
    return scratch;
}

} // namespace Engine::RendererDetail
