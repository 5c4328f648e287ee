#include "App/TarvekApp.h"

#include "Application/RenderOptionsApply.h"
#include "Application/SunAndSky.h"
#include "Bodies/CyclopsLegs.h"
#include "Hud/CourseHud.h"
#include "Hud/MissionReadings.h"
#include "Missions/SquadLeader.h"
#include "Renderer/Renderer.h"
#include "UI/System.h"

#include <algorithm>
#include <utility>

namespace {

constexpr float kLongestStep = 0.1f; // seconds
constexpr float kUnattendedStep = 1.0f / 60;

} // namespace

void TarvekApp::Update(float frameTime) {
    m_PresetSelector.NoteChange(m_GameSettings.Graphics, m_GameSettings.Render);
    Engine::ApplyRenderOptions(m_GameSettings.Render, *m_Renderer);

    const float dt = std::min(frameTime, kLongestStep);
    m_GameClock += dt;
    if (UpdateMenus(dt)) return CountFrame(dt);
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
            .MouseAims = m_Mouse.Aims(),
            .MouseFires = m_Mouse.Fires(),
            .ZoomLevel = m_Seat.View.Chase.ZoomLevel,
            .Input = m_Input,
            .Out = feedback};
}

// ---- Before the game: cards, title, demo and menus ----

void TarvekApp::UpdateLobby(float dt) {
    const LobbyEvents events = m_Lobby.Update(dt, m_Devices);
    if (events.ClassicUnlocked) UnlockClassic();
    if (events.ResetScene) ResetScene();
    if (events.OpenMenu) m_Menus.OpenMain();
    if (m_Menus.Hangar.IsOpen()) return CountFrame(dt);

    if (m_Lobby.IsInDemo())
        UpdateAttract(dt);
    else if (events.ShowsScene)
        UpdateTitleScene(dt);
    m_Lobby.Draw(m_Ui->GetContext(), m_Options.PadPrompt || m_Input.UsingPad);
    if (m_Lobby.Boot.Stage == BootStage::Menu && !events.OpenMenu) ActOn(m_Menus.UpdateMain());
    if (events.RunDone) {
        m_Capture.TakeNow();
        if (m_Options.CapturePath.empty()) m_QuitRequested = true;
    }
    CountFrame(dt);
}

void TarvekApp::ResetScene() {
    m_Opponents.Clear(m_Battlefield);
    StartOnMap();
    if (m_Lobby.IsInDemo()) SpawnEnemy({.Count = 3});
    m_Player.Rearm(m_Battlefield);
    m_Player.DemoTriggers = {};
    m_Player.Mech.Sounds.StopAll();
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
        Feedback unheard;
        const GameStep step = BeginStep(Lobby::kDemoStep, unheard);
        StepGame(step, m_Lobby.PlayDemo(m_Player, m_Battlefield));
        m_Seat.View.Follow(step.Dt, m_Player, m_Battlefield);
        m_CameraCut |= m_Lobby.ShootDemo(m_Player, m_Battlefield, m_Seat.View.Camera);
        FollowCamera(step.Dt, m_Lobby.Camera);
        if (steps == 1 && m_Lobby.Shot.ShowHud) DrawOverlay(step);
    }
}

void TarvekApp::FollowCamera(float dt, const Engine::Camera& camera) {
    PlayerView::UpdateListener(camera);
    m_Battlefield.FollowView(dt, m_Player.Mech.Controller, camera.Position, LookDirection(camera));
    m_Player.HearSteps(m_Battlefield);
}

// ---- The player's hands ----

void TarvekApp::UpdateControls(const GameStep& step) {
    m_Mouse.Update(m_Input.GetAction("CaptureMouse"), m_Devices, !step.Scripted);
    m_Player.UpdatePowerMenu(m_Input);
    m_Player.SwitchMech(m_Input, m_Battlefield);
    const ControlProfileList& profiles = m_Player.Controls.Profiles;
    if (m_Input.GetAction("ControlProfile").IsPressed())
        SwitchControlProfile(profiles.NextAvailable(profiles.Current), true);
}

MechInput TarvekApp::ReadDrive(const GameStep& step) {
    MechInput drive = m_Player.Controls.ReadDrive(step, m_Player.Mech);
    if (std::exchange(m_Player.Controls.BashRunDue, false)) m_Range.PlaceBeforeNearestDummy(m_Player, 16);
    m_Seat.View.LookAround(step, m_Player, drive);
    if (m_Player.IsKyrell()) m_Player.Targeting.DragAim(step.Dt, drive);
    m_Player.ApplyControlRequests(step.Out);
    GiveOrders(step, m_Player, m_Wingmen, drive);
    m_Player.Controls.FeedAim(step.Dt, drive);
    m_CoursePilot.DriveCoursePilot(step, m_Course, m_Units.Manager, m_Player.Mech, m_Battlefield, drive);
    if (m_Input.GetAction("Enemy").IsPressed()) {
        m_Player.Claw.Drop(m_Battlefield);
        m_Opponents.Toggle(m_Player.Mech.Roster, m_Battlefield, step.Out);
    }
    m_Seat.Cockpit.PlayCockpitBeats(step, m_Player, drive);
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
    m_Seat.Cameras.HoldHatchesOpen(m_Battlefield);
    m_Player.StepReactor(step, m_Battlefield); // decides what the mech can do in this step
    m_Player.Move(step, m_Battlefield, drive);
    m_Range.Move(step.Dt, m_Battlefield);
    m_Battlefield.SyncColliders();
    m_Battlefield.PoseHitboxes(step.Dt);

    // Whoever else acts does it here, between the two poses of the hitboxes.
    m_Opponents.UpdateProvocation(step, m_Battlefield);
    m_Opponents.Update(step, m_Battlefield);
    LeadWingmen(step, m_Player, m_Wingmen, m_Battlefield);
    m_Units.UpdateUnits(step, m_Battlefield);
    if (step.Playing) UpdateMissions(step);

    m_Battlefield.PoseHitboxes(0);
    m_Player.Fight(step, m_Battlefield, step.Playing ? m_Seat.View.Camera.Position : m_Lobby.Camera.Position);
    m_Seat.Cameras.Step(step, m_Player, m_Seat.View.Chase, m_Battlefield);
    m_Opponents.EmitCombatNoises(m_Battlefield);
    m_Course.CountHits(step);
    m_Battlefield.UpdateEffects(step.Dt);
    m_Player.MakeSounds(step, step.Playing && m_Seat.View.InCockpit());
}

