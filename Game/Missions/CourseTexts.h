#pragma once

#include <string>
#include <vector>

struct Course;
class CourseRunner;
struct MissionPlan;

// What players read of a course. Nothing here changes the run.

/// The live lines: the station with its clock, its objectives, and where to go next.
std::vector<std::string> CourseHudLines(const CourseRunner& runner);
/// The table at the end, a row for each station.
std::vector<std::string> CourseDebriefLines(const CourseRunner& runner);
/// "First: station 1 of 8, Speed lane (par 01:25, limit 03:00)"; empty without a course.
std::string CourseStatusLine(const CourseRunner& runner);
/// Puts the course into a mission's plan as its one objective and, unless the player wrote orders of his own, as its
/// orders.
void CourseBriefing(const Course& course, MissionPlan& plan, bool replaceOrders);
