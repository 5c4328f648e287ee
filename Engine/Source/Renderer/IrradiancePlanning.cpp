/*
 * Lays out the probes of irradiance volumes in one shared buffer and decides the order in which
 * shading asks the volumes. Plan sorts the volumes, gives each a grid, admits what the capacity
 * bears and lets Place find a run of records for the admitted ones. It then compares the result
 * with the layout it started from, so the caller gets only the differences. Free runs and layouts
 * must agree: a record belongs to one free run or to one volume. OrderVolumesForShading uses none
 * of that state.
 */
#include "Renderer/IrradiancePlanning.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace Engine::RendererDetail {

namespace {

constexpr float kSmallestExtent = 0.01f;
constexpr std::uint32_t kMostCells = 4096;
// 341 cells of six texels make 2046, just within the 2048 that Direct3D 12 allows along a side of
// a 3D texture.
constexpr std::uint32_t kMostCellsAcross = 341; ///< Six texels each must fit a 3D texture.

// A NaN, infinite, zero or negative half extent becomes 1 cm, so no box is empty or inside out.
float Extent(float half) {
    return std::isfinite(half) ? std::max(half, kSmallestExtent) : kSmallestExtent;
}

float VolumeOf(const IrradianceVolume& volume) {
    return volume.HalfExtents.x * volume.HalfExtents.y * volume.HalfExtents.z;
}

bool IsSmaller(const IrradianceVolume& a, const IrradianceVolume& b) {
    const float first = VolumeOf(a), second = VolumeOf(b);
    return first != second ? first < second : a.Id < b.Id;
}

bool Overlap(const IrradianceVolume& a, const IrradianceVolume& b) {
    return std::abs(a.Center.x - b.Center.x) < a.HalfExtents.x + b.HalfExtents.x &&
           std::abs(a.Center.y - b.Center.y) < a.HalfExtents.y + b.HalfExtents.y &&
           std::abs(a.Center.z - b.Center.z) < a.HalfExtents.z + b.HalfExtents.z;
}

} // namespace

// Probes are numbered along x first, then y, then z. In a grid of 4 x 3 x 2, probe 17 has x = 17 %
// 4 = 1, y = 17 / 4 % 3 = 1 and z = 17 / 12 = 1.
DirectX::XMFLOAT3 ProbeGrid::PositionOf(std::uint32_t probe) const {
    const auto middle = [](std::uint32_t cell) { return static_cast<float>(cell) + 0.5f; };
    return {Origin.x + middle(probe % X) * CellSize.x, Origin.y + middle(probe / X % Y) * CellSize.y,
            Origin.z + middle(probe / (X * Y)) * CellSize.z};
}

ProbeGrid ComputeProbeGrid(const IrradianceVolume& volume, float spacing, std::uint32_t limit) {
    const DirectX::XMFLOAT3 half{Extent(volume.HalfExtents.x), Extent(volume.HalfExtents.y),
                                 Extent(volume.HalfExtents.z)};
    const auto cells = [](float extent, float step, std::uint32_t most) {
        return static_cast<std::uint32_t>(std::clamp(std::round(2 * extent / step), 1.0f, static_cast<float>(most)));
    };
    ProbeGrid grid;
    // The step widens by 5% until the product fits, at the latest when all three counts are 1,
    // which is why a limit of 0 is taken as 1. The product needs 64 bits: 341 * 4096 * 4096 is
    // about 5.7 billion.
    for (float step = std::max(spacing, 0.01f);; step *= 1.05f) {
        grid.X = cells(half.x, step, kMostCellsAcross);
        grid.Y = cells(half.y, step, kMostCells);
        grid.Z = cells(half.z, step, kMostCells);
        if (std::uint64_t{grid.X} * grid.Y * grid.Z <= std::max(limit, 1u)) break;
    }
    const DirectX::XMFLOAT3& center = volume.Center;
    grid.Origin = {center.x - half.x, center.y - half.y, center.z - half.z};
    // Cells are measured again from the rounded counts to fill the box exactly: 7 m at a step of 2
    // m gives 4 cells of 1.75 m.
    grid.CellSize = {2 * half.x / static_cast<float>(grid.X), 2 * half.y / static_cast<float>(grid.Y),
                     2 * half.z / static_cast<float>(grid.Z)};
    return grid;
}

// ---- The probe buffer --------------------------------------------------------------------------------------------

void ProbeBufferAllocator::Reset(std::uint32_t capacity) {
    m_Capacity = capacity;
    m_Runs.assign(1, {0, capacity});
    m_Layouts.clear();
}

