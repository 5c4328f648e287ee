/*
 * Plays short scripted scenes on a HudStage, draws the instruments and checks what ended up in the
 * picture. Most tests build GameOptions, let the stage play, then write straight into the round's
 * state (mech, lock, contacts, hits) and draw again, so that one known value decides what is
 * shown. The checks read the last picture in three ways: as text rectangles that must not overlap,
 * as words that must or must not appear, and as sorted lists of drawn corners whose differences
 * show where a change became visible. A changed state therefore needs a new Draw or Play before it
 * is checked.
 */
#include "HudStage.h"

#include "Cockpit/ScreenPlane.h"
#include "Controls/KyrellControlModel.h"
#include "Hud/HudLayout.h"
#include "Hud/SightMarks.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using Engine::UI::Rect;

// Window sizes for the overlap test. All are 16:9 except 2560 x 1080, which is wider, so a layout
// that derives everything from the height alone still meets a second shape.
constexpr std::pair<int, int> kSizes[] = {{640, 360},   {960, 540},   {1280, 720},
                                          {1920, 1080}, {2560, 1080}, {3840, 2160}};

// More than 80 characters, sent as a status line in the cockpit tests so that the overlap checks
// meet a message that needs a lot of room.
constexpr const char* kLongLine = "2 wingmen formed up on you (Kyrell Front, modernised: hold Middle Mouse for orders)";

// Name goes into the picture's file name and into the failure messages, so it should differ from
// scene to scene.
struct Scene {
    const char* Name;
    GameOptions Options;
};

// The common start for most tests: a named mech on the proving ground with Enemy, Shoot and HitMe
// switched on. Callers change single fields afterwards; tests that compare frames or measure
// places switch some or all of those three off again, as shots and hits would add changes of their
// own.
GameOptions Fight(std::string profile, std::string mech) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = std::move(profile);
    options.MechClass = std::move(mech);
    options.MechClassGiven = true;
    options.MissionStart = 2;
    options.Enemy = options.Shoot = options.HitMe = true;
    return options;
}

/// For whoever wants to look at them.
void Keep(HudStage& stage, const std::string& name) {
    // Without the environment variable HUD_PICTURES nothing is written, so an ordinary run leaves
    // no files behind. The name becomes the file name as it stands.
    if (const char* folder = std::getenv("HUD_PICTURES"))
        stage.SavePng(std::filesystem::path(folder) / (name + ".png"));
}

/// The texts that cover each other, in pairs.
std::string FindClashes(const HudStage& stage) {
    // Two texts clash only if they overlap by more than 1.5 pixels in both directions. If one ends
    // at X = 50, another on the same row may start at 48.5 (48.5 + 1.5 is not below 50), but one
    // that starts at 48 counts as a clash.
    const auto overlaps = [](const Rect& a, const Rect& b) {
        constexpr float kTouch = 1.5f; // pixels
        return a.X + kTouch < b.Right() && b.X + kTouch < a.Right() && a.Y + kTouch < b.Bottom() &&
               b.Y + kTouch < a.Bottom();
    };
    // A string rather than a count: compared with "", it makes a failing test print the position
    // and size of both rectangles of each pair.
    std::string clashes;
    // The inner loop starts behind i, so no text is compared with itself and each pair is listed
    // once.
    for (std::size_t i = 0; i < stage.Texts.size(); ++i)
        for (std::size_t k = i + 1; k < stage.Texts.size(); ++k)
            if (const Rect& a = stage.Texts[i], &b = stage.Texts[k]; overlaps(a, b))
                clashes += fmt::format("({:.0f}, {:.0f}, {:.0f} x {:.0f}) and ({:.0f}, {:.0f}, {:.0f} x {:.0f})\n", a.X,
                                       a.Y, a.Width, a.Height, b.X, b.Y, b.Width, b.Height);
    return clashes;
}

// Judges the texts of the last picture, so callers draw or play first.
void ExpectReadable(HudStage& stage, const std::string& name) {
    Keep(stage, name);
    // Guards the check below it: a picture with no texts, or hardly any, would have no clashes
    // either and would pass for the wrong reason.
    EXPECT_GT(stage.Texts.size(), 30u) << name;
    EXPECT_EQ(FindClashes(stage), "") << name;
}

// Five scenes in six sizes, each checked in three states (as played, with the target behind, with
// the key panel and the order wheel open), which makes 90 pictures.
TEST(Instruments, NoTextCoversAnotherAtAnySize) {
    Scene scenes[] = {{"kyrell", Fight("KF-Modern", "Cyclops")},
                      {"classic", Fight("Classic", "Medium")},
                      {"course", Fight("Classic", "Heavy")},
                      {"start", Fight("KF-Modern", "Paragon")},
                      {"rear", Fight("KF-Modern", "Warden")}};
    // The changes go by position in the list above: 0 is "kyrell", 1 "classic", 2 "course", 3
    // "start" and 4 "rear". Whoever reorders the scenes must move these indices along.
    scenes[0].Options.Wingmen = 3;
    scenes[2].Options.MapName = "ChallengeCourse";
    scenes[3].Options.MissionStart = 0;
    scenes[1].Options.PowerMenu = true;
    scenes[1].Options.FrameLimit = 1;
    scenes[4].Options.MapName = "ChallengeCourse";
    scenes[4].Options.CockpitView = true;
    for (const Scene& scene : scenes)
        for (const auto& [width, height] : kSizes) {
            const std::string name = fmt::format("{}-{}x{}", scene.Name, width, height);
            // A new stage for each size, so the turned camera, the held key and the open wheel of
            // one round don't reach the next. That is why nothing is put back at the end of the
            // loop.
            HudStage stage(scene.Options, width, height);
            stage.Play(5);
            ExpectReadable(stage, name);
            stage.Seat.View.Camera.Yaw += 2.5f; // the target is behind
            stage.Draw();
            ExpectReadable(stage, name + "-behind");
            stage.Game.Hold("HudPanel"); // all keys
            stage.Play(ScriptedGame::kStep);
            // Opened directly in the round's state instead of through a key, so the wheel is there
            // whichever control profile the scene uses.
            stage.Game.Round.Wingmen.Radial.Open = true;
            for (int i = 0; i < 20; ++i) stage.Draw(); // the panel's letters find their size
            ExpectReadable(stage, name + "-keys");
        }
}

