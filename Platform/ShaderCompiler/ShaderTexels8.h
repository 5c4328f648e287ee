/*
 * Reads and writes texels for eight lanes, mostly as two fours that each lie side by side in a
 * row. The reads test whether the lanes fit, load the texels in one or two pieces and let sort or
 * spread turn them into components; otherwise fetchfar takes over. store2d goes the other way and
 * passes writes that don't fit to the services, along with the mask of lanes.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderTexels.h"

/// Texels for eight lanes: a row of a thread group, or a block of 4 x 2 pixels.
namespace {

/// How far lanes lie behind the first of their four.
OP I behind(I x) {
    // Places 10, 11, 12, 13, 20, 20, 21, 21 give 0, 1, 2, 3, 0, 0, 1, 1.
    return x - __builtin_shuffle(x, I{0, 0, 0, 0, 4, 4, 4, 4});
}
OP bool areneighbours(I steps) {
    return !any(steps ^ I{0, 1, 2, 3, 0, 1, 2, 3});
}

typedef std::int16_t Halves __attribute__((vector_size(32)));
typedef long long Pair __attribute__((vector_size(16)));
typedef std::int32_t Four __attribute__((vector_size(16)));
typedef char Bytes16 __attribute__((vector_size(16)));

/// Sorts eight texels into their components.
OP void sort(Q upper, Q lower, F o[4]) {
    const auto low = [](Q a, Q b) {
        return Q(
            __builtin_shufflevector(Halves(a), Halves(b), 0, 16, 1, 17, 2, 18, 3, 19, 8, 24, 9, 25, 10, 26, 11, 27));
    };
    const auto high = [](Q a, Q b) {
        return Q(
            __builtin_shufflevector(Halves(a), Halves(b), 4, 20, 5, 21, 6, 22, 7, 23, 12, 28, 13, 29, 14, 30, 15, 31));
    };
    // The shuffles work within 128 bits, so even gets texels 0, 4, 2, 6 and odd 1, 5, 3, 7. The
    // second round leaves pairs of reds and greens mixed, and order brings all reds before the
    // greens.
    const Q even = low(upper, lower), odd = high(upper, lower);
    const I order = {0, 4, 1, 5, 2, 6, 3, 7};
    const Q redGreen = Q(__builtin_shuffle(I(low(even, odd)), order));
    const Q blueAlpha = Q(__builtin_shuffle(I(high(even, odd)), order));
    o[0] = fromhalf(Half(__builtin_shufflevector(redGreen, redGreen, 0, 1)));
    o[1] = fromhalf(Half(__builtin_shufflevector(redGreen, redGreen, 2, 3)));
    o[2] = fromhalf(Half(__builtin_shufflevector(blueAlpha, blueAlpha, 0, 1)));
    o[3] = fromhalf(Half(__builtin_shufflevector(blueAlpha, blueAlpha, 2, 3)));
}

/// Reads four texels from each of two places on, in the order that the lanes' steps say.
OP void fetchfours(const Rows& rows, const char* upper, const char* lower, I steps, F o[4]) {
    if (rows.TexelBytes == 4) {
        const I texels = I(__builtin_shufflevector(Pair(__builtin_ia32_loaddqu(upper)),
                                                   Pair(__builtin_ia32_loaddqu(lower)), 0, 1, 2, 3));
        const I words = __builtin_shuffle(texels, steps + I{0, 0, 0, 0, 4, 4, 4, 4});
        spread(rows, words, o);
        return;
    }
    Q above = Q(__builtin_ia32_loaddqu256(upper)), below = Q(__builtin_ia32_loaddqu256(lower));
    if (!areneighbours(steps)) {
        // Larger pictures read the texels of smaller ones several times.
        const I half = {0, 1, 0, 1, 0, 1, 0, 1}, words = steps * 2;
        // An eight-byte texel moves as two words: steps 0, 0, 1, 1 become words 0, 1, 0, 1, 2, 3,
        // 2, 3.
        above = Q(__builtin_shuffle(I(above), __builtin_shuffle(words, I{0, 0, 1, 1, 2, 2, 3, 3}) + half));
        below = Q(__builtin_shuffle(I(below), __builtin_shuffle(words, I{4, 4, 5, 5, 6, 6, 7, 7}) + half));
    }
    sort(above, below, o);
}

OP void fetchfar(const Rows& rows, const ResourceView& view, I x, I y, F o[4]) {
    // Four-byte texels are gathered if no lane is outside. Eight-byte ones go through the view, as
    // does a Rows without size.
    if (rows.TexelBytes == 4 && !any(~(ltu(x, V(int(rows.Width))) & ltu(y, V(int(rows.Height)))))) {
        spread(rows, gatheri(rows.Data, y * rows.Pitch + x * 4, V(true)), o);
        return;
    }
    F far[4]; // so that the result itself stays in registers
    fetch2d(view, x, y, 0, far);
    for (int i = 0; i < 4; ++i) o[i] = far[i];
}
OP void fetch2d(const Rows& rows, const ResourceView& view, I x, int y, F o[4]) {
    // The threads of a group mostly want the texels of one short run.
    const I ahead = x - V(x[0]);
    // With eight lanes, Runs is above 0 just for texels of four halves, so the two loads bring
    // eight whole texels. Four-byte texels go on to the fours below.
    if (__builtin_expect(unsigned(x[0]) < rows.Runs && unsigned(y) < rows.Height && !any(ahead & ~7), true)) {
        const char* const from = texel(rows, x[0], y);
        sort(Q(__builtin_ia32_loaddqu256(from)), Q(__builtin_ia32_loaddqu256(from + 32)), o);
        if (any(ahead ^ I{0, 1, 2, 3, 4, 5, 6, 7}))
            for (int i = 0; i < 4; ++i) o[i] = __builtin_shuffle(o[i], ahead);
        return;
    }
    const I steps = behind(x);
    if (__builtin_expect(holds(rows, x[0], y) && holds(rows, x[4], y) && !any(steps & ~3), true))
        fetchfours(rows, texel(rows, x[0], y), texel(rows, x[4], y), steps, o);
    else
        fetchfar(rows, view, x, V(y), o);
}
OP void fetch2d(const Rows& rows, const ResourceView& view, I x, I y, F o[4]) {
    const I steps = behind(x);
    // Each four must keep to one row, but the two rows may differ. holds leaves three texels free
    // after lanes 0 and 4, which steps of 0 to 3 can't exceed.
    if (__builtin_expect(holds(rows, x[0], y[0]) && holds(rows, x[4], y[4]) && !any((steps & ~3) | behind(y)), true))
        fetchfours(rows, texel(rows, x[0], y[0]), texel(rows, x[4], y[4]), steps, o);
    else
        fetchfar(rows, view, x, y, o);
}

/// Writes texels of a texture's first level.
OP void store2d(const Rows& rows, const ResourceView& view, I x, I y, const F o[4], std::uint32_t lanes) {
    // Both fours are written whole, so an inactive lane, a repeated place or a gap rules this path
    // out.
    if (__builtin_expect(lanes != 0xFF || rows.TexelBytes != 8 || !holds(rows, x[0], y[0]) ||
                             !holds(rows, x[4], y[4]) || any(behind(y)) || !areneighbours(behind(x)),
                         false)) {
        services->Store(view, TexelPlace{x, y, V(0), V(0)}, o, lanes);
        return;
    }
    Half half[4];
    for (int i = 0; i < 4; ++i) half[i] = tohalf(o[i]);
    char* const targets[] = {texel(rows, x[0], y[0]), texel(rows, x[4], y[4])};
    for (int i = 0; i < 2; ++i) {
        const auto pairs = [&](Half a, Half b) {
            return Four(i ? __builtin_shufflevector(a, b, 4, 12, 5, 13, 6, 14, 7, 15)
                          : __builtin_shufflevector(a, b, 0, 8, 1, 9, 2, 10, 3, 11));
        };
        const Four redGreen = pairs(half[0], half[1]), blueAlpha = pairs(half[2], half[3]);
        // The elements are red-green and blue-alpha pairs: 0, 4, 1, 5 gives the first two texels
        // of this four, and 2, 6, 3, 7 the other two.
        __builtin_ia32_storedqu(targets[i], Bytes16(__builtin_shufflevector(redGreen, blueAlpha, 0, 4, 1, 5)));
        __builtin_ia32_storedqu(targets[i] + 16, Bytes16(__builtin_shufflevector(redGreen, blueAlpha, 2, 6, 3, 7)));
    }
}

} // namespace
