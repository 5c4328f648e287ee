#pragma once

#include "Renderer/Culling.h"
#include "View/SceneView.h"

#include <array>
#include <span>
#include <vector>

namespace Engine {

/// Finds the decals at a point: space in cells a metre wide, hashed into buckets.
struct DecalGrid {
    static constexpr std::uint32_t kBuckets = 16384;
    static constexpr std::uint32_t kMaxEntries = 65536;

    struct Bucket {
        std::uint32_t First = 0, Count = 0;
    };

    std::vector<Bucket> Buckets;
    std::vector<std::uint32_t> Entries; ///< Decal numbers, bucket by bucket.
    std::uint32_t Dropped = 0;          ///< Entries that found no room.

    static std::uint32_t HashCell(std::int32_t x, std::int32_t y, std::int32_t z);
};

struct DecalBox {
    DirectX::XMFLOAT3 Min, Max;
};
DecalBox DecalBounds(const Decal& decal);
/// Three rows that take a world point to -0.5..0.5 inside the decal's box.
std::array<DirectX::XMFLOAT4, 3> DecalProjection(const Decal& decal);

void BinDecals(std::span<const Decal> decals, DecalGrid& grid);

} // namespace Engine
