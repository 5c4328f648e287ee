#include "Physics/ContactPacket.h"

#include "Physics/ContactSolver.h"
#include "Physics/VectorMath.h"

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

void Gather(const std::vector<SolverRow>& source, const std::uint32_t (&rows)[kLaneCount], Lanes (&values)[8]) {
    for (int i = 0; i < kLaneCount; ++i) values[i] = source[rows[i]].Values;
    Transpose(values);
}

/// What stands still has no centre to measure from: an arm of 0 keeps contacts far from the origin exact.
Lanes3 ClearLanes(LaneMask mask, const Lanes3& v) {
    return {Select(mask, Lanes{}, v.x), Select(mask, Lanes{}, v.y), Select(mask, Lanes{}, v.z)};
}

} // namespace

void SolverRows::Clear() {
    for (auto* rows : {&Velocity, &Delta, &Pose, &Mass, &Inertia, &Push, &Damping}) rows->clear();
}

std::uint32_t SolverRows::Add() {
    for (auto* rows : {&Velocity, &Pose, &Mass, &Inertia, &Push}) rows->emplace_back();
    Delta.push_back({Lanes{0, 0, 0, 0, 0, 0, 0, 1}});
    Damping.push_back({Splat(1)});
    return Count() - 1;
}

// ---- Before the sub-steps -----------------------------------------------------------------------------------------

void ContactPacket::SetLane(int lane, Contact& contact, CachedContact& fresh, std::uint32_t rowA, std::uint32_t rowB,
                            std::uint32_t scratchRow, bool pushesA, bool pushesB, ContactPacketNotes& notes) {
    const ContactManifold& manifold = *contact.Manifold;
    notes.Contacts[lane] = &contact;
    notes.Fresh[lane] = &fresh;
    notes.PointCount[lane] = static_cast<float>(manifold.Count);
    notes.Restitution[lane] = contact.Restitution;
    ReadA[lane] = rowA;
    ReadB[lane] = rowB;
    WriteA[lane] = pushesA ? rowA : scratchRow;
    WriteB[lane] = pushesB ? rowB : scratchRow;
    MaxPoints = std::max(MaxPoints, manifold.Count);
    HasSeveralPoints[lane] = manifold.Count > 1 ? -1 : 0;
    Normal.x[lane] = -manifold.Normal.x;
    Normal.y[lane] = -manifold.Normal.y;
    Normal.z[lane] = -manifold.Normal.z;
    Friction[lane] = contact.Friction;
    MaxImpulse[lane] = contact.MaxImpulse;
    for (int i = 0; i < manifold.Count; ++i) {
        // The arms start as the point itself.
        Points[i].ArmA.x[lane] = manifold.Points[i].Position.x;
        Points[i].ArmA.y[lane] = manifold.Points[i].Position.y;
        Points[i].ArmA.z[lane] = manifold.Points[i].Position.z;
        Points[i].Separation[lane] = manifold.Points[i].Separation;
    }
}

