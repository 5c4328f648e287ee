/*
 * Collects, as readable sentences, what in a course doesn't fit together or doesn't exist on the
 * map. ValidateCourse makes one StationReview per station and runs its checks, which all append to
 * the same list. A problem never stops the checks, so one pass shows the author everything they
 * find. Names of places are looked up through HasCourseTrigger, first among the map's triggers and
 * then among the course's own.
 */
#include "Missions/Course.h"

#include "Core/NameTable.h"
#include "Factions/FactionRelations.h"
#include "Missions/TriggerSystem.h"

namespace {

// The message in ReviewGroups spells these four out, so change both together.
constexpr std::array<std::string_view, 4> kSpawnKinds{"enemy-mech", "turret", "tank", "vehicle"};

/// Gathers what is wrong with one station. Each problem begins with its label.
class StationReview {
public:
    // Keeps references to the course, the triggers and the list, so all three must outlive the
    // review. The index must be that of an existing station.
    StationReview(const Course& course, const TriggerSystem& triggers, std::size_t index,
                  std::vector<std::string>& problems)
        : m_Course(course),
          m_Triggers(triggers),
          m_Station(course.Stations[index]),
          m_Label(fmt::format("station {} '{}'", index + 1, m_Station.Name)),
          m_Problems(problems) {}

    // An empty gate name means that the station has no such gate, which is allowed as long as
    // something else can end it.
    void ReviewGates() {
        const CourseStation& s = m_Station;
        if (!s.StartGate.empty() && !Has(s.StartGate, TriggerKind::Gate))
            Report("no waypoint '{}' for its start gate", s.StartGate);
        if (!s.EndGate.empty() && !Has(s.EndGate, TriggerKind::Gate))
            Report("no waypoint '{}' for its end gate", s.EndGate);
        // A gate that FindGate doesn't know gives null and is passed over, since the lookups above
        // have reported it. What remains are gates that exist but have a negative number.
        for (const std::string& gate : {s.StartGate, s.EndGate})
            if (const TriggerZone* zone = gate.empty() ? nullptr : FindGate(gate); zone && zone->GateNumber < 0)
                Report("its gate '{}' has no number", gate);
        // Any one of the three can end a station. Writing !(x > 0) instead of x <= 0 also catches
        // a NaN.
        if (s.EndGate.empty() && s.Objectives.empty() && !(s.TimeLimit > 0))
            Report("no end gate, no objectives and no time limit: it would never end");
    }

    void ReviewNumbers() {
        const CourseStation& s = m_Station;
        if (!s.PenaltyProp.empty() && !(s.PenaltySeconds > 0))
            Report("a penalty prop '{}' with no penalty seconds", s.PenaltyProp);
        // Compared only when there is a limit. A par of 90 s with a limit of 60 s is reported; a
        // par equal to the limit passes.
        if (s.TimeLimit > 0 && s.Par > s.TimeLimit)
            Report("the par ({:.0f} s) is over the time limit ({:.0f} s)", s.Par, s.TimeLimit);
        if (!s.RepairStation.empty() && !Has(s.RepairStation, TriggerKind::RepairStation))
            Report("no repair station '{}'", s.RepairStation);
    }

    void ReviewGroups() {
        for (const CourseSpawnGroup& group : m_Station.Spawns) {
            if (group.Name.empty()) Report("a spawn group has no name");
            if (!Engine::FindName<int>(kSpawnKinds, group.Kind))
                Report("spawn group '{}' kind '{}' isn't enemy-mech, turret, tank or vehicle", group.Name, group.Kind);
            if (!group.Marker.empty() && !Has(group.Marker, TriggerKind::Marker))
                Report("spawn group '{}': no marker '{}'", group.Name, group.Marker);
        }
        // Both sides must be named and the relation must be a word that ParseRelationName knows.
        // One message covers all three cases and shows the values as written.
        for (const CourseRelation& relation : m_Station.Relations)
            if (relation.A.empty() || relation.B.empty() || !ParseRelationName(relation.Relation))
                Report("a relation needs \"a\", \"b\" and allied, neutral or hostile ('{}' '{}' '{}')", relation.A,
                       relation.B, relation.Relation);
    }

