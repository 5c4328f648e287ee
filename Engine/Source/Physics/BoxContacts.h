#pragma once

#include "Physics/Contacts.h"
#include "Physics/Lanes.h"

namespace Engine {

/// Finds the contacts of many pairs of boxes at a time. Boxes that meet with a face are done here: that is
/// how piles stand. The few others go through CollideConvex.
class BoxContacts {
public:
    /// Everything must stay until Finish, which sets the count to 0 or 1.
    struct Pair {
        const ShapePose* A;
        const ShapePose* B;
        float Margin;
        ContactManifold* Manifold;
        int* Count;
    };

    void Add(const Pair& pair) {
        m_Pairs[m_Count++] = pair;
        if (m_Count == kLaneCount) Finish();
    }
    void Finish();

private:
    Pair m_Pairs[kLaneCount];
    int m_Count = 0;
};

} // namespace Engine
