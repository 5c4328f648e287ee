#include "Physics/ContactPacket.h"

#include <algorithm>

namespace Engine {
namespace {

constexpr float kSlop = 0.0005f;     ///< Metres that shapes may sink into each other.
constexpr float kMaxPushOut = 3;     ///< Metres a second.
constexpr float kBounceSpeed = 1;    ///< Slower contacts don't bounce.
constexpr int kNormalIterations = 4; ///< For contacts with several points.
constexpr float kSubStepRate = 239.99998f;

// A contact as a spring of 60 Hz that is damped ten times as much as it takes to stop it swinging.
constexpr float kBiasRate = 17.476921f, kMassScale = 0.97133297f, kImpulseScale = 0.028666986f;

const ContactManifold kNoManifold;

using Rows = std::vector<SolverRows::Row>;

void Gather(const Rows& source, const std::uint32_t (&rows)[kLaneCount], Lanes (&values)[8]) {
    const SolverRows::Row* first = source.data();
    for (int i = 0; i < kLaneCount; ++i) values[i] = first[rows[i]].Values;
    Transpose(values);
}

bool IsAnySet(LaneMask mask) {
    return _mm256_movemask_ps(reinterpret_cast<__m256>(mask)) != 0;
}

} // namespace

void SolverRows::Resize(std::uint32_t count) {
    for (auto* rows : {&Velocity, &Pose, &Mass, &Inertia, &Push}) rows->resize(count);
    Delta.resize(count, {Lanes{0, 0, 0, 0, 0, 0, 0, 1}});
    Damping.resize(count, {Splat(1)});
}

// ---- Before the sub-steps -----------------------------------------------------------------------------------------

void ContactPacket::Clear(std::uint32_t scratchRow) {
    std::fill_n(m_ReadA, kLaneCount, 0);
    std::fill_n(m_ReadB, kLaneCount, 0);
    std::fill_n(m_WriteA, kLaneCount, scratchRow);
    std::fill_n(m_WriteB, kLaneCount, scratchRow);
    std::fill_n(m_Contacts, kLaneCount, nullptr);
}

void ContactPacket::SetLane(int lane, Contact& contact, std::uint32_t rowA, std::uint32_t rowB, bool pushesA,
                            bool pushesB) {
    m_Contacts[lane] = &contact;
    m_ReadA[lane] = rowA;
    m_ReadB[lane] = rowB;
    if (pushesA) m_WriteA[lane] = rowA;
    if (pushesB) m_WriteB[lane] = rowB;
}

/// Leaves the places of the points in their arms.
void ContactPacket::LoadManifolds() {
    static_assert(sizeof(ContactManifold::Point) == 16);
    Lanes normals[8], points[2][8];
    m_MaxPoints = 0;
    for (int lane = 0; lane < kLaneCount; ++lane) {
        const Contact* contact = m_Contacts[lane];
        const ContactManifold& manifold = contact ? *contact->Manifold : kNoManifold;
        normals[lane] = Lanes{manifold.Normal.x,
                              manifold.Normal.y,
                              manifold.Normal.z,
                              contact ? contact->Friction : 0,
                              contact ? contact->Restitution : 0,
                              contact ? contact->MaxImpulse : 0,
                              static_cast<float>(manifold.Count)};
        points[0][lane] = _mm256_loadu_ps(&manifold.Points[0].Position.x);
        points[1][lane] = _mm256_loadu_ps(&manifold.Points[2].Position.x);
        m_MaxPoints = std::max(m_MaxPoints, manifold.Count);
    }
    Transpose(normals);
    m_Normal = {-normals[0], -normals[1], -normals[2]};
    m_Friction = normals[3];
    m_Restitution = normals[4];
    m_MaxImpulse = normals[5];
    m_PointCount = normals[6];
    m_HasSeveralPoints = m_PointCount > Splat(1);
    if (m_MaxPoints == 3) m_MaxPoints = 4; // The loops over points come for 1, 2 and 4.
    Transpose(points[0]);
    Transpose(points[1]);
    for (int i = 0; i < kPoints; ++i) {
        const Lanes* values = &points[i / 2][4 * (i % 2)];
        const LaneMask exists = m_PointCount > Splat(static_cast<float>(i));
        m_Points[i].ArmA = Select(exists, Lanes3{values[0], values[1], values[2]}, Lanes3{});
        m_Points[i].Separation = Select(exists, values[3], Lanes{});
        m_Points[i].ArmB = {};
    }
}

void ContactPacket::Prepare(const SolverRows& rows) {
    LoadManifolds();

    // Two directions across the normal, as TangentBasis chooses them.
    const LaneMask isSideways = Max(m_Normal.x, -m_Normal.x) >= Splat(0.57735f);
    const Lanes3 across = Select(isSideways, Lanes3{m_Normal.y, -m_Normal.x, {}}, Lanes3{{}, m_Normal.z, -m_Normal.y});
    m_Tangent1 = across * (1.0f / SquareRoot(Dot(across, across)));
    m_Tangent2 = Cross(m_Normal, m_Tangent1);

    Lanes massA[8], massB[8], inertiaA[8], inertiaB[8], poseA[8];
    Gather(rows.Mass, m_ReadA, massA);
    Gather(rows.Mass, m_ReadB, massB);
    Gather(rows.Inertia, m_ReadA, inertiaA);
    Gather(rows.Inertia, m_ReadB, inertiaB);
    Gather(rows.Pose, m_ReadA, poseA);
    m_InverseMassA = massA[3];
    m_InverseMassB = massB[3];
    m_InverseInertiaA = {massA[4], massA[5], massA[6], massA[7], inertiaA[0], inertiaA[1]};
    m_InverseInertiaB = {massB[4], massB[5], massB[6], massB[7], inertiaB[0], inertiaB[1]};
    const Lanes3 positionA{poseA[0], poseA[1], poseA[2]};
    const Lanes4 unturnA{-poseA[4], -poseA[5], -poseA[6], poseA[7]};
    const Lanes3 centerA{massA[0], massA[1], massA[2]}, centerB{massB[0], massB[1], massB[2]};
    const LaneMask movesA = reinterpret_cast<const LaneMask&>(m_ReadA) != 0;
    const LaneMask movesB = reinterpret_cast<const LaneMask&>(m_ReadB) != 0;

    const Lanes bothMasses = m_InverseMassA + m_InverseMassB;
    Lanes3 turnA[kPoints], turnB[kPoints], responseA[kPoints], responseB[kPoints];
    for (int i = 0; i < m_MaxPoints; ++i) {
        Point& point = m_Points[i];
        const LaneMask exists = m_PointCount > Splat(static_cast<float>(i));
        const Lanes3 position = point.ArmA;
        m_LocalA[i] = Rotate(unturnA, position - positionA);
        // What stands still has no centre to measure from: an arm of 0 keeps contacts far from the origin exact.
        point.ArmA = Select(movesA & exists, position - centerA, Lanes3{});
        point.ArmB = Select(movesB & exists, position - centerB, Lanes3{});
        point.Separation = point.Separation - Dot(point.ArmB - point.ArmA, m_Normal);

        turnA[i] = Cross(point.ArmA, m_Normal);
        turnB[i] = Cross(point.ArmB, m_Normal);
        responseA[i] = m_InverseInertiaA * turnA[i];
        responseB[i] = m_InverseInertiaB * turnB[i];
        const auto inverseOf = [&](Lanes sum) { return Select(exists & (sum > Splat(1e-12f)), 1.0f / sum, Lanes{}); };
        const auto massAlong = [&](const Lanes3& direction) {
            const Lanes3 a = Cross(point.ArmA, direction), b = Cross(point.ArmB, direction);
            return inverseOf(bothMasses + Dot(a, m_InverseInertiaA * a) + Dot(b, m_InverseInertiaB * b));
        };
        point.NormalMass = inverseOf(bothMasses + Dot(turnA[i], responseA[i]) + Dot(turnB[i], responseB[i]));
        point.TangentMass1 = massAlong(m_Tangent1);
        point.TangentMass2 = massAlong(m_Tangent2);
    }
    for (int i = 0; i < m_MaxPoints; ++i)
        for (int j = i; j < m_MaxPoints; ++j)
            m_Coupling[i][j] = m_Coupling[j][i] =
                bothMasses + Dot(turnA[i], responseA[j]) + Dot(turnB[i], responseB[j]);
    FindNormalVelocities<kPoints>(Load(rows), m_ApproachVelocity);
    LoadCachedImpulses();
}

/// Starts each point from the impulses of the nearest point of the last step.
void ContactPacket::LoadCachedImpulses() {
    constexpr float kSamePlace = 0.0025f; // 5 cm, squared.
    constexpr float kSameNormal = 0.9f;
    static const CachedContact s_Nothing;
    Lanes rows[4][8];
    for (int lane = 0; lane < kLaneCount; ++lane) {
        const CachedContact* cached = m_Contacts[lane] ? m_Contacts[lane]->Cached : nullptr;
        if (!cached) cached = &s_Nothing;
        for (int row = 0; row < 4; ++row) rows[row][lane] = cached->Rows[row];
    }
    for (auto& row : rows) Transpose(row);

    const Lanes3 normal{rows[0][0], rows[0][1], rows[0][2]};
    const Lanes reach = Select(Dot(normal, m_Normal) > Splat(kSameNormal), Splat(kSamePlace), Splat(-1));
    for (int i = 0; i < m_MaxPoints; ++i) {
        Lanes nearest = reach, impulse{};
        Lanes3 friction;
        for (int j = 0; j < kPoints; ++j) {
            const Lanes3 way = Lanes3{rows[1][j], rows[1][4 + j], rows[2][j]} - m_LocalA[i];
            const Lanes distance = Dot(way, way);
            const LaneMask isNearer = distance < nearest;
            nearest = Select(isNearer, distance, nearest);
            impulse = Select(isNearer, rows[0][4 + j], impulse);
            friction = Select(isNearer, Lanes3{rows[2][4 + j], rows[3][j], rows[3][4 + j]}, friction);
        }
        const LaneMask exists = m_PointCount > Splat(static_cast<float>(i));
        m_Points[i].NormalImpulse = Select(exists, Min(impulse, m_MaxImpulse), Lanes{});
        m_Points[i].TangentImpulse1 = Select(exists, Dot(friction, m_Tangent1), Lanes{});
        m_Points[i].TangentImpulse2 = Select(exists, Dot(friction, m_Tangent2), Lanes{});
        m_Points[i].TotalImpulse = Lanes{};
    }
}

// ---- In every sub-step --------------------------------------------------------------------------------------------

ContactPacket::Velocities ContactPacket::Load(const SolverRows& rows) const {
    Lanes a[8], b[8];
    Gather(rows.Velocity, m_ReadA, a);
    Gather(rows.Velocity, m_ReadB, b);
    return {{a[0], a[1], a[2]}, {a[4], a[5], a[6]}, {b[0], b[1], b[2]}, {b[4], b[5], b[6]}};
}

void ContactPacket::Save(SolverRows& rows, const Velocities& v) const {
    Lanes a[8] = {v.LinearA.x, v.LinearA.y, v.LinearA.z, {}, v.AngularA.x, v.AngularA.y, v.AngularA.z, {}};
    Lanes b[8] = {v.LinearB.x, v.LinearB.y, v.LinearB.z, {}, v.AngularB.x, v.AngularB.y, v.AngularB.z, {}};
    Transpose(a);
    Transpose(b);
    SolverRows::Row* first = rows.Velocity.data();
    for (int i = 0; i < kLaneCount; ++i) {
        first[m_WriteA[i]].Values = a[i];
        first[m_WriteB[i]].Values = b[i];
    }
}

template <int kCount>
void ContactPacket::FindNormalVelocities(const Velocities& v, Lanes (&normalVelocity)[kPoints]) const {
    const Lanes between = Dot(v.LinearB - v.LinearA, m_Normal);
    const Lanes3 turnA = Cross(m_Normal, v.AngularA), turnB = Cross(m_Normal, v.AngularB);
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i)
        normalVelocity[i] = between + Dot(m_Points[i].ArmB, turnB) - Dot(m_Points[i].ArmA, turnA);
}

