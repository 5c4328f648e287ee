/*
 * Runs the irradiance probes on the CPU side, with all state in m_Irradiance. Prepare goes through
 * a frame: it marks outdated probes, matches the volumes to the allocator's plan, picks captures
 * within a budget, records them in the probes' states, and fills the constants and face records
 * for the GPU. A probe's state bits carry it from frame to frame: captured, stale, or provisional
 * while the scene settles. ReportCaptures closes the loop, as the GPU time it reads sets the
 * budget of later frames.
 */
#include "Renderer/IrradianceProbes.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/CubeFaces.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Which irradiance probes there are, which of them look around in a frame, and what the shaders are told of them.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr float kUrgentMilliseconds = 8, kMilliseconds = 1.5f; ///< For captures in a frame.
constexpr float kWidestBatch = 300;                            ///< Metres, as one shadow map serves all captures.
constexpr std::uint32_t kFramesUntilFree = 4;

// Colours are multiplied by their strength, so a change of colour at strength 0 leaves the
// signature alone. Negative strengths count as 0.
LightingSignature::Values DescribeLight(const SceneView& view, const XMFLOAT3& sun) {
    const float strength = std::max(view.SunIntensity, 0.0f), around = std::max(view.Daylight, 0.0f);
    const XMFLOAT3 &above = view.SkyColors[2], &below = view.SkyColors[3];
    return {sun.x,
            sun.y,
            sun.z,
            view.SunColor.x * strength,
            view.SunColor.y * strength,
            view.SunColor.z * strength,
            above.x * around,
            above.y * around,
            above.z * around,
            below.x * around,
            below.y * around,
            below.z * around,
            1 + view.NightFactor,
            1 + view.AtmosphereB,
            1 + view.Snow};
}

float LengthOf(const XMFLOAT3& v) {
    return std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z);
}

/// The box around another one and a point.
Bounds Grown(const Bounds& box, const XMFLOAT3& point) {
    // Works on the two ends: center 0, extent 2 and a point at 6 give the ends -2 and 6, hence
    // center 2 and extent 4.
    const auto grow = [](float center, float extent, float at, float& newCenter, float& newExtent) {
        const float low = std::min(center - extent, at), high = std::max(center + extent, at);
        newCenter = (low + high) / 2;
        newExtent = (high - low) / 2;
    };
    Bounds result;
    grow(box.Center.x, box.Extent.x, point.x, result.Center.x, result.Extent.x);
    grow(box.Center.y, box.Extent.y, point.y, result.Center.y, result.Extent.y);
    grow(box.Center.z, box.Extent.z, point.z, result.Center.z, result.Extent.z);
    return result;
}

} // namespace

IrradianceProbePass::IrradianceProbePass(RenderContext& context, const ProbeCaptures& captures)
    : m_Context(context), m_ProbeCaptures(captures) {
    // The ranges are reserved once. Later code adds an index to the first slot: the frame's for
    // face buffers, the volume's Slot for textures.
    m_Irradiance.ShadowSlot = m_Context.Bindless.AllocateRange(1);
    m_Irradiance.FaceSlots = m_Context.Bindless.AllocateRange(kFramesInFlight);
    m_Irradiance.VolumeSlots = m_Context.Bindless.AllocateRange(IrradianceProbes::kVolumes);
}

bool IrradianceProbePass::IsOn() const {
    return m_Context.Settings.IrradianceProbes.Enabled &&
           !m_Context.AreRaysInstead(m_Context.Settings.RayTracing.GlobalIllumination) &&
           m_Irradiance.CapturePipeline && m_Irradiance.Project && m_Irradiance.Resolve;
}

