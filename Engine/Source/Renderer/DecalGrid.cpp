/*
 * Turns decals into boxes and projections, and sorts their numbers into a hashed grid. AxesOf
 * gives the frame that both DecalBounds and DecalProjection build on, so the box and the
 * projection agree. BinDecals walks all decals twice through VisitBuckets, first to count the
 * entries of each bucket and then to fill them in, which packs the entries into one array without
 * gaps.
 */
#include "Renderer/DecalGrid.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;

namespace {

/// The picture's x and y axes and the direction of projection.
struct DecalAxes {
    XMVECTOR Across, Along, Depth;
};

DecalAxes AxesOf(const Decal& decal) {
    const XMVECTOR depth = XMVector3Normalize(XMLoadFloat3(&decal.Direction));
    const XMVECTOR hint = XMLoadFloat3(&decal.Tangent);
    // Takes out the part of the hint that runs along the depth: depth (0, -1, 0) and hint (1, 1,
    // 0) leave (1, 0, 0).
    XMVECTOR across = XMVectorSubtract(hint, XMVectorMultiply(XMVector3Dot(hint, depth), depth));
    // A hint that is zero or parallel to the depth leaves nothing to normalise. The replacement is
    // crossed with the y axis, or with x when the depth is itself close to y and that product
    // would nearly vanish.
    if (XMVectorGetX(XMVector3Dot(across, across)) < 1e-8f) {
        const bool steep = std::abs(XMVectorGetY(depth)) >= 0.9f;
        across = XMVector3Cross(steep ? XMVectorSet(1, 0, 0, 0) : XMVectorSet(0, 1, 0, 0), depth);
    }
    across = XMVector3Normalize(across);
    return {across, XMVector3Cross(depth, across), depth};
}

/// Visits the buckets that a decal lies in, each once: `stamps` remembers the last visitor.
template <typename Visit>
void VisitBuckets(const DecalBox& box, std::int32_t stamp, std::vector<std::int32_t>& stamps, const Visit& visit) {
    // A place without numbers is nowhere.
    if (std::isnan(box.Min.x + box.Min.y + box.Min.z + box.Max.x + box.Max.y + box.Max.z)) return;
    // The clamp keeps the cast within 32 bits. Rounding down matters below zero: -0.5 belongs to
    // cell -1, not 0.
    const auto cell = [](float value) { return static_cast<std::int32_t>(std::floor(std::clamp(value, -1e9f, 1e9f))); };
    const std::int32_t x0 = cell(box.Min.x), y0 = cell(box.Min.y), z0 = cell(box.Min.z);
    const std::int32_t x1 = cell(box.Max.x), y1 = cell(box.Max.y), z1 = cell(box.Max.z);
    // Counted in doubles, as the product can exceed any integer type here. A box from 0.5 to 2.2
    // on each axis covers cells 0 to 2, so 27 in all.
    const double cells = (double(x1) - x0 + 1) * (double(y1) - y0 + 1) * (double(z1) - z0 + 1);

    // Huge boxes lie in every bucket.
    if (cells >= DecalGrid::kBuckets) {
        for (std::uint32_t bucket = 0; bucket < DecalGrid::kBuckets; ++bucket) visit(bucket);
        return;
    }
    for (std::int32_t z = z0; z <= z1; ++z)
        for (std::int32_t y = y0; y <= y1; ++y)
            for (std::int32_t x = x0; x <= x1; ++x) {
                const std::uint32_t bucket = DecalGrid::HashCell(x, y, z);
                // Different cells of one decal can hash to the same bucket; without the stamp it
                // would be entered there twice.
                if (stamps[bucket] == stamp) continue;
                stamps[bucket] = stamp;
                visit(bucket);
            }
}

} // namespace