void ContactPacket::Prepare(const SolverRows& rows, ContactPacketNotes& notes) {
    // Two directions across the normal, as TangentBasis chooses them.
    const LaneMask isSideways = Max(Normal.x, -Normal.x) >= Splat(0.57735f);
    const Lanes3 across{Select(isSideways, Normal.y, Lanes{}), Select(isSideways, -Normal.x, Normal.z),
                        Select(isSideways, Lanes{}, -Normal.y)};
    const Lanes length = SquareRoot(Dot(across, across));
    Tangent1 = across * Select(length > Splat(1e-12f), 1.0f / length, Lanes{});
    Tangent2 = Cross(Normal, Tangent1);

    Lanes massA[8], massB[8], inertiaA[8], inertiaB[8], poseA[8];
    Gather(rows.Mass, ReadA, massA);
    Gather(rows.Mass, ReadB, massB);
    Gather(rows.Inertia, ReadA, inertiaA);
    Gather(rows.Inertia, ReadB, inertiaB);
    Gather(rows.Pose, ReadA, poseA);
    InverseMassA = massA[3];
    InverseMassB = massB[3];
    InverseInertiaA = {massA[4], massA[5], massA[6], massA[7], inertiaA[0], inertiaA[1]};
    InverseInertiaB = {massB[4], massB[5], massB[6], massB[7], inertiaB[0], inertiaB[1]};
    const Lanes3 positionA{poseA[0], poseA[1], poseA[2]};
    const Lanes4 unturnA{-poseA[4], -poseA[5], -poseA[6], poseA[7]};
    const Lanes3 centerA{massA[0], massA[1], massA[2]}, centerB{massB[0], massB[1], massB[2]};
    LaneMask isStillA, isStillB;
    for (int i = 0; i < kLaneCount; ++i) {
        isStillA[i] = ReadA[i] == 0 ? -1 : 0;
        isStillB[i] = ReadB[i] == 0 ? -1 : 0;
    }

    const Velocities velocities = Load(rows);
    Lanes3 turnA[4], turnB[4], responseA[4], responseB[4];
    for (int i = 0; i < MaxPoints; ++i) {
        Point& point = Points[i];
        const LaneMask exists = notes.PointCount > Splat(static_cast<float>(i));
        const Lanes3 position = point.ArmA;
        notes.LocalA[i] = Rotate(unturnA, position - positionA);
        point.ArmA = ClearLanes(isStillA, position - centerA);
        point.ArmB = ClearLanes(isStillB, position - centerB);
        point.Separation = point.Separation - Dot(point.ArmB - point.ArmA, Normal);

        turnA[i] = Cross(point.ArmA, Normal);
        turnB[i] = Cross(point.ArmB, Normal);
        responseA[i] = InverseInertiaA * turnA[i];
        responseB[i] = InverseInertiaB * turnB[i];
        const Lanes both = InverseMassA + InverseMassB;
        const auto inverseOf = [&](Lanes sum) { return Select(exists & (sum > Splat(1e-12f)), 1.0f / sum, Lanes{}); };
        const auto massAlong = [&](const Lanes3& direction) {
            const Lanes3 a = Cross(point.ArmA, direction), b = Cross(point.ArmB, direction);
            return inverseOf(both + Dot(a, InverseInertiaA * a) + Dot(b, InverseInertiaB * b));
        };
        point.NormalMass = inverseOf(both + Dot(turnA[i], responseA[i]) + Dot(turnB[i], responseB[i]));
        point.TangentMass1 = massAlong(Tangent1);
        point.TangentMass2 = massAlong(Tangent2);
    }
    for (int i = 0; i < MaxPoints; ++i)
        for (int j = 0; j < MaxPoints; ++j)
            Coupling[i][j] = InverseMassA + InverseMassB + Dot(turnA[i], responseA[j]) + Dot(turnB[i], responseB[j]);
    FindNormalVelocities(velocities, notes.ApproachVelocity);
    LoadCachedImpulses(notes);
}

/// Starts each point from the impulses of the nearest point of the last step.
void ContactPacket::LoadCachedImpulses(const ContactPacketNotes& notes) {
    constexpr float kSamePlace = 0.0025f; // 5 cm, squared.
    constexpr float kSameNormal = 0.9f;
    for (int lane = 0; lane < kLaneCount && notes.Contacts[lane]; ++lane) {
        const CachedContact* cached = notes.Contacts[lane]->Cached;
        if (!cached || !(Dot(cached->Normal, {Normal.x[lane], Normal.y[lane], Normal.z[lane]}) > kSameNormal)) continue;
        for (int i = 0; i < notes.Contacts[lane]->Manifold->Count; ++i) {
            const XMFLOAT3 local{notes.LocalA[i].x[lane], notes.LocalA[i].y[lane], notes.LocalA[i].z[lane]};
            const CachedContact::Point* nearest = nullptr;
            float least = kSamePlace;
            for (int j = 0; j < cached->Count; ++j) {
                const float distance = LengthSquared(cached->Points[j].LocalA - local);
                if (distance > least || (nearest && distance == least)) continue;
                least = distance;
                nearest = &cached->Points[j];
            }
            if (!nearest) continue;
            const XMFLOAT3& friction = nearest->FrictionImpulse;
            Points[i].NormalImpulse[lane] = std::min(MaxImpulse[lane], nearest->NormalImpulse);
            Points[i].TangentImpulse1[lane] = Dot(friction, {Tangent1.x[lane], Tangent1.y[lane], Tangent1.z[lane]});
            Points[i].TangentImpulse2[lane] = Dot(friction, {Tangent2.x[lane], Tangent2.y[lane], Tangent2.z[lane]});
        }
    }
}

