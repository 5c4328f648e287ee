/*
 * Gives the audio checks their tools: a meter for mixed stereo sound, a recorder that steps a
 * sound system and keeps what it mixes, a firing range with two mechs, and helpers that measure
 * sounds and list their files. A check places the listener, steps a Capture and passes its samples
 * to MeasureLevels.
 */
#include "Checks/AudioFixtures.h"

#include "Core/Files.h"
#include "Core/VirtualFileSystem.h"

#include <algorithm>
#include <cmath>

LevelReading MeasureLevels(const std::vector<float>& capture) {
    LevelReading reading;
    double sums[2] = {};
    for (std::size_t i = 0; i < capture.size(); ++i) {
        const float level = std::abs(capture[i]);
        reading.Peak = std::max(reading.Peak, level);
        reading.Clipped += level >= 0.999f;
        sums[i % 2] += static_cast<double>(level) * level;
    }
    // At least one frame, so an empty capture reads as silence instead of dividing by zero.
    const double frames = static_cast<double>(std::max<std::size_t>(1, capture.size() / 2));
    // The mean over both channels: a steady 0.6 on the left and silence on the right give 0.6, 0
    // and about 0.42 in all.
    reading.Rms = static_cast<float>(std::sqrt((sums[0] + sums[1]) / (2 * frames)));
    reading.RmsLeft = static_cast<float>(std::sqrt(sums[0] / frames));
    reading.RmsRight = static_cast<float>(std::sqrt(sums[1] / frames));
    return reading;
}

float ToDecibels(float level) {
    // The floor turns silence into -120 dB, where the logarithm of 0 would be infinite.
    return 20 * std::log10(std::max(1e-6f, level));
}

// The first step lets what played before fade away.
Capture::Capture(Engine::SoundSystem& system) : m_System(system) {
    Step();
    m_Samples.clear();
}

void Capture::Step() {
    // One step of 1/120 s at 48000 frames a second, the rate that the audio checks' system is made
    // with.
    constexpr std::uint32_t kFrames = 400;
    m_System.Update(kAudioStep);
    m_Samples.resize(m_Samples.size() + kFrames * 2);
    // The address is taken after the resize, which may move the samples.
    m_System.Mixer().Mix(m_Samples.data() + m_Samples.size() - kFrames * 2, kFrames);
}

void PlaceListener(Engine::SoundSystem& system, const DirectX::XMFLOAT3& position) {
    system.Spatial().SetListener(position, {0, 0, 1}, {0, 1, 0});
}

FiringRange::FiringRange(const MechClass& mechClass) {
    Shooter.Reset(mechClass, {0, 0, 0}, 0);
    Target.Reset(mechClass, {0, 0, 100}, 180);
    Target.State().SectionBoxes(m_Boxes);
    m_Target.Id = 7;
    // Points into this object, so a copied range would aim at the boxes of the old one; that is
    // why copying is deleted.
    m_Target.Boxes = m_Boxes.data();
    m_Target.BoxCount = m_Boxes.size();
    m_Target.Heading = Target.State().TorsoHeading;
}

ShotWorld FiringRange::World() const {
    ShotWorld world;
    world.Targets = {&m_Target, 1};
    world.OnHit = [](const Hit&, float, DamageType, const WeaponDef&) {};
    return world;
}

float SoundSeconds(const Engine::SoundDef& sound) {
    float longest = 0;
    for (const auto& buffer : sound.Buffers)
        if (buffer->SampleRate)
            longest = std::max(longest, static_cast<float>(buffer->FrameCount()) / buffer->SampleRate);
    return longest;
}

std::vector<SoundFile> ListSoundFiles(const std::filesystem::path& folder) {
    std::vector<SoundFile> files;
    for (const std::filesystem::path& file : Engine::ListFiles(folder)) {
        const std::filesystem::path extension = file.extension();
        if (file.parent_path() != folder || (extension != ".wav" && extension != ".ogg")) continue;
        // A file that can't be read is listed with 0 bytes.
        files.push_back({file.filename().string(), Engine::ReadFile(file).value_or(std::string()).size()});
    }
    return files;
}

int CountEvents(const std::vector<SoundEventRecord>& events, std::string_view name) {
    return static_cast<int>(std::ranges::count(events, name, &SoundEventRecord::Name));
}
