/*
 * Shades the vertices of one chunk of a draw, sets up the triangles that may be visible and lists,
 * for each screen tile, those that may touch it. The vertices are collected once; then each
 * instance is shaded, projected and assembled, and clipped only where it must be. The triangles of
 * all instances gather in one array, which is sorted into tiles at the end. The scratch's arrays
 * are overwritten by the next instance or chunk, but what the finished chunk points to lies in the
 * scratch's arena and is valid only as long as that memory isn't reused.
 */
#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/Rasterizer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace SoftwareDevice {

namespace {

// A chunk may have no more triangles per instance than this, because the index and place arrays of
// the scratch are sized by it.
constexpr UINT kMaxTriangles = 256;
constexpr UINT kMaxVertices = kMaxTriangles * 3 + 8; ///< whole groups of eight
constexpr float kLeastW = 1e-6f;

/// On which sides of the view a vertex lies outside. A triangle with all vertices outside one side is invisible.
constexpr int kLeft = 1, kRight = 2, kBelow = 4, kAbove = 8, kNear = 16, kFar = 32;
constexpr int kBehind = 64; ///< no positive w
constexpr int kAllSides = 127;
constexpr int kBeyondGuard = 128; ///< too far out for the rasteriser's numbers, or not a number

/// Finds the vertices that triangles share, by their indices.
class VertexTable {
public:
    void Start() {
        // A slot counts as filled only if it bears the current stamp, so one increment empties the
        // table. After 65535 starts the stamp wraps to 0 and old stamps could match again; only
        // then are they cleared.
        if (++m_Stamp == 0) {
            std::fill(std::begin(m_Stamps), std::end(m_Stamps), 0);
            m_Stamp = 1;
        }
    }
    /// The place of an index in the list; new ones are appended.
    UINT Find(UINT index, UINT* list, UINT& count) {
        // The shift keeps the top 10 bits of the product, a slot from 0 to 1023. A slot taken by
        // another index sends the search to the next one, round the end if need be. It ends
        // because at most 768 slots are ever filled.
        for (UINT slot = index * 0x9E3779B1u >> 22;; slot = (slot + 1) & (kSlots - 1)) {
            if (m_Stamps[slot] != m_Stamp) {
                m_Stamps[slot] = m_Stamp;
                m_Indices[slot] = index;
                m_Places[slot] = UINT16(count);
                list[count] = index;
                return count++;
            }
            if (m_Indices[slot] == index) return m_Places[slot];
        }
    }

private:
    static constexpr UINT kSlots = 1024; ///< more than three times the triangles
    UINT m_Indices[kSlots] = {};
    UINT16 m_Places[kSlots] = {}, m_Stamps[kSlots] = {};
    UINT16 m_Stamp = 0;
};

struct TileEntry {
    UINT16 X, Y, Triangle;
};

} // namespace

struct GeometryScratch {
    Arena Memory;
    VertexTable Table;
    UINT Indices[kMaxVertices];
    UINT Places[kMaxTriangles * 3]; ///< the vertices of each triangle, as places in the arrays below
    // Project stores whole groups of eight with aligned instructions, hence the alignment and the
    // rounded-up size.
    alignas(32) INT X[kMaxVertices], Y[kMaxVertices];
    alignas(32) float Z[kMaxVertices], InverseW[kMaxVertices];
    alignas(32) UINT8 Codes[kMaxVertices];
    std::vector<Float8> Outputs;
    std::vector<TileEntry> Tiles;
    std::vector<UINT> TileCounts;
};

std::shared_ptr<GeometryScratch> MakeGeometryScratch() {
    return std::make_shared<GeometryScratch>();
}
// The scratch type is defined only in this source file, so other code reaches its arena through
// here.
Arena& GetArena(GeometryScratch& scratch) {
    return scratch.Memory;
}

namespace {

class ChunkBuilder {
public:
    ChunkBuilder(Chunk& chunk, GeometryScratch& scratch)
        : m_Chunk(chunk),
          m_Draw(*chunk.Draw),
          m_Pipeline(*m_Draw.Pipeline),
          m_Scratch(scratch),
          m_OutputSlots(m_Pipeline.Vertex.Code->OutputSlots),
          m_RowFloats((UINT(m_Pipeline.Attributes.size()) + 7) / 8 * 8) {}

