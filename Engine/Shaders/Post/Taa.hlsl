// Gathers the picture over frames, each drawn a part of a pixel aside: edges become smooth, and with TAA_UPSCALER the
// result is larger than the frames. The fourth channel of the history counts what a pixel has gathered, or is kLeft
// where an edge is moving away.

#include "Reprojection.hlsli"

cbuffer Pass : register(b2) {
    uint Reset;
    uint Flags; // 1: there are particles, 2: last frame's depth is known
    float BackdropChange; // of BackdropLight since the last frame
    uint Unused;
};
Texture2D<float4> Scene : register(t0); // colour and distance
Texture2D<float4> Motion : register(t1);
Texture2D<float4> NormalDepth : register(t2);
Texture2D<float4> History : register(t3);
Texture2D<float4> PreviousNormalDepth : register(t4);
Texture2D<float4> Particles : register(t5);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

#ifdef TAA_UPSCALER
static const float kMostGathered = 6, kGatheredInMotion = 5;
// The corners of a smaller frame's pixels are too far away to be worth their time.
static const float kNeighbours = 5;
static const float kTrace = 0, kBesideEdge = 1;
#else
static const float kMostGathered = 12;
static const float kNeighbours = 9;
// A history that differs less from what is around it shows no trace of anything else.
static const float kTrace = 0.06, kBesideEdge = 3;
#endif
static const float kLeft = 32;

// Bright pixels would outshine their neighbours in every mean.
float3 Compress(float3 color) { return color * rcp(1 + max(color.r, max(color.g, color.b))); }
float3 Expand(float3 color) { return color * rcp(max(0.001, 1 - max(color.r, max(color.g, color.b)))); }

// A soft hat, 1 in the middle and 0 from one and a half on: how much the pixels before, at and behind a place count.
float3 Hats(float toMiddle, float scale) {
    const float3 height = saturate(1 - abs((toMiddle + float3(-1, 0, 1)) * scale) * 0.66);
    return height * height;
}

// The places in a square of 4 x 4, without its corners; the inner ones first.
static const uint kCubic[12] = {5, 6, 9, 10, 1, 2, 4, 7, 8, 11, 13, 14};

// The history between its pixels.
float4 SampleHistory(float2 uv) {
    const float2 place = uv * OutputSize, off = abs(place - floor(place) - 0.5);
    if (max(off.x, off.y) < 0.02) return History.Load(int3(place, 0));
#ifdef TAA_UPSCALER
    // New detail comes in faster than a plain mean of four pixels can blur it.
    return History.SampleLevel(LinearClamp, uv, 0);
#else
    // Here the same mean would blur the picture more with every frame: a cubic one over 4 x 4 pixels keeps it sharp. Its
    // corners hardly count.
    const float2 corner = floor(place - 0.5), f = place - 0.5 - corner;
    const float2 first = f * (-0.5 + f * (1 - 0.5 * f)), third = f * (0.5 + f * (2 - 1.5 * f));
    const float2 fourth = f * f * (-0.5 + 0.5 * f), second = 1 - first - third - fourth;
    const float columns[4] = {first.x, second.x, third.x, fourth.x};
    const float rows[4] = {first.y, second.y, third.y, fourth.y};
    const int2 from = int2(corner) - 1, last = int2(OutputSize) - 1;
    float3 sum = 0;
    float weights = 0, gathered = 0, inner = 0;
    [unroll] for (uint i = 0; i < 12; ++i) {
        const uint x = kCubic[i] & 3, y = kCubic[i] >> 2;
        const float4 color = History.Load(int3(clamp(from + int2(x, y), 0, last), 0));
        const float weight = columns[x] * rows[y];
        sum += color.rgb * weight;
        weights += weight;
        if (i < 4) {
            gathered += color.a * weight;
            inner += weight;
        }
    }
    return float4(max(0, sum / weights), gathered / inner);
#endif
}

// The first of the result's rows that lie on a row of this frame or below it.
int FirstRowOn(int row) {
    if (row <= 0) return 0;
    if (row >= int(RenderSize.y)) return int(OutputSize.y);
    return int(ceil((float(row) - Jitter.y) * InverseRenderSize.y * OutputSize.y - 0.5));
}

