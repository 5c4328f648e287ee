/*
 * Moves the bodies in m_Bodies through four sub-steps while the contacts in m_Contacts stop and
 * push them, on several threads that take no locks here. Solve sorts the contacts into waves in
 * which no body that can be pushed occurs twice, lays movers and contacts out in that order and
 * cuts the waves into sections. The bodies' state is copied into m_Rows, worked on there stage by
 * stage and written back in the last step. Within a stage a section runs after the one before it,
 * so a body meets its contacts in the same order with any number of threads.
 */
#include "Physics/ContactSolver.h"

#include "Core/Steps.h"
#include "Physics/MatrixMath.h"
#include "Physics/PhysicsStep.h"

#include <algorithm>

namespace Engine {
namespace {

// Four sub-steps of kSubStep make a step of about 1/60 second, so changing one number alone
// changes the time that a step covers.
constexpr int kSubSteps = 4;
constexpr float kSubStep = 0.004166667f; ///< Seconds.
// Sections that run in the same turn are this many apart, which keeps them off each other's
// movers, see CutSections.
constexpr std::uint32_t kTurns = 3;      ///< Sections of each thread.
// At most 1.25 units of way and 0.83 radians of turn per sub-step.
constexpr float kMaxLinearSpeed = 300, kMaxAngularSpeed = 200;

/// Advances a rotation by an angular velocity.
Lanes4 Turn(const Lanes4& q, const Lanes3& angular, float seconds) {
    // Adds half the product of angular velocity and q, with the velocity on the left as it is in
    // world space. The sum is longer than q, hence the scaling: 200 about z turns the identity
    // into z = 0.417, w = 1 of length 1.083, a turn of 0.79 radians instead of 0.83.
    const Lanes half = 0.5f * seconds;
    const Lanes x = q.x + half * (angular.x * q.w + angular.y * q.z - angular.z * q.y);
    const Lanes y = q.y + half * (angular.y * q.w + angular.z * q.x - angular.x * q.z);
    const Lanes z = q.z + half * (angular.z * q.w + angular.x * q.y - angular.y * q.x);
    const Lanes w = q.w - half * (angular.x * q.x + angular.y * q.y + angular.z * q.z);
    const Lanes scale = 1 / SquareRoot(x * x + y * y + z * z + w * w);
    return {x * scale, y * scale, z * scale, w * scale};
}

// 9 by 8 gives 2, 0 by 8 gives 0. b must not be 0.
std::uint32_t DivideUp(std::uint32_t a, std::uint32_t b) {
    return (a + b - 1) / b;
}

Lanes3 LimitLength(const Lanes3& v, float limit) {
    // A zero vector divides by zero here, but its lane then takes the 1.
    const Lanes length = SquareRoot(Dot(v, v));
    return v * Select(length > limit, limit / length, 1);
}

} // namespace

// Empties only the input lists. Solve rebuilds the rest from them.
void ContactSolver::Clear() {
    m_Bodies.clear();
    m_Contacts.clear();
}

void ContactSolver::Solve(const Setup& setup, int threads) {
    using Solver = ContactSolver;
    static const std::vector<Stage> stages = ListStages();
    if (m_Bodies.empty()) return;
    m_Setup = &setup;
    // Each of these four needs what the ones before it found: waves, then rows, then lanes, then
    // sections.
    FindWaves();
    PlaceMovers();
    PlaceContacts();
    CutSections(std::min(threads, kMaxStepShares));

    const auto sections = static_cast<std::uint32_t>(m_SectionEnds.size());
    // The last share may own fewer than kTurns sections, so ranges are clipped and those past the
    // end do nothing.
    const auto run = [&](const Stage& stage, std::uint32_t first, std::uint32_t end) {
        if (first < sections)
            RunStage(stage, first > 0 ? m_SectionEnds[first - 1] : 0, m_SectionEnds[std::min(end, sections) - 1]);
    };
    // Section k runs stage s in turn k + kTurns * s. Six sections and 13 stages take 6 + 3 * 12 =
    // 42 turns; the three further steps load, prepare and store.
    const auto turns = static_cast<int>(sections + kTurns * (stages.size() - 1));
    RunInSteps("Physics islands", turns + 3, static_cast<int>(DivideUp(sections, kTurns)), [&](int step, int share) {
        // Before and after the sub-steps, nobody is in anybody's way.
        const std::uint32_t first = kTurns * share, end = first + kTurns;
        if (step == 0) return run({&Solver::LoadMovers, nullptr}, first, end);
        // A step of its own, as a packet may need movers that another share loads.
        if (step == 1) return run({nullptr, &Solver::PrepareContacts}, first, end);
        if (step == turns + 2) return run({&Solver::StoreBodies, &Solver::StoreContacts}, first, end);

        // Each thread brings its next section one stage forward.
        const std::uint32_t turn = step - 2, section = first + turn % kTurns;
        // In turn 7, share 0 brings section 1 to stage 2, share 1 section 4 to stage 1 and share 2
        // section 7 to stage 0. Before a section starts a stage, the two behind it have finished
        // the previous one, so movers shared with them are up to date.
        if (turn >= section && (turn - section) / kTurns < stages.size())
            run(stages[(turn - section) / kTurns], section, section + 1);
    });
}

std::vector<ContactSolver::Stage> ContactSolver::ListStages() {
    using Solver = ContactSolver;
    std::vector<Stage> stages;
    // Moving shares a stage with the firm pass, which therefore works on the new positions. Bounce
    // runs once, after all sub-steps.
    for (int i = 0; i < kSubSteps; ++i)
        stages.insert(stages.end(), {{&Solver::ApplyForces, &Solver::WarmStart},
                                     {nullptr, &Solver::SolveSoftly},
                                     {&Solver::Move, &Solver::SolveFirmly}});
    stages.push_back({nullptr, &Solver::Bounce});
    return stages;
}

void ContactSolver::RunStage(const Stage& stage, std::uint32_t firstWave, std::uint32_t endWave) {
    // Waves hold running totals, so a range starts where the wave before it ends.
    const WaveEnds first = firstWave > 0 ? m_Waves[firstWave - 1] : WaveEnds{}, end = m_Waves[endWave - 1];
    // Movers go first: no contact of this section may see a mover that has yet to be advanced.
    if (stage.OnMovers)
        for (std::uint32_t i = first.Blocks; i < end.Blocks; ++i) (this->*stage.OnMovers)(i);
    if (stage.OnContacts)
        for (std::uint32_t i = first.Packets; i < end.Packets; ++i) (this->*stage.OnContacts)(i);
}

// ---- Who meets whom, and when -------------------------------------------------------------------------------------

void ContactSolver::FindWaves() {
    m_Movers.clear();
    // Moving bodies get the numbers below m_Bodies.size(), which StoreBodies relies on.
    for (const std::uint32_t body : m_Bodies) {
        m_Setup->Movers[body] = static_cast<std::uint32_t>(m_Movers.size());
        m_Movers.push_back({body});
    }
    m_Placed.clear();
    // One wave exists even without contacts, so that free bodies have a section to run in.
    m_WaveFill.assign(1, 0);
    for (const std::uint32_t index : m_Contacts) {
        const Contact& contact = m_Setup->Contacts[index];
        const std::uint32_t a = FindMover(contact.A), b = FindMover(contact.B);
        // The first wave after all earlier contacts of both sides. Contacts A-B, B-C and A-D get
        // waves 0, 1 and 1.
        const std::uint32_t wave =
            std::max(a == kStill ? 0 : m_Movers[a].EndWave, b == kStill ? 0 : m_Movers[b].EndWave);
        for (const std::uint32_t mover : {a, b}) {
            if (mover == kStill) continue;
            // An EndWave of 0 means that the mover had no contact so far.
            if (m_Movers[mover].EndWave == 0) m_Movers[mover].FirstWave = wave;
            m_Movers[mover].EndWave = wave + 1;
        }
        if (wave == m_WaveFill.size()) m_WaveFill.push_back(0);
        ++m_WaveFill[wave];
        m_Placed.push_back({a, b, wave});
    }
}

std::uint32_t ContactSolver::FindMover(std::uint32_t side) {
    if (side == Contact::kStatic) return kStill;
    if (side == Contact::kCharacter) {
        if (m_Setup->CharacterVelocity == XMFLOAT3{}) return kStill;
    } else {
        const PhysicsWorld::Body& body = m_Setup->Bodies[side];
        if (body.Motion == MotionType::Moving) return m_Setup->Movers[side];
        if (body.LinearVelocity == XMFLOAT3{} && body.AngularVelocity == XMFLOAT3{}) return kStill;
    }
    // What moves but can't be pushed gets a new mover for each contact. As nothing changes its
    // velocity, copies do no harm, and its contacts needn't wait for each other.
    m_Movers.push_back({side});
    return static_cast<std::uint32_t>(m_Movers.size() - 1);
}

/// Gives every mover a row, in the order of their first waves.
void ContactSolver::PlaceMovers() {
    const auto waves = static_cast<std::uint32_t>(m_WaveFill.size());
    const auto movers = static_cast<std::uint32_t>(m_Movers.size()), blocks = DivideUp(movers, kLaneCount);
    // A counting sort. First waves 0, 2, 0 among three waves give the starts 0, 2, 2 and the
    // places 0, 2, 1.
    m_MoverFill.assign(waves + 1, 0);
    for (const Mover& mover : m_Movers) ++m_MoverFill[mover.FirstWave + 1];
    for (std::uint32_t wave = 1; wave <= waves; ++wave) m_MoverFill[wave] += m_MoverFill[wave - 1];
    m_RowOf.resize(movers);
    m_MoverAt.assign(std::size_t{blocks} * kLaneCount, kStill);
    for (std::uint32_t i = 0; i < movers; ++i) {
        const std::uint32_t place = m_MoverFill[m_Movers[i].FirstWave]++;
        // The first kLaneCount rows are kept for what stands still, so block n of movers begins at
        // row (n + 1) * kLaneCount.
        m_RowOf[i] = kLaneCount + place;
        m_MoverAt[place] = i;
    }

    m_Waves.assign(waves, {});
    m_Reach = 0;
    std::uint32_t wave = 0;
    for (std::uint32_t place = 0; place < movers; ++place) {
        const Mover& mover = m_Movers[m_MoverAt[place]];
        // A whole block runs in the first wave of its first mover, the earliest of any in it.
        if (place % kLaneCount == 0)
            for (; wave < mover.FirstWave; ++wave) m_Waves[wave].Blocks = place / kLaneCount;
        // How many waves past its block's wave a mover still has contacts. One without contacts
        // counts as 0.
        m_Reach = std::max(m_Reach, std::max(mover.EndWave, wave + 1) - (wave + 1));
    }
    for (; wave < waves; ++wave) m_Waves[wave].Blocks = blocks;
}

void ContactSolver::PlaceContacts() {
    std::uint32_t packets = 0;
    for (std::size_t wave = 0; wave < m_Waves.size(); ++wave) {
        const std::uint32_t first = packets;
        // Packets never mix waves. With eight lanes, waves of 10 and 3 contacts take 2 and 1
        // packets, and the second fills lanes from 16 on. From here on m_WaveFill is the next free
        // lane of each wave.
        packets += DivideUp(m_WaveFill[wave], kLaneCount);
        m_Waves[wave].Packets = packets;
        m_WaveFill[wave] = first * kLaneCount;
    }
    const auto rowOf = [this](std::uint32_t mover) { return mover == kStill ? 0 : m_RowOf[mover]; };
    m_Lanes.assign(std::size_t{packets} * kLaneCount, {});
    for (std::size_t i = 0; i < m_Contacts.size(); ++i) {
        const auto& [a, b, wave] = m_Placed[i];
        m_Lanes[m_WaveFill[wave]++] = {&m_Setup->Contacts[m_Contacts[i]], rowOf(a), rowOf(b)};
    }

    if (m_Packets.size() < packets) m_Packets.resize(packets);
    // Behind the movers comes one still row per packet, as packets that run at the same time would
    // otherwise write to the same one.
    m_Rows.Resize(static_cast<std::uint32_t>(kLaneCount + m_MoverAt.size()), packets);
}

/// Into equal parts, but so long that a mover's contacts never lie in more of them than one thread has.
void ContactSolver::CutSections(int threads) {
    const auto waves = static_cast<std::uint32_t>(m_Waves.size());
    // A reach of 5 needs sections of 3 waves: then a mover's contacts end at most two sections
    // after its block. A single thread takes all waves as one section.
    const std::uint32_t minWaves = threads > 1 ? DivideUp(m_Reach, kTurns - 1) : waves;
    // Keeps the number of sections within kTurns * threads, thus one share per thread at most.
    const std::uint32_t minPackets = DivideUp(m_Waves.back().Packets, kTurns * threads);
    m_SectionEnds.clear();
    WaveEnds start;
    for (std::uint32_t wave = 0, first = 0; wave < waves; ++wave) {
        const bool isLong = wave + 1 - first >= minWaves && m_Waves[wave].Packets - start.Packets >= minPackets;
        // The last wave closes its section however short it is.
        if (!isLong && wave + 1 < waves) continue;
        m_SectionEnds.push_back(first = wave + 1);
        start = m_Waves[wave];
    }
}

// ---- Movers -------------------------------------------------------------------------------------------------------

void ContactSolver::LoadMovers(std::uint32_t block) {
    for (std::uint32_t i = block * kLaneCount; i < (block + 1) * kLaneCount; ++i) {
        // The defaults make padding harmless: no velocity, no push, damping 1 and no turn.
        SolverRows::Motion& motion = m_Rows.Motions[kLaneCount + i] = {};
        SolverRows::Mover& mover = m_Rows.Movers[kLaneCount + i] = {};
        if (m_MoverAt[i] == kStill) continue;
        const std::uint32_t side = m_Movers[m_MoverAt[i]].Side;
        if (side == Contact::kCharacter) {
            const XMFLOAT3 &p = m_Setup->CharacterCenter, &v = m_Setup->CharacterVelocity;
            motion.Velocity = {{v.x, v.y, v.z}};
            mover.Pose = {{p.x, p.y, p.z, 0, 0, 0, 0, 1}};
            mover.Mass = {{p.x, p.y, p.z}};
            continue;
        }

        const PhysicsWorld::Body& body = m_Setup->Bodies[side];
        const XMFLOAT3 &p = body.Position, &v = body.LinearVelocity, &w = body.AngularVelocity;
        const XMFLOAT4& q = body.Rotation;
        const XMFLOAT3 center = CenterOfMass(body);
        motion.Velocity = {{v.x, v.y, v.z, 0, w.x, w.y, w.z, 0}};
        mover.Pose = {{p.x, p.y, p.z, 0, q.x, q.y, q.z, q.w}};
        mover.Mass = {{center.x, center.y, center.z}};
        // Inverse mass, inertia and push stay 0 and damping 1, so contacts and gravity leave its
        // velocity alone.
        if (body.Motion != MotionType::Moving) continue; // It goes its own way, whatever it meets.

        const XMFLOAT3 push = m_Setup->Gravity * (body.GravityScale * kSubStep);
        // In world space for the rotation at the start; the sub-steps don't renew it.
        const XMFLOAT3X3 inertia = RotateInertia(RotationMatrix(q), body.InverseInertia);
        const float linear = 1 + body.LinearDamping * kSubStep, angular = 1 + body.AngularDamping * kSubStep;
        mover.Push = {{push.x, push.y, push.z}};
        mover.Damping = {{linear, linear, linear, linear, angular, angular, angular, angular}};
        mover.Mass = {{center.x, center.y, center.z, 1 / body.Mass, inertia.m[0][0], inertia.m[0][1], inertia.m[0][2],
                       inertia.m[1][1]}};
        mover.Inertia = {{inertia.m[1][2], inertia.m[2][2]}};
    }
}

void ContactSolver::ApplyForces(std::uint32_t block) {
    for (std::uint32_t row = (block + 1) * kLaneCount; row < (block + 2) * kLaneCount; ++row) {
        float* velocity = m_Rows.Motions[row].Velocity.Values;
        const SolverRows::Mover& mover = m_Rows.Movers[row];
        // Dividing by 1 + damping * time slows a body but never reverses it, however strong the
        // damping.
        const Lanes pushed = Lanes::Load(velocity) + Lanes::Load(mover.Push.Values);
        (pushed / Lanes::Load(mover.Damping.Values)).Store(velocity);
    }
}

void ContactSolver::Move(std::uint32_t block) {
    SolverRows::Motion* motions = &m_Rows.Motions[(block + 1) * kLaneCount];
    Lanes v[8], d[8];
    // Turns eight records into one register per component, as lengths and rotations mix
    // components.
    LoadRecords(v, [&](int lane) { return motions[lane].Velocity.Values; });
    LoadRecords(d, [&](int lane) { return motions[lane].Delta.Values; });
    const Lanes3 linear = LimitLength({v[0], v[1], v[2]}, kMaxLinearSpeed);
    const Lanes3 angular = LimitLength({v[4], v[5], v[6]}, kMaxAngularSpeed);
    const Lanes4 turn = Turn({d[4], d[5], d[6], d[7]}, angular, kSubStep);
    const Lanes3 way = Lanes3{d[0], d[1], d[2]} + linear * kSubStep;
    // The limited velocity is stored too, so the excess doesn't come back in the next sub-step.
    StoreRecords({linear.x, linear.y, linear.z, {}, angular.x, angular.y, angular.z, {}},
                 [&](int lane) { return motions[lane].Velocity.Values; });
    StoreRecords({way.x, way.y, way.z, {}, turn.x, turn.y, turn.z, turn.w},
                 [&](int lane) { return motions[lane].Delta.Values; });
}

void ContactSolver::StoreBodies(std::uint32_t block) {
    for (std::uint32_t i = block * kLaneCount; i < (block + 1) * kLaneCount; ++i) {
        // Passes over the copies made by FindMover, whose bodies the solver doesn't own.
        if (m_MoverAt[i] >= m_Bodies.size()) continue;
        PhysicsWorld::Body& body = m_Setup->Bodies[m_Movers[m_MoverAt[i]].Side];
        const float* v = m_Rows.Motions[kLaneCount + i].Velocity.Values;
        const float* d = m_Rows.Motions[kLaneCount + i].Delta.Values;
        // Needs the old position and rotation, so it comes before both are overwritten.
        const XMFLOAT3 center = CenterOfMass(body) + XMFLOAT3{d[0], d[1], d[2]};
        body.LinearVelocity = {v[0], v[1], v[2]};
        body.AngularVelocity = {v[4], v[5], v[6]};
        body.Rotation = NormalizeQuaternion(MultiplyQuaternions({d[4], d[5], d[6], d[7]}, body.Rotation));
        // Bodies turn about their centre of mass, so the position follows from the new centre and
        // the new rotation.
        body.Position = center - RotateByQuaternion(body.Rotation, body.LocalCenterOfMass);
    }
}

// ---- Contacts -----------------------------------------------------------------------------------------------------

void ContactSolver::PrepareContacts(std::uint32_t packet) {
    const std::span<const ContactPacket::Lane, kLaneCount> lanes(&m_Lanes[packet * kLaneCount], kLaneCount);
    // The still row lies behind all movers, at the packet's own index.
    m_Packets[packet].Prepare(lanes, m_Rows, static_cast<std::uint32_t>(m_Rows.Movers.size()) + packet);
}

} // namespace Engine
