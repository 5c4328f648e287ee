#pragma once

#include "Core/Json.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// How factions stand to each other. A faction is known by its id, such as "greyline", always in lower case.
//
//     if (relations.Between(mine, theirs) == Relation::Hostile) Shoot();

enum class Relation : std::int32_t { Allied, Neutral, Hostile };

/// "allied", "neutral" or "hostile"; "?" for any other value.
std::string_view RelationName(Relation relation);
/// Also takes "ally" and "enemy", in any case.
std::optional<Relation> ParseRelationName(std::string_view text);

/// What A thinks of B. What B thinks of A is an entry of its own.
struct RelationPair {
    std::string A, B;
    ::Relation Relation = ::Relation::Hostile;

    bool operator==(const RelationPair&) const = default;
};

/// How A takes it when B provokes it.
struct FactionRelation {
    std::string A, B;
    bool Provoke = true;     ///< Whether B can provoke A at all.
    bool Permanent = false;  ///< Once provoked, A never forgives.
    Engine::JsonValue Rules; ///< An object of provocation rules for this pair alone, or null.
};

class FactionRelations {
public:
    /// Without an entry a faction is allied with itself and at war with all others; so is whoever has no faction.
    Relation Between(std::string_view a, std::string_view b) const;
    /// The options of exactly this direction, or null.
    const FactionRelation* FindOption(std::string_view a, std::string_view b) const;

    void Set(std::string_view a, std::string_view b, Relation relation);
    void SetOption(FactionRelation option);
    /// Puts the other table's entries on top of these.
    void MergeFrom(const FactionRelations& other);

    std::vector<RelationPair> Pairs;
    std::vector<FactionRelation> Options;
};

/// Adds the entries of a file's array to the table. Bad entries are left out, make the result false and, the last of
/// them, the error.
bool ParseRelations(FactionRelations& table, const Engine::JsonValue& json, std::string& error);
Engine::JsonValue WriteRelations(const FactionRelations& table);
/// "greyline: corvane hostile; corvane: greyline hostile"
std::string DescribeRelations(const FactionRelations& table, std::span<const std::string> ids);
