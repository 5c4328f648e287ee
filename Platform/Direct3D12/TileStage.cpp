/*
 * Draws one tile of the screen in software: it goes through the chunks in order and turns their
 * triangles into depths and colours, 4 x 2 pixels at a time. DrawTile picks out the tile's share
 * of the chunks and hands it to a TileDrawer, which holds the state of the current draw, the
 * current triangle and the blocks that wait for the pixel shader. Edge values give a triangle's
 * covered pixels, which then pass the depth test, the shader and the target's BlockWriter. After a
 * clear of the whole tile the depths may live in the drawer's own buffer, so Finish has to come
 * last.
 */
#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/Rasterizer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace SoftwareDevice {

using Platform::Shaders::PixelInput;
using Platform::Shaders::PixelOutput;

namespace {

// DrawLarge's masks and the 64 entries of m_LeastDepth count on a tile being eight such blocks
// wide and high.
constexpr int kBlock = 8; ///< pixels a side of the blocks that are rejected whole

// Lanes 0 to 3 are the upper row of a 4 x 2 block and lanes 4 to 7 the lower one, so pixel (2, 1)
// is lane 6. Coverage bits, depths and colours share this order.
const Int8 kLaneX = {0, 1, 2, 3, 0, 1, 2, 3};
const Int8 kLaneY = {0, 0, 0, 0, 1, 1, 1, 1};
const Int8 kEight = {0, 1, 2, 3, 4, 5, 6, 7};

/// An edge inside one tile: the value is a * x + b * y + c, negative outside.
struct Edge {
    // A and B are the changes from one pixel to the next. C is the value at the centre of the
    // tile's first pixel.
    INT A, B, C;

    // Gives the values at the eight pixels of the block whose first pixel is (x, y), counted from
    // the tile's corner.
    Int8 At(INT x, INT y) const { return Splat(C + A * x + B * y) + kLaneX * A + kLaneY * B; }
};

/// A target that the pixel shader writes.
struct Surface {
    std::byte* Data = nullptr;
    UINT RowPitch = 0, TexelBytes = 0;
    // Points into the pipeline's Outputs, so the pipeline has to live as long as the surface is in
    // use.
    const PipelineState::Output* Rule = nullptr;
};

/// Asks for a triangle early: it lies in the cache of the core that prepared it.
void Prefetch(const Triangle& t) {
    __builtin_prefetch(&t);
    __builtin_prefetch(&t.Rows);
}

// Serves one tile, or the given rows of it. Clear and Draw have to be called in the order of the
// chunks, because later ones build on the depths and colours of earlier ones.
class TileDrawer {
public:
    TileDrawer(const TargetSet& targets, UINT tileX, UINT tileY, TileRows rows)
        : m_Targets(targets), m_X(INT(tileX) << kTileShift), m_Y(INT(tileY) << kTileShift), m_Rows(rows) {
        const TargetView& depth = targets.Depth;
        // Without a depth target m_Depth stays null, and SetDraw then turns all depth work off.
        if (!depth.Data) return;
        m_Depth = depth.Data + SIZE_T(m_Y) * depth.RowPitch + SIZE_T(m_X) * sizeof(float);
        m_DepthPitch = depth.RowPitch;
    }

    void Clear(const TargetClear& clear) {
        const RECT tile = {m_X, m_Y + m_Rows.First, m_X + kTileSize, m_Y + m_Rows.End};
        // Only a clear of the bound depth target touches the drawer's own state; others go
        // straight to memory.
        if (clear.View.Data != m_Targets.Depth.Data) {
            Fill(clear, tile);
            return;
        }
        // A tile at the border reaches past the image, so the rectangle need only cover what
        // exists. With a width of 100, a tile from 64 to 128 counts as whole if the rectangle
        // reaches 100.
        const bool whole = clear.Rect.left <= tile.left && clear.Rect.top <= tile.top &&
                           clear.Rect.right >= std::min(tile.right, INT(clear.View.Width)) &&
                           clear.Rect.bottom >= std::min(tile.bottom, INT(clear.View.Height));
        const float value = std::bit_cast<float>(clear.Bits[0]);
        if (whole && !m_Targets.Depth.ReadOnly) {
            // Nothing drawn earlier to this depth survives a whole clear, so memory needn't be
            // read, and drawing goes on in the own buffer until Finish.
            auto* own = reinterpret_cast<Float8*>(m_OwnDepth);
            // Counts in vectors of eight floats: with 64 pixels a row, row 16 begins at vector 16
            // * 64 / 8 = 128.
            std::fill(own + m_Rows.First * kTileSize / 8, own + m_Rows.End * kTileSize / 8, Splat(value));
            m_Depth = reinterpret_cast<std::byte*>(m_OwnDepth);
            m_DepthPitch = kTileSize * sizeof(float);
        } else {
            const INT left = std::max(clear.Rect.left, tile.left), right = std::min(clear.Rect.right, tile.right);
            const INT bottom = std::min(clear.Rect.bottom, tile.bottom);
            // GetDepth follows m_Depth, so this writes to the own buffer if an earlier clear
            // switched to it, and otherwise to the target.
            for (INT y = std::max(clear.Rect.top, tile.top); y < bottom && left < right; ++y)
                std::fill_n(GetDepth(left - m_X, y - m_Y), right - left, value);
        }
        std::fill_n(m_LeastDepth, 64, value);
        // After a whole clear the one value is the least depth of every block. After a partial
        // one, blocks may still hold other depths, so each is read again before its entry is used.
        m_Stale = whole ? 0 : ~UINT64(0);
    }

