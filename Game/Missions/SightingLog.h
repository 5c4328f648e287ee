#pragma once

#include "Combat/KyrellLock.h"

#include <span>
#include <vector>

/// Whom the player's sensors have found in this mission, each as he was when they last saw him.
class SightingLog {
public:
    struct Entry {
        LockContact Contact;
        float Age = 0; ///< Seconds since; 0 while the sensors have him.
    };

    void Update(float dt, std::span<const LockContact> contacts);
    void Clear() { m_Entries.clear(); }
    const std::vector<Entry>& Entries() const { return m_Entries; }

private:
    std::vector<Entry> m_Entries;
};
