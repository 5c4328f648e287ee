/*
 * Runs the Kyrell control checks and returns the checker's failure count. The two profiles come
 * first: the file, tuning, bindings and effect on a mech of each are compared with a ProfileCheck,
 * which derives the expected values from the variant. That pass also selects the profiles in the
 * shared KyrellScene and stores the walking speed there, so the drive, hop and boost checks have
 * to follow it. A missing profile or model ends the run early.
 */
#include "Checks/ControlChecks.h"
#include "Checks/KyrellRig.h"

#include <algorithm>

namespace {

/// The names of one profile's checks, and what sets it apart.
struct ProfileCheck {
    const char* Name;
    // Compared with kModern alone, so any other value takes the faithful expectations.
    int Variant;

    bool IsModern() const { return Variant == KyrellControlModel::kModern; }
    std::string_view Model() const { return IsModern() ? "kyrell-modern" : "kyrell-faithful"; }
    float TurnFactor() const { return IsModern() ? 1.5f : 1.0f; }
};

// Among the camera values only the sideways offset depends on the variant: 1 for modern, 0 for
// faithful. HasOwnCamera has to be set as well, so matching numbers alone don't pass.
void CheckProfileFile(Checker& checker, const ControlProfile& profile, const ProfileCheck& expected) {
    CheckReport(
        checker,
        fmt::format("{} loaded from its file with the {} model and the kyrell HUD", expected.Name, expected.Model()),
        !profile.Path.empty() && profile.Model == expected.Model() && profile.Hud == "kyrell");
    const CameraTuning& camera = profile.Camera;
    CheckReport(checker,
                fmt::format("{}'s camera is the research's: 22 m back, 5 m up, FOV 60, follow 0.25 s, the camera yaw "
                            "the sight's",
                            expected.Name),
                profile.HasOwnCamera && IsNear(camera.Distance, 22) && IsNear(camera.Height, 5) &&
                    IsNear(camera.Fov, 60) && IsNear(camera.FollowSeconds, 0.25f) && IsNear(camera.FollowAim, 1) &&
                    IsNear(camera.RightOffset, expected.IsModern() ? 1 : 0));
}

// Takes the values from the model and the key names from the profile, so it catches both a model
// that strays from the defaults and a file that leaves a key out.
void CheckProfileTuning(Checker& checker, const ControlProfile& profile, const ProfileCheck& expected,
                        KyrellControlModel& model) {
    CheckReport(checker,
                fmt::format("{}'s tuning file carries the research's defaults{}", expected.Name,
                            expected.IsModern() ? " (body turn 1.5x)" : ""),
                model.Tuning() == KyrellTuning::Defaults(expected.Variant) &&
                    IsNear(model.Tuning().TurnFactor, expected.TurnFactor(), 0.0001f));

    // all_of is true for an empty list, so the minimum of 30 keeps this from passing when Keys
    // fills in nothing.
    std::vector<std::string> keys;
    KyrellDriveTuning::Keys(keys);
    const auto isInFile = [&](std::string_view key) { return profile.Tuning.Find(key) != nullptr; };
    CheckReport(checker, fmt::format("{}'s file names every tunable ({} keys)", expected.Name, keys.size()),
                std::ranges::all_of(keys, isInFile) && keys.size() >= 30);

    const std::vector<TuningSlider> sliders = model.TuningSliders();
    // A slider fails if either its default or its current value lies outside the range; both ends
    // count as inside.
    const bool sound = std::ranges::all_of(sliders, [&](const TuningSlider& slider) {
        const auto isInRange = [&](float value) { return value >= slider.MinValue && value <= slider.MaxValue; };
        return isInRange(slider.DefaultValue) && isInRange(*slider.Value) && isInFile(slider.Key);
    });
    CheckReport(checker,
                fmt::format("{}: every panel slider ({}) has its default within its range and a key in the file",
                            expected.Name, sliders.size()),
                sound && sliders.size() >= 20);
}

// Reads the scene's one input system, which must hold this profile's bindings by now: the same
// object has to show Crouch as bound for modern and unbound for faithful, so Select comes before
// this call.
void CheckProfileBindings(Checker& checker, const Engine::InputSystem& input, const ProfileCheck& expected) {
    const bool modern = expected.IsModern();
    const auto allBound = [&](std::initializer_list<const char*> names, bool pad) {
        return std::ranges::all_of(names, [&](const char* name) { return HasBinding(input, name, pad); });
    };
    // Stricter than negating allBound: a single bound name makes it false.
    const auto noneBound = [&](std::initializer_list<const char*> names) {
        return std::ranges::all_of(names, [&](const char* name) { return HasNoBinding(input, name); });
    };
    // Vernier needs a pad binding for modern alone. The faithful scheme hops on the pad with LB
    // and the stick pulled down, so no pad button is asked for here.
    CheckReport(checker,
                fmt::format("{} binds the stick, the sight, Run (pad too) and the {}", expected.Name,
                            modern ? "held boost (pad A too, #182)" : "vernier"),
                allBound({"Drive", "Aim", "Run"}, true) && HasBinding(input, "Vernier", modern));
    CheckReport(checker, fmt::format("{} has no brace, full stop or shield key (Kyrell Front has none)", expected.Name),
                noneBound({"Brace", "FullStop", "RaiseShield"}));
    CheckReport(
        checker, fmt::format("{}: crouch, zoom and center torso {}", expected.Name, modern ? "bound" : "left out"),
        modern ? allBound({"Crouch", "Zoom", "CenterTorso"}, true) : noneBound({"Crouch", "Zoom", "CenterTorso"}));
    CheckReport(checker,
                fmt::format("{}'s placeholders for #119-#121 are bound (sensors, support item, reload, orders, map, "
                            "teams, battle code)",
                            expected.Name),
                allBound({"CycleSensors", "SupportItem", "OrderRadial"}, true) &&
                    allBound({"ManualReload", "OrderAttack", "Map", "TeamNext", "LaunchBattleCode"}, false));
}

void CheckProfileMech(Checker& checker, const KyrellScene& scene, const ProfileCheck& expected,
                      KyrellControlModel& model) {
    // A fresh mech for each profile, so the handling read below comes from this Apply and not from
    // the profile before.
    MechController mech = PlaceMech(scene.Mech);
    model.Apply(mech);
    CheckReport(checker,
                fmt::format("{} on the mech: the torso {} and the body turns at {:.1f}x", expected.Name,
                            expected.IsModern() ? "free" : "locked over the legs", mech.State().Handling.TurnScale),
                mech.State().Handling.TorsoLocked == !expected.IsModern() &&
                    IsNear(mech.State().Handling.TurnScale, expected.TurnFactor(), 0.0001f));
}

} // namespace

