#pragma once

#include "Controls/CameraTuning.h"
#include "Mech/MechClass.h"

#include <span>
#include <string_view>

/// What the suites are given.
struct CheckRun {
    std::span<const MechClass> Classes; ///< As the game loaded them.
    const CameraTuning& Camera;         ///< Of the Classic control profile.
    bool RecordGolden = false;          ///< Write the controls' golden file instead of comparing with it.

    /// A copy of the first class called "Medium", the built-in design without one. Most suites measure with it.
    MechClass Medium() const;
    /// The same under another name, which then begins the lines of its checks.
    MechClass MediumAs(std::string_view name) const;
};

/// Runs every self-check suite of the game in its fixed order and gives the number of expectations that failed.
int RunAllChecks(std::span<const MechClass> classes, const CameraTuning& classicCamera, bool recordGolden);
