#pragma once

#include <cstdint>

/// What the ground under a mech does to it. The ground contact step writes it; the neutral values are plain ground.
struct GroundFactors {
    std::uint8_t Surface = 0; ///< Index of the ground surface, copied into footsteps.
    float Speed = 1;          ///< Of the target speed.
    float Acceleration = 1;
    float Traction = 1;      ///< Of braking.
    float Turn = 1;          ///< Of the leg turn rate.
    float Landing = 1;       ///< Of the recovery after a landing.
    float Noise = 1;         ///< Of the footsteps' loudness.
    float Cooling = 0;       ///< Heat per second shed on top of the class's own.
    float ClimbHeat = 0;     ///< Heat per second at full forward speed.
    float StumbleChance = 0; ///< Per footstep at speed.
    float Sink = 0;          ///< Metres that the feet sink in.
    float Slope = 0;         ///< Degrees, positive uphill.
};
