/*
 * Plans the captures of a frame and writes what the shaders read of the probes. Prepare fits the
 * cubes to the settings, tells the planner of new light and of a scene that settles, lists the
 * visible probes and has PrepareCapture fill the constants of each capture. It leaves the captures
 * in m_Reflections for AddPasses, so it must run first. Lists, constants and counts exist per
 * frame in flight, and ReportCaptures matches a slot's count with the measured GPU time.
 */
#include "Renderer/ReflectionProbes.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/CubeFaces.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

// Which probes look at the scene in a frame, and what the shaders are told of them.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

/// A probe as the shaders read it.
struct ProbeListEntry {
    // Three rows of 16 bytes: each vector shares its row with a scalar, and Unused fills up the
    // last.
    XMFLOAT3 Center;
    std::int32_t Slot = 0;
    XMFLOAT3 Extents;
    float BlendDistance = 0;
    std::int32_t Shape = 0;
    float Intensity = 0;
    float Unused[2] = {};
};
// The list buffers and their views are sized with 48 bytes an entry, so another size would shift
// the entries.
static_assert(sizeof(ProbeListEntry) == 48);

ProbeListEntry Describe(const ReflectionProbePlanner::Record& record) {
    const ReflectionProbe& probe = record.Probe;
    const XMFLOAT3& e = probe.Extents;
    // Extents of zero or less become 0.01, so the volume never collapses. A Shape other than 1 is
    // passed as 0.
    return {.Center = probe.Center,
            .Slot = static_cast<std::int32_t>(record.Slot),
            .Extents = {std::max(e.x, 0.01f), std::max(e.y, 0.01f), std::max(e.z, 0.01f)},
            .BlendDistance = std::max(probe.BlendDistance, 0.0f),
            .Shape = probe.Shape == 1,
            .Intensity = std::max(probe.Intensity, 0.0f)};
}

LightingSignature::Values DescribeLight(const SceneView& view, const XMFLOAT3& sun) {
    // Colours are weighted by the strength of their light, so a change of colour doesn't count
    // while the light is off: with a SunIntensity of 0 the three sun colours stay 0.
    const float strength = std::max(view.SunIntensity, 0.0f);
    const XMFLOAT3 &zenith = view.SkyColors[0], &horizon = view.SkyColors[1], &above = view.SkyColors[2];
    const auto mean = [](const XMFLOAT3& color) { return (color.x + color.y + color.z) / 3; };
    return {sun.x,
            sun.y,
            sun.z,
            view.SunColor.x * strength,
            view.SunColor.y * strength,
            view.SunColor.z * strength,
            view.Daylight,
            view.NightFactor,
            mean(zenith),
            mean(horizon),
            view.AtmosphereB,
            view.FogDensity,
            above.x * view.Daylight,
            above.y * view.Daylight,
            above.z * view.Daylight,
            view.AtmosphereA,
            1 + view.Snow};
}

constexpr std::uint32_t kFacesStride = 6 * kFrameConstantsStride;

} // namespace

ReflectionProbePass::ReflectionProbePass(RenderContext& context, const ProbeCaptures& captures,
                                         IrradianceProbes& irradiance)
    : m_Context(context), m_ProbeCaptures(captures), m_Irradiance(irradiance) {
    // Reserved once and kept for good; new textures get their views in the same slots.
    m_Reflections.ArraySlot = m_Context.Bindless.AllocateRange(1);
    m_Reflections.ShadowSlot = m_Context.Bindless.AllocateRange(1);
    m_Reflections.ListSlots = m_Context.Bindless.AllocateRange(kFramesInFlight);
}

