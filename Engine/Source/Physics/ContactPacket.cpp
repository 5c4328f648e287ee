/*
 * Solves eight contacts side by side, one in each lane, by finding the impulses that stop two
 * bodies from closing in and the friction between them. Prepare turns manifolds into arms, masses
 * and couplings and takes over cached impulses. In the sub-steps, WarmStart adds the held impulses
 * to the velocities and Solve corrects both; afterwards Bounce may add a rebound, and Store writes
 * the cache records and the results. Velocities live in the shared SolverRows, impulses in the
 * packet. Prepare must come before WarmStart changes a velocity.
 */
#include "Physics/ContactPacket.h"

#include <algorithm>
#include <cstddef>

namespace Engine {
namespace {

constexpr float kSlop = 0.0005f;     ///< Metres that shapes may sink into each other.
constexpr float kFar = 0.02f;        ///< Metres between surfaces that can't touch but by speed.
constexpr float kMaxPushOut = 3;     ///< Metres a second.
constexpr float kBounceSpeed = 1;    ///< Slower contacts don't bounce.
constexpr int kNormalIterations = 4; ///< For contacts with several points.
// The spring's numbers below follow from this rate and must change with it. With h = 1/240 s and w
// = 2 * pi * 60 = 377, h * w is 1.571 and a = 2 * 10 + 1.571 = 21.571. The bias rate is w / a =
// 17.48, the impulse scale 1 / (1 + 1.571 * 21.571) = 0.0287, and the mass scale is the rest up to
// 1.
constexpr float kSubStepRate = 239.99998f;

// A contact as a spring of 60 Hz that is damped ten times as much as it takes to stop it swinging.
constexpr float kBiasRate = 17.476921f, kMassScale = 0.97133297f, kImpulseScale = 0.028666986f;

// Empty lanes and contacts without a cached record load from these, so that every lane has memory
// to read. The zeroes in kNotCached mean that nothing was carried.
const ContactManifold kNoManifold;
const Contact kNoContact;
const CachedContact kNotCached;

/// One row of every mover or motion that a side of the packet names.
template <typename Record>
void LoadRows(const std::vector<Record>& source, SolverRows::Row Record::*row,
              const std::uint32_t (&numbers)[kLaneCount], Lanes (&values)[8]) {
    const Record* first = source.data();
    LoadRecords(values, [&](int lane) { return (first[numbers[lane]].*row).Values; });
}

} // namespace

// The rows for what stands still lie behind those of the movers, from index `movers` on, and only
// Motions has them. A packet writes velocities back for every lane, so a still side needs a row
// too.
void SolverRows::Resize(std::uint32_t movers, std::uint32_t stillRows) {
    Movers.resize(movers);
    Motions.resize(std::size_t{movers} + stillRows);
}

// ---- Before the sub-steps -----------------------------------------------------------------------------------------

/// Leaves the places of the points in their arms.
void ContactPacket::LoadManifolds() {
    // Points of four numbers, then the normal and the count. The last row begins with the fourth point.
    static_assert(offsetof(ContactManifold, Points) == 0 && sizeof(ContactManifold::Point) == 16);
    // The loads below take eight floats at a time, across members. Points[3] begins at byte 48, so
    // its load brings the fourth point, then the normal from byte 64 and the count from byte 76.
    static_assert(offsetof(ContactManifold, Normal) == 64 && offsetof(ContactManifold, Count) == 76);
    static_assert(offsetof(Contact, Friction) == 0 && sizeof(Contact) >= 32);
    const ContactManifold* manifolds[kLaneCount];
    m_MaxPoints = 1;
    for (int lane = 0; lane < kLaneCount; ++lane) {
        manifolds[lane] = m_Contacts[lane] ? m_Contacts[lane]->Manifold : &kNoManifold;
        m_MaxPoints = std::max(m_MaxPoints, manifolds[lane]->Count);
    }
    if (m_MaxPoints == 3) m_MaxPoints = 4; // The loops over points come for 1, 2 and 4.

    Lanes first[8], second[8], last[8], contact[8];
    LoadRecords(first, [&](int lane) { return &manifolds[lane]->Points[0].Position.x; });
    LoadRecords(second, [&](int lane) { return &manifolds[lane]->Points[2].Position.x; });
    LoadRecords(last, [&](int lane) { return &manifolds[lane]->Points[3].Position.x; });
    LoadRecords(contact, [&](int lane) { return &(m_Contacts[lane] ? m_Contacts[lane] : &kNoContact)->Friction; });
    // Turned round, so that it runs from A to B: impulses along it are added to B and taken from
    // A, and bodies that close in have a negative velocity along it.
    m_Normal = {-last[4], -last[5], -last[6]};
    m_PointCount = _mm256_cvtepi32_ps(_mm256_castps_si256(last[7].Register));
    m_Friction = contact[0];
    m_Restitution = contact[1];
    m_MaxImpulse = contact[2];
    for (int i = 0; i < kPoints; ++i) {
        const Lanes* point = (i < 2 ? &first[0] : &second[0]) + 4 * (i % 2);
        const LaneMask exists = m_PointCount > static_cast<float>(i);
        m_Points[i].Arm = Select(exists, Lanes3{point[0], point[1], point[2]}, {});
        m_Points[i].Separation = Select(exists, point[3], 0);
    }
}

// Row 0 means that a side stands still. Masses and poses are loaded by the given numbers, but
// velocities go through m_RowA and m_RowB, where 0 becomes stillRow. That row is reset here, so it
// must not be a mover's. The movers' velocities must already be in rows.Motions.
void ContactPacket::Prepare(std::span<const Lane, kLaneCount> lanes, SolverRows& rows, std::uint32_t stillRow) {
    rows.Motions[stillRow] = {};
    std::uint32_t moversA[kLaneCount], moversB[kLaneCount];
    float moves[2][kLaneCount];
    for (int i = 0; i < kLaneCount; ++i) {
        m_Contacts[i] = lanes[i].Contact;
        moversA[i] = lanes[i].RowA;
        moversB[i] = lanes[i].RowB;
        m_RowA[i] = moversA[i] ? moversA[i] : stillRow;
        m_RowB[i] = moversB[i] ? moversB[i] : stillRow;
        moves[0][i] = moversA[i] ? 1 : 0;
        moves[1][i] = moversB[i] ? 1 : 0;
    }
    LoadManifolds();

    // Two directions across the normal, as TangentBasis chooses them.
    const Lanes3 across = Select(Absolute(m_Normal.x) >= 0.57735f, Lanes3{m_Normal.y, -m_Normal.x, {}},
                                 Lanes3{{}, m_Normal.z, -m_Normal.y});
    // A unit normal has a component of at least 1 / sqrt(3) = 0.57735, so neither choice comes out
    // short: at least 0.577 in the first case, over 0.816 in the second. The normal (0, 1, 0)
    // gives (0, 0, -1) here and (-1, 0, 0) as the second tangent. The lower limit keeps a zero
    // normal from dividing by zero.
    m_Tangent1 = across * (1 / SquareRoot(Max(Dot(across, across), 1e-12f)));
    const Lanes3 tangent2 = Cross(m_Normal, m_Tangent1);

    Lanes massA[8], massB[8], inertiaA[8], inertiaB[8], poseA[8];
    LoadRows(rows.Movers, &SolverRows::Mover::Mass, moversA, massA);
    LoadRows(rows.Movers, &SolverRows::Mover::Mass, moversB, massB);
    LoadRows(rows.Movers, &SolverRows::Mover::Inertia, moversA, inertiaA);
    LoadRows(rows.Movers, &SolverRows::Mover::Inertia, moversB, inertiaB);
    LoadRows(rows.Movers, &SolverRows::Mover::Pose, moversA, poseA);
    m_InverseMassA = massA[3];
    m_InverseMassB = massB[3];
    m_InverseInertiaA = {massA[4], massA[5], massA[6], massA[7], inertiaA[0], inertiaA[1]};
    m_InverseInertiaB = {massB[4], massB[5], massB[6], massB[7], inertiaB[0], inertiaB[1]};
    const Lanes3 positionA{poseA[0], poseA[1], poseA[2]};
    const Lanes4 unturnA{-poseA[4], -poseA[5], -poseA[6], poseA[7]};
    // What stands still has no centre of its own to measure from: it shares the other's.
    const LaneMask movesA = Lanes::Load(moves[0]) > 0, movesB = Lanes::Load(moves[1]) > 0;
    const Lanes3 massCenterA{massA[0], massA[1], massA[2]}, massCenterB{massB[0], massB[1], massB[2]};
    const Lanes3 centerA = Select(movesA, massCenterA, massCenterB), centerB = Select(movesB, massCenterB, massCenterA);
    // A point keeps only its arm from A's centre. Adding this offset gives the arm from B's, since
    // (p - a) + (a - b) = p - b. It is zero when just one side moves.
    m_CenterOffset = centerA - centerB;

    const Lanes bothMasses = m_InverseMassA + m_InverseMassB;
    // By direction (the normal and the tangents) and point: how an impulse there turns the sides.
    const Lanes3 directions[3] = {m_Normal, m_Tangent1, tangent2};
    Lanes3 turnA[3][kPoints], turnB[3][kPoints], responseA[3][kPoints], responseB[3][kPoints];
    // The speed that point i gains along one direction, through turning alone, from a unit impulse
    // at point j along another. The inverse masses are added only where both directions are the
    // same: the tangents are at right angles, so a push along one doesn't shift the bodies along
    // the other.
    const auto couple = [&](int direction, int i, int otherDirection, int j) {
        return Dot(turnA[direction][i], responseA[otherDirection][j]) +
               Dot(turnB[direction][i], responseB[otherDirection][j]);
    };
    for (int i = 0; i < m_MaxPoints; ++i) {
        Point& point = m_Points[i];
        const LaneMask exists = m_PointCount > static_cast<float>(i);
        const Lanes3 position = point.Arm;
        m_LocalA[i] = Rotate(unturnA, position - positionA);
        point.Arm = Select(exists, position - centerA, {});
        m_Separation[i] = point.Separation;

        const Lanes3 armB = point.Arm + m_CenterOffset;
        Lanes masses[3];
        for (int direction = 0; direction < 3; ++direction) {
            turnA[direction][i] = Cross(point.Arm, directions[direction]);
            turnB[direction][i] = Cross(armB, directions[direction]);
            responseA[direction][i] = m_InverseInertiaA * turnA[direction][i];
            responseB[direction][i] = m_InverseInertiaB * turnB[direction][i];
            const Lanes inverseMass = bothMasses + couple(direction, i, direction, i);
            // A mass of zero switches off the points that a lane doesn't have. They also start
            // from an impulse of 0, so they stay at 0 in every pass without a branch.
            masses[direction] = Select(exists & (inverseMass > 1e-12f), 1 / inverseMass, 0);
        }
        point.NormalMass = masses[0];
        point.TangentMass1 = masses[1];
        point.TangentMass2 = masses[2];
        // An impulse at j does to i what one at i does to j, so each pair is worked out once.
        // SlipCoupling(j, i) is the effect of the earlier point j on the later point i, the only
        // way round that ApplyFriction asks for.
        for (int j = 0; j < i; ++j) Coupling(i, j) = bothMasses + couple(0, i, 0, j);
        for (int j = 0; j < i; ++j)
            SlipCoupling(j, i) = {bothMasses + couple(1, i, 1, j), couple(1, i, 2, j), couple(2, i, 1, j),
                                  bothMasses + couple(2, i, 2, j)};
    }
    // Taken before this packet applies an impulse: Bounce needs the speed at which the bodies met,
    // which the sub-steps take away.
    FindNormalVelocities<kPoints>(LoadVelocities(rows), m_ApproachVelocity);
    LoadCachedImpulses();
}

/// Starts each point from the impulses of the nearest point of the last step.
void ContactPacket::LoadCachedImpulses() {
    constexpr float kSamePlace = 0.0025f; // 5 cm, squared.
    constexpr float kSameNormal = 0.9f;
    Lanes rows[4][8];
    for (int row = 0; row < 4; ++row)
        LoadRecords(rows[row], [&](int lane) {
            // This may be the very record that Store writes later, when the cache works in place,
            // so all that is needed from it is taken now.
            const CachedContact* cached = m_Contacts[lane] ? m_Contacts[lane]->Cached : nullptr;
            return (cached ? cached : &kNotCached)->Rows[row];
        });

    const unsigned carried = (rows[0][3] > 0).Bits();
    for (int lane = 0; lane < kLaneCount; ++lane)
        if (m_Contacts[lane] && !(carried >> lane & 1)) m_Contacts[lane]->Cached = nullptr; // As good as new.

    const Lanes3 normal{rows[0][0], rows[0][1], rows[0][2]}, tangent2 = Cross(m_Normal, m_Tangent1);
    // If the normal turned by more than about 26 degrees, the reach is negative. No squared
    // distance is below that, so nothing is taken over; the zero normal of kNotCached ends the
    // same way. Points at kNowhere are out of reach too, as 1e15 squared is 1e30, still a finite
    // float.
    const Lanes reach = Select(Dot(normal, m_Normal) > kSameNormal, kSamePlace, -1);
    for (int i = 0; i < m_MaxPoints; ++i) {
        Lanes nearest = reach, impulse{};
        Lanes3 friction{};
        for (int j = 0; j < kPoints; ++j) {
            const Lanes3 way = Lanes3{rows[1][j], rows[1][4 + j], rows[2][j]} - m_LocalA[i];
            const Lanes distance = Dot(way, way);
            const LaneMask isNearer = distance < nearest;
            nearest = Select(isNearer, distance, nearest);
            impulse = Select(isNearer, rows[0][4 + j], impulse);
            friction = Select(isNearer, Lanes3{rows[2][4 + j], rows[3][j], rows[3][4 + j]}, friction);
        }
        const LaneMask exists = m_PointCount > static_cast<float>(i);
        m_Points[i].NormalImpulse = Select(exists, Min(impulse, m_MaxImpulse), 0);
        // Friction is cached as a whole vector, so it can be split along this step's tangents even
        // when they differ from the last step's. ApplyFriction later cuts it to its limit.
        m_Points[i].TangentImpulse1 = Select(exists, Dot(friction, m_Tangent1), 0);
        m_Points[i].TangentImpulse2 = Select(exists, Dot(friction, tangent2), 0);
        m_TotalImpulse[i] = 0;
    }
}

// ---- In every sub-step --------------------------------------------------------------------------------------------

ContactPacket::Velocities ContactPacket::LoadVelocities(const SolverRows& rows) const {
    Lanes a[8], b[8];
    LoadRows(rows.Motions, &SolverRows::Motion::Velocity, m_RowA, a);
    LoadRows(rows.Motions, &SolverRows::Motion::Velocity, m_RowB, b);
    return {{a[0], a[1], a[2]}, {a[4], a[5], a[6]}, {b[0], b[1], b[2]}, {b[4], b[5], b[6]}};
}

// The lanes were solved side by side, each from the same loaded velocities. A moving body may
// therefore stand in a packet only once; otherwise one store would overwrite the change of the
// other.
void ContactPacket::StoreVelocities(SolverRows& rows, const Velocities& v) const {
    SolverRows::Motion* first = rows.Motions.data();
    StoreRecords({v.LinearA.x, v.LinearA.y, v.LinearA.z, {}, v.AngularA.x, v.AngularA.y, v.AngularA.z, {}},
                 [&](int lane) { return first[m_RowA[lane]].Velocity.Values; });
    StoreRecords({v.LinearB.x, v.LinearB.y, v.LinearB.z, {}, v.AngularB.x, v.AngularB.y, v.AngularB.z, {}},
                 [&](int lane) { return first[m_RowB[lane]].Velocity.Values; });
}

template <int kCount>
void ContactPacket::FindNormalVelocities(const Velocities& v, Lanes (&normalVelocity)[kPoints]) const {
    // Turning adds w x arm to the velocity at a point, and n . (w x arm) equals arm . (n x w). So
    // one cross product serves all points, and each costs only a dot product.
    const Lanes3 turn = Cross(m_Normal, v.AngularB - v.AngularA);
    const Lanes between = Dot(v.LinearB - v.LinearA + Cross(v.AngularB, m_CenterOffset), m_Normal);
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) normalVelocity[i] = between + Dot(m_Points[i].Arm, turn);
}