template <int kCount>
void ContactPacket::ApplyNormalImpulses(Velocities& v, const Lanes (&impulses)[kPoints]) {
    Lanes sum{};
    Lanes3 armA, armB;
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        Point& point = m_Points[i];
        point.NormalImpulse += impulses[i];
        point.TotalImpulse += impulses[i];
        sum += impulses[i];
        armA = armA + point.ArmA * impulses[i];
        armB = armB + point.ArmB * impulses[i];
    }
    v.LinearA = v.LinearA - m_Normal * (sum * m_InverseMassA);
    v.LinearB = v.LinearB + m_Normal * (sum * m_InverseMassB);
    v.AngularA = v.AngularA - m_InverseInertiaA * Cross(armA, m_Normal);
    v.AngularB = v.AngularB + m_InverseInertiaB * Cross(armB, m_Normal);
}

template <int kCount>
[[gnu::flatten]] void ContactPacket::WarmStartPoints(SolverRows& rows) {
    Velocities v = Load(rows);
    Lanes3 sum, torqueA, torqueB;
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        Point& point = m_Points[i];
        point.TotalImpulse += point.NormalImpulse;
        const Lanes3 impulse =
            m_Normal * point.NormalImpulse + m_Tangent1 * point.TangentImpulse1 + m_Tangent2 * point.TangentImpulse2;
        sum = sum + impulse;
        torqueA = torqueA + Cross(point.ArmA, impulse);
        torqueB = torqueB + Cross(point.ArmB, impulse);
    }
    v.LinearA = v.LinearA - sum * m_InverseMassA;
    v.LinearB = v.LinearB + sum * m_InverseMassB;
    v.AngularA = v.AngularA - m_InverseInertiaA * torqueA;
    v.AngularB = v.AngularB + m_InverseInertiaB * torqueB;
    Save(rows, v);
}

