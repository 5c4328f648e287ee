/*
 * Renders sound recipes into Ogg and WAV files and writes a JSON bank that tells how to play them.
 * Each recipe takes the same path: MakeTakes renders it with fixed seeds, Balance evens out its
 * takes, WriteSound picks a format and encodes, and Describe records file names and playing
 * values. Balance has to come first of the last three, because it changes the samples and returns
 * the loudness from which the volume follows. The title theme is stereo and has a loop start, so
 * main writes and describes it separately.
 */
#include "OggWriter.h"
#include "Recipes.h"

#include "Audio/SoundFile.h"
#include "Core/Files.h"
#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

// Makes the game's sounds and their bank: MakeSounds Assets/Sounds

namespace {

constexpr int kWavRate = 16000; // for the files whose names are fixed; Ogg holds the rest

// An underscore goes before each capital except at the start, so MechFootstep becomes
// mech_footstep. A run of capitals is split into single letters.
std::string SnakeCase(std::string_view name) {
    std::string text;
    for (const char c : name) {
        const bool isCapital = c >= 'A' && c <= 'Z';
        if (isCapital && !text.empty()) text += '_';
        text += isCapital ? static_cast<char>(c + 32) : c;
    }
    return text;
}

/// The same seed for a name on every run, whatever stands before it in the list.
Synth::Seed SeedOf(std::string_view name) {
    Synth::Seed seed = 2166136261u;
    // This is the FNV-1a hash. The cast to unsigned char gives the same seeds whether or not the
    // platform's char is signed.
    for (const char c : name) seed = (seed ^ static_cast<unsigned char>(c)) * 16777619u;
    return seed;
}

/// Sounds that are no longer made would count against the size budget.
void RemoveOldSounds(const std::filesystem::path& folder) {
    // Without a sounds.json the folder isn't taken for a bank, so a mistyped path doesn't lose its
    // own sound files.
    if (!std::filesystem::exists(folder / "sounds.json")) return;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (const auto type = entry.path().extension(); type == ".wav" || type == ".ogg")
            std::filesystem::remove(entry.path());
}

/// A WAV file of 8 bits a sample, half the size of the engine's. Its faint hiss drowns in a noisy sound.
std::string EncodeCoarseWav(const Synth::Samples& samples) {
    // An empty file from the engine supplies the header; the fields that differ at 8 bits, and the
    // sizes, are overwritten once the data is in.
    std::string file = Engine::EncodeWav({kWavRate, 1, {}});
    Synth::Noise dither(1);
    for (const float sample : samples) {
        // WAV samples of 8 bits are unsigned with silence at 128, so 1 becomes 255 and -1 becomes
        // 1. The noise turns the rounding error into hiss instead of distortion.
        const float value = 128 + 127 * sample + 0.5f * (dither() + dither());
        file += static_cast<char>(static_cast<unsigned char>(std::clamp(std::lround(value), 0l, 255l)));
    }
    // WAV numbers go lowest byte first: 16000 is 3E80 in hexadecimal and is stored as 80 3E 00 00.
    const auto store = [&](std::size_t at, std::size_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) file[at + static_cast<std::size_t>(i)] = static_cast<char>(value >> 8 * i);
    };
    store(4, file.size() - 8, 4);
    store(28, kWavRate, 4); // bytes a second
    store(32, 1, 2);        // bytes a sample
    store(34, 8, 2);        // bits a sample
    store(40, samples.size(), 4);
    return file;
}

/// Dull sounds need fewer samples a second.
int ChooseRate(const Synth::Samples& samples, bool isNoisy) {
    const float lost = isNoisy ? 4e-3f : 1e-4f; // of the sound's power
    const auto power = [](const Synth::Samples& sound) {
        double sum = 0;
        for (const float sample : sound) sum += static_cast<double>(sample) * sample;
        return sum;
    };
    const double whole = power(samples);
    for (const int rate : {11025, 16000, 22050, 32000}) {
        // A rate carries tones up to half its value, and 0.44 leaves a margin: 11025 is judged by
        // what lies above 4851 Hz. Two passes cut more steeply than one.
        const float highest = 0.44f * static_cast<float>(rate);
        const Synth::Samples above =
            Synth::Pass(Synth::Filter::Highpass, Synth::Pass(Synth::Filter::Highpass, samples, highest), highest);
        if (power(above) < lost * whole) return rate;
    }
    return Synth::kRate;
}

bool WriteSound(const std::filesystem::path& path, const Synth::Samples& samples, const Recipe& recipe) {
    if (path.extension() == ".ogg") {
        const int rate = ChooseRate(samples, recipe.IsNoisy);
        // A coarse coder makes a loop's ends miss each other: it ticks.
        return WriteOgg(path, rate == Synth::kRate ? samples : Synth::Resample(samples, rate), 1, rate,
                        recipe.Loop && !recipe.IsNoisy ? 5.0f : 1.5f);
    }
    const Synth::Samples small = Synth::Resample(samples, kWavRate);
    return Engine::WriteFileAtomic(
        path, recipe.IsNoisy ? EncodeCoarseWav(small) : Engine::EncodeWav({kWavRate, 1, small}), false);
}

struct Take {
    std::string File;
    Synth::Samples Samples;
};

