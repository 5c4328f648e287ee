#pragma once

#include <cstdint>
#include <vector>

namespace Engine {

/// The impulses that held a contact in the last step, from which the next step starts. The solver reads and writes
/// eight contacts at a time, so the numbers stand in four rows of eight.
struct alignas(32) CachedContact {
    static constexpr float kNowhere = 1e15f; ///< Where points are that carried nothing.

    bool CarriedSomething() const { return Rows[0][3] > 0; }

    /// Normal and whether it carried something, then by point: the normal impulse; x and y of its place in the first
    /// body's frame; z, and x of the friction impulse; its y and z.
    float Rows[4][8]{};
};

/// Contacts by key, from one step to the next.
class ContactCache {
public:
    void Clear();

    /// Names the next contact of this step. Keys mostly come in order.
    void Add(std::uint64_t key) { m_NextKeys.push_back(key); }
    /// Room for the contacts that were added, in their order. They hold anything until they are written; that may be
    /// what the same contact left in the last step.
    CachedContact* MakeRoom();

    /// Finds contacts of the last step. Asking in the order of the keys costs next to nothing.
    class Cursor {
    public:
        explicit Cursor(const ContactCache& cache) : m_Cache(cache) {}
        /// The contact, or null when it didn't exist.
        const CachedContact* Find(std::uint64_t key);

    private:
        const ContactCache& m_Cache;
        std::size_t m_Position = 0;
    };

    /// Ends the step: its contacts take the place of the old ones, but for those that `keep` accepts by their key.
    template <typename Keep>
    void EndStep(const Keep& keep) {
        if (m_IsInPlace) return m_NextKeys.clear();
        m_Kept.clear();
        for (std::size_t i = 0; i < m_Keys.size(); ++i)
            if (m_Contacts[i].CarriedSomething() && keep(m_Keys[i])) m_Kept.push_back(i);
        MergeNext();
    }

private:
    void MergeNext();

    std::vector<std::uint64_t> m_Keys; ///< Sorted.
    std::vector<CachedContact> m_Contacts;
    std::vector<std::uint64_t> m_NextKeys;
    std::vector<CachedContact> m_Next;
    std::vector<std::size_t> m_Kept;
    bool m_IsInPlace = false;
};

} // namespace Engine
