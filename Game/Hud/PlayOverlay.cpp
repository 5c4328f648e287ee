/*
 * Decides what the player is told during play and where it fits on the picture. Hear and Answer
 * store a message with its time, News picks the text to show, and DrawOverlay places that line
 * among the notes already drawn, then runs the time down. DrawOverlay and DrawRange both work from
 * the places other panels took, so those must be drawn first.
 */
#include "Hud/PlayOverlay.h"

#include "Cockpit/PlayerView.h"
#include "Hud/ClassicBadge.h"
#include "Hud/CockpitLabels.h"
#include "Hud/ControlHints.h"
#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/PowerRouting.h"
#include "Hud/RangeHud.h"
#include "Hud/StatusLine.h"
#include "Player/Player.h"
#include "Range/TargetRange.h"

#include <algorithm>

void PlayOverlay::Hear(const Feedback& feedback) {
    // The check comes before m_End is set, so the message that names the end still gets its timed
    // showing, while later ones are dropped.
    if (m_End.empty()) Answer(feedback);
    if (feedback.IsEnd) m_End = feedback.Status;
}

void PlayOverlay::Answer(const Feedback& feedback) {
    if (!(feedback.StatusSeconds > 0)) return;
    // A mention can't displace a proper message that is still running, but it can replace another
    // mention.
    if (feedback.IsMention && m_StatusSeconds > 0 && !m_IsMention) return;
    m_IsMention = feedback.IsMention;
    m_Status = feedback.Status;
    m_StatusSeconds = feedback.StatusSeconds;
}

Engine::UI::Rect PlayOverlay::DrawOverlay(const GameStep& step, const Player& player, const PlayerView& view,
                                          std::span<const Engine::UI::Rect> notes, Engine::UI::PaintContext& context) {
    if (const std::optional<int> row = player.PowerMenuRow())
        DrawPowerRouting(player.Mech.Power, player.Mech.Heat, *row, context, m_Texts);
    if (m_UnlockBanner > 0) {
        m_UnlockBanner = std::max(0.0f, m_UnlockBanner - step.Dt);
        // The banner counts down from the 5 that ShowUnlockBanner sets; the drawing gets the
        // seconds elapsed, so both fives must change together.
        DrawUnlockBanner(5 - m_UnlockBanner, context, m_Texts);
    }

    // Notices stand one below the other, between the notes at both edges and below those in the middle.
    const float middle = context.ViewWidth / 2, uiScale = context.Scale;
    // The HUD's scale is lent to the context for the notices and line below; the caller's scale
    // must be put back before returning.
    context.Scale = ComputeHudLayout(context.ViewWidth, context.ViewHeight, GetHudStyle().Scale * uiScale).Scale;
    const float gap = 14 * context.Scale;
    float top = 0, left = 0, right = context.ViewWidth;
    for (const Engine::UI::Rect& note : notes) {
        if (note.Width <= 0) continue;
        // Notes wholly in one half narrow the room from that side; one that touches or crosses the
        // middle pushes the notices down instead.
        if (note.Right() < middle)
            left = std::max(left, note.Right());
        else if (note.X > middle)
            right = std::min(right, note.X);
        else
            top = std::max(top, note.Bottom());
    }
    // The main screen has a tape at its top: there the notice stands below that. Where the top is taken, the line
    // stands below the sight, and on the whole main screen below the arcs that point to who hit the player.
    const bool onScreen = view.InCockpit() && view.Chase.Cockpit == CockpitKind::Monitor;
    const float start = (onScreen ? 0.2f : 0.12f) * context.ViewHeight;
    top = DrawAimingCameraNotice(view, std::max(top + gap, start), context, m_Texts);
    const bool hasArcs = onScreen && view.Chase.ZoomLevel == 0 &&
                         player.Mech.Heat.Startup.SystemsUp() & MechSystem::Weapons; // until then a text stands there
    const float free = (top + gap) / context.ViewHeight;
    // Shares of the height: with free at 0.15 the line stands at 0.17, with 0.19 at 0.19, and with
    // 0.25 it jumps to 0.6, or to 0.642 where there are arcs.
    const float place = free > 0.2f ? hasArcs ? 0.642f : 0.6f : std::max(free, 0.17f);
    // Half the line's width, kept symmetrical about the middle. On 1920 pixels with left at 700
    // and right at 1800, only 260 remain, less than the 307 demanded below, so the line moves to
    // the centre of the gap, 1250, with a half of 480.
    float half = std::min({0.25f * context.ViewWidth, middle - left, right - middle}), centre = middle;
    if (half < 0.16f * context.ViewWidth) { // a word a line would reach down to the sight
        centre = (left + right) / 2;
        half = std::min(0.25f * context.ViewWidth, (right - left) / 2);
    }
    if (onScreen) half = std::min(half, 0.2f * context.ViewWidth); // the screen has texts in its corners
    const Engine::UI::Rect line =
        DrawStatusLine(News(), {centre, place * context.ViewHeight}, 2 * (half - gap / 2), context, m_Texts);
    context.Scale = uiScale;
    // Counted down after drawing, so even a very short message is seen for one frame.
    m_StatusSeconds = std::max(0.0f, m_StatusSeconds - step.Dt);
    return line;
}

void PlayOverlay::DrawLegends(const PlayerCockpit& cockpit, const PlayerView& view,
                              std::span<const Engine::UI::Rect> taken, Engine::UI::PaintContext& context) {
    DrawCockpitLabels(cockpit, view, taken, context, m_Texts);
}

Engine::UI::Rect PlayOverlay::DrawHints(const GameStep& step, const Player& player, bool onScreens,
                                        const Engine::UI::PaintContext& context) {
    return DrawControlHints(step.Input, context, player.Mech.Class().Name, step.MouseAims, onScreens);
}

Engine::UI::Rect PlayOverlay::DrawRange(const TargetRange& range, const Player& player, bool provingGround, float left,
                                        float bottom, const Engine::UI::PaintContext& context) {
    RangeHudInputs hud;
    hud.LeftLimit = left;
    hud.Log = &range.Record.Log;
    hud.Dummies = static_cast<int>(range.Dummies.Dummies.size());
    hud.Destroyed = range.DestroyedCount();
    hud.Facing = DummyFacingName(range.Dummies.Facing);
    hud.ProvingGround = provingGround;
    hud.Now = range.Record.Clock;
    const HudLayout layout =
        ComputeHudLayout(context.ViewWidth, context.ViewHeight, GetHudStyle().Scale * context.Scale);
    constexpr float kGap = 4, kLeastRange = 70;
    hud.Top = layout.Side.Y;
    // Until the mech's heat system runs, the panel ends above the startup panel rather than at the
    // side area's own bottom.
    const float end =
        player.Mech.Heat.IsRunning() ? layout.Side.Bottom() : kStartupPanelTop * context.ViewHeight - kGap;
    hud.BottomLimit = std::min(end, bottom - kGap);
    // The limit is in HUD units: at scale 1.5 the panel needs 105 pixels, otherwise it isn't drawn
    // and an empty place is returned.
    if (hud.BottomLimit - hud.Top < kLeastRange * layout.Scale) return {}; // more important notes need the room
    return DrawRangeHud(hud, context);
}
