/*
 * Checks that the Classic control profile loads, drives a mech with the approved feel and responds
 * to small changes of its tuning. One suite object carries the input system, the profile list and
 * the baseline samples from step to step, so the steps depend on their order: bindings, profile,
 * selection, replays, switching, golden files. Replays run on whichever model is selected, and the
 * later ones are compared with the baseline that CheckReplay stores. Without a Classic entry or a
 * model the run ends early, as the rest would have nothing to drive.
 */
#include "Checks/ControlChecks.h"
#include "Checks/ControlGolden.h"
#include "Checks/TempCheckDirectory.h"

#include "Controls/ClassicControlModel.h"
#include "Controls/KyrellControlModel.h"

#include <algorithm>
#include <cmath>

namespace {

using Engine::InputAction;
using Engine::InputBinding;

/// One change of a number that a player would feel.
struct TuningEdit {
    // Goes into the report as it stands. No code compares the old value in it with the real
    // default, so the two must be kept in step by hand.
    const char* Text;
    void (*Apply)(ClassicTuning&, CameraTuning&, MechClass&);
};
// An edit belongs here only if the script exercises its number: CheckSensitivity fails for one
// that leaves the replay within the tolerances of CompareSamples.
constexpr TuningEdit kEdits[] = {
    {"mouse sensitivity 1 -> 1.1", [](ClassicTuning& t, CameraTuning&, MechClass&) { t.MouseSensitivity = 1.1f; }},
    {"pad sensitivity 1 -> 1.1", [](ClassicTuning& t, CameraTuning&, MechClass&) { t.PadSensitivity = 1.1f; }},
    {"throttle nudge rate 0.5 -> 0.6",
     [](ClassicTuning& t, CameraTuning&, MechClass&) { t.Handling.ThrottleNudgeRate = 0.6f; }},
    {"throttle nudge delay 0.35 -> 0.5 s",
     [](ClassicTuning& t, CameraTuning&, MechClass&) { t.Handling.ThrottleNudgeDelay = 0.5f; }},
    {"aim pitch down 20 -> 22 deg", [](ClassicTuning& t, CameraTuning&, MechClass&) { t.Handling.AimPitchDown = 22; }},
    {"camera follow 0.2 -> 0.3 s", [](ClassicTuning&, CameraTuning& c, MechClass&) { c.FollowSeconds = 0.3f; }},
    {"camera distance 18 -> 19 m", [](ClassicTuning&, CameraTuning& c, MechClass&) { c.Distance = 19; }},
    {"the class's twist rate +3%", [](ClassicTuning&, CameraTuning&, MechClass& m) { m.TorsoTwistRate *= 1.03f; }},
};

/// Whether each number is the expected one; the file that they came from doesn't matter.
bool CameraTuningsMatch(const CameraTuning& actual, const CameraTuning& expected) {
    Engine::JsonValue is = Engine::JsonValue::MakeObject(), wanted = is;
    // Both sides go through the same writer, so the comparison covers just the numbers it writes,
    // paired by position.
    WriteCameraTuning(is, actual);
    WriteCameraTuning(wanted, expected);
    return std::ranges::equal(is.AsObject(), wanted.AsObject(), [](const auto& a, const auto& b) {
        const double value = b.second.AsNumber();
        // The tolerance is relative, with a floor of 1e-5: a distance of 18 may be off by 0.00018,
        // a follow time of 0.2 by 0.00001.
        return std::abs(a.second.AsNumber() - value) <= 1e-5 * std::max(1.0, std::abs(value));
    });
}

/// The suite on its way through the checks, in their order.
class ControlsSuite {
public:
    explicit ControlsSuite(const CheckRun& run) : m_Run(run), m_Mech(run.Medium()) {}

