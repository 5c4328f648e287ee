/*
 * Decides from sizes and priorities alone which top level each streamed texture should have; it
 * touches no GPU object. PlanTextureMips works out once per texture which levels can be the top
 * one and what they cost. ChooseTextureMips then runs a Chooser over all plans: it sets starting
 * levels, drops until the sum fits and spends what is left on raising. A greater level number
 * means a coarser, cheaper texture throughout.
 */
#include "Renderer/TextureMips.h"

#include <algorithm>
#include <numeric>

namespace Engine::RendererDetail {

namespace {

// In texels of the longer side: the tail of a 1024 x 1024 texture with a full chain starts at
// level 4.
constexpr std::uint32_t kTailSize = 64;

/// Drops and raises levels until the textures fit.
class Chooser {
public:
    // Writes the result straight into the caller's vector, one level per plan in the same order,
    // so that vector must outlive the object.
    Chooser(std::span<const TextureMipPlan> plans, std::uint64_t budget, double now, double window, float reserve,
            std::vector<std::uint32_t>& levels)
        : m_Plans(plans), m_Levels(levels), m_Budget(budget), m_Visible(plans.size()), m_Targets(plans.size()) {
        // The goal lies below the budget by the reserve, at most half: 1000 bytes with a reserve
        // of 0.25 give 750.
        m_Goal = static_cast<std::uint64_t>((1.0 - std::clamp(reserve, 0.0f, 0.5f)) * static_cast<double>(budget));
        m_Levels.resize(plans.size());
        // With now at 10 and a window of 1, a texture last seen at 9 is visible and one at 8.5
        // isn't. The default LastSeen lies so far back that it never counts.
        for (std::size_t i = 0; i < plans.size(); ++i) Start(i, window >= now - plans[i].LastSeen);
    }

    // Dropping starts above the budget but goes down to the goal, and raising stops at the goal.
    // With a budget of 1000 and a goal of 750, a plan of 900 stays as it is, which keeps levels
    // from going back and forth.
    TextureMipChoice Choose() {
        if (m_Budget < m_Choice.PlannedBytes) DropLevels();
        // Still true after dropping only if every texture is at its tail and the sum is too large
        // even so.
        m_Choice.OverBudget = m_Budget < m_Choice.PlannedBytes;
        RaiseLevels();
        for (std::size_t i = 0; i < m_Plans.size(); ++i) {
            m_Choice.Gaining += m_Levels[i] < m_Plans[i].Current;
            m_Choice.Losing += m_Levels[i] > m_Plans[i].Current;
            m_Choice.BelowTarget += m_Visible[i] && m_Levels[i] > m_Targets[i];
        }
        return m_Choice;
    }

private:
    void Start(std::size_t i, bool visible) {
        const TextureMipPlan& plan = m_Plans[i];
        const std::uint32_t wanted = plan.StartAt(plan.Wanted);
        std::uint32_t cap = std::min(plan.Cap, plan.Tail);
        while (cap > 0 && cap < plan.Tail && !plan.CanStartAt(cap)) --cap;
        m_Visible[i] = visible;
        // The greater number is the coarser level: wanted 1 with a usable cap of 2 makes the
        // target 2.
        m_Targets[i] = std::max(cap, wanted);

        const std::uint32_t level = plan.StartAt(std::max(plan.Current, wanted));
        m_Levels[i] = level;
        m_Choice.PlannedBytes += plan.BytesFrom(level);
        // A texture out of view needs no more than its tail.
        m_Choice.NeededBytes += plan.BytesFrom(visible ? m_Targets[i] : plan.Tail);
    }

    bool Fits() const { return m_Choice.PlannedBytes <= m_Goal; }

    // Later level changes must go through here, or PlannedBytes stops matching the sum over
    // m_Levels.
    void SetLevel(std::size_t i, std::uint32_t level) {
        m_Choice.PlannedBytes -= m_Plans[i].BytesFrom(m_Levels[i]);
        m_Choice.PlannedBytes += m_Plans[i].BytesFrom(level);
        m_Levels[i] = level;
    }

    void DropLevels() {
        std::vector<std::size_t> order(m_Plans.size());
        std::iota(order.begin(), order.end(), std::size_t{0});
        // Longest unseen first, then lowest priority. The stable sort keeps ties in plan order, so
        // equal input gives equal choices.
        std::stable_sort(order.begin(), order.end(), [this](std::size_t a, std::size_t b) {
            const TextureMipPlan &x = m_Plans[a], &y = m_Plans[b];
            return x.LastSeen != y.LastSeen ? x.LastSeen < y.LastSeen : x.Priority < y.Priority;
        });

        // First what nobody sees, then detail that nobody needs.
        for (const std::size_t i : order)
            if (!Fits() && !m_Visible[i] && m_Levels[i] < m_Plans[i].Tail) SetLevel(i, m_Plans[i].Tail);
        for (const std::size_t i : order)
            if (!Fits() && m_Visible[i] && m_Levels[i] < m_Targets[i]) SetLevel(i, m_Targets[i]);

        // Then a level each, the least important first, until it is enough.
        std::erase_if(order, [this](std::size_t i) { return !m_Visible[i]; });
        std::stable_sort(order.begin(), order.end(),
                         [this](std::size_t a, std::size_t b) { return m_Plans[a].Priority < m_Plans[b].Priority; });
        // Each round takes one step from each texture, so the loss is spread: three textures at
        // level 0 all reach 1 before one reaches 2. A round without a change means that all are at
        // their tails, and ends the loop even if the sum doesn't fit.
        for (bool changed = true; changed && !Fits();) {
            changed = false;
            for (const std::size_t i : order) {
                if (Fits() || m_Levels[i] >= m_Plans[i].Tail) continue;
                SetLevel(i, m_Plans[i].Coarser(m_Levels[i]));
                changed = true;
            }
        }
    }