    /// Puts the tile's own depths where they belong.
    void Finish() {
        // Without a whole clear the depths went directly to the target, and there is nothing to
        // copy.
        if (m_Depth != reinterpret_cast<std::byte*>(m_OwnDepth)) return;
        const TargetView& depth = m_Targets.Depth;
        // The own buffer always has full rows, but the target may end inside the tile; the rest
        // must not be written.
        const INT columns = std::min(kTileSize, INT(depth.Width) - m_X),
                  end = std::min(m_Rows.End, INT(depth.Height) - m_Y);
        // Shadow maps are large, and little of them is read: they would only push other things out of the cache.
        const bool isLarge = m_Targets.Count == 0 && SIZE_T(depth.Height) * depth.RowPitch > (SIZE_T(9) << 20);
        for (INT y = m_Rows.First; y < end; ++y) {
            const float* from = m_OwnDepth + y * kTileSize;
            auto* to = reinterpret_cast<float*>(depth.Data + SIZE_T(m_Y + y) * depth.RowPitch) + m_X;
            // Streaming stores bypass the cache and need addresses that are multiples of 32 bytes,
            // in the target as well as in the own buffer.
            if (isLarge && columns == kTileSize)
                for (int x = 0; x < kTileSize; x += 8) _mm256_stream_ps(to + x, _mm256_load_ps(from + x));
            else
                std::copy_n(from, columns, to);
        }
        // Streaming stores are weakly ordered. The fence makes them visible before anything this
        // thread stores later, such as a sign that the tile is done.
        _mm_sfence();
    }

    void Draw(const Chunk& chunk, const UINT16* first, const UINT16* last) {
        SetDraw(*chunk.Draw);
        if (m_DepthOnly)
            DrawTriangles<true>(chunk.Triangles, first, last);
        else
            DrawTriangles<false>(chunk.Triangles, first, last);
        // Samples are summed here first, so that threads touch the shared counter once per call
        // and not for each block. The sum only grows when the draw has a counter, so the pointer
        // is set here.
        if (m_Samples) {
            m_Draw->SampleCounter->fetch_add(m_Samples, std::memory_order_relaxed);
            m_Samples = 0;
        }
    }

private:
    // When depth is tested and written: both before shading, the test before and the write after
    // it, or both after it.
    enum class DepthMode : UINT8 { None, Early, TestEarlyWriteLate, Late };

