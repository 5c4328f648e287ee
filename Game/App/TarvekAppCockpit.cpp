/*
 * Prepares and draws the view from the cockpit: the water on the lenses, the displays and HUD, the
 * pictures of the other cameras and the lens over the main view. Whether the displays carry the
 * HUD decides both how DrawCockpit draws and which pictures StepCameraFeeds orders. The state of
 * the cameras comes from m_Cameras and that of the water from m_Lenses, so the screens and the
 * main view draw on the same damage and drops.
 */
#include "App/TarvekApp.h"

#include "Hud/KyrellHud.h"
#include "UI/System.h"

// What the player sees from his seat: the glass he looks through and the screens before him.

namespace {

/// How much water a lens may hold.
int LensDropBudget(Engine::GraphicsPreset preset) {
    switch (preset) {
    case Engine::GraphicsPreset::Minimum:
        return 64;
    case Engine::GraphicsPreset::Low:
        return 128;
    case Engine::GraphicsPreset::High:
    case Engine::GraphicsPreset::Ultra:
        return 512;
    // Presets not named above get the middle budget.
    default:
        return 256;
    }
}

} // namespace

void TarvekApp::UpdateLenses(const GameStep& step) {
    const Engine::GraphicsPreset preset = m_PresetSelector.EffectivePreset(m_GameSettings.Graphics.Preset);
    m_Lenses.Step(step, m_Player, m_Battlefield, m_View.Camera, LensDropBudget(preset));
}

/// The HUD lies over the picture, or stands on the cockpit's own screens.
void TarvekApp::DrawCockpit(const GameStep& step, const MissionStartPage* startPage) {
    Engine::UI::Context& context = m_Ui->GetContext();
    const MissionReadout mission = DescribeMission();
    const DisplaySources sources{step,    m_Player,      m_View,  m_Cameras,       m_Lenses, m_Cockpit,
                                 m_Range, m_Battlefield, mission, m_Feeds.Screens, startPage};
    // Laid out anew from the context's current size before anything is drawn, so a resized view
    // counts in the same frame.
    m_Displays.Layout(m_View, m_Cockpit, context.ViewWidth, context.ViewHeight);
    if (m_Displays.CarryHud(m_View))
        m_Displays.Draw(sources, context);
    else
        m_Displays.DrawOverView(sources, context);

    const bool onScreens = m_Displays.CarryHud(m_View);
    const ScreenReadouts readouts = m_Displays.MakeReadouts(sources);
    if (!onScreens) m_Hud.Draw(context, readouts);
    // Called even when the displays carry the HUD; Suppressed tells it so. A scripted step counts
    // as having the mouse, since scripted runs have none to capture.
    if (readouts.Kyrell)
        DrawKyrellHud({.Readouts = readouts,
                       .Input = m_Input,
                       .Orders = &m_Wingmen.Radial,
                       .Status = {},
                       .MouseCaptured = m_MouseCaptured || step.Scripted,
                       .Hints = m_GameSettings.Options.Hud.Hints,
                       .Suppressed = onScreens});
}

/// The pictures of the cameras that look aside and back, for the screens that show them.
void TarvekApp::StepCameraFeeds(Engine::SceneView& view) {
    const CockpitDef& cockpit = m_Cameras.Cockpit();
    const PlayerMech& mech = m_Player.Mech;
    // Bound before the early return, so the feeds know the current cockpit even in frames that
    // show no pictures.
    m_Feeds.Bind(*m_Renderer, cockpit);
    if (!m_View.InCockpit() || !mech.Heat.IsRunning()) return m_Feeds.Clear();

    const bool screens = m_Displays.CarryHud(m_View);
    std::vector<FeedOrderEntry> order =
        FeedOrder(cockpit, &m_Cameras.Health,
                  {screens && m_Displays.IsInSight(CockpitDisplay::SensorScreen),
                   screens && m_Displays.IsInSight(CockpitDisplay::StatusScreen), !m_Cameras.IsHatchOpen()});
    // Without the cockpit's screens only the overhead picture is wanted, so the others leave the
    // order before the update.
    if (!screens) std::erase_if(order, [](const FeedOrderEntry& entry) { return entry.Slot != FeedSlot::Overhead; });

    std::vector<FeedState> states;
    const float density = m_Player.Targeting.Sensors.HalvorneDensity;
    // One state for each camera of the cockpit, in the cockpit's order and not that of the feeds;
    // cameras dropped from the order still get theirs.
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        const CameraView picture = MakeCameraView(cockpit, m_Cameras.Health, i, &m_Cameras.Damage);
        // The seed is the clock in sixtieths of a second, cut to a whole number: 2.51 s gives 150.
        // The noise thus gets a new seed at most 60 times a second, however fast the frames come.
        states.push_back({.Lens = m_Lenses.Find(camera.Id),
                          .Effects = m_Lenses.Effects(),
                          .StaticLevel = picture.StaticStrength(),
                          .Lost = picture.State == CameraState::Lost,
                          .Dazzle = picture.Dazzle,
                          .Monochrome = camera.Color == CameraColor::MonoGreen,
                          .ExtraStatic = density * camera.HalvorneNoise,
                          .Clock = m_GameClock,
                          .Seed = static_cast<std::uint32_t>(m_GameClock * 60)});
    }
    m_Feeds.Update(*m_Renderer, {mech.Controller, cockpit, mech.Boxes, m_Cameras.Health, order, states}, view);
    if (screens) return;
    // The side pictures weren't ordered; emptying their slots keeps older ones from being shown.
    for (const FeedSlot slot : {FeedSlot::Left, FeedSlot::Right}) m_Feeds.Screens[static_cast<std::size_t>(slot)] = {};
}

void TarvekApp::BuildViewLens(Engine::SceneView& view) {
    const ChaseCamera& chase = m_View.Chase;
    const CameraView camera = m_Cameras.ViewCamera(chase);
    const Engine::UI::Rect screen = m_Displays.MainScreenRect();
    const Engine::UI::Context& context = m_Ui->GetContext();
    // An empty main screen counts as out of sight, and a lost camera doesn't count while the view
    // is Direct. The view's size is held at 1 or more, so a window without area never passes zero
    // on.
    m_Lenses.BuildViewLens({.CockpitView = m_View.InCockpit(),
                            .MonitorCockpit = chase.Cockpit == CockpitKind::Monitor,
                            .ScreenInSight = screen.Width > 0 && screen.Height > 0,
                            .CameraLost = camera.State == CameraState::Lost && !camera.Direct,
                            .HatchOpen = m_Player.Mech.Controller.HatchOpen,
                            .LensPass = m_GameSettings.Render.LensQuality > 0,
                            .Effects = m_Lenses.Effects()},
                           m_Cameras.ViewScreenEffect(chase, m_GameClock, static_cast<std::uint32_t>(m_GameClock * 60),
                                                      m_Player.Targeting.Sensors.HalvorneDensity),
                           screen, std::max(1.0f, context.ViewWidth), std::max(1.0f, context.ViewHeight), view);
}
