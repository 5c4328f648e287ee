/*
 * Tells the pilot what a claw is doing to him or for him. ReadGrabs fills a readout, ListLines
 * turns it into coloured lines, and DrawGrabPanel sets these in a panel below the sight. Being
 * held comes first, then holding something, then a target in reach, then one that is too heavy.
 * The readout points to the claws of the player and the opponents instead of copying them, so it
 * must not be kept longer than they live.
 */
#include "Hud/GrabPanel.h"

#include "AI/Opponents.h"
#include "Hud/HudLayout.h"
#include "Hud/HudPanels.h"
#include "Hud/HudStyle.h"
#include "Mech/FighterIds.h"
#include "Player/Player.h"

#include <fmt/format.h>

#include <algorithm>

namespace {

constexpr float kWidth = 380, kLine = 24, kMargin = 12; // units of the HUD

// The colour is a name from the palette, looked up only when the line is drawn.
struct GrabLine {
    std::string Text;
    const char* Color;
};

std::vector<GrabLine> ListLines(const GrabReadout& grab) {
    if (const ClawGrab* captor = grab.Captor)
        return {{"HELD IN A CLAW", "danger"},
                {"throttle / turn: struggle", "text"},
                {fmt::format("{:.1f} s left  struggling {:.0f}%", captor->HoldLeft, 100 * grab.Struggle), "textDim"}};
    if (const ClawGrab* claw = grab.Claw)
        return {{fmt::format("HOLDING {} ({:.0f} t)", grab.Target, claw->HeldMass), "accent"},
                {"<key=FireGroup3> throw  <key=Grab> drop", "text"},
                {fmt::format("{:.1f} s left  crush {:.0f}  struggling {:.0f}%", claw->HoldLeft, claw->CrushTotal,
                             100 * claw->Struggle),
                 "textDim"}};
    if (!grab.Target.empty()) return {{fmt::format("GRAB {}  <key=Grab>", grab.Target), "good"}};
    if (grab.TooHeavy) return {{"TOO HEAVY TO GRAB", "warn"}};
    return {};
}

} // namespace

GrabReadout ReadGrabs(const Player& player, const Opponents& opponents, const Battlefield& battlefield) {
    GrabReadout grab;
    const MechState& mech = player.Mech.Controller.State();
    // Both sides have to agree: the mech counts as held, and a claw names the player as its catch.
    for (const auto& member : opponents.Squad.Members)
        if (mech.Held && member->Mech.Claw.HeldId == kPlayerId) grab.Captor = &member->Mech.Claw;
    // Set before the early returns, since the captor's lines and the bar need it.
    grab.Struggle = mech.Struggle;

    const ClawGrab& claw = player.Claw.Grab;
    if (grab.Captor || !claw.HasClaw) return grab;
    if (claw.IsHolding()) {
        grab.Claw = &claw;
        grab.Target = UpperCase(battlefield.GrabTargetLabel(claw.HeldId));
        return grab;
    }
    const std::vector<GrabTarget> targets = battlefield.GrabTargets(kPlayerId);
    const GrabTarget* tooHeavy = nullptr;
    if (const GrabTarget* target = claw.FindTarget(mech, targets, &tooHeavy))
        grab.Target = UpperCase(battlefield.GrabTargetLabel(target->Id));
    // May be set along with a target; ListLines then shows the target and leaves the weight out.
    grab.TooHeavy = tooHeavy != nullptr;
    return grab;
}

void DrawGrabPanel(const GrabReadout& grab, float top, Engine::UI::PaintContext& context,
                   Engine::UI::TextCache& texts) {
    const std::vector<GrabLine> lines = ListLines(grab);
    if (lines.empty()) return;
    const HudStyle& style = GetHudStyle();
    const float scaleBefore = context.Scale;
    const HudLayout layout = ComputeHudLayout(context.ViewWidth, context.ViewHeight, style.Scale * context.Scale);
    // Texts and measures follow the layout's scale from here on, so the old one has to be put back
    // at the end, as has the opacity.
    const float scale = context.Scale = layout.Scale;
    context.Draw.PushOpacity(std::clamp(style.Opacity, 0.0f, 1.0f));

    const HudPainter painter(context, texts);
    const float bar = grab.Captor ? 14 * scale : 0;
    // Three lines for a held player at scale 1 give 3 * 24 + 12 + 14 = 98 pixels.
    const float height = (static_cast<float>(lines.size()) * kLine + kMargin) * scale + bar;
    // Stands 16 units above the power menu's place, but is pushed down where it would come closer
    // than 4 units to `top`.
    const Rect rect{context.ViewWidth / 2 - kWidth / 2 * scale,
                    std::max(layout.Routing.Y - 16 * scale - height, top + 4 * scale), kWidth * scale, height};
    painter.Panel(rect);
    float y = rect.Y + kMargin / 2 * scale;
    for (const GrabLine& line : lines) {
        painter.Text(line.Text, rect.CentreX(), y, painter.Named(line.Color), HudPainter::Centre);
        y += kLine * scale;
    }
    // By now y lies below the last line, in the 14 units added for the bar.
    if (grab.Captor)
        painter.Bar({rect.X + kMargin * scale, y, rect.Width - 2 * kMargin * scale, 6 * scale}, grab.Struggle,
                    painter.Named("accent"));

    context.Draw.PopOpacity();
    context.Scale = scaleBefore;
}
