#pragma once

#include "RHI/AccelerationStructure.h"
#include "Renderer/MeshTable.h"
#include "Renderer/RendererSettings.h"

namespace Engine::RendererDetail {

/// Whether any effect looks into the ray-traced scene.
bool SendsRays(const RayTracingSettings& rays);

/// What rays hit of a mesh: its own buffers.
RHI::BlasGeometry GeometryOf(const MeshEntry& mesh);

/// Builds what rays hit in place of the mesh's own buffers. Gives the memory that the GPU needs until it has done so.
ComPtr<ID3D12Resource> BuildRayTracedMesh(ID3D12Device5* device, ID3D12GraphicsCommandList4* list, MeshTable& meshes,
                                          MeshEntry& mesh, const RHI::BlasGeometry& geometry);

} // namespace Engine::RendererDetail
