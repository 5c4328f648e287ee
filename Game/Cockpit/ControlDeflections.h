#pragma once

#include "Platform/Math/Storage.h"

#include <array>
#include <cstddef>

struct Grip;

inline constexpr int kGripSpots = 6;        ///< The buttons that one grip can have.
inline constexpr int kConsoleElements = 40; ///< The switches, knobs and buttons that the consoles can have.
inline constexpr int kOrderButtons = 6;

/// What the pilot asks of the machine in one frame.
struct ControlDeflectionInput {
    DirectX::XMFLOAT2 Drive;                  ///< Where the drive stick is wanted, x to the right and y forward.
    float AimYawDelta = 0, AimPitchDelta = 0; ///< Degrees in this frame.
    float Throttle = 0;
    bool FullStop = false; ///< True in the frame of the stop.
    int SensorMode = 0;
    int Order = -1; ///< The order button pushed in this frame.
    bool Pad = false;
    DirectX::XMFLOAT2 PadLeft, PadRight;
    float Dt = 0;
};

/// One switch, knob, lever or button on a console.
struct ConsoleElement {
    float Value = 0; ///< The position of a switch, the detent of a knob, the travel of a lever.
    float Guard = 0; ///< How far its cover is open, 0..1.
    float Press = 0; ///< How deep its button is, 0..1.
    float Lit = 0;
};

/// Where everything in the cabin stands that the pilot moves. Interior, grips and pilot are posed from it each frame.
/// Pairs are left and right.
struct ControlDeflections {
    std::array<const Grip*, 2> Grips{}; ///< None: the default grip.
    DirectX::XMFLOAT2 Travel{18, 18};   ///< How far the grips tilt aside and forward, degrees.
    std::array<std::array<float, kGripSpots>, 2> Press{};
    std::array<std::array<DirectX::XMFLOAT2, kGripSpots>, 2> Hat{};
    std::array<DirectX::XMFLOAT2, 2> Stick{};       ///< -1..1, x to the right and y forward.
    std::array<DirectX::XMFLOAT2, 2> StickOffset{}; ///< What thrust and recoil add.
    std::array<float, 2> Pedal{};                   ///< 0..1, from the throttle.
    std::array<float, 2> PedalStamp{};              ///< 0..1, from bracing, running and hopping.
    float Throttle = 0;                             ///< Of the lever, -1..1.
    float Selector = 0;                             ///< Of the sensors, 0..3.
    std::array<float, kOrderButtons> OrderGlow{};
    std::array<float, 6> Lamps{}; ///< The warning lamps, 0..1.
    std::array<ConsoleElement, kConsoleElements> Elements{};

    /// Lets sticks, pedals, lever and selector follow the pilot.
    void Update(const ControlDeflectionInput& input);

private:
    float m_StopTimer = 0;
};
