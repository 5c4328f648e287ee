#pragma once

#include "Missions/MapLabelPlacer.h"

#include <vector>

struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);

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

private:
    std::vector<ScreenBox> m_Taken;
};
