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

XMFLOAT3 Cross(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

XMFLOAT3 Direction(float heading, float pitch) {
    const float radians = pitch * kRadiansPerDegree;
    const GroundVector forward = ForwardOf(heading) * std::cos(radians);
    return {forward.X, -std::sin(radians), forward.Z};
}

/// A lasting wobble in -1..1, another one for each channel.
float ShakeNoise(float clock, float channel) {
    return (0.6f * std::sin(2.31f * clock + 1.7f * channel) + std::sin(clock + channel) +
            0.3f * std::sin(4.73f * clock + 2.9f * channel)) /
           1.9f;
}

float ZoomOfLevel(int level) {
    return static_cast<float>(1 << std::clamp(level, 0, 2));
}

} // namespace

/// What one update works out on its way.
struct ChaseCamera::Frame {
    float Dt = 0;
    const MechState* Mech = nullptr;
    const CockpitDef* Cockpit = nullptr;
    float TargetYaw = 0, TargetPitch = 0;
    float BaseYaw = 0, ViewYaw = 0, ViewPitch = 0;
    XMFLOAT3 Forward, Right; // level, of the base heading
    XMFLOAT3 ShakeOffset;
    float ShakeYaw = 0, ShakePitch = 0;
    XMFLOAT3 Sway;
};

float FollowLag(float current, float target, float targetStep, float dt, float seconds) {
    if (!(seconds > 0) || !(dt > 0)) return target;
    const float lag = targetStep / dt * seconds;
    return (target - lag) + std::exp(-dt / seconds) * (current - (target - targetStep) + lag);
}

void ChaseCamera::Update(float dt, const MechState& mech, const Engine::CollisionWorld* world, float shakeFactor) {
    Frame frame;
    frame.Dt = dt;
    frame.Mech = &mech;
    ReadMech(frame);
    ShakeTime += dt;
    Follow(frame);
    Zoom(dt);
    ReturnLookAndOrbit(dt);
    ChooseAngles(frame);
    Shake(frame, shakeFactor);

    // Where the view stands.
    XMFLOAT3 eye;
    if (IsCockpitView()) {
        Sway(frame);
        eye = CockpitEye(frame);
        BoomLength = 0;
    } else {
        eye = ChaseEye(frame, world);
    }
    Position = Add(eye, frame.ShakeOffset);
    Position.y = std::max(Position.y, mech.Position.y + 1.0f);

    // Where it looks.
    const bool fromEye = IsInCabin() || (IsCockpitView() && SelectedCamera >= 0);
    const float ahead = Tuning.LookAhead;
    Target = Add(fromEye ? eye : Anchor, Scale(Direction(frame.ViewYaw, frame.ViewPitch), ahead));
    Target = Add(Target, frame.ShakeOffset);
    Target = Add(Target, Scale(frame.Right, ahead * std::tan(frame.ShakeYaw * kRadiansPerDegree)));
    Target.y += ahead * std::tan(frame.ShakePitch * kRadiansPerDegree);

    HeadOffset = {};
    if (IsInCabin()) PlaceCabin(frame);
    HasPrevious = true;
}

void ChaseCamera::ReadMech(Frame& frame) {
    const MechState& mech = *frame.Mech;
    frame.TargetYaw = mech.TorsoHeading + Tuning.FollowAim * Wrap180(mech.SightHeading - mech.TorsoHeading);
    frame.TargetPitch = mech.AimPitch;

    frame.Cockpit = &CockpitFor(mech.Class.Name);
    Cockpit = frame.Cockpit->Kind;
    CockpitLook = {frame.Cockpit->Look.x, frame.Cockpit->Look.y, frame.Cockpit->Look.z};
    const std::vector<CockpitCamera>& cameras = frame.Cockpit->Cameras;
    if (SelectedCamera >= static_cast<int>(cameras.size())) SelectedCamera = -1;
    if (IsCockpitView() && SelectedCamera >= 0) {
        frame.TargetYaw += cameras[SelectedCamera].Yaw;
        frame.TargetPitch = -cameras[SelectedCamera].Pitch;
    }
}