void IrradianceProbePass::Prepare(const SceneView& view, FrameContext& frame, FrameConstants& constants) {
    IrradianceProbes& probes = m_Irradiance;
    // Cleared before the check whether the pass is on, so that a pass switched off leaves no
    // volumes, moves or captures of an earlier frame behind.
    constants.IrradianceCount = 0;
    constants.IrradianceFaceBuffer = probes.FaceSlots + frame.Index;
    probes.CaptureCount = probes.Statistics.Recorded[frame.Index] = 0;
    probes.ToResolve.clear();
    probes.Moves.clear();
    probes.Shading.clear();
    probes.Settling.Update(m_ProbeCaptures.IsSceneChanging(), m_Context.FrameNumber);
    // A slot given up in frame 10 returns to FreeSlots in frame 15, when the difference first
    // exceeds 4. Until then no new volume can get it.
    std::erase_if(probes.Releases, [&](const IrradianceProbes::Release& release) {
        if (m_Context.FrameNumber - release.Frame <= kFramesUntilFree) return false;
        probes.FreeSlots.push_back(release.Slot);
        return true;
    });
    if (!IsOn()) return;

    TraceScope scope("Irradiance probes");
    const std::uint32_t capacity = std::clamp(m_Context.Settings.IrradianceProbes.Count, 256u, 32768u);
    if (!probes.Buffer || probes.Allocator.GetCapacity() != capacity) CreateResources(capacity);
    const float wanted = m_Context.Settings.IrradianceProbes.Spacing;
    const float spacing = std::isfinite(wanted) ? std::clamp(wanted, 0.5f, 8.0f) : 2;
    // Another spacing means other grids, so both sides start over: Volumes and the allocator's
    // layouts have to name the same ids. PlaceVolumes then gets the volumes back as Added.
    if (spacing != probes.Spacing) {
        while (!probes.Volumes.empty()) RemoveIrradianceVolume(probes.Volumes.size() - 1);
        probes.Allocator.Reset(capacity);
        probes.Spacing = spacing;
    }

    const bool relit = probes.Light.Update(DescribeLight(view, constants.SunDirection));
    // A captured probe becomes stale when the light has changed, or when it was captured while the
    // scene was settling and that is over. It keeps kCaptured, so the volume still counts it and
    // can be read with the old light until the probe's turn comes.
    for (IrradianceProbes::Volume& volume : probes.Volumes)
        for (std::uint8_t& state : volume.States)
            if ((state & IrradianceProbes::kCaptured) &&
                (relit || ((state & IrradianceProbes::kProvisional) && !probes.Settling.IsSettling())))
                state = static_cast<std::uint8_t>((state & ~IrradianceProbes::kProvisional) | IrradianceProbes::kStale);

    // Captures hold indices into Volumes, so PlaceVolumes has to finish adding and removing before
    // any are chosen. CommitCaptures has to precede ListVolumes, so that a volume completed in
    // this frame is listed at once.
    PlaceVolumes(view);
    ChooseCaptures();
    CommitCaptures();
    if (probes.CaptureCount > 0) PrepareCaptures(view, frame, constants);
    probes.Statistics.Recorded[frame.Index] = probes.CaptureCount;
    ListVolumes(constants);
}

/// Gives the nearest volumes their places among the probes and a texture each.
void IrradianceProbePass::PlaceVolumes(const SceneView& view) {
    IrradianceProbes& probes = m_Irradiance;
    std::vector<float> distances;
    for (const IrradianceVolume& volume : view.IrradianceVolumes)
        distances.push_back(DistanceToBox(view.CameraPosition, {volume.Center, volume.HalfExtents}));
    // Slots still waiting in Releases aren't offered, so a new volume may get its place some
    // frames later.
    VolumePlan plan = probes.Allocator.Plan(view.IrradianceVolumes, distances, probes.Spacing,
                                            static_cast<std::uint32_t>(probes.FreeSlots.size()));
    if (plan.LaidOutAgain)
        Log(LogLevel::Info, LogCategory::Renderer,
            "Irradiance probes (#203): the probe buffer's free runs were too scattered for a volume: every volume laid "
            "out again ({} moved, their captures kept)",
            plan.Moves.size());

    const auto find = [&](std::uint64_t id) {
        return std::find_if(probes.Volumes.begin(), probes.Volumes.end(),
                            [&](const IrradianceProbes::Volume& volume) { return volume.Box.Id == id; });
    };
    // Removals go first: a volume with a changed grid is also in Added, and two entries would
    // otherwise share its id. The moves and the loop over the layouts use what find returns
    // directly, which needs Volumes and the allocator to hold the same ids.
    for (const std::uint64_t id : plan.Removed)
        if (const auto volume = find(id); volume != probes.Volumes.end())
            RemoveIrradianceVolume(static_cast<std::size_t>(volume - probes.Volumes.begin()));
    for (const ProbeMove& move : plan.Moves) find(move.Volume)->Offset = move.To;
    probes.Moves = std::move(plan.Moves);
    for (const VolumeLayout& layout : plan.Added) AddIrradianceVolume(layout);
    // Priority, parameter and distance can change without a new grid, so they are copied each
    // frame. A layout may also stay while it isn't Wanted; it keeps its captures until its room is
    // needed.
    for (const VolumeLayout& layout : probes.Allocator.GetLayouts()) {
        IrradianceProbes::Volume& volume = *find(layout.Volume.Id);
        volume.Box = layout.Volume;
        volume.Distance = layout.Distance;
        volume.Wanted = layout.Wanted;
    }
}

