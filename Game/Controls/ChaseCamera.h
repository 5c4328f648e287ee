#pragma once

#include "Controls/CameraTuning.h"
#include "Mech/CockpitDef.h"
#include "Mech/MechInput.h"
#include "Mech/MechState.h"

#include "Platform/Math/Storage.h"
#include "Scene/Camera.h"

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace Engine {
class CollisionWorld;
}

enum class ViewMode : std::int32_t { Chase, Cockpit };

/// The player's view: behind and above the mech, or at the pilot's head. Angles are degrees, pitch grows downward.
class ChaseCamera {
public:
    /// Places the camera for the frame. Without a world nothing shortens its boom.
    void Update(float dt, const MechState& mech, const Engine::CollisionWorld* world, float shakeFactor);

    /// The vertical field of view after the zoom, in degrees.
    float EffectiveFov() const;
    void MakeCamera(Engine::Camera& camera) const;
    /// Whether a point of the world lies within a wide screen's picture.
    bool IsInView(const DirectX::XMFLOAT3& point) const;

    /// Turns the pilot's head, within the cockpit's limits.
    void AddLook(float yaw, float pitch);
    float LookYawLimit() const { return LookLimits()[0]; }
    /// Counts how long the mech stands. After the tuning's delay the orbit begins; a step that isn't idle ends it.
    void CountIdle(float dt, bool idle);
    /// Turns the camera about a standing mech, while Orbiting.
    void Orbit(float yaw, float pitch);
    /// Between chase and cockpit; the next update places the camera at once.
    void ToggleView();
    /// Selects the next (direction above 0) or previous cockpit camera that isn't lost. -1 is the main view.
    void CycleCockpitCamera(std::span<const CockpitCamera> cameras, int direction,
                            const std::function<bool(const CockpitCamera&)>& isLost);
    /// Only in the cockpit.
    void AddHitShake(float amount);

    /// Where the head is for a look, in cabin axes.
    DirectX::XMFLOAT3 HeadOffsetFor(float lookYaw, float lookPitch) const;
    /// Whether the view is from within the cabin, not through a camera or from a plain cockpit.
    bool IsInCabin() const;

    /// How far the camera can go from a point along a direction.
    static float Clearance(const Engine::CollisionWorld& world, const DirectX::XMFLOAT3& from,
                           const DirectX::XMFLOAT3& direction, float length, float margin);

    CameraTuning Tuning;
    ViewMode View = ViewMode::Chase;
    bool HasPrevious = false; ///< Clear: the next update snaps.
    DirectX::XMFLOAT3 Anchor; ///< The followed point.
    float FollowYaw = 0, FollowPitch = 0;
    float LastTargetYaw = 0, LastTargetPitch = 0;
    float BoomLength = 0;
    float DesiredLength = 0;
    float Trauma = 0; ///< 0..1; the shake is its square.
    float ShakeIntensity = 0;
    float ShakeTime = 0;
    int ZoomLevel = 0; ///< 0..2 for 1x, 2x and 4x.
    float ZoomFactor = 1;
    float Shoulder = 1; ///< 1 right, -1 left.
    CockpitKind Cockpit = CockpitKind::Plain;
    std::array<float, 3> CockpitLook{};
    int SelectedCamera = -1; ///< Of the cockpit; -1: the main view.
    bool FreeLookHeld = false;
    float LookYaw = 0, LookPitch = 0;
    bool Orbiting = false;
    float IdleTime = 0;
    float OrbitYaw = 0, OrbitPitch = 0;
    DirectX::XMFLOAT3 HeadOffset;
    DirectX::XMFLOAT4X4 Cabin = DirectX::kIdentity4x4; ///< Rows right, up, forward, origin.
    DirectX::XMFLOAT3 Position, Target;

private:
    struct Frame;

    bool IsCockpitView() const { return View == ViewMode::Cockpit; }
    std::array<float, 3> LookLimits() const;
    void ReadMech(Frame& frame);
    void Follow(const Frame& frame);
    void Zoom(float dt);
    void ReturnLookAndOrbit(float dt);
    void ChooseAngles(Frame& frame);
    void Shake(Frame& frame, float shakeFactor);
    void Sway(Frame& frame) const;
    DirectX::XMFLOAT3 CockpitEye(const Frame& frame) const;
    DirectX::XMFLOAT3 ChaseEye(const Frame& frame, const Engine::CollisionWorld* world);
    void PlaceCabin(const Frame& frame);
};

/// A first-order lag that follows a target moving at a constant rate, solved exactly over the frame.
float FollowLag(float current, float target, float targetStep, float dt, float seconds);

/// Whether the pilot leaves the controls alone and the mech stands still.
bool ShouldIdleOrbit(const MechInput& input, const MechState& mech, const CameraTuning& tuning);

/// "CAM 1 - Left"; empty when no cockpit camera is selected.
std::string FormatCameraLabel(const ChaseCamera& camera, std::span<const CockpitCamera> cameras);
