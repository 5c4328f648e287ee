/*
 * Draws what other cameras see into textures that the UI and the scene's surfaces can show.
 * Prepare picks the feeds that are due and writes their constants, AddPasses culls the items for
 * each and adds the passes, and Record draws one feed: sky, items, an optional lens, then Resolve
 * into the feed's own texture. All feeds share one set of HDR and depth targets, so their pictures
 * are made one after another. Between passes those HDR pictures and the feed textures rest in the
 * shader-read state, which each step expects and restores.
 */
#include "Renderer/CameraFeedPass.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/MeshLevels.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <stdexcept>

// Drawing the pictures of other cameras.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeWrite = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr DXGI_FORMAT kHdrFormat = DXGI_FORMAT_R16G16B16A16_FLOAT, kFeedFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
constexpr float kShadowRadius = 60;                      // metres
constexpr std::uint32_t kSmallest = 16, kLargest = 2048; // pixels of a side
// Places in the staging heap: 0 and 1 read the two HDR pictures, 2 and 3 write them, and from 4 on
// there is one write view for each feed.
constexpr std::uint32_t kStagingWrites = 2, kStagingFeeds = 4;
constexpr std::uint32_t kBlankPixel = 0xFF0D0A09; // as CameraFeedResolve.hlsl has it
// The values go to the resolve shader as they are, so their order is part of its interface.
enum ResolveMode : std::uint32_t { kResolveMainExposure, kResolveFixed, kResolveBlank };

ComPtr<ID3D12Resource> CreatePicture(ID3D12Device* device, std::uint32_t width, std::uint32_t height,
                                     DXGI_FORMAT format, D3D12_RESOURCE_STATES state, const std::string& name) {
    // Only the HDR pictures are drawn into; the feed textures are written by compute alone.
    D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS;
    if (format == kHdrFormat) flags |= D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    return RHI::CreateTexture(device, RHI::DescribeTexture(width, height, format, flags), state, name.c_str());
}

/// Of the main picture's exposure, or the whole.
float ExposureScale(const CameraFeedView& entry) {
    // Exposure counts in stops: 1 doubles the light, -1 halves it. What isn't finite counts as 0
    // and so gives a factor of 1.
    return std::exp2(std::isfinite(entry.Exposure) ? std::clamp(entry.Exposure, -20.0f, 20.0f) : 0);
}

} // namespace

// ---- Feeds and their textures ----

std::int32_t CameraFeedPass::Create(std::string_view name, RenderSize size) {
    // Returns the feed's index, or -1 when a pipeline, a free slot or the texture is lacking. The
    // slot becomes alive only at the end, so after a failure it is still free for the next call.
    CameraFeedState& feeds = m_Feeds;
    if (!feeds.Resolve || !m_Reflections.CapturePipeline) {
        Log(LogLevel::Error, LogCategory::Renderer, "Camera feed: the pipelines aren't there");
        return -1;
    }
    const auto free = std::ranges::find(feeds.Feeds, false, &CameraFeedState::Feed::Alive);
    if (free == feeds.Feeds.end()) {
        Log(LogLevel::Error, LogCategory::Renderer, "Camera feed: {} are alive already, the most there can be",
            kMaxCameraFeeds);
        return -1;
    }
    free->Name = name.empty() ? "Camera feed" : name;
    // A height of 0 in Wanted marks a feed that follows the settings. A request with only one side
    // given counts as none.
    free->Wanted = {};
    if (size.Width && size.Height)
        free->Wanted = {std::clamp(size.Width, kSmallest, kLargest), std::clamp(size.Height, kSmallest, kLargest)};
    // What the feeds share is made with the first of them, so a program without feeds pays nothing
    // for it. Prepare also takes the missing heap as a sign that there is nothing to do.
    if (!feeds.Staging.Get()) CreateShared();
    const auto index = static_cast<std::uint32_t>(free - feeds.Feeds.begin());
    if (!CreateTexture(index)) return -1;
    free->Alive = true;
    Log(LogLevel::Info, LogCategory::Renderer, "Camera feed {} (#313): {} x {}{}", index + 1, free->Size.Width,
        free->Size.Height, free->Wanted.Height ? "" : " (the settings' size)");
    return static_cast<std::int32_t>(index);
}

