#pragma once

#include "Checks/CheckDispatcher.h"

struct Campaign;
struct Checker;

// The suites of the menus: they read the menus' data, and press their buttons without a window.

/// The settings file, graphics presets, camera and palettes, rebinding, and the picture of the pad.
int RunOptionsChecks(const CheckRun& run);
/// The hangar's data and saved state, its bay, camera and turntable, and every motion of every mech.
int RunHangarChecks(const CheckRun& run);
/// The campaign, its progress, and every button of the menus before play.
int RunFrontEndChecks(const CheckRun& run);
/// The cards, the title and the demo; and what the game does with and without a controller.
int RunBootChecks(const CheckRun& run);

// The parts of the suites.
void CheckGraphicsPresets(Checker& checker);
void CheckCameraAndPalettes(Checker& checker);
void CheckRebinding(Checker& checker);
void CheckPadOutline(Checker& checker);

void CheckMenuScreens(Checker& checker, const Campaign& campaign);

void CheckHangarState(Checker& checker, std::span<const MechClass> classes);
void CheckHangarBay(Checker& checker, std::span<const MechClass> classes);
void CheckHangarMotions(Checker& checker, std::span<const MechClass> classes);

void CheckBootDevices(Checker& checker);
