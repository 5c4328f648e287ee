#pragma once

#include "View/GreyboxPart.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// The parts that a frame draws, owner by owner.
///
///     BuildGreybox(mech, view.Items.Of(&mech), options);
///
/// Whoever adds parts says whose they are. In the next frame an owner's parts are known again by their order, whatever
/// of others came or went before them.
class SceneItems {
public:
    /// The parts from `First` to the next run belong to one owner.
    struct Run {
        std::uintptr_t Owner = 0;
        std::uint64_t Number = 0;
        std::uint32_t First = 0;

        bool HasOwner(const Run& other) const { return Owner == other.Owner && Number == other.Number; }
    };

    /// The list, to append this owner's parts to, until the next call. Only the address counts: null for rooms and the
    /// like, where nothing comes or goes. The number tells apart what has no lasting address.
    GreyboxParts& Of(const void* owner, std::uint64_t number = 0) {
        const Run run{reinterpret_cast<std::uintptr_t>(owner), number, static_cast<std::uint32_t>(m_Parts.size())};
        if (m_Runs.empty() || !m_Runs.back().HasOwner(run)) m_Runs.push_back(run);
        return m_Parts;
    }

    std::size_t size() const { return m_Parts.size(); }
    bool empty() const { return m_Parts.empty(); }
    GreyboxPart& operator[](std::size_t i) { return m_Parts[i]; }
    const GreyboxPart& operator[](std::size_t i) const { return m_Parts[i]; }
    auto begin() { return m_Parts.begin(); }
    auto end() { return m_Parts.end(); }
    auto begin() const { return m_Parts.begin(); }
    auto end() const { return m_Parts.end(); }
    std::span<const Run> GetRuns() const { return m_Runs; }

private:
    GreyboxParts m_Parts;
    std::vector<Run> m_Runs;
};

} // namespace Engine
