#include "Menus/FrontEnd.h"

#include "Missions/Course.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// The campaign's screen: chapters, mission cards, and all about the picked mission.

using namespace Engine::UI;

namespace {

constexpr float kCardHeight = 66;
constexpr Insets kCardPadding{16, 8, 16, 8};
constexpr const char* kCardFont = "Segoe UI";

void DrawPadlock(DrawList& draw, float x, float y, float size, const Engine::Color& color) {
    constexpr float kPi = std::numbers::pi_v<float>;
    const float width = size * 0.8f, height = size * 0.55f, radius = width * 0.32f;
    draw.AddArc(x, y - height / 2 - size * 0.08f, radius, kPi, 2 * kPi, size * 0.11f, color);
    draw.AddLine(x - radius, y - height / 2 - size * 0.08f, x - radius, y - height / 2, size * 0.11f, color);
    draw.AddLine(x + radius, y - height / 2 - size * 0.08f, x + radius, y - height / 2, size * 0.11f, color);
    draw.FillRect({x - width / 2, y - height / 2, width, height}, color, size * 0.1f);
}

std::string Plural(int count) {
    return count == 1 ? "" : "s";
}

std::string DescribeObjectives(const CampaignMission& mission) {
    std::string text;
    for (const CampaignObjective& objective : mission.Objectives)
        text +=
            fmt::format("{}<c=accent>{}</c>  {}{}", text.empty() ? "" : "\n", objective.Bonus ? "BONUS" : "PRIMARY",
                        objective.Text, objective.Bonus ? "" : fmt::format("  <c=textMuted>({})</c>", objective.Kind));
    return text;
}

std::string DescribeRecord(const CampaignMissionRecord* record) {
    if (record && record->BestRank)
        return fmt::format("<c=textDim>BEST</c>  <c=good>{}</c>    <c=textDim>Played {} time{}</c>",
                           DescribeMissionResult(*record), record->Plays, Plural(record->Plays));
    if (record && record->Plays > 0)
        return fmt::format("<c=textDim>BEST</c>  Not finished yet    <c=textDim>Launched {} time{}</c>", record->Plays,
                           Plural(record->Plays));
    return "<c=textDim>BEST</c>  Not played";
}

} // namespace

void FrontEnd::SetText(std::string_view id, std::string_view text) {
    if (auto* widget = m_Campaign.Find<TextWidget>(id)) widget->SetText(text);
}

void FrontEnd::RefreshCampaign() {
    const Campaign* campaign = Context.Campaign;
    Widget* chapters = m_Campaign.Find("chapters");
    if (chapters && chapters->GetChildren().empty()) BuildChapters(*chapters);

    const int done = Context.Progress ? Context.Progress->CountDone() : 0;
    const Build build{Chapter, done, Context.UnlockAll};
    if (std::exchange(m_CampaignDirty, false) || build != m_Built) {
        m_Built = build;
        RebuildCards();
    }
    if (chapters) {
        int index = 0;
        for (const auto& button : chapters->GetChildren()) button->Selected = index++ == Chapter;
    }

    const bool hasChapter = campaign && Chapter < static_cast<int>(campaign->Chapters.size());
    SetText("campaignTitle",
            campaign ? fmt::format("{}    {} of {} missions done", campaign->Title, done, campaign->MissionCount())
                     : "No campaign data");
    SetText("tagline", hasChapter ? campaign->Chapters[static_cast<std::size_t>(Chapter)].Tagline : "");
    FillMissionPanel();
    if (Widget* launch = m_Campaign.Find("launch")) launch->Enabled = Picked && IsUnlocked(*Picked);
    SetText("hint", KeyHints());
}

void FrontEnd::BuildChapters(Widget& chapters) {
    if (!Context.Campaign) return;
    int index = 0;
    for (const CampaignChapter& chapter : Context.Campaign->Chapters) {
        const std::string id = fmt::format("chapter.{}", index++);
        AddButton(
            chapters, id, fmt::format("{}  {}", index, chapter.Title), [this, id] { HandleAction(id); }, "tab")
            ->Grow = 1;
    }
}

// ---- Mission cards ----

void FrontEnd::RebuildCards() {
    Widget* list = m_Campaign.Find("missions");
    if (!list) return;
    const std::string before = m_Campaign.GetFocusId();
    list->ClearChildren();
    list->SetScrollOffset(0);
    BuildCards(*list);

    Widget* focus = before.empty() ? nullptr : m_Campaign.Find(before);
    if (!focus || !focus->IsFocusable()) focus = Picked ? m_Campaign.Find("mission." + Picked->Id) : nullptr;
    if (!focus && !list->GetChildren().empty()) focus = list->GetChildren().front().get();
    if (focus && focus->IsFocusable()) m_Campaign.SetFocus(focus);
}