    int Run() {
        CheckBindingsFile();
        // The added 1 keeps the result above zero whatever the checker has counted, so a run cut
        // short can't read as passed.
        if (!FindClassic()) return m_Checker.Failures + 1;
        CheckProfile();
        if (!SelectClassic()) return m_Checker.Failures + 1;
        CheckFeel();
        CheckSaveAndLoad();
        CheckReplay();
        CheckSensitivity();
        if (!CheckSwitching()) return m_Checker.Failures + 1;

        // Drives the model selected at the time of the call, which is why CheckSwitching goes back
        // to Classic before the golden files are recorded or compared.
        const ClassicReplay replay = [this](const MechClass& mechClass) { return Replay(mechClass, m_Classic.Camera); };
        if (m_Run.RecordGolden)
            RecordGolden(m_Checker, m_Classic, m_Run.Classes, replay);
        else
            CompareGolden(m_Checker, m_Run.Classes, replay);
        return m_Checker.Failures;
    }

private:
    void Report(std::string_view label, bool ok) { CheckReport(m_Checker, label, ok); }
    // Dereferences the current model, so a profile must have been selected first. The input system
    // and the model are shared by all replays; only the class and the camera vary by argument.
    ControlsSamples Replay(const MechClass& mechClass, const CameraTuning& camera) {
        return ReplayControlsScript(m_Input, *m_Profiles.Model, mechClass, camera);
    }
    ControlsSamples Replay() { return Replay(m_Mech, m_Classic.Camera); }
    bool Select(int index) { return m_Profiles.ApplyControlProfile(index, m_Input) && m_Profiles.Model; }

    void CheckBindingsFile() {
        Report(fmt::format("Assets/{} loads", kBindingsFile), LoadPlayingBindings(m_Input));
        const InputAction* next = m_Input.FindAction("ControlProfile");
        Report("F6 is the next control profile", next && !next->Bindings.empty());
    }

    // Gives false only when the list has no Classic. A wrong default or a missing second profile
    // is reported, but the suite goes on.
    bool FindClassic() {
        RegisterKyrellControlModels();
        m_Profiles.Load();
        m_ClassicIndex = m_Profiles.Find("Classic");
        Report("Assets/Controls/Profiles.json lists Classic, and it is the default",
               m_ClassicIndex >= 0 && m_ClassicIndex == m_Profiles.DefaultIndex);
        Report(fmt::format("a second profile to switch to ({} in all)", m_Profiles.Profiles.size()),
               m_Profiles.Profiles.size() >= 2);
        if (m_ClassicIndex < 0) return false;
        // The index is zero or more by now, so the cast to an unsigned type can't wrap. The later
        // checks use this entry as their reference for Classic.
        m_Classic = m_Profiles.Profiles[static_cast<std::size_t>(m_ClassicIndex)];
        return true;
    }

    // Must run before SelectClassic, which hands m_Input to the profile: the bindings to compare
    // with are those that CheckBindingsFile loaded.
    void CheckProfile() {
        Report("Classic.profile.json was found (not the built-in stand-in)", !m_Classic.Path.empty());
        Report(fmt::format("Classic's model is '{}'", "classic"), m_Classic.Model == "classic");
        Report("Classic's HUD is the classic one", m_Classic.Hud == "classic");

        // A separate input system receives the profile's bindings, so they can be set against the
        // game's action by action. Only actions that the profile names are compared; others in the
        // game's file don't count as differences.
        Engine::InputSystem own;
        std::string ignored;
        own.ParseBindings(m_Classic.Bindings, ignored);
        std::vector<std::string> differ;
        bool bindsPad = false;
        for (const InputAction& action : own.Actions()) {
            const InputAction* game = m_Input.FindAction(action.Name);
            if (!game || game->Bindings != action.Bindings) differ.push_back(action.Name);
            bindsPad |= std::ranges::any_of(action.Bindings, &InputBinding::IsPad);
        }
        // The minimum of ten actions matters because the list of differences is also empty when
        // nothing was parsed.
        Report(fmt::format("Classic's bindings are Tarvek.json's for the {} actions it names{}", own.Actions().size(),
                           differ.empty() ? "" : fmt::format(" (differ: {})", Join(differ, ", "))),
               own.Actions().size() >= 10 && differ.empty());
        Report("Classic binds a gamepad too", bindsPad);
    }

