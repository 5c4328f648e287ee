/*
 * Feeds damage points into FactionStandings and checks how a neutral faction warns, turns hostile
 * and calms down again. Most checks build fresh standings from the faction book plus a few
 * relation entries in JSON, but CheckMeter and CheckGrudge share one object and must run in that
 * order. CheckPeaceCourse follows the same idea through course files and the objective tracker.
 * CheckLiveProvocation plays it out with two piloted mechs, where the arena has its own copy of
 * the relations that must be renewed after each change.
 */
#include "Checks/FactionChecks.h"
#include "Checks/MechFixtures.h"
#include "Checks/PilotArena.h"
#include "Checks/SideArena.h"
#include "Checks/UnitFixtures.h"

#include "Controls/KyrellTuning.h"
#include "Factions/FactionBook.h"
#include "Factions/FactionStandings.h"
#include "Mech/FighterIds.h"
#include "Missions/MissionState.h"
#include "Missions/ObjectiveTracker.h"
#include "Missions/TriggerSystem.h"

using DirectX::XMFLOAT3;
using Engine::JsonValue;

// What turns a neutral faction against the player, and what makes it peaceful again.

namespace {

// The shooter's side, the side that is shot at, and a third one that must stay out of their
// quarrel.
const std::string kUs = "greyline", kThem = "authority", kOthers = "corvane";

/// The book's standings with some entries of a mission on top.
FactionStandings MakeStandings(const FactionBook& book, const char* entries = "[]") {
    // Entries go over the book's own relations. Text that isn't JSON adds nothing, which leaves
    // the plain defaults.
    MissionSides sides;
    std::string error;
    if (const auto json = JsonValue::Parse(entries)) ParseRelations(sides.Relations, *json, error);
    FactionStandings standings;
    standings.Reset(book.RelationsFor(sides), &book);
    return standings;
}

// Mind the order: Provoke takes the shooter first and the one hit second, while Find, MeterShare
// and HasGrudge are asked here with the offended side first.
ProvocationResult HitThem(FactionStandings& standings, float points, bool splash = false, bool kill = false) {
    return standings.Provoke(kUs, kThem, points, splash, kill);
}
std::string_view NameOf(ProvocationResult result) {
    return ProvocationResultName(result);
}
Relation RelationOf(const FactionStandings& standings, const std::string& a, const std::string& b) {
    return standings.Relations().Between(a, b);
}

// The default table has the two at war, and then there is nothing to provoke; the checks of the
// meter need this entry.
constexpr const char* kNeutral = R"([{ "a": "authority", "b": "greyline", "relation": "neutral" }])";

// ---- Rules ---------------------------------------------------------------------------------------------------------

void CheckRules(Checker& checker, const FactionBook& book) {
    // Corvane shows the plain defaults and the Authority its own temper over them, both towards
    // the player's side.
    const FactionStandings standings = MakeStandings(book);
    const ProvocationRules usual = standings.ProvocationRules(kOthers, kUs),
                           temper = standings.ProvocationRules(kThem, kUs);
    CheckReport(
        checker,
        fmt::format("the data: the defaults (threshold {:.0f}, warning at {:.2f}, decay {:.0f}/s, splash x{:.1f}, a "
                    "kill provokes {}, grudge {:.0f} s, alarm {:.0f} m, allies {}); the Authority's temper over them "
                    "(threshold {:.0f}, grudge {:.0f} s, the rest the defaults')",
                    usual.Threshold, usual.WarnShare, usual.DecayPerSecond, usual.SplashShare,
                    YesNo(usual.KillProvokes), usual.GrudgeSeconds, usual.AlarmMeters, usual.Allies ? "on" : "off",
                    temper.Threshold, temper.GrudgeSeconds),
        IsNear(usual.Threshold, 40) && IsNear(usual.WarnShare, 0.35f) && IsNear(usual.DecayPerSecond, 4) &&
            IsNear(usual.SplashShare, 0.5f) && usual.KillProvokes && IsNear(usual.GrudgeSeconds, 45) &&
            IsNear(usual.AlarmMeters, 300) && !usual.Allies && IsNear(temper.Threshold, 30) &&
            IsNear(temper.GrudgeSeconds, 90) && IsNear(temper.WarnShare, 0.35f) && IsNear(temper.DecayPerSecond, 4));

    // Three layers: the pair's entry beats the faction's temper, which beats the defaults. The
    // entry names only the threshold, so the 90 s of the temper must show through.
    const ProvocationRules pair = MakeStandings(book, R"([{ "a": "authority", "b": "greyline", "relation": "neutral",
                                  "provoke": { "threshold": 20 } }])")
                                      .ProvocationRules(kThem, kUs);
    CheckReport(checker,
                fmt::format("a mission's pair entry over the temper: threshold {:.0f}, grudge still the temper's "
                            "{:.0f} s",
                            pair.Threshold, pair.GrudgeSeconds),
                IsNear(pair.Threshold, 20) && IsNear(pair.GrudgeSeconds, 90));

    FactionStandings atWar = MakeStandings(book);
    const FactionRelations before = atWar.Relations();
    // 500 points and a kill would turn any neutral side here, so a missing meter can only come
    // from the two being at war already.
    HitThem(atWar, 500, false, true);
    CheckReport(checker,
                "with the default table nobody is provokable (all at war): no meter, no grudge, the table untouched",
                !atWar.Find(kThem, kUs) && atWar.Relations().Pairs == before.Pairs);
}

