/*
 * Turns the input of each frame into the state of named actions. Update first settles which maps
 * are active, which modifiers are held and which plain keys are hidden, then runs a capture if one
 * is on, and at last has UpdateAction add up what Evaluate gives for each binding. Those steps
 * depend on each other's results in that order, and the pad state is stored at the end for the
 * next frame's comparison. The remaining methods manage the stack of contexts, build the texts of
 * prompts and find bindings that clash.
 */
#include "Input/InputSystem.h"

#include "Core/Log.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace Engine {

namespace {

// The virtual-key codes for either side's key, not the separate left and right ones.
constexpr std::size_t kShift = 16, kCtrl = 17, kAlt = 18;
// How far a trigger or stick must go to count as down. Values below it still reach X and Y.
constexpr float kAxisDown = 0.5f;

bool Contains(const std::vector<std::string>& names, std::string_view name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

} // namespace

// ---- Reading actions ----

InputAction* InputSystem::FindAction(std::string_view name) {
    const auto found = m_ActionIndices.find(name);
    // The pointer leads into m_Actions and is good only until another bindings file adds actions.
    return found == m_ActionIndices.end() ? nullptr : &m_Actions[found->second];
}

const InputAction* InputSystem::FindAction(std::string_view name) const {
    // The lookup changes nothing, and the result is const again on return, so one version of the
    // search serves both.
    return const_cast<InputSystem*>(this)->FindAction(name);
}

// Always gives an action, so callers needn't test for null: an unknown name gets one shared
// default action. The warning comes once for each name, as callers may ask every frame.
const InputAction& InputSystem::GetAction(std::string_view name) const {
    if (const InputAction* action = FindAction(name)) return *action;

    static const InputAction s_None;
    static std::set<std::string, std::less<>> s_Told;
    if (s_Told.emplace(name).second) Log(LogLevel::Warn, LogCategory::Core, "Input: no action named '{}'", name);
    return s_None;
}

// ---- Contexts ----

void InputSystem::SetActiveMap(std::string_view name) {
    // Setting the same name again must not mark a change, or a caller doing so each frame would
    // keep Update from ever resting.
    if (!m_Stack.empty() && m_Stack.back() == name) return;
    m_ContextsChanged = true;
    if (m_Stack.empty())
        m_Stack.emplace_back(name);
    else
        m_Stack.back() = name;
}

void InputSystem::PushContext(std::string_view name) {
    m_Stack.emplace_back(name);
    m_ContextsChanged = true;
}

void InputSystem::PopContext(std::string_view name) {
    // Only the top can be popped, so pushes and pops must nest. A wrong name is logged and changes
    // nothing, which keeps one faulty caller from removing another's context.
    if (m_Stack.empty() || m_Stack.back() != name) {
        Log(LogLevel::Warn, LogCategory::Core, "Input: popping context '{}', but '{}' is on top", name,
            m_Stack.empty() ? std::string() : m_Stack.back());
        return;
    }
    m_Stack.pop_back();
    m_ContextsChanged = true;
}

bool InputSystem::IsMapActive(std::string_view name) const {
    return Contains(m_ActiveMaps, name);
}

void InputSystem::AddMapsOf(std::string_view name) {
    const auto context = std::find_if(m_Contexts.begin(), m_Contexts.end(),
                                      [&](const InputContext& candidate) { return candidate.Name == name; });
    // A name that is no context is taken as that of a single map, so maps can be activated without
    // declaring a context for each.
    if (context == m_Contexts.end())
        m_ActiveMaps.emplace_back(name);
    else
        m_ActiveMaps.insert(m_ActiveMaps.end(), context->Maps.begin(), context->Maps.end());
}

// Rebuilds m_ActiveMaps only after a change and tells whether it did. Without a modal context
// these are the global maps and those of the stack's top; with one, the "always" maps and those of
// the modal context, while the stack waits unused.
bool InputSystem::CollectActiveMaps() {
    // The exchange stands first so that the flag is cleared in each case. ModalContext has no flag
    // of its own and is compared with its last value instead.
    if (!std::exchange(m_ContextsChanged, false) && ModalContext == m_LastModalContext) return false;
    m_LastModalContext = ModalContext;
    m_ActiveMaps.clear();
    for (const InputMap& map : m_Maps)
        if (ModalContext.empty() ? map.Global : map.Always) m_ActiveMaps.push_back(map.Name);
    if (!ModalContext.empty())
        AddMapsOf(ModalContext);
    else if (!m_Stack.empty())
        AddMapsOf(m_Stack.back());
    return true;
}

// ---- Each frame ----

void InputSystem::FindHiddenInputs() {
    // A chord in reach takes its key away from plain bindings: while Ctrl is held and an active
    // action has Ctrl+S, the action on plain S must not fire as well. Needs the active maps and
    // m_Modifiers of this frame.
    m_HiddenKeys.reset();
    m_HiddenButtons.reset();
    if (m_Modifiers == 0) return;
    for (const InputAction& action : m_Actions) {
        if (!IsMapActive(action.Map)) continue;
        for (const InputBinding& binding : action.Bindings) {
            // Only chords whose modifiers are all held hide their key: with Ctrl alone held,
            // Ctrl+Shift+S leaves plain S free.
            if (binding.Modifiers == 0 || (binding.Modifiers & ~m_Modifiers) != 0 || binding.Code < 0) continue;
            const auto code = static_cast<std::size_t>(binding.Code);
            if (binding.Type == BindingType::Key && code < m_HiddenKeys.size()) m_HiddenKeys.set(code);
            if (binding.Type == BindingType::MouseButton && code < m_HiddenButtons.size()) m_HiddenButtons.set(code);
        }
    }
}

void InputSystem::Update(const InputState& state) {
    UsingPad = state.UsingPad;
    PadLabelStyle = state.LastPadStyle;

    // The first update without input releases the actions, the second brings them to rest.
    const bool contextsChanged = CollectActiveMaps();
    // A change of contexts counts as work even without input, since it changes which actions are
    // active.
    const bool idle = !contextsChanged && !m_Capturing && !m_Captured && state.IsIdle();
    // Quiet frames raise the count from 0 to 1 to 2, and the third one returns here. Any other
    // frame sets it back to 0.
    if (idle && m_IdleUpdates == 2) return;
    m_IdleUpdates = idle ? m_IdleUpdates + 1 : 0;

    m_Modifiers = static_cast<std::uint8_t>((state.KeyDown[kCtrl] ? ModifierCtrl : 0) |
                                            (state.KeyDown[kShift] ? ModifierShift : 0) |
                                            (state.KeyDown[kAlt] ? ModifierAlt : 0));
    // Must follow the modifiers and come before the actions, whose Evaluate reads the hidden sets.
    FindHiddenInputs();

    // CaptureKey puts m_Modifiers into the binding and CapturePad compares with the last frame's
    // buttons, so this stands between the two assignments.
    if (m_Capturing) StepCapture(state);
    // A captured binding goes on blocking until it is taken, so the key just chosen doesn't also
    // set off an action.
    const bool blocked = m_Capturing || m_Captured.has_value();
    for (InputAction& action : m_Actions) UpdateAction(action, state, blocked);

    m_PreviousPadButtons = state.Pad.Buttons;
    m_PreviousPadAxes = state.Pad.Axes;
}

// Reads one binding as down, pressed and a scaled value, without regard to the action's type or
// the binding's part. A binding that is out of range, hidden or blocked gives the resting result.
InputSystem::Evaluation InputSystem::Evaluate(const InputBinding& binding, const InputState& state) const {
    Evaluation result;
    // A negative code becomes a huge number here and fails the range checks below.
    const auto code = static_cast<std::size_t>(binding.Code);
    const auto& axes = state.Pad.Axes;
    switch (binding.Type) {
    case BindingType::None:
        break;
    case BindingType::MouseMove:
        result = {state.MouseX != 0 || state.MouseY != 0, false, state.MouseX, state.MouseY};
        break;
    case BindingType::MouseWheel:
        // A wheel can't be held, so a frame in which it turns is both down and pressed.
        result = {state.Wheel != 0, state.Wheel != 0, state.Wheel, 0};
        break;
    case BindingType::PadButton:
        if (code >= kPadButtons) break;
        result.Down = (state.Pad.Buttons >> code & 1) != 0;
        result.Pressed = result.Down && (m_PreviousPadButtons >> code & 1) == 0;
        result.X = result.Down ? 1.0f : 0.0f;
        break;
    case BindingType::PadAxis:
        if (code >= kPadAxes) break;
        result.X = axes[code];
        result.Down = std::abs(result.X) > kAxisDown;
        // Pressed means crossing the threshold: from 0.4 to 0.6 is a press, from 0.6 to 0.7 is
        // not.
        result.Pressed = result.Down && std::abs(m_PreviousPadAxes[code]) <= kAxisDown;
        break;
    case BindingType::PadStick:
        if (code > 1) break;
        result.X = axes[code * 2];
        result.Y = axes[code * 2 + 1];
        // Measures the push in any direction: 0.4 on both axes is about 0.57 and counts as down,
        // though neither axis would alone.
        result.Down = std::hypot(result.X, result.Y) > kAxisDown;
        result.Pressed =
            result.Down && std::hypot(m_PreviousPadAxes[code * 2], m_PreviousPadAxes[code * 2 + 1]) <= kAxisDown;
        break;
    case BindingType::Key:
    case BindingType::MouseButton: {
        const bool key = binding.Type == BindingType::Key;
        if (code >= (key ? state.KeyDown.size() : state.MouseDown.size())) break;
        // While keys are blocked, chords with Ctrl or Alt still work. Shift alone isn't enough, as
        // Shift and a letter is ordinary typing.
        if (key && KeysBlocked && !(binding.Modifiers & (ModifierCtrl | ModifierAlt))) break;
        // The binding's modifiers must all be held, but others may be too: Ctrl+S also answers to
        // Ctrl+Shift+S.
        if ((binding.Modifiers & ~m_Modifiers) != 0) break;
        if (binding.Modifiers == 0 && (key ? m_HiddenKeys[code] : m_HiddenButtons[code])) break;
        result.Down = key ? state.KeyDown[code] : state.MouseDown[code];
        result.Pressed = key ? state.KeyPressed[code] : state.MousePressed[code];
        result.X = result.Down || result.Pressed ? 1.0f : 0.0f;
        break;
    }
    }
    // Turns a speed into this frame's share: a stick at 1 with a scale of 90 gives 1.8 in a frame
    // of 0.02 seconds. Down and Pressed were settled before and don't depend on the scale.
    const float factor = binding.PerSecond ? state.FrameTime : 1;
    result.X *= factor * binding.ScaleX;
    result.Y *= factor * binding.ScaleY;
    return result;
}

void InputSystem::UpdateAction(InputAction& action, const InputState& state, bool blocked) const {
    // Kept before the reset below, as Released is the change from down to up.
    const bool wasDown = action.Down;
    // Blocked actions and those of inactive maps are still evaluated; only Active tells them
    // apart. Down therefore stays true to the device across a change of contexts.
    action.Active = !blocked && IsMapActive(action.Map);
    action.Down = action.Pressed = false;
    action.X = action.Y = 0;
    for (const InputBinding& binding : action.Bindings) {
        const Evaluation input = Evaluate(binding, state);
        action.Down |= input.Down;
        action.Pressed |= input.Pressed;

        // The share of a source with two axes that a "y" part means; others only have an x.
        const bool twoAxes = binding.Type == BindingType::MouseMove || binding.Type == BindingType::PadStick;
        const float y = twoAxes ? input.Y : input.X;
        const BindingPart part = binding.Part;
        if (action.Type == ActionType::Button) {
            // The strongest binding counts, not the sum, so two keys held together still give 1.
            action.X = std::max(action.X, std::abs(input.X));
        } else if (action.Type == ActionType::Axis) {
            // Opposite directions cancel out: with a "left" and a "right" key both held, -1 and 1
            // give 0. Every other part adds.
            if (part == BindingPart::Down || part == BindingPart::Left)
                action.X -= input.X;
            else
                action.X += part == BindingPart::Y ? y : input.X;
        } else {
            // Keys and buttons carry their value in X, so Up and Down move Y by input.X. The sum
            // isn't normalised: "up" and "right" together give (1, 1), longer than 1.
            switch (part) {
            case BindingPart::All:
                action.X += input.X;
                action.Y += input.Y;
                break;
            case BindingPart::Up:
                action.Y += input.X;
                break;
            case BindingPart::Down:
                action.Y -= input.X;
                break;
            case BindingPart::Left:
                action.X -= input.X;
                break;
            case BindingPart::Right:
            case BindingPart::X:
                action.X += input.X;
                break;
            case BindingPart::Y:
                action.Y += y;
                break;
            }
        }
    }
    // A vector is also down for values under kAxisDown, such as a stick at 0.2. This must come
    // before Released is worked out.
    if (action.Type == ActionType::Vector2) action.Down |= action.X != 0 || action.Y != 0;
    action.Released = wasDown && !action.Down;
}

// ---- Texts ----

std::string InputSystem::BindingText(std::string_view name, bool pad) const {
    const InputAction* action = FindAction(name);
    if (!action) return "-";
    const bool playStation = PadLabelStyle == PadStyle::PlayStation;

    // Up, left, down and right, each by its first binding.
    std::array<std::string, 4> parts;
    for (const InputBinding& binding : action->Bindings) {
        // Only bindings for the asked kind of device count: pad, or keyboard and mouse.
        if (binding.Type == BindingType::None || binding.IsPad() != pad) continue;
        int slot = 0;
        switch (binding.Part) {
        case BindingPart::Up:
            slot = 0;
            break;
        case BindingPart::Left:
            slot = 1;
            break;
        case BindingPart::Down:
            slot = 2;
            break;
        case BindingPart::Right:
            slot = 3;
            break;
        default:
            // A binding without a direction stands for the whole action, so it is the answer at
            // once, even if directions were found before it.
            return BindingDisplayName(binding, playStation);
        }
        std::string& text = parts[static_cast<std::size_t>(slot)];
        if (text.empty()) text = BindingDisplayName(binding, playStation);
    }

    // Four single characters run together as "WASD", anything else gets slashes:
    // "Up/Left/Down/Right". An empty slot has size 0, so fewer than four directions get slashes
    // too.
    const bool letters =
        std::all_of(parts.begin(), parts.end(), [](const std::string& text) { return text.size() == 1; });
    std::string result;
    for (const std::string& text : parts) {
        if (text.empty()) continue;
        if (!result.empty() && !letters) result += '/';
        result += text;
    }
    return result.empty() ? "-" : result;
}

std::string InputSystem::KeyLabel(std::string_view name) const {
    // Actions go first. Otherwise the name may be a fixed pad input such as "Pad.A", shown with
    // the label of the player's pad; other unknown names end as "-".
    if (!FindAction(name))
        if (const std::optional<InputBinding> fixed = ParseBindingText(name); fixed && fixed->IsPad())
            return BindingDisplayName(*fixed, PadLabelStyle == PadStyle::PlayStation);
    return BindingText(name, UsingPad);
}

std::string InputSystem::PromptText(const std::vector<std::pair<std::string, std::string>>& prompts) const {
    std::string result;
    for (const auto& [action, label] : prompts) {
        const std::string binding = BindingText(action, UsingPad);
        // Prompts for actions with no binding on the current device are left out. The rest read
        // like "[E] Open   [F] Use".
        if (binding != "-") result += fmt::format("{}[{}] {}", result.empty() ? "" : "   ", binding, label);
    }
    return result;
}

// Replaces each "<key=Name>" by its label: "Press <key=Jump>" becomes "Press Space" if Jump is on
// the space bar. Inserted labels aren't searched again, as only the remaining text is.
std::string InputSystem::PromptText(std::string_view text) const {
    constexpr std::string_view kOpen = "<key=";
    std::string result;
    for (;;) {
        const std::size_t open = text.find(kOpen);
        const std::size_t close = open == std::string_view::npos ? open : text.find('>', open);
        // No tag is left, or one lacks its ">": the rest is copied as it stands.
        if (close == std::string_view::npos) return result.append(text);
        const std::size_t name = open + kOpen.size();
        result.append(text.substr(0, open)).append(KeyLabel(text.substr(name, close - name)));
        text.remove_prefix(close + 1);
    }
}

// ---- Changing bindings ----

bool InputSystem::CanConflict(const InputAction& a, const InputAction& b) const {
    // Two actions clash only if both can be active at once: in the same map, with either map
    // global, or with both maps in one context. Actions that share their keys on purpose are left
    // out.
    if (a.SharesKeys || b.SharesKeys) return false;
    if (a.Map == b.Map) return true;
    for (const InputMap& map : m_Maps)
        if (map.Global && (map.Name == a.Map || map.Name == b.Map)) return true;
    return std::any_of(m_Contexts.begin(), m_Contexts.end(), [&](const InputContext& context) {
        return Contains(context.Maps, a.Map) && Contains(context.Maps, b.Map);
    });
}

// Lists the other actions that already use this input. SameInput ignores part and scale, so the
// same key with another direction still counts. The pointers lead into m_Actions and last only
// until more actions are loaded.
std::vector<const InputAction*> InputSystem::FindConflicts(const InputAction& action,
                                                           const InputBinding& binding) const {
    std::vector<const InputAction*> conflicts;
    if (binding.Type == BindingType::None || binding.Type == BindingType::MouseMove) return conflicts;
    for (const InputAction& other : m_Actions) {
        const bool shared = std::any_of(other.Bindings.begin(), other.Bindings.end(),
                                        [&](const InputBinding& candidate) { return candidate.SameInput(binding); });
        // Compared by name, not by address, so the action passed in may be a copy.
        if (shared && other.Name != action.Name && CanConflict(action, other)) conflicts.push_back(&other);
    }
    return conflicts;
}

std::vector<std::string> InputSystem::DescribeConflicts() const {
    std::vector<std::string> lines;
    // Each clash turns up twice, once from either side. All actions lie in one vector, so
    // comparing addresses keeps only the pair in which the other one comes later.
    for (const InputAction& action : m_Actions)
        for (const InputBinding& binding : action.Bindings)
            for (const InputAction* other : FindConflicts(action, binding))
                if (other > &action)
                    lines.push_back(fmt::format("{} and {}: {}", action.Name, other->Name, BindingToString(binding)));
    return lines;
}

// An empty name resets all actions; an unknown one does nothing.
void InputSystem::ResetBindings(std::string_view name) {
    for (InputAction& action : m_Actions)
        if (name.empty() || action.Name == name) action.Bindings = action.DefaultBindings;
}

} // namespace Engine