void FrontEnd::BuildCards(Widget& list) {
    m_Cards.clear();
    if (!Context.Campaign || !Context.Progress) {
        AddText(list,
                Context.Campaign
                    ? "No progress."
                    : "No campaign data: Assets/Campaign/Campaign.json is missing or broken (see the log).",
                "hint");
        return;
    }
    m_Cards = ChapterCards(*Context.Campaign, *Context.Progress, Chapter, Context.UnlockAll);
    for (const MissionCard& card : m_Cards) {
        CustomWidget* row = AddCustom(list, "mission." + card.Mission->Id, "row");
        row->Focusable = true;
        row->Height = kCardHeight;
        row->Padding = kCardPadding;
        row->OnClick = [this, id = row->Id] { HandleAction(id); };
        row->OnFocus = [this, mission = card.Mission] { PickMission(mission); };
        row->Painter = [this, card](Engine::UI::Context& context, const Rect& rect) { DrawCard(context, rect, card); };
    }
}

void FrontEnd::DrawCard(Engine::UI::Context& context, const Rect& rect, const MissionCard& card) {
    const float s = context.Scale;
    const auto color = [&](std::string_view name) { return context.Theme.ColorOrWhite(name); };
    const auto text = [&](std::string_view value, int weight, float size) -> const TextLayout& {
        return m_CardTexts.GetInFamily(context, value, kCardFont, weight, size);
    };
    const CampaignMission& mission = *card.Mission;
    const Engine::Color ink = color(card.Unlocked ? "text" : "textMuted");
    if (&mission == Picked)
        context.Draw.FillRect({rect.X - 10 * s, rect.Y + 4 * s, 4 * s, rect.Height - 8 * s}, color("accent"), 2 * s);

    const TextLayout& number = text(fmt::format("{:02}", mission.Number), 600, 30);
    context.Draw.AddText(number, rect.X + 4 * s, std::round(rect.CentreY() - number.Height / 2),
                         color(card.Unlocked ? "textDim" : "textMuted"));
    const float left = rect.X + 62 * s;
    context.Draw.AddText(text(mission.Title, 600, 23), left, rect.Y - 3 * s, ink);
    const std::string line = fmt::format("{}  ·  {}{}", mission.MapExists() ? mission.Map : "Proving ground",
                                         ChassisLabel(mission), mission.Stub ? "  ·  stub" : "");
    context.Draw.AddText(text(line, 400, 16), left, rect.Bottom() - 21 * s, color("textMuted"));

    if (!card.Unlocked) return DrawPadlock(context.Draw, rect.Right() - 18 * s, rect.CentreY(), 26 * s, ink);
    const TextLayout& state = text(card.State, 600, 16);
    float right = rect.Right() - 4 * s;
    if (card.Done && card.Record && card.Record->BestRank) {
        const TextLayout& rank = text(RankLetter(*card.Record->BestRank), 700, 28);
        const Rect badge{right - 40 * s, rect.CentreY() - 20 * s, 40 * s, 40 * s};
        context.Draw.StrokeRect(badge, color("good"), 2 * s, 4 * s);
        context.Draw.AddText(rank, badge.CentreX() - rank.Width / 2, badge.CentreY() - rank.Height / 2, color("good"));
        right = badge.X - 12 * s;
    }
    context.Draw.AddText(state, right - state.Width, rect.CentreY() - state.Height / 2,
                         color(card.Done                 ? "good"
                               : card.State == "STARTED" ? "warn"
                                                         : "accent"));
}

// ---- The picked mission ----

void FrontEnd::FillMissionPanel() {
    const CampaignMission* mission = Picked;
    if (!mission || !Context.Campaign) {
        for (const char* id : {"missionKicker", "missionMeta", "brief", "objectives", "result", "lockReason"})
            SetText(id, "");
        return SetText("missionTitle", "No mission");
    }
    SetText("missionKicker", fmt::format("MISSION {:02}  ·  CHAPTER {}: {}", mission->Number, mission->Chapter + 1,
                                         Context.Campaign->Chapters[static_cast<std::size_t>(mission->Chapter)].Title));
    SetText("missionTitle", mission->Title);
    SetText("missionMeta",
            fmt::format("<c=textDim>MAP</c>  {}    <c=textDim>CHASSIS</c>  {}{}",
                        mission->MapExists()
                            ? mission->Map
                            : fmt::format("{} <c=textMuted>(not built: the proving ground)</c>", mission->Map),
                        ChassisLabel(*mission), mission->Stub ? "    <c=warn>STUB MISSION</c>" : ""));
    SetText("brief", mission->Brief);
    SetText("objectives", DescribeObjectives(*mission));
    SetText("result", DescribeRecord(Context.Progress ? Context.Progress->Find(mission->Id) : nullptr));

    const bool isLocked = Context.Progress && !IsUnlocked(*mission);
    if (Widget* reason = m_Campaign.Find("lockReason")) reason->Visible = isLocked;
    SetText("lockReason",
            isLocked ? fmt::format("<c=warn>LOCKED</c>  {}", LockReason(*Context.Progress, *Context.Campaign, *mission))
                     : "");
}