    void Build() {
        // Stays empty if no triangle is left: SortIntoTiles is then skipped and the chunk's
        // pointers are not set, so a reader must go by Tiles first.
        m_Chunk.Tiles = {};
        // Enough as long as nothing is clipped; MakeRoom helps out when clipping yields more.
        m_Room = m_Chunk.TriangleCount * m_Chunk.Instances;
        m_Triangles = m_Scratch.Memory.Allocate<Triangle>(m_Room);
        m_Scratch.Tiles.clear();

        CollectVertices();
        for (UINT i = 0; i < m_Chunk.Instances; ++i) {
            ShadeVertices(m_Chunk.FirstInstance + i);
            AssembleTriangles();
        }
        if (m_Count) SortIntoTiles();
    }

private:
    // ---- Vertices ----

    UINT ReadIndex(UINT place) const {
        if (!m_Draw.Indices) return place;
        // An index beyond the end of the buffer reads as 0.
        if (place >= m_Draw.IndicesLeft) return 0;
        if (m_Draw.IndexBytes == 4) return reinterpret_cast<const UINT*>(m_Draw.Indices)[place];
        return reinterpret_cast<const UINT16*>(m_Draw.Indices)[place];
    }

    /// Lists the vertices of the chunk's triangles, each once.
    void CollectVertices() {
        const UINT first = m_Chunk.FirstTriangle, count = m_Chunk.TriangleCount;
        UINT* places = m_Scratch.Places;
        UINT vertices = 0;
        if (!m_Draw.Indices) {
            // Four triangles of a strip need 6 vertices, those of a list 12. In a strip, corner i
            // of the chunk is vertex i / 3 + i % 3: corner 7, the middle one of triangle 2, is
            // vertex 3.
            vertices = m_Draw.Strip ? count + 2 : count * 3;
            const UINT start = m_Draw.Strip ? first : first * 3;
            for (UINT i = 0; i < vertices; ++i) m_Scratch.Indices[i] = start + i;
            for (UINT i = 0; i < count * 3; ++i) places[i] = m_Draw.Strip ? i / 3 + i % 3 : i;
        } else {
            m_Scratch.Table.Start();
            const UINT start = m_Draw.Strip ? first : first * 3;
            for (UINT i = 0; i < count * 3; ++i)
                places[i] = m_Scratch.Table.Find(ReadIndex(start + (m_Draw.Strip ? i / 3 + i % 3 : i)),
                                                 m_Scratch.Indices, vertices);
        }
        // Every other triangle of a strip runs the other way round.
        if (m_Draw.Strip)
            for (UINT i = 0; i < count; ++i)
                if ((first + i) & 1) std::swap(places[i * 3 + 1], places[i * 3 + 2]);
        m_Vertices = vertices;
        m_Groups = (vertices + 7) / 8;
        // Fills the last group with copies of the last vertex, so that all eight lanes have an
        // index to read. With 13 vertices there are two groups, and entries 13 to 15 repeat entry
        // 12.
        for (UINT i = vertices; i < m_Groups * 8; ++i) m_Scratch.Indices[i] = m_Scratch.Indices[vertices - 1];
        const SIZE_T outputs = SIZE_T(m_Groups) * m_OutputSlots;
        if (m_Scratch.Outputs.size() < outputs) m_Scratch.Outputs.resize(outputs);
    }

    void ShadeVertices(UINT instance) {
        alignas(32) Float8 inputs[kMaxStageSlots];
        Platform::Shaders::VertexInput input;
        input.Inputs = inputs;
        input.InstanceId = instance;
        const Platform::Shaders::ShaderContext context = {m_Draw.VertexResources};
        const auto shade = m_Pipeline.Vertex.Code->Vertex;
        for (UINT group = 0; group < m_Groups; ++group) {
            const UINT* indices = m_Scratch.Indices + group * 8;
            ReadVertices(indices, instance, inputs);
            // The shader sees the index without BaseVertex, and the instance without the draw's
            // FirstInstance. ReadVertices adds both, only to find the data.
            std::memcpy(&input.VertexId, indices, 32);
            // Switches off the filled-up lanes of the last group: 13 vertices give 0xFF >> 3 =
            // 0x1F, five lanes.
            input.Active = group + 1 < m_Groups ? 0xFF : 0xFFu >> (m_Groups * 8 - m_Vertices);
            Float8* outputs = m_Scratch.Outputs.data() + SIZE_T(group) * m_OutputSlots;
            shade(context, input, outputs);
            Project(outputs + m_Pipeline.PositionSlot, group * 8);
        }
    }