// Leaves the standings provoked and the grudge just begun, which is where CheckGrudge starts.
void CheckMeter(Checker& checker, FactionStandings& standings) {
    // The threshold is 30 and the warning comes at 0.35 of it, which is 10.5 points: 5 stay below,
    // 5 + 6 = 11 pass it.
    const ProvocationResult few = HitThem(standings, 5), warning = HitThem(standings, 6);
    const float share = standings.MeterShare(kThem, kUs);
    // Now at 14 points, still above the warning level. No time has passed since the first warning,
    // so it must not be repeated.
    const ProvocationResult more = HitThem(standings, 3);
    CheckReport(checker,
                fmt::format("a few rounds (5 points of 30) do nothing ({}); at 11 the warning ({}, the meter {:.0f}%); "
                            "3 more within {:.0f} s no second warning ({})",
                            NameOf(few), NameOf(warning), 100 * share, 10.0f, NameOf(more)),
                few == ProvocationResult::None && warning == ProvocationResult::Warned && IsNear(share, 11.0f / 30) &&
                    more == ProvocationResult::None);

    const float full = standings.Find(kThem, kUs)->Meter;
    // One second takes 4 points off, from 14 to 10.
    standings.Update(1);
    const float drained = standings.Find(kThem, kUs)->Meter;
    CheckReport(checker, fmt::format("the meter drains at 4/s ({:.1f} -> {:.1f} points)", full, drained),
                IsNear(full - drained, 4));

    // 10 + 25 = 35 crosses the threshold of 30. The 25 points alone wouldn't, so this also proves
    // that the earlier hits still count.
    const ProvocationResult provoked = HitThem(standings, 25);
    const auto relation = [&](const std::string& a, const std::string& b) { return RelationOf(standings, a, b); };
    // The relation is read in both directions because a grudge has to make each side hostile to
    // the other, while the pairs with the third faction stay as they were.
    CheckReport(checker,
                fmt::format("crossing the threshold provokes ({}): the Authority and Greyline hostile both ways; the "
                            "Syndicate and the Authority still {} / {}, Greyline and the Syndicate still {}",
                            NameOf(provoked), RelationName(relation(kOthers, kThem)),
                            RelationName(relation(kThem, kOthers)), RelationName(relation(kUs, kOthers))),
                provoked == ProvocationResult::Provoked && relation(kThem, kUs) == Relation::Hostile &&
                    relation(kUs, kThem) == Relation::Hostile && relation(kOthers, kThem) == Relation::Hostile &&
                    relation(kThem, kOthers) == Relation::Hostile && relation(kUs, kOthers) == Relation::Hostile);
}

// Needs the standings as CheckMeter left them, with the full 90 s of the grudge still to run.
void CheckGrudge(Checker& checker, FactionStandings& standings) {
    // 80 of 90 s are gone, so 10 are left.
    standings.Update(80);
    const bool on = standings.HasGrudge(kThem, kUs);
    // One point is enough here: during a grudge a hit doesn't need to fill the meter, it sets the
    // clock back to 90 s.
    const ProvocationResult again = HitThem(standings, 1);
    const float left = standings.GrudgeSecondsLeft(kThem, kUs);
    // Leaves 5 s. Without the refresh the grudge would have ended 75 s earlier, so its being on
    // proves that the hit counted.
    standings.Update(85);
    const bool late = standings.HasGrudge(kThem, kUs) && standings.IsProvoked(kThem, kUs);
    // 6 s are more than the 5 left. Exactly one event is expected, so standing down must be told
    // once and with nothing else.
    const std::vector<StandingEvent> events = standings.Update(6);
    const bool over = events.size() == 1 && events[0].Kind == ProvocationResult::StoodDown;
    CheckReport(checker,
                fmt::format("the grudge: on after 80 s ({}), a new hit refreshes it ({}, {:.0f} s left), on 85 s later "
                            "and blinking ({}), over 6 s after that ({}): neutral again, the meter empty",
                            on, NameOf(again), left, late, over),
                on && again == ProvocationResult::Refreshed && IsNear(left, 90) && late && over &&
                    RelationOf(standings, kThem, kUs) == Relation::Neutral && standings.MeterShare(kThem, kUs) == 0);
}