    void SetDraw(const DrawCall& draw) {
        // Successive chunks often belong to one draw, and its state then stays as it is.
        if (m_Draw == &draw) return;
        m_Draw = &draw;
        m_Pipeline = draw.Pipeline;
        // Made relative to the tile. It may come out empty, with left not below right;
        // DrawTriangle's bounds then cross and it returns.
        m_Clip = {std::max(draw.Clip.left - m_X, 0), std::max(draw.Clip.top - m_Y, m_Rows.First),
                  std::min(draw.Clip.right - m_X, kTileSize), std::min(draw.Clip.bottom - m_Y, m_Rows.End)};
        const bool tests = m_Pipeline->DepthTest && m_Depth;
        m_DepthWrite = tests && m_Pipeline->DepthWrite && !m_Targets.Depth.ReadOnly;
        m_DepthFunction = m_Pipeline->DepthFunction;
        // With these functions a pixel passes only if its depth is at least the stored one, so a
        // block whose least stored depth exceeds the triangle's greatest can be skipped.
        m_Rejects = tests && (m_DepthFunction == D3D12_COMPARISON_FUNC_GREATER ||
                              m_DepthFunction == D3D12_COMPARISON_FUNC_EQUAL ||
                              m_DepthFunction == D3D12_COMPARISON_FUNC_GREATER_EQUAL);

        m_Shade = m_Pipeline->Pixel ? m_Pipeline->Pixel.Code->Pixel : nullptr;
        m_Flags = m_Shade ? m_Pipeline->Pixel.Code->Flags : 0;
        m_ShadePair = m_Shade ? m_Pipeline->Pixel.Code->PixelPair : nullptr;
        m_Mode = !tests ? DepthMode::None : DepthMode::Early;
        // A shader that writes depth or resources must run before the test, as its depth isn't
        // known or its writes count even for hidden pixels. One that discards can be tested early,
        // but may only write depth for the pixels it keeps.
        if (tests && !(m_Flags & Platform::Shaders::kForcesEarlyDepth)) {
            if (m_Flags & (Platform::Shaders::kWritesDepth | Platform::Shaders::kWritesResources))
                m_Mode = DepthMode::Late;
            else if (m_Flags & Platform::Shaders::kDiscards)
                m_Mode = DepthMode::TestEarlyWriteLate;
        }
        // Skipping a block would also skip the shader, whose own depth might pass or whose writes
        // are wanted.
        if (m_Mode == DepthMode::Late) m_Rejects = false;
        // A sample counter needs the number of pixels that pass, which the short path doesn't
        // count.
        m_DepthOnly = m_Mode == DepthMode::Early && !m_Shade && !draw.SampleCounter;
        m_Context = {draw.PixelResources};
        m_SurfaceCount = 0;
        for (const PipelineState::Output& output : m_Pipeline->Outputs) {
            const TargetView& view = m_Targets.Colours[output.Target];
            // The writer and the texel size belong to a format, so a target that is absent or of
            // another format than the pipeline expects gets no output.
            if (output.Target < m_Targets.Count && view.Data && view.Format == m_Pipeline->TargetFormats[output.Target])
                m_Surfaces[m_SurfaceCount++] = {view.Data, view.RowPitch, GetFormatFacts(view.Format).Bytes, &output};
        }
    }

    // ---- Coverage ----

    template <bool DepthOnly>
    void DrawTriangles(const Triangle* triangles, const UINT16* first, const UINT16* last) {
        constexpr int kAhead = 3;
        for (; first != last; ++first) {
            if (last - first > kAhead) Prefetch(triangles[first[kAhead]]);
            DrawTriangle<DepthOnly>(triangles[*first]);
        }
    }

    template <bool DepthOnly>
    void DrawTriangle(const Triangle& t) {
        m_Triangle = &t;
        // The planes still hold the previous triangle's attributes; SetInput makes new ones when a
        // block first needs them.
        m_HasPlanes = false;
        const auto [lowX, highX] = std::minmax({t.X[0], t.X[1], t.X[2]});
        const auto [lowY, highY] = std::minmax({t.Y[0], t.Y[1], t.Y[2]});
        // Positions are in 1/256 pixel and pixel centres lie at 128. The first column is the one
        // whose centre isn't left of the triangle: a low X of 128 gives 255 >> 8 = 0, and 129
        // gives 256 >> 8 = 1. The last column is rounded down likewise.
        const INT left = std::max(((lowX + 127) >> 8) - m_X, m_Clip.left),
                  right = std::min(((highX - 128) >> 8) - m_X, m_Clip.right - 1);
        const INT top = std::max(((lowY + 127) >> 8) - m_Y, m_Clip.top),
                  bottom = std::min(((highY - 128) >> 8) - m_Y, m_Clip.bottom - 1);
        if (left > right || top > bottom) return;

        for (int i = 0; i < 3; ++i) m_Edges[i] = MakeEdge(t, i, i == 2 ? 0 : i + 1);
        // Up to 16 pixels a side, looking at 8 x 8 blocks first is left out. Starting at multiples
        // of 4 and 2 keeps blocks on the grid on which depths and colours are loaded and stored.
        if (right - left < 2 * kBlock && bottom - top < 2 * kBlock)
            DrawBlocks<DepthOnly>(left & ~3, top & ~1, right, bottom);
        else
            DrawLarge<DepthOnly>(left, top, right, bottom);
        // A single block may still wait for a partner. It uses this triangle's planes, which the
        // next triangle replaces, so it has to be shaded now.
        if (m_Waiting) ShadePixels();
    }

