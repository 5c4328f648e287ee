/*
 * Decides in each step whether the player's aim turns the torso, the pilot's head or a camera that
 * circles the standing mech. Update first reads the free-look key and the pad's gestures, then
 * raises or lowers the pad layer, and only then lets the orbit and the head take the aim.
 * Whichever takes it sets the aim deltas in the drive input to zero, so the torso doesn't turn as
 * well; otherwise they pass through. TogglesView relies on flags that Update sets, so ask it after
 * Update.
 */
#include "Cockpit/LookControls.h"

#include "Controls/ChaseCamera.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/PadLayer.h"
#include "Mech/GameLog.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kTapSeconds = 0.3f;
// As a hold time this is some 31 years, so a gesture that gets it never turns into a long hold.
constexpr float kNeverLong = 1e9f;
constexpr float kOrbitRate = 90; // toward the command line's view, degrees per second

/// What the right stick does, as the player sets it.
enum PadFreeLook { HoldView, HoldStick, NoLook };
/// What the free-look key does.
enum FreeLookKey { HoldOrTap, HoldOnly, TapOnly };

/// A step towards a scripted angle.
float StepTowards(float from, float to, float largest) {
    // Gives the step, not the new angle: from 10 towards 100 with a largest of 3 it is 3, from 10
    // towards 8 it is -2. The largest must not be negative, as std::clamp needs its bounds in
    // order.
    return std::clamp(to - from, -largest, largest);
}

} // namespace

void LookControls::Update(const GameStep& step, const MechState& mech, ChaseCamera& camera, PadLayer& layer,
                          MechInput& drive) {
    const bool inCockpit = camera.View == ViewMode::Cockpit, pad = step.Input.UsingPad;
    ReadFreeLookKey(step, inCockpit);
    ReadGestures(step, camera.Tuning.FreeLookHoldSeconds, inCockpit);
    // The view button feeds m_Look under HoldView and m_View under the other settings, so the
    // layer has to follow whichever one reads it.
    const bool viewHeld = m_Player.Camera.PadFreeLook == HoldView ? m_Look.Armed : m_View.Armed;
    SetPadLayer(pad && inCockpit && viewHeld, layer, step.Input);

    OrbitStandingMech(step, mech, camera, layer.Raised, drive);
    camera.Look.Held = false;
    if (inCockpit) TurnHead(step, camera, drive);
}

// While a gesture owns the button its own result decides, because a plain press would switch the
// view before it is known whether the button is being held.
bool LookControls::TogglesView(const Engine::InputSystem& input) const {
    return m_ToggleRequest || (!m_OwnsToggle && input.GetAction("ToggleCamera").IsPressed());
}

void LookControls::ReadFreeLookKey(const GameStep& step, bool inCockpit) {
    if (const Engine::InputAction* key = step.Input.FindAction("FreeLook"); key && key->Active) {
        // The timer restarts at the press. A release after 0.2 seconds flips the latch, one after
        // 0.5 leaves it alone, and the hold itself is handled in TurnHead.
        if (key->IsPressed()) m_KeyTimer = 0;
        if (key->IsDown()) m_KeyTimer += step.Dt;
        if (key->IsReleased() && m_KeyTimer < kTapSeconds && m_Player.Camera.FreeLook != HoldOnly)
            m_FreeLook = !m_FreeLook;
    }
    // Leaving the cockpit drops the latch, so free look isn't still on at the return.
    m_FreeLook = m_FreeLook && inCockpit;
}

void LookControls::ReadGestures(const GameStep& step, float holdSeconds, bool inCockpit) {
    const int setting = m_Player.Camera.PadFreeLook;
    m_ToggleRequest = m_OwnsToggle = false;
    if (!step.Input.UsingPad) {
        // Both gestures start afresh without the pad, so a hold doesn't survive a change to
        // another device.
        m_Look = m_View = {};
        return;
    }
    const Engine::InputAction* view = step.Input.FindAction("ToggleCamera");
    if (setting == HoldView) {
        m_View = {};
        if (!view) return;
        m_ToggleRequest = m_Look.Update(*view, step.Dt, holdSeconds, inCockpit);
        m_OwnsToggle = true;
        return;
    }
    const Engine::InputAction* stick = setting == HoldStick ? step.Input.FindAction("CenterTorso") : nullptr;
    // The result is dropped here, since this button doesn't switch the view.
    if (stick)
        m_Look.Update(*stick, step.Dt, holdSeconds, inCockpit);
    else
        m_Look = {};
    if (!view) return;
    m_ToggleRequest = m_View.Update(*view, step.Dt, kNeverLong, inCockpit);
    m_OwnsToggle = true;
}

