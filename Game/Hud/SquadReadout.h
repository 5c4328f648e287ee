#pragma once

#include "Hud/ScreenReadouts.h"

class WingmanSquad;

/// Tells the HUD and the screens of the player's wingmen and their orders.
void ReadSquad(const WingmanSquad& squad, MissionReadout& readout);
