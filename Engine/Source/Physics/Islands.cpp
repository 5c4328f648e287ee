/*
 * Splits the moving bodies into islands that touch, puts resting islands to sleep and solves the
 * others on several threads. BuildIslands has to run before SolveIslands: it leaves in m_Work the
 * island number of each body, the size of each island, and the awake islands from largest to
 * smallest, an order that the sharing of threads relies on. FallAsleep gathers the bodies of a
 * resting island in a list kept by the world, whose slots are reused through m_FreeIslands.
 */
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Physics/PhysicsStep.h"

namespace Engine {
namespace {

constexpr std::uint32_t kNone = PhysicsWorld::kNoBody;

/// The smallest body of the island, with the way there made shorter.
std::uint32_t FindRoot(std::vector<std::uint32_t>& parents, std::uint32_t body) {
    while (parents[body] != body) body = parents[body] = parents[parents[body]];
    return body;
}

} // namespace

/// Groups the moving bodies that touch, lets groups sleep that rest, and lists the others.
void PhysicsStep::BuildIslands() {
    const TraceScope trace("Physics islands");
    auto& bodies = m_World.m_Bodies;
    const auto bodyCount = static_cast<std::uint32_t>(bodies.size());

    // Join what touches. Each island's root is its first body.
    std::vector<std::uint32_t>& islandOf = m_Work.IslandOf;
    islandOf.resize(bodyCount);
    for (std::uint32_t i = 0; i < bodyCount; ++i) islandOf[i] = i;
    for (const Contact& contact : m_Work.Contacts) {
        // A side that isn't moving joins nothing; otherwise all that stands on one floor would be
        // a single island.
        if (!IsMoving(contact.A) || !IsMoving(contact.B)) continue;
        const std::uint32_t a = FindRoot(islandOf, contact.A), b = FindRoot(islandOf, contact.B);
        // The larger root goes below the smaller, so a parent never has a higher index than its
        // child. The numbering below depends on it.
        islandOf[std::max(a, b)] = std::min(a, b);
    }

    // Number the islands in the order of their roots; a root comes before the others of its island.
    std::vector<Island>& islands = m_Work.Islands;
    islands.clear();
    for (std::uint32_t i = 0; i < bodyCount; ++i) {
        const std::uint32_t parent = islandOf[i];
        if (!IsMoving(i)) {
            islandOf[i] = kNone;
        } else if (parent == i) {
            islandOf[i] = static_cast<std::uint32_t>(islands.size());
            islands.emplace_back();
        } else {
            // The parent comes earlier, so its entry already holds an island number instead of a
            // parent. Parents 0, 0, 2, 1 become islands 0, 0, 1, 0.
            islandOf[i] = islandOf[parent];
        }
    }

    // An island rests as long as its most restless body.
    for (std::uint32_t i = 0; i < bodyCount; ++i) {
        // Sleepers have no say: an island made only of them isn't marked awake and is left as it
        // is.
        if (islandOf[i] == kNone || !bodies[i].Awake) continue;
        Island& island = islands[islandOf[i]];
        island.Awake = true;
        island.RestTime = std::min(island.RestTime, bodies[i].CanSleep ? bodies[i].RestTime : 0);
    }
    // A rest time of 0 keeps the island from sleeping while something pushes it, however still its
    // bodies are.
    for (const Contact& contact : m_Work.Contacts)
        if (islandOf[contact.A] != kNone && IsPusher(contact.B)) islands[islandOf[contact.A]].RestTime = 0;

    for (std::uint32_t i = 0; i < bodyCount; ++i) {
        if (islandOf[i] == kNone || !islands[islandOf[i]].Awake) continue;
        Island& island = islands[islandOf[i]];
        if (island.RestTime < kSleepSeconds) {
            // A sleeper that has come into contact with a restless island wakes up.
            if (!bodies[i].Awake) m_World.WakeIsland(i);
            ++island.Size;
        } else {
            FallAsleep(i, island);
        }
    }
    // Size counts bodies and contacts, as a measure of the solver's work. Each contact needs a
    // side with an island, or kNone would be used as an index.
    for (const Contact& contact : m_Work.Contacts) ++islands[IslandOfContact(contact)].Size;

    m_Work.AwakeIslands.clear();
    for (std::uint32_t i = 0; i < islands.size(); ++i) {
        // From here on, Awake means that the island is to be solved in this step.
        islands[i].Awake = islands[i].Awake && islands[i].RestTime < kSleepSeconds;
        if (islands[i].Awake) m_Work.AwakeIslands.push_back(i);
    }
    // Stable, so islands of equal size keep the order of their numbers.
    std::stable_sort(m_Work.AwakeIslands.begin(), m_Work.AwakeIslands.end(),
                     [&](std::uint32_t a, std::uint32_t b) { return islands[a].Size > islands[b].Size; });
}

/// Whether the side moves on its own and keeps what it touches awake.
bool PhysicsStep::IsPusher(std::uint32_t side) const {
    // Tested before the range check, as the character isn't an index into the bodies.
    if (side == Contact::kCharacter) return true;
    if (side >= m_World.m_Bodies.size()) return false;
    const Body& body = m_World.m_Bodies[side];
    return body.Motion == MotionType::Kinematic &&
           (body.LinearVelocity != XMFLOAT3{} || body.AngularVelocity != XMFLOAT3{});
}

std::uint32_t PhysicsStep::IslandOfContact(const Contact& contact) const {
    return m_Work.IslandOf[m_Work.IslandOf[contact.A] != kNone ? contact.A : contact.B];
}

// Called for each body of a resting island. The first call picks the slot, and the later ones add
// to the same list.
void PhysicsStep::FallAsleep(std::uint32_t index, Island& island) {
    auto& islands = m_World.m_Islands;
    if (island.Slot == kNone) {
        if (m_World.m_FreeIslands.empty()) {
            island.Slot = static_cast<std::uint32_t>(islands.size());
            islands.emplace_back();
        } else {
            island.Slot = m_World.m_FreeIslands.back();
            m_World.m_FreeIslands.pop_back();
        }
    }

    Body& body = m_World.m_Bodies[index];
    if (body.Awake) {
        body.Awake = false;
        body.LinearVelocity = body.AngularVelocity = {};
        body.Island = island.Slot;
        islands[island.Slot].push_back(index);
    } else if (const std::uint32_t old = body.Island; old != island.Slot && old < islands.size()) {
        // A body already asleep elsewhere brings its whole old list along: if slot 3 is merged
        // into slot 5, its other members then find themselves in 5 and are skipped. The slots must
        // differ, or the list would grow while it is being walked.
        for (const std::uint32_t member : islands[old]) {
            m_World.m_Bodies[member].Island = island.Slot;
            islands[island.Slot].push_back(member);
        }
        islands[old].clear();
        m_World.m_FreeIslands.push_back(old);
    }
}

/// Gives a solver of its own, with all threads, to each island that is too large for one thread. The others are shared
/// out. Who solves an island changes nothing but the time.
void PhysicsStep::SolveIslands() {
    const TraceScope trace("Physics solve");
    constexpr std::uint32_t kWorthSharing = 500; // Bodies and contacts.
    std::vector<Island>& islands = m_Work.Islands;
    const auto threads = static_cast<std::uint32_t>(std::max(1, JobSystem::ThreadCount()));
    std::uint32_t total = 0;
    for (const std::uint32_t i : m_Work.AwakeIslands) total += islands[i].Size;
    std::uint32_t large = 0;
    for (; threads > 1 && large < m_Work.AwakeIslands.size(); ++large) {
        const std::uint32_t size = islands[m_Work.AwakeIslands[large]].Size;
        // Large means at least twice an even share of what is left. With 8 threads and a total of
        // 4000 that takes a size of 1000; once it is removed, 750 is enough for the next. Since
        // sizes only fall, the first failure ends the search.
        if (size < kWorthSharing || size * threads < 2 * total) break;
        islands[m_Work.AwakeIslands[large]].Solver = large;
        total -= size;
    }
    const auto others = static_cast<std::uint32_t>(std::min<std::size_t>(threads, m_Work.AwakeIslands.size() - large));
    std::vector<std::uint32_t>& load = m_Work.SolverLoad;
    load.assign(others, 0);
    for (std::size_t i = large; i < m_Work.AwakeIslands.size(); ++i) {
        Island& island = islands[m_Work.AwakeIslands[i]];
        // Each goes to the solver with the least load so far. Sizes 9, 5, 4, 3 on two solvers give
        // loads of 12 and 9.
        const auto solver = static_cast<std::uint32_t>(std::min_element(load.begin(), load.end()) - load.begin());
        load[solver] += island.Size;
        island.Solver = large + solver;
    }

    std::vector<ContactSolver>& solvers = m_Work.Solvers;
    // The list never shrinks, so solvers without work in this step are cleared too.
    solvers.resize(std::max<std::size_t>(solvers.size(), large + others));
    for (ContactSolver& solver : solvers) solver.Clear();
    for (std::uint32_t i = 0; i < m_Work.IslandOf.size(); ++i)
        if (m_Work.IslandOf[i] != kNone && islands[m_Work.IslandOf[i]].Awake)
            solvers[islands[m_Work.IslandOf[i]].Solver].AddBody(i);
    for (std::uint32_t i = 0; i < m_Work.Contacts.size(); ++i) {
        const Contact& contact = m_Work.Contacts[i];
        const Island& island = islands[IslandOfContact(contact)];
        if (island.Awake)
            solvers[island.Solver].AddContact(i);
        else if (contact.Next != contact.Cached)
            *contact.Next = {}; // What the last step left is kept.
    }

    m_Work.Movers.resize(m_World.m_Bodies.size());
    const ContactSolver::Setup setup{m_World.m_Bodies, m_Work.Contacts,        m_Work.Movers,
                                     m_World.Gravity,  m_Work.CharacterCenter, m_World.Character.Velocity};
    // Large islands run one after another with all threads, then the rest side by side with one
    // thread each. No moving body belongs to two islands, so solvers running together have none in
    // common.
    for (std::uint32_t i = 0; i < large; ++i) solvers[i].Solve(setup, static_cast<int>(threads));
    ParallelFor("Physics islands", static_cast<int>(others), 1,
                [&](int i, int) { solvers[large + static_cast<std::uint32_t>(i)].Solve(setup, 1); });
}

} // namespace Engine
