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

#if SHADER_LANES == 8
/// Traces rays whose last word packs flags (10 bits), instance mask (8 bits) and the number of the scene's resource.
static void trace(const ShaderContext& context, RayPacket& rays, F word, I m, RayHits& hits) {
    const I packed = truncate(word);
    rays.Flags = packed & 1023;
    rays.InstanceMask = (packed >> 10) & 255;
    rays.Active = bits(m);
    const auto& scene = *static_cast<const ResourceView*>(context.Resources[first(packed, m) >> 18].First);
    if (scene.Scene && rays.Active)
        scene.Scene->Trace(*scene.Scene, rays, hits);
    else
        hits.T = V(-1.0f);
}
#endif

} // namespace

/// Four words of a raw buffer, or a texel of a typed one.
static inline void fetch(const ResourceView& view, I index, I m, F o[4]) {
    constexpr int kTypeless = 39;
    if (view.Kind != ViewKind::Buffer || (view.Format != 0 && view.Format != kTypeless) || !agree(index, m)) {
        fetch(view, Place{index, V(0), V(0), V(0)}, o);
        return;
    }
    const Bytes words = at(view, first(index, m) * 16, 16);
    for (int i = 0; i < 4; ++i) o[i] = V(loadf(words + i * 4));
}
