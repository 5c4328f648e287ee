/*
 * Feeds made-up pad frames to the input system and looks at which actions go down, to prove that
 * holding View changes what Y, RB and LB do and that letting go undoes it. The kLayer table drives
 * the first two parts: CheckLayerMap holds the loaded map against it, and ProfileLayer takes each
 * control profile through raise, lower and reset. ProfileLayer records its baseline when built, so
 * it must be built while the layer is down. The last part goes through PadPilot instead, since a
 * tap of View plays out over several frames.
 */
#include "Checks/ControlChecks.h"
#include "Checks/ControlFixtures.h"
#include "Checks/PadPilot.h"

#include "Controls/ControlProfile.h"
#include "Controls/KyrellControlModel.h"

#include <algorithm>
#include <set>

using Engine::InputAction;
using Engine::InputSystem;

namespace {

constexpr float kPadStep = 1 / 120.0f;
constexpr const char* kLayerMap = "CockpitLayer";

struct LayerRow {
    const char* Action;
    const char* Target;
    Engine::PadButton Button;
    const char* Label;
};
// Row order matters: ProfileLayer::m_Alone is indexed by the same rows, and the text in
// CheckRestored prints rows 0, 1 and 2 as Y, RB and LB.
constexpr std::array<LayerRow, 3> kLayer{{
    {"LayerHatch", "Hatch", Engine::PadY, "Y"},
    {"LayerCameraNext", "CameraNext", Engine::PadRightShoulder, "RB"},
    {"LayerCameraPrevious", "CameraPrevious", Engine::PadLeftShoulder, "LB"},
}};

using Names = std::vector<std::string>;

bool Holds(const Names& names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

std::string JoinNames(const Names& names) {
    return names.empty() ? "nothing" : Join(names, ", ");
}

// Runs one frame from a fresh state, so a button held in the frame before counts as let go unless
// it is passed again.
void HoldPad(InputSystem& input, std::uint32_t buttons) {
    Engine::InputState state;
    state.Pad.Connected = true;
    state.Pad.Buttons = buttons;
    state.FrameTime = kPadStep;
    input.Update(state);
}

/// The actions that are down while the pad's buttons are held.
Names ActionsFiredBy(InputSystem& input, std::uint32_t buttons) {
    // A frame with nothing held comes first, so that a button left down earlier can't hide a new
    // press.
    HoldPad(input, 0);
    for (int frame = 0; frame < 3; ++frame) HoldPad(input, buttons);
    Names fired;
    // Read after the third held frame. Actions of other types than Button are left out, whatever
    // they do.
    for (const InputAction& action : input.Actions())
        if (action.Type == Engine::ActionType::Button && action.IsDown()) fired.push_back(action.Name);
    HoldPad(input, 0);
    return fired;
}

/// Every action's name with its bindings, as they are now.
using Bindings = std::vector<std::pair<std::string, std::vector<Engine::InputBinding>>>;
// Copies the bindings, so the result stays as it was when the layer changes the input later.
// Comparing two results with == also compares the order of the actions and of their bindings.
Bindings TakeBindings(const InputSystem& input) {
    Bindings bindings;
    for (const InputAction& action : input.Actions()) bindings.emplace_back(action.Name, action.Bindings);
    return bindings;
}

// The null test comes first because the rest reads through the action. Further bindings on the
// action are allowed; one on the row's pad button is enough.
bool IsLayerRowRight(const InputSystem& input, const LayerRow& row) {
    const InputAction* action = input.FindAction(row.Action);
    return action && LayerTarget(*action) == row.Target && input.FindAction(row.Target) &&
           std::ranges::any_of(action->Bindings, [&](const Engine::InputBinding& binding) {
               return binding.Type == Engine::BindingType::PadButton && binding.Code == row.Button;
           });
}

void CheckLayerMap(Checker& checker) {
    InputSystem input;
    const bool loaded = LoadPlayingBindings(input);
    std::string wrong;
    for (const LayerRow& row : kLayer)
        if (!IsLayerRowRight(input, row)) wrong += fmt::format(" {}", row.Action);
    CheckReport(checker,
                fmt::format("Tarvek.json's {} map works the hatch on View + Y and the next / previous camera on View + "
                            "RB / LB{}{}",
                            kLayerMap, wrong.empty() ? "" : ": wrong", wrong),
                loaded && wrong.empty());

    std::string clashes;
    // Conflicts are picked by the word Layer in their text, so clashes between other maps don't
    // count here.
    for (const std::string& line : input.DescribeConflicts())
        if (line.find("Layer") != std::string::npos) clashes += " " + line;
    CheckReport(checker,
                fmt::format("its map is in a context of its own: the engine sees no clash with the piloting maps{}{}",
                            clashes.empty() ? "" : ":", clashes),
                loaded && !input.IsMapActive(kLayerMap) && clashes.empty());
}

/// One control profile with the layer up, down, and reset in between.
class ProfileLayer {
public:
    ProfileLayer(Checker& checker, InputSystem& input, std::string name)
        : m_Checker(checker),
          m_Input(input),
          m_Name(std::move(name)),
          m_Before(TakeBindings(input)),
          m_ClashesBefore(input.DescribeConflicts()) {
        // Runs after the initialisers have copied the bindings and with the layer still down, so
        // each row records what its button does by itself in this profile.
        for (std::size_t row = 0; row < kLayer.size(); ++row)
            m_Alone[row] = ActionsFiredBy(input, PadBit(kLayer[row].Button));
    }

    void Check() {
        m_Layer.Raise(m_Input);
        Idle(m_Input, kPadStep);
        CheckButtons();
        CheckClashes();
        m_Layer.Lower(m_Input);
        Idle(m_Input, kPadStep);
        CheckRestored();

        // Second round: the reset lands between Raise and Lower, so Lower must not write anything
        // older over the reset bindings. The result is held against the baseline from the
        // constructor.
        m_Layer.Raise(m_Input);
        m_Input.ResetBindings();
        m_Layer.Lower(m_Input);
        CheckReport(m_Checker,
                    fmt::format("{}: the bindings reset while the layer is up, letting it go leaves them exactly as "
                                "they were",
                                m_Name),
                    TakeBindings(m_Input) == m_Before);
    }

private:
    void CheckButtons() {
        std::string failures;
        for (std::size_t row = 0; row < kLayer.size(); ++row) {
            const LayerRow& layer = kLayer[row];
            const Names fired = ActionsFiredBy(m_Input, PadBit(Engine::PadView) | PadBit(layer.Button));
            // The target itself is left out: if a profile already has Y on Hatch, Hatch is in
            // m_Alone[0], and seeing it fire with View held is right.
            const bool own = std::ranges::any_of(
                m_Alone[row], [&](const std::string& name) { return name != layer.Target && Holds(fired, name); });
            if (!Holds(fired, layer.Target) || own)
                failures += fmt::format(" View + {} held {};", layer.Label, JoinNames(fired));
        }
        // View by itself must not work a target, or the rows above could pass without their button
        // doing anything.
        const Names view = ActionsFiredBy(m_Input, PadBit(Engine::PadView));
        const bool viewAlone =
            std::ranges::none_of(kLayer, [&](const LayerRow& row) { return Holds(view, row.Target); });
        CheckReport(m_Checker,
                    fmt::format("{}: with View held, Y works the hatch and RB / LB the next / previous camera, never "
                                "their own action ({}){}",
                                m_Name, m_Layer.LogRemaps(), failures),
                    failures.empty() && viewAlone);
    }

    void CheckClashes() {
        const Names clashes = m_Input.DescribeConflicts();
        // Compares lines, not counts: if one clash goes and another comes, both counts may be 2,
        // but the new line stays in the set and fails the check.
        std::set<std::string> added(clashes.begin(), clashes.end());
        for (const std::string& line : m_ClashesBefore) added.erase(line);
        std::string text;
        for (const std::string& line : added) text += " " + line;
        CheckReport(m_Checker,
                    fmt::format("{}: no binding clashes with the layer up that didn't before ({} before, {} during){}",
                                m_Name, m_ClashesBefore.size(), clashes.size(), text),
                    added.empty());
    }

    // Tests the bindings first and then the behaviour, so a button that fires something else is
    // caught and named even if the bindings compare equal. Names are compared in order, which is
    // the input's own action order in both runs.
    void CheckRestored() {
        const bool restored = TakeBindings(m_Input) == m_Before;
        std::string differences;
        for (std::size_t row = 0; row < kLayer.size(); ++row) {
            const Names now = ActionsFiredBy(m_Input, PadBit(kLayer[row].Button));
            if (now != m_Alone[row])
                differences +=
                    fmt::format(" {}: {} (was {});", kLayer[row].Label, JoinNames(now), JoinNames(m_Alone[row]));
        }
        CheckReport(m_Checker,
                    fmt::format("{}: View let go, every binding is back as it was, and Y / RB / LB do their own "
                                "actions again ({} / {} / {}){}",
                                m_Name, JoinNames(m_Alone[0]), JoinNames(m_Alone[1]), JoinNames(m_Alone[2]),
                                differences),
                    restored && differences.empty());
    }

    Checker& m_Checker;
    InputSystem& m_Input;
    std::string m_Name;
    PadLayer m_Layer;
    Bindings m_Before;
    Names m_ClashesBefore;
    std::array<Names, kLayer.size()> m_Alone; ///< What each button does without the layer.
};

void CheckProfiles(Checker& checker) {
    ControlProfileList profiles;
    profiles.Load();
    for (int index = 0; index < static_cast<int>(profiles.Profiles.size()); ++index) {
        // A new input system for each profile, so that one profile's bindings can't carry over
        // into the next. The playing bindings go in first, and the profile is applied on top of
        // them only if they loaded.
        InputSystem input;
        if (!LoadPlayingBindings(input) || !profiles.ApplyControlProfile(index, input)) {
            CheckReport(checker, fmt::format("profile {} loads", index), false);
            continue;
        }
        Idle(input, kPadStep);
        ProfileLayer(checker, input, profiles.CurrentProfile()->DisplayName).Check();
    }
}

/// Holds View for 0.1 s in the cockpit, perhaps presses Y meanwhile, and gives how often that switches the view; -1
/// when the button doesn't work.
int CountViewTaps(const CameraTuning& tuning, bool withLayerButton) {
    // View is down in frames 0 to 11 and up from frame 12, Y is down in frame 4 alone, and frames
    // 12 to 14 leave room for the release to be counted.
    constexpr int kFrames = 15, kRelease = 12, kLayerPress = 4;
    PadPilot pilot(tuning);
    for (int frame = 0; frame < kFrames; ++frame) {
        const bool withY = withLayerButton && frame == kLayerPress;
        pilot.Step((frame < kRelease ? PadBit(Engine::PadView) : 0) | (withY ? PadBit(Engine::PadY) : 0));
        // By the third held frame View must have ToggleCamera down. Without this test, a View
        // button bound to nothing would give 0 switches and look like a pass for the run with Y.
        if (frame == 2 && !pilot.Input.GetAction("ToggleCamera").IsDown()) return -1;
    }
    return pilot.Switches;
}

// The two runs differ only in Y, so 0 with it and 1 without it show that Y is what cancels the
// tap. A -1 from either run fails the check.
void CheckViewTap(Checker& checker, const CameraTuning& tuning) {
    const int withButton = CountViewTaps(tuning, true), alone = CountViewTaps(tuning, false);
    CheckReport(checker,
                fmt::format("View + a layer button in under 0.1 s doesn't switch the view on View's release ({} "
                            "taps); View alone still does ({})",
                            withButton, alone),
                withButton == 0 && alone == 1);
}

} // namespace

int RunPadLayerChecks(const CheckRun& run) {
    Checker checker{"Pad layer"};
    RegisterKyrellControlModels();
    CheckLayerMap(checker);
    CheckProfiles(checker);
    CheckViewTap(checker, run.Camera);
    return checker.Failures;
}
