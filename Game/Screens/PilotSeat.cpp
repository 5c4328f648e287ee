/*
 * Joins the pilot's view, cockpit, cameras, lenses and screens into one picture and feeds them in
 * order. Work passes controls and orders to the cockpit, Look moves the water on the lenses, Draw
 * lays out the instruments, DrawOverlay adds notes around them, and AppendDraws puts the cabin,
 * its camera feeds and the wet lens into the scene. Draw lays the displays out, and later calls
 * read those places. The lists of notes and marks carry from Draw into DrawOverlay, and the notes
 * on into the next Draw, so that texts keep out of each other's way.
 */
#include "Screens/PilotSeat.h"

#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/Profile.h"
#include "Hud/ContactMarks.h"
#include "Hud/CourseHud.h"
#include "Hud/KyrellHud.h"
#include "Hud/MissionReadings.h"
#include "Missions/Sortie.h"
#include "Missions/SquadLeader.h"
#include "Screens/ScreenPanels.h"
#include "Screens/WarningLamps.h"

#include <algorithm>
#include <utility>

namespace {

constexpr float kCabinReach = 2; // metres from the pilot's eye

/// How much water a lens may hold.
int LensDropBudget(Engine::GraphicsPreset preset) {
    // Presets without a case of their own get 256, between Low and High.
    switch (preset) {
    case Engine::GraphicsPreset::Minimum:
        return 64;
    case Engine::GraphicsPreset::Low:
        return 128;
    case Engine::GraphicsPreset::High:
    case Engine::GraphicsPreset::Ultra:
        return 512;
    default:
        return 256;
    }
}

/// The profile may want the classic HUD for the Kyrell controls too.
bool HasKyrellHud(const Player& player) {
    // There may be no current profile; that counts as no Kyrell HUD.
    const ControlProfile* profile = player.Controls.Profiles.CurrentProfile();
    return player.IsKyrell() && profile && profile->Hud == "kyrell";
}

/// Tells the noise of two frames apart.
std::uint32_t NoiseSeed(float clock) {
    // Clock times within one sixtieth share a seed: 0.50 and 0.51 both give 30, while 0.52 gives
    // 31.
    return static_cast<std::uint32_t>(clock * 60);
}

} // namespace

// The settings are kept by reference, so they must outlive the seat, and a change in them counts
// from the next read.
PilotSeat::PilotSeat(const GameOptions& options, const GameSettings& settings)
    : View(options, settings),
      Cockpit(options),
      Cameras(options),
      Lenses(options, settings),
      Displays(options, settings),
      m_Settings(settings) {}

void PilotSeat::Work(const GameStep& step, Sortie& sortie, const MechInput& drive) {
    // These three are set before Cockpit.Update, so that it works with this step's values.
    Cockpit.GripStyle = sortie.Sides.GripStyle();
    Cockpit.HatchWanted = Cameras.WantsHatchOpen();
    Cockpit.CleansLens = Lenses.IsWiping();
    // The exchange clears the flag even when the squad is empty, so an order without wingmen
    // lapses instead of waiting for some. It is read before Update: a beat raised there gives its
    // order in the next step.
    if (std::exchange(Cockpit.OrderBeatDue, false) && !sortie.Wingmen.Squad.Members.empty()) {
        OrderAttack(sortie.You, sortie.Wingmen, sortie.Field);
        Cockpit.GiveOrder(0);
    }
    Cockpit.Update(step, sortie.You, View, drive);
    // Read after Update, so a beat raised there moves the hatch in the same step.
    if (std::exchange(Cockpit.HatchBeatDue, false)) Cameras.ToggleHatch();
}

void PilotSeat::Look(const GameStep& step, Player& player, Battlefield& battlefield, Engine::GraphicsPreset preset) {
    // The budget is worked out at each call, so a changed preset takes effect at once.
    Lenses.Step(step, player, battlefield, View.Camera, LensDropBudget(preset));
}

void PilotSeat::Hear(const Feedback& feedback) {
    Overlay.Hear(feedback);
    View.Feel(feedback);
    Cockpit.Hear(feedback);
}

void PilotSeat::ReportCosts(const Engine::Renderer& renderer, const Battlefield& battlefield) const {
    m_Costs.Report(renderer, Lenses, battlefield.Weather, Displays);
}

// ---- Instruments ----

