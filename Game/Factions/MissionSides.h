#pragma once

#include "Factions/FactionRelations.h"

/// Who fights whom in a mission.
struct MissionSides {
    std::string Player = "greyline";
    std::string Enemy = "corvane";
    std::string Third;          ///< Empty in a battle of two sides.
    FactionRelations Relations; ///< The mission's own entries, on top of the factions' usual ones.
    bool Styled = false;        ///< Chosen by a mission or the command line: factions show their paint and doctrine.

    bool HasThird() const { return !Third.empty() && Third != Enemy && Third != Player; }
    /// The side of one of `count` enemy mechs, the leader being number 0: half of them fight for the third side, but
    /// never a lone one.
    const std::string& SideOf(int index, int count) const;
    /// "greyline vs corvane vs authority"
    std::string Describe() const;
    Engine::JsonValue ToJson() const;
};

/// Nothing when it is no object or one of its relations is bad.
std::optional<MissionSides> ParseMissionSides(const Engine::JsonValue& json, std::string& error);
