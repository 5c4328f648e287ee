/*
 * Builds triangle meshes for armour out of six-sided blocks and round drums, at a level of detail
 * fixed when the mesher is made. Each Add works out positions in metres, sends them through
 * AddVertex and AddTriangle into two shared lists and returns the mesher, so calls chain. Texture
 * coordinates point into one sheet: plating is laid on by the metre, other finishes stretch one
 * picture over the face. Order matters: the first solid survives at every level, and a running
 * count of faces picks where each plate starts on the sheet.
 */
#include "Bodies/PlateMesher.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <array>
#include <cmath>

using namespace DirectX;
using Engine::Cross;
using Engine::Dot;
using Engine::Length;
using Engine::Normalize;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

// The sheet: 12 m of plating across, which repeats, and 4.5 m down; below it two rows of eight pictures.
constexpr float kSheetWidth = 12, kPlatingHeight = 4.5f, kPlatingShare = 0.6f;

/// The corner of a finish's picture for a place of 0..1 on each axis.
XMFLOAT2 PictureUv(Finish finish, float u, float v) {
    // Plating is 0 and has no picture, so it must not come here: it would give -1. Edge, at 1,
    // becomes picture 0; Visor, at 9, becomes 8, the first of the lower row.
    const int number = static_cast<int>(finish) - 1;
    const auto column = static_cast<float>(number % 8), row = static_cast<float>(number / 8);
    constexpr float kMargin = 0.06f;
    // Leaves 6% free on each side, so that filtering does not pull in the neighbouring picture.
    // The middle of Metal, picture 2, lands at u = 2.5 / 8 = 0.3125 and v = 0.6 + 0.25 * 0.4 =
    // 0.7.
    const auto inside = [](float t) { return kMargin + t * (1 - 2 * kMargin); };
    return {(column + inside(u)) / 8, kPlatingShare + (row + inside(v)) / 2 * (1 - kPlatingShare)};
}

XMFLOAT3 MiddleOf(std::span<const XMFLOAT3, 4> corners) {
    return (corners[0] + corners[1] + corners[2] + corners[3]) * 0.25f;
}

} // namespace

XMFLOAT2 PlatingUv(float start, float across, float down) {
    // Only the fraction of start counts, and floor keeps it positive: -0.25 gives 0.75. U may pass
    // 1, as 0.9 with 3 m across gives 1.15, so the sheet has to repeat sideways. Downwards it
    // cannot, because the pictures follow, hence the clamp.
    return {start - std::floor(start) + across / kSheetWidth,
            std::clamp(down, 0.05f, kPlatingHeight - 0.05f) * kPlatingShare / kPlatingHeight};
}

// Growing the list may move it, so hold no reference to a vertex across this call; the returned
// index stays good.
std::uint32_t PlateMesher::AddVertex(const XMFLOAT3& position, const XMFLOAT3& normal, const XMFLOAT2& uv) {
    m_Vertices.push_back({position, normal, uv});
    return static_cast<std::uint32_t>(m_Vertices.size() - 1);
}

/// Turns the triangle so that it faces where its normals point.
void PlateMesher::AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    const Engine::MeshVertex &p = m_Vertices[a], &q = m_Vertices[b], &r = m_Vertices[c];
    const XMFLOAT3 facing = Cross(q.Position - p.Position, r.Position - p.Position);
    // Callers may therefore pass corners in either order. A triangle without area gives 0 and
    // keeps the order it came in.
    if (Dot(facing, p.Normal + q.Normal + r.Normal) < 0) std::swap(b, c);
    m_Indices.insert(m_Indices.end(), {a, b, c});
}