    /// Reads the inputs of eight vertices. What lies outside a buffer reads as zero.
    void ReadVertices(const UINT* indices, UINT instance, Float8* inputs) const {
        alignas(32) static constexpr std::byte kZeros[32] = {};
        const std::byte* places[8];
        for (SIZE_T i = 0; i < m_Pipeline.Elements.size(); ++i) {
            const VertexElement& element = m_Pipeline.Elements[i];
            const VertexStream& stream = m_Draw.Streams[i];
            const auto find = [&](UINT64 vertex) {
                // Taken in 64 bits, so that a large index can't wrap round to a place inside the
                // buffer.
                const UINT64 offset = vertex * stream.Stride;
                return offset + element.Bytes <= stream.Size ? stream.Data + offset : kZeros;
            };
            if (element.PerInstance) {
                // With a step rate of 2, instance 5 reads element 2 after the first. A rate of 0
                // gives all instances the same element.
                const UINT step = element.StepRate ? instance / element.StepRate : 0;
                std::fill_n(places, 8, find(m_Draw.FirstInstance + step));
            } else {
                // The base may be negative. Unsigned addition wraps, so index 10 with base -4
                // still finds vertex 6.
                for (int lane = 0; lane < 8; ++lane) places[lane] = find(UINT(indices[lane] + UINT(m_Draw.BaseVertex)));
            }
            element.Read(places, inputs + element.Slot);
        }
    }

    /// Finds where eight vertices lie on the screen, and on which sides they are outside.
    void Project(const Float8* position, UINT first) {
        const ViewportTransform& v = m_Draw.Viewport;
        const Float8 x = position[0], y = position[1], z = position[2], w = position[3];
        // A comparison fills a lane with ones where it holds, and the mask keeps one flag of it.
        Int8 code = (x < -w) & kLeft;
        code |= (x > w) & kRight;
        code |= (y < -w) & kBelow;
        code |= (y > w) & kAbove;
        if (m_Pipeline.DepthClip) {
            code |= (z < Splat(0.0f)) & kNear;
            code |= (z > w) & kFar;
        }
        // This test and the guard test are negated on purpose: comparisons with a NaN fail, so a
        // NaN sets these flags and sends the triangle to Clip, which drops it.
        code |= ~(w > Splat(kLeastW)) & kBehind;
        const Float8 reach = w * Splat(v.Guard);
        code |= ~((x <= reach) & (x >= -reach) & (y <= reach) & (y >= -reach) & (z == z)) & kBeyondGuard;

        // The results are meaningless where w is zero or negative, but such a vertex has kBehind
        // set, and triangles with that flag never read them.
        const Float8 inverse = Splat(1.0f) / w;
        const auto place = [&](Float8 coordinate, float scale, float offset) {
            // Screen positions are whole 256ths of a pixel: 10.5 becomes 2688.
            return _mm256_cvtps_epi32(Raw(Fma(coordinate * inverse, Splat(scale), Splat(offset)) * Splat(256.0f)));
        };
        _mm256_store_si256(reinterpret_cast<__m256i*>(m_Scratch.X + first), place(x, v.ScaleX, v.OffsetX));
        _mm256_store_si256(reinterpret_cast<__m256i*>(m_Scratch.Y + first), place(y, v.ScaleY, v.OffsetY));
        _mm256_store_ps(m_Scratch.Z + first, Raw(Fma(z * inverse, Splat(v.ScaleZ), Splat(v.OffsetZ))));
        _mm256_store_ps(m_Scratch.InverseW + first, Raw(inverse));
        // Packs the eight codes into eight bytes in lane order. All flags together make 255, so
        // the unsigned saturation changes nothing.
        const __m128i words =
            _mm_packus_epi32(_mm256_castsi256_si128(Raw(code)), _mm256_extracti128_si256(Raw(code), 1));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(m_Scratch.Codes + first), _mm_packus_epi16(words, words));
    }

