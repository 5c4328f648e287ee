/*
 * Lays out the grid of tiles, answers where the nearest polygon is and which edge joins two
 * polygons, and links the tiles to each other. InitTileGrid comes first, as it brings the sizes
 * into range and places the tiles that the other methods index. Once tiles have their polygons,
 * SnapOffMeshLinks finds the ends of the jumps and ConnectTile then writes a tile's external links
 * from its border edges and those ends. FindPortal and LinkPortal read these links back as edges
 * in the world. A reference packs tile and polygon into one number, so it holds only as long as
 * the polygons stay in place.
 */
#include "Navigation/NavMesh.h"

#include "Core/Log.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

namespace Engine {

using DirectX::XMFLOAT3;

namespace {

/// Tiles needed along an axis; an inverted or broken region gets one.
std::uint64_t CountTiles(float from, float to, float tileWidth) {
    // The order of the arguments matters: std::max returns its first when the second is NaN, so a
    // broken region counts as 0 wide and gets one tile. A side of 100 with tiles of 12.8 needs
    // 7.8, hence 8.
    const float count = std::ceil(std::max(0.0f, to - from) / tileWidth);
    // The cap keeps the conversion in range, and the product of two such counts, 1.6e19, still
    // fits into 64 bits.
    return count >= 1 ? static_cast<std::uint64_t>(std::min(count, 4e9f)) : 1;
}

} // namespace

void NavMesh::InitTileGrid(const NavMeshSettings& settings) {
    Settings = settings;
    // The upper limit lets a polygon's cell bounds, up to one past the last, fit into 8 bits.
    Settings.TileSize = std::clamp(settings.TileSize, 8, 250);
    // Written as "greater than, else the minimum", so that NaN also ends at the minimum. Sizes
    // above zero keep the divisions by tile width and cell height valid.
    Settings.CellSize = settings.CellSize > 0.01f ? settings.CellSize : 0.01f;
    Settings.CellHeight = settings.CellHeight > 0.005f ? settings.CellHeight : 0.005f;

    const float tileWidth = static_cast<float>(Settings.TileSize) * Settings.CellSize;
    std::uint64_t tilesX = CountTiles(Settings.BoundsMin.x, Settings.BoundsMax.x, tileWidth);
    std::uint64_t tilesZ = CountTiles(Settings.BoundsMin.z, Settings.BoundsMax.z, tileWidth);
    if (tilesX * tilesZ > kMaxNavTiles) {
        Log(LogLevel::Error, LogCategory::AI,
            "Navmesh: {} x {} tiles is more than the {} a mesh can have: use bigger tiles", tilesX, tilesZ,
            kMaxNavTiles);
        // Without tiles the loops below do nothing, and FindNearestPoly finds no polygon.
        tilesX = tilesZ = 0;
    }
    TilesX = static_cast<std::uint32_t>(tilesX);
    TilesZ = static_cast<std::uint32_t>(tilesZ);
    // Cleared first because resize alone would keep old tiles with their polygons and built flags.
    Tiles.clear();
    Tiles.resize(tilesX * tilesZ);
    for (std::uint32_t row = 0, i = 0; row < TilesZ; ++row) {
        for (std::uint32_t column = 0; column < TilesX; ++column, ++i) {
            Tiles[i].OriginX = static_cast<float>(column) * tileWidth + Settings.BoundsMin.x;
            Tiles[i].OriginZ = static_cast<float>(row) * tileWidth + Settings.BoundsMin.z;
        }
    }
    // Their references name polygons of the previous grid, so the links have to be added again.
    OffMeshLinks.clear();
}

namespace {

// The plane goes on beyond the rectangle; nothing is clamped here. With CenterY 2, a rectangle
// from 0 to 4 and SlopeX 0.5, x = 3 is one metre past the middle and gives 2.5.
float PlaneHeight(const NavPoly& poly, const NavMesh::Rect& rect, float x, float z) {
    return poly.CenterY + (x - 0.5f * (rect.MinX + rect.MaxX)) * poly.SlopeX +
           (z - 0.5f * (rect.MinZ + rect.MaxZ)) * poly.SlopeZ;
}

} // namespace

float NavMesh::PolyHeight(NavPolyRef ref, float x, float z) const {
    return PlaneHeight(GetPoly(ref), PolyRect(ref), x, z);
}

// Nearest in plan: x and z are clamped to the rectangle and the height follows from the plane. The
// point's own y has no influence, so on a slope another spot may be closer in space.
XMFLOAT3 NavMesh::ClosestPointOnPoly(NavPolyRef ref, const XMFLOAT3& point) const {
    const Rect rect = PolyRect(ref);
    const float x = std::clamp(point.x, rect.MinX, rect.MaxX), z = std::clamp(point.z, rect.MinZ, rect.MaxZ);
    return {x, PlaneHeight(GetPoly(ref), rect, x, z), z};
}

// Visits the tiles under the box, takes the nearest point in plan on each polygon that the box
// reaches, and keeps the one with the smallest distance in space.
NavPolyRef NavMesh::FindNearestPoly(const XMFLOAT3& center, const XMFLOAT3& halfExtents, XMFLOAT3* nearest) const {
    if (TilesX == 0) return kNoNavPoly;
    const float tileWidth = static_cast<float>(Settings.TileSize) * Settings.CellSize;
    // Stays a float until it has been checked and clamped, as a far centre could exceed any
    // integer. With a region from -50 and tiles of 12.8, a box from -3 to 3 covers columns 3 to 4.
    const auto tileAt = [&](float along, float origin) { return std::floor((along - origin) / tileWidth); };
    const float firstColumn = tileAt(center.x - halfExtents.x, Settings.BoundsMin.x),
                lastColumn = tileAt(center.x + halfExtents.x, Settings.BoundsMin.x),
                firstRow = tileAt(center.z - halfExtents.z, Settings.BoundsMin.z),
                lastRow = tileAt(center.z + halfExtents.z, Settings.BoundsMin.z);
    // Written so that a box that isn't a number finds nothing.
    if (!(lastColumn >= 0 && lastRow >= 0 && firstColumn < static_cast<float>(TilesX) &&
          firstRow < static_cast<float>(TilesZ) && firstColumn <= lastColumn && firstRow <= lastRow))
        return kNoNavPoly;

    // A box may hang over the edge of the grid. The test above has made sure that it reaches at
    // least one tile, so clamping only trims it.
    const auto index = [](float tile, std::uint32_t count) {
        return static_cast<std::uint32_t>(std::clamp(tile, 0.0f, static_cast<float>(count - 1)));
    };
    NavPolyRef best = kNoNavPoly;
    float bestDistance = std::numeric_limits<float>::max();
    XMFLOAT3 bestPoint{}; // Written out at the end: it may be the centre's own place.
    for (std::uint32_t row = index(firstRow, TilesZ); row <= index(lastRow, TilesZ); ++row) {
        for (std::uint32_t column = index(firstColumn, TilesX); column <= index(lastColumn, TilesX); ++column) {
            const std::uint32_t tile = row * TilesX + column;
            for (std::uint32_t i = 0; i < Tiles[tile].Polys.size(); ++i) {
                // The shift binds before the or: polygon 5 of tile 3 is 3 * 16384 + 5 = 49157.
                const NavPolyRef ref = tile << kNavPolyBits | i;
                const Rect rect = PolyRect(ref);
                if (rect.MinX > center.x + halfExtents.x || rect.MaxX < center.x - halfExtents.x ||
                    rect.MinZ > center.z + halfExtents.z || rect.MaxZ < center.z - halfExtents.z)
                    continue;
                const float x = std::clamp(center.x, rect.MinX, rect.MaxX),
                            z = std::clamp(center.z, rect.MinZ, rect.MaxZ),
                            y = PlaneHeight(Tiles[tile].Polys[i], rect, x, z);
                // Tested at the nearest point in plan, not over the whole polygon: a slope that
                // enters the box only farther away is passed over.
                if (y < center.y - halfExtents.y || y > center.y + halfExtents.y) continue;

                const float dx = x - center.x, dy = y - center.y, dz = z - center.z;
                const float distance = dy * dy + dx * dx + dz * dz;
                // On a tie the polygon found first stays, which is the one with the lower
                // reference, since tiles and polygons are visited in rising order.
                if (distance >= bestDistance) continue;
                bestDistance = distance;
                best = ref;
                bestPoint = {x, y, z};
            }
        }
    }
    if (nearest && best != kNoNavPoly) *nearest = bestPoint;
    return best;
}

void NavMesh::LinkPortal(NavPolyRef from, const NavLink& link, XMFLOAT3& left, XMFLOAT3& right) const {
    if (link.Side == NavSide::OffMesh) {
        const OffMeshLink& jump = OffMeshLinks[link.OffMeshLink];
        // The jump is stored once for both directions, so the end that lies on the polygon being
        // left has to be picked.
        left = right = jump.StartRef == from ? jump.Start : jump.End;
        return;
    }
    const Rect rect = PolyRect(from);
    // Left and right follow from the way the walker faces: leaving towards +z, left is the smaller
    // x, and leaving towards +x, it is the larger z. Heights are filled in below.
    switch (link.Side) {
    case NavSide::MinX:
        left = {rect.MinX, 0, link.Min};
        right = {rect.MinX, 0, link.Max};
        break;
    case NavSide::MaxX:
        left = {rect.MaxX, 0, link.Max};
        right = {rect.MaxX, 0, link.Min};
        break;
    case NavSide::MinZ:
        left = {link.Max, 0, rect.MinZ};
        right = {link.Min, 0, rect.MinZ};
        break;
    default:
        left = {link.Min, 0, rect.MaxZ};
        right = {link.Max, 0, rect.MaxZ};
        break;
    }
    // The two planes may differ a little along the edge.
    const NavPoly &poly = GetPoly(from), &target = GetPoly(link.Ref);
    const Rect targetRect = PolyRect(link.Ref);
    // Taking the mean gives the same height from either side: planes at 2.0 and 2.1 meet at 2.05.
    for (XMFLOAT3* end : {&left, &right})
        end->y = 0.5f * (PlaneHeight(poly, rect, end->x, end->z) + PlaneHeight(target, targetRect, end->x, end->z));
}

bool NavMesh::FindPortal(NavPolyRef from, NavPolyRef to, XMFLOAT3& left, XMFLOAT3& right,
                         std::uint16_t& offMeshLink) const {
    // Internal links are searched first, so a shared edge inside the tile wins over a jump between
    // the same polygons. If several links in a list lead there, the first is taken. The outputs
    // stay untouched when none does.
    const NavTile& tile = Tiles[from >> kNavPolyBits];
    const NavPoly& poly = GetPoly(from);
    const auto search = [&](const std::vector<NavLink>& links, std::uint32_t first, std::uint32_t count) {
        const auto begin = links.begin() + first, end = begin + count;
        const auto link = std::find_if(begin, end, [&](const NavLink& each) { return each.Ref == to; });
        if (link == end) return false;
        LinkPortal(from, *link, left, right);
        offMeshLink = link->OffMeshLink;
        return true;
    };
    return search(tile.InternalLinks, poly.FirstInternalLink, poly.InternalLinkCount) ||
           search(tile.ExternalLinks, poly.FirstExternalLink, poly.ExternalLinkCount);
}

// Searches anew for each end, so it has to run again after polygons change and before ConnectTile
// reads the references. The points themselves aren't moved onto the mesh. An end that finds
// nothing gets kNoNavPoly, and its link is then left out.
void NavMesh::SnapOffMeshLinks() {
    for (OffMeshLink& link : OffMeshLinks) {
        // The reach up and down is at least a metre, even for a small radius: 0.3 searches 0.3
        // sideways but 1 in height.
        const XMFLOAT3 reach{link.Radius, std::max(1.0f, link.Radius), link.Radius};
        link.StartRef = FindNearestPoly(link.Start, reach);
        link.EndRef = FindNearestPoly(link.End, reach);
    }
}

void NavMesh::AddOffMeshLink(const OffMeshLink& link) {
    OffMeshLinks.push_back(link);
    SnapOffMeshLinks();
    // Snapping may have changed the references of older links too, so all tiles are connected
    // again, not just the two at the ends.
    for (std::uint32_t tile = 0; tile < Tiles.size(); ++tile) ConnectTile(tile);
}

namespace {

/// A stretch of border that a polygon shares with one of a neighbour tile, in cells.
struct SharedEdge {
    std::uint16_t Poly, Other;
    // Last is one past the stretch.
    int First, Last;