// Empties the slot and hands its contents to the caller, who then owns the texture and the UI
// descriptor. Neither is freed here, and frames still on the GPU may be using them. An index out
// of range or a dead feed gives an empty one.
CameraFeedState::Feed CameraFeedPass::Release(std::int32_t feed) {
    if (feed < 0 || feed >= static_cast<std::int32_t>(kMaxCameraFeeds)) return {};
    CameraFeedState::Feed& slot = m_Feeds.Feeds[static_cast<std::size_t>(feed)];
    if (!slot.Alive) return {};
    m_Textures.Release(slot.SceneTexture);
    return std::exchange(slot, {});
}

CameraFeedPicture CameraFeedPass::GetPicture(std::int32_t feed) const {
    if (feed < 0 || feed >= static_cast<std::int32_t>(kMaxCameraFeeds)) return {};
    const CameraFeedState::Feed& slot = m_Feeds.Feeds[static_cast<std::size_t>(feed)];
    if (!slot.Alive) return {};
    // The handles are given even when the picture is old; the last field tells whether it is
    // current. For that the feed must have been drawn, not be blank, and be no older than its last
    // rate allows, with a little room for rounding.
    const double age = m_Feeds.Clock - slot.LastRender;
    return {slot.Image.Gpu.ptr, slot.SceneTexture,
            slot.Timer.Started && !slot.Blank && age <= CameraFeedRateFactor(slot.LastRate) + 1e-4};
}

void CameraFeedPass::CreateShared() {
    CameraFeedState& feeds = m_Feeds;
    ID3D12Device5* const device = m_Context.Device();
    feeds.Staging.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kStagingFeeds + kMaxCameraFeeds, false,
                         "Camera Feed Staging Heap");
    feeds.Rtv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1, false, "Camera Feed RTV Heap");
    // View 0 is for the depth that the feeds share, view 1 for their shadow map.
    feeds.Dsv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 2, false, "Camera Feed DSV Heap");
    // One block for each feed that can be drawn in a frame, addressed by its place in Draws.
    feeds.Constants.Create(device, kMaxCameraFeeds * kFrameConstantsStride, "Camera Feed Constants");
    feeds.ShadowMap.Create(device, feeds.Shadow.Resolution, feeds.Shadow.Resolution, "Camera Feed Shadow Map",
                           feeds.Dsv.Cpu(1), m_Context.Bindless.Cpu(feeds.ShadowSlot));
    // Noted now so that the next Prepare doesn't take the present setting for a change and remake
    // the textures.
    feeds.SettingsHeight = ClampCameraFeedSize(m_Context.Settings.CameraFeeds.Height);
}

/// All pictures are drawn into the same targets, which only grow.
void CameraFeedPass::EnsureTargets(RenderSize size) {
    CameraFeedState& feeds = m_Feeds;
    if (size.Width <= feeds.Targets.Width && size.Height <= feeds.Targets.Height) return;
    // Each side grows by itself: after 1280 x 720, a feed of 512 x 1024 leads to 1280 x 1024. A
    // smaller feed uses the upper left part.
    const std::uint32_t width = std::max(size.Width, feeds.Targets.Width),
                        height = std::max(size.Height, feeds.Targets.Height);
    ID3D12Device5* const device = m_Context.Device();
    // Earlier frames may still be drawing into the targets that are replaced below.
    m_Context.WaitForGpu();
    for (std::uint32_t i = 0; i < 2; ++i) {
        feeds.Hdr[i] = CreatePicture(device, width, height, kHdrFormat, kShaderRead,
                                     i ? "Camera Feed HDR Scratch" : "Camera Feed HDR");
        device->CreateShaderResourceView(feeds.Hdr[i].Get(), nullptr, feeds.Staging.Cpu(i));
        device->CreateUnorderedAccessView(feeds.Hdr[i].Get(), nullptr, nullptr, feeds.Staging.Cpu(kStagingWrites + i));
    }
    device->CreateRenderTargetView(feeds.Hdr[0].Get(), nullptr, feeds.Rtv.Cpu(0));
    feeds.Depth.Create(device, width, height, "Camera Feed Depth", feeds.Dsv.Cpu(0), {});
    feeds.Targets = {width, height};
    constexpr double kBytesPerPixel = 2 * 8 + 4; // two pictures and the depth
    Log(LogLevel::Info, LogCategory::Renderer, "Camera feeds (#313): render targets {} x {} ({:.1f} MB)", width, height,
        kBytesPerPixel * width * height / (1 << 20));
}