/// Adds a probe to the frame's captures, unless there are enough or it is too far from the others.
bool IrradianceProbePass::TryAddCapture(std::uint32_t volume, std::uint32_t probe) {
    IrradianceProbes& probes = m_Irradiance;
    if (probes.CaptureCount == probes.Budget) return false;
    const XMFLOAT3 position = probes.Volumes[volume].Grid.PositionOf(probe);
    // The limit applies to the diagonal: probes at x = 0 and x = 310 give an extent of 155, twice
    // that is 310, and the second is refused. CaptureBox is written only after the test, so a
    // refused probe doesn't widen the batch.
    const Bounds box = probes.CaptureCount == 0 ? Bounds{position, {}} : Grown(probes.CaptureBox, position);
    if (2 * LengthOf(box.Extent) > kWidestBatch) return false;
    probes.CaptureBox = box;
    if (probes.CaptureCount == probes.Captures.size()) probes.Captures.emplace_back();
    IrradianceProbes::Capture& capture = probes.Captures[probes.CaptureCount++];
    capture.Volume = volume;
    capture.Probe = probe;
    capture.Position = position;
    return true;
}

/// New probes first, then those that have seen another light; near volumes before far ones.
void IrradianceProbePass::ChooseCaptures() {
    IrradianceProbes& probes = m_Irradiance;
    std::vector<std::uint32_t> order;
    for (std::uint32_t i = 0; i < probes.Volumes.size(); ++i)
        if (probes.Volumes[i].Wanted) order.push_back(i);
    std::stable_sort(order.begin(), order.end(), [&](std::uint32_t a, std::uint32_t b) {
        return probes.Volumes[a].Distance < probes.Volumes[b].Distance;
    });

    probes.Budget =
        std::clamp(m_Context.Settings.IrradianceProbes.CapturesPerFrame, 1u, IrradianceProbes::kMostCaptures);
    // At 0.5 ms a probe, 8 ms pay for 16 captures while the nearest volume is incomplete, and 1.5
    // ms for 3 otherwise. At least one remains, so work goes on even if a single probe costs more.
    // Before the first measurement the setting alone decides.
    if (m_Context.Settings.IrradianceProbes.FitsTime && probes.MillisecondsAProbe > 0) {
        const bool urgent = !order.empty() && !probes.Volumes[order[0]].IsComplete();
        const float affordable = (urgent ? kUrgentMilliseconds : kMilliseconds) / probes.MillisecondsAProbe;
        if (affordable < static_cast<float>(probes.Budget))
            probes.Budget = std::max(static_cast<std::uint32_t>(affordable), 1u);
    }

    // A refused probe doesn't end the search, since a later one may lie closer to the batch.
    for (const std::uint32_t index : order) {
        const IrradianceProbes::Volume& volume = probes.Volumes[index];
        if (volume.IsComplete()) continue;
        for (std::uint32_t probe = 0; probe < volume.Grid.Count() && probes.CaptureCount < probes.Budget; ++probe)
            if (!(volume.States[probe] & IrradianceProbes::kCaptured)) TryAddCapture(index, probe);
    }
    // Cursor carries the search on between frames, so the first probes aren't favoured: with 10
    // probes and Cursor at 8 it looks at 8, 9, 0 and so on. The probes chosen above aren't stale,
    // so none is taken twice.
    for (const std::uint32_t index : order) {
        IrradianceProbes::Volume& volume = probes.Volumes[index];
        const std::uint32_t count = volume.Grid.Count(), first = volume.Cursor;
        for (std::uint32_t i = 0; i < count && probes.CaptureCount < probes.Budget; ++i) {
            const std::uint32_t probe = (first + i) % count;
            if ((volume.States[probe] & IrradianceProbes::kStale) && TryAddCapture(index, probe))
                volume.Cursor = (probe + 1) % count;
        }
    }
    // Probes that are up to date are refreshed only in a frame with nothing else to capture. The
    // bound on i keeps a small volume from being captured twice in it, and a refusal leaves Cursor
    // on the refused probe.
    if (!m_Context.Settings.IrradianceProbes.Continuous || probes.CaptureCount > 0) return;
    for (const std::uint32_t index : order) {
        IrradianceProbes::Volume& volume = probes.Volumes[index];
        for (std::uint32_t i = 0; i < volume.Grid.Count() && TryAddCapture(index, volume.Cursor); ++i)
            volume.Cursor = (volume.Cursor + 1) % volume.Grid.Count();
        if (probes.CaptureCount == probes.Budget) break;
    }
}