    auto Key() const { return std::tie(Poly, Other, First); }
};

// Compares each edge on one side with those on the facing side and keeps the overlaps. Cell
// numbers can be compared directly because tiles that share a border start at the same coordinate
// along it.
std::vector<SharedEdge> MatchBorders(const NavTile& tile, NavSide side, const NavTile& neighbour, NavSide opposite) {
    std::vector<SharedEdge> shared;
    for (const NavBoundaryEdge& edge : tile.BoundaryEdges) {
        if (edge.Side != side) continue;
        for (const NavBoundaryEdge& other : neighbour.BoundaryEdges) {
            // Each edge knows the height on both sides, so the inside of one must agree with the
            // outside of the other, within one cell height. An edge with 10 inside and 12 outside
            // matches one with 12 and 10, or 11 and 11, but not a floor at 70.
            if (other.Side != opposite || std::abs(other.InsideY - edge.OutsideY) > 1 ||
                std::abs(other.OutsideY - edge.InsideY) > 1)
                continue;
            // Cells 4 to 10 and 8 to 18 share 8 to 10. Stretches that merely meet at an end give
            // an empty range and are dropped.
            const int first = std::max(edge.Start, other.Start),
                      last = std::min(edge.Start + edge.Length, other.Start + other.Length);
            if (first < last) shared.push_back({edge.Poly, other.Poly, first, last});
        }
    }
    std::sort(shared.begin(), shared.end(), [](const SharedEdge& a, const SharedEdge& b) { return a.Key() < b.Key(); });

    // Stretches between the same two polygons that touch become one.
    std::vector<SharedEdge> merged;
    // Sorting has put equal pairs side by side with First rising, so a look at the last entry is
    // enough: 0 to 4 and 4 to 9 become 0 to 9, while 0 to 4 and 6 to 9 remain two.
    for (const SharedEdge& edge : shared) {
        if (!merged.empty() && merged.back().Poly == edge.Poly && merged.back().Other == edge.Other &&
            edge.First <= merged.back().Last)
            merged.back().Last = std::max(merged.back().Last, edge.Last);
        else
            merged.push_back(edge);
    }
    return merged;
}

} // namespace

// Writes links for this tile alone. The way back across a border appears when the neighbour is
// connected, so a rebuilt tile needs its neighbours connected again as well.
void NavMesh::ConnectTile(std::uint32_t tileIndex) {
    NavTile& tile = Tiles[tileIndex];
    tile.ExternalLinks.clear();
    // The old start has to go along with the count, as FindPortal adds it to the beginning of a
    // list that has just been emptied. This also covers a tile that returns early below.
    for (NavPoly& poly : tile.Polys) poly.ExternalLinkCount = 0, poly.FirstExternalLink = 0;
    if (!tile.IsBuilt || tile.Polys.empty()) return;

    struct Entry {
        std::uint32_t Poly;
        NavLink Link;
    };
    std::vector<Entry> entries;

    // Across the four borders.
    const std::uint32_t column = tileIndex % TilesX, row = tileIndex / TilesX;
    struct Neighbour {
        NavSide Side, Opposite;
        bool Exists;
        std::uint32_t Tile;
    };
    for (const Neighbour& n : {Neighbour{NavSide::MinX, NavSide::MaxX, column > 0, tileIndex - 1},
                               Neighbour{NavSide::MaxX, NavSide::MinX, column + 1 < TilesX, tileIndex + 1},
                               Neighbour{NavSide::MinZ, NavSide::MaxZ, row > 0, tileIndex - TilesX},
                               Neighbour{NavSide::MaxZ, NavSide::MinZ, row + 1 < TilesZ, tileIndex + TilesX}}) {
        // At the rim of the grid the unsigned index may have wrapped around or name a tile in
        // another row, so Exists is tested before it is used.
        if (!n.Exists || !Tiles[n.Tile].IsBuilt) continue;
        const bool alongZ = n.Side == NavSide::MinX || n.Side == NavSide::MaxX;
        const float origin = alongZ ? tile.OriginZ : tile.OriginX;
        for (const SharedEdge& edge : MatchBorders(tile, n.Side, Tiles[n.Tile], n.Opposite))
            entries.push_back({edge.Poly,
                               {.Ref = n.Tile << kNavPolyBits | edge.Other,
                                .Min = static_cast<float>(edge.First) * Settings.CellSize + origin,
                                .Max = static_cast<float>(edge.Last) * Settings.CellSize + origin,
                                .Side = n.Side}});
    }

    // Through the off-mesh links that begin here.
    for (std::size_t i = 0; i < OffMeshLinks.size(); ++i) {
        const OffMeshLink& jump = OffMeshLinks[i];
        if (jump.StartRef == kNoNavPoly || jump.EndRef == kNoNavPoly) continue;
        const auto add = [&](NavPolyRef from, NavPolyRef to) {
            // A jump concerns this tile only if it leaves from here. Its way back is stored in the
            // tile of its end, and both may be the same tile.
            if (from >> kNavPolyBits == tileIndex)
                entries.push_back(
                    {from & kMaxNavTilePolys,
                     {.Ref = to, .Side = NavSide::OffMesh, .OffMeshLink = static_cast<std::uint16_t>(i)}});
        };
        add(jump.StartRef, jump.EndRef);
        if (jump.Bidirectional) add(jump.EndRef, jump.StartRef);
    }

    // Each polygon refers to its links by start and count, so they have to lie together. A stable
    // sort keeps border links before jumps, which decides what FindPortal meets first.
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.Poly < b.Poly; });
    tile.ExternalLinks.reserve(entries.size());
    for (const Entry& entry : entries) {
        NavPoly& poly = tile.Polys[entry.Poly];
        // The first link of a polygon records the list's size before it is appended, which is its
        // own index.
        if (poly.ExternalLinkCount++ == 0)
            poly.FirstExternalLink = static_cast<std::uint32_t>(tile.ExternalLinks.size());
        tile.ExternalLinks.push_back(entry.Link);
    }
}

} // namespace Engine
