#pragma once

#include "Physics/ContactCache.h"
#include "Physics/Contacts.h"
#include "Physics/Lanes.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// Two sides that touch or may touch within the step, and what the solver made of it.
struct Contact {
    static constexpr std::uint32_t kStatic = 0xFFFFFFFF, kCharacter = 0xFFFFFFFE; ///< For B.

    float Friction = 0; ///< Reading starts here, see ContactPacket::LoadManifolds.
    float Restitution = 0;
    float MaxImpulse = 0;
    float Impulse = 0;       ///< Over the whole step.
    float ApproachSpeed = 0; ///< Before it.
    float SlideSpeed = 0;    ///< After it.

    std::uint32_t A = 0; ///< A body.
    std::uint32_t B = 0; ///< A body, kStatic or kCharacter.
    const ContactManifold* Manifold = nullptr;
    const CachedContact* Cached = nullptr; ///< The same contact in the last step, or null.
    CachedContact* Next = nullptr;         ///< Where it goes for the next step.
};

/// What the solver knows of everything that moves, in rows of eight numbers. Mover 0 is all that stands still.
struct SolverRows {
    struct alignas(32) Row {
        float Values[8] = {};
    };
    /// What all passes over the contacts read and write: one cache line.
    struct alignas(64) Motion {
        Row Velocity;                        ///< Linear, 0, angular, 0.
        Row Delta{{0, 0, 0, 0, 0, 0, 0, 1}}; ///< Way since the step's start, 0, then the turn as a quaternion.
    };
    /// As of the step's start.
    struct alignas(64) Mover {
        Row Pose;                              ///< Position, 0, rotation.
        Row Mass;                              ///< Centre, inverse mass; xx, xy, xz and yy of the inverse inertia.
        Row Inertia;                           ///< Its yz and zz.
        Row Push;                              ///< Added to the velocity in every sub-step ...
        Row Damping{{1, 1, 1, 1, 1, 1, 1, 1}}; ///< ... which is then divided by this.
    };

    void Resize(std::uint32_t movers, std::uint32_t stillRows);

    std::vector<Motion> Motions; ///< Behind those of the movers come more that stand still.
    std::vector<Mover> Movers;
};

/// A symmetric matrix.
struct LanesSymmetric {
    Lanes xx, xy, xz, yy, yz, zz;

    Lanes3 operator*(const Lanes3& v) const {
        return {Dot({xx, xy, xz}, v), Dot({xy, yy, yz}, v), Dot({xz, yz, zz}, v)};
    }
};

/// Contacts that share no body that they could push, one in each lane. Normals point from A to B.
class ContactPacket {
public:
    struct Lane {
        Engine::Contact* Contact = nullptr; ///< Null for an empty lane: a contact that carries nothing.
        std::uint32_t RowA = 0, RowB = 0;
    };

    /// The packet gets a row of its own for what stands still: it writes to both sides of every contact.
    void Prepare(std::span<const Lane, kLaneCount> lanes, SolverRows& rows, std::uint32_t stillRow);

    void WarmStart(SolverRows& rows);
    /// Softly, contacts push bodies apart that penetrate; else they only stop them.
    void Solve(SolverRows& rows, bool isSoft);
    void Bounce(SolverRows& rows);
    void Store(const SolverRows& rows) const;

private:
    static constexpr int kPoints = ContactManifold::kMaxPoints;

    struct Velocities {
        Lanes3 LinearA, AngularA, LinearB, AngularB;
    };
    struct Point {
        Lanes3 Arm;       ///< From A's centre of mass.
        Lanes Separation; ///< At the step's start.
        Lanes NormalMass, TangentMass1, TangentMass2;
        Lanes NormalImpulse, TangentImpulse1, TangentImpulse2;
    };

    /// The velocity at a point for an impulse at another, both along the normal.
    Lanes& Coupling(int i, int j) { return m_Coupling[i < j ? j * (j - 1) / 2 + i : i * (i - 1) / 2 + j]; }

    /// Likewise across it, of a later point for an impulse at an earlier one: along the first tangent for one along the
    /// first and the second, then along the second.
    struct Slip {
        Lanes FirstByFirst, FirstBySecond, SecondByFirst, SecondBySecond;
    };
    Slip& SlipCoupling(int earlier, int later) { return m_SlipCoupling[later * (later - 1) / 2 + earlier]; }

    void LoadManifolds();
    void LoadCachedImpulses();
    Velocities LoadVelocities(const SolverRows& rows) const;
    void StoreVelocities(SolverRows& rows, const Velocities& velocities) const;
    template <int kCount>
    void FindNormalVelocities(const Velocities& velocities, Lanes (&normalVelocity)[kPoints]) const;
    template <int kCount>
    void ApplyNormalImpulses(Velocities& velocities, const Lanes (&impulses)[kPoints]);
    template <int kCount>
    void ApplyFriction(Velocities& velocities);
    template <int kCount>
    void WarmStartPoints(SolverRows& rows);
    template <int kCount>
    void FindSeparations(const SolverRows& rows);
    template <bool kSoft, int kCount>
    void SolvePoints(SolverRows& rows);

    std::uint32_t m_RowA[kLaneCount], m_RowB[kLaneCount]; ///< Motions.
    int m_MaxPoints;
    Lanes3 m_Normal, m_Tangent1;
    Lanes m_Friction, m_MaxImpulse;
    Lanes m_InverseMassA, m_InverseMassB;
    LanesSymmetric m_InverseInertiaA, m_InverseInertiaB;
    Lanes3 m_CenterOffset;                         ///< Added to an arm, it is the arm from B's centre of mass.
    Lanes m_Coupling[kPoints * (kPoints - 1) / 2]; ///< See Coupling.
    Slip m_SlipCoupling[kPoints * (kPoints - 1) / 2];
    Point m_Points[kPoints];
    Lanes m_Separation[kPoints];   ///< As of the last move.
    Lanes m_TotalImpulse[kPoints]; ///< Along the normal, of all sub-steps so far.

    // Only needed before and after the sub-steps.
    Contact* m_Contacts[kLaneCount]; ///< Null for empty lanes.
    Lanes m_PointCount, m_Restitution;
    Lanes3 m_LocalA[kPoints];
    Lanes m_ApproachVelocity[kPoints];
};

} // namespace Engine
