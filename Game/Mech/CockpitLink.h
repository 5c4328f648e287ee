#pragma once

#include "Mech/Hit.h"

#include "Platform/Math/Storage.h"
#include "View/GreyboxPart.h"

#include <array>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class MechController;

/// One camera of a cockpit, as far as the view needs it.
struct CockpitCameraSight {
    std::string Name;
    bool Main = false;
    float Yaw = 0;   // degrees off the torso heading
    float Pitch = 0; // degrees, positive up
};

enum class CockpitKind : std::int32_t { Plain, Canopy, Monitor, Panoramic, Periscope };

/// What the damage and the player's view need to know of a unit's cockpit.
struct CockpitSight {
    int Section = MechSection::Head; // where the pilot sits
    CockpitKind Kind = CockpitKind::Plain;
    std::array<float, 3> Look{}; // yaw, up and down limits; 0 or less: the camera tuning's
    DirectX::XMFLOAT3 Offset;
    float EyeHeight = 0.92f; // as a share of the height
    std::vector<CockpitCameraSight> Cameras;
};

/// The cockpits stand above the mech's library; they plug themselves in here at the game's start. Without them a mech
/// has its design's plain cockpit and no hatch.
struct CockpitLink {
    std::function<const CockpitSight&(std::string_view unit)> Sight;
    /// Whether a hit went through the open hatch into the cockpit.
    std::function<bool(const Hit&, float damage, DamageType, const MechController&)> HatchKills;
    /// The pilot's eye in a monitor cockpit.
    std::function<DirectX::XMFLOAT3(const MechController&)> EyePosition;
    /// From the cabin's space into the world.
    std::function<DirectX::XMFLOAT4X4(const MechController&)> CabinTransform;
    std::function<DirectX::XMFLOAT3(const MechController&, int camera, std::span<const SectionBox>)> CameraPosition;
    /// Appends the open hatch to a mech's body.
    std::function<void(const MechController&, GreyboxParts&, bool visible)> HatchHullParts;
    /// The pilot's eye within a monitor cockpit's cabin.
    DirectX::XMFLOAT3 EyeInCabin;
};

CockpitLink& GetCockpitLink();
/// The cockpit of a unit, by class name: the linked one, else the design's.
const CockpitSight& CockpitSightFor(std::string_view unit);