// Makes or remakes the texture of a feed, fills it and points its views at it. When the creation
// throws, the feed keeps what it had and the result is false. Replacing a texture that was in use
// needs an idle GPU, for which Prepare waits before it calls this.
bool CameraFeedPass::CreateTexture(std::uint32_t index) {
    CameraFeedState& feeds = m_Feeds;
    CameraFeedState::Feed& feed = feeds.Feeds[index];
    const std::uint32_t followed = ClampCameraFeedSize(m_Context.Settings.CameraFeeds.Height);
    // Following the settings means 16:9 with an even width, which is why half the width is rounded
    // and then doubled: a height of 720 gives 2 * 640 = 1280.
    const RenderSize size =
        feed.Wanted.Height
            ? feed.Wanted
            : RenderSize{std::max(2u, 2 * static_cast<std::uint32_t>(std::lround(followed * 8.0 / 9))), followed};
    try {
        // Typeless, because the same texels are written and shown in the UI as plain UNORM but
        // read by surfaces as sRGB.
        feed.Texture = CreatePicture(m_Context.Device(), size.Width, size.Height, DXGI_FORMAT_R8G8B8A8_TYPELESS,
                                     D3D12_RESOURCE_STATE_COPY_DEST, feed.Name);
    } catch (const std::runtime_error&) {
        Log(LogLevel::Error, LogCategory::Renderer, "Camera feed: couldn't make its {} x {} texture", size.Width,
            size.Height);
        return false;
    }
    // Also takes the texture from the copy state that it was created in to shader-read, where
    // Resolve expects it.
    FillBlank(feed.Texture.Get());
    // The UI takes the colours as they are, surfaces turn them back into light.
    m_Textures.Release(std::exchange(feed.SceneTexture, kNoTexture));
    feed.SceneTexture = m_Textures.Add(feed.Texture, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, feed.Name);
    ShowInUi(feed);
    // The view has to name a format, since a typeless texture has none to take over, and sRGB
    // formats can't be written this way.
    D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
    uav.Format = kFeedFormat;
    uav.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D;
    uav.Texture2D = {};
    m_Context.Device()->CreateUnorderedAccessView(feed.Texture.Get(), nullptr, &uav,
                                                  feeds.Staging.Cpu(kStagingFeeds + index));
    feed.Size = size;
    // A fresh timer and the blank mark go with the new texture, which holds no picture until the
    // feed is drawn again.
    feed.Timer = {};
    feed.Blank = true;
    return true;
}

void CameraFeedPass::FillBlank(ID3D12Resource* texture) {
    const D3D12_RESOURCE_DESC desc = texture->GetDesc();
    D3D12_TEXTURE_COPY_LOCATION source{}, target{};
    UINT64 bytes = 0;
    // Rows in the buffer are padded to multiples of 256 bytes: 100 pixels take 400 bytes but start
    // 512 apart. The size covers this padding, and filling it too does no harm.
    m_Context.Device()->GetCopyableFootprints(&desc, 0, 1, 0, &source.PlacedFootprint, nullptr, nullptr, &bytes);
    const ComPtr<ID3D12Resource> staging = RHI::CreateUploadBuffer(m_Context.Device(), bytes, "Camera Feed Staging");
    const D3D12_RANGE noRead{};
    std::uint32_t* mapped = nullptr;
    D3D_CHECK(staging->Map(0, &noRead, reinterpret_cast<void**>(&mapped)));
    std::fill_n(mapped, bytes / sizeof kBlankPixel, kBlankPixel);
    staging->Unmap(0, nullptr);
    source.pResource = staging.Get();
    source.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
    target.pResource = texture;
    // The staging buffer dies with this method, so the copy must be over on the GPU when RunUpload
    // returns.
    m_Context.RunUpload([&](ID3D12GraphicsCommandList4* list) {
        list->CopyTextureRegion(&target, 0, 0, 0, &source, nullptr);
        ChangeState(list, texture, D3D12_RESOURCE_STATE_COPY_DEST, kShaderRead);
    });
}

