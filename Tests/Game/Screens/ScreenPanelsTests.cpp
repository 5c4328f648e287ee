/*
 * Draws single cockpit panels from handmade readings and checks only what comes out: the texts, or
 * the colour and place of the vertices in the stage's draw list. A Readings object owns the values
 * and hands them to a panel through the pointers in its ScreenReadouts. DrawPanel then draws them
 * on the fixture's stage, and a check has to look at the result before the next panel is drawn.
 * The warning lamp is asked directly, without a stage.
 */
#include "HudStage.h"

#include "Hud/HudPanels.h"
#include "Hud/MissionReadings.h"
#include "Hud/PowerRouting.h"
#include "Mech/MechPower.h"
#include "Screens/WarningLamps.h"

#include <gtest/gtest.h>

#include <map>

namespace {

/// What the panels read, without a game behind it.
struct Readings {
    // Links only mech, heat and power; a case that needs sensors, mounts or health links them
    // itself. Shown points into this very object, so a copy of it would still show the original's
    // values.
    Readings() {
        Heat.Reset({});
        Power.Reset({});
        Shown.Mech = &Mech;
        Shown.Heat = &Heat;
        Shown.Power = &Power;
    }

    MechState Mech;
    MechHeat Heat;
    MechPower Power;
    // Kept here so that they outlast the Set function that fills them and are still there when the
    // panel is drawn.
    std::vector<WeaponMount> Mounts;
    SensorState Sensors;
    KyrellSensorTuning SensorTuning;
    ScreenReadouts Shown;
};

class ScreenPanelsTest : public testing::Test {
protected:
    /// How many shapes of a colour stand in each row.
    std::vector<int> CountInRows(std::string_view color) {
        // This drawer only looks up the colour by name; the shapes counted are those already in
        // the draw list.
        ScreenDrawer drawer;
        drawer.Begin(Stage.Ui.GetContext());
        const std::uint32_t packed = Engine::UI::PackColor(drawer.Named(color));
        std::map<float, int> rows;
        const auto& corners = Stage.Ui.GetDrawList().Vertices;
        // Four vertices make a shape, and the first stands for all of them. Its exact Y is the
        // key, so shapes share a row only if their tops are equal. The map sorts the rows from top
        // to bottom, and a row without the colour is missing, not zero.
        for (std::size_t i = 0; i + 4 <= corners.size(); i += 4)
            if (corners[i].Color == packed && corners[i].HalfWidth > 0) ++rows[corners[i].Y];
        std::vector<int> counts;
        for (const auto& [y, count] : rows) counts.push_back(count);
        return counts;
    }

