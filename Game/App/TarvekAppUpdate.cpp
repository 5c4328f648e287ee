#include "App/TarvekApp.h"

#include "Application/RenderOptionsApply.h"
#include "Audio/Audio.h"
#include "Core/Log.h"
#include "Hud/ClassicBadge.h"
#include "Hud/ControlHints.h"
#include "Hud/HeatWarning.h"
#include "Hud/Reticle.h"
#include "Hud/StatusLine.h"
#include "Mech/CockpitDef.h"
#include "Renderer/Renderer.h"
#include "UI/System.h"

#include <imgui.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr float kLongestStep = 0.1f;                  // seconds
constexpr float kAimYawRate = 60, kAimPitchRate = 30; // of the opening pose, degrees per second
constexpr float kOrbitRate = 90;                      // toward the command line's view, degrees per second

/// Takes at most a step off what is left of an angle.
float TakeStep(float& left, float largest) {
    const float step = std::clamp(left, -largest, largest);
    left -= step;
    return step;
}

} // namespace

void TarvekApp::Update(float frameTime) {
    m_PresetSelector.NoteChange(m_GameSettings.Graphics, m_GameSettings.Render);
    Engine::ApplyRenderOptions(m_GameSettings.Render, *m_Renderer);

    const float dt = std::min(frameTime, kLongestStep);
    m_GameClock += dt;
    if (!IsPlaying()) {
        UpdateBoot(dt);
        return;
    }

    // Until there is a pause menu, its key gives the pointer back and a click takes it again.
    if (m_Input.GetAction("Pause").IsPressed() && !IsScripted()) ReleaseMouse();
    const Engine::InputAction& click = m_Input.GetAction("CaptureMouse");
    m_CaptureClick = m_CaptureClick && click.IsDown();
    if (!m_MouseCaptured && !IsScripted() && click.IsPressed() && !ImGui::GetIO().WantCaptureMouse) CaptureMouse();

    UpdatePowerMenu();
    SwitchMech();
    if (m_Input.GetAction("ControlProfile").IsPressed())
        SwitchControlProfile(m_Profiles.NextAvailable(m_Profiles.Current), true);

    ControlFrame frame = MakeControlFrame(dt);
    m_Profiles.Model->Update(frame);
    MechInput input = m_Profiles.Model->MakeInput(frame);
    m_Requests = m_Profiles.Model->Requests();
    ApplyInputOptions(input);
    OrbitStandingMech(dt, input);
    m_Kyrell = dynamic_cast<KyrellControlModel*>(m_Profiles.Model.get());
    if (m_Kyrell) DragAim(dt, input);
    ApplyControlRequests();
    FeedAimOffsets(dt, input);

    StepGame(dt, input);
    UpdateCockpit(dt, input);
    UpdateView(dt);
    CountFrame(dt);
}

void TarvekApp::SwitchMech() {
    int index = m_ClassIndex;
    const int count = static_cast<int>(m_Roster.size());
    if (m_Input.GetAction("LightMech").IsPressed()) index = 0;
    if (m_Input.GetAction("MediumMech").IsPressed()) index = 1;
    if (m_Input.GetAction("HeavyMech").IsPressed()) index = 2;
    if (m_Input.GetAction("NextMech").IsPressed()) index = (m_ClassIndex + 1) % count;
    if (index == m_ClassIndex || index >= count) return;
    m_ClassChosen = true;
    SetMechClass(index);
}

// ---- From actions to the mech's input ----

ControlFrame TarvekApp::MakeControlFrame(float dt) {
    ControlFrame frame;
    frame.Input = &m_Input;
    frame.Dt = dt;
    frame.AimEnabled = m_Input.UsingPad || m_MouseCaptured;
    frame.AimDivisor = static_cast<float>(1 << m_ChaseCamera.ZoomLevel);
    frame.Mech = &m_Player;
    frame.Heat = m_Heat.Heat;
    if (const std::optional<std::size_t> index = FindBashShield(m_Weapons)) {
        const WeaponMount& mount = m_Weapons.Mounts[*index];
        frame.ShieldCanBash = true;
        frame.ShieldLeadAngle = mount.Def.BlockOffset * SideOfBodyPoint(mount.Slot);
        frame.BashHitRecovery = mount.Def.BashRecoverySeconds;
        frame.BashMissRecovery = mount.Def.BashMissRecovery;
    }
    ScriptDrive(frame);
    return frame;
}

