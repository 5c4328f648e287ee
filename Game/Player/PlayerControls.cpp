/*
 * Turns keys, pad and mouse, or a clock in scripted runs, into the mech's orders for one frame.
 * ReadDrive packs the step and the mech's state into a ControlFrame, has the current profile's
 * model make a MechInput of it, and then bends that with the player's options. The model is used
 * without a test, so a profile has to be in place before the drive is read. Requests, the clocks
 * and the angles left to feed carry over from frame to frame.
 */
#include "Player/PlayerControls.h"

#include "Combat/ShieldCharge.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Controls/Rebinds.h"
#include "Mech/GameLog.h"
#include "Mech/Melee.h"
#include "Player/PlayerMech.h"

#include "Core/Paths.h"
#include "Settings/SettingsFile.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kAimYawRate = 60, kAimPitchRate = 30; // of the opening pose, degrees per second

/// Takes at most a step off what is left of an angle.
float TakeStep(float& left, float largest) {
    // The last step is just what is left, so the angle ends on zero without overshooting. At 60
    // degrees per second and 0.02 s the largest step is 1.2: of 5 it takes 1.2, of -0.5 it takes
    // all. The limit must not be negative, as std::clamp needs its bounds in order.
    const float step = std::clamp(left, -largest, largest);
    left -= step;
    return step;
}

/// Makes a toggle of an action that the player would rather hold, until the mech does as the key says: it may have been
/// let go while the mech staggered or the game was paused.
bool ToggleWhileHeld(const Engine::InputAction* action, bool isOn) {
    // Asks again each frame while key and mech disagree, so a toggle that the mech couldn't obey
    // isn't lost. A missing or inactive action asks for nothing and leaves the mech as it is.
    return action && action->Active && action->Down != isOn;
}

} // namespace

// ---- Profiles ----

void PlayerControls::Load() {
    RegisterKyrellControlModels();
    Profiles.Load();
    // The option can only hide: when it is off, what the profile list says stands.
    if (m_Options.ClassicHidden) Profiles.ClassicHidden = true;
    Profiles.ClassicUnlocked = m_Settings.ClassicUnlocked;
}

int PlayerControls::ChooseProfile() const {
    std::string wanted = m_Settings.ControlProfile;
    // The command line beats the setting, but an unknown name there costs only a warning and the
    // setting still counts.
    if (!m_Options.ControlProfile.empty()) {
        if (Profiles.Find(m_Options.ControlProfile) >= 0)
            wanted = m_Options.ControlProfile;
        else
            WarnGame("Control profile '{}' (--profile) isn't listed in Assets/Controls/Profiles.json: ignored",
                     m_Options.ControlProfile);
    }
    if (wanted.empty()) return Profiles.DefaultIndex;

    const int index = Profiles.Find(wanted);
    const std::string& fallback = Profiles.Profiles[static_cast<std::size_t>(Profiles.DefaultIndex)].DisplayName;
    // Being listed isn't enough: a hidden profile falls back to the default even when the command
    // line names it. A name not found at this point comes from the setting, as the other was
    // looked up above.
    if (index >= 0 && Profiles.IsAvailable(index)) return index;
    if (index < 0)
        WarnGame("Control profile '{}' (the setting) isn't listed: using {}", wanted, fallback);
    else
        WarnGame("Control profile '{}' is hidden until unlocked: using {}", wanted, fallback);
    return Profiles.DefaultIndex;
}

bool PlayerControls::Apply(int index, Engine::InputSystem& input, bool ownInput) {
    // The order matters: old bindings go first, then the profile brings its own, and the player's
    // saved keys come last so that they win.
    if (ownInput) {
        Layer.Lower(input);
        input.ResetBindings();
    }
    if (!Profiles.ApplyControlProfile(index, input)) return false;
    if (ownInput) LoadSavedKeys(input);
    return true;
}

void PlayerControls::LoadSavedKeys(Engine::InputSystem& input) const {
    const ControlProfile* profile = Profiles.CurrentProfile();
    // Runs without saved settings and handling reports keep the profile's own keys, so that a
    // player's changes don't alter their results.
    if (!profile || !Engine::UsesSavedSettings() || m_Options.HandlingReport) return;
    const std::filesystem::path file = RebindFilePath(Engine::GetSavedFolder(), profile->Id);
    std::error_code ignored;
    // With an error code the test doesn't throw: a path that can't be read counts as no saved
    // keys.
    if (std::filesystem::is_regular_file(file, ignored)) input.LoadSavedBindings(file);
}

KyrellControlModel* PlayerControls::Kyrell() const {
    return dynamic_cast<KyrellControlModel*>(Profiles.Model.get());
}

// ---- The drive ----

MechInput PlayerControls::ReadDrive(const GameStep& step, PlayerMech& mech) {
    MechInput drive = ReadModel(step, mech);
    ApplyOptions(step.Input, mech.Controller.State(), drive);
    return drive;
}

