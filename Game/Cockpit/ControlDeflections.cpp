/*
 * Turns one frame's input into positions of sticks, lever, pedals, selector and order lights. Most
 * values ease towards a target by a share that depends on the frame time, so Update has to run
 * once a frame on the same object.
 */
#include "Cockpit/ControlDeflections.h"

#include "Mech/MechMath.h"

#include <algorithm>

using DirectX::XMFLOAT2;

namespace {

constexpr float kStickSeconds = 0.06f, kLeverSeconds = 0.12f, kPedalSeconds = 0.1f, kSelectorSeconds = 0.05f;
constexpr float kFullAimRate = 120; // degrees a second at the stick's end
constexpr float kStopSeconds = 0.4f, kGlowSeconds = 0.6f;

XMFLOAT2 HoldStick(const XMFLOAT2& stick) {
    return {Limit(stick.x, -1, 1), Limit(stick.y, -1, 1)};
}

} // namespace

void ControlDeflections::Update(const ControlDeflectionInput& input) {
    const float dt = std::max(0.0f, input.Dt);
    const auto follow = [dt](float& value, float target, float seconds) {
        value += (target - value) * BlendShare(dt, seconds);
    };

    if (input.Pad) {
        // A gamepad's sticks are copied without easing.
        Stick = {HoldStick(input.PadLeft), HoldStick(input.PadRight)};
    } else {
        // Turns degrees per frame into a share of the full rate: 1 degree in 1/60 s is 60 a
        // second, half deflection. Zero time would divide by zero.
        const float perSecond = dt > 0 ? 1 / (dt * kFullAimRate) : 0;
        const XMFLOAT2 aim{input.AimYawDelta * perSecond, -input.AimPitchDelta * perSecond};
        const std::array<XMFLOAT2, 2> wanted{HoldStick(input.Drive), HoldStick(aim)};
        for (std::size_t hand = 0; hand < 2; ++hand) {
            follow(Stick[hand].x, wanted[hand].x, kStickSeconds);
            follow(Stick[hand].y, wanted[hand].y, kStickSeconds);
        }
    }

    // The right foot drives, the left one brakes.
    follow(Throttle, Limit(input.Throttle, -1, 1), kLeverSeconds);
    follow(Pedal[1], Limit(input.Throttle, 0, 1), kPedalSeconds);
    // FullStop lasts one frame; the timer keeps the brake's target down for 0.4 s.
    m_StopTimer = input.FullStop ? kStopSeconds : std::max(0.0f, m_StopTimer - dt);
    follow(Pedal[0], m_StopTimer > 0 ? 1 : Limit(-input.Throttle, 0, 1), kPedalSeconds);

    follow(Selector, static_cast<float>(std::clamp(input.SensorMode, 0, 3)), kSelectorSeconds);
    for (float& glow : OrderGlow) glow = std::max(0.0f, glow - dt / kGlowSeconds);
    // Set after the fading, so a new push starts at full glow; -1 means none.
    if (input.Order >= 0 && input.Order < kOrderButtons) OrderGlow[static_cast<std::size_t>(input.Order)] = 1;
}
