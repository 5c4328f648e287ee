#pragma once

#include "Controls/CameraMotion.h"
#include "Controls/CameraTuning.h"
#include "Mech/CockpitDef.h"

#include "Platform/Math/Storage.h"
#include "Scene/Camera.h"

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
    float LookYawLimit() const { return Limits().Yaw; }
    /// Whether the mech stands idle in this frame: after a while the camera can be turned about it.
    void CountIdle(float dt, bool idle) { Idle.Count(dt, idle && !IsCockpitView(), Tuning); }
    void Orbit(float yaw, float pitch) { Idle.Turn(yaw, pitch, Tuning); }
    /// Between chase and cockpit; the next update places the camera at once.
    void ToggleView();
    /// Selects the next (direction above 0) or previous cockpit camera that isn't lost. -1 is the main view.
    void CycleCockpitCamera(std::span<const CockpitCamera> cameras, int direction,
                            const std::function<bool(const CockpitCamera&)>& isLost);
    /// Only in the cockpit.
    void AddHitShake(float amount);

    /// Whether the view is from within the cabin, not through a camera or from a plain cockpit.
    bool IsInCabin() const;

    /// How far the camera can go from a point along a direction.
    static float Clearance(const Engine::CollisionWorld& world, const DirectX::XMFLOAT3& from,
                           const DirectX::XMFLOAT3& direction, float length, float margin);

    CameraTuning Tuning;
    ViewMode View = ViewMode::Chase;
    bool HasPrevious = false; ///< Clear: the next update snaps.
    ViewFollow Follow;
    HeadLook Look;
    IdleOrbit Idle;
    ViewShake Shake;
    int ZoomLevel = 0; ///< 0..2 for 1x, 2x and 4x.
    float ZoomFactor = 1;
    float Shoulder = 1;      ///< 1 right, -1 left.
    int SelectedCamera = -1; ///< Of the cockpit; -1: the main view.
    CockpitKind Cockpit = CockpitKind::Plain;

    // Where the last update placed it.
    DirectX::XMFLOAT3 Position, Target;
    DirectX::XMFLOAT3 Anchor; ///< The followed point.
    float BoomLength = 0;
    DirectX::XMFLOAT3 HeadOffset;
    DirectX::XMFLOAT4X4 Cabin = DirectX::kIdentity4x4; ///< Rows right, up, forward, origin.

private:
    struct Frame;

    bool IsCockpitView() const { return View == ViewMode::Cockpit; }
    LookLimits Limits() const;
    void ReadMech(Frame& frame);
    void Turn(Frame& frame);
    void Zoom(float dt);
    DirectX::XMFLOAT3 CockpitEye(const Frame& frame) const;
    DirectX::XMFLOAT3 ChaseEye(const Frame& frame, const Engine::CollisionWorld* world);
    void PlaceCabin(const Frame& frame);

    LookLimits m_CockpitLimits; ///< Of the mech's own cockpit; 0 where it has none.
};

/// "CAM 1 - Left"; empty when no cockpit camera is selected.
std::string FormatCameraLabel(const ChaseCamera& camera, std::span<const CockpitCamera> cameras);