// Unsigned arithmetic wraps, so negative cells hash too: (1, 0, 0) gives 13405 and (0, 1, 0) gives
// 159. The mask needs kBuckets to be a power of two, and a lookup must use the same formula.
std::uint32_t DecalGrid::HashCell(std::int32_t x, std::int32_t y, std::int32_t z) {
    const auto a = static_cast<std::uint32_t>(x) * static_cast<std::uint32_t>(-2979);
    const auto b = static_cast<std::uint32_t>(y) * 159u;
    const auto c = static_cast<std::uint32_t>(z) * static_cast<std::uint32_t>(-73);
    return (a ^ b ^ c) & (kBuckets - 1);
}

DecalBox DecalBounds(const Decal& decal) {
    const DecalAxes axes = AxesOf(decal);
    XMVECTOR extent = XMVectorAbs(XMVectorScale(axes.Across, decal.Width / 2));
    extent = XMVectorAdd(extent, XMVectorAbs(XMVectorScale(axes.Along, decal.Height / 2)));
    extent = XMVectorAdd(extent, XMVectorAbs(XMVectorScale(axes.Depth, decal.Depth / 2)));
    const XMVECTOR center = XMLoadFloat3(&decal.Position);
    DecalBox box;
    XMStoreFloat3(&box.Min, XMVectorSubtract(center, extent));
    XMStoreFloat3(&box.Max, XMVectorAdd(center, extent));
    return box;
}

std::array<XMFLOAT4, 3> DecalProjection(const Decal& decal) {
    const DecalAxes axes = AxesOf(decal);
    const XMVECTOR center = XMLoadFloat3(&decal.Position);
    const auto row = [center](XMVECTOR axis, float size) {
        const XMVECTOR scaled = XMVectorScale(axis, 1 / std::max(size, 0.0001f));
        XMFLOAT4 result;
        // W moves the decal's centre to 0. With a width of 2, a point 1 across from the centre
        // gives 0.5, the edge.
        XMStoreFloat4(&result, XMVectorSetW(scaled, -XMVectorGetX(XMVector3Dot(center, scaled))));
        return result;
    };
    return {row(axes.Across, decal.Width), row(axes.Along, decal.Height), row(axes.Depth, decal.Depth)};
}

void BinDecals(std::span<const Decal> decals, DecalGrid& grid) {
    grid.Buckets.assign(DecalGrid::kBuckets, {});
    grid.Entries.clear();
    grid.Dropped = 0;
    if (decals.empty()) return;
    // The counting pass stamps decal i with 2i and the filling pass with 2i + 1, so neither takes
    // the other's marks for its own. -1 matches no decal.
    std::vector<std::int32_t> stamps(DecalGrid::kBuckets, -1);

    std::uint32_t total = 0;
    for (std::size_t i = 0; i < decals.size(); ++i)
        VisitBuckets(DecalBounds(decals[i]), static_cast<std::int32_t>(2 * i), stamps, [&](std::uint32_t bucket) {
            if (total == DecalGrid::kMaxEntries) {
                ++grid.Dropped;
                return;
            }
            ++grid.Buckets[bucket].Count;
            ++total;
        });

    std::uint32_t first = 0;
    for (DecalGrid::Bucket& bucket : grid.Buckets) {
        // Counts of 2, 0 and 3 give First 0, 2 and 2. Count then restarts at 0 and serves as the
        // write position in the filling pass.
        bucket.First = first;
        first += bucket.Count;
        bucket.Count = 0;
    }
    grid.Entries.resize(total);

    std::uint32_t written = 0;
    for (std::size_t i = 0; i < decals.size() && written < total; ++i)
        VisitBuckets(DecalBounds(decals[i]), static_cast<std::int32_t>(2 * i + 1), stamps, [&](std::uint32_t bucket) {
            // Both passes visit in the same order, so stopping at the total writes exactly the
            // entries that were counted. Going on would overrun the buckets' runs.
            if (written == total) return;
            DecalGrid::Bucket& b = grid.Buckets[bucket];
            grid.Entries[b.First + b.Count++] = static_cast<std::uint32_t>(i);
            ++written;
        });
}

} // namespace Engine
