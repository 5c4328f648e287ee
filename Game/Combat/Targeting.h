#pragma once

#include "Platform/Math/Storage.h"

#include <optional>
#include <span>
#include <vector>

namespace Engine {
class CollisionWorld;
}
struct MechState;
struct SectionBox;

// How pilots pick a target from what lies ahead of them.

inline constexpr float kTargetRange = 1500;   ///< Metres: nobody is targeted or kept beyond.
inline constexpr float kTargetHalfAngle = 50; ///< Degrees to either side of the sight.

/// Something that can be targeted.
struct TargetContact {
    int Id = -1;
    DirectX::XMFLOAT3 Position;
    bool Destroyed = false;
    bool Visible = false; ///< A line of sight leads there.
};

/// The target that the player picked.
struct TargetSelection {
    void Select(int id) { *this = {.Id = id}; }
    void Clear() { *this = {}; }

    int Id = -1;
    float DestroyedSeconds = 0; ///< Since the target was destroyed.
    float HeldSeconds = 0;
};

/// The ids of the contacts that can be cycled to, the nearest first.
std::vector<int> VisibleContacts(std::span<const TargetContact> contacts, const DirectX::XMFLOAT3& observer,
                                 float heading);
/// Steps to the next (1) or the previous (-1) contact. True when that is another one.
bool CycleTarget(TargetSelection& selection, std::span<const TargetContact> contacts, const DirectX::XMFLOAT3& observer,
                 float heading, int step);
/// Lets go of a target that is gone, too far or destroyed for two seconds. Hiding doesn't help it.
void KeepTarget(TargetSelection& selection, std::span<const TargetContact> contacts, const DirectX::XMFLOAT3& observer,
                float dt);

/// Where a pilot's eye is.
DirectX::XMFLOAT3 PilotEye(const MechState& mech);
/// The middle of the centre torso, or the fallback without one.
DirectX::XMFLOAT3 TargetPoint(std::span<const SectionBox> boxes, const DirectX::XMFLOAT3& fallback);
/// Whether a point is near enough to be seen, and nothing of the level stands before it.
bool HasClearSight(const DirectX::XMFLOAT3& eye, const DirectX::XMFLOAT3& point, const Engine::CollisionWorld* world);

/// One thing to pick from, for selections of any kind.
struct AheadCandidate {
    int Id = -1;
    DirectX::XMFLOAT3 Position;
};
/// The candidates within the range and the angle ahead, the nearest first; equal distances keep their order.
std::vector<int> NearestAhead(std::span<const AheadCandidate> candidates, const DirectX::XMFLOAT3& observer,
                              float heading, float range);
/// The id after a step through the list, which wraps round; the first when the current one isn't in it.
std::optional<int> StepThrough(std::span<const int> ids, int current, int step);
float GroundDistance(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b);
/// The heading that leads to a point.
float BearingTo(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to);
