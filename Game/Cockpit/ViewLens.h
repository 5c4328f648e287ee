#pragma once

#include "Cockpit/LensState.h"

#include <cstdint>

enum class ViewLensMode : std::int32_t { None, WholeView, MainScreen };

/// What decides whether the player sees the weather on the lens.
struct ViewLensInput {
    bool CockpitView = true;     ///< Not the chase view.
    bool MonitorCockpit = false; ///< The camera's picture is on a screen.
    bool ScreenInSight = true;
    bool CameraLost = false;
    float HatchOpen = 0;
    bool LensPass = true; ///< The renderer's lens quality isn't off.
    LensEffects Effects = LensEffects::Full;
};

struct ViewLensTarget {
    ViewLensMode Mode = ViewLensMode::None; ///< Where the weather goes.
    bool WithStatic = false;                ///< The camera's faults are drawn by the lens pass.
};

inline ViewLensTarget ChooseViewLens(const ViewLensInput& input) {
    const bool monitor = input.CockpitView && input.MonitorCockpit;
    ViewLensTarget target;
    target.WithStatic = input.LensPass && !monitor && (input.CockpitView || input.HatchOpen >= 0.5f);
    if (input.CockpitView && input.LensPass && input.Effects != LensEffects::Off && input.HatchOpen <= 0.02f &&
        !input.CameraLost && (!monitor || input.ScreenInSight))
        target.Mode = monitor ? ViewLensMode::MainScreen : ViewLensMode::WholeView;
    return target;
}
