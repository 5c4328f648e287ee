#pragma once

#include "Platform/ShaderCompiler/ShaderTexels.h"

/// What the generated code of shaders is written in; see ShaderLanes.h. This part holds pixels, memory and rays.
namespace {

// ---- Pixels -------------------------------------------------------------------------------------------------------

/// All lanes of the 2 x 2 pixels that have one of the given lanes.
OP I quads(std::uint32_t set) {
    const I own = lanes(set), row = own | __builtin_shuffle(own, kLane ^ 1);
    return row | __builtin_shuffle(row, kLane ^ 4);
}

// The lanes of a block: 0 1 2 3 above 4 5 6 7.
OP F ddx(F x) {
    return __builtin_shuffle(x, kLane | 1) - __builtin_shuffle(x, kLane & ~1);
}
OP F ddy(F x) {
    return __builtin_shuffle(x, kLane | 4) - __builtin_shuffle(x, kLane & ~4);
}
OP F fwidth(F x) {
    return absf(ddx(x)) + absf(ddy(x));
}
OP float ddx(float) {
    return 0;
}
OP float ddy(float) {
    return 0;
}
OP float fwidth(float) {
    return 0;
}

#if SHADER_LANES == 16
/// What PixelInput holds, for two blocks of one triangle.
struct Pixels {
    const PixelInput& First;
    F Barycentric1, Barycentric2, Linear1, Linear2, Depth, W;
    I X, Y;
    const AttributePlane* Attributes = First.Attributes;
    std::uint32_t Coverage, PrimitiveId = First.PrimitiveId, RenderTargetIndex = First.RenderTargetIndex;
    bool FrontFace = First.FrontFace;

