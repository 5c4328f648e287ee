/*
 * Replays presses through the input system for each control profile and checks that they move the
 * matching buttons on the grips, then checks what the grips cost to draw and how their legends lie
 * on screen. A made-up InputState becomes a list of held action names, that list becomes one flag
 * per grip binding, and the button update turns the flags into deflections. The buttons that went
 * past half travel must be the same set as the flags predict. A profile's presses share one
 * InputSystem, so idling before and after a press separates it from the next. The counters of a
 * replay gather over all its presses and are reported at the end.
 */
#include "Checks/ControlFixtures.h"
#include "Checks/GripFixtures.h"

#include "Cockpit/GripShapes.h"
#include "Controls/ControlProfile.h"
#include "Controls/KyrellControlModel.h"
#include "Controls/PadLayer.h"

#include <cmath>

using namespace DirectX;
using Engine::InputAction;
using Engine::InputState;
using Engine::InputSystem;

namespace {

/// Where a pilot does an action: "right hat", "console hatchHandle", "not diegetic", or nowhere.
std::string GripActionPlace(const Grip& grip, std::string_view action) {
    // The search order decides the answer when an action has several places: left grip, right
    // grip, console, then the list of actions that aren't diegetic. Hand 0 is the left. Callers
    // test for the "left " and "right " prefixes, so keep their wording and the space.
    for (int hand = 0; hand < 2; ++hand)
        for (const GripSpot& spot : grip.Spots)
            if (GripBindsAction(spot, hand, action)) return (hand == 0 ? "left " : "right ") + spot.Id;
    const GripSet& set = SharedGripSet();
    if (const std::string_view control = set.ConsoleControl(action); !control.empty())
        return fmt::format("console {}", control);
    // An empty result means the action has no place at all, which the callers report as missing.
    return std::ranges::find(set.NotDiegetic, action) != set.NotDiegetic.end() ? "not diegetic" : "";
}

/// The buttons' actions that one press works.
std::vector<std::string> HeldActions(InputSystem& input, InputState press) {
    // The press is taken by value because its edges are cleared below while the caller's state
    // stays whole.
    press.FrameTime = kCheckStep;
    Idle(input, kCheckStep);
    std::set<std::string> pressed;
    std::vector<std::string> held;
    // The same press lasts three frames, and an action may report its press in any of them, so one
    // that reacts a frame late still counts.
    for (int frame = 0; frame < 3; ++frame) {
        input.Update(press);
        // KeyPressed and MousePressed mark the moment of going down. They are cleared after the
        // first update, or a held key would look newly pressed on every frame, while KeyDown and
        // MouseDown stay set.
        press.KeyPressed = {};
        press.MousePressed = {};
        for (const InputAction& action : input.Actions())
            if (action.Type == Engine::ActionType::Button && action.IsPressed()) pressed.insert(action.Name);
    }
    // An action must have been pressed during the three frames and still be down after the last.
    // One that fired and let go drops out, and so does one that isn't of the Button type, since
    // only buttons enter the pressed set.
    for (const InputAction& action : input.Actions())
        if (action.IsDown() && pressed.contains(action.Name)) held.push_back(action.Name);
    Idle(input, kCheckStep);
    return held;
}

// A class's name with the grip its cockpit has. The pointer owns nothing: the grip must outlive
// the list.
struct UnitGrip {
    std::string Unit;
    const Grip* Held;
};

/// One control profile's presses, held against the grips of every class.
class PressReplay {
public:
    // Only the profile's name is kept as a copy. The checker, the input system and the units are
    // held by reference and must outlive the replay.
    PressReplay(Checker& checker, InputSystem& input, const std::vector<UnitGrip>& units, std::string profile)
        : m_Checker(checker), m_Input(input), m_Units(units), m_Profile(std::move(profile)) {}

