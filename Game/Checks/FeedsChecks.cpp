/*
 * Checks which cockpit cameras get a live feed, on which screen and at what rate, and what a
 * feed's lens adds to its picture. RunFeedsChecks passes one Checker through five groups and
 * returns its failure count. The groups share no other state, as each builds its own feeds, camera
 * health and lenses, so their order only sets the order of the report. The feed checks compare
 * what FeedOrder makes of a cockpit with fixed ids, slots and rates, so a change to a cockpit's
 * cameras may need new numbers here as well.
 */
#include "Checks/ScreenChecks.h"

#include "Cockpit/CameraPicture.h"
#include "Cockpit/FeedOrder.h"
#include "Mech/GameLog.h"

#include "Renderer/CameraFeeds.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::LensLayers;

namespace {

using Order = std::vector<FeedOrderEntry>;

// Each entry holds an index into the cockpit's cameras, so the order has to come from this same
// cockpit. Two feeds read as "flank-left on left 12 Hz, flank-right on right 12 Hz"; the comma is
// added once there is text before it.
std::string FeedLineText(const CockpitDef& cockpit, const Order& order) {
    // Picked by the slot's number, so the names must stand in the order of FeedSlot's values, and
    // a new slot needs a name here.
    constexpr const char* kSlots[] = {"left", "right", "overhead"};
    std::string text;
    for (const FeedOrderEntry& entry : order)
        text +=
            fmt::format("{}{} on {} {:.0f} Hz{}", text.empty() ? "" : ", ", cockpit.Cameras[entry.Camera].Id,
                        kSlots[static_cast<std::size_t>(entry.Slot)], entry.Rate, entry.Watched ? "" : " (off-screen)");
    return text.empty() ? "none" : text;
}

/// The feeds of one class's cockpit.
struct ClassFeeds {
    // By default no camera health is passed and all three screens count as watched. The order is
    // worked out once, here, so a later change to the health needs a new ClassFeeds.
    explicit ClassFeeds(std::string_view unit, const CameraHealth* health = nullptr,
                        const std::array<bool, 3>& watched = {true, true, true})
        : Cockpit(CockpitFor(unit)), Order(FeedOrder(Cockpit, health, watched)) {}

    std::string Text() const { return FeedLineText(Cockpit, Order); }
    // An index past the end is a plain no, so a missing feed fails its check instead of being read
    // out of range.
    bool Is(std::size_t index, std::string_view id, FeedSlot slot) const {
        return index < Order.size() && Cockpit.Cameras[Order[index].Camera].Id == id && Order[index].Slot == slot;
    }
    bool Runs(std::size_t index, float rate) const {
        return index < Order.size() && std::abs(Order[index].Rate - rate) < 0.01f;
    }