template <int kCount>
void ContactPacket::ApplyNormalImpulses(Velocities& v, const Lanes (&impulses)[kPoints]) {
    Lanes sum{};
    Lanes3 arm{};
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        sum += impulses[i];
        // All impulses share one direction, so their torques add up to (sum of arm * impulse) x
        // normal. What is passed in are changes, not totals, as the velocities already hold the
        // rest.
        arm = MultiplyAdd(m_Points[i].Arm, impulses[i], arm);
    }
    v.LinearA = MultiplySubtract(m_Normal, sum * m_InverseMassA, v.LinearA);
    v.LinearB = MultiplyAdd(m_Normal, sum * m_InverseMassB, v.LinearB);
    v.AngularA = v.AngularA - m_InverseInertiaA * Cross(arm, m_Normal);
    v.AngularB = v.AngularB + m_InverseInertiaB * Cross(MultiplyAdd(m_CenterOffset, sum, arm), m_Normal);
}

/// Friction stays within a cone around the normal impulse. Each point slides as the points before it leave it.
template <int kCount>
void ContactPacket::ApplyFriction(Velocities& v) {
    const Lanes3 tangent2 = Cross(m_Normal, m_Tangent1);
    const Lanes3 between = v.LinearB - v.LinearA + Cross(v.AngularB, m_CenterOffset);
    const Lanes3 spin = v.AngularB - v.AngularA;
    const Lanes base1 = Dot(between, m_Tangent1), base2 = Dot(between, tangent2);
    const Lanes3 turn1 = Cross(m_Tangent1, spin), turn2 = Cross(tangent2, spin);
    // The sliding speeds are kept up to date through SlipCoupling while the points are solved, so
    // the velocities themselves change only once, at the end.
    Lanes slide1[kCount], slide2[kCount];
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        slide1[i] = base1 + Dot(m_Points[i].Arm, turn1);
        slide2[i] = base2 + Dot(m_Points[i].Arm, turn2);
    }

    Lanes sum1{}, sum2{};
    Lanes3 arm1{}, arm2{};
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        Point& point = m_Points[i];
        // The limit follows from the normal impulse as it is now, which is why SolvePoints applies
        // friction last. Where it is zero, the wanted friction is zero too, and the change takes
        // back what the point held.
        const Lanes limit = m_Friction * point.NormalImpulse;
        const LaneMask holds = limit > 0;
        Lanes wanted1 = Select(holds, MultiplySubtract(slide1[i], point.TangentMass1, point.TangentImpulse1), 0);
        Lanes wanted2 = Select(holds, MultiplySubtract(slide2[i], point.TangentMass2, point.TangentImpulse2), 0);
        const Lanes squared = MultiplyAdd(wanted1, wanted1, wanted2 * wanted2);
        if (const LaneMask slips = squared > limit * limit; slips.Bits()) {
            // With friction 0.5 and a normal impulse of 10 the limit is 5. A wanted (6, 8) has
            // length 10 and is scaled by 0.5 to (3, 4), so its direction stays. Lanes that don't
            // slip may divide zero by zero here, but Select gives them 1.
            const Lanes scale = Select(slips, limit / SquareRoot(squared), 1);
            wanted1 *= scale;
            wanted2 *= scale;
        }
        const Lanes change1 = wanted1 - point.TangentImpulse1, change2 = wanted2 - point.TangentImpulse2;
        point.TangentImpulse1 = wanted1;
        point.TangentImpulse2 = wanted2;
        sum1 += change1;
        sum2 += change2;
        arm1 = MultiplyAdd(point.Arm, change1, arm1);
        arm2 = MultiplyAdd(point.Arm, change2, arm2);
