/*
 * Runs what comes before play and turns the boot sequence's events into requests to the game. Each
 * Update passes time and keys to Boot, and HandleEvents makes sounds, music and a LobbyEvents of
 * what comes back. Starting or returning only stores events in m_Pending, and the next Update
 * delivers those instead of stepping Boot. The title's mech and camera both follow m_TitleClock.
 * The demo has its own time: TakeDemoSteps says how many fixed steps are due, and each takes a
 * PlayDemo before it and a ShootDemo after it.
 */
#include "Menus/Lobby.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Menus/AttractScene.h"
#include "Player/Player.h"

#include "Audio/Audio.h"
#include "Input/InputDevices.h"

#include "Platform/Window/Messages.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int kDemoEnemies = 3;
constexpr float kUnattendedStep = 1.0f / 60;

} // namespace

BootEvents Lobby::Enter(BootStage first) {
    BootTimings timings;
    // Read from the options on each entry, so a changed time counts from the next one.
    timings.TitleIdle = m_Options.AttractIdleSeconds;
    timings.Attract = m_Options.AttractSeconds;
    return Boot.Start(first, timings, Unattended);
}

void Lobby::StartBoot(BootStage first) {
    LogGame("Boot sequence from the {} card ({}; the demo after {:.0f} s idle, for {:.0f} s)", BootStageName(first),
            Unattended ? "unattended: fixed steps, never waits for a key" : "interactive", m_Options.AttractIdleSeconds,
            m_Options.AttractSeconds);
    // Kept for the next Update, because only there does the caller get the requests that follow
    // from it.
    m_Pending = Enter(first);
}

void Lobby::ReturnToMenu() {
    m_Pending = Enter(BootStage::Menu);
}

void Lobby::ReturnToTitle() {
    m_Pending = Boot.BackToTitle();
}

LobbyEvents Lobby::Update(float dt, const Engine::InputDevices& devices) {
    Clock += dt;
    UnlockCode.Update(dt);

    BootEvents boot;
    if (m_Pending) {
        boot = *std::exchange(m_Pending, std::nullopt);
    } else {
        // Read even where the answer won't count, as in the menu: ReadKey also feeds the unlock
        // code and remembers the pad's buttons for the next frame.
        const bool key = ReadKey(devices);
        boot = Boot.Update(dt, key && !Unattended && Boot.Stage != BootStage::Menu);
    }
    LobbyEvents events;
    // Asked after the keys are read, so a code completed in this frame unlocks in this frame.
    if (UnlockCode.TakeUnlockEvent()) {
        events.ClassicUnlocked = true;
        Boot.ClassicBadge = true;
        Boot.BadgeTime = 0;
        Engine::PlaySound("ClassicUnlock");
    }
    HandleEvents(boot, events);
    // Relies on the order of the stages: those of the cards must come before Title.
    events.ShowsScene = Boot.Stage >= BootStage::Title; // silent behind the cards
    if (events.ShowsScene) m_TitleClock += dt;
    events.RunDone = EndUnattendedLoop();
    return events;
}

void Lobby::Finish() {
    Boot.Finish();
    // The game is about to use the scene, so the next menu has to ask for a new one.
    m_SceneReady = false;
    LogGame("Boot: done, playing");
    // The music fades only if the lobby had started it, and clearing the flag lets it start again
    // on a return.
    if (std::exchange(m_TitleMusic, false)) Engine::StopMusic(1.5f);
}

// ---- Keys ----

/// Whether a key, mouse button or pad button went down that isn't part of the code for the Classic controls.
bool Lobby::ReadKey(const Engine::InputDevices& devices) {
    const bool listens = !Unattended && (Boot.Stage == BootStage::Title || Boot.Stage == BootStage::Attract);
    bool pressed = std::ranges::any_of(devices.MousePressed, [](std::uint8_t down) { return down != 0; });
    constexpr int kFirstKey = 8; // below are the mouse buttons
    for (int key = kFirstKey; key < 256; ++key) {
        // Alt and Ctrl only begin a key of the engine or the desktop.
        if (!devices.KeyPressed[static_cast<std::size_t>(key)] || key == Platform::VK_MENU ||
            key == Platform::VK_CONTROL)
            continue;
        // The code must be fed before the "or": with pressed in front, short-circuiting would keep
        // later keys of the same frame from it. A key that the code accepts doesn't count as a
        // press.
        pressed = !(listens && UnlockCode.FeedKey(key)) || pressed;
    }

    const std::uint32_t buttons = devices.Pads.Merged().Buttons;
    // Bits that are set now and were not before: 0101 followed by 0110 leaves 0010. A held button
    // therefore counts once.
    const std::uint32_t wentDown = buttons & ~std::exchange(m_PreviousPadButtons, buttons);
    for (int button = 0; button < Engine::kPadButtons; ++button) {
        if (!(wentDown >> button & 1)) continue;
        pressed = !(listens && UnlockCode.FeedPadButton(button)) || pressed;
    }
    return pressed;
}

// ---- Events ----

void Lobby::PlayTitleMusic() {
    // Going from title to demo to menu asks again each time; the flag keeps the music from
    // starting over.
    if (std::exchange(m_TitleMusic, true)) return;
    Engine::PlayMusic("TitleMusic", 1);
}

