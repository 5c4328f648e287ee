/*
 * Gives a cockpit's cameras their renderer feeds, then each frame fills the screens and asks the
 * scene view for the pictures in the feed order. Bind sizes m_Feeds and m_Lenses by camera index,
 * and Update uses the same index for cameras, order entries and feed states. Bind has to come
 * before Update, and again when the cockpit changes; until then Update leaves the screens blank.
 * The view gets pointers into m_Lenses, so it must be used up before a Release or a Bind to
 * another cockpit.
 */
#include "Cockpit/CockpitFeeds.h"

#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include "Renderer/Renderer.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;

namespace {

// Bind stops at this many feeds; cameras beyond it keep -1 and get no picture.
constexpr std::size_t kMostFeeds = 8;
constexpr float kPictureAspect = 16.0f / 9;

const char* FeedName(FeedSlot slot) {
    constexpr const char* kNames[] = {"Feed (left screen)", "Feed (right screen)", "Feed (overhead)"};
    return kNames[static_cast<std::size_t>(slot)];
}

/// From the lens outward, with +y up.
XMFLOAT4X4 ViewFrom(const MechState& mech, const CockpitCamera& camera, const XMFLOAT3& position) {
    // The transform for normals leaves out the cabin's position, so just its turn acts on the
    // direction; normalizing takes out any scale.
    const XMFLOAT3 local = camera.Direction();
    const XMVECTOR direction = XMVector3Normalize(
        XMVector3TransformNormal(XMVectorSet(local.x, local.y, local.z, 0), CockpitCabinTransform(mech)));
    XMFLOAT4X4 view;
    XMStoreFloat4x4(&view, XMMatrixLookToLH(XMVectorSet(position.x, position.y, position.z, 1), direction,
                                            XMVectorSet(0, 1, 0, 0)));
    return view;
}

XMFLOAT4X4 ProjectionOf(const CockpitCamera& camera) {
    XMFLOAT4X4 projection;
    // Clamped in degrees before the conversion, so 0 becomes 5 and 180 becomes 150; a perspective
    // matrix breaks down at both of those extremes.
    XMStoreFloat4x4(&projection, XMMatrixPerspectiveFovLH(std::clamp(camera.FovV, 5.0f, 150.0f) * kRadiansPerDegree,
                                                          kPictureAspect, 0.3f, 2000));
    return projection;
}

} // namespace

void CockpitFeeds::Bind(Engine::Renderer& renderer, const CockpitDef& cockpit) {
    // A changed camera count forces a rebuild even for the same unit, because the vectors are
    // indexed by camera.
    if (m_Bound && m_Unit == cockpit.Unit && m_Feeds.size() == cockpit.Cameras.size()) return;
    Release(renderer);
    m_Unit = cockpit.Unit;
    m_Bound = true;
    m_Feeds.assign(cockpit.Cameras.size(), -1);
    m_Lenses.assign(cockpit.Cameras.size(), {});
    std::size_t count = 0;
    for (std::size_t i = 0; i < cockpit.Cameras.size() && count < kMostFeeds; ++i) {
        const std::optional<FeedSlot> slot = FeedSlotOf(cockpit, cockpit.Cameras[i]);
        if (!slot) continue;
        m_Feeds[i] = renderer.CreateCameraFeed(FeedName(*slot));
        // A failed feed is negative; it adds 0 and does not use up the limit.
        count += m_Feeds[i] >= 0;
    }
    LogGame("Feeds: the {}'s {} camera feed{}", cockpit.Unit, count, count == 1 ? "" : "s");
}

void CockpitFeeds::Release(Engine::Renderer& renderer) {
    for (const std::int32_t feed : m_Feeds)
        if (feed >= 0) renderer.ReleaseCameraFeed(feed);
    m_Feeds.clear();
    m_Lenses.clear();
    m_Bound = false;
    Clear();
}

void CockpitFeeds::Update(const Engine::Renderer& renderer, const FeedRequest& request, Engine::SceneView& view) {
    Clear();
    const CockpitDef& cockpit = request.Cockpit;
    if (cockpit.Unit != m_Unit || cockpit.Cameras.size() != m_Feeds.size()) return;
    for (std::size_t i = 0; i < m_Feeds.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        const std::optional<FeedSlot> slot = FeedSlotOf(cockpit, camera);
        if (m_Feeds[i] < 0 || !slot) continue;
        FeedScreen& screen = Screens[static_cast<std::size_t>(*slot)];
        if (screen.Bound) continue; // the first camera of a screen has it
        const Engine::CameraFeedPicture picture = renderer.GetCameraFeed(m_Feeds[i]);
        screen = {.Bound = true,
                  .Texture = picture.Texture,
                  .Live = picture.Live,
                  .Lost = request.Cameras.IsLost(camera),
                  .Rate = camera.RefreshHz,
                  .Name = camera.Name,
                  .Monochrome = camera.Color == CameraColor::MonoGreen};
    }

    for (const FeedOrderEntry& entry : request.Order) {
        // The index is checked first, because m_Feeds is then read with it.
        if (entry.Camera >= m_Feeds.size() || m_Feeds[entry.Camera] < 0) continue;
        const CockpitCamera& camera = cockpit.Cameras[entry.Camera];
        const XMFLOAT3 position = ProjectIntoCamera(request.Mech, camera, request.Boxes);
        Engine::LensLayers& lens = m_Lenses[entry.Camera];
        // A camera without a state keeps the lens layers it had.
        if (entry.Camera < request.States.size()) FeedLens(request.States[entry.Camera], lens);
        view.CameraFeeds.push_back({.Feed = static_cast<std::uint32_t>(m_Feeds[entry.Camera]),
                                    .View = ViewFrom(request.Mech, camera, position),
                                    .Projection = ProjectionOf(camera),
                                    .CameraPosition = position,
                                    .Rate = entry.Rate,
                                    .Lens = lens.HasAny() ? &lens : nullptr});
    }
}