#pragma GCC unroll 4
        for (int j = i + 1; j < kCount; ++j) {
            const Slip& slip = SlipCoupling(i, j);
            slide1[j] = MultiplyAdd(slip.FirstByFirst, change1, MultiplyAdd(slip.FirstBySecond, change2, slide1[j]));
            slide2[j] = MultiplyAdd(slip.SecondByFirst, change1, MultiplyAdd(slip.SecondBySecond, change2, slide2[j]));
        }
    }

    const Lanes3 impulse = MultiplyAdd(m_Tangent1, sum1, tangent2 * sum2);
    const Lanes3 torque = Cross(arm1, m_Tangent1) + Cross(arm2, tangent2);
    v.LinearA = MultiplySubtract(impulse, m_InverseMassA, v.LinearA);
    v.LinearB = MultiplyAdd(impulse, m_InverseMassB, v.LinearB);
    v.AngularA = v.AngularA - m_InverseInertiaA * torque;
    v.AngularB = v.AngularB + m_InverseInertiaB * (torque + Cross(m_CenterOffset, impulse));
}

template <int kCount>
[[gnu::flatten]] void ContactPacket::WarmStartPoints(SolverRows& rows) {
    // Solving relies on the held impulses being in the velocities: it finds a new total for each
    // point and applies only the difference.
    Velocities v = LoadVelocities(rows);
    const Lanes3 tangent2 = Cross(m_Normal, m_Tangent1);
    Lanes3 sum{}, torque{};
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        const Point& point = m_Points[i];
        const Lanes3 impulse =
            MultiplyAdd(m_Normal, point.NormalImpulse,
                        MultiplyAdd(m_Tangent1, point.TangentImpulse1, tangent2 * point.TangentImpulse2));
        sum = sum + impulse;
        torque = torque + Cross(point.Arm, impulse);
    }
    v.LinearA = MultiplySubtract(sum, m_InverseMassA, v.LinearA);
    v.LinearB = MultiplyAdd(sum, m_InverseMassB, v.LinearB);
    v.AngularA = v.AngularA - m_InverseInertiaA * torque;
    v.AngularB = v.AngularB + m_InverseInertiaB * (torque + Cross(m_CenterOffset, sum));
    StoreVelocities(rows, v);
}

