#pragma once

#include "Menus/CampaignMissions.h"

#include <string>

struct GameOptions;

/// The campaign with what the player made of it, and the mission of it that is being played. Progress is on the disk
/// after every step.
class CampaignRun {
public:
    explicit CampaignRun(const GameOptions& options) : m_Options(options) {}

    void Load();
    /// Nothing for runs that leave the player's files alone, or play with invented results.
    void Save() const;

    /// The mission starts: from now on it counts as played.
    void Begin(const CampaignMission& mission);
    /// It ended with the player's mech alive.
    void Finish(int rank, int points);
    /// It ended with the player's mech destroyed.
    void Lose();
    /// The player left it, whether it had ended or not.
    void Leave();

    std::optional<Campaign> Data; ///< Nothing when its file didn't load.
    CampaignProgress Progress;
    const CampaignMission* Running = nullptr;
    std::string Banner; ///< Over play, while a mission is a stub.

private:
    const GameOptions& m_Options;
};