template <bool kSoft, int kCount>
[[gnu::flatten]] void ContactPacket::SolvePoints(SolverRows& rows) {
    Velocities v = Load(rows);
    Lanes deltaA[8], deltaB[8];
    Gather(rows.Delta, m_ReadA, deltaA);
    Gather(rows.Delta, m_ReadB, deltaB);

    // How far apart the surfaces are by now. Turning the normal back saves turning every arm.
    const Lanes apart =
        Dot(Lanes3{deltaB[0], deltaB[1], deltaB[2]} - Lanes3{deltaA[0], deltaA[1], deltaA[2]}, m_Normal);
    const Lanes3 normalInA = Rotate({-deltaA[4], -deltaA[5], -deltaA[6], deltaA[7]}, m_Normal);
    const Lanes3 normalInB = Rotate({-deltaB[4], -deltaB[5], -deltaB[6], deltaB[7]}, m_Normal);

    Lanes velocity[kPoints], massScale[kPoints], keptShare[kPoints], total[kPoints], impulses[kPoints];
    FindNormalVelocities<kCount>(v, velocity);
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        const Point& point = m_Points[i];
        const Lanes separation = point.Separation + apart + Dot(point.ArmB, normalInB) - Dot(point.ArmA, normalInA);
        const LaneMask isApart = separation > Lanes{};
        const Lanes closing = separation * kSubStepRate;
        total[i] = point.NormalImpulse;
        if constexpr (kSoft) {
            const Lanes pushOut = Max(Splat(-kMaxPushOut), Min(Lanes{}, separation + kSlop) * kBiasRate);
            velocity[i] += Select(isApart, closing, pushOut);
            massScale[i] = point.NormalMass * Select(isApart, Splat(1), Splat(kMassScale));
            keptShare[i] = Select(isApart, Splat(1), Splat(1 - kImpulseScale));
        } else {
            velocity[i] += Select(isApart, closing, Lanes{});
            massScale[i] = point.NormalMass;
        }
    }

    // Normal impulses, each with regard to what the others have become.