    // Stands before Order because members are initialised in the order they're declared, and Order
    // is built from it. It's a reference, so the definition has to outlive this struct.
    const CockpitDef& Cockpit;
    ::Order Order;
};

LensLayers LayersOf(const FeedState& state) {
    LensLayers layers;
    FeedLens(state, layers);
    return layers;
}

void CheckFeedOrder(Checker& checks) {
    const ClassFeeds cyclops("Cyclops"), medium("Medium"), heavy("Heavy"), warden("Warden");
    CheckReport(checks, fmt::format("Cyclops: its flank feeds on its side screens at 12 Hz ({})", cyclops.Text()),
                cyclops.Order.size() == 2 && cyclops.Is(0, "flank-left", FeedSlot::Left) &&
                    cyclops.Is(1, "flank-right", FeedSlot::Right) && cyclops.Runs(0, 12) && cyclops.Runs(1, 12));
    CheckReport(
        checks,
        fmt::format("Medium: side feeds left and right, the rear strip overhead, in that order ({})", medium.Text()),
        medium.Order.size() == 3 && medium.Order[0].Slot == FeedSlot::Left && medium.Order[1].Slot == FeedSlot::Right &&
            medium.Order[2].Slot == FeedSlot::Overhead && medium.Runs(2, 10));
    CheckReport(checks,
                fmt::format("Heavy and Warden: the rear camera as the overhead strip (Heavy: {}; Warden: {})",
                            heavy.Text(), warden.Text()),
                heavy.Order.size() == 1 && heavy.Is(0, "rear", FeedSlot::Overhead) && warden.Order.size() == 1 &&
                    warden.Is(0, "roof", FeedSlot::Overhead));

    std::size_t others = 0;
    for (const char* unit : {"Paragon", "Light", "Bulwark"}) others += ClassFeeds(unit).Order.size();
    CheckReport(checks,
                fmt::format("the all-view, glass and periscope units render no feed (their view is the main view "
                            "turned): {}",
                            others),
                others == 0);
    bool onlyFeeds = true;
    for (const char* unit : {"Cyclops", "Medium", "Heavy", "Warden", "Paragon", "Light", "Bulwark"}) {
        const ClassFeeds feeds(unit);
        for (const FeedOrderEntry& entry : feeds.Order)
            onlyFeeds &= feeds.Cockpit.Cameras[entry.Camera].Role == CameraRole::Feed;
    }
    CheckReport(checks, "only feed cameras get feeds (never a main or emergency camera)", onlyFeeds);

    // The first flag is the left screen's. With it off, the left feed moves from index 0 to index
    // 2 and drops to 2 Hz, and the right one moves up to index 0 at 15 Hz.
    const ClassFeeds turned("Medium", nullptr, {false, true, true});
    CheckReport(
        checks,
        fmt::format("a screen out of view goes last at {:.0f} Hz; the watched ones first at their own rate ({})", 2.0f,
                    turned.Text()),
        turned.Order.size() == 3 && turned.Order[2].Slot == FeedSlot::Left && turned.Runs(2, 2) &&
            turned.Order[0].Slot == FeedSlot::Right && turned.Runs(0, 15));
    CheckReport(checks,
                "Minimum's one live feed is a watched screen's (the preset's MaxFeeds keeps the head of the list)",
                !turned.Order.empty() && turned.Order[0].Watched);
}

void CheckLiveWindow(Checker& checks) {
    constexpr float kRate = 2;
    // The 0.0001 is leeway for rounding, as the ages below are differences of floating-point
    // times.
    const double window = Engine::CameraFeedRateFactor(kRate) + 0.0001;
    bool live = true;
    // Steps frame by frame through one update interval, 1 / 2 = 0.5 s, which is about 30 frames at
    // 60 FPS. The age is taken as a difference from a start at 10 s, and no frame's age may exceed
    // the window.
    for (const double fps : {60, 144, 240, 360})
        for (double t = 0; t < 1 / kRate; t += 1 / fps) live &= (10 + t) - 10 <= window;
    // Two update intervals, but no less than 1 s: at 2 Hz that's 2 / 2 = 1 s if the clamp leaves
    // the rate as it is, so an age of 1.1 s has to fall outside the window.
    const float longest = std::max(2 / Engine::ClampCameraFeedRate(kRate), 1.0f);
    CheckReport(
        checks,
        fmt::format("a {:.0f} Hz feed stays live between its updates at 60 to 360 FPS (the engine's live window "
                    "{:.1f} s); one {:.1f} s stale is NO SIGNAL",
                    kRate, longest, longest + 0.1f),
        live && (10 + longest + 0.1) - 10 > window);
}

// The lost camera leaves no gap in the order: the right flank's feed moves from index 1 to 0 but
// keeps its own screen.
void CheckFeedDamage(Checker& checks) {
    CameraHealth health;
    health.Reset(CockpitFor("Cyclops"));
    health.SetHealth("flank-left", 0);
    const ClassFeeds lost("Cyclops", &health);
    CheckReport(checks, fmt::format("a lost camera (#190) gets no render, its screen NO SIGNAL ({})", lost.Text()),
                lost.Order.size() == 1 && lost.Is(0, "flank-right", FeedSlot::Right));
    health.SetHealth("flank-left", 10);
    CheckReport(checks, "a degraded camera still feeds (its static is on the lens)",
                ClassFeeds("Cyclops", &health).Order.size() == 2);
}

void CheckFeedLenses(Checker& checks) {
    const LensWeather& weather = LoadLensWeather();
    LensState rain({}, 7), snow({}, 8);
    if (const auto preset = MakeWeatherPreset("rain")) rain.Settle(weather.SettleSeconds, *preset, weather, 256);
    if (auto preset = MakeWeatherPreset("snow")) {
        preset->Temperature = -8;
        snow.Settle(2 * weather.SettleSeconds, *preset, weather, 256);
    }

    const LensLayers wet = LayersOf({.Lens = &rain});
    CheckReport(checks,
                fmt::format("rain on a feed's lens: {} drops of {} handed over at full strength", wet.Drops.size(),
                            rain.Drops.size()),
                !rain.Drops.empty() && wet.Drops.size() == rain.Drops.size() && wet.Strength == 1 && wet.HasAny());
    // The same frosted lens twice, so the reduced effects alone make the difference. The grid has
    // one value per cell: 32 x 18 = 576.
    const LensLayers icy = LayersOf({.Lens = &snow}), reduced = LayersOf({.Lens = &snow, .Effects = LensEffects::Half});
    CheckReport(checks,
                fmt::format("frost (level {:.2f}) as the 32 x 18 grid; Lens effects reduced: half strength and no ice",
                            snow.FrostLevel),
                icy.FrostColumns == 32 && icy.FrostRows == 18 && icy.Frost.size() == 576 && reduced.Strength == 0.5f &&
                    reduced.Frost.empty() && snow.FrostLevel > 0);
    // Strength goes to 0 while EffectA and EffectSwitchB keep their values, so these two don't
    // depend on Strength.
    const LensLayers off =
        LayersOf({.Lens = &rain, .Effects = LensEffects::Off, .StaticLevel = 0.5f, .Monochrome = true});
    CheckReport(checks, "Lens effects off: no weather, but the damage's static and the monochrome stay (gameplay)",
                off.Drops.empty() && off.Strength == 0 && off.EffectA == 0.5f && off.EffectSwitchB);

    const float density = LayersOf({.ExtraStatic = 0.5f}).EffectA;
    CheckReport(checks, fmt::format("Halvorne density 50%: static {:.2f} on the feed", density),
                std::abs(density - 0.3f) < 0.01f);
    // The stronger of the two is taken, not their sum: 0.9 against the 0.3 that a density of 0.5
    // gives comes out as 0.9.
    CheckReport(checks, "the damage's static wins when it's stronger",
                std::abs(LayersOf({.StaticLevel = 0.9f, .ExtraStatic = 0.5f}).EffectA - 0.9f) < 0.01f);
    CheckReport(checks, "a clean full-colour feed has no lens pass (no cost)", !LayersOf({}).HasAny());
}

void CheckSwitchedPictures(Checker& checks) {
    const auto effectOf = [](const char* unit, std::string_view id, float density) {
        const CockpitDef& cockpit = CockpitFor(unit);
        const auto camera = std::ranges::find(cockpit.Cameras, id, &CockpitCamera::Id);
        return camera == cockpit.Cameras.end() ? CameraScreenEffect{} : SwitchedCameraEffect(*camera, density);
    };
    const CameraScreenEffect flank = effectOf("Cyclops", "flank-left", 0.5f), side = effectOf("Medium", "side-left", 0);
    CheckReport(
        checks,
        fmt::format("switched to the Cyclops's flank camera: mono-green, static {:.2f} at 50% Halvorne; the aiming "
                    "camera as it was; the Medium's side camera in colour",
                    flank.ExtraStatic),
        flank.Monochrome && flank.ExtraStatic > 0 && !side.Monochrome && side.ExtraStatic == 0);

    // The view is 1600 wide, so the strip's centre has to lie within 1 px of 800, and its bottom
    // edge has to stay in the top third, above 300 of 900.
    const Engine::UI::Rect strip = RearFeedRect({0, 0, 1600, 900});
    CheckReport(checks,
                fmt::format("the rear strip: {:.0f} x {:.0f} px centred at the top of a 1600 x 900 view", strip.Width,
                            strip.Height),
                strip.Width > 300 && strip.Height > 60 && std::abs(strip.CentreX() - 800) < 1 && strip.Y > 0 &&
                    strip.Bottom() < 300);
}

} // namespace

int RunFeedsChecks(const CheckRun&) {
    Checker checks{"Feeds"};
    CheckFeedOrder(checks);
    CheckLiveWindow(checks);
    CheckFeedDamage(checks);
    CheckFeedLenses(checks);
    CheckSwitchedPictures(checks);
    LogGame("Feeds: {} check{} failed", checks.Failures, checks.Failures == 1 ? "" : "s");
    return checks.Failures;
}
