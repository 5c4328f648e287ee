#pragma once

#include "Audio/AudioMixer.h"

#include "Platform/Math/Storage.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class SoundSystem;
}

/// One sound as it was asked for.
struct SoundEventRecord {
    std::string Name;
    bool HasPosition = false;
    DirectX::XMFLOAT3 Position;
    float Volume = 1;
    float Pitch = 1;
    bool Loop = false;
};

/// A sound that goes on until its reason ends.
struct SoundLoop {
    void Set(float volume, float rampSeconds, float pitch) const;

    Engine::SoundHandle Handle;
    bool Playing = false;
    float StartVolume = 1, StartPitch = 1;
};

/// Plays the sounds of one mech, and counts them for the log.
class MechSpeaker {
public:
    /// The name stands in the log; without one it says nothing.
    explicit MechSpeaker(std::string name) : m_Name(std::move(name)) {}

    /// At a point of the world, or in the cockpit.
    Engine::SoundHandle Play(std::string_view name, const std::optional<DirectX::XMFLOAT3>& position = {},
                             float volume = 1, float pitch = 1, bool loop = false);
    /// A loop that plays already goes on.
    void Start(SoundLoop& loop, std::string_view name, const std::optional<DirectX::XMFLOAT3>& position,
               float volume = 1, float pitch = 1);
    static void Stop(SoundLoop& loop, float fadeSeconds);
    /// "MechFootstep 12, MechHiss 12", in the order of their first play; "none" after silence.
    std::string EventSummary() const;

    Engine::SoundSystem* System = nullptr;             ///< None: the process-wide one.
    std::vector<SoundEventRecord>* EventLog = nullptr; ///< Gets a record of every sound when set.

protected:
    Engine::SoundSystem* FindSystem() const;

private:
    std::string m_Name;
    std::map<std::string, int, std::less<>> m_PlayCounts;
    std::vector<std::string> m_FirstPlayOrder;
};