void ChaseCamera::Follow(const Frame& frame) {
    const MechState& mech = *frame.Mech;
    if (!HasPrevious || IsCockpitView()) {
        FollowYaw = frame.TargetYaw;
        FollowPitch = frame.TargetPitch;
    } else {
        // Relative to the view, so that it always turns the short way.
        FollowYaw =
            Wrap180(FollowYaw + FollowLag(0, Wrap180(frame.TargetYaw - FollowYaw),
                                          Wrap180(frame.TargetYaw - LastTargetYaw), frame.Dt, Tuning.FollowSeconds));
        FollowPitch = FollowLag(FollowPitch, frame.TargetPitch, frame.TargetPitch - LastTargetPitch, frame.Dt,
                                Tuning.FollowSeconds);
    }
    LastTargetYaw = frame.TargetYaw;
    LastTargetPitch = frame.TargetPitch;
    Anchor = {mech.Position.x, mech.Position.y + 0.92f * mech.CurrentHeight(), mech.Position.z};
}

void ChaseCamera::Zoom(float dt) {
    const float wanted = ZoomOfLevel(ZoomLevel);
    ZoomFactor = HasPrevious ? ZoomFactor + (wanted - ZoomFactor) * BlendShare(dt, Tuning.ZoomSeconds) : wanted;
}

void ChaseCamera::ReturnLookAndOrbit(float dt) {
    if (!IsCockpitView()) {
        LookYaw = LookPitch = 0;
    } else if (!FreeLookHeld) {
        const float kept = 1.0f - BlendShare(dt, Tuning.CockpitLookReturn);
        LookYaw *= kept;
        LookPitch *= kept;
    }

    if (IsCockpitView()) {
        Orbiting = false;
        IdleTime = OrbitYaw = OrbitPitch = 0;
    } else if (!Orbiting && (OrbitYaw != 0 || OrbitPitch != 0)) {
        const float kept = 1.0f - BlendShare(dt, Tuning.IdleOrbitReturn);
        OrbitYaw *= kept;
        OrbitPitch *= kept;
        if (std::abs(OrbitYaw) < 0.01f && std::abs(OrbitPitch) < 0.01f) OrbitYaw = OrbitPitch = 0;
    }
}

void ChaseCamera::ChooseAngles(Frame& frame) {
    if (IsCockpitView()) {
        frame.BaseYaw = FollowYaw;
        frame.ViewYaw = FollowYaw + LookYaw;
        frame.ViewPitch = Limit(FollowPitch + LookPitch, -kSteepest, kSteepest);
    } else {
        frame.BaseYaw = frame.ViewYaw = FollowYaw + OrbitYaw;
        frame.ViewPitch = OrbitPitch != 0 ? Limit(FollowPitch + OrbitPitch, -kSteepest, kSteepest) : FollowPitch;
    }
    frame.Forward = Level(ForwardOf(frame.BaseYaw));
    frame.Right = Level(RightOf(frame.BaseYaw));
}

void ChaseCamera::Shake(Frame& frame, float shakeFactor) {
    for (const FootstepEvent& step : frame.Mech->Footsteps)
        Trauma = std::min(1.0f, Trauma + Tuning.TraumaPerStep * step.Strength);
    Trauma = std::max(0.0f, Trauma - frame.Dt * Tuning.TraumaDecay);
    ShakeIntensity = Limit(Trauma * Trauma * shakeFactor * (IsCockpitView() ? Tuning.CockpitShake : 1.0f), 0, 1);

    const float clock = ShakeTime * Tuning.ShakeFrequency;
    const float offset = Tuning.ShakeOffset * ShakeIntensity;
    const float angle = Tuning.ShakeAngle * ShakeIntensity;
    frame.ShakeOffset = {ShakeNoise(clock, 1) * offset, ShakeNoise(clock, 2) * offset * 1.5f,
                         ShakeNoise(clock, 3) * offset};
    frame.ShakeYaw = ShakeNoise(clock, 4) * angle;
    frame.ShakePitch = ShakeNoise(clock, 5) * angle;
}

