#pragma once

#include "Hud/ScreenReadouts.h"

class CourseRun;
class MissionRun;
class WingmanSquad;

/// Tells the HUD and the cockpit's screens what the pilot was sent to do, with whom and by which way.
MissionReadout DescribeMission(const MissionRun& mission, const CourseRun& course, const WingmanSquad& squad);