// The same overlap check for the cockpit's own screens, in three situations that fill them
// differently: the drive with a long message, a mission page, and the start of the systems.
TEST(Instruments, NoTextCoversAnotherOnTheCockpitsScreens) {
    GameOptions options = Fight("KF-Modern", "Cyclops");
    options.CockpitView = options.FlatScreens = true; // upright texts
    options.Wingmen = 3;
    // The stage gets only a pointer to the page, so the page is made before the loop and outlives
    // each stage.
    const MissionStartPage page{
        .Active = true,
        .Title = "BRIEFING",
        .Subtitle = "ProvingGround",
        .Lines = {"BRIEFING  Two walkers hold the ford.\nBoth are told.\n\nGo.", "- Destroy both"},
        .Conditions = {"HALVORNE  10%"},
        .Squad = {"No wingmen"}};
    // Only the first pair names its type. The element type of the list is deduced from it, and the
    // bare braces after it are converted.
    for (const auto& [width, height] : {std::pair{1280, 720}, {1920, 1080}, {3840, 2160}}) {
        HudStage stage(options, width, height);
        stage.Play(5);
        stage.Seat.Hear({.Status = kLongLine, .StatusSeconds = 9});
        stage.Draw();
        ExpectReadable(stage, fmt::format("screens-{}x{}", width, height));
        stage.Page = &page;
        stage.Draw();
        ExpectReadable(stage, fmt::format("page-{}x{}", width, height));
        // Shows that the page was really drawn and its text kept whole. "Both are told." stands
        // after a line break within one entry, and "HALVORNE 10%" is asked for with one blank
        // although the page has two.
        for (const char* text : {"Both are told.", "HALVORNE 10%", "No wingmen"}) EXPECT_TRUE(stage.Says(text)) << text;

        // Takes the page away before the systems start, so that the screens are free for the
        // startup's own texts.
        stage.Page = nullptr;
        StartupState& startup = stage.Game.Round.You.Mech.Heat.Startup;
        // The mech goes dark first and begins its startup from there; the other tests keep the
        // same order.
        startup.GoDark(true);
        startup.BeginStartup(true);
        // Looks for the moment instead of assuming when it comes: up to 300 steps of 0.05, thus 15
        // in all, ending with the first picture that says it. If it never comes, the loop ends
        // anyway and the expectation below fails.
        for (int i = 0; i < 300 && !stage.Says("FCS OFFLINE"); ++i) stage.Play(0.05f);
        // Sent again because the loop may have played for longer than the 9 seconds the first
        // message was given.
        stage.Seat.Hear({.Status = kLongLine, .StatusSeconds = 9});
        stage.Draw();
        EXPECT_TRUE(stage.Says("FCS OFFLINE"));
        ExpectReadable(stage, fmt::format("start-{}x{}", width, height));
    }
}

// Draws single panels on tiny canvases without playing a scene. The readouts are put together by
// hand, and besides the overlaps the test checks that certain words are still there in full.
TEST(Instruments, NoTextCoversAnotherOnTheSideScreensOfASmallWindow) {
    // The readouts below hold pointers to these locals, so they must live until the last panel is
    // drawn. Health, heat and power are each reset with the same mech class, to have values that
    // belong together.
    MechState mech;
    mech.Class.Name = "Cyclops";
    MechHealth health;
    health.Reset(mech.Class);
    MechHeat heat;
    heat.Reset(mech.Class);
    MechPower power;
    power.Reset(mech.Class);
    const SensorState sensors{.SelectedItem = SupportItem::Booster};
    const KyrellSensorTuning tuning;
    const ScreenReadouts readouts{.Mech = &mech,
                                  .Health = &health,
                                  .Heat = &heat,
                                  .Power = &power,
                                  .LastHitFacing = MechFacing::Front,
                                  .Sensors = &sensors,
                                  .SensorTuning = &tuning};
    // Has the same parameters as the screen functions, so DrawPanel can take it like them. The
    // readouts go unused, since the feed's description is written out here: bound, but lost.
    const auto drawLostFeed = [](ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts&) {
        draw.DrawFeed(canvas, {.Bound = true, .Lost = true, .Rate = 12, .Name = "LEFT FLANK"}, 2);
    };
    {
        HudStage stage({.MapName = "TestGround"}, 128, 129); // as much as 960 x 540 pixels leave
        stage.DrawPanel(DrawStatusScreen, readouts);
        for (const char* whole : {"HIT: FRONT", "ARMOR / STRUCTURE"}) EXPECT_TRUE(stage.Says(whole)) << whole;
        EXPECT_EQ(FindClashes(stage), "");
        stage.DrawPanel(DrawSensorScreen, readouts);
        // The text is asked for only up to the x, so the number behind it may be anything.
        EXPECT_TRUE(stage.Says("SENSOR BOOSTER x"));
        EXPECT_EQ(FindClashes(stage), "");
    }
    // Only 26 pixels high: the lost feed must still find room for its notice without laying it
    // over the feed's name.
    HudStage stage({.MapName = "TestGround"}, 128, 26);
    stage.DrawPanel(drawLostFeed, readouts);
    EXPECT_TRUE(stage.Says("NO SIGNAL"));
    EXPECT_EQ(FindClashes(stage), "");
}

// With a Halvorne density of 1, a contact known only to the sensor must jump about between
// pictures, while one in sight must stand still. Checked from behind the mech and in the cockpit.
TEST(Instruments, HalvorneMovesOnlyWhatNobodySees) {
    for (const bool cockpit : {false, true}) {
        GameOptions options = Fight("KF-Modern", "Cyclops");
        options.CockpitView = options.FlatScreens = cockpit;
        HudStage stage(options, 1280, 720);
        stage.Play(0.5f);
        PlayerTargeting& targeting = stage.Game.Round.You.Targeting;
        // Clears the lock, so that the contact put in below is the only one the test itself
        // provides.
        targeting.Lock.Reset();
        targeting.Sensors.HalvorneDensity = 1;
        const DirectX::XMFLOAT3 own = stage.Game.Round.You.Mech.Controller.State().Position;
        targeting.Contacts = {
            {.Id = 200, .Label = "WALKER", .Position = {own.x + 15, 5, own.z + 100}, .OnSensor = true, .Sensor = 1}};
        // Draws four more frames and returns the upper left corners of the texts in the last of
        // them. Two calls in a row therefore compare pictures four frames apart; sizes and wording
        // don't count.
        const auto listPlaces = [&] {
            for (int frame = 0; frame < 4; ++frame) stage.Draw();
            std::vector<std::pair<float, float>> places;
            for (const Rect& text : stage.Texts) places.emplace_back(text.X, text.Y);
            return places;
        };
        EXPECT_NE(listPlaces(), listPlaces()) << cockpit;
        targeting.Contacts.front().InSight = true;
        // Its result is dropped on purpose. These four frames let the display change over from
        // unseen to seen, so the comparison below doesn't catch the change itself.
        listPlaces();
        EXPECT_EQ(listPlaces(), listPlaces()) << cockpit;
    }
}

