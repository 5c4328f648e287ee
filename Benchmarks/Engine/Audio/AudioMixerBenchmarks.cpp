/*
 * Times the spatial update and mixing of 64 looping voices placed on a circle of radius 20. The
 * sound, voices and emitters are set up once; each iteration then updates the spatial state and
 * mixes the next block from it.
 */
#include "Audio/SpatialAudio.h"

#include <benchmark/benchmark.h>

#include <cmath>

using namespace Engine;

/// 64 voices around the listener with reverberation; the counter tells how many times faster than real time.
static void MixSpatialVoices(benchmark::State& state) {
    const auto mixer = std::make_shared<AudioMixer>(48000, 64);
    SpatialAudio spatial(mixer);
    mixer->SetReverb({1, 0.5f, 0.3f, 0.02f}, true);
    auto sound = std::make_shared<SoundBuffer>();
    sound->SampleRate = 22050;
    for (int i = 0; i < 22050; ++i) sound->Samples.push_back(0.1f * std::sin(static_cast<float>(i) * 0.05f));
    for (int i = 0; i < 64; ++i) {
        VoiceStart start;
        // The sound lasts one second, so without looping the voices would soon run out and the
        // mixer would have less to do.
        start.Loop = start.Is3D = true;
        start.Pitch = 0.8f + 0.01f * static_cast<float>(i);
        const float angle = static_cast<float>(i) * 0.1f;
        const EmitterState emitter{{20 * std::sin(angle), 0, 20 * std::cos(angle)}, {}, {0, 0, 1}};
        const VoiceId voice = mixer->StartVoice(start, sound);
        spatial.AddEmitter(voice, {1, 100}, emitter, "Tone", 0);
    }
    spatial.Headphones = true;
    std::vector<float> output(960);
    for (auto _ : state) {
        spatial.Update(0.01f);
        mixer->Mix(output.data(), 480);
    }
    // 480 frames at 48,000 Hz are 0.01 s of sound, the same step that Update gets. At 100 µs an
    // iteration the counter shows 100.
    state.counters["times real time"] =
        benchmark::Counter(0.01 * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(MixSpatialVoices)->Unit(benchmark::kMicrosecond);
