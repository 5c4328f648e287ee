#pragma once

#include "Mech/WeaponMount.h"

#include <span>

namespace Engine {
struct Camera;
}
namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI
struct DummyHitMarker;
class MechController;

/// What the sight shows.
struct ReticleInputs {
    const MechController& Mech;
    std::span<const WeaponMount> Mounts;
    const Engine::Camera& Camera;
    DirectX::XMFLOAT3 AimPoint;   ///< Where the shots will go.
    float Spread = 0;             ///< Degrees that the next shot may stray.
    bool ShutDown = false;        ///< The weapons have no power.
    const DummyHitMarker& Marker; ///< Of the player's last hit.
};

/// Draws the sight: a circle where the pilot looks, a cross where the weapons point, a stroke for each gun that tells
/// whether it is ready, and the mark of a hit.
void DrawReticle(const ReticleInputs& inputs, Engine::UI::Context& context, Engine::UI::TextCache& texts);
