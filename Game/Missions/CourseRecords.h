#pragma once

#include "Core/Json.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The best that the player did on one course. Time, points and rank may come from different runs.
struct CourseRecord {
    float BestSeconds = 0; ///< Of the runs that passed; 0 without one.
    int BestPoints = 0;
    int BestRank = 0; ///< 0 is S; means something only with HasBest.
    bool HasBest = false;
    int Plays = 0;

    bool operator==(const CourseRecord&) const = default;
};

/// The best results of every course, kept in one file in the saved folder.
///
///     records.Load(CourseRecordsPath());
///     if (records.Record("challenge", seconds, points, rank, passed)) ... // a new best
///     records.Save(CourseRecordsPath());
class CourseRecords {
public:
    /// Replaces the records with the file's. A damaged file gives what its last whole version held.
    bool Load(const std::filesystem::path& path);
    bool Save(const std::filesystem::path& path) const;

    const CourseRecord* Find(std::string_view course) const;
    /// Enters a finished run and tells whether it beat anything.
    bool Record(std::string_view course, float seconds, int points, int rank, bool passed);

    std::map<std::string, CourseRecord, std::less<>> Courses;

    bool operator==(const CourseRecords&) const = default;
};

std::filesystem::path CourseRecordsPath();

Engine::JsonValue WriteCourseRecords(const CourseRecords& records);
std::optional<CourseRecords> ReadCourseRecords(const Engine::JsonValue& json, std::string* error = nullptr);

/// "Best 02:30, 2,200 pts, rank A" or "No best yet"
std::string FormatCourseBest(const CourseRecord* record);