void PilotSeat::Draw(const GameStep& step, const Sortie& sortie, Engine::UI::PaintContext& context,
                     const MissionStartPage* startPage, float bars) {
    const Engine::TraceScope scope("HUD");
    const MissionReadout mission = DescribeMission(sortie.Mission, sortie.Course, sortie.Wingmen.Squad);
    // This has to come before LensInput, CarryHud and the drawing, which ask the displays for
    // their places.
    Displays.Layout(View, Cockpit, context.ViewWidth, context.ViewHeight);
    const ViewLensTarget lens = ChooseViewLens(LensInput(sortie.You));
    const DisplaySources sources{step, sortie.You,   View,    Cameras,       Lenses,
                                 lens, sortie.Field, mission, Feeds.Screens, startPage};
    const bool onScreens = Displays.CarryHud(View);
    ScreenReadouts readouts = Displays.MakeReadouts(sources);
    // The marks start anew here and grow below with those of the screens or of the HUD.
    m_Marks = FindMarks(readouts, sortie.Field, context.ViewWidth, context.ViewHeight);
    // The lamps go by the same readouts as the screens, so the two agree within a frame.
    for (int lamp = 0; lamp < kWarningLamps; ++lamp)
        Cockpit.Controls.Lamps[static_cast<std::size_t>(lamp)] =
            ChecklistItemState(static_cast<WarningLamp>(lamp), readouts);
    // The notes are drawn later: marks go by where they stood in the last frame.
    std::vector<Engine::UI::Rect> panels = ListPanels(onScreens);
    // Cleared once ListPanels has copied last frame's places, and filled again from here to the
    // end of DrawOverlay.
    m_Notes.clear();
    // The open wheel of orders counts as a panel too, so that names keep clear of it.
    if (readouts.Kyrell && sortie.Wingmen.Radial.Open) panels.push_back(OrderRadialPlace(context));
    if (onScreens) {
        Displays.Draw(sources, readouts, context);
        m_Marks.insert(m_Marks.end(), Displays.Marks().begin(), Displays.Marks().end());
        m_RearFeed = Displays.RearFeedPlace();
    } else {
        Displays.DrawOverView(sources, readouts, context);
        m_RearFeed = Displays.DrawRearFeed(sources, context);
        // The HUD is drawn against the panels known so far. Its own marks join them afterwards,
        // and the readouts get the list once more for the Kyrell texts.
        readouts.Panels = panels;
        if (!startPage) m_Hud.Draw(context, readouts, bars); // the map lies over it
        panels.insert(panels.end(), m_Hud.Marks.begin(), m_Hud.Marks.end());
        m_Marks.insert(m_Marks.end(), m_Hud.Marks.begin(), m_Hud.Marks.end());
        readouts.Panels = panels;
    }
    // The call is made even where the texts are suppressed, and its place is noted all the same.
    // The middle counts as free without a rear picture, an active course or an open wheel.
    if (readouts.Kyrell && step.Playing && !startPage) // who watches or plans needs no texts
        m_Notes.push_back(DrawKyrellHud(
            {.Readouts = readouts,
             .Input = step.Input,
             .Context = context,
             .Orders = &sortie.Wingmen.Radial,
             .ViewLabel = View.InCockpit() ? "Cockpit" : "Chase cam",
             .Bottom = m_Hud.Layout.Power.Y - 4,
             .MiddleFree = m_RearFeed.Width <= 0 && !sortie.Course.IsActive() && !sortie.Wingmen.Radial.Open,
             .MouseCaptured = step.MouseAims,
             .Hints = m_Settings.Options.Hud.Hints,
             .Marks = &m_Marks,
             .Suppressed = onScreens || !HasKyrellHud(sortie.You)}));
    // Added in each frame, even when empty, so the notes hold at least one entry once Draw is
    // done.
    m_Notes.push_back(m_RearFeed);
}

std::vector<Engine::UI::Rect> PilotSeat::ListPanels(bool onScreens) const {
    // What the notes hold depends on the moment: last frame's places at the start of Draw, and
    // later those that this frame has gathered so far. The HUD's own panels count while it lies
    // over the view.
    std::vector<Engine::UI::Rect> panels = m_Notes;
    const auto own = m_Hud.Layout.Panels();
    if (!onScreens) panels.insert(panels.end(), own.begin(), own.end());
    return panels;
}

