#include "App/TarvekApp.h"

#include "Application/RenderOptionsApply.h"
#include "Application/SunAndSky.h"
#include "Bodies/CyclopsLegs.h"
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
    Engine::RenderOptions render = IsBenchmarking() ? m_BenchmarkScenes.GetOptions() : m_GameSettings.Render;
    render.Vsync = render.Vsync && !m_Recordings.IsFilming(); // no display holds a film's frames back
    if (m_Menus.Hangar.IsOpen()) Hangar::FixExposure(render);
    Engine::ApplyRenderOptions(render, *m_Renderer);
    if (m_Recordings.Films(FilmKind::GameClip))
        if (const FilmOutcome outcome = m_Recordings.Clip.StepGameClip(m_Sortie.Enemies.SideHits); outcome.Done)
            return EndRun(outcome);
    m_ModelLoader.TakeReloaded([this](const std::filesystem::path& file, Engine::SceneModel model) {
        m_Sortie.Field.World.ReplaceModel(file, std::move(model));
    });

    if (IsBenchmarking()) return; // it plays its scenes itself

    const float dt = std::min(frameTime, kLongestStep);
    m_GameClock += dt;
    if (UpdateMenus(dt)) return CountFrame(dt);
    if (!IsPlaying()) return UpdateLobby(m_Unattended ? kUnattendedStep : dt);
    if (IsShowcase()) return UpdateShowcase();

    Feedback feedback;
    const GameStep step = BeginStep(dt, feedback);
    if (UpdateBriefing(step)) return CountFrame(dt);
    UpdateControls(step);
    const MechInput drive = ReadDrive(step);
    StepGame(step, drive);
    PassOn(feedback);
    FollowMission();
    m_Seat.Work(step, m_Sortie, drive);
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
    const bool filmed = m_Recordings.Films(FilmKind::Boot);
    if (filmed) m_Recordings.Boot.BeginFrame();
    const LobbyEvents events = m_Lobby.Update(dt, m_Devices);
    if (events.ClassicUnlocked) UnlockClassic();
    if (events.ResetScene) ResetScene(m_Lobby.IsInDemo() ? 3 : 0);
    if (events.OpenMenu) m_Menus.OpenMain();
    if (m_Menus.Hangar.IsOpen()) return CountFrame(dt);

    if (m_Lobby.IsInDemo())
        PlayDemo(m_Lobby.TakeDemoSteps(dt));
    else if (events.ShowsScene)
        UpdateTitleScene(dt);
    m_Lobby.Draw(m_Ui->GetContext(), m_Options.PadPrompt || m_Input.UsingPad);
    if (m_Lobby.Boot.Stage == BootStage::Menu && !events.OpenMenu) ActOn(m_Menus.UpdateMain());
    if (filmed) m_Recordings.Boot.ChoosePoster(m_Lobby.Boot);
    if (events.RunDone) EndRun(filmed ? m_Recordings.Boot.End() : FilmOutcome{});
    CountFrame(dt);
}

void TarvekApp::ResetScene(int enemies) {
    m_Sortie.Enemies.Clear(m_Sortie.Field);
    StartOnMap();
    if (enemies > 0) SpawnEnemy({.Count = enemies});
    m_Sortie.You.Rearm(m_Sortie.Field);
    m_Sortie.You.DemoTriggers = {};
    m_Sortie.You.Mech.Sounds.StopAll();
    m_Seat.View.Follow(Lobby::kDemoStep, m_Sortie.You, m_Sortie.Field); // the first step aims through it
    m_CameraCut = true;
}

void TarvekApp::UpdateTitleScene(float dt) {
    Feedback unheard;
    const GameStep step = BeginStep(dt, unheard);
    StepGame(step, m_Lobby.MakeTitleInput(dt));
    m_Lobby.PlaceCamera(m_Sortie.You.Mech.Controller.State());
    FollowCamera(dt, m_Lobby.Camera);
}

void TarvekApp::PlayDemo(int steps) {
    for (; steps > 0; --steps) {
        Feedback unheard;
        const GameStep step = BeginStep(Lobby::kDemoStep, unheard);
        StepGame(step, m_Lobby.PlayDemo(m_Sortie.You, m_Sortie.Field));
        m_Seat.View.Follow(step.Dt, m_Sortie.You, m_Sortie.Field);
        m_CameraCut |= m_Lobby.ShootDemo(m_Sortie.You, m_Sortie.Field, m_Seat.View.Camera);
        FollowCamera(step.Dt, m_Lobby.Camera);
        if (steps == 1 && m_Lobby.Shot.ShowHud) DrawHud(step);
    }
}