/// What the player reads, and what he must not.
void ExpectReading(HudStage& stage, const std::string& name, std::initializer_list<std::string_view> said,
                   std::initializer_list<std::string_view> unsaid) {
    // Checks the last picture and changes nothing in the game. Either list may be empty; each
    // missing or unwanted text is reported by itself, together with the picture's name.
    Keep(stage, name);
    for (const std::string_view text : said) EXPECT_TRUE(stage.Says(text)) << name << " doesn't say " << text;
    for (const std::string_view text : unsaid) EXPECT_FALSE(stage.Says(text)) << name << " says " << text;
}

// Follows one stage through a chain of states: no target, hints off, each unit selected, driving,
// startup, power routing and wreck. Each step builds on what the ones before it left, so their
// order matters.
TEST(Instruments, TellOfTheTargetAndTheOwnMech) {
    GameOptions options;
    options.MapName = "UnitsTest";
    options.ControlProfile = "Classic";
    options.MissionStart = 2;
    HudStage stage(options, 1280, 720);
    stage.Play(1);
    Sortie& round = stage.Game.Round;
    ExpectReading(stage, "nobody", {"NO TARGET", "Cannon", "ready", "throttle / legs"}, {"shut down", "TURRET"});
    stage.Game.Settings.Options.Hud.Hints = false;
    stage.Play(0.1f);
    ExpectReading(stage, "no hints", {"NO TARGET"}, {"throttle / legs"});

    // Selects each unit of the map in turn. Its label must appear, and "NO TARGET" must be gone,
    // whichever kind of unit it is.
    for (const auto& unit : round.Units.Manager.Units) {
        round.You.Targeting.Selection.Select(unit->Id);
        stage.Draw();
        const std::string name = round.Units.UnitLabel(unit->Id);
        ExpectReading(stage, name, {name, "to you"}, {"NO TARGET"});
    }

    PlayerMech& mech = round.You.Mech;
    mech.Power.SetNow({3, 1, 2});
    // The state is copied, changed and assigned back as a whole. The tests use this way wherever
    // they set something about the mech's movement.
    MechState state = mech.Controller.State();
    // In metres per second: 10 x 3.6 gives the 36 km/h expected below.
    state.Speed = 10;
    mech.Controller = state;
    // Two hits, with a little time between them. The text must name the later one, so "hit: REAR"
    // is expected and not the front.
    round.You.Hits.Add(MechFacing::Front, 0);
    round.You.Hits.Update(0.1f);
    round.You.Hits.Add(MechFacing::Rear, 180);
    stage.Draw();
    ExpectReading(stage, "drive", {"dmg +10%", "speed -", "36 km/h", "hit: REAR"}, {});
    mech.Heat.Startup.GoDark(true);
    mech.Heat.Startup.BeginStartup(false);
    stage.Draw();
    ExpectReading(stage, "startup", {"SYSTEM START", ">> REACTOR IGNITION", "press Override"}, {});
    // Ends the startup at once. Otherwise its display would still be there when the next check
    // demands that "SYSTEM START" is gone.
    mech.Heat.Startup.GoRunning();
    stage.Game.Hold("PowerMenu");
    stage.Play(ScriptedGame::kStep);
    ExpectReading(stage, "routing", {"POWER ROUTING"}, {"SYSTEM START"});
    // Let go before the mech is wrecked, so the routing menu isn't held open in the last picture.
    stage.Game.Hold("PowerMenu", false);

    // A centre torso without structure is enough for a wreck. The step played after it lets the
    // game notice, and from then on neither a ready weapon nor the reactor's startup may be
    // mentioned.
    mech.Health.Structure[MechSection::CenterTorso] = 0;
    stage.Play(0.1f);
    ExpectReading(stage, "wreck", {"DESTROYED", "shut down"}, {"ready", "REACTOR"});
}

TEST(Instruments, TellOfBoostAndContacts) {
    GameOptions options;
    options.MapName = "ProvingGround";
    options.ControlProfile = "KF-Modern";
    options.MechClass = "Medium";
    options.MechClassGiven = true;
    options.Wingmen = 0;
    options.MissionStart = 2;
    HudStage stage(options, 1280, 720);
    stage.Play(1);
    // Puts one visible contact 15 to the side of the player and 100 ahead along Z, then draws. The
    // place is taken from where the mech stands now, so it is called anew after the mech has been
    // played on.
    const auto meet = [&] {
        Player& you = stage.Game.Round.You;
        const DirectX::XMFLOAT3 own = you.Mech.Controller.State().Position;
        you.Targeting.Lock.Reset();
        you.Targeting.Contacts = {
            {.Id = 200, .Label = "WALKER", .Position = {own.x + 15, 5, own.z + 100}, .InSight = true}};
        stage.Draw();
    };
    meet();
    ExpectReading(stage, "idle", {"Boost ready", "WALKER"}, {});
    // No bar before the boost and one longer than 30 during it: the pair shows that the bar
    // belongs to the boost and is not part of the idle picture.
    EXPECT_EQ(stage.LongestBar(), 0);

    stage.Game.Hold("Vernier");
    stage.Play(1.5f);
    ExpectReading(stage, "burn", {"heat/s"}, {"Boost ready"});
    EXPECT_GT(stage.LongestBar(), 30);
    stage.Game.Hold("Vernier", false);

    stage.Game.Hold("HudPanel");
    // A very short step, just so the game sees the key held. The picture checked next is the one
    // drawn during this step; letting go of the key draws nothing.
    stage.Play(0.01f);
    stage.Game.Hold("HudPanel", false);
    ExpectReading(stage, "keys", {"hide the panel"}, {});
    stage.Game.Settings.Options.Hud.Hints = false;
    stage.Draw();
    ExpectReading(stage, "no hints", {"key hints"}, {"hide the panel"});

    Sortie& round = stage.Game.Round;
    // One dummy is marked as destroyed to bring up the count "1 destroyed". As soon as the mission
    // has a FillPlan, even an empty one, that count must vanish.
    round.Range.Dummies.Dummies.front().Health.Destroyed = true;
    round.You.Mech.Heat.Startup.GoDark(true);
    round.You.Mech.Heat.Startup.BeginStartup(false);
    stage.Draw();
    ExpectReading(stage, "startup", {"SYSTEM START", "press Override", "1 destroyed"}, {});
    round.You.Mech.Heat.Startup.GoRunning();
    round.Mission.FillPlan = [](MissionPlan&) {};
    stage.Draw();
    ExpectReading(stage, "story", {}, {"1 destroyed"});

    // Its orders stand around the wheel, the first one at the top.
    round.Wingmen.Radial.Open = true;
    round.Wingmen.Radial.Slice = 0;
    round.You.Targeting.Sensors.Mode = SensorMode::Thermal;
    stage.Draw();
    // The chosen slice is found by its exact colour. With a window of 1280 x 720 the wheel's
    // middle is at 640, 360, so slice 0 must be centred on 640 and end no lower than about the
    // middle, with 2 pixels to spare.
    const Rect slice = stage.FindColour(IM_COL32(110, 200, 255, 120));
    EXPECT_NEAR(slice.CentreX(), 640, 2);
    EXPECT_LT(slice.Bottom(), 362);
    const float dim = round.You.Controls.Kyrell()->Tuning().Sensors.ThermalDim;
    // The darkening is black with an alpha of 255 times the tuning's value, cut down to a whole
    // number: 0.5 would be looked up as 127. Its width of 1280 shows that it covers the window
    // from edge to edge.
    EXPECT_EQ(stage.FindColour(IM_COL32(0, 0, 0, static_cast<int>(255 * dim))).Width, 1280);
    // Closes the wheel and switches the sensor off, so that neither has a part in the hatch check.
    round.Wingmen.Radial = {};
    round.You.Targeting.Sensors.Mode = SensorMode::Off;

    stage.Seat.Cameras.ToggleHatch();
    stage.Play(5);
    // The contact is put in again after playing, in plain sight, so "WALKER" is missing because of
    // the hatch and not for want of a contact.
    meet();
    ExpectReading(stage, "hatch", {}, {"WALKER"});
}

