#pragma once

#include "Mech/ClawGrab.h"
#include "World/GameStep.h"

#include <span>

class Battlefield;
class PlayerMech;
struct GameOptions;

/// The power claw of the player's mech, for the classes that have one.
class PlayerClaw {
public:
    explicit PlayerClaw(const GameOptions& options) : m_Options(options) {}

    /// Fits the claw that the mech's weapons hold, or none. What it held is dropped.
    void Fit(const PlayerMech& mech, Battlefield& battlefield);
    void Drop(Battlefield& battlefield);
    void Update(const GameStep& step, PlayerMech& mech, Battlefield& battlefield, bool throwPressed,
                const HitHandler& onHit);

    ClawGrab Grab;

private:
    void ThrowHeld(Feedback& out, const PlayerMech& mech, Battlefield& battlefield,
                   std::span<const GrabTarget> targets);
    void GrabOrDrop(Feedback& out, PlayerMech& mech, Battlefield& battlefield, std::span<const GrabTarget> targets,
                    bool armBlocked);
    void Report(Feedback& out, const Battlefield& battlefield);

    const GameOptions& m_Options;
    bool m_GrabbedOnce = false; ///< Of scripted runs.
};
