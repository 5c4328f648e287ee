#pragma once

#include "Mech/WeaponDef.h"
#include "UI/Color.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The hangar's tables, from the files in Assets/Hangar. A file that is missing or broken leaves its table empty.

struct PaintScheme {
    std::string Id, Name;
    Engine::Color Hull{0.13f, 0.15f, 0.08f, 1}, Trim{0.55f, 0.5f, 0.3f, 1};
    bool KeepsOwnCoat = false; ///< Leaves the unit's own colour on the hull.
    std::string Note;
};

struct SkillNode {
    std::string Name = "?", Effect;
};

struct SkillLine {
    std::string Name = "Skills";
    std::vector<SkillNode> Nodes;
};

/// When the player gets a class.
struct ChassisRule {
    std::string Name;   ///< Of the class.
    int Mission = 0;    ///< Finished missions that unlock it.
    bool Bonus = false; ///< Always there.
    std::string Rule;   ///< In words.
};

struct HangarData {
    std::vector<PaintScheme> Schemes;
    std::vector<SkillLine> Lines;
    std::vector<ChassisRule> Chassis;
    std::vector<WeaponDef> Armoury;
    std::string DefaultCallsign = "Rookie";
    std::vector<std::string> Callsigns;
    int XpPerLevel = 1000;
    bool Loaded = false; ///< All five files were read.

    /// By exactly this id; null when there is none.
    const PaintScheme* FindScheme(std::string_view id) const;
    /// Nothing for a scheme that is unknown or leaves the unit's own coat.
    std::optional<Engine::Color> SchemeHullColour(std::string_view id) const;
    /// In any letter case; null when there is none.
    const ChassisRule* FindChassisRule(std::string_view className) const;
    bool IsChassisUnlocked(std::string_view className, int missionsCompleted) const;
    std::string_view ChassisRuleText(std::string_view className) const;
};

/// Logs what is missing or wrong.
HangarData LoadHangarData();