void Lobby::HandleEvents(const BootEvents& events, LobbyEvents& out) {
    if (events.Studio) Engine::PlaySound("StudioSting");
    out.Enemies = IsInDemo() ? kDemoEnemies : 0;
    out.OpenMenu = events.Menu;
    // The menu goes on with the title's scene and resets it only if there is none ready, as after
    // a game.
    out.ResetScene = events.Title || events.Attract || (events.Menu && !m_SceneReady);
    m_SceneReady = m_SceneReady || out.ResetScene;
    if (events.Title) m_TitleClock = 0;
    if (events.Attract) {
        // A new script and no time left over, so each demo begins from the same state.
        Demo = {};
        m_DemoTime = 0;
    }
    if (events.Title || events.Attract || events.Menu) PlayTitleMusic();
    if (events.LoopDone) {
        LogGame("Boot: one loop done (cards, title, demo, title) after {:.2f} s", Clock);
        m_EndCountdown = ClosingSeconds;
    }
}

bool Lobby::EndUnattendedLoop() {
    if (m_EndCountdown < 0) return false;
    // Counts calls in fixed steps, not real time: 0.25 s takes about 15 of them. Setting -1
    // afterwards makes the answer true only once.
    m_EndCountdown -= kUnattendedStep;
    if (m_EndCountdown > 0) return false;
    m_EndCountdown = -1;
    return true;
}

// ---- The scene behind the title ----

MechInput Lobby::MakeTitleInput(float dt) const {
    constexpr float kSwayDegrees = 25, kSwaySeconds = 14;
    constexpr float kRate = 6.2831855f / kSwaySeconds;
    MechInput input;
    // The change in a frame of a sway of 25 degrees to either side: the slope of 25 * sin(kRate *
    // t), times dt. At its fastest that is about 11.2 degrees per second.
    input.AimYawDelta = kSwayDegrees * kRate * std::cos(kRate * m_TitleClock) * dt;
    return input;
}

void Lobby::PlaceCamera(const MechState& mech) {
    // Beside the mech, so that the title's name has the other half of the picture.
    constexpr float kRadius = 28, kHeight = 4, kAside = 13;
    const DirectX::XMFLOAT3& feet = mech.Position;
    // The camera starts 205 degrees from the legs' heading, 25 past straight behind, and at 3
    // degrees per second needs two minutes for a round.
    const GroundVector out = ForwardOf(mech.LegHeading + 205 + 3 * m_TitleClock) * kRadius;
    const DirectX::XMFLOAT3 eye{feet.x + out.X, feet.y + kHeight, feet.z + out.Z};
    const float distance = std::max(1.0f, out.Length());
    // (Z, -X) is at right angles to the way out; divided by the distance it has length 1, so the
    // camera looks 13 beside the mech. The lower bound of 1 keeps the division from zero.
    const DirectX::XMFLOAT3 target{feet.x + kAside * out.Z / distance, feet.y + 0.72f * mech.CurrentHeight() + 1,
                                   feet.z - kAside * out.X / distance};
    Camera = {};
    Camera.FovY = 50 * kRadiansPerDegree;
    Camera.NearZ = 0.3f;
    Camera.FarZ = 2500;
    Camera.LookAt(eye, target);
}

// ---- The demo ----

int Lobby::TakeDemoSteps(float dt) {
    // A little under 1/60, so a frame that falls short of a step by rounding still plays one. The
    // rest may then drop just below zero.
    constexpr float kAlmostAStep = 0.01665f;
    constexpr int kMostSteps = 4;
    m_DemoTime += dt;
    int steps = 0;
    for (; steps < kMostSteps && m_DemoTime >= kAlmostAStep; ++steps) m_DemoTime -= kDemoStep;
    // At the limit the remaining time is forgotten: a frame of 0.2 s plays 4 steps and loses 0.13
    // s, instead of making the next frames slow too.
    if (steps == kMostSteps) m_DemoTime = 0;
    return steps;
}

MechInput Lobby::PlayDemo(Player& player, const Battlefield& battlefield) {
    MechController& mech = player.Mech.Controller;
    const AttractInput play = Demo.MakeInput(kDemoStep, WatchFight(player, battlefield));
    // Throttle and triggers are set on the player here; the aim and the rest go back to the caller
    // as input for the step.
    if (play.Throttle != mech.State().Throttle) mech.SetThrottle(play.Throttle);
    player.DemoTriggers = {.Group1 = play.Primary, .Group2 = play.Secondary};
    return play.Input;
}

bool Lobby::ShootDemo(const Player& player, const Battlefield& battlefield, const Engine::Camera& chase) {
    Shot = Demo.MakeShot(WatchFight(player, battlefield));
    Camera = Shot.ChaseCamera ? chase : Shot.MakeCamera();
    if (!Shot.Cut) return false;
    const DirectX::XMFLOAT3& place = player.Mech.Controller.State().Position;
    // The hash of the fight lets the logs of two runs be compared cut by cut.
    LogGame("Attract: shot {} ({}) at {:.2f} s; you at ({:.1f}, {:.1f}), heat {:.0f}; state {:016x}", Shot.Index,
            AttractShotName(Shot.Index), Demo.Clock, place.x, place.z, player.Mech.Heat.Heat,
            HashFight(player, battlefield));
    return true;
}
