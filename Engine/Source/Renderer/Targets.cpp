#include "Renderer/Targets.h"

namespace Engine {

namespace {

constexpr DXGI_FORMAT kColor = DXGI_FORMAT_R16G16B16A16_FLOAT;
constexpr DXGI_FORMAT kPair = DXGI_FORMAT_R16G16_FLOAT;
constexpr DXGI_FORMAT kBytes = DXGI_FORMAT_R8G8B8A8_UNORM;
using Size = TargetSize;

} // namespace

const std::array<TargetInfo, kTargetCount> kTargetInfos = {{
    {"G-Buffer Albedo", kBytes, true, Size::Render, false},
    {"G-Buffer Irradiance", kColor, true, Size::Render, false, 0, 0, true},
    {"G-Buffer Specular", kColor, true, Size::Render, false},
    {"G-Buffer Reflection", kColor, true, Size::Render, false},
    {"G-Buffer NormalDepth 0", kColor, true, Size::Render, true},
    {"G-Buffer NormalDepth 1", kColor, true, Size::Render, true},
    {"G-Buffer Motion", kColor, true, Size::Render, false},
    {"Denoiser Accumulated 0", kColor, false, Size::Render, true},
    {"Denoiser Accumulated 1", kColor, false, Size::Render, true},
    {"Denoiser Moments 0", kPair, false, Size::Render, true},
    {"Denoiser Moments 1", kPair, false, Size::Render, true},
    {"Denoiser Filtered 0", kColor, false, Size::Render, false},
    {"Denoiser Filtered 1", kColor, false, Size::Render, false},
    {"Reflection Accumulated 0", kColor, false, Size::Render, true},
    {"Reflection Accumulated 1", kColor, false, Size::Render, true},
    {"Reflection Moments 0", kPair, false, Size::Render, true},
    {"Reflection Moments 1", kPair, false, Size::Render, true},
    {"Reflection Filtered 0", kColor, false, Size::Render, false},
    {"Reflection Filtered 1", kColor, false, Size::Render, false},
    {"Denoiser Glossy Tiles", DXGI_FORMAT_R8_UINT, false, Size::RenderTiles, false},
    {"SSAO Raw", kPair, false, Size::Ssao, false},
    {"SSAO", kPair, false, Size::Ssao, true},
    {"SSR Raw", kColor, false, Size::Ssr, false},
    {"SSR History 0", kColor, false, Size::Ssr, true},
    {"SSR History 1", kColor, false, Size::Ssr, true},
    {"SSR Color", kColor, false, Size::Ssr, true},
    {"SSR Result", kColor, false, Size::SsrResult, false},
    {"Particles", kColor, true, Size::Render, false},
    {"Scene Color", kColor, true, Size::Render, false},
    {"TAA History 0", kColor, false, Size::Output, true},
    {"TAA History 1", kColor, false, Size::Output, true},
    {"Post A", kColor, false, Size::Output, false},
    {"Post B", kColor, false, Size::DepthOfField, false},
    {"Lens", kColor, false, Size::Output, false},
    {"UI Overlay", kBytes, true, Size::UiOverlay, false},
    {"Bloom 1", kColor, false, Size::Output, false, 1},
    {"Bloom 2", kColor, false, Size::Output, false, 2},
    {"Bloom 3", kColor, false, Size::Output, false, 3},
    {"Bloom 4", kColor, false, Size::Output, false, 4},
    {"Bloom 5", kColor, false, Size::Output, false, 5},
    {"Bloom 6", kColor, false, Size::Output, false, 6},
    {"Bloom Up 1", kColor, false, Size::Output, false, 1},
    {"Bloom Up 2", kColor, false, Size::Output, false, 2},
    {"Bloom Up 3", kColor, false, Size::Output, false, 3},
    {"Bloom Up 4", kColor, false, Size::Output, false, 4},
    {"Bloom Up 5", kColor, false, Size::Output, false, 5},
    {"Exposure", DXGI_FORMAT_R32G32B32A32_FLOAT, false, Size::Fixed, true, 1, 1},
    {"Luminance Histogram", DXGI_FORMAT_R32_UINT, false, Size::Fixed, true, 64, 1},
    {"Color Grading LUT", kColor, false, Size::Fixed, false, 1024, 32},
}};

} // namespace Engine
