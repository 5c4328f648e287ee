/*
 * Picks, keeps and sights targets for a pilot. Cycling narrows the contacts to living, visible
 * ones, ranks those within range and angle by distance, and steps through the resulting ids from
 * the selected one. Keeping a target advances the selection's timers and drops it by distance or
 * time destroyed. All state lives in the caller's TargetSelection. Picking and keeping measure
 * along the ground and ignore height, while the sight check works in three dimensions.
 */
#include "Combat/Targeting.h"

#include "Mech/MechState.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kKeepDestroyedSeconds = 2;
constexpr float kEyeHeight = 0.92f; ///< Of the mech's height.

} // namespace

float GroundDistance(const XMFLOAT3& a, const XMFLOAT3& b) {
    return std::hypot(a.x - b.x, a.z - b.z);
}

float BearingTo(const XMFLOAT3& from, const XMFLOAT3& to) {
    // With x passed first, 0 degrees points along +z and 90 along +x.
    return std::atan2(to.x - from.x, to.z - from.z) * kDegreesPerRadian;
}

std::vector<int> NearestAhead(std::span<const AheadCandidate> candidates, const XMFLOAT3& observer, float heading,
                              float range) {
    struct Ranked {
        int Id;
        float Distance;
    };
    std::vector<Ranked> ahead;
    for (const AheadCandidate& candidate : candidates) {
        const float distance = GroundDistance(candidate.Position, observer);
        if (distance > range) continue;
        const float aside = std::abs(Wrap180(BearingTo(observer, candidate.Position) - heading));
        // A candidate on the observer's own spot has no meaningful bearing, so only farther ones
        // must pass the angle test.
        if (distance > 0.001f && aside > kTargetHalfAngle) continue;
        ahead.push_back({candidate.Id, distance});
    }
    std::ranges::stable_sort(ahead, {}, &Ranked::Distance);
    std::vector<int> ids;
    for (const Ranked& ranked : ahead) ids.push_back(ranked.Id);
    return ids;
}

std::optional<int> StepThrough(std::span<const int> ids, int current, int step) {
    if (ids.empty()) return std::nullopt;
    const auto found = std::ranges::find(ids, current);
    // With nothing selected, or a selection that has left the list, either direction starts at the
    // front.
    if (found == ids.end()) return ids.front();
    const int count = static_cast<int>(ids.size()), index = static_cast<int>(found - ids.begin());
    // In C++ -1 % 3 is -1, so the count is added before the second remainder: from index 0 of 3, a
    // step back gives -1, then 2.
    return ids[static_cast<std::size_t>(((index + (step < 0 ? -1 : 1)) % count + count) % count)];
}

std::vector<int> VisibleContacts(std::span<const TargetContact> contacts, const XMFLOAT3& observer, float heading) {
    std::vector<AheadCandidate> candidates;
    for (const TargetContact& contact : contacts)
        if (contact.Id >= 0 && !contact.Destroyed && contact.Visible)
            candidates.push_back({contact.Id, contact.Position});
    return NearestAhead(candidates, observer, heading, kTargetRange);
}

bool CycleTarget(TargetSelection& selection, std::span<const TargetContact> contacts, const XMFLOAT3& observer,
                 float heading, int step) {
    const std::optional<int> id = StepThrough(VisibleContacts(contacts, observer, heading), selection.Id, step);
    // A lone contact that is already selected steps onto itself. That is no change, so its timers
    // run on.
    if (!id || *id == selection.Id) return false;
    selection.Select(*id);
    return true;
}

void KeepTarget(TargetSelection& selection, std::span<const TargetContact> contacts, const XMFLOAT3& observer,
                float dt) {
    if (selection.Id < 0) return;
    selection.HeldSeconds += dt;
    const auto contact = std::ranges::find(contacts, selection.Id, &TargetContact::Id);
    if (contact == contacts.end() || GroundDistance(contact->Position, observer) > kTargetRange) {
        selection.Clear();
        return;
    }
    // The time adds up only while the contact stays destroyed. With a dt of 0.5, the fourth such
    // call reaches 2 and clears the selection.
    selection.DestroyedSeconds = contact->Destroyed ? selection.DestroyedSeconds + dt : 0.0f;
    if (selection.DestroyedSeconds >= kKeepDestroyedSeconds) selection.Clear();
}

XMFLOAT3 PilotEye(const MechState& mech) {
    return {mech.Position.x, mech.Position.y + mech.CurrentHeight() * kEyeHeight, mech.Position.z};
}

XMFLOAT3 TargetPoint(std::span<const SectionBox> boxes, const XMFLOAT3& fallback) {
    const auto torso = std::ranges::find(boxes, MechSection::CenterTorso, &SectionBox::Section);
    return torso == boxes.end() ? fallback : torso->Centre;
}

bool HasClearSight(const XMFLOAT3& eye, const XMFLOAT3& point, const Engine::CollisionWorld* world) {
    const XMFLOAT3 line = point - eye;
    const float distance = Engine::Length(line);
    if (distance > kTargetRange) return false;
    if (distance <= 0.001f || !world) return true;
    const std::optional<Hit> hit = CastRay(eye, Engine::Normalize(line), distance, world, {});
    // The half metre of slack keeps a surface right at the point from hiding it: at distance 100,
    // a hit at 99.5 or beyond still leaves the sight clear.
    return !hit || hit->Distance >= distance - 0.5f;
}
