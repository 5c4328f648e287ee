/*
 * Pairs this frame's items with those of the last one, by owner and place within an owner's run,
 * since an item's number may shift between frames. Match walks both sorted run lists side by side
 * and fills in the old numbers and the gone items. Keep then overwrites the stored items and swaps
 * the run lists, so look-ups through Find belong between the two.
 */
#include "Renderer/ItemHistory.h"

#include <algorithm>
#include <tuple>

namespace Engine {

namespace {

bool ComesBefore(const SceneItems::Run& a, const SceneItems::Run& b) {
    return std::tie(a.Owner, a.Number) < std::tie(b.Owner, b.Number);
}

} // namespace

void ItemHistory::SortRuns(const SceneItems& items, std::vector<Run>& runs) {
    runs.clear();
    for (const SceneItems::Run& run : items.GetRuns()) {
        // Each run reaches to the end of the list until the next one cuts it short: with 10 items
        // and runs at 0 and 4, the counts become 4 and 6.
        if (!runs.empty()) runs.back().Count = run.First - runs.back().First;
        runs.push_back({run, static_cast<std::uint32_t>(items.size()) - run.First});
    }
    // Stable: an owner with several runs finds them again in their order.
    std::stable_sort(runs.begin(), runs.end(), ComesBefore);
}

void ItemHistory::Match(const SceneItems& items) {
    SortRuns(items, m_Runs);
    m_LastNumbers.assign(items.size(), kNone);
    m_Gone.clear();
    auto last = m_LastRuns.begin();
    const auto dropUntil = [&](const auto& isReached) {
        for (; last != m_LastRuns.end() && !isReached(*last); ++last)
            m_Gone.insert(m_Gone.end(), m_Items.begin() + last->First, m_Items.begin() + last->First + last->Count);
    };
    for (const Run& run : m_Runs) {
        dropUntil([&](const Run& other) { return !ComesBefore(other, run); });
        if (last != m_LastRuns.end() && last->HasOwner(run)) MatchRun(run, *last++, items);
    }
    // Old runs behind the last new one have no partner left.
    dropUntil([](const Run&) { return false; });
}

void ItemHistory::MatchRun(const Run& run, const Run& last, const SceneItems& items) {
    for (std::uint32_t i = 0; i < last.Count; ++i) {
        const std::uint32_t number = last.First + i;
        // Items pair up by place in the run, so one removed from the middle shifts those behind
        // it, and they match only where the meshes agree.
        if (i < run.Count && static_cast<std::uint32_t>(items[run.First + i].Mesh) == m_Items[number].Mesh)
            m_LastNumbers[run.First + i] = number;
        else
            m_Gone.push_back(m_Items[number]);
    }
}

void ItemHistory::Keep(const SceneItems& items, const MeshTable& meshes,
                       const std::function<bool(const GreyboxPart&)>& castsIntoMaps) {
    static const MeshEntry kNothing;
    m_Items.resize(items.size());
    for (std::size_t i = 0; i < items.size(); ++i) {
        const auto handle = static_cast<MeshHandle>(items[i].Mesh);
        const MeshEntry& mesh = meshes.IsValid(handle) ? meshes.Entries[handle] : kNothing;
        m_Items[i] = {handle, castsIntoMaps(items[i]), mesh.Skinned, mesh.Box, items[i].World};
    }
    std::swap(m_LastRuns, m_Runs);
}

} // namespace Engine
