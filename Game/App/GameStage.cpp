/*
 * Moves the world, the camera and the sound through one slice of time, whether a player, the
 * title, the demo or a film drives the mech. BeginStep packs the state of the moment together with
 * a Feedback that the caller owns, Step advances the field by the drive it is given, and PassOn
 * delivers what was gathered and empties it. A played frame runs ReadDrive, Step, Work and
 * UpdateView, which calls PassOn itself; the others share Step but take the picture from a camera
 * of their own. CameraCut carries a jump of the picture from Reset into their next FollowCamera.
 */
#include "App/GameStage.h"

#include "AI/PilotMath.h"
#include "Input/InputDevices.h"
#include "World/Acoustics.h"

#include <algorithm>
#include <utility>

// Options, input and devices are kept as references, so they must outlive the stage. Members are
// built in the order of the header, so m_Film is not yet set while the public ones are
// constructed.
GameStage::GameStage(const GameOptions& options, GameSettings& settings, Engine::InputSystem& input,
                     Engine::InputDevices& devices)
    : Sortie(options, settings),
      Seat(options, settings),
      Lobby(options),
      m_Options(options),
      m_Input(input),
      m_Devices(devices),
      m_Film(ChooseFilm(options)),
      m_BlindSpotTank(options.TankAhead) {}

GameStage::~GameStage() {
    // The body runs before the members are destroyed, so the world that shaped the acoustics still
    // exists here.
    ForgetAcoustics();
}

// ---- Steps ----

GameStep GameStage::BeginStep(float dt, Feedback& feedback) {
    // Out is a reference to the caller's Feedback, which must therefore live as long as the step
    // is used.
    return {.Dt = dt,
            .Clock = Clock,
            .Playing = IsPlaying(),
            .Scripted = IsScripted(),
            .MouseAims = Mouse.Aims(),
            .MouseFires = Mouse.Fires(),
            .ZoomLevel = Seat.View.Chase.ZoomLevel,
            .Input = m_Input,
            .Out = feedback};
}

MechInput GameStage::ReadDrive(const GameStep& step) {
    Player& you = Sortie.You;
    MechInput drive =
        Sortie.ReadDrive(step, [&](MechInput& input) { Seat.View.LookAround(step, you, Sortie.Field, input); });
    Seat.Cockpit.PlayCockpitBeats(step, you, drive);
    Seat.Overlay.Answer(step.Out); // so far only his keys had an effect
    return drive;
}

void GameStage::Step(const GameStep& step, const MechInput& drive) {
    Clock += step.Dt;
    Seat.Cameras.HoldHatchesOpen(Sortie.Field);
    // The camera is still where the last Follow left it, because the view moves only after the
    // step.
    Sortie.Step(step, drive, {Seat.View.Camera.Position, step.Playing && Seat.View.InCockpit()});
    Seat.Cameras.Step(step, Sortie.You, Seat.View.Chase, Sortie.Field);
}

void GameStage::Work(const GameStep& step, const MechInput& drive) {
    Seat.Work(step, Sortie, drive);
    m_BlindSpotTank.CheckBlindSpotTank(step.Dt, Sortie.You.Mech.Controller.State(), Seat.Cameras.Health,
                                       Sortie.Units.Manager);
}

void GameStage::UpdateView(const GameStep& step, Engine::GraphicsPreset preset) {
    Player& you = Sortie.You;
    Battlefield& field = Sortie.Field;
    Seat.View.UpdateViewControls(step, you);
    Seat.View.Follow(step.Dt, you, field);
    FollowCamera(step.Dt, Seat.View.Camera, Seat.View.HasCut);
    if (Sortie.IsFreePlay() && step.Input.GetAction("ProvingGround").IsPressed()) {
        // The swap works both ways in free play, and Start then sets the scene on the new map with
        // a Feedback of its own. What this step gathered is still in step.Out and goes out below.
        Sortie.LoadMap(field.IsProvingGround() ? "TestGround" : "ProvingGround"); // from one to the other
        Start();
        Sortie.You.Rearm(field);
    }
    PassOn(step.Out);
    Seat.Look(step, you, field, preset);
}

void GameStage::FollowCamera(float dt, const Engine::Camera& camera, bool cut) {
    PlayerView::UpdateListener(camera, cut);
    Sortie.FollowView(dt, camera.Position, LookDirection(camera));
}

