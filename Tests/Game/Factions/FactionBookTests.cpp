/*
 * Loads a faction book from texts in a temporary folder, or from the game's own files, and checks
 * what is kept and which problems are listed. The later tests need no files: they parse one
 * relation entry, start FactionStandings from it, then feed it points and seconds. A neutral side
 * goes from calm to warned to hostile and back again as Provoke fills a meter and Update lets time
 * pass. The order of those calls matters, since each expectation builds on the meter and timers
 * left by the calls before it.
 */
#include "Factions/FactionBook.h"
#include "Factions/FactionStandings.h"

#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// A book whose files are texts.
class FactionBookTest : public testing::Test {
protected:
    // Files go under "Factions" because the loader asks for paths relative to the assets folder,
    // such as Factions/lost.json.
    void Write(std::string_view file, std::string_view text) {
        m_Assets.Write(std::filesystem::path("Factions") / file, text);
    }
    // The lookup answers with an empty path when the file isn't there, which the loader takes as
    // not found. Nothing outside the temporary folder can be picked up by accident.
    bool Load() {
        return Book.LoadFactions([&](const std::filesystem::path& relative) {
            return std::filesystem::exists(m_Assets / relative) ? m_Assets / relative : std::filesystem::path();
        });
    }

    FactionBook Book;

private:
    const TemporaryFolder m_Assets;
};

} // namespace

TEST_F(FactionBookTest, ShipsThreeFactions) {
    // Called without a lookup, so the game's own files are read and not the temporary folder.
    ASSERT_TRUE(Book.LoadFactions());
    EXPECT_THAT(Book.Problems, ElementsAre());
    ASSERT_EQ(Book.Factions.size(), 3u);
    // Case doesn't matter, and the pointer leads into Factions itself rather than to a copy.
    EXPECT_EQ(Book.Find("SYNDICATE"), &Book.Factions[1]);
    // A known name gives the faction's id. An unknown one comes back trimmed and in lower case, so
    // it can still be compared with other ids.
    EXPECT_EQ(Book.NameOf("Tide Authority"), "authority");
    EXPECT_EQ(Book.NameOf("  Nobody "), "nobody");
    EXPECT_EQ(Book.Find(""), nullptr);
    EXPECT_TRUE(Book.Factions[1].Fields("paragon"));
}

TEST_F(FactionBookTest, WithoutFilesTwoSidesAreAtWar) {
    EXPECT_FALSE(Load());
    // A failed load must still leave sides that a mission can be played with, hostile to each
    // other.
    const MissionSides sides = Book.DefaultSides();
    EXPECT_EQ(Book.RelationsFor(sides).Between(sides.Player, sides.Enemy), Relation::Hostile);

    // The list names red, but red.json is never written. That the version is the one problem shows
    // that a newer file is refused before its factions are looked up.
    Write("Factions.json", R"({"version": 2, "factions": ["red"]})");
    EXPECT_FALSE(Load());
    EXPECT_THAT(Book.Problems, ElementsAre(HasSubstr("version 2 is newer than this game's 1")));
}

TEST_F(FactionBookTest, TellsOfEachBadFactionAndKeepsTheRest) {
    // Of six entries only the first survives: lost has no file, broken doesn't parse, blue calls
    // itself navy, red comes a second time and the last is a path.
    Write("Factions.json", R"({"factions": ["red", "lost", "broken", "blue", "red", "../red"], "player": "Red",
        "enemy": "red", "provocation": {"threshold": -5, "grudge": 3, "grudgeSeconds": 1e9},
        "relations": [{"a": "red", "b": "blue", "relation": "neutral"},
                      {"a": "blue", "b": "red", "relation": "hostile"},
                      {"a": "red", "b": "red", "relation": "hostile"},
                      {"a": "red", "b": "green", "relation": "neutral", "provoke": {"warnShare": -1}}, {}]})");
    // One bad value of each sort: a text among the numbers of hull, too few numbers for trim,
    // numbers out of range for glow, and a text where energy needs a number.
    Write("red.json", R"({"id": "Red", "paint": {"hull": [1, "x", 0, 0.5], "trim": [1, 0], "glow": [9, 0, -1]},
                          "weapons": {"energy": "high"}})");
    Write("broken.json", R"({"id": )");
    Write("blue.json", R"({"id": "navy"})");
    // One good faction is enough for success; the rest is told through Problems.
    EXPECT_TRUE(Load());

    ASSERT_EQ(Book.Factions.size(), 1u);
    const Faction& red = Book.Factions[0];
    EXPECT_EQ(red.ShortName, "red");
    EXPECT_EQ(red.Hull, (DirectX::XMFLOAT4{1, 0, 0, 0.5f}));
    EXPECT_EQ(red.Trim, Faction().Trim);
    // Out of range numbers are clamped, 9 to 1 and -1 to 0, and the missing fourth becomes 1. The
    // two numbers of trim are too few, so that colour stays at its default.
    EXPECT_EQ(red.Glow, (DirectX::XMFLOAT4{1, 0, 0, 1}));
    EXPECT_EQ(red.Energy, 0);
    // The entry for blue and red comes later and holds both ways, so it overrides the neutral one.
    EXPECT_EQ(Book.Relations.Between("red", "blue"), Relation::Hostile);
    EXPECT_EQ(Book.Relations.Between("red", "red"), Relation::Allied);
    // "Red" and "red" are the same id, so the file's choice can't stand: the two sides must
    // differ.
    EXPECT_NE(Book.Player, Book.Enemy);

    std::string problems;
    // Joined into one text so that the checks below depend neither on the order of the problems
    // nor on their full wording.
    for (const std::string& problem : Book.Problems) problems += problem + "\n";
    for (const char* text :
         {"\"threshold\" isn't a rule", "\"grudge\" isn't a rule", "\"grudgeSeconds\" isn't a rule",
          "'red' can't be hostile to itself", "red to green: \"provoke\": \"warnShare\" isn't a rule",
          "Factions/lost.json: not found", "broken.json isn't", "Factions/blue.json: its id is 'navy'",
          "Factions/red.json: listed twice", "\"paint\" has numbers outside 0 to 1",
          "red to blue is both neutral and hostile", "no faction 'green'", "an entry needs \"a\"",
          "\"player\" and \"enemy\" are both red"})
        EXPECT_THAT(problems, HasSubstr(text));
}

