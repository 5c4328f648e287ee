/*
 * Works the player's claw: picks what it does in a step, lets the grip act and tells the player
 * the outcome. Fit has to run after the mounts are set, because it arms the claw from them. Update
 * carries out at most one of drop, throw and grab, advances the grip, then reports the event it
 * left and marks the mounts whose hand is full.
 */
#include "Player/PlayerClaw.h"

#include "Combat/PlayerLoadout.h"
#include "Controls/GameOptions.h"
#include "Mech/BodyGeometry.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Player/PlayerMech.h"
#include "World/Battlefield.h"

#include "Input/InputSystem.h"

#include <algorithm>
#include <utility>

void PlayerClaw::Fit(const PlayerMech& mech, Battlefield& battlefield) {
    // Let go first, while the grip still knows what it holds; ArmClaw then sets it up for the new
    // mech.
    Drop(battlefield);
    ArmClaw(Grab, mech.Class(), mech.Weapons.Mounts);
    Grab.Level = &battlefield.World.Collision;
}

void PlayerClaw::Drop(Battlefield& battlefield) {
    Grab.Drop(battlefield.GrabTargets(kPlayerId), &battlefield.World.Physics);
}

void PlayerClaw::Update(const GameStep& step, PlayerMech& mech, Battlefield& battlefield, bool throwPressed,
                        const HitHandler& onHit) {
    if (!Grab.HasClaw) return;
    Engine::PhysicsWorld* const physics = &battlefield.World.Physics;
    const std::vector<GrabTarget> targets = battlefield.GrabTargets(kPlayerId);
    const auto arm = static_cast<std::size_t>(Grab.BodyPoint);
    const bool armLost = mech.Health.Structure[arm] <= 0;
    // A melee swing of the same arm blocks a new grab, but neither a throw nor a drop.
    const bool armSwings = std::ranges::any_of(mech.Weapons.Mounts, [&](const WeaponMount& mount) {
        return mount.Slot == Grab.BodyPoint && mount.Def.Is(WeaponKind::Melee) && mount.Phase != SwingPhase::Idle;
    });

    bool grabs = step.Input.GetAction("Grab").IsPressed();
    // A scripted run replaces the keys: one grab at clock 1 and a throw from 2.4 on. The attempt
    // is remembered even if it fails, so there is no second one.
    if (m_Options.Grab && step.Scripted) {
        grabs = !m_GrabbedOnce && !Grab.IsHolding() && step.Clock >= 1;
        throwPressed = Grab.IsHolding() && step.Clock >= 2.4f;
        m_GrabbedOnce = m_GrabbedOnce || grabs;
    }

    // The order is the priority: a lost arm drops its load even when a throw is asked for, and a
    // throw beats the grab key.
    if (Grab.IsHolding() && armLost)
        Grab.Drop(targets, physics);
    else if (Grab.IsHolding() && throwPressed)
        ThrowHeld(step.Out, mech, battlefield, targets);
    else if (grabs)
        GrabOrDrop(step.Out, mech, battlefield, targets, armLost || armSwings);

    // After the choice above, so a fresh grab or throw is carried on in the same step, and Report
    // can tell at once what came of it.
    Grab.Update(step.Dt, mech.Controller.State(), targets, physics, onHit);
    Report(step.Out, battlefield);

    // Set anew for each mount in each update, so the hand is free again in the step that empties
    // it.
    for (WeaponMount& mount : mech.Weapons.Mounts) mount.HandFull = Grab.IsHolding() && mount.Slot == Grab.BodyPoint;
}

void PlayerClaw::ThrowHeld(Feedback& out, const PlayerMech& mech, Battlefield& battlefield,
                           std::span<const GrabTarget> targets) {
    // Label and kind are read before the throw, which empties the claw.
    const std::string label = battlefield.GrabTargetLabel(Grab.HeldId);
    const bool isMech = Grab.HeldKind == GrabKind::Mech;
    // The number means two things: for a mech the length of its slide in metres, for anything else
    // the speed in metres per second.
    const float throwResult = Grab.Throw(mech.Controller.State(), targets, &battlefield.World.Physics);
    out.ShowStatus(isMech ? fmt::format("Threw {}: a {:.1f} m slide", label, throwResult)
                          : fmt::format("Threw {} at {:.0f} m/s", label, throwResult));
    out.Rumble({1, 0.7f, 0.3f});
}

void PlayerClaw::GrabOrDrop(Feedback& out, PlayerMech& mech, Battlefield& battlefield,
                            std::span<const GrabTarget> targets, bool armBlocked) {
    // The grab key also lets go: with something held it drops it, and a blocked arm doesn't
    // matter.
    if (Grab.IsHolding()) {
        out.ShowStatus("Dropped " + battlefield.GrabTargetLabel(Grab.HeldId));
        return Grab.Drop(targets, &battlefield.World.Physics);
    }
    const GrabResult result = Grab.TryGrab(mech.Controller.State(), targets, armBlocked);
    // A refusal shows its reason and ends here, without sound or rumble.
    if (result != GrabResult::Grabbed) return out.ShowStatus(fmt::format("Grab: {}", GrabRefusalText(result)));
    out.ShowStatus(fmt::format("Grabbed {} ({:.0f} t): held {:.1f} s at most", battlefield.GrabTargetLabel(Grab.HeldId),
                               Grab.HeldMass, Grab.HoldTotal));
    mech.Sounds.PlayClawGrab(BodyPoint(mech.Controller.State(), Grab.BodyPoint));
    out.Rumble({0.8f, 0.5f, 0.25f});
}

void PlayerClaw::Report(Feedback& out, const Battlefield& battlefield) {
    // Taking the event out resets it, so it is told only once. Breaking free is shown to the
    // player; the other endings go to the log.
    const GrabEvent event = std::exchange(Grab.LastEvent, GrabEvent::None);
    if (event == GrabEvent::BrokeFree)
        out.ShowStatus(fmt::format("{} broke free of the claw", battlefield.GrabTargetLabel(Grab.LastEventId)));
    else if (event != GrabEvent::None)
        LogGame("The claw let go of {} ({})", battlefield.GrabTargetLabel(Grab.LastEventId), GrabEventText(event));
}