void LookControls::SetPadLayer(bool up, PadLayer& layer, Engine::InputSystem& input) {
    // Raise runs only on the change to up, while Lower is called in each step that the layer isn't
    // wanted.
    if (up && !layer.Raised) {
        layer.Raise(input);
        LogGame("Pad layer: up (View held in the cockpit): {}", layer.LogRemaps());
    } else if (!up) {
        layer.Lower(input);
    }
    if (!layer.Raised || !input.UsingPad) return;
    // With one of the layer's buttons, the hold wasn't for the view.
    const bool used = std::ranges::any_of(layer.Given, [&](const PadLayer::Lent& lent) {
        const Engine::InputAction* action = input.FindAction(lent.Action);
        return action && action->IsPressed();
    });
    // Both are marked, as the setting decides which of them follows the view button.
    if (used) m_Look.Consumed = m_View.Consumed = true;
}

/// About a mech that stands, the look turns the camera instead of the torso.
void LookControls::OrbitStandingMech(const GameStep& step, const MechState& mech, ChaseCamera& camera, bool layerUp,
                                     MechInput& drive) const {
    const bool allowed = m_Player.Camera.IdleOrbit && !layerUp && (!KeepsAim || m_Options.Orbit);
    // CountIdle hears of each step, also when the orbit isn't allowed, so the idle count can't go
    // stale.
    const bool idle = allowed && ShouldIdleOrbit(drive, mech, camera.Tuning);
    camera.CountIdle(step.Dt, idle);
    if (!camera.Idle.Orbiting) return;
    if (m_Options.Orbit) {
        const float largest = kOrbitRate * step.Dt;
        // The remainder folds the difference into -180 to 180 and so takes the short way: from 350
        // to 10 it is 20, not -340. At 60 steps a second one step is at most 1.5 degrees.
        drive.AimYawDelta = StepTowards(0, std::remainder(m_Options.Orbit->Yaw - camera.Idle.Yaw, 360.0f), largest);
        drive.AimPitchDelta = StepTowards(camera.Idle.Pitch, m_Options.Orbit->Pitch, largest);
    }
    camera.Orbit(drive.AimYawDelta, drive.AimPitchDelta);
    drive.AimYawDelta = drive.AimPitchDelta = 0;
}

void LookControls::TurnHead(const GameStep& step, ChaseCamera& camera, MechInput& drive) const {
    const Engine::InputAction* key = step.Input.FindAction("FreeLook");
    const bool held = key && key->IsDown() && m_Player.Camera.FreeLook != TapOnly;
    camera.Look.Held = held || m_FreeLook || m_Look.Long || m_Options.Look;
    // Without free look the deltas stay in the drive input and turn the torso.
    if (!camera.Look.Held) return;

    const float rate = camera.Tuning.CockpitLookPadRate;
    if (m_Options.Look) {
        const float largest = rate * step.Dt;
        camera.AddLook(StepTowards(camera.Look.Yaw, m_Options.Look->Yaw, largest),
                       StepTowards(camera.Look.Pitch, m_Options.Look->Pitch, largest));
    } else {
        // The stick aims at its own rate and looks at another.
        float yawScale = 1, pitchScale = 1;
        if (const Engine::InputAction* aim = step.Input.FindAction("Aim"); aim && step.Input.UsingPad) {
            const auto stick = std::ranges::find_if(aim->Bindings, [](const Engine::InputBinding& binding) {
                return binding.Type == Engine::BindingType::PadStick && binding.Code == 1;
            });
            // The factor trades the binding's scale for the look rate: a rate of 120 over a scale
            // of 60 doubles the delta. The absolute value leaves an inverted axis inverted, and a
            // scale near zero gives 1 instead of a huge factor.
            const auto scaled = [rate](float scale) { return std::abs(scale) > 0.001f ? rate / std::abs(scale) : 1; };
            if (stick != aim->Bindings.end()) {
                yawScale = scaled(stick->ScaleX);
                pitchScale = scaled(stick->ScaleY);
            }
        }
        camera.AddLook(drive.AimYawDelta * yawScale, drive.AimPitchDelta * pitchScale);
    }
    drive.AimYawDelta = drive.AimPitchDelta = 0;
}
