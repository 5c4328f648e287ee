// Gathers the picture over frames, each drawn a part of a pixel aside: edges become smooth, and with TAA_UPSCALER the
// result is larger than the frames. The fourth channel of the history counts what a pixel has gathered.

#include "Reprojection.hlsli"

cbuffer Pass : register(b2) {
    uint Reset;
    uint Flags; // 1: there are particles, 2: last frame's depth is known
    uint2 Unused;
};
Texture2D<float4> Scene : register(t0); // colour and distance
Texture2D<float4> Motion : register(t1);
Texture2D<float4> NormalDepth : register(t2);
Texture2D<float4> History : register(t3);
Texture2D<float4> PreviousNormalDepth : register(t4);
Texture2D<float4> Particles : register(t5);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

// The pixels around a place. The corners of a smaller frame's are too far away to be worth their time.
static const float2 kAround[9] = {float2(0, 0),   float2(-1, 0), float2(1, 0),  float2(0, -1), float2(0, 1),
                                  float2(-1, -1), float2(1, -1), float2(-1, 1), float2(1, 1)};
#ifdef TAA_UPSCALER
static const float kMostGathered = 6, kGatheredInMotion = 5;
static const uint kNeighbours = 5;
#else
static const float kMostGathered = 12;
static const uint kNeighbours = 9;
#endif

// Bright pixels would outshine their neighbours in every mean.
float3 Compress(float3 color) { return color * rcp(1 + max(color.r, max(color.g, color.b))); }
float3 Expand(float3 color) { return color * rcp(max(0.001, 1 - max(color.r, max(color.g, color.b)))); }

// A soft hat: 1 in the middle, 0 from one and a half on.
float2 Hat(float2 distance) {
    const float2 height = saturate(1 - abs(distance) * 0.66);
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

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OutputSize)) return;
    const float2 uv = (float2(thread.xy) + 0.5) * InverseOutputSize;
    const float2 place = uv * RenderSize + Jitter;
    const int2 last = int2(RenderSize) - 1;
    const int2 center = clamp(int2(place), 0, last);

    // This frame's pixels around the place: their mean by nearness, and the colours that may lie here.
    // The nearest surface among them decides the motion, so that edges move with the thing that they belong to.
    float3 mean = 0, square = 0, sum = 0;
    float weights = 0, best = 0, depth = 1e9;
    int2 nearest = center;
#ifdef TAA_UPSCALER
    float3 smoothSum = 0;
    float smoothWeights = 0;
#endif
    const float2 toCenter = float2(center) + 0.5 - place;
    [unroll] for (uint i = 0; i < kNeighbours; ++i) {
        const int2 at = center + int2(kAround[i]);
        const float4 sampled = Scene.Load(int3(clamp(at, 0, last), 0));
        const float3 color = Compress(sampled.rgb);
        if (sampled.a > 0 && sampled.a < depth) {
            depth = sampled.a;
            nearest = at;
        }
        mean += color;
        square += color * color;
        const float2 offset = toCenter + kAround[i];
#ifdef TAA_UPSCALER
        const float2 wide = Hat(offset);
        smoothSum += color * (wide.x * wide.y);
        smoothWeights += wide.x * wide.y;
        const float2 hat = Hat(offset * (1 / RenderScale));
#else
        const float2 hat = Hat(offset);
#endif
        const float weight = hat.x * hat.y;
        sum += color * weight;
        weights += weight;
        best = max(best, weight);
    }
    mean /= float(kNeighbours);
    const float3 deviation = sqrt(max(0, square / float(kNeighbours) - mean * mean));

    float2 motion = Motion.Load(int3(clamp(nearest, 0, last), 0)).xy;
    if (depth >= 1e9) motion = SkyMotion(uv);

    const float2 before = uv - motion;
    const float speed = length(motion * OutputSize);
    // A sky without stars is as smooth in one frame as in ten.
    const bool isPlainSky = depth >= 1e9 && NightFactor == 0 && speed > 0.02;
    float gathered = 0, most = kMostGathered + 1;
    float3 history = 0;
    if (Reset == 0 && !isPlainSky && all(before > 0) && all(before < 1)) {
        const float4 known = SampleHistory(before);
        gathered = min(known.a, kMostGathered);
        // What stands still may flicker within wider bounds than what moves. At night everything is dark: the bounds
        // must follow, or all that passes leaves its trace.
        const float3 bounds = deviation * lerp(2, 1, saturate(speed)) + 0.006 * mean;
        const float3 color = Compress(known.rgb);
        history = clamp(color, mean - bounds, mean + bounds);
#ifdef TAA_UPSCALER
        // A frame's few pixels may miss a thin line altogether: what has stood still for a while goes only bit by bit.
        if (speed < 0.02 && gathered > kGatheredInMotion + 0.5) history = lerp(color, history, 0.3);
        if (speed >= 0.02) most = kGatheredInMotion;
        if (Flags & 2) {
            // Something nearer was here: its colour tells nothing about what it uncovered.
            const float there = PreviousNormalDepth.Load(int3(before * PreviousRenderSize, 0)).w;
            const float expected = depth + dot(CameraPosition - PreviousCameraPosition, CameraForward);
            if (there > 0 && there < expected * 0.85 - 0.1) gathered = 0;
        }
        // Drops and flakes are thin and gone in the next frame.
        if (Flags & 1) gathered *= 1 - 0.9 * saturate(3 * Particles.Load(int3(center, 0)).a);
#endif
    }

#ifdef TAA_UPSCALER
    // A frame that drew nothing close to this pixel says little about it, unless there is nothing else.
    const float3 smooth = smoothSum / smoothWeights;
    const float3 sharp = weights > 0.001 ? sum / weights : smooth;
    const float3 now = lerp(smooth, sharp, saturate(gathered) * saturate(best * 4));
    const float confidence = max(best, gathered > 0 ? 0.02 : 0.25);
#else
    const float3 now = sum / weights;
    const float confidence = 1;
#endif
    const float total = gathered + confidence;
    Result[thread.xy] = float4(Expand(lerp(history, now, confidence / total)), min(total, most));
}