    // The middle of this stage is at 200, 120, which the scope test relies on.
    HudStage Stage{{.ControlProfile = "Classic", .MapName = "TestGround"}, 400, 240};
};

TEST_F(ScreenPanelsTest, SayWhatTheyRead) {
    struct Case {
        const char* Name;
        // Plain function pointers, so the lambdas below can't capture; whatever a case sets has to
        // go through Readings.
        void (*Panel)(ScreenDrawer&, const Engine::UI::Rect&, const ScreenReadouts&);
        void (*Set)(Readings&);
        std::vector<const char*> Said, Unsaid;
    };
    // Headings are brought into the full circle: 359.9 reads as north and -90 as 270, so west
    // stands between 255 and 285. Speed is turned from m/s to km/h, 10 * 3.6 = 36, and shown
    // without a sign, as REV tells the direction.
    const Case cases[] = {
        // Every label of the tape has its shadow.
        {"north", DrawHeadingTape, [](Readings& r) { r.Mech.TorsoHeading = 359.9f; }, {"345 NN 015"}, {}},
        {"east", DrawHeadingTape, [](Readings& r) { r.Mech.TorsoHeading = 90; }, {"075 EE 105"}, {}},
        {"west", DrawHeadingTape, [](Readings& r) { r.Mech.TorsoHeading = -90; }, {"255 WW 285"}, {}},
        {"forward", DrawSpeedGauge, [](Readings& r) { r.Mech.Speed = 10; }, {"36", "km/h"}, {"REV"}},
        {"reverse", DrawSpeedGauge, [](Readings& r) { r.Mech.Speed = -10; }, {"36", "km/h REV"}, {}},
        {"hot", DrawHeatGauge, [](Readings& r) { r.Heat.Override = true; }, {"OVERRIDE"}, {}},
        {"jammed",
         DrawSensorScreen,
         [](Readings& r) {
             // The jam is set for the very mode in use. The booster still has 9 seconds, but a
             // jammed screen must not mention it. The three item counts differ, so x2 shows that
             // the pod's own count was read.
             r.Sensors.Mode = SensorMode::Thermal;
             r.Sensors.JamSeconds[static_cast<std::size_t>(SensorMode::Thermal)] = 4;
             r.Sensors.BoosterSeconds = 9;
             r.Sensors.SelectedItem = SupportItem::Pod;
             r.Sensors.ItemsLeft = {1, 2, 3};
             r.Shown.Sensors = &r.Sensors;
             r.Shown.SensorTuning = &r.SensorTuning;
         },
         {"THERMAL  JAMMED 4 s", "HALVORNE 0%", "SENSOR POD x2"},
         {"BOOST", "RADAR"}},
        {"hit",
         DrawStatusScreen,
         [](Readings& r) {
             r.Heat.AddHeat(20, HeatSource::Hits);
             r.Shown.LastHitFacing = MechFacing::Rear;
         },
         {"HIT: REAR", "HIT 20"},
         {}},
        {"wreck",
         DrawStatusScreen,
         [](Readings& r) {
             // A hit is set as well, so the test shows that a wreck's message takes its place.
             r.Shown.LastHitFacing = MechFacing::Rear;
             r.Mech.Destroyed = true;
         },
         {"DESTROYED"},
         {"HIT"}},
        {"reload",
         DrawWeaponsDisplay,
         [](Readings& r) {
             WeaponDef gun;
             gun.Name = "Cannon";
             gun.Ammo = 40;
             gun.Magazine = 10;
             // The first mount is loaded and shows its group, its magazine and what is left beyond
             // it; the second has nothing loaded and shows the rest of its cooldown instead.
             r.Mounts = {{.Def = gun, .Group = 7, .AmmoLeft = 25, .Loaded = 10},
                         {.Def = gun, .Cooldown = 2.5f, .AmmoLeft = 25, .Reload = 5}};
             r.Shown.Mounts = r.Mounts;
         },
         {"7", "10/10 x2", "RELOAD 2.5"},
         {"NO WEAPONS"}},
        {"squad",
         DrawMissionDisplay,
         [](Readings& r) {
             // The name is cut to W and its number, > marks the selected one, and LOST takes the
             // place of a task.
             r.Shown.Mission.Wingmen = {{.Name = "WINGMAN 12", .Selected = true, .TaskName = "FIND"},
                                        {.Name = "Wingman 2", .Lost = true, .TaskName = "FIND"}};
             // The display has room for two course lines, so the third must be dropped.
             r.Shown.Mission.CourseLines = {"COURSE", "GOAL", "FURTHER GOAL"};
         },
         {"NO MISSION", "COURSE", "GOAL", ">W12 FIND", "W2 LOST", "NO ROUTE"},
         {"FURTHER"}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.Name);
        // New for each case, so nothing set by one reaches the next.
        Readings readings;
        each.Set(readings);
        Stage.DrawPanel(each.Panel, readings.Shown);
        for (const char* text : each.Said) EXPECT_TRUE(Stage.Says(text)) << text;
        for (const char* text : each.Unsaid) EXPECT_FALSE(Stage.Says(text)) << text;
    }
}

TEST_F(ScreenPanelsTest, TheRouteIsOnItsThirdLeg) {
    Sortie& round = Stage.Game.Round;
    RouteFollower& route = round.Mission.Route;
    // The route starts on leg 1 of its five points, and two advances bring it to leg 3.
    route.SetRoute(std::vector<RoutePoint>(5), {});
    route.Advance();
    route.Advance();
    round.Course.Runner.Load({.Name = "Ring"}, round.Course.Triggers);
    Readings readings;
    readings.Shown.Mission = DescribeMission(round.Mission, round.Course, round.Wingmen.Squad);
    Stage.DrawPanel(DrawMissionDisplay, readings.Shown);
    EXPECT_TRUE(Stage.Says("ROUTE LEG 3/5"));
    EXPECT_TRUE(Stage.Says("COURSE Ring"));
}

TEST_F(ScreenPanelsTest, TheScopeHasContactsOnTheirSide) {
    Readings readings;
    readings.Mech.TorsoHeading = 180; // east is on the left
    // Facing 180 the mech looks towards negative z, so both contacts are ahead, and the one at x =
    // -500 is on its right.
    for (const float east : {-500.0f, 500.0f}) {
        const LockContact contact{.Id = 1, .Position = {east, 0, -500}, .InSight = true, .Unidentified = true};
        readings.Shown.Contacts = {&contact, 1};
        Stage.DrawPanel(DrawSensorScreen, readings.Shown);
        const Engine::UI::Rect& mark = Stage.Texts.back(); // its "?"
        EXPECT_EQ(mark.CentreX() > 200, east < 0);
        EXPECT_LT(mark.CentreY(), 120) << "ahead is up";
    }
}

TEST_F(ScreenPanelsTest, SideAndRearArmourStandAtTheSidesOfASection) {
    // Draws the status screen with one facing of the centre torso's armour reduced to a share, and
    // returns the corners sorted, as set_difference needs both of its ranges in the same order.
    const auto draw = [this](int facing, float share) {
        Readings readings;
        MechHealth health;
        health.Reset(LoadMechClasses().front());
        health.Armour[MechSection::CenterTorso][static_cast<std::size_t>(facing)] *= share;
        readings.Shown.Health = &health;
        Stage.DrawPanel(DrawStatusScreen, readings.Shown);
        std::vector<std::tuple<float, float, std::uint32_t>> corners;
        for (const auto& corner : Stage.Ui.GetDrawList().Vertices)
            corners.emplace_back(corner.X, corner.Y, corner.Color);
        std::ranges::sort(corners);
        return corners;
    };
    // A share of 1 changes nothing, so this drawing serves as the measure for all the facings.
    const auto whole = draw(MechFacing::Front, 1);
    std::array<float, MechFacing::Count> places{};
    for (int facing = 0; facing < MechFacing::Count; ++facing) {
        std::vector<std::tuple<float, float, std::uint32_t>> changed;
        // What remains are the corners that moved or changed colour when this facing lost four
        // fifths of its armour.
        std::ranges::set_difference(draw(facing, 0.2f), whole, std::back_inserter(changed));
        ASSERT_FALSE(changed.empty()) << facing;
        // Each corner adds its x divided by their number, so the sum is their mean x.
        for (const auto& [x, y, color] : changed) places[static_cast<std::size_t>(facing)] += x / changed.size();
    }
    EXPECT_LT(places[MechFacing::Side], places[MechFacing::Front] - 2);
    EXPECT_GT(places[MechFacing::Rear], places[MechFacing::Front] + 2);
}

TEST_F(ScreenPanelsTest, TheArmourOfALostSectionCountsForNothing) {
    // Draws both armour figures in one panel, so that one count covers the two.
    const auto drawFigures = [](ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts) {
        Engine::UI::TextCache texts;
        DrawArmourDiagram(draw, canvas, *readouts.Health, false);
        DrawDollPanel(HudPainter(draw.Context(), texts), canvas, "", "", "text", *readouts.Health, std::nullopt);
    };
    MechHealth health;
    health.Reset(LoadMechClasses().front());
    Readings readings;
    readings.Shown.Health = &health;
    const auto countGreen = [&] {
        Stage.DrawPanel(drawFigures, readings.Shown);
        return std::ranges::count_if(Stage.Ui.GetDrawList().Vertices, [](const Engine::UI::DrawVertex& corner) {
            const Engine::Color color = Engine::UI::UnpackColor(corner.Color);
            return color.G > 1.5f * color.R;
        });
    };
    // There has to be green at first, or its absence below would mean nothing.
    EXPECT_GT(countGreen(), 0);
    // Only the structure is cleared. The armour keeps its full values, and the figures must ignore
    // them.
    health.Structure = {};
    EXPECT_EQ(countGreen(), 0);
}

TEST_F(ScreenPanelsTest, EachSystemHasItsOwnPips) {
    Readings readings;
    // Three different numbers, so rows that were swapped would be noticed.
    readings.Power.SetNow({3, 1, 2});
    const auto drawMenu = [](ScreenDrawer& draw, const Engine::UI::Rect&, const ScreenReadouts& readouts) {
        Engine::UI::TextCache texts;
        DrawPowerRouting(*readouts.Power, *readouts.Heat, 0, draw.Context(), texts);
    };
    Stage.DrawPanel(drawMenu, readings.Shown);
    EXPECT_EQ(CountInRows("friendly"), (std::vector<int>{3, 1, 2}));
    // The status screen has to manage without heat and still show the same pips.
    readings.Shown.Heat = nullptr;
    Stage.DrawPanel(DrawStatusScreen, readings.Shown);
    EXPECT_EQ(CountInRows("friendly"), (std::vector<int>{3, 1, 2}));
}

TEST(WarningLamps, LockTellsOfEnemiesAlone) {
    LockContact turret{.Alert = AlertLevel::Engaged, .Hostile = false};
    const ScreenReadouts readouts{.Contacts = {&turret, 1}};
    EXPECT_FALSE(WarningLampState(WarningLamp::Lock, readouts).Lit);
    // The readouts point at this contact, so the change is seen without building them again.
    // Hostile stays false: being provoked is enough to make it an enemy.
    turret.Provoked = true;
    EXPECT_TRUE(WarningLampState(WarningLamp::Lock, readouts).Blinking);
}

} // namespace
