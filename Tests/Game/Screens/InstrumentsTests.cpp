#include "HudStage.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using Engine::UI::Rect;

constexpr std::pair<int, int> kSizes[] = {{640, 360},   {960, 540},   {1280, 720},
                                          {1920, 1080}, {2560, 1080}, {3840, 2160}};

struct Scene {
    const char* Name;
    GameOptions Options;
};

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
    if (const char* folder = std::getenv("HUD_PICTURES"))
        stage.SavePng(std::filesystem::path(folder) / (name + ".png"));
}

/// The texts that cover each other, in pairs.
std::string FindClashes(const HudStage& stage) {
    const auto overlaps = [](const Rect& a, const Rect& b) {
        constexpr float kTouch = 1.5f; // pixels
        return a.X + kTouch < b.Right() && b.X + kTouch < a.Right() && a.Y + kTouch < b.Bottom() &&
               b.Y + kTouch < a.Bottom();
    };
    std::string clashes;
    for (std::size_t i = 0; i < stage.Texts.size(); ++i)
        for (std::size_t k = i + 1; k < stage.Texts.size(); ++k)
            if (const Rect& a = stage.Texts[i], &b = stage.Texts[k]; overlaps(a, b))
                clashes += fmt::format("({:.0f}, {:.0f}, {:.0f} x {:.0f}) and ({:.0f}, {:.0f}, {:.0f} x {:.0f})\n", a.X,
                                       a.Y, a.Width, a.Height, b.X, b.Y, b.Width, b.Height);
    return clashes;
}

void ExpectReadable(HudStage& stage, const std::string& name) {
    Keep(stage, name);
    EXPECT_GT(stage.Texts.size(), 30u) << name;
    EXPECT_EQ(FindClashes(stage), "") << name;
}

TEST(Instruments, NoTextCoversAnotherAtAnySize) {
    Scene scenes[] = {{"kyrell", Fight("KF-Modern", "Cyclops")},
                      {"classic", Fight("Classic", "Medium")},
                      {"course", Fight("Classic", "Heavy")},
                      {"start", Fight("KF-Modern", "Paragon")},
                      {"rear", Fight("KF-Modern", "Warden")}};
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
            HudStage stage(scene.Options, width, height);
            stage.Play(5);
            ExpectReadable(stage, name);
            stage.Seat.View.Camera.Yaw += 2.5f; // the target is behind
            stage.Draw();
            ExpectReadable(stage, name + "-behind");
            stage.Game.Hold("HudPanel"); // all keys
            stage.Play(ScriptedGame::kStep);
            stage.Game.Round.Wingmen.Radial.Open = true;
            for (int i = 0; i < 3; ++i) stage.Draw();
            ExpectReadable(stage, name + "-keys");
        }
}

TEST(Instruments, NoTextCoversAnotherOnTheCockpitsScreens) {
    GameOptions options = Fight("KF-Modern", "Cyclops");
    options.CockpitView = options.FlatScreens = true; // upright texts
    options.Wingmen = 3;
    const MissionStartPage page{
        .Active = true,
        .Title = "BRIEFING",
        .Subtitle = "ProvingGround",
        .Lines = {"BRIEFING  Two walkers hold the ford.\nBoth are told.\n\nGo.", "- Destroy both"},
        .Conditions = {"HALVORNE  10%"},
        .Squad = {"No wingmen"}};
    for (const auto& [width, height] : {std::pair{1280, 720}, {1920, 1080}, {3840, 2160}}) {
        HudStage stage(options, width, height);
        stage.Play(5);
        ExpectReadable(stage, fmt::format("screens-{}x{}", width, height));
        stage.Page = &page;
        stage.Draw();
        ExpectReadable(stage, fmt::format("page-{}x{}", width, height));
    }
}