    void ReviewObjective(const ObjectiveDef& objective) {
        const std::string& text = objective.Text;
        switch (objective.Kind) {
        case ObjectiveKind::Destroy:
            // Units or a known zone: one of them is enough. The zone may be a trigger of any kind,
            // as no kind is asked for.
            if (objective.Units.empty() && !Has(objective.Zone))
                Report("objective '{}': destroy needs units or a zone", text);
            for (const std::string& unit : objective.Units)
                if (unit.empty()) Report("objective '{}': an empty unit name", text);
            break;
        case ObjectiveKind::Reach:
        // Shares the zone check with Reach, and needs a time above zero besides.
        case ObjectiveKind::Hold:
            if (!Has(objective.Zone)) Report("objective '{}': no zone '{}'", text, objective.Zone);
            if (objective.Kind == ObjectiveKind::Hold && !(objective.Seconds > 0))
                Report("objective '{}': hold needs seconds", text);
            break;
        case ObjectiveKind::Survive:
            if (!(objective.Seconds > 0)) Report("objective '{}': survive needs seconds", text);
            break;
        case ObjectiveKind::Scan:
            // Unlike the zones above, this has to be a trigger of the Marker kind; another kind of
            // the same name doesn't count.
            if (!Has(objective.Marker, TriggerKind::Marker))
                Report("objective '{}': no marker '{}'", text, objective.Marker);
            break;
        case ObjectiveKind::Peace:
            if (objective.Faction.empty()) Report("objective '{}': peace needs a faction", text);
            break;
        }
    }

private:
    bool Has(std::string_view name, std::optional<TriggerKind> kind = std::nullopt) const {
        return HasCourseTrigger(m_Triggers, m_Course, name, kind);
    }
    /// The map's, else the course's own.
    const TriggerZone* FindGate(std::string_view name) const {
        // The map comes first, as in HasCourseTrigger, so where both have a gate of this name the
        // map's number is the one checked. The pointer leads into the map's or the course's list
        // and holds while that list is unchanged.
        if (const int zone = m_Triggers.Find(name, TriggerKind::Gate); zone >= 0)
            return &m_Triggers.Zones()[static_cast<std::size_t>(zone)];
        const auto own = std::ranges::find_if(m_Course.Triggers, [&](const TriggerZone& zone) {
            return zone.Kind == TriggerKind::Gate && zone.IsCalled(name);
        });
        return own == m_Course.Triggers.end() ? nullptr : &*own;
    }

    template <typename... Arguments>
    void Report(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        m_Problems.push_back(m_Label + ": " + fmt::format(format, std::forward<Arguments>(arguments)...));
    }

    const Course& m_Course;
    const TriggerSystem& m_Triggers;
    // Must stay above m_Label: members are initialised in the order of their declaration, and the
    // label is built from the station's name.
    const CourseStation& m_Station;
    const std::string m_Label;
    std::vector<std::string>& m_Problems;
};

} // namespace

bool HasCourseTrigger(const TriggerSystem& triggers, const Course& course, std::string_view name,
                      std::optional<TriggerKind> kind) {
    // An empty name never counts as found. Callers for whom a name is optional test for that
    // first, so that it isn't reported.
    if (name.empty()) return false;
    return triggers.Find(name, kind) >= 0 || std::ranges::any_of(course.Triggers, [&](const TriggerZone& zone) {
               return (!kind || zone.Kind == *kind) && zone.IsCalled(name);
           });
}

std::vector<std::string> ValidateCourse(const Course& course, const TriggerSystem& triggers) {
    std::vector<std::string> problems;
    if (course.Stations.empty()) problems.emplace_back("no stations");
    for (std::size_t i = 0; i < course.Stations.size(); ++i) {
        // The review still runs for a nameless station; its label keeps the number, as in "station
        // 2 ''".
        if (course.Stations[i].Name.empty()) problems.push_back(fmt::format("station {} has no name", i + 1));
        StationReview review(course, triggers, i, problems);
        review.ReviewGates();
        review.ReviewNumbers();
        review.ReviewGroups();
        for (const ObjectiveDef& objective : course.Stations[i].Objectives) review.ReviewObjective(objective);
    }
    const RankTable& ranks = course.RankThresholds;
    // Sorted by greater means that no threshold is above the one before it. Equal neighbours pass:
    // 90, 80, 80, 60, 50 is in order, while 80 followed by 90 is not.
    if (!std::ranges::is_sorted(ranks, std::greater<>{}))
        problems.emplace_back("the rank table isn't in order (S >= A >= B >= C >= D)");
    return problems;
}
