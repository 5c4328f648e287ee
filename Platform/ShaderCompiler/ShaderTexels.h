#pragma once

#include "Platform/ShaderCompiler/ShaderCalls.h"

/// The part of ShaderRuntime.h that reads and writes the texels of the screen. Its passes read dozens of them a pixel,
/// nearly all of half-floats, and neighbouring lanes want neighbouring ones. Those take no call.
namespace {

/// The first level of a texture of half-floats, four or two a texel, or of single floats. Other textures have no size
/// here.
struct Rows {
    char* Data;
    int Pitch;
    int TexelBytes;
    unsigned Starts; ///< how many places of a row have three more behind them
    unsigned Runs;   ///< how many have one more for every lane, where whole runs are read
    unsigned Height;
    unsigned Width;
    bool Singles; ///< a texel is one float
};
OP Rows rowsof(const ResourceView& v) {
    constexpr int kFourHalves = 10, kTwoHalves = 34, kDepth = 40, kFloat = 41;
    if (v.Kind != ViewKind::Texture2D || v.FirstSlice || !v.LevelCount) return {};
    const TextureLevel& top = v.Levels[0];
    char* const data = reinterpret_cast<char*>(top.Data);
    const unsigned starts = top.Width > 3 ? top.Width - 3 : 0,
                   runs = top.Width >= kWidth ? top.Width - (kWidth - 1) : 0;
    if (v.Format == kFourHalves) return {data, int(top.RowPitch), 8, starts, runs, top.Height, top.Width, false};
    const unsigned wordRuns = kWidth == 16 ? runs : 0;
    if (v.Format == kTwoHalves) return {data, int(top.RowPitch), 4, starts, wordRuns, top.Height, top.Width, false};
    if (v.Format == kDepth || v.Format == kFloat)
        return {data, int(top.RowPitch), 4, 0, wordRuns, top.Height, top.Width, true};
    return {};
}
OP bool holds(const Rows& rows, int x, int y) {
    return unsigned(x) < rows.Starts && unsigned(y) < rows.Height;
}
OP char* texel(const Rows& rows, int x, int y) {
    return rows.Data + long(y) * rows.Pitch + long(x) * rows.TexelBytes;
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
#include "Platform/ShaderCompiler/ShaderTexels16.h"
#else
#include "Platform/ShaderCompiler/ShaderTexels8.h"
#endif
