/*
 * Loads maps with their weather, keeps the target range and its dummies, and answers the keys of
 * the proving ground and the power menu. Whatever refers to the old world is dropped before a new
 * one is loaded, and the range is set up after it, because it takes its dummies from the map. The
 * range's HUD is filled after the keys are handled, so it shows their effect in the same frame.
 */
#include "App/TarvekApp.h"

#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Hud/RangeHud.h"
#include "World/GroundSurfaces.h"

#include <algorithm>

// The map, its target range and the keys of the proving ground.

void TarvekApp::LoadMap(std::string_view name) {
    // The claw's targets and the physics still belong to the old map here, so it has to let go
    // before the load.
    m_Claw.Drop(GrabTargets(0), &m_World.Physics);
    // Hitboxes and proxies live in the old map's collision world.
    m_Hitboxes.Sets.clear();
    m_Colliders.Clear();
    // A name that ends in .scene.json is taken as a path as it stands; a bare name such as
    // TestGround is looked up.
    m_World.LoadMap(name.ends_with(".scene.json") ? std::filesystem::path(name) : FindMapPath(name));
    ApplyWeather();
}

/// The map's weather, or what the command line makes of it.
void TarvekApp::ApplyWeather() {
    using enum Engine::LogLevel;
    WeatherPreset weather = LoadWeatherPreset(m_World.Path);
    // An unknown name is logged and leaves the map's own weather in force. The temperature is
    // settled separately afterwards, so it can change a named preset as well as the map's weather.
    if (!m_Options.Weather.empty()) {
        if (const std::optional<WeatherPreset> preset = MakeWeatherPreset(m_Options.Weather))
            weather = *preset;
        else
            Engine::Log(Warn, Engine::LogCategory::Game, "--weather={}: not clear, mist, rain, snow or fog: ignored",
                        m_Options.Weather);
    }
    weather.Temperature = m_Options.Temperature.value_or(weather.Temperature);
    m_Weather.Apply(weather);
    Engine::Log(Info, Engine::LogCategory::Game,
                "Weather: {} (rain {:.2f}, snow {:.2f}, fog {:.2f}, {:.0f} C, humidity {:.2f})", weather.Name,
                weather.Rain, weather.Snow, weather.Fog, weather.Temperature, weather.Humidity);
}

void TarvekApp::ResetTargetRange() {
    // A negative index means that the class was not found, and Medium takes its place. Class and
    // placements are set before Reset so that the dummies stand as the current map wants them.
    const int index = FindMechClass(m_Options.DummyMech);
    m_Dummies.Class = index >= 0 ? m_Roster[static_cast<std::size_t>(index)] : StandardClass("Medium");
    m_Dummies.Placements = m_World.Dummies;
    m_Dummies.Reset();
    m_Range.Log.Lines.clear();
    m_Target.Clear();
    m_Lock.Reset();
    m_LockContacts.clear();
}

bool TarvekApp::IsProvingGround() const {
    // The start of the file name decides, so ProvingGround.scene.json counts, as does a longer
    // name that begins the same way.
    return m_World.Path.filename().string().starts_with("ProvingGround");
}

void TarvekApp::UpdateProvingGround(float dt) {
    m_Range.Clock += dt;
    m_Range.Marker.Age += dt;
    if (m_Input.GetAction("ResetDummies").IsPressed()) ResetDummies();
    if (m_Input.GetAction("TurnDummies").IsPressed()) TurnDummies();
    if (m_Input.GetAction("ProvingGround").IsPressed()) LoadProvingGround();

    RangeHudInputs hud;
    hud.Log = &m_Range.Log;
    hud.Dummies = static_cast<int>(m_Dummies.Dummies.size());
    hud.Destroyed = static_cast<int>(
        std::ranges::count_if(m_Dummies.Dummies, [](const TargetDummy& dummy) { return !dummy.IsAlive(); }));
    hud.Facing = DummyFacingName(m_Dummies.Facing);
    hud.ProvingGround = IsProvingGround();
    hud.Now = m_Range.Clock;
    OpenDebugWindows();
    DrawRangeHud(hud);
}