void PlateMesher::AddFace(std::span<const XMFLOAT3, 4> corners, const XMFLOAT3& normal, Finish finish) {
    // Up on the sheet is up on the mech, or ahead where the face is level.
    const XMFLOAT3 towards = std::abs(normal.y) > 0.8f ? XMFLOAT3{0, 0, 1} : XMFLOAT3{0, 1, 0};
    // The switch at 0.8 keeps the two directions well apart, so the cross product has a length of
    // at least 0.6 and can be normalized.
    const XMFLOAT3 right = Normalize(Cross(towards, normal)), up = Cross(normal, right);
    float left = 1e9f, top = -1e9f, width = 0, height = 0;
    for (const XMFLOAT3& corner : corners) {
        left = std::min(left, Dot(corner, right));
        top = std::max(top, Dot(corner, up));
    }
    for (const XMFLOAT3& corner : corners) {
        width = std::max(width, Dot(corner, right) - left);
        height = std::max(height, top - Dot(corner, up));
    }
    // A place of its own for each face, always the same one.
    const float startU = static_cast<float>(++m_Faces) * 0.381966f;
    // A face 1.3 m high leaves 3 m of room; the first face then starts at 0.1 + 3 * 0.7548 = 2.36
    // m and ends at 3.66 m, inside the plating. Above 4.3 m there is no room, and PlatingUv clamps
    // what hangs over.
    const float room = std::max(0.0f, kPlatingHeight - 0.2f - height);
    const float startV = 0.1f + room * std::fmod(static_cast<float>(m_Faces) * 0.7548f, 1.0f);

    std::uint32_t index[4];
    for (std::size_t i = 0; i < 4; ++i) {
        const float across = Dot(corners[i], right) - left, down = top - Dot(corners[i], up);
        const XMFLOAT2 uv = finish == Finish::Plating
                                ? PlatingUv(startU, across, startV + down)
                                : PictureUv(finish, across / std::max(width, 1e-4f), down / std::max(height, 1e-4f));
        index[i] = AddVertex(corners[i], normal, uv);
    }
    // Both triangles share the diagonal from 0 to 2, so the corners have to run round the face in
    // a ring.
    AddTriangle(index[0], index[1], index[2]);
    AddTriangle(index[0], index[2], index[3]);
}

/// The bevel between two faces: a and b lie on the first, c and d beside them on the other.
void PlateMesher::AddEdge(const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c, const XMFLOAT3& d,
                          const XMFLOAT3& normal, const XMFLOAT3& otherNormal) {
    // Each pair keeps the normal of its own face, so the light blends across the bevel as if it
    // were round.
    const std::uint32_t i = AddVertex(a, normal, PictureUv(Finish::Edge, 0, 0.2f));
    const std::uint32_t j = AddVertex(b, normal, PictureUv(Finish::Edge, 1, 0.2f));
    const std::uint32_t k = AddVertex(c, otherNormal, PictureUv(Finish::Edge, 0, 0.8f));
    const std::uint32_t l = AddVertex(d, otherNormal, PictureUv(Finish::Edge, 1, 0.8f));
    AddTriangle(i, j, l);
    AddTriangle(i, l, k);
}

