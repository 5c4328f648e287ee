#pragma once

#include "Checks/CockpitFixtures.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

// What the checks of the grips share, and the parts of their suite.

/// A button of either hand: hand x 6 + spot.
using GripButtons = std::set<int>;

/// The bindings of a pair of grips, with those held that do certain actions.
struct HeldBindings {
    HeldBindings(const std::vector<GripBinding>& bindings, const std::vector<std::string>& actions)
        : Bindings(bindings), Held(bindings.size()) {
        for (std::size_t i = 0; i < bindings.size(); ++i)
            Held[i] = std::ranges::find(actions, bindings[i].Action) != actions.end();
    }
    /// Those that should move.
    GripButtons Buttons() const {
        GripButtons buttons;
        for (std::size_t i = 0; i < Bindings.size(); ++i)
            if (Held[i]) buttons.insert(Bindings[i].Hand * kGripSpots + Bindings[i].Spot);
        return buttons;
    }

    const std::vector<GripBinding>& Bindings;
    std::vector<std::uint8_t> Held;
};

/// The controls after the bindings were held for a fifth of a second.
ControlDeflections PressGripButtons(const HeldBindings& held);
GripButtons ButtonsMoved(const ControlDeflections& controls);

/// Every control profile's presses against every class's grips.
void CheckGripPresses(Checker& checker, const CheckRun& run);
void CheckGripBudgets(Checker& checker, const CheckRun& run);
void CheckGripLegends(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning);
