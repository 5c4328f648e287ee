#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Core/CommandLine.h"
#include "Core/NameTable.h"
#include "Core/UnreadFile.h"
#include "Hud/HudPalette.h"
#include "Hud/HudStyle.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"
#include "UI/System.h"

#include "Platform/Window/Cursor.h"

#include <imgui.h>

#include <algorithm>

namespace {

Engine::ApplicationDesc DescribeGame(const GameOptions& options) {
    Engine::ApplicationDesc desc;
    desc.Title = "Tarvek";
    if (!options.CaptureVideoPath.empty())
        desc.RenderSize = {static_cast<std::uint32_t>(options.VideoWidth),
                           static_cast<std::uint32_t>(options.VideoHeight)};
    else if (!options.CapturePath.empty())
        desc.RenderSize = {1600, 900};
    return desc;
}

} // namespace

TarvekApp::TarvekApp(GameOptions options, CheckRunner runAllChecks)
    : Application(DescribeGame(options)),
      m_Options(std::move(options)),
      m_RunAllChecks(std::move(runAllChecks)),
      m_Battlefield(m_Options),
      m_Player(m_Options, m_GameSettings),
      m_Range(m_Options),
      m_View(m_Options, m_GameSettings),
      m_Cockpit(m_Options),
      m_Cameras(m_Options),
      m_Lenses(m_Options, m_GameSettings),
      m_Displays(m_Options, m_GameSettings),
      m_Lobby(m_Options),
      m_Campaign(m_Options),
      m_Capture(m_Options) {}

TarvekApp::~TarvekApp() = default;

// ---- Settings ----

void TarvekApp::ReadSettings(const Engine::JsonValue& document) {
    // Checks measure the game as it ships: the player's settings are only kept for writing back.
    if (m_Options.HandlingReport)
        m_HeldSettings = document;
    else if (!ReadGameSettings(document, m_GameSettings))
        Engine::KeepUnreadFile(m_Settings.GetPath());
}

void TarvekApp::WriteSettings(Engine::JsonValue& document) {
    if (m_Options.HandlingReport) {
        for (const auto& [key, value] : m_HeldSettings.AsObject())
            if (key != "version" && !document.Find(key)) document.Set(key, value);
        return;
    }
    const std::optional<Engine::GraphicsPresetSelector::SavedChoice>& saved = m_PresetSelector.Saved;
    WriteGameSettings(m_GameSettings, saved ? saved->Graphics : m_GameSettings.Graphics,
                      saved ? saved->Render : m_GameSettings.Render, document);
}

Engine::JsonValue TarvekApp::SettingsSnapshot() {
    Engine::JsonValue snapshot = Engine::JsonValue::MakeObject();
    WriteGameSettings(m_GameSettings, m_GameSettings.Graphics, m_GameSettings.Render, snapshot);
    snapshot.Set("graphicsPreset", m_PresetSelector.PresetLabel(m_GameSettings.Graphics.Preset));
    snapshot.Set("graphicsRecommendation", Engine::DescribeGraphicsRecommendation(m_Recommendation));
    return snapshot;
}

int TarvekApp::EffectiveDifficulty() const {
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
    m_View.ApplyCameraSettings();
    HudStyle& hud = GetHudStyle();
    hud = {std::clamp(options.Hud.Scale, 0.5f, 1.5f),
           std::clamp(options.Hud.Opacity, 0.2f, 1.0f),
           options.Hud.Hints,
           options.Hud.HitMarkers,
           options.Hud.DamageNumbers,
           std::clamp(options.Hud.Palette, 0, 2),
           options.Accessibility.FlashReduction};
    // The UI's own colours follow the HUD's.
    const char* palette = hud.Palette == 0 ? "default" : "colorblind";
    if (m_Ui->GetTheme().GetPalette() != palette && m_Ui->SetPalette(palette))
        Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::UI, "UI palette: {}", palette);
    if (const int size = options.Accessibility.TextSize; size != m_TextSize) {
        m_TextSize = size;
        m_Ui->UserScale = std::clamp(TextSizeScale(size), 0.5f, 2.0f);
    }
    m_Devices.Pads.StickDeadZone = options.Camera.PadDeadZone;
    if (!m_Options.Difficulty && Engine::UsesSavedSettings() && !m_Options.HandlingReport)
        m_Opponents.SetDifficulty(EffectiveDifficulty());

    // Who can't reload by hand needs the guns to do it.
    const Engine::InputAction* reload = m_Input.FindAction("ManualReload");
    WeaponSystem& weapons = m_Player.Mech.Weapons;
    weapons.AutoReload = options.Gameplay.AutoReload || !reload || reload->Bindings.empty();

    LogGame("Options applied: palette {}, text size {}, HUD {:.0f}% at {:.0f}%, difficulty {}, auto-reload {}, free "
            "look {}",
            HudPaletteName(options.Hud.Palette), options.Accessibility.TextSize, options.Hud.Scale * 100,
            options.Hud.Opacity * 100, DifficultyName(m_Opponents.Tuning.Difficulty), weapons.AutoReload ? "on" : "off",
            options.Camera.FreeLook);
}