    OP Pixels of(const PixelInput* in) {
        const auto both = [&](Float8 PixelInput::*member) { return join(in[0].*member, in[1].*member); };
        return {in[0],
                both(&PixelInput::Barycentric1),
                both(&PixelInput::Barycentric2),
                both(&PixelInput::Linear1),
                both(&PixelInput::Linear2),
                both(&PixelInput::Depth),
                both(&PixelInput::W),
                V(in[0].X, in[1].X),
                V(in[0].Y, in[1].Y),
                in[0].Attributes,
                in[0].Coverage | in[1].Coverage << 8};
    }
};
#endif

OP F interpolate(const AttributePlane& a, F b1, F b2) {
    return a.Origin + b1 * a.ToVertex1 + b2 * a.ToVertex2;
}

// ---- Memory -------------------------------------------------------------------------------------------------------

alignas(64) const char kZeros[4096] = {};
const ResourceView kNullView;
const SamplerState kNullSampler;

OP const ResourceView& viewof(const ResourceRange& range, int index) {
    return unsigned(index) < range.Count ? static_cast<const ResourceView*>(range.First)[index] : kNullView;
}
OP const SamplerState& samplerof(const ResourceRange& range, int index) {
    return unsigned(index) < range.Count ? static_cast<const SamplerState*>(range.First)[index] : kNullSampler;
}

OP float loadf(const char* p) {
    return *reinterpret_cast<const float*>(p);
}
OP int loadi(const char* p) {
    return *reinterpret_cast<const int*>(p);
}

/// An offset into constants, kept inside them.
OP int inside(int offset, int bytes, int size) {
    return unsigned(offset) <= unsigned(size - bytes) ? offset : 0;
}
OP I inside(I offset, int bytes, int size) {
    return sel(leu(offset, V(size - bytes)), offset, I{});
}

/// Where bytes of a buffer lie, or zeros when they lie outside.
OP const char* at(const ResourceView& v, int offset, unsigned bytes) {
    const bool there = v.Size >= bytes && unsigned(offset) <= v.Size - bytes;
    return there ? reinterpret_cast<const char*>(v.Data) + unsigned(offset) : kZeros;
}
OP I within(const ResourceView& v, I offset, unsigned bytes) {
    return v.Size >= bytes ? leu(offset, V(int(v.Size - bytes))) : I{};
}
OP char* data(const ResourceView& v) {
    return reinterpret_cast<char*>(v.Data);
}

OP void scatter(char* base, I offset, I value, I m) {
    for (unsigned set = bits(m); set; set &= set - 1) {
        const int i = __builtin_ctz(set);
        *reinterpret_cast<int*>(base + unsigned(offset[i])) = value[i];
    }
}
OP void scatter(char* base, I offset, F value, I m) {
    scatter(base, offset, I(value), m);
}

template <AtomicOperation kOperation>
OP int atomic(int* p, int value, int expected) {
    constexpr int kOrder = __ATOMIC_RELAXED;
    if constexpr (kOperation == AtomicOperation::Add) return __atomic_fetch_add(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Sub) return __atomic_fetch_sub(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::And) return __atomic_fetch_and(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Or) return __atomic_fetch_or(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Xor) return __atomic_fetch_xor(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Exchange) return __atomic_exchange_n(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::CompareExchange) {
        __atomic_compare_exchange_n(p, &expected, value, false, kOrder, kOrder);
        return expected;
    }
    int old = __atomic_load_n(p, kOrder);
    for (;;) {
        const int next = kOperation == AtomicOperation::Min    ? mini(old, value)
                         : kOperation == AtomicOperation::Max  ? maxi(old, value)
                         : kOperation == AtomicOperation::UMin ? minu(old, value)
                                                               : maxu(old, value);
        if (next == old || __atomic_compare_exchange_n(p, &old, next, false, kOrder, kOrder)) return old;
    }
}
/// Lane after lane, each seeing what the ones before it did.
template <AtomicOperation kOperation>
OP I atomics(char* base, I offset, I value, I expected, I m) {
    I old = {};
    for (unsigned set = bits(m); set; set &= set - 1) {
        const int i = __builtin_ctz(set);
        old[i] = atomic<kOperation>(reinterpret_cast<int*>(base + unsigned(offset[i])), value[i], expected[i]);
    }
    return old;
}

/// An array of a shader's own, in which each lane has its elements: floats or integers by their bits.
OP I pick(const I* array, I index, int size) {
    const I in = sel(ltu(index, V(size)), index, I{});
    return gatheri(reinterpret_cast<const char*>(array), in * int(sizeof(I)) + kLane * 4, V(true));
}
OP I pick(const I* array, int index, int size) {
    return array[unsigned(index) < unsigned(size) ? index : 0];
}
OP void put(I* array, I index, int size, I value, I m) {
    scatter(reinterpret_cast<char*>(array), index * int(sizeof(I)) + kLane * 4, value, m & ltu(index, V(size)));
}
OP void put(I* array, int index, int size, I value, I m) {
    if (unsigned(index) < unsigned(size)) array[index] = sel(m, value, array[index]);
}
/// A table of constants.
OP I pick(const int* table, I index, int size) {
    const I in = sel(ltu(index, V(size)), index, I{});
    return gatheri(reinterpret_cast<const char*>(table), in * 4, V(true));
}
OP int pick(const int* table, int index, int size) {
    return table[unsigned(index) < unsigned(size) ? index : 0];
}

OP Place moved(Place place, int x, int y, int z) {
    return {place.X + x, place.Y + y, place.Z + z, place.Level};
}

#if SHADER_LANES == 16
struct Rays {
    F Origin[3], Direction[3], TMin, TMax;
};
struct Hits {
    F T, Barycentrics[2];
    I PrimitiveIndex, InstanceId, InstanceIndex, GeometryIndex, Facts;
};
#else
typedef RayPacket Rays;
typedef RayHits Hits;
#endif

/// Traces rays whose last word packs flags (10 bits), instance mask (8 bits) and the number of the scene's resource.
static void trace(const ShaderContext& context, Rays& rays, F word, I m, Hits& hits) {
    const I packed = truncate(word);
    const auto& view = *static_cast<const ResourceView*>(context.Resources[first(packed, m) >> 18].First);
    if (!view.Scene || !any(m)) {
        hits.T = V(-1.0f);
        return;
    }
#if SHADER_LANES == 16
    RayPacket packets[2];
    RayHits found[2];
    for (int i = 0; i < 2; ++i) {
        for (int axis = 0; axis < 3; ++axis) {
            packets[i].Origin[axis] = half(rays.Origin[axis], i);
            packets[i].Direction[axis] = half(rays.Direction[axis], i);
        }
        packets[i].TMin = half(rays.TMin, i);
        packets[i].TMax = half(rays.TMax, i);
        packets[i].Flags = half(packed, i) & 1023;
        packets[i].InstanceMask = (half(packed, i) >> 10) & 255;
        packets[i].Active = bits(m) >> i * 8 & 0xFF;
    }
    view.Scene->Trace(*view.Scene, packets, found, 2);
    const auto both = [&](auto member) { return join(found[0].*member, found[1].*member); };
    hits.T = both(&RayHits::T);
    for (int i = 0; i < 2; ++i) hits.Barycentrics[i] = join(found[0].Barycentrics[i], found[1].Barycentrics[i]);
    hits.PrimitiveIndex = both(&RayHits::PrimitiveIndex);
    hits.InstanceId = both(&RayHits::InstanceId);
    hits.InstanceIndex = both(&RayHits::InstanceIndex);
    hits.GeometryIndex = both(&RayHits::GeometryIndex);
    hits.Facts = both(&RayHits::Facts);
#else
    rays.Flags = packed & 1023;
    rays.InstanceMask = (packed >> 10) & 255;
    rays.Active = bits(m);
    view.Scene->Trace(*view.Scene, &rays, &hits, 1);
#endif
}

} // namespace

