/*
 * Runs each frame of the app and fills the scene for the renderer. Update applies the render
 * options and then hands the frame to the first that claims it: benchmark, menus, lobby, showcase
 * or briefing; a frame that nobody claims becomes a step of the game. Most of these paths end in
 * CountFrame, which lets the capture decide when the run is over. EndRun finishes films and
 * scripted boots, and RenderScene chooses the camera by the same states.
 */
#include "App/TarvekApp.h"

#include "Application/RenderOptionsApply.h"
#include "Application/SunAndSky.h"
#include "Audio/Audio.h"
#include "Bodies/CyclopsLegs.h"
#include "Renderer/Renderer.h"
#include "UI/System.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr float kLongestStep = 0.1f; // seconds
constexpr float kUnattendedStep = 1.0f / 60;
constexpr float kResultSeconds = 4.5f; // a course's result stays in the picture
constexpr float kSecondsPerHour = 60;  // of the day, while its clock runs

} // namespace

void TarvekApp::Update(float frameTime) {
    m_PresetSelector.NoteChange(m_GameSettings.Graphics, m_GameSettings.Render);
    // Works on a copy, so that the changes to Vsync and exposure below reach the renderer but not
    // the player's settings.
    Engine::RenderOptions render = IsBenchmarking() ? m_BenchmarkScenes.GetOptions() : m_GameSettings.Render;
    render.Vsync = render.Vsync && !m_Recordings.IsFilming(); // no display holds a film's frames back
    if (m_Menus.Hangar.IsOpen())
        Hangar::FixExposure(render);
    else if (m_Stage.IsPlaying())
        m_Stage.Seat.View.AdjustExposure(render);
    Engine::ApplyToRenderer(render, *m_Renderer);
    if (m_Recordings.Films(FilmKind::GameClip))
        if (const FilmOutcome outcome = m_Recordings.Clip.StepGameClip(m_Stage.Sortie.Enemies.SideHits); outcome.Done)
            return EndRun(outcome);
    // Takes reloaded models before the early returns below, so they reach the world in menus and
    // lobby too.
    m_ModelLoader.TakeReloaded([this](const std::filesystem::path& file, Engine::SceneModel model) {
        m_Stage.Sortie.Field.World.ReplaceModel(file, std::move(model));
    });

    // After a long hitch the game falls behind real time instead of leaping: a frame of 0.5 s
    // advances it by 0.1 s.
    const float dt = std::min(frameTime, kLongestStep);
    if (IsBenchmarking()) return; // it plays its scenes itself

    if (UpdateMenus(dt)) return CountFrame(dt);
    // An unattended lobby runs in equal steps, so what it shows does not depend on the speed of
    // the machine.
    if (!m_Stage.IsPlaying()) return UpdateLobby(m_Stage.Lobby.Unattended ? kUnattendedStep : dt);
    if (m_Stage.IsShowcase()) {
        const std::optional<FilmOutcome> outcome = m_Stage.PlayShowcase(m_Recordings.Showcase, m_Ui->GetContext());
        return outcome ? EndRun(*outcome) : CountFrame(FilmSound::kFrameTime);
    }

    // Collects the messages of the whole step. BeginStep ties it to the step, and PassOn hands it
    // over before FollowMission can open a briefing and before the HUD is drawn.
    Feedback feedback;
    const GameStep step = m_Stage.BeginStep(dt, feedback);
    if (UpdateBriefing(step)) return CountFrame(dt);
    UpdateControls(step);
    const MechInput drive = m_Stage.ReadDrive(step);
    m_Stage.Step(step, drive);
    if (m_GameSettings.Render.AnimateTime) m_Stage.DayClock += dt;
    m_Stage.PassOn(feedback);
    FollowMission();
    m_Stage.Work(step, drive);
    m_Stage.UpdateView(step, CurrentPreset());
    DrawHud(step);
    m_Stage.Seat.DrawOverlay(step, m_Stage.Sortie, m_Ui->GetContext(), CurrentPreset());
    CountFrame(dt);
}

