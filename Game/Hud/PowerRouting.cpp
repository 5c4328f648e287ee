/*
 * Draws the power menu: a row of pips for each of three systems, a line on the state of the
 * pending change, and the keys. DrawPowerRouting only reads the power and heat state and hands
 * positions in HUD units to RoutingPanel, which turns them into pixels. That helper changes the
 * context's scale while it lives and restores it when destroyed.
 */
#include "Hud/PowerRouting.h"

#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/PaletteColour.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "UI/TextCache.h"

#include <algorithm>
#include <fmt/format.h>

namespace {

constexpr int kPipsOfRow = 4;
constexpr float kPadding = 14; // units of the HUD

/// Writes the panel from top to bottom.
class RoutingPanel {
public:
    RoutingPanel(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts)
        : m_Context(context), m_Texts(texts), m_ScaleBefore(context.Scale) {
        const HudLayout layout =
            ComputeHudLayout(context.ViewWidth, context.ViewHeight, GetHudStyle().Scale * context.Scale);
        // The context takes the HUD's scale too, because the text cache is handed this context and
        // has to lay out letters at the scale used for their positions.
        m_Scale = context.Scale = layout.Scale;
        m_Left = layout.Routing.X;
        m_Top = layout.Routing.Y;
        // The background is filled first, so that everything written later lies on top of it.
        context.Draw.FillRect(layout.Routing, Colour("hudPanel"), 6 * m_Scale);
    }
    ~RoutingPanel() { m_Context.Scale = m_ScaleBefore; }
    RoutingPanel(const RoutingPanel&) = delete;

    // Positions count from inside the padding, in HUD units; only here and in Keys and Pip do they
    // become pixels.
    void Text(float x, float y, std::string_view text, std::string_view colour, float size = 14,
              std::string_view font = "hudSmall") {
        const Engine::UI::TextLayout& line = m_Texts.Get(m_Context, text, font, Readable(size));
        m_Context.Draw.AddText(line, m_Left + (kPadding + x) * m_Scale, m_Top + (kPadding + y) * m_Scale,
                               Colour(colour));
    }

    /// Names the keys as the player has them.
    void Keys(float y, std::string_view text) {
        const Engine::UI::TextLayout& line = m_Texts.GetInFamily(m_Context, text, "Bahnschrift", 500, Readable(14), 0,
                                                                 Engine::UI::TextAlign::Left, true);
        m_Context.Draw.AddText(line, m_Left + kPadding * m_Scale, m_Top + (kPadding + y) * m_Scale, Colour("textDim"));
    }

    void Pip(int index, float y, std::string_view colour) {
        // Pips are 36 wide at steps of 44, which leaves 8 between them; the fourth spans 296 to
        // 332 from the panel's left edge.
        const float x = kPadding + 150 + 44 * static_cast<float>(index);
        m_Context.Draw.FillRect(
            {m_Left + x * m_Scale, m_Top + (kPadding + y + 3) * m_Scale, 36 * m_Scale, 12 * m_Scale}, Colour(colour),
            3 * m_Scale);
    }

private:
    // The smallest letter is in pixels, so it is divided by the scale to compare with a size in
    // units. If it were 10 pixels at scale 0.5, the floor would be 20 units and a size of 14 would
    // become 20.
    float Readable(float size) const { return std::max(size, SmallestLetter(m_Scale) / m_Scale); }
    Engine::Color Colour(std::string_view name) const { return PaletteColour(m_Context, name, GetHudStyle().Opacity); }

    Engine::UI::PaintContext& m_Context;
    Engine::UI::TextCache& m_Texts;
    const float m_ScaleBefore;
    float m_Scale, m_Left, m_Top;
};

} // namespace

void DrawPowerRouting(const MechPower& power, const MechHeat& heat, int row, Engine::UI::PaintContext& context,
                      Engine::UI::TextCache& texts) {
    // Needs a name: a temporary would restore the scale before anything is written.
    RoutingPanel panel(context, texts);
    panel.Text(0, 0, "POWER ROUTING", "good", 18, "hud");
    panel.Text(190, 4, fmt::format("{} pips, 0-{} each", power.Split[0] + power.Split[1] + power.Split[2], kPipsOfRow),
               "textDim");

    constexpr const char* kRows[] = {"WEAPONS", "LEGS", "SYSTEMS"};
    for (int system = 0; system < 3; ++system) {
        const auto index = static_cast<std::size_t>(system);
        const float y = 32 + 24 * static_cast<float>(system);
        panel.Text(0, y, kRows[system], system == row ? "accent" : "text", 16, "hud");
        const int now = power.Split[index], then = power.Requested[index];
        for (int pip = 0; pip < kPipsOfRow; ++pip) {
            // Marks the pips between the present and the requested count, whichever is larger.
            // Going from 3 to 1, pip 0 is "friendly", pips 1 and 2 are "warn" and pip 3 is
            // "track"; going from 2 to 4, pips 2 and 3 are "warn".
            const bool changes = pip >= std::min(now, then) && pip < std::max(now, then);
            panel.Pip(pip, y, changes ? "warn" : pip < now ? "friendly" : "track");
        }
    }

    // The shutdown is tested first, so a change that waits shows as blocked instead of with a
    // countdown.
    if (!heat.IsRunning()) {
        panel.Text(0, 110, power.PendingChange() ? "BLOCKED: shut down (the change waits)" : "BLOCKED: shut down",
                   "danger");
    } else if (power.PendingChange()) {
        panel.Text(0, 110,
                   fmt::format("{} / {} / {} in {:.1f} s", power.Requested[0], power.Requested[1], power.Requested[2],
                               power.ChangeTimer),
                   "warn");
        panel.Text(150, 110, fmt::format("changes apply {:.0f} s after the last one", power.Class.PowerChangeSeconds),
                   "textDim");
    }
    panel.Keys(142, "<key=PowerSelect> pick   <key=PowerAdd> pip in   <key=PowerRemove> pip out");
    panel.Keys(164, "<key=PowerBalanced> 2/2/2   <key=PowerAssault> 4/1/1   <key=PowerRun> 1/4/1");
}