/// How far apart the surfaces are by now.
template <int kCount>
void ContactPacket::FindSeparations(const SolverRows& rows) {
    Lanes a[8], b[8];
    LoadRows(rows.Motions, &SolverRows::Motion::Delta, m_RowA, a);
    LoadRows(rows.Motions, &SolverRows::Motion::Delta, m_RowB, b);
    // Turning the normal back saves turning every arm.
    const Lanes3 normalInA = Rotate({-a[4], -a[5], -a[6], a[7]}, m_Normal);
    const Lanes3 normalInB = Rotate({-b[4], -b[5], -b[6], b[7]}, m_Normal);
    // Turning moves a point of A along the normal by arm . (normalInA - n) and one of B by (arm +
    // offset) . (normalInB - n). Their difference is arm . turned, plus a part with the offset
    // that all points share.
    const Lanes3 turned = normalInB - normalInA;
    const Lanes way = Dot(Lanes3{b[0] - a[0], b[1] - a[1], b[2] - a[2]}, m_Normal);
    const Lanes wayOfOffset = way + Dot(m_CenterOffset, normalInB - m_Normal);
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        // What was still far away doesn't get farther by turning: a spinning ball would spin past the wall.
        const Point& point = m_Points[i];
        const Lanes now = point.Separation + wayOfOffset + Dot(point.Arm, turned);
        // A point that began 0.05 m away, came 0.01 m closer and gained 0.03 m by turning counts
        // as 0.04 m away, not 0.07 m. Turning that brings it closer still counts in full.
        m_Separation[i] = Select(point.Separation > kFar, Min(now, point.Separation + way), now);
    }
}