// Checks the course's signs: the best time, the bearing to a gate out of view, a repair station
// before and after use, and the names of places that stand close together.
TEST(Instruments, TellOfTheCourse) {
    GameOptions options = Fight("Classic", "Medium");
    options.Enemy = options.Shoot = options.HitMe = false;
    options.MapName = "ChallengeCourse";
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    CourseRun& course = stage.Game.Round.Course;
    ExpectReading(stage, "waiting", {course.BestLine()}, {});

    // Puts mech and camera 60 before a zone along Z, with the camera 8 higher and looking straight
    // at it. Nothing is drawn here; callers do that. The zone must be a valid index, as a negative
    // one would become a huge number in the cast.
    const auto standBefore = [&](int zone) {
        const DirectX::XMFLOAT3 place = course.Triggers.Zones()[static_cast<std::size_t>(zone)].Position;
        MechState state = stage.Game.Round.You.Mech.Controller.State();
        state.Position = {place.x, place.y, place.z - 60};
        stage.Game.Round.You.Mech.Controller = state;
        stage.Seat.View.Camera.Position = {place.x, place.y + 8, place.z - 60};
        stage.Seat.View.Camera.Yaw = stage.Seat.View.Camera.Pitch = 0;
    };
    standBefore(course.Triggers.FindGate(course.Triggers.NextGate()));
    // Turns the view far to one side and then to the other, so the gate is out of the picture.
    // With a yaw of 1.5 the player looks right, and the bearing must stand left of the middle at
    // 640.
    for (const float turn : {-1.5f, 1.5f}) {
        stage.Seat.View.Camera.Yaw = turn;
        stage.Draw();
        const auto text = stage.Find("bearing");
        ASSERT_TRUE(text);
        const bool isLeft = text->x < 640;
        EXPECT_EQ(isLeft, turn > 0) << "who looks to the right has it on his left";
    }

    const auto& zones = course.Triggers.Zones();
    const auto station = std::ranges::find(zones, TriggerKind::RepairStation, &TriggerZone::Kind);
    ASSERT_NE(station, zones.end());
    standBefore(static_cast<int>(station - zones.begin()));
    stage.Draw();
    ExpectReading(stage, "station", {station->Label, "READY"}, {"USED"});
    const TriggerUnit player{.Position = station->Position};
    // Twelve updates of one second with a unit standing in the station use it up. They go straight
    // to the triggers, so the mech itself stays where it is and the view doesn't change.
    for (int second = 0; second < 12; ++second) course.Triggers.Update(1, {&player, 1});
    stage.Draw();
    ExpectReading(stage, "used station", {station->Label, "USED"}, {"READY"});

    // No name lies on a mark, not even on that of a later place.
    const auto [x, y, z] = station->Position;
    // Two markers 12 and 16 beside the station, close enough for their names to compete for room.
    // Their places come from copied coordinates, so nothing from here on needs the iterator to the
    // station after the zone list has changed.
    course.Triggers.Add(
        {.Kind = TriggerKind::Marker, .Name = "Marker Shed", .Label = "Shed", .Position = {x + 12, y, z}});
    course.Triggers.Add(
        {.Kind = TriggerKind::Marker, .Name = "Marker Barn", .Label = "Barn", .Position = {x + 16, y, z}});
    stage.Draw();
    ExpectReading(stage, "two places", {"Shed", "Barn"}, {});
    // Works out where the barn's mark stands in the window, 8 above its ground. The aspect ratio
    // given here has to match the 1280 x 720 of the stage, or the point would be off.
    const auto barn = PlaceInWindow({x + 16, y + 8, z}, stage.Seat.View.Camera.ViewProjection(16.0f / 9), 1280, 720);
    ASSERT_TRUE(barn);
    EXPECT_TRUE(std::ranges::none_of(stage.Texts, [&](const Rect& text) { return text.Contains(barn->x, barn->y); }));

    standBefore(course.Triggers.Find("Duelist"));
    stage.Draw();
    ExpectReading(stage, "where an enemy starts", {}, {"Duelist"});
}

// Moves a contact sideways past a repair station and demands at each step that the station's
// writing keeps clear of the contact's mark.
TEST(Instruments, NamesOfPlacesStepAsideForWhoeverHasAMark) {
    GameOptions options = Fight("KF-Modern", "Medium");
    options.Enemy = options.Shoot = options.HitMe = false;
    options.MapName = "PumpSeven";
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    const auto& zones = stage.Game.Round.Course.Triggers.Zones();
    const auto station = std::ranges::find(zones, TriggerKind::RepairStation, &TriggerZone::Kind);
    ASSERT_NE(station, zones.end());
    const auto [x, y, z] = station->Position;
    MechState state = stage.Game.Round.You.Mech.Controller.State();
    state.Position = {x, y, z - 60};
    stage.Game.Round.You.Mech.Controller = state;
    stage.Seat.View.Camera.Position = {x - 3, y + 8, z - 60};
    stage.Seat.View.Camera.Yaw = stage.Seat.View.Camera.Pitch = 0;
    // Sixteen places from -10 to 20. The camera is 3 to the left, the station 60 ahead of it and
    // the contact 100 ahead, so both lie in one line when (aside + 3) / 100 equals 3 / 60, thus at
    // aside = 2. The sweep goes through that worst case and well past it on both sides.
    for (float aside = -10; aside <= 20; aside += 2) {
        stage.Game.Round.You.Targeting.Lock.Reset();
        stage.Game.Round.You.Targeting.Contacts = {
            {.Id = 200, .Position = {x + aside, y + 8, z + 40}, .InSight = true}};
        stage.Draw();
        // The contact's mark is recognised by its colour alone. The assertion below makes sure it
        // was found, since an empty rectangle would cover nothing and prove nothing.
        const Rect mark = stage.FindColour(IM_COL32(79, 195, 247, 255));
        ASSERT_GT(mark.Width, 0);
        const auto name = stage.Find("READY");
        ASSERT_TRUE(name) << aside;
        // Find gives only a point, so the text's whole rectangle is looked up by it. The check
        // needs the full extent, not just where the word begins.
        const auto text =
            std::ranges::find_if(stage.Texts, [&](const Rect& t) { return t.Contains(name->x, name->y); });
        ASSERT_NE(text, stage.Texts.end());
        EXPECT_FALSE(IsCovered(*text, {&mark, 1})) << aside;
    }
}

