/*
 * Runs the boot frame by frame until play begins. StartBoot keeps the first events for the next
 * UpdateBoot; after that each frame passes time and keys to m_Boot and acts on the events that
 * come back, which reset the scene, start the music, enter the game or begin the countdown to the
 * loop's end. From the title on, a swaying mech and a circling camera move behind the screens.
 * Unattended runs take fixed steps and don't let keys steer the boot.
 */
#include "App/TarvekApp.h"

#include "Audio/Audio.h"
#include "Core/Log.h"
#include "Mech/MechMath.h"
#include "UI/System.h"

#include <algorithm>
#include <cmath>
#include <limits>

// From the first card to the first step: the boot's screens and the scene behind the title.
namespace {

constexpr float kUnattendedStep = 1.0f / 60;

template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

} // namespace

void TarvekApp::StartBoot(BootStage first) {
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    // This wait never runs out by itself: EndUnattendedLoop sets it to 0 when the picture is due.
    if (!m_Options.CapturePath.empty() && (m_BootRecording || (m_Options.Boot && !m_Options.FirstStage)))
        m_Options.CaptureAfterSeconds = std::numeric_limits<float>::max(); // at the end of the loop

    LogGame("Boot sequence from the {} card ({}; the demo after {:.0f} s idle, for {:.0f} s)", BootStageName(first),
            m_UnattendedRun ? "unattended: fixed steps, never waits for a key" : "interactive",
            m_Options.AttractIdleSeconds, m_Options.AttractSeconds);
    BootTimings timings;
    timings.TitleIdle = std::numeric_limits<float>::infinity(); // there is no demo to show yet
    timings.Attract = m_Options.AttractSeconds;
    // With the demo held back, a start at Attract becomes a start at the title.
    m_PendingEvents = m_Boot.Start(first == BootStage::Attract ? BootStage::Title : first, timings, m_UnattendedRun);
}

void TarvekApp::UpdateBoot(float dt) {
    if (m_UnattendedRun) dt = kUnattendedStep;
    m_BootClock += dt;
    m_UnlockCode.Update(dt);

    BootEvents events;
    if (m_PendingEvents) {
        // The exchange empties the slot, so the first events are handled once. Neither keys nor dt
        // reach m_Boot in this frame.
        events = *std::exchange(m_PendingEvents, std::nullopt);
    } else {
        // Read before the conditions are tested, so that the pad's previous buttons stay up to
        // date even when the key then doesn't count.
        const bool key = ReadBootKey();
        events = m_Boot.Update(dt, key && !m_UnattendedRun && m_Boot.Stage != BootStage::Menu);
    }
    if (m_UnlockCode.TakeUnlockEvent()) UnlockClassic();
    HandleBootEvents(events);
    // The events may have entered the game; the title's scene must not go on moving the mech then.
    if (IsPlaying()) return;

    if (m_Boot.Stage >= BootStage::Title) UpdateTitleScene(dt); // silent behind the cards
    m_BootCards.Draw(m_Ui->GetContext(), m_Boot, m_Options.PadPrompt || m_Input.UsingPad);
    // Before CountFrame, so that a picture that falls due here can count in the same frame.
    EndUnattendedLoop();
    CountFrame(dt);
}

// ---- Keys ----

/// Whether a key, mouse button or pad button went down that isn't part of the code for the Classic controls.
bool TarvekApp::ReadBootKey() {
    const bool listens = !m_UnattendedRun && (m_Boot.Stage == BootStage::Title || m_Boot.Stage == BootStage::Attract);
    bool pressed = std::ranges::any_of(m_Devices.MousePressed, [](std::uint8_t down) { return down != 0; });
    constexpr int kFirstKey = 8; // below are the mouse buttons
    for (int key = kFirstKey; key < 256; ++key) {
        if (!m_Devices.KeyPressed[static_cast<std::size_t>(key)]) continue;
        // A key that the code accepts doesn't count as a press, but one seen earlier still does.
        // FeedKey stands left of pressed on purpose: the other way round, the short circuit would
        // keep keys from the code after the first press.
        pressed = !(listens && m_UnlockCode.FeedKey(key)) || pressed;
    }

    const std::uint32_t buttons = m_Devices.Pads.Merged().Buttons;
    // Bits set now that weren't at the last read: 0b0011 after 0b0001 leaves 0b0010, so a held
    // button counts once.
    const std::uint32_t wentDown = buttons & ~std::exchange(m_PreviousPadButtons, buttons);
    for (int button = 0; button < Engine::kPadButtons; ++button) {
        if (!(wentDown >> button & 1)) continue;
        const std::optional<UnlockStep> step = UnlockCodeDetector::StepFromPadButton(button);
        // A button that is no step of the code breaks it off, and then counts as a press.
        if (listens && !step) m_UnlockCode.Progress = 0;
        pressed = !(listens && step && m_UnlockCode.Feed(*step)) || pressed;
    }
    return pressed;
}