/// The cockpit leans from foot to foot.
void ChaseCamera::Sway(Frame& frame) const {
    const MechState& mech = *frame.Mech;
    const float top = mech.Class.TopSpeed();
    if (!(mech.Class.StrideLength > 0) || !(top > 0)) return;
    const float sway = std::sin(DirectX::XM_PI * mech.StepDistance / mech.Class.StrideLength) *
                       Limit(std::abs(mech.Speed) / top, 0, 1) * Tuning.CockpitSway;
    frame.Sway = Scale(frame.Right, mech.LeftNext ? sway : -sway);
}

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
        eye.y += kEyeAboveRing;
        return Add(CockpitPoint(mech, eye), frame.Sway);
    }
    const float height = mech.CurrentHeight() * frame.Cockpit->EyeHeight;
    const XMFLOAT3 eye{mech.Position.x, mech.Position.y + height, mech.Position.z};
    return Add(Add(eye, Scale(frame.Forward, mech.Class.Height / 12 * Tuning.CockpitForward)), frame.Sway);
}

XMFLOAT3 ChaseCamera::ChaseEye(const Frame& frame, const Engine::CollisionWorld* world) {
    float back = Tuning.Distance, up = Tuning.Height;
    if (OrbitPitch != 0) {
        const float radius = std::hypot(back, up);
        const float elevation = std::atan2(up, back) + OrbitPitch * kRadiansPerDegree;
        back = radius * std::cos(elevation);
        up = radius * std::sin(elevation);
    }
    XMFLOAT3 boom = Subtract(Scale(frame.Right, Shoulder * Tuning.RightOffset), Scale(frame.Forward, back));
    boom.y += up;
    DesiredLength = Length(boom);
    if (!(DesiredLength > 0)) {
        BoomLength = 0;
        return Anchor;
    }

    // In at once, out smoothly.
    const XMFLOAT3 direction = Scale(boom, 1.0f / DesiredLength);
    float length = DesiredLength;
    if (world) length = Clearance(*world, Anchor, direction, DesiredLength, Tuning.CollisionMargin);
    if (HasPrevious && length >= BoomLength)
        length = BoomLength + (length - BoomLength) * BlendShare(frame.Dt, Tuning.PullOutSeconds);
    BoomLength = length;
    return Add(Anchor, Scale(direction, length));
}

/// The cabin takes the part of the shake that the pilot's head doesn't.
void ChaseCamera::PlaceCabin(const Frame& frame) {
    const float headShare = Limit(Tuning.CockpitHeadMotion, 0, 1);
    XMFLOAT3 jolt = Scale(Add(frame.ShakeOffset, frame.Sway), headShare);
    if (const float length = Length(jolt); length > Tuning.CockpitJolt && length > 1e-6f)
        jolt = Scale(jolt, Tuning.CockpitJolt / length);
    XMFLOAT3 origin = Subtract(Position, jolt);

    const float rest = 1.0f - headShare;
    const XMFLOAT3 forward = Direction(FollowYaw + rest * frame.ShakeYaw,
                                       Limit(FollowPitch + rest * frame.ShakePitch, -kSteepest, kSteepest));
    const float level = std::hypot(forward.x, forward.z);
    const XMFLOAT3 right{forward.z / level, 0, -forward.x / level};
    const XMFLOAT3 up = Cross(forward, right);
    const auto inWorld = [&](float x, float y, float z) {
        return Add(Add(Scale(right, x), Scale(up, y)), Scale(forward, z));
    };
    if (Cockpit == CockpitKind::Monitor) {
        origin = Subtract(
            origin, inWorld(kCabinEye.x, kCabinEye.y + Tuning.CockpitHeadUp, kCabinEye.z + Tuning.CockpitHeadForward));
    }
    Cabin = {{{right.x, right.y, right.z, 0},
              {up.x, up.y, up.z, 0},
              {forward.x, forward.y, forward.z, 0},
              {origin.x, origin.y, origin.z, 1}}};

    HeadOffset = HeadOffsetFor(LookYaw, LookPitch);
    const XMFLOAT3 moved = inWorld(HeadOffset.x, HeadOffset.y, HeadOffset.z);
    Position = Add(Position, moved);
    Target = Add(Target, moved);
}