// The reverse of the test before: here the place's own mark must stay off the locked enemy's name
// and body, from behind the mech and in the cockpit.
TEST(Instruments, NothingOfAPlaceLiesOnTheTargetOrItsName) {
    for (const bool cockpit : {false, true}) {
        GameOptions options = Fight("KF-Modern", "Medium");
        options.Enemy = options.Shoot = options.HitMe = false;
        options.MapName = "PumpSeven";
        options.CockpitView = cockpit;
        HudStage stage(options, 1280, 720);
        Sortie& round = stage.Game.Round;
        const auto& zones = round.Course.Triggers.Zones();
        const auto station = std::ranges::find(zones, TriggerKind::RepairStation, &TriggerZone::Kind);
        ASSERT_NE(station, zones.end());
        const auto [x, y, z] = station->Position;
        for (float aside = -12; aside <= 12; aside += 3) {
            SCOPED_TRACE(fmt::format("{} m aside, {}", aside, cockpit ? "in the cockpit" : "from behind"));
            // Set back each round, because playing may have moved the mech. The enemy then appears
            // 80 ahead of it, 20 before the station, so the two lie close together in the picture.
            round.You.Mech.PlaceAt({x, y, z - 100}, 0);
            round.SpawnEnemy({.Place = SpawnPoint{{x + aside, y, z - 20}}, .Count = 1, .Class = "Medium"},
                             stage.Game.Said);
            stage.Play(ScriptedGame::kStep);
            KyrellLockState& lock = round.You.Targeting.Lock;
            lock.TargetId = round.Enemies.Lead().Id;
            stage.Play(0.5f);
            // The lock was written by hand and must still be on this enemy after playing.
            // Otherwise the name and body measured below would not be those of the target.
            ASSERT_EQ(lock.TargetId, round.Enemies.Lead().Id);
            Keep(stage, fmt::format("places-{}-{}", cockpit, aside));
            const Rect place = stage.FindColour(IM_COL32(60, 220, 240, 230));
            const auto name = stage.Find("ENEMY MECH");
            ASSERT_TRUE(name);
            // A strip of 100 x 8 pixels from where the name was found stands in for the name's
            // extent.
            const Rect target{name->x, name->y, 100, 8};
            EXPECT_FALSE(IsCovered(place, {&target, 1}));
            const Engine::Camera& camera = stage.Seat.View.Camera;
            // Projects the enemy's boxes with the camera of the last picture and joins them to one
            // rectangle. It may come back empty, which is why it is asserted before use.
            const auto body = PlaceOfBody(round.Enemies.Lead().Boxes, [&](const DirectX::XMFLOAT3& point) {
                return PlaceInWindow(point, camera.ViewProjection(16.0f / 9), 1280, 720);
            });
            ASSERT_TRUE(body);
            EXPECT_FALSE(IsCovered(place, {&*body, 1}));
        }
    }
}

/// Where something is drawn, in which colour, and which letter it is.
using Corner = std::tuple<float, float, std::uint32_t, float>;

// Copies the vertices of the last picture and sorts them by X, Y, colour and letter. The set
// operations the tests run on these lists need sorted input, and they cancel equal corners one for
// one, so what is drawn alike in both pictures drops out.
std::vector<Corner> ListCorners(HudStage& stage) {
    std::vector<Corner> corners;
    for (const Engine::UI::DrawVertex& corner : stage.Ui.GetDrawList().Vertices)
        corners.emplace_back(corner.X, corner.Y, corner.Color, corner.U);
    std::ranges::sort(corners);
    return corners;
}

/// Draws something on the left and on the right. On each panel that shows it, what differs points to its side.
void ExpectOnItsSide(HudStage& stage, const std::function<void(float side)>& put, std::size_t shownOn,
                     const std::string& name) {
    std::array<std::vector<Corner>, 2> frames;
    // The left picture goes to index 0 and the right one to index 1, since side > 0 is false or
    // true. The change is made once, then three frames are drawn and only the last is kept.
    for (const float side : {-1.0f, 1.0f}) {
        put(side);
        for (int i = 0; i < 3; ++i) stage.Draw();
        frames[side > 0] = ListCorners(stage);
        Keep(stage, name + (side > 0 ? "-right" : "-left"));
    }

    std::vector<Rect> panels;
    const CockpitDisplays& displays = stage.Seat.Displays;
    // If the cockpit's displays carry the HUD, their places are the panels; otherwise they come
    // from the HUD's layout, worked out with the same scale as the drawing. Display 0 is left out
    // of the list.
    if (displays.CarryHud(stage.Seat.View)) {
        for (int display = 1; display < kCockpitDisplays; ++display) {
            const auto [x, y, width, height] = displays.PlaceOf(static_cast<CockpitDisplay>(display));
            panels.push_back({x - 8, y - 8, width + 16, height + 16}); // with its slanted edges
        }
    } else {
        const HudLayout layout = ComputeHudLayout(1280, 720, GetHudStyle().Scale * stage.Ui.GetContext().Scale);
        const auto all = layout.Panels();
        panels.assign(all.begin(), all.end());
    }
    // The whole window must stay last. Each corner is counted for the first rectangle that holds
    // it, so the window gets only what lies on none of the panels.
    panels.push_back({0, 0, 1280, 720});
    std::size_t shown = 0;
    for (const Rect& panel : panels) {
        /// How far to the right the outermost corner stands that only one of the frames has.
        const auto pointsTo = [&](const std::vector<Corner>& here, const std::vector<Corner>& there) {
            // Keeps the corners that only this picture has, then finds the one farthest from the
            // panel's centre. With the centre at 100, 100 and corners at 130, 100 and 60, 100, the
            // second is farther away (40 against 30) and the result is -40: it points left.
            std::vector<Corner> own;
            std::ranges::set_difference(here, there, std::back_inserter(own));
            float right = 0, farthest = 0;
            for (const auto& [x, y, color, letter] : own) {
                if (std::ranges::find_if(panels, [&](const Rect& each) { return each.Contains(x, y); })->X != panel.X)
                    continue;
                const float distance = std::hypot(x - panel.CentreX(), y - panel.CentreY());
                if (distance <= farthest) continue;
                farthest = distance;
                right = x - panel.CentreX();
            }
            return right;
        };
        const float left = pointsTo(frames[0], frames[1]), right = pointsTo(frames[1], frames[0]);
        // Without a difference in either picture, this panel doesn't show the matter and isn't
        // counted. At least one that points somewhere is counted, and then both directions must be
        // clear by more than 5 pixels.
        if (left == 0 && right == 0) continue;
        ++shown;
        EXPECT_LT(left, -5) << name << " at " << panel.X << ", " << panel.Y;
        EXPECT_GT(right, 5) << name << " at " << panel.X << ", " << panel.Y;
    }
    // Without the count, a display that stopped showing the matter at all would go unnoticed, as
    // it would simply be skipped above.
    EXPECT_EQ(shown, shownOn) << name;
}

