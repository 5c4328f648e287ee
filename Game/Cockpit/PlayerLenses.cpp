/*
 * Carries dirt and weather on the lenses of the player's mech from step to step, and turns the
 * view's lens into layers for the renderer. Step comes first: it refits the lenses if the mech
 * class, map or weather changed, gathers blasts and footfalls, advances each lens and passes the
 * heat they give to the mech. BuildViewLens then reads the first lens of the set, which stands for
 * the view. It leaves the scene a pointer into this object, so the object must outlive the
 * drawing.
 */
#include "Cockpit/PlayerLenses.h"

#include "Cockpit/CameraPicture.h"
#include "Cockpit/PlayerView.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

#include "Input/InputSystem.h"
#include "Scene/Camera.h"
#include "View/SceneView.h"

#include <algorithm>
#include <cmath>
#include <utility>

using DirectX::XMFLOAT3;

// An option given for the run wins over the saved setting. The clamp keeps the cast within the
// levels 0 to 2, so a 5 counts as 2.
LensEffects PlayerLenses::Effects() const {
    return static_cast<LensEffects>(
        std::clamp(m_Options.LensEffects.value_or(m_Settings.Options.Camera.LensEffects), 0, 2));
}

// The result points into the lens list. Don't hold it across a Step, which may rebuild that list.
const LensState* PlayerLenses::Find(std::string_view camera) const {
    const auto lens =
        std::ranges::find_if(m_Lenses.Lenses, [&](const LensState& state) { return state.Kit.Name == camera; });
    return lens == m_Lenses.Lenses.end() ? nullptr : &*lens;
}

/// New lenses have been out in the weather for a while.
void PlayerLenses::Refit(const PlayerMech& mech, const Battlefield& battlefield, int maxDrops) {
    const std::string& unit = mech.Controller.State().Class.Name;
    const WeatherPreset& weather = battlefield.Weather.Preset();
    // Step calls this every time, so this comparison is what lets dirt build up: lenses are
    // rebuilt only when the class, the map or the weather differs from the last fitting.
    if (m_Lenses.Unit == unit && m_Map == battlefield.World.Path && m_Weather == weather) return;
    m_Map = battlefield.World.Path;
    m_Weather = weather;
    const LensWeather& numbers = LoadLensWeather();
    m_Lenses.Rebuild(unit, CockpitFor(unit), numbers);
    // Lenses fitted while the effects are off are not settled. Switching the effects on later
    // starts them clean, as the test above still finds nothing changed.
    if (Effects() != LensEffects::Off)
        for (LensState& lens : m_Lenses.Lenses) lens.Settle(numbers.SettleSeconds, weather, numbers, maxDrops);
    if (const LensState* lens = ViewLens())
        LogGame("Lens: the {}'s {} lens{} ({}), settled: mist {:.0f}%, rain {:.0f}%, frost {:.0f}%", unit,
                m_Lenses.Lenses.size(), m_Lenses.Lenses.size() == 1 ? "" : "es", LensKindName(lens->Kit.Kind),
                100 * lens->MistCover(), 100 * lens->RainCover(), 100 * lens->FrostCover());
}

void PlayerLenses::Step(const GameStep& step, Player& player, Battlefield& battlefield, const Engine::Camera& camera,
                        int maxDrops) {
    const CostMeter::Scope scope(Cost);
    const MechState& mech = player.Mech.Controller.State();
    Refit(player.Mech, battlefield, maxDrops);
    m_Clock += step.Dt;
    // Wrapping keeps a turn across north small: from 359 to 1 degree is 2, not -358. The last yaw
    // is stored before the return below, so switching the effects on doesn't produce one huge
    // turn.
    const float yaw = camera.Yaw * kDegreesPerRadian, turn = Wrap180(yaw - std::exchange(m_LastYaw, yaw));
    // Cleaning on every step while the effects are off leaves no old dirt to reappear when they
    // come back.
    if (Effects() == LensEffects::Off) {
        for (LensState& lens : m_Lenses.Lenses) lens.Clean();
        return;
    }

    std::vector<LensBlast> blasts;
    std::vector<XMFLOAT3> footfalls;
    for (const Fighter& fighter : battlefield.Fighters()) {
        // Only shots that missed their target count as blasts here, and neither beams nor melee
        // blows do.
        for (const ShotImpact& impact : fighter.Impacts())
            if (!impact.HitTarget && !impact.Beam && !impact.Melee)
                blasts.push_back({impact.Point, impact.BlastRadius});
        if (fighter.Mech && (fighter.Id == kFirstEnemyId || IsDummyId(fighter.Id)))
            for (const FootstepEvent& footstep : fighter.Mech->State().Footsteps)
                if (footstep.Strength >= 0.5f) footfalls.push_back(footstep.Position);
    }
    const Engine::InputAction* key = step.Input.FindAction("CleanLens");
    // The script may add a blast of its own, so it has to run before the inputs are put together.
    // Key presses are ignored in scripted steps, where the script alone decides.
    const bool clean =
        ScriptMudSplash(step, player, camera, battlefield, blasts) || (key && key->IsPressed() && !step.Scripted);

    const LensWeather& numbers = LoadLensWeather();
    // Speed is a share of the top speed, whose floor of 0.1 prevents a division by zero. The turn
    // rate is in degrees a second: 2 degrees in 0.02 s give 100, and a step without duration gives
    // 0.
    const LensInputs inputs{.Dt = step.Dt,
                            .Weather = m_Weather,
                            .Speed = std::abs(mech.Speed) / std::max(0.1f, mech.TopSpeed()),
                            .TurnRate = step.Dt > 0 ? turn / step.Dt : 0,
                            .Heat = player.Mech.Heat.Heat,
                            .Position = camera.Position,
                            .Forward = LookDirection(camera),
                            .Blasts = blasts,
                            .Footfalls = footfalls,
                            .MaxDrops = maxDrops};
    float heat = 0;
    for (LensState& lens : m_Lenses.Lenses) {
        const std::string_view kind = LensKindName(lens.Kit.Kind);
        // Read before the clearing starts, so that the log tells what was on the glass.
        const float mud = lens.MudCover();
        if (clean && lens.StartClearing(numbers))
            LogGame("Lens: {} cleaned ({}, wipe {}), mud {:.0f}% before", lens.Kit.Name, kind, lens.Clearings,
                    100 * mud);
        // Counted after a cleaning by key or script, so a higher number after the step means that
        // the lens started one itself.
        const int clearings = lens.Clearings;
        heat += lens.Step(inputs, numbers);
        if (lens.Clearings > clearings) LogGame("Lens: {} cleaned by itself ({}, in the rain)", lens.Kit.Name, kind);
    }
    if (heat > 0) player.Mech.Heat.AddHeat(heat, HeatSource::Movement);
    if (!blasts.empty() && m_SplashStage == 1 && ViewLens() && !ViewLens()->Mud.empty())
        LogGame("Lens: mud {:.0f}% after the splash", 100 * ViewLens()->MudCover());
}

