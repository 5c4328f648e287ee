/*
 * Ties the stage, the menus, the settings and the devices together where one event touches several
 * of them. Settings are read into m_GameSettings, pushed out to the view, HUD, pads, enemies and
 * player by ApplyOptions, and written back from there. Entering a map ends in BeginPlay, which
 * readies the player before the input map changes and the mouse is captured. Runs with a handling
 * report hold the player's settings aside, and CaptureMouse does nothing in scripted runs.
 */
#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Bodies/Markings.h"
#include "Bodies/Plates.h"
#include "Core/CommandLine.h"
#include "Core/NameTable.h"
#include "Core/UnreadFile.h"
#include "Hud/HudPalette.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"
#include "UI/System.h"

namespace {

Engine::ApplicationDesc DescribeGame(const GameOptions& options) {
    Engine::ApplicationDesc desc;
    desc.Title = "Tarvek";
    // A video's size wins over the fixed size for a single picture; with neither, the description
    // keeps its default.
    if (!options.CaptureVideoPath.empty())
        desc.RenderSize = {static_cast<std::uint32_t>(options.VideoWidth),
                           static_cast<std::uint32_t>(options.VideoHeight)};
    else if (!options.CapturePath.empty())
        desc.RenderSize = {1600, 900};
    return desc;
}

} // namespace

// The base is built first, so DescribeGame reads the options before they are moved into m_Options.
// Members declared after m_Options are built from it, so it must stay ahead of them in the class.
TarvekApp::TarvekApp(GameOptions options, CheckRunner runAllChecks)
    : Application(DescribeGame(options)), m_Options(std::move(options)), m_RunAllChecks(std::move(runAllChecks)) {
    m_Stage.DrawHud = [this](const GameStep& step, float bars) { DrawHud(step, bars); };
}

TarvekApp::~TarvekApp() = default;

bool TarvekApp::OnFileChanged(const std::filesystem::path& file) {
    GameWorld& world = m_Stage.Sortie.Field.World;
    if (file.string().ends_with(".effect.json")) return world.RetryMissingEffects();
    if (RetryMissingEmblem(file)) return true;
    const auto models = world.Models.FindModelsOf(file);
    // The list is empty when no model uses the file; the result then tells the caller that nothing
    // here took the change.
    m_ModelLoader.Reload(models);
    return !models.empty();
}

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
        // Keys that the document already has win over the held ones, and the held version number
        // is never copied.
        for (const auto& [key, value] : m_HeldSettings.AsObject())
            if (key != "version" && !document.Find(key)) document.Set(key, value);
        return;
    }
    // While the selector holds a saved choice, that is written instead of the graphics now in use,
    // so that these don't overwrite it.
    const std::optional<Engine::GraphicsPresetSelector::SavedChoice>& saved = m_PresetSelector.Saved;
    WriteGameSettings(m_GameSettings, saved ? saved->Graphics : m_GameSettings.Graphics,
                      saved ? saved->Render : m_GameSettings.Render, document);
}

bool TarvekApp::TellUnsavedSettings() {
    constexpr const char* kWarning = "Couldn't save the settings (see the log)";
    if (m_Menus.Options.IsInOptions()) {
        m_Menus.Options.ShowMessage(kWarning, true);
        return true;
    }
    // A status line needs a running game with no menu or briefing over it, and no news in the
    // overlay. Otherwise the result is false: the warning hasn't been shown.
    const bool canRead = m_Stage.IsPlaying() && !m_Menus.IsOpen() && !m_Stage.Briefing.IsOpen();
    if (!canRead || !m_Stage.Seat.Overlay.News().empty()) return false;
    m_Stage.ShowStatus(kWarning);
    return true;
}

Engine::JsonValue TarvekApp::SettingsSnapshot() {
    Engine::JsonValue snapshot = Engine::JsonValue::MakeObject();
    // Unlike WriteSettings, this takes the graphics now in use even when the selector holds a
    // saved choice.
    WriteGameSettings(m_GameSettings, m_GameSettings.Graphics, m_GameSettings.Render, snapshot);
    snapshot.Set("graphicsPreset", m_PresetSelector.PresetLabel(m_GameSettings.Graphics.Preset));
    snapshot.Set("graphicsRecommendation", Engine::DescribeGraphicsRecommendation(m_Recommendation));
    return snapshot;
}

