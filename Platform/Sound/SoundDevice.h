#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace Platform {

/// What a sound device tells from threads of its own.
struct SoundDeviceEvents {
    std::function<void()> BufferEnd;
    std::function<void(std::uint32_t error)> CriticalError; // the device is gone
    std::function<void(std::uint32_t error)> VoiceError;
    std::function<void()> DefaultDeviceChanged;
};

/// How the opened device plays.
struct SoundDeviceFormat {
    std::string Name; // empty when the system doesn't tell
    std::uint32_t SampleRate = 0;
    std::uint32_t Channels = 0;
    bool Headphones = false;
};

/// A queue of stereo float buffers into the machine's default output. Opening goes in the steps that Windows knows, so
/// that a failure can name its step; each gives a result code, 0 for success.
class SoundDevice {
public:
    virtual ~SoundDevice() = default;

    virtual std::uint32_t CreateEngine(const SoundDeviceEvents& events) = 0;
    virtual std::uint32_t CreateMasteringVoice() = 0;
    virtual std::uint32_t CreateSourceVoice(std::uint32_t sampleRate) = 0;
    virtual std::uint32_t Start() = 0;
    virtual SoundDeviceFormat GetFormat() const = 0;

    /// The buffer must stay as it is until it has been played.
    virtual std::uint32_t Submit(const float* samples, std::uint32_t frames) = 0;
    virtual int QueuedBuffers() const = 0;
    /// Undoes every step; a device may be opened again.
    virtual void Close() = 0;
};

/// The machine's own output.
std::unique_ptr<SoundDevice> CreateSoundDevice();

} // namespace Platform
