/*
 * Moves the player's mech and the target dummies through one step of the game. Reactor and ground
 * come first because they set limits for the movement; then the mechs move, and their colliders
 * and hitboxes follow them before the weapons are handled. Sounds and rumble come last and use the
 * result. The player has body id 0 and the dummies count up from TargetDummies::kFirstId, in the
 * colliders and the hitboxes alike.
 */
#include "App/TarvekApp.h"

#include "Core/Log.h"
#include "World/GroundSurfaces.h"

#include <algorithm>
#include <chrono>

namespace {

template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

std::string_view PhaseName(StartupPhase phase) {
    constexpr std::string_view kNames[] = {"running", "powering down", "dark", "starting"};
    // The phase is used as an index, so the names must stand in the order of StartupPhase and a
    // new phase needs a name here.
    return kNames[static_cast<std::size_t>(phase)];
}

} // namespace

void TarvekApp::StepGame(float dt, const MechInput& input) {
    m_StepClock += dt;
    if (m_Kyrell) m_Sensors.Tick(dt, m_Kyrell->IsRunning());
    // Gathered before anybody moves, so the dummies' boxes are those of the step before.
    CollectObstacles();

    // The reactor comes first: it decides what the mech can do in this step.
    FlushCoolant();
    StepPower(dt);
    StepReactor(dt);
    m_Player.SpeedCap = m_Health.SpeedCap();
    UpdateGround();

    // A copy, because the shield bash may change the drive while the caller's input stays as it
    // was.
    MechInput drive = input;
    UpdateShieldBash(dt, drive);
    m_Player.Update(dt, drive, m_Obstacles, m_World.HalfExtent);
    NoteStumbles();
    // The dummies get the world's obstacles and not m_Obstacles, which holds their own boxes: they
    // would run into themselves.
    m_Dummies.Update(dt, m_World.Obstacles, m_World.HalfExtent);
    m_Player.SectionBoxes(m_SectionBoxes);
    SyncColliders();
    // The hitboxes are posed twice in a step. This call passes the real dt and counts as the
    // frame; the second passes 0, so that its time is added to the measurement without counting
    // another frame.
    PoseHitboxes(dt);

    // Whoever else acts does it here, between the two poses of the hitboxes.
    PoseHitboxes(0);
    UpdatePlayerWeapons(dt);
    m_Sounds.InCockpitView = IsPlaying() && m_ChaseCamera.View == ViewMode::Cockpit;
    m_Sounds.Update(dt, m_Player, m_Weapons, &m_Heat, &m_Eye);
    RumbleFootsteps();
}

void TarvekApp::CollectObstacles() {
    m_Obstacles.assign(m_World.Obstacles.begin(), m_World.Obstacles.end());
    m_Dummies.AppendBoxes(m_Obstacles);
}

// ---- Reactor ----

void TarvekApp::FlushCoolant() {
    // The heat is asked to flush just when the key is pressed, and a refused flush gives no
    // message.
    if (!m_Input.GetAction("CoolantFlush").IsPressed() || !m_Heat.FlushCoolant()) return;
    ShowStatus(fmt::format("Coolant flush: heat {:.0f}, {} left", m_Heat.Heat, m_Heat.CoolantCharges));
}

void TarvekApp::StepPower(float dt) {
    const PowerSplit before = m_Power.Split;
    m_Power.Update(m_Player, m_Heat, dt);
    // Compared with the split from before the update, so the message appears on a change and not
    // in each step.
    if (m_Power.Split != before)
        ShowStatus(fmt::format("Power: weapons {}, legs {}, systems {}", m_Power.Split[0], m_Power.Split[1],
                               m_Power.Split[2]));
}

void TarvekApp::StepReactor(float dt) {
    StartupState& startup = m_Heat.Startup;
    const Engine::InputAction& override = m_Input.GetAction("Override");
    if (startup.Phase == StartupPhase::Starting && override.IsPressed()) {
        // Read before the press, which may complete the stage, and counted from one for the
        // player: CurrentStage 0 is reported as stage 1.
        const int stage = startup.CurrentStage + 1;
        const bool onTime = startup.PressRestart() == RestartPress::OnTime;
        ShowStatus(fmt::format("Restart pressed in stage {}: {}", stage,
                               onTime ? "on time, the stage completes" : "mistimed, +0.5 s"));
    }

    // Taken after the restart press, so that the message below tells what Update changed and does
    // not repeat a change made by the press.
    const StartupPhase phase = startup.Phase;
    const int stage = startup.CurrentStage;
    // One key has two uses: pressed during a start it is the restart press, held while the reactor
    // runs it is the override.
    m_Heat.Update(m_Player, m_Health, dt, override.IsDown() && phase == StartupPhase::Running);
    if (startup.Phase == phase && startup.CurrentStage == stage) return;
    // Stays null outside a start, and the message then gives the phase without a stage label.
    const StartupStage* now = startup.Phase == StartupPhase::Starting ? startup.Stage(startup.CurrentStage) : nullptr;
    ShowStatus(fmt::format("Power: {}{} (heat {:.0f})", PhaseName(startup.Phase),
                           now ? ": " + now->Label : std::string(), m_Heat.Heat));
}

