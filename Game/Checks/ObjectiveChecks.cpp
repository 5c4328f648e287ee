/*
 * Walks a player through marked zones and tests how objectives begin, progress, complete and fail.
 * One field holds the triggers, the tracker and the units, and its state carries over from check
 * to check: time, position and losses add up, so the order and the frame counts of the steps
 * matter. Each step updates the triggers first and hands them to the tracker, which then sees
 * where the player is in that same frame.
 */
#include "Checks/CourseFixtures.h"

namespace {

/// A player among units and marked places, with objectives to follow.
struct ObjectiveField {
    // Puts the player straight at a place and stays there for a number of frames. There is no
    // travel between two calls, so a zone in between isn't entered.
    void StepAt(float x, float z, int frames = 1) {
        for (int frame = 0; frame < frames; ++frame) {
            const TriggerUnit player{.Position = {x, 0, z}};
            Triggers.Update(kCourseStep, {&player, 1});
            Tracker.Update({.Seconds = kCourseStep, .Player = player.Position, .Targets = Units}, Triggers);
        }
    }
    // Indexes follow the order in which the objectives were passed to Start.
    const ObjectiveState& State(std::size_t index) const { return Tracker.States()[index]; }

    TriggerSystem Triggers;
    ObjectiveTracker Tracker;
    // Handed to the tracker in every step, so clearing a unit's Alive takes effect at the next
    // StepAt, not at once.
    std::vector<CourseTarget> Units{
        {"Guards 1", {10, 0, 0}}, {"Guards 2", {20, 0, 0}}, {"Pen tank 1", {400, 0, 10}}, {"Stray", {900, 0, 0}}};
};

// Needs a tracker of its own, because the field's survive objective is already done by then. The
// player is dead in the very first step, long before the 10 s are over.
void CheckSurvivor(Checker& checker, const TriggerSystem& triggers) {
    ObjectiveTracker tracker;
    const ObjectiveDef survive{.Kind = ObjectiveKind::Survive, .Text = "Survive", .Seconds = 10};
    tracker.Start({&survive, 1}, triggers);
    tracker.Update({.Seconds = kCourseStep, .PlayerAlive = false}, triggers);
    CheckReport(checker, "survive fails when the player is destroyed",
                tracker.States()[0].Failed && !tracker.AllDone());
}

} // namespace

