#pragma once

#include "Menus/MenuNames.h"
#include "Scene/Camera.h"
#include "View/SceneView.h"

#include <string_view>

// The hall in which the hangar's mech stands on its turntable, and the camera that goes round it. The mech's feet are
// at the origin. Angles are degrees.

/// What the camera stays within, 1.5 m inside the walls.
struct BayBounds {
    float MinX = -48.5f, MaxX = 48.5f, MinY = 0.5f, MaxY = 43.5f, MinZ = -48.5f, MaxZ = 68.5f;
};
inline constexpr BayBounds kBayCameraBounds;

/// Frames a mech of this height, standing `lift` above the floor, at a place across the picture: 0 is the left edge,
/// 0.5 the middle.
Engine::Camera HangarCameraPose(float mechHeight, HangarView view, float aspect, float screenOffset, float lift);

/// Adds the hall with its lights. There is neither sun nor fog in it.
void BuildHangarBay(Engine::SceneView& view);

// ---- Facings: eight sides that the mech can show to the camera, 0 the front, then clockwise ----

inline constexpr int kFacings = 8;

/// Brought into 0..360.
float WrapTurn(float degrees);
/// "Front right"
std::string_view TurntableFacingName(int facing);
/// The turntable's yaw that shows a facing.
float FacingYaw(int facing, float cameraYaw);
/// The facing shown, or -1 when the next one is further away than the tolerance.
int FacingAt(float turntableYaw, float cameraYaw, float tolerance);
/// The neighbour in a direction; from between two facings the next one that way.
int NextFacing(float turntableYaw, float cameraYaw, int direction);

/// Spins slowly, or turns to an angle and stays there.
class Turntable {
public:
    /// The shortest way, in at least 0.3 s and at most 1 s. Ends the spin. Asked again on the way, it just goes on.
    void SnapTo(float yaw);
    /// Ends a turn on its way.
    void SetSpin(bool on);
    /// By the player's hand: ends spin and turn.
    void TurnBy(float degrees);
    float Update(float dt);

    bool IsSnapping() const { return m_SnapSeconds > 0; }
    /// Where it stands, or will once it has turned.
    float TargetYaw() const { return IsSnapping() ? WrapTurn(m_SnapStart + m_SnapTurn) : Yaw; }

    float Yaw = 0; ///< 0..360.
    bool Spinning = true;

private:
    float m_SnapStart = 0, m_SnapTurn = 0;
    float m_SnapSeconds = 0; ///< 0: none.
    float m_SnapTime = 0;
};