Engine::GraphicsPreset TarvekApp::CurrentPreset() const {
    return m_PresetSelector.EffectivePreset(m_GameSettings.Graphics.Preset);
}

void TarvekApp::ApplyOptions() {
    const PlayerOptions& options = m_GameSettings.Options;
    m_Stage.Seat.View.ApplyCameraSettings();
    m_HudOptions.Apply(options, *m_Ui);
    m_Devices.Pads.StickDeadZone = options.Camera.PadDeadZone;
    m_Stage.Sortie.Enemies.TakeDifficulty(m_GameSettings);
    m_Stage.Sortie.You.ApplyOptions(m_Input);
    // Difficulty and auto-reload are read from the enemies and the mech, not from the options, so
    // the line must follow the calls that set them.
    LogGame("Options applied: palette {}, text size {}, HUD {:.0f}% at {:.0f}%, difficulty {}, auto-reload {}, free "
            "look {}",
            HudPaletteName(options.Hud.Palette), options.Accessibility.TextSize, options.Hud.Scale * 100,
            options.Hud.Opacity * 100, DifficultyName(m_Stage.Sortie.Enemies.Tuning.Difficulty),
            m_Stage.Sortie.You.Mech.Weapons.AutoReload ? "on" : "off", options.Camera.FreeLook);
}

// ---- The mouse ----

void TarvekApp::CaptureMouse() {
    if (!m_Stage.IsScripted()) m_Stage.Mouse.Capture(m_Devices);
}

void TarvekApp::ReleaseMouse() {
    m_Stage.Mouse.Release(m_Devices);
}

// ---- Maps and controls ----

void TarvekApp::EnterGame(std::string_view map) {
    m_Stage.Lobby.Finish();
    // A map named in the options wins over the one that the caller asks for.
    m_Stage.Sortie.LoadMap(m_Options.MapName.empty() ? map : std::string_view(m_Options.MapName));
    m_Stage.Start();
    BeginPlay();
}

void TarvekApp::BeginPlay() {
    Player& you = m_Stage.Sortie.You;
    you.Rearm(m_Stage.Sortie.Field);
    you.Controls.Profiles.Model->Apply(you.Mech.Controller);
    m_Stage.Seat.View.StopWatching();
    m_Input.SetActiveMap("Playing");
    CaptureMouse();
}

void TarvekApp::SwitchControlProfile(int index, bool announce) {
    // After a refused switch the key texts, the view and the remembered choice stay as they were.
    if (!m_Stage.Sortie.You.SwitchControlProfile(index, m_Input, true, m_Stage.Sortie.Field)) return;
    const ControlProfile& profile = *m_Stage.Sortie.You.Controls.Profiles.CurrentProfile();
    m_Ui->RequestRebind(); // texts name other keys now
    m_Stage.Seat.View.TakeProfile(&profile);
    // A quiet switch ends here: it neither changes the remembered choice nor tells the player.
    if (!announce) return;
    RememberControlProfile(profile);
    m_Stage.ShowStatus("Controls: " + profile.DisplayName);
    if (Engine::EqualsIgnoringCase(profile.Id, "Classic") && index != m_Stage.Sortie.You.Controls.Profiles.DefaultIndex)
        m_Stage.Seat.Overlay.ShowUnlockBanner();
}

void TarvekApp::RememberControlProfile(const ControlProfile& profile) {
    m_GameSettings.ControlProfile = profile.Id;
    m_Options.ControlProfile.clear(); // the player's own choice holds over the command line's
}

void TarvekApp::UnlockClassic() {
    m_GameSettings.ClassicUnlocked = true;
    m_Stage.Sortie.You.Controls.Profiles.ClassicUnlocked = true;
}

// ---- The end ----

void TarvekApp::Shutdown() {
    // An unfinished recording makes a run fail that would have passed, but an exit code already
    // set stands.
    if (m_Recordings.IsUnfinished() && m_ExitCode == 0) m_ExitCode = 1;
    if (m_Stage.IsScripted()) m_Stage.Seat.ReportCosts(*m_Renderer, m_Stage.Sortie.Field);
    LogGame("Sounds played: you: {}; the enemy: {}", m_Stage.Sortie.You.Mech.Sounds.EventSummary(),
            m_Stage.Sortie.Enemies.SoundSummary());
    m_Stage.Seat.Feeds.Release(*m_Renderer);
    ReleaseCyclopsModel(*m_Renderer);
    ForgetPlates();
}
