#pragma once

#include "Platform/Direct3D12/RayTracing.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <memory>
#include <vector>

struct RTCSceneTy;
struct RTCGeometryTy;

namespace SoftwareDevice {

class Device;

/// An acceleration structure at a place in a buffer. The object stays while its content is built anew, so that views
/// may point to it before and between builds.
class SceneStructure final : public Platform::Shaders::AccelerationStructure {
public:
    SceneStructure();
    ~SceneStructure();

    /// Builds or refits from device memory. Gives what is wrong with the inputs, or null.
    const char* Build(Device& device, const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                      const std::vector<D3D12_RAYTRACING_GEOMETRY_DESC>& geometries, SceneStructure* source);
    void CopyFrom(const SceneStructure& source);
    /// Instances are put in order beside the drawing: rays wait for it, and so must whoever changes a mesh.
    void WaitUntilBuilt() const;

    /// Bytes that the structure counts for.
    UINT64 GetSize() const { return m_Size; }

private:
    struct Part; ///< what a build gave; copies and instances share it

    static void TracePackets(const AccelerationStructure& scene, const Platform::Shaders::RayPacket* rays,
                             Platform::Shaders::RayHits* hits, UINT packets);
    const char* BuildMesh(Device& device, const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                          const std::vector<D3D12_RAYTRACING_GEOMETRY_DESC>& geometries, bool update);
    const char* BuildInstances(Device& device, const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                               bool update);

    std::shared_ptr<Part> m_Part;
    UINT64 m_Size = 0;
};

/// The structure at an address, made empty there if wanted; null when no buffer lies there.
SceneStructure* FindStructure(Device& device, D3D12_GPU_VIRTUAL_ADDRESS address, bool create);

/// Upper bounds that builds report before they run.
D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO
GetPrebuildInfo(const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs);

} // namespace SoftwareDevice
