/*
 * Turns the command line into GameOptions and describes the options for the help. Reader looks up
 * its options by name, group by group, and writes what it finds into one GameOptions; what isn't
 * given keeps its default. Numbers outside a range are moved to its nearest end, while most
 * unknown names bring a warning. The table of options does not drive the reading: it supplies
 * help, names and the mark by which ReadBoot decides to skip titles and menus.
 */
#include "App/GameCommandLine.h"

#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Hud/HudPalette.h"
#include "Mech/GameLog.h"
#include "Menus/BootSequence.h"
#include "Menus/GameSettingsFile.h"
#include "Menus/MenuNames.h"
#include "Missions/MissionStartMode.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace {

/// An option of the game. With one that only makes sense in play the run skips titles and menus.
struct GameOption : Engine::OptionHelp {
    // False unless the table says otherwise; ReadBoot is where it takes effect.
    bool PlaysAtOnce = false;
};

// A new option needs an entry here and a line in one of Reader's functions. With the entry alone
// it is described but not read; with the line alone it is read but missing from help and names.
// The help lists the options in this order.
constexpr GameOption kOptions[] = {
    {{"--after", "=SECONDS", "when --capture takes its picture"}},
    {{"--frames", "=COUNT", "ends after so many frames"}},
    {{"--mech", "=CLASS", "the player's machine"}, true},
    {{"--handling-report", "", "the game checks itself and ends; --log-level=info tells each result"}},
    {{"--cockpit", "", "starts in the cockpit"}, true},
    {{"--tuning", "", "the mouse stays free"}, true},
    {{"--planner", "", "starts on the map"}, true},
    {{"--sections", "", "starts on the map"}, true},
    {{"--shoot", "[=124]", "the guns fire by themselves; which triggers"}, true},
    {{"--aim", "=DEGREES", "scripted runs turn the torso so far"}, true},
    {{"--pitch", "=DEGREES", "and lower it so far"}, true},
    {{"--map", "=NAME", "where to play"}, true},
    {{"--power", "=A/B/C", "six pips for weapons, legs and systems"}, true},
    {{"--power-menu", "", "opens the power menu"}, true},
    {{"--heat", "=PERCENT", "starts with a warm reactor"}, true},
    {{"--lock", "", "locks on by itself"}, true},
    {{"--hit-me", "", "with --capture: the player's machine is hit again and again"}, true},
    {{"--enemy", "", "with an enemy"}, true},
    {{"--difficulty", "=LEVEL", "easy, normal or hard"}, true},
    {{"--ai-debug", "", "starts on the map"}, true},
    {{"--melee", "", "with a blade, before a dummy"}, true},
    {{"--controller", "=NAME", "tarvek, or engine for its plain walker"}, true},
    {{"--enemy-mech", "=CLASS", "what the enemy drives"}, true},
    {{"--dummy-mech", "=CLASS", "what the dummies are"}, true},
    {{"--enemies", "=COUNT", "how many there are, 1 to 8"}, true},
    {{"--grab", "", "takes the nearest dummy with the claw"}, true},
    {{"--options", "[=TAB]", "opens the options"}, true},
    {{"--pause-menu", "", "opens the pause menu"}, true},
    {{"--wingmen", "=COUNT", "how many walk with the player, 0 to 4"}, true},
    {{"--halvorne", "=PERCENT", "how thick the air is that blinds sensors"}, true},
    {{"--briefing", "", "begins with the briefing"}, true},
    {{"--play", "", "skips titles and menus"}, true},
    {{"--boot", "", "shows the titles in an unattended run too"}},
    {{"--boot-stage", "=NAME", "studio, engine, notice, title, attract or menu: where to begin"}},
    {{"--skip-intros", "", "begins with the title"}},
    {{"--attract-idle", "=SECONDS", "how long the title waits for the demo"}},
    {{"--attract-seconds", "=SECONDS", "how long the demo plays"}},
    {{"--pad-prompt", "", "shows the hints for gamepads"}},
    {{"--pad-style", "=NAME", "xbox, playstation, generic or none"}},
    {{"--capture-video", "[=FILE]", "films title and demo"}},
    {{"--video-size", "=WxH", "size of films"}},
    {{"--video-bitrate", "=KBPS", "how much a second of film may take"}},
    {{"--record-controls-golden", "", "the check writes down how controls drive"}},
    {{"--classic-hidden", "", "the Classic controls are locked"}},
    {{"--showcase", "[=LIST]", "films a drive with each way to control a machine"}, true},
    {{"--clip-seconds", "=SECONDS", "length of each film"}, true},
    {{"--profile", "=NAME", "the controls, such as Classic or KF-Modern"}, true},
    {{"--time", "=HOUR", "time of day"}, true},
    {{"--no-gamepad", "", "as if there were no gamepad"}},
    {{"--no-gameinput", "", "as if its library were missing"}},
    {{"--hud-palette", "=NAME", "standard, red-green or blue-yellow"}},
    {{"--menu", "=NAME", "opens main, campaign, contracts, hangar or hangar:TAB"}},
    {{"--unlock-all", "", "every mission of the campaign may be played"}},
    {{"--campaign-done", "=COUNT", "as if so many missions were won"}},
    {{"--mission", "=NAME", "plays this mission of the campaign"}, true},
    {{"--units-debug", "", "tells the log what units are up to; needs --log-level=info"}, true},
    {{"--course", "=NAME", "drives this course"}, true},
    {{"--debrief", "", "goes to the report of a mission"}, true},
    {{"--station", "=NUMBER", "starts at this station of the course"}, true},
    {{"--course-pilot", "[=MODE]", "the course drives itself: walk or kill"}, true},
    {{"--hatch-open", "", "the hatch stays open"}, true},
    {{"--unit-editor", "=CLASS", "as --mech"}, true},
    {{"--look", "=YAW,PITCH", "the pilot's head is turned so far"}, true},
    {{"--player-faction", "=NAME", "the player's side"}, true},
    {{"--enemy-faction", "=NAME", "the enemy's side"}, true},
    {{"--third-faction", "=NAME", "a third side"}, true},
    {{"--third-relation", "=NAME", "neutral, hostile or allied: how it meets the player"}, true},
    {{"--provoke", "", "the player's shots provoke it"}, true},
    {{"--faction-lineup", "[=METRES]", "everybody's machines in a row"}, true},
    {{"--game-clip", "", "films play as the other options set it up"}, true},
    {{"--boost", "", "the machine boosts by itself"}, true},
    {{"--jump", "", "it jumps"}, true},
    {{"--walk", "", "it walks"}, true},
    {{"--bash", "", "it runs into a dummy with its shield"}, true},
    {{"--weather", "=NAME", "clear, mist, rain, snow or fog"}, true},
    {{"--temperature", "=DEGREES", "of the air"}, true},
    {{"--lens-effects", "=LEVEL", "full, reduced or off: dirt and water on cameras"}, true},
    {{"--mud-splash", "[=METRES]", "a round bursts so far ahead"}, true},
    {{"--camera-damage", "=MODE", "degraded, lost or hits"}, true},
    {{"--startup", "[=MODE]", "full, short or off: how reactors start"}, true},
    {{"--cockpit-action", "=LIST", "what the pilot's hands do, such as hatch,wipe,reload"}, true},
    {{"--hangar-view", "=YAW,PITCH,ZOOM", "the hangar's camera"}},
    {{"--hangar-facing", "=SIDE", "front, back, left, right or degrees"}},
    {{"--hangar-motion", "=NAME@SECONDS", "what the machine there does"}},
    {{"--hangar-hide-panel", "", "without the panel at the side"}},
    {{"--hangar-tour", "", "the hangar shows itself"}},
    {{"--flat-screens", "", "the cockpit's screens lie flat on the picture"}, true},
    {{"--coverage", "", "starts on the map"}, true},
    {{"--orbit", "=YAW,PITCH", "where the chase camera stands"}, true},
    {{"--view-camera", "=NAME", "looks through this camera of the cockpit"}, true},
    {{"--side-screens", "=data", "instruments instead of cameras at the sides"}},
    {{"--tank-ahead", "[=METRES]", "a tank where the cameras can't see it"}},
    {{"--write-cyclops-model", "=FILE", "writes the Cyclops as a model file"}},
};