    Edge MakeEdge(const Triangle& t, int from, int to) const {
        const INT64 a = t.Y[from] - t.Y[to], b = t.X[to] - t.X[from];
        // Pixels on a top or left edge (a > 0, or a == 0 and b > 0) belong to the triangle, those on its other edges to
        // its neighbour.
        const INT64 rule = -INT64(a < INT64(b <= 0));
        // The value at the centre of the tile's first pixel, in 64 bits because the products can
        // exceed 32. On an edge that isn't the triangle's own, a value of 0 becomes -1, and -1 >>
        // 8 is still -1: outside. Values from 1 to 255 end as 0: inside.
        const INT64 c = a * (m_X * 256 + 128 - t.X[from]) + b * (m_Y * 256 + 128 - t.Y[from]) + rule;
        // From pixel to pixel the value changes by multiples of 256, so the bits below don't matter. Beyond the limit
        // the whole tile lies on one side.
        constexpr INT64 kLimit = 1 << 30;
        return {INT(a), INT(b), INT(std::clamp(c >> 8, -kLimit, kLimit - 1))};
    }

    /// Goes through every 4 x 2 block of a small rectangle.
    template <bool DepthOnly>
    void DrawBlocks(INT left, INT top, INT right, INT bottom) {
        // Neighbouring blocks are 4 pixels apart across and 2 down, so the values can be carried
        // along by addition.
        const Int8 right0 = Splat(m_Edges[0].A * 4), right1 = Splat(m_Edges[1].A * 4), right2 = Splat(m_Edges[2].A * 4);
        const Int8 down0 = Splat(m_Edges[0].B * 2), down1 = Splat(m_Edges[1].B * 2), down2 = Splat(m_Edges[2].B * 2);
        Int8 row0 = m_Edges[0].At(left, top), row1 = m_Edges[1].At(left, top), row2 = m_Edges[2].At(left, top);
        for (INT y = top; y <= bottom; y += 2) {
            Int8 e0 = row0, e1 = row1, e2 = row2;
            for (INT x = left; x <= right; x += 4) {
                // The sign of the combined values is set where at least one edge is negative, so
                // the clear signs are the covered pixels.
                if (const unsigned covered = ~SignBits(e0 | e1 | e2) & 0xFF) DrawPixels<DepthOnly>(x, y, covered);
                e0 += right0, e1 += right1, e2 += right2;
            }
            row0 += down0, row1 += down1, row2 += down2;
        }
    }

    /// Looks at blocks of 8 x 8 pixels first, a row of eight blocks at a time.
    template <bool DepthOnly>
    void DrawLarge(INT left, INT top, INT right, INT bottom) {
        // One bit for each column of blocks that the bounds touch: left = 10 and right = 37 give
        // columns 1 to 4, or 0x1FE & 0x1F = 0x1E.
        const unsigned columns = (0xFFu << (left / kBlock)) & (0xFFu >> (7 - right / kBlock));
        for (INT blockY = top / kBlock; blockY <= bottom / kBlock; ++blockY) {
            Int8 outside = Splat(0), partly = Splat(0);
            for (const Edge& e : m_Edges) {
                // The edge's value at the first pixel of each of the eight blocks in this row.
                const Int8 corner = Splat(e.C + e.B * blockY * kBlock) + kEight * (e.A * kBlock);
                // The greatest value in the block, at one of its corner pixels 7 steps away. If
                // even that is negative, no pixel is covered.
                outside |= corner + (std::max(e.A * 7, 0) + std::max(e.B * 7, 0));
                // The least value in the block. If it isn't negative for all three edges, the
                // block is covered whole.
                partly |= corner + (std::min(e.A * 7, 0) + std::min(e.B * 7, 0));
            }
            const INT y = blockY * kBlock;
            unsigned whole = ~SignBits(partly);
            for (unsigned open = ~SignBits(outside) & columns; open; open &= open - 1) {
                const int blockX = std::countr_zero(open);
                const INT x = blockX * kBlock;
                // Whole blocks are only marked here and drawn below, so a hidden one has to lose
                // its mark.
                if (m_Rejects && IsHidden(blockX, blockY))
                    whole &= ~(1u << blockX);
                else if (!(whole >> blockX & 1))
                    DrawBlocks<DepthOnly>(x, y, x + kBlock - 1, y + kBlock - 1);
            }
            // Whole blocks together, row by row: what passes over the screen read and write then comes in long runs.
            for (INT i = 0; i < kBlock; i += 2)
                for (unsigned rest = whole & columns; rest; rest &= rest - 1) {
                    const INT x = std::countr_zero(rest) * kBlock;
                    DrawPixels<DepthOnly>(x, y + i, 0xFF);
                    DrawPixels<DepthOnly>(x + 4, y + i, 0xFF);
                }
        }
    }

    // ---- Depth ----

