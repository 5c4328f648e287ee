/*
 * Fills the view for one frame. RenderScene sets the camera, light, clock and fog first, then the
 * weather, world, mechs, effects and, during play, the cockpit append what they show. DrawMechs
 * and DrawEffects take their state from the app and add to the view's lists of items, particles
 * and lights.
 */
#include "App/TarvekApp.h"

#include "Application/SunAndSky.h"
#include "Bodies/CyclopsLegs.h"
#include "Bodies/MechBody.h"
#include "Combat/WeaponDraws.h"

#include <algorithm>

// What is to be seen in a frame.

void TarvekApp::RenderScene(Engine::SceneView& view) {
    ApplyCamera(view, IsPlaying() ? m_Camera : m_BootCamera);
    Engine::ComputeSunAndSky(m_GameSettings.Render.TimeOfDay, view, {60, 1.6f, 0.12f});
    // The exchange clears m_CameraCut as it reads it, so one request marks one frame. Unattended
    // runs use a fixed step and their own clock, so what they show doesn't depend on how fast
    // frames come.
    if (!IsPlaying() || m_ShowcaseRun) {
        view.CameraCut = std::exchange(m_CameraCut, false);
        if (m_UnattendedRun) {
            view.DeltaTime = 1.0f / 60;
            view.Time = m_BootClock;
        }
    }
    // A half extent up to 500 gets the full 0.003; larger worlds get thinner fog, so 1000 gives
    // 0.0015.
    view.FogDensity = std::min(500 / m_World.HalfExtent, 1.0f) * 0.003f;
    m_Weather.ApplyToView(view);
    m_Weather.AppendDraws(view);
    m_World.AppendDraws(view);
    DrawMechs(view);
    DrawEffects(view);
    if (IsPlaying()) m_Cockpit.AppendDraws(view, m_Player, m_Heat, m_ChaseCamera);
}

namespace {

/// Brighter while it follows something, and flashing as it lands on it.
float EyeGlow(const EyeTracker& eye) {
    // A lock outranks tracking: with LockPulse at 0.5 the glow is 6 + 4 * 0.5 = 8.
    return eye.Locked ? 6 + 4 * eye.LockPulse : eye.Tracking ? 4.5f : 3.0f;
}

} // namespace

void TarvekApp::DrawMechs(Engine::SceneView& view) const {
    SetAnimationClock(m_GameClock);
    constexpr DirectX::XMFLOAT4 kDummyPaint{0.75f, 0.3f, 0.12f, 1};
    for (const TargetDummy& dummy : m_Dummies.Dummies)
        BuildGreyboxWithHatch(dummy.Controller, view.Items, {.Paint = &kDummyPaint, .Health = &dummy.Health});

    // The first mount that spins up gives its barrel angle to the body. Without one this is end(),
    // which mustn't be dereferenced, and the angle is 0.
    const auto spinning =
        std::ranges::find_if(m_Weapons.Mounts, [](const WeaponMount& mount) { return mount.Def.SpinUpSeconds > 0; });
    // The player's body is hidden while playing in the cockpit view. The sensor level scales the
    // eye's glow, so at 0 the eye is dark.
    BuildGreyboxWithHatch(m_Player, view.Items,
                          {.Visible = !IsPlaying() || m_ChaseCamera.View != ViewMode::Cockpit,
                           .Health = &m_Health,
                           .LeftArmYaw = m_Weapons.ArmAngle(MechSection::LeftArm),
                           .RightArmYaw = m_Weapons.ArmAngle(MechSection::RightArm),
                           .WardenValue = m_Weapons.MeleeEngagement,
                           .EyeYaw = m_Eye.Yaw,
                           .EyeGlow = m_Heat.Startup.SensorLevel() * EyeGlow(m_Eye),
                           .Weapons = m_Weapons.Mounts,
                           .BulwarkValueA = m_Claw.ClawClose,
                           .BulwarkValueB = spinning != m_Weapons.Mounts.end() ? spinning->BarrelAngle : 0.0f});
}

void TarvekApp::DrawEffects(Engine::SceneView& view) const {
    m_Weapons.CollectDrawItems(view.Items, &m_Player);
    m_Explosions.AppendDraws(view.Particles, view.Lights);
    m_LaserBurns.AppendDraws(view.Particles, view.Lights);
    m_ThrusterFlame.AppendDraws(view.Particles, view.Lights);
}
