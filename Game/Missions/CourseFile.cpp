/*
 * Converts courses between JSON and the Course struct, and finds the files that hold them.
 * LoadCourse reads the text and hands the parsed JSON to ParseCourse, which checks the version and
 * then fills in the header, ranks, triggers and stations, giving up at the first thing it can't
 * accept. Course::ToJson goes the other way through the Write helpers. The two halves share
 * nothing but the key strings and the name tables below, so a key renamed in one half has to be
 * renamed in the other.
 */
#include "Missions/Course.h"

#include "Core/Files.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Missions/MissionText.h"

using Engine::JsonValue;

namespace {

// ParseCourse refuses files above this number and ToJson writes it. Raise it when older readers
// could no longer make sense of a new file.
constexpr int kNewestVersion = 1;
// Has to stay in the order of ObjectiveKind, because ObjectiveKindName uses the enum value as an
// index. ReadStation's error text lists the same words.
constexpr std::array<std::string_view, 6> kObjectiveKinds{"destroy", "reach", "hold", "survive", "scan", "peace"};
// Best first, and the index is the rank: S is 0, E is 5. The letters also serve as the keys of the
// "ranks" object, so the threshold table can't have more entries than this.
constexpr std::array<std::string_view, 6> kRankLetters{"S", "A", "B", "C", "D", "E"};
constexpr std::string_view kCourseEnding = ".course.json";

// Cuts at the first dot rather than the last, so "convoy.course.json" gives "convoy". Without a
// dot, find gives npos and the whole name stays.
std::string Stem(const std::filesystem::path& path) {
    const std::string name = Engine::ToUtf8(path.filename());
    return name.substr(0, name.find('.'));
}

// ---- Reading -------------------------------------------------------------------------------------------------------

std::optional<TriggerZone> ReadTrigger(const JsonValue& json) {
    // The mere presence of "radius" makes the zone round; a "size" beside it is then ignored.
    const bool circle = json.Find("radius") != nullptr;
    const float radius = JsonNumberOr(json, "radius", 10);
    // Sizes are full widths, so a radius of 10 becomes 20 by 1 by 20. WriteTrigger doubles the
    // half extents for the same reason.
    const DirectX::XMFLOAT3 size =
        circle ? DirectX::XMFLOAT3{2 * radius, 1, 2 * radius} : JsonVec3Or(json, "size", {20, 1, 20});
    // Comes back empty when the name doesn't tell the kind of trigger; ParseCourse then refuses
    // the whole course.
    return ParseTriggerZone(JsonStringOr(json, "name"), JsonVec3Or(json, "position", {}), size,
                            JsonNumberOr(json, "yaw", 0), circle);
}

CourseSpawnGroup ReadSpawnGroup(const JsonValue& json) {
    // A group always brings at least one: a missing count gives 1, and so do 0 and -3.
    const JsonValue* count = json.Find("count");
    return {.Name = JsonStringOr(json, "name"),
            .Kind = JsonStringOr(json, "kind"),
            .Marker = JsonStringOr(json, "marker"),
            .Class = JsonStringOr(json, "class"),
            .Loadout = JsonStringOr(json, "loadout"),
            .Count = std::max(count ? count->AsInt(1) : 1, 1),
            .Faction = JsonStringOr(json, "faction")};
}

ObjectiveDef ReadObjective(const JsonValue& json, ObjectiveKind kind) {
    // The caller has already turned the kind's word into the enum, since only it can name the
    // station in the error for an unknown word.
    ObjectiveDef objective{.Kind = kind,
                           .Text = JsonStringOr(json, "text"),
                           .Zone = JsonStringOr(json, "zone"),
                           .Seconds = JsonNumberOr(json, "seconds", 0),
                           .Marker = JsonStringOr(json, "marker"),
                           .Faction = JsonStringOr(json, "faction")};
    for (const JsonValue& unit : JsonElements(json, "units")) objective.Units.push_back(unit.AsString());
    return objective;
}

/// Gives an error, or nothing when the station is sound.
std::string ReadStation(const JsonValue& json, CourseStation& station) {
    // The name is read first because the error below quotes it. The station is filled in place, so
    // after an error it is left half read and the caller has to drop it.
    station.Name = JsonStringOr(json, "name");
    station.StartGate = JsonStringOr(json, "startGate");
    station.EndGate = JsonStringOr(json, "endGate");
    // From here on, a number that isn't in the file counts as 0, which lets WriteStation leave
    // some of these keys out.
    station.TimeLimit = JsonNumberOr(json, "timeLimit", 0);
    station.Par = JsonNumberOr(json, "par", 0);
    station.PointsPerObjective = JsonNumberOr(json, "pointsPerObjective", 0);
    station.PointsPerSecondUnderPar = JsonNumberOr(json, "pointsPerSecondUnderPar", 0);
    station.PointsForFinish = JsonNumberOr(json, "pointsForFinish", 0);
    station.PointsPerKill = JsonNumberOr(json, "pointsPerKill", 0);
    station.PointsPerHit = JsonNumberOr(json, "pointsPerHit", 0);
    station.PointsPerSection = JsonNumberOr(json, "pointsPerSection", 0);
    station.PenaltyProp = JsonStringOr(json, "penaltyProp");
    station.PenaltySeconds = JsonNumberOr(json, "penaltySeconds", 0);
    station.RepairStation = JsonStringOr(json, "repairStation");

    for (const JsonValue& group : JsonElements(json, "spawns")) station.Spawns.push_back(ReadSpawnGroup(group));
    // The three words are taken as they stand. Whether they make sense is decided when the station
    // starts, in CourseRun::ApplyStationRelations.
    for (const JsonValue& relation : JsonElements(json, "relations"))
        station.Relations.push_back(
            {JsonStringOr(relation, "a"), JsonStringOr(relation, "b"), JsonStringOr(relation, "relation")});
    for (const JsonValue& objective : JsonElements(json, "objectives")) {
        const std::string word = JsonStringOr(objective, "kind");
        const auto kind = Engine::FindName<ObjectiveKind>(kObjectiveKinds, word);
        // An unknown kind is an error and not a skipped entry: a station with an objective missing
        // would be easier to finish than its file says.
        if (!kind)
            return fmt::format("station '{}': objective kind '{}' isn't destroy, reach, hold, survive, scan or peace",
                               station.Name, word);
        station.Objectives.push_back(ReadObjective(objective, *kind));
    }
    return {};
}

void ReadRanks(const JsonValue& json, Course& course) {
    // Each threshold is looked up under its own letter, and one that is missing keeps the default
    // that the Course was built with. A file may therefore change just "S" and leave the others.
    if (const JsonValue* ranks = json.Find("ranks"))
        for (std::size_t i = 0; i < course.RankThresholds.size(); ++i)
            course.RankThresholds[i] = JsonNumberOr(*ranks, kRankLetters[i], course.RankThresholds[i]);
    if (const JsonValue* pass = json.Find("pass")) {
        // A letter that isn't in kRankLetters leaves the default pass rank in place instead of
        // failing the file.
        course.PassRank = ParseRankLetter(JsonStringOr(*pass, "rank")).value_or(course.PassRank);
        const JsonValue* allStations = pass->Find("allStations");
        // With a "pass" object but no "allStations" in it the answer is true. Without a "pass"
        // object this line isn't reached and the Course's own default stands.
        course.PassAllStations = !allStations || allStations->AsBool(true);
    }
}

// ---- Writing -------------------------------------------------------------------------------------------------------

template <typename T, typename Writer>
JsonValue WriteArray(const std::vector<T>& elements, const Writer& write) {
    // An empty vector gives an empty array, not a missing key. Callers that want the key left out
    // have to test for that themselves.
    JsonValue array = JsonValue::MakeArray();
    for (const T& element : elements) array.Append(write(element));
    return array;
}

void SetUnlessEmpty(JsonValue& object, std::string_view key, const std::string& text) {
    if (!text.empty()) object.Set(key, text);
}

// Suits only keys whose reader falls back to 0, such as "yaw" or "pointsPerKill": left out, they
// read back as the same value.
void SetUnlessZero(JsonValue& object, std::string_view key, float number) {
    if (number != 0) object.Set(key, number);
}

JsonValue WriteTrigger(const TriggerZone& zone) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("name", zone.Name);
    json.Set("position", Vec3ToJson(zone.Position));
    // Writes either "radius" or "size", never both, since ReadTrigger tells the shape by which one
    // is there. Half extents of 10, 2 and 5 go out as 20, 4 and 10.
    if (zone.Round)
        json.Set("radius", zone.Radius);
    else
        json.Set("size", Vec3ToJson({2 * zone.HalfExtents.x, 2 * zone.HalfExtents.y, 2 * zone.HalfExtents.z}));
    SetUnlessZero(json, "yaw", zone.Yaw);
    return json;
}