float ChaseCamera::EffectiveFov() const {
    const float base = IsCockpitView() ? Tuning.CockpitFov : Tuning.Fov;
    if (ZoomFactor == 1) return base;
    return 2.0f * std::atan(std::tan(base * 0.5f * kRadiansPerDegree) / ZoomFactor) * kDegreesPerRadian;
}

void ChaseCamera::MakeCamera(Engine::Camera& camera) const {
    camera.FovY = EffectiveFov() * kRadiansPerDegree;
    camera.NearZ = IsInCabin() ? std::max(0.01f, Tuning.CockpitNear) : 0.3f;
    camera.FarZ = 2500;
    camera.LookAt(Position, Target);
}

bool ChaseCamera::IsInView(const XMFLOAT3& point) const {
    Engine::Camera camera;
    MakeCamera(camera);
    const auto transform = [](const DirectX::XMFLOAT4& p, const DirectX::XMFLOAT4X4& m) {
        const auto column = [&](int c) { return p.x * m(0, c) + p.y * m(1, c) + p.z * m(2, c) + p.w * m(3, c); };
        return DirectX::XMFLOAT4{column(0), column(1), column(2), column(3)};
    };
    const DirectX::XMFLOAT4 seen = transform({point.x, point.y, point.z, 1}, camera.ViewMatrix());
    const DirectX::XMFLOAT4 drawn = transform(seen, camera.ProjectionMatrix(16.0f / 9));
    return drawn.w > 0 && std::abs(drawn.x / drawn.w) <= 1 && std::abs(drawn.y / drawn.w) <= 1;
}

bool ChaseCamera::IsInCabin() const {
    if (!IsCockpitView()) return false;
    return Cockpit == CockpitKind::Monitor || (Cockpit != CockpitKind::Plain && SelectedCamera < 0);
}

std::array<float, 3> ChaseCamera::LookLimits() const {
    std::array<float, 3> limits{Tuning.CockpitLookYaw, Tuning.CockpitLookUp, Tuning.CockpitLookDown};
    if (Cockpit == CockpitKind::Plain) limits.fill(Tuning.CockpitLookCone);
    for (std::size_t axis = 0; axis < limits.size(); ++axis) {
        if (Cockpit != CockpitKind::Plain && CockpitLook[axis] > 0) limits[axis] = CockpitLook[axis];
        limits[axis] = std::max(0.0f, limits[axis]);
    }
    return limits;
}

void ChaseCamera::AddLook(float yaw, float pitch) {
    const std::array<float, 3> limits = LookLimits();
    LookYaw = Limit(LookYaw + yaw, -limits[0], limits[0]);
    LookPitch = Limit(LookPitch + pitch, -limits[1], limits[2]);
}

void ChaseCamera::CountIdle(float dt, bool idle) {
    IdleTime = idle && !IsCockpitView() ? IdleTime + dt : 0;
    Orbiting = IdleTime > 0 && IdleTime >= Tuning.IdleOrbitDelay;
}

void ChaseCamera::Orbit(float yaw, float pitch) {
    if (!Orbiting) return;
    const float elevation = std::atan2(Tuning.Height, std::max(0.01f, Tuning.Distance)) * kDegreesPerRadian;
    OrbitYaw = Wrap180(OrbitYaw + yaw);
    OrbitPitch = Limit(OrbitPitch + pitch, std::min(0.0f, Tuning.IdleOrbitMinElevation - elevation),
                       std::max(0.0f, Tuning.IdleOrbitMaxElevation - elevation));
}

void ChaseCamera::ToggleView() {
    HasPrevious = false;
    View = IsCockpitView() ? ViewMode::Chase : ViewMode::Cockpit;
}

