#include "Platform/Direct3D12/Rasterizer.h"

#include <algorithm>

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
    Flush();
    m_Targets = targets;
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
    if (m_Triangles >= kBatchTriangles) Flush();
}

void Rasterizer::Flush() {
    if (m_Chunks.empty()) return;
    m_Workers.Run(UINT(m_Chunks.size()), 1,
                  [&](UINT i, unsigned worker) { PrepareChunk(m_Chunks[i], *m_Scratch[worker]); });

    // Only tiles that some chunk touches are worth a look.
    std::erase_if(m_Chunks, [](const Chunk& chunk) { return chunk.TileLeft >= chunk.TileRight; });
    UINT left = UINT(-1), top = UINT(-1), right = 0, bottom = 0;
    for (const Chunk& chunk : m_Chunks) {
        left = std::min<UINT>(left, chunk.TileLeft);
        top = std::min<UINT>(top, chunk.TileTop);
        right = std::max<UINT>(right, chunk.TileRight);
        bottom = std::max<UINT>(bottom, chunk.TileBottom);
    }
    if (left < right) {
        const UINT columns = right - left;
        m_Workers.Run(columns * (bottom - top), 1,
                      [&](UINT i, unsigned) { DrawTile(m_Targets, m_Chunks, left + i % columns, top + i / columns); });
    }

    m_Chunks.clear();
    m_Triangles = 0;
    for (const auto& scratch : m_Scratch) GetArena(*scratch).Reset();
}

} // namespace SoftwareDevice
