/*
 * Shows a campaign as chapter tabs, a list of mission cards and a panel about one mission, and
 * holds which chapter and mission are picked. Clicks leave by widget id through the handler given
 * to Initialize; its owner answers with PickChapter or PickMission, and the next Refresh shows the
 * outcome. Cards are kept between frames and built again when the chapter, the number of missions
 * done or the unlock switch differs, or when the dirty flag is set. Picked is read at each Refresh
 * and each painting of a card, so a new pick needs no rebuild.
 */
#include "Menus/CampaignScreen.h"

#include "Mech/GameLog.h"
#include "Missions/Course.h"
#include "Missions/MissionText.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace Engine::UI;

namespace {

constexpr float kCardHeight = 66;
constexpr Insets kCardPadding{16, 8, 16, 8};
constexpr const char* kCardFont = "Segoe UI";

// The point x, y is the centre of the body, not of the whole lock: the shackle stands above it. At
// size 26 the body is 20.8 wide and 14.3 high, and the half circle has a radius of about 6.7. Two
// short lines join its ends to the body.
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

// The line break goes before an objective, and the first has none, so the text doesn't end in an
// empty line. The kind is shown for primary objectives and left out for a bonus.
std::string DescribeObjectives(const CampaignMission& mission) {
    std::string text;
    for (const CampaignObjective& objective : mission.Objectives)
        text +=
            fmt::format("{}<c=accent>{}</c>  {}{}", text.empty() ? "" : "\n", objective.Bonus ? "BONUS" : "PRIMARY",
                        objective.Text, objective.Bonus ? "" : fmt::format("  <c=textMuted>({})</c>", objective.Kind));
    return text;
}

// Three cases, tested in this order: a best rank means that the mission was finished, plays
// without a rank mean that it was launched but not finished, and a null record or zero plays mean
// that it was not played.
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

void CampaignScreen::Initialize(System& ui, std::function<void(std::string_view)> onAction) {
    m_OnAction = std::move(onAction);
    // Both handlers are in place before LoadLayout gets the screen, so whatever loading sets off
    // finds them.
    Screen.Binder = [this](Engine::UI::Screen&) { Bind(); };
    Screen.OnTabStep = [this](int step) {
        // Adding the count keeps a step back from going negative, as % in C++ keeps the sign. With
        // 5 chapters, step -1 from chapter 0 gives (5 + 0 - 1) % 5 = 4, the last one.
        if (const int chapters = ChapterCount(); chapters > 0) PickChapter((chapters + Chapter + step) % chapters);
    };
    ui.LoadLayout(Screen);
}

void CampaignScreen::Bind() {
    // The lambda keeps the bare pointer, which stays valid because the ids are string literals.
    for (const char* id : {"launch", "newCampaign", "back"})
        if (Widget* widget = Screen.Find(id)) widget->OnClick = [this, id] { m_OnAction(id); };
    if (Widget* chapters = Screen.Find("chapters")) {
        chapters->ClearChildren();
        BuildChapters(*chapters);
    }
    // A newly bound layout needs its cards even when chapter, count and unlock switch are the same
    // as in m_Built.
    m_Dirty = true;
}

int CampaignScreen::ChapterCount() const {
    return m_Context.Campaign ? static_cast<int>(m_Context.Campaign->Chapters.size()) : 0;
}

// ---- The choice ----

const CampaignMission* CampaignScreen::PickedMission() const {
    // Worked out from the progress, without reading Picked. Without progress, or with no mission
    // left to play, it falls back to At(1).
    if (!m_Context.Campaign) return nullptr;
    const CampaignMission* next =
        m_Context.Progress ? NextMissionToPlay(*m_Context.Progress, *m_Context.Campaign) : nullptr;
    return next ? next : m_Context.Campaign->At(1);
}

// UnlockAll is tested first and opens a mission even without a campaign. Otherwise no campaign
// means locked, while a campaign without progress means unlocked.
bool CampaignScreen::IsUnlocked(const CampaignMission& mission) const {
    return m_Context.UnlockAll ||
           (m_Context.Campaign &&
            (!m_Context.Progress || IsMissionUnlocked(*m_Context.Progress, *m_Context.Campaign, mission)));
}

void CampaignScreen::PickChapter(int index) {
    const int chapters = ChapterCount();
    // With no chapters the upper bound would be -1, below the lower one, which std::clamp doesn't
    // allow; the inner max makes it 0.
    index = std::clamp(index, 0, std::max(0, chapters - 1));
    // Picking the current chapter again leaves Picked as it is. A caller that wants a certain
    // mission therefore calls PickMission afterwards.
    if (index == Chapter) return;
    Chapter = index;
    m_Dirty = true;
    if (chapters == 0) return;
    const std::vector<CampaignMission>& missions =
        m_Context.Campaign->Chapters[static_cast<std::size_t>(index)].Missions;
    const CampaignMission* next = PickedMission();
    // The mission to go on with is preferred when it lies in this chapter; otherwise the first one
    // is picked, or none if the chapter is empty.
    PickMission(next && next->Chapter == index ? next : missions.empty() ? nullptr : &missions.front());
    LogGame("Menu: campaign chapter {}", index + 1);
}

// Locked missions can be picked too: the panel then gives the reason and Refresh disables the
// launch button. The pointer is stored as it is, so the mission has to outlive the pick.
void CampaignScreen::PickMission(const CampaignMission* mission) {
    if (mission && mission != Picked)
        LogGame("Menu: mission {:02} {} picked ({})", mission->Number, mission->Title,
                IsUnlocked(*mission) ? "unlocked" : "locked");
    Picked = mission;
}

// ---- The frame ----

void CampaignScreen::SetText(std::string_view id, std::string_view text) {
    if (auto* widget = Screen.Find<TextWidget>(id)) widget->SetText(text);
}

void CampaignScreen::Refresh(std::string_view hint) {
    const Campaign* campaign = m_Context.Campaign;
    Widget* chapters = Screen.Find("chapters");
    // Bind adds no tabs while there is no campaign, so they are made here once one has arrived.
    if (chapters && chapters->GetChildren().empty()) BuildChapters(*chapters);

    const int done = m_Context.Progress ? m_Context.Progress->CountDone() : 0;
    if (Widget* launch = Screen.Find("launch")) launch->Enabled = Picked && IsUnlocked(*Picked);
    const Build build{Chapter, done, m_Context.UnlockAll};
    // The exchange clears the flag as it reads it, so one request causes one rebuild. Without a
    // request the key decides: when the missions done go from 3 to 4, the cards are built again,
    // since that may unlock others.
    if (std::exchange(m_Dirty, false) || build != m_Built) {
        m_Built = build;
        RebuildCards();
    }
    if (chapters) {
        int index = 0;
        // A tab's place among the children is its chapter index, so nothing but tabs may be added
        // to this widget.
        for (const auto& button : chapters->GetChildren()) button->Selected = index++ == Chapter;
    }

    const bool hasChapter = campaign && Chapter < static_cast<int>(campaign->Chapters.size());
    SetText("campaignTitle",
            campaign ? fmt::format("{}    {} of {} missions done", campaign->Title, done, campaign->MissionCount())
                     : "No campaign data");
    SetText("tagline", (hasChapter ? campaign->Chapters[static_cast<std::size_t>(Chapter)].Tagline : "") +
                           (m_Context.Unsaved.empty() ? "" : "\n<c=warn>" + m_Context.Unsaved + "</c>"));
    FillMissionPanel();
    SetText("hint", hint);
}

void CampaignScreen::BuildChapters(Widget& chapters) {
    if (!m_Context.Campaign) return;
    int index = 0;
    for (const CampaignChapter& chapter : m_Context.Campaign->Chapters) {
        // The id counts from 0 and the label from 1: the first tab is "chapter.0" and reads "1",
        // because index has already moved on when the label is made. FrontEnd::HandleCampaign
        // turns the number in the id back into the index.
        const std::string id = fmt::format("chapter.{}", index++);
        Widget* tab = AddButton(
            chapters, id, fmt::format("{}  {}", index, chapter.Title), [this, id] { m_OnAction(id); }, "tab");
        tab->Grow = 1;
        tab->Selected = index - 1 == Chapter;
    }
}

// ---- Mission cards ----

void CampaignScreen::RebuildCards() {
    Widget* list = Screen.Find("missions");
    if (!list) return;
    // Remembered by id, not by pointer, because the focused card is about to be removed and a new
    // one with the same id may take its place.
    const std::string before = Screen.GetFocusId();
    list->ClearChildren();
    list->SetScrollOffset(0);
    BuildCards(*list);

    Widget* focus = before.empty() ? nullptr : Screen.Find(before);
    // After a change of chapter the old card's id is gone, so the focus goes to the picked
    // mission's card and, failing that, to the first child. That child may be the plain text from
    // BuildCards, hence the last test before SetFocus.
    if (!focus || !focus->IsFocusable()) focus = Picked ? Screen.Find("mission." + Picked->Id) : nullptr;
    if (!focus && !list->GetChildren().empty()) focus = list->GetChildren().front().get();
    if (focus && focus->IsFocusable()) Screen.SetFocus(focus);
}

void CampaignScreen::BuildCards(Widget& list) {
    if (!m_Context.Campaign || !m_Context.Progress) {
        AddText(list,
                m_Context.Campaign
                    ? "No progress."
                    : "No campaign data: Assets/Campaign/Campaign.json is missing or broken (see the log).",
                "hint");
        return;
    }
    for (const MissionCard& card :
         ChapterCards(*m_Context.Campaign, *m_Context.Progress, Chapter, m_Context.UnlockAll)) {
        CustomWidget* row = AddCustom(list, "mission." + card.Mission->Id, "row");
        row->Focusable = true;
        row->Height = kCardHeight;
        row->Padding = kCardPadding;
        row->OnClick = [this, id = row->Id] { m_OnAction(id); };
        row->OnFocus = [this, mission = card.Mission] {
            // Focus that merely follows the pointer must not change the pick; FindShown shows such
            // a card's mission in the panel instead.
            if (Screen.IsFocusChosen()) PickMission(mission);
        };
        // The painter runs long after this loop, so it holds its own copy of the card. The mission
        // and record in it are still pointers, which is one reason to invalidate the cards after
        // the progress is reset.
        row->Painter = [this, card](Engine::UI::PaintContext& context, const Rect& rect) {
            DrawCard(context, rect, card);
        };
    }
}

void CampaignScreen::DrawCard(Engine::UI::PaintContext& context, const Rect& rect, const MissionCard& card) {
    const float s = context.Scale;
    const auto color = [&](std::string_view name) { return context.Theme.ColorOrWhite(name); };
    const auto text = [&](std::string_view value, int weight, float size) -> const TextLayout& {
        return m_CardTexts.GetInFamily(context, value, kCardFont, weight, size);
    };
    const CampaignMission& mission = *card.Mission;
    const Engine::Color ink = color(card.Unlocked ? "text" : "textMuted");
    // Compared by address, so the mark moves with Picked at the next painting, without new cards.
    if (&mission == Picked)
        context.Draw.FillRect({rect.X - 10 * s, rect.Y + 4 * s, 4 * s, rect.Height - 8 * s}, color("accent"), 2 * s);

    const TextLayout& number = text(fmt::format("{:02}", mission.Number), 600, 30);
    context.Draw.AddText(number, rect.X + 4 * s, std::round(rect.CentreY() - number.Height / 2),
                         color(card.Unlocked ? "textDim" : "textMuted"));
    const float left = rect.X + 62 * s;
    context.Draw.AddText(text(mission.Title, 600, 23), left, rect.Y - 3 * s, ink);
    const std::string line = fmt::format("{}  ·  {}{}", card.HasMap ? MapName(mission.Map) : "Proving ground",
                                         ChassisLabel(mission), mission.Stub ? "  ·  stub" : "");
    context.Draw.AddText(text(line, 400, 16), left, rect.Bottom() - 21 * s, color("textMuted"));

    // A locked card ends here, without state text or rank. The lock's body is 20.8 wide around a
    // point 18 from the edge, which leaves 7.6 free at its right before scaling.
    if (!card.Unlocked) return DrawPadlock(context.Draw, rect.Right() - 18 * s, rect.CentreY(), 26 * s, ink);
    const TextLayout& state = text(card.State, 600, 16);
    // The right end of the free space. A rank badge takes 40 and a gap of 12, so the state text
    // then ends 56 from the edge instead of 4, before scaling.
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

/// Who passes over a card with the pointer reads about that mission, and has chosen none.
const CampaignMission* CampaignScreen::FindShown() const {
    constexpr std::string_view kCard = "mission.";
    const Widget* card = Screen.IsFocusChosen() ? nullptr : Screen.GetHovered();
    // The card must be both under the pointer and focused. The part of its id after "mission." is
    // the mission's own id; in other cases the panel stays with Picked.
    const bool isCard = card && card == Screen.GetFocus() && card->Id.starts_with(kCard) && m_Context.Campaign;
    return isCard ? m_Context.Campaign->Find(std::string_view(card->Id).substr(kCard.size())) : Picked;
}

void CampaignScreen::FillMissionPanel() {
    const CampaignMission* mission = FindShown();
    // The exchange stores the new mission and returns the old one, so the disk is searched when
    // the shown mission changes and not in each frame.
    if (std::exchange(m_Shown, mission) != mission) m_ShownHasMap = mission && mission->MapExists();
    // Picked can still be set when the campaign is null, and the chapter title below needs the
    // campaign. The fields are emptied so that no text of an earlier mission stays.
    if (!mission || !m_Context.Campaign) {
        for (const char* id : {"missionKicker", "missionMeta", "brief", "objectives", "result", "lockReason"})
            SetText(id, "");
        return SetText("missionTitle", "No mission");
    }
    // Chapters are stored from 0 and shown from 1; the number is padded, so mission 7 reads
    // "MISSION 07".
    SetText("missionKicker",
            fmt::format("MISSION {:02}  ·  CHAPTER {}: {}", mission->Number, mission->Chapter + 1,
                        m_Context.Campaign->Chapters[static_cast<std::size_t>(mission->Chapter)].Title));
    SetText("missionTitle", mission->Title);
    SetText("missionMeta",
            fmt::format("<c=textDim>MAP</c>  {}    <c=textDim>CHASSIS</c>  {}{}",
                        m_ShownHasMap
                            ? MapName(mission->Map)
                            : fmt::format("{} <c=textMuted>(not built: the proving ground)</c>", MapName(mission->Map)),
                        ChassisLabel(*mission), mission->Stub ? "    <c=warn>STUB MISSION</c>" : ""));
    SetText("brief", mission->Brief);
    SetText("objectives", DescribeObjectives(*mission));
    SetText("result", DescribeRecord(m_Context.Progress ? m_Context.Progress->Find(mission->Id) : nullptr));

    // Progress is tested first because LockReason below takes it by dereferencing the pointer.
    const bool isLocked = m_Context.Progress && !IsUnlocked(*mission);
    if (Widget* reason = Screen.Find("lockReason")) reason->Visible = isLocked;
    SetText("lockReason", isLocked ? fmt::format("<c=warn>LOCKED</c>  {}",
                                                 LockReason(*m_Context.Progress, *m_Context.Campaign, *mission))
                                   : "");
}