    // The three press passes come before the reports because they fill the counters and messages
    // through Check. CheckPilotActions comes last and presses nothing: it only reads the bindings.
    void Run() {
        PressPad();
        PressLayer();
        PressKeys();
        // The pad pass makes 2 + 12 = 14 presses and the layer pass 3, which is 17, so reaching 20
        // takes at least three actions worked by a key or mouse button.
        CheckReport(
            m_Checker,
            fmt::format("{}: {} replayed presses (the pad's RT, LT, RB, LB, face buttons, d-pad and stick clicks, "
                        "then each grip action's key or mouse button) move exactly their actions' buttons on "
                        "every unit's grips ({} of them reach a grip){}",
                        m_Profile, m_Presses, m_Reaching, m_Failure),
            m_Ok && m_Presses >= 20 && m_Reaching >= 5);
        CheckReport(
            m_Checker,
            fmt::format("{}: every action those presses hold has a button, a console control or is not diegetic "
                        "on every unit{}",
                        m_Profile, ListAfter(": missing", m_Missing)),
            m_Missing.empty());
        CheckPilotActions();
    }

private:
    // Tries one press on every unit, with the unit's grip in both hands. Whole sets of buttons are
    // compared, so a button that stayed still and one that moved without cause both fail.
    void Check(const std::vector<std::string>& held, const std::string& label) {
        ++m_Presses;
        bool reaches = false;
        for (const UnitGrip& unit : m_Units) {
            const std::vector<GripBinding> bindings = ListGripBindings(*unit.Held, *unit.Held);
            // HeldBindings keeps a reference to the bindings, so they need a named local that
            // lives as long as it does.
            const HeldBindings pressed(bindings, held);
            const GripButtons moved = ButtonsMoved(PressGripButtons(pressed)), expected = pressed.Buttons();
            if (moved != expected) {
                m_Ok = false;
                // A later mismatch overwrites this text, so the report shows the last one, while
                // the missing actions below add up.
                m_Failure = fmt::format(" ({} on the {}: {}: {} buttons moved, {} expected)", label, unit.Unit,
                                        unit.Held->Id, moved.size(), expected.size());
            }
            for (const std::string& action : held) {
                const std::string& map = m_Input.GetAction(action).Map;
                // Actions of these two maps need no place on a grip or console.
                if (map == "Prototype" || map == "Menu") continue;
                const std::string place = GripActionPlace(*unit.Held, action);
                if (place.empty()) m_Missing += fmt::format(" {} ({} on the {})", action, label, unit.Unit);
                reaches |= place.starts_with("left ") || place.starts_with("right ");
            }
        }
        // Counted once a press, however many units have the action on a grip, so this can't exceed
        // the number of presses.
        if (reaches) ++m_Reaching;
    }

    static InputState PadPress(std::uint32_t buttons) {
        InputState state;
        state.Pad.Connected = true;
        // The buttons are a bit mask, so a chord is made by joining several bits with "or".
        state.Pad.Buttons = buttons;
        return state;
    }

    void PressPad() {
        using namespace Engine;
        // The triggers are axes and not bits of the button mask, so they are pulled by setting the
        // axis to its full 1 with no button down.
        for (const auto& [name, trigger] : {std::pair{"RT", PadRightTrigger}, std::pair{"LT", PadLeftTrigger}}) {
            InputState state = PadPress(0);
            state.Pad.Axes[trigger] = 1;
            Check(HeldActions(m_Input, state), fmt::format("pad {}", name));
        }
        constexpr std::pair<const char*, PadButton> kButtons[] = {{"RB", PadRightShoulder},
                                                                  {"LB", PadLeftShoulder},
                                                                  {"A", PadA},
                                                                  {"B", PadB},
                                                                  {"X", PadX},
                                                                  {"Y", PadY},
                                                                  {"D-pad up", PadUp},
                                                                  {"D-pad down", PadDown},
                                                                  {"D-pad left", PadLeft},
                                                                  {"D-pad right", PadRight},
                                                                  {"LS click", PadLeftStickClick},
                                                                  {"RS click", PadRightStickClick}};
        for (const auto& [name, button] : kButtons)
            Check(HeldActions(m_Input, PadPress(PadBit(button))), fmt::format("pad {}", name));
    }