/// Presses the thruster and bash buttons of unattended runs by the clock.
void TarvekApp::ScriptDrive(ControlFrame& frame) {
    if (!IsScripted()) return;
    frame.ScriptedStickX = m_Options.Jump || m_Options.Bash ? 0.0f : -1.0f;
    frame.ScriptedStickY = m_Options.Bash ? 1.0f : 0.0f;
    frame.ScriptedForward = m_Options.Walk ? 1.0f : 0.0f;

    if (m_Options.Boost) {
        const float t = m_BoostClock += frame.Dt;
        frame.ScriptedBoost = t >= 1.5f && (t < 3.5f || std::fmod(t - 3.5f, 0.6f) >= 0.3f);
    }
    if (m_Options.Jump && !frame.ScriptedBoost) {
        const float t = m_JumpClock += frame.Dt;
        frame.ScriptedBoost = (t >= 1 && t < 2.2f) || (t >= 3.7f && t < 5.5f) || (t >= 7 && t < 7.05f);
    }
    if (m_Options.Bash && !m_Options.HandlingReport) {
        const float before = m_BashClock;
        const float t = m_BashClock += frame.Dt;
        if (before < 1 && t >= 1) PlaceBeforeNearestDummy(16);
        const bool held = t >= 1.5f && t < 2.5f;
        frame.ScriptedMelee = held && !m_BashPressed;
        m_BashPressed = m_BashPressed || held;
        frame.ScriptedBoost = frame.ScriptedBoost || held; // a bash is the end of a charge
    }
}

/// About a mech that stands, the look turns the camera instead of the torso.
void TarvekApp::OrbitStandingMech(float dt, MechInput& input) {
    const bool idle = m_GameSettings.Options.Camera.IdleOrbit && ShouldIdleOrbit(input, m_Player, m_ChaseCamera.Tuning);
    m_ChaseCamera.CountIdle(dt, idle);
    if (!m_ChaseCamera.Orbiting) return;
    if (m_Options.Orbit) {
        const float step = kOrbitRate * dt;
        input.AimYawDelta =
            std::clamp(std::remainder(m_Options.Orbit->Yaw - m_ChaseCamera.OrbitYaw, 360.0f), -step, step);
        input.AimPitchDelta = std::clamp(m_Options.Orbit->Pitch - m_ChaseCamera.OrbitPitch, -step, step);
    }
    m_ChaseCamera.Orbit(input.AimYawDelta, input.AimPitchDelta);
    input.AimYawDelta = input.AimPitchDelta = 0;
}

/// A lock under the sight slows the aim down.
void TarvekApp::DragAim(float dt, MechInput& input) const {
    const float length = std::hypot(input.AimYawDelta, input.AimPitchDelta);
    if (!(m_Lock.AimAssist > 0) || length <= 0.00001f) return;
    const float share = std::max(0.0f, length - m_Lock.AimAssist * dt) / length;
    input.AimYawDelta *= share;
    input.AimPitchDelta *= share;
}

void TarvekApp::ApplyControlRequests() {
    if (m_Requests.HopHeat > 0) m_Heat.AddHeat(m_Requests.HopHeat, HeatSource::Hop);
    if (m_Requests.ThrusterHeat > 0) m_Heat.AddHeat(m_Requests.ThrusterHeat, HeatSource::Boost);
    if (m_Requests.CameraShake > 0) ShakeCamera(m_Requests.CameraShake);
    m_ChaseCamera.Shoulder = m_Requests.ShoulderSide < 0 ? -1.0f : 1.0f;
}

void TarvekApp::FeedAimOffsets(float dt, MechInput& input) {
    input.AimYawDelta += TakeStep(m_AimYawOffset, kAimYawRate * dt);
    input.AimPitchDelta += TakeStep(m_AimPitchOffset, kAimPitchRate * dt);
}

// ---- After the step ----

void TarvekApp::UpdateView(float dt) {
    if (const Engine::InputAction& zoom = m_Input.GetAction("Zoom"); zoom.IsPressed())
        m_ChaseCamera.ZoomLevel = (m_ChaseCamera.ZoomLevel + 1) % 3;
    else if (m_GameSettings.Options.Accessibility.HoldZoom && zoom.IsReleased())
        m_ChaseCamera.ZoomLevel = 0;
    if (m_Input.GetAction("ToggleCamera").IsPressed()) m_ChaseCamera.ToggleView();

    const bool next = m_Input.GetAction("CameraNext").IsPressed();
    const bool previous = m_Input.GetAction("CameraPrevious").IsPressed();
    if (m_ChaseCamera.View == ViewMode::Cockpit && next != previous) {
        const std::vector<CockpitCamera>& cameras = CockpitFor(PlayerClass().Name).Cameras;
        m_ChaseCamera.CycleCockpitCamera(cameras, next ? 1 : -1, {});
        const std::string label = FormatCameraLabel(m_ChaseCamera, cameras);
        Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "Camera: {}",
                    label.empty() ? "the aiming camera" : label);
    }

    m_ChaseCamera.Update(dt, m_Player, &m_World.Collision, m_GameSettings.CameraShake);
    m_ChaseCamera.MakeCamera(m_Camera);
    UpdateListener(m_Camera);
    m_World.Update(dt, m_Player, m_Camera.Position);
    PlayWorldSounds();
    const float flat = std::cos(m_Camera.Pitch);
    m_Weather.Update(dt, m_Camera.Position,
                     {std::sin(m_Camera.Yaw) * flat, std::sin(m_Camera.Pitch), std::cos(m_Camera.Yaw) * flat},
                     m_Player.Position.y);
    UpdateTargetCycling(dt);
    TrackMechEye(dt);

    if (m_Options.HitMe && IsScripted() && m_CaptureClock >= 1) {
        m_HitMeTimer -= dt;
        if (m_HitMeTimer <= 0) {
            HitMe();
            m_HitMeTimer = 1.5f;
        }
    }
    DrawOverlay(dt);
    UpdateProvingGround(dt);
}