TEST(Instruments, HalvorneMovesOnlyWhatNobodySees) {
    for (const bool cockpit : {false, true}) {
        GameOptions options = Fight("KF-Modern", "Cyclops");
        options.CockpitView = options.FlatScreens = cockpit;
        HudStage stage(options, 1280, 720);
        stage.Play(0.5f);
        PlayerTargeting& targeting = stage.Game.Round.You.Targeting;
        targeting.Lock.Reset();
        targeting.Sensors.HalvorneDensity = 1;
        const DirectX::XMFLOAT3 own = stage.Game.Round.You.Mech.Controller.State().Position;
        targeting.Contacts = {
            {.Id = 200, .Label = "WALKER", .Position = {own.x + 15, 5, own.z + 100}, .OnSensor = true, .Sensor = 1}};
        const auto listPlaces = [&] {
            for (int frame = 0; frame < 4; ++frame) stage.Draw();
            std::vector<std::pair<float, float>> places;
            for (const Rect& text : stage.Texts) places.emplace_back(text.X, text.Y);
            return places;
        };
        EXPECT_NE(listPlaces(), listPlaces()) << cockpit;
        targeting.Contacts.front().InSight = true;
        listPlaces();
        EXPECT_EQ(listPlaces(), listPlaces()) << cockpit;
    }
}

/// What the player reads, and what he must not.
void ExpectReading(HudStage& stage, const std::string& name, std::initializer_list<std::string_view> said,
                   std::initializer_list<std::string_view> unsaid) {
    Keep(stage, name);
    for (const std::string_view text : said) EXPECT_TRUE(stage.Says(text)) << name << " doesn't say " << text;
    for (const std::string_view text : unsaid) EXPECT_FALSE(stage.Says(text)) << name << " says " << text;
}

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

    for (const auto& unit : round.Units.Manager.Units) {
        round.You.Targeting.Selection.Select(unit->Id);
        stage.Draw();
        const std::string name = round.Units.UnitLabel(unit->Id);
        ExpectReading(stage, name, {name, "to you"}, {"NO TARGET"});
    }

    MechHealth& health = round.You.Mech.Health;
    health.Structure[MechSection::CenterTorso] = 0;
    stage.Play(0.1f);
    ExpectReading(stage, "wreck", {"DESTROYED", "start again"}, {"ready", "Cannon"});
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
    EXPECT_EQ(stage.LongestBar(), 0);

    stage.Game.Hold("Vernier");
    stage.Play(1.5f);
    ExpectReading(stage, "burn", {"heat/s"}, {"Boost ready"});
    EXPECT_GT(stage.LongestBar(), 30);
    stage.Game.Hold("Vernier", false);

    stage.Seat.Cameras.ToggleHatch();
    stage.Play(5);
    meet();
    ExpectReading(stage, "hatch", {}, {"WALKER"});
}

/// Where something is drawn, in which colour, and which letter it is.
using Corner = std::tuple<float, float, std::uint32_t, float>;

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
    for (const float side : {-1.0f, 1.0f}) {
        put(side);
        for (int i = 0; i < 3; ++i) stage.Draw();
        frames[side > 0] = ListCorners(stage);
        Keep(stage, name + (side > 0 ? "-right" : "-left"));
    }

    std::vector<Rect> panels;
    const CockpitDisplays& displays = stage.Seat.Displays;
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
    panels.push_back({0, 0, 1280, 720});
    std::size_t shown = 0;
    for (const Rect& panel : panels) {
        /// How far to the right the outermost corner stands that only one of the frames has.
        const auto pointsTo = [&](const std::vector<Corner>& here, const std::vector<Corner>& there) {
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
        if (left == 0 && right == 0) continue;
        ++shown;
        EXPECT_LT(left, -5) << name << " at " << panel.X << ", " << panel.Y;
        EXPECT_GT(right, 5) << name << " at " << panel.X << ", " << panel.Y;
    }
    EXPECT_EQ(shown, shownOn) << name;
}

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
        turned.TorsoHeading = turned.SightHeading = turned.LegHeading = 130;
        you.Mech.Controller = turned;
        stage.Play(0.5f);
        EnemyMech& enemy = stage.Game.Round.Enemies.Lead();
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
            you.Targeting.Lock.LeadPoint = std::exchange(you.AimPoint, {});
            you.Targeting.Lock.LeadValid = true;
        };
        ExpectOnItsSide(stage, lead, 1, name + "-lead");
        const auto twist = [&](float side) {
            aim(0);
            MechState state = you.Mech.Controller.State();
            state.LegHeading = state.TorsoHeading - 90 * side;
            state.TwistLimitTimer = 1;
            you.Mech.Controller = state;
        };
        ExpectOnItsSide(stage, twist, 1, name + "-twist");
        const auto carryGun = [&](float side) {
            you.Mech.Weapons.Mounts[0].Slot = side > 0 ? MechSection::RightArm : MechSection::LeftArm;
        };
        ExpectOnItsSide(stage, carryGun, 1, name + "-gun");
    }
}

