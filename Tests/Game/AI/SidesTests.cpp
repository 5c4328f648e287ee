/*
 * Checks which relations hold between sides once SetSides has put a mission's table, or the book's
 * when no mission is given, in force. A case fills in what it needs first, calls SetSides, and
 * only then asks Between or IsHostileToPlayer. Between is asked in both directions, because one
 * side's view of the other may differ from the view it gets back.
 */
#include "AI/Sides.h"
#include "Controls/GameOptions.h"

#include <gtest/gtest.h>

namespace {

/// What two sides are to each other after their mission's table was put in force.
struct Outcome {
    Relation Attacker, Victim;
    bool operator==(const Outcome&) const = default;
};

// Greyline is hostile to corvane in every call, and only corvane's view varies. The option runs
// the same way as that view, from corvane to greyline, and carries the threshold in its rules.
Outcome SetOneWay(Relation victimsView, bool provokable = true, float threshold = 40) {
    const GameOptions options;
    Sides sides(options);
    MissionSides mission;
    mission.Relations.Set("greyline", "corvane", Relation::Hostile);
    mission.Relations.Set("corvane", "greyline", victimsView);
    Engine::JsonValue rules;
    rules.Set("threshold", threshold);
    mission.Relations.SetOption({.A = "corvane", .B = "greyline", .Provoke = provokable, .Rules = rules});
    sides.SetSides(mission);
    return {sides.Between("greyline", "corvane"), sides.Between("corvane", "greyline")};
}

} // namespace

TEST(Sides, WhoIsShotAtCanAnswer) {
    const Outcome war{Relation::Hostile, Relation::Hostile};
    EXPECT_EQ(SetOneWay(Relation::Allied), war);
    EXPECT_EQ(SetOneWay(Relation::Neutral, false), war);
    // Neutrality may last only here: corvane can be provoked and 40 is within reach, while the 1e6
    // below is not.
    EXPECT_EQ(SetOneWay(Relation::Neutral), (Outcome{Relation::Hostile, Relation::Neutral})) << "it turns when hit";
    EXPECT_EQ(SetOneWay(Relation::Neutral, true, 1e6f), war) << "it would be dead before it turned";
}

// Nobody but the player's side is ever held to account for its hits.
TEST(Sides, WhoIsShotAtByOthersAnswersAtOnce) {
    const GameOptions options;
    Sides sides(options);
    MissionSides mission;
    mission.Relations.Set("corvane", "greyline", Relation::Hostile);
    mission.Relations.Set("greyline", "corvane", Relation::Neutral);
    sides.SetSides(mission);
    EXPECT_TRUE(sides.IsHostileToPlayer("corvane"));
}

TEST(Sides, WhoOnlyHasUnitsOnTheMapIsNoSidesVictim) {
    const GameOptions options;
    Sides sides(options);
    sides.Book.Factions.push_back({.Id = "authority"});
    sides.Book.Relations.Set("authority", "greyline", Relation::Hostile);
    sides.Book.Relations.Set("greyline", "authority", Relation::Neutral);
    // Without a mission, the book entries made above are what counts.
    sides.SetSides(std::nullopt);
    EXPECT_TRUE(sides.IsHostileToPlayer("authority"));
}

TEST(Sides, TheEnemyIsNoFriendForEver) {
    const GameOptions options;
    Sides sides(options);
    // Allied in both directions, so neither entry can account for the hostility expected below.
    sides.Book.Relations.Set("corvane", "greyline", Relation::Allied);
    sides.Book.Relations.Set("greyline", "corvane", Relation::Allied);
    sides.SetSides(std::nullopt);
    EXPECT_TRUE(sides.IsHostileToPlayer("corvane"));
}

TEST(Sides, TheEnemyIsNeverThePlayersOwnFaction) {
    GameOptions options;
    options.PlayerFaction = "corvane";
    Sides sides(options);
    sides.SetSides(std::nullopt);
    EXPECT_EQ(sides.Current.Enemy, "greyline");
    EXPECT_TRUE(sides.IsHostileToPlayer(sides.Current.Enemy));
}