// Keeps the runs sorted and merged. With {0, 4} and {10, 6} free, giving back 6 records at 4 first
// joins the run behind into {4, 12}, then the one before into {0, 16}. The range must be one that
// is in use.
void ProbeBufferAllocator::Free(std::uint32_t first, std::uint32_t count) {
    if (count == 0) return;
    auto next = std::find_if(m_Runs.begin(), m_Runs.end(), [&](const Run& run) { return run.First > first; });
    next = m_Runs.insert(next, {first, count});
    if (next + 1 != m_Runs.end() && next->First + next->Count == (next + 1)->First) {
        next->Count += (next + 1)->Count;
        m_Runs.erase(next + 1);
    }
    if (next != m_Runs.begin() && (next - 1)->First + (next - 1)->Count == next->First) {
        (next - 1)->Count += next->Count;
        m_Runs.erase(next);
    }
}

VolumeLayout* ProbeBufferAllocator::Find(std::uint64_t id) {
    const auto found = std::find_if(m_Layouts.begin(), m_Layouts.end(),
                                    [&](const VolumeLayout& layout) { return layout.Volume.Id == id; });
    return found == m_Layouts.end() ? nullptr : &*found;
}

// Takes the front of the first run that is long enough; without one, `first` stays as it was.
bool ProbeBufferAllocator::TakeRun(std::uint32_t count, std::uint32_t& first) {
    const auto run = std::find_if(m_Runs.begin(), m_Runs.end(), [&](const Run& r) { return r.Count >= count; });
    if (run == m_Runs.end()) return false;
    first = run->First;
    run->First += count;
    run->Count -= count;
    if (run->Count == 0) m_Runs.erase(run);
    return true;
}

/// Makes room by giving up a volume that is too far away to be wanted.
bool ProbeBufferAllocator::EvictFarthest() {
    auto farthest = m_Layouts.end();
    for (auto layout = m_Layouts.begin(); layout != m_Layouts.end(); ++layout)
        if (!layout->Wanted && (farthest == m_Layouts.end() || layout->Distance > farthest->Distance))
            farthest = layout;
    if (farthest == m_Layouts.end()) return false;
    Free(farthest->Offset, farthest->Grid.Count());
    m_Layouts.erase(farthest);
    return true;
}

/// False when everything has to be laid out again to make room for a volume.
bool ProbeBufferAllocator::Place(const std::vector<Candidate>& candidates, const std::vector<VolumeLayout>& before,
                                 std::uint32_t slots, bool mayStartOver) {
    for (const Candidate& candidate : candidates) {
        const auto isSame = [&](const VolumeLayout& known) {
            return known.Volume.Id == candidate.Volume->Id && known.Grid == candidate.Grid &&
                   known.Volume.Center == candidate.Volume->Center;
        };
        VolumeLayout* layout = Find(candidate.Volume->Id);
        // A volume whose box changed loses its records even if it isn't admitted, because its
        // probes now stand elsewhere.
        if (layout && !isSame(*layout)) {
            Free(layout->Offset, layout->Grid.Count());
            m_Layouts.erase(m_Layouts.begin() + (layout - m_Layouts.data()));
            layout = nullptr;
        }
        if (!candidate.Admitted) continue;
        const std::uint32_t count = candidate.Grid.Count();
        if (!layout) {
            // Only volumes that aren't in the earlier layout use up a slot. After a Reset
            // m_Layouts is empty, yet those in `before` still count as known and can return with
            // `slots` at 0.
            const bool isNew = std::none_of(before.begin(), before.end(), isSame);
            if (isNew && slots == 0) continue;
            std::uint32_t offset = 0;
            bool placed = TakeRun(count, offset);
            while (!placed && EvictFarthest()) placed = TakeRun(count, offset);
            if (!placed) {
                // By now no unwanted volume is left to evict. If the free runs would do together,
                // as 30 + 30 for 50 records, packing everything anew helps. The second attempt may
                // not start over, so this can't loop.
                const std::uint32_t free = std::accumulate(
                    m_Runs.begin(), m_Runs.end(), 0u, [](std::uint32_t sum, const Run& r) { return sum + r.Count; });
                if (mayStartOver && free >= count) return false;
                continue;
            }
            layout = &m_Layouts.emplace_back();
            layout->Grid = candidate.Grid;
            layout->Offset = offset;
            slots -= isNew;
        }
        layout->Volume = *candidate.Volume;
        layout->Distance = candidate.Distance;
        layout->Wanted = true;
    }
    return true;
}

