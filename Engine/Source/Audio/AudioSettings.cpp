/*
 * Moves the player's sound choices between the settings, JSON and readable text. Read should come
 * before ApplyCommandLine, which remembers the master volume it finds so that Write can put that
 * one back in the file. The Describe functions work with rounded percentages, so they report what
 * a player would see rather than the exact values.
 */
#include "Audio/AudioSettings.h"

#include "Core/CommandLine.h"
#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace Engine {
namespace {

// Lowers every ASCII capital, not just the first: "Music" gives "musicVolume" and "UI" gives
// "uiVolume". Saved settings are found by these keys, so renaming a bus orphans its entries.
std::string BusKey(int bus, std::string_view suffix) {
    std::string key(BusName(static_cast<AudioBus>(bus)));
    std::transform(key.begin(), key.end(), key.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
    return key.append(suffix);
}

std::string Percent(float volume) {
    return fmt::format("{:.0f}%", volume * 100);
}

} // namespace

std::string_view SpatialOutputName(SpatialOutput output) {
    switch (output) {
    case SpatialOutput::Speakers:
        return "speakers";
    case SpatialOutput::Headphones:
        return "headphones";
    // Takes in Auto as well as any value outside the enum. These names are also what the settings
    // file stores.
    default:
        return "auto";
    }
}

// A key that is missing, or a volume that isn't a number, leaves the present value alone, so
// defaults survive an incomplete file. An unknown spatialOutput changes nothing either.
void AudioSettings::Read(const JsonValue& json) {
    for (int bus = 0; bus < kAudioBusCount; ++bus) {
        if (const JsonValue* volume = json.Find(BusKey(bus, "Volume")); volume && volume->IsNumber())
            Volume[bus] = ClampFinite(static_cast<float>(volume->AsNumber()), 0, 1, Volume[bus]);
        if (const JsonValue* muted = json.Find(BusKey(bus, "Muted"))) Muted[bus] = muted->AsBool(Muted[bus]);
    }
    if (const JsonValue* output = json.Find("spatialOutput"))
        for (const SpatialOutput mode : {SpatialOutput::Auto, SpatialOutput::Speakers, SpatialOutput::Headphones})
            if (output->AsString() == SpatialOutputName(mode)) Output = mode;
}

void AudioSettings::Write(JsonValue& json) const {
    for (int bus = 0; bus < kAudioBusCount; ++bus) {
        // With 0.8 saved and --volume=30, the file still gets 0.8 while the volume stays at 0.3;
        // once the player sets 0.5, that is written.
        const bool isForRun = bus == 0 && MasterForRun && Volume[0] == MasterForRun->Given;
        json.Set(BusKey(bus, "Volume"), isForRun ? MasterForRun->Saved : Volume[bus]);
        json.Set(BusKey(bus, "Muted"), static_cast<bool>(Muted[bus]));
    }
    json.Set("spatialOutput", SpatialOutputName(Output));
}

void AudioSettings::ApplyCommandLine(std::span<const std::string> arguments) {
    const std::optional<std::string> text = FindOption(arguments, "--volume=");
    float percent = 0;
    // Parsing stops at the first character that isn't part of the number, so "30%" counts as 30.
    // Text without a leading number is ignored.
    if (!text || std::from_chars(text->data(), text->data() + text->size(), percent).ec != std::errc()) return;
    const float saved = Volume[0];
    Volume[0] = ClampFinite(percent / 100, 0, 1, saved);
    MasterForRun = {Volume[0], saved};
}

std::string AudioSettings::Describe() const {
    std::string text;
    for (int bus = 0; bus < kAudioBusCount; ++bus)
        text += fmt::format("{}{} {}{}", bus ? ", " : "", BusName(static_cast<AudioBus>(bus)), Percent(Volume[bus]),
                            Muted[bus] ? " (muted)" : "");
    if (Output != SpatialOutput::Auto) text += fmt::format(", 3D for {}", SpatialOutputName(Output));
    return text;
}

std::string DescribeAudioChange(const AudioSettings& before, const AudioSettings& after) {
    std::string text;
    const auto add = [&](std::string part) { text += (text.empty() ? "" : ", ") + part; };
    for (int bus = 0; bus < kAudioBusCount; ++bus) {
        const std::string_view name = BusName(static_cast<AudioBus>(bus));
        const std::string from = Percent(before.Volume[bus]), to = Percent(after.Volume[bus]);
        // Compares the rounded texts: a step from 0.801 to 0.804 reads 80% on both sides and isn't
        // mentioned.
        if (from != to) add(fmt::format("{} {} -> {}", name, from, to));
        if (before.Muted[bus] != after.Muted[bus])
            add(fmt::format("{} {}", name, after.Muted[bus] ? "muted" : "unmuted"));
    }
    if (before.Output != after.Output)
        add(fmt::format("3D for {} -> {}", SpatialOutputName(before.Output), SpatialOutputName(after.Output)));
    return text;
}

} // namespace Engine
