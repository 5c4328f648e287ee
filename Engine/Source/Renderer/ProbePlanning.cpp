/*
 * Decides how large probe cubes are, which probes own one, and which are captured or listed in a
 * frame. FitProbeCubes settles size and count, and Reset shares the cubes out between the sky's
 * record and the free list. Select then matches the records to the nearest probes, Choose picks
 * captures among them, and ListVisible orders those with a picture. Record 0 is the sky and is
 * never given up. Indices from Choose and ListVisible hold only until the next Select or Reset,
 * which add and remove records.
 */
#include "Renderer/ProbePlanning.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <unordered_map>

namespace Engine::RendererDetail {

namespace {

constexpr std::uint64_t kSmallestShare = 8ull << 20;
constexpr std::uint32_t kMostListed = 64;

// Shape 1 is a sphere with its radius in x; otherwise the extents are half sizes, which makes the
// factor 8.
float VolumeOf(const ReflectionProbe& probe) {
    const DirectX::XMFLOAT3& e = probe.Extents;
    return probe.Shape == 1 ? 4.0f / 3 * 3.14159265f * e.x * e.x * e.x : 8 * e.x * e.y * e.z;
}

float DistanceTo(const ReflectionProbe& probe, const DirectX::XMFLOAT3& camera) {
    return DistanceToBox(camera, {probe.Center, ProbeExtents(probe)});
}

} // namespace

std::uint32_t ProbeCubeSize(std::uint32_t wanted) {
    // Clamps, then rounds down to a power of two: 300 becomes 256, 1000 becomes 512 and 20 becomes
    // 64.
    return std::bit_floor(std::clamp(wanted, 64u, 512u));
}

std::uint32_t ProbeCubeMips(std::uint32_t size) {
    // Stops at a side of 8 texels: 64 has the four levels 64, 32, 16 and 8, and 512 has seven.
    return static_cast<std::uint32_t>(std::bit_width(std::max(size, 8u))) - 3;
}

std::uint64_t ProbeCubeArrayBytes(std::uint32_t size, std::uint32_t count) {
    const std::uint32_t side = ProbeCubeSize(size);
    std::uint64_t texels = 0;
    // One factor is widened first so that the product is made in 64 bits. A side of 64 sums to
    // 5440 texels, or 130560 bytes a cube.
    for (std::uint32_t level = 0; level < ProbeCubeMips(side); ++level)
        texels += std::uint64_t{side >> level} * (side >> level);
    return texels * count * 24;
}

ProbeCubeFit FitProbeCubes(std::uint32_t size, std::uint32_t count, std::uint64_t memoryBudget) {
    ProbeCubeFit fit{ProbeCubeSize(size), std::clamp(count, 2u, 64u)};
    // A budget of 0 means that no limit is known, so only the clamped wishes count.
    if (memoryBudget == 0) return fit;
    fit.Share = std::max(memoryBudget / 32, kSmallestShare);
    const auto fitting = [&] {
        return static_cast<std::uint32_t>(std::min<std::uint64_t>(fit.Share / ProbeCubeArrayBytes(fit.Size, 1), 64));
    };
    // Size gives way before count, until 8 cubes fit or as many as were asked for. Take a share of
    // 8 MiB and a wish for 16 cubes of 512: one fits at 512, four at 256 and 16 at 128, so the
    // result is 16 cubes of 128.
    const std::uint32_t wanted = std::min(fit.Count, 8u);
    while (fit.Size > 64 && fitting() < wanted) fit.Size /= 2;
    fit.Count = std::min(fit.Count, std::max(fitting(), 2u));
    return fit;
}

DirectX::XMFLOAT3 ProbeExtents(const ReflectionProbe& probe) {
    const float radius = probe.Extents.x;
    return probe.Shape == 1 ? DirectX::XMFLOAT3{radius, radius, radius} : probe.Extents;
}

void ReflectionProbePlanner::Reset(std::uint32_t cubes) {
    Record sky;
    sky.Selected = true;
    m_Records.assign(1, sky);
    m_FreeSlots.clear();
    // Slot 0 is left out because it belongs to the sky. Slots are taken from the back, so pushing
    // them in falling order hands out 1 first.
    for (std::uint32_t slot = cubes; slot-- > 1;) m_FreeSlots.push_back(slot);
}

void ReflectionProbePlanner::MarkStale(bool all, bool settled) {
    for (Record& record : m_Records) {
        // Uncaptured records need no mark, as Choose takes them anyway. Captured stays true for
        // the others, so the old picture remains in use until the new one is made.
        if (!record.Captured || !(all || (record.Provisional && settled))) continue;
        record.Dirty = true;
        record.Provisional = false;
    }
}

/// A free cube, else that of the farthest probe that hasn't been chosen.
bool ReflectionProbePlanner::TakeSlot(std::uint32_t& slot) {
    if (m_FreeSlots.empty()) {
        auto farthest = m_Records.end();
        // Starts behind the sky, which must not lose its cube. Erasing a record moves those after
        // it, so callers can't keep iterators or indices across this call.
        for (auto record = m_Records.begin() + 1; record != m_Records.end(); ++record)
            if (!record->Selected && (farthest == m_Records.end() || record->Distance > farthest->Distance))
                farthest = record;
        if (farthest == m_Records.end()) return false;
        m_FreeSlots.push_back(farthest->Slot);
        m_Records.erase(farthest);
    }
    slot = m_FreeSlots.back();
    m_FreeSlots.pop_back();
    return true;
}

void ReflectionProbePlanner::Select(std::span<const ReflectionProbe> probes, const DirectX::XMFLOAT3& camera) {
    // Each cube is either free or held by a record, so the sum is the number given to Reset, which
    // must have run before.
    const auto cubes = static_cast<std::uint32_t>(m_FreeSlots.size() + m_Records.size());
    std::unordered_map<std::uint64_t, std::uint32_t> places;
    // emplace keeps the first place of an id that occurs twice; the filter further down relies on
    // it. For ids 7, 9, 7 the third probe is dropped.
    for (std::uint32_t i = 0; i < probes.size(); ++i) places.emplace(probes[i].Id, i);
    // Runs backwards so that erasing doesn't shift the records still to be visited.
    for (std::size_t i = m_Records.size(); i-- > 1;) {
        if (places.contains(m_Records[i].Probe.Id)) continue;
        m_FreeSlots.push_back(m_Records[i].Slot);
        m_Records.erase(m_Records.begin() + static_cast<std::ptrdiff_t>(i));
    }
    // Probes that aren't chosen this time keep their record and picture until TakeSlot needs the
    // cube, and it compares these distances.
    for (std::size_t i = 1; i < m_Records.size(); ++i) {
        m_Records[i].Selected = false;
        m_Records[i].Distance = DistanceTo(m_Records[i].Probe, camera);
    }

    std::vector<float> distances;
    for (const ReflectionProbe& probe : probes) distances.push_back(DistanceTo(probe, camera));
    std::vector<std::uint32_t> order(probes.size());
    std::iota(order.begin(), order.end(), 0u);
    // Two probes of one id are one.
    std::erase_if(order, [&](std::uint32_t i) { return places[probes[i].Id] != i; });
    std::stable_sort(order.begin(), order.end(),
                     [&](std::uint32_t a, std::uint32_t b) { return distances[a] < distances[b]; });
    // One cube is the sky's: four cubes leave room for three probes.
    if (order.size() > cubes - 1) order.resize(cubes - 1);

    for (const std::uint32_t place : order) {
        const ReflectionProbe& probe = probes[place];
        auto record = std::find_if(m_Records.begin() + 1, m_Records.end(),
                                   [&](const Record& known) { return known.Probe.Id == probe.Id; });
        if (record == m_Records.end()) {
            Record added;
            if (!TakeSlot(added.Slot)) break;
            m_Records.push_back(added);
            record = m_Records.end() - 1;
        } else if (record->Probe.Center != probe.Center) {
            // A picture from another place is wrong, so it is hidden at once and not just marked
            // as out of date. Changed extents alone keep the picture.
            record->Captured = false;
        }
        record->Probe = probe;
        record->Selected = true;
        record->Distance = distances[place];
    }
}

std::vector<ReflectionProbePlanner::Capture> ReflectionProbePlanner::Choose(std::uint32_t budget, bool continuous,
                                                                            bool settling, std::uint32_t frame) {
    std::vector<std::uint32_t> chosen;
    for (std::uint32_t i = 0; i < m_Records.size(); ++i)
        if (m_Records[i].Selected && (!m_Records[i].Captured || m_Records[i].Dirty)) chosen.push_back(i);
    // The sky first, then what has never been seen, then what is out of date; the nearer ones before the others.
    const auto rank = [&](std::uint32_t i) { return i == 0 ? 0 : m_Records[i].Captured ? 2 : 1; };
    std::stable_sort(chosen.begin(), chosen.end(), [&](std::uint32_t a, std::uint32_t b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : m_Records[a].Distance < m_Records[b].Distance;
    });
    if (chosen.size() > budget) chosen.resize(budget);

    if (continuous && chosen.size() < budget) {
        // 0 can stand for none found, since the sky at index 0 isn't considered here. At most one
        // probe a call is refreshed this way, and only when the urgent captures leave budget.
        std::uint32_t oldest = 0;
        for (std::uint32_t i = 1; i < m_Records.size(); ++i) {
            const bool taken = std::find(chosen.begin(), chosen.end(), i) != chosen.end();
            if (!m_Records[i].Selected || !m_Records[i].Captured || taken) continue;
            if (oldest == 0 || m_Records[i].CaptureFrame < m_Records[oldest].CaptureFrame) oldest = i;
        }
        if (oldest != 0) chosen.push_back(oldest);
    }
    std::vector<Capture> captures;
    for (const std::uint32_t i : chosen) {
        Record& record = m_Records[i];
        // Notes whether there was an earlier picture before the next line overwrites that. The
        // records count as captured from here on, so the caller has to carry out every capture
        // returned.
        captures.push_back({i, record.Captured});
        record.Captured = true;
        record.Dirty = false;
        // A picture taken while the scene settles is made again once MarkStale hears that it has
        // settled.
        record.Provisional = settling;
        record.CaptureFrame = frame;
    }
    return captures;
}

std::vector<std::uint32_t> ReflectionProbePlanner::ListVisible(const Frustum& camera) const {
    std::vector<std::uint32_t> visible;
    for (std::uint32_t i = 1; i < m_Records.size(); ++i) {
        const Record& record = m_Records[i];
        if (record.Captured && BoxInFrustum({record.Probe.Center, ProbeExtents(record.Probe)}, camera))
            visible.push_back(i);
    }
    std::sort(visible.begin(), visible.end(), [&](std::uint32_t a, std::uint32_t b) {
        const ReflectionProbe &x = m_Records[a].Probe, &y = m_Records[b].Probe;
        // Higher priority first, then the smaller volume, so a room of 64 cubic metres comes
        // before a hall of 4000 around it. The id settles ties and keeps the order the same from
        // frame to frame.
        if (x.Priority != y.Priority) return x.Priority > y.Priority;
        const float first = VolumeOf(x), second = VolumeOf(y);
        return first != second ? first < second : x.Id < y.Id;
    });
    // Cut after sorting, so the lowest priorities and largest volumes are what drops out.
    if (visible.size() > kMostListed) visible.resize(kMostListed);
    return visible;
}

// The sky counts too once it has been captured.
std::uint32_t ReflectionProbePlanner::CapturedCount() const {
    return static_cast<std::uint32_t>(
        std::count_if(m_Records.begin(), m_Records.end(), [](const Record& record) { return record.Captured; }));
}

} // namespace Engine::RendererDetail
