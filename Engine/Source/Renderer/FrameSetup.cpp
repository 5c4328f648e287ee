#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

/// A camera that moves farther than this in one frame has jumped.
constexpr float kCameraJump = 2;

float OrDefault(float value, float otherwise) {
    return std::isfinite(value) && value > 0 ? value : otherwise;
}

XMFLOAT3 Normalized(const XMFLOAT3& v) {
    const float length = std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z);
    return length > 0 ? XMFLOAT3{v.x / length, v.y / length, v.z / length} : XMFLOAT3{};
}

float SquaredDistance(const XMFLOAT3& a, const XMFLOAT3& b) {
    const float x = a.x - b.x, y = a.y - b.y, z = a.z - b.z;
    return x * x + y * y + z * z;
}

/// Depth 1 at the near plane and 0 at the far one, which spreads its precision evenly.
XMFLOAT4X4 ReverseDepth(XMFLOAT4X4 projection) {
    for (int row = 0; row < 4; ++row) projection(row, 2) = projection(row, 3) - projection(row, 2);
    return projection;
}

XMFLOAT4X4 Transposed(FXMMATRIX matrix) {
    XMFLOAT4X4 result;
    XMStoreFloat4x4(&result, XMMatrixTranspose(matrix));
    return result;
}

} // namespace

PackedLight RendererDetail::PackLight(const Light& light) {
    PackedLight packed;
    packed.Position = light.Position;
    packed.Range = std::max(light.Range, 0.01f);
    packed.Color = light.Color;
    packed.Intensity = light.Intensity;
    packed.Direction = Normalized(light.Direction);
    if (light.OuterCone > 0) {
        const float inner = light.InnerCone > 0 ? std::min(light.InnerCone, light.OuterCone) : 0.75f * light.OuterCone;
        packed.CosOuter = std::cos(XMConvertToRadians(light.OuterCone));
        packed.CosInner = std::cos(XMConvertToRadians(inner));
    } else {
        packed.CosOuter = -2;
        packed.CosInner = -1;
    }
    packed.Radius = std::max(light.Radius, 0.0f);
    packed.NoShadow = !light.CastsShadows;
    return packed;
}

void Renderer::Impl::SetUpView(const SceneView& view) {
    const XMFLOAT4X4& p = view.Projection;
    m_View.Near = OrDefault(p(2, 2) != 0 ? -p(3, 2) / p(2, 2) : 0, 0.1f);
    m_View.Far = OrDefault(p(2, 2) != 1 ? p(3, 2) / (1 - p(2, 2)) : 0, 1000);
    m_View.FieldOfView = OrDefault(p(1, 1) > 0 ? 2 * std::atan(1 / p(1, 1)) : 0, 1);
    m_View.DeltaTime = std::isfinite(view.DeltaTime) ? std::clamp(view.DeltaTime, 0.0f, 0.25f) : 0;
    XMStoreFloat4x4(&m_View.ViewProjection, XMLoadFloat4x4(&view.View) * XMLoadFloat4x4(&view.Projection));

    m_View.HistoryReset = view.CameraCut || !m_HasHistory ||
                          SquaredDistance(view.CameraPosition, m_PreviousCamera) > kCameraJump * kCameraJump;
    const bool uploads = !m_Meshes.Uploads.empty() || !m_Textures.Uploads.empty();
    UpdateDynamicResolution(m_CurrentFrame->Index, m_Statistics.GpuMilliseconds, m_View.HistoryReset, uploads);
    if (m_View.HistoryReset) m_PreviousRenderSize = m_RenderSize;

    m_View.Lights.clear();
    for (const Light& light : view.Lights) m_View.Lights.push_back(&light);
    if (m_View.Lights.size() > kMaxLights) {
        std::partial_sort(m_View.Lights.begin(), m_View.Lights.begin() + kMaxLights, m_View.Lights.end(),
                          [&](const Light* a, const Light* b) {
                              const float x = SquaredDistance(a->Position, view.CameraPosition);
                              const float y = SquaredDistance(b->Position, view.CameraPosition);
                              return x != y ? x < y : a < b;
                          });
        m_View.Lights.resize(kMaxLights);
    }

    const float gpuMilliseconds = m_Statistics.GpuMilliseconds;
    m_Statistics = {};
    m_Statistics.GpuMilliseconds = gpuMilliseconds;
    m_Statistics.DrawItems = static_cast<std::uint32_t>(view.Items.size());
    m_Statistics.Lights = static_cast<std::uint32_t>(view.Lights.size());
    m_Statistics.LightsUsed = static_cast<std::uint32_t>(m_View.Lights.size());
    m_Statistics.Particles = static_cast<std::uint32_t>(view.Particles.size());
    m_Statistics.RayTracedItems = m_RayTracing ? m_Statistics.DrawItems : 0;
    m_Statistics.CausticPhotons = m_CausticHits;
    m_Statistics.RenderWidth = m_RenderSize.Width;
    m_Statistics.RenderHeight = m_RenderSize.Height;
    m_Statistics.RenderPercent =
        static_cast<std::uint32_t>(std::lround(100.0 * m_RenderSize.Width / std::max(1u, m_OutputSize.Width)));
    if (m_DynamicResolution.Active) {
        const RendererDetail::DynamicResolutionController& controller = m_DynamicResolution.Controller;
        m_Statistics.DynamicResolution = true;
        m_Statistics.DynamicMinPercent = static_cast<std::uint32_t>(controller.MinimumPercent());
        m_Statistics.DynamicMaxPercent = static_cast<std::uint32_t>(controller.MaximumPercent());
        m_Statistics.GpuP90Milliseconds = controller.Percentile90();
        m_Statistics.GpuTargetMilliseconds = 0.9f * controller.Budget();
    }
    ChooseUpscaler(m_Settings.DebugView == 0);
}

