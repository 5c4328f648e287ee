#pragma once

#include "Platform/Direct3D12/BeamTree.h"
#include "Platform/Direct3D12/Embree.h"
#include "Platform/Direct3D12/SceneStructure.h"

#include <atomic>
#include <cmath>
#include <thread>

namespace SoftwareDevice {

using Platform::Shaders::RayHits;

// Ray flags that shaders pass, with the platform's numbers.
inline constexpr INT kForceOpaque = 0x1, kForceNonOpaque = 0x2;

RTCDevice GetEmbree();

/// A built scene. Meshes and instances share it, so a mesh built anew leaves older top-level structures intact.
struct SceneStructure::Part {
    struct Geometry {
        bool Opaque = true;
        UINT Triangles = 0, Vertices = 0;
    };
    struct Instance {
        std::shared_ptr<Part> Mesh;
        UINT Id = 0, Flags = 0, Mask = 0;
        D3D12_RAYTRACING_INSTANCE_DESC Source = {}; ///< what it was made from
        UINT64 MeshBuild = 0;                       ///< and the mesh's number of builds at the time
        bool IsNews = true;                         ///< to the tracer
        float Cofactors[3][3] = {}; ///< take a world direction to the instance's own space, but for a positive factor

        bool IsOpaque(UINT geometry, INT rayFlags) const {
            bool opaque = Mesh->Geometries[geometry].Opaque;
            if (Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_OPAQUE) opaque = true;
            if (Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_NON_OPAQUE) opaque = false;
            if (rayFlags & kForceOpaque) opaque = true;
            if (rayFlags & kForceNonOpaque) opaque = false;
            return opaque;
        }
        /// Front faces run clockwise as seen from the ray, in the mesh's own space.
        bool IsFront(float normalAlongRay) const {
            return (normalAlongRay < 0) !=
                   ((Flags & D3D12_RAYTRACING_INSTANCE_FLAG_TRIANGLE_FRONT_COUNTERCLOCKWISE) != 0);
        }
        void SetTransform(const float m[3][4]) {
            const float determinant = m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                                      m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                                      m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
            if (!std::isnormal(determinant)) Mask = 0; // flat: the tracer can't take rays into it
            const float sign = determinant < 0 ? -1.0f : 1.0f;
            for (int r = 0; r < 3; ++r)
                for (int c = 0; c < 3; ++c) {
                    const int a = (c + 1) % 3, b = (c + 2) % 3, d = (r + 1) % 3, e = (r + 2) % 3;
                    Cofactors[r][c] = sign * (m[a][d] * m[b][e] - m[a][e] * m[b][d]);
                }
        }
    };

    RTCScene Scene = rtcNewScene(GetEmbree());
    std::vector<Geometry> Geometries; ///< of a mesh
    std::vector<Instance> Instances;  ///< of a top level
    bool Plain = true;                ///< everything is opaque, so that no hit needs a second look
    UINT64 Triangles = 0;
    UINT64 Builds = 0; ///< of a mesh: counts its updates too

    // The same for shadows of the sun, while everything is plain.
    BeamMesh Beams;
    std::vector<BeamInstance> BeamInstances;
    BeamScene BeamTree;

    enum class Work { None, TracerBegun, Tracer, Everything };
    std::atomic<Work> Left = Work::None;   ///< what isn't ready for rays yet
    std::atomic<bool> NeedsTracer = false; ///< some ray of this build did
    bool TracerKnows = false;              ///< the instances, but for their news

    /// Without going to sleep: it takes a fraction of a millisecond, and nobody could be left asleep for good.
    template <typename Condition>
    void WaitUntil(const Condition& isReady) const {
        while (!isReady(Left.load(std::memory_order_acquire))) std::this_thread::yield();
    }
    /// Until nobody works on it, whether or not something is left.
    void WaitUntilIdle() const {
        WaitUntil([](Work left) { return left == Work::None || left == Work::Tracer; });
    }
    void TakeInstances(Device& device, const std::byte* from);
    void BuildTracer();
    void PrepareTracer();
    static void Trace(Part& part, const RayPacket& rays, RayHits& hits);
    static bool TraceBeam(const Part& part, std::span<const RayPacket> rays, RayHits* hits);

    ~Part() {
        WaitUntilIdle();
        rtcReleaseScene(Scene);
    }
};

} // namespace SoftwareDevice
