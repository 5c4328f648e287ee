/*
 * Switches between control profiles and carries the player's options into play. A switch sets the
 * bindings, mech, camera and control model in that order and then drops the old lock. ApplyOptions
 * pushes the stored options to the HUD, UI, pads and weapons, while ApplyInputOptions reshapes the
 * input it is given. Runs with a handling report use neither the player's saved bindings nor his
 * difficulty.
 */
#include "App/TarvekApp.h"

#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Hud/HudPalette.h"
#include "Hud/HudStyle.h"
#include "Menus/GameSettingsFile.h"
#include "UI/System.h"

#include <algorithm>

// Which way the player drives, and the options that count in play.
namespace {

using enum Engine::LogLevel;

template <typename... Arguments>
void LogGame(Engine::LogLevel level, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(level, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

/// Makes a toggle of an action that the player would rather hold.
bool ToggleWhileHeld(const Engine::InputAction* action, bool isOn) {
    // Toggles on the press if the state is off and on the release if it is on. A press while it is
    // already on does nothing, and the release then ends it. Without an action there is no toggle.
    return action && ((action->IsPressed() && !isOn) || (action->IsReleased() && isOn));
}

} // namespace

void TarvekApp::SwitchControlProfile(int index, bool announce, Engine::InputSystem* input) {
    // Taken before the switch, because ApplyProfileMech needs the variant that was in use until
    // now.
    const std::string previousVariant(LoadoutVariant());
    // A caller that passes its own input system gets the bindings there; m_Input, the pad layer
    // and the saved bindings are then left alone.
    const bool ownInput = !input;
    if (ownInput) {
        input = &m_Input;
        if (m_PadLayer.Raised) {
            m_PadLayer.Lower(m_Input);
            LogGame(Info, "Pad layer: down");
        }
        m_Input.ResetBindings();
    }
    if (!m_Profiles.ApplyControlProfile(index, *input)) return;
    // The player's own bindings are loaded after the profile has been applied, so that they have
    // the last word.
    if (ownInput) LoadProfileBindings();

    const ControlProfile& profile = *m_Profiles.CurrentProfile();
    ApplyProfileMech(profile, previousVariant);
    m_CameraTuning = profile.HasOwnCamera ? profile.Camera : LoadCameraTuning();
    // Works from m_CameraTuning, so it must follow the line that sets it.
    ApplyCameraSettings();
    m_Profiles.Model->Apply(m_Player);
    if (profile.Hud != "classic" && profile.Hud != "kyrell")
        LogGame(Warn, "Control profile {}: HUD variant '{}' isn't made yet: the classic HUD", profile.Id, profile.Hud);
    m_Requests = m_Profiles.Model->Requests();
    // Only the sign counts: zero falls to the positive side.
    m_ChaseCamera.Shoulder = m_Requests.ShoulderSide < 0 ? -1.0f : 1.0f;
    // Points into the model that m_Profiles holds, and is null for a model of another kind. It
    // must be fetched again whenever the model is replaced.
    m_Kyrell = dynamic_cast<KyrellControlModel*>(m_Profiles.Model.get());
    m_Lock.Reset();
    m_LockContacts.clear();

    if (!announce) return;
    m_GameSettings.ControlProfile = profile.Id;
    ShowStatus("Controls: " + profile.DisplayName);
    if (Engine::EqualsIgnoringCase(profile.Id, "Classic") && index != m_Profiles.DefaultIndex) m_UnlockBanner = 5;
}

void TarvekApp::ApplyCameraSettings() {
    // Starts from the untouched tuning each time, so repeated calls don't pile the options up.
    m_ChaseCamera.Tuning = ApplyCameraOptions(m_GameSettings.Options.Camera, m_CameraTuning);
}

void TarvekApp::LoadProfileBindings() {
    const ControlProfile* profile = m_Profiles.CurrentProfile();
    if (!profile || !Engine::UsesSavedSettings() || m_Options.HandlingReport) return;
    const std::filesystem::path file = RebindFilePath(Engine::GetSavedFolder(), profile->Id);
    std::error_code ignored;
    // A missing file or a failed check leaves the profile's bindings as they are, without an
    // exception.
    if (std::filesystem::is_regular_file(file, ignored)) m_Input.LoadSavedBindings(file);
}

int TarvekApp::EffectiveDifficulty() const {
    // A tier of Low, Medium or High overrides the gameplay option; any other leaves the choice to
    // it.
    switch (m_GameSettings.Ai) {
    case AiTier::Low:
        return 0;
    case AiTier::Medium:
        return 1;
    case AiTier::High:
        return 2;
    default:
        return m_GameSettings.Options.Gameplay.Difficulty;
    }
}

void TarvekApp::ApplyOptions() {
    const PlayerOptions& options = m_GameSettings.Options;
    ApplyCameraSettings();
    HudStyle& hud = GetHudStyle();
    // The values go in by position, so their order must match HudStyle. Numbers out of range are
    // pulled in: a scale of 3 becomes 1.5.
    hud = {std::clamp(options.Hud.Scale, 0.5f, 1.5f),
           std::clamp(options.Hud.Opacity, 0.2f, 1.0f),
           options.Hud.Hints,
           options.Hud.HitMarkers,
           options.Hud.DamageNumbers,
           std::clamp(options.Hud.Palette, 0, 2),
           options.Accessibility.FlashReduction};
    // The UI's own colours follow the HUD's.
    const char* palette = hud.Palette == 0 ? "default" : "colorblind";
    // Palettes 1 and 2 share one UI palette, so a change between them does nothing here.
    if (m_Ui->GetTheme().GetPalette() != palette && m_Ui->SetPalette(palette))
        Engine::Log(Info, Engine::LogCategory::UI, "UI palette: {}", palette);
    if (const int size = options.Accessibility.TextSize; size != m_TextSize) {
        m_TextSize = size;
        m_Ui->UserScale = std::clamp(TextSizeScale(size), 0.5f, 2.0f);
    }
    m_Devices.Pads.StickDeadZone = options.Camera.PadDeadZone;
    // A difficulty given in the run's options holds over the player's settings.
    if (!m_Options.Difficulty && Engine::UsesSavedSettings() && !m_Options.HandlingReport)
        m_Difficulty = EffectiveDifficulty();

    // Who can't reload by hand needs the guns to do it.
    const Engine::InputAction* reload = m_Input.FindAction("ManualReload");
    m_Weapons.AutoReload = options.Gameplay.AutoReload || !reload || reload->Bindings.empty();

    LogGame(Info,
            "Options applied: palette {}, text size {}, HUD {:.0f}% at {:.0f}%, difficulty {}, auto-reload {}, free "
            "look {}",
            HudPaletteName(options.Hud.Palette), options.Accessibility.TextSize, options.Hud.Scale * 100,
            options.Hud.Opacity * 100, DifficultyName(m_Difficulty), m_Weapons.AutoReload ? "on" : "off",
            options.Camera.FreeLook);
}

void TarvekApp::ApplyInputOptions(MechInput& input) const {
    const CameraOptions& camera = m_GameSettings.Options.Camera;
    const bool pad = m_Input.UsingPad;
    const float sensitivity = pad ? camera.PadSensitivity : camera.MouseSensitivity;
    input.AimYawDelta *= sensitivity;
    // Inversion flips the pitch alone: at a sensitivity of 1.5 a pitch of 2 becomes -3, while yaw
    // keeps its sign.
    input.AimPitchDelta *= (pad ? camera.InvertPad : camera.InvertMouse) ? -sensitivity : sensitivity;

    const AccessibilityOptions& accessibility = m_GameSettings.Options.Accessibility;
    // Bracing counts as braced already, so letting go halfway still gives the toggle that ends it.
    const bool braced = m_Player.Stance == MechStance::Bracing || m_Player.Stance == MechStance::Braced;
    if (accessibility.HoldBrace) input.BraceToggle = ToggleWhileHeld(m_Input.FindAction("Brace"), braced);
    if (accessibility.HoldCrouch)
        input.CrouchToggle = ToggleWhileHeld(m_Input.FindAction("Crouch"), m_Player.IsCrouched());
}
