#pragma once

#include "Cockpit/FeedOrder.h"

#include "View/LensLayers.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace Engine {
class Renderer;
struct SceneView;
} // namespace Engine

/// What decides about the pictures of a frame.
struct FeedRequest {
    const MechState& Mech;
    const CockpitDef& Cockpit;
    std::span<const SectionBox> Boxes;
    const CameraHealth& Cameras;
    std::span<const FeedOrderEntry> Order;
    std::span<const FeedState> States; ///< By camera.
};

/// The cameras of the player's cockpit whose pictures are shown on its screens.
class CockpitFeeds {
public:
    /// Gives the cockpit's feed cameras their textures. Nothing happens for the cockpit that has them.
    void Bind(Engine::Renderer& renderer, const CockpitDef& cockpit);
    void Release(Engine::Renderer& renderer);
    /// Fills the screens and asks the view for the pictures.
    void Update(const Engine::Renderer& renderer, const FeedRequest& request, Engine::SceneView& view);
    /// No picture is wanted.
    void Clear() { Screens = {}; }

    std::array<FeedScreen, 3> Screens; ///< By FeedSlot.

private:
    std::string m_Unit;
    bool m_Bound = false;
    std::vector<std::int32_t> m_Feeds; ///< By camera; -1 without one.
    std::vector<Engine::LensLayers> m_Lenses;
};
