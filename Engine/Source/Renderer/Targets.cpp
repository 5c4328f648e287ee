/*
 * Describes each texture that passes share in one table built at compile time: its debug name,
 * format, binding rights, what its size follows and whether it outlives the frame. GetTargetInfo
 * reads the table by the enumerator's number, with no search, so a row's position matters as much
 * as its content. The check below the table stops the build when positions and enumerators
 * disagree. Nothing here changes at run time.
 */
#include "Renderer/Targets.h"

namespace Engine {

namespace {

// Four half floats, 8 bytes a texel, so light brighter than 1 and negative values survive.
constexpr DXGI_FORMAT kColor = DXGI_FORMAT_R16G16B16A16_FLOAT;
// Two half floats, 4 bytes a texel, for passes that need just two channels.
constexpr DXGI_FORMAT kPair = DXGI_FORMAT_R16G16_FLOAT;
// Stores 0 to 1 in steps of 1/255; anything outside that range is clamped on writing.
constexpr DXGI_FORMAT kBytes = DXGI_FORMAT_R8G8B8A8_UNORM;
using Size = TargetSize;

// The meaning of the first number after the flags depends on the size kind. With Output it counts
// halvings, so Bloom 3 of a 1920 x 1080 picture is 240 x 135; with Fixed it is the width, and the
// height follows. Irradiance spells out two zeros just to reach the last flag, which gives it
// unordered access beside its render target flag. Rows with false in the fourth column get
// unordered access alone.
constexpr std::array<TargetInfo, kTargetCount> kTable = {{
    {Target::Albedo, "G-Buffer Albedo", kBytes, true, Size::Render, false},
    {Target::Irradiance, "G-Buffer Irradiance", kColor, true, Size::Render, false, 0, 0, true},
    {Target::Specular, "G-Buffer Specular", kColor, true, Size::Render, false},
    {Target::Reflection, "G-Buffer Reflection", kColor, true, Size::Render, false},
    {Target::NormalDepth0, "G-Buffer NormalDepth 0", kColor, true, Size::Render, true},
    {Target::NormalDepth1, "G-Buffer NormalDepth 1", kColor, true, Size::Render, true},
    {Target::Motion, "G-Buffer Motion", kColor, true, Size::Render, false},
    {Target::DenoiserAccumulated0, "Denoiser Accumulated 0", kColor, false, Size::Render, true},
    {Target::DenoiserAccumulated1, "Denoiser Accumulated 1", kColor, false, Size::Render, true},
    {Target::DenoiserMoments0, "Denoiser Moments 0", kPair, false, Size::Render, true},
    {Target::DenoiserMoments1, "Denoiser Moments 1", kPair, false, Size::Render, true},
    {Target::DenoiserFiltered0, "Denoiser Filtered 0", kColor, false, Size::Render, false},
    {Target::DenoiserFiltered1, "Denoiser Filtered 1", kColor, false, Size::Render, false},
    {Target::ReflectionAccumulated0, "Reflection Accumulated 0", kColor, false, Size::Render, true},
    {Target::ReflectionAccumulated1, "Reflection Accumulated 1", kColor, false, Size::Render, true},
    {Target::ReflectionMoments0, "Reflection Moments 0", kPair, false, Size::Render, true},
    {Target::ReflectionMoments1, "Reflection Moments 1", kPair, false, Size::Render, true},
    {Target::ReflectionFiltered0, "Reflection Filtered 0", kColor, false, Size::Render, false},
    {Target::ReflectionFiltered1, "Reflection Filtered 1", kColor, false, Size::Render, false},
    {Target::GlossyTiles, "Denoiser Glossy Tiles", DXGI_FORMAT_R8_UINT, false, Size::RenderTiles, false},
    {Target::SsaoRaw, "SSAO Raw", kPair, false, Size::Ssao, false},
    {Target::Ssao, "SSAO", kPair, false, Size::Ssao, true},
    {Target::SsrRaw, "SSR Raw", kColor, false, Size::Ssr, false},
    {Target::SsrHistory0, "SSR History 0", kColor, false, Size::Ssr, true},
    {Target::SsrHistory1, "SSR History 1", kColor, false, Size::Ssr, true},
    {Target::SsrColor, "SSR Color", kColor, false, Size::Ssr, true},
    {Target::SsrResult, "SSR Result", kColor, false, Size::SsrResult, false},
    {Target::Particles, "Particles", kColor, true, Size::Render, false},
    {Target::SceneColor, "Scene Color", kColor, true, Size::Render, false},
    {Target::TaaHistory0, "TAA History 0", kColor, false, Size::Output, true},
    {Target::TaaHistory1, "TAA History 1", kColor, false, Size::Output, true},
    {Target::PostA, "Post A", kColor, false, Size::Output, false},
    {Target::PostB, "Post B", kColor, false, Size::Output, false},
    {Target::Lens, "Lens", kColor, false, Size::Output, false},
    {Target::UiOverlay, "UI Overlay", kBytes, true, Size::UiOverlay, false},
    {Target::Bloom1, "Bloom 1", kColor, false, Size::Output, false, 1},
    {Target::Bloom2, "Bloom 2", kColor, false, Size::Output, false, 2},
    {Target::Bloom3, "Bloom 3", kColor, false, Size::Output, false, 3},
    {Target::Bloom4, "Bloom 4", kColor, false, Size::Output, false, 4},
    {Target::Bloom5, "Bloom 5", kColor, false, Size::Output, false, 5},
    {Target::Bloom6, "Bloom 6", kColor, false, Size::Output, false, 6},
    {Target::BloomUp1, "Bloom Up 1", kColor, false, Size::Output, false, 1},
    {Target::BloomUp2, "Bloom Up 2", kColor, false, Size::Output, false, 2},
    {Target::BloomUp3, "Bloom Up 3", kColor, false, Size::Output, false, 3},
    {Target::BloomUp4, "Bloom Up 4", kColor, false, Size::Output, false, 4},
    {Target::BloomUp5, "Bloom Up 5", kColor, false, Size::Output, false, 5},
    {Target::Exposure, "Exposure", DXGI_FORMAT_R32G32B32A32_FLOAT, false, Size::Fixed, true, 1, 1},
    {Target::LuminanceHistogram, "Luminance Histogram", DXGI_FORMAT_R32_UINT, false, Size::Fixed, true, 64, 1},
    {Target::ColorGradingLut, "Color Grading LUT", kColor, false, Size::Fixed, false, 1024, 32},
}};

// A row left out at the end still compiles, because the array fills it with zeros. Its Id then
// reads as Albedo, number 0, which differs from its position, so the comparison finds it too.
constexpr bool RowsFollowTargets() {
    for (std::uint32_t i = 0; i < kTargetCount; ++i)
        if (kTable[i].Id != static_cast<Target>(i)) return false;
    return true;
}
// Two swapped rows would otherwise build and give passes each other's format and size.
static_assert(RowsFollowTargets(), "a row for each target, in the order of the enumeration");

} // namespace

// The target must come before None: None equals the row count, so its index lies one past the end,
// and neither this access nor operator+ checks the range. The reference points into static storage
// and stays valid for the whole run.
const TargetInfo& GetTargetInfo(Target target) {
    return kTable[static_cast<std::uint32_t>(target)];
}

} // namespace Engine
