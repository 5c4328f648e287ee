#pragma once

#include "Cockpit/FeedScreen.h"
#include "Cockpit/LensState.h"
#include "Mech/CameraHealth.h"

#include "View/LensLayers.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

/// The screen that shows a feed camera's picture; nothing for other cameras. Only monitor cockpits have side screens.
std::optional<FeedSlot> FeedSlotOf(const CockpitDef& cockpit, const CockpitCamera& camera);

/// A feed to draw, at its rate.
struct FeedOrderEntry {
    std::size_t Camera = 0;
    FeedSlot Slot = FeedSlot::Left;
    float Rate = 0;
    bool Watched = false;
};
/// What to draw now, the screens that the pilot can see first. Lost cameras have no picture, and screens that nobody
/// sees are drawn twice a second at most.
std::vector<FeedOrderEntry> FeedOrder(const CockpitDef& cockpit, const CameraHealth* cameras,
                                      const std::array<bool, 3>& watched);

/// What a feed's picture suffers from.
struct FeedState {
    const LensState* Lens = nullptr;
    LensEffects Effects = LensEffects::Full;
    float StaticLevel = 0; ///< Of the camera's damage.
    bool Lost = false;
    float Dazzle = 0;
    bool Monochrome = false;
    float ExtraStatic = 0; ///< Halvorne density at the camera.
    float Clock = 0;
    std::uint32_t Seed = 0;
};
void FeedLens(const FeedState& state, Engine::LensLayers& layers);