void TarvekApp::UnlockClassic() {
    m_GameSettings.ClassicUnlocked = true;
    m_Profiles.ClassicUnlocked = true;
    m_Boot.ClassicBadge = true;
    m_Boot.BadgeTime = 0;
    Engine::PlaySound("ClassicUnlock");
}

// ---- Events ----

void TarvekApp::PlayTitleMusic() {
    // The flag makes repeated titles keep the music that is on; EnterGame clears it, so a later
    // title can start it again.
    if (std::exchange(m_TitleMusic, true)) return;
    Engine::PlayMusic("TitleMusic", 1);
}

void TarvekApp::HandleBootEvents(const BootEvents& events) {
    if (events.Studio) Engine::PlaySound("StudioSting");
    if (events.Title) {
        ResetFrontEndScene();
        m_TitleClock = 0;
        PlayTitleMusic();
    }
    // The main menu isn't there yet: the title leads straight onto the proving ground.
    if (events.Menu) EnterGame("ProvingGround");
    if (events.LoopDone) {
        LogGame("Boot: one loop done (cards, title, demo, title) after {:.2f} s", m_BootClock);
        m_EndCountdown = 0.25f;
    }
}

void TarvekApp::EndUnattendedLoop() {
    // Without a demo the loop is over when it would have begun.
    if (m_EndCountdown < 0 && m_UnattendedRun && m_Boot.IdleTime >= m_Options.AttractIdleSeconds)
        m_EndCountdown = 0.25f;
    if (m_EndCountdown < 0) return;
    // A quarter of a second lasts about 15 of these fixed steps.
    m_EndCountdown -= kUnattendedStep;
    if (m_EndCountdown > 0) return;
    m_EndCountdown = -1;
    // With a picture wanted the run doesn't quit here; the picture becomes due instead.
    if (m_Options.CapturePath.empty())
        m_QuitRequested = true;
    else
        m_Options.CaptureAfterSeconds = 0;
}

void TarvekApp::EnterGame(std::string_view map) {
    m_Boot.Finish();
    LogGame("Boot: done, playing");
    if (std::exchange(m_TitleMusic, false)) Engine::StopMusic(1.5f);
    LoadMap(m_Options.MapName.empty() ? map : std::string_view(m_Options.MapName));
    ResetPlayerMech();
    ResetTargetRange();
    RearmPlayer();
    m_Input.SetActiveMap("Playing");
    CaptureMouse();
}

// ---- The scene behind the title ----

void TarvekApp::ResetFrontEndScene() {
    ResetPlayerMech();
    ResetTargetRange();
    RearmPlayer();
    m_Sounds.StopAll();
    m_CameraCut = true;
}

/// The mech stands and looks about while the camera circles it.
void TarvekApp::UpdateTitleScene(float dt) {
    m_TitleClock += dt;
    constexpr float kSwayDegrees = 25, kSwaySeconds = 14;
    constexpr float kRate = 6.2831855f / kSwaySeconds;
    MechInput input;
    // The derivative of 25 * sin(kRate * t), so the small turns add up to a sway of 25 degrees
    // with a period of 14 s. It turns at about 11.2 degrees a second at t = 0 and stands still at
    // 3.5 s, the far end.
    input.AimYawDelta = kSwayDegrees * kRate * std::cos(kRate * m_TitleClock) * dt;
    StepGame(dt, input);
    UpdateBootCamera(dt);
}

void TarvekApp::UpdateBootCamera(float dt) {
    m_ChaseCamera.Update(dt, m_Player, &m_World.Collision, m_GameSettings.CameraShake);

    // Beside the mech, so that the title's name has the other half of the picture.
    constexpr float kRadius = 28, kHeight = 4, kAside = 13;
    const DirectX::XMFLOAT3& mech = m_Player.Position;
    // The eye starts 205 degrees round from the legs' heading, 25 past straight behind, and moves
    // on by 3 degrees a second: a full circle takes 120 s.
    const GroundVector out = ForwardOf(m_Player.LegHeading + 205 + 3 * m_TitleClock) * kRadius;
    const DirectX::XMFLOAT3 eye{mech.x + out.X, mech.y + kHeight, mech.z + out.Z};
    const float distance = std::max(1.0f, out.Length());
    // (out.Z, -out.X) / distance is a unit vector at right angles to the line from mech to eye.
    // With out = (0, 28) the target lies 13 to the side along x, which pushes the mech off the
    // middle of the picture.
    const DirectX::XMFLOAT3 target{mech.x + kAside * out.Z / distance, mech.y + 0.72f * m_Player.CurrentHeight() + 1,
                                   mech.z - kAside * out.X / distance};
    m_BootCamera = {};
    m_BootCamera.FovY = 50 * kRadiansPerDegree;
    m_BootCamera.NearZ = 0.3f;
    m_BootCamera.FarZ = 2500;
    m_BootCamera.LookAt(eye, target);
    UpdateListener(m_BootCamera);
    m_World.Update(dt, m_Player, eye);
    PlayWorldSounds();
}