template <bool kSoft, int kCount>
[[gnu::flatten]] void ContactPacket::SolvePoints(SolverRows& rows) {
    Velocities v = LoadVelocities(rows);
    // Only this pass measures anew. The soft one uses what the last such pass left in
    // m_Separation, or Prepare's values before the first.
    if constexpr (!kSoft) FindSeparations<kCount>(rows);

    // What each point's impulse comes to is a sum over the others', cut off at its limits. Written like this, a point
    // that has no others is right at once, and a soft one keeps its share: the scales add up to 1.
    Lanes velocity[kPoints], wanted[kPoints], byOther[kPoints][kPoints], total[kPoints], impulses[kPoints];
    FindNormalVelocities<kCount>(v, velocity);
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        const Point& point = m_Points[i];
        const Lanes separation = m_Separation[i];
        const Lanes closing = separation * kSubStepRate;
        Lanes mass = point.NormalMass;
        if constexpr (kSoft) {
            const LaneMask isApart = separation > 0;
            // Points that are apart may close their gap within one sub-step: 0.001 m allows 0.24
            // m/s. Sunken ones are pushed out gently: at -0.01 m the bias is (-0.01 + 0.0005) *
            // 17.48 = -0.166 m/s, and at -0.2 m it would be -3.49 but stops at -3.
            const Lanes pushOut = Max(-kMaxPushOut, Min(0, separation + kSlop) * kBiasRate);
            velocity[i] += Select(isApart, closing, pushOut);
            mass *= Select(isApart, 1, kMassScale);
            wanted[i] = Select(isApart, point.NormalImpulse, point.NormalImpulse * kMassScale);
        } else {
            // There is no push-out here: a sunken point is only held to a velocity of zero, which
            // takes back the speed that the soft pass gave it.
            velocity[i] += Max(closing, 0);
            wanted[i] = point.NormalImpulse;
        }
        total[i] = point.NormalImpulse;
        // The velocity already contains the impulses that the other points hold, so their share is
        // added back below. What remains is this point's total if the others carried nothing, and
        // the iterations subtract their new totals from it.
        wanted[i] = MultiplySubtract(mass, velocity[i], wanted[i]);
#pragma GCC unroll 4
        for (int j = 0; j < kCount; ++j) {
            if (j == i) continue;
            byOther[i][j] = mass * Coupling(i, j);
            wanted[i] = MultiplyAdd(byOther[i][j], m_Points[j].NormalImpulse, wanted[i]);
        }
    }
    for (int iteration = 0; iteration < (kCount == 1 ? 1 : kNormalIterations); ++iteration) {
#pragma GCC unroll 4
        for (int i = 0; i < kCount; ++i) {
            // The points share the load, so each is solved again with the latest totals of the
            // others. For i = 1 of 4 they come in the order 2, 3, 0.
            Lanes impulse = wanted[i];
#pragma GCC unroll 4
            for (int j = i + 1; j < i + kCount; ++j) // The one that changed last comes last.
                impulse = MultiplySubtract(byOther[i][j % kCount], total[j % kCount], impulse);
            total[i] = Min(Max(impulse, 0), m_MaxImpulse);
        }
    }
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        impulses[i] = total[i] - m_Points[i].NormalImpulse;
        m_Points[i].NormalImpulse = total[i];
        // Counted in this pass only, so that a sub-step with both passes counts once. The whole
        // total is added, not the change, because WarmStart applies it afresh.
        if constexpr (!kSoft) m_TotalImpulse[i] += total[i];
    }
    ApplyNormalImpulses<kCount>(v, impulses);
    ApplyFriction<kCount>(v);
    StoreVelocities(rows, v);
}