/// True on the steps in which the script wants the lenses cleaned.
bool PlayerLenses::ScriptMudSplash(const GameStep& step, const Player& player, const Engine::Camera& camera,
                                   Battlefield& battlefield, std::vector<LensBlast>& blasts) {
    // The stages run by m_Clock: 0 waits for 1.5 s and sets off the blast, 1 cleans at 4 s, 2
    // cleans again at 8.5 s, and 3 does nothing more. At most one stage passes per call, so each
    // cleaning is asked for in a single step.
    if (!m_Options.MudSplash || !step.Scripted) return false;
    if (m_SplashStage == 0 && m_Clock >= 1.5f) {
        m_SplashStage = 1;
        const float distance = *m_Options.MudSplash;
        // The point lies ahead by yaw alone, at the height of the mech's position, however far the
        // camera is pitched. With yaw 0 and a distance of 20 it is 20 further along z. The 8 is
        // the blast radius.
        blasts.push_back(
            {{camera.Position.x + std::sin(camera.Yaw) * distance, player.Mech.Controller.State().Position.y,
              camera.Position.z + std::cos(camera.Yaw) * distance},
             8});
        battlefield.ShowImpact(ImpactEffect::Explosion, blasts.back().Position);
        LogGame("Lens: a bazooka round lands {:.0f} m ahead (--mud-splash)", distance);
    } else if ((m_SplashStage == 1 && m_Clock >= 4) || (m_SplashStage == 2 && m_Clock >= 8.5f)) {
        ++m_SplashStage;
        return true;
    }
    return false;
}

void PlayerLenses::BuildViewLens(const ViewLensInput& input, const CameraScreenEffect& effect,
                                 const Engine::UI::Rect& mainScreen, float width, float height,
                                 Engine::SceneView& view) {
    const auto [mode, withStatic] = ChooseViewLens(input);
    const LensState* lens = ViewLens();
    const LensWeather& numbers = LoadLensWeather();
    if (lens && mode == ViewLensMode::WholeView) {
        lens->BuildLayers(numbers, {.Effects = input.Effects}, m_ViewLayers);
        m_ViewLayers.Fog *= numbers.FogContrast;
        m_ViewLayers.EffectD = lens->ClearingBlock();
    } else if (lens && mode == ViewLensMode::MainScreen) {
        // The layers take the screen's place as shares of the window: a left edge at pixel 480 of
        // 1920 becomes 0.25. Width and height must therefore not be zero.
        lens->BuildLayers(numbers,
                          {.Effects = input.Effects,
                           .X = mainScreen.X / width,
                           .Y = mainScreen.Y / height,
                           .Width = mainScreen.Width / width,
                           .Height = mainScreen.Height / height,
                           .Fog = false,
                           .Aspect = width / height},
                          m_ViewLayers);
    } else {
        // Without this the layers of an earlier frame would stay on the view.
        m_ViewLayers = {};
    }
    // Static goes on last and also onto empty layers, so it can show where no lens is drawn. That
    // is why HasAny is asked only afterwards.
    if (withStatic) effect.ApplyToLens(m_ViewLayers);
    view.Lens = m_ViewLayers.HasAny() ? &m_ViewLayers : nullptr;
}