// ---- In every sub-step --------------------------------------------------------------------------------------------

ContactPacket::Velocities ContactPacket::Load(const SolverRows& rows) const {
    Lanes a[8], b[8];
    Gather(rows.Velocity, ReadA, a);
    Gather(rows.Velocity, ReadB, b);
    return {{a[0], a[1], a[2]}, {a[4], a[5], a[6]}, {b[0], b[1], b[2]}, {b[4], b[5], b[6]}};
}

void ContactPacket::Save(SolverRows& rows, const Velocities& v) const {
    Lanes a[8] = {v.LinearA.x, v.LinearA.y, v.LinearA.z, {}, v.AngularA.x, v.AngularA.y, v.AngularA.z, {}};
    Lanes b[8] = {v.LinearB.x, v.LinearB.y, v.LinearB.z, {}, v.AngularB.x, v.AngularB.y, v.AngularB.z, {}};
    Transpose(a);
    Transpose(b);
    for (int i = 0; i < kLaneCount; ++i) {
        rows.Velocity[WriteA[i]].Values = a[i];
        rows.Velocity[WriteB[i]].Values = b[i];
    }
}

void ContactPacket::FindNormalVelocities(const Velocities& v, Lanes (&normalVelocity)[4]) const {
    const Lanes between = Dot(v.LinearB - v.LinearA, Normal);
    const Lanes3 turnA = Cross(Normal, v.AngularA), turnB = Cross(Normal, v.AngularB);
    for (int i = 0; i < MaxPoints; ++i)
        normalVelocity[i] = between + Dot(Points[i].ArmB, turnB) - Dot(Points[i].ArmA, turnA);
}

void ContactPacket::ApplyNormalImpulses(Velocities& v, const Lanes (&impulses)[4]) {
    Lanes sum{};
    Lanes3 armA, armB;
    for (int i = 0; i < MaxPoints; ++i) {
        Points[i].NormalImpulse += impulses[i];
        Points[i].TotalImpulse += impulses[i];
        sum += impulses[i];
        armA = armA + Points[i].ArmA * impulses[i];
        armB = armB + Points[i].ArmB * impulses[i];
    }
    v.LinearA = v.LinearA - Normal * (sum * InverseMassA);
    v.LinearB = v.LinearB + Normal * (sum * InverseMassB);
    v.AngularA = v.AngularA - InverseInertiaA * Cross(armA, Normal);
    v.AngularB = v.AngularB + InverseInertiaB * Cross(armB, Normal);
}

void ContactPacket::WarmStart(SolverRows& rows) {
    Velocities v = Load(rows);
    Lanes3 sum, torqueA, torqueB;
    for (int i = 0; i < MaxPoints; ++i) {
        Point& point = Points[i];
        point.TotalImpulse += point.NormalImpulse;
        const Lanes3 impulse =
            Normal * point.NormalImpulse + Tangent1 * point.TangentImpulse1 + Tangent2 * point.TangentImpulse2;
        sum = sum + impulse;
        torqueA = torqueA + Cross(point.ArmA, impulse);
        torqueB = torqueB + Cross(point.ArmB, impulse);
    }
    v.LinearA = v.LinearA - sum * InverseMassA;
    v.LinearB = v.LinearB + sum * InverseMassB;
    v.AngularA = v.AngularA - InverseInertiaA * torqueA;
    v.AngularB = v.AngularB + InverseInertiaB * torqueB;
    Save(rows, v);
}