// Sets up a target, a hit, the legs and the aim once on the left and once on the right, for two
// control profiles and for the cockpit. The table says on how many panels each of them must be
// seen.
TEST(Instruments, ShowWhatIsOnTheRightOnTheRight) {
    struct View {
        const char* Profile;
        bool Cockpit;
        std::size_t Target, Hit, Legs; ///< How many panels show it.
    };
    for (const auto& [profile, cockpit, target, hit, legs] :
         {View{"Classic", false, 1, 1, 1}, {"KF-Modern", false, 1, 1, 1}, {"KF-Modern", true, 3, 1, 1}}) {
        GameOptions options = Fight(profile, "Cyclops");
        options.Shoot = options.HitMe = false;
        options.CockpitView = cockpit;
        options.Wingmen = 0;
        HudStage stage(options, 1280, 720);
        Player& you = stage.Game.Round.You;
        MechState turned = you.Mech.Controller.State();
        // The mech faces 130 degrees, not zero. A display that took a world heading for a bearing
        // from the mech would then point the wrong way: 15 to the right is a heading of 145 here.
        turned.TorsoHeading = turned.SightHeading = turned.LegHeading = 130;
        you.Mech.Controller = turned;
        stage.Play(0.5f);
        EnemyMech& enemy = stage.Game.Round.Enemies.Lead();
        // Places the enemy 400.4 away at a bearing from the player's torso. Since only drawing
        // follows, all that the game would otherwise keep in step is set by hand here: the boxes,
        // the selection, the contact and the lock.
        const auto meet = [&](float bearing) {
            const MechState& own = you.Mech.Controller.State();
            MechState state = enemy.Controller.State();
            const GroundVector way = ForwardOf(own.TorsoHeading + bearing);
            state.Position = {own.Position.x + 400.4f * way.X, own.Position.y, own.Position.z + 400.4f * way.Z};
            state.TorsoHeading = own.TorsoHeading + bearing + 180; // he always faces the player
            enemy.Controller = state;
            state.SectionBoxes(enemy.Boxes);
            you.Targeting.Selection.Select(enemy.Id);
            you.Targeting.Contacts = {{.Id = enemy.Id, .Label = "ENEMY", .Position = state.Position, .InSight = true}};
            you.Targeting.Lock.Locked = you.Targeting.Contacts.front();
            you.Targeting.Lock.TargetId = enemy.Id;
            you.Targeting.Lock.InSight = true;
        };
        const std::string name = fmt::format("{}-{}", profile, cockpit ? "cockpit" : "chase");
        ExpectOnItsSide(
            stage, [&](float side) { meet(15 * side); }, target, name + "-target");
        ExpectOnItsSide(
            stage, [&](float side) { meet(100 * side); }, target, name + "-arrow");
        const auto takeHit = [&](float side) {
            // Clears the earlier hit first. Otherwise the left one would still be shown in the
            // right picture and blur the comparison.
            you.Hits.Incoming.clear();
            you.Hits.Add(MechFacing::Rear, you.Mech.Controller.State().TorsoHeading + 90 * side);
        };
        ExpectOnItsSide(stage, takeHit, hit, name + "-hit");
        const auto turnLegs = [&](float side) {
            MechState state = you.Mech.Controller.State();
            state.LegHeading = state.TorsoHeading + 40 * side;
            you.Mech.Controller = state;
        };
        ExpectOnItsSide(stage, turnLegs, legs, name + "-legs");
        const auto aim = [&](float side) {
            const MechState& own = you.Mech.Controller.State();
            const GroundVector way = ForwardOf(own.TorsoHeading + 10 * side);
            you.AimPoint = {own.Position.x + 150 * way.X, own.Position.y + 8, own.Position.z + 150 * way.Z};
        };
        ExpectOnItsSide(stage, aim, 1, name + "-aim");
        if (!cockpit) continue; // elsewhere a dial or a panel tells of these, too
        const auto lead = [&](float side) {
            aim(side);
            // Lets aim work out the point, then hands it over as the lead point and leaves the aim
            // point empty, so that only the lead mark moves from side to side.
            you.Targeting.Lock.LeadPoint = std::exchange(you.AimPoint, {});
            you.Targeting.Lock.LeadValid = true;
        };
        ExpectOnItsSide(stage, lead, 1, name + "-lead");
        const auto twist = [&](float side) {
            // Aims straight ahead, so that the difference comes from the twist alone. To turn the
            // torso right, the legs are set 90 to the left of it: a torso at 130 stands over legs
            // at 40.
            aim(0);
            MechState state = you.Mech.Controller.State();
            state.LegHeading = state.TorsoHeading - 90 * side;
            state.TwistLimitTimer = 1;
            you.Mech.Controller = state;
        };
        ExpectOnItsSide(stage, twist, 1, name + "-twist");
        // Moves the first weapon from one arm to the other. The twist set before is still there,
        // but alike in both pictures, and so drops out.
        const auto carryGun = [&](float side) {
            you.Mech.Weapons.Mounts[0].Slot = side > 0 ? MechSection::RightArm : MechSection::LeftArm;
        };
        ExpectOnItsSide(stage, carryGun, 1, name + "-gun");
    }
}

