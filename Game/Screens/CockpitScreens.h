#pragma once

#include "Cockpit/ScreenLayout.h"
#include "Screens/ScreenDrawer.h"

/// Draws the nine displays of a monitor cockpit, each on its glass or, when the drawer isn't on glass, flat over the
/// view. The occluders are what the pilot has before them.
void DrawCockpitScreens(ScreenDrawer& draw, const ScreenReadouts& readouts, const CockpitScreenLayout& layout,
                        std::span<const ScreenOccluder> occluders);