PlateMesher& PlateMesher::Add(const PlateBlock& block) {
    const XMFLOAT3& size = block.Size;
    // Tested before anything is added. At level 2 a block of 1 by 1 by 0.5 m falls below 0.55 and
    // goes, unless it is the first.
    if (LeavesOut(size.x * size.y * size.z, 0.55f)) return *this;

    // Applied before the centre is added, so the block turns about its own middle, first by pitch,
    // then by roll. Positive pitch tips the top ahead; positive roll tips it to the left.
    const XMMATRIX turn =
        XMMatrixRotationX(XMConvertToRadians(block.Pitch)) * XMMatrixRotationZ(XMConvertToRadians(block.Roll));
    // Corners by bit: 1 right, 2 up, 4 ahead.
    XMFLOAT3 corners[8];
    for (int i = 0; i < 8; ++i) {
        const bool right = i & 1, up = i & 2, ahead = i & 4;
        // Both tapers multiply where they meet: 2 m wide with Top.x 0.8 and Front.x 0.5, the upper
        // front corners stand at 0.4 m either side.
        const float width = (up ? block.Top.x : 1) * (ahead ? block.Front.x : 1);
        XMFLOAT3 p{(right ? 0.5f : -0.5f) * size.x * width, (up ? 0.5f : -0.5f) * size.y * (ahead ? block.Front.y : 1),
                   (ahead ? 0.5f : -0.5f) * size.z * (up ? block.Top.y : 1)};
        if (up) p.z += block.Lean;
        if (ahead) p.y -= block.Drop;
        XMStoreFloat3(&p, XMVector3Transform(XMLoadFloat3(&p), turn));
        corners[i] = p + block.Centre;
    }

    // Each side's corners in a ring.
    constexpr int kSides[6][4] = {{1, 3, 7, 5}, {0, 4, 6, 2}, {2, 6, 7, 3}, {0, 1, 5, 4}, {4, 5, 7, 6}, {0, 2, 3, 1}};
    // The cap keeps thin plates from being eaten by their bevels: 0.12 m thick, a bevel of 0.06
    // shrinks to 0.036.
    const float bevel = m_Level == 0 ? std::min(block.Bevel, 0.3f * std::min({size.x, size.y, size.z})) : 0;
    XMFLOAT3 normals[6], inner[6][8];
    for (int side = 0; side < 6; ++side) {
        XMFLOAT3 ring[4];
        for (int i = 0; i < 4; ++i) {
            const XMFLOAT3 &corner = corners[kSides[side][i]], &next = corners[kSides[side][(i + 1) % 4]],
                           &last = corners[kSides[side][(i + 3) % 4]];
            // Moves the corner inwards along both of its edges. A corner thus gets a separate
            // place on each side that holds it; entries of inner for other corners stay unset, so
            // look them up only after isOn.
            ring[i] = corner + (Normalize(next - corner) + Normalize(last - corner)) * bevel;
            inner[side][kSides[side][i]] = ring[i];
        }
        // The diagonals give a fair normal even when tapering has bent the side. Its sign depends
        // on the ring's direction, so the next line turns it away from the centre.
        XMFLOAT3 normal = Normalize(Cross(ring[2] - ring[0], ring[3] - ring[1]));
        if (Dot(normal, MiddleOf(ring) - block.Centre) < 0) normal = normal * -1.0f;
        normals[side] = normal;
        // Sides 4 and 5 are front and back in kSides, so that table's order must not change alone.
        const Finish own = side == 4 ? block.Face : side == 5 ? block.Back : Finish::Plating;
        AddFace(ring, normal, own == Finish::Plating ? block.Skin : own);
    }
    // Without a bevel the six faces already meet: 24 vertices and 12 triangles, against 96 and 44
    // with it.
    if (bevel <= 0) return *this;

    const auto isOn = [&](int side, int corner) { return std::ranges::find(kSides[side], corner) != kSides[side] + 4; };
    // Each corner lies on exactly three sides, which fills the array and leaves a small triangle
    // to close.
    for (int a = 0; a < 8; ++a) {
        int around[3], count = 0;
        for (int side = 0; side < 6; ++side)
            if (isOn(side, a)) around[count++] = side;
        std::uint32_t tip[3];
        for (int i = 0; i < 3; ++i)
            tip[i] = AddVertex(inner[around[i]][a], normals[around[i]], PictureUv(Finish::Edge, 0.5f, 0.5f));
        AddTriangle(tip[0], tip[1], tip[2]);
        for (const int bit : {1, 2, 4}) {
            const int b = a | bit;
            // Takes each of the twelve edges once, from the end whose bit is clear: corner 0 gives
            // three edges, 3 gives one, 7 none.
            if (b == a) continue;
            int both[2], found = 0;
            for (int side = 0; side < 6; ++side)
                if (isOn(side, a) && isOn(side, b)) both[found++] = side;
            AddEdge(inner[both[0]][a], inner[both[0]][b], inner[both[1]][a], inner[both[1]][b], normals[both[0]],
                    normals[both[1]]);
        }
    }
    return *this;
}

