#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Core/Log.h"
#include "Menus/GameSettingsFile.h"

#include "Platform/Window/Cursor.h"

#include <imgui.h>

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
    : Application(DescribeGame(options)), m_Options(std::move(options)), m_RunAllChecks(std::move(runAllChecks)) {}

TarvekApp::~TarvekApp() = default;

// ---- Settings ----

void TarvekApp::ReadSettings(const Engine::JsonValue& document) {
    // Checks measure the game as it ships: the player's settings are only kept for writing back.
    if (m_Options.HandlingReport)
        m_HeldSettings = document;
    else
        ReadGameSettings(document, m_GameSettings);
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

// ---- Texts and the end ----

void TarvekApp::ShowStatus(std::string text, float seconds) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "{}", text);
    m_StatusText = std::move(text);
    m_StatusSeconds = seconds;
}

void TarvekApp::Shutdown() {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "Sounds played: you: {}; the enemy: none",
                m_Sounds.EventSummary());
    ReleaseCyclopsModel(*m_Renderer);
}
