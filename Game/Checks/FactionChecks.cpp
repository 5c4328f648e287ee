/*
 * Loads the factions once, runs the sections of the suite on that one book and returns the
 * failures of two tallies added together. The sections defined here work on data: the rosters,
 * styles and paints of the factions, the table of relations and how a mission's entries lie over
 * it, the sides that a mission or campaign names, and the faction tags in marker names. They
 * report through the Checker they are given, and mostly go on after a failure so that one run
 * shows several faults. The book is passed as const, so no section alters it for the next.
 */
#include "Checks/FactionChecks.h"

#include "AI/EnemyMarkers.h"
#include "Factions/FactionBook.h"
#include "Factions/FactionTag.h"
#include "Mech/GameLog.h"
#include "Menus/Campaign.h"
#include "Missions/TriggerSystem.h"
#include "Units/UnitMarkers.h"

using Engine::JsonValue;

// The suite's entry, with the files of the factions, their table of relations and the names on maps.

int RunFactionChecks(const CheckRun& run) {
    const MechClass mechClass = run.Medium();
    FactionBook book;
    book.LoadFactions();

    // Two checkers keep two tallies, so the log tells a faction failure from a provocation
    // failure. The result is their sum: 2 and 1 give 3, and 0 means that both passed.
    Checker factions{"Factions"};
    CheckFactionBook(factions, book, run.Classes);
    CheckDefaultTable(factions, book);
    CheckMissionSides(factions);
    CheckFactionTags(factions);
    CheckOldMaps(factions, book, mechClass);
    CheckDoctrine(factions, book, mechClass);
    CheckFactionPaint(factions, book, mechClass);
    CheckThreeWay(factions, book, mechClass);
    LogGame("Factions: {} failed", factions.Failures);

    Checker provocation{"Provocation"};
    CheckProvocation(provocation, book);
    CheckPeaceCourse(provocation);
    CheckLiveProvocation(provocation, book, mechClass);
    LogGame("Provocation: {} failed", provocation.Failures);
    return factions.Failures + provocation.Failures;
}

namespace {

// The order matters: CheckFactionBook fills its list in this order and hands the entries to
// CheckIdentities by position, as Greyline, Corvane and the Authority.
const std::vector<std::string> kIds{"greyline", "corvane", "authority"};

/// Whether something holds for each ordered pair of the three factions.
template <typename Condition>
bool HoldsForAllPairs(const Condition& condition) {
    // Goes over nine pairs: (a, b) and (b, a) both come up, and so does each faction with itself,
    // so a condition must also give the right answer for a == b. The search stops at the first
    // pair that fails.
    return std::ranges::all_of(kIds, [&](const std::string& a) {
        return std::ranges::all_of(kIds, [&](const std::string& b) { return condition(a, b); });
    });
}

// ---- The book ------------------------------------------------------------------------------------------------------

bool HasIdentity(const Faction& faction) {
    return !faction.Name.empty() && !faction.ShortName.empty() && !faction.Callsign.empty() &&
           !faction.VoiceTag.empty();
}

// A roster is real when its three lists have entries and each entry is known: mechs and signature
// mechs by the exact name of a loaded class, units by a word that ParseUnitKind accepts.
bool HasRealRoster(const Faction& faction, std::span<const MechClass> classes) {
    const auto isClass = [&](const std::string& name) {
        return std::ranges::find(classes, name, &MechClass::Name) != classes.end();
    };
    const auto isUnit = [](const std::string& word) { return ParseUnitKind(word).has_value(); };
    // The tests for empty lists are needed because all_of is true for an empty range, so a faction
    // with no machines would otherwise pass.
    return !faction.Mechs.empty() && !faction.Signature.empty() && !faction.Units.empty() &&
           std::ranges::all_of(faction.Mechs, isClass) && std::ranges::all_of(faction.Signature, isClass) &&
           std::ranges::all_of(faction.Units, isUnit);
}

// Needs a reference to the faction inside the book, not a copy, because the second report compares
// addresses.
void CheckFaction(Checker& checker, const FactionBook& book, const Faction& faction,
                  std::span<const MechClass> classes) {
    // The three shares may miss 1 by less than 0.01 to allow for rounding: 0.5 + 0.3 + 0.195 =
    // 0.995 passes, 0.5 + 0.3 + 0.1 = 0.9 fails.
    const float sum = faction.Ballistic + faction.Energy + faction.Explosive;
    const bool styled = !faction.Cockpit.empty() && !faction.CameraLayout.empty() && !faction.Sticks.empty() &&
                        !faction.Startup.empty();
    CheckReport(checker,
                fmt::format("{} ({}, \"{}\"): identity, a roster of real classes and unit kinds ({} + {} + {}), the "
                            "style ids (cockpit {}, cameras {}, sticks {}, startup {}), a weapon mix summing to 1 "
                            "({:.2f})",
                            faction.Id, faction.Name, faction.ShortName, faction.Mechs.size(), faction.Signature.size(),
                            faction.Units.size(), faction.Cockpit, faction.CameraLayout, faction.Sticks,
                            faction.Startup, sum),
                HasIdentity(faction) && HasRealRoster(faction, classes) && styled && std::abs(sum - 1) < 0.01f);
    // Find has to return this very entry. If two factions shared a short name or a name, the
    // lookup could give only one of them, and the check would fail for the other.
    CheckReport(checker, fmt::format("{}: found by its short name and name", faction.Id),
                book.Find(faction.ShortName) == &faction && book.Find(faction.Name) == &faction);
}

// Ties the faction files to fixed expectations, so a change there to a cockpit, a weapon share or
// a listed machine may need a change here too.
void CheckIdentities(Checker& checker, const Faction& greyline, const Faction& corvane, const Faction& authority) {
    const auto hasUnit = [&](const char* kind) {
        return std::ranges::find(authority.Units, kind) != authority.Units.end();
    };
    CheckReport(checker,
                "the recommended identities: Greyline's monitor cockpit, ballistic, the Cyclops; Corvane's panoramic "
                "cockpit, energy, the Paragon and Bulwark; the Authority's canopy, tanks and turrets, the Warden",
                greyline.Cockpit == "monitor" && greyline.Fields("Cyclops") && greyline.Energy == 0 &&
                    corvane.Cockpit == "panoramic" && corvane.Fields("Paragon") && corvane.Fields("Bulwark") &&
                    corvane.Energy > 0.5f && authority.Cockpit == "canopy" && authority.Fields("Warden") &&
                    hasUnit("tank") && hasUnit("turret"));
    // Two paints are alike only when red, green and blue all lie within 0.0001 of each other; the
    // fourth component is not compared.
    const auto areAlike = [](const Faction& a, const Faction& b) {
        return std::abs(a.Hull.x - b.Hull.x) < 0.0001f && std::abs(a.Hull.y - b.Hull.y) < 0.0001f &&
               std::abs(a.Hull.z - b.Hull.z) < 0.0001f;
    };
    // Three comparisons cover the three possible pairs, and a difference in one channel is enough
    // to tell two paints apart.
    CheckReport(checker, "three different paints",
                !areAlike(greyline, corvane) && !areAlike(corvane, authority) && !areAlike(authority, greyline));
}

} // namespace

