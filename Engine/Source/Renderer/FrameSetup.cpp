/*
 * Turns the caller's scene view into the state and constants that a frame's passes share.
 * SetUpView comes first: it decides whether history can be used, updates the resolution, picks the
 * lights and restarts the statistics. FillFrameConstants builds on those results and fills sizes,
 * matrices, sky, lights and post-processing values, mostly clamping or replacing input that would
 * break the maths. PreparePasses then lets the individual passes add their own parts.
 */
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

// Rejects NaN, infinity, zero and negative values alike, so what comes out can be divided by.
float OrDefault(float value, float otherwise) {
    return std::isfinite(value) && value > 0 ? value : otherwise;
}

// A zero vector stays zero instead of turning into NaN through a division by zero.
XMFLOAT3 Normalized(const XMFLOAT3& v) {
    const float length = std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z);
    return length > 0 ? XMFLOAT3{v.x / length, v.y / length, v.z / length} : XMFLOAT3{};
}

/// Depth 1 at the near plane and 0 at the far one, which spreads its precision evenly.
XMFLOAT4X4 ReverseDepth(XMFLOAT4X4 projection) {
    // With row vectors, column 2 yields clip z and column 3 clip w. Storing w - z makes the depth
    // 1 - z / w, so 0 becomes 1 and 1 becomes 0. It expects an ordinary projection, as a second
    // call would undo the first.
    for (int row = 0; row < 4; ++row) projection(row, 2) = projection(row, 3) - projection(row, 2);
    return projection;
}

// DirectXMath multiplies row vectors, while HLSL reads constant matrices column by column unless
// told otherwise.
XMFLOAT4X4 Transposed(FXMMATRIX matrix) {
    XMFLOAT4X4 result;
    XMStoreFloat4x4(&result, XMMatrixTranspose(matrix));
    return result;
}

