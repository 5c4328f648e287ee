/*
 * Keeps a short list of hits and turns its lines into text. Add either sums a hit into the front
 * line or pushes a new one and drops the oldest beyond eight, so FormatHitLine shows the totals of
 * a burst.
 */
#include "Mech/HitLog.h"

#include <fmt/format.h>

namespace {

constexpr std::size_t kMaxLines = 8;
constexpr float kBurstSeconds = 0.25f;

} // namespace

void HitLog::Add(const HitLine& line, float now) {
    if (!Lines.empty()) {
        HitLine& newest = Lines.front();
        const bool sameSpot = newest.Weapon == line.Weapon && newest.Dummy == line.Dummy &&
                              newest.Section == line.Section && newest.Facing == line.Facing;
        // The window restarts with each merge: hits at 0, 0.2 and 0.4 s share one line. Only the
        // front line is compared, so a hit elsewhere in between starts a new line.
        if (sameSpot && now - newest.Time <= kBurstSeconds) {
            newest.Armour += line.Armour;
            newest.Structure += line.Structure;
            newest.SectionDestroyed |= line.SectionDestroyed;
            newest.Destroyed |= line.Destroyed;
            newest.Distance = line.Distance;
            newest.Count += line.Count;
            newest.Time = now;
            return;
        }
    }
    Lines.push_front(line);
    Lines.front().Time = now;
    while (Lines.size() > kMaxLines) Lines.pop_back();
}

std::string FormatHitLine(const HitLine& line) {
    std::string text = fmt::format(
        "{}{} > dummy {} ({}, {:.0f} m): {} ({}), armor -{:.0f}, structure -{:.0f}", line.Weapon,
        line.Count >= 2 ? fmt::format(" x{}", line.Count) : std::string(), line.Dummy, line.Motion,
        line.Distance, SectionName(line.Section), FacingName(line.Facing), line.Armour, line.Structure);
    if (line.Destroyed)
        text += ", DESTROYED";
    else if (line.SectionDestroyed)
        text += ", section destroyed";
    return text;
}
