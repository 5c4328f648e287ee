/*
 * Runs one campaign mission at a time and keeps the player's progress in step with it. Begin notes
 * the player's own mech, then puts the mission's mech, sides and plan into the sortie;
 * RecordResult enters a win; Leave undoes what Begin set. Running marks the time between Begin and
 * Leave, and the methods that depend on a mission test it. Running points at the mission handed to
 * Begin, so that mission must stay in place until Leave.
 */
#include "Menus/CampaignRun.h"

#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "Menus/HangarData.h"
#include "Missions/Course.h"
#include "Missions/Sortie.h"
#include "Settings/SettingsFile.h"

#include <algorithm>
#include <array>
#include <utility>

void CampaignRun::Load() {
    Data = LoadCampaign();
    // Runs that skip the player's file keep the progress they have; Save tests the same
    // conditions, so they don't write it either.
    if (Engine::UsesSavedSettings() && !m_Options.HandlingReport) Progress.Load(CampaignProgressPath());
    if (m_Options.CampaignDone <= 0 || !Data) return;

    // Made-up results, to see the later missions.
    constexpr std::array<int, 4> kRanks{1, 2, 0, 3};
    // Number 1 gets rank 1 and 9000 - 70 - 1300 = 7630 points, number 3 gets rank 0 and 9000 - 210
    // = 8790, and number 5 starts the ranks over. Results already loaded are only bettered, since
    // RecordResult keeps the best.
    for (int number = 1; number <= std::min(m_Options.CampaignDone, Data->MissionCount()); ++number) {
        const CampaignMission* mission = Data->At(number);
        if (!mission) continue;
        const int rank = kRanks[static_cast<std::size_t>(number - 1) % kRanks.size()];
        Progress.CountPlay(mission->Id);
        Progress.RecordResult(*mission, rank, 9000 - 70 * number - 1300 * rank);
    }
    LogGame("Campaign: --campaign-done={}: {} missions marked done (not saved)", m_Options.CampaignDone,
            Progress.CountDone());
}

void CampaignRun::Save() {
    if (!Engine::UsesSavedSettings() || m_Options.HandlingReport || m_Options.CampaignDone > 0) return;
    Unsaved = Progress.Save(CampaignProgressPath()) ? "" : "Couldn't save the campaign's progress (see the log)";
}

const CampaignMission* CampaignRun::Find(std::string_view name) const {
    const CampaignMission* mission = Data ? Data->Find(name) : nullptr;
    if (!mission) WarnGame("--mission: no campaign mission '{}'{}", name, Data ? "" : " (no campaign data)");
    return mission;
}

std::optional<int> CampaignRun::ChooseProfile(const Player& player) const {
    constexpr const char* kMissionProfile = "KF-Modern";
    if (player.IsKyrell()) return {};
    const ControlProfileList& profiles = player.Controls.Profiles;
    const int index = profiles.Find(kMissionProfile);
    if (index < 0) {
        WarnGame("Campaign: no {} profile: the mission has no mission layer", kMissionProfile);
        return {};
    }
    const ControlProfile* saved = profiles.CurrentProfile();
    LogGame("Campaign: the mission runs on {} (the saved profile stays {})",
            profiles.Profiles[static_cast<std::size_t>(index)].DisplayName, saved ? saved->Id : "none");
    return index;
}

bool CampaignRun::Allows(const ControlProfile& profile) const {
    // With no mission running all controls are allowed. The model is compared in lower case, so
    // its spelling in capitals doesn't matter.
    return !Running || Engine::ToLowerAscii(profile.Model).starts_with("kyrell");
}

int CampaignRun::NextProfile(const ControlProfileList& profiles) const {
    // Ends when the walk is back at the current profile, so without another allowed one the
    // current index is returned and nothing changes.
    int next = profiles.NextAvailable(profiles.Current);
    while (next != profiles.Current && !Allows(profiles.Profiles[static_cast<std::size_t>(next)]))
        next = profiles.NextAvailable(next);
    return next;
}