void ContactPacket::WarmStart(SolverRows& rows) {
    switch (m_MaxPoints) {
    case 1:
        return WarmStartPoints<1>(rows);
    case 2:
        return WarmStartPoints<2>(rows);
    default:
        return WarmStartPoints<4>(rows);
    }
}

void ContactPacket::Solve(SolverRows& rows, bool isSoft) {
    switch (m_MaxPoints) {
    case 1:
        return isSoft ? SolvePoints<true, 1>(rows) : SolvePoints<false, 1>(rows);
    case 2:
        return isSoft ? SolvePoints<true, 2>(rows) : SolvePoints<false, 2>(rows);
    default:
        return isSoft ? SolvePoints<true, 4>(rows) : SolvePoints<false, 4>(rows);
    }
}

// ---- After the sub-steps ------------------------------------------------------------------------------------------

void ContactPacket::Bounce(SolverRows& rows) {
    LaneMask bounces[kPoints];
    unsigned any = 0;
    for (int i = 0; i < m_MaxPoints; ++i) {
        // A point bounces only if it met faster than kBounceSpeed and carried something in a
        // sub-step. One that was merely near has a total of 0 and is left alone.
        bounces[i] = (m_Restitution > 0) & (m_ApproachVelocity[i] < -kBounceSpeed) & (m_TotalImpulse[i] > 0);
        any |= bounces[i].Bits();
    }
    if (!any) return;

    Velocities v = LoadVelocities(rows);
    Lanes normalVelocity[kPoints], impulses[kPoints]{};
    FindNormalVelocities<kPoints>(v, normalVelocity);
    for (int iteration = 0; iteration < kNormalIterations; ++iteration) {
        for (int i = 0; i < m_MaxPoints; ++i) {
            const Point& point = m_Points[i];
            // The aim is to part at the restitution times the approach speed: an approach of -4
            // with 0.5 adds -2, so a point at rest lacks 2 m/s. The impulses are changes from the
            // loaded velocities, so each round replaces them and doesn't add to them.
            Lanes velocity = normalVelocity[i] + m_Restitution * m_ApproachVelocity[i];
            for (int j = 0; j < m_MaxPoints; ++j)
                if (j != i) velocity += Coupling(i, j) * impulses[j];
            const Lanes wanted = Max(MultiplySubtract(point.NormalMass, velocity, point.NormalImpulse), 0);
            impulses[i] = Select(bounces[i], wanted - point.NormalImpulse, 0);
        }
    }
    for (int i = 0; i < m_MaxPoints; ++i) {
        m_Points[i].NormalImpulse += impulses[i];
        m_TotalImpulse[i] += impulses[i];
    }
    ApplyNormalImpulses<kPoints>(v, impulses);
    StoreVelocities(rows, v);
}

