/*
 * Keeps a sound device fed from one thread. Run calls Step in a loop, and each round goes offline,
 * opens the device, tops up its queue or, with no device, mixes into a scratch buffer to keep
 * time. Device events and other threads don't open or close anything: they set an atomic flag and
 * call Wake, and the next Step acts on it. The device itself is therefore handled by the thread
 * that runs Step, and by the destructor once that thread has ended.
 */
#include "Audio/AudioOutput.h"

#include "Core/Log.h"

#include "Platform/System/Threads.h"

#include <algorithm>

namespace Engine {
namespace {

constexpr std::chrono::seconds kRetryInterval{3};
constexpr std::chrono::milliseconds kLongestSleep{50}, kDrySleep{10};
constexpr float kLongestDryMix = 0.25f; // seconds caught up at once

std::string CodeText(std::uint32_t code) {
    return fmt::format("0x{:08X}", code);
}

} // namespace

// Sets everything up without a thread, so the caller has to run Step. As m_NextOpen is the
// present, the first round tries the device at once.
AudioOutput::AudioOutput(Manual, std::shared_ptr<AudioMixer> mixer, std::string silentReason,
                         std::unique_ptr<Platform::SoundDevice> device)
    : m_Mixer(std::move(mixer)),
      m_SilentReason(std::move(silentReason)),
      m_Device(std::move(device)),
      m_NextOpen(Clock::now()),
      m_LastDryMix(m_NextOpen) {
    for (std::vector<float>& buffer : m_Buffers) buffer.resize(kBufferFrames * 2);
    if (m_SilentReason.empty()) return;
    SetStatus(fmt::format("silent ({})", m_SilentReason));
    Log(LogLevel::Info, LogCategory::Audio, "Audio output: silent ({})", m_SilentReason);
}

AudioOutput::AudioOutput(std::shared_ptr<AudioMixer> mixer, std::string silentReason,
                         std::unique_ptr<Platform::SoundDevice> device)
    : AudioOutput(Manual{}, std::move(mixer), std::move(silentReason), std::move(device)) {
    // The delegated constructor has finished every member by now; the thread uses them as soon as
    // it starts.
    m_Thread = std::thread([this] { Run(); });
}

AudioOutput::~AudioOutput() {
    // The flag must be set before Wake, or the thread could wake, see nothing and sleep again.
    // Joining comes before Close so that the two threads don't handle the device together.
    m_StopRequested = true;
    Wake();
    if (m_Thread.joinable()) m_Thread.join();
    Close();
}

void AudioOutput::Run() {
    Platform::BeginThread("Audio");
    Platform::SetThreadPriority(Platform::ThreadPriority::High);
    while (!m_StopRequested) {
        const std::chrono::milliseconds sleep = Step(Clock::now());
        std::unique_lock lock(m_WakeMutex);
        // The predicate catches a Wake that came while Step was still running; without m_WakeSet
        // that signal would be lost and the thread would sleep its full time.
        m_WakeCondition.wait_for(lock, sleep, [&] { return m_WakeSet; });
        m_WakeSet = false;
    }
    Close();
}

void AudioOutput::Wake() {
    {
        std::lock_guard lock(m_WakeMutex);
        m_WakeSet = true;
    }
    m_WakeCondition.notify_one();
}

// Offline comes before all else, then a lost device is closed, then one is opened, then fed. A
// loss is thus closed and reopened within one round.
std::chrono::milliseconds AudioOutput::Step(Clock::time_point now) {
    if (m_OfflineRequested) {
        if (!m_OfflineConfirmed) {
            Close();
            SetStatus("offline (the app pulls the mix)");
            // Set after Close, because SetOffline returns on it and the application then pulls the
            // mix itself.
            m_OfflineConfirmed = true;
        }
        // Back online, the device is tried at once and the time spent offline isn't mixed again.
        m_NextOpen = m_LastDryMix = now;
        return kLongestSleep;
    }
    if (m_OfflineConfirmed) {
        SetStatus(m_SilentReason.empty() ? "starting" : fmt::format("silent ({})", m_SilentReason));
        m_OfflineConfirmed = false;
    }

    if (m_IsOpen && (m_DeviceLost || m_DefaultChanged)) {
        // Cleared before the device is touched, so that an event arriving during the work below
        // stays set for a later round.
        m_DeviceLost = m_DefaultChanged = false;
        Close();
        ++m_Reopened;
        m_NextOpen = now;
    }
    // A changed default device cuts the 3 second wait short, since it may be the very output that
    // was missing.
    if (!m_IsOpen && m_SilentReason.empty() && (now >= m_NextOpen || m_DefaultChanged)) {
        m_DeviceLost = m_DefaultChanged = false;
        if (!Open()) m_NextOpen = now + kRetryInterval;
        // Starts dry time afresh, so that the time a device has just played isn't mixed a second
        // time.
        m_LastDryMix = now;
    }
    if (m_IsOpen) {
        if (Feed() != 0) m_DeviceLost = true;
        // After a failed Feed the next round follows without sleep and reopens the device.
        // Otherwise BufferEnd wakes the thread when there is room in the queue.
        return m_DeviceLost ? std::chrono::milliseconds(0) : kLongestSleep;
    }
    MixDry(now);
    return kDrySleep;
}

// Sounds must go on and end although nobody hears them.
void AudioOutput::MixDry(Clock::time_point now) {
    const float seconds = std::chrono::duration<float>(now - m_LastDryMix).count();
    m_LastDryMix = now;
    // At 48000 Hz, 10 ms add 480 frames, one buffer. A remainder below 480 waits in m_DryFrames
    // for the next round; after a long stall at most 12000 frames, or 25 buffers, are added.
    m_DryFrames += std::clamp(seconds, 0.0f, kLongestDryMix) * static_cast<float>(m_Mixer->SampleRate());
    for (; m_DryFrames >= kBufferFrames; m_DryFrames -= kBufferFrames) m_Mixer->Mix(m_Buffers[0].data(), kBufferFrames);
}

// Fills the buffers in a ring. With fewer than kBufferCount queued, the next one in turn has been
// played out and may be overwritten. Returns the first error, or 0 with the queue full.
std::uint32_t AudioOutput::Feed() {
    while (m_Device->QueuedBuffers() < kBufferCount) {
        float* buffer = m_Buffers[m_NextBuffer].data();
        m_Mixer->Mix(buffer, kBufferFrames);
        m_NextBuffer = (m_NextBuffer + 1) % kBufferCount;
        if (const std::uint32_t error = m_Device->Submit(buffer, kBufferFrames)) return error;
    }
    return 0;
}

bool AudioOutput::Open() {
    Close();
    Platform::SoundDeviceEvents events;
    // XAudio2 doesn't let its callbacks destroy voices, so these leave closing and reopening to
    // Step.
    events.BufferEnd = [this] { Wake(); };
    events.CriticalError = [this](std::uint32_t error) {
        Log(LogLevel::Info, LogCategory::Audio, "Audio output: device lost ({}), reopening", CodeText(error));
        LoseDevice();
    };
    events.VoiceError = [this](std::uint32_t error) {
        Log(LogLevel::Info, LogCategory::Audio, "Audio output: voice error ({}), reopening", CodeText(error));
        LoseDevice();
    };
    events.DefaultDeviceChanged = [this] {
        Log(LogLevel::Info, LogCategory::Audio, "Audio output: Windows changed the default output device");
        m_DefaultChanged = true;
        Wake();
    };
    if (const std::uint32_t error = m_Device->CreateEngine(events)) return OpenFailed("XAudio2Create", error);
    if (const std::uint32_t error = m_Device->CreateMasteringVoice()) return OpenFailed("CreateMasteringVoice", error);
    if (const std::uint32_t error = m_Device->CreateSourceVoice(m_Mixer->SampleRate()))
        return OpenFailed("CreateSourceVoice", error);
    m_NextBuffer = 0;
    // Queued before Start, so that playback begins with all four buffers waiting.
    if (const std::uint32_t error = Feed()) return OpenFailed("Start", error);
    if (const std::uint32_t error = m_Device->Start()) return OpenFailed("Start", error);

    m_IsOpen = true;
    const Platform::SoundDeviceFormat format = m_Device->GetFormat();
    m_Headphones = format.Headphones;
    const std::string status =
        fmt::format("XAudio2: {}, {} Hz, {} channels{}", format.Name.empty() ? "default device" : format.Name,
                    format.SampleRate, format.Channels, format.Headphones ? ", headphones" : "");
    SetStatus(status);
    Log(LogLevel::Info, LogCategory::Audio, "Audio output: {}{}", status,
        m_IsFailing || m_Reopened > 0 ? " (reopened)" : "");
    m_IsFailing = false;
    return true;
}

// Closes whatever was already created. The warning is logged once per row of failures, as
// m_IsFailing stays set until an Open succeeds; the status is renewed each time. The result is
// false so that Open can return it directly.
bool AudioOutput::OpenFailed(const char* step, std::uint32_t error) {
    Close();
    if (!m_IsFailing)
        Log(LogLevel::Warn, LogCategory::Audio, "Audio output: {} failed ({}): no sound, retrying every {} s", step,
            CodeText(error), kRetryInterval.count());
    m_IsFailing = true;
    SetStatus(fmt::format("silent (no output device: {} failed, {})", step, CodeText(error)));
    return false;
}

void AudioOutput::Close() {
    m_Headphones = false;
    // There may be no device when the output is silent from the start, and Close is also called
    // when nothing is open.
    if (m_Device) m_Device->Close();
    m_IsOpen = false;
}

void AudioOutput::LoseDevice() {
    m_DeviceLost = true;
    Wake();
}

void AudioOutput::SetOffline(bool offline) {
    m_OfflineRequested = offline;
    Wake();
    // Polls for up to 1000 sleeps of 1 ms. Without a thread there is nobody to wait for, and the
    // caller's next Step confirms.
    for (int i = 0; i < 1000 && m_Thread.joinable() && m_OfflineConfirmed != offline; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (m_Thread.joinable() && m_OfflineConfirmed != offline)
        Log(LogLevel::Warn, LogCategory::Audio, "Audio output: the audio thread didn't confirm offline {} in time",
            offline ? "on" : "off");
}

std::string AudioOutput::Status() const {
    // The audio thread replaces the string while others read it, so both sides need the lock.
    std::lock_guard lock(m_StatusMutex);
    return m_Status;
}

void AudioOutput::SetStatus(std::string status) {
    std::lock_guard lock(m_StatusMutex);
    m_Status = std::move(status);
}

} // namespace Engine
