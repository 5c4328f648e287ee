/*
 * Checks how lenses get cleared, what each cockpit's kit does by itself, and what finally goes to
 * the lens pass or the canvas. CheckWipes carries on with the mud that CheckMud left on MudLens,
 * so it has to run after it. CheckKits steps new lenses through wipes timed to fall just before or
 * after an expected moment. CheckLayers wears one lens down in the worst weather, then builds its
 * state into layers for several targets and settings, packs them and times the work.
 */
#include "Checks/LensFixtures.h"
#include "Checks/MechFixtures.h"
#include "Cockpit/CameraPicture.h"
#include "Cockpit/ViewLens.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::LensLayers;

namespace {

// Radii are shares of the picture's height, so dividing by this gives the matching share of its
// width.
constexpr float kAspect = 16.0f / 9;

// Starts from empty layers on each call, so the result of one target can't carry over into the
// next.
LensLayers LayersOf(const LensState& lens, const LensWeather& numbers, const LensTarget& target = {}) {
    LensLayers layers;
    lens.BuildLayers(numbers, target, layers);
    return layers;
}

} // namespace

void LensRun::CheckWipes() {
    const float before = MudLens.MudCover();
    CheckReport(Checks, "the first wipe starts", MudLens.StartClearing(Numbers));
    // The extra 0.05 s takes the run past the end of the wipe, so the cover is read after it
    // rather than during it.
    RunFor(MudLens, Clear, Numbers.WipeSeconds + 0.05f);
    const float smeared = MudLens.MudCover();
    // About 30% should stay, within two points: mud covering 40% has to end between 10% and 14%.
    CheckReport(Checks,
                fmt::format("the first wipe smears the mud: {:.0f}% -> {:.0f}% (30% stays as a streak)", 100 * before,
                            100 * smeared),
                std::abs(smeared - 0.3f * before) < 0.02f && !MudLens.Mud.empty() && MudLens.Mud.front().Wiped);
    CheckReport(Checks, fmt::format("no wipe within the {:.0f} s cooldown", Numbers.WipeCooldown),
                !MudLens.StartClearing(Numbers));
    // The first wipe's time has already passed, so a full cooldown on top is enough whether it
    // counts from the start of the wipe or from its end.
    RunFor(MudLens, Clear, Numbers.WipeCooldown);
    const bool again = MudLens.StartClearing(Numbers);
    RunFor(MudLens, Clear, Numbers.WipeSeconds + 0.05f);
    CheckReport(Checks, "after it the second wipe clears the smear", again && MudLens.Mud.empty());

    // Three copies of one lens get the same blast, and only the weather or the washer differs
    // afterwards. The mud measured on the wet lens also serves as the yardstick for the dry one.
    LensState wet = Make("Medium", 13), dry = wet, washed = wet;
    Blast(wet, HeavyRain, {0, 0, 15}, 8);
    Blast(dry, Clear, {0, 0, 15}, 8);
    const float mud = wet.MudCover();
    RunFor(wet, HeavyRain, 2);
    RunFor(dry, Clear, 2);
    CheckReport(Checks,
                fmt::format("heavy rain washes mud ({:.0f}% -> {:.0f}% in 2 s); without rain it stays", 100 * mud,
                            100 * wet.MudCover()),
                wet.MudCover() < 0.75f * mud && dry.MudCover() > 0.95f * mud);

    // This lens stays in clear weather, so rain can't take the credit for removing the mud.
    Blast(washed, Clear, {0, 0, 15}, 8);
    washed.StartClearing(Numbers);
    RunFor(washed, Clear, 0.5f);
    CheckReport(Checks, fmt::format("the Medium's washer clears mud fully ({} charges left)", washed.ChargesLeft),
                washed.Mud.empty() && washed.ChargesLeft == 2);
}

