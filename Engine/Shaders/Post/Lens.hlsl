// A dirty lens before a picture, and the faults of a camera: drops, mud, frost, fog, static, glare.
// LensLayers.cpp packs the record that this reads.

#include "../Frame.hlsli"

Texture2D<float4> Image : register(t0);
ByteAddressBuffer Lens : register(t1);
Texture2D<float4> Exposure : register(t2);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

static const uint kDrop = 0, kBead = 1, kSplat = 2, kSmear = 3;
static const uint kNoSignal = 1, kMonochrome = 2;

uint LensWord(uint word) { return Lens.Load(word * 4); }
float LensValue(uint word) { return asfloat(Lens.Load(word * 4)); }
float4 LensValues(uint word) { return asfloat(Lens.Load4(word * 4)); }

float Random(float2 cell) { return frac(sin(dot(cell, float2(12.9898, 78.233))) * 43758.5453); }

// Smooth noise 0..1.
float Noise(float2 at) {
    const float2 cell = floor(at), f = at - cell, s = f * f * (3 - 2 * f);
    return lerp(lerp(Random(cell), Random(cell + float2(1, 0)), s.x),
                lerp(Random(cell + float2(0, 1)), Random(cell + 1), s.x), s.y);
}

// What covers a pixel: where it looks through the water, and what lies over the view.
struct Cover {
    float2 Shift; // of the picture, 0..1 across
    float3 Paint;
    float PaintAmount;
    float Blur;
    float Shine;
};

void AddDrop(float2 uv, float aspect, float4 a, float4 b, float4 c, float strength, inout Cover cover) {
    const float opacity = a.w * strength;
    const float2 offset = (uv - a.xy) * float2(aspect, 1) / a.z;
    const float squared = dot(offset, offset);
    if (squared < 1) {
        // The drop shows its surroundings upside down, more so towards its edge.
        const float edge = saturate((1 - squared) * 4) * opacity;
        cover.Shift -= offset / float2(aspect, 1) * (a.z * (1.4 + 2 * squared)) * edge;
        const float2 toShine = offset - float2(-0.35, -0.45);
        cover.Shine += saturate(1 - dot(toShine, toShine) * 14) * 0.5 * opacity;
        cover.PaintAmount = max(cover.PaintAmount, squared * squared * 0.35 * edge);
        return;
    }
    if (b.z <= 0) return;
    // The wet trail behind a running drop.
    const float2 way = (b.xy - a.xy) * float2(aspect, 1), from = (uv - a.xy) * float2(aspect, 1);
    const float along = saturate(dot(from, way) / max(1e-8, dot(way, way)));
    const float2 side = from - way * along;
    const float width = b.z * (1 - 0.5 * along), distance = length(side) / width;
    if (distance >= 1) return;
    const float amount = (1 - distance * distance) * (1 - along) * opacity;
    cover.Shift -= side / float2(aspect, 1) * (amount * c.z * 8);
    cover.Blur = max(cover.Blur, amount * 0.5);
}

void AddMud(float2 uv, float aspect, float4 a, float kind, float4 c, float strength, inout Cover cover) {
    const float2 offset = (uv - a.xy) * float2(aspect, 1) / a.z;
    const float shape = c.y;
    float amount;
    if (kind == float(kSmear)) {
        // Streaks that a wiper left.
        const float streaks = Noise(float2(offset.x * 1.5 + shape * 7, offset.y * 14 + shape * 3));
        amount = saturate(1.2 - abs(offset.x) / 1.6) * saturate(1 - abs(offset.y) * 2) * streaks * 0.6;
    } else {
        const float2 way = offset / max(1e-4, length(offset));
        const float edge = 0.75 + 0.5 * Noise(way * 2.2 + shape * float2(11, 5));
        const float spots = Noise(offset * 5 + shape * 17) * saturate(2 - length(offset));
        amount = saturate((edge - length(offset)) * 6) + saturate(spots * 4 - 3);
        const float drip = c.x / a.z;
        if (drip > 0 && offset.y > 0) {
            const float down = offset.y / (1 + drip);
            amount += saturate((0.16 * (1.2 - down) - abs(offset.x - 0.1 * sin(offset.y * 3 + shape))) * 20) * step(down, 1);
        }
        amount = saturate(amount) * (0.8 + 0.2 * Noise(offset * 9 + shape));
    }
    amount *= a.w * strength;
    const float3 mud = float3(0.055, 0.04, 0.026) * (0.7 + 0.6 * Noise(offset * 4 + shape));
    cover.Paint = lerp(cover.Paint, mud, amount);
    cover.PaintAmount = max(cover.PaintAmount, amount);
}

