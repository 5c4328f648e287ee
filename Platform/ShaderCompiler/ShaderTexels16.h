/*
 * Reads, filters, compares and writes texels for sixteen lanes at once, with a short path for
 * lanes that lie close together. The reads load or gather whole texels, sort their halves into one
 * vector per component and shuffle these to the lanes where needed. Most functions take a Rows
 * together with its view, because lanes or formats that don't fit are handed to the general
 * functions, which work on the view. A Rows without size fails the same tests and so ends up there
 * too.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderTexels.h"

/// Texels for sixteen lanes, which are a row of two thread groups.
namespace {

typedef std::int16_t Halves __attribute__((vector_size(64)));

/// Where the halves of a texel's components lie among 16 texels in a row, two components at a time.
constexpr Halves kPairs = {0, 4, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48, 52, 56, 60,
                           1, 5, 9, 13, 17, 21, 25, 29, 33, 37, 41, 45, 49, 53, 57, 61};

// Indices count through both vectors: 0 to 31 picks from a, 32 to 63 from b.
OP Halves pickhalves(Halves a, Halves b, Halves which) {
    return __builtin_ia32_vpermt2varhi512_mask(which, a, b, -1);
}
OP Halves loadhalves(const char* from) {
    Halves result;
    __builtin_memcpy(&result, from, sizeof result);
    return result;
}
OP Half half(Halves x, int i) {
    return i ? __builtin_shufflevector(x, x, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31)
             : __builtin_shufflevector(x, x, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}
OP Halves join(Half a, Half b) {
    return __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21,
                                   22, 23, 24, 25, 26, 27, 28, 29, 30, 31);
}

/// Sorts sixteen texels of four halves into their components.
OP void sort(Halves first, Halves second, F o[4]) {
    // Adding 2 to kPairs turns reds and greens into blues and alphas: entry 1 is 4, the red of
    // texel 1, and becomes 6, its blue.
    const Halves redGreen = pickhalves(first, second, kPairs), blueAlpha = pickhalves(first, second, kPairs + 2);
    for (int i = 0; i < 2; ++i) {
        o[i] = fromhalf(half(redGreen, i));
        o[2 + i] = fromhalf(half(blueAlpha, i));
    }
}
/// Texels that lie anywhere.
OP void fetchfar(const Rows& rows, const ResourceView& view, I x, I y, F o[4]) {
    // ltu compares as unsigned, so negative places fail as well. One lane outside sends all
    // sixteen to the view's fetch2d, because a gather would read beyond the rows.
    if (__builtin_expect(!rows.TexelBytes || any(~(ltu(x, V(int(rows.Width))) & ltu(y, V(int(rows.Height))))), false)) {
        F far[4]; // so that the result itself stays in registers
        fetch2d(view, x, y, 0, far);
        for (int i = 0; i < 4; ++i) o[i] = far[i];
        return;
    }
    const I offset = y * rows.Pitch + x * rows.TexelBytes;
    if (rows.TexelBytes == 4) {
        spread(rows, gatheri(rows.Data, offset, V(true)), o);
        return;
    }
    typedef long long Eight __attribute__((vector_size(64)));
    // The offsets are in bytes, hence the scale of 1. One gather fills eight lanes, so each half
    // of the offsets needs its own.
    sort(Halves(__builtin_ia32_gathersiv8di(Eight{}, rows.Data, half(offset, 0), 0xFF, 1)),
         Halves(__builtin_ia32_gathersiv8di(Eight{}, rows.Data, half(offset, 1), 0xFF, 1)), o);
}
OP void fetch2d(const Rows& rows, const ResourceView& view, I x, int y, F o[4]) {
    // The threads of a row mostly want the texels of one short run.
    const I ahead = x - V(x[0]);
    // Runs leaves room for 15 more texels: at a width of 1920 it is 1905, so the last run covers
    // 1904 to 1919. The mask rejects lanes more than 15 after the first, and those before it, as
    // negative differences have high bits set.
    if (__builtin_expect(unsigned(x[0]) >= rows.Runs || unsigned(y) >= rows.Height || any(ahead & ~15), false)) {
        fetchfar(rows, view, x, V(y), o);
        return;
    }
    const char* const from = texel(rows, x[0], y);
    if (rows.TexelBytes == 4) {
        I words;
        __builtin_memcpy(&words, from, sizeof words);
        spread(rows, __builtin_shuffle(words, ahead), o);
        return;
    }
    sort(loadhalves(from), loadhalves(from + 64), o);
    // Larger pictures read the texels of smaller ones several times.
    if (any(ahead ^ kLane))
        for (int i = 0; i < 4; ++i) o[i] = __builtin_shuffle(o[i], ahead);
}

/// How much of the four texels around each place passes a comparison. Nearly all that is compared are shadow maps.
OP F comparetop(const ResourceView& view, const SamplerState& sampler, F u, F v, F reference) {
    const Rows rows = rowsof(view);
    // The code below has this comparison, linear blending and clamping built in, so other settings
    // must go to compare. It also needs two texels each way.
    const bool isPlain = (rows.Format == kDepth || rows.Format == kFloat) && rows.Width > 1 && rows.Height > 1 &&
                         view.LevelCount == 1 && sampler.Magnify == Filter::Linear && sampler.U == Address::Clamp &&
                         sampler.V == Address::Clamp && sampler.Compare == Comparison::GreaterEqual;
    if (__builtin_expect(!isPlain, false)) {
        Query query;
        query.Coordinates[0] = u;
        query.Coordinates[1] = v;
        query.Reference = reference;
        query.Level = F{};
        query.Choice = LevelChoice::Level;
        return compare(view, sampler, query);
    }
    const float width = float(int(rows.Width)), height = float(int(rows.Height));
    const F x = maxn(minn(u * width - 0.5f, V(width - 1)), F{}), y = maxn(minn(v * height - 0.5f, V(height - 1)), F{});
    // The cap keeps the right and lower neighbours inside. At width 4 and u = 1, x is 3, left
    // becomes 2 and right 1, which puts the whole weight on the last texel.
    const I left = mini(truncate(x), V(int(rows.Width) - 2)), upper = mini(truncate(y), V(int(rows.Height) - 2));
    const I offset = upper * rows.Pitch + left * 4;
    const F right = x - itof(left), down = y - itof(upper);
    const auto row = [&](const char* from) {
        typedef long long Eight __attribute__((vector_size(64)));
        // One eight-byte load brings a texel and its right neighbour. The shuffles below part the
        // even words, the left texels, from the odd ones.
        const I a = I(__builtin_ia32_gathersiv8di(Eight{}, from, half(offset, 0), 0xFF, 1));
        const I b = I(__builtin_ia32_gathersiv8di(Eight{}, from, half(offset, 1), 0xFF, 1));
        const F first = F(__builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30));
        const F second = F(__builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 25, 27, 29, 31));
        // Outcomes are blended, not depths: if the left texel passes and the right one fails,
        // right = 0.25 gives 0.75.
        return lerp(btof(reference >= first), btof(reference >= second), right);
    };
    return lerp(row(rows.Data), row(rows.Data + rows.Pitch), down);
}

typedef long long Two __attribute__((vector_size(16)));
typedef long long Four __attribute__((vector_size(32)));

/// Texels of four halves: four from a place on, and four from another.
OP Halves loadfours(const char* first, const char* second) {
    // Each copy is 32 bytes, so the caller must have checked that three more texels follow both
    // places in their rows.
    Four a, b;
    __builtin_memcpy(&a, first, sizeof a);
    __builtin_memcpy(&b, second, sizeof b);
    return Halves(__builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7));
}
/// The same for texels of one word.
OP Four loadwords(const char* first, const char* second) {
    Two a, b;
    __builtin_memcpy(&a, first, sizeof a);
    __builtin_memcpy(&b, second, sizeof b);
    return __builtin_shufflevector(a, b, 0, 1, 2, 3);
}
OP void fetch2d(const Rows& rows, const ResourceView& view, I x, I y, F o[4]) {
    // Of pixels, four lie side by side each time.
    const I lead = kLane & ~3, steps = x - __builtin_shuffle(x, lead);
    // Testing lanes 0, 4, 8 and 12 is enough: Starts keeps three texels free behind them, and the
    // next test holds the other lanes to steps of 0 to 3 in the same row.
    const I outside = ~(ltu(x, V(int(rows.Starts))) & ltu(y, V(int(rows.Height)))) & ((kLane & 3) == 0);
    if (__builtin_expect(any(outside | (steps & ~3) | (y ^ __builtin_shuffle(y, lead))), false)) {
        fetchfar(rows, view, x, y, o);
        return;
    }
    const char* const from[] = {texel(rows, x[0], y[0]), texel(rows, x[4], y[4]), texel(rows, x[8], y[8]),
                                texel(rows, x[12], y[12])};
    if (rows.TexelBytes == 4) {
        const Four upper = loadwords(from[0], from[1]), lower = loadwords(from[2], from[3]);
        const I words = I(__builtin_shufflevector(upper, lower, 0, 1, 2, 3, 4, 5, 6, 7));
        // Lane 6 with a step of 1 reads word 4 + 1 = 5 of the sixteen loaded.
        spread(rows, __builtin_shuffle(words, lead + steps), o);
        return;
    }
    sort(loadfours(from[0], from[1]), loadfours(from[2], from[3]), o);
    if (any(steps ^ (kLane & 3)))
        for (int i = 0; i < 4; ++i) o[i] = __builtin_shuffle(o[i], lead + steps);
}

/// A row of texels, four halves each, filtered between neighbours that lie `ahead` of its first one. 32 are read.
OP void filterrow(const char* row, I ahead, F right, F o[4]) {
    const Halves texels[] = {loadhalves(row), loadhalves(row + 64), loadhalves(row + 128), loadhalves(row + 192)};
    const Half first = __builtin_convertvector(ahead, Half);
    // Left neighbours come first, then the right ones. The permutation uses five bits of an index,
    // so ahead must stay below 31, or ahead + 1 would wrap round to texel 0.
    const Halves places = join(first, first + 1);
    for (int i = 0; i < 2; ++i) {
        const Halves left = pickhalves(texels[0], texels[1], kPairs + std::int16_t(i * 2)),
                     rest = pickhalves(texels[2], texels[3], kPairs + std::int16_t(i * 2));
        for (int j = 0; j < 2; ++j) {
            const Halves all = join(half(left, j), half(rest, j));
            const Halves both = __builtin_ia32_permvarhi512_mask(all, places, Halves{}, -1);
            o[i * 2 + j] = lerp(fromhalf(half(both, 0)), fromhalf(half(both, 1)), right);
        }
    }
}
/// Samples for the threads of a row, which want places close to each other in one row or two. False when they don't.
static bool samplerow(const Rows& rows, F x, F y, I left, I upper, F o[4]) {
    // Starting four texels early lets lanes lie a little left of lane 0. With left[0] = 100 the
    // run is 96 to 127, and left may be 96 to 126, as its neighbour must be loaded too.
    const int begin = maxi(left[0] - 4, 0), top = upper[0];
    const I ahead = left - V(begin), lower = upper - V(top);
    // The unsigned compares also refuse lanes before begin or above top. A third row must exist
    // even if no lane turns out to need it.
    if (unsigned(begin) + 32 > rows.Width || any(~ltu(ahead, V(31)) | ~ltu(lower, V(2))) ||
        unsigned(top) + 2 >= rows.Height)
        return false;
    const char* const from = texel(rows, begin, top);
    const F right = x - itof(left), down = y - itof(upper);
    F above[4], below[4];
    filterrow(from, ahead, right, above);
    filterrow(from + rows.Pitch, ahead, right, below);
    if (any(lower)) {
        F last[4];
        filterrow(from + 2l * rows.Pitch, ahead, right, last);
        for (int i = 0; i < 4; ++i) {
            // Lanes one row further down blend the second and third rows. above must take the
            // second row before below is overwritten with the third.
            above[i] = sel(lower != 0, below[i], above[i]);
            below[i] = sel(lower != 0, last[i], below[i]);
        }
    }
    for (int i = 0; i < 4; ++i) o[i] = lerp(above[i], below[i], down);
    return true;
}

/// A filtered sample of a texture's first level.
OP void sampletop(const Rows& rows, const ResourceView& view, const SamplerState& sampler, F u, F v, F o[4]) {
    // As the texture unit does it. Mostly the texels of four neighbours lie in one short run of each row.
    const float width = float(int(rows.Width)), height = float(int(rows.Height));
    const F x = minn(maxn(u * width - 0.5f, F{}), V(width - 1)), y = minn(maxn(v * height - 0.5f, F{}), V(height - 1));
    const I left = mini(truncate(x), V(int(rows.Width) - 2)), upper = mini(truncate(y), V(int(rows.Height) - 2));
    const I lead = kLane & ~3, steps = left - __builtin_shuffle(left, lead);
    // Width needs no test here: Starts is 0 below four texels, and samplerow asks for 32. Both
    // short paths read the first level, so a MinLod above 0 rules them out.
    const bool isPlain = rows.TexelBytes == 8 && rows.Height > 1 && sampler.Minify == Filter::Linear &&
                         sampler.Magnify == Filter::Linear && sampler.U == Address::Clamp &&
                         sampler.V == Address::Clamp && sampler.MinLod <= 0 && view.MinLod <= 0;
    const I outside = ~ltu(left, V(int(rows.Starts))) & ((kLane & 3) == 0);
    // Steps may be 0 to 2 here, not 3, because the right neighbour has to be among the four texels
    // loaded.
    if (__builtin_expect(!isPlain || any(outside | ltu(V(2), steps) | (upper ^ __builtin_shuffle(upper, lead))),
                         false)) {
        F far[4];
        if (!isPlain || !samplerow(rows, x, y, left, upper, far)) samplelevel2d(view, sampler, u, v, F{}, far);
        for (int i = 0; i < 4; ++i) o[i] = far[i];
        return;
    }
    const char* const from[] = {texel(rows, left[0], upper[0]), texel(rows, left[4], upper[4]),
                                texel(rows, left[8], upper[8]), texel(rows, left[12], upper[12])};
    F above[4], below[4];
    sort(loadfours(from[0], from[1]), loadfours(from[2], from[3]), above);
    sort(loadfours(from[0] + rows.Pitch, from[1] + rows.Pitch), loadfours(from[2] + rows.Pitch, from[3] + rows.Pitch),
         below);
    // Lane 5 with a step of 2 blends texels 6 and 7; a step of 3 would reach texel 8, which
    // belongs to the next four.
    const I first = lead + steps;
    const F right = x - itof(left), down = y - itof(upper);
    for (int i = 0; i < 4; ++i) {
        const F a = lerp(__builtin_shuffle(above[i], first), __builtin_shuffle(above[i], first + 1), right);
        const F b = lerp(__builtin_shuffle(below[i], first), __builtin_shuffle(below[i], first + 1), right);
        o[i] = lerp(a, b, down);
    }
}

typedef std::int16_t Half8 __attribute__((vector_size(16)));

/// A filtered sample of a volume. Its texels are mostly larger than pixels, as a room's light is: all lanes then lie
/// between the same eight.
static void samplevolume(const ResourceView& view, const SamplerState& sampler, F x, F y, F z, F o[4]) {
    const auto clamps = [&](Address mode) { return mode == Address::Clamp; };
    const TextureLevel& top = view.Levels[0];
    const bool isPlain = view.Kind == ViewKind::Texture3D && view.Format == kFourHalves && view.LevelCount == 1 &&
                         isinorder(view) && top.Width > 1 && top.Height > 1 && top.Depth > 1 &&
                         sampler.Minify == Filter::Linear && sampler.Magnify == Filter::Linear && clamps(sampler.U) &&
                         clamps(sampler.V) && clamps(sampler.W);
    // The query takes x, y and z now because they are replaced by fractions further down, and the
    // fallback needs the original coordinates.
    Query query;
    query.Coordinates[0] = x, query.Coordinates[1] = y, query.Coordinates[2] = z;
    query.Choice = LevelChoice::Level;
    I corner = {};
    const auto find = [&](F place, std::uint32_t size, std::uint64_t pitch) {
        // With size 8 and place 0.5, in is 3.5 and first 3; a pitch of 8 then adds 24 bytes to
        // corner, and 0.5 is returned as the weight.
        const F in = minn(maxn(place * float(int(size)) - 0.5f, F{}), V(float(int(size - 1))));
        const I first = mini(truncate(in), V(int(size - 2)));
        corner += first * int(pitch);
        return in - itof(first);
    };
    if (isPlain)
        x = find(x, top.Width, 8), y = find(y, top.Height, top.RowPitch), z = find(z, top.Depth, top.SlicePitch);
    // corner is the byte offset of the first of the eight texels, so equal corners mean that the
    // lanes share all eight.
    if (__builtin_expect(!isPlain || any(corner ^ V(corner[0])), false)) {
        sample(view, sampler, query, o);
        return;
    }
    // Two neighbours along x at a time, each with its four components.
    const auto load = [&](std::uint64_t offset) {
        // Numbers 0 to 3 are the components of the left texel, 4 to 7 those of the right one.
        Half8 texels;
        __builtin_memcpy(&texels, reinterpret_cast<Bytes>(top.Data) + corner[0] + offset, sizeof texels);
        return __builtin_ia32_vcvtph2ps256(texels);
    };
    const Float8 first = load(0), below = load(top.RowPitch), behind = load(top.SlicePitch),
                 last = load(top.RowPitch + top.SlicePitch);
    // What the light gains along y, along z and along both.
    const Float8 gains[] = {first, below - first, behind - first, last - below - behind + first};
    // With y and z both 1 the four terms in at add up to last, and with both 0 to first, so the
    // sum blends the four rows without further lerps.
    const F yz = y * z;
    for (int i = 0; i < 4; ++i) {
        const auto at = [&](int side) {
            const int k = i + side * 4;
            return gains[0][k] + y * gains[1][k] + z * gains[2][k] + yz * gains[3][k];
        };
        o[i] = lerp(at(0), at(1), x);
    }
}

/// Writes texels of a texture's first level.
OP void store2d(const Rows& rows, const ResourceView& view, I x, I y, const F o[4], std::uint32_t lanes) {
    const bool isQuick = rows.Format == kFourHalves || rows.Format == kTwoHalves || rows.Format == kFloat;
    // The run is written whole, so all lanes must be active, in one row and at x[0] plus their
    // number; otherwise texels that no lane asked for would be overwritten.
    if (__builtin_expect(!isQuick || lanes != 0xFFFF || unsigned(x[0]) >= rows.Runs || unsigned(y[0]) >= rows.Height ||
                             any((y ^ V(y[0])) | ((x - V(x[0])) ^ kLane)),
                         false)) {
        store(view, Place{x, y, V(0), V(0)}, o, lanes);
        return;
    }
    if (rows.Format == kFloat) {
        __builtin_memcpy(texel(rows, x[0], y[0]), &o[0], sizeof o[0]);
        return;
    }
    const Halves redGreen = join(tohalf(o[0]), tohalf(o[1]));
    if (rows.Format == kTwoHalves) {
        const Halves texels =
            __builtin_shufflevector(redGreen, redGreen, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23, 8, 24,
                                    9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
        __builtin_memcpy(texel(rows, x[0], y[0]), &texels, sizeof texels);
        return;
    }
    const Halves blueAlpha = join(tohalf(o[2]), tohalf(o[3]));
    // Indices below 32 pick red and green, the others blue and alpha: 0, 16, 32 and 48 make up
    // texel 0. Adding 8 gives texels 8 to 15.
    constexpr Halves kTexels = {0, 16, 32, 48, 1, 17, 33, 49, 2, 18, 34, 50, 3, 19, 35, 51,
                                4, 20, 36, 52, 5, 21, 37, 53, 6, 22, 38, 54, 7, 23, 39, 55};
    const Halves first = pickhalves(redGreen, blueAlpha, kTexels),
                 second = pickhalves(redGreen, blueAlpha, kTexels + 8);
    char* const to = texel(rows, x[0], y[0]);
    __builtin_memcpy(to, &first, sizeof first);
    __builtin_memcpy(to + 64, &second, sizeof second);
}

} // namespace