    float* GetDepth(INT x, INT y) const { return reinterpret_cast<float*>(m_Depth + SIZE_T(y) * m_DepthPitch) + x; }
    Float8 LoadDepth(const float* depth) const {
        // The lower half of the vector is row y and the upper half row y + 1, in the lane order of
        // kLaneX and kLaneY.
        const auto* below = reinterpret_cast<const float*>(reinterpret_cast<const std::byte*>(depth) + m_DepthPitch);
        return (Float8)_mm256_set_m128(_mm_loadu_ps(below), _mm_loadu_ps(depth));
    }
    void StoreDepth(float* depth, Float8 value) const {
        _mm_storeu_ps(depth, _mm256_castps256_ps128(Raw(value)));
        _mm_storeu_ps(reinterpret_cast<float*>(reinterpret_cast<std::byte*>(depth) + m_DepthPitch),
                      _mm256_extractf128_ps(Raw(value), 1));
    }

    /// Whether everything that the triangle could show in a block lies behind what is there.
    bool IsHidden(int blockX, int blockY) {
        const UINT64 bit = UINT64(1) << (blockY * 8 + blockX);
        float& least = m_LeastDepth[blockY * 8 + blockX];
        // Drawing only marks a block as stale; the least depth is searched for when a large
        // triangle next asks.
        if (m_Stale & bit) {
            m_Stale &= ~bit;
            // The last blocks may reach below the target, where there are no rows to read.
            const INT rows = std::min(kBlock, INT(m_Targets.Height) - m_Y - blockY * kBlock);
            Float8 low = LoadDepth(GetDepth(blockX * kBlock, blockY * kBlock));
            for (INT y = 0; y < rows; y += 2)
                for (INT x = 0; x < kBlock; x += 4)
                    low = Min(low, LoadDepth(GetDepth(blockX * kBlock + x, blockY * kBlock + y)));
            least = low[0];
            for (int i = 1; i < 8; ++i) least = std::min(least, low[i]);
        }
        const Triangle& t = *m_Triangle;
        // From the first vertex to the middle of the block, which lies between its fourth and
        // fifth pixels.
        const float x = float((m_X + blockX * kBlock + 4) * 256 - t.X[0]),
                    y = float((m_Y + blockY * kBlock + 4) * 256 - t.Y[0]);
        // The outermost pixel centres are 3.5 pixels from the middle. Adding the slopes' sizes
        // times this gives the plane's greatest value at a pixel of the block, whichever way it
        // tilts.
        const float reach = 3.5f * 256;
        const float dx = t.DepthX * x, dy = t.DepthY * y;
        const float most = t.Depth + dx + dy + reach * (std::abs(t.DepthX) + std::abs(t.DepthY));
        // The margin covers the rounding of the depths that the pixels will get.
        const float margin = 1e-6f * (std::abs(t.Depth) + std::abs(dx) + std::abs(dy));
        // Clamped as the pixels' depths will be, since the viewport's limits can raise a depth.
        // Equal depths don't count as hidden, because two of the functions let them pass.
        return std::clamp(most + margin, m_Draw->Viewport.MinDepth, m_Draw->Viewport.MaxDepth) < least;
    }

    Int8 Compare(Float8 depth, Float8 stored) const {
        switch (m_DepthFunction) {
        case D3D12_COMPARISON_FUNC_GREATER:
            return depth > stored;
        case D3D12_COMPARISON_FUNC_GREATER_EQUAL:
            return depth >= stored;
        case D3D12_COMPARISON_FUNC_EQUAL:
            return depth == stored;
        case D3D12_COMPARISON_FUNC_LESS:
            return depth < stored;
        case D3D12_COMPARISON_FUNC_LESS_EQUAL:
            return depth <= stored;
        case D3D12_COMPARISON_FUNC_NOT_EQUAL:
            return depth != stored;
        case D3D12_COMPARISON_FUNC_NEVER:
            return Splat(0);
        default:
            // ALWAYS: all bits set in all lanes.
            return Splat(-1);
        }
    }

    /// Tests pixels against the depth buffer and gives those that pass.
    unsigned TestDepth(INT x, INT y, unsigned pixels, Float8 depth, bool write) {
        float* place = GetDepth(x, y);
        const Float8 stored = LoadDepth(place);
        const Int8 pass = Compare(depth, stored) & MaskFromBits(pixels);
        const unsigned passed = SignBits(pass);
        // The whole block is stored, with the old depth in the lanes that failed. No other thread
        // may therefore work on the same block at the same time.
        if (write && passed) WriteDepth(x, y, place, Select(stored, depth, pass));
        return passed;
    }
    void WriteDepth(INT x, INT y, float* place, Float8 depth) {
        StoreDepth(place, depth);
        // Depths may have gone up or down, so the block's least depth has to be found again.
        m_Stale |= UINT64(1) << ((y / kBlock) * 8 + x / kBlock);
    }