void Renderer::Impl::FillFrameConstants(const SceneView& view, FrameContext& frame, FrameConstants& c) {
    const auto size = [](RenderSize s) { return XMFLOAT2{static_cast<float>(s.Width), static_cast<float>(s.Height)}; };
    const auto inverse = [](XMFLOAT2 s) { return XMFLOAT2{1 / s.x, 1 / s.y}; };
    c.RenderSize = size(m_RenderSize);
    c.InverseRenderSize = inverse(c.RenderSize);
    c.OutputSize = size(m_OutputSize);
    c.InverseOutputSize = inverse(c.OutputSize);
    c.AllocatedSize = size(m_AllocatedSize);
    c.AllocatedScale = {c.RenderSize.x / c.AllocatedSize.x, c.RenderSize.y / c.AllocatedSize.y};
    c.PreviousRenderSize = size(m_PreviousRenderSize);
    c.PreviousScale = {c.PreviousRenderSize.x / c.RenderSize.x, c.PreviousRenderSize.y / c.RenderSize.y};

    // The jitter moves the picture by parts of a pixel.
    c.Jitter = UpscalerJitter(m_FrameNumber);
    XMFLOAT4X4 projection = ReverseDepth(view.Projection);
    const XMMATRIX viewMatrix = XMLoadFloat4x4(&view.View);
    c.UnjitteredViewProjection = Transposed(viewMatrix * XMLoadFloat4x4(&projection));
    projection(2, 0) += c.Jitter.x * 2 / c.RenderSize.x;
    projection(2, 1) -= c.Jitter.y * 2 / c.RenderSize.y;
    const XMMATRIX viewProjection = viewMatrix * XMLoadFloat4x4(&projection);
    c.ViewProjection = Transposed(viewProjection);
    c.InverseViewProjection = Transposed(XMMatrixInverse(nullptr, viewProjection));

    const bool reset = m_View.HistoryReset;
    c.PreviousViewProjection = reset ? c.ViewProjection : m_PreviousViewProjection;
    c.PreviousUnjitteredViewProjection = reset ? c.UnjitteredViewProjection : m_PreviousUnjittered;
    c.PreviousJitter = reset ? c.Jitter : m_PreviousJitter;
    c.CameraPosition = view.CameraPosition;
    c.PreviousCameraPosition = reset ? view.CameraPosition : m_PreviousCamera;
    c.Time = view.Time;
    c.DeltaTime = m_View.DeltaTime;
    c.FrameNumber = m_FrameNumber;

    c.SunDirection = Normalized(view.SunDirection);
    c.SunIntensity = view.SunIntensity;
    c.SunColor = view.SunColor;
    c.SunSize = XMConvertToRadians(std::max(view.SunSizeDegrees, 0.0f));
    c.Daylight = view.Daylight;
    c.NightFactor = view.NightFactor;
    c.FogDensity = view.FogDensity;
    c.SkyZenith = view.SkyColors[0];
    c.SkyHorizon = view.SkyColors[1];
    const auto extend = [](const XMFLOAT3& v) { return XMFLOAT4{v.x, v.y, v.z, 0}; };
    c.SkyAmbient = extend(view.SkyColors[2]);
    c.GroundAmbient = extend(view.SkyColors[3]);
    c.Wetness = view.AtmosphereA;
    c.CloudCover = std::max(view.AtmosphereB, 0.0f);
    c.Snow = std::clamp(view.Snow, 0.0f, 1.0f);

    c.LightCount = static_cast<std::uint32_t>(m_View.Lights.size());
    for (std::size_t i = 0; i < m_View.Lights.size(); ++i) c.Lights[i] = PackLight(*m_View.Lights[i]);
    if (m_RayTracing) {
        const RayTracingSettings& rays = m_Settings.RayTracing;
        c.RayTracingFlags = FlagIf(rays.Shadows, kRayShadows) | FlagIf(rays.Reflections, kRayReflections) |
                            FlagIf(rays.Refraction, kRayRefraction) |
                            FlagIf(rays.Shadows && rays.SoftShadows, kRaySoftShadows) |
                            FlagIf(rays.AmbientOcclusion, kRayAmbientOcclusion) |
                            FlagIf(rays.GlobalIllumination, kRayGlobalIllumination) |
                            FlagIf(rays.Reflections && rays.GlossyReflections, kRayGlossyReflections) |
                            FlagIf(rays.Caustics && rays.Refraction, kRayCaustics);
        c.MaxBounces = rays.MaxBounces;
    }
    c.SplitScreen = m_Settings.SplitScreen > 0 ? m_Settings.SplitScreen * c.RenderSize.x : 0;
    c.DecalBuffer = frame.DecalSlot;
    c.DecalCount = UploadDecals(view, frame);
    m_Statistics.DecalsDrawn = c.DecalCount;
    FillPostConstants(c);

    // The camera's axes, whichever passes run.
    const XMFLOAT4X4& v = view.View;
    c.CameraForward = Normalized({v(0, 2), v(1, 2), v(2, 2)});
    c.CameraRight = Normalized({v(0, 0), v(1, 0), v(2, 0)});
    c.CameraUp = Normalized({v(0, 1), v(1, 1), v(2, 1)});
    c.ProbeGlobalSlot = -1;
}