    void PressLayer() {
        constexpr std::tuple<const char*, const char*, Engine::PadButton> kLayer[] = {
            {"CameraNext", "RB", Engine::PadRightShoulder},
            {"CameraPrevious", "LB", Engine::PadLeftShoulder},
            {"Hatch", "Y", Engine::PadY}};
        PadLayer layer;
        // The layer is up only for these presses. It is lowered again before PressKeys and
        // CheckPilotActions read the same input system's bindings.
        layer.Raise(m_Input);
        std::string failure;
        bool rightHat = false;
        for (const auto& [action, name, button] : kLayer) {
            const std::vector<std::string> held =
                HeldActions(m_Input, PadPress(PadBit(Engine::PadView) | PadBit(button)));
            Check(held, fmt::format("pad View + {}", name));
            const bool isHeld = std::ranges::find(held, action) != held.end();
            for (const UnitGrip& unit : m_Units) {
                const std::string place = GripActionPlace(*unit.Held, action);
                // Stricter than Check: here "not diegetic" fails too, because these actions must
                // have a button or control a hand can reach, and the chord must really hold the
                // action.
                if (place.empty() || place == "not diegetic" || !isHeld)
                    failure = fmt::format(" (View + {} on the {}: {})", name, unit.Unit,
                                          place.empty()             ? "no button"
                                          : place == "not diegetic" ? place
                                                                    : "not held");
                // One match on either of these two units is enough. With neither in the run this
                // stays false and the report fails.
                rightHat |= (unit.Unit == "Cyclops" || unit.Unit == "Medium") &&
                            std::string_view(action) == "CameraNext" && place.starts_with("right");
            }
        }
        layer.Lower(m_Input);
        CheckReport(
            m_Checker,
            fmt::format("{}: the View layer's View + RB / LB work the camera switch where every unit's grips put "
                        "it (the Foundry's right hat) and View + Y the hatch's console control{}",
                        m_Profile, failure),
            failure.empty() && rightHat);
    }

    void PressKeys() {
        // A set, so an action found on several grips is pressed just once.
        std::set<std::string> names;
        for (const UnitGrip& unit : m_Units)
            for (const GripBinding& binding : ListGripBindings(*unit.Held, *unit.Held)) names.insert(binding.Action);
        for (const std::string& name : names) {
            const InputAction* action = m_Input.FindAction(name);
            // Actions the profile lacks or has switched off are passed over, as are those without
            // a key or mouse binding below. They add nothing to the press count.
            if (!action || !action->Active) continue;
            const auto binding = std::ranges::find_if(action->Bindings, [](const Engine::InputBinding& candidate) {
                return candidate.Type == Engine::BindingType::Key || candidate.Type == Engine::BindingType::MouseButton;
            });
            if (binding == action->Bindings.end()) continue;
            const std::vector<std::string> held = HeldActions(m_Input, PressOf(*binding));
            // Unlike a pad press, this one has a known target, so the action it was made for must
            // be among those held. Check still gets the whole list, as one key may work several
            // actions.
            if (std::ranges::find(held, name) == held.end()) {
                m_Ok = false;
                m_Failure = fmt::format(" ({}'s key didn't hold it)", name);
            }
            Check(held, name);
        }
    }

    static InputState PressOf(const Engine::InputBinding& binding) {
        // The modifiers are only set as down, not as newly pressed, as if they were already held
        // when the main key was struck.
        constexpr std::pair<Engine::BindingModifier, std::size_t> kModifiers[] = {
            {Engine::ModifierCtrl, 0x11}, {Engine::ModifierShift, 0x10}, {Engine::ModifierAlt, 0x12}};
        InputState state;
        for (const auto& [modifier, key] : kModifiers)
            if (binding.Modifiers & modifier) state.KeyDown[key] = 1;
        // A negative code turns into a huge index here, so the size tests below reject it as well.
        // The main key then stays up, and PressKeys reports the action if nothing holds it.
        const auto code = static_cast<std::size_t>(binding.Code);
        if (binding.Type == Engine::BindingType::Key && code < state.KeyDown.size())
            state.KeyDown[code] = state.KeyPressed[code] = 1;
        if (binding.Type == Engine::BindingType::MouseButton && code < state.MouseDown.size())
            state.MouseDown[code] = state.MousePressed[code] = 1;
        return state;
    }