/// What every pixel of the sky, and of what it lights, has in common.
void FillSkyConstants(FrameConstants& c) {
    const auto saturate = [](float value) { return std::clamp(value, 0.0f, 1.0f); };
    const auto luminance = [](const XMFLOAT3& v) { return 0.2126f * v.x + 0.7152f * v.y + 0.0722f * v.z; };
    const auto load = [](const XMFLOAT4& v) { return XMVectorSet(v.x, v.y, v.z, 0); };
    const XMVECTOR sunColor = XMLoadFloat3(&c.SunColor);
    // The height is the sine of the angle above the horizon: 0.5 at 30 degrees, and 0 for anything
    // below it.
    const float sunHeight = saturate(c.SunDirection.y);

    // The light's colour alone tells the two apart: more blue than red means the moon.
    const bool isMoon = c.SunColor.z > c.SunColor.x;
    // Even a full moon lights a night less than dusk does, however high it stands.
    const float aboveClouds = c.SunIntensity * (1 - (0.42f + 0.36f * sunHeight) * c.NightFactor);
    // Direct light falls faster than the cover grows: at 0.5 it keeps 0.5 * 0.75 = 0.375, and at 1
    // nothing. A moon straight overhead at full night has already been cut to 1 - 0.78 = 0.22 of
    // its intensity.
    c.SunStrength = aboveClouds * (1 - c.CloudCover) * (1 - 0.5f * c.CloudCover);
    // Reaches 1 at a cover of 0.8.
    c.ClosedSky = saturate(c.CloudCover * 1.25f); // well before the clouds are at their thickest
    // The sky stays bright for a while after the sun has set, until the moon has risen.
    const float dusk = isMoon ? 0.2f * saturate(1 - 1.7f * sunHeight) : 0;
    // The strongest of three sources wins, so the sky never gets darker than Daylight. The moon's
    // dusk term shrinks as it climbs and is gone at a height of 1 / 1.7, about 36 degrees.
    const float skyStrength = std::max({c.Daylight, 0.3f * (1 - c.NightFactor), dusk});

    // The light of a closed sky: what clouds take from the sun comes back from everywhere, and nearly without colour.
    const XMFLOAT3 ambient = {c.SkyAmbient.x, c.SkyAmbient.y, c.SkyAmbient.z};
    const XMVECTOR cloudTint =
        XMVectorLerp(XMVectorSet(0.96f, 1, 1.05f, 0), XMVectorSet(0.8f, 0.97f, 1.35f, 0), c.NightFactor);
    // Uses the light above the clouds, since SunStrength has had the clouds' share removed and is
    // zero under a full cover. Taking luminances first leaves the tint as the only colour.
    const XMVECTOR cloudLight = XMVectorScale(cloudTint, luminance(ambient) * skyStrength +
                                                             luminance(c.SunColor) * aboveClouds * sunHeight * 0.35f);

    const XMVECTOR fromAbove = XMVectorLerp(XMVectorScale(load(c.SkyAmbient), skyStrength), cloudLight, c.ClosedSky);
    // Acts as the share of light that the ground sends back, multiplied below by what falls on it.
    // Full snow replaces the ground's own colour with an even 0.5.
    const XMVECTOR ground =
        XMVectorLerp(XMVectorScale(load(c.GroundAmbient), 4), XMVectorReplicate(0.5f), saturate(c.Snow));
    XMStoreFloat3(&c.LightFromAbove, fromAbove);
    // The sun's part is weighted by its height, because a low sun spreads its light over more
    // ground.
    XMStoreFloat3(&c.LightFromBelow,
                  XMVectorMultiply(ground, XMVectorAdd(fromAbove, XMVectorScale(sunColor, c.SunStrength * sunHeight))));

    // After sunset the glow stays where the sun went down, opposite the moon.
    const float afterglow = skyStrength - c.Daylight;
    // Goes from 1 at the horizon to 0 at a height of 1/3, about 19 degrees, and shifts the rim
    // towards a darker blue. The moon always gets the full value.
    const float low = isMoon ? 1 : saturate(1 - 3 * c.SunDirection.y);
    // The afterglow can't be negative, because skyStrength is a maximum that includes Daylight. In
    // full day it is zero and the colours pass through unchanged.
    const auto addAfterglow = [&](const XMFLOAT3& color, XMVECTOR glow) {
        return XMVectorAdd(XMLoadFloat3(&color), XMVectorScale(glow, afterglow));
    };
    XMFLOAT3 glowingRim;
    XMStoreFloat3(&glowingRim, addAfterglow(c.SkyHorizon, XMVectorSet(0.95f, 0.45f, 0.2f, 0)));
    // Takes just the brightness of the glowing rim and gives it a blue tint, so the two sides of
    // the horizon differ in colour more than in strength.
    const XMVECTOR rim =
        XMVectorScale(XMVectorLerp(XMVectorSet(0.8f, 1.02f, 1.33f, 0), XMVectorSet(0.42f, 0.48f, 0.8f, 0), low),
                      luminance(glowingRim));
    c.SunSide = isMoon ? -0.5f : 0.5f;

    // By night clouds are seen against no bright sky: they look darker than the light that they let through.
    const XMVECTOR clouds = XMVectorScale(cloudLight, 1 - 0.6f * c.NightFactor);
    // Blends from the clear colour to the cloud colour as the sky closes. The share sets how
    // bright the clouds are at that place: an overcast zenith gets 0.75 of the rim's light, and
    // the sun's glow a mere tenth.
    const auto cover = [&](XMFLOAT3& to, XMVECTOR clear, float cloudShare) {
        XMStoreFloat3(&to, XMVectorLerp(clear, XMVectorScale(clouds, cloudShare), c.ClosedSky));
    };
    cover(c.SkyTop, addAfterglow(c.SkyZenith, XMVectorSet(0.06f, 0.08f, 0.22f, 0)), 0.75f);
    cover(c.SkyRim, rim, 1);
    cover(c.SkyGlowingRim, XMLoadFloat3(&glowingRim), 1);
    cover(c.SkyGlow, XMVectorScale(sunColor, c.SunIntensity * 0.12f), 0.1f);
    // SunSize is the whole angle across the disc in radians, so its edge lies half of that from
    // the centre. As a cosine it can be compared with a dot product directly.
    c.SunDiscEdge = std::cos(0.5f * c.SunSize);
}

} // namespace

