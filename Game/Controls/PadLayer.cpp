/*
 * Lends the pad bindings of layer actions to their target actions and undoes it later. Raise goes
 * through the actions by name, takes each lent input away from the other active actions, then adds
 * it to the target. It notes both kinds of change in Taken and Given, which Lower works back
 * through and then clears. Both do nothing when the layer is already in the state asked for.
 */
#include "Controls/PadLayer.h"

#include "Mech/GameLog.h"

#include <algorithm>

using Engine::InputAction;
using Engine::InputBinding;
using Engine::InputSystem;

namespace {

constexpr std::string_view kLayerMap = "CockpitLayer";
constexpr std::string_view kPrefix = "Layer";

bool Holds(const std::vector<InputBinding>& bindings, const InputBinding& binding) {
    return std::ranges::any_of(bindings, [&](const InputBinding& b) { return b.SameInput(binding); });
}

} // namespace

std::string_view LayerTarget(const InputAction& action) {
    const std::string_view name = action.Name;
    // The bare word "Layer" is refused, since its target would be empty. The text returned points
    // into the action's name and lives no longer than that.
    const bool belongs = action.Map == kLayerMap && name.size() > kPrefix.size() && name.starts_with(kPrefix);
    return belongs ? name.substr(kPrefix.size()) : std::string_view{};
}

void PadLayer::Raise(InputSystem& input) {
    if (Raised) return;
    Raised = true;
    Taken.clear();
    Given.clear();

    std::vector<std::string> names;
    for (const InputAction& action : input.Actions()) names.push_back(action.Name);
    // Names are looked up afresh, so no reference has to last while the binding lists change.
    for (const std::string& name : names) {
        const InputAction& layer = *input.FindAction(name);
        const std::string_view target = LayerTarget(layer);
        if (target.empty() || !input.FindAction(target)) continue;
        const std::vector<InputBinding> lent = layer.Bindings;
        for (const InputBinding& binding : lent) {
            if (!binding.IsPad()) continue;
            TakeFromOthers(input, names, target, binding);
            std::vector<InputBinding>& bindings = input.FindAction(target)->Bindings;
            // A binding that the target already has isn't noted in Given, or Lower would remove
            // the player's own.
            if (Holds(bindings, binding)) continue;
            bindings.push_back(binding);
            Given.push_back({std::string(target), binding});
        }
    }
}

/// While the layer is up, its buttons work nothing else.
void PadLayer::TakeFromOthers(InputSystem& input, const std::vector<std::string>& names, std::string_view target,
                              const InputBinding& binding) {
    for (const std::string& name : names) {
        InputAction& action = *input.FindAction(name);
        if (name == target || action.Map == kLayerMap || !input.IsMapActive(action.Map)) continue;
        // From the back, so that an erase doesn't shift the entries still to be checked.
        for (std::size_t index = action.Bindings.size(); index-- > 0;) {
            if (!action.Bindings[index].SameInput(binding)) continue;
            Taken.push_back({name, action.Bindings[index], index});
            action.Bindings.erase(action.Bindings.begin() + static_cast<std::ptrdiff_t>(index));
        }
    }
}

void PadLayer::Lower(InputSystem& input) {
    if (!Raised) return;
    Raised = false;
    // Lent bindings come off first, so the noted positions are applied to lists without them.
    for (const Lent& given : Given) {
        InputAction* action = input.FindAction(given.Action);
        if (!action) continue;
        const auto binding = std::ranges::find(action->Bindings, given.Binding);
        if (binding != action->Bindings.end()) action->Bindings.erase(binding);
    }
    // Backwards, so that every index means what it meant.
    for (auto taken = Taken.rbegin(); taken != Taken.rend(); ++taken) {
        InputAction* action = input.FindAction(taken->Action);
        if (!action || std::ranges::find(action->Bindings, taken->Binding) != action->Bindings.end()) continue;
        // The list may have become shorter since; the binding then goes to its end.
        const std::size_t index = std::min(taken->Index, action->Bindings.size());
        action->Bindings.insert(action->Bindings.begin() + static_cast<std::ptrdiff_t>(index), taken->Binding);
    }
    Taken.clear();
    Given.clear();
    LogGame("Pad layer: down");
}

// Gives text only between Raise and Lower, which empties both lists. A button taken from two
// actions reads like "Hatch <- button (from Fire, Jump)".
std::string PadLayer::LogRemaps() const {
    std::string text;
    for (const Lent& given : Given) {
        if (!text.empty()) text += "; ";
        text += given.Action + " <- " + Engine::BindingToString(given.Binding);
        std::string sources;
        for (const Lent& taken : Taken)
            if (taken.Binding.SameInput(given.Binding)) sources += (sources.empty() ? "" : ", ") + taken.Action;
        if (!sources.empty()) text += " (from " + sources + ")";
    }
    return text;
}
