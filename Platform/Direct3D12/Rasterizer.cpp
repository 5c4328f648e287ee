/*
 * Gathers draws and clears and draws them in batches over the worker pool. Add cuts a draw into
 * chunks, and DrawChunks has the workers prepare these, then draws the tiles they touch. A clear
 * waits in m_Clears until a draw to the same target follows, when TakeClears turns it into a chunk
 * ahead of that draw, or until Flush fills it directly. Chunks don't record their targets, so a
 * batch has a single target set, and SetTargets draws what is pending before it changes the set.
 */
#include "Platform/Direct3D12/Rasterizer.h"

#include <immintrin.h>

#include <algorithm>
#include <cstring>

namespace SoftwareDevice {

namespace {

constexpr UINT kChunkTriangles = 256;

/// Batches end here, so that a frame's triangles never fill the memory.
constexpr UINT64 kBatchTriangles = 400000;

} // namespace

// The pool passes a worker's index to each job, which picks the scratch, so workers prepare chunks
// without sharing one.
Rasterizer::Rasterizer(WorkerPool& workers) : m_Workers(workers) {
    for (unsigned i = 0; i < workers.GetWorkerCount(); ++i) m_Scratch.push_back(MakeGeometryScratch());
}

Rasterizer::~Rasterizer() = default;

void Rasterizer::SetTargets(const TargetSet& targets) {
    if (targets == m_Targets) return;
    // DrawTile gets m_Targets, so chunks added for the old set have to be drawn before it is
    // replaced. Waiting clears carry their own view and can stay.
    if (!m_Chunks.empty()) DrawChunks();
    m_Targets = targets;
}

void Rasterizer::Clear(const TargetView& view, const RECT& rect, const UINT bits[4]) {
    TargetClear clear = {view, {}, {}, {}};
    clear.Rect = {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, INT(view.Width)),
                  std::min(rect.bottom, INT(view.Height))};
    if (clear.Rect.left >= clear.Rect.right || clear.Rect.top >= clear.Rect.bottom) return;
    std::copy_n(bits, 4, clear.Bits);
    EncodeTexel(view.Format, bits, clear.Pattern);
    const UINT bytes = GetFormatFacts(view.Format).Bytes;
    // Repeats the first texel through the 64 bytes: with 4 bytes a texel, byte 4 copies byte 0,
    // byte 8 copies byte 4, and so on.
    for (UINT i = bytes; i < sizeof(clear.Pattern); ++i) clear.Pattern[i] = clear.Pattern[i - bytes];
    m_Clears.push_back(clear);
}

void Fill(const TargetClear& clear, const RECT& inside) {
    const RECT rect = {std::max(clear.Rect.left, inside.left), std::max(clear.Rect.top, inside.top),
                       std::min(clear.Rect.right, inside.right), std::min(clear.Rect.bottom, inside.bottom)};
    if (rect.left >= rect.right || rect.top >= rect.bottom) return;
    const UINT texel = GetFormatFacts(clear.View.Format).Bytes;
    const SIZE_T bytes = SIZE_T(rect.right - rect.left) * texel;
    // The aligned loads rely on the alignas(64) of Pattern; the rows of the target may start
    // anywhere, hence the unaligned stores below.
    const __m256i first = _mm256_load_si256(reinterpret_cast<const __m256i*>(clear.Pattern));
    const __m256i second = _mm256_load_si256(reinterpret_cast<const __m256i*>(clear.Pattern) + 1);
    for (INT y = rect.top; y < rect.bottom; ++y) {
        std::byte* row = clear.View.Data + SIZE_T(y) * clear.View.RowPitch + SIZE_T(rect.left) * texel;
        // A tile's rows lie far apart, which no processor foresees.
        constexpr INT kAhead = 8;
        for (SIZE_T i = 0; i < bytes && y + kAhead < rect.bottom; i += 64)
            __builtin_prefetch(row + SIZE_T(kAhead) * clear.View.RowPitch + i, 1);
        SIZE_T done = 0;
        for (; done + 64 <= bytes; done += 64) {
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(row + done), first);
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(row + done + 32), second);
        }
        // The rest starts at the pattern's beginning again, as done is a multiple of 64. A row of
        // 20 texels with 4 bytes takes one round of 64 bytes and 16 bytes here.
        std::memcpy(row + done, clear.Pattern, bytes - done);
    }
}

void Rasterizer::TakeClears() {
    const auto isTarget = [&](const TargetClear& clear) {
        if (clear.View.Data == m_Targets.Depth.Data) return true;
        for (UINT i = 0; i < m_Targets.Count; ++i)
            if (clear.View.Data == m_Targets.Colours[i].Data) return true;
        return false;
    };
    for (const TargetClear& clear : m_Clears) {
        if (!isTarget(clear)) continue;
        Chunk chunk;
        // A deque doesn't move its elements when it grows at the end, so the pointers in earlier
        // chunks stay valid.
        chunk.Clear = &m_ClearsInLine.emplace_back(clear);
        // Rounds up to the tile after the last one touched: with tiles of 64 pixels, an end of 64
        // gives 1 and an end of 65 gives 2.
        const auto last = [](INT end) { return UINT16((end + kTileSize - 1) >> kTileShift); };
        chunk.Tiles = {UINT16(clear.Rect.left >> kTileShift), UINT16(clear.Rect.top >> kTileShift),
                       last(clear.Rect.right), last(clear.Rect.bottom)};
        m_Chunks.push_back(chunk);
    }
    // Clears of other targets go on waiting, in their old order.
    std::erase_if(m_Clears, isTarget);
}

