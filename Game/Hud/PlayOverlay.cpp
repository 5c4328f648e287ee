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
    if (!(feedback.StatusSeconds > 0)) return;
    m_Status = feedback.Status;
    m_StatusSeconds = feedback.StatusSeconds;
}

void PlayOverlay::DrawOverlay(const GameStep& step, const Player& player, const PlayerView& view,
                              Engine::UI::Context& context) {
    if (const std::optional<int> row = player.PowerMenuRow())
        DrawPowerRouting(player.Mech.Power, player.Mech.Heat, *row, context, m_Texts);
    DrawAimingCameraNotice(view, context, m_Texts);
    if (m_UnlockBanner > 0) {
        m_UnlockBanner = std::max(0.0f, m_UnlockBanner - step.Dt);
        DrawUnlockBanner(5 - m_UnlockBanner, context, m_Texts);
    }
    // Where the main screen has its tape and the rear camera's picture, the line stands below the sight.
    const bool onScreen = view.InCockpit() && view.Chase.Cockpit == CockpitKind::Monitor;
    DrawStatusLine(m_StatusSeconds > 0 ? m_Status : Banner, onScreen ? 0.65f : 0.17f, context, m_Texts);
    m_StatusSeconds = std::max(0.0f, m_StatusSeconds - step.Dt);
}

void PlayOverlay::DrawLegends(const PlayerCockpit& cockpit, const PlayerView& view, Engine::UI::Context& context) {
    DrawCockpitLabels(cockpit, view, context, m_Texts);
}

void PlayOverlay::DrawHints(const GameStep& step, const Player& player, const Engine::UI::Context& context) {
    DrawControlHints(step.Input, context.Theme, player.Mech.Class().Name, step.MouseAims && !step.Input.UsingPad);
}

void PlayOverlay::DrawRange(const TargetRange& range, const Player& player, bool provingGround,
                            const Engine::UI::Context& context) {
    RangeHudInputs hud;
    hud.Log = &range.Record.Log;
    hud.Dummies = static_cast<int>(range.Dummies.Dummies.size());
    hud.Destroyed = range.DestroyedCount();
    hud.Facing = DummyFacingName(range.Dummies.Facing);
    hud.ProvingGround = provingGround;
    hud.Now = range.Record.Clock;
    const HudLayout layout =
        ComputeHudLayout(context.ViewWidth, context.ViewHeight, GetHudStyle().Scale * context.Scale);
    hud.Top = layout.Side.Y;
    constexpr float kGap = 4;
    hud.BottomLimit =
        player.Mech.Heat.IsRunning() ? layout.Side.Bottom() : kStartupPanelTop * context.ViewHeight - kGap;
    DrawRangeHud(hud, context.Theme);
}
