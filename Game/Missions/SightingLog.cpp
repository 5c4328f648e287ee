/*
 * Keeps one entry per contact id: a contact detected again replaces its entry with age 0, while
 * the others stay and grow older by dt.
 */
#include "Missions/SightingLog.h"

#include "Mech/FighterIds.h"

#include <algorithm>

void SightingLog::Update(float dt, std::span<const LockContact> contacts) {
    for (Entry& entry : m_Entries) entry.Age += dt;
    for (const LockContact& contact : contacts) {
        if (!contact.Detected || IsWingmanId(contact.Id)) continue;
        const auto known =
            std::ranges::find(m_Entries, contact.Id, [](const Entry& entry) { return entry.Contact.Id; });
        if (known == m_Entries.end())
            m_Entries.push_back({contact});
        else
            *known = {contact};
    }
}