void CampaignRun::Begin(const CampaignMission& mission, Sortie& sortie) {
    Running = &mission;
    Banner = mission.Stub ? StubMissionBanner(mission) : "";
    // Saved at launch, so that the play counts even when the mission is never finished.
    Progress.CountPlay(mission.Id);
    Save();

    Player& player = sortie.You;
    // Noted only when nothing is held yet. If a second mission begins without a Leave between, the
    // player still gets his own mech back and not the first mission's.
    if (!m_OwnMech) m_OwnMech = {player.Mech.ClassIndex, player.Mech.ClassChosen};
    const int chassis = player.Mech.FindClass(mission.Chassis);
    // A class that isn't found leaves the player in the mech he has.
    if (chassis >= 0 && chassis != player.Mech.ClassIndex) {
        player.Mech.ClassChosen = true;
        player.SetMechClass(chassis, sortie.Field);
    }
    sortie.TakeSides(mission.Sides);
    sortie.Sides.Loadout = mission.Loadout;
    // Holds the mission by reference and is called later, so Leave has to clear it before the
    // campaign's data may go.
    sortie.Mission.FillPlan = [&mission](MissionPlan& plan) { ApplyCampaignMission(mission, plan); };
    sortie.Mission.StoryMission = mission.Id;
    sortie.Mission.WingmenHoldFire = mission.WingmenHoldFire;
}

bool CampaignRun::IsWon(const MissionState& mission) {
    // Only the front objective counts, the one that ApplyCampaignMission makes a Destroy goal when
    // the mission has any. Bonus objectives can fail without costing the win, and with no progress
    // listed, living on is enough.
    return mission.EndReason != MissionEnd::MechDestroyed &&
           (mission.Progress.empty() || mission.Progress.front().Done);
}

void CampaignRun::RecordResult(const MissionRun& missions) {
    if (!Running) return;
    const CampaignMission& mission = *Running;
    if (missions.State.EndReason == MissionEnd::MechDestroyed) {
        LogGame("Campaign: mission {:02} {} not finished (mech destroyed): nothing recorded", mission.Number,
                mission.Title);
        return;
    }
    // The destroyed mech is dealt with above, so a failure here means that Progress isn't empty
    // and its front may be read.
    if (!IsWon(missions.State)) {
        LogGame("Campaign: mission {:02} {} not finished ({} not done): nothing recorded", mission.Number,
                mission.Title, missions.State.Progress.front().Text);
        return;
    }
    const ScoreSheet sheet = BuildScoreSheet(missions.State.Tally, missions.Tuning);
    // Must come before the log below: it makes sure the record exists, so Find can't give null,
    // and the best result told there includes this one.
    const std::vector<std::string> unlocks = Progress.RecordResult(mission, sheet.Rank, sheet.Total);
    const CampaignMission* next = Data ? Data->After(mission) : nullptr;
    LogGame("Campaign: mission {:02} {} done: rank {} ({} pts), best {}; {}{}", mission.Number, mission.Title,
            RankLetter(sheet.Rank), sheet.Total, DescribeMissionResult(*Progress.Find(mission.Id)),
            next ? fmt::format("mission {:02} {} unlocked", next->Number, next->Title) : "the campaign is done",
            unlocks.empty() ? "" : "; unlocked " + unlocks.front());
    Save();
}

void CampaignRun::TakeBackMech(const HangarData& rules, HangarState& hangar, Sortie& sortie) const {
    PlayerMech& mech = sortie.You.Mech;
    const ControlProfile* profile = sortie.You.Controls.Profiles.CurrentProfile();
    // The player's own class is the profile's default mech, or "Medium" when there is no profile
    // or it names none.
    const int ownClass = mech.FindClass(profile && !profile->DefaultMech.empty() ? profile->DefaultMech : "Medium");
    const int chosen = mech.FindClass(hangar.Mech);
    // Nothing to take back when the hangar names no known class, names the player's own, or names
    // one still unlocked at the present count of finished missions.
    if (chosen < 0 || chosen == ownClass || rules.IsChassisUnlocked(hangar.Mech, Progress.CountDone())) return;
    LogGame("Hangar: the {} is locked again", hangar.Mech);
    hangar.Mech.clear();
    if (mech.ClassIndex != chosen) return; // the command line's
    mech.ClassChosen = false;
    sortie.You.SetMechClass(ownClass, sortie.Field);
}

void CampaignRun::Leave(Sortie& sortie) {
    if (!Running) return;
    LogGame("Campaign: mission {:02} {} left", Running->Number, Running->Title);
    Running = nullptr;
    Banner.clear();
    sortie.Mission.FillPlan = {};
    sortie.Mission.StoryMission.clear();
    sortie.Mission.WingmenHoldFire = false;
    sortie.TakeSides(std::nullopt);
    sortie.Sides.Loadout.clear();
    // Empties m_OwnMech as it reads it, so the next Begin notes the mech afresh.
    if (const std::optional<OwnMech> own = std::exchange(m_OwnMech, std::nullopt)) {
        sortie.You.SetMechClass(own->ClassIndex, sortie.Field);
        sortie.You.Mech.ClassChosen = own->Chosen;
    }
}
