/*
 * Turns the shots, melee hits and footsteps of a step into noises and passes each on to the living
 * listeners hostile to its maker, up to twice its reach away: a heavy shot with a reach of 1500
 * goes to those within 3000 m.
 */
#include "AI/Hearing.h"

#include "AI/EnemyMech.h"
#include "AI/PilotMath.h"
#include "AI/Sides.h"
#include "World/Battlefield.h"
#include "World/GroundSurfaces.h"

using DirectX::XMFLOAT3;

void HearFighters(const Battlefield& battlefield, const Sides& sides, std::span<EnemyMech* const> listeners) {
    for (const Fighter& fighter : battlefield.Fighters()) {
        if (!fighter.Mech || !fighter.Weapons || fighter.Kind == FighterKind::Dummy) continue;
        const auto makeNoise = [&](const char* name, const XMFLOAT3& place, float reach) {
            // Only the loudest noise of a step is heard: a friend's would drown an enemy's.
            for (EnemyMech* listener : listeners)
                if (listener->CanFight() && GroundDistance(place, listener->Controller.State().Position) < 2 * reach &&
                    sides.Between(listener->Pilot.Faction, sides.FactionOf(fighter)) == Relation::Hostile)
                    listener->Hear(name, place, reach, fighter.Id);
        };
        const XMFLOAT3& place = fighter.Mech->State().Position;
        if (fighter.Weapons->ShotsThisFrame > 0)
            makeNoise("shot", place, fighter.Weapons->HeavyShotThisFrame ? 1500 : 800);
        if (fighter.Weapons->MeleeHitsThisFrame > 0) makeNoise("strike", place, 400);
        // A strength of 0.5 gives a reach of 130 m, which the mech's loudness and the ground's
        // noise then scale. The noise comes from the step's own position, not the mech's.
        for (const FootstepEvent& step : fighter.Mech->State().Footsteps)
            makeNoise("footstep", step.Position,
                      (step.Strength * 140 + 60) * fighter.FootstepLoudness * SurfaceAt(step.Surface).Noise);
    }
}