void ChaseCamera::CycleCockpitCamera(std::span<const CockpitCamera> cameras, int direction,
                                     const std::function<bool(const CockpitCamera&)>& isLost) {
    if (cameras.empty() || direction == 0) return;
    const int count = static_cast<int>(cameras.size());
    const auto found = std::ranges::find(cameras, CameraRole::Main, &CockpitCamera::Role);
    const int main = found == cameras.end() ? 0 : static_cast<int>(found - cameras.begin());
    int camera = SelectedCamera >= 0 && SelectedCamera < count ? SelectedCamera : main;
    for (int step = 0; step < count; ++step) {
        camera = (camera + (direction > 0 ? 1 : count - 1)) % count;
        if (camera == main || !isLost || !isLost(cameras[static_cast<std::size_t>(camera)])) break;
    }
    SelectedCamera = camera == main ? -1 : camera;
}

void ChaseCamera::AddHitShake(float amount) {
    if (!IsCockpitView()) return;
    Trauma = std::min(1.0f, Trauma + std::max(0.0f, Limit(amount, 0, 1) * Tuning.CockpitHitShake));
}

XMFLOAT3 ChaseCamera::HeadOffsetFor(float lookYaw, float lookPitch) const {
    // The eye turns about the neck; beyond a quarter turn the shoulders help.
    const float pitch = lookPitch * kRadiansPerDegree, yaw = lookYaw * kRadiansPerDegree;
    const float down = Tuning.CockpitNeckDown, back = Tuning.CockpitNeckBack;
    const float reach = std::cos(pitch) * back + std::sin(pitch) * down;
    const float lean =
        std::copysign(Tuning.CockpitShoulderLean, lookYaw) * SmoothStep((std::abs(lookYaw) - 90.0f) / 30.0f);
    return {std::sin(yaw) * reach + lean, std::cos(pitch) * down - std::sin(pitch) * back - down,
            std::cos(yaw) * reach - back};
}

float ChaseCamera::Clearance(const Engine::CollisionWorld& world, const XMFLOAT3& from, const XMFLOAT3& direction,
                             float length, float margin) {
    if (!(length > 0)) return 0;
    margin = std::max(0.001f, margin);
    const Engine::CollisionShape probe = Engine::CollisionShape::MakeBox({margin, margin, margin});

    // A body that the probe starts inside isn't in the way: the mech stands against it.
    std::vector<Engine::ColliderId> passed;
    Engine::QueryFilter filter;
    filter.LayerMask = 1u << Engine::kLayerWorld;
    for (int attempt = 0; attempt < 4; ++attempt) {
        const auto hit = world.ShapeCast(probe, {from, {0, 0, 0, 1}}, direction, length, filter);
        if (!hit) return length;
        if (!hit->StartedInside) return std::min(length, hit->Distance);
        passed.push_back(hit->Collider);
        filter.Accept = [&passed](Engine::ColliderId id, const Engine::ColliderDesc&) {
            return std::ranges::find(passed, id) == passed.end();
        };
    }
    return length;
}

bool ShouldIdleOrbit(const MechInput& input, const MechState& mech, const CameraTuning& tuning) {
    const auto asked = [](float value) { return std::abs(value) > 0.01f; };
    if (asked(input.ThrottleAxis) || asked(input.TurnAxis) || input.FullStop) return false;
    if (input.SpeedMode && (asked(input.RequestedSpeed) || asked(input.RequestedLateral) || input.DashDistance > 0 ||
                            input.Boost > 0 || input.JumpSpeed > 0))
        return false;

    const bool changingStance = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced ||
                                mech.Stance == MechStance::LeavingBrace;
    if (changingStance || asked(mech.Throttle) || mech.Airborne || mech.KnockTimer > 0) return false;
    return std::max({std::abs(mech.Speed), std::abs(mech.LateralSpeed), mech.PushVelocity.Length(),
                     mech.DriftVelocity.Length()}) < tuning.IdleOrbitSpeed;
}

std::string FormatCameraLabel(const ChaseCamera& camera, std::span<const CockpitCamera> cameras) {
    if (camera.SelectedCamera < 0 || camera.SelectedCamera >= static_cast<int>(cameras.size())) return {};
    return fmt::format("CAM {} - {}", camera.SelectedCamera + 1, cameras[camera.SelectedCamera].Name);
}
