#pragma once

#include "Screens/ScreenDrawer.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

class StartupState;

// What each display of a monitor cockpit shows. A panel fills its canvas; the dispatcher has already decided that the
// display has power and that nothing else is to be seen on it.

/// At the outer edges of the displays on the console, of their width: the pilot's hands on the sticks hide that much.
constexpr float kHandRoom = 0.16f;

void DrawMainOverlay(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawHeadingTape(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawSensorScreen(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawStatusScreen(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawWeaponsDisplay(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawMissionDisplay(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawSpeedGauge(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawHeatGauge(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);

/// The seven sections of a mech as boxes: the frame is the front armour, the core the structure, and the bars at the
/// core's sides are the side and rear armour.
void DrawArmourDiagram(ScreenDrawer& draw, const Engine::UI::Rect& rect, const MechHealth& health, bool dimmed);

// ---- In place of a panel, while the mech starts ----

/// The logo and the boot text of the main screen. The level is the screen's brightness.
void DrawBootText(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts, float level);
/// "STANDBY SENSORS", or "INIT" and a bar once the system starts.
void DrawStandbyPanel(ScreenDrawer& draw, const Engine::UI::Rect& canvas, std::string_view system, float progress,
                      float clock);
void DrawStartupChecklist(ScreenDrawer& draw, const Engine::UI::Rect& canvas, const ScreenReadouts& readouts);
void DrawBriefingTextPanel(ScreenDrawer& draw, const Engine::UI::Rect& canvas, std::string_view title,
                           std::span<const std::string> lines, std::string_view subtitle = {});

// ---- Brightness ----

/// 0 dark .. 1 on; screens go and come one after another.
float ScreenPowerLevel(int display, const StartupState& startup, float clock);
/// How far the outside is to be seen through the main screen.
float MainScreenBootFade(const StartupState& startup);