// What the pixels around a place give it, those in one of the frame's rows.
struct Row {
    float3 Sum, Square;
    float3 Near; // the sum by nearness
#ifdef TAA_UPSCALER
    float3 Smooth; // the same, wider
#endif
    float Depth; // of the nearest surface
    int Nearest; // its column
    float Middle; // how far away the place itself is
};

// The frame's columns around a place, and how much each counts.
struct Columns {
    int Middle;
    float3 Near;
#ifdef TAA_UPSCALER
    float3 Smooth;
#endif
};

void AddPixel(inout Row row, int2 at, uint side, Columns columns) {
    const float4 sampled = Scene.Load(int3(clamp(at, 0, int2(RenderSize) - 1), 0));
    const float3 color = Compress(sampled.rgb);
    if (sampled.a > 0 && sampled.a < row.Depth) {
        row.Depth = sampled.a;
        row.Nearest = at.x;
    }
    row.Sum += color;
    row.Square += color * color;
    row.Near += color * columns.Near[side];
#ifdef TAA_UPSCALER
    row.Smooth += color * columns.Smooth[side];
#endif
}

Row ReadRow(int y, Columns columns, bool isWhole) {
    Row row = (Row)0;
    row.Depth = 1e9;
    row.Nearest = columns.Middle;
    AddPixel(row, int2(columns.Middle, y), 1, columns);
    row.Middle = row.Depth;
    if (isWhole) {
        AddPixel(row, int2(columns.Middle - 1, y), 0, columns);
        AddPixel(row, int2(columns.Middle + 1, y), 2, columns);
    }
    return row;
}

float Sum(float3 x) { return x.x + x.y + x.z; }
float3 Blend(float3 above, float3 here, float3 below, float3 shares) {
    return above * shares.x + here * shares.y + below * shares.z;
}

float DepthAt(int2 at) { return NormalDepth.Load(int3(at, 0)).w; }

// Whether everything around a pixel is as far away as the nearest of it, and was in the frame before: what edges there
// are lie in the light and the paint.
bool IsSmooth(int2 at, float depth) {
    const float4 around = float4(DepthAt(at - int2(1, 0)), DepthAt(at + int2(1, 0)), DepthAt(at - int2(0, 1)),
                                 DepthAt(at + int2(0, 1)));
    const float before = PreviousNormalDepth.Load(int3(float2(at) * InverseRenderSize * PreviousRenderSize, 0)).w;
    return all(abs(around - depth) < 0.1 * depth) && abs(before - depth) < 0.1 * depth;
}

// Whether something nearer was at a place in the frame before.
bool WasHidden(int2 at, float depth) {
    const float there = PreviousNormalDepth.Load(int3(at, 0)).w;
    return there > 0 && there < depth * 0.85 - 0.1;
}

// Whether it was more than a wire.
bool WasWide(int2 at, float depth) {
    return (WasHidden(at - int2(1, 0), depth) || WasHidden(at + int2(1, 0), depth)) &&
           (WasHidden(at - int2(0, 1), depth) || WasHidden(at + int2(0, 1), depth));
}

// Whether something nearer that was more than a wire lay beside a place in the frame before.
bool WasBeside(int2 at, int2 side, float depth) {
    return WasHidden(at + side, depth) && WasHidden(at + side * 2, depth);
}

// Whether it did on any side.
bool WasEdge(int2 at, float depth) {
    return WasBeside(at, int2(-1, 0), depth) || WasBeside(at, int2(1, 0), depth) ||
           WasBeside(at, int2(0, -1), depth) || WasBeside(at, int2(0, 1), depth);
}