std::vector<Take> MakeTakes(const Recipe& recipe) {
    std::vector<Take> takes;
    for (int i = 0; i < recipe.Takes; ++i) {
        // Later takes are numbered from 2: mech_footstep.ogg, mech_footstep_2.ogg. File replaces
        // the first name only, so further takes of a WAV sound are Ogg files. Seeds 1000 apart
        // leave room for the offsets that recipes add.
        std::string file = SnakeCase(recipe.Name) + (i ? fmt::format("_{}.ogg", i + 1) : ".ogg");
        if (i == 0 && *recipe.File) file = recipe.File;
        takes.push_back({std::move(file), recipe.Make(SeedOf(recipe.Name) + 1000 * static_cast<Synth::Seed>(i))});
    }
    return takes;
}

/// Turns the takes down to the quietest of them and returns its loudness.
float Balance(std::vector<Take>& takes) {
    std::vector<float> levels;
    for (const Take& take : takes) levels.push_back(Synth::Loudness(take.Samples));
    const float quietest = *std::ranges::min_element(levels);
    for (std::size_t i = 0; i < takes.size(); ++i)
        for (float& sample : takes[i].Samples) sample *= Synth::ToLevel(quietest - levels[i]);
    return quietest;
}

Engine::JsonValue Describe(const Recipe& recipe, const std::vector<Take>& takes, float volume) {
    // Rounds to three digits by way of text, so that 0.55f is stored as 0.55 and not as
    // 0.5500000119.
    const auto number = [](float value) { return std::strtod(fmt::format("{:.3g}", value).c_str(), nullptr); };
    Engine::JsonValue json = Engine::JsonValue::MakeObject();
    if (takes.size() == 1) {
        json.Set("file", takes[0].File);
    } else {
        Engine::JsonValue files = Engine::JsonValue::MakeArray();
        for (const Take& take : takes) files.Append(take.File);
        json.Set("files", std::move(files));
    }
    // Volume, priority and distances are always written, most other values only where they differ
    // from the plain one, such as a rolloff of 1. The bank's reader has to assume the same
    // defaults.
    if (std::string_view(recipe.Bus) != "SFX") json.Set("bus", recipe.Bus);
    json.Set("volume", number(volume));
    if (recipe.VolumeVariation > 0) json.Set("volumeVariation", number(recipe.VolumeVariation));
    if (recipe.PitchVariation > 0) json.Set("pitchVariation", number(recipe.PitchVariation));
    json.Set("priority", recipe.Priority);
    if (recipe.MaxInstances > 0) json.Set("maxInstances", recipe.MaxInstances);
    if (recipe.Loop) json.Set("loop", true);
    const Reach& reach = recipe.Carries;
    json.Set("minDistance", number(reach.MinDistance));
    json.Set("maxDistance", number(reach.MaxDistance));
    if (reach.Rolloff != 1) json.Set("rolloff", number(reach.Rolloff));
    if (reach.Dulling != 1) json.Set("airAbsorption", number(reach.Dulling));
    if (reach.Reverb != 1) json.Set("reverbSend", number(reach.Reverb));
    if (*reach.Far) json.Set("far", reach.Far);
    if (reach.Answer > 0) json.Set("answer", number(reach.Answer));
    if (reach.IsAir) {
        json.Set("rolloffCurve", "none");
        json.Set("doppler", 0);
    }
    if (reach.IsAir || reach.Towers) json.Set("occlusion", false);
    return json;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        fmt::print(stderr,
                   "MakeSounds FOLDER: makes every sound and sounds.json there anew; older sounds are removed\n");
        return 2;
    }
    const std::filesystem::path folder = argv[1];
    std::filesystem::create_directories(folder);
    RemoveOldSounds(folder);
    Engine::JsonValue sounds = Engine::JsonValue::MakeObject();
    for (const auto& recipes : {MovementRecipes(), WeaponRecipes(), CockpitRecipes(), AirRecipes(), MusicRecipes()})
        for (const Recipe& recipe : recipes) {
            std::vector<Take> takes = MakeTakes(recipe);
            // The files keep their own level and the bank corrects it: a wanted -20 with takes at
            // -14 gives ToLevel(-6).
            const float volume = Synth::ToLevel(recipe.Loudness - Balance(takes));
            for (const Take& take : takes)
                if (!WriteSound(folder / take.File, take.Samples, recipe)) {
                    fmt::print(stderr, "can't write {}\n", take.File);
                    return 1;
                }
            sounds.Set(recipe.Name, Describe(recipe, takes, volume));
        }

    const Theme theme = ComposeTitleTheme();
    if (!WriteOgg(folder / "title_theme.ogg", theme.Stereo, 2, Synth::kRate, 3)) return 1;
    Engine::JsonValue music = Engine::JsonValue::MakeObject();
    music.Set("file", "title_theme.ogg");
    music.Set("bus", "Music");
    music.Set("volume", 0.8);
    music.Set("loop", true);
    music.Set("loopStart", theme.LoopStart);
    music.Set("stream", true);
    sounds.Set("TitleMusic", std::move(music));

    // The bank is written last, so it is replaced only after the sounds it names have been
    // written.
    Engine::JsonValue bank = Engine::JsonValue::MakeObject();
    bank.Set("version", 1);
    bank.Set("sounds", std::move(sounds));
    std::string error;
    if (Engine::WriteFileAtomic(folder / "sounds.json", bank.Dump(), false, &error)) return 0;
    fmt::print(stderr, "{}\n", error);
    return 1;
}
