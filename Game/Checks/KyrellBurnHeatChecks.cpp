/*
 * Measures the heat that boosting puts on the mech's bar and compares it with a closed formula,
 * BurnHeat, and with fixed limits. The checks burn from cold, per class, in short bursts, up to
 * shutdown and together with weapon heat, on rigs of their own so that heat and burn memory start
 * afresh. Two quantities matter throughout: the heat booked per source, which keeps its total, and
 * the bar, which also loses heat over time. CheckBoostHeat runs the whole set.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>
#include <numbers>

// A burn heats the mech ever faster; short bursts keep it cool.

namespace {

constexpr PlayerInput kForwardBoost{.Keys = "W Space"};

/// What a burn books on the heat bar; a burn of 0 is a tap.
float ProbeHeat(KyrellScene& scene, const MechClass& mechClass, float burn) {
    KyrellRig rig(scene, kModernProfile, mechClass);
    const KyrellTuning& tuning = rig.Model->Tuning();
    // Unlike the tap in ProbeBoost, the keys stay down for the full BoostMinBurn here, on top of
    // the ignition time.
    rig.Run((burn > 0 ? burn : tuning.BoostMinBurn) + tuning.BoostIgnitionSeconds, kForwardBoost);
    rig.Run(0.5f);
    // The booked total is read, not the bar, because dissipation has already lowered the bar by
    // now.
    return rig.Heat.SourceTotal(HeatSource::Boost);
}

void CheckHeatCurve(Checker& checker, KyrellScene& scene) {
    const KyrellTuning tuning = KyrellTuning::Defaults(KyrellControlModel::kModern);
    std::vector<std::string> parts;
    bool matches = true;
    // The longest burn stays short of the 3 s that CheckOverheatedBurn expects to end in a
    // shutdown, which would cut the burn and leave the total below the table.
    for (const float seconds : {0.0f, 0.5f, 1.0f, 2.0f, 2.5f}) {
        const float burn = seconds > 0 ? seconds : tuning.BoostMinBurn;
        const float heat = ProbeHeat(scene, scene.Mech, seconds), expected = BurnHeat(tuning, scene.Mech, 0, burn);
        matches &= IsWithinShare(heat, expected, 0.1f);
        parts.push_back(fmt::format("{:.2f} s {:.1f} (table {:.1f})", burn, heat, expected));
    }
    CheckReport(
        checker,
        fmt::format("Modern: one burn's heat from cold (Medium) matches the table within 10%: {}", Join(parts, ", ")),
        matches);

    // For an exponential, the ratio of two rates depends on the gap between them and not on when
    // they are taken. Over 0.55 s a growth constant of 0.8 gives e^(0.55 / 0.8), about 1.99, so
    // changing BoostHeatGrowth means changing this gap as well.
    KyrellRig rising(scene, kModernProfile);
    rising.Run(tuning.BoostIgnitionSeconds + 0.3f, kForwardBoost);
    const float early = rising.Model->BurnHeatRate();
    rising.Run(0.55f, kForwardBoost);
    const float late = rising.Model->BurnHeatRate(), growth = late / std::max(early, 0.001f);
    CheckReport(checker,
                fmt::format("Modern: the burn's heat rate doubles about every {:.2f} s ({:.1f} -> {:.1f} heat/s over "
                            "0.55 s: x{:.2f})",
                            std::numbers::ln2_v<float> * tuning.BoostHeatGrowth, early, late, growth),
                IsNear(growth, 2, 0.1f));

    KyrellRig falling(scene, kModernProfile);
    falling.Run(tuning.BoostIgnitionSeconds + 1, kForwardBoost);
    // One idle step ends the burn before the first reading, which is why the memory may be two
    // steps off the 1 s burned.
    falling.Step();
    const float before = falling.Model->Moves().Thrusters.BurnMemory;
    falling.Run(0.4f);
    const float after = falling.Model->Moves().Thrusters.BurnMemory;
    // The expected drop is linear, so it holds as long as the memory does not reach 0 within the
    // 0.4 s.
    CheckReport(checker,
                fmt::format("Modern: the burn memory falls at {:.1f} a second between bursts ({:.2f} -> {:.2f} in 0.4 "
                            "s)",
                            tuning.BoostBurnRecovery, before, after),
                IsNear(before, 1, 2 * kPlayStep) && IsNear(before - after, 0.4f * tuning.BoostBurnRecovery, 0.03f));
}

void CheckClassHeat(Checker& checker, KyrellScene& scene) {
    std::vector<std::string> parts;
    std::vector<float> heats;
    // The check below picks heats by position: the first three names must stay Light, Medium,
    // Heavy. The others are reported without a limit.
    for (const char* name : {"Light", "Medium", "Heavy", "Warden", "Paragon", "Cyclops", "Bulwark"}) {
        const MechClass mechClass = scene.Class(name);
        heats.push_back(ProbeHeat(scene, mechClass, 2));
        parts.push_back(fmt::format("{} {:.0f} (x{:.2f})", name, heats.back(), mechClass.ThrusterHeat));
    }
    CheckReport(checker,
                fmt::format("Modern: a 2 s burn's heat per class (on the 0-100 bar): {}; Light < Medium < Heavy",
                            Join(parts, ", ")),
                heats[0] > 0 && heats[0] < heats[1] && heats[1] < heats[2]);
}

void CheckFeathering(Checker& checker, KyrellScene& scene) {
    constexpr int kRounds = 9;
    std::vector<std::string> parts;
    bool cool = true;
    for (const auto& [name, held] : {std::pair{"Space", kForwardBoost},
                                     std::pair{"pad A", PlayerInput{.LeftY = 1, .PadButtons = PadBit(Engine::PadA)}}}) {
        KyrellRig rig(scene, kModernProfile);
        float memory = 0;
        const auto run = [&](const PlayerInput& input) {
            // Eighteen steps make 0.3 s, and nine rounds on and off make 324 steps, or 5.4 s. The
            // memory is sampled on each step because its peak falls inside a burst and would be
            // gone by the end of the pause.
            for (int frame = 0; frame < 18; ++frame) {
                rig.Step(input);
                memory = std::max(memory, rig.Model->Moves().Thrusters.BurnMemory);
            }
        };
        for (int round = 0; round < kRounds; ++round) {
            run(held);
            run({});
        }
        // Nine bursts for nine presses proves that the pause is long enough to light again. The
        // distance keeps a boost that hardly burns from passing as cool.
        cool &= rig.Bursts == kRounds && rig.HighestHeat < 30 && memory < 0.5f && rig.Mech.State().Position.z > 20;
        parts.push_back(fmt::format("{}: {} bursts, {:.1f} m, burn memory at most {:.2f}, heat at most {:.1f}", name,
                                    rig.Bursts, rig.Mech.State().Position.z, memory, rig.HighestHeat));
    }
    CheckReport(
        checker,
        fmt::format("Modern: feathered 0.3 s on / 0.3 s off for 5.4 s stays under 30 heat ({})", Join(parts, "; ")),
        cool);
}

void CheckOverheatedBurn(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    const KyrellTuning& tuning = rig.Model->Tuning();
    rig.Run(tuning.BoostIgnitionSeconds + 3, kForwardBoost);
    const bool ended = rig.IsShutDown() && rig.Action() != KyrellAction::Boost && !rig.Mech.State().Boosting;
    // The mech must still be shut down a second later, so that pressing Space is refused for that
    // reason.
    rig.Run(1);
    rig.Step({.Keys = "Space"});
    const std::string_view refusal = rig.Model->Moves().Refusal;
    CheckReport(checker,
                fmt::format("Modern: a 3 s burn from cold overheats (heat {:.0f}) and shuts the mech down ({}), which "
                            "ends the burn; Boost is refused while shut down (\"{}\")",
                            rig.HighestHeat, YesNo(ended), refusal),
                rig.HighestHeat >= 99 && ended && refusal == "shut down");
    CheckReport(checker,
                fmt::format("Modern: the burn sputters from {:.0f} heat (first at {:.1f})", tuning.BoostSputterHeat,
                            rig.SputterHeat),
                rig.SputterHeat >= tuning.BoostSputterHeat && rig.SputterHeat < tuning.BoostSputterHeat + 6);

    KyrellRig overridden(scene, kModernProfile);
    // Set before the burn starts, so it is already held when the heat reaches the point of
    // shutdown.
    overridden.OverrideHeld = true;
    overridden.Run(tuning.BoostIgnitionSeconds + 3, kForwardBoost);
    CheckReport(checker, "Modern: with the override held, the same burn stays up (no shutdown) and keeps burning",
                overridden.Heat.IsRunning() && overridden.Action() == KyrellAction::Boost);

    // Holds the heat at a given value from the first step. HighestThrust is a peak, so even a
    // moment below the sputter limit could record full thrust and hide the loss.
    const auto topAt = [&](float heat) {
        KyrellRig hot(scene, kModernProfile);
        hot.ForcedHeat = heat;
        hot.Run(tuning.BoostIgnitionSeconds + 1.5f, kForwardBoost);
        return hot.HighestThrust;
    };
    // The two values must lie on either side of BoostSputterHeat; if that moves out of the range
    // 84 to 86, they have to move with it.
    const float sputtering = topAt(86), steady = topAt(84);
    CheckReport(
        checker,
        fmt::format("Modern: sputtering (86 heat) the boost tops out at {:.1f} m/s ({:.0f}% thrust), at 84 heat "
                    "{:.1f} m/s",
                    sputtering, tuning.BoostSputterThrust * 100, steady),
        IsWithinShare(sputtering, tuning.BoostSputterThrust * tuning.BoostTopSpeed, 0.03f) &&
            IsWithinShare(steady, tuning.BoostTopSpeed, 0.03f));
}

void CheckSharedBar(Checker& checker, KyrellScene& scene) {
    KyrellRig rig(scene, kModernProfile);
    rig.Heat.AddHeat(12, HeatSource::Weapons);
    // Taken before any step runs, so no dissipation has touched it yet.
    const float cannon = rig.Heat.Heat;
    rig.Run(rig.Model->Tuning().BoostIgnitionSeconds + 1, kForwardBoost);
    // A second bar takes the rig's raw boost heat in one go, without time passing. That converts
    // it to bar units for this class and gives the undissipated figure that the booked total must
    // match.
    MechHeat alone;
    alone.Reset(scene.Mech);
    alone.AddHeat(rig.BoostHeat, HeatSource::Boost);
    const float burn = alone.Heat, weapons = rig.Heat.SourceTotal(HeatSource::Weapons),
                boost = rig.Heat.SourceTotal(HeatSource::Boost), bar = rig.Heat.Heat;
    // With 6 from the cannon and 20 from the burn, the totals must add up to 26 and the bar must
    // stand between 16 and 26: below the sum because heat drains, but by less than 10.
    CheckReport(checker,
                fmt::format("Modern: boost heat and weapon heat share one bar: a cannon's {:.0f}, then a 1 s burn's "
                            "{:.1f}: totals {:.1f} + {:.1f} (the bar {:.1f} after dissipation)",
                            cannon, burn, weapons, boost, bar),
                IsNear(weapons, cannon) && IsNear(boost, burn, 0.05f) &&
                    IsNear(weapons + boost, burn + cannon, 0.05f) && bar < weapons + boost &&
                    bar > weapons + boost - 10);
}

} // namespace

// Integrates a heat rate of BoostHeatRate * e^(t / growth) from memory to memory + burn, adds the
// ignition heat once, and scales the sum by class to a bar of 100. With growth 1, a 1 s burn from
// cold has a curve of e - 1 = 1.72; begun at memory 1 it has e² - e = 4.67, so the same burn costs
// far more soon after another. Growth and HeatCapacity must not be 0.
float BurnHeat(const KyrellTuning& tuning, const MechClass& mechClass, float memory, float burn) {
    const float growth = tuning.BoostHeatGrowth;
    const float curve = std::exp((memory + burn) / growth) - std::exp(memory / growth);
    return (tuning.BoostIgnitionHeat + tuning.BoostHeatRate * growth * curve) * mechClass.ThrusterHeat * 100 /
           mechClass.HeatCapacity;
}

void CheckBoostHeat(Checker& checker, KyrellScene& scene) {
    CheckHeatCurve(checker, scene);
    CheckClassHeat(checker, scene);
    CheckFeathering(checker, scene);
    CheckOverheatedBurn(checker, scene);
    CheckSharedBar(checker, scene);
}