// Makes the result's rows that lie on one of the frame's. The colours around a place say what may lie there; the
// nearest surface among them decides the motion, so that edges move with the thing that they belong to.
void TakeRow(uint x, int row, float column, Columns columns, Row above, Row here, Row below) {
    const float3 mean = (above.Sum + here.Sum + below.Sum) / kNeighbours;
    const float3 deviation = sqrt(max(0, (above.Square + here.Square + below.Square) / kNeighbours - mean * mean));
    float depth = here.Depth;
    int2 nearest = int2(here.Nearest, row);
    if (above.Depth < depth) {
        depth = above.Depth;
        nearest = int2(above.Nearest, row - 1);
    }
    if (below.Depth < depth) {
        depth = below.Depth;
        nearest = int2(below.Nearest, row + 1);
    }

    const float3 moved = Motion.Load(int3(clamp(nearest, 0, int2(RenderSize) - 1), 0)).xyz;
    float2 motion = moved.xy, behind = 0;
    [branch] if (here.Middle >= 1e9) {
        behind = SkyMotion(float2(column, (float(row) + 0.5 - Jitter.y) * InverseRenderSize.y));
        if (depth >= 1e9) motion = behind;
    }
    const float speed = length(motion * OutputSize);
    // A closed sky is as smooth in one frame as in ten, and what falls from it would be lost among ten.
    const bool isPlainSky = depth >= 1e9 && ClosedSky > 0.5 && NightFactor == 0 && speed > 0.02;
    // What stands still may flicker within wider bounds than what moves. At night everything is dark: the bounds must
    // follow, or all that passes leaves its trace.
    const float3 bounds = deviation * lerp(2, 1, saturate(speed)) + 0.006 * mean;
    // An edge colours the pixels beside it, and what it uncovers there must forget that. What passes behind it may
    // colour them only for a moment.
    const int2 at = int2(columns.Middle, row);
    const bool isBeside = depth < here.Middle * 0.85 - 0.1;
    bool isLeft = false;
    float longest = kMostGathered;
    [branch] if (isBeside) {
        if (here.Middle < 1e9) behind = Motion.Load(int3(at, 0)).xy;
        const float2 apart = (motion - behind) * OutputSize;
        isLeft = dot(apart, float2(nearest - at)) > 0.5;
        if (dot(apart, apart) > 1) longest = kBesideEdge;
    }
#ifdef TAA_UPSCALER
    // Drops and flakes are thin and gone in the next frame.
    float lasting = 1;
    if (Flags & 1) lasting -= 0.9 * saturate(3 * Particles.Load(int3(columns.Middle, row, 0)).a);
#endif

    const int end = FirstRowOn(row + 1);
    for (int y = FirstRowOn(row); y < end; ++y) {
        const float2 uv = float2(column, (float(y) + 0.5) * InverseOutputSize.y), before = uv - motion;
        float gathered = 0, most = kMostGathered + 1;
        float3 history = 0;
        if (Reset == 0 && !isPlainSky && all(before > 0) && all(before < 1)) {
            float4 known = SampleHistory(before);
            // Not where light of something near is mixed in.
            [branch] if (BackdropChange != 1) known.rgb *= IsBackdrop(depth) ? BackdropChange : 1;
            gathered = min(known.a, longest);
            float3 color = Compress(known.rgb);
            const float contrast = Sum(deviation);
            [branch] if (contrast > 0.05 && speed > 0.1 && (Flags & 2)) {
                // The ground moves beneath the walker whom the eye follows, but the edge of his shadow hardly does.
                const float4 still = History.Load(int3(x, y, 0));
                const float3 stillColor = Compress(still.rgb);
                [branch] if (Sum(abs(stillColor - mean)) + 0.4 * contrast < Sum(abs(color - mean))) {
                    if (IsSmooth(int2(columns.Middle, row), depth)) {
                        color = stillColor;
                        gathered = min(still.a, kMostGathered);
                    }
                }
            }
            history = clamp(color, mean - bounds, mean + bounds);
#ifdef TAA_UPSCALER
            // A frame's few pixels may miss a thin line altogether: what has been there a while goes only bit by bit.
            if (speed < 0.02) {
                if (gathered > kGatheredInMotion + 0.5) history = lerp(color, history, 0.3);
            } else {
                most = kGatheredInMotion;
                [branch] if (gathered > 4 && speed < 1.4 && Sum(abs(history - color)) > 0.03 && (Flags & 2)) {
                    if (IsSmooth(int2(columns.Middle, row), depth)) history = lerp(color, history, 0.3 + 0.5 * speed);
                }
            }
            gathered *= lasting;
#endif
            [branch] if ((Flags & 2) && Sum(abs(color - mean)) > kTrace) {
                // Something nearer was here: its colour tells nothing about what it uncovered. But a wire only wasn't
                // hit this time.
                const int2 there = int2(before * PreviousRenderSize + PreviousJitter);
#ifdef TAA_UPSCALER
                // As if everything stood still: the posts of a walker's own window then gather nothing, or they would
                // smear over two pixels.
                const float expected = depth + dot(CameraPosition - PreviousCameraPosition, CameraForward);
#else
                const float expected = depth + moved.z;
#endif
                bool isNew = false;
                [branch] if (WasHidden(there, expected)) {
                    isNew = WasWide(there, expected);
                } else if (known.a > kMostGathered + 1.5) {
                    isNew = WasEdge(there, expected);
                }
                if (isNew) gathered = 0;
#ifndef TAA_UPSCALER
                // Drawn only once, a thin line in the distance would be a row of dashes: it begins as a blur. Under a
                // closed sky that would make blocks of the drops that fall there.
                if (isNew && !isBeside && ClosedSky < 0.5) {
                    history = mean;
                    gathered = 8;
                }
#endif
            }
        }

        const float toRow = float(row) + 0.5 - (uv.y * RenderSize.y + Jitter.y);
#ifdef TAA_UPSCALER
        const float3 smoothRows = Hats(toRow, 1), rows = Hats(toRow, 1 / RenderScale);
        const float3 smooth = Blend(above.Smooth, here.Smooth, below.Smooth, smoothRows) *
                              rcp(columns.Smooth.y * (smoothRows.x + smoothRows.z) + Sum(columns.Smooth) * smoothRows.y);
        const float weight = columns.Near.y * (rows.x + rows.z) + Sum(columns.Near) * rows.y;
        const float best = max(max(columns.Near.x, max(columns.Near.y, columns.Near.z)) * rows.y,
                               columns.Near.y * max(rows.x, rows.z));
        // A frame that drew nothing close to this pixel says little about it, unless there is nothing else.
        const float3 sharp = weight > 0.001 ? Blend(above.Near, here.Near, below.Near, rows) * rcp(weight) : smooth;
        const float trust = saturate(gathered / 4);
        const float3 now = lerp(smooth, sharp, trust * saturate(best * 4));
        const float confidence = max(best, lerp(0.5, 0.02, trust));
#else
        const float3 rows = Hats(toRow, 1);
        const float3 now = Blend(above.Near, here.Near, below.Near, rows / Sum(rows));
        const float confidence = 1;
#endif
        const float total = gathered + confidence;
        Result[uint2(x, y)] = float4(Expand(lerp(history, now, confidence / total)), isLeft ? kLeft : min(total, most));
    }
}

