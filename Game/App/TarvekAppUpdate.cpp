#include "App/TarvekApp.h"

#include "Application/RenderOptionsApply.h"
#include "Application/SunAndSky.h"
#include "Bodies/CyclopsLegs.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/GameLog.h"
#include "Renderer/Renderer.h"
#include "UI/System.h"

#include <imgui.h>

#include <algorithm>
#include <utility>

namespace {

constexpr float kLongestStep = 0.1f; // seconds
constexpr float kUnattendedStep = 1.0f / 60;

bool IsProvingGround(const Battlefield& battlefield) {
    return battlefield.MapStem().starts_with("ProvingGround");
}

} // namespace

void TarvekApp::Update(float frameTime) {
    m_PresetSelector.NoteChange(m_GameSettings.Graphics, m_GameSettings.Render);
    Engine::ApplyRenderOptions(m_GameSettings.Render, *m_Renderer);

    const float dt = std::min(frameTime, kLongestStep);
    m_GameClock += dt;
    if (UpdateScreens(dt)) return;
    if (!IsPlaying()) return UpdateLobby(m_UnattendedRun ? kUnattendedStep : dt);

    Feedback feedback;
    const GameStep step = BeginStep(dt, feedback);
    if (UpdateBriefing(step)) return CountFrame(dt);
    UpdateControls(step);
    const MechInput drive = ReadDrive(step);
    StepGame(step, drive);
    PassOn(feedback);
    UpdateCockpit(step, drive);
    UpdateView(step);
    UpdateLenses(step);
    DrawOverlay(step);
    CountFrame(dt);
}

GameStep TarvekApp::BeginStep(float dt, Feedback& feedback) {
    m_StepClock += dt;
    return {.Dt = dt,
            .Clock = m_StepClock,
            .GameClock = m_GameClock,
            .Playing = IsPlaying(),
            .Scripted = IsScripted(),
            .MouseAims = m_MouseCaptured,
            .MouseFires = m_MouseCaptured && !m_CaptureClick,
            .ZoomLevel = m_View.Chase.ZoomLevel,
            .Input = m_Input,
            .Out = feedback};
}

// ---- Before the game: cards, title, demo and menus ----

void TarvekApp::UpdateLobby(float dt) {
    const LobbyEvents events = m_Lobby.Update(dt, m_Devices);
    if (events.ClassicUnlocked) UnlockClassic();
    if (events.ResetScene) ResetScene();
    if (events.OpenMenu) OpenMainMenu();
    if (m_Hangar.IsOpen()) return CountFrame(dt);

    if (m_Lobby.IsInDemo())
        UpdateAttract(dt);
    else if (events.ShowsScene)
        UpdateTitleScene(dt);
    m_Lobby.Draw(m_Ui->GetContext(), m_Options.PadPrompt || m_Input.UsingPad);
    if (m_Lobby.Boot.Stage == BootStage::Menu && !events.OpenMenu) UpdateMainMenu();
    if (events.RunDone) {
        m_Capture.TakeNow();
        if (m_Options.CapturePath.empty()) m_QuitRequested = true;
    }
    CountFrame(dt);
}

void TarvekApp::ResetScene() {
    m_Opponents.Clear(m_Battlefield);
    StartOnMap();
    if (m_Lobby.IsInDemo()) {
        Feedback unheard;
        m_Opponents.SpawnEnemy({.Count = 3}, m_Player.Mech.Roster, m_Battlefield, unheard);
        GatherFighters();
    }
    m_Player.Rearm(m_Battlefield);
    m_Player.DemoTriggers = {};
    SilenceMechs();
    m_CameraCut = true;
}

void TarvekApp::UpdateTitleScene(float dt) {
    Feedback unheard;
    const GameStep step = BeginStep(dt, unheard);
    StepGame(step, m_Lobby.MakeTitleInput(dt));
    m_Lobby.PlaceCamera(m_Player.Mech.Controller);
    FollowCamera(dt, m_Lobby.Camera);
}

void TarvekApp::UpdateAttract(float dt) {
    for (int steps = m_Lobby.TakeDemoSteps(dt); steps > 0; --steps) {
        constexpr float kStep = Lobby::kDemoStep;
        Feedback unheard;
        const GameStep step = BeginStep(kStep, unheard);
        MechController& mech = m_Player.Mech.Controller;
        const AttractInput play = m_Lobby.Demo.MakeInput(kStep, MakeAttractView());
        if (play.Throttle != mech.Throttle) mech.SetThrottle(play.Throttle);
        m_Player.DemoTriggers = {.Group1 = play.Primary, .Group2 = play.Secondary};
        StepGame(step, play.Input);

        const bool scripted = m_Lobby.ShootDemo(MakeAttractView());
        m_View.Follow(kStep, m_Player, m_Battlefield);
        if (!scripted) m_Lobby.Camera = m_View.Camera;
        if (m_Lobby.Shot.Cut) {
            m_CameraCut = true;
            const DirectX::XMFLOAT3& place = mech.Position;
            LogGame("Attract: shot {} ({}) at {:.2f} s; you at ({:.1f}, {:.1f}), heat {:.0f}; state {:016x}",
                    m_Lobby.Shot.Index, AttractShotName(m_Lobby.Shot.Index), m_Lobby.Demo.Clock, place.x, place.z,
                    m_Player.Mech.Heat.Heat, AttractStateHash());
        }
        FollowCamera(kStep, m_Lobby.Camera);
        if (steps == 1 && m_Lobby.Shot.ShowHud) DrawOverlay(step);
    }
}