// ---- Standings -----------------------------------------------------------------------------------------------------

namespace {

FactionStandings MakeStandings(std::string_view entry) {
    FactionRelations relations;
    std::string error;
    EXPECT_TRUE(ParseRelations(relations, Engine::JsonValue::Parse(entry).value(), error)) << error;
    FactionStandings standings;
    standings.Reset(relations, nullptr);
    return standings;
}

} // namespace

TEST(FactionStandings, ANeutralFactionWarnsFightsAndForgives) {
    FactionStandings standings = MakeStandings(R"([{"a": "us", "b": "them", "relation": "neutral"}])");
    // Provoke takes the offender first and the victim second, while MeterShare, IsProvoked,
    // HasGrudge and Find take the victim first.
    const auto hit = [&](float points) { return standings.Provoke("us", "them", points, false, false); };
    EXPECT_EQ(hit(5), ProvocationResult::None);
    // The meter stands at 5 + 9 = 14 of 40, which is enough for a warning; 5 of 40 wasn't.
    EXPECT_EQ(hit(9), ProvocationResult::Warned);
    // True after a mere warning, before there is a grudge. Don't read it as "hostile"; HasGrudge
    // tells that.
    EXPECT_TRUE(standings.IsProvoked("them", "us"));
    EXPECT_EQ(hit(1), ProvocationResult::None) << "it warns once in ten seconds";
    standings.Update(1);
    // 5 + 9 + 1 = 15 points, less 4 for the second that passed.
    EXPECT_FLOAT_EQ(standings.MeterShare("them", "us"), 11.0f / 40);
    // 11 + 29 reaches the threshold of 40 exactly, and that counts.
    EXPECT_EQ(hit(29), ProvocationResult::Provoked);
    EXPECT_EQ(standings.Relations().Between("us", "them"), Relation::Hostile);
    EXPECT_THAT(standings.GrudgesAgainst("us"), ElementsAre("them"));

    EXPECT_TRUE(standings.Update(40).empty());
    EXPECT_TRUE(standings.IsProvoked("them", "us"));
    // During a grudge even one point starts its time again, so the next 45 seconds count from here
    // and not from the first outbreak.
    EXPECT_EQ(hit(1), ProvocationResult::Refreshed);
    EXPECT_FALSE(standings.IsProvoked("them", "us"));
    const std::vector<StandingEvent> events = standings.Update(45);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].Victim, "them");
    EXPECT_EQ(standings.Relations().Between("us", "them"), Relation::Neutral);
    // Once forgiven, the pair has no record left, so a new quarrel starts from an empty meter.
    EXPECT_EQ(standings.Find("them", "us"), nullptr);
}

TEST(FactionStandings, TellWhoCanBeProvokedAtAll) {
    const struct {
        const char* Entry;
        // Kill is the result of a killing hit worth 2 points, FortyPoints that of 40 points
        // without a kill.
        ProvocationResult Kill, FortyPoints;
    } kCases[] = {
        {R"([])", ProvocationResult::None, ProvocationResult::None},
        {R"([{"a": "us", "b": "them", "relation": "neutral"}])", ProvocationResult::Provoked,
         ProvocationResult::Provoked},
        {R"([{"a": "us", "b": "them", "relation": "neutral", "provoke": false}])", ProvocationResult::None,
         ProvocationResult::None},
        {R"([{"a": "us", "b": "them", "relation": "neutral", "provoke": {"killProvokes": false}}])",
         ProvocationResult::None, ProvocationResult::Provoked},
        {R"([{"a": "us", "b": "them", "relation": "allied"}])", ProvocationResult::None, ProvocationResult::None},
        {R"([{"a": "us", "b": "them", "relation": "allied", "provoke": {"allies": true}}])",
         ProvocationResult::Provoked, ProvocationResult::None},
    };
    // Each call gets fresh standings, or the first provocation would colour the second. With no
    // entry the two are at war already, so there is nothing to provoke. An ally that can be
    // provoked answers a kill, but not 40 points.
    for (const auto& [entry, kill, points] : kCases) {
        EXPECT_EQ(MakeStandings(entry).Provoke("us", "them", 2, false, true), kill) << entry;
        EXPECT_EQ(MakeStandings(entry).Provoke("us", "them", 40, false, false), points) << entry;
    }
    FactionStandings forever = MakeStandings(R"([{"a": "us", "b": "them", "relation": "neutral", "permanent": true}])");
    forever.Provoke("us", "them", 100, false, false);
    forever.Update(10000);
    // A permanent grudge outlasts any wait here; setting the relation by hand is what clears it.
    EXPECT_TRUE(forever.HasGrudge("them", "us"));
    EXPECT_FALSE(forever.IsProvoked("them", "us"));
    forever.SetRelation("us", "them", Relation::Neutral);
    EXPECT_FALSE(forever.HasGrudge("them", "us"));
}
