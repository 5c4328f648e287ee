#pragma once

#include "Mech/MechHealth.h"

#include <deque>
#include <string>

/// One line of the proving ground's list of hits on target dummies.
struct HitLine {
    std::string Weapon;
    int Dummy = 0;
    std::string Motion; ///< "rotating", "moving" or "static".
    int Section = MechSection::None;
    int Facing = MechFacing::Front;
    float Distance = 0; ///< Metres from the player.
    float Armour = 0;
    float Structure = 0;
    bool SectionDestroyed = false;
    bool Destroyed = false;
    int Count = 1;  ///< Hits merged into the line.
    float Time = 0; ///< When the line last changed.
};

/// The latest hits, newest first. Hits of a burst on the same spot share a line.
class HitLog {
public:
    void Add(const HitLine& line, float now);

    std::deque<HitLine> Lines;
};

std::string FormatHitLine(const HitLine& line);