    bool SelectClassic() {
        const bool selected = Select(m_ClassicIndex);
        Report("Classic selects", selected);
        // Goes by the model, not by the result of Select: with a model in place the checks below
        // can still run after a failed switch.
        if (!m_Profiles.Model) return false;

        // Null when the selected model is of another type; the report below then fails instead of
        // reading a tuning that isn't there.
        const auto* model = dynamic_cast<const ClassicControlModel*>(m_Profiles.Model.get());
        MechController mech;
        if (model) mech.SetHandling(model->Tuning.Handling);
        Report("Classic's tuning is the built-in defaults (the approved numbers)",
               model && HasClassicFeel(mech.State()) && model->Tuning.MouseSensitivity == 1 &&
                   model->Tuning.PadSensitivity == 1);
        Report("Classic's camera is the design's (CameraTuning's defaults)",
               m_Classic.HasOwnCamera && CameraTuningsMatch(m_Classic.Camera, {}));
        Report("Classic's camera matches Assets/Mechs/Camera.json (the handling report's)",
               CameraTuningsMatch(m_Classic.Camera, LoadCameraTuning()));
        return true;
    }

    void CheckFeel() {
        // The feel is tested both before and after Apply, so the report fails if the controller
        // didn't start out with the defaults, too.
        MechController mech = PlaceMech(StandardClass("Medium"));
        const bool built = HasClassicFeel(mech.State());
        m_Profiles.Model->Apply(mech);
        Report("applying Classic leaves the controller's feel as built (the defaults)",
               built && HasClassicFeel(mech.State()));
    }

    void CheckSaveAndLoad() {
        const std::filesystem::path file = TempCheckDirectory() / "Tarvek-ControlsCheck.profile.json";
        std::optional<ControlProfile> loaded;
        // Loading is tried only after a successful save, so a file left from an earlier run can't
        // stand in for this one.
        if (SaveControlProfile(m_Classic, file)) loaded = LoadControlProfile(file);
        Report("a profile saves and loads back the same (model, HUD, tuning, camera, bindings)",
               loaded && loaded->DisplayName == m_Classic.DisplayName && loaded->Model == m_Classic.Model &&
                   loaded->Hud == m_Classic.Hud && loaded->Tuning.Dump() == m_Classic.Tuning.Dump() &&
                   loaded->Bindings.Dump() == m_Classic.Bindings.Dump() && loaded->HasOwnCamera &&
                   CameraTuningsMatch(loaded->Camera, m_Classic.Camera));
    }

    void CheckReplay() {
        // Kept for CheckSensitivity and CheckSwitching, so it must come from Classic's untouched
        // tuning and camera.
        m_Baseline = Replay();
        Report(fmt::format("Classic replay: two runs are the same bit for bit ({} samples over {:.0f} s)",
                           m_Baseline.size(), static_cast<float>(m_Baseline.size()) * kSampleSeconds),
               !m_Baseline.empty() && SamplesEqual(Replay(), m_Baseline));

        // The extremes start at 0, so a script that never reversed would leave slowest at 0 and
        // miss the -0.5 m/s that the report asks for.
        float fastest = 0, slowest = 0, right = 0, back = 0, twist = 0, pitch = 0, crouch = 0;
        bool braced = false;
        for (const ControlsSample& sample : m_Baseline) {
            fastest = std::max(fastest, sample.Speed);
            slowest = std::min(slowest, sample.Speed);
            right = std::max(right, sample.LegYaw);
            // The largest turn back from the highest yaw so far: legs at 0, 30 and then 12 degrees
            // give right 30 and back 18.
            back = std::max(back, right - sample.LegYaw);
            // Wrapped, so that a torso at 170 and legs at -170 count as 20 degrees apart and not
            // 340.
            twist = std::max(twist, std::abs(Wrap180(sample.TorsoYaw - sample.LegYaw)));
            pitch = std::max(pitch, sample.AimPitch);
            crouch = std::max(crouch, sample.Crouch);
            braced |= sample.Stance == static_cast<float>(MechStance::Braced);
        }
        // These thresholds guard the script itself: a replay that never twisted, crouched or
        // braced would be repeatable too, yet could not reveal a change in those controls.
        Report(fmt::format("Classic replay covers the scheme: top speed {:.1f} m/s, reverse {:.1f}, legs {:+.0f} deg "
                           "then {:.0f} back left, twist {:.0f}, pitch {:.0f} (the limit {:.0f}), crouched, braced",
                           fastest, slowest, right, back, twist, pitch, kClassicPitchDown),
               fastest > 0.9f * m_Mech.TopSpeed() && slowest < -0.5f && right > 10 && back > 5 && twist > 60 &&
                   pitch > 19.5f && crouch > 0.9f && braced);
    }