void CameraFeedPass::ShowInUi(CameraFeedState::Feed& feed) {
    // The descriptor is taken once and rewritten for later textures, so the handle that the UI got
    // stays good when the size changes. With a full heap the feed goes without a UI image but
    // still works on surfaces; the next remake tries again.
    if (!feed.Image.Cpu.ptr) {
        if (m_Context.Heaps.Ui.IsFull()) {
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Camera feed: no room for its UI image (the UI descriptor heap is full)");
            return;
        }
        feed.Image = m_Context.Heaps.Ui.Allocate();
    }
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = RHI::DescribeView(kFeedFormat);
    m_Context.Device()->CreateShaderResourceView(feed.Texture.Get(), &view, feed.Image.Cpu);
}

void CameraFeedPass::CreatePipelines(PipelineQueue& queue) {
    queue.Add(m_Feeds.Resolve, ComputePipelineDesc{"Camera feed resolve PSO",
                                                   {"Post/CameraFeedResolve.hlsl", "CSMain", "cs_5_1", {}},
                                                   m_Context.PassRootSignature.Get()});
}

// ---- A frame ----

/// Chooses the feeds to draw now and writes their constants.
void CameraFeedPass::Prepare(const SceneView& view, FrameContext& frame, const FrameConstants& constants) {
    // Emptied before any return, so that AddPasses finds nothing left over from the last frame.
    CameraFeedState& feeds = m_Feeds;
    feeds.Draws.clear();
    feeds.Blanks.clear();
    // A long hitch counts as a quarter of a second at most, and a step that isn't finite as none,
    // which would otherwise spoil the clock for good.
    const float step = std::isfinite(view.DeltaTime) ? std::clamp(view.DeltaTime, 0.0f, 0.25f) : 0;
    feeds.Clock += step;
    m_Context.Statistics.FeedsRenderedSinceStart = feeds.Rendered;
    m_Context.Statistics.FeedsLive =
        static_cast<std::uint32_t>(std::ranges::count(feeds.Feeds, true, &CameraFeedState::Feed::Alive));
    if (view.CameraFeeds.empty() || !feeds.Staging.Get()) return;
    ProfileScope scope("Camera feeds");
    const std::uint32_t wanted = ClampCameraFeedSize(m_Context.Settings.CameraFeeds.Height);
    // Only feeds without a size of their own are remade, and the wait comes first because their
    // old textures may still be in use.
    if (std::exchange(feeds.SettingsHeight, wanted) != wanted) {
        m_Context.WaitForGpu();
        for (std::uint32_t i = 0; i < kMaxCameraFeeds; ++i)
            if (feeds.Feeds[i].Alive && !feeds.Feeds[i].Wanted.Height) CreateTexture(i);
    }

    // The head of the list is drawn; what is beyond the limit loses its picture once.
    const std::size_t limit = m_Context.Settings.CameraFeeds.Enabled ? m_Context.Settings.CameraFeeds.Limit : 0;
    const float most = ClampCameraFeedRate(m_Context.Settings.CameraFeeds.Rate);
    std::array<bool, kMaxCameraFeeds> requested{};
    // Entry i of considered, entries, timers and rates belongs to the same request; due holds such
    // indices, not feed numbers.
    std::vector<std::uint32_t> considered, entries, due;
    std::vector<CameraFeedTimer> timers;
    std::vector<float> rates;
    for (std::uint32_t i = 0; i < view.CameraFeeds.size(); ++i) {
        const CameraFeedView& entry = view.CameraFeeds[i];
        // The index is checked before it is used. The exchange comes last: it marks the feed and
        // skips further entries for it, so the first in the list wins.
        if (entry.Feed >= kMaxCameraFeeds || !feeds.Feeds[entry.Feed].Alive ||
            std::exchange(requested[entry.Feed], true))
            continue;
        const CameraFeedState::Feed& feed = feeds.Feeds[entry.Feed];
        if (considered.size() < limit) {
            considered.push_back(entry.Feed);
            entries.push_back(i);
            timers.push_back(feed.Timer);
            // A rate of 0, below 0 or not finite means as often as the settings allow; others are
            // held between 1 and that.
            rates.push_back(entry.Rate > 0 && std::isfinite(entry.Rate) ? std::clamp(entry.Rate, 1.0f, most) : most);
        } else if (!feed.Blank) {
            // Feeds that are blank already are left out, so the clearing isn't repeated each
            // frame. With feeds switched off the limit is 0 and all requested ones come here.
            feeds.Blanks.push_back(entry.Feed);
        }
    }
    ChooseDueCameraFeeds(timers, rates, step, due);
    // The choice worked on copies, so the advanced timers go back to their feeds, including those
    // that aren't due yet.
    for (std::size_t i = 0; i < considered.size(); ++i) feeds.Feeds[considered[i]].Timer = timers[i];

    feeds.Shadow.Valid = false;
    for (const std::uint32_t i : due) {
        CameraFeedState::Feed& feed = feeds.Feeds[considered[i]];
        // Done before any pass of this frame is recorded, since growing replaces the shared
        // targets.
        EnsureTargets(feed.Size);
        feed.LastRender = feeds.Clock;
        feed.LastRate = rates[i];
        feed.Blank = false;
        CameraFeedState::Draw& draw = feeds.Draws.emplace_back();
        draw.Feed = considered[i];
        draw.Entry = entries[i];
        // The draw's place in the list is also its block in the constant buffer, where Record
        // looks for it.
        WriteConstants(view, frame, constants, static_cast<std::uint32_t>(feeds.Draws.size() - 1));
    }
    feeds.Rendered += feeds.Draws.size();
    m_Context.Statistics.FeedsRequested = static_cast<std::uint32_t>(std::ranges::count(requested, true));
    m_Context.Statistics.FeedsRendered = static_cast<std::uint32_t>(feeds.Draws.size());
    m_Context.Statistics.FeedsRenderedSinceStart = feeds.Rendered;
}