void ReflectionProbePass::Prepare(const SceneView& view, FrameContext& frame, FrameConstants& constants) {
    ReflectionProbes& probes = m_Reflections;
    // Set before the early return, so that without reflection probes the shaders find a count of 0
    // and no sky cube.
    constants.ProbeArrayIndex = probes.ArraySlot;
    constants.ProbeListIndex = probes.ListSlots + frame.Index;
    constants.ProbeCount = 0;
    constants.ProbeGlobalSlot = -1;
    // With a count of 0 AddPasses draws nothing. ReportCaptures must have read this slot's count
    // before, or it is lost.
    probes.CaptureCount = probes.Statistics.Recorded[frame.Index] = 0;
    // Updated even while the probes are off, so the scene's state is current when they come back.
    probes.Settling.Update(m_ProbeCaptures.IsSceneChanging(), m_Context.FrameNumber);
    if (!m_Context.Settings.ReflectionProbes.Enabled ||
        m_Context.AreRaysInstead(m_Context.Settings.RayTracing.Reflections) || !probes.CapturePipeline ||
        !probes.Prefilter)
        return;

    TraceScope scope("Reflection probes");
    FitCubes();
    // Reading the flag also clears it, so new bounced light makes the probes stale once.
    const bool bounced = std::exchange(m_Irradiance.HasNewLight, false);
    // Update stands first because a true left side would skip it, and the signature would miss
    // this frame's light.
    const bool relit = probes.Light.Update(DescribeLight(view, constants.SunDirection)) || bounced;
    probes.Planner.MarkStale(relit, !probes.Settling.IsSettling());
    probes.Planner.Select(view.ReflectionProbes, view.CameraPosition);
    // The upper limit is what the constants buffer and the end of the list have room for.
    const std::uint32_t budget =
        std::clamp(m_Context.Settings.ReflectionProbes.CapturesPerFrame, 1u, ReflectionProbes::kMostCaptures);
    // Choose already marks its probes as captured, so the list below can contain a probe whose
    // cube is only drawn later in this frame.
    const auto captures = probes.Planner.Choose(budget, m_Context.Settings.ReflectionProbes.Continuous,
                                                probes.Settling.IsSettling(), m_Context.FrameNumber);

    std::byte* const list = probes.Lists.Data[frame.Index];
    const auto write = [&](std::size_t place, std::uint32_t record) {
        const ProbeListEntry entry = Describe(probes.Planner.GetRecords()[record]);
        std::memcpy(list + place * sizeof entry, &entry, sizeof entry);
    };
    const std::vector<std::uint32_t> visible =
        probes.Planner.ListVisible(ExtractFrustum(m_Context.View.ViewProjection));
    for (std::size_t i = 0; i < visible.size(); ++i) write(i, visible[i]);
    constants.ProbeCount = static_cast<std::uint32_t>(visible.size());
    constants.ProbeGlobalSlot = probes.Planner.GetRecords()[0].Captured ? 0 : -1;
    constants.ProbeMaxMip = static_cast<float>(probes.Levels - 1);

    for (const ReflectionProbePlanner::Capture& capture : captures) {
        // Entries from kListed on are for the captures' own use: the second capture of a frame
        // gets 65. This must come before PrepareCapture, which raises the count and derives the
        // same place from it.
        if (capture.Record != 0 && capture.Seen) write(ReflectionProbes::kListed + probes.CaptureCount, capture.Record);
        PrepareCapture(view, frame, capture, constants);
    }
    probes.Statistics.Recorded[frame.Index] = probes.CaptureCount;
    m_Context.Memory.Probes = probes.ArrayBytes + probes.CaptureBytes + m_Irradiance.BufferBytes +
                              m_Irradiance.CaptureBytes + m_Irradiance.VolumeBytes;
}

