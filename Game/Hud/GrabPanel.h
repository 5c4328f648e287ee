#pragma once

#include <string>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI
class Battlefield;
class ClawGrab;
class Opponents;
class Player;

/// What a power claw has to do with the player. The first that is there is shown.
struct GrabReadout {
    const ClawGrab* Captor = nullptr; ///< An enemy's claw, with the player in it.
    float Struggle = 0;               ///< His own, 0..1.
    const ClawGrab* Claw = nullptr;   ///< His claw, while it holds something.
    std::string Target;               ///< What it holds, or could take.
    bool TooHeavy = false;            ///< There is something in reach that it can't lift.
};
GrabReadout ReadGrabs(const Player& player, const Opponents& opponents, const Battlefield& battlefield);

/// Below the sight, and below `top` in pixels. Nothing while no claw matters.
void DrawGrabPanel(const GrabReadout& grab, float top, Engine::UI::PaintContext& context, Engine::UI::TextCache& texts);