void CameraFeedPass::WriteConstants(const SceneView& view, FrameContext& frame, const FrameConstants& constants,
                                    std::uint32_t index) {
    CameraFeedState& feeds = m_Feeds;
    CameraFeedState::Draw& draw = feeds.Draws[index];
    const CameraFeedView& entry = view.CameraFeeds[draw.Entry];
    const XMMATRIX intoView = XMLoadFloat4x4(&entry.View), projection = XMLoadFloat4x4(&entry.Projection);
    // Kept with the depth direction of the entry's own projection, because AddPasses takes the
    // culling planes from it; the reversed one below is only for the shaders.
    XMStoreFloat4x4(&draw.ViewProjection, intoView * projection);

    // Starts from the main picture's constants, so what isn't overwritten below, such as its
    // shadow cascades, holds for the feed too.
    auto c = std::make_unique<FrameConstants>(constants);
    const RenderSize size = feeds.Feeds[draw.Feed].Size;
    m_ProbeCaptures.FillView(*c, entry.CameraPosition, size.Height);
    c->IrradianceCount = static_cast<std::uint32_t>(m_Irradiance.Shading.size()); // also those that only it sees
    std::ranges::copy(m_Irradiance.Shading, c->IrradianceVolumes);
    const auto width = static_cast<float>(size.Width), height = static_cast<float>(size.Height);
    c->RenderSize = {width, height};
    c->InverseRenderSize = {1 / width, 1 / height};
    // Earlier sizes and matrices equal the present ones, as a feed keeps no history: nothing
    // appears to have moved.
    c->AllocatedSize = c->PreviousRenderSize = c->RenderSize;
    c->AllocatedScale = c->PreviousScale = {1, 1};

    // Depth runs from 1 at the near plane to 0, as in the main picture.
    XMFLOAT4X4 reversed = entry.Projection;
    // Replaces z by w - z. At the near plane z is 0, so depth becomes w / w = 1; at the far plane
    // z equals w and it becomes 0.
    for (int row = 0; row < 4; ++row) reversed.m[row][2] = reversed.m[row][3] - reversed.m[row][2];
    const XMMATRIX viewProjection = intoView * XMLoadFloat4x4(&reversed);
    XMStoreFloat4x4(&c->ViewProjection, XMMatrixTranspose(viewProjection));
    XMStoreFloat4x4(&c->InverseViewProjection, XMMatrixTranspose(XMMatrixInverse(nullptr, viewProjection)));
    c->PreviousViewProjection = c->UnjitteredViewProjection = c->PreviousUnjitteredViewProjection = c->ViewProjection;
    const XMMATRIX outOfView = XMMatrixInverse(nullptr, intoView);
    // The rows of the inverse view matrix are the camera's axes in the world.
    XMStoreFloat3(&c->CameraRight, XMVector3Normalize(outOfView.r[0]));
    XMStoreFloat3(&c->CameraUp, XMVector3Normalize(outOfView.r[1]));
    XMStoreFloat3(&c->CameraForward, XMVector3Normalize(outOfView.r[2]));

    // The main view's shadow maps serve, if it has any.
    if (constants.CascadeCount == 0)
        m_ProbeCaptures.FitShadow(view, view.CameraPosition, kShadowRadius, 8, feeds.ShadowSlot, feeds.Shadow, *c,
                                  true);
    // Each frame in flight has its own buffer, so the GPU isn't reading the block that is written
    // here.
    std::memcpy(feeds.Constants.Data[frame.Index] + std::size_t{index} * kFrameConstantsStride, c.get(), sizeof *c);
}

