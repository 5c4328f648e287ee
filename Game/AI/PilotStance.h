#pragma once

#include "AI/PilotCover.h"

/// When a pilot crouches and braces: behind cover, and in the open while he is under fire.
class PilotStance {
public:
    /// What goes on around him.
    struct Moment {
        bool Still = false; ///< He means to stay where he is.
        bool Cooling = false, Engaged = false;
        bool GunReady = false; ///< By the time that he has got up.
    };
    void Choose(const PilotFrame& now, const PilotFoe& foe, const PilotSenses& senses, const PilotCover& cover,
                const Moment& moment, PilotOrders& orders);

private:
    float m_StillFor = 0;
};