/// The constants of one probe's six faces.
void ReflectionProbePass::PrepareCapture(const SceneView& view, FrameContext& frame,
                                         const ReflectionProbePlanner::Capture& planned,
                                         const FrameConstants& constants) {
    ReflectionProbes& probes = m_Reflections;
    const ReflectionProbePlanner::Record& record = probes.Planner.GetRecords()[planned.Record];
    const bool isSky = planned.Record == 0;
    const std::uint32_t index = probes.CaptureCount++;
    // The vector may move its elements when it grows, so the reference is taken only afterwards.
    if (index == probes.Captures.size()) probes.Captures.emplace_back();
    ReflectionProbes::Capture& capture = probes.Captures[index];
    capture.Record = planned.Record;

    // Starts from the constants of the frame; whatever isn't replaced below applies to the capture
    // too.
    auto c = std::make_unique<FrameConstants>(constants);
    const XMFLOAT3 position = isSky ? view.CameraPosition : record.Probe.Center;
    m_ProbeCaptures.FillView(*c, position, probes.Size);
    // The camera's lights and cascades don't fit the probe's position. For the sky both counts
    // stay 0.
    c->LightCount = 0;
    c->CascadeCount = 0;
    // Its own last picture lights what it mirrors.
    c->ProbeCount = !isSky && planned.Seen;
    c->ProbeFirstEntry = ReflectionProbes::kListed + index;
    c->IrradianceCount = static_cast<std::uint32_t>(m_Irradiance.Shading.size());
    // Shading must not hold more volumes than the constants have room for; the copy doesn't check.
    std::copy(m_Irradiance.Shading.begin(), m_Irradiance.Shading.end(), c->IrradianceVolumes);
    capture.Shadow.Valid = false;
    if (!isSky) {
        m_ProbeCaptures.FillLights(view, position, *c);
        const XMFLOAT3 e = ProbeExtents(record.Probe);
        // Half the diagonal of the volume plus a margin of 2: extents of 3, 4 and 12 give 13 + 2 =
        // 15. Tiny volumes still get 4, and huge ones stop at 150.
        const float radius = std::clamp(std::sqrt(e.x * e.x + e.y * e.y + e.z * e.z) + 2, 4.0f, 150.0f);
        m_ProbeCaptures.FitShadow(view, position, radius, 8, probes.ShadowSlot, capture.Shadow, *c);
    }

    std::byte* const data = probes.Constants.Data[frame.Index] + index * kFacesStride;
    for (std::uint32_t face = 0; face < 6; ++face) {
        // Kept untransposed for the culling in CollectItems, while the shaders get the transposed
        // matrix.
        capture.Faces[face] = CubeFaceViewProjection(position, face, true);
        const XMMATRIX viewProjection = XMLoadFloat4x4(&capture.Faces[face]);
        XMStoreFloat4x4(&c->ViewProjection, XMMatrixTranspose(viewProjection));
        XMStoreFloat4x4(&c->InverseViewProjection, XMMatrixTranspose(XMMatrixInverse(nullptr, viewProjection)));
        // A capture has neither jitter nor a previous frame, so all these matrices are the same
        // and nothing seems to move.
        c->PreviousViewProjection = c->UnjitteredViewProjection = c->PreviousUnjitteredViewProjection =
            c->ViewProjection;
        XMFLOAT3 up;
        CubeFaceBasis(face, c->CameraForward, up);
        // The same block serves all six faces; only the matrices and the forward direction change
        // between the copies.
        std::memcpy(data + face * kFrameConstantsStride, c.get(), sizeof *c);
    }
}

/// Makes the cubes when there are none, or when the settings ask for others.
void ReflectionProbePass::FitCubes() {
    ReflectionProbes& probes = m_Reflections;
    const std::uint32_t size = ProbeCubeSize(m_Context.Settings.ReflectionProbes.Resolution);
    const std::uint32_t count = std::clamp(m_Context.Settings.ReflectionProbes.Count, 2u, 64u);
    // Compares with what was asked for, not with what fitted. Otherwise cubes made smaller for
    // lack of memory would never match, and they would be made anew every frame.
    if (probes.Array && size == probes.WantedSize && count == probes.WantedCount) return;
    const ProbeCubeFit fit = FitProbeCubes(size, count, m_Context.QueryVideoMemory().Budget);
    if (fit.Size != size || fit.Count != count)
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Reflection probes: {} cubes of {} px don't fit the VRAM budget's share ({:.0f} MB): {} cubes of {} px",
            count, size, static_cast<double>(ProbeCubeArrayBytes(size, count)) / 1048576, fit.Count, fit.Size);
    CreateResources(fit.Size, fit.Count);
    probes.WantedSize = size;
    probes.WantedCount = count;
}

/// Tells what the captures cost once a run of them has ended.
void ReflectionProbePass::ReportCaptures(std::uint32_t frameSlot) {
    ReflectionProbes& probes = m_Reflections;
    CaptureStatistics& statistics = probes.Statistics;
    // Taking the count leaves 0 behind, so a slot isn't counted twice.
    const std::uint32_t captures = std::exchange(statistics.Recorded[frameSlot], 0);
    const float milliseconds = m_Context.Timer.TimeOf("Reflection probes");
    // While captures go on, they are only added up. The first call without captures, or without a
    // valid time, ends the run and logs it once.
    if (captures > 0 && milliseconds >= 0) return statistics.Add(milliseconds, captures);
    // Keeps idle frames quiet and the division below away from zero.
    if (statistics.Captures == 0) return;
    Log(LogLevel::Info, LogCategory::Renderer,
        "Reflection probes (#201): {} captured over {} frame{} in {:.2f} ms of GPU time ({:.2f} ms a probe, at most "
        "{:.2f} ms in a frame); {} of {} cubes in use, {} px, {:.1f} MB",
        statistics.Captures, statistics.Frames, statistics.Frames == 1 ? "" : "s", statistics.Milliseconds,
        statistics.Milliseconds / static_cast<float>(statistics.Captures), statistics.LongestFrame,
        probes.Planner.CapturedCount(), probes.Count, probes.Size,
        static_cast<double>(probes.ArrayBytes + probes.CaptureBytes) / 1048576);
    statistics.Reset();
}

} // namespace Engine