template <bool kSoft>
void ContactPacket::Solve(SolverRows& rows) {
    Velocities v = Load(rows);
    Lanes deltaA[8], deltaB[8];
    Gather(rows.Delta, ReadA, deltaA);
    Gather(rows.Delta, ReadB, deltaB);

    // How far apart the surfaces are by now. Turning the normal back saves turning every arm.
    const Lanes apart =
        (deltaB[0] - deltaA[0]) * Normal.x + (deltaB[1] - deltaA[1]) * Normal.y + (deltaB[2] - deltaA[2]) * Normal.z;
    const Lanes3 normalInA = Rotate({-deltaA[4], -deltaA[5], -deltaA[6], deltaA[7]}, Normal);
    const Lanes3 normalInB = Rotate({-deltaB[4], -deltaB[5], -deltaB[6], deltaB[7]}, Normal);

    Lanes normalVelocity[4], massScale[4], impulseScale[4], impulses[4]{};
    FindNormalVelocities(v, normalVelocity);
    for (int i = 0; i < MaxPoints; ++i) {
        const Lanes separation =
            Points[i].Separation + apart + Dot(Points[i].ArmB, normalInB) - Dot(Points[i].ArmA, normalInA);
        const LaneMask isApart = separation > Lanes{};
        const Lanes closing = separation * kSubStepRate;
        if constexpr (kSoft) {
            const Lanes pushOut = Max(Splat(-kMaxPushOut), Min(Lanes{}, separation + kSlop) * kBiasRate);
            normalVelocity[i] += Select(isApart, closing, pushOut);
            massScale[i] = Points[i].NormalMass * Select(isApart, Splat(1), Splat(kMassScale));
            impulseScale[i] = Select(isApart, Lanes{}, Splat(kImpulseScale));
        } else {
            normalVelocity[i] += Select(isApart, closing, Lanes{});
            massScale[i] = Points[i].NormalMass;
            impulseScale[i] = Lanes{};
        }
    }

    // Normal impulses, each with regard to what the others have become.
    for (int iteration = 0; iteration < kNormalIterations; ++iteration) {
        for (int i = 0; i < MaxPoints; ++i) {
            Lanes velocity = normalVelocity[i];
            for (int j = 0; j < MaxPoints; ++j) velocity += Coupling[i][j] * impulses[j];
            const Lanes total = Points[i].NormalImpulse + impulses[i];
            const Lanes wanted = total - massScale[i] * velocity - impulseScale[i] * total;
            const Lanes change = Min(Max(wanted, Lanes{}), MaxImpulse) - Points[i].NormalImpulse;
            impulses[i] = iteration == 0 ? change : Select(HasSeveralPoints, change, impulses[i]);
        }
        if (MaxPoints == 1) break;
    }
    ApplyNormalImpulses(v, impulses);

    // Friction stays within a cone around the normal impulse.
    for (int i = 0; i < MaxPoints; ++i) {
        Point& point = Points[i];
        const Lanes3 slide = v.LinearB + Cross(v.AngularB, point.ArmB) - v.LinearA - Cross(v.AngularA, point.ArmA);
        Lanes wanted1 = point.TangentImpulse1 - Dot(slide, Tangent1) * point.TangentMass1;
        Lanes wanted2 = point.TangentImpulse2 - Dot(slide, Tangent2) * point.TangentMass2;
        const Lanes limit = Friction * point.NormalImpulse;
        const Lanes length = SquareRoot(wanted1 * wanted1 + wanted2 * wanted2);
        const Lanes scale = Select(length > limit, limit / length, Splat(1));
        wanted1 *= scale;
        wanted2 *= scale;
        const Lanes3 impulse =
            Tangent1 * (wanted1 - point.TangentImpulse1) + Tangent2 * (wanted2 - point.TangentImpulse2);
        point.TangentImpulse1 = wanted1;
        point.TangentImpulse2 = wanted2;
        v.LinearA = v.LinearA - impulse * InverseMassA;
        v.LinearB = v.LinearB + impulse * InverseMassB;
        v.AngularA = v.AngularA - InverseInertiaA * Cross(point.ArmA, impulse);
        v.AngularB = v.AngularB + InverseInertiaB * Cross(point.ArmB, impulse);
    }
    Save(rows, v);
}