bool CheckKyrellProfiles(Checker& checker, KyrellScene& scene) {
    const ControlProfileList& profiles = scene.Profiles;
    // Find gives a negative index for a missing name. Index 0 is a valid place but belongs to
    // Classic, hence the test for at least 1.
    const int faithful = profiles.Find(kFaithfulProfile), modern = profiles.Find(kModernProfile);
    CheckReport(checker, "Assets/Controls/Profiles.json lists KF-Faithful and KF-Modern (after Classic)",
                faithful >= 1 && modern >= 1 && profiles.Find("Classic") == 0);
    if (faithful < 0 || modern < 0) return false;

    for (const ProfileCheck& expected : {ProfileCheck{kFaithfulProfile, KyrellControlModel::kFaithful},
                                         ProfileCheck{kModernProfile, KyrellControlModel::kModern}}) {
        const ControlProfile& profile = scene.Profile(expected.Name);
        CheckProfileFile(checker, profile, expected);
        KyrellControlModel* model = scene.Select(expected.Name);
        CheckReport(checker, fmt::format("{} selects a kyrell model", expected.Name),
                    model && model->Variant() == expected.Variant);
        // The failure is already reported, and the calls below dereference the model.
        if (!model) return false;
        CheckProfileTuning(checker, profile, expected, *model);
        CheckProfileBindings(checker, scene.Input, expected);
        CheckProfileMech(checker, scene, expected, *model);
    }
    // The walking speed that later checks measure against: a top speed of 20 m/s with a WalkShare
    // of 0.5 would give 10 m/s. Select's result is dereferenced directly because the loop has
    // already returned if this profile gave no model. It also leaves the faithful profile as the
    // last one selected.
    scene.Walk = scene.TopSpeed() * scene.Select(kFaithfulProfile)->Tuning().WalkShare;
    return true;
}

int RunKyrellControlsChecks(const CheckRun& run) {
    // Declared before the scene, so it is destroyed after it and spans the whole run.
    const GameDriveScope drive;
    Checker checker{"Kyrell"};
    KyrellScene scene(run.Classes);
    CheckReport(checker, fmt::format("Assets/{} loads", kBindingsFile), scene.BindingsLoaded);
    // The extra 1 keeps the result above the counted failures, standing for the checks that are
    // skipped.
    if (!CheckKyrellProfiles(checker, scene)) return checker.Failures + 1;

    CheckFaithfulDrive(checker, scene);
    CheckFaithfulHop(checker, scene);
    CheckModernBody(checker, scene);
    CheckBoost(checker, scene);
    CheckDoublePush(checker, scene);
    CheckRunBoost(checker, scene);
    CheckBoostBash(checker, scene);
    CheckBoostHeat(checker, scene);
    CheckJumps(checker, scene);
    CheckLandings(checker, scene);
    CheckStickRules(checker, scene);
    CheckDiagonals(checker, scene);
    CheckClassicReturn(checker, scene);
    return checker.Failures;
}
