#pragma once

#include "Factions/FactionRelations.h"
#include "Factions/ProvocationRules.h"

#include <map>
#include <utility>

class FactionBook;

enum class ProvocationResult : std::int32_t {
    None,
    Warned,
    Provoked,  ///< It fights from now on.
    Refreshed, ///< It fights already, and will for longer.
    StoodDown
};
/// "none", "warned", "provoked", "refreshed" or "stood down".
std::string_view ProvocationResultName(ProvocationResult result);

struct StandingEvent {
    ProvocationResult Kind = ProvocationResult::None;
    std::string Victim, Provoker;
};

/// How the factions stand to each other while they fight. A neutral one puts up with a few hits, warns, then fights
/// back until it has been left alone for a while.
///
///     standings.Reset(book.RelationsFor(sides), &book);
///     if (standings.Provoke("greyline", "authority", damage, false, false) == ProvocationResult::Provoked) ...
///     for (const StandingEvent& event : standings.Update(dt)) ... // once a step
class FactionStandings {
public:
    /// What one faction holds against another.
    struct PairState {
        float Meter = 0;  ///< Points.
        float Grudge = 0; ///< Seconds left in which it fights.
        bool Permanent = false;
        float WarnCooldown = 0;
    };

    void Reset(const FactionRelations& relations, const FactionBook* book);
    /// The rules of a pair: the usual ones, then the victim's temper, then the pair's own.
    ::ProvocationRules ProvocationRules(std::string_view victim, std::string_view provoker) const;
    /// Whether hits can make an enemy of the victim. It isn't one yet by its relations.
    bool CanProvoke(std::string_view victim, std::string_view provoker) const;
    /// Whether hits make an enemy of the victim before they destroy it.
    bool CanAnswer(std::string_view victim, std::string_view provoker) const;
    /// Counts a hit of so many points, or a near miss.
    ProvocationResult Provoke(std::string_view provoker, std::string_view victim, float amount, bool splash, bool kill);
    /// Lets tempers cool; tells who made peace again.
    std::vector<StandingEvent> Update(float dt);

    /// The relations with all grudges, which are wars for both sides.
    FactionRelations Relations() const;
    /// Makes peace or war for good, both ways, and forgets what was.
    void SetRelation(std::string_view a, std::string_view b, Relation relation);

    const PairState* Find(std::string_view victim, std::string_view provoker) const;
    bool HasGrudge(std::string_view victim, std::string_view provoker) const;
    float GrudgeSecondsLeft(std::string_view victim, std::string_view provoker) const;
    float MeterShare(std::string_view victim, std::string_view provoker) const; ///< 1 provokes.
    /// Whether its markers blink: it is about to turn on the provoker, or about to make peace.
    bool IsProvoked(std::string_view victim, std::string_view provoker) const;
    std::vector<std::string> GrudgesAgainst(std::string_view provoker) const;

    bool Enabled = true; ///< False: nobody can be provoked.

private:
    float EffectiveThreshold(std::string_view victim, std::string_view provoker, const ::ProvocationRules& rules) const;

    FactionRelations m_Relations;
    Engine::JsonValue m_Provocation;
    std::vector<std::pair<std::string, Engine::JsonValue>> m_Tempers; ///< By the victim's id.
    std::map<std::pair<std::string, std::string>, PairState> m_Pairs; ///< By victim and provoker.
};
