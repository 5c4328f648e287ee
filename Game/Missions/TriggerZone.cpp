/*
 * Reads trigger zones from the names of things on the map and answers questions about their shape
 * and name. ParseTriggerZone takes the kind from the first words, then strips faction and options
 * from the rest until the label remains; a name that begins with no known kind gives no zone.
 * Zones are flat: position and tests use x and z, and height plays no part.
 */
#include "Missions/TriggerZone.h"

#include "Core/NameTable.h"
#include "Core/Trim.h"
#include "Factions/FactionTag.h"
#include "Mech/MechMath.h"

#include <array>
#include <charconv>

namespace {

// In the order of TriggerKind, since the index is cast to the kind and back.
constexpr std::array<std::string_view, kTriggerKinds> kKindNames{"Trigger zone", "Objective", "Waypoint",
                                                                 "Repair station", "Marker"};
constexpr std::string_view kSphereName = "Trigger sphere";
constexpr float kLeastHalfExtent = 0.05f;
constexpr float kLeastGateRadius = 10;

bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

/// A group called "Markers" is no marker: the word must end where the kind's word ends.
bool BeginsWithWord(std::string_view name, std::string_view word) {
    return Engine::EqualsIgnoringCase(name.substr(0, word.size()), word) &&
           (name.size() == word.size() || !IsLetter(name[word.size()]));
}

/// Takes every "(word)" out of the text and tells whether there was one.
bool TakeOption(std::string& text, std::string_view option) {
    bool found = false;
    // Searches a lower-case copy, so the option must be given in lower case; positions hold for
    // the original text.
    for (std::size_t at; (at = Engine::ToLowerAscii(text).find(option)) != text.npos; found = true)
        text.erase(at, option.size());
    return found;
}

// "Gate 12b" gives 12. Without digits, or with a number too large for an int, the result stays -1.
int FirstNumber(std::string_view text) {
    const auto digit = std::find_if(text.begin(), text.end(), IsDigit);
    int number = -1;
    std::from_chars(text.data() + (digit - text.begin()), text.data() + text.size(), number);
    return number;
}

} // namespace

std::string_view TriggerKindName(TriggerKind kind) {
    return kKindNames[static_cast<std::size_t>(kind)];
}

bool TriggerZone::Contains(const DirectX::XMFLOAT3& point, float extraRadius) const {
    const GroundVector offset{point.x - Position.x, point.z - Position.z};
    const float distance = offset.Length();
    // The extra radius adds a circle around the centre and never shrinks the zone's own shape.
    if (extraRadius > 0 && distance <= extraRadius) return true;
    if (Round) return distance <= Radius;
    // Projects the offset onto the box's own right and forward axes, so that a turned box is
    // tested as if it stood straight.
    return std::abs(offset.Dot(RightOf(Yaw))) <= HalfExtents.x && std::abs(offset.Dot(ForwardOf(Yaw))) <= HalfExtents.z;
}

float TriggerZone::GateRadius() const {
    // Half extents of 3 and 12 give 12, while 3 and 4 give the least radius, 10.
    return std::max(Round ? Radius : std::max(HalfExtents.x, HalfExtents.z), kLeastGateRadius);
}

bool TriggerZone::IsCalled(std::string_view name) const {
    return Engine::EqualsIgnoringCase(name, Label) || Engine::EqualsIgnoringCase(name, Name);
}

std::optional<TriggerZone> ParseTriggerZone(std::string_view name, const DirectX::XMFLOAT3& position,
                                            const DirectX::XMFLOAT3& scale, float yaw, bool forceRound) {
    TriggerZone zone;
    std::string_view word;
    if (BeginsWithWord(name, kSphereName)) {
        word = kSphereName;
        forceRound = true;
    } else {
        const auto kind = std::find_if(kKindNames.begin(), kKindNames.end(),
                                       [&](std::string_view kindName) { return BeginsWithWord(name, kindName); });
        if (kind == kKindNames.end()) return std::nullopt;
        word = *kind;
        zone.Kind = static_cast<TriggerKind>(kind - kKindNames.begin());
    }

    // The label is what remains once the faction and the options are taken out.
    const std::string_view rest = name.substr(word.size());
    zone.Faction = FactionTagOf(rest);
    zone.Label = StripFactionTag(rest);
    zone.Once = TakeOption(zone.Label, "(once)");
    int teams = 0;
    if (TakeOption(zone.Label, "(player)")) teams |= TriggerTeam::Player;
    if (TakeOption(zone.Label, "(wingmen)")) teams |= TriggerTeam::Wingmen;
    if (TakeOption(zone.Label, "(enemies)")) teams |= TriggerTeam::Enemies;
    // Several team options add up; with none the zone keeps its default teams.
    if (teams != 0) zone.Teams = teams;
    zone.Label = Engine::Tidied(std::move(zone.Label));
    if (zone.Kind == TriggerKind::Gate) zone.GateNumber = FirstNumber(zone.Label);

    zone.Name = name;
    zone.Position = {position.x, 0, position.z};
    zone.HalfExtents = {std::max(scale.x / 2, kLeastHalfExtent), std::max(scale.y / 2, kLeastHalfExtent),
                        std::max(scale.z / 2, kLeastHalfExtent)};
    // A round zone takes its size from the x scale alone: 30 gives a radius of 15.
    zone.Radius = zone.HalfExtents.x;
    zone.Round = forceRound;
    zone.Yaw = yaw;
    return zone;
}

// The group "Alpha" matches "Alpha" and "alpha 2", but not "Alpha2", "Alphabet" or "Alpha 2b".
bool UnitMatches(std::string_view unit, std::string_view group) {
    if (!Engine::EqualsIgnoringCase(unit.substr(0, group.size()), group)) return false;
    const std::string_view rest = unit.substr(std::min(group.size(), unit.size()));
    return rest.empty() || (rest.size() > 1 && rest[0] == ' ' && std::all_of(rest.begin() + 1, rest.end(), IsDigit));
}
