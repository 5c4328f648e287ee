/*
 * Builds the table of named sounds from a JSON bank. LoadFile parses the text and checks its
 * version, then takes each entry through ReadSoundDef, which fills in a SoundDef without touching
 * the disk, LoadFiles, which decodes or tries out its audio files, and Store, which adds or
 * replaces it by name. An entry reaches Store only when all its files are usable, so a broken one
 * leaves an earlier sound of that name as it was. Messages are appended to the caller's list.
 */
#include "Audio/SoundBank.h"

#include "Core/Files.h"
#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>

namespace Engine {
namespace {

// The value comes in holding its default and keeps it when the key is missing or isn't a number:
// "volume": "loud" leaves 1.
void ReadNumber(const JsonValue& json, const char* key, float low, float high, float& value) {
    if (const JsonValue* member = json.Find(key); member && member->IsNumber())
        value = ClampFinite(static_cast<float>(member->AsNumber()), low, high, value);
}

void ReadWhole(const JsonValue& json, const char* key, float low, float high, int& value) {
    float number = static_cast<float>(value);
    ReadNumber(json, key, low, high, number);
    // The cast cuts towards zero: 2.9 becomes 2 and -2.9 becomes -2.
    value = static_cast<int>(number);
}

AudioBus ParseBus(std::string_view text) {
    // Setting bit 0x20 makes capital and small letters equal: 'M' (0x4D) becomes 'm' (0x6D). The
    // comparison below also needs equal lengths, so the beginning of a name doesn't match; unknown
    // names fall back to SFX.
    const auto sameLetter = [](char a, char b) { return (a | 0x20) == (b | 0x20); };
    for (int i = 0; i < kAudioBusCount; ++i) {
        const std::string_view name = BusName(static_cast<AudioBus>(i));
        if (std::equal(name.begin(), name.end(), text.begin(), text.end(), sameLetter)) return static_cast<AudioBus>(i);
    }
    return AudioBus::SFX;
}

/// Reads the sound's files; false with the message when one of them is unusable.
bool LoadFiles(SoundDef& sound, const std::filesystem::path& folder, std::string& message) {
    for (const std::string& file : sound.Files) {
        const std::filesystem::path path = (folder / FromUtf8(file)).lexically_normal();
        std::string error;
        // Works on the text of the paths alone, which is why both are normalized first. In the
        // folder Sounds, "../x.ogg" becomes "x.ogg", whose way from Sounds starts with "..". The
        // result is empty when there is no relative way, as between different drives.
        if (const auto inside = path.lexically_relative(folder.lexically_normal());
            inside.empty() || *inside.begin() == "..") {
            message = fmt::format("sound '{}': {}: outside the bank's folder", sound.Name, file);
            return false;
        }
        if (sound.Stream) {
            // The stream is opened only to see whether it can be, and closed at once. A streamed
            // sound keeps its path and has no Buffers.
            if (!OpenSoundStream(path, &error)) {
                message = fmt::format("sound '{}': {}: {}", sound.Name, file, error);
                return false;
            }
        } else {
            std::optional<SoundBuffer> buffer = DecodeSoundFile(path, &error);
            if (!buffer) {
                message = fmt::format("sound '{}': {}: {}", sound.Name, file, error);
                return false;
            }
            // Shared so that whoever holds a copy of the pointer keeps the samples alive when
            // Store replaces the sound.
            sound.Buffers.push_back(std::make_shared<const SoundBuffer>(std::move(*buffer)));
        }
        // One path for each file in the same order, so an index means the same variant in Files,
        // Paths and, for decoded sounds, Buffers.
        sound.Paths.push_back(path);
    }
    return true;
}

} // namespace

SoundDef ReadSoundDef(std::string_view name, const JsonValue& json) {
    SoundDef sound;
    sound.Name = name;
    // Both keys may be given: "file" comes first and "files" adds to it, with duplicates kept.
    if (const JsonValue* file = json.Find("file"); file && !file->AsString().empty())
        sound.Files.push_back(file->AsString());
    if (const JsonValue* files = json.Find("files"))
        for (const JsonValue& file : files->AsArray())
            if (!file.AsString().empty()) sound.Files.push_back(file.AsString());
    if (const JsonValue* bus = json.Find("bus"); bus && bus->IsString()) sound.Bus = ParseBus(bus->AsString());
    GetJsonString(json, "far", sound.Far);
    ReadNumber(json, "answer", 0, 1, sound.Answer);
    ReadNumber(json, "volume", 0, 4, sound.Volume);
    ReadNumber(json, "pitch", 0.1f, 4, sound.Pitch);
    ReadNumber(json, "volumeVariation", 0, 1, sound.VolumeVariation);
    ReadNumber(json, "pitchVariation", 0, 0.9f, sound.PitchVariation);
    ReadWhole(json, "priority", -1000, 1000, sound.Priority);
    ReadWhole(json, "maxInstances", 0, 256, sound.MaxInstances);
    JsonGetBool(json, "loop", sound.Loop);
    ReadNumber(json, "loopStart", 0, 3600, sound.LoopStart);
    JsonGetBool(json, "stream", sound.Stream);

    Sound3DParams& spatial = sound.Spatial;
    ReadNumber(json, "minDistance", 0.01f, 100000, spatial.MinDistance);
    ReadNumber(json, "maxDistance", 0.01f, 100000, spatial.MaxDistance);
    // Raised rather than refused: a minimum of 50 with a maximum of 20 gives 50 for both. The
    // outer cone is treated likewise below.
    spatial.MaxDistance = std::max(spatial.MaxDistance, spatial.MinDistance);
    ReadNumber(json, "rolloff", 0.01f, 10, spatial.Rolloff);
    // Any other text leaves the default curve without a message.
    if (const JsonValue* curve = json.Find("rolloffCurve")) {
        const std::string& text = curve->AsString();
        if (text == "inverse") spatial.Curve = RolloffCurve::Inverse;
        if (text == "linear") spatial.Curve = RolloffCurve::Linear;
        if (text == "none") spatial.Curve = RolloffCurve::None;
    }
    ReadNumber(json, "coneInner", 0, 360, spatial.ConeInner);
    ReadNumber(json, "coneOuter", 0, 360, spatial.ConeOuter);
    spatial.ConeOuter = std::max(spatial.ConeOuter, spatial.ConeInner);
    ReadNumber(json, "coneOuterVolume", 0, 1, spatial.ConeOuterVolume);
    ReadNumber(json, "doppler", 0, 4, spatial.Doppler);
    ReadNumber(json, "reverbSend", 0, 4, spatial.ReverbSend);
    ReadNumber(json, "airAbsorption", 0, 10, spatial.AirAbsorption);
    JsonGetBool(json, "occlusion", spatial.Occlusion);
    return sound;
}

bool SoundBank::LoadFile(const std::filesystem::path& path, std::vector<std::string>& errors) {
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        errors.push_back(fmt::format("can't read {}", ToUtf8(path)));
        return false;
    }
    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    if (!root) {
        errors.push_back(fmt::format("{}: {}", ToUtf8(path), error));
        return false;
    }
    if (!CheckJsonVersion(*root, "sound bank", 1, &error).Ok) {
        errors.push_back(error);
        return false;
    }
    const JsonValue* sounds = root->Find("sounds");
    if (!sounds || !sounds->IsObject()) {
        errors.emplace_back("no \"sounds\" object");
        return false;
    }
    // From here on a bad entry only costs itself, and the result is true even if none could be
    // stored.
    for (const auto& [name, json] : sounds->AsObject()) {
        SoundDef sound = ReadSoundDef(name, json);
        if (sound.Files.empty())
            errors.push_back(fmt::format("sound '{}' has no file", name));
        else if (LoadFiles(sound, path.parent_path(), error))
            Store(std::move(sound));
        else
            errors.push_back(error);
    }
    return true;
}

// A replacement is moved into the existing object, so pointers from Find stay valid and show the
// new content. The id has to be copied first, because the assignment overwrites every member.
void SoundBank::Store(SoundDef sound) {
    for (const auto& stored : m_Sounds)
        if (stored->Name == sound.Name) {
            sound.Id = stored->Id;
            *stored = std::move(sound);
            return;
        }
    // Nothing is ever removed, so the id stays the index plus one: the third sound gets 3.
    sound.Id = static_cast<int>(m_Sounds.size()) + 1;
    m_Sounds.push_back(std::make_unique<SoundDef>(std::move(sound)));
}

// Compares names exactly, including case, one after another; null when there is none.
const SoundDef* SoundBank::Find(std::string_view name) const {
    for (const auto& sound : m_Sounds)
        if (sound->Name == name) return sound.get();
    return nullptr;
}

// Counts the samples only. One second of stereo at 48000 Hz adds 384000 bytes, a streamed sound
// nothing.
std::size_t SoundBank::DecodedBytes() const {
    std::size_t bytes = 0;
    for (const auto& sound : m_Sounds)
        for (const auto& buffer : sound->Buffers) bytes += buffer->Samples.size() * sizeof(float);
    return bytes;
}

} // namespace Engine
