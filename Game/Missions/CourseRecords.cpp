/*
 * Keeps the best results per course and stores them as JSON. Load parses the file and turns to its
 * backup when the file is there but unreadable; Record updates one course after a run; Save writes
 * the whole set back. Time, points and rank are compared separately, so an entry can mix several
 * runs. Save replaces the file with what is in memory, so records have to be loaded before they
 * are saved or the old ones are lost.
 */
#include "Missions/CourseRecords.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Core/UnreadFile.h"
#include "Mech/GameLog.h"
#include "Missions/Course.h"
#include "Missions/MissionText.h"

using Engine::JsonValue;

namespace {

constexpr int kNewestVersion = 1;

std::optional<CourseRecords> ParseRecords(const std::optional<std::string>& text, std::string& error) {
    // Stands for the case without any text, when the parser never runs. Otherwise the parser or
    // ReadCourseRecords puts its own reason here.
    error = "can't be read";
    const auto json = text ? JsonValue::Parse(*text, &error) : std::nullopt;
    return json ? ReadCourseRecords(*json, &error) : std::nullopt;
}

} // namespace

bool CourseRecords::Load(const std::filesystem::path& path) {
    *this = {};
    // The old records are already gone at this point, so a failed load leaves an empty set and not
    // a stale one.
    std::string error;
    auto records = ParseRecords(Engine::ReadFile(path), error);
    std::error_code unknown;
    // A file that doesn't exist is just a first start, and no backup is looked for.
    if (!records && std::filesystem::exists(path, unknown)) {
        // Broken, but the file before it was kept.
        std::string ignored;
        // Uses a string of its own so that the warnings still give the reason why the main file
        // failed.
        records = ParseRecords(Engine::ReadBackup(path), ignored);
        if (records)
            WarnGame("Course records: {} {}: taking {}.bak", Engine::ToUtf8(path), error, Engine::ToUtf8(path));
    }
    if (!records) {
        WarnGame("Course records: {} {}: starting fresh", Engine::ToUtf8(path), error);
        return false;
    }
    LogGame("Course records loaded: {} ({} courses)", Engine::ToUtf8(path), records->Courses.size());
    *this = std::move(*records);
    return true;
}

bool CourseRecords::Save(const std::filesystem::path& path) const {
    std::error_code ignored; // the write reports what matters
    std::filesystem::create_directories(path.parent_path(), ignored);
    std::string error;
    // Parses the file that is about to be replaced, so that ReplacePlayerFile knows whether the
    // old content was still whole.
    const bool wasReadable = ParseRecords(Engine::ReadFile(path), error).has_value();
    if (Engine::ReplacePlayerFile(path, WriteCourseRecords(*this).Dump(), wasReadable, &error)) {
        LogGame("Course records saved: {}", Engine::ToUtf8(path));
        return true;
    }
    ErrorGame("Course records: couldn't write {}: {}", Engine::ToUtf8(path), error);
    return false;
}

const CourseRecord* CourseRecords::Find(std::string_view course) const {
    // The map's std::less<> allows a search by string_view without making a string.
    const auto found = Courses.find(course);
    return found == Courses.end() ? nullptr : &found->second;
}

bool CourseRecords::Record(std::string_view course, float seconds, int points, int rank, bool passed) {
    // Makes a blank entry on the first run of a course, with no points, no time and HasBest false.
    CourseRecord& record = Courses[std::string(course)];
    // Stops at the largest int, since going past it would be undefined.
    if (record.Plays < std::numeric_limits<int>::max()) ++record.Plays;

    bool isBest = false;
    // A first run with 0 points only equals the blank entry but still counts as a best. This has
    // to come before the rank is compared, which sets HasBest.
    if (points > record.BestPoints || (!record.HasBest && points == record.BestPoints)) {
        record.BestPoints = points;
        isBest = true;
    }
    // A lower rank is better. The first run always sets it, since the blank 0 would otherwise read
    // as an S.
    if (!record.HasBest || rank < record.BestRank) {
        record.BestRank = rank;
        record.HasBest = isBest = true;
    }
    // A failed run never sets a time. 0 stands for no time yet, so the first passed run, say 150
    // s, is taken at once, and after that only a shorter one.
    if (passed && (record.BestSeconds <= 0 || seconds < record.BestSeconds)) {
        record.BestSeconds = seconds;
        isBest = true;
    }
    return isBest;
}

std::filesystem::path CourseRecordsPath() {
    return Engine::GetSavedFolder() / "Courses.json";
}

JsonValue WriteCourseRecords(const CourseRecords& records) {
    JsonValue courses = JsonValue::MakeObject();
    for (const auto& [name, record] : records.Courses) {
        JsonValue course = JsonValue::MakeObject();
        course.Set("bestSeconds", record.BestSeconds);
        course.Set("bestPoints", record.BestPoints);
        course.Set("bestRank", RankLetter(record.BestRank));
        course.Set("plays", record.Plays);
        courses.Set(name, std::move(course));
    }
    JsonValue json = JsonValue::MakeObject();
    json.Set("version", kNewestVersion);
    json.Set("courses", std::move(courses));
    return json;
}

std::optional<CourseRecords> ReadCourseRecords(const JsonValue& json, std::string* error) {
    const auto refuse = [&](std::string reason) {
        if (error) *error = std::move(reason);
        return std::nullopt;
    };
    if (!json.IsObject()) return refuse("not a JSON object");
    const JsonValue* version = json.Find("version");
    if (version && version->AsNumber(1) > kNewestVersion)
        return refuse(fmt::format("version {} is newer than {}", version->AsNumber(), kNewestVersion));

    CourseRecords records;
    const JsonValue* courses = json.Find("courses");
    // A file without "courses" is valid and gives an empty set.
    if (!courses) return records;
    for (const auto& [name, entry] : courses->AsObject()) {
        CourseRecord& record = records.Courses[name];
        record.BestSeconds = JsonNumberOr(entry, "bestSeconds", 0);
        Engine::JsonGetInt(entry, "bestPoints", record.BestPoints);
        Engine::JsonGetInt(entry, "plays", record.Plays);
        // Without a readable rank there is none: a default of S could never be beaten.
        const auto rank = ParseRankLetter(JsonStringOr(entry, "bestRank"));
        record.HasBest = rank.has_value();
        record.BestRank = rank.value_or(0);
    }
    return records;
}

std::string FormatCourseBest(const CourseRecord* record) {
    // Takes null for a course never played, which is what Find gives. A best without any passed
    // run shows "--:--" as its time.
    if (!record || !record->HasBest) return "No best yet";
    return fmt::format("Best {}, {} pts, rank {}", record->BestSeconds > 0 ? FormatClock(record->BestSeconds) : "--:--",
                       FormatThousands(record->BestPoints), RankLetter(record->BestRank));
}