/// A frame of the films that show each way to drive.
void TarvekApp::UpdateShowcase() {
    Showcase& showcase = m_Recordings.Showcase;
    if (const std::optional<int> profile = showcase.TakeNextProfile()) {
        ResetScene(0);
        FilmControlProfile(*profile);
        m_Seat.View.Chase.ZoomLevel = 0;
        m_Seat.View.Follow(FilmSound::kFrameTime, m_Sortie.You, m_Sortie.Field); // the first step aims through it
        showcase.StartClip(m_Sortie.You.Controls.Profiles);
    }
    if (const std::optional<FilmOutcome> outcome = showcase.TakeOutcome()) return EndRun(*outcome);
    if (showcase.IsFinished()) return CountFrame(FilmSound::kFrameTime);

    Feedback feedback;
    const GameStep step = showcase.BeginFrame(BeginStep(FilmSound::kFrameTime, feedback), m_Sortie.You, m_Sortie.Range);
    const MechInput drive = m_Sortie.You.Controls.ReadModel(step, m_Sortie.You.Mech);
    m_Sortie.You.ApplyControlRequests(feedback);
    StepGame(step, drive);
    PassOn(feedback);

    PlayerView& view = m_Seat.View;
    if (showcase.Input.GetAction("Zoom").IsPressed()) view.Chase.ZoomLevel = (view.Chase.ZoomLevel + 1) % 3;
    view.Follow(step.Dt, m_Sortie.You, m_Sortie.Field);
    m_CameraCut |= showcase.Shoot(m_Sortie.You.Mech.Controller.State(), view.Camera);
    FollowCamera(step.Dt, showcase.Camera);
    GameStep watched = step;
    watched.Playing = false;
    if (showcase.ShowsHud) DrawHud(watched);
    showcase.DrawCaption(m_Ui->GetContext());
    showcase.EndFrame();
    CountFrame(step.Dt);
}

void TarvekApp::FollowCamera(float dt, const Engine::Camera& camera) {
    PlayerView::UpdateListener(camera);
    m_Sortie.Field.FollowView(dt, m_Sortie.You.Mech.Controller.State(), camera.Position, LookDirection(camera));
    m_Sortie.You.HearSteps(m_Sortie.Field);
}

// ---- The player's hands ----

void TarvekApp::UpdateControls(const GameStep& step) {
    m_Mouse.Update(m_Input.GetAction("CaptureMouse"), m_Devices, !step.Scripted);
    m_Sortie.You.UpdatePowerMenu(m_Input);
    // A campaign mission comes with its mech, its enemies and the controls that it needs.
    const CampaignRun& campaign = m_Menus.Campaign;
    if (!campaign.Running) m_Sortie.You.SwitchMech(m_Input, m_Sortie.Field);
    if (m_Input.GetAction("ControlProfile").IsPressed()) {
        const ControlProfileList& profiles = m_Sortie.You.Controls.Profiles;
        int next = profiles.NextAvailable(profiles.Current);
        while (next != profiles.Current && !campaign.Allows(profiles.Profiles[static_cast<std::size_t>(next)]))
            next = profiles.NextAvailable(next);
        SwitchControlProfile(next, !campaign.Running);
        if (campaign.Running) Say("Controls: " + profiles.CurrentProfile()->DisplayName);
    }
}

MechInput TarvekApp::ReadDrive(const GameStep& step) {
    Player& you = m_Sortie.You;
    MechInput drive = you.Controls.ReadDrive(step, you.Mech);
    if (std::exchange(you.Controls.BashRunDue, false)) m_Sortie.Range.PlaceBeforeNearestDummy(you, 16);
    m_Seat.View.LookAround(step, you, drive);
    if (you.IsKyrell()) you.Targeting.DragAim(step.Dt, drive);
    you.ApplyControlRequests(step.Out);
    GiveOrders(step, you, m_Sortie.Wingmen, drive);
    you.Controls.FeedAim(step.Dt, drive);
    m_Sortie.CoursePilot.DriveCoursePilot(step, m_Sortie.Course, m_Sortie.Units.Manager, you.Mech, m_Sortie.Field,
                                          drive);
    if (m_Input.GetAction("Enemy").IsPressed() && !m_Menus.Campaign.Running) m_Sortie.ToggleEnemy(step.Out);
    m_Seat.Cockpit.PlayCockpitBeats(step, you, drive);
    return drive;
}