AttractView TarvekApp::MakeAttractView() const {
    AttractView view;
    view.Mech = &m_Player.Mech.Controller;
    view.Heat = m_Player.Mech.Heat.Heat;
    // Without an enemy the dummies are good enough.
    const auto consider = [&](FighterKind kind) {
        for (const Fighter& fighter : m_Battlefield.Fighters())
            if (fighter.Kind == kind && !fighter.IsDestroyed()) view.ConsiderEnemy(fighter.AimPoint());
    };
    consider(FighterKind::Enemy);
    if (!view.Enemy) consider(FighterKind::Dummy);
    return view;
}

/// Tells whether two runs of the demo are the same.
std::uint64_t TarvekApp::AttractStateHash() const {
    StateHash hash;
    hash.Add(m_Player.Mech.Controller);
    hash.Add(m_Player.Mech.Heat.Heat);
    for (const Fighter& fighter : m_Battlefield.Fighters()) {
        if (fighter.Kind != FighterKind::Enemy || !fighter.Mech || !fighter.Health) continue;
        hash.Add(*fighter.Mech);
        hash.Add(fighter.Health->Structure[MechSection::CenterTorso]);
    }
    return hash.Value;
}

void TarvekApp::FollowCamera(float dt, const Engine::Camera& camera) {
    PlayerView::UpdateListener(camera);
    m_Battlefield.FollowView(dt, m_Player.Mech.Controller, camera.Position, LookDirection(camera));
    m_Player.HearSteps(m_Battlefield);
}

// ---- The player's hands ----

void TarvekApp::UpdateControls(const GameStep& step) {
    // A dialog may have taken the pointer; a click gives it back to the game.
    const Engine::InputAction& click = m_Input.GetAction("CaptureMouse");
    m_CaptureClick = m_CaptureClick && click.IsDown();
    if (!m_MouseCaptured && !step.Scripted && click.IsPressed() && !ImGui::GetIO().WantCaptureMouse) CaptureMouse();

    m_Player.UpdatePowerMenu(m_Input);
    m_Player.SwitchMech(m_Input, m_Battlefield);
    const ControlProfileList& profiles = m_Player.Controls.Profiles;
    if (m_Input.GetAction("ControlProfile").IsPressed())
        SwitchControlProfile(profiles.NextAvailable(profiles.Current), true);
}

MechInput TarvekApp::ReadDrive(const GameStep& step) {
    MechInput drive = m_Player.Controls.ReadDrive(step, m_Player.Mech);
    if (std::exchange(m_Player.Controls.BashRunDue, false)) m_Range.PlaceBeforeNearestDummy(m_Player, 16);
    m_View.LookAround(step, m_Player, drive);
    if (m_Player.IsKyrell()) m_Player.Targeting.DragAim(step.Dt, drive);
    m_Player.ApplyControlRequests(step.Out);
    GiveOrders(step, drive);
    m_Player.Controls.FeedAim(step.Dt, drive);
    m_CoursePilot.DriveCoursePilot(step, m_Course, m_Units.Manager, m_Player.Mech, m_Battlefield, drive);
    if (m_Input.GetAction("Enemy").IsPressed()) ToggleEnemy(step.Out);
    m_Cockpit.PlayCockpitBeats(step, m_Player, drive);
    return drive;
}

// ---- The game step ----

void TarvekApp::GatherFighters() {
    m_Battlefield.ClearFighters();
    m_Player.Enter(m_Battlefield);
    m_Range.Enter(m_Battlefield);
    m_Opponents.Enter(m_Battlefield);
    m_Wingmen.Enter(m_Battlefield);
    m_Units.Enter(m_Battlefield);
}

void TarvekApp::StepGame(const GameStep& step, const MechInput& drive) {
    m_Missions.KeepMission(step, step.Playing && !m_ShowcaseRun);
    GatherFighters();
    m_Cameras.HoldHatchesOpen(m_Battlefield);
    m_Player.StepReactor(step, m_Battlefield); // decides what the mech can do in this step
    m_Player.Move(step, m_Battlefield, drive);
    m_Range.Move(step.Dt, m_Battlefield);
    m_Battlefield.SyncColliders();
    m_Battlefield.PoseHitboxes(step.Dt);

    // Whoever else acts does it here, between the two poses of the hitboxes.
    UpdateOpponents(step);
    if (step.Playing) UpdateMissions(step);

    m_Battlefield.PoseHitboxes(0);
    m_Player.Fight(step, m_Battlefield, step.Playing ? m_View.Camera.Position : m_Lobby.Camera.Position);
    m_Cameras.Step(step, m_Player, m_View.Chase, m_Battlefield);
    m_Opponents.EmitCombatNoises(m_Battlefield);
    m_Course.CountHits(step);
    m_Battlefield.UpdateEffects(step.Dt);
    m_Player.MakeSounds(step, step.Playing && m_View.InCockpit());
}