// Needs Draw earlier in the same frame, which leaves the notes, the marks and the rear picture's
// place that are used here.
void PilotSeat::DrawOverlay(const GameStep& step, const Sortie& sortie, Engine::UI::PaintContext& context,
                            Engine::GraphicsPreset preset) {
    const Engine::TraceScope scope("HUD");
    const Player& player = sortie.You;
    const bool onScreens = Displays.CarryHud(View);
    // Players with the Kyrell HUD get their hints in Draw.
    if (!HasKyrellHud(player) && m_Settings.Options.Hud.Hints)
        m_Notes.push_back(PlayOverlay::DrawHints(step, player, onScreens, context));
    if (!sortie.Mission.FillPlan) { // a story has no use for the range's books and keys
        constexpr CockpitDisplay kBelow = CockpitDisplay::StatusScreen;
        // The list ends above the status screen where that is in sight, and otherwise at the
        // bottom of the view.
        const float bottom = onScreens && Displays.IsInSight(kBelow) ? Displays.PlaceOf(kBelow).Y : context.ViewHeight;
        // The briefing's map covers what reaches onto the main screen while it leaves there.
        const bool mapLeaves = onScreens && sortie.Mission.Start.BriefingFade(player.Mech.Heat.Startup);
        // A fade of 0 counts as leaving too: the test asks whether there is a value, not how large
        // it is.
        const float left = mapLeaves ? Displays.MainScreenRect().Right() : 0;
        m_Notes.push_back(
            PlayOverlay::DrawRange(sortie.Range, player, sortie.Field.IsProvingGround(), left, bottom, context));
    }
    // In a cockpit the wheel of orders has the middle to itself: what is said there waits.
    const bool middleFree = !sortie.Wingmen.Radial.Open || !View.InCockpit();
    // Listed afresh, since hints and range notes may have joined since Draw.
    std::vector<Engine::UI::Rect> panels = ListPanels(onScreens);
    // Where the main screen has no picture yet, there is nothing to name.
    if (!onScreens || MainScreenBootFade(player.Mech.Heat.Startup) >= 1)
        m_Notes.push_back(
            DrawCourseHud({.Triggers = sortie.Course.Triggers,
                           .Runner = sortie.Course.Runner,
                           .Player = player.Mech.Controller.State().Position,
                           .Camera = View.Camera,
                           .Picture = onScreens ? Displays.MainScreenRect()
                                                : Engine::UI::Rect{0, 0, context.ViewWidth, context.ViewHeight},
                           .Top = std::max(12.0f, m_RearFeed.Bottom() + 4),
                           .ShowWindow = !onScreens && middleFree,
                           .BestLine = sortie.Course.IsActive() ? sortie.Course.BestLine() : "",
                           .Panels = panels,
                           .Marks = m_Marks},
                          context));
    // The notes so far go in as places to avoid, and the new one joins them after the call.
    if (middleFree) m_Notes.push_back(Overlay.DrawOverlay(step, player, View, m_Notes, context));
    // The grabs stand below the note added last, whichever that was. Calling back() relies on the
    // entry that Draw puts in.
    Overlay.DrawGrabs(ReadGrabs(player, sortie.Enemies, sortie.Field), m_Notes.back().Bottom(), context);
    if (preset == Engine::GraphicsPreset::High || preset == Engine::GraphicsPreset::Ultra) {
        // Listed once more to take in the latest notes. The two gauges are added so that legends
        // stay off their faces.
        panels = ListPanels(onScreens);
        for (const CockpitDisplay gauge : {CockpitDisplay::SpeedGauge, CockpitDisplay::HeatGauge})
            panels.push_back(Displays.PlaceOf(gauge));
        Overlay.DrawLegends(Cockpit, View, panels, context);
    }
}

// ---- The picture ----

void PilotSeat::AppendDraws(Engine::SceneView& view, Engine::Renderer& renderer,
                            const Engine::UI::PaintContext& context, const Player& player, float clock) {
    // Without a cockpit there is no cabin, feed or wet lens to add.
    if (!Cameras.HasCockpit()) return;
    // What the main screen draws ends beside the hands, where a fringe of daylight would stay. The tone curve lifts
    // what is dim: so much less light makes an even fade.
    const float light = Displays.LightThroughMainScreen(View);
    // Both ends stay put while the middle sinks: 1 gives 1, 0.5 gives 0.5 / 2.5 = 0.2, and 0 gives
    // 0.
    view.BackdropLight = light / (4 - 3 * light);
    view.BackdropDistance = kCabinReach;
    Cockpit.AppendDraws(view, player.Mech.Controller.State(), player.Mech.Heat, View.Chase);
    ShowFeeds(view, renderer, player, clock);
    WetLens(view, context, player, clock);
}