    // ---- Pixels ----

    /// Draws the covered pixels of a 4 x 2 block.
    template <bool DepthOnly>
    void DrawPixels(INT x, INT y, unsigned pixels) {
        // Only blocks that cross the clip rectangle pay for the test by pixel. With a left limit
        // of 5, the block at x = 4 loses lanes 0 and 4, and 0xFF becomes 0xEE.
        if (x < m_Clip.left || y < m_Clip.top || x + 4 > m_Clip.right || y + 2 > m_Clip.bottom) {
            const Int8 px = kLaneX + x, py = kLaneY + y;
            pixels &= SignBits((px >= m_Clip.left) & (px < m_Clip.right) & (py >= m_Clip.top) & (py < m_Clip.bottom));
            if (!pixels) return;
        }

        const Offsets from = GetOffsets(x, y);
        const Float8 depth = GetDepthAt(from);
        if constexpr (DepthOnly) {
            TestDepth(x, y, pixels, depth, m_DepthWrite);
            return;
        }
        if (m_Mode == DepthMode::Early || m_Mode == DepthMode::TestEarlyWriteLate) {
            pixels = TestDepth(x, y, pixels, depth, m_DepthWrite && m_Mode == DepthMode::Early);
            if (!pixels) return;
        }
        if (m_Shade) {
            SetInput(m_Inputs[m_Waiting++], x, y, pixels, from, depth);
            // Without a pair function each block is shaded at once, so two blocks wait only when
            // m_ShadePair is set.
            if (!m_ShadePair || m_Waiting == 2) ShadePixels();
        } else if (m_Draw->SampleCounter) {
            m_Samples += unsigned(std::popcount(pixels));
        }
    }

    /// Colours the blocks that wait: two together where the shader can.
    void ShadePixels() {
        const unsigned pixels = m_Waiting == 2 ? m_ShadePair(m_Context, m_Inputs, m_Outputs)
                                               : m_Shade(m_Context, m_Inputs[0], m_Outputs[0]);
        // The shader's result has eight bits for each block: 0x0FF0 gives 0xF0 to the first and
        // 0x0F to the second. Masking with the coverage keeps it from adding pixels.
        for (UINT i = 0; i < m_Waiting; ++i)
            WritePixels(m_Inputs[i], pixels >> i * 8 & m_Inputs[i].Coverage, m_Outputs[i]);
        m_Waiting = 0;
    }

    /// From the triangle's first vertex to the pixels of a block.
    struct Offsets {
        Float8 X, Y;
    };
    Offsets GetOffsets(INT x, INT y) const {
        const Triangle& t = *m_Triangle;
        // Subtracting as integers before the conversion keeps the offsets exact up to 2^24 units,
        // which is 65536 pixels.
        return {ToFloat(Splat((m_X + x) * 256 + 128 - t.X[0]) + kLaneX * 256),
                ToFloat(Splat((m_Y + y) * 256 + 128 - t.Y[0]) + kLaneY * 256)};
    }
    Float8 GetDepthAt(const Offsets& from) const {
        const Triangle& t = *m_Triangle;
        const Float8 plane = Fma(from.Y, Splat(t.DepthY), Fma(from.X, Splat(t.DepthX), Splat(t.Depth)));
        return Min(Max(plane, Splat(m_Draw->Viewport.MinDepth)), Splat(m_Draw->Viewport.MaxDepth));
    }

    void SetInput(PixelInput& input, INT x, INT y, unsigned pixels, const Offsets& from, Float8 depth) {
        const Triangle& t = *m_Triangle;
        if (!m_HasPlanes) MakePlanes();
        // The shares of vertices 1 and 2 in screen space; vertex 0 has what is left of 1.
        const Float8 linear1 = Fma(from.Y, Splat(t.Weight1Y), from.X * Splat(t.Weight1X));
        const Float8 linear2 = Fma(from.Y, Splat(t.Weight2Y), from.X * Splat(t.Weight2X));
        // 1 / W is linear on the screen, while W and the attributes aren't, so it is interpolated
        // first and then inverted.
        const Float8 inverseW = Fma(linear2, Splat(t.InverseW[2] - t.InverseW[0]),
                                    Fma(linear1, Splat(t.InverseW[1] - t.InverseW[0]), Splat(t.InverseW[0])));
        input.W = Splat(1.0f) / inverseW;
        input.X = m_X + x;
        input.Y = m_Y + y;
        input.Coverage = pixels;
        // Corrects the share for perspective. Halfway between vertices with 1 / W of 1 and 0.5, 1
        // / W is 0.75, and the second vertex has a share of 0.5 * 0.5 / 0.75 = 1/3.
        input.Barycentric1 = linear1 * Splat(t.InverseW[1]) * input.W;
        input.Barycentric2 = linear2 * Splat(t.InverseW[2]) * input.W;
        input.Linear1 = linear1;
        input.Linear2 = linear2;
        input.Depth = depth;
    }