void CameraFeedPass::AddPasses(FrameContext& frame, const SceneView& view) {
    CameraFeedState& feeds = m_Feeds;
    if (feeds.Draws.empty() && feeds.Blanks.empty()) return;
    if (!feeds.Draws.empty()) {
        TraceScope scope("Camera feed draws");
        // Gathered once for all feeds and culled for each below. Single-sided items go first, so
        // Record changes the pipeline at most once between them; the stable partition keeps the
        // order within both groups.
        ProbeItems items = m_ProbeCaptures.CollectItems(view, true);
        std::ranges::stable_partition(items, [](const ProbeItem& item) { return !item.DoubleSided; });
        // Takes the items before culling, since something outside a feed's view can still throw a
        // shadow into it.
        m_ProbeCaptures.CollectCasters(items, feeds.Shadow);
        for (CameraFeedState::Draw& draw : feeds.Draws) {
            const CameraFeedView& entry = view.CameraFeeds[draw.Entry];
            const RenderSize size = feeds.Feeds[draw.Feed].Size;
            const Frustum planes = ExtractFrustum(draw.ViewProjection);
            // The picture's height spans 2 / Projection(1, 1) metres at a distance of 1 m. With
            // 720 rows and a scale of 1.732 a pixel covers 0.0016 m there, and 0.08 m at 50 m,
            // which then picks the mesh level.
            const float metresPerPixel = 2 / (static_cast<float>(size.Height) * entry.Projection(1, 1)); // at 1 m
            for (const ProbeItem& item : items) {
                if (!item.Visible || !BoxInFrustum(item.Box, planes)) continue;
                const float distance = DistanceToBox(entry.CameraPosition, item.Box);
                if (item.MaximumDistance > 0 && distance > item.MaximumDistance) continue;
                draw.Items.push_back(item);
                // Changes only this draw's copy, as another feed may see the item from nearer and
                // need a finer level.
                draw.Items.back().Mesh =
                    ChooseMeshLevel(m_Context.Meshes, view.Items[item.Item], metresPerPixel * distance);
            }
            // The passes run before the one that measures the exposure: while that starts anew, the last one known
            // serves.
            const float scale = ExposureScale(entry);
            // The full factor, for which the lens needs a number on the processor. With a scale of
            // 2 and a last known exposure of 0.5 it is 1.
            const float whole = entry.FixedExposure ? scale : scale * std::max(0.0001f, m_Context.History.Exposure[0]);
            draw.FollowsMain = !entry.FixedExposure && m_Context.History.HasExposure;
            // When the feed follows the main picture, only its own scale is passed, because
            // Resolve also binds the exposure target; the full factor would count the exposure
            // twice.
            draw.Exposure = draw.FollowsMain ? scale : whole;
            if (entry.Lens)
                draw.Lens = m_LensPass.Upload(frame, *entry.Lens, size.Width, size.Height, 1 / std::max(1e-6f, whole));
        }
    }

    // Named by feed rather than by draw, so a feed's timing keeps its name whichever others are
    // due.
    static constexpr const char* kNames[kMaxCameraFeeds] = {"Camera feed 1", "Camera feed 2", "Camera feed 3",
                                                            "Camera feed 4", "Camera feed 5", "Camera feed 6",
                                                            "Camera feed 7", "Camera feed 8"};
    if (feeds.Shadow.Valid)
        m_Context.Graph.AddPass(
            "Camera feed shadow",
            [this, &frame, &view](ID3D12GraphicsCommandList4* list) {
                m_Context.BindMainRootSignature(list, frame);
                // The first draw's block serves: a valid shadow was fitted while constants were
                // written, so there is at least one.
                list->SetGraphicsRootConstantBufferView(0, m_Feeds.Constants.Address(frame.Index));
                m_ProbeCaptures.RecordShadow(list, view, m_Feeds.Shadow, m_Feeds.ShadowMap, m_Feeds.Dsv.Cpu(1));
            },
            RenderGraph::Timed);
    // Only what other passes share is declared to the graph. The feeds' own targets change state
    // by hand in Record, which has to leave them as it found them for the next feed.
    for (std::uint32_t i = 0; i < feeds.Draws.size(); ++i)
        m_Context.Graph
            .AddPass(
                kNames[feeds.Draws[i].Feed],
                [this, &frame, &view, i](ID3D12GraphicsCommandList4* list) { Record(list, frame, view, i); },
                RenderGraph::Timed)
            .Use(m_Context.GraphOf(Target::Exposure), kShaderRead, RenderGraph::Read)
            .Use(m_Context.Shared.SunShadows, kShaderRead, RenderGraph::Read)
            .Use(m_Context.Shared.ReflectionProbes, kShaderRead, RenderGraph::Read);
    if (feeds.Blanks.empty()) return;
    m_Context.Graph.AddPass(
        "Camera feed blank",
        [this, &frame](ID3D12GraphicsCommandList4* list) {
            for (const std::uint32_t feed : m_Feeds.Blanks) {
                Resolve(list, frame, feed, {}, 0, kResolveBlank);
                // Set when the clearing is recorded, so a feed stays on the list until its picture
                // is really being removed.
                m_Feeds.Feeds[feed].Blank = true;
            }
        },
        RenderGraph::Timed);
}

