#pragma once

#include "Renderer/Culling.h"
#include "View/SceneView.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine::RendererDetail {

/// The side of a reflection probe's cube: a power of two from 64 to 512.
std::uint32_t ProbeCubeSize(std::uint32_t wanted);
/// Levels of a cube that mirrors use, down to 8 pixels.
std::uint32_t ProbeCubeMips(std::uint32_t size);
std::uint64_t ProbeCubeArrayBytes(std::uint32_t size, std::uint32_t count);

/// As many cubes as fit a share of the video memory; rather smaller ones than fewer than eight.
struct ProbeCubeFit {
    std::uint32_t Size = 64, Count = 2;
    std::uint64_t Share = 0; ///< Bytes; 0 when the memory isn't known.
    bool operator==(const ProbeCubeFit&) const = default;
};
ProbeCubeFit FitProbeCubes(std::uint32_t size, std::uint32_t count, std::uint64_t memoryBudget);

/// Which reflection probes have a cube, and which of them look again this frame. Record 0 is the sky, seen from the
/// camera; the others follow the scene's probes.
class ReflectionProbePlanner {
public:
    struct Record {
        ReflectionProbe Probe;
        std::uint32_t Slot = 0;   ///< Its cube.
        bool Captured = false;    ///< The cube shows the surroundings of where the probe is now.
        bool Dirty = false;       ///< The light has changed since.
        bool Provisional = false; ///< Captured while the scene was still changing.
        std::uint32_t CaptureFrame = 0;
        float Distance = 0; ///< From the camera to its volume.
        bool Selected = false;
    };

    /// Starts afresh with so many empty cubes.
    void Reset(std::uint32_t cubes);
    /// Asks for new captures: of all probes, or of the provisional ones once the scene has settled.
    void MarkStale(bool all, bool settled);
    /// Gives the cubes to the probes nearest to the camera.
    void Select(std::span<const ReflectionProbe> probes, const DirectX::XMFLOAT3& camera);
    struct Capture {
        std::uint32_t Record = 0;
        bool Seen = false; ///< Its cube showed these surroundings before.
    };
    /// What to capture now, at most `budget` probes; marks them as captured. `continuous` refreshes the oldest one when
    /// nothing else is to do.
    std::vector<Capture> Choose(std::uint32_t budget, bool continuous, bool settling, std::uint32_t frame);
    /// The captured probes in view, those first that take precedence.
    std::vector<std::uint32_t> ListVisible(const Frustum& camera) const;

    const std::vector<Record>& GetRecords() const { return m_Records; }
    std::uint32_t CapturedCount() const;

private:
    bool TakeSlot(std::uint32_t& slot);

    std::vector<Record> m_Records;
    std::vector<std::uint32_t> m_FreeSlots; ///< The next one to take is last.
};

/// Half sizes of a probe's volume; of a sphere those of the box around it.
DirectX::XMFLOAT3 ProbeExtents(const ReflectionProbe& probe);

} // namespace Engine::RendererDetail