JsonValue WriteSpawnGroup(const CourseSpawnGroup& group) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("name", group.Name);
    json.Set("kind", group.Kind);
    json.Set("marker", group.Marker);
    json.Set("class", group.Class);
    SetUnlessEmpty(json, "loadout", group.Loadout);
    SetUnlessEmpty(json, "faction", group.Faction);
    json.Set("count", group.Count);
    return json;
}

JsonValue WriteRelation(const CourseRelation& relation) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("a", relation.A);
    json.Set("b", relation.B);
    json.Set("relation", relation.Relation);
    return json;
}

JsonValue WriteObjective(const ObjectiveDef& objective) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("kind", ObjectiveKindName(objective.Kind));
    json.Set("text", objective.Text);
    SetUnlessEmpty(json, "zone", objective.Zone);
    if (!objective.Units.empty())
        json.Set("units", WriteArray(objective.Units, [](const std::string& unit) { return JsonValue(unit); }));
    // Only a time above zero is written; ReadObjective gives 0 for a missing one.
    if (objective.Seconds > 0) json.Set("seconds", objective.Seconds);
    SetUnlessEmpty(json, "marker", objective.Marker);
    SetUnlessEmpty(json, "faction", objective.Faction);
    return json;
}

JsonValue WriteStation(const CourseStation& station) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("name", station.Name);
    json.Set("startGate", station.StartGate);
    json.Set("endGate", station.EndGate);
    json.Set("timeLimit", station.TimeLimit);
    json.Set("par", station.Par);
    json.Set("pointsPerObjective", station.PointsPerObjective);
    json.Set("pointsPerSecondUnderPar", station.PointsPerSecondUnderPar);
    SetUnlessZero(json, "pointsForFinish", station.PointsForFinish);
    SetUnlessZero(json, "pointsPerKill", station.PointsPerKill);
    SetUnlessZero(json, "pointsPerHit", station.PointsPerHit);
    SetUnlessZero(json, "pointsPerSection", station.PointsPerSection);
    // The seconds mean nothing without a prop to knock over, so they go out only together with it.
    // Seconds on a station without a prop are lost in a round trip.
    if (!station.PenaltyProp.empty()) {
        json.Set("penaltyProp", station.PenaltyProp);
        json.Set("penaltySeconds", station.PenaltySeconds);
    }
    json.Set("repairStation", station.RepairStation);
    // Spawns and objectives are written even when empty, unlike the relations below.
    json.Set("spawns", WriteArray(station.Spawns, WriteSpawnGroup));
    if (!station.Relations.empty()) json.Set("relations", WriteArray(station.Relations, WriteRelation));
    json.Set("objectives", WriteArray(station.Objectives, WriteObjective));
    return json;
}

} // namespace