// ---- The mouse ----

void TarvekApp::CaptureMouse() {
    if (IsScripted()) return;
    if (!m_Devices.MouseCaptured) {
        while (Platform::ShowCursor(false) >= 0) {
        }
        m_Devices.CentreCursor();
        m_Devices.MouseX = m_Devices.MouseY = 0;
        m_Devices.MouseCaptured = true;
    }
    ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NoMouse | ImGuiConfigFlags_NoMouseCursorChange;
    m_MouseCaptured = m_CaptureClick = true;
}

void TarvekApp::ReleaseMouse() {
    if (m_Devices.MouseCaptured) m_Devices.ReleaseMouse();
    ImGui::GetIO().ConfigFlags &= ~(ImGuiConfigFlags_NoMouse | ImGuiConfigFlags_NoMouseCursorChange);
    m_MouseCaptured = false;
}

// ---- Maps and controls ----

void TarvekApp::LoadMap(std::string_view name) {
    m_Player.Claw.Drop(m_Battlefield);
    m_Battlefield.LoadMap(name);
}

void TarvekApp::StartOnMap() {
    m_Player.Mech.PlaceAtSpawn(m_Battlefield.World);
    m_Range.ResetTargetRange(m_Player, m_Battlefield);
    m_Player.Targeting.Clear();
    Feedback feedback;
    m_Units.SpawnFromMap(m_Battlefield);
    m_Opponents.Reset(m_Player.Mech.Roster, m_Battlefield, feedback);
    m_Wingmen.Dismiss(m_Battlefield); // they form up again in the next step
    PassOn(feedback);
    GatherFighters();
    StartCourse();
}

void TarvekApp::EnterGame(std::string_view map) {
    m_Lobby.Finish();
    LoadMap(m_Options.MapName.empty() ? map : std::string_view(m_Options.MapName));
    StartOnMap();
    m_Player.Rearm(m_Battlefield);
    m_Input.SetActiveMap("Playing");
    CaptureMouse();
}

void TarvekApp::SwitchControlProfile(int index, bool announce) {
    if (!m_Player.SwitchControlProfile(index, m_Input, true, m_Battlefield)) return;
    const ControlProfile& profile = *m_Player.Controls.Profiles.CurrentProfile();
    m_View.TakeProfile(&profile);
    if (!announce) return;
    m_GameSettings.ControlProfile = profile.Id;
    Say("Controls: " + profile.DisplayName);
    if (Engine::EqualsIgnoringCase(profile.Id, "Classic") && index != m_Player.Controls.Profiles.DefaultIndex)
        m_PlayOverlay.ShowUnlockBanner();
}

void TarvekApp::UnlockClassic() {
    m_GameSettings.ClassicUnlocked = true;
    m_Player.Controls.Profiles.ClassicUnlocked = true;
}

// ---- The end ----

void TarvekApp::Shutdown() {
    LogGame("Sounds played: you: {}; the enemy: {}", m_Player.Mech.Sounds.EventSummary(), m_Opponents.SoundSummary());
    m_Feeds.Release(*m_Renderer);
    ReleaseCyclopsModel(*m_Renderer);
}