    // Covers bound actions the replay may not have held, such as Drive and Aim, which are let in
    // by name whatever their type.
    void CheckPilotActions() {
        std::string missing;
        for (const InputAction& action : m_Input.Actions()) {
            const bool pilots =
                action.Type == Engine::ActionType::Button || action.Name == "Drive" || action.Name == "Aim";
            if (!pilots || !action.Active || action.Bindings.empty() || action.Map == "Prototype" ||
                action.Map == "Menu" || action.Map == "PowerMenu")
                continue;
            for (const UnitGrip& unit : m_Units)
                if (GripActionPlace(*unit.Held, action.Name).empty())
                    missing += fmt::format(" {} ({})", action.Name, unit.Unit);
        }
        CheckReport(m_Checker,
                    fmt::format("{}: every bound piloting action has a grip button, a console control or is not "
                                "diegetic{}",
                                m_Profile, ListAfter(": missing", missing)),
                    missing.empty());
    }

    Checker& m_Checker;
    InputSystem& m_Input;
    const std::vector<UnitGrip>& m_Units;
    std::string m_Profile;
    int m_Presses = 0, m_Reaching = 0;
    bool m_Ok = true;
    std::string m_Failure, m_Missing;
};

// The empty second argument names no faction style, so the grip comes from the cockpit itself or
// the default.
std::vector<UnitGrip> UnitGrips(const CheckRun& run) {
    std::vector<UnitGrip> units;
    for (const MechClass& mechClass : run.Classes)
        units.push_back({mechClass.Name, &SharedGripSet().GripFor(CockpitFor(mechClass.Name), {})});
    return units;
}

} // namespace

ControlDeflections PressGripButtons(const HeldBindings& held) {
    // Starts with all buttons at rest. The length of the hold is 24 times kCheckStep, so a change
    // to that step changes it too.
    ControlDeflections controls;
    for (int frame = 0; frame < 24; ++frame)
        GripButtonPresses(controls, held.Bindings, held.Held, SharedGripSet().Tuning, kCheckStep);
    return controls;
}

GripButtons ButtonsMoved(const ControlDeflections& controls) {
    GripButtons moved;
    for (std::size_t hand = 0; hand < 2; ++hand)
        for (std::size_t spot = 0; spot < kGripSpots; ++spot) {
            const XMFLOAT2& hat = controls.Hat[hand][spot];
            // A hat counts by its larger axis in either direction: at (0, -0.8) it has moved, at
            // (0.3, 0.4) it hasn't. Direction is lost here, so MovedRightWay checks it apart.
            if (std::max({controls.Press[hand][spot], std::abs(hat.x), std::abs(hat.y)}) > 0.5f)
                moved.insert(static_cast<int>(hand * kGripSpots + spot));
        }
    return moved;
}

void CheckGripPresses(Checker& checker, const CheckRun& run) {
    RegisterKyrellControlModels();
    const std::vector<UnitGrip> units = UnitGrips(run);
    ControlProfileList profiles;
    profiles.Load();
    for (int index = 0; index < static_cast<int>(profiles.Profiles.size()); ++index) {
        // A new input system for each profile keeps one profile's bindings out of the next. A
        // profile that won't load is reported and skipped, and the others still run.
        InputSystem input;
        if (!LoadPlayingBindings(input) || !profiles.ApplyControlProfile(index, input)) {
            CheckReport(checker, fmt::format("profile {} loads for the replay", index), false);
            continue;
        }
        Idle(input, kCheckStep);
        PressReplay(checker, input, units, profiles.CurrentProfile()->Id).Run();
    }
}

