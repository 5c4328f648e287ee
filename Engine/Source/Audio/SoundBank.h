#pragma once

#include "Audio/SoundFile.h"
#include "Audio/SoundTypes.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace Engine {

class JsonValue;

/// One entry of the sound bank.
struct SoundDef {
    std::string Name;
    std::vector<std::string> Files; ///< Variants, relative to the bank's folder.
    AudioBus Bus = AudioBus::SFX;
    float Volume = 1;
    float Pitch = 1;
    float VolumeVariation = 0; ///< Random spread, as a share.
    float PitchVariation = 0;
    int Priority = 50;    ///< Higher keeps its voice.
    int MaxInstances = 0; ///< 0: no limit.
    bool Loop = false;
    float LoopStart = 0; ///< Seconds.
    bool Stream = false; ///< Read while playing instead of decoded at load.
    Sound3DParams Spatial;
    std::string Far;  ///< The sound that it turns into with distance; empty: it only fades.
    float Answer = 0; ///< How much of that comes back from the country even when it is near.
    int Id = 0;       ///< Its place in the bank, from 1.
    std::vector<std::shared_ptr<const SoundBuffer>> Buffers;
    std::vector<std::filesystem::path> Paths;
};

/// The named sounds of one bank file (Sounds/sounds.json).
class SoundBank {
public:
    /// Adds the file's sounds; one of the same name is replaced and keeps its id. False when there is nothing to read;
    /// single broken sounds are left out and reported.
    bool LoadFile(const std::filesystem::path& path, std::vector<std::string>& errors);

    const SoundDef* Find(std::string_view name) const;
    const std::vector<std::unique_ptr<SoundDef>>& Sounds() const { return m_Sounds; }
    std::size_t DecodedBytes() const;

private:
    void Store(SoundDef sound);

    std::vector<std::unique_ptr<SoundDef>> m_Sounds;
};

SoundDef ReadSoundDef(std::string_view name, const JsonValue& json);

} // namespace Engine