void TarvekApp::UpdateCockpit(float dt, const MechInput& drive) {
    const bool striking = std::ranges::any_of(
        m_Weapons.Mounts, [](const WeaponMount& mount) { return mount.Def.Is(WeaponKind::Melee) && mount.Phase != 0; });
    m_Cockpit.Update({.Dt = dt,
                      .Input = m_Input,
                      .Drive = drive,
                      .Mech = m_Player,
                      .Heat = m_Heat,
                      .Power = m_Power,
                      .View = m_ChaseCamera,
                      .SensorMode = m_Kyrell ? m_Sensors.Mode : 0,
                      .Running = m_Kyrell && m_Kyrell->IsRunning(),
                      .Striking = striking});
}

/// The mech's own eye looks at what its pilot has picked.
void TarvekApp::TrackMechEye(float dt) {
    const int target = m_Kyrell ? m_Lock.TargetId : m_Target.Id;
    std::optional<DirectX::XMFLOAT3> point;
    if (const TargetDummy* dummy = m_Dummies.Find(target))
        point = TargetPoint(dummy->Boxes, dummy->Controller.Position);
    TrackEye(m_Eye, dt, m_Player.TorsoHeading, PilotEye(m_Player), point);
}

void TarvekApp::UpdateListener(const Engine::Camera& camera) {
    Engine::SoundSystem* sound = Engine::Audio::Get().System.get();
    if (!sound) return;
    const float flat = std::cos(camera.Pitch);
    sound->Spatial().SetListener(
        camera.Position, {std::sin(camera.Yaw) * flat, std::sin(camera.Pitch), std::cos(camera.Yaw) * flat}, {0, 1, 0});
}

void TarvekApp::PlayWorldSounds() {
    for (const GameWorld::CrushEvent& event : m_World.CrushEvents) {
        m_Sounds.Play(event.Crushed ? "CarCrush" : "StepOverCrunch", event.Point);
        m_Player.StepOver();
    }
}

void TarvekApp::DrawOverlay(float dt) {
    OpenDebugWindows();
    DrawControlHints(m_Input, PlayerClass().Name, m_GameSettings.Options.Hud.Hints, m_MouseCaptured);
    Engine::UI::Context& context = m_Ui->GetContext();
    float spread = 0;
    for (const WeaponMount& mount : m_Weapons.Mounts)
        if (mount.Def.Is(WeaponKind::Shell)) spread = std::max(spread, m_Weapons.Spread(mount));
    DrawReticle({.Mech = m_Player,
                 .Mounts = m_Weapons.Mounts,
                 .Camera = m_Camera,
                 .AimPoint = m_AimPoint,
                 .Spread = spread,
                 .ShutDown = !m_Heat.IsRunning(),
                 .Marker = m_Range.Marker},
                context, m_HudTexts);
    DrawHeatWarning(m_Heat, m_GameClock, context, m_HudTexts);
    if (m_UnlockBanner > 0) {
        m_UnlockBanner = std::max(0.0f, m_UnlockBanner - dt);
        DrawUnlockBanner(5 - m_UnlockBanner, context, m_HudTexts);
    }
    if (m_StatusSeconds > 0) DrawStatusLine(m_StatusText, context, m_HudTexts);
    m_StatusSeconds = std::max(0.0f, m_StatusSeconds - dt);
}

void TarvekApp::CountFrame(float dt) {
    constexpr int kFramesToWrite = 2; // that the renderer gets for the picture
    ++m_FrameCount;
    if (m_Options.CapturePath.empty()) {
        if (m_Options.FrameLimit > 0 && m_FrameCount >= m_Options.FrameLimit) m_QuitRequested = true;
        return;
    }
    m_CaptureClock += dt;
    if (m_FramesSinceCapture < 0) {
        if (m_CaptureClock < m_Options.CaptureAfterSeconds) return;
        std::error_code ignored;
        std::filesystem::remove(m_Options.CapturePath, ignored); // an old picture must not pass for the new one
        m_Renderer->RequestScreenshot(m_Options.CapturePath, true);
        m_FramesSinceCapture = 0;
    } else if (++m_FramesSinceCapture > kFramesToWrite && !m_QuitRequested) {
        m_QuitRequested = true;
        if (!std::filesystem::exists(m_Options.CapturePath)) m_ExitCode = 1;
    }
}