// Each kind of hit gets its own standings, or the points of one would fill the meter of the next.
void CheckKindsOfHits(Checker& checker, const FactionBook& book) {
    FactionStandings killed = MakeStandings(book, kNeutral), grazed = MakeStandings(book, kNeutral),
                     struck = MakeStandings(book, kNeutral);
    // The kill brings only 2 points, far below the threshold, so it's the kill itself that
    // provokes. The splash counts 20 * 0.5 = 10 points, a third of 30 and just under the warning
    // at 0.35. The direct hit of exactly 30 shows that reaching the threshold is enough.
    const ProvocationResult kill = HitThem(killed, 2, false, true), splash = HitThem(grazed, 20, true),
                            direct = HitThem(struck, 30);
    const float share = grazed.MeterShare(kThem, kUs);
    CheckReport(checker,
                fmt::format("a kill provokes at once ({}); splash counts x0.5: a 20-point near miss fills {:.0f}% "
                            "({}), a 30-point direct hit provokes ({})",
                            NameOf(kill), 100 * share, NameOf(splash), NameOf(direct)),
                kill == ProvocationResult::Provoked && IsNear(share, 1 / 3.0f) && splash == ProvocationResult::None &&
                    direct == ProvocationResult::Provoked);

    // The same neutral pair twice, with one setting changed in each: a grudge without an end, and
    // a side that can't be provoked at all.
    FactionStandings forever = MakeStandings(
                         book, R"([{ "a": "authority", "b": "greyline", "relation": "neutral", "permanent": true }])"),
                     never = MakeStandings(
                         book, R"([{ "a": "authority", "b": "greyline", "relation": "neutral", "provoke": false }])");
    const ProvocationResult turned = HitThem(forever, 100);
    // Far beyond the usual 90 s, so a grudge that still ran on a clock would be over.
    forever.Update(10000);
    const bool still = forever.HasGrudge(kThem, kUs);
    // Both ways of provoking at once, points and a kill, and yet no meter may appear.
    const ProvocationResult spared = HitThem(never, 100, false, true);
    CheckReport(checker,
                fmt::format("\"permanent\": the grudge never times out ({}, still on after 10000 s: {}); \"provoke\": "
                            "false never turns ({})",
                            NameOf(turned), still, NameOf(spared)),
                turned == ProvocationResult::Provoked && still && spared == ProvocationResult::None &&
                    !never.Find(kThem, kUs));
}

// Covers the sides that normally forgive: the shooter's own faction and its allies, and then an
// ally whose entry lets it turn.
void CheckAllies(Checker& checker, const FactionBook& book) {
    FactionStandings allied = MakeStandings(book, R"([{ "a": "authority", "b": "greyline", "relation": "allied" }])"),
                     touchy = MakeStandings(book, R"([{ "a": "authority", "b": "greyline", "relation": "allied",
                                                        "provoke": { "allies": true } }])");
    // An ally that can turn takes three times the usual threshold, 90 points. Its warning lies at
    // 0.35 * 90 = 31.5, so 40 points warn and 50 more reach 90. No time passes between the two
    // hits, so nothing drains.
    const ProvocationResult own = allied.Provoke(kUs, kUs, 500, false, true), ally = HitThem(allied, 500, false, true),
                            warning = HitThem(touchy, 40), provoked = HitThem(touchy, 50);
    CheckReport(checker,
                fmt::format("friendly fire on your own faction provokes nothing ({}); an ally doesn't turn ({}) unless "
                            "\"allies\": 40 points warn ({}), 90 (3 x 30) provoke ({})",
                            NameOf(own), NameOf(ally), NameOf(warning), NameOf(provoked)),
                own == ProvocationResult::None && ally == ProvocationResult::None &&
                    warning == ProvocationResult::Warned && provoked == ProvocationResult::Provoked);

    // The same neutral entry that turns hostile in the other checks, so the switch alone makes the
    // difference.
    FactionStandings lineup = MakeStandings(book, kNeutral);
    lineup.Enabled = false;
    CheckReport(checker, "switched off (the faction lineup): nothing is provokable",
                HitThem(lineup, 500, false, true) == ProvocationResult::None && !lineup.Find(kThem, kUs));
}