    // ---- Triangles ----

    void AssembleTriangles() {
        // Rows hold the shader outputs of one instance. Forgetting the pointer makes the next
        // visible triangle fill new ones, while earlier triangles keep theirs in the arena.
        m_Rows = nullptr;
        // Crossing the left, right, upper or lower side of the view is no reason to clip, because
        // AddTriangle limits the pixels anyway. Only a bad w, the guard and, with depth clipping,
        // the near and far planes are.
        const int clip = kBehind | kBeyondGuard | (m_Pipeline.DepthClip ? kNear | kFar : 0);
        for (UINT i = 0; i < m_Chunk.TriangleCount; ++i) {
            const UINT* corners = m_Scratch.Places + i * 3;
            const UINT8 a = m_Scratch.Codes[corners[0]], b = m_Scratch.Codes[corners[1]],
                        c = m_Scratch.Codes[corners[2]];
            // kBeyondGuard is left out of this mask, as three corners beyond the guard may lie on
            // different sides and the triangle may still cover the view.
            if (a & b & c & kAllSides) continue;
            const UINT primitive = m_Chunk.FirstTriangle + i;
            if ((a | b | c) & clip) {
                Clip(corners, primitive);
                continue;
            }
            Corner triangle[3];
            for (int k = 0; k < 3; ++k) {
                const UINT v = corners[k];
                triangle[k] = {m_Scratch.X[v], m_Scratch.Y[v], m_Scratch.Z[v], m_Scratch.InverseW[v], v, nullptr};
            }
            AddTriangle(triangle, primitive);
        }
    }

    struct Corner {
        INT X, Y;
        float Z, InverseW;
        UINT Vertex;      ///< whose attributes it has, unless Row is set
        const float* Row; ///< of a corner that clipping made
    };

    /// The attributes of the chunk's vertices, one row a vertex. They are only sorted into rows when the first triangle
    /// turns out to be visible.
    const float* GetRow(UINT vertex) {
        if (m_RowFloats == 0) return nullptr;
        if (!m_Rows) {
            m_Rows = m_Scratch.Memory.Allocate<float>(SIZE_T(m_Groups) * 8 * m_RowFloats);
            for (UINT group = 0; group < m_Groups; ++group) FillRows(group);
        }
        return m_Rows + SIZE_T(vertex) * m_RowFloats;
    }

    void FillRows(UINT group) {
        const Float8* outputs = m_Scratch.Outputs.data() + SIZE_T(group) * m_OutputSlots;
        const std::vector<UINT16>& sources = m_Pipeline.Attributes;
        for (UINT slot = 0; slot < m_RowFloats; slot += 8) {
            __m256 r[8];
            for (UINT i = 0; i < 8; ++i)
                r[i] = Raw(outputs[slot + i < sources.size() ? sources[slot + i] : sources[0]]);
            Transpose(r);
            // An aligned store: it needs arena memory on a 32-byte boundary and rows of whole
            // eights.
            for (UINT i = 0; i < 8; ++i) _mm256_store_ps(m_Rows + SIZE_T(group * 8 + i) * m_RowFloats + slot, r[i]);
        }
    }