/// The pictures of the cameras that look aside and back, for the screens that show them.
void PilotSeat::ShowFeeds(Engine::SceneView& view, Engine::Renderer& renderer, const Player& player, float clock) {
    const CockpitDef& cockpit = Cameras.Cockpit();
    const PlayerMech& mech = player.Mech;
    Feeds.Bind(renderer, cockpit);
    const bool wanted = View.InCockpit() && mech.Heat.IsRunning();
    // Told of frames without feeds as well, hence ahead of the return.
    m_Costs.Count(renderer, wanted);
    if (!wanted) return Feeds.Clear();

    const bool screens = Displays.CarryHud(View);
    const bool atSides = screens && View.FeedsOnSideScreens;
    // The first two flags ask for side pictures, and hold if the view sends feeds to the side
    // screens and the screen in question is in sight. The third drops while the hatch is open.
    std::vector<FeedOrderEntry> order =
        FeedOrder(cockpit, &Cameras.Health,
                  {atSides && Displays.IsInSight(CockpitDisplay::SensorScreen),
                   atSides && Displays.IsInSight(CockpitDisplay::StatusScreen), !Cameras.IsHatchOpen()});
    // With the HUD over the view the overhead picture alone is still ordered.
    if (!screens) std::erase_if(order, [](const FeedOrderEntry& entry) { return entry.Slot != FeedSlot::Overhead; });

    std::vector<FeedState> states;
    const float density = player.Targeting.Sensors.HalvorneDensity;
    // Each camera gets a state at its own index, ordered or not, so the states line up with the
    // cockpit's list.
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        const CameraView picture = MakeCameraView(cockpit, Cameras.Health, i, &Cameras.Damage);
        states.push_back({.Lens = Lenses.Find(camera.Id),
                          .Effects = Lenses.Effects(),
                          .StaticLevel = picture.StaticStrength(),
                          .Lost = picture.State == CameraState::Lost,
                          .Dazzle = picture.Dazzle,
                          .Monochrome = camera.Color == CameraColor::MonoGreen,
                          .ExtraStatic = density * camera.HalvorneNoise,
                          .Clock = clock,
                          .Seed = NoiseSeed(clock)});
    }
    Feeds.Update(renderer, {mech.Controller.State(), cockpit, mech.Boxes, Cameras.Health, order, states}, view);
    if (screens) return;
    // The side slots are emptied, or the flat HUD could still find a picture there that is no
    // longer ordered.
    for (const FeedSlot slot : {FeedSlot::Left, FeedSlot::Right}) Feeds.Screens[static_cast<std::size_t>(slot)] = {};
}

void PilotSeat::WetLens(Engine::SceneView& view, const Engine::UI::PaintContext& context, const Player& player,
                        float clock) {
    // The sizes are held to at least 1, so that a view without any extent does not bring a zero
    // into the lens's measures.
    Lenses.BuildViewLens(
        LensInput(player),
        Cameras.ViewScreenEffect(View.Chase, clock, NoiseSeed(clock), player.Targeting.Sensors.HalvorneDensity),
        Displays.MainScreenRect(), std::max(1.0f, context.ViewWidth), std::max(1.0f, context.ViewHeight), view);
    // Inside the cabin the glass lies at the same distance as the backdrop; elsewhere it is 0.
    Lenses.ViewLayers().GlassDistance = View.Chase.IsInCabin() ? kCabinReach : 0;
    // Asks with the same input as Draw does, so the water lands on the main screen by the same
    // rule that the displays follow.
    if (ChooseViewLens(LensInput(player)).Mode == ViewLensMode::MainScreen)
        Displays.PlaceOnMainScreen(Lenses.ViewLayers());
}

ViewLensInput PilotSeat::LensInput(const Player& player) const {
    // A lost camera does not count as lost where the view is direct. The main screen's place comes
    // from the last layout, and it is in sight when both its sides are above zero.
    const CameraView camera = Cameras.ViewCamera(View.Chase);
    const Engine::UI::Rect screen = Displays.MainScreenRect();
    return {.CockpitView = View.InCockpit(),
            .MonitorCockpit = View.Chase.Cockpit == CockpitKind::Monitor,
            .ScreenInSight = screen.Width > 0 && screen.Height > 0,
            .CameraLost = camera.State == CameraState::Lost && !camera.Direct,
            .HatchOpen = player.Mech.Controller.State().HatchOpen,
            .LensPass = m_Settings.Render.LensQuality > 0,
            .Effects = Lenses.Effects()};
}
