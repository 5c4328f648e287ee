/*
 * Sets one tank down ahead of the player on the first step that has a distance, and from then on
 * looks it up once a second and logs which cameras see it. The lookup goes by name, so kName ties
 * the spawn to the later search.
 */
#include "Units/BlindSpotTank.h"

#include "Combat/Targeting.h"
#include "Mech/CameraHealth.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Mech/MechState.h"
#include "Units/UnitManager.h"

#include <algorithm>

using DirectX::XMFLOAT3;

namespace {

constexpr std::string_view kName = "Blind-spot tank";
constexpr float kMiddleHeight = 1.5f;

std::string_view Describe(const CameraVisibility& sight) {
    if (sight.SeenOnMain) return "seen on a main camera";
    if (sight.Seen) return "seen on a feed";
    return sight.HiddenByHull ? "hidden by the hull (radar only)" : "outside every camera (radar only)";
}

} // namespace

void BlindSpotTank::CheckBlindSpotTank(float dt, const MechState& player, const CameraHealth& cameras,
                                       UnitManager& units) {
    if (!m_MetresAhead) return;
    if (!m_Placed) {
        // Set before the spawn, so a refused tank is reported once and not tried again.
        m_Placed = true;
        const GroundVector ahead = ForwardOf(player.TorsoHeading) * *m_MetresAhead;
        const XMFLOAT3 place{player.Position.x + ahead.X, 0, player.Position.z + ahead.Z};
        // Half a turn from the torso's heading makes the tank face the player.
        const bool spawned =
            units.Spawn({UnitKind::Tank, place, player.TorsoHeading + 180, std::string(kName)}) != nullptr;
        return LogGame("Blind spot: a tank {:.0f} m ahead (--tank-ahead){}", *m_MetresAhead,
                       spawned ? "" : ": NOT SPAWNED");
    }

    m_Clock += dt;
    if (m_Clock < 1) return;
    m_Clock = 0;
    const auto tank = std::ranges::find_if(units.Units, [](const auto& unit) { return unit->Spawn.Name == kName; });
    // Without a tank of that name, refused or since removed, nothing is logged.
    if (tank == units.Units.end()) return;
    XMFLOAT3 middle = (*tank)->Position;
    middle.y += kMiddleHeight;
    LogGame("Blind spot: the tank at {:.0f} m: {}", GroundDistance(player.Position, middle),
            Describe(WhichCameraSees(player, CockpitFor(player.Class.Name), middle, &cameras)));
}