template void ContactPacket::Solve<true>(SolverRows&);
template void ContactPacket::Solve<false>(SolverRows&);

// ---- After the sub-steps ------------------------------------------------------------------------------------------

void ContactPacket::Bounce(SolverRows& rows, const ContactPacketNotes& notes) {
    Velocities v = Load(rows);
    Lanes normalVelocity[4], impulses[4]{};
    LaneMask bounces[4], any{};
    FindNormalVelocities(v, normalVelocity);
    for (int i = 0; i < MaxPoints; ++i) {
        bounces[i] = (notes.Restitution > Lanes{}) & (notes.ApproachVelocity[i] < Splat(-kBounceSpeed)) &
                     (Points[i].TotalImpulse > Lanes{});
        any |= bounces[i];
    }
    if (_mm256_testz_si256(reinterpret_cast<__m256i>(any), reinterpret_cast<__m256i>(any))) return;

    for (int iteration = 0; iteration < kNormalIterations; ++iteration) {
        for (int i = 0; i < MaxPoints; ++i) {
            Lanes velocity = normalVelocity[i] + notes.Restitution * notes.ApproachVelocity[i];
            for (int j = 0; j < MaxPoints; ++j) velocity += Coupling[i][j] * impulses[j];
            const Lanes total = Points[i].NormalImpulse + impulses[i];
            const Lanes change = Max(total - Points[i].NormalMass * velocity, Lanes{}) - Points[i].NormalImpulse;
            const LaneMask changes = iteration == 0 ? bounces[i] : bounces[i] & HasSeveralPoints;
            impulses[i] = Select(changes, change, impulses[i]);
        }
    }
    ApplyNormalImpulses(v, impulses);
    Save(rows, v);
}

void ContactPacket::Store(const SolverRows& rows, const ContactPacketNotes& notes) const {
    const Velocities v = Load(rows);
    const Lanes3 between =
        v.LinearB + Cross(v.AngularB, Points[0].ArmB) - v.LinearA - Cross(v.AngularA, Points[0].ArmA);
    const Lanes3 slide = between - Normal * Dot(between, Normal);
    const Lanes slideSpeed = SquareRoot(Dot(slide, slide));

    for (int lane = 0; lane < kLaneCount && notes.Contacts[lane]; ++lane) {
        const auto lift = [lane](const Lanes3& v) { return XMFLOAT3{v.x[lane], v.y[lane], v.z[lane]}; };
        Contact& contact = *notes.Contacts[lane];
        CachedContact& fresh = *notes.Fresh[lane];
        contact.Solved = true;
        contact.SlideSpeed = slideSpeed[lane];
        fresh.Key = contact.Key;
        fresh.Normal = lift(Normal);
        fresh.Count = 0;
        for (int i = 0; i < contact.Manifold->Count; ++i) {
            const Point& point = Points[i];
            contact.Impulse += point.TotalImpulse[lane];
            contact.ApproachSpeed = std::max(contact.ApproachSpeed, -notes.ApproachVelocity[i][lane]);
            if (!(point.NormalImpulse[lane] > 0) && !(point.TotalImpulse[lane] > 0)) continue;
            fresh.Points[fresh.Count++] = {lift(notes.LocalA[i]), point.NormalImpulse[lane],
                                           lift(Tangent1) * point.TangentImpulse1[lane] +
                                               lift(Tangent2) * point.TangentImpulse2[lane]};
        }
    }
}

} // namespace Engine