PlateMesher& PlateMesher::Add(const PlateDrum& drum) {
    // Zero stands for the same radius, so a drum that should end in a point needs a small radius
    // instead.
    const float endRadius = drum.EndRadius > 0 ? drum.EndRadius : drum.Radius;
    const float length = Length(drum.To - drum.From);
    // Leaves out pi, so the limit differs from a block's: 1 m long with a radius of 0.5 counts as
    // 0.25. The length must not be zero, since it divides below.
    if (LeavesOut(length * drum.Radius * drum.Radius, 0.3f)) return *this;
    const int sides = m_Level == 0 ? drum.Sides : std::max(4, drum.Sides / 2);

    const XMFLOAT3 axis = Normalize(drum.To - drum.From);
    // Any direction across the axis will do, but one nearly along it would give a cross product
    // close to zero.
    const XMFLOAT3 x = Normalize(Cross(std::abs(axis.y) < 0.9f ? XMFLOAT3{0, 1, 0} : XMFLOAT3{1, 0, 0}, axis));
    const XMFLOAT3 y = Cross(axis, x);
    const auto middle = [&](const XMFLOAT3& centre, const XMFLOAT3& normal, Finish finish) {
        return AddVertex(centre, normal, PictureUv(finish, 0.5f, 0.5f));
    };
    const std::uint32_t start = middle(drum.From, axis * -1.0f, drum.Skin), end = middle(drum.To, axis, drum.End);
    for (int i = 0; i < sides; ++i) {
        std::uint32_t ring[2][2], caps[2][2];
        for (int k = 0; k < 2; ++k) {
            // The last side ends at a share of 1, not back at 0, so the picture does not run
            // backwards over the seam. This is why sides share no rim vertices.
            const float share = static_cast<float>(i + k) / static_cast<float>(sides), angle = share * XM_2PI;
            const float cosine = std::cos(angle), sine = std::sin(angle);
            const XMFLOAT3 out = x * cosine + y * sine;
            // Tilts the normal with the cone: from 0.5 to 0.3 over 1 m, it leans 0.2 towards the
            // narrow end.
            const XMFLOAT3 normal = Normalize(out + axis * ((drum.Radius - endRadius) / length));
            const XMFLOAT3 places[2] = {drum.From + out * drum.Radius, drum.To + out * endRadius};
            for (int e = 0; e < 2; ++e) {
                ring[e][k] = AddVertex(places[e], normal, PictureUv(drum.Skin, share, static_cast<float>(e)));
                caps[e][k] = AddVertex(places[e], e ? axis : axis * -1.0f,
                                       PictureUv(e ? drum.End : drum.Skin, 0.5f + 0.5f * cosine, 0.5f + 0.5f * sine));
            }
        }
        AddTriangle(ring[0][0], ring[0][1], ring[1][1]);
        AddTriangle(ring[0][0], ring[1][1], ring[1][0]);
        AddTriangle(start, caps[0][0], caps[0][1]);
        AddTriangle(end, caps[1][0], caps[1][1]);
    }
    return *this;
}

// Pitch stays as it is, since a turn about x looks the same in the mirror, while roll changes
// sign. At the farthest level the second copy is dropped.
PlateMesher& PlateMesher::AddPair(PlateBlock block) {
    Add(block);
    block.Centre.x = -block.Centre.x;
    block.Roll = -block.Roll;
    return Add(block);
}

PlateMesher& PlateMesher::AddPair(PlateDrum drum) {
    Add(drum);
    drum.From.x = -drum.From.x;
    drum.To.x = -drum.To.x;
    return Add(drum);
}

void PlateMesher::Mirror() {
    for (Engine::MeshVertex& vertex : m_Vertices) {
        vertex.Position.x = -vertex.Position.x;
        vertex.Normal.x = -vertex.Normal.x;
    }
    // Negating x turns every triangle inside out; swapping two indices turns it back.
    for (std::size_t i = 0; i < m_Indices.size(); i += 3) std::swap(m_Indices[i + 1], m_Indices[i + 2]);
}
