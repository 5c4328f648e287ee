#include "Platform/Direct3D12/Rasterizer.h"

#include <algorithm>
#include <cstring>

namespace SoftwareDevice {

namespace {

constexpr UINT kChunkTriangles = 256;

/// Batches end here, so that a frame's triangles never fill the memory.
constexpr UINT64 kBatchTriangles = 400000;

} // namespace

Rasterizer::Rasterizer(WorkerPool& workers) : m_Workers(workers) {
    for (unsigned i = 0; i < workers.GetWorkerCount(); ++i) m_Scratch.push_back(MakeGeometryScratch());
}

Rasterizer::~Rasterizer() = default;

void Rasterizer::SetTargets(const TargetSet& targets) {
    if (targets == m_Targets) return;
    if (!m_Chunks.empty()) DrawChunks();
    m_Targets = targets;
}

void Rasterizer::Clear(const TargetView& view, const UINT bits[4]) {
    if (!m_Chunks.empty()) DrawChunks();
    std::erase_if(m_Clears, [&](const PendingClear& clear) { return clear.View.Data == view.Data; });
    PendingClear& clear = m_Clears.emplace_back();
    clear.View = view;
    std::copy_n(bits, 4, clear.Bits);
    const UINT bytes = GetFormatFacts(view.Format).Bytes;
    EncodeTexel(view.Format, bits, clear.Pattern);
    for (UINT i = bytes; i < sizeof(clear.Pattern); ++i) clear.Pattern[i] = clear.Pattern[i - bytes];
}

void FillRows(const PendingClear& clear, UINT left, UINT top, UINT right, UINT bottom) {
    const UINT texel = GetFormatFacts(clear.View.Format).Bytes;
    const SIZE_T bytes = SIZE_T(right - left) * texel;
    for (UINT y = top; y < bottom; ++y) {
        std::byte* row = clear.View.Data + SIZE_T(y) * clear.View.RowPitch + SIZE_T(left) * texel;
        // A tile's rows lie far apart, which no processor foresees.
        constexpr UINT kAhead = 8;
        for (SIZE_T i = 0; i < bytes && y + kAhead < bottom; i += 64)
            __builtin_prefetch(row + kAhead * clear.View.RowPitch + i, 1);
        SIZE_T done = 0;
        for (; done + 64 <= bytes; done += 64) std::memcpy(row + done, clear.Pattern, 64);
        std::memcpy(row + done, clear.Pattern, bytes - done);
    }
}

void Rasterizer::Add(const DrawCall& draw) {
    if (draw.Triangles == 0 || draw.Instances == 0 || draw.Clip.left >= draw.Clip.right ||
        draw.Clip.top >= draw.Clip.bottom)
        return;
    Chunk chunk;
    chunk.Draw = &draw;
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
        const UINT together = kChunkTriangles / draw.Triangles;
        for (UINT instance = 0; instance < draw.Instances; instance += together) {
            chunk.FirstInstance = instance;
            chunk.Instances = std::min(together, draw.Instances - instance);
            m_Chunks.push_back(chunk);
        }
    }
    m_Triangles += UINT64(draw.Triangles) * draw.Instances;
    if (m_Triangles >= kBatchTriangles) DrawChunks();
}

void Rasterizer::Flush() {
    if (!m_Chunks.empty()) DrawChunks();
    for (const PendingClear& clear : m_Clears) {
        constexpr UINT kRows = 16;
        m_Workers.Run((clear.View.Height + kRows - 1) / kRows, 4, [&](UINT i, unsigned) {
            FillRows(clear, 0, i * kRows, clear.View.Width, std::min((i + 1) * kRows, clear.View.Height));
        });
    }
    m_Clears.clear();
}

void Rasterizer::DrawChunks() {
    m_Workers.Run(UINT(m_Chunks.size()), 1,
                  [&](UINT i, unsigned worker) { PrepareChunk(m_Chunks[i], *m_Scratch[worker]); });

    // Only tiles that some chunk touches are worth a look, unless all have to be cleared.
    std::erase_if(m_Chunks, [](const Chunk& chunk) { return chunk.Tiles.Left >= chunk.Tiles.Right; });
    UINT left = UINT(-1), top = UINT(-1), right = 0, bottom = 0;
    m_Rects.clear();
    for (const Chunk& chunk : m_Chunks) {
        m_Rects.push_back(chunk.Tiles);
        left = std::min<UINT>(left, chunk.Tiles.Left);
        top = std::min<UINT>(top, chunk.Tiles.Top);
        right = std::max<UINT>(right, chunk.Tiles.Right);
        bottom = std::max<UINT>(bottom, chunk.Tiles.Bottom);
    }
    const auto isTarget = [&](const PendingClear& clear) {
        if (clear.View.Data == m_Targets.Depth.Data) return true;
        for (UINT i = 0; i < m_Targets.Count; ++i)
            if (clear.View.Data == m_Targets.Colours[i].Data) return true;
        return false;
    };
    const auto others = std::stable_partition(m_Clears.begin(), m_Clears.end(), isTarget);
    const std::span clears(m_Clears.begin(), others);
    for (const PendingClear& clear : clears) {
        left = top = 0;
        right = std::max(right, (clear.View.Width + kTileSize - 1) / kTileSize);
        bottom = std::max(bottom, (clear.View.Height + kTileSize - 1) / kTileSize);
    }
    if (left < right) {
        const UINT columns = right - left;
        m_Workers.Run(columns * (bottom - top), 1, [&](UINT i, unsigned) {
            DrawTile(m_Targets, clears, m_Chunks, m_Rects, left + i % columns, top + i / columns);
        });
    }

    m_Clears.erase(m_Clears.begin(), others);
    m_Chunks.clear();
    m_Triangles = 0;
    ++m_Batch;
    for (const auto& scratch : m_Scratch) GetArena(*scratch).Reset();
}

} // namespace SoftwareDevice