// Reads an entry, writes the table back to JSON and reads that again, then looks for the same
// settings in both tables.
void CheckEntries(Checker& checker) {
    const auto json = JsonValue::Parse(R"([{ "a": "authority", "b": "greyline", "relation": "neutral",
                                             "permanent": true, "provoke": { "threshold": 12 } }])");
    FactionRelations table, again;
    std::string error;
    // The steps run from left to right and stop at the first failure, so the second table is only
    // filled from a first one that was read.
    const bool read =
        json && ParseRelations(table, *json, error) && ParseRelations(again, WriteRelations(table), error);
    // Steps from the option to the threshold with a test for null at each, so a lost entry fails
    // the check and doesn't crash it.
    const auto isKept = [](const FactionRelations& relations, const std::string& a, const std::string& b) {
        const FactionRelation* option = relations.FindOption(a, b);
        const JsonValue* threshold = option ? option->Rules.Find("threshold") : nullptr;
        return option && option->Permanent && threshold && threshold->AsInt() == 12;
    };
    // The entry names the pair once, as authority and greyline; it must be found when asked from
    // either side.
    CheckReport(checker,
                "a relation entry's \"provoke\" and \"permanent\" are kept (both directions of a symmetric entry) and "
                "survive the JSON round trip",
                read && isKept(table, kThem, kUs) && isKept(table, kUs, kThem) && isKept(again, kThem, kUs) &&
                    isKept(again, kUs, kThem));
}

// Compares the whole score before and after one kill, so a bonus or a penalty in any part of the
// sheet would show.
void CheckNeutralKill(Checker& checker) {
    const KyrellBriefingTuning tuning;
    MissionState mission;
    mission.Start(DefaultMissionPlan("ProvingGround", {}, 0, true, 400), tuning, false);
    const int before = BuildScoreSheet(mission.Tally, tuning).Total;
    // The relation at the moment of the kill is passed in; no standings take part here.
    RecordUnitKills(mission, {UnitKind::Tank}, Relation::Neutral);
    const int after = BuildScoreSheet(mission.Tally, tuning).Total;
    const std::vector<std::string> lines = mission.DebriefLines(tuning);
    // Looks for a part of the line, so the rest of its wording may change.
    const auto line = std::ranges::find_if(
        lines, [](const std::string& text) { return text.find("Neutral destroyed") != text.npos; });
    CheckReport(checker,
                fmt::format("a neutral kill before the grudge scores 0 (total {} -> {}), with its debrief line ({})",
                            before, after, line != lines.end() ? *line : "none"),
                before == after && line != lines.end());
}

} // namespace

void CheckProvocation(Checker& checker, const FactionBook& book) {
    CheckRules(checker, book);
    // One object for the next two calls, and their order matters: CheckGrudge counts its seconds
    // from the hit that ends CheckMeter.
    FactionStandings standings = MakeStandings(book, kNeutral);
    CheckMeter(checker, standings);
    CheckGrudge(checker, standings);
    CheckKindsOfHits(checker, book);
    CheckAllies(checker, book);
    CheckEntries(checker);
    CheckNeutralKill(checker);
}

// ---- The peace of a course -----------------------------------------------------------------------------------------