void Renderer::Impl::FillPostConstants(FrameConstants& c) const {
    const RenderSettings& post = m_Settings.Post;
    const bool hdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    c.RenderScale = c.RenderSize.x / c.OutputSize.x;
    c.MipBias = post.Taa ? std::log2(c.RenderScale) : 0;
    c.BloomStrength = std::clamp(post.BloomIntensity, 0.0f, 1.0f);
    c.ExposureValue = post.AutoExposure ? post.ExposureCompensation : post.ManualExposure;
    c.ExposureLimits = {std::min(post.MinimumExposure, post.MaximumExposure),
                        std::max(post.MinimumExposure, post.MaximumExposure)};
    c.AdaptationSpeed = std::max(post.AdaptationSpeed, 0.01f);
    c.PostFlags = FlagIf(post.AutoExposure, kPostAutoExposure) | FlagIf(post.Bloom, kPostBloom) |
                  FlagIf(post.ColorGrading, kPostColorGrading) | FlagIf(post.Vignette, kPostVignette) |
                  FlagIf(post.FilmGrain, kPostFilmGrain) | FlagIf(hdr, kPostHdr) |
                  FlagIf(hdr && post.HdrOutputFlag, kPostHdrLinear) |
                  FlagIf(!m_TaaHistoryValid || m_View.HistoryReset, kPostHistoryInvalid) | FlagIf(post.Taa, kPostTaa);
    c.MotionBlurStrength = std::clamp(post.MotionBlurStrength, 0.0f, 1.0f);
    c.FocusDistance = std::max(post.FocusDistance, 0.0f);
    c.Aperture = std::clamp(post.Aperture, 0.7f, 32.0f);
    c.VignetteStrength = std::clamp(post.VignetteStrength, 0.0f, 1.0f);
    c.FilmGrainStrength = std::clamp(post.FilmGrainStrength, 0.0f, 0.5f);
    c.Saturation = std::clamp(post.Saturation, 0.0f, 2.0f);
    c.Contrast = std::clamp(post.Contrast, 0.5f, 2.0f);
    c.Temperature = std::clamp(post.Temperature, -1.0f, 1.0f);
    const float paperWhite = std::clamp(post.PaperWhite, 80.0f, 500.0f);
    c.PaperWhite = paperWhite / 80;
    c.PeakBrightness = std::max(paperWhite, std::clamp(post.PeakBrightness, 200.0f, 10000.0f)) / 80;
}

/// The passes that need a part of the frame constants fill it here, in this order: sun shadows, local shadows, ambient
/// occlusion, irradiance probes, reflection probes, screen-space reflections, camera feeds.
void Renderer::Impl::PreparePasses(const SceneView& view, FrameContext& frame, FrameConstants& constants) {
    PrepareShadowCascades(view, constants);
    PrepareLocalShadows(view, frame, constants);
    PrepareSsao(view, constants);
    PrepareIrradianceProbes(view, frame, constants);
    PrepareReflectionProbes(view, frame, constants);
    PrepareSsr(constants);
    PrepareCameraFeeds(view, frame, constants);
    m_Lens.Layers = view.Lens;
}

} // namespace Engine
