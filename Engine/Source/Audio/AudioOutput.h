#pragma once

#include "Audio/AudioMixer.h"

#include "Platform/Sound/SoundDevice.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <thread>

namespace Engine {

/// Carries the mix to the sound device from a thread of its own. Opens the device again after a loss or a change of the
/// default device, tries every 3 seconds when there is none, and keeps sounds running in real time meanwhile.
class AudioOutput {
public:
    using Clock = std::chrono::steady_clock;

    /// With a reason to be silent no device is ever opened.
    AudioOutput(std::shared_ptr<AudioMixer> mixer, std::string silentReason,
                std::unique_ptr<Platform::SoundDevice> device = Platform::CreateSoundDevice());
    ~AudioOutput();

    /// While offline nothing plays: the application pulls the mix itself. Waits for the audio thread, at most a second.
    void SetOffline(bool offline);
    bool IsOffline() const { return m_OfflineConfirmed; }

    std::string Status() const;
    bool IsHeadphones() const { return m_Headphones; }
    int ReopenCount() const { return m_Reopened; }
    /// As if the device had been unplugged: it is opened anew.
    void LoseDevice();

    /// One round of the audio thread, which loops over it. Returns how long it may sleep until something happens.
    std::chrono::milliseconds Step(Clock::time_point now);
    /// Leaves the rounds to the caller, for tests.
    struct Manual {};
    AudioOutput(Manual, std::shared_ptr<AudioMixer> mixer, std::string silentReason,
                std::unique_ptr<Platform::SoundDevice> device);

private:
    static constexpr std::uint32_t kBufferFrames = 480;
    static constexpr int kBufferCount = 4;

    void Run();
    void Wake();
    bool Open();
    void Close();
    bool OpenFailed(const char* step, std::uint32_t error);
    std::uint32_t Feed();
    void MixDry(Clock::time_point now);
    void SetStatus(std::string status);

    std::shared_ptr<AudioMixer> m_Mixer;
    std::string m_SilentReason;
    std::unique_ptr<Platform::SoundDevice> m_Device;

    std::atomic<bool> m_StopRequested{false}, m_DeviceLost{false}, m_DefaultChanged{false}, m_Headphones{false};
    std::atomic<bool> m_OfflineRequested{false}, m_OfflineConfirmed{false};
    std::atomic<int> m_Reopened{0};
    mutable std::mutex m_StatusMutex;
    std::string m_Status = "starting";

    bool m_IsOpen = false, m_IsFailing = false; ///< Failing: the warning was given.
    Clock::time_point m_NextOpen, m_LastDryMix;
    float m_DryFrames = 0;
    std::vector<float> m_Buffers[kBufferCount];
    int m_NextBuffer = 0;

    std::mutex m_WakeMutex;
    std::condition_variable m_WakeCondition;
    bool m_WakeSet = false;
    std::thread m_Thread;
};

} // namespace Engine
