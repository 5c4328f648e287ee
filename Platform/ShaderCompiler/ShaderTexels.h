#pragma once

#include "Platform/ShaderCompiler/ShaderCalls.h"

/// The part of ShaderRuntime.h that reads and writes the texels of the screen. Its passes read dozens of them a pixel,
/// nearly all of half-floats, and neighbouring lanes want neighbouring ones. Those take no call.
namespace {

/// The first level of a texture of half-floats, four or two a texel, of single floats or of four bytes. Other textures
/// have no size here.
struct Rows {
    char* Data;
    int Pitch;
    int TexelBytes;
    unsigned Starts; ///< how many places of a row have three more behind them
    unsigned Runs;   ///< how many have one more for every lane, where whole runs are read
    unsigned Height;
    unsigned Width;
    int Format;
};
constexpr int kFourHalves = 10, kFourBytes = 28, kTwoHalves = 34, kDepth = 40, kFloat = 41;

/// Whether a view leaves red, green, blue and alpha where they are.
OP bool isinorder(const ResourceView& v) {
    return __builtin_bit_cast(std::uint32_t, v.Swizzle) == 0x03020100;
}

OP Rows rowsof(const ResourceView& v) {
    if (v.Kind != ViewKind::Texture2D || v.FirstSlice || !v.LevelCount || !isinorder(v)) return {};
    const int format = v.Format;
    const bool isWide = format == kFourHalves;
    if (!isWide && format != kFourBytes && format != kTwoHalves && format != kDepth && format != kFloat) return {};
    const TextureLevel& top = v.Levels[0];
    const unsigned starts = top.Width > 3 ? top.Width - 3 : 0,
                   runs = top.Width >= kWidth && (isWide || kWidth == 16) ? top.Width - (kWidth - 1) : 0;
    return {reinterpret_cast<char*>(top.Data),
            int(top.RowPitch),
            isWide ? 8 : 4,
            starts,
            runs,
            top.Height,
            top.Width,
            format};
}
OP bool holds(const Rows& rows, int x, int y) {
    return unsigned(x) < rows.Starts && unsigned(y) < rows.Height;
}
OP char* texel(const Rows& rows, int x, int y) {
    return rows.Data + long(y) * rows.Pitch + long(x) * rows.TexelBytes;
}

/// Gives texels of one word their components.
OP void spread(const Rows& rows, I words, F o[4]) {
    o[2] = F{};
    o[3] = V(1.0f);
    if (rows.Format == kFourBytes) {
        for (int i = 0; i < 4; ++i) o[i] = itof(shr(words, V(i * 8)) & 255) * (1 / 255.0f);
    } else if (rows.Format == kTwoHalves) {
        o[0] = halftof(words);
        o[1] = halftof(shr(words, V(16)));
    } else {
        o[0] = F(words);
        o[1] = F{};
    }
}

/// Reads the same texel for all lanes.
OP void fetchone(const ResourceView& view, int x, int y, F o[4]) {
    constexpr int kFourFloats = 2;
    if (view.Format == kFourFloats && view.Kind == ViewKind::Texture2D && !view.FirstSlice && view.LevelCount &&
        unsigned(x) < view.Levels[0].Width && unsigned(y) < view.Levels[0].Height) {
        const TextureLevel& top = view.Levels[0];
        const Bytes texel = reinterpret_cast<Bytes>(top.Data) + long(y) * top.RowPitch + long(x) * 16;
        for (int i = 0; i < 4; ++i) o[i] = V(reinterpret_cast<const float*>(texel)[i]);
        return;
    }
    fetch2d(view, V(x), V(y), 0, o);
}

} // namespace

#if SHADER_LANES == 16
#include "Platform/ShaderCompiler/ShaderMips16.h"
#include "Platform/ShaderCompiler/ShaderTexels16.h"
#else
#include "Platform/ShaderCompiler/ShaderTexels8.h"
#endif
