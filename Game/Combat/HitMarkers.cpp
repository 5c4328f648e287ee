/*
 * Keeps one mark for hits landed and a short list of bearings for hits taken, which Update ages
 * and drops. Repeated hits renew what already shows instead of piling up.
 */
#include "Combat/HitMarkers.h"

#include "Mech/MechMath.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kMarkSeconds = 0.5f, kIncomingSeconds = 2;
constexpr float kSameDirection = 20; // degrees
constexpr std::size_t kMostIncoming = 6;

} // namespace

float HitMarkers::IncomingHit::ScreenAngle(float cameraHeading) const {
    return Wrap180(Bearing - cameraHeading);
}

void HitMarkers::Mark(int kind, int size, float damage) {
    // Only the size is held back: kind and age are renewed and damage adds up, so 10 and then 5
    // within half a second show 15.
    const bool larger = Reticle.Active && Reticle.Age < kMarkSeconds && size < Reticle.Size;
    const float before = Reticle.Active ? Reticle.Damage : 0;
    Reticle = {kind, larger ? Reticle.Size : size, 0, true, before + damage};
}

void HitMarkers::Add(int kind, float bearing) {
    // Wrapping makes 350 and 5 degrees 15 apart, so they share an arc.
    const auto same = std::ranges::find_if(
        Incoming, [&](const IncomingHit& hit) { return std::abs(Wrap180(hit.Bearing - bearing)) <= kSameDirection; });
    if (same != Incoming.end()) {
        *same = {kind, bearing, 0};
        return;
    }
    // A renewed arc keeps its place in the list, so the oldest is found by age, not by position.
    if (Incoming.size() >= kMostIncoming) Incoming.erase(std::ranges::max_element(Incoming, {}, &IncomingHit::Age));
    Incoming.push_back({kind, bearing, 0});
}

void HitMarkers::AddShot(int kind, const DirectX::XMFLOAT3& player, const DirectX::XMFLOAT3& shooter) {
    // With x before z, 0 degrees points along +z and 90 along +x.
    Add(kind, std::atan2(shooter.x - player.x, shooter.z - player.z) * kDegreesPerRadian);
}

void HitMarkers::Update(float dt) {
    if (Reticle.Active) {
        Reticle.Age += dt;
        Reticle.Active = Reticle.Age < kMarkSeconds;
    }
    for (IncomingHit& hit : Incoming) hit.Age += dt;
    std::erase_if(Incoming, [](const IncomingHit& hit) { return hit.Age >= kIncomingSeconds; });
}
