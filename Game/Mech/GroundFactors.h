#pragma once

#include <cstdint>

/// What the ground under a mech does to it. The ground contact step writes it; the neutral values are plain ground.
struct GroundFactors {
    std::uint8_t Surface = 0; // index of the ground surface, copied into footsteps
    float Speed = 1;          // of the target speed
    float Acceleration = 1;
    float Traction = 1;      // of braking
    float Turn = 1;          // of the leg turn rate
    float Landing = 1;       // of the recovery after a landing
    float Noise = 1;         // of the footsteps' loudness
    float Cooling = 0;       // heat per second shed on top of the class's own
    float ClimbHeat = 0;     // heat per second at full forward speed
    float StumbleChance = 0; // per footstep at speed
    float Sink = 0;          // metres that the feet sink in
    float Slope = 0;         // degrees, positive uphill
};