float FrostAt(uint first, uint columns, uint rows, float2 uv) {
    const float2 at = clamp(uv * float2(columns, rows) - 0.5, 0, float2(columns, rows) - 1);
    const uint2 low = uint2(at), high = min(low + 1, uint2(columns, rows) - 1);
    const float2 f = at - float2(low);
    return lerp(lerp(LensValue(first + low.x + low.y * columns), LensValue(first + high.x + low.y * columns), f.x),
                lerp(LensValue(first + low.x + high.y * columns), LensValue(first + high.x + high.y * columns), f.x), f.y);
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const float4 sizes = LensValues(12), strengths = LensValues(16), rest = LensValues(20);
    if (any(float2(thread.xy) >= sizes.xy)) return;
    const float2 uv = (float2(thread.xy) + 0.5) * sizes.zw;
    const float aspect = sizes.x * sizes.w, strength = strengths.x, fog = strengths.y * strength;
    const float white = rest.w; // the scene's light that fills the picture with white

    Cover cover;
    cover.Shift = 0;
    cover.Paint = 0;
    cover.PaintAmount = cover.Blur = cover.Shine = 0;
    if (strength > 0) {
        const uint2 tile = min(uint2(uv * float2(32, 18)), uint2(31, 17));
        const uint entry = LensWord(7) + 2 * (tile.x + tile.y * 32), first = LensWord(8) + LensWord(entry);
        const uint count = LensWord(entry + 1), items = LensWord(9);
        for (uint i = 0; i < count; ++i) {
            const uint item = items + LensWord(first + i) * 12;
            const float4 a = LensValues(item), b = LensValues(item + 4), c = LensValues(item + 8);
            const uint kind = asuint(b.w);
            if (kind >= kSplat) AddMud(uv, aspect, a, float(kind), c, strength, cover);
            else AddDrop(uv, aspect, a, b, c, strength, cover);
        }
    }

    float frost = 0;
    const uint columns = LensWord(4), rows = LensWord(5);
    if (columns > 0 && strength > 0) {
        frost = FrostAt(32, columns, rows, uv) * strength;
        if (frost > 0) {
            const float2 at = uv * float2(aspect, 1) * 24;
            const float crystals = abs(Noise(at) - Noise(at * 2.3 + 5)) + 0.5 * Noise(at * 7);
            frost = saturate(frost * (0.5 + crystals * 1.6));
            cover.Shift += (float2(Noise(at * 3), Noise(at * 3 + 9)) - 0.5) * (0.02 * frost);
            cover.Blur = max(cover.Blur, frost);
        }
    }

    const float2 place = uv + cover.Shift;
    float3 color = Image.SampleLevel(LinearClamp, place, 0).rgb;
    const float blur = max(cover.Blur, fog);
    if (blur > 0.1) {
        const float2 reach = blur * 0.007 * float2(1 / aspect, 1);
        float3 sum = color;
        [unroll] for (uint i = 0; i < 4; ++i) {
            const float2 corner = float2(i & 1 ? 1 : -1, i & 2 ? 1 : -1) * float2(i & 1 ? 1 : 0.6, i & 1 ? 0.6 : 1);
            sum += Image.SampleLevel(LinearClamp, place + corner * reach, 0).rgb;
        }
        color = sum / 5;
    }
    color = lerp(color, cover.Paint * white, saturate(cover.PaintAmount));
    color += cover.Shine * white * 0.35;
    color = lerp(color, 0.55 * white, frost * 0.75);
    color = lerp(color, 0.4 * white, fog * 0.7);

    // The camera's own faults.
    const uint switches = LensWord(10), seed = LensWord(11);
    const float noise = strengths.z, dazzle = strengths.w, whiteout = rest.x, darkness = rest.y, clock = rest.z;
    if (switches & kMonochrome) color = Luminance(color).xxx;
    const float2 grain = float2(thread.xy >> 1) + float2(frac(clock * 7.13) * 311, float(seed & 1023) + frac(clock * 3.7) * 173);
    if (noise > 0) {
        const float line_ = Random(float2(floor(uv.y * 90), floor(clock * 24) + float(seed & 255)));
        const float amount = saturate(noise * (0.6 + 0.8 * step(0.9, line_)));
        color = lerp(color, Random(grain) * 0.8 * white, amount);
    }
    if (switches & kNoSignal) color = (0.02 + 0.05 * Random(grain)) * white;
    if (dazzle > 0) {
        const float2 fromCenter = (uv - 0.5) * float2(aspect, 1);
        color += white * (dazzle * 3 * exp(-dot(fromCenter, fromCenter) * 5));
    }
    color = lerp(color, 2.5 * white, whiteout) * (1 - darkness);
    Result[thread.xy] = float4(color, 1);
}
