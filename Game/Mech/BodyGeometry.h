#pragma once

#include "Mech/Aabb.h"
#include "Mech/Hit.h"

#include "Platform/Math/DirectXMath.h"

#include <span>

struct MechState;

// Points on a mech's body, from the same numbers as the drawn bodies: what is hit is what is drawn. The nine hit boxes
// and the heights of hip and cockpit are MechState's.

/// The eye (0) or the muzzle of a weapon in the section (1..5).
DirectX::XMFLOAT3 BodyPoint(const MechState& mech, int index);
/// The pivot about which an arm (4 left, 5 right) swings.
DirectX::XMFLOAT3 ShoulderPoint(const MechState& mech, int index);
/// A point given across, up and ahead of the mech's feet about a heading.
DirectX::XMFLOAT3 PlaceOnBody(const MechState& mech, float heading, float lateral, float up, float forward);
/// Leans what a mech holds level, in the world, with its torso.
DirectX::XMMATRIX HeldLean(const MechState& mech);

/// What a mech puts in the way of others: a column as wide as its feet stand.
Aabb ObstacleBox(const MechState& mech);

/// One hit box of an upper body, about the torso heading and above its base, in units of height / 12 (the Bulwark's in
/// metres).
struct BodyBox {
    int Section;
    DirectX::XMFLOAT3 Centre, Size;
};
/// The boxes of the mech's class; its drawn body is made of the same ones.
std::span<const BodyBox> BodyBoxes(const MechState& mech);