#pragma GCC unroll 4
    for (int iteration = 0; iteration < kNormalIterations; ++iteration) {
#pragma GCC unroll 4
        for (int i = 0; i < kCount; ++i) {
            const Lanes kept = kSoft ? total[i] * keptShare[i] : total[i];
            const Lanes wanted = Min(Max(kept - massScale[i] * velocity[i], Lanes{}), m_MaxImpulse);
            const Lanes change =
                iteration == 0 ? wanted - total[i] : Select(m_HasSeveralPoints, wanted - total[i], Lanes{});
            total[i] += change;
#pragma GCC unroll 4
            for (int j = 0; j < kCount; ++j) velocity[j] += m_Coupling[i][j] * change;
        }
        if (kCount == 1) break;
    }
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) impulses[i] = total[i] - m_Points[i].NormalImpulse;
    ApplyNormalImpulses<kCount>(v, impulses);
    ApplyFriction<kCount>(v);
    Save(rows, v);
}

/// Friction stays within a cone around the normal impulse.
template <int kCount>
void ContactPacket::ApplyFriction(Velocities& v) {
#pragma GCC unroll 4
    for (int i = 0; i < kCount; ++i) {
        Point& point = m_Points[i];
        const Lanes3 slide = (v.LinearB - v.LinearA) + (Cross(v.AngularB, point.ArmB) - Cross(v.AngularA, point.ArmA));
        Lanes wanted1 = point.TangentImpulse1 - Dot(slide, m_Tangent1) * point.TangentMass1;
        Lanes wanted2 = point.TangentImpulse2 - Dot(slide, m_Tangent2) * point.TangentMass2;
        const Lanes limit = m_Friction * point.NormalImpulse;
        const Lanes squared = wanted1 * wanted1 + wanted2 * wanted2;
        if (const LaneMask slips = squared > limit * limit; IsAnySet(slips)) {
            const Lanes scale = Select(slips, limit / SquareRoot(squared), Splat(1));
            wanted1 *= scale;
            wanted2 *= scale;
        }
        const Lanes3 impulse =
            m_Tangent1 * (wanted1 - point.TangentImpulse1) + m_Tangent2 * (wanted2 - point.TangentImpulse2);
        point.TangentImpulse1 = wanted1;
        point.TangentImpulse2 = wanted2;
        v.LinearA = v.LinearA - impulse * m_InverseMassA;
        v.LinearB = v.LinearB + impulse * m_InverseMassB;
        v.AngularA = v.AngularA - m_InverseInertiaA * Cross(point.ArmA, impulse);
        v.AngularB = v.AngularB + m_InverseInertiaB * Cross(point.ArmB, impulse);
    }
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
    LaneMask bounces[kPoints], any{};
    for (int i = 0; i < m_MaxPoints; ++i) {
        bounces[i] = (m_Restitution > Lanes{}) & (m_ApproachVelocity[i] < Splat(-kBounceSpeed)) &
                     (m_Points[i].TotalImpulse > Lanes{});
        any |= bounces[i];
    }
    if (!IsAnySet(any)) return;

    Velocities v = Load(rows);
    Lanes normalVelocity[kPoints], impulses[kPoints]{};
    FindNormalVelocities<kPoints>(v, normalVelocity);
    for (int iteration = 0; iteration < kNormalIterations; ++iteration) {
        for (int i = 0; i < m_MaxPoints; ++i) {
            const Point& point = m_Points[i];
            Lanes velocity = normalVelocity[i] + m_Restitution * m_ApproachVelocity[i];
            for (int j = 0; j < m_MaxPoints; ++j) velocity += m_Coupling[i][j] * impulses[j];
            const Lanes wanted = Max(point.NormalImpulse + impulses[i] - point.NormalMass * velocity, Lanes{});
            const LaneMask changes = iteration == 0 ? bounces[i] : bounces[i] & m_HasSeveralPoints;
            impulses[i] = Select(changes, wanted - point.NormalImpulse, impulses[i]);
        }
    }
    ApplyNormalImpulses<kPoints>(v, impulses);
    Save(rows, v);
}

