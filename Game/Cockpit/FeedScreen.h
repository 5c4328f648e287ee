#pragma once

#include "UI/DrawList.h"

#include <cmath>
#include <cstdint>
#include <string>

/// The screens of a cockpit that show feed cameras.
enum class FeedSlot : std::int32_t { Left, Right, Overhead };

/// What one of them shows now.
struct FeedScreen {
    bool Bound = false;
    std::uint64_t Texture = 0; ///< For the UI's draw list; 0 is none.
    bool Live = false;         ///< Its picture is current.
    bool Lost = false;
    float Rate = 0; ///< Pictures a second.
    std::string Name;
    bool Monochrome = false;

    /// A picture, or the news that there won't be one. Else the screen has better use for its room.
    bool HasNews() const { return Bound && (Live || Lost); }
};

/// Where the picture of a rear camera stands on the main screen: a strip below its top.
inline Engine::UI::Rect RearFeedRect(const Engine::UI::Rect& screen) {
    const float width = std::round(0.3f * screen.Width), height = std::round(0.25f * width);
    return {std::round(screen.CentreX() - width / 2), std::round(screen.Y + 0.11f * screen.Height), width, height};
}