void IrradianceProbePass::CommitCaptures() {
    IrradianceProbes& probes = m_Irradiance;
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i) {
        const IrradianceProbes::Capture& capture = probes.Captures[i];
        IrradianceProbes::Volume& volume = probes.Volumes[capture.Volume];
        std::uint8_t& state = volume.States[capture.Probe];
        const bool isNew = !(state & IrradianceProbes::kCaptured), wasStale = state & IrradianceProbes::kStale;
        // Drops kStale and kProvisional together. A capture made while the scene settles gets
        // kProvisional back, and Prepare has it repeated afterwards. Captured rises only with a
        // probe's first capture, so it can't exceed the number of probes.
        state = IrradianceProbes::kCaptured;
        if (probes.Settling.IsSettling()) state |= IrradianceProbes::kProvisional;
        volume.Captured += isNew;
        // What mirrors the volume's light has to wait until all of it is of one time.
        if ((isNew || wasStale) && volume.IsComplete() &&
            std::none_of(volume.States.begin(), volume.States.end(),
                         [](std::uint8_t other) { return other & IrradianceProbes::kStale; }))
            probes.HasNewLight = true;
    }
    // A volume is queued once, however many of its probes were captured, and only when complete.
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i) {
        const std::uint32_t volume = probes.Captures[i].Volume;
        const bool queued =
            std::find(probes.ToResolve.begin(), probes.ToResolve.end(), volume) != probes.ToResolve.end();
        if (probes.Volumes[volume].IsComplete() && !queued) probes.ToResolve.push_back(volume);
    }
}

/// The constants that all captures of the frame share, and the views of each.
void IrradianceProbePass::PrepareCaptures(const SceneView& view, FrameContext& frame, const FrameConstants& constants) {
    IrradianceProbes& probes = m_Irradiance;
    // The counts are zeroed in this copy alone, so that captures find no irradiance volumes
    // listed. View, lights and shadow are taken from the middle of the batch, as all captures
    // share them.
    auto c = std::make_unique<FrameConstants>(constants);
    m_ProbeCaptures.FillView(*c, probes.CaptureBox.Center, IrradianceProbes::kFaceSide);
    c->ProbeCount = c->IrradianceCount = 0;
    c->ProbeGlobalSlot = -1;
    m_ProbeCaptures.FillLights(view, probes.CaptureBox.Center, *c);
    // Half the diagonal plus 20 m: a single probe gets 20 m, while the widest batch would need 150
    // + 20 and is held to 150.
    const float radius = std::clamp(LengthOf(probes.CaptureBox.Extent) + 20, 8.0f, 150.0f);
    m_ProbeCaptures.FitShadow(view, probes.CaptureBox.Center, radius, 4, probes.ShadowSlot, probes.Shadow, *c);
    std::memcpy(probes.Constants.Data[frame.Index], c.get(), sizeof *c);

    struct FaceRecord {
        XMFLOAT4X4 ViewProjection;
        XMFLOAT3 Position;
        float One = 1;
    };
    // 64 + 12 + 4 bytes. Six records follow each other for each capture, so face 3 of capture 2 is
    // record 15, at byte 1200.
    static_assert(sizeof(FaceRecord) == 80);
    std::byte* data = probes.FaceBuffers.Data[frame.Index];
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i) {
        IrradianceProbes::Capture& capture = probes.Captures[i];
        for (std::uint32_t face = 0; face < 6; ++face, data += sizeof(FaceRecord)) {
            capture.Faces[face] = CubeFaceViewProjection(capture.Position, face, false);
            const FaceRecord record{CubeFaceViewProjection(capture.Position, face, true), capture.Position};
            std::memcpy(data, &record, sizeof record);
        }
    }
}