/// Text that is no number reads as 0.
float ReadNumber(const std::string& text) {
    // The number at the front of the text counts, so "12m" reads as 12.
    const double value = std::strtod(text.c_str(), nullptr);
    // strtod also accepts "nan" and "inf". They become 0 here, because the clamp in Number could
    // not bring a value that is not a number into its range.
    return std::isfinite(value) ? static_cast<float>(value) : 0;
}

int ReadInteger(const std::string& text) {
    // Read as a 64-bit number and clamped before the cast, so 3000000000 becomes 2147483647
    // instead of wrapping to something negative. Text without a leading number gives 0.
    return static_cast<int>(std::clamp(std::strtoll(text.c_str(), nullptr, 10), -2147483647ll, 2147483647ll));
}

// Empty pieces are left out. "hatch,,wipe" gives "hatch", then nothing for the gap between the
// commas, then "wipe".
std::vector<std::string> SplitAtCommas(std::string_view text) {
    std::vector<std::string> pieces;
    while (!text.empty()) {
        // Without a further comma find returns npos, which is cut to the length so that the rest
        // becomes the last piece.
        const std::size_t comma = std::min(text.find(','), text.size());
        if (comma > 0) pieces.emplace_back(text.substr(0, comma));
        // Removes the piece with its comma. The last piece has none, and the minimum keeps the cut
        // within the text.
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    return pieces;
}

// Reads the arguments once. It keeps a view of them, so they have to outlive it. The helpers leave
// their target alone when the option has no value, and most of them return whether one was given,
// so that callers can handle the bare form of an option or note that it was set.
class Reader {
public:
    explicit Reader(std::span<const std::string> arguments) : m_Arguments(arguments) {}

    GameOptions Read();

private:
    bool Has(std::string_view name) const { return Engine::HasOption(m_Arguments, name); }
    // The equals sign is part of what is searched for, so a bare option has no value here. Callers
    // use this to tell "--options" from "--options=audio".
    std::optional<std::string> Value(std::string_view name) const {
        return Engine::FindOption(m_Arguments, fmt::format("{}=", name));
    }

    bool Text(std::string_view name, std::string& target) const {
        const std::optional<std::string> value = Value(name);
        if (value) target = *value;
        return value.has_value();
    }
    void Path(std::string_view name, std::filesystem::path& target) const {
        // Converted explicitly from UTF-8, since on Windows a path built from a plain string would
        // be read in the system's code page.
        if (const std::optional<std::string> value = Value(name)) target = Engine::FromUtf8(*value);
    }
    // The target may be a plain number or an optional one. A value out of range is clamped without
    // a warning: "--heat=150" gives 100.
    template <typename Target>
    bool Number(std::string_view name, Target& target, float min = -1e30f, float max = 1e30f) const {
        const std::optional<std::string> value = Value(name);
        if (value) target = std::clamp(ReadNumber(*value), min, max);
        return value.has_value();
    }
    // As Number, for whole numbers. With an optional target, as for the wingmen, 0 stays distinct
    // from an option that wasn't given.
    template <typename Target>
    bool Integer(std::string_view name, Target& target, int min, int max = 2147483647) const {
        const std::optional<std::string> value = Value(name);
        if (value) target = std::clamp(ReadInteger(*value), min, max);
        return value.has_value();
    }
    /// The value if the parser knows it, else a warning with the names that it knows.
    template <typename Target, typename Parser>
    void Name(std::string_view name, Target& target, const Parser& parse, std::string_view known) const {
        const std::optional<std::string> value = Value(name);
        if (!value) return;
        // The parser returns something that can be empty, which here means an unknown name; the
        // target then keeps what it had.
        if (const auto parsed = parse(*value))
            target = *parsed;
        else
            WarnGame("{}: '{}' isn't {}", name, *value, known);
    }
    void Angles(std::string_view name, std::optional<ViewAngles>& target, std::string_view example) const;

    void ReadCapture();
    void ReadPlayer();
    void ReadWorld();
    void ReadMenus();
    void ReadHangar();
    void ReadBoot();
    void ReadVideo();

    std::span<const std::string> m_Arguments;
    GameOptions m_Options;
};

void Reader::Angles(std::string_view name, std::optional<ViewAngles>& target, std::string_view example) const {
    const std::optional<std::string> value = Value(name);
    if (!value) return;
    ViewAngles angles;
    // Both angles are required, so "30" alone brings the warning. They are read into a local
    // first, so a half-read pair doesn't reach the target.
    if (std::sscanf(value->c_str(), "%f,%f", &angles.Yaw, &angles.Pitch) == 2)
        target = angles;
    else
        WarnGame("{}: '{}' isn't YAW,PITCH in degrees (like {})", name, *value, example);
}

void Reader::ReadCapture() {
    GameOptions& o = m_Options;
    Path("--capture", o.CapturePath);
    // Remembers that a time was given, which the number of seconds alone couldn't tell from its
    // default.
    o.CaptureAfterGiven = Number("--after", o.CaptureAfterSeconds, 0);
    Integer("--frames", o.FrameLimit, 0);
    o.HandlingReport = Has("--handling-report");
    o.RecordControlsGolden = Has("--record-controls-golden");
    Path("--write-cyclops-model", o.CyclopsModelPath);
}

void Reader::ReadPlayer() {
    GameOptions& o = m_Options;
    o.MechClassGiven = Text("--mech", o.MechClass);
    // Read second, so it wins over --mech when both are given. Text stands before the || because
    // it has to run even when the flag is already true.
    o.MechClassGiven = Text("--unit-editor", o.MechClass) || o.MechClassGiven;
    o.CockpitView = Has("--cockpit");
    o.ShowTuning = Has("--tuning");
    o.HatchOpen = Has("--hatch-open");
    o.FlatScreens = Has("--flat-screens");
    Text("--camera-damage", o.CameraDamage);
    Text("--view-camera", o.ViewCamera);
    Angles("--look", o.Look, "0,75");
    Angles("--orbit", o.Orbit, "150,20");
    // The word has to be exactly "data"; without the option, or with another word, this is false.
    o.SideScreensData = Value("--side-screens") == "data";

    o.Boost = Has("--boost");
    o.Jump = Has("--jump");
    o.Walk = Has("--walk");
    o.Bash = Has("--bash");
    if (const auto beats = Value("--cockpit-action")) o.CockpitActions = SplitAtCommas(*beats);
    o.Shoot = Has("--shoot");
    // Each character stands for one trigger: "124" gives 1, 2 and 4, and other characters are
    // passed over. A bare --shoot sets Shoot but leaves the list empty.
    for (const char trigger : Value("--shoot").value_or(""))
        if (trigger == '1' || trigger == '2' || trigger == '4') o.ShootTriggers.push_back(trigger - '0');
    Number("--aim", o.AimYaw);
    Number("--pitch", o.AimPitch);

    if (const auto split = Value("--power")) {
        PowerSplit pips{};
        // All three numbers have to be there and form a valid split. Otherwise Power isn't
        // touched, so a partly read split is not used.
        if (std::sscanf(split->c_str(), "%d/%d/%d", &pips[0], &pips[1], &pips[2]) == 3 && IsValidPowerSplit(pips))
            o.Power = pips;
        else
            WarnGame("--power: '{}' isn't a split of 6 pips, 0-4 each (like 4/1/1)", *split);
    }
    o.PowerMenu = Has("--power-menu");
    Number("--heat", o.Heat, 0, 100);
    o.LockOn = Has("--lock");
    o.HitMe = Has("--hit-me");
    o.Melee = Has("--melee");
    o.Grab = Has("--grab");
    Name("--controller", o.Controller, ParseControllerKind, "tarvek or engine");
    o.ClassicHidden = Has("--classic-hidden");
    Text("--profile", o.ControlProfile);
}

void Reader::ReadWorld() {
    GameOptions& o = m_Options;
    Text("--map", o.MapName);
    Number("--time", o.TimeOfDay, 0, 24);
    Text("--weather", o.Weather);
    Number("--temperature", o.Temperature, -60, 60);
    // Full is 0, reduced 1 and off 2. Any other word counts as full.
    if (const auto level = Value("--lens-effects")) o.LensEffects = *level == "off" ? 2 : *level == "reduced" ? 1 : 0;
    // Number runs first and handles a given distance, clamped to 2 to 60. Only the bare option
    // falls through to the 15. The line for --tank-ahead works the same way with 10.
    if (!Number("--mud-splash", o.MudSplash, 2, 60) && Has("--mud-splash")) o.MudSplash = 15.0f;
    if (!Number("--tank-ahead", o.TankAhead, 4, 200) && Has("--tank-ahead")) o.TankAhead = 10.0f;

    // Any of the options down to --third-faction implies an enemy: "--enemies=3" alone sets both
    // the count and this flag. In each line the reading stands before the ||, since the other way
    // round a flag that is already true would skip it and lose the value.
    o.Enemy = Has("--enemy");
    o.Enemy = Text("--enemy-mech", o.EnemyMech) || o.Enemy;
    o.Enemy = Integer("--enemies", o.EnemyCount, 1, 8) || o.Enemy;
    o.Enemy = Text("--enemy-faction", o.EnemyFaction) || o.Enemy;
    o.Enemy = Text("--third-faction", o.ThirdFaction) || o.Enemy;
    Text("--dummy-mech", o.DummyMech);
    o.UnitsDebug = Has("--units-debug");
    Text("--player-faction", o.PlayerFaction);
    Text("--third-relation", o.ThirdRelation);
    o.Provoke = Has("--provoke");
    o.FactionLineup = Has("--faction-lineup");
    // A bare --faction-lineup sets the flag above and keeps the default distance.
    Number("--faction-lineup", o.LineupDistance, 30, 300);
    Integer("--wingmen", o.Wingmen, 0, 4);
    // Given in percent and kept as a share, so 30 becomes 0.3. Dividing only after a successful
    // read matters, as the optional is empty otherwise.
    if (Number("--halvorne", o.HalvorneDensity, 0, 100)) *o.HalvorneDensity /= 100;
    Name("--difficulty", o.Difficulty, ParseDifficulty, "easy, normal or hard");

    o.Briefing = Has("--briefing");
    // The bare form has no value and Name would pass it over silently, so it is handled apart and
    // means 0.
    if (Value("--startup"))
        Name("--startup", o.MissionStart, ParseMissionStart, "full, short or off");
    else if (Has("--startup"))
        o.MissionStart = 0;
    Text("--mission", o.Mission);
    Text("--course", o.Course);
    o.Debrief = Has("--debrief");
    Integer("--station", o.Station, 0);
    // Bare --course-pilot means "walk"; a given mode is taken over as text, unchecked here.
    if (!Text("--course-pilot", o.CoursePilot) && Has("--course-pilot")) o.CoursePilot = "walk";
    o.UnlockAll = Has("--unlock-all");
    Integer("--campaign-done", o.CampaignDone, 0);
}

void Reader::ReadMenus() {
    GameOptions& o = m_Options;
    constexpr int kGraphicsTab = 10;
    if (const auto tab = Value("--options")) {
        o.OptionsTab = ParseOptionsTab(*tab);
        // A negative tab is the parser's sign for an unknown name. The options still open, on the
        // same tab as with a bare --options.
        if (o.OptionsTab < 0) {
            WarnGame(
                "--options: '{}' isn't game, gameplay, controls, keybindings, controller, camera, hud, accessibility, "
                "audio, display, graphics or ai",
                *tab);
            o.OptionsTab = kGraphicsTab;
        }
    } else if (Has("--options")) {
        o.OptionsTab = kGraphicsTab;
    }
    o.PauseMenu = Has("--pause-menu");
    Name("--hud-palette", o.HudPalette, ParseHudPalette, "standard, red-green or blue-yellow");

    // Adds "none" to the styles that the parser knows, as -1. The parser is asked first, and an
    // empty result still leads to the warning in Name.
    const auto padStyle = [](std::string_view text) {
        const std::optional<int> style = ParsePadStyle(text);
        return !style && Engine::EqualsIgnoringCase(text, "none") ? std::optional<int>(-1) : style;
    };
    Name("--pad-style", o.PadStyle, padStyle, "xbox, playstation, generic or none");
    o.NoGamepad = Has("--no-gamepad");
    o.NoGameInput = Has("--no-gameinput");
    o.PadPrompt = Has("--pad-prompt");
}

void Reader::ReadHangar() {
    GameOptions& o = m_Options;
    if (const auto menu = Value("--menu")) {
        const std::size_t colon = menu->find(':');
        // Without a colon the position is npos and substr takes the whole text, so "hangar" and
        // "hangar:paint" both match. Menus other than the hangar skip the part about tabs.
        o.HangarMenu = Engine::EqualsIgnoringCase(std::string_view(*menu).substr(0, colon), "hangar");
        if (o.HangarMenu && colon != std::string::npos) {
            const std::string tab = menu->substr(colon + 1);
            o.HangarTab = ParseHangarTab(tab);
            if (o.HangarTab < 0)
                WarnGame("--menu=hangar: '{}' isn't mechs, loadout, armour, paint, pilot or motions", tab);
        }
    }
    if (const auto text = Value("--hangar-view")) {
        ::HangarView view;
        // One number is enough: "45" sets the yaw, while pitch and zoom keep the defaults of the
        // view. The clamp then brings the result into range.
        if (std::sscanf(text->c_str(), "%f,%f,%f", &view.Yaw, &view.Pitch, &view.Zoom) >= 1)
            o.HangarView = ClampHangarView(view);
        else
            WarnGame("--hangar-view: '{}' isn't YAW[,PITCH[,ZOOM]]", *text);
    }
    const auto facing = [](const std::string& text) -> std::optional<float> {
        // The order makes quarter turns: the index times 90 gives 0 for front, 90 for right, 180
        // for back and 270 for left.
        constexpr std::string_view kNames[] = {"front", "right", "back", "left"};
        if (const std::optional<int> side = Engine::FindName<int>(kNames, text)) return static_cast<float>(*side) * 90;
        float degrees = 0;
        // What isn't a side is tried as a number of degrees; an empty result makes Name warn.
        return std::sscanf(text.c_str(), "%f", &degrees) == 1 ? std::optional(degrees) : std::nullopt;
    };
    Name("--hangar-facing", o.HangarFacing, facing, "front, back, left, right or degrees");
    if (const auto motion = Value("--hangar-motion")) {
        const std::size_t at = motion->find('@');
        o.HangarMotion = motion->substr(0, at);
        float seconds = 0;
        if (at != std::string::npos && std::sscanf(motion->c_str() + at + 1, "%f", &seconds) == 1)
            o.HangarMotionTime = seconds;
    }
    o.HangarHidePanel = Has("--hangar-hide-panel");
    o.HangarTour = Has("--hangar-tour");
}

void Reader::ReadBoot() {
    GameOptions& o = m_Options;
    // Goes through the table, so an option marked there skips titles and menus without further
    // code. That is also how --play works: it has no line of its own in Reader.
    o.PlayDirectly =
        std::ranges::any_of(kOptions, [&](const GameOption& option) { return option.PlaysAtOnce && Has(option.Name); });
    o.Boot = Has("--boot");
    o.SkipIntros = Has("--skip-intros");
    Name("--boot-stage", o.FirstStage, ParseBootStage, "studio, engine, notice, title, attract or menu");
    Number("--attract-idle", o.AttractIdleSeconds, 0.5f, 3600);
    Number("--attract-seconds", o.AttractSeconds, 1, 600);
    // Runs after --boot-stage, which wins: the menu becomes the first stage only if none was set.
    // Text stands first so that the menu's name is kept in either case.
    if (Text("--menu", o.Menu) && !o.FirstStage) o.FirstStage = BootStage::Menu;
}

void Reader::ReadVideo() {
    GameOptions& o = m_Options;
    o.GameClip = Has("--game-clip");
    // A given file is used as it is; the bare option films into attract.mp4 in the Video folder
    // below the screenshots.
    if (Value("--capture-video"))
        Path("--capture-video", o.CaptureVideoPath);
    else if (Has("--capture-video"))
        o.CaptureVideoPath = Engine::GetScreenshotsFolder() / "Video" / "attract.mp4";

    const std::optional<std::string> size = Value("--video-size");
    if (size) {
        unsigned width = 0, height = 0;
        // A negative number wraps to a huge unsigned one and fails the upper limit, so it is
        // refused like any other size out of range.
        if (std::sscanf(size->c_str(), "%ux%u", &width, &height) == 2 && width >= 16 && width <= 4096 && height >= 16 &&
            height <= 2304) {
            // Clearing the lowest bit rounds down to an even number, 1281 to 1280, since common
            // video formats store colour at half the resolution and need even sides.
            o.VideoWidth = static_cast<int>(width & ~1u);
            o.VideoHeight = static_cast<int>(height & ~1u);
        } else {
            WarnGame("--video-size: '{}' isn't WxH (16-4096 x 16-2304)", *size);
        }
    }
    // Given in kilobits and kept in bits per second: 8000 becomes 8000000. The upper limit keeps
    // the product well within an int. Without the option the default must not be multiplied.
    if (Integer("--video-bitrate", o.VideoBitrate, 300, 50000)) o.VideoBitrate *= 1000;

    o.Showcase = Has("--showcase");
    if (const auto profiles = Value("--showcase")) o.ShowcaseMechs = SplitAtCommas(*profiles);
    if (o.Showcase) {
        // Has to follow the reading of --capture-video, since it fills in a place only when none
        // was chosen. This one is a folder and not a file, as a showcase makes several films.
        if (o.CaptureVideoPath.empty()) o.CaptureVideoPath = Engine::GetScreenshotsFolder() / "Video";
        // A size on the command line goes before the showcase's own 1280 by 720.
        if (!size) {
            o.VideoWidth = 1280;
            o.VideoHeight = 720;
        }
    }
    Number("--clip-seconds", o.ClipSeconds, 5, 120);
}

// The groups write to different fields, so what depends on order lies within them, as with --menu
// in ReadBoot and the showcase in ReadVideo.
GameOptions Reader::Read() {
    ReadCapture();
    ReadPlayer();
    ReadWorld();
    ReadMenus();
    ReadHangar();
    ReadBoot();
    ReadVideo();
    // A member isn't moved by itself on return, so without std::move everything would be copied.
    // The Reader is used up afterwards.
    return std::move(m_Options);
}

} // namespace

GameOptions ParseGameCommandLine() {
    return ParseGameCommandLine(Engine::CommandLine::Arguments());
}

GameOptions ParseGameCommandLine(std::span<const std::string> arguments) {
    // The options own their texts, so nothing in the result refers to the arguments any more.
    return Reader(arguments).Read();
}

std::span<const std::string_view> GameOptionNames() {
    // Static, because the returned span points into it and has to stay valid after the call.
    static constexpr auto kNames = Engine::NamesOf(kOptions);
    return kNames;
}

std::string DescribeGameOptions() {
    std::string text;
    // One description for each entry, in the order of the table.
    for (const GameOption& option : kOptions) text += Engine::DescribeOption(option);
    return text;
}