// A thread goes down eight of the frame's rows, so that each is read once for all of its neighbours, and takes all of
// the result's rows that lie on them.
[numthreads(8, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const float column = (float(thread.x) + 0.5) * InverseOutputSize.x;
    const float across = column * RenderSize.x + Jitter.x;
    Columns columns;
    columns.Middle = clamp(int(across), 0, int(RenderSize.x) - 1);
    const float toMiddle = float(columns.Middle) + 0.5 - across;
#ifdef TAA_UPSCALER
    columns.Near = Hats(toMiddle, 1 / RenderScale);
    columns.Smooth = Hats(toMiddle, 1);
#else
    columns.Near = Hats(toMiddle, 1);
    columns.Near /= Sum(columns.Near);
#endif

    const int first = int(thread.y) * 8, last = min(first + 8, int(RenderSize.y));
#ifndef TAA_UPSCALER
    Row above = ReadRow(first - 1, columns, true), here = ReadRow(first, columns, true);
#endif
    for (int row = first; row < last; ++row) {
#ifdef TAA_UPSCALER
        const Row above = ReadRow(row - 1, columns, false), here = ReadRow(row, columns, true),
                  below = ReadRow(row + 1, columns, false);
#else
        const Row below = ReadRow(row + 1, columns, true);
#endif
        TakeRow(thread.x, row, column, columns, above, here, below);
#ifndef TAA_UPSCALER
        above = here;
        here = below;
#endif
    }
}