void CheckPeaceCourse(Checker& checker) {
    // Follows a course through parsing, writing, validation and play, with one station that
    // carries a relation and a peace objective.
    const auto json = JsonValue::Parse(R"({ "version": 1, "title": "Peace check", "stations": [ { "name": "Port",
        "relations": [ { "a": "corvane", "b": "authority", "relation": "hostile" } ],
        "objectives": [ { "kind": "peace", "text": "Don't provoke the Authority", "faction": "authority" } ] } ] })");
    std::string error;
    const std::optional<Course> course = json ? ParseCourse(*json, &error) : std::nullopt;
    // Parses what the first course writes, so a field that is read but not written shows up as
    // missing here.
    const std::optional<Course> again = course ? ParseCourse(course->ToJson(), &error) : std::nullopt;
    // The sizes are compared before anything is indexed, so a list that came out empty gives false
    // and no access out of range.
    const auto isWhole = [](const std::optional<Course>& c) {
        return c && c->Stations.size() == 1 && c->Stations[0].Relations.size() == 1 &&
               c->Stations[0].Relations[0].Relation == "hostile" && c->Stations[0].Objectives.size() == 1 &&
               c->Stations[0].Objectives[0].Kind == ObjectiveKind::Peace &&
               c->Stations[0].Objectives[0].Faction == "authority";
    };
    CheckReport(checker,
                fmt::format("a course reads a station's \"relations\" and a \"peace\" objective, and writes them back "
                            "({})",
                            error.empty() ? "no error" : error),
                isWhole(course) && isWhole(again));
    // Everything below works on the first station, so there is nothing to go on with when the
    // course couldn't be read.
    if (!course) return;

    // A copy with two faults, so the good course stays whole for the tracker below.
    Course bad = *course;
    bad.Stations[0].Objectives[0].Faction.clear();
    bad.Stations[0].Relations[0].Relation = "frenemy";
    const std::vector<std::string> problems = ValidateCourse(bad, {});
    // Searches all problems for a part of the text, as their order and the other problems reported
    // don't matter.
    const auto isTold = [&](const char* text) {
        return std::ranges::any_of(problems, [&](const std::string& p) { return p.find(text) != p.npos; });
    };
    CheckReport(checker,
                fmt::format("validation: a peace objective without a faction and a bad relation are reported ({} "
                            "problems)",
                            problems.size()),
                isTold("peace needs a faction") && isTold("a relation needs"));

    const TriggerSystem triggers;
    ObjectiveTracker tracker;
    tracker.Start(course->Stations[0].Objectives, triggers);
    // One frame of the tracker with the given factions holding a grudge. The state comes back as a
    // copy, so a later update doesn't change an earlier answer.
    const auto update = [&](std::vector<std::string> provoked) {
        tracker.Update({.Seconds = 1 / 60.0f, .ProvokedFactions = provoked}, triggers);
        return tracker.States()[0];
    };
    // The update runs before the completed objectives are counted, as the declarations are worked
    // out from left to right.
    const bool done = update({}).Done, once = tracker.Completed().size() == 1;
    // The order of the three updates is the test: a foreign grudge first, then the Authority's,
    // then none at all. The last one shows that an objective once failed doesn't become done again
    // when the grudge is over.
    const bool untouched = update({kOthers}).Done, failed = update({kThem}).Failed, staysFailed = update({}).Failed;
    CheckReport(checker,
                fmt::format("the peace objective: done while unprovoked ({}, counted once: {}), another faction's "
                            "grudge doesn't touch it ({}), failed the moment the Authority holds one ({}) and stays "
                            "failed ({})",
                            done, once, untouched, failed, staysFailed),
                done && once && untouched && failed && staysFailed);
}

// ---- Live on the proving ground ------------------------------------------------------------------------------------

