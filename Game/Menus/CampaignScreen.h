#pragma once

#include "Menus/CampaignMissions.h"
#include "UI/System.h"
#include "UI/TextCache.h"

#include <functional>
#include <string_view>
#include <vector>

/// The campaign as the player has played it so far.
struct CampaignContext {
    const ::Campaign* Campaign = nullptr; ///< Null when its file didn't load.
    CampaignProgress* Progress = nullptr;
    std::string Unsaved;    ///< A warning when the progress isn't on the disk.
    bool UnlockAll = false; ///< Every mission can be launched.
};

/// The campaign's screen: chapters, mission cards, and all about the picked mission.
class CampaignScreen {
public:
    /// The context changes from frame to frame.
    explicit CampaignScreen(const CampaignContext& context) : m_Context(context) {}

    /// What is clicked goes to the handler by its id.
    void Initialize(Engine::UI::System& ui, std::function<void(std::string_view)> onAction);
    void PickChapter(int index);
    void PickMission(const CampaignMission* mission);
    /// The mission that the player goes on with; null without a campaign.
    const CampaignMission* PickedMission() const;
    bool IsUnlocked(const CampaignMission& mission) const;

    void Refresh(std::string_view hint);
    /// The cards have to be built again.
    void Invalidate() { m_Dirty = true; }

    int Chapter = 0;
    const CampaignMission* Picked = nullptr;
    Engine::UI::Screen Screen{"TarvekCampaign"};

private:
    /// What the mission cards were built for.
    struct Build {
        int Chapter = -1, Done = -1;
        bool UnlockAll = false;

        bool operator==(const Build&) const = default;
    };

    int ChapterCount() const;
    void Bind();
    void BuildChapters(Engine::UI::Widget& chapters);
    void RebuildCards();
    void BuildCards(Engine::UI::Widget& list);
    void DrawCard(Engine::UI::PaintContext& context, const Engine::UI::Rect& rect, const MissionCard& card);
    const CampaignMission* FindShown() const;
    void FillMissionPanel();
    void SetText(std::string_view id, std::string_view text);

    const CampaignContext& m_Context;
    std::function<void(std::string_view)> m_OnAction;
    const CampaignMission* m_Shown = nullptr; ///< Picked, or whose card the pointer rests on.
    bool m_ShownHasMap = false;               ///< Looked up once: it takes a search on the disk.
    bool m_Dirty = true;
    Build m_Built;
    Engine::UI::TextCache m_CardTexts;
};