TEST(Instruments, EachReadingShowsInItsPlace) {
    GameOptions options = Fight("Classic", "Cyclops");
    options.Enemy = options.Shoot = options.HitMe = false;
    HudStage stage(options, 1280, 720);
    stage.Play(0.5f);
    Player& you = stage.Game.Round.You;
    PlayerMech& mech = you.Mech;
    const HudLayout layout = ComputeHudLayout(1280, 720, GetHudStyle().Scale * stage.Ui.GetContext().Scale);
    const auto rows = [](const Rect& panel, float from, float to) {
        return Rect{panel.X, panel.Y + from * panel.Height, panel.Width, (to - from) * panel.Height};
    };
    const Rect sight{560, 270, 160, 160};
    struct Reading {
        const char* Name;
        std::function<void()> Change;
        Rect Place;
        std::optional<Rect> Also{}; ///< Nothing else changes.
    };
    const Reading readings[] = {
        {"power",
         [&] {
             mech.Power.SetNow({2, 3, 1});
         },
         rows(layout.Power, 0.5f, 1)},
        {"heat", [&] { mech.Heat.Heat = 40; }, rows(layout.Coolant, 0, 0.7f)},
        {"warning", [&] { mech.Heat.Heat = 95; }, rows(layout.Coolant, 0, 0.7f), Rect{400, 60, 480, 200}},
        {"coolant", [&] { mech.Heat.CoolantCharges = 0; }, rows(layout.Coolant, 0.7f, 0.9f)},
        {"armour", [&] { mech.Health.Armour[MechSection::Head][0] = 0; }, rows(layout.Status, 0.2f, 0.4f)},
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
    };
    const auto draw = [&] {
        for (int i = 0; i < 2; ++i) stage.Draw();
        return ListCorners(stage);
    };
    std::vector<Corner> before = draw();
    for (const Reading& reading : readings) {
        reading.Change();
        std::vector<Corner> after = draw(), changed;
        std::ranges::set_symmetric_difference(before, after, std::back_inserter(changed));
        const auto isIn = [&](const Rect& place) {
            return std::ranges::any_of(changed, [&](const Corner& corner) {
                return place.Contains(std::get<0>(corner), std::get<1>(corner));
            });
        };
        EXPECT_TRUE(isIn(reading.Place) && (!reading.Also || isIn(*reading.Also))) << reading.Name;
        for (const auto& [x, y, color, letter] : changed)
            if (!reading.Place.Contains(x, y) && !(reading.Also && reading.Also->Contains(x, y))) {
                ADD_FAILURE() << reading.Name << " at " << x << ", " << y;
                break;
            }
        before = std::move(after);
    }
}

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
    ExpectReading(stage, "drive", {"0 km/h", "HEAT 40", "ENEMY MECH"}, {"NO TARGET"});
    you.Mech.Controller.SetHatch(1);
    stage.Draw();
    ExpectReading(stage, "hatch", {}, {"ENEMY MECH"});
}

TEST(Instruments, HaveTheirColoursInTheTheme) {
    Engine::UI::PicturePainter painter;
    Engine::UI::System ui(painter);
    for (const char* name : {"enemy", "friendly", "good", "warn", "danger", "accent", "text", "textDim", "textMuted",
                             "track", "dim", "hudPanel", "panel"})
        EXPECT_TRUE(ui.GetTheme().Color(name)) << name;
}

} // namespace