// Emptying the feedback at the end keeps a second call from marking the same hits or rumbling the
// pads again. Scenes that should stay silent drop their Feedback instead of passing it here.
void GameStage::PassOn(Feedback& feedback) {
    if (!Sortie.You.Mech.Health.IsDestroyed()) Seat.Overlay.ForgetEnd();
    Seat.Hear(feedback);
    for (const LandedHit& hit : feedback.Landed) Sortie.You.Hits.Mark(hit.Facing, hit.Size, hit.Damage);
    if (feedback.Radio) Sortie.You.Mech.Sounds.PlayRadioBlip();
    if (!IsShowcase())
        for (const PadRumble& rumble : feedback.Rumbles) m_Devices.Pads.Rumble(rumble.Low, rumble.High, rumble.Seconds);
    feedback = {};
}

void GameStage::ShowStatus(std::string text) {
    // A Feedback of its own reaches only the overlay, so whatever a running step has gathered
    // stays untouched.
    Feedback feedback;
    feedback.ShowStatus(std::move(text));
    Seat.Overlay.Answer(feedback);
}

// ---- Scenes ----

void GameStage::Prepare() {
    Feedback feedback;
    Sortie.Prepare(feedback);
    ShapeAcoustics(Sortie.Field.World);
    PassOn(feedback);
}

// The first option that matches wins. Bash and the faction lineup overwrite the yaw from the
// options with 0 but keep the pitch, while a handling report keeps both angles and stops here.
// With none of them the mech sets off, at full throttle with Walk and at two thirds without.
void GameStage::TakeOpeningPose() {
    PlayerControls& controls = Sortie.You.Controls;
    controls.AimYawLeft = m_Options.AimYaw;
    controls.AimPitchLeft = m_Options.AimPitch;
    if (m_Options.HandlingReport) return;
    if (m_Options.Bash)
        controls.AimYawLeft = 0;
    else if (m_Options.Melee || m_Options.Grab)
        Sortie.Range.PlaceBeforeNearestDummy(Sortie.You, 0);
    else if (m_Options.Orbit)
        return;
    else if (m_Options.FactionLineup)
        controls.AimYawLeft = 0;
    else if (m_Film == FilmKind::GameClip && m_Options.GameClip)
        AimAtDuel();
    else
        Sortie.You.Mech.Controller.SetThrottle(m_Options.Walk ? 1.0f : 2.0f / 3);
}

/// A film of two sides that fight each other has both in the picture.
void GameStage::AimAtDuel() {
    const std::vector<EnemyMech*> mechs = Sortie.Enemies.Mechs();
    // With no mechs the predicate never runs, so front() is not touched and the search ends at
    // end(), just as when all are of one faction.
    const auto rival = std::ranges::find_if(
        mechs, [&](const EnemyMech* mech) { return mech->Pilot.Faction != mechs.front()->Pilot.Faction; });
    if (rival == mechs.end()) return;
    const DirectX::XMFLOAT3 &a = mechs.front()->Controller.State().Position, &b = (*rival)->Controller.State().Position;
    const MechState& you = Sortie.You.Mech.Controller.State();
    // Aims at the point midway between the two: mechs at x 10, z 40 and x 30, z 60 give x 20, z
    // 50. The turn left is relative to the torso, so its present heading is taken off.
    const float bearing = BearingTo(you.Position, {(a.x + b.x) / 2, 0, (a.z + b.z) / 2});
    Sortie.You.Controls.AimYawLeft = Wrap180(bearing - you.TorsoHeading);
    Seat.View.Chase.ZoomLevel = std::max(1, Seat.View.Chase.ZoomLevel);
}

void GameStage::Start() {
    Seat.Overlay.ForgetEnd();
    Feedback feedback;
    SetScene(feedback);
    PassOn(feedback);
}

// Shared by Start, which passes the feedback on, and Reset, which drops it. The acoustics come
// after Sortie.Start so that they are shaped from the world as it leaves it.
void GameStage::SetScene(Feedback& feedback) {
    Sortie.Start(feedback);
    ShapeAcoustics(Sortie.Field.World);
    Briefing.Close();
    DayClock = 0;
}

void GameStage::SpawnEnemy(const Opponents::SpawnRequest& request) {
    Feedback feedback;
    Sortie.SpawnEnemy(request, feedback);
    PassOn(feedback);
}