VolumePlan ProbeBufferAllocator::Plan(std::span<const IrradianceVolume> volumes, std::span<const float> distances,
                                      float spacing, std::uint32_t slots) {
    const std::vector<VolumeLayout> before = m_Layouts;
    std::vector<Candidate> candidates;
    for (std::size_t i = 0; i < volumes.size(); ++i) {
        const auto isSame = [&](const Candidate& other) { return other.Volume->Id == volumes[i].Id; };
        // Of several volumes with one id the first counts, since layouts are told apart by id.
        if (std::any_of(candidates.begin(), candidates.end(), isSame)) continue;
        candidates.push_back({&volumes[i], i < distances.size() ? distances[i] : 0, {}, false});
    }
    std::stable_sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
        if (a.Distance != b.Distance) return a.Distance < b.Distance;
        if (a.Volume->Priority != b.Volume->Priority) return a.Volume->Priority > b.Volume->Priority;
        return IsSmaller(*a.Volume, *b.Volume);
    });

    std::uint32_t budget = m_Capacity;
    for (Candidate& candidate : candidates) {
        // No volume gets more than a quarter of the records, 1024 of 4096, so one huge box can't
        // crowd out the rest. One that exceeds the remaining budget is passed over, but a smaller
        // one behind it may still get in. The admitted ones together fit the capacity, so they
        // also fit after a Reset.
        candidate.Grid = ComputeProbeGrid(*candidate.Volume, spacing, std::max(m_Capacity / 4, 1u));
        candidate.Admitted = budget >= candidate.Grid.Count();
        if (candidate.Admitted) budget -= candidate.Grid.Count();
    }

    // Has to precede Place, which needs the records of vanished volumes and evicts by this frame's
    // Distance and Wanted.
    std::erase_if(m_Layouts, [&](VolumeLayout& layout) {
        const auto found = std::find_if(candidates.begin(), candidates.end(),
                                        [&](const Candidate& c) { return c.Volume->Id == layout.Volume.Id; });
        if (found == candidates.end()) {
            Free(layout.Offset, layout.Grid.Count());
            return true;
        }
        layout.Distance = found->Distance;
        layout.Wanted = found->Admitted;
        return false;
    });

    VolumePlan plan;
    if (!Place(candidates, before, slots, true)) {
        plan.LaidOutAgain = true;
        Reset(m_Capacity);
        Place(candidates, before, slots, false);
    }

    // A volume with a new grid ends up in both Removed and Added; one with the same grid at
    // another offset ends up in Moves.
    for (const VolumeLayout& old : before) {
        const VolumeLayout* const now = Find(old.Volume.Id);
        if (!now || now->Grid != old.Grid)
            plan.Removed.push_back(old.Volume.Id);
        else if (now->Offset != old.Offset)
            plan.Moves.push_back({old.Volume.Id, old.Offset, now->Offset, old.Grid.Count()});
    }
    for (const VolumeLayout& layout : m_Layouts)
        if (std::none_of(before.begin(), before.end(), [&](const VolumeLayout& old) {
                return old.Volume.Id == layout.Volume.Id && old.Grid == layout.Grid;
            }))
            plan.Added.push_back(layout);
    return plan;
}

// ---- Shading -----------------------------------------------------------------------------------------------------

std::vector<std::uint32_t> OrderVolumesForShading(std::span<const IrradianceVolume> volumes,
                                                  std::span<const float> distances) {
    const auto precedes = [&](std::uint32_t a, std::uint32_t b) {
        const IrradianceVolume &x = volumes[a], &y = volumes[b];
        return x.Priority != y.Priority ? x.Priority > y.Priority : IsSmaller(x, y);
    };
    std::vector<std::uint32_t> order, left(volumes.size());
    std::iota(left.begin(), left.end(), 0u);
    // Each round takes the nearest volume that doesn't wait for an overlapping one of higher rank.
    // The highest-ranking one left never waits, so a round finds one. If A (priority 2, distance
    // 5) overlaps B (priority 1, distance 1) and C (distance 3) stands apart, the order is C, A,
    // B.
    while (!left.empty()) {
        auto next = left.end();
        for (auto i = left.begin(); i != left.end(); ++i) {
            const bool waits = std::any_of(left.begin(), left.end(), [&](std::uint32_t other) {
                return other != *i && Overlap(volumes[other], volumes[*i]) && precedes(other, *i);
            });
            if (waits) continue;
            if (next == left.end() || distances[*i] < distances[*next] ||
                (distances[*i] == distances[*next] && precedes(*i, *next)))
                next = i;
        }
        order.push_back(*next);
        left.erase(next);
    }
    return order;
}

} // namespace Engine::RendererDetail