// Also repairs the player's mech without moving it. Shields are kept on the weapon mounts, apart
// from the mech's health, so they are refilled one by one; magazines are refilled under the Kyrell
// rules alone.
void TarvekApp::ResetDummies() {
    m_Dummies.Reset();
    m_Range.Log.Lines.clear();
    m_Range.Marker.Hide();
    const MechClass& mechClass = PlayerClass();
    m_Health.Reset(mechClass);
    m_Heat.Reset(mechClass);
    m_Power.Reset(mechClass);
    for (WeaponMount& mount : m_Weapons.Mounts) mount.ShieldHealth = mount.Def.ShieldArmor;
    if (m_KyrellRules) m_Weapons.RefillMagazines();
    ShowStatus("Dummies reset, your mech repaired", 2);
}

void TarvekApp::TurnDummies() {
    // Steps through the facings and wraps round: with four of them, facing 3 leads to (3 + 1) % 4
    // = 0.
    const auto next = (static_cast<int>(m_Dummies.Facing) + 1) % static_cast<int>(DummyFacing::Count);
    m_Dummies.SetFacing(static_cast<DummyFacing>(next), m_Player.Position);
    ShowStatus(fmt::format("Static dummies: {}", DummyFacingName(m_Dummies.Facing)), 2);
}

void TarvekApp::LoadProvingGround() {
    // The key leads from one ground to the other.
    LoadMap(IsProvingGround() ? "TestGround" : "ProvingGround");
    ResetPlayerMech();
    // Comes after LoadMap because it copies the dummy placements of the map now loaded.
    ResetTargetRange();
}

void TarvekApp::PlaceBeforeNearestDummy(float range) {
    const std::optional<DummyApproach> place = FindApproach(m_Dummies, m_Player.Position, m_Weapons.Mounts, range);
    // With no suitable place found the player stays where he is.
    if (place) m_Player.Reset(PlayerClass(), place->Position, place->Heading);
}

void TarvekApp::UpdatePowerMenu() {
    constexpr const char* kContext = "PowerMenu";
    const bool held = m_Input.GetAction("PowerMenu").IsDown();
    // The context is pushed when the key goes down and popped when it comes up, so a long hold
    // pushes it once and each push has its pop. ValueX and the pip keys are read while it is held.
    if (held && !m_PowerMenuHeld) m_Input.PushContext(kContext);
    if (!held && m_PowerMenuHeld) m_Input.PopContext(kContext);
    m_PowerMenuHeld = held;
    if (!held) return;

    m_PowerMenu.Move(m_Input.GetAction("PowerSelect").ValueX());
    if (m_Input.GetAction("PowerAdd").IsPressed()) m_Power.AddPip(m_PowerMenu.System());
    if (m_Input.GetAction("PowerRemove").IsPressed()) m_Power.RemovePip(m_PowerMenu.System());
    if (m_Input.GetAction("PowerWeapons").IsPressed()) m_Power.AddPip(PowerSystem::Weapons);
    if (m_Input.GetAction("PowerLegs").IsPressed()) m_Power.AddPip(PowerSystem::Legs);
    if (m_Input.GetAction("PowerSystems").IsPressed()) m_Power.AddPip(PowerSystem::Systems);
    // Each preset shares out six pips, in the order weapons, legs, systems that StepPower also
    // reports.
    if (m_Input.GetAction("PowerBalanced").IsPressed()) m_Power.Request({2, 2, 2});
    if (m_Input.GetAction("PowerAssault").IsPressed()) m_Power.Request({4, 1, 1});
    if (m_Input.GetAction("PowerRun").IsPressed()) m_Power.Request({1, 4, 1});
}