void ContactPacket::Store(const SolverRows& rows) const {
    const Velocities v = LoadVelocities(rows);
    const Lanes3 tangent2 = Cross(m_Normal, m_Tangent1);
    // Sliding is measured at the first point, from the velocities as they stand now, so Store
    // belongs after Bounce.
    const Lanes3 between = v.LinearB + Cross(v.AngularB, m_Points[0].Arm + m_CenterOffset) - v.LinearA -
                           Cross(v.AngularA, m_Points[0].Arm);
    const Lanes3 slide = between - m_Normal * Dot(between, m_Normal);

    Lanes impulse{}, approach{}, carriedSomething{}, next[4][8];
    for (int i = 0; i < kPoints; ++i) {
        next[0][4 + i] = next[1][4 + i] = next[2][i] = next[2][4 + i] = next[3][i] = next[3][4 + i] = 0;
        // Without this, a point that carried nothing could be the nearest in the next step and
        // hide one that did.
        next[1][i] = CachedContact::kNowhere;
        if (i >= m_MaxPoints) continue;
        const Point& point = m_Points[i];
        // The last impulse alone doesn't tell: a point that carried early and then lifted off ends
        // with 0 but has a total above 0.
        const LaneMask carried = (point.NormalImpulse > 0) | (m_TotalImpulse[i] > 0);
        const Lanes3 friction = MultiplyAdd(m_Tangent1, point.TangentImpulse1, tangent2 * point.TangentImpulse2);
        carriedSomething = Select(carried, 1, carriedSomething);
        next[0][4 + i] = point.NormalImpulse;
        next[1][i] = Select(carried, m_LocalA[i].x, CachedContact::kNowhere);
        next[1][4 + i] = m_LocalA[i].y;
        next[2][i] = m_LocalA[i].z;
        next[2][4 + i] = friction.x;
        next[3][i] = friction.y;
        next[3][4 + i] = friction.z;
        impulse += m_TotalImpulse[i];
        // The fastest point counts. As the maximum starts at 0, bodies that were already parting
        // report no approach speed.
        approach = Max(approach, Select(m_PointCount > static_cast<float>(i), -m_ApproachVelocity[i], 0));
    }
    next[0][0] = m_Normal.x;
    next[0][1] = m_Normal.y;
    next[0][2] = m_Normal.z;
    next[0][3] = carriedSomething;
    for (int row = 0; row < 4; ++row)
        StoreRecords(next[row],
                     [&](int lane) { return m_Contacts[lane] ? m_Contacts[lane]->Next->Rows[row] : nullptr; });

    float results[3][kLaneCount];
    impulse.Store(results[0]);
    approach.Store(results[1]);
    SquareRoot(Dot(slide, slide)).Store(results[2]);
    // The first empty lane ends the loop, so the filled lanes must come first in what Prepare is
    // given.
    for (int lane = 0; lane < kLaneCount && m_Contacts[lane]; ++lane) {
        m_Contacts[lane]->Impulse = results[0][lane];
        m_Contacts[lane]->ApproachSpeed = results[1][lane];
        m_Contacts[lane]->SlideSpeed = results[2][lane];
    }
}

} // namespace Engine
