#pragma once

#include "UI/TextCache.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

struct ControlProfile;

/// A number that tells a control profile from the others.
struct ShowcaseFact {
    std::string Label, Value;

    bool operator==(const ShowcaseFact&) const = default;
};

/// Up to three of them, from the profile's tuning and its camera.
std::vector<ShowcaseFact> ShowcaseFacts(const ControlProfile& profile);

struct ShowcaseCaption {
    std::string_view Title, Subtitle;
    std::span<const ShowcaseFact> Facts;
    int Index = 0, Count = 0; ///< Of the profile among those filmed.
    bool OverHud = false;     ///< The HUD shows, too: its panels have the lower edge.
};

/// The card over a showcase film, in the lower left corner, or in the upper one while the HUD shows: what is being
/// filmed, and in the upper right how many films there are.
class ShowcaseCard {
public:
    void Draw(Engine::UI::PaintContext& context, const ShowcaseCaption& caption);

private:
    void DrawHeader(Engine::UI::PaintContext& context, const ShowcaseCaption& caption);

    Engine::UI::TextCache m_Texts{128};
};
