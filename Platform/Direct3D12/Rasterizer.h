#pragma once

#include "Platform/Direct3D12/Arena.h"
#include "Platform/Direct3D12/DescriptorHeap.h"
#include "Platform/Direct3D12/PipelineState.h"
#include "Platform/Direct3D12/WorkerPool.h"

#include <deque>
#include <memory>

namespace SoftwareDevice {

using Platform::Shaders::AttributePlane;
using Platform::Shaders::ResourceRange;

/// A vertex buffer as one input of the vertex shader reads it.
struct VertexStream {
    const std::byte* Data = nullptr; ///< with the input's offset in
    UINT64 Size = 0;                 ///< bytes from there to the buffer's end
    UINT Stride = 0;
};

/// From clip space to pixels.
struct ViewportTransform {
    float ScaleX, ScaleY, ScaleZ, OffsetX, OffsetY, OffsetZ;
    float MinDepth, MaxDepth;
    float Guard; ///< how far beyond the viewport triangles may reach before they are clipped, in half viewports
};

/// One draw with all that it reads. It lives until the batch is drawn.
struct DrawCall {
    const PipelineState* Pipeline;
    const ResourceRange *VertexResources, *PixelResources;
    const VertexStream* Streams;  ///< one for each of the pipeline's vertex elements
    const std::byte* Indices;     ///< null: vertices in their order
    UINT IndexBytes, IndicesLeft; ///< size of an index, and how many the buffer has from the first one on
    bool Strip;
    UINT First, Triangles, Instances, FirstInstance;
    INT BaseVertex;
    ViewportTransform Viewport;
    RECT Clip; ///< scissor, viewport and target in one
    float BlendFactor[4];
    std::atomic<UINT64>* SampleCounter; ///< counts pixels that pass the depth test; null: no query runs
};

/// A triangle on the screen, clockwise. Coordinates count in 1/256 pixel.
struct Triangle {
    INT X[3], Y[3];
    float Weight1X, Weight1Y, Weight2X, Weight2Y; ///< what the weights of vertices 1 and 2 gain a unit
    float Depth, DepthX, DepthY;                  ///< at vertex 0, and what it gains a unit
    float InverseW[3];
    const float* Rows[3]; ///< the vertices' attributes, in the order of the pixel shader's input slots
    UINT Primitive;
    bool FrontFace;
};

inline constexpr int kTileShift = 6, kTileSize = 1 << kTileShift;

/// Tiles; right and bottom lie outside.
struct TileRect {
    UINT16 Left = 0, Top = 0, Right = 0, Bottom = 0;
};

/// Some of a tile's rows: whole blocks of eight.
struct TileRows {
    INT First = 0, End = kTileSize;
};

/// A rectangle of a target filled with one value.
struct TargetClear {
    TargetView View;
    RECT Rect;
    UINT Bits[4];
    alignas(64) std::byte Pattern[64]; ///< texels in a row
};

/// A piece of a draw that one worker prepares, and what comes of it: triangles sorted into the tiles they touch.
struct Chunk {
    const DrawCall* Draw = nullptr;
    const TargetClear* Clear = nullptr; ///< in place of a draw
    UINT FirstInstance = 0, Instances = 0, FirstTriangle = 0, TriangleCount = 0;

    TileRect Tiles;
    const Triangle* Triangles = nullptr;
    const UINT* TileStarts = nullptr; ///< for each tile of the rectangle, and one more
    const UINT16* TileTriangles = nullptr;
};

/// What the draws of a batch draw to.
struct TargetSet {
    TargetView Colours[8], Depth;
    UINT Count = 0;
    UINT Width = 0, Height = 0; ///< what all of them have

    bool operator==(const TargetSet&) const = default;
};

struct GeometryScratch;

/// Draws triangles in two steps over all workers: pieces of draws are shaded, clipped and sorted into tiles of 64 x 64
/// pixels; then each tile is drawn by one worker, in the order of the draws. The result doesn't depend on the workers.
class Rasterizer {
public:
    explicit Rasterizer(WorkerPool& workers);
    ~Rasterizer();

    /// Sets what the next draws draw to. What was added before is drawn first.
    void SetTargets(const TargetSet& targets);
    const TargetSet& GetTargets() const { return m_Targets; }

    /// Counts up whenever what was added has been drawn.
    UINT64 GetBatch() const { return m_Batch; }

    /// Takes a clear of a rectangle. If draws to the view follow, each tile is cleared just before it is drawn, while
    /// it is in the cache anyway.
    void Clear(const TargetView& view, const RECT& rect, const UINT bits[4]);

    /// Takes a draw, to be drawn later together with its neighbours.
    void Add(const DrawCall& draw);

    /// Draws everything added so far.
    void Flush();

private:
    /// Puts the clears of the current targets in line with their draws.
    void TakeClears();
    void DrawChunks();

    WorkerPool& m_Workers;
    TargetSet m_Targets;
    std::vector<TargetClear> m_Clears;      ///< that no draw has followed yet
    std::deque<TargetClear> m_ClearsInLine; ///< what chunks point to
    std::vector<Chunk> m_Chunks;
    std::vector<TileRect> m_Rects; ///< the chunks' tiles once more: every tile looks through all of them
    UINT64 m_Triangles = 0, m_Batch = 1;
    std::vector<std::shared_ptr<GeometryScratch>> m_Scratch; ///< one a worker
};

/// Shades and sorts one chunk (GeometryStage.cpp).
void PrepareChunk(Chunk& chunk, GeometryScratch& scratch);
std::shared_ptr<GeometryScratch> MakeGeometryScratch();
Arena& GetArena(GeometryScratch& scratch);

/// Draws one tile, or some rows of it (TileStage.cpp).
void DrawTile(const TargetSet& targets, const std::vector<Chunk>& chunks, const std::vector<TileRect>& rects,
              UINT tileX, UINT tileY, TileRows rows);

/// Fills the part of the clear that lies inside the rectangle.
void Fill(const TargetClear& clear, const RECT& inside);

} // namespace SoftwareDevice
