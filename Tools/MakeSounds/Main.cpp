#include "OggWriter.h"
#include "Recipes.h"

#include "Audio/SoundFile.h"
#include "Core/Files.h"
#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

// Makes the game's sounds and their bank: MakeSounds Assets/Sounds

namespace {

constexpr int kWavRate = 16000; // for the files whose names are fixed; Ogg holds the rest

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
    for (const char c : name) seed = (seed ^ static_cast<unsigned char>(c)) * 16777619u;
    return seed;
}

/// Sounds that are no longer made would count against the size budget.
void RemoveOldSounds(const std::filesystem::path& folder) {
    if (!std::filesystem::exists(folder / "sounds.json")) return;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (const auto type = entry.path().extension(); type == ".wav" || type == ".ogg")
            std::filesystem::remove(entry.path());
}

bool WriteSound(const std::filesystem::path& path, const Synth::Samples& samples, bool loop) {
    // A coarse coder makes a loop's ends miss each other: it ticks.
    if (path.extension() == ".ogg") return WriteOgg(path, samples, 1, Synth::kRate, loop ? 5 : 2);
    const Synth::Samples small = Synth::Resample(samples, kWavRate);
    return Engine::WriteFileAtomic(path, Engine::EncodeWav({kWavRate, 1, small}), false);
}

struct Take {
    std::string File;
    Synth::Samples Samples;
};

std::vector<Take> MakeTakes(const Recipe& recipe) {
    std::vector<Take> takes;
    for (int i = 0; i < recipe.Takes; ++i) {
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
    const auto number = [](float value) { return std::strtod(fmt::format("{:.3g}", value).c_str(), nullptr); };
    Engine::JsonValue json = Engine::JsonValue::MakeObject();
    if (takes.size() == 1) {
        json.Set("file", takes[0].File);
    } else {
        Engine::JsonValue files = Engine::JsonValue::MakeArray();
        for (const Take& take : takes) files.Append(take.File);
        json.Set("files", std::move(files));
    }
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
    for (const auto& recipes : {MovementRecipes(), WeaponRecipes(), CockpitRecipes()})
        for (const Recipe& recipe : recipes) {
            std::vector<Take> takes = MakeTakes(recipe);
            const float volume = Synth::ToLevel(recipe.Loudness - Balance(takes));
            for (const Take& take : takes)
                if (!WriteSound(folder / take.File, take.Samples, recipe.Loop)) {
                    fmt::print(stderr, "can't write {}\n", take.File);
                    return 1;
                }
            sounds.Set(recipe.Name, Describe(recipe, takes, volume));
        }

    if (!WriteOgg(folder / "title_theme.ogg", ComposeTitleTheme(), 2, Synth::kRate, 4)) return 1;
    Engine::JsonValue music = Engine::JsonValue::MakeObject();
    music.Set("file", "title_theme.ogg");
    music.Set("bus", "Music");
    music.Set("volume", 0.8);
    music.Set("loop", true);
    music.Set("stream", true);
    sounds.Set("TitleMusic", std::move(music));

    Engine::JsonValue bank = Engine::JsonValue::MakeObject();
    bank.Set("version", 1);
    bank.Set("sounds", std::move(sounds));
    std::string error;
    if (Engine::WriteFileAtomic(folder / "sounds.json", bank.Dump(), false, &error)) return 0;
    fmt::print(stderr, "{}\n", error);
    return 1;
}