std::string_view ObjectiveKindName(ObjectiveKind kind) {
    // The value is used as an index without a check, so it has to be one of the six kinds in the
    // table.
    return kObjectiveKinds[static_cast<std::size_t>(kind)];
}

// ---- Ranks ---------------------------------------------------------------------------------------------------------

int CourseRankIndex(int points, const RankTable& ranks) {
    // Takes the first threshold that the points reach, which works only while the table falls from
    // best to worst. With 2000, 1500 and 1000 at its head, 1600 points miss the first and reach
    // the second: index 1, an A. Points that reach none give the table's size.
    const auto reached = std::ranges::find_if(ranks, [&](float least) { return static_cast<float>(points) >= least; });
    return static_cast<int>(reached - ranks.begin());
}

std::string_view RankLetter(int rank) {
    // Any rank outside 0 to 4 reads as E, including the past-the-end index that CourseRankIndex
    // gives when no threshold was reached.
    return rank >= 0 && rank < 5 ? kRankLetters[static_cast<std::size_t>(rank)] : kRankLetters.back();
}

std::optional<int> ParseRankLetter(std::string_view text) {
    // The inverse of RankLetter: "S" gives 0 and "E" gives 5. Text that is no rank gives nothing,
    // and the callers choose their own fallback.
    return Engine::FindName<int>(kRankLetters, text);
}

// ---- Courses -------------------------------------------------------------------------------------------------------

float Course::TotalPar() const {
    // An override of 0 means there is none, and the stations are added up: pars of 90 and 120 give
    // 210.
    if (TotalParOverride > 0) return TotalParOverride;
    float par = 0;
    for (const CourseStation& station : Stations) par += station.Par;
    return par;
}

bool Course::OnlyBringsOpponents(const TriggerZone& place) const {
    // Generic because objectives and spawn groups are different types that both have a Marker.
    const auto isThere = [&](const auto& user) { return place.IsCalled(user.Marker); };
    bool brings = false;
    for (const CourseStation& station : Stations) {
        // One objective at this place settles it, whatever spawns there. The spawns alone can't
        // end the loop early, since a later station may still have such an objective.
        if (std::ranges::any_of(station.Objectives, isThere)) return false;
        brings |= std::ranges::any_of(station.Spawns, isThere);
    }
    // False for a place that nothing refers to, which is why the flag is needed besides the early
    // return.
    return brings;
}