void LensRun::CheckKits() {
    const XMFLOAT3 footfall{2, 0, 9};
    LensInputs walkedBy = Inputs(Clear);
    // The inputs hold a pointer and a count, not the point itself, so footfall has to outlive both
    // steps below.
    walkedBy.Footfalls = {&footfall, 1};
    LensState low = Make("Bulwark", 15), high = Make("Cyclops", 15);
    low.Step(walkedBy, Numbers);
    high.Step(walkedBy, Numbers);
    CheckReport(Checks, "the Bulwark's low periscopes catch a running mech's mud 9 m away; the Cyclops's eye doesn't",
                !low.Mud.empty() && high.Mud.empty());

    LensState shutter = Make("Cyclops", 17);
    shutter.StartClearing(Numbers);
    // Half a wipe brings the shutter to its darkest moment. The full wipe time run after it ends
    // at 1.5 times the duration, well after it has opened again.
    RunFor(shutter, Clear, 0.5f * Numbers.WipeSeconds);
    const float black = shutter.ClearingBlock();
    RunFor(shutter, Clear, Numbers.WipeSeconds);
    CheckReport(Checks,
                fmt::format("the Cyclops blinks its shutter: the screen black mid-blink ({:.2f}), open after {:.2f} s",
                            black, Numbers.WipeSeconds),
                black > 0.95f && shutter.ClearingBlock() == 0);

    LensState purge = Make("Bulwark", 17);
    purge.StartClearing(Numbers);
    // Two readings bracket the one second: fully blind at 0.9 s, clear again at 1.1 s.
    RunFor(purge, Clear, 0.9f);
    const bool blind = purge.ClearingBlock() == 1;
    RunFor(purge, Clear, 0.2f);
    CheckReport(Checks, "the Bulwark's purge: 1 s blind", blind && purge.ClearingBlock() == 0);

    LensState wiper = Make("Warden", 17);
    // Three wipes fit at 3, 6 and 9 s. Ending at 9.5 s keeps the count away from the moment of a
    // wipe, where rounding could change it.
    RunFor(wiper, Rain, 9.5f);
    CheckReport(Checks,
                fmt::format("the Warden's wipers run every 3 s in rain ({} wipes in 9.5 s), with the arm drawn",
                            wiper.Clearings),
                wiper.Clearings == 3 && wiper.Kit.WiperArm);

    LensState blinking = Make("Cyclops", 17), misty = blinking;
    std::string wetness;
    // Ten runs of 2.5 s make the 25 s that the mist lens also gets, so the two wipe counts cover
    // equal time.
    for (int i = 0; i < 10; ++i) {
        RunFor(blinking, HeavyRain, 2.5f);
        wetness += fmt::format("{}{:.0f}", i ? " " : "", 100 * (blinking.MistCover() + blinking.RainCover()));
    }
    RunFor(misty, Mist, 25);
    CheckReport(
        Checks,
        fmt::format("the Cyclops blinks by itself in heavy rain ({} in 25 s; wet % every 2.5 s: {}), not in mist",
                    blinking.Clearings, wetness),
        blinking.Clearings >= 2 && misty.Clearings == 0);
    CheckReport(Checks, "the Medium doesn't wipe by itself (the washer's charges are the pilot's)",
                Make("Medium", 17).Kit.Automatic == LensAutoMode::Off);

    CockpitDef cockpit = CockpitFor("Cyclops");
    const std::vector<LensKit> kits = LensKitsFor("Cyclops", cockpit, LoadLensWeather());
    // The count is saved here because the camera list is emptied below to test the fallback.
    const std::size_t cameras = cockpit.Cameras.size();
    const auto main = std::find_if(cockpit.Cameras.begin(), cockpit.Cameras.end(),
                                   [](const CockpitCamera& camera) { return camera.Role == CameraRole::Main; });
    // A cockpit without a main camera passes this part. The name must be read before the list is
    // cleared, since clearing invalidates the iterator.
    const bool named = main == cockpit.Cameras.end() || (!kits.empty() && kits[0].Name == main->Id);
    cockpit.Cameras.clear();
    const std::vector<LensKit> plain = LensKitsFor("Cyclops", cockpit, LoadLensWeather());
    CheckReport(Checks,
                fmt::format("a lens per camera ({} for the Cyclops's {}; the view's first: {}, {}); a cockpit with no "
                            "camera list has one lens, the view",
                            kits.size(), cameras, kits.empty() ? "-" : kits[0].Name,
                            kits.empty() ? "-" : LensKindName(kits[0].Kind)),
                !kits.empty() && kits.size() == std::max<std::size_t>(1, cameras) && named &&
                    kits[0].Kind == LensKind::Shutter && plain.size() == 1 && plain[0].Name == "main");
}

