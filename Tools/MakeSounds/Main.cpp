#include "OggWriter.h"
#include "Recipes.h"

#include "Audio/SoundFile.h"
#include "Core/Files.h"
#include "Core/Json.h"

#include <fmt/format.h>

#include <cstdlib>

// Makes the game's sounds and their bank: MakeSounds Assets/Sounds

namespace {

constexpr int kWavRate = 22050; // loops and the files that others name; Ogg holds the rest

std::string SnakeCase(std::string_view name) {
    std::string text;
    for (const char c : name) {
        const bool isCapital = c >= 'A' && c <= 'Z';
        if (isCapital && !text.empty()) text += '_';
        text += isCapital ? static_cast<char>(c + 32) : c;
    }
    return text;
}

bool WriteSound(const std::filesystem::path& path, const Synth::Samples& samples) {
    if (path.extension() == ".ogg") return WriteOgg(path, samples, 1, Synth::kRate, 2);
    const Synth::Samples small = Synth::Resample(samples, kWavRate);
    return Engine::WriteFileAtomic(path, Engine::EncodeWav({kWavRate, 1, small}), false);
}

Engine::JsonValue Describe(const Recipe& recipe, const std::string& file) {
    const auto number = [](float value) { return std::strtod(fmt::format("{:g}", value).c_str(), nullptr); };
    Engine::JsonValue json = Engine::JsonValue::MakeObject();
    json.Set("file", file);
    if (std::string_view(recipe.Bus) != "SFX") json.Set("bus", recipe.Bus);
    json.Set("volume", number(recipe.Volume));
    if (recipe.VolumeVariation > 0) json.Set("volumeVariation", number(recipe.VolumeVariation));
    if (recipe.PitchVariation > 0) json.Set("pitchVariation", number(recipe.PitchVariation));
    json.Set("priority", recipe.Priority);
    if (recipe.MaxInstances > 0) json.Set("maxInstances", recipe.MaxInstances);
    if (recipe.Loop) json.Set("loop", true);
    json.Set("minDistance", number(recipe.MinDistance));
    json.Set("maxDistance", number(recipe.MaxDistance));
    return json;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        fmt::print(stderr, "MakeSounds FOLDER: writes every sound and sounds.json there\n");
        return 2;
    }
    const std::filesystem::path folder = argv[1];
    std::filesystem::create_directories(folder);
    Engine::JsonValue sounds = Engine::JsonValue::MakeObject();
    for (const auto& recipes : {MovementRecipes(), WeaponRecipes(), CockpitRecipes()})
        for (const Recipe& recipe : recipes) {
            const std::string file = *recipe.File ? recipe.File : SnakeCase(recipe.Name) + ".ogg";
            if (!WriteSound(folder / file, recipe.Make())) {
                fmt::print(stderr, "can't write {}\n", file);
                return 1;
            }
            sounds.Set(recipe.Name, Describe(recipe, file));
        }

    if (!WriteOgg(folder / "title_theme.ogg", ComposeTitleTheme(), 2, Synth::kRate, 2.5f)) return 1;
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
