/*
 * Plays stereo float buffers through SDL's default audio output. The opening steps run in the
 * order engine, mastering voice, source voice, start; Submit then adds buffers to a queue, and
 * SDL's audio thread empties it through Play. The mutex guards that queue, and events are raised
 * without holding it. Submit also checks whether the device has gone and whether the system's
 * default has changed.
 */
#include "Platform/Sound/SoundDevice.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstring>
#include <deque>
#include <mutex>

namespace Platform {
namespace {

constexpr std::uint32_t kModuleNotFound = 0x8007007E;
constexpr std::uint32_t kDeviceInvalidated = 0x88960004;
constexpr std::uint32_t kInvalidCall = 0x88960001;

class SystemSoundDevice final : public SoundDevice {
public:
    ~SystemSoundDevice() override { Close(); }

    std::uint32_t CreateEngine(const SoundDeviceEvents& events) override {
        m_Events = events;
        // SDL counts the users of a subsystem, so m_Initialised makes sure that Close gives back
        // just what was taken here.
        if (SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) return kModuleNotFound;
        m_Initialised = true;
        return 0;
    }

    std::uint32_t CreateMasteringVoice() override {
        // SDL answers -1 when it can't list the devices, and that isn't taken as having none.
        if (SDL_GetNumAudioDevices(0) == 0) return kDeviceInvalidated;
        m_Format = FindDefaultFormat();
        std::string lower = m_Format.Name;
        // The unsigned parameter matters: tolower isn't defined for the negative values that a
        // plain char can have.
        std::transform(lower.begin(), lower.end(), lower.begin(), [](unsigned char c) { return std::tolower(c); });
        m_Format.Headphones =
            lower.find("headphone") != std::string::npos || lower.find("headset") != std::string::npos;
        return 0;
    }

    std::uint32_t CreateSourceVoice(std::uint32_t sampleRate) override {
        // One second of sound, counted in submitted frames and not by a clock.
        m_FramesPerLook = sampleRate;
        m_FramesSinceLook = 0;
        SDL_AudioSpec wanted{};
        wanted.freq = static_cast<int>(sampleRate);
        wanted.format = AUDIO_F32SYS;
        wanted.channels = 2;
        wanted.samples = 512;
        wanted.callback = [](void* self, Uint8* output, int bytes) {
            static_cast<SystemSoundDevice*>(self)->Play(output, static_cast<std::size_t>(bytes));
        };
        wanted.userdata = this;
        // With no changes allowed, SDL converts to the hardware's format itself, so Play can rely
        // on stereo floats at this rate. The device opens paused and waits for Start.
        m_Device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
        if (m_Device == 0) return kDeviceInvalidated;
        if (m_Format.SampleRate == 0) m_Format.SampleRate = sampleRate;
        if (m_Format.Channels == 0) m_Format.Channels = 2;
        return 0;
    }

    std::uint32_t Start() override {
        SDL_PauseAudioDevice(m_Device, 0);
        m_Started = true;
        return 0;
    }

    SoundDeviceFormat GetFormat() const override { return m_Format; }

    std::uint32_t Submit(const float* samples, std::uint32_t frames) override {
        if (m_Device == 0) return kInvalidCall;
        // An unplugged device stops by itself.
        if (m_Started && SDL_GetAudioDeviceStatus(m_Device) == SDL_AUDIO_STOPPED) {
            if (m_Events.CriticalError) m_Events.CriticalError(kDeviceInvalidated);
            return kDeviceInvalidated;
        }
        // Has to come before the lock: its event handler may call QueuedBuffers, which takes the
        // same mutex, and that mutex can't be taken twice by one thread.
        WatchDefault(frames);
        std::lock_guard lock(m_Mutex);
        m_Queue.push_back({reinterpret_cast<const std::byte*>(samples), frames * 2 * sizeof(float)});
        return 0;
    }

    int QueuedBuffers() const override {
        std::lock_guard lock(m_Mutex);
        return static_cast<int>(m_Queue.size());
    }

    void Close() override {
        // Closing comes first because it waits for a running callback to end; after that the queue
        // can be emptied without the lock. Buffers still waiting are dropped without a BufferEnd.
        if (m_Device != 0) SDL_CloseAudioDevice(m_Device);
        m_Device = 0;
        m_Started = false;
        m_Queue.clear();
        if (m_Initialised) SDL_QuitSubSystem(SDL_INIT_AUDIO);
        m_Initialised = false;
        SDL_TLSCleanup(); // the library keeps its last error for each thread
    }

private:
    struct Buffer {
        // Points into the caller's samples and moves on as they are played.
        const std::byte* Bytes;
        std::size_t Left;
    };

    static SoundDeviceFormat FindDefaultFormat() {
        char* name = nullptr;
        SDL_AudioSpec output{};
        SoundDeviceFormat format;
        // On failure the format keeps an empty name and zeros, which CreateSourceVoice replaces
        // with the values it asked for. SDL allocates the name, so it has to be freed with
        // SDL_free.
        if (SDL_GetDefaultAudioInfo(&name, &output, 0) == 0)
            format = {name ? name : "", static_cast<std::uint32_t>(output.freq), output.channels, false};
        SDL_free(name);
        return format;
    }

    /// SDL tells of devices that come and go, but not of another choice among them: a look once a second finds it.
    void WatchDefault(std::uint32_t newFrames) {
        m_FramesSinceLook += newFrames;
        if (m_FramesSinceLook < m_FramesPerLook) return;
        m_FramesSinceLook = 0;
        const std::string name = FindDefaultFormat().Name;
        // An empty name means that the system didn't tell, which isn't a change.
        if (name.empty() || name == m_Format.Name) return;
        m_Format.Name = name; // told once
        if (m_Events.DefaultDeviceChanged) m_Events.DefaultDeviceChanged();
    }

    void Play(Uint8* output, std::size_t bytes) {
        int ended = 0;
        {
            std::lock_guard lock(m_Mutex);
            while (bytes > 0 && !m_Queue.empty()) {
                Buffer& buffer = m_Queue.front();
                // A request can span buffers: for 4096 bytes with 1000 left in the front one, the
                // first round takes 1000 and removes it, and the next takes 3096 from its
                // follower.
                const std::size_t count = std::min(bytes, buffer.Left);
                std::memcpy(output, buffer.Bytes, count);
                output += count;
                bytes -= count;
                buffer.Bytes += count;
                buffer.Left -= count;
                if (buffer.Left == 0) {
                    m_Queue.pop_front();
                    ++ended;
                }
            }
        }
        // SDL doesn't clear the output beforehand, so whatever the queue couldn't fill must be
        // made silent.
        std::memset(output, 0, bytes);
        // Called on SDL's thread, once even if several buffers ended, so a handler should ask
        // QueuedBuffers how many remain. The lock is released by now, which lets it call Submit.
        if (ended > 0 && m_Events.BufferEnd) m_Events.BufferEnd();
    }

    SoundDeviceEvents m_Events;
    SoundDeviceFormat m_Format;
    std::uint32_t m_FramesPerLook = 0, m_FramesSinceLook = 0;
    SDL_AudioDeviceID m_Device = 0;
    bool m_Initialised = false, m_Started = false;
    mutable std::mutex m_Mutex;
    std::deque<Buffer> m_Queue;
};

} // namespace

std::unique_ptr<SoundDevice> CreateSoundDevice() {
    return std::make_unique<SystemSoundDevice>();
}

} // namespace Platform
