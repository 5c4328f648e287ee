#pragma once

#include "Hud/GrabPanel.h"
#include "UI/TextCache.h"
#include "World/GameStep.h"

#include <span>
#include <string>

namespace Engine::UI {
struct PaintContext;
}
class Battlefield;
class Player;
class PlayerCockpit;
class PlayerView;
class TargetRange;

/// What lies over the picture in play besides the HUD: the line that tells what just happened, notices and hints.
class PlayOverlay {
public:
    /// Shows what a step had to say. After the player's end only the line that names it stays.
    void Hear(const Feedback& feedback);
    /// Shows what the player's own keys were answered, for a while also over that line.
    void Answer(const Feedback& feedback);
    /// What the status line reads.
    const std::string& News() const { return m_StatusSeconds > 0 ? m_Status : m_End.empty() ? Banner : m_End; }
    /// What was said belongs to the game that has ended.
    void ForgetNews() {
        m_StatusSeconds = 0;
        m_End.clear();
    }
    /// The player lives: the line that named his end makes way.
    void ForgetEnd() {
        if (!m_End.empty()) ForgetNews();
    }
    /// Tells that the Classic controls are unlocked.
    void ShowUnlockBanner() { m_UnlockBanner = 5; }
    /// A line that stays, between the others.
    std::string Banner;

    /// Between the notes, which have their places already. Gives the status line's.
    Engine::UI::Rect DrawOverlay(const GameStep& step, const Player& player, const PlayerView& view,
                                 std::span<const Engine::UI::Rect> notes, Engine::UI::PaintContext& context);
    /// What a power claw holds, or could take, below what was said.
    void DrawGrabs(const GrabReadout& grab, float top, Engine::UI::PaintContext& context) {
        DrawGrabPanel(grab, top, context, m_Texts);
    }
    /// What is printed on the cockpit's grips and consoles.
    void DrawLegends(const PlayerCockpit& cockpit, const PlayerView& view, std::span<const Engine::UI::Rect> taken,
                     Engine::UI::PaintContext& context);
    // The debug windows give the places that they took.
    static Engine::UI::Rect DrawHints(const GameStep& step, const Player& player, bool onScreens,
                                      const Engine::UI::PaintContext& context);
    /// The range's books, right of a place and down to a height in pixels.
    static Engine::UI::Rect DrawRange(const TargetRange& range, const Player& player, bool provingGround, float left,
                                      float bottom, const Engine::UI::PaintContext& context);

private:
    std::string m_Status;
    float m_StatusSeconds = 0;
    bool m_IsMention = false; ///< What stands there gives way to everything.
    std::string m_End;        ///< Names what ended the player.
    float m_UnlockBanner = 0; ///< Seconds left.
    Engine::UI::TextCache m_Texts;
};