// Brings a light into ranges that can be computed with: Range stays above zero, Radius doesn't go
// negative, and a missing direction stays a zero vector.
PackedLight RendererDetail::PackLight(const Light& light) {
    PackedLight packed;
    packed.Position = light.Position;
    packed.Range = std::max(light.Range, 0.01f);
    packed.Color = light.Color;
    packed.Intensity = light.Intensity;
    packed.Direction = Normalized(light.Direction);
    if (light.OuterCone > 0) {
        // Cone angles are in degrees from the axis. Without an inner cone it becomes three
        // quarters of the outer one, so 40 gives 30. A given inner cone is capped at the outer,
        // which keeps CosInner from falling below CosOuter.
        const float inner = light.InnerCone > 0 ? std::min(light.InnerCone, light.OuterCone) : 0.75f * light.OuterCone;
        packed.CosOuter = std::cos(XMConvertToRadians(light.OuterCone));
        packed.CosInner = std::cos(XMConvertToRadians(inner));
    } else {
        // A light without a cone shines everywhere: no cosine is below -1, so each direction
        // counts as inside the inner cone. The outer value differs from it so that a fade between
        // the two has a width other than zero.
        packed.CosOuter = -2;
        packed.CosInner = -1;
    }
    packed.Radius = std::max(light.Radius, 0.0f);
    packed.NoShadow = !light.CastsShadows;
    return packed;
}

void Renderer::Impl::SetUpView(const SceneView& view) {
    const XMFLOAT4X4& p = view.Projection;
    // Recovers the planes from an ordinary, not reversed projection. With near 1 and far 101 the
    // terms are p(2, 2) = 1.01 and p(3, 2) = -1.01, which give 1.01 / 1.01 = 1 here and -1.01 /
    // -0.01 = 101 below. The tests avoid dividing by zero, and OrDefault handles the rest.
    m_Context.View.Near = OrDefault(p(2, 2) != 0 ? -p(3, 2) / p(2, 2) : 0, 0.1f);
    m_Context.View.Far = OrDefault(p(2, 2) != 1 ? p(3, 2) / (1 - p(2, 2)) : 0, 1000);
    // The term is the cotangent of half the vertical angle, so 1 means 90 degrees. The fallback is
    // one radian.
    m_Context.View.FieldOfView = OrDefault(p(1, 1) > 0 ? 2 * std::atan(1 / p(1, 1)) : 0, 1);
    // The cap keeps a long stall from making anything that moves with time leap by more than a
    // quarter of a second.
    m_Context.View.DeltaTime = std::isfinite(view.DeltaTime) ? std::clamp(view.DeltaTime, 0.0f, 0.25f) : 0;
    // Has neither jitter nor reversed depth and isn't transposed, unlike the matrices in the frame
    // constants.
    XMStoreFloat4x4(&m_Context.View.ViewProjection, XMLoadFloat4x4(&view.View) * XMLoadFloat4x4(&view.Projection));

    // Set before anything below uses it. Distances are compared squared, which saves a root: the
    // limit of 2 becomes 4.
    m_Context.View.HistoryReset =
        view.CameraCut || !m_Context.History.Valid ||
        SquaredDistance(view.CameraPosition, m_Context.History.Camera) > kCameraJump * kCameraJump;
    const bool uploads = !m_Context.Meshes.Uploads.empty() || !m_Context.Textures.Uploads.empty();
    UpdateDynamicResolution(m_Context.Commands.Current->Index, m_Context.Statistics.GpuMilliseconds,
                            m_Context.View.HistoryReset, uploads);
    // Follows the resolution update, which may change the render size. After a reset both sizes
    // are equal, so PreviousScale comes out as 1.
    if (m_Context.View.HistoryReset) m_Context.Targets.PreviousRender = m_Context.Targets.Render;
    m_Context.History.Items.Match(view.Items);

    m_Context.View.Lights.clear();
    // Keeps pointers into the view's own lights, so the view must stay alive and unchanged while
    // the list is in use.
    for (const Light& light : view.Lights) m_Context.View.Lights.push_back(&light);
    if (m_Context.View.Lights.size() > kMaxLights) {
        // Only the nearest kMaxLights need to be in order. Equal distances are settled by address,
        // so the choice between such lights doesn't depend on how the sort happens to run.
        std::partial_sort(m_Context.View.Lights.begin(), m_Context.View.Lights.begin() + kMaxLights,
                          m_Context.View.Lights.end(), [&](const Light* a, const Light* b) {
                              const float x = SquaredDistance(a->Position, view.CameraPosition);
                              const float y = SquaredDistance(b->Position, view.CameraPosition);
                              return x != y ? x < y : a < b;
                          });
        m_Context.View.Lights.resize(kMaxLights);
    }

    // The measured GPU time survives the clearing because nothing below computes it. Counts that
    // belong to this frame must be written after this point.
    const float gpuMilliseconds = m_Context.Statistics.GpuMilliseconds;
    m_Context.Statistics = {};
    m_Context.Statistics.GpuMilliseconds = gpuMilliseconds;
    m_Context.Statistics.DrawItems = static_cast<std::uint32_t>(view.Items.size());
    m_Context.Statistics.Lights = static_cast<std::uint32_t>(view.Lights.size());
    m_Context.Statistics.LightsUsed = static_cast<std::uint32_t>(m_Context.View.Lights.size());
    m_Context.Statistics.Particles = static_cast<std::uint32_t>(view.Particles.size());
    m_Context.Statistics.RayTracedItems = m_Context.RayTracing ? m_Context.Statistics.DrawItems : 0;
    m_Context.Statistics.CausticPhotons = m_Caustics.GetHits();
    m_Context.Statistics.RenderWidth = m_Context.Targets.Render.Width;
    m_Context.Statistics.RenderHeight = m_Context.Targets.Render.Height;
    // A render width of 1440 for an output of 1920 reports 75. The lower bound avoids dividing by
    // zero for an empty output.
    m_Context.Statistics.RenderPercent = static_cast<std::uint32_t>(
        std::lround(100.0 * m_Context.Targets.Render.Width / std::max(1u, m_Context.Targets.Output.Width)));
    if (m_DynamicResolution.Active) {
        const RendererDetail::DynamicResolutionController& controller = m_DynamicResolution.Controller;
        m_Context.Statistics.DynamicResolution = true;
        m_Context.Statistics.DynamicMinPercent = static_cast<std::uint32_t>(controller.MinimumPercent());
        m_Context.Statistics.DynamicMaxPercent = static_cast<std::uint32_t>(controller.MaximumPercent());
        m_Context.Statistics.GpuP90Milliseconds = controller.Percentile90();
        // The reported target is 90% of the budget, so 16 ms shows as 14.4 ms.
        m_Context.Statistics.GpuTargetMilliseconds = 0.9f * controller.Budget();
    }
    // Must come before FillFrameConstants asks for the jitter.
    m_Upscaling.Choose(m_Context.Settings.DebugView == 0);
}