    // Swaps rows and columns of an 8 by 8 block, so that eight slots of eight vertices become
    // eight rows. After the second step s[1] holds element 1 of r[0] to r[3] in its lower half and
    // element 5 in its upper half; the last step joins matching halves of s[i] and s[i + 4].
    static void Transpose(__m256 r[8]) {
        __m256 t[8];
        for (int i = 0; i < 8; i += 2) {
            t[i] = _mm256_unpacklo_ps(r[i], r[i + 1]);
            t[i + 1] = _mm256_unpackhi_ps(r[i], r[i + 1]);
        }
        __m256 s[8];
        for (int i = 0; i < 8; i += 4) {
            s[i] = _mm256_shuffle_ps(t[i], t[i + 2], 0x44);
            s[i + 1] = _mm256_shuffle_ps(t[i], t[i + 2], 0xEE);
            s[i + 2] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0x44);
            s[i + 3] = _mm256_shuffle_ps(t[i + 1], t[i + 3], 0xEE);
        }
        for (int i = 0; i < 4; ++i) {
            r[i] = _mm256_permute2f128_ps(s[i], s[i + 4], 0x20);
            r[i + 4] = _mm256_permute2f128_ps(s[i], s[i + 4], 0x31);
        }
    }

    void AddTriangle(const Corner corners[3], UINT primitive) {
        // The area's sign tells the winding: positive is clockwise on the screen.
        int second = 1, third = 2;
        const INT64 x1 = corners[1].X - corners[0].X, y1 = corners[1].Y - corners[0].Y;
        const INT64 x2 = corners[2].X - corners[0].X, y2 = corners[2].Y - corners[0].Y;
        // Twice the area, in squares of 1/256 pixel. Corners (0, 0), (256, 0) and (0, 256) give
        // 65536. The products are taken in 64 bits because they can exceed 32.
        INT64 area = x1 * y2 - y1 * x2;
        // Covers no pixel, and would divide by zero below.
        if (area == 0) return;
        const bool front = (area > 0) != m_Pipeline.FrontCounterClockwise;
        if (m_Pipeline.Cull == (front ? D3D12_CULL_MODE_FRONT : D3D12_CULL_MODE_BACK)) return;
        // From here on the area is positive, as Touches expects: its edge values are then positive
        // inside. Whole corners are swapped, so depth and attributes go along.
        if (area < 0) {
            std::swap(second, third);
            area = -area;
        }
        const Corner &a = corners[0], &b = corners[second], &c = corners[third];

        // Pixels whose centre may lie inside.
        const auto [lowX, highX] = std::minmax({a.X, b.X, c.X});
        const auto [lowY, highY] = std::minmax({a.Y, b.Y, c.Y});
        // Pixel centres lie at 128 past a multiple of 256. A triangle from X 129 to 300 gives left
        // 256 >> 8 = 1 and right 172 >> 8 = 0: it falls between two centres and is dropped below.
        const INT left = std::max((lowX + 127) >> 8, m_Draw.Clip.left);
        const INT top = std::max((lowY + 127) >> 8, m_Draw.Clip.top);
        const INT right = std::min((highX - 128) >> 8, m_Draw.Clip.right - 1);
        const INT bottom = std::min((highY - 128) >> 8, m_Draw.Clip.bottom - 1);
        if (left > right || top > bottom) return;
        // Must happen before the reference below is taken, since MakeRoom moves the array.
        if (m_Count == m_Room) MakeRoom();

        Triangle& t = m_Triangles[m_Count];
        // This memory still lies with the cores that drew the last batch from it: call it back early.
        const Triangle* later = &t + 8;
        __builtin_prefetch(later, 1);
        __builtin_prefetch(&later->Rows, 1);
        t.X[0] = a.X, t.X[1] = b.X, t.X[2] = c.X;
        t.Y[0] = a.Y, t.Y[1] = b.Y, t.Y[2] = c.Y;
        const float inverseArea = 1.0f / float(area);
        // How much the shares of the second and third corner grow with each 1/256 pixel to the
        // right and down; the first corner has the rest up to 1. With the corners (0, 0), (256, 0)
        // and (0, 256), Weight1X is 256 / 65536 = 1/256, so the share reaches 1 just at the second
        // corner.
        t.Weight1X = float(c.Y - a.Y) * inverseArea;
        t.Weight1Y = float(a.X - c.X) * inverseArea;
        t.Weight2X = float(a.Y - b.Y) * inverseArea;
        t.Weight2Y = float(b.X - a.X) * inverseArea;
        const float z1 = b.Z - a.Z, z2 = c.Z - a.Z;
        t.DepthX = t.Weight1X * z1 + t.Weight2X * z2;
        t.DepthY = t.Weight1Y * z1 + t.Weight2Y * z2;
        if (std::max(highX - lowX, highY - lowY) > kTileSize * 256) {
            // Along a long, thin triangle these sums are the small rest of large numbers, and thousands of pixels
            // multiply what floats lose of it: a line would sink into its floor.
            const double share1 = double(z1) / double(area), share2 = double(z2) / double(area);
            t.DepthX = float(share1 * (c.Y - a.Y) + share2 * (a.Y - b.Y));
            t.DepthY = float(share1 * (a.X - c.X) + share2 * (b.X - a.X));
        }
        // The depth at the first corner. The bias depends on DepthX and DepthY, so both must be
        // final by now.
        t.Depth = a.Z + GetDepthBias(t, std::max({std::abs(a.Z), std::abs(b.Z), std::abs(c.Z)}));
        t.InverseW[0] = a.InverseW, t.InverseW[1] = b.InverseW, t.InverseW[2] = c.InverseW;
        t.Rows[0] = a.Row ? a.Row : GetRow(a.Vertex);
        t.Rows[1] = b.Row ? b.Row : GetRow(b.Vertex);
        t.Rows[2] = c.Row ? c.Row : GetRow(c.Vertex);
        t.Primitive = primitive;
        t.FrontFace = front;
        // Files the triangle under m_Count, so the count may only rise afterwards.
        FindTiles(t, left >> kTileShift, top >> kTileShift, right >> kTileShift, bottom >> kTileShift);
        ++m_Count;
    }

    /// Clipping can make more triangles than there were.
    void MakeRoom() {
        Triangle* larger = m_Scratch.Memory.Allocate<Triangle>(m_Room * 2);
        std::copy_n(m_Triangles, m_Count, larger);
        m_Triangles = larger;
        m_Room *= 2;
    }

    float GetDepthBias(const Triangle& t, float largest) const {
        if (m_Pipeline.DepthBias == 0 && m_Pipeline.SlopeScaledDepthBias == 0) return 0;
        // The constant bias counts in steps of the depth format: for floats, those at the triangle's largest depth.
        int exponent = 0;
        // Gives the exponent for a fraction from 0.5 up to 1. A depth of 0.75 has exponent 0 and a
        // step of 2^-24; a depth of 1 has exponent 1 and a step of 2^-23.
        std::frexp(largest, &exponent);
        // The slopes are per 1/256 pixel; the factor makes them per pixel.
        const float slope = std::max(std::abs(t.DepthX), std::abs(t.DepthY)) * 256;
        const float bias =
            float(m_Pipeline.DepthBias) * std::ldexp(1.0f, exponent - 24) + m_Pipeline.SlopeScaledDepthBias * slope;
        const float clamp = m_Pipeline.DepthBiasClamp;
        // A positive clamp is an upper limit, a negative one a lower limit, and 0 sets none.
        return clamp > 0 ? std::min(bias, clamp) : clamp < 0 ? std::max(bias, clamp) : bias;
    }

    // ---- Clipping ----

    struct ClipVertex {
        float Position[4];
        float Weights[3]; ///< of the triangle's corners
    };

    /// Cuts a triangle at the planes that its vertices lie beyond, and adds what is left as a fan.
    void Clip(const UINT* corners, UINT primitive) {
        // The planes are, in order, a least w, near, far and the four sides of the guard. The one
        // for w comes first and keeps w above zero, so that MakeCorner can divide by it.
        const float guard = m_Draw.Viewport.Guard;
        // Inside where the product with (x, y, z, w, 1) isn't negative.
        const float planes[][5] = {{0, 0, 0, 1, -2 * kLeastW}, {0, 0, 1, 0, 0},      {0, 0, -1, 1, 0},
                                   {1, 0, 0, guard, 0},        {-1, 0, 0, guard, 0}, {0, 1, 0, guard, 0},
                                   {0, -1, 0, guard, 0}};
        // A plane adds at most one corner to a convex polygon: three corners and seven planes make
        // ten.
        ClipVertex polygon[12], cut[12];
        int count = 3;
        for (int i = 0; i < 3; ++i) {
            const Float8* outputs =
                m_Scratch.Outputs.data() + SIZE_T(corners[i] / 8) * m_OutputSlots + m_Pipeline.PositionSlot;
            for (int k = 0; k < 4; ++k) {
                // Outputs lie in groups of eight: vertex 13 is lane 5 of group 1.
                polygon[i].Position[k] = outputs[k][corners[i] % 8];
                if (!std::isfinite(polygon[i].Position[k])) return;
            }
            for (int k = 0; k < 3; ++k) polygon[i].Weights[k] = float(i == k);
        }
        for (int p = 0; p < 7 && count >= 3; ++p) {
            if ((p == 1 || p == 2) && !m_Pipeline.DepthClip) continue;
            const auto distance = [&](const ClipVertex& v) {
                return v.Position[0] * planes[p][0] + v.Position[1] * planes[p][1] + v.Position[2] * planes[p][2] +
                       v.Position[3] * planes[p][3] + planes[p][4];
            };
            int left = 0;
            for (int i = 0; i < count; ++i) {
                // Goes round the polygon, keeps the corners inside and adds one where an edge
                // crosses the plane. The order of the corners, and with it the winding, is kept.
                const ClipVertex &from = polygon[i], &to = polygon[(i + 1) % count];
                const float a = distance(from), b = distance(to);
                if (a >= 0) cut[left++] = from;
                if ((a >= 0) == (b >= 0)) continue;
                // Both triangles at an edge must cut it at the same place: always start from the inner end.
                const bool swap = a < 0;
                const ClipVertex &inner = swap ? to : from, &outer = swap ? from : to;
                // The share of the way from the inner to the outer end. Distances 3 and -1 give 3
                // / 4, and so do -1 and 3, when the neighbour runs along the edge the other way.
                const float t = swap ? b / (b - a) : a / (a - b);
                ClipVertex& made = cut[left++];
                for (int k = 0; k < 4; ++k)
                    made.Position[k] = inner.Position[k] + (outer.Position[k] - inner.Position[k]) * t;
                for (int k = 0; k < 3; ++k)
                    made.Weights[k] = inner.Weights[k] + (outer.Weights[k] - inner.Weights[k]) * t;
            }
            count = left;
            std::copy_n(cut, count, polygon);
        }
        if (count < 3) return;

        Corner made[12];
        for (int i = 0; i < count; ++i) made[i] = MakeCorner(polygon[i], corners);
        // A polygon of five corners gives three triangles round the first, all with the number of
        // the original.
        for (int i = 1; i + 1 < count; ++i) {
            const Corner fan[3] = {made[0], made[i], made[i + 1]};
            AddTriangle(fan, primitive);
        }
    }

    Corner MakeCorner(const ClipVertex& vertex, const UINT* corners) {
        const ViewportTransform& v = m_Draw.Viewport;
        const float inverse = 1.0f / vertex.Position[3];
        Corner corner = {};
        // Takes the same steps in the same order as Project, so that a corner that wasn't cut
        // lands on the same 256th of a pixel as in a neighbour that wasn't clipped.
        corner.X = INT(std::lrint(std::fma(vertex.Position[0] * inverse, v.ScaleX, v.OffsetX) * 256.0f));
        corner.Y = INT(std::lrint(std::fma(vertex.Position[1] * inverse, v.ScaleY, v.OffsetY) * 256.0f));
        corner.Z = std::fma(vertex.Position[2] * inverse, v.ScaleZ, v.OffsetZ);
        corner.InverseW = inverse;
        if (m_RowFloats == 0) return corner;

        float* row = m_Scratch.Memory.Allocate<float>(m_RowFloats);
        // The weights were cut along with the position before the division by w, so the attributes
        // can be blended linearly here. Flat ones come unblended from the first corner.
        const float *a = GetRow(corners[0]), *b = GetRow(corners[1]), *c = GetRow(corners[2]);
        for (UINT i = 0; i < m_Pipeline.Attributes.size(); ++i)
            row[i] = m_Pipeline.FlatSlots[i]
                         ? a[i]
                         : a[i] * vertex.Weights[0] + b[i] * vertex.Weights[1] + c[i] * vertex.Weights[2];
        corner.Row = row;
        return corner;
    }

    // ---- Tiles ----

    void FindTiles(const Triangle& t, INT left, INT top, INT right, INT bottom) {
        std::vector<TileEntry>& tiles = m_Scratch.Tiles;
        m_Left = std::min(m_Left, left), m_Right = std::max(m_Right, right + 1);
        m_Top = std::min(m_Top, top), m_Bottom = std::max(m_Bottom, bottom + 1);
        const UINT16 index = UINT16(m_Count);
        // Testing pays only for larger boxes: 2 by 2 tiles or a single row or column are listed
        // whole, 2 by 3 tiles are tested one by one.
        const bool large = right - left > 0 && bottom - top > 0 && (right - left + 1) * (bottom - top + 1) > 4;
        for (INT y = top; y <= bottom; ++y)
            for (INT x = left; x <= right; ++x)
                if (!large || Touches(t, x, y)) tiles.push_back({UINT16(x), UINT16(y), index});
    }

    /// Whether no edge has the whole tile on its outer side.
    static bool Touches(const Triangle& t, INT tileX, INT tileY) {
        constexpr INT64 kSize = kTileSize * 256;
        const INT64 x = INT64(tileX) * kSize, y = INT64(tileY) * kSize;
        for (int i = 0; i < 3; ++i) {
            const int k = i == 2 ? 0 : i + 1;
            const INT64 a = t.Y[i] - t.Y[k], b = t.X[k] - t.X[i];
            // The edge's value at the tile corner where it is largest. If even that is negative,
            // the whole tile lies outside. A tile near a sharp corner may pass all three tests
            // without being touched, which only makes a list longer.
            const INT64 most = a * (x + (a > 0 ? kSize : 0) - t.X[i]) + b * (y + (b > 0 ? kSize : 0) - t.Y[i]);
            if (most < 0) return false;
        }
        return true;
    }

    /// Turns the list of touched tiles into one list a tile, with the triangles in their order.
    void SortIntoTiles() {
        const UINT columns = UINT(m_Right - m_Left), tiles = columns * UINT(m_Bottom - m_Top);
        const auto place = [&](const TileEntry& entry) {
            return UINT(entry.Y - m_Top) * columns + UINT(entry.X - m_Left);
        };
        UINT* starts = m_Scratch.Memory.Allocate<UINT>(tiles + 1);
        std::fill_n(starts, tiles + 1, 0);
        // Counts each tile's entries one place further on, so that the running sums give the
        // starts: counts of 2, 0 and 3 become 0, 2, 2, 5, and tile 2 owns entries 2 to 4.
        for (const TileEntry& entry : m_Scratch.Tiles) ++starts[place(entry) + 1];
        for (UINT i = 0; i < tiles; ++i) starts[i + 1] += starts[i];
        UINT16* triangles = m_Scratch.Memory.Allocate<UINT16>(m_Scratch.Tiles.size());
        // A copy of the starts serves as write positions, because the chunk needs the starts
        // themselves unchanged. Entries are read in the order they were added, which keeps the
        // triangles of a tile in drawing order.
        m_Scratch.TileCounts.assign(starts, starts + tiles);
        for (const TileEntry& entry : m_Scratch.Tiles) triangles[m_Scratch.TileCounts[place(entry)]++] = entry.Triangle;

        m_Chunk.Tiles = {UINT16(m_Left), UINT16(m_Top), UINT16(m_Right), UINT16(m_Bottom)};
        m_Chunk.Triangles = m_Triangles;
        m_Chunk.TileStarts = starts;
        m_Chunk.TileTriangles = triangles;
    }

    Chunk& m_Chunk;
    const DrawCall& m_Draw;
    const PipelineState& m_Pipeline;
    GeometryScratch& m_Scratch;
    // m_RowFloats is the number of attributes rounded up to whole eights; 0 means that there are
    // no rows at all.
    const UINT m_OutputSlots, m_RowFloats;
    UINT m_Vertices = 0, m_Groups = 0;
    float* m_Rows = nullptr;
    Triangle* m_Triangles = nullptr;
    UINT m_Count = 0, m_Room = 0;
    // The touched tiles, with right and bottom exclusive. They start inside out, so that the first
    // triangle sets all four.
    INT m_Left = 0xFFFF, m_Top = 0xFFFF, m_Right = 0, m_Bottom = 0;
};

} // namespace

void PrepareChunk(Chunk& chunk, GeometryScratch& scratch) {
    ChunkBuilder(chunk, scratch).Build();
}

} // namespace SoftwareDevice
