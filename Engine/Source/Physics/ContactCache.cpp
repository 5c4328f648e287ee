/*
 * Carries contact impulses from one step to the next, in records that stand in the same order as a
 * sorted list of keys. Keys are added, MakeRoom hands out space for their records, and EndStep
 * puts them in place of the old ones through MergeNext. While the keys stay the same, old and new
 * records share memory, so a record must be read before its successor is written.
 */
#include "Physics/ContactCache.h"

#include <algorithm>
#include <numeric>

namespace Engine {

void ContactCache::Clear() {
    m_Keys.clear();
    m_Contacts.clear();
}

CachedContact* ContactCache::MakeRoom() {
    // A pile at rest has the same contacts in every step: each takes its old place.
    m_IsInPlace = m_NextKeys == m_Keys;
    if (m_IsInPlace) return m_Contacts.data();
    m_Next.resize(m_NextKeys.size());
    return m_Next.data();
}

const CachedContact* ContactCache::Cursor::Find(std::uint64_t key) {
    const auto& keys = m_Cache.m_Keys;
    if (m_Position > 0 && keys[m_Position - 1] >= key) // Out of order.
        m_Position = static_cast<std::size_t>(std::lower_bound(keys.begin(), keys.end(), key) - keys.begin());
    while (m_Position < keys.size() && keys[m_Position] < key) ++m_Position;
    if (m_Position == keys.size() || keys[m_Position] != key) return nullptr;
    return &m_Cache.m_Contacts[m_Position];
}

void ContactCache::MergeNext() {
    if (m_Kept.empty() && std::is_sorted(m_NextKeys.begin(), m_NextKeys.end())) {
        m_Keys.swap(m_NextKeys);
        m_Contacts.swap(m_Next);
        m_NextKeys.clear();
        return;
    }

    // Pointers are enough here, because both arrays stay untouched until everything is copied. New
    // records that carried nothing are dropped on this path.
    std::vector<std::pair<std::uint64_t, const CachedContact*>> all;
    for (const std::size_t i : m_Kept) all.emplace_back(m_Keys[i], &m_Contacts[i]);
    for (std::size_t i = 0; i < m_NextKeys.size(); ++i)
        if (m_Next[i].CarriedSomething()) all.emplace_back(m_NextKeys[i], &m_Next[i]);
    std::stable_sort(all.begin(), all.end(), [](const auto& a, const auto& b) { return a.first < b.first; });

    std::vector<CachedContact> contacts;
    contacts.reserve(all.size());
    m_NextKeys.clear();
    for (const auto& [key, contact] : all) {
        m_NextKeys.push_back(key);
        contacts.push_back(*contact);
    }
    m_Keys.swap(m_NextKeys);
    m_Contacts.swap(contacts);
    m_NextKeys.clear();
}

} // namespace Engine
