/*
 * Reads a faction's provocation rules from JSON by looking each name up in tables that pair it
 * with a member of the struct. Reading and checking share ReadRule, so they can't disagree about
 * what is sound. The one writes into the caller's rules and passes over bad members, the other
 * writes into a throwaway copy and collects their names.
 */
#include "Factions/ProvocationRules.h"

using Engine::JsonValue;

namespace {

// Far longer ones would never end: a frame's time is lost beside them. For those there is "permanent".
constexpr float kLongestGrudge = 24 * 60 * 60;

struct NumberRule {
    std::string_view Key;
    float ProvocationRules::*Member;
    float Most = std::numeric_limits<float>::max();
};
constexpr NumberRule kNumbers[] = {
    {"threshold", &ProvocationRules::Threshold},
    {"warnShare", &ProvocationRules::WarnShare},
    {"decayPerSecond", &ProvocationRules::DecayPerSecond},
    {"splashShare", &ProvocationRules::SplashShare},
    {"alarmMeters", &ProvocationRules::AlarmMeters},
    {"grudgeSeconds", &ProvocationRules::GrudgeSeconds, kLongestGrudge},
};

struct FlagRule {
    std::string_view Key;
    bool ProvocationRules::*Member;
};
constexpr FlagRule kFlags[] = {{"killProvokes", &ProvocationRules::KillProvokes},
                               {"allies", &ProvocationRules::Allies}};

/// Takes one member; false when it is no rule.
bool ReadRule(const JsonValue::Member& member, ProvocationRules& rules) {
    const auto& [key, value] = member;
    for (const NumberRule& rule : kNumbers)
        if (key == rule.Key) {
            // A value that is no number becomes -1 and fails the test below, as does one above the
            // rule's limit: 86400 seconds of grudge pass, 86401 don't.
            const float number = value.AsFloat(-1);
            const bool sound = number >= 0 && number <= rule.Most;
            if (sound) rules.*rule.Member = number;
            return sound;
        }
    for (const FlagRule& rule : kFlags)
        if (key == rule.Key) {
            // A value that is no boolean leaves the flag as it was, yet is still reported as bad.
            rules.*rule.Member = value.AsBool(rules.*rule.Member);
            return value.IsBool();
        }
    return false;
}

} // namespace

void ReadProvocationRules(const JsonValue& object, ProvocationRules& rules) {
    for (const JsonValue::Member& member : object.AsObject()) ReadRule(member, rules);
}

std::vector<std::string> FindBadProvocationRules(const JsonValue& object) {
    std::vector<std::string> bad;
    ProvocationRules ignored;
    for (const JsonValue::Member& member : object.AsObject())
        if (!ReadRule(member, ignored)) bad.push_back(member.first);
    return bad;
}