MechInput PlayerControls::ReadModel(const GameStep& step, PlayerMech& mech) {
    const ControlFrame frame = MakeFrame(step, mech);
    Profiles.Model->Update(frame);
    const MechInput drive = Profiles.Model->MakeInput(frame);
    Requests = Profiles.Model->Requests();
    return drive;
}

ControlFrame PlayerControls::MakeFrame(const GameStep& step, PlayerMech& mech) {
    ControlFrame frame;
    frame.Input = &step.Input;
    frame.Dt = step.Dt;
    frame.DriveEnabled = !PicksOrder;
    // A pad can aim at once, the mouse only when the step says that it aims. Picking an order for
    // the wingmen stops both.
    frame.AimEnabled = !PicksOrder && (step.MouseAims || step.Input.UsingPad);
    // Zoom levels 0, 1 and 2 divide the aim by 1, 2 and 4.
    frame.AimDivisor = static_cast<float>(1 << step.ZoomLevel);
    frame.Mech = &mech.Controller;
    frame.Heat = mech.Heat.Heat;
    if (const std::optional<std::size_t> index = FindBashShield(mech.Weapons)) {
        const WeaponMount& mount = mech.Weapons.Mounts[*index];
        frame.ShieldCanBash = true;
        frame.ShieldLeadAngle = mount.Def.BlockOffset * SideOfBodyPoint(mount.Slot);
        frame.BashHitRecovery = mount.Def.BashRecoverySeconds;
        frame.BashMissRecovery = mount.Def.BashMissRecovery;
    }
    if (step.Scripted) Script(frame);
    return frame;
}

/// Presses the thruster and bash buttons of unattended runs by the clock.
void PlayerControls::Script(ControlFrame& frame) {
    frame.ScriptedStickX = m_Options.Jump || m_Options.Bash ? 0.0f : -1.0f;
    frame.ScriptedStickY = m_Options.Bash ? 1.0f : 0.0f;
    frame.ScriptedForward = m_Options.Walk ? 1.0f : 0.0f;

    if (m_Options.Boost) {
        const float t = m_BoostClock += frame.Dt;
        // Held from 1.5 s to 3.5 s, then off and on for 0.3 s each: at 3.6 s the button is up, at
        // 3.9 s it is down.
        frame.ScriptedBoost = t >= 1.5f && (t < 3.5f || std::fmod(t - 3.5f, 0.6f) >= 0.3f);
    }
    // The jump clock stands still while the boost script holds the button, so its presses are
    // delayed and not swallowed.
    if (m_Options.Jump && !frame.ScriptedBoost) {
        const float t = m_JumpClock += frame.Dt;
        frame.ScriptedBoost = (t >= 1 && t < 2.2f) || (t >= 3.7f && t < 5.5f) || (t >= 7 && t < 7.05f);
    }
    if (m_Options.Bash && !m_Options.HandlingReport) {
        const float before = m_BashClock;
        const float t = m_BashClock += frame.Dt;
        // True only in the frame where the clock passes 1 s, half a second before the charge
        // begins.
        BashRunDue = before < 1 && t >= 1;
        const bool held = t >= 1.5f && t < 2.5f;
        // One press in the first frame of the hold; the flag stays set, so a run bashes once.
        frame.ScriptedMelee = held && !m_BashPressed;
        m_BashPressed = m_BashPressed || held;
        frame.ScriptedBoost = frame.ScriptedBoost || held; // a bash is the end of a charge
    }
}

void PlayerControls::ApplyOptions(const Engine::InputSystem& input, const MechState& mech, MechInput& drive) const {
    const CameraOptions& camera = m_Settings.Options.Camera;
    const bool pad = input.UsingPad;
    const float sensitivity = pad ? camera.PadSensitivity : camera.MouseSensitivity;
    drive.AimYawDelta *= sensitivity;
    drive.AimPitchDelta *= (pad ? camera.InvertPad : camera.InvertMouse) ? -sensitivity : sensitivity;

    const AccessibilityOptions& accessibility = m_Settings.Options.Accessibility;
    // Getting into the brace counts as braced, else a held key would ask for a second toggle
    // halfway.
    const bool braced = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced;
    if (accessibility.HoldBrace) drive.BraceToggle = ToggleWhileHeld(input.FindAction("Brace"), braced);
    if (accessibility.HoldCrouch) drive.CrouchToggle = ToggleWhileHeld(input.FindAction("Crouch"), mech.IsCrouched());
}

void PlayerControls::FeedAim(float dt, MechInput& input) {
    // Adds to the aim already in the input, so the player can steer meanwhile. A yaw of 90 degrees
    // takes 1.5 s.
    input.AimYawDelta += TakeStep(AimYawLeft, kAimYawRate * dt);
    input.AimPitchDelta += TakeStep(AimPitchLeft, kAimPitchRate * dt);
}