void CheckFactionBook(Checker& checker, const FactionBook& book, std::span<const MechClass> classes) {
    CheckReport(checker,
                fmt::format("the book loads: {} factions, {} errors", book.Factions.size(), book.Problems.size()),
                book.Factions.size() == 3 && book.Problems.empty());
    // With no mission to name sides, the battle has to be two-way and unstyled. CheckOldMaps
    // builds on these same defaults.
    const MissionSides sides = book.DefaultSides();
    CheckReport(checker, fmt::format("the defaults: the player {}, the enemy {}, not styled", book.Player, book.Enemy),
                book.Player == "greyline" && book.Enemy == "corvane" && !sides.Styled && !sides.HasThird());

    std::vector<const Faction*> found;
    for (const std::string& id : kIds) {
        // The pointer is stored and the faction checked in one step, since emplace_back returns
        // the new element. A faction that isn't found becomes a failed report and is left out of
        // the list.
        if (const Faction* faction = book.Find(id))
            CheckFaction(checker, book, *found.emplace_back(faction), classes);
        else
            CheckReport(checker, fmt::format("{}: its file loads", id), false);
    }
    // Runs only with all three present, since the list is read by position: without Corvane,
    // found[1] would be the Authority and the check would compare the wrong factions.
    if (found.size() == kIds.size()) CheckIdentities(checker, *found[0], *found[1], *found[2]);
    // An unknown name gives null from Find, but NameOf still returns it in lower case instead of
    // an empty string.
    CheckReport(checker, "an unknown faction isn't found; Resolve lower-cases it",
                !book.Find("nobody") && book.NameOf("Nobody") == "nobody" && book.NameOf("Authority") == "authority");
}

// ---- Relations -----------------------------------------------------------------------------------------------------

