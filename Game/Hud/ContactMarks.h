#pragma once

#include "Missions/MapLabelPlacer.h"

#include <vector>

struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);

/// Where the target's marker has its texts: above and below a box that covers the target. `focal` is the size in pixels
/// of a metre seen from a metre away, `scale` that of the marks.
struct TargetTexts {
    ScreenBox Above, Below;
};
TargetTexts PlaceTargetTexts(const ScreenReadouts& readouts, const ScreenPoint& middle, float focal, float scale);

/// Keeps names that stand where their marks are from covering each other.
class NameRoom {
public:
    /// False when another name has that place.
    bool Take(const ScreenBox& box) {
        for (const ScreenBox& taken : m_Taken)
            if (taken.Overlaps(box)) return false;
        m_Taken.push_back(box);
        return true;
    }

    /// Names keep clear of texts that are drawn anyway.
    void Reserve(const TargetTexts& texts) { m_Taken.insert(m_Taken.end(), {texts.Above, texts.Below}); }

private:
    std::vector<ScreenBox> m_Taken;
};