// ---- Before the game: cards, title, demo and menus ----

void TarvekApp::UpdateLobby(float dt) {
    const bool filmed = m_Recordings.Films(FilmKind::Boot);
    if (filmed) m_Recordings.Boot.BeginFrame();
    const LobbyEvents events = m_Stage.Lobby.Update(dt, m_Devices);
    if (events.ClassicUnlocked) UnlockClassic();
    if (events.ResetScene) m_Stage.Reset(events.Enemies);
    if (events.OpenMenu) m_Menus.OpenMain();
    // Checked after the lobby's update, because the hangar covers the title and the demo; neither
    // needs to be played or drawn.
    if (m_Menus.Hangar.IsOpen()) return CountFrame(dt);

    if (m_Stage.Lobby.IsInDemo())
        m_Stage.PlayDemo(m_Stage.Lobby.TakeDemoSteps(dt));
    else if (events.ShowsScene)
        m_Stage.PlayTitle(dt);
    m_Stage.Lobby.Draw(m_Ui->GetContext(), m_Options.PadPrompt || m_Input.UsingPad);
    // Skipped in the frame that opens the menu, so that the press that opened it does not also
    // choose an entry.
    if (m_Stage.Lobby.Boot.Stage == BootStage::Menu && !events.OpenMenu) ActOn(m_Menus.UpdateMain());
    if (filmed) m_Recordings.Boot.ChoosePoster(m_Stage.Lobby.Boot);
    if (events.RunDone) EndRun(filmed ? m_Recordings.Boot.End() : FilmOutcome{});
    CountFrame(dt);
}

// ---- The player's hands ----

void TarvekApp::UpdateControls(const GameStep& step) {
    m_Stage.Mouse.Update(m_Input.GetAction("CaptureMouse"), m_Devices, !step.Scripted);
    // Alt+Tab is no order, nor is an Alt that is still down when the window gets the focus.
    bool& isShut = m_Stage.Sortie.Wingmen.RadialShut;
    const Engine::InputAction* orders = m_Input.FindAction("OrderRadial");
    // Losing the focus shuts the radial. Back in the window with Alt still down it stays shut, and
    // it opens up once the key has been seen released. A key pressed with the window in focus does
    // not shut it.
    isShut = !m_Window->IsFocused() || (isShut && orders && orders->Down);
    if (!m_Input.GetAction("ControlProfile").IsPressed()) return;
    // A mission of the campaign comes with the controls that it needs.
    const CampaignRun& campaign = m_Menus.Campaign;
    const ControlProfileList& profiles = m_Stage.Sortie.You.Controls.Profiles;
    // The campaign picks the next profile, so a running mission can limit the choice; the second
    // argument is then false.
    SwitchControlProfile(campaign.NextProfile(profiles), !campaign.Running);
    if (campaign.Running) m_Stage.ShowStatus("Controls: " + profiles.CurrentProfile()->DisplayName);
}

void TarvekApp::FollowMission() {
    const CourseRun& course = m_Stage.Sortie.Course;
    const MissionRun& mission = m_Stage.Sortie.Mission;
    const auto tell = [](bool won) { Engine::PlaySound(won ? "MissionWon" : "MissionLost"); };
    // During an active mission the course's result makes no sound, as the mission's own end has
    // one.
    if (course.JustFinished && !mission.State.IsActive()) tell(course.Runner.Passed);
    if (course.JustFinished && !m_Options.CoursePilot.empty()) m_Capture.EndWithin(kResultSeconds);
    // The end is taken and not just read, so the sound and the recorded result belong to a single
    // frame.
    if (m_Stage.Sortie.Mission.TakeEnd()) {
        tell(CampaignRun::IsWon(mission.State));
        m_Menus.Campaign.RecordResult(mission);
    }
    if (const auto mode = m_Stage.Sortie.Mission.TakeMapRequest()) {
        // The power menu is closed before the briefing opens, as its input context would otherwise
        // stay pushed while the game step is left out.
        m_Stage.Sortie.You.ClosePowerMenu(m_Input);
        const CampaignRun& campaign = m_Menus.Campaign;
        m_Stage.Briefing.Open(*mode, m_Stage.Sortie, m_Stage.Seat, campaign.Running ? campaign.Unsaved : "");
        ReleaseMouse();
    }
}

