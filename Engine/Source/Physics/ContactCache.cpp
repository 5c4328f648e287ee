#include "Physics/ContactCache.h"

#include <algorithm>
#include <iterator>

namespace Engine {
namespace {

bool ComesFirst(const CachedContact& a, const CachedContact& b) {
    return a.Key < b.Key;
}

} // namespace

const CachedContact* ContactCache::Cursor::Find(std::uint64_t key) {
    if (m_Next > 0 && m_Contacts[m_Next - 1].Key >= key) { // Out of order.
        const auto found =
            std::lower_bound(m_Contacts.begin(), m_Contacts.end(), CachedContact{.Key = key}, ComesFirst);
        m_Next = static_cast<std::size_t>(found - m_Contacts.begin());
    }
    while (m_Next < m_Contacts.size() && m_Contacts[m_Next].Key < key) ++m_Next;
    return m_Next < m_Contacts.size() && m_Contacts[m_Next].Key == key ? &m_Contacts[m_Next] : nullptr;
}

void ContactCache::Merge(std::vector<CachedContact>& fresh) {
    if (!std::is_sorted(fresh.begin(), fresh.end(), ComesFirst))
        std::stable_sort(fresh.begin(), fresh.end(), ComesFirst);
    if (m_Contacts.empty()) {
        m_Contacts.swap(fresh);
        return;
    }
    const auto kept = static_cast<std::ptrdiff_t>(m_Contacts.size());
    m_Contacts.insert(m_Contacts.end(), fresh.begin(), fresh.end());
    std::inplace_merge(m_Contacts.begin(), m_Contacts.begin() + kept, m_Contacts.end(), ComesFirst);
}

} // namespace Engine