void Rasterizer::Add(const DrawCall& draw) {
    if (draw.Triangles == 0 || draw.Instances == 0 || draw.Clip.left >= draw.Clip.right ||
        draw.Clip.top >= draw.Clip.bottom)
        return;
    // Has to come before the draw's own chunks are added, or the clear would wipe out what the
    // draw leaves.
    if (!m_Clears.empty()) TakeClears();
    Chunk chunk;
    chunk.Draw = &draw;
    // Large draws are cut within each instance: 600 triangles give chunks of 256, 256 and 88.
    if (draw.Triangles >= kChunkTriangles) {
        chunk.Instances = 1;
        for (UINT instance = 0; instance < draw.Instances; ++instance) {
            chunk.FirstInstance = instance;
            for (UINT first = 0; first < draw.Triangles; first += kChunkTriangles) {
                chunk.FirstTriangle = first;
                chunk.TriangleCount = std::min(kChunkTriangles, draw.Triangles - first);
                m_Chunks.push_back(chunk);
            }
        }
    } else {
        chunk.TriangleCount = draw.Triangles;
        // Small draws put several whole instances into a chunk: with 100 triangles, two go
        // together, and five instances give chunks of 2, 2 and 1. The check for zero triangles
        // above keeps this division valid.
        const UINT together = kChunkTriangles / draw.Triangles;
        for (UINT instance = 0; instance < draw.Instances; instance += together) {
            chunk.FirstInstance = instance;
            chunk.Instances = std::min(together, draw.Instances - instance);
            m_Chunks.push_back(chunk);
        }
    }
    m_Triangles += UINT64(draw.Triangles) * draw.Instances;
    // Checked after the whole draw is in, so a draw isn't split between batches, and a batch may
    // exceed the limit by its last draw.
    if (m_Triangles >= kBatchTriangles) DrawChunks();
}

void Rasterizer::Flush() {
    // Chunks go first: a clear still waiting here came after the draws to its target.
    if (!m_Chunks.empty()) DrawChunks();
    for (const TargetClear& clear : m_Clears) {
        constexpr UINT kRows = 16;
        const UINT height = UINT(clear.Rect.bottom - clear.Rect.top);
        // Strips of 16 rows are filled in parallel; 40 rows make three. The last strip may reach
        // below the clear, and Fill cuts it off.
        m_Workers.Run((height + kRows - 1) / kRows, 4, [&](UINT i, unsigned) {
            const INT top = clear.Rect.top + INT(i * kRows);
            Fill(clear, {clear.Rect.left, top, clear.Rect.right, top + INT(kRows)});
        });
    }
    m_Clears.clear();
}

void Rasterizer::DrawChunks() {
    m_Workers.Run(UINT(m_Chunks.size()), 1, [&](UINT i, unsigned worker) {
        // Chunks of clears are skipped, as TakeClears has already set their tiles.
        if (m_Chunks[i].Draw) PrepareChunk(m_Chunks[i], *m_Scratch[worker]);
    });

    // Only tiles that some chunk touches are worth a look.
    std::erase_if(m_Chunks, [](const Chunk& chunk) { return chunk.Tiles.Left >= chunk.Tiles.Right; });
    // If no chunk is left, left stays at its maximum and right at 0, so the test below skips the
    // drawing.
    UINT left = UINT(-1), top = UINT(-1), right = 0, bottom = 0;
    m_Rects.clear();
    for (const Chunk& chunk : m_Chunks) {
        m_Rects.push_back(chunk.Tiles);
        left = std::min<UINT>(left, chunk.Tiles.Left);
        top = std::min<UINT>(top, chunk.Tiles.Top);
        right = std::max<UINT>(right, chunk.Tiles.Right);
        bottom = std::max<UINT>(bottom, chunk.Tiles.Bottom);
    }
    if (left < right) {
        // One thick cloud of smoke in a tile would hold up everybody, so it is drawn in parts. More of them would only
        // take longer where a tile has many triangles: each part looks at all.
        const UINT columns = right - left, tiles = columns * (bottom - top);
        // With 100 tiles, fewer than 6400 triangles give four parts of 16 rows; more give two of
        // 32, or one whole tile if there is no colour target. These heights keep to the blocks of
        // eight that TileRows asks for.
        const UINT parts = m_Triangles < UINT64(tiles) * 64 ? 4 : m_Targets.Count ? 2 : 1;
        m_Workers.Run(tiles * parts, 1, [&](UINT i, unsigned) {
            // Here row counts strips, not tiles: with four parts, strip 5 is part 1 of tile row 1
            // and covers rows 16 to 31.
            const UINT row = i / columns, height = kTileSize / parts;
            const INT first = INT(row % parts * height);
            DrawTile(m_Targets, m_Chunks, m_Rects, left + i % columns, top + row / parts, {first, first + INT(height)});
        });
    }

    m_ClearsInLine.clear();
    m_Chunks.clear();
    m_Triangles = 0;
    // Starts at 1 and grows, so the 0 that QueryHeap::Batches begins with matches no batch.
    ++m_Batch;
    // Comes last, when the tiles are drawn and the chunks with their pointers are gone.
    for (const auto& scratch : m_Scratch) GetArena(*scratch).Reset();
}

} // namespace SoftwareDevice
