/*
 * Gathers what the demo's script is shown of the running fight, and boils the same fight down to
 * one number for comparing runs. Neither function changes the fight.
 */
#include "Menus/AttractScene.h"

#include "Player/Player.h"
#include "World/Battlefield.h"

AttractView WatchFight(const Player& player, const Battlefield& battlefield) {
    AttractView view;
    // The view points at the player's own state, so it mustn't outlive him.
    view.Mech = &player.Mech.Controller.State();
    view.Heat = player.Mech.Heat.Heat;
    for (const Fighter& fighter : battlefield.Fighters())
        if (fighter.Kind == FighterKind::Enemy && !fighter.IsDestroyed()) view.ConsiderEnemy(fighter.AimPoint());
    return view;
}

std::uint64_t HashFight(const Player& player, const Battlefield& battlefield) {
    StateHash hash;
    hash.Add(player.Mech.Controller.State());
    hash.Add(player.Mech.Heat.Heat);
    for (const Fighter& fighter : battlefield.Fighters()) {
        // Both pointers are followed below, so an enemy lacking either is left out.
        if (fighter.Kind != FighterKind::Enemy || !fighter.Mech || !fighter.Health) continue;
        hash.Add(fighter.Mech->State());
        hash.Add(fighter.Health->Structure[MechSection::CenterTorso]);
    }
    return hash.Value;
}
