#include "Core/Profile.h"
#include "Physics/Lanes.h"
#include "Physics/PhysicsStep.h"

#include <bit>

namespace Engine {
namespace {

/// Floats as integers in the same order.
std::uint32_t ToSortable(float value) {
    const auto bits = std::bit_cast<std::uint32_t>(value + 0.0f);
    return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

} // namespace

void PhysicsWorld::Work::Sweep::Resize(std::size_t count) {
    Order.resize(count);
    for (auto* column : {&MinX, &MaxX, &MinY, &MaxY, &MinZ, &MaxZ}) column->resize(count + kLaneCount);
    // The sweep reads past the last body. Not-a-number is in reach of nothing, not even of an endless box.
    std::fill(MinX.begin() + static_cast<std::ptrdiff_t>(count), MinX.end(), NAN);
}

/// Sorts the boxes along x and compares each with those that begin before it ends.
void PhysicsStep::FindPairs() {
    const TraceScope trace("Physics broadphase");
    const auto& bodies = m_World.m_Bodies;
    PhysicsWorld::Work::Sweep& sweep = m_Work.SweepBoxes;
    const std::size_t count = bodies.size();
    sweep.Resize(count);
    for (std::uint32_t i = 0; i < count; ++i)
        sweep.Order[i] = static_cast<std::uint64_t>(ToSortable(bodies[i].WorldBounds.Min.x)) << 32 | i;
    std::sort(sweep.Order.begin(), sweep.Order.end());
    for (std::size_t i = 0; i < count; ++i) {
        const Bounds& box = bodies[static_cast<std::uint32_t>(sweep.Order[i])].WorldBounds;
        sweep.MinX[i] = box.Min.x;
        sweep.MaxX[i] = box.Max.x;
        sweep.MinY[i] = box.Min.y;
        sweep.MaxY[i] = box.Max.y;
        sweep.MinZ[i] = box.Min.z;
        sweep.MaxZ[i] = box.Max.z;
    }

    m_Work.Pairs.clear();
    for (std::size_t i = 0; i < count; ++i) {
        const auto a = static_cast<std::uint32_t>(sweep.Order[i]);
        const Lanes maxX = sweep.MaxX[i], minY = sweep.MinY[i], maxY = sweep.MaxY[i];
        const Lanes minZ = sweep.MinZ[i], maxZ = sweep.MaxZ[i];
        for (std::size_t j = i + 1; sweep.MinX[j] <= sweep.MaxX[i]; j += kLaneCount) {
            const auto load = [j](const std::vector<float>& column) { return Lanes::Load(&column[j]); };
            const LaneMask touch = (load(sweep.MinX) <= maxX) & (load(sweep.MinY) <= maxY) &
                                   (load(sweep.MaxY) >= minY) & (load(sweep.MinZ) <= maxZ) & (load(sweep.MaxZ) >= minZ);
            for (unsigned hits = touch.Bits(); hits; hits &= hits - 1) {
                const auto b = static_cast<std::uint32_t>(sweep.Order[j + __builtin_ctz(hits)]);
                const Body &first = bodies[a], &second = bodies[b];
                if (first.Motion != MotionType::Moving && second.Motion != MotionType::Moving) continue;
                if (!(second.Mask >> (first.Layer & 31) & 1) || !(first.Mask >> (second.Layer & 31) & 1)) continue;
                m_Work.Pairs.push_back({std::min(a, b), std::max(a, b)});
            }
        }
    }
    SortPairs();
}

/// By first, then by second body. Few pairs share their first body, so a count by it does most of the work.
void PhysicsStep::SortPairs() {
    std::vector<std::uint32_t>& next = m_Work.PairCounts;
    next.assign(m_World.m_Bodies.size() + 1, 0);
    for (const BodyPair& pair : m_Work.Pairs) ++next[pair.A + 1];
    for (std::size_t i = 1; i < next.size(); ++i) next[i] += next[i - 1];
    m_Work.SortedPairs.assign(m_Work.Pairs.size(), {PhysicsWorld::kNoBody, PhysicsWorld::kNoBody});
    for (const BodyPair& pair : m_Work.Pairs) {
        // Behind the pairs that are already there, as far forward as its second body allows.
        std::uint32_t at = next[pair.A]++;
        for (; at > 0; --at) {
            const BodyPair& before = m_Work.SortedPairs[at - 1];
            if (before.A != pair.A || before.B < pair.B) break;
            m_Work.SortedPairs[at] = before;
        }
        m_Work.SortedPairs[at] = pair;
    }
    m_Work.Pairs.swap(m_Work.SortedPairs);
}

} // namespace Engine