// ---- Ground ----

void TarvekApp::ApplyGround(MechController& mech) const {
    const GroundSurface& surface = SurfaceAt(m_World.SurfaceUnder(mech.Position));
    mech.Ground = SurfaceFactors(surface, mech.Class, 0, m_Weather.Preset().Rain);
}

void TarvekApp::UpdateGround() {
    ApplyGround(m_Player);
    // The factors are set anew in each step, but the log gets a line just when the surface
    // changes.
    if (m_Player.Ground.Surface == m_SurfaceSeen) return;
    m_SurfaceSeen = m_Player.Ground.Surface;
    LogGame("Ground: {} (speed x{:.2f}, traction x{:.2f})", SurfaceAt(m_SurfaceSeen).Label, m_Player.Ground.Speed,
            m_Player.Ground.Traction);
}

void TarvekApp::NoteStumbles() {
    // Stumbles is a running count, so it is compared with the last one seen; two stumbles in one
    // step still shake the camera once.
    if (m_Player.Stumbles <= m_StumblesSeen) return;
    m_StumblesSeen = m_Player.Stumbles;
    ShakeCamera(0.5f);
    LogGame("Stumbled on {} ({} so far)", SurfaceAt(m_Player.Ground.Surface).Name, m_StumblesSeen);
}

void TarvekApp::RumbleFootsteps() {
    if (!IsPlaying() || m_ShowcaseRun) return;
    // Even the faintest step can be felt: strength 0 gives 0.25 and 0.1, strength 1 gives 0.85 and
    // 0.3.
    for (const FootstepEvent& step : m_Player.Footsteps)
        m_Devices.Pads.Rumble(step.Strength * 0.6f + 0.25f, step.Strength * 0.2f + 0.1f, 0.14f);
}

// ---- Bodies in the collision world ----

void TarvekApp::SyncColliders() {
    m_Colliders.Sync(m_World.Collision, 0, m_Player);
    for (std::size_t i = 0; i < m_Dummies.Dummies.size(); ++i)
        m_Colliders.Sync(m_World.Collision, TargetDummies::kFirstId + static_cast<int>(i),
                         m_Dummies.Dummies[i].Controller);
}

void TarvekApp::PoseHitboxes(float dt) {
    const auto start = std::chrono::steady_clock::now();
    const ArmAngles arms{m_Weapons.ArmAngle(MechSection::LeftArm), m_Weapons.ArmAngle(MechSection::RightArm)};
    RegisterMechHitboxes(m_Hitboxes, m_World.Collision, 0, m_Player, arms, &m_Health, "You");
    for (std::size_t i = 0; i < m_Dummies.Dummies.size(); ++i) {
        const TargetDummy& dummy = m_Dummies.Dummies[i];
        RegisterMechHitboxes(m_Hitboxes, m_World.Collision, TargetDummies::kFirstId + static_cast<int>(i),
                             dummy.Controller, {}, &dummy.Health, "Target dummy");
    }
    // Comes after the player and all dummies have been registered, so that the sets of those
    // present are up to date.
    PruneMechHitboxes(m_Hitboxes);

    m_HitboxSeconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    // Written this way round so that a dt that is not a number is turned away too.
    if (!(dt > 0)) return;
    ++m_HitboxFrames;
    m_HitboxClock += dt;
    if (m_HitboxClock < 10) return;
    // The time of both poses is shared among the counted frames: 0.06 s over 600 frames is logged
    // as 0.1 ms. At least one frame has been counted by now, so the division is valid.
    LogGame("Hitboxes: {} mechs, posing them {:.4f} ms a frame ({} frames)", m_Hitboxes.Sets.size(),
            1000 * m_HitboxSeconds / m_HitboxFrames, m_HitboxFrames);
    m_HitboxSeconds = 0;
    m_HitboxClock = 0;
    m_HitboxFrames = 0;
}
