/*
 * Turns the player's view keys, look input and settings into the camera that the picture is drawn
 * from. UpdateViewControls and LookAround handle input, the latter before the mech's step; Follow
 * runs after it, moves the chase camera and writes the result to Camera. Shakes from Feel should
 * be in before Follow to show in the same frame. The camera tuning has two layers: m_Tuning holds
 * the profile's, and Chase.Tuning is made from it with the player's options on top.
 */
#include "Cockpit/PlayerView.h"

#include "Controls/ControlProfile.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Mech/CockpitDef.h"
#include "Mech/GameLog.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

#include "Audio/Audio.h"
#include "Input/InputSystem.h"

#include <algorithm>
#include <cmath>
#include <utility>

PlayerView::PlayerView(const GameOptions& options, const GameSettings& settings)
    : FeedsOnSideScreens(!options.SideScreensData),
      m_Options(options),
      m_Settings(settings),
      m_Look(options, settings.Options) {}

void PlayerView::ChooseStartView(const Player& player) {
    ApplyCameraSettings();
    if (m_Options.CockpitView) Chase.ToggleView();
    if (m_Options.ViewCamera.empty()) return;
    const std::vector<CockpitCamera>& cameras = CockpitFor(player.Mech.Class().Name).Cameras;
    const auto isWanted = [&](const CockpitCamera& camera) { return camera.Name == m_Options.ViewCamera; };
    // A name that this mech's cockpit doesn't have leaves the view as it is.
    if (std::ranges::none_of(cameras, isWanted)) return;
    const auto isLost = [&](const CockpitCamera& camera) { return player.Mech.IsCameraLost(camera); };
    // One try per camera bounds the search, so it ends even if the wanted camera is never
    // selected. The index can be negative, hence the check before it is used.
    for (std::size_t step = 0; step < cameras.size(); ++step) {
        Chase.CycleCockpitCamera(cameras, 1, isLost);
        const int index = Chase.SelectedCamera;
        if (index >= 0 && isWanted(cameras[static_cast<std::size_t>(index)])) break;
    }
}

void PlayerView::TakeProfile(const ControlProfile* profile) {
    m_Tuning = profile && profile->HasOwnCamera ? profile->Camera : LoadCameraTuning();
    ApplyCameraSettings();
    Chase.ZoomLevel = 0; // it may have no key for it
}

void PlayerView::ApplyCameraSettings() {
    // Made afresh from m_Tuning each time, so repeated calls don't pile the options up.
    Chase.Tuning = ApplyCameraOptions(m_Settings.Options.Camera, m_Tuning);
}

void PlayerView::UpdateViewControls(const GameStep& step, const Player& player) {
    // Each press goes from 0 to 1 to 2 and back to 0. With the hold option a key that is up resets
    // the level, except in scripted steps.
    if (const Engine::InputAction& zoom = step.Input.GetAction("Zoom"); zoom.IsPressed())
        Chase.ZoomLevel = (Chase.ZoomLevel + 1) % 3;
    else if (m_Settings.Options.Accessibility.HoldZoom && zoom.Active && !zoom.Down && !step.Scripted)
        Chase.ZoomLevel = 0; // also when it was let go in a menu
    if (m_Look.TogglesView(step.Input)) Chase.ToggleView();

    if (!InCockpit()) return;
    const bool next = step.Input.GetAction("CameraNext").IsPressed();
    const bool previous = step.Input.GetAction("CameraPrevious").IsPressed();
    // Both keys at once cancel out, and the camera stays put while the pilot sights by eye.
    if (next != previous && !player.Mech.Sight.ByEye) SwitchCamera(next ? 1 : -1, player.Mech);
    if (step.Input.GetAction("SideScreens").IsPressed()) {
        FeedsOnSideScreens = !FeedsOnSideScreens;
        LogGame("Side screens: {}", FeedsOnSideScreens ? "camera feeds over the radar and status" : "radar and status");
    }
}