    /// Puts what the shader made of a block where it belongs.
    void WritePixels(const PixelInput& input, unsigned pixels, const PixelOutput& output) {
        if (!pixels) return;
        const INT x = input.X - m_X, y = input.Y - m_Y;
        if (m_Mode == DepthMode::Late) {
            // A depth from the shader is held to the viewport's range, as interpolated ones
            // already are.
            const Float8 own =
                m_Flags & Platform::Shaders::kWritesDepth
                    ? Min(Max(output.Depth, Splat(m_Draw->Viewport.MinDepth)), Splat(m_Draw->Viewport.MaxDepth))
                    : input.Depth;
            pixels = TestDepth(x, y, pixels, own, m_DepthWrite);
            if (!pixels) return;
        } else if (m_Mode == DepthMode::TestEarlyWriteLate && m_DepthWrite) {
            float* place = GetDepth(x, y);
            // The stored depths are still those of the early test: blocks of one triangle don't
            // overlap, and none waits beyond its triangle.
            WriteDepth(x, y, place, Select(LoadDepth(place), input.Depth, MaskFromBits(pixels)));
        }
        // Counted after discards and the depth test, so only pixels that passed both add to the
        // sum.
        if (m_Draw->SampleCounter) m_Samples += unsigned(std::popcount(pixels));

        const Int8 mask = MaskFromBits(pixels);
        for (UINT i = 0; i < m_SurfaceCount; ++i) {
            const Surface& s = m_Surfaces[i];
            std::byte* block = s.Data + SIZE_T(m_Y + y) * s.RowPitch + SIZE_T(m_X + x) * s.TexelBytes;
            s.Rule->Write(block, s.RowPitch, output.Colour[s.Rule->Target], mask, s.Rule->Blend, m_Draw->BlendFactor);
        }
    }

    /// Prepares the triangle's attributes for interpolation, once its first pixel is known to be visible.
    void MakePlanes() {
        const Triangle& t = *m_Triangle;
        const UINT count = UINT(m_Pipeline->Attributes.size());
        // Works on eight attributes at a time and rounds the count up, so the rows and m_Planes
        // need room to the next multiple of eight. The rows have to be aligned to 32 bytes.
        for (UINT i = 0; i < count; i += 8) {
            // A plane holds the first vertex's value and the differences to the other two, so that
            // the shares of vertices 1 and 2 are enough to interpolate.
            const __m256 origin = _mm256_load_ps(t.Rows[0] + i);
            StorePlanes(m_Planes + i, origin, _mm256_sub_ps(_mm256_load_ps(t.Rows[1] + i), origin),
                        _mm256_sub_ps(_mm256_load_ps(t.Rows[2] + i), origin));
        }
        // Both inputs point to the same planes, as blocks that wait together come from one
        // triangle.
        for (PixelInput& input : m_Inputs) {
            input.Attributes = m_Planes;
            input.FrontFace = t.FrontFace;
            input.PrimitiveId = t.Primitive;
        }
        m_HasPlanes = true;
    }

    /// Eight floats of three vectors that take turns; the masks say where the second and the third come in.
    template <int Second, int Third>
    static __m256 Weave(__m256 a, __m256 b, __m256 c, __m256i places) {
        // Places brings the wanted elements of each vector into position, and the blends pick
        // which vector fills a position.
        const __m256 two =
            _mm256_blend_ps(_mm256_permutevar8x32_ps(a, places), _mm256_permutevar8x32_ps(b, places), Second);
        return _mm256_blend_ps(two, _mm256_permutevar8x32_ps(c, places), Third);
    }
    static void StorePlanes(AttributePlane* planes, __m256 origin, __m256 toVertex1, __m256 toVertex2) {
        // Turns three vectors of eight into eight planes of three floats, 24 in a row: a0 b0 c0 a1
        // b1 c1 a2 b2, then c2 a3 and so on to c7.
        float* to = &planes->Origin;
        _mm256_storeu_ps(to,
                         Weave<0x92, 0x24>(origin, toVertex1, toVertex2, _mm256_setr_epi32(0, 0, 0, 1, 1, 1, 2, 2)));
        _mm256_storeu_ps(to + 8,
                         Weave<0x24, 0x49>(origin, toVertex1, toVertex2, _mm256_setr_epi32(2, 3, 3, 3, 4, 4, 4, 5)));
        _mm256_storeu_ps(to + 16,
                         Weave<0x49, 0x92>(origin, toVertex1, toVertex2, _mm256_setr_epi32(5, 5, 6, 6, 6, 7, 7, 7)));
    }