void CheckObjectives(Checker& checker) {
    ObjectiveField field;
    AddCheckZone(field.Triggers, "Trigger zone Yard", 0, 0, 20, 20);
    AddCheckZone(field.Triggers, "Marker Relay", 200, 0, 1, 1);
    AddCheckZone(field.Triggers, "Objective Pen", 400, 0, 40, 40);
    // Must list the objectives in the same order as the vector below, since State looks them up by
    // these numbers.
    enum { kReach, kHold, kSurvive, kScan, kGuards, kPen, kNowhere };
    const std::vector<ObjectiveDef> objectives{
        {.Kind = ObjectiveKind::Reach, .Text = "Reach the yard", .Zone = "Yard"},
        {.Kind = ObjectiveKind::Hold, .Text = "Hold the yard", .Zone = "Yard", .Seconds = 2},
        {.Kind = ObjectiveKind::Survive, .Text = "Survive 3 s", .Seconds = 3},
        {.Kind = ObjectiveKind::Scan, .Text = "Scan the relay", .Marker = "Relay"},
        {.Kind = ObjectiveKind::Destroy, .Text = "Destroy the guards", .Units = {"Guards"}},
        {.Kind = ObjectiveKind::Destroy, .Text = "Clear the pen", .Zone = "Pen"},
        {.Kind = ObjectiveKind::Reach, .Text = "Reach nowhere", .Zone = "Nowhere"}};
    field.Tracker.Start(objectives, field.Triggers);
    CheckReport(checker, "7 objectives begin; the one on a missing zone fails at once",
                field.Tracker.States().size() == 7 && field.State(kNowhere).Failed && !field.State(kReach).Failed);

    // A first step away from the yard and the relay, so the unit counts can be read before
    // anything is completed.
    field.StepAt(100, 0);
    CheckReport(checker,
                "destroy: the named group counts 2 of 2 left, the pen tank was seen in the pen (1 left); nothing done "
                "yet",
                field.State(kGuards).Total == 2 && field.State(kGuards).Left == 2 && field.State(kPen).Total == 1 &&
                    field.Tracker.DoneCount() == 0);
    // The hold objective starts counting in this frame too, but the completed list must name the
    // reach objective alone.
    field.StepAt(0, 0);
    CheckReport(checker, "reach: done on entering the yard, with a Completed event",
                field.State(kReach).Done && field.Tracker.Completed() == std::vector<int>{kReach});

    // With the frame that entered the yard this makes 61 frames, hence the 61 steps expected for
    // the held time.
    field.StepAt(0, 0, 60);
    const float held = field.State(kHold).Progress;
    field.StepAt(50, 0);
    CheckReport(checker, "hold: about 1 s held, leaving the yard restarts it",
                IsWithin(held, 61 * kCourseStep, 0.02f) && field.State(kHold).Progress == 0 &&
                    !field.State(kHold).Done);
    // Leaving set the hold back to 0, so it needs its full 2 s again: 121 frames, one more than
    // 120 at 60 a second, to allow for rounding in the sum. The run is now 1 + 1 + 60 + 1 + 121 =
    // 184 frames long, just over the 3 s of the survive objective.
    field.StepAt(0, 0, 121);
    CheckReport(checker, "hold: 2 s in the yard completes it", field.State(kHold).Done);
    CheckReport(checker, "survive: 3 s passed with the player alive",
                field.State(kSurvive).Done && IsWithin(field.State(kSurvive).Progress, 3, 0.1f));

    // The relay is at (200, 0), so z is the distance to it: 25 m is inside the 30 m range and 35 m
    // is outside. 150 frames are 2.5 s, half of the scan.
    field.StepAt(200, 25, 150);
    const float scanned = field.State(kScan).Progress;
    field.StepAt(200, 35);
    CheckReport(checker, "scan: 2.5 s within 30 m of the relay, reset at 35 m",
                IsWithin(scanned, 2.5f, 0.05f) && field.State(kScan).Progress == 0);
    field.StepAt(200, 0, 301);
    CheckReport(checker, "scan: 5 s within 30 m completes it", field.State(kScan).Done);

    // The guards go down one at a time, to show that the first loss lowers the count without
    // completing the objective.
    field.Units[0].Alive = false;
    field.StepAt(200, 0);
    const bool oneLeft = field.State(kGuards).Left == 1 && !field.State(kGuards).Done;
    field.Units[1].Alive = false;
    field.StepAt(200, 0);
    CheckReport(checker, "destroy (named): done once both guards are down, the stray never counted",
                oneLeft && field.State(kGuards).Done && field.State(kGuards).Total == 2);
    // The player is still at the relay, so clearing a zone doesn't need the player in it.
    field.Units[2].Alive = false;
    field.StepAt(200, 0);
    CheckReport(checker, "destroy (in a zone): done once the tank that was in the pen is down", field.State(kPen).Done);
    const std::vector<std::string> lines = field.Tracker.ProgressLines();
    CheckReport(checker, "the HUD lines: [x] for done, [-] for failed",
                lines.size() == 7 && lines[kReach].starts_with("[x] Reach the yard") &&
                    lines[kNowhere].starts_with("[-] Reach nowhere"));

    CheckSurvivor(checker, field.Triggers);
    // Case doesn't matter, and what follows the group's name must be a space and a number: "Guards
    // 12" matches, "Guards one" doesn't.
    CheckReport(checker, "UnitMatches: the name itself, '<group> N', not '<group>x' nor another name",
                UnitMatches("Guards 12", "Guards") && UnitMatches("guards", "Guards") &&
                    !UnitMatches("Guardsx 1", "Guards") && !UnitMatches("Tank 1", "Guards") &&
                    !UnitMatches("Guards one", "Guards"));
}
