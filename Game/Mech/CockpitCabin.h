#pragma once

#include "Mech/CockpitDef.h"

#include "Platform/Math/DirectXMath.h"

struct MechState;

// Where a mech carries its cabin. The cabin turns, nods and slumps with the torso; in a crouch it stays upright.

/// The pilot's eye above the floor of a monitor cockpit's cabin.
inline constexpr DirectX::XMFLOAT3 kCabinEye{0, 1.15f, 0};

/// What the lengths of a mech's cockpit are multiplied by; the Bulwark's are its own.
float CockpitScale(const MechState& mech);
/// From the body's space, which stands at the mech's feet and looks along its torso, into the world.
DirectX::XMMATRIX CockpitCabinTransform(const MechState& mech);
/// A point of the cockpit, given from the mech's cockpit height, in the world.
DirectX::XMFLOAT3 CockpitPoint(const MechState& mech, const DirectX::XMFLOAT3& point);
/// The pilot's eye in the world, as he sits in a monitor cockpit.
DirectX::XMFLOAT3 CockpitEyeTransform(const MechState& mech);

/// A mech's hatch in the world.
struct HatchOpening {
    DirectX::XMFLOAT3 Centre, Right, Up, Forward; ///< Forward points out of it.
    float Width = 0, Height = 0;
};
HatchOpening CockpitFrame(const MechState& mech);
