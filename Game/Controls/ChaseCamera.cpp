/*
 * Places the player's view each frame, on a boom behind the mech or at an eye in its cockpit.
 * Update takes the targets from the mech, turns them into view angles, finds the eye and then sets
 * Position and Target; in a cabin it finally places the cabin and the pilot's head. A Frame
 * carries the values from step to step, while the follow, look, orbit, shake, zoom and boom length
 * last between updates. HasPrevious tells whether there is an earlier frame to blend from.
 * MakeCamera and IsInView use the results, so they need an Update first.
 */
#include "Controls/ChaseCamera.h"

#include "Mech/CameraHealth.h"

#include "Physics/CollisionWorld.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <vector>

using DirectX::XMFLOAT3;

namespace {

constexpr float kSteepest = 85;        // degrees, so that the view never turns over
constexpr float kEyeAboveRing = 1.05f; // metres above the place of a panoramic cabin

XMFLOAT3 Add(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
XMFLOAT3 Subtract(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
XMFLOAT3 Scale(const XMFLOAT3& a, float s) {
    return {a.x * s, a.y * s, a.z * s};
}
float Length(const XMFLOAT3& a) {
    return std::sqrt(a.x * a.x + a.y * a.y + a.z * a.z);
}
XMFLOAT3 Level(const GroundVector& v) {
    return {v.X, 0, v.Z};
}

// The order matters: forward by right gives up, as PlaceCabin needs.
XMFLOAT3 Cross(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// Pitch grows downward, hence the minus: 30 degrees gives a y of -0.5. The cosine shortens the
// level part to match.
XMFLOAT3 Direction(float heading, float pitch) {
    const float radians = pitch * kRadiansPerDegree;
    const GroundVector forward = ForwardOf(heading) * std::cos(radians);
    return {forward.X, -std::sin(radians), forward.Z};
}

// Levels 0, 1 and 2 zoom by 1, 2 and 4; others take the nearest.
float ZoomOfLevel(int level) {
    return static_cast<float>(1 << std::clamp(level, 0, 2));
}

/// A walking mech leans from foot to foot: -1..1, to the right.
float SwayOf(const MechState& mech) {
    const float top = mech.Class.TopSpeed();
    // Also keeps the divisions below from a zero stride or top speed.
    if (!(mech.Class.StrideLength > 0) || !(top > 0)) return 0;
    // Half a sine wave for each stride, strongest in its middle and scaled by speed. Halfway
    // through a stride at half the top speed the sway is 0.5.
    const float sway = std::sin(DirectX::XM_PI * mech.StepDistance / mech.Class.StrideLength) *
                       Limit(std::abs(mech.Speed) / top, 0, 1);
    return mech.LeftNext ? sway : -sway;
}

} // namespace

/// What one update works out on its way.
struct ChaseCamera::Frame {
    float Dt = 0;
    const MechState* Mech = nullptr;
    const CockpitDef* Cockpit = nullptr;
    // What the view is to follow, before any lag.
    float TargetYaw = 0, TargetPitch = 0;
    // BaseYaw leaves out the turn of the pilot's head, ViewYaw has it.
    float BaseYaw = 0, ViewYaw = 0, ViewPitch = 0;
    XMFLOAT3 Forward, Right; // level, of the base heading
    // Set only in the cockpit view, the one place where it is read.
    XMFLOAT3 Sway;
};

void ChaseCamera::Update(float dt, const MechState& mech, const Engine::CollisionWorld* world, float shakeFactor) {
    Frame frame;
    frame.Dt = dt;
    frame.Mech = &mech;
    // Comes first, because it settles Cockpit and SelectedCamera, on which the later choices rest.
    ReadMech(frame);
    Zoom(dt);
    Turn(frame);
    Shake.Update(dt, mech.Footsteps, shakeFactor * (IsCockpitView() ? Tuning.CockpitShake : 1.0f), Tuning);

    // Where the view stands.
    XMFLOAT3 eye;
    if (IsCockpitView()) {
        frame.Sway = Scale(frame.Right, SwayOf(mech) * Tuning.CockpitSway);
        eye = CockpitEye(frame);
        BoomLength = 0;
    } else {
        eye = ChaseEye(frame, world);
    }
    Position = Add(eye, Shake.Offset);
    // However low the boom, the eye or the shake would put it, the view stays at least a metre
    // above the mech's Position.
    Position.y = std::max(Position.y, mech.Position.y + 1.0f);

    // Where it looks.
    const bool fromEye = IsInCabin() || (IsCockpitView() && SelectedCamera >= 0);
    const float ahead = Tuning.LookAhead;
    Target = Add(fromEye ? eye : Anchor, Scale(Direction(frame.ViewYaw, frame.ViewPitch), ahead));
    // The same shift as for Position, so that the offset moves the view without turning it.
    Target = Add(Target, Shake.Offset);
    // Moving the far point sideways is what turns the view: 3 degrees at 60 m are 3.1 m.
    Target = Add(Target, Scale(frame.Right, ahead * std::tan(Shake.Yaw * kRadiansPerDegree)));
    Target.y += ahead * std::tan(Shake.Pitch * kRadiansPerDegree);

    // Stays zero outside a cabin.
    HeadOffset = {};
    // Needs the finished Position and Target, since it shifts both.
    if (IsInCabin()) PlaceCabin(frame);
    // Last, so that every step above could still tell a first frame.
    HasPrevious = true;
}

void ChaseCamera::ReadMech(Frame& frame) {
    const MechState& mech = *frame.Mech;
    // Mixes along the short way round: torso 350, sight 10 and a FollowAim of 0.5 give 360, not
    // 180.
    frame.TargetYaw = mech.TorsoHeading + Tuning.FollowAim * Wrap180(mech.SightHeading - mech.TorsoHeading);
    frame.TargetPitch = mech.AimPitch;

    frame.Cockpit = &CockpitFor(mech.Class.Name);
    Cockpit = frame.Cockpit->Kind;
    // Kept for Limits, which AddLook calls between updates.
    m_CockpitLimits = {frame.Cockpit->Look.x, frame.Cockpit->Look.y, frame.Cockpit->Look.z};
    const std::vector<CockpitCamera>& cameras = frame.Cockpit->Cameras;
    // Another mech may have fewer cameras; -1 goes back to the main view.
    if (SelectedCamera >= static_cast<int>(cameras.size())) SelectedCamera = -1;
    if (IsCockpitView() && SelectedCamera >= 0) {
        frame.TargetYaw += cameras[SelectedCamera].Yaw;
        // A camera's own pitch grows upward, hence the minus. It replaces the aim's pitch, while
        // the yaw above is added to the torso's.
        frame.TargetPitch = -cameras[SelectedCamera].Pitch;
    }
    Anchor = {mech.Position.x, mech.Position.y + 0.92f * mech.CurrentHeight(), mech.Position.z};
}

void ChaseCamera::Zoom(float dt) {
    const float wanted = ZoomOfLevel(ZoomLevel);
    // The first frame takes the wanted zoom at once, later ones glide there.
    ZoomFactor = HasPrevious ? ZoomFactor + (wanted - ZoomFactor) * BlendShare(dt, Tuning.ZoomSeconds) : wanted;
}

/// Where the view looks, before the shake.
void ChaseCamera::Turn(Frame& frame) {
    // Only the chase view lags. The cockpit snaps in every frame, since its view is fixed to the
    // mech.
    if (HasPrevious && !IsCockpitView())
        Follow.Update(frame.Dt, frame.TargetYaw, frame.TargetPitch, Tuning.FollowSeconds);
    else
        Follow.Snap(frame.TargetYaw, frame.TargetPitch);

    if (IsCockpitView()) {
        // Each view clears the other's extra turn, so none is left over after a change of view.
        Idle = {};
        Look.Return(frame.Dt, Tuning.CockpitLookReturn);
        // The base stays without the look, so sway and the eye's forward shift don't swing round
        // with the head.
        frame.BaseYaw = Follow.Yaw;
        frame.ViewYaw = Follow.Yaw + Look.Yaw;
        frame.ViewPitch = Limit(Follow.Pitch + Look.Pitch, -kSteepest, kSteepest);
    } else {
        Look.Yaw = Look.Pitch = 0;
        Idle.Return(frame.Dt, Tuning.IdleOrbitReturn);
        // Here the orbit belongs to the base, which carries the boom round the mech.
        frame.BaseYaw = frame.ViewYaw = Follow.Yaw + Idle.Yaw;
        frame.ViewPitch = Idle.Pitch != 0 ? Limit(Follow.Pitch + Idle.Pitch, -kSteepest, kSteepest) : Follow.Pitch;
    }
    frame.Forward = Level(ForwardOf(frame.BaseYaw));
    frame.Right = Level(RightOf(frame.BaseYaw));
}

// The cases go by rank: a monitor cockpit keeps its eye even with a camera selected, and a
// selected camera goes before the panoramic and the plain eye.
XMFLOAT3 ChaseCamera::CockpitEye(const Frame& frame) const {
    const MechState& mech = *frame.Mech;
    if (Cockpit == CockpitKind::Monitor) {
        XMFLOAT3 eye = Add(CockpitEyeTransform(mech), Scale(frame.Forward, Tuning.CockpitHeadForward));
        eye.y += Tuning.CockpitHeadUp;
        return Add(eye, frame.Sway);
    }
    const std::vector<CockpitCamera>& cameras = frame.Cockpit->Cameras;
    if (SelectedCamera >= 0 && static_cast<std::size_t>(SelectedCamera) < cameras.size()) {
        std::array<SectionBox, 9> boxes;
        mech.SectionBoxes(boxes);
        return Add(ProjectIntoCamera(mech, cameras[static_cast<std::size_t>(SelectedCamera)], boxes), frame.Sway);
    }
    if (Cockpit == CockpitKind::Panoramic) {
        XMFLOAT3 eye = Scale(frame.Cockpit->Offset, CockpitScale(mech));
        // Added after the scaling, so CockpitScale doesn't change this height.
        eye.y += kEyeAboveRing;
        return Add(CockpitPoint(mech, eye), frame.Sway);
    }
    const float height = mech.CurrentHeight() * frame.Cockpit->EyeHeight;
    const XMFLOAT3 eye{mech.Position.x, mech.Position.y + height, mech.Position.z};
    // CockpitForward holds for a mech 12 m tall; one of 6 m gets half of it.
    return Add(Add(eye, Scale(frame.Forward, mech.Class.Height / 12 * Tuning.CockpitForward)), frame.Sway);
}

XMFLOAT3 ChaseCamera::ChaseEye(const Frame& frame, const Engine::CollisionWorld* world) {
    float back = Tuning.Distance, up = Tuning.Height;
    // The orbit changes the elevation and keeps the radius. With 18 back, 6 up and 30 degrees
    // more, the radius of 19 now gives 12.6 back and 14.2 up.
    if (Idle.Pitch != 0) {
        const float radius = std::hypot(back, up);
        const float elevation = std::atan2(up, back) + Idle.Pitch * kRadiansPerDegree;
        back = radius * std::cos(elevation);
        up = radius * std::sin(elevation);
    }
    XMFLOAT3 boom = Subtract(Scale(frame.Right, Shoulder * Tuning.RightOffset), Scale(frame.Forward, back));
    boom.y += up;
    const float wanted = Length(boom);
    // A boom without length has no direction to divide out.
    if (!(wanted > 0)) {
        BoomLength = 0;
        return Anchor;
    }

    // In at once, out smoothly.
    const XMFLOAT3 direction = Scale(boom, 1.0f / wanted);
    float length = wanted;
    if (world) length = Clearance(*world, Anchor, direction, wanted, Tuning.CollisionMargin);
    // A shorter boom applies at once, or the camera would stay behind the obstacle for some
    // frames. A longer one is blended: from 5 towards 19 with a share of a half gives 12.
    if (HasPrevious && length >= BoomLength)
        length = BoomLength + (length - BoomLength) * BlendShare(frame.Dt, Tuning.PullOutSeconds);
    BoomLength = length;
    return Add(Anchor, Scale(direction, length));
}

/// The cabin takes the part of the shake that the pilot's head doesn't.
void ChaseCamera::PlaceCabin(const Frame& frame) {
    // The head's share is how far the eye moves against the cabin, at most CockpitJolt. With 0.35
    // and a limit of 0.08, a shake of 0.4 m gives 0.14, cut to 0.08, and the cabin moves the other
    // 0.32.
    const float headShare = Limit(Tuning.CockpitHeadMotion, 0, 1);
    XMFLOAT3 jolt = Scale(Add(Shake.Offset, frame.Sway), headShare);
    if (const float length = Length(jolt); length > Tuning.CockpitJolt && length > 1e-6f)
        jolt = Scale(jolt, Tuning.CockpitJolt / length);
    // Position already has the whole shake, so taking the jolt off leaves the cabin's part.
    XMFLOAT3 origin = Subtract(Position, jolt);

    const float rest = 1.0f - headShare;
    // Built from Follow without the look, so the cabin stays put while the pilot turns his head.
    const XMFLOAT3 forward =
        Direction(Follow.Yaw + rest * Shake.Yaw, Limit(Follow.Pitch + rest * Shake.Pitch, -kSteepest, kSteepest));
    // Above zero, because the pitch stops at 85 degrees. The right axis is level, so the cabin
    // doesn't roll.
    const float level = std::hypot(forward.x, forward.z);
    const XMFLOAT3 right{forward.z / level, 0, -forward.x / level};
    const XMFLOAT3 up = Cross(forward, right);
    const auto inWorld = [&](float x, float y, float z) {
        return Add(Add(Scale(right, x), Scale(up, y)), Scale(forward, z));
    };
    if (Cockpit == CockpitKind::Monitor) {
        // The origin goes back from the eye by the eye's place in the cabin and the head settings,
        // the same ones that CockpitEye added.
        origin = Subtract(
            origin, inWorld(kCabinEye.x, kCabinEye.y + Tuning.CockpitHeadUp, kCabinEye.z + Tuning.CockpitHeadForward));
    }
    // One axis to a row and the origin in the last, for row vectors.
    Cabin = {{{right.x, right.y, right.z, 0},
              {up.x, up.y, up.z, 0},
              {forward.x, forward.y, forward.z, 0},
              {origin.x, origin.y, origin.z, 1}}};

    // After the cabin is set, so the head moves within it. Position and Target shift alike, which
    // keeps the direction of the view.
    HeadOffset = HeadOffsetFor(Tuning, Look.Yaw, Look.Pitch);
    const XMFLOAT3 moved = inWorld(HeadOffset.x, HeadOffset.y, HeadOffset.z);
    Position = Add(Position, moved);
    Target = Add(Target, moved);
}

float ChaseCamera::EffectiveFov() const {
    const float base = IsCockpitView() ? Tuning.CockpitFov : Tuning.Fov;
    // Without zoom the base comes back exactly, free of rounding.
    if (ZoomFactor == 1) return base;
    // Zoom divides the tangent of the half angle, not the angle, so the picture grows by that
    // factor: 70 degrees at zoom 2 give 38.6.
    return 2.0f * std::atan(std::tan(base * 0.5f * kRadiansPerDegree) / ZoomFactor) * kDegreesPerRadian;
}

void ChaseCamera::MakeCamera(Engine::Camera& camera) const {
    camera.FovY = EffectiveFov() * kRadiansPerDegree;
    // The cabin is close to the eye and needs a nearer plane, which must stay above zero for the
    // projection.
    camera.NearZ = IsInCabin() ? std::max(0.01f, Tuning.CockpitNear) : 0.3f;
    camera.FarZ = 2500;
    camera.LookAt(Position, Target);
}

// Tests against a 16:9 picture, whatever the window's shape. Depth beyond the far plane and things
// in between aren't considered.
bool ChaseCamera::IsInView(const XMFLOAT3& point) const {
    Engine::Camera camera;
    MakeCamera(camera);
    const auto transform = [](const DirectX::XMFLOAT4& p, const DirectX::XMFLOAT4X4& m) {
        const auto column = [&](int c) { return p.x * m(0, c) + p.y * m(1, c) + p.z * m(2, c) + p.w * m(3, c); };
        return DirectX::XMFLOAT4{column(0), column(1), column(2), column(3)};
    };
    const DirectX::XMFLOAT4 seen = transform({point.x, point.y, point.z, 1}, camera.ViewMatrix());
    const DirectX::XMFLOAT4 drawn = transform(seen, camera.ProjectionMatrix(16.0f / 9));
    // A w of zero or less is at or behind the eye, where the division would mirror the point into
    // the picture.
    return drawn.w > 0 && std::abs(drawn.x / drawn.w) <= 1 && std::abs(drawn.y / drawn.w) <= 1;
}

// A monitor cockpit always shows its cabin and a plain one doesn't; the others show it until a
// camera is selected.
bool ChaseCamera::IsInCabin() const {
    if (!IsCockpitView()) return false;
    return Cockpit == CockpitKind::Monitor || (Cockpit != CockpitKind::Plain && SelectedCamera < 0);
}

LookLimits ChaseCamera::Limits() const {
    const float cone = std::max(0.0f, Tuning.CockpitLookCone);
    if (Cockpit == CockpitKind::Plain) return {cone, cone, cone};
    // The cockpit's own limit wins if it is above zero, otherwise the tuning's counts, and a
    // negative one becomes 0.
    const auto choose = [](float own, float usual) { return std::max(0.0f, own > 0 ? own : usual); };
    return {choose(m_CockpitLimits.Yaw, Tuning.CockpitLookYaw), choose(m_CockpitLimits.Up, Tuning.CockpitLookUp),
            choose(m_CockpitLimits.Down, Tuning.CockpitLookDown)};
}

void ChaseCamera::AddLook(float yaw, float pitch) {
    Look.Turn(yaw, pitch, Limits());
}

void ChaseCamera::ToggleView() {
    // Lets the next Update set angles, zoom and boom at once instead of gliding over from the
    // other view.
    HasPrevious = false;
    View = IsCockpitView() ? ViewMode::Chase : ViewMode::Cockpit;
}

void ChaseCamera::CycleCockpitCamera(std::span<const CockpitCamera> cameras, int direction,
                                     const std::function<bool(const CockpitCamera&)>& isLost) {
    if (cameras.empty() || direction == 0) return;
    const int count = static_cast<int>(cameras.size());
    // The first camera with the main role, or the first of all if none has it.
    const auto found = std::ranges::find(cameras, CameraRole::Main, &CockpitCamera::Role);
    const int main = found == cameras.end() ? 0 : static_cast<int>(found - cameras.begin());
    int camera = SelectedCamera >= 0 && SelectedCamera < count ? SelectedCamera : main;
    for (int step = 0; step < count; ++step) {
        // Adding count - 1 steps back without a negative remainder: of 4 cameras, 0 goes to 3.
        camera = (camera + (direction > 0 ? 1 : count - 1)) % count;
        // The main camera is taken even if lost, so the search stops there at the latest.
        if (camera == main || !isLost || !isLost(cameras[static_cast<std::size_t>(camera)])) break;
    }
    // The main camera is stored as -1, which the rest of the class takes for the cockpit's own
    // view.
    SelectedCamera = camera == main ? -1 : camera;
}

void ChaseCamera::AddHitShake(float amount) {
    if (!IsCockpitView()) return;
    // The amount is held to 0..1 before the tuning scales it, and a negative setting adds nothing.
    Shake.Add(std::max(0.0f, Limit(amount, 0, 1) * Tuning.CockpitHitShake));
}

// Sweeps a small box along the boom and returns how far it gets, from 0 to `length`.
float ChaseCamera::Clearance(const Engine::CollisionWorld& world, const XMFLOAT3& from, const XMFLOAT3& direction,
                             float length, float margin) {
    if (!(length > 0)) return 0;
    margin = std::max(0.001f, margin);
    const Engine::CollisionShape probe = Engine::CollisionShape::MakeBox({margin, margin, margin});

    // A body that the probe starts inside isn't in the way: the mech stands against it.
    std::vector<Engine::ColliderId> passed;
    Engine::QueryFilter filter;
    filter.LayerMask = 1u << Engine::kLayerWorld;
    // Each try leaves out one more body that the box began in. After four of them the full length
    // is returned.
    for (int attempt = 0; attempt < 4; ++attempt) {
        const auto hit = world.ShapeCast(probe, {from, {0, 0, 0, 1}}, direction, length, filter);
        if (!hit) return length;
        if (!hit->StartedInside) return std::min(length, hit->Distance);
        passed.push_back(hit->Collider);
        // Holds `passed` by reference, so the list must outlive the filter.
        filter.Accept = [&passed](Engine::ColliderId id, const Engine::ColliderDesc&) {
            return std::ranges::find(passed, id) == passed.end();
        };
    }
    return length;
}

std::string FormatCameraLabel(const ChaseCamera& camera, std::span<const CockpitCamera> cameras) {
    // No label for the main view, nor for an index outside this list.
    if (camera.SelectedCamera < 0 || camera.SelectedCamera >= static_cast<int>(cameras.size())) return {};
    // Numbers count from 1 for the player, so index 1 reads CAM 2.
    return fmt::format("CAM {} - {}", camera.SelectedCamera + 1, cameras[camera.SelectedCamera].Name);
}
