#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// The impulses that held a contact in the last step, from which the next step starts.
struct CachedContact {
    struct Point {
        DirectX::XMFLOAT3 LocalA; ///< In the frame of the first body.
        float NormalImpulse;
        DirectX::XMFLOAT3 FrictionImpulse;
    };

    std::uint64_t Key = 0; ///< Names the two sides, see PhysicsStep::GatherContacts.
    DirectX::XMFLOAT3 Normal;
    int Count = 0; ///< Points that carried something.
    Point Points[4];
};

/// Contacts of the last step, sorted by key.
class ContactCache {
public:
    /// Finds contacts in turn. Asking in the order of the keys costs next to nothing.
    class Cursor {
    public:
        explicit Cursor(const ContactCache& cache) : m_Contacts(cache.m_Contacts) {}
        /// The contact, or null. It stays until the next Refresh.
        const CachedContact* Find(std::uint64_t key);

    private:
        const std::vector<CachedContact>& m_Contacts;
        std::size_t m_Next = 0;
    };

    /// Takes in new contacts and keeps the old ones whose key `keep` accepts. The vector is left with anything.
    template <typename Keep>
    void Refresh(std::vector<CachedContact>& fresh, const Keep& keep) {
        std::erase_if(m_Contacts, [&](const CachedContact& contact) { return !keep(contact.Key); });
        Merge(fresh);
    }

private:
    void Merge(std::vector<CachedContact>& fresh);

    std::vector<CachedContact> m_Contacts;
};

} // namespace Engine