void CameraFeedPass::Record(ID3D12GraphicsCommandList4* list, FrameContext& frame, const SceneView& view,
                            std::uint32_t index) {
    CameraFeedState& feeds = m_Feeds;
    const CameraFeedState::Draw& draw = feeds.Draws[index];
    const auto [width, height] = feeds.Feeds[draw.Feed].Size;
    const D3D12_GPU_VIRTUAL_ADDRESS constants =
        feeds.Constants.Address(frame.Index) + std::uint64_t{index} * kFrameConstantsStride;
    m_Context.BindMainRootSignature(list, frame);
    list->SetGraphicsRootConstantBufferView(0, constants);

    ChangeState(list, feeds.Hdr[0].Get(), kShaderRead, kRenderTarget);
    SetViewport(list, 0, 0, width, height);
    const D3D12_CPU_DESCRIPTOR_HANDLE rtv = feeds.Rtv.Cpu(0), dsv = feeds.Dsv.Cpu(0);
    list->OMSetRenderTargets(1, &rtv, FALSE, &dsv);
    // 0 is the far end of the reversed depth. The colour isn't cleared; the sky is drawn first
    // instead.
    list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
    list->SetPipelineState(m_Reflections.Sky.Get());
    list->DrawInstanced(3, 1, 0, 0);
    ID3D12PipelineState* bound = nullptr;
    for (const ProbeItem& item : draw.Items) {
        ID3D12PipelineState* const pipeline =
            (item.DoubleSided ? m_Reflections.CaptureDoubleSided : m_Reflections.CapturePipeline).Get();
        if (pipeline != bound) list->SetPipelineState(bound = pipeline);
        m_ProbeCaptures.DrawItem(list, view, item, 0);
    }
    ChangeState(list, feeds.Hdr[0].Get(), kRenderTarget, kShaderRead);

    std::uint32_t picture = 0;
    if (draw.Lens.ptr) {
        // The lens can't read and write the same picture, so it goes from the first to the second,
        // and Resolve then reads that one.
        ChangeState(list, feeds.Hdr[1].Get(), kShaderRead, kComputeWrite);
        m_LensPass.Record(frame, draw.Lens, feeds.Staging.Cpu(0), feeds.Staging.Cpu(kStagingWrites + 1), {}, width,
                          height);
        ChangeState(list, feeds.Hdr[1].Get(), kComputeWrite, kShaderRead);
        picture = 1;
    }
    Resolve(list, frame, draw.Feed, feeds.Staging.Cpu(picture), draw.Exposure,
            draw.FollowsMain ? kResolveMainExposure : kResolveFixed);
}