void PlayerView::SwitchCamera(int direction, const PlayerMech& mech) {
    const std::vector<CockpitCamera>& cameras = CockpitFor(mech.Class().Name).Cameras;
    Chase.CycleCockpitCamera(cameras, direction,
                             [&](const CockpitCamera& camera) { return mech.IsCameraLost(camera); });
    const std::string label = FormatCameraLabel(Chase, cameras);
    LogGame("Camera: {}", label.empty() ? "the aiming camera" : label);
}

void PlayerView::LookAround(const GameStep& step, Player& player, const Battlefield& battlefield, MechInput& drive) {
    // The Kyrell controls have no brace that would keep the aim of who stands and fights.
    m_Look.KeepsAim = player.IsKyrell() && battlefield.HasEnemies();
    m_Look.Update(step, player.Mech.Controller.State(), Chase, player.Controls.Layer, drive);
}

void PlayerView::Feel(const Feedback& feedback) {
    // The setting scales shakes and jolts alike; at 0 neither moves the view.
    const float share = m_Settings.CameraShake;
    Chase.Shake.Add(std::max(0.0f, feedback.Shakes * share));
    for (const float jolt : feedback.Jolts) Chase.AddHitShake(jolt * share);
}

void PlayerView::Follow(float dt, const Player& player, const Battlefield& battlefield) {
    // A changed placement count means that the mech was put somewhere else. Dropping the previous
    // camera keeps the view from sweeping across the map, and makes HasCut true below.
    if (std::exchange(m_PlacementSeen, player.Mech.Placements) != player.Mech.Placements) {
        Chase.HasPrevious = false;
        Chase.Shake.Trauma = Chase.Shake.Clock = 0;
    }
    const std::pair view{Chase.View, Chase.SelectedCamera};
    // The exchange stands first so that it runs on every call; behind the || it could be skipped
    // and leave m_LastView stale. HasPrevious has to be read before Chase.Update works on the
    // camera.
    HasCut = std::exchange(m_LastView, view) != view || !Chase.HasPrevious;
    Unit = player.Mech.Class().Name;
    Chase.Shoulder = player.Controls.Requests.ShoulderSide < 0 ? -1.0f : 1.0f;
    Chase.Update(dt, player.Mech.Controller.State(), &battlefield.World.Collision, m_Settings.CameraShake);
    Chase.MakeCamera(Camera);
}

void PlayerView::Watch() {
    // Saved only once, so calling this every frame doesn't replace the player's view with the
    // watching one.
    if (!m_OwnView) m_OwnView = Chase.View;
    Chase.View = ViewMode::Chase;
    Chase.ZoomLevel = 0;
    Chase.Idle = {};
}

void PlayerView::StopWatching() {
    // The exchange empties the saved view, so a second call changes nothing.
    if (m_OwnView) Chase.View = *std::exchange(m_OwnView, std::nullopt);
}

void PlayerView::AdjustExposure(Engine::RenderOptions& render) const {
    constexpr float kStops = -0.6f;
    // This adds to the exposure, so call it once for each fresh set of options: twice would take
    // off 1.2.
    if (InCockpit() && render.AutoExposure) render.Exposure += kStops;
}

void PlayerView::UpdateListener(const Engine::Camera& camera, bool cut) {
    Engine::SoundSystem* sound = Engine::Audio::Get().System.get();
    if (!sound) return;
    if (cut) sound->Spatial().Listener.HasPrevious = false; // ears that jump have no speed
    sound->Spatial().SetListener(camera.Position, LookDirection(camera), {0, 1, 0});
}

DirectX::XMFLOAT3 LookDirection(const Engine::Camera& camera) {
    // Scaling the level part by the cosine of the pitch keeps the length at 1. Yaw and pitch 0
    // look along +z, and a pitch of 90 degrees looks straight up.
    const float flat = std::cos(camera.Pitch);
    return {std::sin(camera.Yaw) * flat, std::sin(camera.Pitch), std::cos(camera.Yaw) * flat};
}