    const TargetSet& m_Targets;
    const INT m_X, m_Y;
    const TileRows m_Rows;

    std::byte* m_Depth = nullptr; ///< the tile's first pixel
    UINT m_DepthPitch = 0;
    /// What a tile draws to after a clear: only its result goes to memory.
    alignas(64) float m_OwnDepth[kTileSize * kTileSize];

    // The draw at work.
    const DrawCall* m_Draw = nullptr;
    const PipelineState* m_Pipeline = nullptr;
    RECT m_Clip; ///< inside the tile
    DepthMode m_Mode = DepthMode::None;
    bool m_DepthWrite = false, m_Rejects = false, m_DepthOnly = false;
    D3D12_COMPARISON_FUNC m_DepthFunction = D3D12_COMPARISON_FUNC_ALWAYS;
    Platform::Shaders::PixelFunction m_Shade = nullptr;
    Platform::Shaders::PixelPairFunction m_ShadePair = nullptr; ///< for two blocks at once, if it can
    UINT m_Flags = 0;
    Platform::Shaders::ShaderContext m_Context;
    // Filled by SetDraw with the outputs that can be written; Direct3D 12 has at most eight render
    // targets.
    Surface m_Surfaces[8];
    UINT m_SurfaceCount = 0;
    UINT64 m_Samples = 0;

    // The triangle at work.
    const Triangle* m_Triangle = nullptr;
    Edge m_Edges[3];
    bool m_HasPlanes = false;
    AttributePlane m_Planes[kMaxStageSlots];
    PixelInput m_Inputs[2];
    PixelOutput m_Outputs[2];
    UINT m_Waiting = 0; ///< blocks that have their input, but no colour yet

    /// The least depth of each 8 x 8 block, where it isn't stale.
    float m_LeastDepth[64];
    // One bit for each 8 x 8 block, by rows. All are set at first, because m_LeastDepth has no
    // values yet.
    UINT64 m_Stale = ~UINT64(0);
};

} // namespace

void DrawTile(const TargetSet& targets, const std::vector<Chunk>& chunks, const std::vector<TileRect>& rects,
              UINT tileX, UINT tileY, TileRows rows) {
    TileDrawer drawer(targets, tileX, tileY, rows);
    struct Share {
        const Chunk* Source;
        // A null First is what marks a share as a clear in the loops below.
        const UINT16 *First, *Last; ///< of its triangles; a clear has none
    };
    // Some chunks at a time are found before the first is drawn, so that their triangles come from the other cores
    // together, not one after the other.
    Share shares[32];
    // The inner loop moves i on; it stops at the end or when the shares are full, and the next
    // round goes on from there.
    for (SIZE_T i = 0; i < rects.size();) {
        UINT count = 0;
        for (; i < rects.size() && count < std::size(shares); ++i) {
            const TileRect& rect = rects[i];
            // Rects and chunks run in parallel. Checking the rectangle alone avoids touching
            // chunks that don't reach this tile.
            if (tileX < rect.Left || tileX >= rect.Right || tileY < rect.Top || tileY >= rect.Bottom) continue;
            const Chunk& chunk = chunks[i];
            if (chunk.Clear) {
                shares[count++] = {&chunk, nullptr, nullptr};
                continue;
            }
            // The starts lie row by row over the chunk's rectangle, and a tile's list ends where
            // the next begins. For columns 2 to 4 and a top of 1, tile (3, 2) has index 1 * 3 + 3
            // - 2 = 4 and uses entries 4 and 5.
            const UINT* starts = chunk.TileStarts + (tileY - rect.Top) * (rect.Right - rect.Left) + tileX - rect.Left;
            shares[count] = {&chunk, chunk.TileTriangles + starts[0], chunk.TileTriangles + starts[1]};
            // An empty list doesn't advance the count, so the next share overwrites it.
            count += starts[0] != starts[1];
        }
        for (const Share& share : std::span(shares, count))
            if (share.First) Prefetch(share.Source->Triangles[*share.First]);
        for (const Share& share : std::span(shares, count)) {
            if (share.First)
                drawer.Draw(*share.Source, share.First, share.Last);
            else
                drawer.Clear(*share.Source->Clear);
        }
    }
    drawer.Finish();
}

} // namespace SoftwareDevice