/// From light to the colours of a screen.
void CameraFeedPass::Resolve(ID3D12GraphicsCommandList4* list, FrameContext& frame, std::uint32_t feed,
                             D3D12_CPU_DESCRIPTOR_HANDLE picture, float exposure, std::uint32_t mode) {
    CameraFeedState& feeds = m_Feeds;
    ID3D12Resource* const texture = feeds.Feeds[feed].Texture.Get();
    const auto [width, height] = feeds.Feeds[feed].Size;
    ChangeState(list, texture, kShaderRead, kComputeWrite);
    m_Context.BindPassRootSignature(true, frame);
    list->SetPipelineState(feeds.Resolve.Get());
    // The exposure target is bound only in the mode that reads it; otherwise an empty handle holds
    // its place.
    const D3D12_CPU_DESCRIPTOR_HANDLE reads[] = {picture, mode == kResolveMainExposure
                                                              ? m_Context.GetTarget(Target::Exposure).Srv
                                                              : D3D12_CPU_DESCRIPTOR_HANDLE{}};
    const D3D12_CPU_DESCRIPTOR_HANDLE write = feeds.Staging.Cpu(kStagingFeeds + feed);
    m_Context.BindPassDescriptors(true, reads, {&write, 1});
    // Width in the lower and height in the upper 16 bits, so both must stay below 65536. The
    // exposure travels as the bits of its float, not as a rounded number.
    const std::uint32_t constants[] = {height << 16 | width, std::bit_cast<std::uint32_t>(exposure), mode, 0};
    list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
    // Rounded up to cover the edges: 1280 x 720 takes 160 x 90 groups, and a width of 1284 takes
    // 161.
    list->Dispatch((width + 7) / 8, (height + 7) / 8, 1);
    ChangeState(list, texture, kComputeWrite, kShaderRead);
}

} // namespace Engine