/// The course runs through the map's places, the mission through the course.
void TarvekApp::UpdateMissions(const GameStep& step) {
    m_Missions.UpdateMission(step);
    m_Course.UpdateCourse(step);
    m_CoursePilot.KillTargets(step, m_Course);
    if (m_Course.JustFinished) {
        m_Missions.FinishCourse(m_Course.Runner.Passed);
        if (!m_Options.CoursePilot.empty()) m_Capture.EndWithin(4.5f);
    }
    if (m_Missions.TakeEnd()) m_Menus.Campaign.RecordResult(m_Missions);
    if (const auto mode = m_Missions.TakeMapRequest()) {
        m_Briefing.Open(*mode, m_Battlefield, m_Seat);
        ReleaseMouse();
    }
}

// ---- After the step ----

void TarvekApp::UpdateCockpit(const GameStep& step, const MechInput& drive) {
    m_Seat.Cockpit.GripStyle = m_Sides.GripStyle();
    m_Seat.Work(step, m_Player, drive);
}

void TarvekApp::UpdateView(const GameStep& step) {
    m_Seat.View.UpdateViewControls(step, m_Player);
    m_Seat.View.Follow(step.Dt, m_Player, m_Battlefield);
    FollowCamera(step.Dt, m_Seat.View.Camera);
    m_Player.LookAround(step, m_Battlefield);
    m_Range.UpdateProvingGround(step, m_Player, m_Battlefield);
    if (m_Input.GetAction("ProvingGround").IsPressed()) {
        LoadMap(m_Battlefield.IsProvingGround() ? "TestGround" : kProvingGround); // from one to the other
        StartOnMap();
    }
    PassOn(step.Out);
    m_Seat.Look(step, m_Player, m_Battlefield, CurrentPreset());
}

void TarvekApp::DrawOverlay(const GameStep& step) {
    OpenDebugWindows();
    Engine::UI::Context& context = m_Ui->GetContext();
    const MissionReadout mission = DescribeMission(m_Missions, m_Course, m_Wingmen.Squad);
    m_Seat.Draw({step, m_Player, m_Battlefield, m_Range, m_Wingmen, mission}, context);
    m_Seat.DrawOverlay(step, m_Player, context, CurrentPreset());
    DrawCourseHud({.Triggers = m_Course.Triggers,
                   .Runner = m_Course.Runner,
                   .Player = m_Player.Mech.Controller.Position,
                   .Camera = m_Seat.View.Camera,
                   .ShowWindow = !m_Seat.Displays.CarryHud(m_Seat.View),
                   .BestLine = m_Course.IsActive() ? m_Course.BestLine() : ""});
    PlayOverlay::DrawRange(m_Range, m_Battlefield.IsProvingGround());
}

void TarvekApp::PassOn(Feedback& feedback) {
    m_Seat.Hear(feedback);
    if (const auto& mark = feedback.HitMark) m_Range.Record.Marker.Mark(mark->first, mark->second);
    if (feedback.Radio) m_Player.Mech.Sounds.PlayRadioBlip();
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
    const Hangar& hangar = m_Menus.Hangar;
    const bool cutsToHangar = std::exchange(m_HangarShown, hangar.IsOpen()) != hangar.IsOpen();
    view.CameraCut = std::exchange(m_CameraCut, false) || cutsToHangar;
    if (hangar.IsOpen()) {
        ApplyCamera(view, hangar.CameraPose());
        return hangar.Draw(view);
    }
    ApplyCamera(view, IsPlaying() ? m_Seat.View.Camera : m_Lobby.Camera);
    Engine::ComputeSunAndSky(m_GameSettings.Render.TimeOfDay, view, {60, 1.6f, 0.12f});
    if (!IsPlaying() || m_ShowcaseRun) {
        if (m_UnattendedRun) {
            view.DeltaTime = kUnattendedStep;
            view.Time = m_Lobby.Clock;
        }
    }
    m_Battlefield.FillAir(view);

    SetAnimationClock(m_GameClock);
    m_Battlefield.AppendDraws(view);
    m_Range.AppendDraws(view);
    m_Opponents.AppendDraws(view);
    m_Wingmen.AppendDraws(view);
    m_Units.AppendDraws(view);
    m_Player.Mech.AppendDraws(view, !IsPlaying() || !m_Seat.View.InCockpit(), m_Player.Claw.Grab.ClawClose);
    if (IsPlaying()) m_Seat.AppendDraws(view, *m_Renderer, m_Ui->GetContext(), m_Player, m_GameClock);
}