// Measures the height of two things on the main screen, the status line and the hit arcs, and
// demands the order from top to bottom: rear picture, arcs, status line.
TEST(Instruments, ArcsOfHitsLieBetweenTheRearPictureAndTheNews) {
    for (const auto& [width, height] : {std::pair{960, 540}, {1920, 1080}}) {
        GameOptions options = Fight("Classic", "Medium");
        options.Enemy = options.Shoot = options.HitMe = false;
        options.CockpitView = true;
        HudStage stage(options, width, height);
        stage.Play(1);
        /// From where to where the main screen shows what only came with this.
        const auto measure = [&](const std::function<void()>& happen) {
            // Taken before the change, from the picture already drawn. What the next picture has
            // beyond it was brought by the change, and only what lies on the main screen is kept.
            const std::vector<Corner> before = ListCorners(stage);
            happen();
            stage.Draw();
            std::vector<Corner> added;
            std::ranges::set_difference(ListCorners(stage), before, std::back_inserter(added));
            const Rect screen = stage.Seat.Displays.MainScreenRect();
            std::erase_if(added, [&](const Corner& c) { return !screen.Contains(std::get<0>(c), std::get<1>(c)); });
            EXPECT_FALSE(added.empty());
            const auto [top, bottom] =
                std::ranges::minmax(added, {}, [](const Corner& corner) { return std::get<1>(corner); });
            return std::pair{std::get<1>(top), std::get<1>(bottom)};
        };
        // Takes the upper edge of the status line. It stays on the screen while the arcs are
        // measured, but is already in the earlier picture then and isn't counted with them.
        const float news = measure([&] { stage.Seat.Hear({.Status = "HIT", .StatusSeconds = 9}); }).first;
        const auto arcs = measure([&] {
            Player& you = stage.Game.Round.You;
            // One hit from ahead and one from behind, relative to the torso, to get arcs above and
            // below the sight.
            for (const float bearing : {0.0f, 180.0f})
                you.Hits.Add(MechFacing::Rear, you.Mech.Controller.State().TorsoHeading + bearing);
        });
        EXPECT_GT(arcs.first, stage.FindRearPicture().Bottom()) << height;
        EXPECT_LT(arcs.second, news) << height;
    }
}

TEST(Instruments, WritingAtTheSightKeepsItsSizeWhenThePilotZoomsIn) {
    GameOptions options = Fight("Classic", "Medium");
    options.Enemy = options.Shoot = options.HitMe = false;
    options.CockpitView = true;
    HudStage stage(options, 1280, 720);
    // Returns the width of the "TWIST LIMIT" text at a zoom level, or 0 if it isn't shown. The
    // limit is set after playing and just before the draw, so no played time lies between it and
    // the picture.
    const auto measure = [&](int zoom) {
        stage.Seat.View.Chase.ZoomLevel = zoom;
        stage.Play(1);
        MechState state = stage.Game.Round.You.Mech.Controller.State();
        state.TwistLimitTimer = 1;
        stage.Game.Round.You.Mech.Controller = state;
        stage.Draw();
        const auto place = stage.Find("TWIST LIMIT");
        const auto text = std::ranges::find_if(
            stage.Texts, [&](const Rect& each) { return place && each.Contains(place->x, place->y); });
        return text == stage.Texts.end() ? 0 : text->Width;
    };
    const float width = measure(0);
    ASSERT_GT(width, 0);
    // The sizes may differ by 15 percent: for a text 100 wide, anything from 85 to 115 will do.
    EXPECT_NEAR(measure(2), width, 0.15f * width);
    // Called only to bring the view to zoom level 1; the width doesn't matter here.
    measure(1);
    EXPECT_EQ(stage.FindRearPicture().Width, 0) << "the window would cut it";
}

// Changes one value at a time and compares the picture with the one before. Something must change
// in the place that belongs to the value, and nothing anywhere else.
TEST(Instruments, EachReadingShowsInItsPlace) {
    GameOptions options = Fight("Classic", "Cyclops");
    options.Enemy = options.Shoot = options.HitMe = false;
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    Player& you = stage.Game.Round.You;
    PlayerMech& mech = you.Mech;
    const HudLayout layout = ComputeHudLayout(1280, 720, GetHudStyle().Scale * stage.Ui.GetContext().Scale);
    // Cuts a strip out of a panel, given as parts of its height. For a panel at Y = 100 that is
    // 200 high, 0.5 to 1 gives a strip from 200 to 300.
    const auto rows = [](const Rect& panel, float from, float to) {
        return Rect{panel.X, panel.Y + from * panel.Height, panel.Width, (to - from) * panel.Height};
    };
    /// A mech's head in one of the panel's three pictures of it.
    const auto side = [](const Rect& panel, int facing) {
        const float width = panel.Width / 3;
        return Rect{panel.X + static_cast<float>(facing) * width, panel.Y + 0.2f * panel.Height, width,
                    0.2f * panel.Height};
    };
    TargetDummy& dummy = stage.Game.Round.Range.Dummies.Dummies.front();
    you.Targeting.Selection.Select(kFirstDummyId);
    // Together with the selection this keeps a dummy as the target from the start, so the later
    // change to its armour has a panel to show up in.
    you.Targeting.Selection.HeldSeconds = 9;
    const Rect sight{560, 270, 160, 160};
    struct Reading {
        const char* Name;
        std::function<void()> Change;
        Rect Place;
        // A second place that must change as well. The overheat warning needs it, as it alters the
        // coolant panel and also writes near the top of the window.
        std::optional<Rect> Also{}; ///< Nothing else changes.
    };
    // The changes add up and are never taken back, so the order counts: the heat goes from 40 to
    // 95, and "silence" checks that the status line sent just before it disappears again.
    const Reading readings[] = {
        {"power",
         [&] {
             mech.Power.SetNow({2, 3, 1});
         },
         rows(layout.Power, 0.5f, 1)},
        {"heat", [&] { mech.Heat.Heat = 40; }, rows(layout.Coolant, 0, 0.7f)},
        {"warning", [&] { mech.Heat.Heat = 95; }, rows(layout.Coolant, 0, 0.7f), Rect{400, 60, 480, 200}},
        {"coolant", [&] { --mech.Heat.CoolantCharges; }, rows(layout.Coolant, 0.7f, 0.9f)},
        {"armour", [&] { mech.Health.Armour[MechSection::Head][MechFacing::Front] = 0; }, side(layout.Status, 0)},
        {"rear armour", [&] { mech.Health.Armour[MechSection::Head][MechFacing::Rear] = 0; }, side(layout.Status, 2)},
        {"target", [&] { dummy.Health.Armour[MechSection::Head][MechFacing::Side] = 0; }, side(layout.Target, 1)},
        {"spread", [&] { mech.Weapons.Steadiness.Motion = 9; }, sight},
        {"structure", [&] { mech.Health.Structure[MechSection::Legs] /= 2; }, rows(layout.Status, 0.4f, 0.7f)},
        {"rounds", [&] { --mech.Weapons.Mounts[0].Loaded; }, rows(layout.Weapons, 0.1f, 0.4f)},
        {"throttle",
         [&] {
             MechState state = mech.Controller.State();
             state.Throttle = 1;
             mech.Controller = state;
         },
         layout.Throttle},
        {"hit", [&] { you.Hits.Mark(0, 0); }, sight},
        {"damage", [&] { you.Hits.Mark(0, 0, 12); }, sight},
        {"status", [&] { stage.Seat.Hear({.Status = "Repaired", .StatusSeconds = 0.1f}); }, {320, 60, 640, 140}},
        {"silence",
         [&] {
             for (int i = 0; i < 9; ++i) stage.Draw();
         },
         {320, 60, 640, 140}},
        {"banner", [&] { stage.Seat.Overlay.ShowUnlockBanner(); }, {320, 480, 640, 200}},
    };
    const auto draw = [&] {
        for (int i = 0; i < 2; ++i) stage.Draw();
        return ListCorners(stage);
    };
    std::vector<Corner> before = draw();
    for (const Reading& reading : readings) {
        reading.Change();
        std::vector<Corner> after = draw(), changed;
        // Taken in both directions, so that a corner which vanished counts as much as a new one.
        // An emptied bar or a text that went away would otherwise be missed.
        std::ranges::set_symmetric_difference(before, after, std::back_inserter(changed));
        const auto isIn = [&](const Rect& place) {
            return std::ranges::any_of(changed, [&](const Corner& corner) {
                return place.Contains(std::get<0>(corner), std::get<1>(corner));
            });
        };
        EXPECT_TRUE(isIn(reading.Place) && (!reading.Also || isIn(*reading.Also))) << reading.Name;
        for (const auto& [x, y, color, letter] : changed)
            if (!reading.Place.Contains(x, y) && !(reading.Also && reading.Also->Contains(x, y))) {
                // One report for each reading is enough; a misplaced text alone would bring a
                // whole row of corners.
                ADD_FAILURE() << reading.Name << " at " << x << ", " << y;
                break;
            }
        // The new picture is the base for the next reading, so each comparison sees a single
        // change.
        before = std::move(after);
    }

    // At half opacity nothing on the status panel may have an alpha above 128, as 255 x 0.5 is
    // 127.5. The alpha is the top byte of the colour.
    GetHudStyle().Opacity = 0.5f;
    stage.Draw();
    for (const auto& [x, y, color, letter] : ListCorners(stage))
        ASSERT_TRUE(color >> 24 <= 128 || !layout.Status.Contains(x, y)) << "the world shows through";
    // The style is shared by all stages, so it is put back to its defaults here; tests that run
    // later would otherwise draw with half the opacity.
    GetHudStyle() = {};
}