JsonValue Course::ToJson() const {
    JsonValue json = JsonValue::MakeObject();
    // The course's Name is not among the keys: it comes from the file name, and LoadCourse sets
    // it.
    json.Set("version", kNewestVersion);
    json.Set("title", Title);
    json.Set("map", Map);
    json.Set("description", Description);
    // Writes the override itself and not TotalPar(). A written sum would come back as an override
    // and no longer follow the stations.
    json.Set("totalPar", TotalParOverride);
    JsonValue ranks = JsonValue::MakeObject();
    for (std::size_t i = 0; i < RankThresholds.size(); ++i) ranks.Set(kRankLetters[i], RankThresholds[i]);
    json.Set("ranks", std::move(ranks));
    JsonValue pass = JsonValue::MakeObject();
    pass.Set("rank", RankLetter(PassRank));
    pass.Set("allStations", PassAllStations);
    json.Set("pass", std::move(pass));
    // The reader's default is 1, so leaving it out loses nothing.
    if (WingmenParFactor != 1) json.Set("wingmenParFactor", WingmenParFactor);
    json.Set("triggers", WriteArray(Triggers, WriteTrigger));
    json.Set("stations", WriteArray(Stations, WriteStation));
    return json;
}

std::optional<Course> ParseCourse(const JsonValue& json, std::string* error) {
    // Lets every failure be one return statement. The error pointer may be null when the caller
    // doesn't care for the reason.
    const auto refuse = [&](std::string reason) {
        if (error) *error = std::move(reason);
        return std::nullopt;
    };
    if (!json.IsObject()) return refuse("not a JSON object");
    const JsonValue* version = json.Find("version");
    // A file without a version is accepted; with kNewestVersion at 1, a 2 is refused before
    // anything else is read.
    if (version && version->AsNumber(1) > kNewestVersion)
        return refuse(fmt::format("version {} is newer than {}", version->AsNumber(), kNewestVersion));

    Course course;
    course.Title = JsonStringOr(json, "title");
    course.Map = JsonStringOr(json, "map");
    course.Description = JsonStringOr(json, "description");
    course.TotalParOverride = JsonNumberOr(json, "totalPar", 0);
    // Kept between 0.1 and 1, so a 0 in the file becomes 0.1 and a 1.5 becomes 1.
    course.WingmenParFactor = std::clamp(JsonNumberOr(json, "wingmenParFactor", 1), 0.1f, 1.0f);
    ReadRanks(json, course);

    for (const JsonValue& entry : JsonElements(json, "triggers")) {
        auto zone = ReadTrigger(entry);
        if (!zone) return refuse(fmt::format("trigger '{}' isn't a trigger kind", JsonStringOr(entry, "name")));
        course.Triggers.push_back(std::move(*zone));
    }
    // The station is added first and then filled where it lies. If it turns out bad, the local
    // course goes away with it, so no half-read station gets out.
    for (const JsonValue& entry : JsonElements(json, "stations"))
        if (std::string reason = ReadStation(entry, course.Stations.emplace_back()); !reason.empty())
            return refuse(std::move(reason));
    return course;
}

std::optional<Course> LoadCourse(const std::filesystem::path& path, std::string* error) {
    const auto refuse = [&](std::string reason) {
        if (error) *error = std::move(reason);
        return std::nullopt;
    };
    const auto text = Engine::ReadFile(path);
    if (!text) return refuse("can't be read");
    // The parser's reason has its own string so that the words before it can be added; ParseCourse
    // writes to the caller's error directly.
    std::string reason;
    const auto json = JsonValue::Parse(*text, &reason);
    if (!json) return refuse("isn't valid JSON: " + reason);
    auto course = ParseCourse(*json, error);
    // This name is also the key of the course's entry in CourseRecords, so renaming the file
    // starts a new record.
    if (course) course->Name = Stem(path);
    return course;
}

std::filesystem::path CoursePath(std::string_view name) {
    // "challenge" is looked for as Courses/challenge.course.json among the assets. An empty name
    // gives an empty path, which CourseRun::FindCourse takes as no course.
    if (name.empty()) return {};
    return Engine::FindAssetPath(std::filesystem::path("Courses") /
                                 Engine::FromUtf8(std::string(name).append(kCourseEnding)));
}

std::filesystem::path CourseFileForScene(const std::filesystem::path& scene) {
    if (scene.empty()) return {};
    const std::string stem = Stem(scene);
    // The suffix goes onto a copy, since the bare stem is needed again for the fallback.
    const std::filesystem::path beside =
        scene.parent_path() / Engine::FromUtf8(std::string(stem).append(kCourseEnding));
    // A course beside the scene wins over one of the same name in the Courses folder. Reading the
    // file is the test of whether it is there and can be opened; the text is dropped and
    // LoadCourse reads it again.
    return Engine::ReadFile(beside) ? beside : CoursePath(stem);
}
