#pragma once

#include "View/SceneView.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine::RendererDetail {

/// The probes of an irradiance volume: one in the middle of each cell.
struct ProbeGrid {
    DirectX::XMFLOAT3 Origin, CellSize;
    std::uint32_t X = 0, Y = 0, Z = 0;

    std::uint32_t Count() const { return X * Y * Z; }
    DirectX::XMFLOAT3 PositionOf(std::uint32_t probe) const;
    bool operator==(const ProbeGrid&) const = default;
};

/// Spreads at most `limit` probes through a box, `spacing` metres apart or as near as the limit allows.
ProbeGrid ComputeProbeGrid(const IrradianceVolume& volume, float spacing, std::uint32_t limit);

/// A volume with its place among the records of all probes.
struct VolumeLayout {
    IrradianceVolume Volume;
    ProbeGrid Grid;
    std::uint32_t Offset = 0;
    float Distance = 0;  ///< From the camera to its box.
    bool Wanted = false; ///< Within the limits this frame.
};

/// Records that keep their probes in another place.
struct ProbeMove {
    std::uint64_t Volume = 0;
    std::uint32_t From = 0, To = 0, Count = 0;
};

/// What a frame changes in the layout.
struct VolumePlan {
    std::vector<std::uint64_t> Removed;
    std::vector<VolumeLayout> Added;
    std::vector<ProbeMove> Moves;
    bool LaidOutAgain = false; ///< The free runs were too scattered for a volume.
};

/// Where each volume's probes lie in one buffer. Near volumes come first; a volume keeps its place as long as it can.
class ProbeBufferAllocator {
public:
    struct Run {
        std::uint32_t First = 0, Count = 0;
        bool operator==(const Run&) const = default;
    };

    void Reset(std::uint32_t capacity);
    /// `slots` is how many more volumes may be placed.
    VolumePlan Plan(std::span<const IrradianceVolume> volumes, std::span<const float> distances, float spacing,
                    std::uint32_t slots);
    void Free(std::uint32_t first, std::uint32_t count);

    std::uint32_t GetCapacity() const { return m_Capacity; }
    const std::vector<VolumeLayout>& GetLayouts() const { return m_Layouts; }
    const std::vector<Run>& GetFreeRuns() const { return m_Runs; }

private:
    struct Candidate {
        const IrradianceVolume* Volume;
        float Distance;
        ProbeGrid Grid;
        bool Admitted;
    };

    VolumeLayout* Find(std::uint64_t id);
    bool TakeRun(std::uint32_t count, std::uint32_t& first);
    bool EvictFarthest();
    bool Place(const std::vector<Candidate>& candidates, const std::vector<VolumeLayout>& before, std::uint32_t slots,
               bool mayStartOver);

    std::uint32_t m_Capacity = 0;
    std::vector<Run> m_Runs; ///< In order, none touching the next.
    std::vector<VolumeLayout> m_Layouts;
};

/// The order in which surfaces ask volumes that overlap: the one that takes precedence first, else the nearest.
std::vector<std::uint32_t> OrderVolumesForShading(std::span<const IrradianceVolume> volumes,
                                                  std::span<const float> distances);

} // namespace Engine::RendererDetail
