/*
 * Moves the overlay's settings between their struct and a JSON object. One table of keys and
 * members serves both directions, so a switch is read under the key it was written with. Reading
 * works on the settings passed in and then forces the numbers into the values the overlay can use.
 */
#include "Tools/OverlaySettings.h"

#include <algorithm>
#include <utility>

namespace Engine {

namespace {

constexpr std::pair<const char*, bool OverlaySettings::*> kSwitches[] = {
    {"visible", &OverlaySettings::Visible},
    {"showSummary", &OverlaySettings::ShowSummary},
    {"showFrameGraph", &OverlaySettings::ShowFrameGraph},
    {"showGpuPasses", &OverlaySettings::ShowGpuPasses},
    {"showCpuSections", &OverlaySettings::ShowCpuSections},
    {"showCounters", &OverlaySettings::ShowCounters},
    {"showMemory", &OverlaySettings::ShowMemory},
    {"showGameplay", &OverlaySettings::ShowGameplay},
    {"showNetwork", &OverlaySettings::ShowNetwork},
};

} // namespace

void ReadOverlaySettings(const JsonValue& object, OverlaySettings& settings) {
    for (const auto& [key, member] : kSwitches) JsonGetBool(object, key, settings.*member);
    JsonGetInt(object, "corner", settings.Corner);
    JsonGetInt(object, "historySeconds", settings.HistorySeconds);
    // Without a number here the opacity keeps the value it came with.
    if (const JsonValue* opacity = object.Find("opacity"); opacity && opacity->IsNumber())
        settings.Opacity = std::clamp(opacity->AsFloat(OverlaySettings{}.Opacity), 0.0f, 1.0f);

    if (settings.Corner < 0 || settings.Corner > 3) settings.Corner = OverlaySettings{}.Corner;
    // Rounds up to the next choice, with 10 as the most: 3 becomes 5, 7 and 60 become 10, and a
    // negative number becomes 2.
    settings.HistorySeconds = settings.HistorySeconds <= 2 ? 2 : settings.HistorySeconds <= 5 ? 5 : 10;
}

JsonValue WriteOverlaySettings(const OverlaySettings& settings) {
    JsonValue object = JsonValue::MakeObject();
    for (const auto& [key, member] : kSwitches) object.Set(key, settings.*member);
    object.Set("corner", settings.Corner);
    object.Set("opacity", settings.Opacity);
    object.Set("historySeconds", settings.HistorySeconds);
    return object;
}

} // namespace Engine