void CheckDefaultTable(Checker& checker, const FactionBook& book) {
    // Takes the table as a parameter so that the same rule can judge both the loaded table and an
    // empty one further down.
    const auto isUsual = [](const FactionRelations& table) {
        return HoldsForAllPairs([&](const std::string& a, const std::string& b) {
            return table.Between(a, b) == (a == b ? Relation::Allied : Relation::Hostile);
        });
    };
    CheckReport(checker,
                fmt::format("the default table: allied with itself, hostile to the others ({})",
                            DescribeRelations(book.Relations, kIds)),
                isUsual(book.Relations));
    // Asks for each pair in both directions, because a table can hold a different answer for each;
    // the mission table below makes use of that.
    CheckReport(checker, "the default table is symmetric (every entry is marked so)",
                HoldsForAllPairs([&](const std::string& a, const std::string& b) {
                    return book.Relations.Between(a, b) == book.Relations.Between(b, a);
                }));
    // The empty braces are a table without entries, so this tests what Between falls back on when
    // it finds no pair.
    CheckReport(checker,
                "with no table: a faction is allied with itself and hostile to any other; no faction is hostile to all",
                isUsual({}));

    // Each Set gives one direction, so neutrality both ways takes two calls. The Authority's
    // alliance with Corvane is set one way on purpose, to see that the other direction keeps its
    // default.
    MissionSides sides;
    sides.Relations.Set("greyline", "authority", Relation::Neutral);
    sides.Relations.Set("authority", "greyline", Relation::Neutral);
    sides.Relations.Set("authority", "corvane", Relation::Allied);
    // The mission's entries win over the book's, and a pair that the mission leaves out, such as
    // Greyline and Corvane, keeps the book's answer.
    const FactionRelations merged = book.RelationsFor(sides);
    const auto between = [&](const char* a, const char* b) { return merged.Between(a, b); };
    CheckReport(checker,
                "a mission's table over the defaults: Greyline and the Authority neutral both ways, the others as "
                "before",
                between("greyline", "authority") == Relation::Neutral &&
                    between("authority", "greyline") == Relation::Neutral &&
                    between("greyline", "corvane") == Relation::Hostile);
    CheckReport(checker,
                "an entry marked not symmetric: the Authority allied to the Syndicate, the Syndicate still hostile to "
                "it (not symmetric)",
                between("authority", "corvane") == Relation::Allied &&
                    between("corvane", "authority") == Relation::Hostile);

    // Compares the answers for all nine pairs rather than the stored entries, so the written form
    // may differ as long as it means the same. The one-way alliance in the merged table makes this
    // a test of direction too.
    FactionRelations again;
    std::string error;
    const bool read = ParseRelations(again, WriteRelations(merged), error);
    CheckReport(checker, "the table survives its JSON round trip",
                read && HoldsForAllPairs([&](const std::string& a, const std::string& b) {
                    return again.Between(a, b) == merged.Between(a, b);
                }));

    // The JSON itself is well formed and only the word for the relation is unknown. Testing that
    // it parsed first makes sure that ParseRelations did the refusing, and it must leave no
    // half-read entry in the table.
    FactionRelations empty;
    const auto bad = JsonValue::Parse(R"([{ "a": "greyline", "b": "corvane", "relation": "frenemy" }])");
    const bool refused = bad && !ParseRelations(empty, *bad, error);
    CheckReport(checker, fmt::format("a bad entry is refused ({})", error.empty() ? "..." : error),
                refused && empty.Pairs.empty());
}

namespace {

// Checks the shipped campaign data, so renaming a mission id or changing its sides there means
// changing this as well.
void CheckCampaignSides(Checker& checker) {
    const std::optional<Campaign> campaign = LoadCampaign();
    // Gives null when the campaign failed to load, just as for an id that isn't found, so both end
    // as a failed report below.
    const auto find = [&](const char* id) { return campaign ? campaign->Find(id) : nullptr; };
    const CampaignMission *walk = find("c1-first-walk"), *hill = find("c1-lantern-hill"),
                          *breakwater = find("c4-breakwater");
    // Each pointer and each optional is tested before it is read, and the order of the terms has
    // to keep it so. Empty Sides on a mission stand for the defaults.
    CheckReport(checker,
                "the campaign's missions set their sides: Lantern Hill Greyline against the Syndicate, Breakwater "
                "three-way with the Authority, First Walk the defaults",
                walk && !walk->Sides && hill && hill->Sides && !hill->Sides->HasThird() &&
                    hill->Sides->Enemy == "corvane" && breakwater && breakwater->Sides &&
                    breakwater->Sides->HasThird() && breakwater->Sides->Third == "authority");
}

} // namespace

