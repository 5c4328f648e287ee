#pragma once

#include "UI/PaintContext.h"

#include <array>
#include <string>

struct CockpitDef;
struct MechClass;

// What a mech card tells of the cockpit: how much the pilot sees, in a line and in a small picture.

/// "Cameras (monitor cockpit, ...): MAIN · 2 feeds · blind 40° of the horizon, ..."
std::string DescribeCockpitCameras(const MechClass& mechClass);

/// The colours of all directions, from above and from the side.
class CameraCoverage {
public:
    explicit CameraCoverage(const CockpitDef& cockpit);
    void Draw(Engine::UI::PaintContext& context, const Engine::UI::Rect& rect) const;

private:
    static constexpr int kSlices = 120;

    std::array<Engine::Color, kSlices> m_Around;        ///< Clockwise from behind.
    std::array<Engine::Color, kSlices> m_Front, m_Back; ///< From below to above.
};