// ---- The game step ----

void TarvekApp::StepGame(const GameStep& step, const MechInput& drive) {
    const bool inCockpit = step.Playing && m_Seat.View.InCockpit();
    m_Sortie.Mission.KeepMission(step, step.Playing && !IsShowcase());
    m_Sortie.Move(step, drive);
    m_Seat.Cameras.HoldHatchesOpen(m_Sortie.Field);
    m_Sortie.Fight(step, m_Seat.View.Camera.Position);
    m_Seat.Cameras.Step(step, m_Sortie.You, m_Seat.View.Chase, m_Sortie.Field);
    m_Sortie.You.MakeSounds(step, inCockpit);
}

void TarvekApp::FollowMission() {
    if (m_Sortie.Course.JustFinished && !m_Options.CoursePilot.empty()) m_Capture.EndWithin(4.5f);
    if (m_Sortie.Mission.TakeEnd()) m_Menus.Campaign.RecordResult(m_Sortie.Mission);
    if (const auto mode = m_Sortie.Mission.TakeMapRequest()) {
        m_Briefing.Open(*mode, m_Sortie, m_Seat);
        ReleaseMouse();
    }
}

// ---- After the step ----

void TarvekApp::UpdateView(const GameStep& step) {
    Player& you = m_Sortie.You;
    Battlefield& field = m_Sortie.Field;
    m_Seat.View.UpdateViewControls(step, you);
    m_Seat.View.Follow(step.Dt, you, field);
    FollowCamera(step.Dt, m_Seat.View.Camera);
    you.LookAround(step, field);
    m_Sortie.UpdateProvingGround(step);
    if (m_Input.GetAction("ProvingGround").IsPressed() && !m_Menus.Campaign.Running) {
        m_Sortie.LoadMap(field.IsProvingGround() ? "TestGround" : kProvingGround); // from one to the other
        StartOnMap();
    }
    PassOn(step.Out);
    m_Seat.Look(step, you, field, CurrentPreset());
}

void TarvekApp::DrawHud(const GameStep& step) {
    OpenDebugWindows(); // the Kyrell instruments draw there
    m_Seat.Draw(step, m_Sortie, m_Ui->GetContext());
}

void TarvekApp::DrawOverlay(const GameStep& step) {
    DrawHud(step);
    m_Seat.DrawOverlay(step, m_Sortie, m_Ui->GetContext(), CurrentPreset());
}

void TarvekApp::PassOn(Feedback& feedback) {
    m_Seat.Hear(feedback);
    for (const LandedHit& hit : feedback.Landed) m_Sortie.You.Hits.Mark(hit.Facing, hit.Size, hit.Damage);
    if (feedback.Radio) m_Sortie.You.Mech.Sounds.PlayRadioBlip();
    if (!IsShowcase())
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

void TarvekApp::EndRun(const FilmOutcome& outcome) {
    SetFixedFrameTime(0);
    m_Capture.TakeNow();
    if (!outcome.Failed && !m_Options.CapturePath.empty()) return;
    m_QuitRequested = true;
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
    ApplyCamera(view, IsShowcase() ? m_Recordings.Showcase.Camera : IsPlaying() ? m_Seat.View.Camera : m_Lobby.Camera);
    Engine::ComputeSunAndSky(m_GameSettings.Render.TimeOfDay, view, {60, 1.6f, 0.12f});
    if (IsShowcase())
        m_Recordings.Showcase.SunHeading = std::atan2(view.SunDirection.x, view.SunDirection.z) * kDegreesPerRadian;
    if (!IsPlaying() && m_Unattended) {
        view.DeltaTime = kUnattendedStep;
        view.Time = m_Lobby.Clock;
    }
    m_Sortie.Field.FillAir(view);

    SetAnimationClock(m_GameClock);
    m_Sortie.AppendDraws(view, !IsPlaying() || !m_Seat.View.InCockpit());
    if (IsPlaying()) m_Seat.AppendDraws(view, *m_Renderer, m_Ui->GetContext(), m_Sortie.You, m_GameClock);
}
