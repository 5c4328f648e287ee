/*
 * Gathers the numbers that the lens simulation runs on and decides which kit each cockpit camera
 * gets. LoadLensWeather reads one data file over the defaults and keeps the result. LensKitsFor
 * starts from the kit built in for a unit, lays the file's entry for that unit over it and hands
 * out one kit per camera. ReadLensKit writes over the kit it is given, so the order of these
 * layers decides which value wins.
 */
#include "Cockpit/LensWeather.h"

#include "Mech/CockpitDef.h"
#include "Mech/DataFile.h"

#include "Controls/TuningTable.h"
#include "Core/NameTable.h"

#include <algorithm>

using Engine::JsonValue;

namespace {

constexpr TuningRow<LensWeather> kRows[] = {
    {"mistMaxCoverage", &LensWeather::MistMaxCoverage},
    {"mistBuildSeconds", &LensWeather::MistBuildSeconds},
    {"shedSpeedFraction", &LensWeather::ShedSpeedFraction},
    {"rainCoverageHeavy", &LensWeather::RainCoverageHeavy},
    {"rainWashPerSecond", &LensWeather::RainWashPerSecond},
    {"frostGrowSeconds", &LensWeather::FrostGrowSeconds},
    {"frostMax", &LensWeather::FrostMax},
    {"frostMeltHeat", &LensWeather::FrostMeltHeat},
    {"frostMeltPerTenHeat", &LensWeather::FrostMeltPerTenHeat},
    {"mudRadiusBase", &LensWeather::MudRadiusBase},
    {"mudRadiusPerBlast", &LensWeather::MudRadiusPerBlast},
    {"mudFacingDegrees", &LensWeather::MudFacingDegrees},
    {"mudMaxCoverage", &LensWeather::MudMaxCoverage},
    {"wipeSeconds", &LensWeather::WipeSeconds},
    {"wipeCooldown", &LensWeather::WipeCooldown},
    {"centralCap", &LensWeather::CentralCap},
    {"fogContrast", &LensWeather::FogContrast},
    {"footstepMudRange", &LensWeather::FootstepMudRange},
    {"settleSeconds", &LensWeather::SettleSeconds},
};

constexpr TuningRow<LensKit> kKitRows[] = {
    {"autoPeriod", &LensKit::AutoPeriod}, {"cooldown", &LensKit::Cooldown},   {"purgeSeconds", &LensKit::PurgeSeconds},
    {"deIcerHeat", &LensKit::DeIcerHeat}, {"shedScale", &LensKit::ShedScale}, {"meltScale", &LensKit::MeltScale},
    {"mudScale", &LensKit::MudScale},
};

// LensKindName indexes this list with the enum's value, so the names must stand in the order of
// LensKind.
constexpr std::string_view kKindNames[] = {"shutter", "wiper", "washer", "coating", "purge"};
constexpr std::string_view kAutoNames[] = {"off", "heavyRain", "rain"};

LensWeather ReadFile() {
    LensWeather weather;
    DataFile file = ReadDataFile("Cockpits/LensWeather.json", "the lens weather uses its defaults");
    weather.Source = std::move(file.Path);
    if (!file.Root) return weather;
    ReadLensWeather(*file.Root, weather);
    // LensKitsFor walks Units as an object, so a value of another type is passed over here.
    if (const JsonValue* units = file.Root->Find("units"); units && units->IsObject()) weather.Units = *units;
    return weather;
}

} // namespace

void ReadLensWeather(const JsonValue& object, LensWeather& weather) {
    ReadTuning<LensWeather>(kRows, object, weather);
}

// The first call fills the static, even if several threads race for it, and it stays until the
// program ends. Later edits of the data file aren't seen.
const LensWeather& LoadLensWeather() {
    static const LensWeather s_Weather = ReadFile();
    return s_Weather;
}

std::string_view LensKindName(LensKind kind) {
    const auto index = static_cast<std::size_t>(kind);
    // A value outside the list reads as a wiper. One test is enough, since the cast turns a
    // negative value into a huge one.
    return kKindNames[index < std::size(kKindNames) ? index : static_cast<std::size_t>(LensKind::Wiper)];
}

void ReadLensKit(const JsonValue& object, LensKit& kit) {
    // An unknown kind keeps the one the kit had, whereas an unknown automatic mode below turns the
    // automatic off.
    if (const JsonValue* clearing = object.Find("clearing"); clearing && clearing->IsString())
        kit.Kind = Engine::FindName<LensKind>(kKindNames, clearing->AsString()).value_or(kit.Kind);
    if (const JsonValue* automatic = object.Find("auto"); automatic && automatic->IsString())
        kit.Automatic = Engine::FindName<LensAutoMode>(kAutoNames, automatic->AsString()).value_or(LensAutoMode::Off);
    ReadTuning<LensKit>(kKitRows, object, kit);
    Engine::JsonGetInt(object, "charges", kit.Charges);
    // The count becomes ChargesLeft in a new LensState, where FinishClearing takes zero as empty.
    kit.Charges = std::max(0, kit.Charges);
    Engine::JsonGetBool(object, "deIcer", kit.DeIcer);
    Engine::JsonGetBool(object, "low", kit.Low);
    Engine::JsonGetBool(object, "wiperArm", kit.WiperArm);
}

LensKit BuiltInLensKit(std::string_view unit) {
    const auto is = [&](std::string_view name) { return Engine::EqualsIgnoringCase(unit, name); };
    if (is("Cyclops") || is("Heavy")) return {.Kind = LensKind::Shutter, .Automatic = LensAutoMode::HeavyRain};
    // ShedScale 0.5 halves the speed at which drops start to run, and MeltScale 2 doubles what the
    // mech's heat melts.
    if (is("Paragon")) return {.Kind = LensKind::Coating, .ShedScale = 0.5f, .MeltScale = 2};
    // Period and cooldown match, so in steady rain it clears about every 3 seconds. A longer
    // cooldown would hold it back past its period.
    if (is("Warden")) return {.Automatic = LensAutoMode::Rain, .AutoPeriod = 3, .Cooldown = 3, .WiperArm = true};
    if (is("Light")) return {.Automatic = LensAutoMode::Rain, .DeIcer = true, .WiperArm = true};
    if (is("Medium")) return {.Kind = LensKind::Washer, .Charges = 3};
    if (is("Bulwark")) return {.Kind = LensKind::Purge, .MudScale = 1.5f, .Low = true};
    return {};
}

std::vector<LensKit> LensKitsFor(std::string_view unit, const CockpitDef& cockpit, const LensWeather& weather) {
    LensKit kit = BuiltInLensKit(unit);
    // Entries whose names differ only in case all apply, one over the other.
    for (const auto& [name, changes] : weather.Units.AsObject())
        if (Engine::EqualsIgnoringCase(name, unit)) ReadLensKit(changes, kit);

    std::vector<LensKit> kits;
    // Two passes put the main cameras first and keep the cockpit's order within each group.
    // LensSet::Rebuild seeds by this order, so changing it changes the glass.
    for (const bool main : {true, false})
        for (const CockpitCamera& camera : cockpit.Cameras)
            if ((camera.Role == CameraRole::Main) == main) kits.emplace_back(kit).Name = camera.Id;
    // A cockpit without cameras still gets one lens.
    if (kits.empty()) kits.push_back(kit);
    return kits;
}
