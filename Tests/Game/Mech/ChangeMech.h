#pragma once

#include "Mech/MechController.h"

/// Changes what is true of a mech in the middle of a test: ChangeMech(mech, [](MechState& state) { state.Speed = 3; }).
template <typename Change>
void ChangeMech(MechController& mech, Change&& change) {
    MechState state = mech.State();
    change(state);
    mech = state;
}