#if SHADER_LANES == 16
/// Four words of a raw buffer for each lane, wherever they lie.
static void fetchwords(const ResourceView& view, I index, F o[4]) {
    typedef float Four __attribute__((vector_size(16)));
    const I there = ltu(index, V(int(view.Size / 16)));
    const Bytes data = any(there) ? reinterpret_cast<Bytes>(view.Data) : kZeros;
    alignas(64) unsigned offsets[16];
    *reinterpret_cast<I*>(offsets) = (index & there) * 16;
    // Every fourth lane together: what is left is to turn over four by four words.
    const auto load = [&](int first) {
        const auto pair = [&](int lane) {
            Four a, b;
            __builtin_memcpy(&a, data + offsets[lane], sizeof a);
            __builtin_memcpy(&b, data + offsets[lane + 4], sizeof b);
            return __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7);
        };
        return join(pair(first), pair(first + 8));
    };
    const F rows[] = {load(0), load(1), load(2), load(3)};
    constexpr I kLow = {0, 16, 1, 17, 4, 20, 5, 21, 8, 24, 9, 25, 12, 28, 13, 29};
    constexpr I kPairs = {0, 1, 16, 17, 4, 5, 20, 21, 8, 9, 24, 25, 12, 13, 28, 29};
    for (int i = 0; i < 2; ++i) {
        const F left = __builtin_shuffle(rows[0], rows[1], kLow + i * 2),
                right = __builtin_shuffle(rows[2], rows[3], kLow + i * 2);
        o[i * 2] = F(I(__builtin_shuffle(left, right, kPairs)) & there);
        o[i * 2 + 1] = F(I(__builtin_shuffle(left, right, kPairs + 2)) & there);
    }
}
#endif

/// Four words of a raw buffer, or a texel of a typed one.
static inline void fetch(const ResourceView& view, I index, I m, F o[4]) {
    constexpr int kTypeless = 39;
    const bool isRaw = view.Kind == ViewKind::Buffer && (view.Format == 0 || view.Format == kTypeless);
    if (!isRaw || !agree(index, m)) {
#if SHADER_LANES == 16
        if (isRaw) return fetchwords(view, index, o);
#endif
        fetch(view, Place{index, V(0), V(0), V(0)}, o);
        return;
    }
    const Bytes words = at(view, first(index, m) * 16, 16);
    for (int i = 0; i < 4; ++i) o[i] = V(loadf(words + i * 4));
}
