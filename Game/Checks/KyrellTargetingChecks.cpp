/*
 * Holds the lock tunings to their expected numbers, then checks that the control model's slider
 * panel offers those numbers with usable defaults. RunKyrellTargetingChecks loads four weapons,
 * builds one scene from them and passes that scene and a single Checker through each group of
 * checks, so failures add up in one count. If a weapon doesn't load, it returns before the scene
 * is built.
 */
#include "Checks/CombatChecks.h"
#include "Checks/TargetingFixtures.h"

#include "Controls/KyrellControlModel.h"

#include <algorithm>

namespace {

// Faithful is compared with a whole table of values, Modern just with the three settings in the
// first report. Another Modern value can change without failing here.
void CheckDefaults(Checker& checker, const KyrellLockTuning& faithful, const KyrellLockTuning& modern) {
    CheckReport(checker,
                "Faithful fires only when locked, no aim assist, no lead; Modern fires free with a 15 deg/s aim assist "
                "and the lead",
                faithful.FireOnlyWhenLocked == 1 && faithful.AimAssistSlowdown == 0 && faithful.LeadIndicator == 0 &&
                    modern.FireOnlyWhenLocked == 0 && IsNear(modern.AimAssistSlowdown, 15, 0.0001f) &&
                    modern.LeadIndicator == 1);

    // Each row pairs a member pointer with its expected value, so a new number needs only a new
    // row. The rows share one report: a single wrong value fails it, and the message doesn't say
    // which.
    constexpr struct {
        float KyrellLockTuning::*Number;
        float Value;
    } kNumbers[] = {
        {&KyrellLockTuning::LockConeDegrees, 3},
        {&KyrellLockTuning::LockBreakSeconds, 1},
        {&KyrellLockTuning::KillBreakSeconds, 2},
        {&KyrellLockTuning::CircleLockSpread, 3},
        {&KyrellLockTuning::CircleShrinkSeconds, 1.5f},
        {&KyrellLockTuning::CircleRunSpread, 2},
        {&KyrellLockTuning::CircleStandingFactor, 0.75f},
        {&KyrellLockTuning::AutoMeleeExtraMeters, 3},
        {&KyrellLockTuning::LungeSeconds, 0.3f},
        {&KyrellLockTuning::LungeMeters, 4},
        {&KyrellLockTuning::MeleeRecoverySeconds, 0.8f},
        {&KyrellLockTuning::RecoveryDamageMultiplier, 1.5f},
        {&KyrellLockTuning::CannonRounds, 5},
        {&KyrellLockTuning::CannonMagazines, 6},
        {&KyrellLockTuning::CannonReloadSeconds, 4},
        {&KyrellLockTuning::CannonManualReloadSeconds, 5},
        {&KyrellLockTuning::CannonLastReloadSeconds, 8},
        {&KyrellLockTuning::AutocannonRounds, 100},
        {&KyrellLockTuning::AutocannonMagazines, 6},
        {&KyrellLockTuning::AutocannonReloadSeconds, 3},
        {&KyrellLockTuning::RearArmorShare, 0.25f},
        {&KyrellLockTuning::UndetectedDamageMultiplier, 2},
        {&KyrellLockTuning::ShieldBlockArcDegrees, 90},
        {&KyrellLockTuning::ShieldBlockCenterDegrees, -45},
        {&KyrellLockTuning::ShieldAutoBlock, 1},
    };
    CheckReport(checker,
                "the research's numbers: lock 3 deg, break 1 s / kill 2 s, circle 3x -> 1x over 1.5 s, run 2x, "
                "standing -25%, melee +3 m, lunge 0.3 s / 4 m, recovery 0.8 s x1.5, cannon 5 x 6 at 4 / 5 / 8 s, "
                "autocannon 100 x 6 at 3 s, rear 25%, undetected 2x, shield 90 deg front-left",
                std::ranges::all_of(kNumbers, [&](const auto& expected) {
                    return IsNear(faithful.*expected.Number, expected.Value, 0.0001f);
                }));
}

// Counts the sliders whose key the tuning lists and tests each default against its own limits; a
// default equal to a limit still counts as in range.
void CheckPanel(Checker& checker, const KyrellLockTuning& modern) {
    KyrellControlModel model(KyrellControlModel::kModern);
    std::vector<std::string> keys;
    KyrellLockTuning::Keys(keys);
    std::size_t rows = 0;
    bool inRange = true;
    for (const TuningSlider& slider : model.TuningSliders()) {
        // Sliders for anything but the combat tuning are passed over, so they affect neither the
        // count nor the range result.
        if (std::ranges::find(keys, slider.Key) == keys.end()) continue;
        ++rows;
        inRange &= slider.DefaultValue >= slider.MinValue && slider.DefaultValue <= slider.MaxValue;
    }
    // The floor of 30 rows keeps an empty or cut-down key list from passing, since 0 of 0 would
    // satisfy the equality alone.
    CheckReport(checker,
                fmt::format("the Kyrell model's panel has every combat tunable ({} of {}) with its default in range",
                            rows, keys.size()),
                rows == keys.size() && inRange && rows >= 30);
    // This compares the whole struct, so it also covers the Modern values that CheckDefaults
    // doesn't look at.
    CheckReport(checker, "the Modern model's tuning carries Modern's combat defaults", model.Tuning().Lock == modern);
}

} // namespace

int RunKyrellTargetingChecks(const CheckRun& run) {
    Checker checker{"KyrellTargeting"};
    const MechClass medium = run.Medium();
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser"),
                                   blade = LoadWeaponDef("TestBlade"), shield = LoadWeaponDef("TestShield");
    const bool loaded = cannon && laser && blade && shield;
    CheckReport(checker, "the cannon, laser, test blade and test shield load", loaded);
    if (!loaded) return checker.Failures + 1; // the missing weapon, and the suite that it stops

    // Dereferencing an empty optional is undefined behaviour, so the kit has to be built after the
    // early return above.
    const TargetingKit kit{*cannon, *laser, *blade, *shield};
    const TargetingScene scene{kit, medium};
    CheckDefaults(checker, scene.Faithful, scene.Modern);
    CheckPanel(checker, scene.Modern);
    CheckKyrellLock(checker, scene);
    CheckKyrellFire(checker, scene);
    CheckKyrellMagazines(checker, scene);
    CheckKyrellDefence(checker, scene);
    return checker.Failures;
}