/// Complete volumes can be read; where they overlap, the order decides. The main view needs only what it sees.
void IrradianceProbePass::ListVolumes(FrameConstants& constants) {
    IrradianceProbes& probes = m_Irradiance;
    const Frustum camera = ExtractFrustum(m_Context.View.ViewProjection);
    std::vector<const IrradianceProbes::Volume*> complete;
    for (const IrradianceProbes::Volume& volume : probes.Volumes)
        if (volume.Wanted && volume.IsComplete()) complete.push_back(&volume);
    std::stable_sort(complete.begin(), complete.end(),
                     [](const auto* a, const auto* b) { return a->Distance < b->Distance; });
    // Filled in step with `complete`, so that the indices OrderVolumesForShading returns fit it
    // too.
    std::vector<IrradianceVolume> boxes;
    std::vector<float> distances;
    for (const IrradianceProbes::Volume* volume : complete) {
        boxes.push_back(volume->Box);
        distances.push_back(volume->Distance);
    }
    for (const std::uint32_t i : OrderVolumesForShading(boxes, distances)) {
        const ProbeGrid& grid = complete[i]->Grid;
        // The edge is a fifth of the smallest cell side: 1 m gives 0.2 m, while 4 m would give 0.8
        // and is held to 0.5.
        const float smallest = std::min({grid.CellSize.x, grid.CellSize.y, grid.CellSize.z});
        const IrradianceVolumeGpu volume{
            .Origin = grid.Origin,
            .TextureIndex = static_cast<std::int32_t>(probes.VolumeSlots + complete[i]->Slot),
            .CellSize = grid.CellSize,
            .Parameter = std::max(complete[i]->Box.VolumeParam, 0.0f),
            .Counts = {static_cast<float>(grid.X), static_cast<float>(grid.Y), static_cast<float>(grid.Z)},
            .EdgeWidth = std::clamp(0.2f * smallest, 0.05f, 0.5f)};
        // Shading gets the volume whether or not the camera sees it; the constants keep the same
        // order without the unseen ones.
        probes.Shading.push_back(volume);
        if (BoxInFrustum({complete[i]->Box.Center, complete[i]->Box.HalfExtents}, camera))
            constants.IrradianceVolumes[constants.IrradianceCount++] = volume;
    }
}

/// Learns what a probe costs, and tells about it once a run of captures has ended.
void IrradianceProbePass::ReportCaptures(std::uint32_t frameSlot) {
    IrradianceProbes& probes = m_Irradiance;
    CaptureStatistics& statistics = probes.Statistics;
    // Takes the count that Prepare stored for this slot, so it has to run before Prepare uses the
    // slot again and sets the count to 0.
    const std::uint32_t captures = std::exchange(statistics.Recorded[frameSlot], 0);
    const float milliseconds = m_Context.Timer.TimeOf("Irradiance probes");
    if (captures > 0 && milliseconds >= 0) {
        const float each = milliseconds / static_cast<float>(captures);
        // A running average: 0.5 ms so far and 1 ms now give 0.4 + 0.2 = 0.6 ms, so one slow frame
        // shifts the budget only a little. The first measurement is taken as it is.
        probes.MillisecondsAProbe =
            probes.MillisecondsAProbe > 0 ? 0.8f * probes.MillisecondsAProbe + 0.2f * each : each;
        return statistics.Add(milliseconds, captures);
    }
    // The first call without a timed capture after a run writes the log; the Reset below makes
    // further idle calls return here.
    if (statistics.Captures == 0) return;
    std::uint32_t complete = 0, wanted = 0, total = 0, captured = 0;
    for (const IrradianceProbes::Volume& volume : probes.Volumes) {
        if (!volume.Wanted) continue;
        ++wanted;
        complete += volume.IsComplete();
        total += volume.Grid.Count();
        captured += volume.Captured;
    }
    Log(LogLevel::Info, LogCategory::Renderer,
        "Irradiance probes (#203): {} captured over {} frame{} in {:.2f} ms of GPU time ({:.3f} ms a probe, at most "
        "{:.2f} ms in a frame); {} of {} volumes complete, {} probes ({} captured), {:.2f} m apart, {:.2f} MB",
        statistics.Captures, statistics.Frames, statistics.Frames == 1 ? "" : "s", statistics.Milliseconds,
        statistics.Milliseconds / static_cast<float>(statistics.Captures), statistics.LongestFrame, complete, wanted,
        total, captured, probes.Spacing,
        static_cast<double>(probes.BufferBytes + probes.CaptureBytes + probes.VolumeBytes) / 1048576);
    statistics.Reset();
}

} // namespace Engine
