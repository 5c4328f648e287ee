#pragma once

#include "Cockpit/ScreenLayout.h"
#include "Screens/ScreenDrawer.h"

/// How much of the outside the main screen lets the pilot see, 0..1. Past the open hatch he sees all of it.
float MainScreenLight(const ScreenReadouts& readouts);

/// Draws the nine displays of a monitor cockpit, each on its glass or, when the drawer isn't on glass, flat over the
/// view. The occluders are what the pilot has before them.
void DrawCockpitScreens(ScreenDrawer& draw, const ScreenReadouts& readouts, const CockpitScreenLayout& layout,
                        std::span<const ScreenOccluder> occluders);
