#include "Application/Application.h"

#include "Audio/Audio.h"
#include "Core/CommandLine.h"
#include "Core/Log.h"
#include "Core/Profile.h"
#include "UI/System.h"

// Sound from the application's side: when it is silent, and how the player's choices reach the mixer.
namespace Engine {

namespace {

std::string ReasonToBeSilent() {
    if (CommandLine::Has("--no-audio")) return "--no-audio";
    if (UnattendedVariableSet()) return "unattended run, MIREVAULT_UNATTENDED";
    if (HasUnattendedOption(CommandLine::Arguments()) && !CommandLine::Has("--audio-device")) return "unattended run";
    return {};
}

} // namespace

void Application::StartSound() {
    m_Audio.ApplyCommandLine(CommandLine::Arguments());
    StartAudio({.SilentReason = ReasonToBeSilent(), .BankPath = {}});
    ApplyAudioSettings(m_Audio);
    m_Ui->PlaySound = [](std::string_view sound) { PlaySound(sound); };
    m_AppliedAudio = m_LoggedAudio = m_Audio;
    Log(LogLevel::Info, LogCategory::Audio, "Audio settings: {}", m_Audio.Describe());
}

void Application::UpdateSound() {
    constexpr float kRest = 0.5f; // seconds: a slider's way isn't worth a line for each step
    if (m_Audio != m_AppliedAudio) {
        ApplyAudioSettings(m_Audio);
        m_AppliedAudio = m_Audio;
        m_AudioChangeTime = 0;
    }
    m_AudioChangeTime += m_FrameTime;
    if (m_AudioChangeTime >= kRest && m_Audio != m_LoggedAudio) {
        const std::string change = DescribeAudioChange(m_LoggedAudio, m_Audio);
        if (!change.empty()) Log(LogLevel::Info, LogCategory::Audio, "Audio settings changed: {}", change);
        m_LoggedAudio = m_Audio;
    }
    const ProfileScope zone("Audio 3D");
    UpdateAudio(m_FrameTime);
}

} // namespace Engine