void LensRun::CheckLayers() {
    LensState worst = Make("Paragon", 19);
    float mostCovered = 0, mostDrawn = 0;
    // The 3600 steps make up the label's minute. A blast lands every 600 steps, six in all, and
    // the cover is sampled every 30; since 600 is a multiple of 30, each blast is measured at
    // once, while its mud is fresh.
    for (int i = 0; i < 3600; ++i) {
        worst.Step(Inputs(Everything), Numbers);
        if (i % 600 == 0) Blast(worst, Everything, {0, 0, 10}, 8);
        if (i % 30 != 0) continue;
        const float cover = worst.CentralCover(LensEffects::Full);
        mostCovered = std::max(mostCovered, cover);
        // Cover times the central scale is what remains visible after the fade. Only this product
        // is held to the cap; the raw cover is reported for comparison.
        mostDrawn = std::max(mostDrawn, cover * worst.CentralScale(Numbers, LensEffects::Full));
    }
    CheckReport(Checks,
                fmt::format("the central 30% is never more than {:.0f}% covered: {:.0f}% at most over a minute of "
                            "everything at once ({:.0f}% before the cap faded it)",
                            100 * Numbers.CentralCap, 100 * mostDrawn, 100 * mostCovered),
                mostDrawn <= Numbers.CentralCap + 0.001f);

    const float full = worst.CentralCover(LensEffects::Full), half = worst.CentralCover(LensEffects::Half);
    // Half can come out below 0.5 of full, because the ice is left out as well as the strength
    // being halved.
    CheckReport(Checks,
                fmt::format("reduced halves the coverage and drops the ice (the middle {:.0f}% -> {:.0f}%)", 100 * full,
                            100 * half),
                half > 0 && half <= 0.5f * full + 0.0001f);
    // New mud makes sure there are splats to build below, whatever is left of the last blast, ten
    // seconds earlier. The lens isn't stepped again until the timing loop, so the layers built in
    // between can be compared with it.
    Blast(worst, Everything, {0, 0, 15}, 8);

    const LensLayers whole = LayersOf(worst, Numbers);
    const std::size_t drops = whole.Drops.size(), splats = whole.Splats.size();
    CheckReport(Checks,
                fmt::format("Lens effects full: the pass gets {} drops, {} splats, the frost grid and the fog at "
                            "strength 1",
                            drops, splats),
                drops == worst.Drops.size() && splats == worst.Mud.size() && splats > 0 && !whole.Frost.empty() &&
                    whole.FrostColumns == 32 && whole.FrostRows == 18 && whole.Fog > 0 && whole.Strength == 1 &&
                    whole.HasAny());
    // The reduction is in the strength of the whole layer, so the number of drops must not change.
    const LensLayers reduced = LayersOf(worst, Numbers, {.Effects = LensEffects::Half});
    CheckReport(Checks, "reduced: the same drops at strength 0.5, no frost",
                reduced.Drops.size() == drops && reduced.Frost.empty() && reduced.Strength == 0.5f);
    const LensLayers off = LayersOf(worst, Numbers, {.Effects = LensEffects::Off});
    CheckReport(Checks, "off: no weather layers (strength 0), so no pass",
                off.Drops.empty() && off.Splats.empty() && off.Frost.empty() && off.Fog == 0 && off.Strength == 0 &&
                    !off.HasAny());

    LensWeather strict;
    // A very low cap forces the fade to show, which the normal one might not need. At a cover of
    // 40% the factor would be 0.02 / 0.4 = 0.05.
    strict.CentralCap = 0.02f;
    const float cover = worst.CentralCover(LensEffects::Full), fade = cover > 0.02f ? 0.02f / cover : 1;
    int faded = 0, clear = 0, otherwise = 0;
    for (const Engine::LensDrop& drop : LayersOf(worst, strict).Drops) {
        const float rx = std::max(0.000001f, drop.Radius / kAspect), ry = std::max(0.000001f, drop.Radius);
        // A drop belongs to the middle as soon as its box overlaps the central 30%. With its
        // centre at 0.34 across and a radius of 0.02, its right edge is at 0.34 + 0.01125 =
        // 0.35125, so it counts if its height fits too.
        const bool middle = drop.X + rx > 0.35f && drop.X - rx < 0.65f && drop.Y + ry > 0.35f && drop.Y - ry < 0.65f;
        if (middle && std::abs(drop.Opacity - fade) < 0.00001f)
            ++faded;
        else if (!middle && drop.Opacity == 1)
            ++clear;
        else
            ++otherwise;
    }
    CheckReport(Checks,
                fmt::format("the central fade ({:.2f}) is in the drops' opacity: {} faded in the middle, {} whole "
                            "outside, {} otherwise",
                            fade, faded, clear, otherwise),
                fade < 1 && faded > 0 && clear > 0 && otherwise == 0);
    const LensLayers feed = LayersOf(worst, Numbers, {.CapCentre = false});
    CheckReport(Checks, "a side feed's lens has no central fade",
                std::all_of(feed.Drops.begin(), feed.Drops.end(), [](const auto& drop) { return drop.Opacity == 1; }));

    const LensLayers screen =
        LayersOf(worst, Numbers, {.X = 0.2f, .Y = 0.1f, .Width = 0.6f, .Height = 0.55f, .Fog = false});
    // The limits are the edges of the target rectangle, 0.2 to 0.8 across and 0.1 to 0.65 down,
    // with 0.0001 of slack for rounding.
    const auto isInside = [](float x, float y, float radius) {
        return x - radius / kAspect >= 0.1999f && x + radius / kAspect <= 0.8001f && y - radius >= 0.0999f &&
               y + radius <= 0.6501f;
    };
    // Equal counts come first: the loop pairs drops by index, and a mismatch keeps it from
    // starting.
    bool inside = screen.Drops.size() == drops && screen.Splats.size() == splats;
    int smaller = 0;
    for (std::size_t i = 0; inside && i < drops; ++i) {
        const Engine::LensDrop& drop = screen.Drops[i];
        // Sizes follow the screen's height, so a radius of 0.02 becomes 0.011. A drop may be
        // smaller where the edge leaves less room, but not larger; the shrunken ones are counted
        // for the report only.
        const float sized = 0.55f * worst.Drops[i].Radius;
        inside = isInside(drop.X, drop.Y, drop.Radius) && drop.Radius <= sized + 0.000001f;
        smaller += drop.Radius < sized - 0.000001f;
    }
    // A splat needs room for 2.2 times its size on each side, and its drip must end above the
    // lower edge too.
    for (const Engine::LensSplat& splat : screen.Splats)
        inside =
            inside && isInside(splat.X, splat.Y, 2.2f * splat.Size) && splat.Y + splat.Size + splat.Drip <= 0.6501f;
    float iced = 0, spilt = 0;
    for (std::uint32_t row = 0; row < screen.FrostRows; ++row)
        for (std::uint32_t column = 0; column < screen.FrostColumns; ++column) {
            // The half step gives the cell's centre, which decides whether the cell is on the
            // screen. With 64 columns, column 12 is at 0.195 and lies outside, while column 13 is
            // at 0.211 and lies inside.
            const float x = (static_cast<float>(column) + 0.5f) / static_cast<float>(screen.FrostColumns);
            const float y = (static_cast<float>(row) + 0.5f) / static_cast<float>(screen.FrostRows);
            const bool on = x >= 0.2f && x < 0.8f && y >= 0.1f && y < 0.65f;
            (on ? iced : spilt) += screen.Frost[row * screen.FrostColumns + column];
        }
    // Ice outside the rectangle has to be exactly zero. The grid must have more than the whole
    // view's 32 columns but at most 64.
    CheckReport(Checks,
                fmt::format("on the main screen: {} drops and {} splats inside it ({} drops at its edge made smaller), "
                            "sized by its height; frost {} x {} cells, {:.1f} inside, {:.1f} outside; no fog",
                            screen.Drops.size(), screen.Splats.size(), smaller, screen.FrostColumns, screen.FrostRows,
                            iced, spilt),
                inside && screen.FrostColumns > 32 && screen.FrostColumns <= 64 && screen.FrostRows <= 64 && iced > 0 &&
                    spilt == 0 && screen.Fog == 0);

    std::vector<std::uint32_t> words;
    Engine::LensBuildStats stats;
    // The pass takes up to 512 drops, so a lens with more is expected to pack just that many;
    // splats must all get through.
    const bool packed = whole.BuildItems(3, 1920, 1080, 1, words, &stats);
    CheckReport(Checks,
                fmt::format("the pass packs the worst lens at High: {} drops, {} splats, {} words", stats.Drops,
                            stats.Splats, stats.Words),
                packed && stats.Drops == std::min<std::size_t>(drops, 512) && stats.Splats == splats);

    // Both the place of the weather and the place of the camera's picture have to match, as either
    // could be wrong on its own.
    const auto chooses = [](const ViewLensInput& input, ViewLensMode mode, bool withStatic) {
        const ViewLensTarget target = ChooseViewLens(input);
        return target.Mode == mode && target.WithStatic == withStatic;
    };
    const auto view = [&](std::string_view label, const ViewLensInput& input, ViewLensMode mode, bool withStatic) {
        CheckReport(Checks, label, chooses(input, mode, withStatic));
    };
    // Empty braces give the default view. The cases after it name only the fields they change, so
    // each shows the effect of those fields alone.
    view("the plain view: weather and the camera's picture in the pass", {}, ViewLensMode::WholeView, true);
    view("the monitor cell: weather on its main screen, the picture on the canvas with the symbology",
         {.MonitorCockpit = true}, ViewLensMode::MainScreen, false);
    view("the chase view: no weather, its band of static on the canvas; an open hatch's whiteout in the pass",
         {.CockpitView = false, .HatchOpen = 1}, ViewLensMode::None, true);
    CheckReport(Checks, "the hatch open or the camera lost: no weather (the picture still in the pass)",
                chooses({.HatchOpen = 1}, ViewLensMode::None, true) &&
                    chooses({.CameraLost = true}, ViewLensMode::None, true));
    view("the engine's lens quality off: nothing in the pass (the canvas draws the camera's picture)",
         {.LensPass = false}, ViewLensMode::None, false);
    view("Lens effects off: no weather, the camera's picture still (gameplay)", {.Effects = LensEffects::Off},
         ViewLensMode::None, true);

    // At clock 0.05 the flicker is in a dropout, and at 1 it is between dropouts. Each call gets
    // its own layers, so the first can't affect the second.
    CameraScreenEffect degraded{.DamageStatic = 0.5f, .Clock = 0.05f};
    LensLayers first, second;
    const float dark = degraded.ApplyToLens(first);
    degraded.Clock = 1;
    CheckReport(
        Checks,
        fmt::format("a Degraded picture: noise {:.1f}, the flicker's dropout {:.2f} black, none between", 0.5f, dark),
        dark == 0.85f && degraded.ApplyToLens(second) == 0);
    // Uses the same clock that gave the damaged picture a dropout, so its absence comes from the
    // kind of static and not from the moment.
    CheckReport(Checks, "a switched camera's static and mono, without the dropouts",
                !CameraScreenEffect{.ExtraStatic = 0.3f, .Monochrome = true, .Clock = 0.05f}.DropoutActive());
    // Starts from the layers with effects off, which have nothing to draw, so anything found
    // afterwards comes from the lost signal.
    LensLayers lost = off;
    CameraScreenEffect{.NoSignal = true}.ApplyToLens(lost);
    CheckReport(Checks, "a lost camera: black static in the pass", lost.EffectSwitchA && lost.HasAny());

    Engine::UI::DrawList canvas;
    canvas.Begin(1920, 1080);
    const auto shapes = [&](const LensState& lens, bool mainScreen) {
        return DrawLensDrops(canvas, {0, 0, 1920, 1080}, lens, Numbers, LensEffects::Full, mainScreen);
    };
    LensState wiper = Make("Warden", 23);
    const int idle = shapes(wiper, false);
    wiper.StartClearing(Numbers);
    // One step moves the wipe on from its start, so the arm is under way when its shape is
    // counted.
    wiper.Step(Inputs(HeavyRain), Numbers);
    const int sweeping = shapes(wiper, false), onScreen = shapes(worst, true), plain = shapes(worst, false);
    CheckReport(Checks,
                fmt::format("the canvas keeps the wiper arm ({} shapes idle, {} sweeping) and the monitor's fog veil "
                            "({} on its screen, {} on the plain view)",
                            idle, sweeping, onScreen, plain),
                idle == 0 && sweeping == 1 && onScreen >= sweeping && plain == 0);

    constexpr int kPasses = 300;
    double update = 0, pack = 0;
    std::size_t items = 0;
    // Layers and words live outside the loop, so their storage can be reused from one pass to the
    // next.
    LensLayers layers;
    for (int i = 0; i < kPasses; ++i) {
        const double start = ThreadMilliseconds();
        worst.Step(Inputs(Everything), Numbers);
        worst.BuildLayers(Numbers, {}, layers);
        const double built = ThreadMilliseconds();
        layers.BuildItems(3, 1920, 1080, 1, words);
        // Stepping and building are timed together and held to the budget of 0.1 ms a frame,
        // averaged over 300 passes, so one slow pass doesn't decide it. Packing is timed apart and
        // only reported.
        update += built - start;
        pack += ThreadMilliseconds() - built;
        items += layers.Drops.size() + layers.Splats.size();
    }
    CheckReport(Checks,
                fmt::format("the worst lens ({} drops, {} shapes a frame) updates and builds its layers in {:.4f} ms a "
                            "frame on the CPU (budget {:.1f}); the engine packs them in {:.4f}",
                            worst.Drops.size(), items / kPasses, update / kPasses, 0.1, pack / kPasses),
                update / kPasses <= 0.1);
}
