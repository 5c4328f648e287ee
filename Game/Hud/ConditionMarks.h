#pragma once

#include "Mech/MechHeat.h"
#include "UI/DrawList.h"

#include <algorithm>
#include <array>

// How every instrument shows the condition of a mech. Colours are named as in the theme.

/// Of armour, or of anything else that is used up.
inline const char* ColorOfShare(float share) {
    return share > 0.6f ? "good" : share > 0.3f ? "warn" : "danger";
}
/// While the heat is harmless, the colour is the caller's.
inline const char* ColorOfHeat(float heat, const char* harmless = "text") {
    return heat >= 80 ? "danger" : heat >= 60 ? "warn" : harmless;
}
/// By HeatSource.
inline constexpr std::array<const char*, HeatSource::Count> kHeatSourceColors{"accent", "warn", "good", "danger",
                                                                              "textDim"};

/// The sections of a mech as boxes on a grid of 5 x 5.4 cells, in the middle of a rectangle.
class SectionGrid {
public:
    /// Of the front, by MechSection.
    static constexpr std::array<Engine::UI::Rect, 7> kFront{{{2, 0, 1, 0.9f},
                                                             {2, 1, 1, 2.2f},
                                                             {1, 1, 1, 2},
                                                             {3, 1, 1, 2},
                                                             {0, 1.2f, 0.9f, 2.4f},
                                                             {4.1f, 1.2f, 0.9f, 2.4f},
                                                             {1.2f, 3.4f, 2.6f, 2}}};

    explicit SectionGrid(const Engine::UI::Rect& rect)
        : Cell(std::min(rect.Height / 5.4f, rect.Width / 5)),
          m_Left(rect.CentreX() - 2.5f * Cell),
          m_Top(rect.CentreY() - 2.7f * Cell) {}

    /// The box of a place on the grid, smaller by the gap on each side.
    Engine::UI::Rect Box(const Engine::UI::Rect& place, float gap) const {
        return {m_Left + Cell * place.X + gap, m_Top + Cell * place.Y + gap, Cell * place.Width - 2 * gap,
                Cell * place.Height - 2 * gap};
    }

    const float Cell; ///< Pixels.

private:
    const float m_Left, m_Top;
};