// Goes through what the cockpit's screens say while driving, looking around, being held, holding,
// starting up, with the hatch open and as a wreck. The states are set one after another on the
// same stage, and most are undone before the next.
TEST(Instruments, TellOfTheDriveInTheCockpitUntilThePilotLooksOut) {
    GameOptions options = Fight("KF-Modern", "Cyclops");
    options.CockpitView = options.FlatScreens = true;
    options.Shoot = options.HitMe = false;
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    Player& you = stage.Game.Round.You;
    you.Mech.Heat.Heat = 40;
    you.Targeting.Lock.Locked = LockContact{.Id = stage.Game.Round.Enemies.Lead().Id};
    you.Targeting.Lock.TargetId = stage.Game.Round.Enemies.Lead().Id;
    stage.Draw();
    ExpectReading(stage, "drive", {"0 km/h", "HEAT 40", "ENEMY MECH", "m FRONT"}, {"NO TARGET"});
    stage.Preset = Engine::GraphicsPreset::High;
    ChaseCamera& view = stage.Seat.View.Chase;
    view.Look.Held = true;
    view.AddLook(-30, 20);
    stage.Play(0.5f);
    ExpectReading(stage, "legends", {"ORDERS", "CROUCH"}, {"HELD", "HOLDING", "AIMING CAMERA"});
    // Ends the look around and returns to the former preset, so that the checks below see the
    // ordinary view again.
    view.Look = {};
    stage.Preset = Engine::GraphicsPreset::Medium;
    stage.Play(0.1f);

    EnemyMech& enemy = stage.Game.Round.Enemies.Lead();
    MechState held = you.Mech.Controller.State();
    // The player is marked as held and the enemy's claw as holding him, so both sides of the grip
    // agree. With camera 0 selected and the long message shown too, the notices have to get by in
    // a crowded picture.
    held.Held = true;
    you.Mech.Controller = held;
    enemy.Claw.HeldId = kPlayerId;
    view.SelectedCamera = 0;
    stage.Seat.Hear({.Status = kLongLine, .StatusSeconds = 9});
    stage.Draw();
    ExpectReading(stage, "held", {"HELD IN A CLAW", "NOT THE AIMING CAMERA"}, {});
    // Only the player's mark is taken back; the enemy's claw still names him. "HELD IN" must
    // vanish all the same once the player holds the enemy.
    held.Held = false;
    you.Mech.Controller = held;
    you.Claw.Grab.HasClaw = true;
    you.Claw.Grab.HeldId = enemy.Id;
    stage.Draw();
    ExpectReading(stage, "holding", {"HOLDING THE ENEMY MECH"}, {"HELD IN"});
    EXPECT_EQ(FindClashes(stage), "");
    // Lets go of the enemy, so that no claw notice is mixed into the startup.
    you.Claw.Grab.HeldId = -1;

    you.Mech.Heat.Startup.GoDark(true);
    you.Mech.Heat.Startup.BeginStartup(false);
    stage.Draw();
    ExpectReading(stage, "screens start", {"REACTOR IGNITION"}, {"ARMOR / STRUCTURE"});
    you.Mech.Heat.Startup.GoRunning();
    you.Mech.Controller.SetHatch(1);
    stage.Draw();
    // With the hatch open the status screen inside goes on, but the enemy's name must be gone
    // although the lock was not cleared.
    ExpectReading(stage, "hatch", {"ARMOR / STRUCTURE"}, {"ENEMY MECH"});
    you.Mech.Health.Structure[MechSection::CenterTorso] = 0;
    stage.Play(4);
    ExpectReading(stage, "wreck", {"DESTROYED", "ARMOR / STRUCTURE"}, {"REACTOR"});
}

// Looks up by name each colour listed here. A name removed from the theme or spelt differently
// there is reported by itself.
TEST(Instruments, HaveTheirColoursInTheTheme) {
    Engine::UI::PicturePainter painter;
    Engine::UI::System ui(painter);
    for (const char* name : {"enemy", "friendly", "good", "warn", "danger", "accent", "text", "textDim", "textMuted",
                             "track", "dim", "hudPanel", "panel"})
        EXPECT_TRUE(ui.GetTheme().Color(name)) << name;
}

} // namespace
