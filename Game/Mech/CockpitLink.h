#pragma once

#include "Mech/CockpitCabin.h"
#include "Mech/Hit.h"

#include "View/GreyboxPart.h"

#include <functional>
#include <span>

class MechController;

/// The hatches and cameras of the cockpits plug themselves in here at the game's start. Without them no shot gets
/// through a hatch, and every camera looks out of the pilot's eyes.
struct CockpitLink {
    /// Whether a hit went through the open hatch into the cockpit.
    std::function<bool(const Hit&, float damage, DamageType, const MechController&)> HatchKills;
    std::function<DirectX::XMFLOAT3(const MechController&, int camera, std::span<const SectionBox>)> CameraPosition;
    /// Appends the open hatch to a mech's body.
    std::function<void(const MechController&, GreyboxParts&, bool visible)> HatchHullParts;
};

CockpitLink& GetCockpitLink();
