#pragma once

#include "Menus/CampaignMissions.h"

#include <optional>
#include <string>
#include <string_view>

class ControlProfileList;
class MissionRun;
class Player;
class Sortie;
struct ControlProfile;
struct GameOptions;
struct HangarData;
struct HangarState;
struct MissionState;

/// The campaign with what the player made of it, and the mission of it that is being played. Progress is on the disk
/// after every step.
class CampaignRun {
public:
    explicit CampaignRun(const GameOptions& options) : m_Options(options) {}

    void Load();
    /// Nothing for runs that leave the player's files alone, or play with invented results.
    void Save();

    /// A mission by its id; warns when there is none.
    const CampaignMission* Find(std::string_view name) const;
    /// The controls that missions need, when the player's are others. His own profile stays the saved one.
    std::optional<int> ChooseProfile(const Player& player) const;
    /// Whether these controls may be taken now: a mission plays only with those that know missions.
    bool Allows(const ControlProfile& profile) const;
    /// The controls that come after the current ones, of those that may be taken now.
    int NextProfile(const ControlProfileList& profiles) const;
    /// The mission starts: from now on it counts as played. Mech, sides and plan are the mission's.
    void Begin(const CampaignMission& mission, Sortie& sortie);
    /// Whether a mission that has ended was won. Who hides until the time is up hasn't done what he was sent for.
    static bool IsWon(const MissionState& mission);
    /// The debrief is due: a mission that the player's mech lived through is on record.
    void RecordResult(const MissionRun& missions);
    /// After a new campaign has begun: a mech in the bay that is locked again makes way for the player's own class.
    void TakeBackMech(const HangarData& rules, HangarState& hangar, Sortie& sortie) const;
    /// The player left it, whether it had ended or not. He has the mech back that he came with.
    void Leave(Sortie& sortie);

    std::optional<Campaign> Data; ///< Nothing when its file didn't load.
    CampaignProgress Progress;
    std::string Unsaved; ///< Tells the player that his progress isn't on the disk; empty while it is.
    const CampaignMission* Running = nullptr;
    std::string Banner; ///< Over play, while a mission is a stub.

private:
    struct OwnMech {
        int ClassIndex = 0;
        bool Chosen = false;
    };

    const GameOptions& m_Options;
    std::optional<OwnMech> m_OwnMech; ///< While the mission's takes its place.
};