// Needs SetUpView to have run for this view, since it reads the reset flag, time step and light
// list from there. The sizes are filled first because later values are derived from them.
void Renderer::Impl::FillFrameConstants(const SceneView& view, FrameContext& frame, FrameConstants& c) {
    const auto size = [](RenderSize s) { return XMFLOAT2{static_cast<float>(s.Width), static_cast<float>(s.Height)}; };
    const auto inverse = [](XMFLOAT2 s) { return XMFLOAT2{1 / s.x, 1 / s.y}; };
    c.RenderSize = size(m_Context.Targets.Render);
    c.InverseRenderSize = inverse(c.RenderSize);
    c.OutputSize = size(m_Context.Targets.Output);
    c.InverseOutputSize = inverse(c.OutputSize);
    c.AllocatedSize = size(m_Context.Targets.Allocated);
    // The part of the allocated textures that this frame draws into: 1440 of 1920 columns give
    // 0.75. PreviousScale relates the last frame's size to this one's in the same way.
    c.AllocatedScale = {c.RenderSize.x / c.AllocatedSize.x, c.RenderSize.y / c.AllocatedSize.y};
    c.PreviousRenderSize = size(m_Context.Targets.PreviousRender);
    c.PreviousScale = {c.PreviousRenderSize.x / c.RenderSize.x, c.PreviousRenderSize.y / c.RenderSize.y};

    // The jitter moves the picture by parts of a pixel.
    c.Jitter = m_Upscaling.ChooseJitter(m_Context.FrameNumber);
    // Depth is reversed before any matrix is built, so those below agree on it. The unjittered
    // product has to be taken before the offsets go into the projection.
    XMFLOAT4X4 projection = ReverseDepth(view.Projection);
    const XMMATRIX viewMatrix = XMLoadFloat4x4(&view.View);
    c.UnjitteredViewProjection = Transposed(viewMatrix * XMLoadFloat4x4(&projection));
    // Clip space is 2 wide, so a shift of 0.5 pixels at a width of 1000 is 0.001. In this row the
    // offset is multiplied by view depth and later divided by it, which makes it equal at all
    // distances. Y is subtracted because pixel rows count downwards.
    projection(2, 0) += c.Jitter.x * 2 / c.RenderSize.x;
    projection(2, 1) -= c.Jitter.y * 2 / c.RenderSize.y;
    const XMMATRIX viewProjection = viewMatrix * XMLoadFloat4x4(&projection);
    c.ViewProjection = Transposed(viewProjection);
    c.InverseViewProjection = Transposed(XMMatrixInverse(nullptr, viewProjection));

    const bool reset = m_Context.View.HistoryReset;
    // After a reset the previous values equal the current ones, so no motion is seen between
    // unrelated pictures. The stored matrices are used as they are, already transposed.
    c.PreviousViewProjection = reset ? c.ViewProjection : m_Context.History.ViewProjection;
    c.PreviousUnjitteredViewProjection = reset ? c.UnjitteredViewProjection : m_Context.History.Unjittered;
    c.PreviousJitter = reset ? c.Jitter : m_Context.History.Jitter;
    c.CameraPosition = view.CameraPosition;
    c.PreviousCameraPosition = reset ? view.CameraPosition : m_Context.History.Camera;
    c.Time = view.Time;
    c.DeltaTime = m_Context.View.DeltaTime;
    c.FrameNumber = m_Context.FrameNumber;

    c.SunDirection = Normalized(view.SunDirection);
    c.SunIntensity = view.SunIntensity;
    c.SunColor = view.SunColor;
    c.SunSize = XMConvertToRadians(std::max(view.SunSizeDegrees, 0.0f));
    c.Daylight = view.Daylight;
    c.NightFactor = view.NightFactor;
    c.BackdropLight = std::clamp(view.BackdropLight, 1.0f / 256, 1.0f); // a trace, for the exposure to measure
    c.BackdropDistance = view.BackdropDistance;
    // A ratio to the last frame: 0.5 means that the backdrop has become half as bright.
    m_Context.View.BackdropChange = c.BackdropLight / m_Context.History.BackdropLight;
    c.FogDensity = view.FogDensity;
    c.SkyZenith = view.SkyColors[0];
    c.SkyHorizon = view.SkyColors[1];
    const auto extend = [](const XMFLOAT3& v) { return XMFLOAT4{v.x, v.y, v.z, 0}; };
    c.SkyAmbient = extend(view.SkyColors[2]);
    c.GroundAmbient = extend(view.SkyColors[3]);
    c.Wetness = view.AtmosphereA;
    c.CloudCover = std::max(view.AtmosphereB, 0.0f);
    c.Snow = std::clamp(view.Snow, 0.0f, 1.0f);
    // Reads the sun, daylight, sky, cloud and snow values set above, so it can't move ahead of
    // them.
    FillSkyConstants(c);

    c.LightCount = static_cast<std::uint32_t>(m_Context.View.Lights.size());
    // SetUpView has cut the list to kMaxLights, which bounds this loop.
    for (std::size_t i = 0; i < m_Context.View.Lights.size(); ++i) c.Lights[i] = PackLight(*m_Context.View.Lights[i]);
    // An option that refines another counts only along with it: soft shadows without shadows set
    // no flag. Without ray tracing, the flags and the bounce limit are left as they came in.
    if (m_Context.RayTracing) {
        const RayTracingSettings& rays = m_Context.Settings.RayTracing;
        c.RayTracingFlags = FlagIf(rays.Shadows, kRayShadows) | FlagIf(rays.Reflections, kRayReflections) |
                            FlagIf(rays.Refraction, kRayRefraction) |
                            FlagIf(rays.Shadows && rays.SoftShadows, kRaySoftShadows) |
                            FlagIf(rays.AmbientOcclusion, kRayAmbientOcclusion) |
                            FlagIf(rays.GlobalIllumination, kRayGlobalIllumination) |
                            FlagIf(rays.Reflections && rays.GlossyReflections, kRayGlossyReflections) |
                            FlagIf(rays.Caustics && rays.Refraction, kRayCaustics);
        c.MaxBounces = rays.MaxBounces;
    }
    // Turns a fraction of the width into a pixel column, so 0.5 at a width of 1600 is 800. Zero
    // means no split.
    c.SplitScreen = m_Context.Settings.SplitScreen > 0 ? m_Context.Settings.SplitScreen * c.RenderSize.x : 0;
    c.DecalBuffer = frame.DecalSlot;
    // The count goes to the statistics as well, which SetUpView has cleared by now.
    c.DecalCount = m_Decals.Upload(view, frame);
    m_Context.Statistics.DecalsDrawn = c.DecalCount;
    FillPostConstants(c);

    // The camera's axes, whichever passes run.
    const XMFLOAT4X4& v = view.View;
    // For row vectors the columns of the view matrix's upper part are the camera's axes in world
    // space: right, up and forward.
    c.CameraForward = Normalized({v(0, 2), v(1, 2), v(2, 2)});
    c.CameraRight = Normalized({v(0, 0), v(1, 0), v(2, 0)});
    c.CameraUp = Normalized({v(0, 1), v(1, 1), v(2, 1)});
    c.ProbeGlobalSlot = -1;
}

