/*
 * Checks how relation entries, mission sides and faction tags are read from text. Entries become
 * directed pairs in a FactionRelations table, with options beside them, and names are put in lower
 * case on the way in. MissionSides carries such a table along with its two or three side names.
 * Reading, writing and reading again must give the same result, and a bad entry must not take the
 * good ones with it.
 */
#include "Factions/FactionTag.h"
#include "Factions/MissionSides.h"

#include <gtest/gtest.h>

namespace {

using Engine::JsonValue;

// With good set to false the parse must report failure, yet the table is still returned, as it
// holds the entries that could be read.
FactionRelations Parse(std::string_view text, bool good = true) {
    FactionRelations table;
    std::string error;
    EXPECT_EQ(ParseRelations(table, JsonValue::Parse(text).value(), error), good) << error;
    return table;
}

} // namespace

TEST(FactionRelations, UnlistedFactionsAreAtWar) {
    const FactionRelations none;
    // Two empty names are equal but not allied: having no faction doesn't make two units friends.
    EXPECT_EQ(none.Between("", ""), Relation::Hostile);
    EXPECT_EQ(none.Between("greyline", "greyline"), Relation::Allied);
    EXPECT_EQ(none.Between("greyline", "corvane"), Relation::Hostile);
}

TEST(FactionRelations, EntriesHoldBothWaysUnlessTheySayOtherwise) {
    const FactionRelations table =
        Parse(R"([{"a": "Authority", "b": "greyline", "relation": "Neutral", "permanent": true},
                                             {"a": "authority", "b": "corvane", "relation": "ally", "symmetric": false,
                                              "provoke": {"threshold": 20}},
                                             {"a": "corvane", "b": "corvane", "relation": "neutral", "provoke": false}])");
    // The first entry gives two pairs, one for each direction. The second gives one because it
    // isn't symmetric, and the third one because both its ends are the same.
    EXPECT_EQ(table.Pairs, (std::vector<RelationPair>{{"authority", "greyline", Relation::Neutral},
                                                      {"greyline", "authority", Relation::Neutral},
                                                      {"authority", "corvane", Relation::Allied},
                                                      {"corvane", "corvane", Relation::Neutral}}));
    ASSERT_EQ(table.Options.size(), 4u);
    // Options are mirrored with the pair, so the direction that the entry didn't spell out is
    // permanent too.
    EXPECT_TRUE(table.FindOption("greyline", "authority")->Permanent);
    EXPECT_TRUE(table.FindOption("greyline", "authority")->Provoke);
    // An object under "provoke" sets rules and leaves provoking on; only a plain false turns it
    // off.
    EXPECT_TRUE(table.FindOption("authority", "corvane")->Provoke);
    EXPECT_EQ(table.FindOption("authority", "corvane")->Rules.Find("threshold")->AsInt(), 20);
    EXPECT_FALSE(table.FindOption("corvane", "corvane")->Provoke);

    const std::string written = WriteRelations(table).Dump();
    const FactionRelations again = Parse(written);
    EXPECT_EQ(again.Pairs, table.Pairs);
    // Comparing the texts covers the options as well, which the comparison of Pairs doesn't.
    EXPECT_EQ(WriteRelations(again).Dump(), written);
}

TEST(FactionRelations, ABadEntryLeavesTheOthers) {
    // An unknown relation, a number and a faction hostile to itself are refused. The last entry
    // still gives its two directions.
    const FactionRelations table = Parse(R"([{"a": "greyline", "b": "corvane", "relation": "frenemy"}, 7,
                                             {"a": "Corvane", "b": "corvane", "relation": "hostile"},
                                             {"a": "greyline", "b": "authority", "relation": "neutral"}])",
                                         false);
    EXPECT_EQ(table.Pairs.size(), 2u);
    Parse("{}", false);
}

TEST(MissionSides, ReadsAndWritesThreeSides) {
    std::string error;
    const JsonValue json = JsonValue::Parse(R"({"player": "Greyline", "enemy": "corvane", "third": "Authority",
        "relations": [{"a": "corvane", "b": "authority", "relation": "neutral"}]})")
                               .value();
    const MissionSides sides = ParseMissionSides(json, error).value();
    EXPECT_TRUE(sides.Styled);
    EXPECT_EQ(sides.Describe(), "greyline vs corvane vs authority");
    EXPECT_EQ(ParseMissionSides(sides.ToJson(), error)->Relations.Pairs, sides.Relations.Pairs);

    std::string line;
    // Goes through each index of groups of 1, 2, 3 and 5 and notes the first letter of its side.
    // The enemy comes first and gets the odd one: of 5, three are corvane and two authority.
    for (int count : {1, 2, 3, 5})
        for (int i = 0; i < count; ++i) line += sides.SideOf(i, count)[0];
    EXPECT_EQ(line, "c"
                    "ca"
                    "cca"
                    "cccaa");

    EXPECT_FALSE(ParseMissionSides(7, error));
    EXPECT_EQ(error, "factions: not an object");
}

// The tag is trimmed and put in lower case. Taking it out also closes the gap, so two double
// spaces become a single one. Round brackets, a lone bracket or a reversed pair leave the name as
// it is.
TEST(FactionTag, StandsInSquareBrackets) {
    const struct {
        std::string Name, Tag, Rest;
    } kCases[] = {{"Enemy mech 2 [ Authority ]", "authority", "Enemy mech 2"},
                  {"Enemy mech  [authority]  2", "authority", "Enemy mech 2"},
                  {"Turret 2 (360)", "", "Turret 2 (360)"},
                  {"Open [ end", "", "Open [ end"},
                  {"Turned ] round [", "", "Turned ] round ["}};
    for (const auto& [name, tag, rest] : kCases) {
        EXPECT_EQ(FactionTagOf(name), tag);
        EXPECT_EQ(StripFactionTag(name), rest);
    }
}