void CheckGripBudgets(Checker& checker, const CheckRun& run) {
    GreyboxParts parts;
    int most = 0;
    std::string where;
    for (const UnitGrip& unit : UnitGrips(run)) {
        parts.clear();
        const int count =
            DrawCockpitGrips(CockpitKindOf(unit.Unit), XMMatrixIdentity(), HoldGrip(unit.Held), {}, 1, {}, parts);
        if (count > most) {
            most = count;
            where = unit.Unit;
        }
    }
    // The lower bound makes the check fail when nothing was drawn or the run has no classes.
    CheckReport(checker, fmt::format("the grips are at most {} draw items a cockpit (the {}; budget 60)", most, where),
                most >= 1 && most <= 60);

    constexpr int kFrames = 2000;
    const Grip& grip = SharedGripSet().DefaultGrip();
    ControlDeflections controls = HoldGrip(&grip);
    const std::vector<GripBinding> bindings = ListGripBindings(grip, grip);
    std::vector<std::uint8_t> held(bindings.size());
    const double start = ThreadMilliseconds();
    for (std::size_t frame = 0; frame < kFrames; ++frame) {
        // Flips one flag a frame and goes on to the next binding every 30 frames, so the buttons
        // keep moving while timed. With 4 bindings, frames 0 to 29 flip the first, 30 to 59 the
        // second, and frame 120 is back at the first. The test for empty avoids a division by
        // zero.
        if (!held.empty()) held[frame / 30 % held.size()] ^= 1;
        GripButtonPresses(controls, bindings, held, SharedGripSet().Tuning, kCheckStep);
        parts.clear();
        DrawCockpitGrips(CockpitKind::Monitor, XMMatrixIdentity(), controls, {}, 1, {}, parts);
    }
    // The average over all frames: a budget of 0.02 ms allows 40 ms for the 2000.
    const double cost = (ThreadMilliseconds() - start) / kFrames;
    CheckReport(
        checker,
        fmt::format("the buttons' update and both grips' drawing cost {:.4f} ms a frame on the CPU (budget 0.02)",
                    cost),
        cost < 0.02 && !parts.empty());
}

void CheckGripLegends(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning) {
    CockpitView view(cyclops, tuning);
    view.Camera.Look.Held = true;
    // The look is turned down before the step, and the labels are made from the camera after it.
    view.Camera.AddLook(0, 35);
    view.Step();
    const std::vector<GripLegendLabel> labels =
        GripLegendLabels(CockpitKind::Monitor, {}, XMLoadFloat4x4(&view.Camera.Cabin), view.ViewProjection(),
                         view.Camera.Position, 1920, 1080, {});

    // How far two boxes reach into each other along one axis.
    const auto overlap = [](float a, float sizeA, float b, float sizeB) {
        // Negative when there is a gap. A box at 10 of size 20 and one at 25 of size 10 give
        // min(30, 35) - max(10, 25) = 5.
        return std::min(a + sizeA, b + sizeB) - std::max(a, b);
    };
    const auto width = [](const GripLegendLabel& label) {
        // An estimate from the number of characters, not a measured text: five characters at size
        // 10 take 31 + 4 = 35 pixels.
        return 0.62f * label.Size * static_cast<float>(label.Legend.size()) + 4;
    };
    const auto height = [](const GripLegendLabel& label) { return 1.25f * label.Size + 3; };
    bool apart = true;
    // With no labels the smallest size reads 0 and fails the last report, instead of showing the
    // starting 99.
    float smallest = labels.empty() ? 0.0f : 99.0f;
    std::string texts;
    for (std::size_t i = 0; i < labels.size(); ++i) {
        smallest = std::min(smallest, labels[i].Size);
        texts += " " + labels[i].Legend;
        // Compares each pair once. Two boxes are apart if they overlap by no more than half a
        // pixel on at least one axis. Sharing a row or a column alone is fine.
        for (std::size_t j = 0; j < i; ++j)
            apart &= overlap(labels[i].X, width(labels[i]), labels[j].X, width(labels[j])) <= 0.5f ||
                     overlap(labels[i].Y, height(labels[i]), labels[j].Y, height(labels[j])) <= 0.5f;
    }
    CheckReport(checker, "the legends don't overlap each other", apart);
    CheckReport(
        checker,
        fmt::format("looking 35 degrees down (at the hands) from the Cyclops's seat, {} legends face you at 1080p "
                    "(smallest {:.0f} px):{}",
                    labels.size(), smallest, texts),
        labels.size() >= 4 && smallest >= 9);
}