// RenderSize and OutputSize must be filled already. Settings are clamped here, so the user's
// stored values stay as they were set.
void Renderer::Impl::FillPostConstants(FrameConstants& c) const {
    const RenderSettings& post = m_Context.Settings.Post;
    const bool hdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    c.RenderScale = c.RenderSize.x / c.OutputSize.x;
    c.MipBias = m_Context.MipBias();
    c.BloomStrength = std::clamp(post.BloomIntensity, 0.0f, 1.0f);
    // One field serves both modes: an offset to the measured exposure, or the exposure itself.
    c.ExposureValue = post.AutoExposure ? post.ExposureCompensation : post.ManualExposure;
    // Sorted, so limits entered the wrong way round still form a range.
    c.ExposureLimits = {std::min(post.MinimumExposure, post.MaximumExposure),
                        std::max(post.MinimumExposure, post.MaximumExposure)};
    c.AdaptationSpeed = std::max(post.AdaptationSpeed, 0.01f);
    // The linear HDR flag needs an HDR output as well as its setting. Newly made targets clear
    // HasTaa, which marks the history as invalid here just as a camera jump does.
    c.PostFlags = FlagIf(post.AutoExposure, kPostAutoExposure) | FlagIf(post.Bloom, kPostBloom) |
                  FlagIf(post.ColorGrading, kPostColorGrading) | FlagIf(post.Vignette, kPostVignette) |
                  FlagIf(post.FilmGrain, kPostFilmGrain) | FlagIf(hdr, kPostHdr) |
                  FlagIf(hdr && post.HdrOutputFlag, kPostHdrLinear) |
                  FlagIf(!m_Context.History.HasTaa || m_Context.View.HistoryReset, kPostHistoryInvalid) |
                  FlagIf(post.Taa, kPostTaa);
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
    // The peak can't fall below paper white: 400 and 200 give 5 for both. Like PaperWhite it is in
    // units of 80, so 1000 becomes 12.5.
    c.PeakBrightness = std::max(paperWhite, std::clamp(post.PeakBrightness, 200.0f, 10000.0f)) / 80;
}

/// The passes that need a part of the frame constants fill it here, in this order: sun shadows, local shadows, ambient
/// occlusion, irradiance probes, reflection probes, screen-space reflections, camera feeds.
void Renderer::Impl::PreparePasses(const SceneView& view, FrameContext& frame, FrameConstants& constants) {
    // Runs in a fixed order because the passes write into the same constants, and a later one may
    // build on or replace what an earlier one left.
    m_SunShadows.Prepare(view, constants);
    m_LocalShadows.Prepare(view, frame, constants);
    m_AmbientOcclusion.Prepare(view, constants);
    m_IrradianceProbes.Prepare(view, frame, constants);
    m_ReflectionProbes.Prepare(view, frame, constants);
    m_ScreenReflections.Prepare(constants);
    m_CameraFeeds.Prepare(view, frame, constants);
    m_LensPass.SetLayers(view.Lens);
}

} // namespace Engine
