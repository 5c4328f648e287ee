#include "AI/Hearing.h"

#include "AI/EnemyMech.h"
#include "AI/PilotMath.h"
#include "World/Battlefield.h"
#include "World/GroundSurfaces.h"

using DirectX::XMFLOAT3;

void HearFighters(const Battlefield& battlefield, std::span<EnemyMech* const> listeners) {
    for (const Fighter& fighter : battlefield.Fighters()) {
        if (!fighter.Mech || !fighter.Weapons || fighter.Kind == FighterKind::Dummy) continue;
        const auto makeNoise = [&](const char* name, const XMFLOAT3& place, float reach) {
            for (EnemyMech* listener : listeners)
                if (listener->Id != fighter.Id && listener->CanFight() &&
                    GroundDistance(place, listener->Controller.State().Position) < 2 * reach)
                    listener->Hear(name, place, reach, fighter.Id);
        };
        const XMFLOAT3& place = fighter.Mech->State().Position;
        if (fighter.Weapons->ShotsThisFrame > 0)
            makeNoise("shot", place, fighter.Weapons->HeavyShotThisFrame ? 1500 : 800);
        if (fighter.Weapons->MeleeHitsThisFrame > 0) makeNoise("strike", place, 400);
        for (const FootstepEvent& step : fighter.Mech->State().Footsteps)
            makeNoise("footstep", step.Position, (step.Strength * 140 + 60) * SurfaceAt(step.Surface).Noise);
    }
}