    void CheckSensitivity() {
        auto* model = dynamic_cast<ClassicControlModel*>(m_Profiles.Model.get());
        // Nothing is reported here, because SelectClassic has already failed its tuning report for
        // a model of another type.
        if (!model) return;
        for (const TuningEdit& edit : kEdits) {
            // The camera and the class are edited as copies, but the tuning is edited inside the
            // live model. Hence the reset before each edit: without it the edits would pile up,
            // and a later one could pass on the strength of an earlier one.
            CameraTuning camera = m_Classic.Camera;
            MechClass mech = m_Mech;
            model->ResetTuning();
            edit.Apply(model->Tuning, camera, mech);
            Report(fmt::format("{} changes the Classic replay past the tolerance", edit.Text),
                   !CompareSamples(Replay(mech, camera), m_Baseline).empty());
        }
        // Undoes the last edit; the replay after it must equal the baseline exactly, not just
        // within the tolerances.
        model->ResetTuning();
        Report("the tuning is back to Classic's after the changes", SamplesEqual(Replay(), m_Baseline));
    }

    /// To the next profile and back. Gives false when that leaves no model.
    bool CheckSwitching() {
        // Wraps at the end of the list: Classic at index 2 of 3 gives 0. With a single profile it
        // gives Classic itself, and the check for a different replay fails.
        const int next = (m_ClassicIndex + 1) % static_cast<int>(m_Profiles.Profiles.size());
        // A reference into the list that is still read after Select, so selecting a profile must
        // not reallocate the list.
        const ControlProfile& other = m_Profiles.Profiles[static_cast<std::size_t>(next)];
        const bool selected = Select(next);
        Report(fmt::format("switching to {} selects its model and bindings", other.Id), selected);
        if (m_Profiles.Model)
            Report(fmt::format("{} replays differently from Classic", other.Id),
                   !CompareSamples(Replay(m_Mech, other.HasOwnCamera ? other.Camera : m_Classic.Camera), m_Baseline)
                        .empty());

        Report("switching back to Classic restores it", Select(m_ClassicIndex));
        // Stops the replay below from dereferencing a null model, and tells Run whether the golden
        // files can be done.
        const bool hasModel = m_Profiles.Model != nullptr;
        Report("back on Classic the replay is the same bit for bit", hasModel && SamplesEqual(Replay(), m_Baseline));
        return hasModel;
    }

    const CheckRun& m_Run;
    // Declared before the input system and the profiles, so it is built ahead of them and
    // destroyed after them.
    const GameDriveScope m_Drive;
    Checker m_Checker{"Controls"};
    Engine::InputSystem m_Input;
    ControlProfileList m_Profiles;
    int m_ClassicIndex = -1;
    ControlProfile m_Classic;
    MechClass m_Mech; ///< Drives all replays but the recorded ones.
    ControlsSamples m_Baseline;
};

} // namespace

int RunControlsChecks(const CheckRun& run) {
    return ControlsSuite(run).Run();
}