void GameStage::Reset(int enemies) {
    if (IsPlaying()) Seat.Overlay.ForgetNews(); // else there may be some for the first game
    Sortie.Enemies.Clear(Sortie.Field);
    Feedback unheard;
    SetScene(unheard);
    // Enemies come after SetScene, into a field already cleared and restarted; 0 or less leaves it
    // empty.
    if (enemies > 0) Sortie.SpawnEnemy({.Count = enemies}, unheard);
    Sortie.You.Rearm(Sortie.Field);
    Sortie.You.DemoTriggers = {};
    Sortie.You.StopSounds();
    Seat.View.Watch();
    Seat.View.Follow(Lobby::kDemoStep, Sortie.You, Sortie.Field); // the first step aims through it
    CameraCut = true;
}

void GameStage::PlayTitle(float dt) {
    Feedback unheard;
    const GameStep step = BeginStep(dt, unheard);
    Step(step, Lobby.MakeTitleInput(dt));
    Lobby.PlaceCamera(Sortie.You.Mech.Controller.State());
    FollowCamera(dt, Lobby.Camera, CameraCut);
}

void GameStage::PlayDemo(int steps) {
    for (; steps > 0; --steps) {
        Feedback unheard;
        const GameStep step = BeginStep(Lobby::kDemoStep, unheard);
        Step(step, Lobby.PlayDemo(Sortie.You, Sortie.Field));
        Seat.View.Follow(step.Dt, Sortie.You, Sortie.Field);
        // Or-ing keeps a cut from Reset or an earlier step of this call when the current shot has
        // none. Follow must come first, since the shot is given the view's camera.
        CameraCut |= Lobby.ShootDemo(Sortie.You, Sortie.Field, Seat.View.Camera);
        FollowCamera(step.Dt, Lobby.Camera, CameraCut);
    }
    // Also in the frames between two steps, or it would flicker.
    Feedback unheard;
    // A step of zero seconds supplies the instruments with the current state without moving the
    // clock, even when no demo step was due.
    if (Lobby.Shot.ShowHud) DrawHud(BeginStep(0, unheard), BootCards::kDemoBar);
}

// A new profile resets the field and starts its clip, and the same call then goes on to play. The
// outcome is asked for before IsFinished, so the last one is still handed out; an empty result
// means a frame was played or nothing is left.
std::optional<FilmOutcome> GameStage::PlayShowcase(Showcase& showcase, Engine::UI::PaintContext& context) {
    Player& you = Sortie.You;
    PlayerView& view = Seat.View;
    if (const std::optional<int> profile = showcase.TakeNextProfile()) {
        Reset(0);
        // The player's own keys stay as they are.
        if (you.SwitchControlProfile(*profile, showcase.Input, false, Sortie.Field))
            view.TakeProfile(you.Controls.Profiles.CurrentProfile());
        view.Follow(FilmSound::kFrameTime, you, Sortie.Field); // the first step aims through it
        showcase.StartClip(you.Controls.Profiles);
    }
    if (std::optional<FilmOutcome> outcome = showcase.TakeOutcome()) return outcome;
    if (showcase.IsFinished()) return std::nullopt;

    Feedback feedback;
    const GameStep step = showcase.BeginFrame(BeginStep(FilmSound::kFrameTime, feedback), you, Sortie.Range);
    const MechInput drive = you.Controls.ReadModel(step, you.Mech);
    you.ApplyControlRequests(feedback);
    Step(step, drive);
    PassOn(feedback);

    // Steps through the levels 0, 1, 2 and back to 0.
    if (showcase.Input.GetAction("Zoom").IsPressed()) view.Chase.ZoomLevel = (view.Chase.ZoomLevel + 1) % 3;
    view.Follow(step.Dt, you, Sortie.Field);
    CameraCut |= showcase.Shoot(you.Mech.Controller.State(), view.Camera);
    FollowCamera(step.Dt, showcase.Camera, CameraCut);
    // The instruments get a copy marked as not played; the step itself is const.
    GameStep watched = step;
    watched.Playing = false;
    if (showcase.ShowsHud) DrawHud(watched, 0);
    showcase.DrawCaption(context);
    showcase.EndFrame();
    return std::nullopt;
}