void CheckLiveProvocation(Checker& checker, const FactionBook& book, const MechClass& mechClass) {
    // Three acts on one arena: peace, provocation and peace again. Each act starts from where the
    // one before left the mechs.
    SideArena arena(mechClass);
    if (!arena.LoadMap("ProvingGround")) return CheckReport(checker, "live: the proving ground loads", false);
    // A grudge of 15 s keeps the run short; the threshold isn't named, so the Authority's 30 still
    // holds.
    FactionStandings standings = MakeStandings(book, R"([{ "a": "authority", "b": "greyline", "relation": "neutral",
                                                           "provoke": { "grudgeSeconds": 15 } }])");
    // The arena gets a copy. Later changes in the standings reach the pilots only when it is
    // assigned again.
    arena.Relations = standings.Relations();
    const XMFLOAT3 start = arena.Map.Spawn, spot = arena.FindEnemySpot();
    // The Syndicate's mech is at war with both others. It gives the Authority's mech somebody to
    // fight while that one leaves the player alone.
    EnemyMech& corvane = arena.SpawnEnemy(kOthers, spot, start, TunedTo(1), 9);
    EnemyMech& authority = arena.SpawnEnemy(kThem, arena.TurnedSpot(spot), start, TunedTo(1), 10);
    // A peaceful start, so that a target or a hit seen later can be put down to the provocation.
    arena.Run(20);
    const bool targeted = arena.Targeted(authority.Id, kPlayerId);
    const int early = arena.Hits(authority.Id, kPlayerId);
    CheckReport(checker,
                fmt::format("live (proving ground, the Authority neutral to you): in 20 s it never targets you ({}) or "
                            "hits you ({}) (the Syndicate targeted you: {})",
                            targeted ? "targeted" : "no", early,
                            arena.Targeted(corvane.Id, kPlayerId) ? "targeted" : "no"),
                !targeted && early == 0);

    // No shot of the player flies here; the points go straight into the standings. 12 of 30 is 0.4
    // and warns, 12 + 20 = 32 provokes.
    const ProvocationResult first = HitThem(standings, 12), second = HitThem(standings, 20);
    arena.Relations = standings.Relations();
    const bool atWar = arena.Relations.Between(kThem, kUs) == Relation::Hostile &&
                       arena.Relations.Between(kUs, kThem) == Relation::Hostile;
    // Built by hand because no real shot raises it. Its radius comes from the same rules as the
    // threshold, and it points from the mech that was hit to where the player stands.
    const Sides::Alarm alarm{.Faction = kThem,
                             .Point = authority.Controller.State().Position,
                             .From = start,
                             .Radius = standings.ProvocationRules(kThem, kUs).AlarmMeters,
                             .ShooterId = kPlayerId};
    // The alarm names a faction, so the Authority's mech must react to it and the Syndicate's must
    // not, wherever it stands.
    const bool alarmed = authority.HearAlarm(alarm) && !corvane.HearAlarm(alarm);
    // -1 stands for "not yet", so each time is set once and a thing that never happened fails the
    // limits below.
    float targetsAfter = -1, hitsAfter = -1, peaceAfter = -1;
    // Ends when the standings report a change, about 15 s in, and after 40 s at the latest. The
    // arena's hits aren't fed into the standings, so nothing renews the grudge meanwhile.
    for (float time = SideArena::kStep; time <= 40 && peaceAfter < 0; time += SideArena::kStep) {
        arena.Step();
        // The standings advance by the same step as the arena, which keeps the grudge's clock and
        // the fight together.
        if (!standings.Update(SideArena::kStep).empty()) peaceAfter = time;
        if (targetsAfter < 0 && authority.Pilot.Foe.Id == kPlayerId) targetsAfter = time;
        if (hitsAfter < 0 && arena.Hits(authority.Id, kPlayerId) > 0) hitsAfter = time;
    }
    // Hands the peace to the pilots; until this line they still fight on the hostile relations.
    arena.Relations = standings.Relations();
    // The lower limits matter as much as the upper ones, since -1 would otherwise pass as quick.
    CheckReport(checker,
                fmt::format("live: you fire on it: a warning ({}), then provoked ({}): its contacts lose Neutral (your "
                            "side hostile to it); it targets you after {:.1f} s and hits you after {:.1f} s (within 5 "
                            "s / 10 s)",
                            NameOf(first), NameOf(second), targetsAfter, hitsAfter),
                first == ProvocationResult::Warned && second == ProvocationResult::Provoked && atWar && alarmed &&
                    targetsAfter >= 0 && targetsAfter <= 5 && hitsAfter >= 0 && hitsAfter <= 10);

    // One second to break off, so shots already under way don't count against the peace. Then the
    // records are cleared, and what follows covers only the next 10 s.
    arena.Run(1);
    arena.Targets.clear();
    arena.HitCounts.clear();
    arena.Run(10);
    const Relation relation = arena.Relations.Between(kThem, kUs);
    const bool targetsAgain = arena.Targeted(authority.Id, kPlayerId);
    // The hits between the two mechs are counted in the same 10 s. At least one is needed, so a
    // pilot that simply stopped fighting everybody doesn't pass as peaceful.
    const int late = arena.Hits(authority.Id, kPlayerId),
              between = arena.Hits(authority.Id, corvane.Id) + arena.Hits(corvane.Id, authority.Id);
    // If the grudge hadn't ended within the loop, the relation would still be hostile and fail
    // here, so peaceAfter itself needs no limit.
    CheckReport(checker,
                fmt::format("live: holding fire, it stands down {:.1f} s after the grudge began (grudge {:.0f} s): "
                            "neutral again ({}), no shots at you for 10 s ({} hits, targeted {}), while it fought the "
                            "Syndicate throughout ({} hits between them)",
                            peaceAfter, 15.0f, RelationName(relation), late, YesNo(targetsAgain), between),
                relation == Relation::Neutral && late == 0 && !targetsAgain && between >= 1);
}
