/*
 * Runs the mission suite: it compares the tunings' default values with fixed numbers, checks that
 * both Kyrell profiles load with those same defaults, then hands one checker on to the remaining
 * sections. The profile checks share a scene whose input system keeps the bindings of the profile
 * applied last, so the order of the profiles matters to the binding check. Failures add up in the
 * checker, and their number is the result, 0 for a pass.
 */
#include "Checks/KyrellMissionFixtures.h"
#include "Checks/KyrellRig.h"
#include "Checks/MissionChecks.h"

#include "Mech/GameLog.h"

#include <set>

namespace {

// The briefing keys come first, then the sensor keys, in one vector. The total of 19 + 27 = 46
// tested in CheckProfiles holds only while the second Keys call appends and does not replace.
std::vector<std::string> MissionKeys() {
    std::vector<std::string> keys;
    KyrellBriefingTuning::Keys(keys);
    KyrellSensorTuning::Keys(keys);
    return keys;
}

void CheckDefaults(Checker& checker) {
    const KyrellSensorTuning s;
    // The comparisons are exact, so fractions need the f suffix: 0.7 as a double does not equal
    // the float nearest to it.
    CheckReport(checker,
                "the sensor defaults are the research's (radar 800, thermal 350, sonar 1,500, loss 2.5, noise x10, "
                "identify 300, steps 0.7 / 1.3, booster +30% 60 s, pod 400 m 30 s, smoke 30 m 20 s)",
                s.RadarRangeMeters == 800 && s.ThermalRangeMeters == 350 && s.SonarRangeMeters == 1500 &&
                    s.RadarHalvorneLoss == 2.5f && s.HalvorneNoiseScale == 10 && s.IdentifyMeters == 300 &&
                    s.SensitivityLow == 0.7f && s.SensitivityHigh == 1.3f && s.BoosterRangeBonus == 0.3f &&
                    s.BoosterSeconds == 60 && s.PodRangeMeters == 400 && s.PodSeconds == 30 &&
                    s.SmokeRadiusMeters == 30 && s.SmokeSeconds == 20 && s.SonarFiredSeconds == 4 &&
                    s.SonarRunFactor == 0.5f && s.HalvorneDensity == 0);
    const KyrellBriefingTuning b;
    CheckReport(
        checker,
        "the mission defaults are the research's (15 min, 8 points, kills 300 / 200 / 100, wingman -500, leader "
        "-1,000, bonuses 2,000 / 1,000 / 3,000, ranks 8,000 / 6,000 / 4,000 / 2,000 / 0)",
        b.MissionMinutes == 15 && b.MaxOperationPoints == 8 && b.ScoreKillBlue == 300 && b.ScoreKillYellow == 200 &&
            b.ScoreKillRed == 100 && b.ScoreWingmanLost == -500 && b.ScoreLeaderLost == -1000 &&
            b.ScoreUndetected == 2000 && b.ScoreNoLoss == 1000 && b.ScoreObjective == 3000 && b.RankS == 8000 &&
            b.RankA == 6000 && b.RankB == 4000 && b.RankC == 2000 && b.RankD == 0);
}

void CheckProfile(Checker& checker, KyrellScene& scene, std::string_view name, const std::vector<std::string>& keys) {
    const int index = scene.Profiles.Find(name);
    // The index is tested before it is applied, and a missing name returns here, so
    // scene.Profile(name) below is reached only with a name that exists.
    if (index < 0 || !scene.Profiles.ApplyControlProfile(index, scene.Input))
        return CheckReport(checker, fmt::format("{} loads and selects", name), false);
    auto* model = dynamic_cast<KyrellControlModel*>(scene.Profiles.Model.get());
    CheckReport(checker, fmt::format("{} selects a kyrell model", name), model != nullptr);
    if (!model) return;

    const Engine::JsonValue& tuning = scene.Profile(name).Tuning;
    // Searches the profile's own JSON and not the model, whose value alone doesn't tell whether
    // the file named the key.
    const auto missing = std::ranges::count_if(keys, [&](const std::string& key) { return !tuning.Find(key); });
    CheckReport(checker,
                fmt::format("{}'s file names every mission and sensor tunable ({} keys){}", name, keys.size(),
                            missing > 0 ? fmt::format(", {} missing", missing) : ""),
                missing == 0);
    CheckReport(checker, fmt::format("{}'s mission and sensor numbers are the defaults", name),
                model->Tuning().Briefing == KyrellBriefingTuning{} && model->Tuning().Sensors == KyrellSensorTuning{});

    // A set, so that two sliders with one key count once and can't make up for a key without a
    // slider: 46 keys need 46 different ones.
    std::set<std::string> sliders;
    bool inRange = true;
    for (const TuningSlider& slider : model->TuningSliders()) {
        if (std::ranges::find(keys, slider.Key) == keys.end()) continue;
        sliders.insert(slider.Key);
        // The value in use is tested along with the default, and a value right at either end of
        // the slider still counts as in range.
        for (const float value : {slider.DefaultValue, *slider.Value})
            inRange = inRange && value >= slider.MinValue && value <= slider.MaxValue;
    }
    CheckReport(checker,
                fmt::format("{}: every mission and sensor tunable is a panel slider ({}) with its default in range",
                            name, sliders.size()),
                sliders.size() == keys.size() && inRange);
}

void CheckProfiles(Checker& checker, std::span<const MechClass> classes) {
    KyrellScene scene(classes);
    const std::vector<std::string> keys = MissionKeys();
    CheckReport(checker,
                fmt::format("the mission and sensor tunings have {} keys (19 + 27: #191 added scorePilotKill, #192 "
                            "feedIdentifySeconds)",
                            keys.size()),
                keys.size() == 46);
    for (const char* profile : {kFaithfulProfile, kModernProfile}) CheckProfile(checker, scene, profile, keys);
    // Comes after the loop on purpose of order: with both profiles loaded, these are the bindings
    // of kModernProfile, the last one applied.
    CheckReport(checker, "the Kyrell map binds the sensors, the support item, the map and the battle code",
                std::ranges::all_of(std::array{"CycleSensors", "SupportItem", "Map", "LaunchBattleCode"},
                                    [&](const char* action) { return scene.Input.FindAction(action) != nullptr; }));
}

} // namespace

int RunKyrellMissionChecks(const CheckRun& run) {
    // A failed section doesn't stop the ones after it, so one run reports on all of them.
    Checker checker{"KyrellMission"};
    CheckDefaults(checker);
    CheckProfiles(checker, run.Classes);
    CheckMissionSensors(checker);
    CheckSupportItems(checker);
    CheckMissionPlans(checker);
    CheckRoutes(checker);
    CheckMissionScores(checker);
    CheckSensingPilot(checker, run.Medium());
    if (checker.Failures == 0)
        LogGame("KyrellMission: all checks passed");
    else
        ErrorGame("KyrellMission: {} check(s) failed", checker.Failures);
    return checker.Failures;
}