void ContactPacket::Store(const SolverRows& rows) const {
    const Velocities v = Load(rows);
    const Lanes3 between =
        v.LinearB + Cross(v.AngularB, m_Points[0].ArmB) - v.LinearA - Cross(v.AngularA, m_Points[0].ArmA);
    const Lanes3 slide = between - m_Normal * Dot(between, m_Normal);
    const Lanes slideSpeed = SquareRoot(Dot(slide, slide));

    Lanes impulse{}, approach{}, next[4][8]{};
    next[0][0] = m_Normal.x;
    next[0][1] = m_Normal.y;
    next[0][2] = m_Normal.z;
    for (int i = 0; i < kPoints; ++i) {
        next[1][i] = Splat(CachedContact::kNowhere);
        if (i >= m_MaxPoints) continue;
        const Point& point = m_Points[i];
        impulse += point.TotalImpulse;
        approach = Max(approach, Select(m_PointCount > Splat(static_cast<float>(i)), -m_ApproachVelocity[i], Lanes{}));
        const LaneMask carried = (point.NormalImpulse > Lanes{}) | (point.TotalImpulse > Lanes{});
        const Lanes3 friction = m_Tangent1 * point.TangentImpulse1 + m_Tangent2 * point.TangentImpulse2;
        next[0][3] = Select(carried, Splat(1), next[0][3]);
        next[0][4 + i] = point.NormalImpulse;
        next[1][i] = Select(carried, m_LocalA[i].x, Splat(CachedContact::kNowhere));
        next[1][4 + i] = m_LocalA[i].y;
        next[2][i] = m_LocalA[i].z;
        next[2][4 + i] = friction.x;
        next[3][i] = friction.y;
        next[3][4 + i] = friction.z;
    }
    for (auto& row : next) Transpose(row);
    for (int lane = 0; lane < kLaneCount && m_Contacts[lane]; ++lane) {
        Contact& contact = *m_Contacts[lane];
        contact.Impulse = impulse[lane];
        contact.ApproachSpeed = approach[lane];
        contact.SlideSpeed = slideSpeed[lane];
        for (int row = 0; row < 4; ++row) contact.Next->Rows[row] = next[row][lane];
    }
}

} // namespace Engine