void TarvekApp::DrawHud(const GameStep& step, float bars) {
    OpenDebugWindows(); // the Kyrell instruments draw there
    m_Stage.Seat.Draw(step, m_Stage.Sortie, m_Ui->GetContext(), nullptr, bars);
    m_Stage.Briefing.DrawDeparture(m_Stage.Sortie, m_Stage.Seat, m_Ui->GetContext());
}

void TarvekApp::CountFrame(float dt) {
    const RunCapture::Outcome outcome = m_Capture.CountFrame(dt, *m_Renderer);
    if (outcome.Done) m_QuitRequested = true;
    if (outcome.Failed) m_ExitCode = 1;
}

void TarvekApp::EndRun(const FilmOutcome& outcome) {
    // Zero gives up the fixed frame time that StartFilm set.
    SetFixedFrameTime(0);
    m_Capture.TakeNow();
    // With a capture path and no failure the run goes on for now, and CountFrame ends it once the
    // capture is done. Otherwise it quits here, with exit code 1 after a failure.
    if (!outcome.Failed && !m_Options.CapturePath.empty()) return;
    m_QuitRequested = true;
    if (outcome.Failed) m_ExitCode = 1;
}

// ---- The picture ----

void TarvekApp::RenderScene(Engine::SceneView& view) {
    const Hangar& hangar = m_Menus.Hangar;
    // The old state is swapped out and compared with the new, so there is a cut in the frame that
    // opens the hangar and in the one that closes it.
    const bool cutsToHangar = std::exchange(m_HangarShown, hangar.IsOpen()) != hangar.IsOpen();
    // The exchange stands first so that it is carried out in any case; behind a true cutsToHangar
    // it would be skipped and the flag would cut again a frame later.
    view.CameraCut = std::exchange(m_Stage.CameraCut, false) || cutsToHangar;
    if (hangar.IsOpen()) {
        ApplyCamera(view, hangar.CameraPose());
        return hangar.Draw(view);
    }
    ApplyCamera(view, m_Stage.IsShowcase()  ? m_Recordings.Showcase.Camera
                      : m_Stage.IsPlaying() ? m_Stage.Seat.View.Camera
                                            : m_Stage.Lobby.Camera);
    const Engine::RenderOptions& render = m_GameSettings.Render;
    // One minute of play is an hour of the day: after 90 s a start at 15.5 has come to 17.0.
    const float hoursPlayed = render.AnimateTime ? m_Stage.DayClock / kSecondsPerHour : 0;
    Engine::ComputeSunAndSky(render.TimeOfDay + hoursPlayed, view);
    view.SunSizeDegrees = render.SunSize;
    // The view takes the lobby's own clock and fixed step, so that animation keeps pace with
    // UpdateLobby and not with the real frame time.
    if (!m_Stage.IsPlaying() && m_Stage.Lobby.Unattended) {
        view.DeltaTime = kUnattendedStep;
        view.Time = m_Stage.Lobby.Clock;
    }
    m_Stage.Sortie.Field.FillAir(view);

    SetAnimationClock(m_Stage.Clock);
    // False just when the player sits in the cockpit during play; the seat then adds its own draws
    // below.
    m_Stage.Sortie.AppendDraws(view, !m_Stage.IsPlaying() || !m_Stage.Seat.View.InCockpit());
    if (m_Stage.IsPlaying())
        m_Stage.Seat.AppendDraws(view, *m_Renderer, m_Ui->GetContext(), m_Stage.Sortie.You, m_Stage.Clock);
}