// ---- After the step ----

void TarvekApp::UpdateCockpit(const GameStep& step, const MechInput& drive) {
    m_Cockpit.GripStyle = m_Sides.GripStyle();
    m_Cockpit.HatchWanted = m_Cameras.WantsHatchOpen();
    m_Cockpit.CleansLens = m_Lenses.IsWiping();
    m_Cockpit.Update(step, m_Player, m_View, drive);
    if (std::exchange(m_Cockpit.HatchBeatDue, false)) m_Cameras.ToggleHatch();
}

void TarvekApp::UpdateView(const GameStep& step) {
    m_View.UpdateViewControls(step, m_Player);
    m_View.Follow(step.Dt, m_Player, m_Battlefield);
    FollowCamera(step.Dt, m_View.Camera);
    m_Player.LookAround(step, m_Battlefield);
    m_Range.UpdateProvingGround(step, m_Player, m_Battlefield);
    if (m_Input.GetAction("ProvingGround").IsPressed()) {
        LoadMap(IsProvingGround(m_Battlefield) ? "TestGround" : "ProvingGround"); // the key leads from one to the other
        StartOnMap();
    }
    PassOn(step.Out);
}

void TarvekApp::DrawOverlay(const GameStep& step) {
    OpenDebugWindows();
    if (!m_Player.IsKyrell()) PlayOverlay::DrawHints(step, m_Player, m_GameSettings.Options.Hud.Hints);
    DrawCockpit(step);
    m_PlayOverlay.DrawOverlay(step, m_Player, m_View, m_Ui->GetContext());
    const Engine::GraphicsPreset preset = m_PresetSelector.EffectivePreset(m_GameSettings.Graphics.Preset);
    if (preset == Engine::GraphicsPreset::High || preset == Engine::GraphicsPreset::Ultra)
        m_PlayOverlay.DrawLegends(m_Cockpit, m_View, m_Ui->GetContext());
    DrawMissions();
    PlayOverlay::DrawRange(m_Range, IsProvingGround(m_Battlefield));
}

void TarvekApp::PassOn(Feedback& feedback) {
    m_PlayOverlay.Hear(feedback);
    m_View.Feel(feedback);
    if (const auto& mark = feedback.HitMark) m_Range.Record.Marker.Mark(mark->first, mark->second);
    if (feedback.Radio) m_Player.Mech.Sounds.PlayRadioBlip();
    m_Cockpit.Hear(feedback);
    if (!m_ShowcaseRun)
        for (const PadRumble& rumble : feedback.Rumbles) m_Devices.Pads.Rumble(rumble.Low, rumble.High, rumble.Seconds);
    feedback = {};
}

void TarvekApp::Say(std::string text) {
    Feedback feedback;
    feedback.Say(std::move(text));
    PassOn(feedback);
}

void TarvekApp::CountFrame(float dt) {
    const RunCapture::Outcome outcome = m_Capture.CountFrame(dt, *m_Renderer);
    if (outcome.Done) m_QuitRequested = true;
    if (outcome.Failed) m_ExitCode = 1;
}

// ---- The picture ----

void TarvekApp::RenderScene(Engine::SceneView& view) {
    if (m_Hangar.IsOpen()) {
        ApplyCamera(view, m_Hangar.CameraPose());
        view.CameraCut = std::exchange(m_CameraCut, false);
        return m_Hangar.Draw(view);
    }
    ApplyCamera(view, IsPlaying() ? m_View.Camera : m_Lobby.Camera);
    Engine::ComputeSunAndSky(m_GameSettings.Render.TimeOfDay, view, {60, 1.6f, 0.12f});
    view.CameraCut = std::exchange(m_CameraCut, false);
    if (!IsPlaying() || m_ShowcaseRun) {
        if (m_UnattendedRun) {
            view.DeltaTime = kUnattendedStep;
            view.Time = m_Lobby.Clock;
        }
    }
    view.FogDensity = std::min(500 / m_Battlefield.World.HalfExtent, 1.0f) * 0.003f;
    m_Battlefield.Weather.ApplyToView(view);

    SetAnimationClock(m_GameClock);
    m_Battlefield.AppendDraws(view);
    m_Range.AppendDraws(view);
    m_Opponents.AppendDraws(view);
    m_Wingmen.AppendDraws(view);
    m_Units.AppendDraws(view);
    m_Player.Mech.AppendDraws(view, !IsPlaying() || !m_View.InCockpit(), m_Player.Claw.Grab.ClawClose);
    if (!IsPlaying() || !m_Cameras.HasCockpit()) return;
    m_Cockpit.AppendDraws(view, m_Player.Mech.Controller, m_Player.Mech.Heat, m_View.Chase);
    StepCameraFeeds(view);
    BuildViewLens(view);
}