void CheckMissionSides(Checker& checker) {
    // The player's id is written with a capital here to show that reading lower-cases it.
    const auto json = JsonValue::Parse(R"({ "player": "Greyline", "enemy": "corvane", "third": "authority",
        "relations": [ { "a": "corvane", "b": "authority", "relation": "hostile" } ] })");
    std::string error;
    const std::optional<MissionSides> sides = json ? ParseMissionSides(*json, error) : std::nullopt;
    CheckReport(checker, "a three-way mission's sides read (ids lower-cased, styled, three-way)",
                sides && sides->Player == "greyline" && sides->Third == "authority" && sides->Styled &&
                    sides->HasThird() && !sides->Relations.Pairs.empty());
    if (sides) {
        // Asks SideOf for each mech from 0 to mechs - 1 and adds 1 for each match. Only the totals
        // are tested, not which mech goes to which side.
        const auto countOf = [&](const std::string& side, int mechs) {
            int count = 0;
            for (int i = 0; i < mechs; ++i) count += sides->SideOf(i, mechs) == side;
            return count;
        };
        const int enemies = countOf("corvane", 4), others = countOf("authority", 4);
        CheckReport(checker,
                    fmt::format("the enemies split: 4 -> {} and {}; 3 -> {} and {} (the lead's side takes the odd "
                                "one); 1 -> the enemy's",
                                enemies, others, countOf("corvane", 3), countOf("authority", 3)),
                    enemies == 2 && others == 2 && countOf("corvane", 3) == 2 && countOf("authority", 3) == 1 &&
                        countOf("corvane", 1) == 1);
        // Writes the sides out and reads them back; the hostile pair is asked for by name to show
        // that the relations travel along with the ids.
        const std::optional<MissionSides> again = ParseMissionSides(sides->ToJson(), error);
        CheckReport(checker, "the sides survive their JSON round trip",
                    again && again->Player == sides->Player && again->Enemy == sides->Enemy &&
                        again->Third == sides->Third &&
                        again->Relations.Between("corvane", "authority") == Relation::Hostile);
    }
    MissionSides twoWay;
    twoWay.Third = twoWay.Enemy;
    // A side can't be its own third party, so equal names have to count as two sides.
    CheckReport(checker, "a third side the same as the enemy's is a two-way battle", !twoWay.HasThird());
    CheckCampaignSides(checker);
}

// ---- Names on maps -------------------------------------------------------------------------------------------------

void CheckFactionTags(Checker& checker) {
    // Only square brackets mark a faction. The round ones in "Turret 2 (360)" belong to the name
    // and have to survive the stripping.
    CheckReport(checker,
                "a faction tag in a name: \"Tank 2 [Authority]\" -> authority, stripped \"Tank 2\"; none in \"Turret 2 "
                "(360)\"",
                FactionTagOf("Tank 2 [Authority]") == "authority" &&
                    StripFactionTag("Tank 2 [Authority]") == "Tank 2" && FactionTagOf("Turret 2 (360)").empty() &&
                    StripFactionTag("Turret 2 (360)") == "Turret 2 (360)");
    // The last term makes sure that a tag doesn't hide the kind of a ground unit either.
    CheckReport(checker,
                "an enemy-mech marker's class past its tag: \"Enemy mech Warden [authority]\" -> Warden, \"Enemy mech "
                "[authority]\" -> the default",
                EnemyMarkerClass("Enemy mech Warden [authority]") == "Warden" &&
                    EnemyMarkerClass("Enemy mech [authority]").empty() &&
                    UnitKindOf("Tank 3 [corvane]") == UnitKind::Tank);

    const std::optional<TriggerZone> zone =
        ParseTriggerZone("Trigger zone Gate [corvane] (once)", {}, {20, 1, 20}, 0, false);
    CheckReport(checker,
                "a trigger's faction filter: \"Trigger zone Gate [corvane] (once)\" -> label Gate, faction corvane, "
                "one-shot",
                zone && zone->Label == "Gate" && zone->Faction == "corvane" && zone->Once);
    // The rest needs the parsed zone; its failure has already been reported.
    if (!zone) return;
    TriggerSystem triggers;
    triggers.Add(*zone);
    // The Authority mech goes in first and alone. The zone fires once, so if the filter let this
    // mech through, the trigger would already be spent when the right one arrives.
    std::vector<TriggerUnit> units{{50, TriggerTeam::Enemies, {}, "authority"}};
    triggers.Update(1 / 60.0f, units);
    // Kept before the second update, which may add an event to the same system.
    const bool silent = triggers.Events().empty();
    // Both mechs are now in the zone, yet there must be exactly one event, and it must name unit
    // 51.
    units.push_back({51, TriggerTeam::Enemies, {1, 0, 1}, "corvane"});
    triggers.Update(1 / 60.0f, units);
    CheckReport(checker, "the filter: an Authority mech in it fires nothing, a Syndicate mech fires Enter",
                silent && triggers.Events().size() == 1 && triggers.Events()[0].Unit == 51);
}