    // Also runs after a drop, since the last large step may have freed more than was needed.
    void RaiseLevels() {
        std::vector<std::size_t> order;
        for (std::size_t i = 0; i < m_Plans.size(); ++i)
            if (m_Visible[i] && m_Targets[i] < m_Levels[i]) order.push_back(i);
        std::stable_sort(order.begin(), order.end(), [this](std::size_t a, std::size_t b) {
            const TextureMipPlan &x = m_Plans[a], &y = m_Plans[b];
            return x.Priority != y.Priority ? x.Priority > y.Priority : x.LastSeen > y.LastSeen;
        });
        for (const std::size_t i : order) {
            const TextureMipPlan& plan = m_Plans[i];
            // Leaves out the texture's own share, as a new level replaces it: 700 planned, 200 of
            // it its own, and a candidate of 240 make 740, which fits a goal of 750.
            const std::uint64_t others = m_Choice.PlannedBytes - plan.BytesFrom(m_Levels[i]);
            // Goes from the target towards coarser levels, so the first that fits is the finest
            // possible. It ends before the present level and so can't make a texture worse.
            for (std::uint32_t level = m_Targets[i]; level < m_Levels[i]; ++level) {
                if (!plan.CanStartAt(level) || others + plan.BytesFrom(level) > m_Goal) continue;
                SetLevel(i, level);
                break;
            }
        }
    }

    std::span<const TextureMipPlan> m_Plans;
    std::vector<std::uint32_t>& m_Levels;
    std::uint64_t m_Budget, m_Goal;
    std::vector<bool> m_Visible;
    std::vector<std::uint32_t> m_Targets;
    TextureMipChoice m_Choice;
};

} // namespace

// Moves at least one level unless already at the tail: from 1, with 2 unusable and a tail of 4, it
// gives 3.
std::uint32_t TextureMipPlan::Coarser(std::uint32_t level) const {
    do ++level;
    while (level < Tail && !CanStartAt(level));
    return std::min(level, Tail);
}

std::uint32_t TextureMipPlan::StartAt(std::uint32_t level) const {
    level = std::min(level, Tail);
    return CanStartAt(level) ? level : Coarser(level);
}

TextureMipPlan PlanTextureMips(const TextureData& data) {
    TextureMipPlan plan;
    plan.LevelCount =
        static_cast<std::uint32_t>(std::clamp<std::size_t>(data.Levels.size(), 1, TextureData::kMaxLevels));
    // One level with 0 bytes remains, so BytesFrom still has a valid index.
    if (data.Levels.empty()) return plan;

    plan.Tail = plan.LevelCount - 1;
    // Runs from the smallest level up, because each sum needs the one below it, and the tail ends
    // at the largest level that is small enough.
    for (std::uint32_t i = plan.LevelCount; i-- > 0;) {
        const TextureLevel& level = data.Levels[i];
        // Direct3D wants the top level of a block-compressed texture in multiples of 4 texels: 300
        // x 300 will do, 150 x 150 won't. Level 0 always counts as usable, so the walk that moves
        // an unusable tail to a finer level ends there at the latest.
        if (i == 0 || !IsBlockKind(data.Kind) || (level.Width % 4 == 0 && level.Height % 4 == 0))
            plan.Usable |= 1u << i;
        if (std::max(level.Width, level.Height) <= kTailSize) plan.Tail = i;
        // Levels of 64, 16 and 4 bytes give sums of 84, 20 and 4.
        const std::uint64_t below = i + 1 < plan.LevelCount ? plan.ResidentBytes[i + 1] : 0;
        plan.ResidentBytes[i] = below + TextureLevelBytes(data.Kind, level.Width, level.Height);
    }
    while (!plan.CanStartAt(plan.Tail)) --plan.Tail;
    return plan;
}

TextureMipChoice ChooseTextureMips(std::span<const TextureMipPlan> plans, std::uint64_t budget, double now,
                                   double visibleWindow, float reserve, std::vector<std::uint32_t>& levels) {
    return Chooser(plans, budget, now, visibleWindow, reserve, levels).Choose();
}

} // namespace Engine::RendererDetail
